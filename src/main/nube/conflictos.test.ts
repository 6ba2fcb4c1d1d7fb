import { SIN_ACCESO } from "@marevia/shared/permisos/roles";
import { SEC_GENERAL } from "@marevia/shared/programa/informe-residente";
import { beforeEach, expect, it } from "vitest";
import { type DosPersonas, dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import { guardarSeccion } from "../puente/informe-residente/almacen";
import { plazosDePago } from "../servicios/ejecucion/plazos-valorizacion";
import { escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";
import { conflictoDe, recuperarConflicto } from "./recuperar-conflicto";

let obra: DosPersonas;
const DIA = "2026-03-10";

beforeEach(async () => {
  obra = await dosPersonas(sesion => {
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1, ad_dir: 100 });
    const partida = { item: "01", cod: "P", desc: "Losa", und: "und", cbase: 100, pu: 10 };
    escribir(sesion, "contrato", { ...partida, estado: "Aprobado", origen: "Base" });
    escribir(sesion, "avances", { id: "v", par: "P", fecha: DIA, cant: 0, estado: "Borrador" });
    escribir(sesion, "costos", { id: "c", ref: "CO-1", fecha: DIA, tipo: "Material", importe: 50 });
  });
});

/** Lo único que ofrece su lista vuelve a la obra. */
function recuperar({ sesion }: Persona): string[] {
  const [ofrecido, ...mas] = listarConflictos(sesion).filter(({ recuperable }) => recuperable);
  expect(mas).toEqual([]);
  return obra.luego(() => recuperarConflicto(sesion, conflictoDe(sesion, ofrecido!.id)));
}

it.each([
  ["costos", { id: "c", importe: 60 }, { id: "c", importe: 70 }, "El costo CO-1 es del período 1"],
  [
    "proyecto",
    { id: "proyecto", ad_dir: 200 },
    { id: "proyecto", ad_dir: 300 },
    "Use «Cambios contractuales",
  ],
])(
  "lo que un mes cerrado no deja cambiar en %s no se ofrece, y se lee por qué",
  async (tabla, suyo, otro, motivo) => {
    const { ana, beto, luego, alDia } = obra;
    luego(() => ana.sesion.guardarFilas(tabla, [suyo]));
    luego(() => beto.sesion.guardarFilas(tabla, [otro]));
    await alDia();
    const { db } = ana.sesion;
    luego(() => db.transaccion(() => db.escribir("cierres", { id: "mes", per: 1, estado: "Cerrado" })));
    expect(listarConflictos(ana.sesion)).toMatchObject([
      { motivo: expect.stringContaining(motivo), recuperable: false },
    ]);
    luego(() => db.transaccion(() => db.borrar("cierres", "mes")));
    recuperar(ana);
    expect(db.obtener(tabla, suyo.id)).toMatchObject(suyo);
  },
);

it.each([
  ["igual", DIA, []],
  ["con otra fecha", "2026-03-11", [{ campos: [{ campo: "Fecha", perdio: "11/03/2026" }] }]],
])(
  "la partida del adicional que los dos registraron %s está: al segundo no se le pide otra",
  async (_, fecha, lee) => {
    const { ana, beto, luego, alDia } = obra;
    luego(() =>
      ana.sesion.db.transaccion(() => ana.sesion.db.escribir("cierres", { per: 1, estado: "Cerrado" })),
    );
    await alDia();
    const muro = {
      item: "09",
      cod: "AD2-01",
      desc: "Muro",
      und: "m3",
      cbase: 0,
      pu: 400,
      origen: "Adicional",
    };
    for (const [{ sesion }, cuando] of [
      [ana, DIA],
      [beto, fecha],
    ] as const)
      luego(() =>
        sesion.guardarFilas("contrato", [{ ...muro, doc: "AD-02", estado: "Borrador", fecha: cuando }]),
      );
    await alDia();
    for (const { sesion } of [ana, beto])
      expect(sesion.db.listado("contrato").map(({ cod }) => cod)).toEqual(["P", "AD2-01"]);
    expect([ana, beto].map(({ sesion }) => listarConflictos(sesion))).toMatchObject([[], lee]);
  },
);

