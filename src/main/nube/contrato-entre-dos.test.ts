// Ana y Beto registran sin conexión, con el mismo código, lo que después se paga.
import type { FilaObra } from "@marevia/shared/tipos";
import { expect, it } from "vitest";
import { type DosPersonas, dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import type { FilaParcial } from "../db/filas-db";
import { NOMBRAN } from "../db/seguir-codigos";
import { operarPeriodo } from "../servicios/ejecucion/avances-periodo-operar";
import { operarSustento } from "../servicios/ejecucion/sustentos-operar";
import { calcular, escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";
import { conflictoDe, recuperarConflicto } from "./recuperar-conflicto";

const APROBADA = { estado: "Aprobado", doc: "Contrato 1", fecha: "2026-02-10" };
async function obra(): Promise<DosPersonas> {
  const juntos = await dosPersonas(sesion => {
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 2 });
    escribir(sesion, "contrato", {
      item: "01",
      cod: "C-1",
      desc: "Losa",
      und: "m3",
      cbase: 9,
      pu: 5,
      origen: "Base",
      ...APROBADA,
    });
  });
  for (const { sesion } of [juntos.ana, juntos.beto])
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: 2 }]);
  return juntos;
}

const medir = ({ sesion }: Persona, cod: string, cant: number | null, per = 1) =>
  operarPeriodo(
    sesion,
    calcular(sesion),
    { op: "lote", per, cambios: [{ cod, cant, ...(cant && { estado: "Aprobado" }) }] },
    "admin",
  );

/** Una partida adicional. */
function registrar({ sesion }: Persona, id: string, desc: string, pu: number, otro?: FilaParcial): void {
  const suya = { id, item: "02", cod: "AD-02", desc, und: "m2", cbase: 0, pu, origen: "Adicional" };
  sesion.guardarFilas("contrato", [{ ...suya, ...APROBADA, ...otro }]);
}

/** Su modificación, y lo que se avanzó de ella en el mes. */
function ejecutar(persona: Persona, cod: string, cant: number, otro?: FilaParcial, per?: number): void {
  persona.sesion.guardarFilas("modificaciones", [
    { num: "MA-01", tipo: "Adicional", par: cod, cant: 100, ...APROBADA, ...otro },
  ]);
  if (cant) medir(persona, cod, cant, per);
}

function agregar(
  persona: Persona,
  id: string,
  desc: string,
  pu: number,
  cant: number,
  otro?: FilaParcial,
): void {
  registrar(persona, id, desc, pu, otro);
  ejecutar(persona, "AD-02", cant, otro);
}

const cerrar = ({ sesion }: Persona) =>
  sesion.aplicarOperacion(
    "Cerrar",
    {
      cierre_detalle: [
        {
          per: 1,
          cod: "AD-02",
          desc: "Muro",
          und: "m2",
          cvig: 100,
          pu: 25,
          cper: 3,
          cacum: 3,
          mper: 75,
          macum: 75,
          mvig: 2500,
        },
      ],
      cierres: [{ per: 1, estado: "Cerrado" }],
    },
    {},
  );

/** «Muro 3 de 100 a 25»: lo que se paga de cada partida. */
const pagado = ({ sesion }: Persona): string =>
  calcular(sesion)
    .valorizacion.lineas.filter(({ cant_acum }) => cant_acum)
    .map(({ desc, cant_acum, cvig, pu }) => `${desc} ${cant_acum} de ${cvig} a ${pu}`)
    .sort()
    .join(", ");
