// Ana y Beto miden lo mismo sin conexión: un mes no paga lo que midieron dos, ni una cantidad que su planilla no suma.
import { expect, it } from "vitest";
import { Partida } from "../../../pruebas/avances-entre-varios";
import {
  type DosPersonas,
  dosPersonas,
  loPerdido,
  type Persona,
  segunQuienSube,
} from "../../../pruebas/dos-personas";
import { mesDe } from "../../../pruebas/memoria-avances";
import type { FilaParcial } from "../db/filas/filas-db";
import { cargarSql } from "../db/filas/sqlite";
import type { ObraSesion } from "../db/sesion";
import { vistaSustento } from "../servicios/ejecucion/sustentos";
import { operarSustento } from "../servicios/ejecucion/sustentos-operar";
import { escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";
import { conflictoDe, recuperarConflicto } from "./recuperar-conflicto";

const AVANCE = { id: "v", par: "P", fecha: "2026-03-10", cant: 0, estado: "Borrador" };
const EJES = { "eje 1": 10, "eje 2": 20 };
const DUENO = { avance: "avances", modif: "modificaciones" } as const;

/** Un avance y una modificación; con los dos ejes, si ya estaban medidos. */
function obra(estado = "Borrador", medidos = true) {
  return (sesion: ObraSesion) => {
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
    const partida = { item: "01", cod: "P", desc: "Losa", und: "und", cbase: 100, pu: 10, origen: "Base" };
    escribir(sesion, "contrato", { ...partida, estado: "Aprobado" });
    escribir(sesion, "avances", AVANCE);
    escribir(sesion, "modificaciones", { ...AVANCE, num: "M-1", tipo: "Mayor metrado", doc: "RD 1" });
    for (const amb of ["avance", "modif"] as const) {
      if (medidos) medir({ sesion }, amb, EJES);
      escribir(sesion, DUENO[amb], { id: "v", estado });
    }
  };
}

type Ambito = keyof typeof DUENO;
const medir = ({ sesion }: Pick<Persona, "sesion">, amb: Ambito, filas: Readonly<Record<string, number>>) =>
  operarSustento(sesion, {
    ...{ amb, reg: "v", op: "guardar" },
    filas: Object.entries(filas).map(([elem, cdir]) => ({ id: elem, elem, cdir })),
  });
const quitar = ({ sesion }: Persona, amb: Ambito, id: string) =>
  operarSustento(sesion, { amb, reg: "v", op: "eliminar", ids: [id] });
const escribe = ({ sesion }: Persona, amb: Ambito, datos: FilaParcial) =>
  sesion.guardarFilas(DUENO[amb], [{ id: "v", ...datos }]);
/** «15 = eje 1 + eje 2»: lo que se paga y las filas de su planilla. */
const hoja =
  (amb: Ambito) =>
  ({ sesion }: Persona): string => {
    const vista = vistaSustento(sesion, amb, "v");
    if (!vista) return "no está";
    const { reg, filas, coincide } = vista;
    return `${reg.cant} ${coincide ? "=" : "≠"} ${filas.map(({ elem }) => elem).join(" + ")}`;
  };

/** Lo que lee que perdió: «eje 3 4», «borrarla». */
const breve = ({ sesion }: Persona): string[] =>
  listarConflictos(sesion)
    .map(({ campos, accion }) => {
      const valores = new Map(campos.map(({ campo, perdio }) => [campo, perdio]));
      const datos = ["Fecha", "Elemento / eje / frente", "Cantidad directa", "Cantidad"];
      return accion === "borrar" ? "borrarla" : datos.flatMap(campo => valores.get(campo) ?? []).join(" ");
    })
    .sort();

type Hacer = (persona: Persona, amb: Ambito) => unknown;
const midio =
  (filas: Readonly<Record<string, number>>): Hacer =>
  (persona, amb) =>
    medir(persona, amb, filas);
const quito =
  (id: string): Hacer =>
  (persona, amb) =>
    quitar(persona, amb, id);
const escribio =
  (datos: FilaParcial): Hacer =>
  (persona, amb) =>
    escribe(persona, amb, datos);
const borro: Hacer = ({ sesion }, amb) => sesion.borrarFilas(DUENO[amb], ["v"]);

it.each<
  [caso: string, preparar: (sesion: ObraSesion) => unknown, ana: Hacer, beto: Hacer, termina: string[][]]
>([
  [
    "los dos lo miden entero: queda una planilla",
    obra("Borrador", false),
    midio({ muro: 5, losa: 3 }),
    midio({ todo: 7 }),
    [
      ["8 = muro + losa", "Beto lee todo 7.00"],
      ["7 = todo", "Ana lee losa 3.00", "Ana lee muro 5.00"],
    ],
  ],
  [
    "los dos agregan una fila",
    obra(),
    midio({ "eje 3": 4 }),
    midio({ "eje C": 6 }),
    [
      ["34 = eje 1 + eje 2 + eje 3", "Beto lee eje C 6.00"],
      ["36 = eje 1 + eje 2 + eje C", "Ana lee eje 3 4.00"],
    ],
  ],
  [
    "cada uno corrige una fila: valen las dos",
    obra(),
    midio({ "eje 1": 11 }),
    midio({ "eje 2": 25 }),
    [["36 = eje 1 + eje 2"]],
  ],
  [
    "uno corrige una fila y el otro agrega: valen las dos",
    obra(),
    midio({ "eje 1": 11 }),
    midio({ "eje 3": 5 }),
    [["36 = eje 1 + eje 2 + eje 3"]],
  ],
  [
    "los dos corrigen la misma fila",
    obra(),
    midio({ "eje 1": 11 }),
    midio({ "eje 1": 12 }),
    [["32 = eje 1 + eje 2", "Ana lee 11.00"]],
  ],
  [
    "los dos corrigen una planilla aprobada: nadie aprobó la suma",
    obra("Aprobado"),
    midio({ "eje 1": 11 }),
    midio({ "eje 2": 22 }),
    [
      ["31 = eje 1 + eje 2", "Beto lee 22.00"],
      ["32 = eje 1 + eje 2", "Ana lee 11.00"],
    ],
  ],
  [
    "uno la escribe y el otro la mide",
    obra("Borrador", false),
    midio({ muro: 8 }),
    escribio({ cant: 7 }),
    [
      ["8 = muro", "Beto lee 7.00"],
      ["7 = ", "Ana lee muro 8.00"],
    ],
  ],
  [
    "cada uno quita una fila",
    obra(),
    quito("eje 1"),
    quito("eje 2"),
    [
      ["20 = eje 2", "Beto lee 10.00", "Beto lee borrarla"],
      ["10 = eje 1", "Ana lee 20.00", "Ana lee borrarla"],
    ],
  ],
  [
    "uno la borra y el otro le agrega una fila",
    obra(),
    borro,
    midio({ "eje 3": 5 }),
    [
      ["no está", "Beto lee 10/03/2026 35.00", "Beto lee eje 3 5.00"],
      ["35 = eje 1 + eje 2 + eje 3", "Ana lee borrarla"],
    ],
  ],
  [
    "uno la borra y el otro corrige el nombre de una fila",
    obra(),
    borro,
    ({ sesion }, amb) =>
      operarSustento(sesion, {
        ...{ amb, reg: "v", op: "guardar" },
        filas: [{ id: "eje 1", elem: "eje A", cdir: 10 }],
      }),
    [
      ["no está", "Beto lee 10/03/2026 30.00", "Beto lee eje A 10.00"],
      ["30 = eje A + eje 2", "Ana lee borrarla"],
    ],
  ],
  [
    "uno la borra y el otro le cambia un dato",
    obra(),
    borro,
    escribio({ doc: "RD 2" }),
    [
      ["no está", "Beto lee 10/03/2026 30.00"],
      ["30 = eje 1 + eje 2", "Ana lee borrarla"],
    ],
  ],
])("%s", async (_, preparar, deAna, deBeto, termina) => {
  for (const amb of ["avance", "modif"] as const) {
    const finales = await segunQuienSube(
      preparar,
      ({ ana, beto, luego }) => {
        luego(() => deAna(ana, amb));
        luego(() => deBeto(beto, amb));
      },
      hoja(amb),
      breve,
    );
    expect(finales).toEqual(termina);
  }
});

it.each<[caso: string, sinSaber: Record<string, number>, termina: string[][]]>([
  [
    "mide una fila más",
    { "eje 3": 4 },
    [
      ["mes 2: 30 = eje 1 + eje 2", "Beto lee eje 3 4.00"],
      ["mes 1: 34 = eje 1 + eje 2 + eje 3", "Ana lee 10/04/2026"],
    ],
  ],
  [
    "corrige una de sus filas",
    { "eje 1": 14 },
    [
      ["mes 2: 30 = eje 1 + eje 2", "Beto lee 14.00"],
      ["mes 1: 34 = eje 1 + eje 2", "Ana lee 10/04/2026"],
    ],
  ],
])(
  "el avance que uno pasa a otro mes mientras el otro %s va con lo que su planilla sumaba",
  async (_, filas, termina) => {
    const finales = await segunQuienSube(
      obra(),
      ({ ana, beto, luego }) => {
        luego(() => escribe(ana, "avance", { fecha: "2026-04-10" }));
        luego(() => medir(beto, "avance", filas));
      },
      persona => `mes ${mesDe(persona.sesion.db.obtener("avances", "v")!.fecha)}: ${hoja("avance")(persona)}`,
      breve,
    );
    expect(finales).toEqual(termina);
  },
);

it("quien perdió sus filas las trae de vuelta en su orden, y la cantidad las sigue y lo dice", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(obra("Borrador", false));
  luego(() => medir(ana, "avance", { muro: 8 }));
  luego(() => medir(beto, "avance", { losa: 7, piso: 1 }));
  await alDia();
  const ofrecidos = listarConflictos(beto.sesion).filter(({ recuperable }) => recuperable);
  expect(new Set(ofrecidos.map(({ tabla }) => tabla))).toEqual(new Set(["Planilla de metrado ejecutado"]));
  const dicen = ofrecidos.flatMap(({ id }) =>
    luego(() => recuperarConflicto(beto.sesion, conflictoDe(beto.sesion, id))),
  );
  expect(dicen.at(-1)).toMatch(/^La cantidad pasó de .* a 16.00/);
  await alDia();
  expect([ana, beto].map(hoja("avance"))).toEqual(Array(2).fill("16 = losa + muro + piso"));
  expect([ana, beto].flatMap(loPerdido)).toEqual([]);
});

