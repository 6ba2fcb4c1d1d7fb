import { beforeEach, expect, it } from "vitest";
import { Partida } from "../../../pruebas/avances-entre-varios";
import { type DosPersonas, dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import { cargarSql } from "../db/sqlite";
import { vistaSustento } from "../servicios/ejecucion/sustentos";
import { operarSustento } from "../servicios/ejecucion/sustentos-operar";
import { escribir } from "../servicios/presupuesto-de-prueba";
import { sincronizarAntesDeCerrar } from "./antes-de-cerrar";
import { avisosAlSincronizar } from "./avisos-al-sincronizar";
import { listarConflictos } from "./conflictos";
import { recuperarConflicto } from "./recuperar-conflicto";

let obra: DosPersonas;
const AVANCE = { id: "v", par: "P", fecha: "2026-03-10", cant: 0, estado: "Borrador" };
const PARTIDA = { item: "01", cod: "P", desc: "Losa", und: "und" };

beforeEach(async () => {
  obra = await dosPersonas(sesion => {
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
    escribir(sesion, "contrato", { ...PARTIDA, cbase: 100, pu: 10, estado: "Aprobado", origen: "Base" });
    escribir(sesion, "avances", AVANCE);
    escribir(sesion, "modificaciones", { ...AVANCE, num: "M-1", tipo: "Mayor metrado" });
  });
});

type Fila = [elem: string, cdir: number];
const medir = ({ sesion }: Persona, amb: string, ...filas: Fila[]) =>
  obra.luego(() =>
    operarSustento(sesion, {
      ...{ amb, reg: "v", op: "guardar" },
      filas: filas.map(([elem, cdir]) => ({ id: elem, elem, cdir })),
    }),
  );
/** Lo que leyó en sus conflictos desde la última vez. */
function perdio({ sesion }: Persona): string[] {
  const leidos = listarConflictos(sesion).map(({ campos }) => {
    const valores = new Map(campos.map(({ campo, perdio }) => [campo, perdio]));
    return ["Fecha", "Elemento / eje / frente", "Cantidad directa", "Cantidad"]
      .flatMap(c => valores.get(c) ?? [])
      .join(" ");
  });
  for (const { id } of sesion.db.conflictos()) sesion.db.olvidarConflicto(id);
  return leidos;
}
/** «15 = eje 1 + eje 2»: lo que se paga y las filas de su planilla. */
const hoja = ({ sesion }: Persona, amb: "avance" | "modif") => {
  const { reg, filas, coincide } = vistaSustento(sesion, amb, "v")!;
  return `${reg.cant} ${coincide ? "=" : "≠"} ${filas.map(({ elem }) => elem).join(" + ")}`;
};

type Paso = readonly [quien: "ana" | "beto", ...filas: Fila[]];
const EJES: Fila[] = [
  ["eje 1", 10],
  ["eje 2", 20],
];

it.each<[caso: string, juntos: Fila[], pasos: Paso[], queda: string, ana: string[], beto: string[]]>([
  [
    "los dos lo miden entero: queda una planilla, y quien perdió lee la suya",
    [],
    [
      ["ana", ["muro", 5], ["losa", 3]],
      ["beto", ["todo", 7]],
    ],
    "7 = todo",
    ["muro 5", "losa 3"],
    [],
  ],
  [
    "y les da lo mismo",
    [],
    [
      ["beto", ["muro", 5], ["losa", 3]],
      ["ana", ["todo", 8]],
    ],
    "8 = todo",
    [],
    ["muro 5", "losa 3"],
  ],
  [
    "los dos siguen una planilla que ya estaba",
    EJES,
    [
      ["ana", ["eje 3", 4]],
      ["beto", ["eje C", 6]],
    ],
    "36 = eje 1 + eje 2 + eje C",
    ["eje 3 4"],
    [],
  ],
  [
    "también si sincroniza antes quien corrigió primero",
    EJES,
    [
      ["ana", ["eje 1", 11]],
      ["beto", ["eje 2", 25]],
    ],
    "36 = eje 1 + eje 2",
    [],
    [],
  ],
  [
    "cada uno corrige una fila distinta: valen las dos correcciones, y nadie perdió nada",
    EJES,
    [
      ["beto", ["eje 1", 11]],
      ["ana", ["eje 2", 25]],
    ],
    "36 = eje 1 + eje 2",
    [],
    [],
  ],
  [
    "también si les da lo mismo",
    EJES,
    [
      ["ana", ["eje 3", 4]],
      ["beto", ["eje C", 4]],
    ],
    "34 = eje 1 + eje 2 + eje C",
    ["eje 3 4"],
    [],
  ],
])("%s", async (_, juntos, pasos, queda, ...pierden) => {
  for (const amb of ["avance", "modif"] as const) {
    if (juntos.length > 0) medir(obra.ana, amb, ...juntos);
    await obra.alDia();
    for (const [quien, ...filas] of pasos) medir(obra[quien], amb, ...filas);
    await obra.alDia();
    const personas = [obra.ana, obra.beto];
    expect(personas.map(p => hoja(p, amb))).toEqual([queda, queda]);
    expect(personas.map(perdio)).toEqual(pierden);
  }
});

it("cada uno corrige una fila y a los dos les da lo mismo: vale la suma de las dos, aunque otro la aprobara entre tanto", async () => {
  medir(obra.ana, "avance", ...EJES);
  await obra.alDia();
  obra.luego(() => obra.beto.sesion.guardarFilas("avances", [{ id: "v", estado: "Aprobado" }]));
  await obra.beto.subir();
  medir(obra.ana, "avance", ["eje 1", 12]);
  medir(obra.beto, "avance", ["eje 2", 22]);
  await obra.alDia();
  for (const persona of [obra.ana, obra.beto]) expect(hoja(persona, "avance")).toBe("34 = eje 1 + eje 2");
});

it("uno escribe la cantidad y el otro la mide: lo que queda escrito no lleva la planilla del otro", async () => {
  medir(obra.ana, "avance", ["muro", 8]);
  obra.luego(() => obra.beto.sesion.guardarFilas("avances", [{ id: "v", cant: 7 }]));
  await obra.alDia();
  expect([obra.ana, obra.beto].map(p => hoja(p, "avance"))).toEqual(["7 = ", "7 = "]);
  expect(perdio(obra.ana)).toEqual(["muro 8", "8"]);
});

it.each<[caso: string, sinSaber: Fila, queda: string, perdidas: string[]]>([
  [
    "lo que se mide sin saber que el avance pasó a otro mes no se va con él",
    ["eje 3", 4],
    "30",
    ["eje 3 4", "10/03/2026 34"],
  ],
  ["lo que se corrige en sus filas, sí: se lee en qué mes quedó", ["eje 1", 14], "34", ["10/03/2026"]],
])("%s", async (_, sinSaber, cant, perdidas) => {
  medir(obra.beto, "avance", ...EJES);
  await obra.alDia();
  obra.luego(() => obra.ana.sesion.guardarFilas("avances", [{ id: "v", fecha: "2026-04-10" }]));
  medir(obra.beto, "avance", sinSaber);
  await obra.alDia();
  const queda = `${cant} = eje 1 + eje 2`;
  expect([obra.ana, obra.beto].map(p => hoja(p, "avance"))).toEqual([queda, queda]);
  expect(perdio(obra.beto)).toEqual(perdidas);
});

it("la cantidad que se escribió y se perdió se lee aunque después su autor la mida", async () => {
  for (const [quien, cant] of [
    ["beto", 2],
    ["ana", 3],
  ] as const)
    obra.luego(() => obra[quien].sesion.guardarFilas("avances", [{ id: "v", cant }]));
  await obra.alDia();
  medir(obra.beto, "avance", ["muro", 8]);
  await obra.alDia();
  expect(perdio(obra.beto)).toEqual(["2"]);
});

it("la cantidad que se escribió se lee aunque la reemplace lo que midieron otros dos a la vez", async () => {
  const partida = new Partida(await cargarSql(), ["Ana", "Beto", "Carla"]);
  await partida.compartir();
  const guion =
    "Ana escribe 1 202, Ana sube, Beto mide 1 236, Carla mide 1 253, Carla sube, Beto sube, Ana sube";
  for (const paso of guion.split(", ")) await partida.paso(paso);
  expect(listarConflictos(partida.personas[0]!.sesion)).toMatchObject([
    { campos: [{ campo: "Cantidad", perdio: "202" }] },
  ]);
});

it("quien perdió sus filas las trae de vuelta, y la cantidad las sigue", async () => {
  medir(obra.ana, "avance", ["muro", 8]);
  medir(obra.beto, "avance", ["losa", 7]);
  await obra.alDia();
  const { sesion } = obra.ana;
  const ofrecidos = listarConflictos(sesion).filter(({ recuperable }) => recuperable);
  expect(ofrecidos.map(({ tabla }) => tabla)).toEqual(["Planilla de metrado ejecutado"]);
  const fila = sesion.db.conflictos().find(({ id }) => id === ofrecidos[0]!.id)!;
  obra.luego(() => recuperarConflicto(sesion, fila));
  await obra.alDia();
  expect([obra.ana, obra.beto].map(p => hoja(p, "avance"))).toEqual(["15 = losa + muro", "15 = losa + muro"]);
  expect(listarConflictos(sesion)).toEqual([]);
});

it("quien aprobó la cantidad que otro cambiaba ve la de ahora antes de aprobarla", async () => {
  obra.luego(() => obra.beto.sesion.guardarFilas("avances", [{ id: "v", cant: 7 }]));
  obra.luego(() => obra.ana.sesion.guardarFilas("avances", [{ id: "v", estado: "Aprobado" }]));
  await obra.alDia();
  expect(listarConflictos(obra.ana.sesion)).toMatchObject([
    {
      campos: [
        { campo: "Cantidad", quedo: "7", perdio: "" },
        { campo: "Estado", quedo: "Borrador", perdio: "Aprobado" },
      ],
      accion: "aprobar",
    },
  ]);
});

it("la que nunca cuadró queda como está cuando otro escribe en otra fila", async () => {
  medir(obra.ana, "avance", ["muro", 8]);
  obra.luego(() => obra.ana.sesion.db.escribir("avances", { id: "v", cant: 9 }));
  await obra.alDia();
  obra.luego(() => obra.beto.sesion.guardarFilas("avances", [{ ...AVANCE, id: "otro", cant: 1 }]));
  await obra.alDia();
  expect([obra.ana, obra.beto].map(p => hoja(p, "avance"))).toEqual(["9 ≠ muro", "9 ≠ muro"]);
});

it("la planilla de un mes cerrado se conserva como se valorizó", async () => {
  medir(obra.ana, "avance", ["muro", 8]);
  await obra.alDia();
  const { db } = obra.beto.sesion;
  // Como quedaba antes, con las filas de los dos.
  obra.luego(() =>
    db.escribir("planilla_avance", { elem: "losa", reg: "v", par: "P", cdir: 7, forma: "cant" }),
  );
  obra.luego(() => db.transaccion(() => db.escribir("cierres", { per: 1, estado: "Cerrado" })));
  await obra.alDia();
  expect([obra.ana, obra.beto].map(p => hoja(p, "avance"))).toEqual(["8 ≠ muro + losa", "8 ≠ muro + losa"]);
});

it("lo medido en un mes que otro cerró se lee así, y vuelve entero si se reabre", async () => {
  const { ana, beto, luego, alDia } = obra;
  const { db } = beto.sesion;
  luego(() => ana.sesion.guardarFilas("avances", [{ ...AVANCE, id: "n", fecha: "2026-03-20" }]));
  const filas = EJES.map(([elem, cdir]) => ({ id: elem, elem, cdir }));
  luego(() => operarSustento(ana.sesion, { amb: "avance", reg: "n", op: "guardar", filas }));
  luego(() => db.transaccion(() => db.escribir("cierres", { id: "c", per: 1, estado: "Cerrado" })));
  await beto.subir();
  await alDia();
  const leidos = () => listarConflictos(ana.sesion).map(({ motivo, recuperable }) => [motivo, recuperable]);
  const cerrado = [expect.stringMatching(/^El período 1 ya está cerrado/), false];
  expect(leidos()).toEqual([cerrado, cerrado, cerrado]);

  luego(() => db.transaccion(() => db.borrar("cierres", "c")));
  await alDia();
  expect(leidos().map(([, recuperable]) => recuperable)).toEqual([false, false, true]);
  const suyo = ana.sesion.db.conflictos().find(({ row_id }) => row_id === "n")!;
  luego(() => recuperarConflicto(ana.sesion, suyo));
  await alDia();
  expect(vistaSustento(beto.sesion, "avance", "n")).toMatchObject({ reg: { cant: 30 }, coincide: true });
  expect(leidos()).toEqual([]);
});

it("los dos crean el avance, uno lo mide y el otro lo escribe: la cantidad escrita no se ofrece de vuelta", async () => {
  const { ana, beto, luego, alDia } = obra;
  const crear = ({ sesion }: Persona, ref: string, cant: number) =>
    luego(() => sesion.guardarFilas("avances", [{ ...AVANCE, id: "n", ref, cant }]));
  crear(ana, "AV-2", 12);
  crear(beto, "AV-3", 0);
  luego(() =>
    operarSustento(beto.sesion, { amb: "avance", reg: "n", op: "guardar", filas: [{ id: "m", cdir: 15 }] }),
  );
  await alDia();
  const [perdido] = listarConflictos(ana.sesion);
  expect(perdido!.campos.map(({ quedo, perdio }) => [quedo, perdio])).toContainEqual(["15", "12"]);
  expect(perdido).toMatchObject({
    motivo: expect.stringContaining("suma de su planilla"),
    recuperable: false,
  });
});

const DUENO = { avance: "avances", modif: "modificaciones" } as const;
const PLANILLA = { avance: "planilla_avance", modif: "planilla_modif" } as const;
/** Un avance, o una modificación, que ya se medía antes de compartir la obra. */
const yaMedido = (estado: string, amb: keyof typeof DUENO = "avance") =>
  dosPersonas(sesion => {
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
    escribir(sesion, "contrato", { ...PARTIDA, cbase: 100, pu: 10, estado: "Aprobado", origen: "Base" });
    escribir(sesion, "avances", { ...AVANCE, id: "ejecutado", cant: 3, estado: "Aprobado" });
    const suyo = amb === "modif" && { num: "M-1", tipo: "Mayor metrado", doc: "RD 1" };
    escribir(sesion, DUENO[amb], { ...AVANCE, cant: 30, estado, ...suyo });
    for (const [elem, cdir] of EJES)
      escribir(sesion, PLANILLA[amb], { id: elem, reg: "v", par: "P", tipo: "Fila", elem, cdir });
  });

/** Con lo que aprobó la modificación. */
function cerrar({ sesion }: Persona): void {
  const usado = { contrato: {}, modificaciones: { v: [] } };
  const cierre = { per: 1, estado: "Cerrado", bases_fad: JSON.stringify({ "~usado": usado }) };
  sesion.aplicarOperacion("Cerrar", { cierres: [cierre] }, {});
}

it("lo que ya medía una planilla sigue en ella si los dos le agregan una fila, aunque se escribiera después que la cantidad", async () => {
  obra = await yaMedido("Borrador");
  const { ana, beto, luego } = obra;
  medir(ana, "avance", ["de ana", 1]);
  medir(beto, "avance", ["de beto", 2]);
  for (const { subir } of [beto, ana, beto, ana]) await luego(subir);
  for (const persona of [ana, beto]) expect(hoja(persona, "avance")).toBe("32 = eje 1 + eje 2 + de beto");
  expect([ana, beto].map(perdio)).toEqual([["de ana 1"], []]);
});

it.each([
  ["avance", ""],
  ["avance", ", también si la conexión se corta"],
  ["modif", ""],
] as const)(
  "si dos corrigen a la vez una planilla aprobada (%s), los dos leen que quedó por aprobar%s",
  async (amb, seCorta) => {
    obra = await yaMedido("Aprobado", amb);
    const { ana, beto, luego } = obra;
    medir(ana, amb, ["eje 1", 11]);
    medir(beto, amb, ["eje 2", 22]);
    const leidos = new Map([ana, beto].map(persona => [persona, [] as unknown[]]));
    await luego(ana.subir);
    // Ya tiene la suma, y le falta subirla.
    if (seCorta) await beto.subirACortes(3);
    for (const persona of [beto, ana, beto]) {
      const avisos = avisosAlSincronizar(persona.sesion);
      leidos.get(persona)!.push(...avisos(await luego(persona.subir), undefined));
    }
    for (const persona of [ana, beto]) {
      expect(persona.sesion.db.obtener(DUENO[amb], "v")).toMatchObject({ cant: 33, estado: "Borrador" });
      const cual = amb === "avance" ? "P Losa" : "M-1 P Losa";
      expect(leidos.get(persona)).toEqual([[expect.stringContaining("hasta que se apruebe otra vez"), cual]]);
    }
    luego(() => beto.sesion.guardarFilas(DUENO[amb], [{ id: "v", estado: "Aprobado" }]));
    await obra.alDia();
    expect(ana.sesion.db.obtener(DUENO[amb], "v")).toMatchObject({ cant: 33, estado: "Aprobado" });
  },
);

it.each(["avance", "modif"] as const)(
  "lo medido (%s) que uno borra mientras otro lo cambia vuelve con su planilla, aunque su cantidad se escribiera antes",
  async amb => {
    obra = await yaMedido("Aprobado", amb);
    const { ana, beto, luego } = obra;
    luego(() => ana.sesion.borrarFilas(DUENO[amb], ["v"]));
    luego(() => beto.sesion.guardarFilas(DUENO[amb], [{ id: "v", doc: "RD 2" }]));
    await obra.alDia();
    for (const persona of [ana, beto]) expect(hoja(persona, amb)).toBe("30 = eje 1 + eje 2");
  },
);

it("también con lo que su autor corrigió en ella antes de que el otro lo borrara", async () => {
  for (const primero of ["ana", "beto"] as const) {
    obra = await yaMedido("Aprobado");
    const { ana, beto, luego } = obra;
    medir(ana, "avance", ["eje 1", 15]);
    luego(() => beto.sesion.borrarFilas("avances", ["v"]));
    luego(() => ana.sesion.guardarFilas("avances", [{ id: "v", doc: "RD 2" }]));
    await luego(obra[primero].subir);
    await obra.alDia();
    for (const persona of [ana, beto]) expect(hoja(persona, "avance")).toBe("35 = eje 1 + eje 2");
    expect([ana, beto].map(perdio)).toEqual([[], [""]]);
  }
});

it("la planilla que espera a quien escribió la cantidad se arregla al otro día, aunque él no vuelva", async () => {
  const { ana, beto, luego, alDia, pasan } = obra;
  medir(ana, "avance", ...EJES);
  await alDia();
  luego(() => operarSustento(beto.sesion, { amb: "avance", reg: "v", op: "eliminar", ids: ["eje 1"] }));
  // Suman lo mismo que antes.
  medir(ana, "avance", ["eje 1", 12], ["eje 2", 18]);
  await luego(beto.subir);
  await luego(ana.subir);
  expect(hoja(ana, "avance")).toBe("20 ≠ eje 1 + eje 2");
  pasan(2);
  await ana.subir();
  expect(hoja(ana, "avance")).toBe("30 = eje 1 + eje 2");
});

it("vuelve con lo que quedaba en su planilla, aunque dos la cambiaran a la vez", async () => {
  const { ana, beto, luego, alDia } = obra;
  medir(ana, "avance", ...EJES);
  await alDia();
  medir(ana, "avance", ["eje 1", 15]);
  medir(beto, "avance", ["eje 2", 21]);
  luego(() => beto.sesion.borrarFilas("avances", ["v"]));
  luego(() => operarSustento(ana.sesion, { amb: "avance", reg: "v", op: "eliminar", ids: ["eje 1"] }));
  await alDia();
  for (const persona of [ana, beto]) expect(hoja(persona, "avance")).toBe("21 = eje 2");
});

it.each([
  ["", [], "ana"],
  [", suba antes quien suba", [], "beto"],
  [", aunque uno agregara otra", [["eje 3", 5]], "beto"],
] as const)(
  "si cada uno quita una fila distinta, queda la de quien escribió la cantidad, y el otro lo lee%s",
  async (_, agrega, primero) => {
    const { ana, beto, luego, alDia } = obra;
    medir(ana, "avance", ...EJES);
    luego(() => ana.sesion.guardarFilas("avances", [{ id: "v", estado: "Aprobado" }]));
    await alDia();
    const quitar = ({ sesion }: Persona, id: string) =>
      luego(() => operarSustento(sesion, { amb: "avance", reg: "v", op: "eliminar", ids: [id] }));
    quitar(beto, "eje 1");
    if (agrega.length > 0) medir(beto, "avance", ...agrega.map(([elem, cdir]): Fila => [elem, cdir]));
    quitar(ana, "eje 2");
    await luego(obra[primero].subir);
    await alDia();
    for (const persona of [ana, beto]) expect(hoja(persona, "avance")).toBe("10 = eje 1");
    expect([ana, beto].map(({ sesion }) => listarConflictos(sesion).length)).toEqual([0, 1 + agrega.length]);
    // Quien quita toda la planilla deja la cantidad que ve, y sigue aprobada.
    quitar(beto, "eje 1");
    await alDia();
    for (const persona of [ana, beto]) expect(hoja(persona, "avance")).toBe("10 = ");
    expect(ana.sesion.db.obtener("avances", "v")).toMatchObject({ estado: "Aprobado" });
  },
);

it.each([2, 3, 4])(
  "quien sigue midiendo después de cortarse su pedido %i no deja una cantidad que su planilla no suma",
  async corte => {
    const { ana, beto, luego, alDia, servidor } = obra;
    medir(ana, "avance", ...EJES);
    await alDia();
    medir(beto, "avance", ["eje 3", 100]);
    medir(ana, "avance", ["eje 2", 200]);
    await luego(ana.subir);
    let pedidos = 0;
    servidor.cortar = () => (++pedidos === corte ? "antes" : undefined);
    await expect(beto.subir()).rejects.toThrow("Sin conexión");
    servidor.cortar = () => undefined;
    medir(beto, "avance", ["eje 3", 150]);
    await luego(beto.subir);
    await alDia();
    for (const persona of [ana, beto]) expect(hoja(persona, "avance")).toBe("360 = eje 1 + eje 2 + eje 3");
  },
);

it.each(["ana", "beto"] as const)(
  "la cantidad que se escribió antes que la planilla que la suma no la pierde si los dos la reparten (antes, %s)",
  async primero => {
    const { ana, beto, luego, alDia } = obra;
    luego(() => ana.sesion.guardarFilas("avances", [{ id: "v", cant: 30, estado: "Aprobado" }]));
    medir(ana, "avance", ...EJES);
    await alDia();
    medir(ana, "avance", ["eje 1", 25], ["eje 2", 5]);
    medir(beto, "avance", ["eje 1", 0], ["eje 3", 10]);
    await luego(obra[primero].subir);
    await alDia();
    for (const persona of [ana, beto]) expect(hoja(persona, "avance")).toMatch(/^\d+ = eje 1 \+ eje 2/);
  },
);

it.each(["ana", "beto"] as const)(
  "lo que ya se medía antes de compartir pasa a otro mes con su planilla, aunque otro la corrija a la vez (antes, %s)",
  async primero => {
    obra = await yaMedido("Aprobado");
    const { ana, beto, luego } = obra;
    luego(() => beto.sesion.guardarFilas("avances", [{ id: "v", fecha: "2026-04-10" }]));
    medir(ana, "avance", ["eje 1", 14]);
    await luego(obra[primero].subir);
    await obra.alDia();
    for (const persona of [ana, beto]) expect(hoja(persona, "avance")).toBe("34 = eje 1 + eje 2");
  },
);

it("quien corrige la planilla de una modificación que otro valorizó entre tanto no la deja sin filas", async () => {
  obra = await yaMedido("Aprobado", "modif");
  const { ana, beto, luego } = obra;
  luego(() => cerrar(ana));
  medir(beto, "modif", ["eje 2", 22]);
  await obra.alDia();
  for (const persona of [ana, beto]) expect(hoja(persona, "modif")).toBe("30 ≠ eje 1 + eje 2");
});

it("lo que se agregó a una planilla de un mes que otro cerró se lee una vez, y no también en la cantidad", async () => {
  medir(obra.ana, "avance", ["muro", 8]);
  await obra.alDia();
  medir(obra.beto, "avance", ["muro", 8], ["losa", 7]);
  obra.luego(() => cerrar(obra.ana));
  await obra.luego(obra.ana.subir);
  await obra.alDia();
  expect(listarConflictos(obra.beto.sesion).map(({ tabla }) => tabla)).toEqual([
    "Planilla de metrado ejecutado",
  ]);
});

it("el mes no se cierra con media planilla, aunque le toque a otro decir cómo estaba", async () => {
  const { ana, beto, luego } = obra;
  medir(ana, "avance", ...EJES);
  await obra.alDia();
  medir(beto, "avance", ["eje 2", 25]);
  luego(() => beto.sesion.borrarFilas("avances", ["v"]));
  medir(ana, "avance", ["eje 3", 4]);
  for (const persona of [ana, beto]) await luego(persona.subir);
  expect(hoja(beto, "avance")).toBe("34 ≠ eje 3");
  expect(await sincronizarAntesDeCerrar(beto.sesion, beto.subir)).toMatchObject({ estado: "planillas" });
  await obra.alDia();
  for (const persona of [ana, beto]) expect(hoja(persona, "avance")).toBe("39 = eje 1 + eje 2 + eje 3");
});

it.each([
  ["ana", 31, "beto"],
  ["beto", 32, "ana"],
] as const)(
  "la modificación que entró en el cierre de %s conserva su cantidad, y quien cambiaba su planilla lo lee",
  async (cierra, cant, otro) => {
    obra = await yaMedido("Aprobado", "modif");
    const { luego } = obra;
    medir(obra.ana, "modif", ["eje 1", 11]);
    if (cierra === "ana") await luego(obra.ana.subir);
    medir(obra.beto, "modif", ["eje 2", 22]);
    luego(() => cerrar(obra[cierra]));
    await luego(obra[cierra].subir);
    await obra.alDia();
    for (const { sesion } of [obra.ana, obra.beto])
      expect(sesion.db.obtener("modificaciones", "v")).toMatchObject({ cant, estado: "Aprobado" });
    expect(listarConflictos(obra[otro].sesion)).toMatchObject([
      { motivo: expect.stringMatching(/^El documento RD 1 está aprobado/), recuperable: false },
    ]);
  },
);

it("la que ya se valorizó tampoco cambia de estado si cada uno quitó una fila y no queda ninguna", async () => {
  obra = await yaMedido("Aprobado", "modif");
  const { ana, beto, luego } = obra;
  const quitar = ({ sesion }: Persona, id: string) =>
    luego(() => operarSustento(sesion, { amb: "modif", reg: "v", op: "eliminar", ids: [id] }));
  medir(ana, "modif", ["eje 1", 11], ["eje 2", 20]);
  await obra.alDia();
  quitar(beto, "eje 2");
  quitar(ana, "eje 1");
  await luego(ana.subir);
  luego(() => cerrar(ana));
  await luego(ana.subir);
  await obra.alDia();
  for (const { sesion } of [ana, beto]) {
    expect(sesion.db.obtener("modificaciones", "v")).toMatchObject({ cant: 20, estado: "Aprobado" });
    expect(sesion.db.conflictosDe("modificaciones", "v").map(({ origen }) => origen)).not.toContainEqual(
      expect.stringContaining("no quedó nada"),
    );
  }
});