const perdio = ({ sesion }: Persona): string[] =>
  listarConflictos(sesion).flatMap(({ tabla, campos }) =>
    campos.flatMap(c =>
      /^(Código|N°|Documento \(AD|Cantidad|La fila)/.test(c.campo) && c.perdio
        ? `${tabla}: ${c.campo} ${c.perdio}`
        : [],
    ),
  );

it.each<
  [caso: string, hacer: (obra: DosPersonas) => unknown, queda: string, ana?: string[], beto?: string[]]
>([
  [
    "dos partidas: cada una se paga a su precio",
    ({ ana, beto, luego }) => {
      luego(() => agregar(ana, "a", "Muro", 25, 3));
      luego(() => agregar(beto, "b", "Cuneta", 4, 7));
    },
    "Cuneta 7 de 100 a 4, Muro 3 de 100 a 25",
    [],
    ["Contrato: Código AD-02"],
  ],
  [
    "la misma partida: queda una",
    ({ ana, beto, luego }) => {
      luego(() => agregar(ana, "a", "Muro", 25, 3));
      luego(() => agregar(beto, "b", "Muro", 25, 7));
    },
    "Muro 7 de 100 a 25",
    ["Avances: Cantidad 3"],
  ],
  [
    "la misma partida con otro precio: son dos",
    ({ ana, beto, luego }) => {
      luego(() => agregar(ana, "a", "Muro", 25, 3));
      luego(() => agregar(beto, "b", "Muro", 4, 7));
    },
    "Muro 3 de 100 a 25, Muro 7 de 100 a 4",
    [],
    ["Contrato: Código AD-02"],
  ],
  [
    "una que ya se presentó en un mes cerrado: lo presentado sigue igual",
    async ({ ana, beto, luego }) => {
      luego(() => agregar(ana, "z", "Muro", 25, 3));
      luego(() => cerrar(ana));
      await luego(ana.subir);
      luego(() => agregar(beto, "b", "Cuneta", 4, 0, { doc: "RD 9", fecha: "2026-04-05" }));
      luego(() => medir(beto, "AD-02", 7, 2));
    },
    "Cuneta 7 de 100 a 4, Muro 3 de 100 a 25",
    [],
    ["Contrato: Código AD-02"],
  ],
  [
    "una sola, cuyo avance uno borra y escribe otra vez mientras el otro lo corrige: se paga una vez",
    async ({ ana, beto, luego, alDia }) => {
      luego(() => agregar(ana, "a", "Muro", 25, 3));
      await alDia();
      luego(() => medir(ana, "AD-02", null));
      luego(() => medir(ana, "AD-02", 5));
      luego(() => medir(beto, "AD-02", 7));
    },
    "Muro 7 de 100 a 25",
    ["Avances: Cantidad 5"],
  ],
  [
    "la que una puso en lugar de la que el otro mide: cada una con la suya",
    async ({ ana, beto, luego, alDia }) => {
      luego(() => agregar(ana, "a", "Muro", 25, 0));
      await alDia();
      luego(() => ana.sesion.borrarFilas("contrato", ["a"]));
      luego(() => registrar(ana, "b", "Cuneta", 4));
      luego(() => medir(beto, "AD-02", 7));
    },
    "Muro #N/A de 0 a 25",
    ["Contrato: La fila Borrada"],
  ],
  [
    "la que uno quita con su cantidad y su documento, y el otro mide: vuelve entera",
    async ({ ana, beto, luego, alDia }) => {
      luego(() => ana.sesion.guardarFilas("modif_docs", [{ id: "d", cod: "AD-02", estado: "Aprobado" }]));
      luego(() => agregar(ana, "a", "Muro", 25, 0, { doc: "AD-02" }));
      await alDia();
      for (const tabla of ["modificaciones", "contrato", "modif_docs"] as const) {
        const filas = ana.sesion.db.listado(tabla) as readonly FilaObra[];
        const ids = filas.filter(({ doc, cod }) => [doc, cod].includes("AD-02")).map(({ id }) => id);
        luego(() => ana.sesion.borrarFilas(tabla, ids));
      }
      luego(() => medir(beto, "AD-02", 7));
    },
    "Muro 7 de 100 a 25",
    [
      "Documentos de modificación: La fila Borrada",
      "Modificaciones: La fila Borrada",
      "Contrato: La fila Borrada",
    ],
  ],
  [
    "dos partidas sin nada suyo todavía, con un mes cerrado: se pagan las dos",
    async ({ ana, beto, luego, alDia }) => {
      const despues = { doc: "RD 9", fecha: "2026-04-05" };
      luego(() => ana.sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 1, estado: "Cerrado" }] }, {}));
      await alDia();
      luego(() => registrar(ana, "a", "Muro", 25, despues));
      luego(() => registrar(beto, "b", "Cuneta", 4, despues));
      await alDia();
      luego(() => ejecutar(ana, "AD-02", 3, despues, 2));
      luego(() => ejecutar(beto, "AD-02-2", 7, despues, 2));
    },
    "Cuneta 7 de 100 a 4, Muro 3 de 100 a 25",
    [],
    ["Contrato: Código AD-02"],
  ],
])("el mismo código para %s", async (_, hacer, queda, deAna = [], deBeto = []) => {
  for (const orden of ["ana", "beto"] as const) {
    const juntos = await obra();
    await hacer(juntos);
    await juntos.luego(juntos[orden].subir);
    await juntos.alDia();
    const personas = [juntos.ana, juntos.beto];
    expect(personas.map(pagado)).toEqual([queda, queda]);
    expect(personas.map(perdio)).toEqual([deAna, deBeto]);
  }
});