it("la planilla que se recupera sobre un avance que otro aprobó lo devuelve a borrador", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(obra("Borrador", false));
  luego(() => escribe(ana, "avance", { cant: 50 }));
  await alDia();
  luego(() => escribe(ana, "avance", { estado: "Aprobado" }));
  await luego(ana.subir);
  luego(() => medir(beto, "avance", { aula: 80 }));
  await alDia();
  const [ofrecido] = listarConflictos(beto.sesion).filter(({ recuperable }) => recuperable);
  const dicen = luego(() => recuperarConflicto(beto.sesion, conflictoDe(beto.sesion, ofrecido!.id)));
  expect(dicen.join()).toContain("volvió a Borrador: se había aprobado con 50");
  await alDia();
  expect(ana.sesion.db.obtener("avances", "v")).toMatchObject({ cant: 80, estado: "Borrador" });
  // Es ella quien tiene que aprobarlo otra vez.
  expect(listarConflictos(ana.sesion)).toMatchObject([{ accion: "aprobar" }]);
});

it("lo medido que otro borró vuelve con su planilla, y Ctrl+Z deja los dos como estaban", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(obra());
  luego(() => beto.sesion.borrarFilas("avances", ["v"]));
  luego(() => medir(ana, "avance", { "eje 1": 14 }));
  await beto.subir();
  await alDia();
  const [suyo] = ana.sesion.db.conflictos().filter(({ tbl }) => tbl === "avances");
  luego(() => recuperarConflicto(ana.sesion, suyo!));
  expect([hoja("avance")(ana), loPerdido(ana)]).toEqual(["34 = eje 1 + eje 2", []]);
  luego(() => ana.sesion.deshacer());
  expect([hoja("avance")(ana), loPerdido(ana).length]).toEqual(["no está", 2]);
  luego(() => ana.sesion.rehacer());
  await alDia();
  expect(hoja("avance")(beto)).toBe("34 = eje 1 + eje 2");
});