it("quien aprobó lo que otro cambió a la vez lee con qué lo aprobó, y al aprobarlo otra vez el otro no pierde nada", async () => {
  const { ana, beto, luego, alDia } = obra;
  luego(() => beto.sesion.guardarFilas("avances", [{ id: "v", cant: 12 }]));
  await alDia();
  luego(() => ana.sesion.guardarFilas("avances", [{ id: "v", estado: "Aprobado" }]));
  await luego(ana.subir);
  luego(() => beto.sesion.guardarFilas("avances", [{ id: "v", cant: 20 }]));
  await alDia();
  const [leido, ...mas] = listarConflictos(ana.sesion);
  expect(mas).toEqual([]);
  expect(leido!.campos).toEqual([
    { campo: "Cantidad", quedo: "20.00", perdio: "12.00" },
    { campo: "Estado", quedo: "Borrador", perdio: "Aprobado" },
  ]);
  recuperar(ana);
  await alDia();
  expect(beto.sesion.db.obtener("avances", "v")).toMatchObject({ cant: 20, estado: "Aprobado" });
  expect(listarConflictos(beto.sesion)).toEqual([]);
});

it("lo recuperado va a la fila de hoy y no le quita su cantidad, si el otro borró la suya y creó otra", async () => {
  const { ana, beto, luego, alDia } = obra;
  const final = { par: "P", cant_final: 20 };
  luego(() => ana.sesion.guardarFilas("metrado_final", [{ id: "y", par: "P" }]));
  await alDia();
  luego(() => beto.sesion.guardarFilas("metrado_final", [{ id: "y", sust: "Acta 3" }]));
  luego(() => ana.sesion.borrarFilas("metrado_final", ["y"]));
  await alDia();
  luego(() => ana.sesion.guardarFilas("metrado_final", [{ id: "x", ...final }]));
  await alDia();
  recuperar(beto);
  expect(beto.sesion.db.listado("metrado_final")).toMatchObject([{ ...final, sust: "Acta 3" }]);
});

it("el avance que vuelve no repite la referencia que otro tomó entre tanto", async () => {
  const { ana, beto, luego, alDia, servidor } = obra;
  const avance = (cant: number) => [{ ref: "AV-01", par: "P", fecha: DIA, cant, estado: "Borrador" }];
  const rol = (cual: string) =>
    servidor.atender("PUT", "/api/v1/obras/puente/miembros/beto", JSON.stringify({ rol: cual }), "ana");
  luego(() => beto.sesion.guardarFilas("avances", avance(7)));
  rol("lector");
  await alDia();
  rol("admin");
  await alDia();
  luego(() => beto.sesion.guardarFilas("avances", avance(20)));
  expect(recuperar(beto)).toEqual(["Otro registro ya usa el código «AV-01»: el suyo volvió como «AV-02»."]);
  await alDia();
  expect(ana.sesion.db.listado("avances").map(({ ref, cant }) => [ref, cant])).toEqual([
    [null, 0],
    ["AV-01", 20],
    ["AV-02", 7],
  ]);
});

it("el avance que sigue se queda con el número que tomó al recuperar su cantidad", async () => {
  const { ana, beto, luego, alDia } = obra;
  const avance = (id: string, ref: string, cant: number) => ({
    id,
    ref,
    cant,
    par: "P",
    fecha: DIA,
    estado: "Borrador",
  });
  luego(() => ana.sesion.guardarFilas("avances", [avance("planilla-1/p", "AV-01", 7)]));
  luego(() =>
    beto.sesion.guardarFilas("avances", [avance("otro", "AV-01", 3), avance("planilla-1/p", "AV-02", 8)]),
  );
  await alDia();
  recuperar(ana);
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(
      sesion.db
        .listado("avances")
        .flatMap(({ ref, cant }) => (ref ? `${ref} ${cant}` : []))
        .sort(),
    ).toEqual(["AV-01 3", "AV-02 7"]);
});