it.each([
  ["", true, "5"],
  ["a", true, "5 = a"],
  // Las filas de los dos sumarían 12.
  ["b", false, "7 = b"],
  ["ab", false, "7 = b"],
])(
  "el avance de una partida que registraron dos, con planilla de «%s»: lo perdido va en lugar de lo que quedó",
  async (conPlanilla, recuperable, queda) => {
    for (const orden of ["ana", "beto"] as const) {
      const juntos = await obra();
      const { ana, beto, luego, alDia } = juntos;
      for (const [persona, id, cdir] of [
        [ana, "a", 5],
        [beto, "b", 7],
      ] as const) {
        luego(() => agregar(persona, id, "Muro", 25, cdir, { und: "und" }));
        const reg = persona.sesion.db.listado("avances")[0]!.id;
        const planilla = { amb: "avance", reg, op: "guardar", filas: [{ elem: id, cdir }] };
        if (conPlanilla.includes(id)) luego(() => operarSustento(persona.sesion, planilla));
      }
      await luego(juntos[orden].subir);
      await alDia();
      const perdidos = listarConflictos(ana.sesion).filter(({ tabla }) => tabla === "Avances");
      expect(perdidos).toMatchObject([
        { campos: [{ campo: "Cantidad", quedo: "7", perdio: "5" }], recuperable },
      ]);
      if (recuperable) luego(() => recuperarConflicto(ana.sesion, conflictoDe(ana.sesion, perdidos[0]!.id)));
      await alDia();
      for (const { db } of [ana.sesion, beto.sesion]) {
        const filas = db.listado("planilla_avance").map(({ elem }) => ` = ${elem}`);
        expect(db.listado("avances").map(({ cant }) => cant + filas.join(""))).toEqual([queda]);
      }
      expect(listarConflictos(ana.sesion).some(c => c.recuperable)).toBe(false);
    }
  },
);

it("deshacer no quita la partida que otro ya valorizó en un mes cerrado, y se lee por qué", async () => {
  const { ana, beto, luego, alDia } = await obra();
  luego(() => registrar(ana, "muro", "Muro", 25));
  luego(() => medir(ana, "AD-02", 3));
  await alDia();
  luego(() => cerrar(beto));
  await alDia();
  for (const _ of ["la cantidad", "la partida"])
    expect(luego(() => ana.sesion.deshacerRehacer("deshacer"))!.bloqueados.join()).toMatch(
      /período 1 está cerrado/,
    );
  expect(pagado(ana)).toBe(pagado(beto));
});

const corregirSuGasto = ({ sesion }: Persona) =>
  sesion.guardarFilas("modif_docs", [{ id: "d", gg_monto: 12 }]);
it.each([
  [
    "deshace",
    "mide una de sus partidas",
    (beto: Persona) => medir(beto, "AD-02", 3),
    "queda aprobado entero",
  ],
  ["deshace", "corrige su gasto general", corregirSuGasto, "queda aprobado entero"],
  ["rehace", "corrige su gasto general", corregirSuGasto, "no se aprobó nada"],
])("el adicional aprobado no se %s a medias si otro %s, y se lee por qué", async (que, _, trabajar, dice) => {
  const { ana, beto, luego, alDia } = await obra();
  luego(() => {
    ana.sesion.guardarFilas("subpresupuestos", [{ id: "s", cod: "002", nombre: "Muro" }]);
    ana.sesion.guardarFilas("modif_docs", [{ id: "d", cod: "AD-02", tipo: "Adicional", estado: "Borrador" }]);
  });
  await alDia();
  const aprobado = { ...APROBADA, doc: "AD-02" };
  const muro = { id: "m", item: "02", cod: "AD-02", desc: "Muro", und: "m2", cbase: 0, pu: 25 };
  const aprobar = () =>
    ana.sesion.editarVarias("Aprobar el adicional", [
      { tabla: "modif_docs", filas: [{ id: "d", gg_monto: 10, estado: "Aprobado" }] },
      { tabla: "subpresupuestos", filas: [{ id: "s", gg_pct: 0.1 }] },
      { tabla: "contrato", filas: [{ ...muro, origen: "Adicional", ...aprobado }] },
      {
        tabla: "modificaciones",
        filas: [{ id: "x", num: "MA-01", tipo: "Adicional", par: "AD-02", cant: 9, ...aprobado }],
      },
    ]);
  const tablas = ["modif_docs", "subpresupuestos", "contrato", "modificaciones"] as const;
  const hay = () => tablas.map(tabla => ana.sesion.db.listado(tabla));
  const antes = hay();
  luego(aprobar);
  await alDia();
  expect(luego(() => ana.sesion.deshacerRehacer("deshacer"))).toMatchObject({ omitidos: 0 });
  expect(hay()).toEqual(antes);
  if (que === "deshace") luego(() => ana.sesion.rehacer());
  await alDia();
  luego(() => trabajar(beto));
  await alDia();
  const conLoDeBeto = hay();
  const sentido = que === "deshace" ? "deshacer" : "rehacer";
  expect(luego(() => ana.sesion.deshacerRehacer(sentido))).toMatchObject({
    omitidos: 4,
    bloqueados: [expect.stringContaining(dice)],
  });
  expect(hay()).toEqual(conLoDeBeto);
});