it("lo medido en un mes que otro cerró se lee así, y vuelve entero si se reabre", async () => {
  const { ana, beto, luego, alDia }: DosPersonas = await dosPersonas(obra());
  const { db } = beto.sesion;
  luego(() => ana.sesion.guardarFilas("avances", [{ ...AVANCE, id: "n", fecha: "2026-03-20" }]));
  const filas = Object.entries(EJES).map(([elem, cdir]) => ({ id: `n ${elem}`, elem, cdir }));
  luego(() => operarSustento(ana.sesion, { amb: "avance", reg: "n", op: "guardar", filas }));
  luego(() => db.transaccion(() => db.escribir("cierres", { id: "c", per: 1, estado: "Cerrado" })));
  await beto.subir();
  await alDia();
  const suyo = () => listarConflictos(ana.sesion).find(({ tabla }) => tabla === "Avances");
  expect(suyo()).toMatchObject({
    motivo: expect.stringMatching(/^El período 1 ya está cerrado/),
    recuperable: false,
  });
  luego(() => db.transaccion(() => db.borrar("cierres", "c")));
  await alDia();
  expect(suyo()).toMatchObject({ recuperable: true });
  luego(() => recuperarConflicto(ana.sesion, conflictoDe(ana.sesion, suyo()!.id)));
  await alDia();
  expect(vistaSustento(beto.sesion, "avance", "n")).toMatchObject({ reg: { cant: 30 }, coincide: true });
  expect(loPerdido(ana)).toEqual([]);
});