it("de lo que se perdió de una vez no se lee lo que ya está otra vez", async () => {
  const { ana, beto, luego, alDia } = obra;
  const escribir = ({ sesion }: Persona, costo: object) =>
    luego(() => sesion.guardarFilas("costos", [{ id: "c", ...costo }]));
  escribir(ana, { importe: 60, doc: "F-1" });
  escribir(beto, { importe: 70, doc: "F-2" });
  await alDia();
  escribir(beto, { doc: "F-1" });
  await alDia();
  expect(listarConflictos(ana.sesion)).toMatchObject([{ campos: [{ quedo: "70.00", perdio: "60.00" }] }]);
  // Al deshacer lo recuperado se pierde otra vez.
  recuperar(ana);
  expect(listarConflictos(ana.sesion)).toEqual([]);
  luego(() => ana.sesion.deshacer());
  expect(listarConflictos(ana.sesion)).toMatchObject([{ campos: [{ quedo: "70.00", perdio: "60.00" }] }]);
  luego(() => ana.sesion.rehacer());
  expect(ana.sesion.db.conflictos()).toEqual([]);
});

it("lo que se perdió deja la lista cuando su autor escribe otra cosa en su lugar, y vuelve con Ctrl+Z", async () => {
  const { ana, beto, luego, alDia } = obra;
  const escribir = ({ sesion }: Persona, costo: object) =>
    luego(() => sesion.guardarFilas("costos", [{ id: "c", ...costo }]));
  const perdido = () => listarConflictos(beto.sesion).map(({ campos }) => campos.map(({ perdio }) => perdio));
  escribir(beto, { importe: 130, doc: "F-1" });
  escribir(ana, { importe: 140, doc: "F-2" });
  // Todavía no veía lo de Ana.
  const visto = beto.sesion.db.version;
  await alDia();
  beto.sesion.db.sinVer.viendo(visto, () => escribir(beto, { importe: 150 }));
  expect(perdido()).toEqual([["130.00", "F-1"]]);
  escribir(beto, { importe: 31, doc: "F-3" });
  expect(perdido()).toEqual([]);
  luego(() => beto.sesion.deshacer());
  expect(perdido()).toEqual([["130.00", "F-1"]]);
  luego(() => beto.sesion.rehacer());
  expect(perdido()).toEqual([]);
  luego(() => beto.sesion.deshacer());
  luego(() => beto.sesion.borrarFilas("costos", ["c"]));
  expect(perdido()).toEqual([]);
  luego(() => beto.sesion.deshacer());
  expect(perdido()).toEqual([["130.00", "F-1"]]);
});

it("a quien quitaron de la obra cada conflicto le dice por qué se perdió, y no que ya no participa", async () => {
  const { ana, beto, luego, alDia } = obra;
  luego(() => beto.sesion.guardarFilas("costos", [{ id: "c", importe: 130 }]));
  luego(() => ana.sesion.guardarFilas("costos", [{ id: "c", importe: 140 }]));
  await alDia();
  beto.sesion.db.setLocal("rol_nube", SIN_ACCESO);
  expect(listarConflictos(beto.sesion)).toMatchObject([
    { recuperable: false, motivo: "ana cambió lo mismo: quedó ese cambio, y no el de usted." },
  ]);
});

it("quien trajo de vuelta una fila y ya no puede escribir lee lo que volvió con ella, y no lo que otro puso después", async () => {
  const { servidor, ana, beto, luego, alDia } = obra;
  const respaldo = servidor.copiar();
  luego(() => ana.sesion.guardarFilas("costos", [{ id: "c", importe: 60 }]));
  luego(() => beto.sesion.borrarFilas("costos", ["c"]));
  await beto.subir();
  luego(() => beto.sesion.deshacer());
  servidor.restaurar(respaldo);
  servidor.atender("PUT", "/api/v1/obras/puente/miembros/beto", '{"rol":"lector"}', "ana");
  await alDia();
  luego(() => ana.sesion.guardarFilas("costos", [{ id: "c", importe: 70 }]));
  await alDia();
  const campos = [{ campo: "Importe (sin IGV)", quedo: "70.00", perdio: "50.00" }];
  expect(listarConflictos(beto.sesion)).toMatchObject([{ campos }]);
});