it.each([false, true])(
  "la cantidad del mes que se perdió deja la lista al escribir otra (ya había una: %s)",
  async habia => {
    const { ana, beto, luego, alDia } = await obra();
    if (habia) luego(() => medir(ana, "C-1", 1));
    await alDia();
    luego(() => medir(beto, "C-1", 3));
    luego(() => medir(ana, "C-1", 4));
    await alDia();
    const perdido = () => listarConflictos(beto.sesion).map(({ campos }) => campos.at(-1)!.perdio);
    expect(perdido()).toEqual(["3"]);
    luego(() => medir(beto, "C-1", 2));
    expect(perdido()).toEqual([]);
    luego(() => beto.sesion.deshacer());
    expect(perdido()).toEqual(["3"]);
  },
);

it("lo que se rehace después va con su partida, aunque tomara otro código", async () => {
  const { ana, beto, luego, alDia } = await obra();
  luego(() => agregar(ana, "a", "Muro", 25, 0));
  luego(() => agregar(beto, "b", "Cuneta", 4, 0));
  luego(() =>
    beto.sesion.guardarFilas("costos", [{ id: "c", fecha: "2026-03-09", par: "AD-02", importe: 9 }]),
  );
  luego(() => beto.sesion.deshacer());
  await alDia();
  luego(() => beto.sesion.rehacer());
  await alDia();
  const { db } = ana.sesion;
  expect(db.obtener("costos", "c")?.par).toBe(db.obtener("contrato", "b")!.cod);
});

it.each<[tabla: keyof typeof NOMBRAN, cod: string, suyo: FilaParcial, otro: FilaParcial, siguiente: string]>([
  ["contrato", "AD-02", { desc: "Muro" }, { desc: "Cuneta" }, "AD-02-2"],
  ["ampliaciones", "AP-02", { f_ini: "2026-04-01" }, { f_ini: "2026-05-01" }, "AP-03"],
  ["suspensiones", "SU-02", { f_ini: "2026-04-01" }, { f_ini: "2026-05-01" }, "SU-03"],
  ["mgg", "MGG-02", { desde: "2026-04-01" }, { desde: "2026-05-01" }, "MGG-03"],
  ["mcd", "MCD-02", { concepto: "Andamios" }, { concepto: "Bombeo" }, "MCD-03"],
  ["modif_docs", "AD-02", { resolucion: "R.G. 50" }, { resolucion: "R.G. 61" }, "AD-03"],
])(
  "dos registran en %s con el código %s: todo lo que nombra a cada una sigue con la suya",
  async (tabla, cod, suyo, otro, siguiente) => {
    const { ana, beto, luego, alDia } = await obra();
    for (const [{ sesion }, id, datos] of [
      [ana, "a", suyo],
      [beto, "b", otro],
    ] as const) {
      luego(() => sesion.guardarFilas(tabla, [{ id, cod, ...datos }]));
      for (const [cita, campo] of NOMBRAN[tabla])
        luego(() => sesion.guardarFilas(cita, [{ id: `de ${id}`, [campo]: cod, per: 1 }]));
    }
    await alDia();
    for (const { db } of [ana.sesion, beto.sesion])
      for (const [id, suyo] of [
        ["a", cod],
        ["b", siguiente],
      ] as const) {
        expect(db.obtener(tabla, id)?.cod).toBe(suyo);
        for (const [cita, campo] of NOMBRAN[tabla])
          expect([cita, db.obtener(cita, `de ${id}`)?.[campo]]).toEqual([cita, suyo]);
      }
    expect([ana, beto].map(perdio)).toEqual([[], [expect.stringContaining(cod)]]);
  },
);