const SQL = await cargarSql();
const avances = ({ sesion: { db } }: (typeof Partida.prototype.personas)[number]) =>
  db.listado("avances").map(({ id, fecha, cant, estado }) => {
    const filas = db.listarDonde("planilla_avance", "reg", id).map(({ cdir }) => cdir);
    return `Mes ${mesDe(fecha)}: ${cant} ${estado}, ${filas.join(" + ") || "sin planilla"}`;
  });
const COMPARTIDA = "Ana mide 1 1, Ana agrega 1 2, Ana aprueba 1, Ana sube, Beto sube";
it.each<[caso: string, guion: string, queda: string[]]>([
  [
    "rehacer un borrado no se lleva la planilla que otro corrigió",
    "Beto retira 1, Beto deshace, Ana corrige 1 104 1, Ana sube, Beto sube, Beto rehace",
    ["Mes 1: 106 Aprobado, 104 + 2"],
  ],
  [
    "la planilla que vuelve no reemplaza la cantidad que otro escribió sin ella",
    "Ana quita 1 1, Ana quita 1 1, Ana sube, Beto sube, Beto escribe 1 7, Beto sube, Ana sube, Ana deshace, Ana deshace",
    ["Mes 1: 7 Aprobado, sin planilla"],
  ],
  [
    "lo que uno deshizo antes de sincronizar se rehace después",
    "Beto mueve 1 2, Beto corrige 2 10 1, Beto deshace, Beto deshace, Beto sube, Beto rehace, Beto rehace",
    ["Mes 2: 12 Aprobado, 10 + 2"],
  ],
  [
    "si otro cerró el mes de que venía, no se deshace nada de antes",
    "Ana mueve 1 2, Ana sube, Beto sube, Beto cierra, Beto sube, Ana sube, Ana deshace, Ana deshace, Ana deshace, Ana deshace",
    ["Mes 2: 3 Aprobado, 1 + 2"],
  ],
  [
    "el avance que se borró sin ver la cantidad que otro escribió sigue con ella",
    "Ana quita 1 1, Ana quita 1 1, Ana escribe 1 28, Ana sube, Beto sube, Beto escribe 1 13, Beto sube, Ana retira 1, Ana sube",
    ["Mes 1: 13 Aprobado, sin planilla"],
  ],
])("%s", async (_, guion, queda) => {
  const partida = new Partida(SQL, ["Ana", "Beto"]);
  await partida.compartir();
  for (const paso of `${COMPARTIDA}, ${guion}`.split(", ")) await partida.paso(paso);
  for (let vuelta = 0; vuelta < 2; vuelta++) await partida.subenTodos();
  const [ana, beto] = partida.personas.map(avances);
  expect(beto).toEqual(ana);
  expect(ana).toEqual(queda);
  for (const { sesion } of partida.personas) await sesion.cerrar({ guardar: false });
});

it.each([
  "Servidor respalda, Ana escribe 1 5, Ana sube, Beto sube, Beto aprueba 1, Beto sube, Servidor vuelve",
  "Ana escribe 1 4, Ana sube, Servidor respalda, Ana escribe 1 5, Ana sube, Beto sube, Beto aprueba 1, Beto sube, Servidor vuelve",
])(
  "el supervisor cuya aprobación olvidó el servidor la repite cuando vuelve la cantidad: %s",
  async guion => {
    const partida = new Partida(SQL, ["Ana", "Beto"]);
    await partida.compartir();
    for (const paso of ["Beto queda supervisor", ...guion.split(", "), "Beto sube"]) await partida.paso(paso);
    for (let vuelta = 0; vuelta < 2; vuelta++) await partida.subenTodos();
    const { sesion } = partida.personas[1]!;
    const [perdido, ...mas] = listarConflictos(sesion);
    expect([perdido, mas]).toMatchObject([
      {
        motivo: expect.stringMatching(/^Su aprobación no llegó/),
        accion: "aprobar",
        campos: [{ quedo: "5.00" }, { quedo: "Borrador", perdio: "Aprobado" }],
      },
      [],
    ]);
    recuperarConflicto(sesion, conflictoDe(sesion, perdido!.id));
    for (let vuelta = 0; vuelta < 2; vuelta++) await partida.subenTodos();
    expect(partida.personas.map(persona => persona.aprobado(1))).toEqual([5, 5]);
  },
);