it("el código que se recupera trae su análisis", async () => {
  const { ana, beto, luego, alDia } = obra;
  luego(() => {
    escribir(ana.sesion, "recursos", { id: "r", cod: "R", desc: "Cemento" });
    escribir(ana.sesion, "partidas", { id: "p", cod: "P", tipo: "Partida", desc: "Losa" });
    escribir(ana.sesion, "apu", { par: "P", rec: "R", cant: 2 });
  });
  await alDia();
  luego(() => ana.sesion.guardarFilas("recursos", [{ id: "r", cod: "R-ANA" }]));
  luego(() => beto.sesion.guardarFilas("recursos", [{ id: "r", cod: "R-BETO" }]));
  await alDia();
  recuperar(ana);
  await alDia();
  expect(beto.sesion.db.listado("apu")).toMatchObject([{ rec: "R-ANA" }]);
});

it("la partida que otro borró vuelve a su análisis, y Ctrl+Z y Ctrl+Y la quitan y la traen", async () => {
  const { ana, beto, luego, alDia } = obra;
  luego(() => {
    escribir(ana.sesion, "partidas", { id: "p", cod: "P", tipo: "Partida", desc: "Losa" });
    escribir(ana.sesion, "apu", { par: "P", rec: "R", cant: 2 });
  });
  await alDia();
  luego(() => beto.sesion.guardarFilas("partidas", [{ id: "p", desc: "Losa maciza" }]));
  luego(() => ana.sesion.borrarFilas("partidas", ["p"]));
  await alDia();
  const hay = () => [beto.sesion.db.listado("partidas").length, listarConflictos(beto.sesion).length];
  recuperar(beto);
  expect(hay()).toEqual([1, 0]);
  luego(() => beto.sesion.deshacer());
  expect(hay()).toEqual([0, 1]);
  luego(() => beto.sesion.rehacer());
  expect(hay()).toEqual([1, 0]);
});

it("la partida que otro borró con su análisis y sus metrados vuelve con ellos, y con el código que el recurso tiene hoy", async () => {
  const { ana, beto, luego, alDia } = obra;
  luego(() => {
    escribir(ana.sesion, "recursos", { id: "r", cod: "R", desc: "Cemento" });
    escribir(ana.sesion, "partidas", { id: "p", cod: "P", tipo: "Partida", desc: "Losa" });
    escribir(ana.sesion, "apu", { id: "l", par: "P", rec: "R", cant: 2 });
    escribir(ana.sesion, "metrados", { id: "m", par: "P", elem: "Eje", cdir: 4 });
  });
  await alDia();
  luego(() => beto.sesion.guardarFilas("partidas", [{ id: "p", rend: 14 }]));
  for (const [tabla, id] of Object.entries({ apu: "l", metrados: "m", partidas: "p" }))
    luego(() => ana.sesion.borrarFilas(tabla, [id]));
  await alDia();
  luego(() => ana.sesion.guardarFilas("recursos", [{ id: "r", cod: "R-9" }]));
  luego(() => ana.sesion.guardarFilas("partidas", [{ cod: "P", tipo: "Partida", desc: "Zanja" }]));
  await alDia();
  const suyas = ({ sesion: { db } }: Persona) => [db.listado("apu"), db.listado("metrados")];
  recuperar(beto);
  await alDia();
  const { cod } = ana.sesion.db.obtener("partidas", "p")!;
  expect(cod).not.toBe("P");
  expect(suyas(ana)).toMatchObject([[{ par: cod, rec: "R-9", cant: 2 }], [{ par: cod, cdir: 4 }]]);
  luego(() => beto.sesion.deshacer());
  expect(suyas(beto)).toEqual([[], []]);
});