it.each([
  ["Borrador", "Aprobada", "V4 V3"],
  ["Aprobada", "Borrador", "V3 V4"],
  // Distintas por su documento: ninguna se edita.
  ["Aprobada", "Aprobada", "V3 V3"],
])(
  "dos versiones del programa con el mismo código, %s y %s: la aprobada lo conserva y nada queda por subir",
  async (deAna, deBeto, quedan) => {
    const { ana, beto, luego, alDia } = await obra();
    luego(() => ana.sesion.guardarFilas("programa_version", [{ id: "a", cod: "V3", estado: deAna }]));
    luego(() => beto.sesion.guardarFilas("programa_version", [{ id: "b", cod: "V3", estado: deBeto }]));
    await luego(ana.subir);
    await luego(beto.subir);
    await alDia();
    for (const { db } of [ana.sesion, beto.sesion]) {
      expect(["a", "b"].map(id => db.obtener("programa_version", id)?.cod).join(" ")).toBe(quedan);
      expect(db.contarPendientes()).toBe(0);
    }
  },
);

it.each<[caso: string, deAna: FilaParcial, deBeto: FilaParcial, quedan: string]>([
  ["distintos y aprobados", { resolucion: "R 50" }, { resolucion: "R 61" }, "a AD-02, b AD-03"],
  ["uno en borrador", { estado: "Borrador" }, { resolucion: "R 61" }, "a AD-03, b AD-02"],
  [
    "de la misma resolución",
    { resolucion: "R.G. 50", causal: "Emergencia" },
    { resolucion: "RG N° 050" },
    "a AD-02",
  ],
])("dos adicionales con el mismo código, %s: cada partida con el suyo", async (_, deAna, deBeto, quedan) => {
  for (const orden of ["ana", "beto"] as const) {
    const juntos = await obra();
    const { ana, beto, luego, alDia } = juntos;
    const bases_fad = JSON.stringify({ "~filas": { modif_docs: {} } });
    luego(() =>
      ana.sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 1, estado: "Cerrado", bases_fad }] }, {}),
    );
    await alDia();
    for (const [{ sesion }, id, suyo] of [
      [ana, "a", deAna],
      [beto, "b", deBeto],
    ] as const) {
      luego(() => sesion.guardarFilas("modif_docs", [{ id, cod: "AD-02", estado: "Aprobado", ...suyo }]));
      const partida = { id, cod: "N-1", desc: id, und: "m", cbase: 0, pu: 5, origen: "Adicional" };
      luego(() => sesion.guardarFilas("contrato", [{ ...partida, ...APROBADA, doc: "AD-02" }]));
      const linea = { id, num: id, tipo: "Adicional", par: "N-1", cant: 1, ...APROBADA, doc: "AD-02" };
      luego(() => sesion.guardarFilas("modificaciones", [linea]));
    }
    await luego(juntos[orden].subir);
    await alDia();
    for (const { db } of [ana.sesion, beto.sesion]) {
      const documentos = db.listado("modif_docs").map(({ id, cod }) => `${id} ${cod}`);
      expect(documentos.sort().join(", ")).toBe(quedan);
      const suyos = ["a", "b"].map(id => db.obtener("modif_docs", id)?.cod ?? "AD-02");
      for (const tabla of ["contrato", "modificaciones"] as const)
        expect(["a", "b"].map(id => db.obtener(tabla, id)?.doc)).toEqual(suyos);
      expect(db.contarPendientes()).toBe(0);
    }
  }
});

it("un papel que dos anotan a su manera es uno, y lo que lo nombra sigue con él", async () => {
  const { ana, beto, luego, alDia } = await obra();
  for (const [{ sesion }, id, numero] of [
    [ana, "a", "CF 001-2026"],
    [beto, "b", "CF-1/2026"],
  ] as const) {
    const garantia = { id, tipo: "Fiel cumplimiento", numero } as const;
    luego(() => sesion.guardarFilas("garantias", [garantia]));
    luego(() =>
      sesion.guardarFilas("garantia_renov", [
        { id, garantia: numero, fecha: id === "a" ? "2026-04-01" : "2026-05-01" },
      ]),
    );
    luego(() =>
      sesion.guardarFilas("mgg_comprobantes", [
        { id, mgg: "MGG-01", numero, fecha: "2026-04-01", importe: 9 },
      ]),
    );
  }
  await alDia();
  expect([ana, beto].map(({ sesion }) => listarConflictos(sesion))).toEqual([[], []]);
  for (const { db } of [ana.sesion, beto.sesion]) {
    const suyos = (["garantias", "mgg_comprobantes"] as const).map(tabla =>
      db.listado(tabla).map(({ id }) => id),
    );
    expect(suyos).toEqual([["a"], ["a"]]);
    expect(db.listado("garantia_renov").map(({ garantia }) => garantia)).toEqual([
      "CF 001-2026",
      "CF 001-2026",
    ]);
    expect(db.contarPendientes()).toBe(0);
  }
});

it.each([
  ["mgg", "MGG", "~mayores", [{ id: "z", cod: "MGG-01" }]],
  ["modif_docs", "AD", "~filas", { z: { cod: "AD-01" } }],
] as const)(
  "el documento de %s que ya se presentó en un cierre conserva su número",
  async (tabla, serie, base, suyos) => {
    const { ana, beto, luego, alDia } = await obra();
    const documento = (id: string, desde: string) => ({
      ...{ id, cod: `${serie}-01`, estado: "Aprobado", resolucion: id },
      ...(tabla === "mgg" && { desde }),
    });
    const presentados = JSON.stringify({ [base]: { [tabla]: suyos } });
    luego(() => ana.sesion.guardarFilas(tabla, [documento("z", "2026-03-02")]));
    luego(() =>
      ana.sesion.aplicarOperacion(
        "Cerrar",
        { cierres: [{ per: 1, estado: "Cerrado", bases_fad: presentados }] },
        {},
      ),
    );
    await luego(ana.subir);
    luego(() => beto.sesion.guardarFilas(tabla, [documento("b", "2026-04-02")]));
    luego(() =>
      beto.sesion.guardarFilas("modificaciones", [
        { num: "1", tipo: "Adicional", par: "C-1", cant: 1, ...APROBADA, doc: "AD-01" },
      ]),
    );
    await alDia();
    for (const { sesion } of [ana, beto])
      expect(
        sesion.db
          .listado(tabla)
          .map(({ id, cod }) => `${id} ${cod}`)
          .sort(),
      ).toEqual([`b ${serie}-02`, `z ${serie}-01`]);
  },
);

it.each([{ cant: 8 }, { fecha: "2026-04-30" }, { estado: "Aprobado" }])(
  "al cambiar de código la partida de un avance, queda lo que su autor hacía a la vez en él: %o",
  async cambio => {
    const { ana, beto, luego, alDia } = await obra();
    luego(() => registrar(beto, "b", "Muro", 25));
    luego(() =>
      beto.sesion.guardarFilas("avances", [{ id: "v", fecha: "2026-03-31", par: "AD-02", cant: 5 }]),
    );
    await beto.subir();
    luego(() => registrar(ana, "a", "Cuneta", 30));
    luego(() => beto.sesion.guardarFilas("avances", [{ id: "v", ...cambio }]));
    await luego(ana.subir);
    await alDia();
    for (const { db } of [ana.sesion, beto.sesion])
      expect(db.obtener("avances", "v")).toMatchObject({ par: db.obtener("contrato", "b")!.cod, ...cambio });
    expect(perdio(beto)).toEqual(["Contrato: Código AD-02"]);
  },
);