it("la partida que otro borró con todo su capítulo vuelve con él, salvo el título cuyo ítem ya es de otro", async () => {
  const { ana, beto, luego, alDia } = obra;
  const titulo = (id: string, item: string) => ({ id, item, tipo: "Título", desc: id });
  const filas = [
    titulo("concreto", "07"),
    titulo("zapatas", "07.01"),
    ...["p", "q"].map((id, i) => ({ id, item: `07.01.0${i + 1}`, cod: id, tipo: "Partida", desc: id })),
  ];
  luego(() => ana.sesion.guardarFilas("partidas", filas));
  await alDia();
  const capitulo = ({ sesion }: Persona) =>
    sesion.db
      .listado("partidas")
      .flatMap(({ item, desc }) => (item?.startsWith("07") ? `${item} ${desc}` : []));
  const ids = filas.map(({ id }) => id);
  luego(() => beto.sesion.guardarFilas("partidas", [{ id: "q", metd: 14 }]));
  luego(() => ana.sesion.borrarFilas("partidas", ids));
  await alDia();
  recuperar(beto);
  await alDia();
  expect(capitulo(ana)).toEqual(["07 concreto", "07.01 zapatas", "07.01.01 p", "07.01.02 q"]);
  luego(() => beto.sesion.deshacer());
  await alDia();
  luego(() => ana.sesion.guardarFilas("partidas", [titulo("muros", "07")]));
  await alDia();
  recuperar(beto);
  expect(capitulo(beto).sort()).toEqual(["07 muros", "07.01 zapatas", "07.01.01 p", "07.01.02 q"]);
});

it("la presentación que se recupera lleva con ella el vencimiento de su cobro", async () => {
  const { ana, beto, luego, alDia } = obra;
  const presentar = ({ sesion }: Persona, f_presenta: string) =>
    luego(() => sesion.guardarFilas("val_estado", [{ id: "t", per: 1, f_presenta }]));
  luego(() => ana.sesion.guardarFilas("proyecto", [{ id: "proyecto", regimen: "Ley 32069" }]));
  presentar(ana, "2026-04-02");
  const vence = plazosDePago(ana.sesion)(1);
  luego(() => escribir(ana.sesion, "cobros", { id: "k", per: 1, concepto: "Valorización", vence }));
  await alDia();
  presentar(ana, "2026-05-04");
  presentar(beto, "2026-04-03");
  await alDia();
  recuperar(ana);
  await alDia();
  expect([vence, beto.sesion.db.obtener("cobros", "k")!.vence]).toEqual(["2026-04-30", "2026-06-01"]);
});

it("el plazo que la nube no aceptó se lee, aunque el que queda también lo escribiera él", async () => {
  const { ana, beto, luego, alDia, servidor } = obra;
  const aplicar = (plazo: number) =>
    luego(() => beto.sesion.guardarFilas("proyecto", [{ id: "proyecto", plazo_orig: 90, plazo }]));
  aplicar(100);
  await alDia();
  aplicar(120);
  servidor.atender("PUT", "/api/v1/obras/puente/miembros/beto", '{"rol":"lector"}', "ana");
  await alDia();
  expect(listarConflictos(ana.sesion)).toEqual([]);
  expect(listarConflictos(beto.sesion)).toMatchObject([{ campos: [{ quedo: "100", perdio: "120" }] }]);
});

it("la fila borrada por quien no vio lo último que se escribió en ella vuelve con eso", async () => {
  const { ana, beto, luego, alDia } = obra;
  luego(() => ana.sesion.guardarFilas("avances", [{ id: "v", cant: 13 }]));
  await ana.subir();
  luego(() => beto.sesion.borrarFilas("avances", ["v"]));
  luego(() => ana.sesion.guardarFilas("avances", [{ id: "v", resp: "Luis" }]));
  await beto.subir();
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(sesion.db.obtener("avances", "v")).toMatchObject({ cant: 13, resp: "Luis" });
  expect(listarConflictos(ana.sesion)).toEqual([]);
});

it("quien puso una partida que otro vació a la vez lo lee, aunque cambiara también otra columna", async () => {
  const { ana, beto, luego, alDia } = obra;
  const gasto = ({ sesion }: Persona, datos: object) =>
    luego(() => sesion.guardarFilas("costos", [{ id: "c", ...datos }]));
  luego(() => escribir(ana.sesion, "contrato", { cod: "Q", desc: "Muro", estado: "Aprobado" }));
  gasto(ana, { par: "P" });
  await alDia();
  gasto(beto, { par: "Q" });
  gasto(beto, { ref: "CO-2" });
  gasto(ana, { par: null });
  await alDia();
  expect(beto.sesion.db.obtener("costos", "c")).toMatchObject({ par: null, ref: "CO-2" });
  expect(listarConflictos(beto.sesion)).toMatchObject([{ campos: [{ quedo: "(vacío)", perdio: "Q" }] }]);
});