it.each<[caso: string, deAna: FilaParcial, deBeto: FilaParcial, quedan: string, resolucion?: string]>([
  ["distintos", {}, { par: "C-2" }, "a MM-04 AD-01-7, b MM-05 AD-01-8"],
  ["el segundo, aprobado", {}, { par: "C-2", estado: "Aprobado" }, "a MM-05 AD-01-7, b MM-04 AD-01-8"],
  ["el segundo, con su resolución", {}, { par: "C-2" }, "a MM-05 AD-01-7, b MM-04 AD-01-8", "R 61"],
  ["con una misma partida", {}, { num: "AD-01-9" }, "a MM-04 AD-01-7, b MM-04 AD-01-9"],
  ["que ya estaba", { doc: "MM-03" }, { par: "C-2", doc: "MM-03" }, "a MM-03 AD-01-7, b MM-03 AD-01-8"],
])(
  "dos mayores metrados que se llaman igual, %s: cada uno con sus partidas",
  async (_, deAna, deBeto, quedan, resolucion) => {
    const { ana, beto, luego, alDia } = await obra();
    const registrar = ({ sesion }: Persona, fila: FilaParcial) =>
      luego(() =>
        sesion.guardarFilas("modificaciones", [
          {
            num: "AD-01-7",
            tipo: "Mayor metrado",
            par: "C-1",
            cant: 4,
            fecha: "2026-03-05",
            doc: "MM-04",
            ...fila,
          },
        ]),
      );
    registrar(ana, { id: "z", num: "AD-01-6", doc: "MM-03" });
    luego(() =>
      ana.sesion.guardarFilas("contrato", [{ item: "02", cod: "C-2", desc: "Muro", und: "m", pu: 5 }]),
    );
    await alDia();
    registrar(ana, { id: "a", ...deAna });
    registrar(beto, { id: "b", ...deBeto });
    if (resolucion) luego(() => beto.sesion.guardarFilas("modif_docs", [{ cod: "MM-04", resolucion }]));
    await alDia();
    for (const { sesion } of [ana, beto]) {
      const filas = sesion.db
        .listado("modificaciones")
        .flatMap(f => (f.id === "z" ? [] : `${f.id} ${f.doc} ${f.num}`));
      expect(filas.sort().join(", ")).toBe(quedan);
    }
  },
);

it("el documento que tomó otro número sigue aparte, aunque la conexión se cortara antes de subirlo y otro ya lo usara", async () => {
  const { servidor, ana, beto, luego, alDia } = await obra();
  const registrar = ({ sesion }: Persona, id: string, doc: string, par: string) =>
    luego(() => sesion.guardarFilas("modificaciones", [{ id, doc, par, tipo: "Mayor metrado", cant: 4 }]));
  luego(() =>
    ana.sesion.guardarFilas("contrato", [{ item: "02", cod: "C-2", desc: "Muro", und: "m", pu: 5 }]),
  );
  await alDia();
  registrar(ana, "a", "MM-04", "C-1");
  await ana.subir();
  registrar(beto, "b", "MM-04", "C-2");
  let leidos = 0;
  servidor.cortar = metodo => (metodo === "GET" && ++leidos === 3 ? "antes" : undefined);
  await expect(beto.subir()).rejects.toThrow("Sin conexión");
  servidor.cortar = () => undefined;
  expect(beto.sesion.db.obtener("modificaciones", "b")).toMatchObject({ doc: "MM-05" });
  registrar(ana, "c", "MM-05", "C-1");
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(
      sesion.db
        .listado("modificaciones")
        .map(({ id, doc }) => `${id} ${doc}`)
        .sort(),
    ).toEqual(["a MM-04", "b MM-06", "c MM-05"]);
});

it("los mayores gastos que uno quita con su ampliación, y el otro acredita, vuelven con ella", async () => {
  for (const orden of ["ana", "beto"] as const) {
    const juntos = await obra();
    const { ana, beto, luego, alDia } = juntos;
    luego(() => ana.sesion.guardarFilas("ampliaciones", [{ id: "a", cod: "AP-01", f_ini: "2026-04-01" }]));
    luego(() => ana.sesion.guardarFilas("mgg", [{ id: "m", cod: "MGG-01", amp: "AP-01" }]));
    await alDia();
    luego(() => ana.sesion.borrarFilas("mgg", ["m"]));
    luego(() => ana.sesion.borrarFilas("ampliaciones", ["a"]));
    const recibo = { mgg: "MGG-01", numero: "1", fecha: "2026-04-01", importe: 9 };
    luego(() => beto.sesion.guardarFilas("mgg_comprobantes", [recibo]));
    await luego(juntos[orden].subir);
    await alDia();
    for (const { db } of [ana.sesion, beto.sesion])
      expect([db.obtener("mgg", "m")?.amp, db.obtener("ampliaciones", "a")?.cod]).toEqual(["AP-01", "AP-01"]);
  }
});