it("de los datos de un informe ya lleno, cada uno cambia otro: quedan los dos, y nadie perdió nada", async () => {
  const { ana, beto, luego, alDia } = obra;
  const escribir = ({ sesion }: Persona, opciones: object) =>
    luego(() => guardarSeccion(sesion, 1, SEC_GENERAL, { opciones }));
  escribir(ana, { numero: "07", lugar: "Lima" });
  await alDia();
  escribir(ana, { numero: "08", lugar: "Lima" });
  escribir(beto, { numero: "07", lugar: "Cusco" });
  await alDia();
  for (const { sesion } of [ana, beto]) {
    const { opciones } = sesion.db.listado("informe_residente")[0]!;
    expect(JSON.parse(opciones!)).toMatchObject({ numero: "08", lugar: "Cusco" });
    expect(listarConflictos(sesion)).toEqual([]);
  }
  // Si cambian el mismo, se pierde y vuelve solo ese.
  escribir(ana, { numero: "09", cipResidente: "111", indice: false });
  escribir(beto, { numero: "10", lugar: "Puno", cipResidente: "" });
  escribir(beto, { cipSupervisor: "222" });
  await alDia();
  expect(listarConflictos(ana.sesion)).toMatchObject([
    {
      campos: [
        { quedo: "10", perdio: "09" },
        { quedo: "(vacío)", perdio: "111" },
      ],
    },
  ]);
  escribir(ana, { lugar: "Ica" });
  recuperar(ana);
  const { opciones } = ana.sesion.db.listado("informe_residente")[0]!;
  const quedan = { numero: "09", lugar: "Ica", cipResidente: "111", cipSupervisor: "222", indice: false };
  expect(JSON.parse(opciones!)).toEqual(quedan);
});

it("cada uno pone o quita su firma, su colegiatura o su diámetro: quedan los de ambos", async () => {
  const { ana, beto, luego, alDia } = obra;
  const firmar = ({ sesion }: Persona, firmas: object, opciones: object, acero: object) =>
    luego(() => {
      const [ppto_firmas, met_acero] = [firmas, acero].map(de => JSON.stringify(de));
      sesion.guardarFilas("proyecto", [{ id: "proyecto", ppto_firmas, met_acero }]);
      guardarSeccion(sesion, 1, SEC_GENERAL, { opciones });
    });
  const firmado = ({ sesion: { db } }: Persona) => {
    const { ppto_firmas, met_acero } = db.obtener("proyecto", "proyecto")!;
    return [ppto_firmas, met_acero, db.listado("informe_residente")[0]!.opciones].map(de => JSON.parse(de!));
  };
  firmar(ana, { Elaborado: "Ana Ruiz" }, { cipResidente: "111" }, { "1/2": { gancho: 0.3 } });
  firmar(beto, { Revisado: "Beto Sol" }, { cipSupervisor: "222" }, { "5/8": { kgm: 1.6 } });
  await alDia();
  const opciones = { cipResidente: "111", cipSupervisor: "222" };
  const acero = { "1/2": { gancho: 0.3 }, "5/8": { kgm: 1.6 } };
  expect(firmado(ana)).toEqual([{ Elaborado: "Ana Ruiz", Revisado: "Beto Sol" }, acero, opciones]);
  firmar(ana, { Revisado: "Beto Sol" }, {}, acero);
  firmar(beto, { Elaborado: "Ana Ruiz", Revisado: "Beto Sol", Aprobado: "Caro Paz" }, {}, acero);
  await alDia();
  expect(firmado(beto)[0]).toEqual({ Revisado: "Beto Sol", Aprobado: "Caro Paz" });
  for (const { sesion } of [ana, beto]) expect(listarConflictos(sesion)).toEqual([]);
});
