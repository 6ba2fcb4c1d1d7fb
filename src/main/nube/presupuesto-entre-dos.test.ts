// Ana y Beto trabajan el mismo presupuesto sin conexión: uno crea, cambia, mueve o borra lo que el otro usa. Quien sube después
// lo encuentra, y lo que no cabe lo lee.
import { expect, it } from "vitest";
import { comoTermina, dosPersonas, type Persona, segunQuienSube } from "../../../pruebas/dos-personas";
import { deCorrido } from "../db/filas/en-tramos";
import type { FilaParcial } from "../db/filas/filas-db";
import type { ObraSesion } from "../db/sesion";
import { completar } from "../ipc/datos";
import { llenarObra } from "../puente/obra-de-prueba";
import { PuenteMotor } from "../puente/puente";
import { aplicarS10EnSesion } from "../servicios/importar/importar-s10";
import { libroS10 } from "../servicios/importar/s10-de-prueba";
import { interpretarLibroS10 } from "../servicios/importar/s10-hojas";
import { hojaDePrueba } from "../servicios/libro-de-prueba";
import { contextoDe } from "../servicios/metrados/metrados-operar";
import { crearPartida, mover } from "../servicios/metrados/metrados-operar-partidas";
import { operarSubpresupuestos } from "../servicios/presupuesto/subpresupuestos-operar";
import { agregarPartida, calcular, escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";
import { conflictoDe, recuperarConflicto } from "./recuperar-conflicto";

type Quien = "ana" | "beto";
/**
 * The third part may be a code or a description, since hacer accepts either; a null row asks for
 * the deletion of the one found.
 */
type Paso = readonly [quien: Quien, tabla: string, cod: string, fila: FilaParcial | null];

/** Cambia o borra la fila con ese código, o agrega una si no la hay. */
function hacer({ sesion }: Persona, [, tabla, cod, fila]: Paso): void {
  // An analysis line is looked up by the code of its resource, rows of the other tables by their
  // own. The description also counts, so a case can still name «Muro» while a half-done swap
  // leaves two rows with the code A-1. The first match in listing order wins, so a case must name
  // a row that is unambiguous at that moment.
  const id = sesion.db
    .listado(tabla)
    .find(f => (tabla === "apu" ? f.rec : f.cod) === cod || f.desc === cod)?.id;
  // Spreading an undefined id adds no key at all, so the saved row goes in as a new one. With an
  // id, only the fields given in the step are sent. A deletion has no such fallback: the row it
  // names must exist in that person's copy.
  if (fila) sesion.guardarFilas(tabla, [{ ...(id && { id }), ...fila }]);
  else sesion.borrarFilas(tabla, [id!]);
}
/**
 * The item is fixed at 01.03, right after the two starting rows, so two people who each add one
 * without seeing the other claim the same place as well as, perhaps, the same code. Callers that
 * need another place spread this first and then override the item.
 */
const partida = (cod: string, desc: string): FilaParcial => ({
  ...{ cod, desc, item: "01.03", tipo: "Partida", und: "und", metd: 1 },
});
/**
 * The line names its partida and its resource by code, not by id, which is why changes of code by
 * the other person matter to it. It adds the quantity times the resource price to the unit price:
 * three of R-A-1 at 50 add 150.
 */
const linea = (par: string, rec: string, cant: number): FilaParcial => ({ par, rec, met: "Cantidad", cant });
/**
 * It carries no price, so each case adds its own. Two people who add it unchanged create one and
 * the same resource; a case that needs two different resources under the code MO also overrides
 * the description.
 */
const PEON = { cod: "MO", desc: "Peón", tipo: "Mano de obra", und: "hh", iu: "47" };

/** «C-1 100»: cada partida con su precio. */
const precios = ({ sesion }: Persona): string =>
  calcular(sesion)
    .partidas.flatMap(({ id, pu }) => {
      const fila = sesion.db.obtener("partidas", id)!;
      // Titles have no price of their own and drop out as an empty array. A partida without
      // analysis stays, with #N/A where its price would be, so a lost line shows up in the text.
      // The later sort makes the text independent of the order of the budget.
      return fila.tipo === "Partida" ? `${fila.cod} ${pu}` : [];
    })
    .sort()
    .join(", ");
/**
 * Starting point for most cases: C-1 with a quantity of 6 at 100 and A-1 with 8 at 50, each priced
 * by one unit of its own resource, R-C-1 and R-A-1. Untouched, precios reads «A-1 50, C-1 100»,
 * and the expected figures below are sums over those two prices.
 */
function dosPartidas(sesion: ObraSesion): void {
  agregarPartida(sesion, { item: "01.01", cod: "C-1" }, 6, 100);
  agregarPartida(sesion, { item: "01.02", cod: "A-1", desc: "Muro" }, 8, 50);
}

// Each inner list is one outcome: the prices first, then what each person reads about a value that
// did not stay. With two lists, the first is for Ana uploading first; with one, the order of
// upload makes no difference. In the first case Ana's P0001 takes two of R-C-1 at 100, so 200, and
// Beto's three of R-A-1 at 50, so 150. Whoever uploads second gets P0002, hence «P0001 200, P0002
// 150» and then «P0001 150, P0002 200».
it.each<[caso: string, pasos: Paso[], termina: string[][]]>([
  [
    "los dos crean una partida con el mismo código: son dos, cada una con su análisis",
    [
      ["ana", "partidas", "", partida("P0001", "Muro alto")],
      ["ana", "apu", "", linea("P0001", "R-C-1", 2)],
      ["beto", "partidas", "", partida("P0001", "Zanja")],
      ["beto", "apu", "", linea("P0001", "R-A-1", 3)],
    ],
    [["A-1 50, C-1 100, P0001 200, P0002 150"], ["A-1 50, C-1 100, P0001 150, P0002 200"]],
  ],
  [
    "los dos crean el mismo recurso: queda uno, y quien perdió su precio lo lee",
    [
      ["ana", "recursos", "", { ...PEON, precio: 25 }],
      ["ana", "apu", "", linea("C-1", "MO", 1)],
      ["beto", "recursos", "", { ...PEON, precio: 20 }],
      ["beto", "apu", "", linea("A-1", "MO", 1)],
    ],
    [
      ["A-1 75, C-1 125", "Beto lee Recursos MO Peón: Precio (sin IGV) 20.00"],
      ["A-1 70, C-1 120", "Ana lee Recursos MO Peón: Precio (sin IGV) 25.00"],
    ],
  ],
  [
    "los dos crean con el mismo código recursos distintos: cada línea queda con el suyo",
    [
      ["ana", "recursos", "", { ...PEON, precio: 25 }],
      ["ana", "apu", "", linea("C-1", "MO", 1)],
      ["beto", "recursos", "", { ...PEON, desc: "Operario", precio: 20 }],
      ["beto", "apu", "", linea("A-1", "MO", 1)],
    ],
    [["A-1 70, C-1 125"]],
  ],
  [
    "los dos estrenan con el mismo código, y en la misma partida, recursos distintos: lleva los dos",
    [
      ["ana", "recursos", "", { ...PEON, desc: "Aditivo impermeabilizante", und: "kg", precio: 30 }],
      ["ana", "apu", "", linea("C-1", "MO", 1)],
      ["beto", "recursos", "", { ...PEON, desc: "Curador de concreto", und: "kg", precio: 20 }],
      ["beto", "apu", "", linea("C-1", "MO", 1)],
    ],
    [["A-1 50, C-1 150"]],
  ],
  [
    "una da a un recurso el código que el otro estrena: siguen siendo dos",
    [
      ["ana", "recursos", "R-A-1", { cod: "MO" }],
      ["beto", "recursos", "", { ...PEON, precio: 20 }],
      ["beto", "apu", "", linea("C-1", "MO", 1)],
    ],
    [["A-1 50, C-1 120"]],
  ],
  [
    "una cambia el código mientras el otro sigue el análisis: va con ella",
    [
      ["ana", "partidas", "C-1", { cod: "Z-1" }],
      ["beto", "apu", "", linea("C-1", "R-A-1", 1)],
    ],
    [["A-1 50, Z-1 150"]],
  ],
  [
    "los dos cambian el código: lo que cada uno agregó va con el que queda",
    [
      ["ana", "partidas", "C-1", { cod: "Y-1" }],
      ["ana", "apu", "", linea("Y-1", "R-A-1", 1)],
      ["beto", "partidas", "C-1", { cod: "Z-1" }],
    ],
    [["A-1 50, Z-1 150", "Ana lee Partidas Z-1 C-1: Código Y-1"]],
  ],
  [
    "una le quita el código mientras el otro sigue el análisis: nada se pierde de él",
    [
      ["ana", "partidas", "C-1", { cod: null }],
      ["beto", "apu", "", linea("C-1", "R-A-1", 1)],
      ["ana", "partidas", "C-1", { cod: "C-1" }],
    ],
    [["A-1 50, C-1 150"]],
  ],
  [
    "una borra la partida mientras el otro sigue su análisis",
    [
      ["beto", "apu", "", linea("C-1", "R-A-1", 1)],
      ["ana", "partidas", "C-1", null],
    ],
    [
      [
        "A-1 50",
        "Beto lee APU C-1, R-A-1 R-A-1: La fila, Método Cantidad, Cantidad 1",
        "Beto lee Partidas C-1: La fila, Ítem 01.01, Tipo Partida, Und. und, Metrado directo 6.00",
      ],
      ["A-1 50, C-1 150", "Ana lee Partidas C-1: La fila Borrada"],
    ],
  ],
  [
    "una borra la partida mientras el otro corrige su análisis",
    [
      ["beto", "apu", "R-C-1", { cant: 2 }],
      ["ana", "partidas", "C-1", null],
    ],
    [
      ["A-1 50", "Beto lee Partidas C-1: La fila, Ítem 01.01, Tipo Partida, Und. und, Metrado directo 6.00"],
      ["A-1 50, C-1 200", "Ana lee Partidas C-1: La fila Borrada"],
    ],
  ],
  [
    "una reemplaza la partida mientras el otro sigue la anterior: su línea no entra en la nueva",
    [
      ["ana", "partidas", "C-1", null],
      ["ana", "partidas", "", partida("C-1", "Otra losa")],
      ["beto", "apu", "", linea("C-1", "R-A-1", 1)],
    ],
    [
      [
        "A-1 50, C-1 100",
        "Beto lee APU C-1 Otra losa, R-A-1 R-A-1: La fila, Método Cantidad, Cantidad 1",
        "Beto lee Partidas C-1: La fila, Ítem 01.01, Tipo Partida, Und. und, Metrado directo 6.00",
      ],
      ["A-1 50, C-1 150, C-1-2 #N/A", "Ana lee Partidas C-1: La fila Borrada"],
    ],
  ],
  [
    "una reemplaza un recurso mientras el otro analiza con el anterior: no toma el precio del nuevo",
    [
      ["ana", "recursos", "R-C-1", null],
      ["ana", "recursos", "", { ...PEON, cod: "R-C-1", precio: 30 }],
      ["beto", "apu", "", linea("A-1", "R-C-1", 1)],
    ],
    [
      ["A-1 50, C-1 30", "Beto lee APU A-1 Muro, R-C-1 Peón: La fila, Método Cantidad, Cantidad 1"],
      ["A-1 150, C-1 100", "Ana lee Recursos R-C-1: La fila Borrada"],
    ],
  ],
  [
    "una corre los códigos mientras el otro sigue un análisis: va con su partida",
    [
      ["ana", "partidas", "C-1", { cod: "D-1" }],
      ["ana", "partidas", "A-1", { cod: "C-1" }],
      ["beto", "apu", "", linea("C-1", "R-A-1", 1)],
    ],
    [["C-1 50, D-1 150"]],
  ],
  [
    "una pasa una línea a otra partida mientras el otro intercambia sus códigos: va adonde la pasó",
    [
      ["ana", "apu", "R-C-1", { par: "A-1" }],
      ["beto", "partidas", "C-1", { cod: "X" }],
      ["beto", "partidas", "A-1", { cod: "C-1" }],
      ["beto", "partidas", "X", { cod: "A-1" }],
    ],
    [["A-1 #N/A, C-1 150"]],
  ],
  [
    "una borra una línea mientras el otro cambia los códigos que nombra: sigue borrada",
    [
      ["ana", "apu", "R-C-1", null],
      ["beto", "partidas", "C-1", { cod: "Z-1" }],
      ["beto", "recursos", "R-C-1", { cod: "MO" }],
    ],
    [["A-1 50, Z-1 #N/A"]],
  ],
])("%s", async (_, pasos, termina) => {
  const hacerlos = (obra: Record<Quien, Persona> & { luego: (hacer: () => void) => void }) => {
    // Steps run in the order written, mixing both people, and nothing is uploaded between them:
    // each one works on a copy that lacks the other's changes. A code in a step must therefore
    // exist in that person's copy, not in the other's.
    for (const paso of pasos) obra.luego(() => hacer(obra[paso[0]], paso));
  };
  // The comparison is exact, so an extra notice for either person fails the case just as a wrong
  // price does.
  expect(await segunQuienSube(dosPartidas, hacerlos, precios)).toEqual(termina);
});

// Only Ana works here, so there is one expected text and no notices. In the first case the row
// priced 100 becomes A-1 and «Muro», priced 50, becomes C-1; the undo returns «Muro» to A-1, and
// the upload happens while two rows share that code. Repeating the last step must still end in
// «A-1 100, C-1 50», which shows that neither row was renumbered on the way.
it.each<[caso: string, pasos: (Paso | "deshace" | "rehace" | "sube")[], queda: string]>([
  [
    "un intercambio que se deshace a la mitad y se termina después",
    [
      ["ana", "partidas", "C-1", { cod: "A-1" }],
      ["ana", "partidas", "Muro", { cod: "C-1" }],
      "deshace",
      "sube",
      ["ana", "partidas", "Muro", { cod: "C-1" }],
    ],
    "A-1 100, C-1 50",
  ],
  [
    "un intercambio que se deshace entero, se rehace a la mitad y se termina",
    [
      ["ana", "partidas", "C-1", { cod: "A-1" }],
      ["ana", "partidas", "Muro", { cod: "C-1" }],
      "deshace",
      "deshace",
      "sube",
      "rehace",
      "sube",
      ["ana", "partidas", "Muro", { cod: "C-1" }],
    ],
    "A-1 100, C-1 50",
  ],
  [
    "un intercambio que deja una sin código entre tanto",
    [
      ["ana", "partidas", "A-1", { cod: null }],
      "sube",
      ["ana", "partidas", "C-1", { cod: "A-1" }],
      "sube",
      ["ana", "partidas", "Muro", { cod: "C-1" }],
    ],
    "A-1 100, C-1 50",
  ],
  [
    "una fila que se agregó sin código y se deshizo",
    [["ana", "partidas", "", { tipo: "Partida", desc: "Por escribir" }], "sube", "deshace"],
    "A-1 50, C-1 100",
  ],
  [
    "dos que se llaman igual porque así las escribió",
    [["ana", "partidas", "", { cod: "A-1", desc: "Otra", tipo: "Partida" }], "sube"],
    "A-1 50, A-1 50, C-1 100",
  ],
])("lo que hace una sola queda como si no se compartiera: %s", async (_, pasos, queda) => {
  const obra = await dosPersonas(sesion => {
    dosPartidas(sesion);
    // Sin partida vinculada: un código vacío no nombra nada.
    escribir(sesion, "metrados", { par: "A-1", elem: "Eje 1", cdir: 8 });
  });
  const { ana, luego } = obra;
  for (const paso of pasos) {
    // The upload is asynchronous and must finish before the next step, because these cases depend
    // on which half-done state reached the cloud. The undo, the redo and the edits act on the
    // local session at once.
    if (paso === "sube") await luego(ana.subir);
    else if (paso === "deshace") luego(() => ana.sesion.deshacer());
    else if (paso === "rehace") luego(() => ana.sesion.rehacer());
    else luego(() => hacer(ana, paso));
  }
  // A single element means that both people end up with the same prices and neither has anything
  // to read.
  expect(await comoTermina(obra, precios)).toEqual([queda]);
});

/**
 * Three tables go in one operation, so a single undo has to take back all of it or none. The
 * pasted partida costs 2 × 20 of labour plus 1 × 100 of R-C-1, the 140 expected below.
 */
const pega = (sesion: ObraSesion) =>
  sesion.editarVarias("Pegar", [
    { tabla: "recursos", filas: [{ ...PEON, precio: 20 }] },
    {
      tabla: "partidas",
      filas: [
        { item: "02", tipo: "Título", desc: "PISOS" },
        { ...partida("P-1", "Piso"), item: "02.01" },
      ],
    },
    { tabla: "apu", filas: [linea("P-1", "MO", 2), linea("P-1", "R-C-1", 1)] },
  ]);
/**
 * It finds the row by the id that the starting data fixes, not by its code, since the code is what
 * it changes.
 */
const nombra = (sesion: ObraSesion) => sesion.guardarFilas("partidas", [{ id: "c", cod: "Z-1" }]);
/**
 * The item is overridden to fall inside chapter 02, the one that pega creates. It has no analysis,
 * so its price reads #N/A.
 */
const ZOCALO = { ...partida("P-9", "Zócalo"), item: "02.02" };
// The last column is the result after Ana asks for the undo. It takes effect just in the first
// case, where Beto changed a different row and C-1 gets its code back. In the others he already
// relies on what she did: with his line Z-1 is worth 100 + 50 = 150, and taking back the new code
// or the chapter would leave his row pointing at nothing or clashing with another.
it.each<[caso: string, deAna: (sesion: ObraSesion) => unknown, deBeto: Paso, siDeshace: string]>([
  ["el otro no tocó nada de eso", nombra, ["beto", "partidas", "A-1", { metd: 7 }], "A-1 50, C-1 100"],
  [
    "el otro la analizó con el código nuevo",
    nombra,
    ["beto", "apu", "", linea("Z-1", "R-A-1", 1)],
    "A-1 50, Z-1 150",
  ],
  [
    "el otro usó el código que quedó libre",
    nombra,
    ["beto", "partidas", "", partida("C-1", "Zanja")],
    "A-1 50, C-1 #N/A, Z-1 100",
  ],
  [
    "el otro midió una partida del capítulo",
    pega,
    ["beto", "metrados", "", { par: "P-1", elem: "Eje", cdir: 4 }],
    "A-1 50, C-1 100, P-1 140",
  ],
  [
    "el otro agregó una al capítulo",
    pega,
    ["beto", "partidas", "", ZOCALO],
    "A-1 50, C-1 100, P-1 140, P-9 #N/A",
  ],
])("lo que se hizo se deshace entero, o no se deshace: %s", async (_, deAna, deBeto, siDeshace) => {
  const obra = await dosPersonas(sesion => {
    // The fixed id is what nombra uses to reach this row.
    agregarPartida(sesion, { id: "c", item: "01.01", cod: "C-1" }, 6, 100);
    agregarPartida(sesion, { item: "01.02", cod: "A-1" }, 8, 50);
  });
  const { ana, beto, luego, alDia } = obra;
  luego(() => deAna(ana.sesion));
  // Beto must receive Ana's change before his step, because he writes on Z-1 or P-1, which do not
  // exist in his copy until then.
  await alDia();
  luego(() => hacer(beto, deBeto));
  // Ana must in turn receive his step before undoing. Without this exchange her session would not
  // know that someone depends on what she is about to take back.
  await alDia();
  luego(() => ana.sesion.deshacer());
  expect(await comoTermina(obra, precios)).toEqual([siDeshace]);
});

/**
 * The seed goes into the file name too, so two imports differ in both content and path. The
 * quantities expected further down are written out as literals, so the generated workbook has to
 * give the same figures for the same seed.
 */
const libro = (partidas: number, semilla: number) =>
  deCorrido(
    interpretarLibroS10(
      Object.entries(libroS10({ partidas, semilla })).map(([nombre, filas]) => hojaDePrueba(nombre, filas)),
      `/x/Libro ${semilla}.xlsx`,
    ),
  );
it("lo que el otro corrigió queda, y lo demás que se escribió se deshace", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(dosPartidas);
  // The order matters: C-1 is edited last, so it is the first thing the undo meets, and it is the
  // row that Beto corrects afterwards.
  for (const cod of ["A-1", "C-1"]) luego(() => hacer(ana, ["ana", "partidas", cod, { metd: 7 }]));
  await alDia();
  luego(() => hacer(beto, ["beto", "partidas", "C-1", { metd: 9 }]));
  await alDia();
  expect(ana.sesion.deshacerRehacer("deshacer")).toMatchObject({ ajenos: 1, total: 1 });
  ana.sesion.deshacer();
  const metrados = ana.sesion.db.listado("partidas").map(({ cod, metd }) => `${cod} ${metd}`);
  // Beto's 9 is newer than Ana's 7 and stays. The undo passes over that edit and reaches the
  // previous one, taking A-1 from 7 back to its initial 8.
  expect(metrados).toEqual(["C-1 9", "A-1 8"]);
});

it("la partida que se borró y el otro recuperó sigue, y lo que se escribió antes en otra se deshace", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(dosPartidas);
  luego(() => hacer(ana, ["ana", "partidas", "A-1", { metd: 7 }]));
  luego(() => hacer(ana, ["ana", "partidas", "C-1", null]));
  // Beto edits the row without having received its deletion, so the exchange that follows leaves
  // him a conflict to recover from.
  luego(() => hacer(beto, ["beto", "partidas", "C-1", { metd: 9 }]));
  await alDia();
  // Recovering brings C-1 back with his 9 on it. It takes the first conflict and relies on there
  // being one, which the exchange above provides.
  luego(() => recuperarConflicto(beto.sesion, beto.sesion.db.conflictos()[0]!));
  await alDia();
  expect(ana.sesion.deshacerRehacer("deshacer")).toMatchObject({ ajenos: 1, total: 1 });
  // The last thing Ana did was delete C-1, but the row is already back by Beto's hand, so that
  // step is not hers to undo. What comes back is the earlier edit of A-1, from 7 to 8.
  ana.sesion.deshacer();
  const metrados = ana.sesion.db.listado("partidas").map(({ cod, metd }) => `${cod} ${metd}`);
  expect(metrados).toEqual(["C-1 9", "A-1 8"]);
});

// Ana's line in C-1 has moved from R-C-1 to R-A-1, so C-1 is worth 50. Undoing that would point it
// at a code that no longer belongs to any resource, so 50 is expected to remain. In the first case
// Beto's line also adds the resource now called Z-1, at 100, to A-1, which gives 150.
it.each<[caso: string, deAna: Paso[], deBeto: Paso, termina: string]>([
  [
    "el otro ya usa el código que ese recurso tomó después",
    [["ana", "recursos", "R-C-1", { cod: "Z-1" }]],
    ["beto", "apu", "", linea("A-1", "Z-1", 1)],
    "A-1 150, C-1 50",
  ],
  ["el otro le cambió el código", [], ["beto", "recursos", "R-C-1", { cod: "Z-1" }], "A-1 50, C-1 50"],
  ["el otro lo borró", [], ["beto", "recursos", "R-C-1", null], "A-1 50, C-1 50"],
])("una línea no vuelve al recurso que tenía, si %s", async (_, deAna, deBeto, termina) => {
  const obra = await dosPersonas(dosPartidas);
  const { ana, beto, luego, alDia } = obra;
  // The change of resource comes first and any renaming after it, so the undo has to go through
  // the renaming before it reaches the line.
  const pasos: Paso[] = [["ana", "apu", "R-C-1", { rec: "R-A-1" }], ...deAna];
  for (const paso of pasos) luego(() => hacer(ana, paso));
  await alDia();
  luego(() => hacer(beto, deBeto));
  await alDia();
  // One undo for each step of Ana's, even if some of them can no longer take effect.
  for (const _ of pasos) luego(() => ana.sesion.deshacer());
  expect(await comoTermina(obra, precios)).toEqual([termina]);
});

it("el presupuesto que se importa mientras otro corrige el anterior queda como se importó, y sigue solo la partida corregida", async () => {
  const corregidas = await segunQuienSube(
    sesion => aplicarS10EnSesion(sesion, libro(5, 1)),
    async ({ ana, beto, luego }) => {
      luego(() => {
        // The last row in the listing is 01.05, the one that shows 777 when Beto uploads first.
        const { id } = beto.sesion.db.listado("partidas").at(-1)!;
        beto.sesion.guardarFilas("partidas", [{ id, metd: 777 }]);
      });
      await luego(() => aplicarS10EnSesion(ana.sesion, libro(5, 2)));
    },
    ({ sesion }) =>
      sesion.db
        .listado("partidas")
        .map(({ item, metd }) => `${item} ${metd ?? ""}`)
        .join(", "),
  );
  // Just the rows are compared; the notices that follow them in each outcome are left out. If Ana
  // uploads first, the new book stands alone. If Beto does, his corrected row survives under its
  // title 01, without its four neighbours, and the imported book moves to 02. Titles have no
  // quantity, hence the blank after «01».
  expect(corregidas.map(([queda]) => queda)).toEqual([
    "01 , 01.01 628.66, 01.02 176.91, 01.03 171.18, 01.04 481.35, 01.05 314.49",
    "01 , 01.05 777, 02 , 02.01 628.66, 02.02 176.91, 02.03 171.18, 02.04 481.35, 02.05 314.49",
  ]);
});

/**
 * The result of moving MUROS below PISOS while Tarrajeo is added to it: the new row was written as
 * 01.02 but follows its chapter and ends as 02.02.
 */
const MOVIDO = "01 PISOS, 01.01 Piso, 02 MUROS, 02.01 Muro, 02.02 Tarrajeo";
/**
 * Two separate orders kept at once: in PISOS, Losa has gone above Piso, and in MUROS, Beto's
 * Tarrajeo comes after Ana's Repello.
 */
const PULIDO = "01 MUROS, 01.01 Muro, 01.02 Repello, 01.03 Tarrajeo, 02 PISOS, 02.01 Losa, 02.02 Piso";
// Each script is a list of steps separated by comma and space, and each step is a person, a verb
// and the descriptions it acts on. Descriptions must therefore be single words. In the second case
// Ana uploads MUROS as chapter 02, Beto still sees it as 01 and writes Tarrajeo as 01.02, and the
// row must land in 02.02. The expected list starts with the budget, followed by the notices.
it.each<[caso: string, pasos: string, termina: string[]]>([
  ["quien la agrega sube antes", "Beto agrega, Beto sube, Ana baja MUROS", [MOVIDO]],
  ["quien lo mueve sube antes", "Ana baja MUROS, Ana sube, Beto agrega", [MOVIDO]],
  ["los dos lo mueven", "Ana baja MUROS, Beto agrega, Beto baja MUROS", [MOVIDO]],
  [
    "uno lo quita antes",
    "Ana quita MUROS Muro, Ana sube, Beto agrega",
    ["02 PISOS, 02.01 Piso", "Beto lee Partidas M2 Tarrajeo: La fila, Ítem 01.02, Tipo Partida, Und. m2"],
  ],
  [
    "uno lo quita después",
    "Ana quita MUROS Muro, Beto agrega, Beto sube",
    ["01 MUROS, 01.02 Tarrajeo, 02 PISOS, 02.01 Piso", "Ana lee Partidas MUROS: La fila Borrada"],
  ],
  [
    "uno lo mueve y otro lo ordena",
    "Beto agrega, Beto sube, Ana sube, Ana baja MUROS, Beto baja Muro",
    ["01 PISOS, 01.01 Piso, 02 MUROS, 02.01 Tarrajeo, 02.02 Muro"],
  ],
  [
    "cada uno mueve otro al mismo lugar",
    "Ana techa, Ana sube, Beto sube, Ana baja MUROS, Beto baja PISOS",
    ["02 MUROS, 02.01 Muro, 03 TECHOS, 03.01 Techo, 04 PISOS, 04.01 Piso", "Ana lee Partidas PISOS: Ítem 01"],
  ],
  [
    "los dos le agregan una",
    "Beto agrega, Ana repella",
    ["01 MUROS, 01.01 Muro, 01.02 Repello, 01.03 Tarrajeo, 02 PISOS, 02.01 Piso"],
  ],
  [
    "cada uno agrega un capítulo con lo suyo",
    "Ana techa, Beto cerca",
    ["01 MUROS, 01.01 Muro, 02 PISOS, 02.01 Piso, 03 TECHOS, 03.01 Techo, 04 CERCOS, 04.01 Cerco"],
  ],
  [
    "uno ordena otro capítulo",
    "Ana enlosa, Ana repella, Ana sube, Beto sube, Ana baja Piso, Beto agrega",
    [PULIDO],
  ],
  [
    "uno divide por especialidades",
    "Ana baja MUROS, Ana sube, Beto sube, Beto agrega, Ana divide",
    ["001 01 PISOS, 001 01.01 Piso, 002 01 MUROS, 002 01.01 Muro, 002 01.02 Tarrajeo"],
  ],
  [
    "uno vuelve a un solo presupuesto",
    "Ana baja MUROS, Ana divide, Ana sube, Beto sube, Beto agrega, Ana une",
    ["01 PISOS, 01.01 Piso, 02 MUROS, 02.01 Muro, 02.02 Tarrajeo"],
  ],
  [
    "uno vuelve a un solo presupuesto, y otro agrega un capítulo a una especialidad",
    "Ana divide, Ana sube, Beto sube, Beto amplía, Ana une",
    [
      "01 MUROS, 01.01 Muro, 02 PISOS, 02.01 Piso",
      "Beto lee Partidas CERCOS: La fila, Ítem 02, Tipo Título, Subpresupuesto 002",
      "Beto lee Partidas Cerco: La fila, Ítem 02.01, Tipo Partida, Und. m2, Subpresupuesto 002",
    ],
  ],
  [
    "un ítem que una persona repite sigue como lo escribió",
    "Ana repite, Ana sube, Beto sube",
    ["01 MUROS, 01.01 Muro, 01.01 Piso, 02 PISOS"],
  ],
  [
    "el servidor olvidó la partida",
    "Servidor respalda, Beto agrega, Beto sube, Servidor vuelve, Beto sube, Ana baja MUROS",
    [MOVIDO],
  ],
  // Ctrl+Z no llega a lo que otro ya usa.
  [
    "se deshace su cambio de lugar después de que otro le agregó una",
    "Ana baja MUROS, Ana sube, Beto sube, Beto agrega, Beto sube, Ana sube, Ana deshace",
    [MOVIDO],
  ],
  [
    "se repone la que se borró, y otro puso otra en su lugar",
    "Ana quita Muro, Ana sube, Beto sube, Beto agrega, Beto sube, Ana sube, Ana deshace",
    ["01 MUROS, 01.01 Tarrajeo, 02 PISOS, 02.01 Piso"],
  ],
  [
    "se repone la que se borró, y otro movió su capítulo",
    "Beto agrega, Beto sube, Ana sube, Ana quita Muro, Ana sube, Beto sube, Beto baja MUROS, Beto sube, Ana sube, Ana deshace",
    ["01 PISOS, 01.01 Piso, 02 MUROS, 02.02 Tarrajeo"],
  ],
  [
    "se deshace la división después de que otro agregó un capítulo a una especialidad",
    "Ana divide, Ana sube, Beto sube, Beto amplía, Beto sube, Ana sube, Ana deshace",
    ["001 01 MUROS, 001 01.01 Muro, 002 01 PISOS, 002 01.01 Piso, 002 02 CERCOS, 002 02.01 Cerco"],
  ],
  [
    "se deshace el orden de un capítulo después de que otro agregó una en otro",
    "Ana enlosa, Ana repella, Ana sube, Beto sube, Ana baja Piso, Ana sube, Beto sube, Beto agrega, Beto sube, Ana sube, Ana deshace",
    [PULIDO],
  ],
  [
    "se deshace la que agregó, y otro agregó la suya",
    "Ana enlosa, Ana sube, Beto sube, Beto agrega, Beto sube, Ana sube, Ana deshace",
    ["01 MUROS, 01.01 Muro, 01.02 Tarrajeo, 02 PISOS, 02.01 Piso"],
  ],
  [
    "se rehace la que agregó, y otro agregó la suya",
    "Ana enlosa, Ana deshace, Ana sube, Beto sube, Beto agrega, Beto sube, Ana sube, Ana rehace",
    ["01 MUROS, 01.01 Muro, 01.02 Tarrajeo, 02 PISOS, 02.01 Piso, 02.02 Losa"],
  ],
])("la partida va con su capítulo: %s", async (_, guion, termina) => {
  // The titles carry the speciality by which the budget can be divided: each one becomes a
  // subpresupuesto, numbered in the order the chapters have at that moment. That is why PISOS is
  // 001 in the case that first moves MUROS down, and 002 in those that do not.
  const obra = await dosPersonas(sesion =>
    sesion.guardarFilas("partidas", [
      { item: "01", tipo: "Título", desc: "MUROS", esp: "Estructuras" },
      { item: "01.01", tipo: "Partida", cod: "M1", desc: "Muro", und: "m2" },
      { item: "02", tipo: "Título", desc: "PISOS", esp: "Arquitectura" },
      { item: "02.01", tipo: "Partida", cod: "P1", desc: "Piso", und: "m2" },
    ]),
  );
  const { servidor, luego } = obra;
  // The server's state at the start, until a script takes a newer copy. Restoring it makes the
  // server forget what was uploaded after the copy, while each person's session keeps it.
  let respaldo = servidor.copiar();
  // The title is the plural in capitals of the description, so «Techo» gives the title TECHOS with
  // one partida, Techo, under it. Without a subpresupuesto the field stays undefined.
  const capitulo = (item: string, desc: string, subp?: string) => [
    { subp, item, tipo: "Título", desc: `${desc}S`.toUpperCase() },
    { subp, item: `${item}.01`, tipo: "Partida", cod: desc, desc, und: "m2" },
  ];
  for (const paso of guion.split(", ")) {
    const [quien, que = "", ...cuales] = paso.split(" ");
    // Any name other than Ana gives Beto. Steps of «Servidor» get him too, with no effect, because
    // their two verbs touch the server alone.
    const persona = quien === "Ana" ? obra.ana : obra.beto;
    const { sesion } = persona;
    const contexto = contextoDe(sesion, null as never, null);
    // It searches the acting person's own copy, at the moment the verb runs, so a row is found
    // even after its item or code has changed. If the description is not there, reading its id
    // throws and the case fails.
    const de = (desc: string) => sesion.db.listado("partidas").find(fila => fila.desc === desc)!.id;
    // The place is worked out from where MUROS stands in that person's copy, which may already be
    // out of date with respect to the other's.
    const crear = (cod: string, desc: string) =>
      crearPartida(contexto, { padre: de("MUROS"), cod, desc, und: "m2" });
    // The table is rebuilt in each step because its verbs close over that step's person and
    // descriptions. The rows are looked up inside the functions, so the verbs that are not called
    // do not need theirs to exist.
    const acciones: Record<string, () => unknown> = {
      sube: persona.subir,
      deshace: () => sesion.deshacer(),
      rehace: () => sesion.rehacer(),
      agrega: () => crear("M2", "Tarrajeo"),
      repella: () => crear("M3", "Repello"),
      baja: () => mover(contexto, { id: de(cuales[0]!), dir: 1 }),
      // All the named rows go in one deletion, so a title and what hangs from it leave together
      // and a single undo covers both.
      quita: () => sesion.borrarFilas("partidas", cuales.map(de)),
      techa: () => sesion.guardarFilas("partidas", capitulo("03", "Techo")),
      // It claims item 03, the same as Ana's TECHOS, so that two chapters written apart collide;
      // one of them has to end as 04.
      cerca: () => sesion.guardarFilas("partidas", capitulo("03", "Cerco")),
      amplía: () => sesion.guardarFilas("partidas", capitulo("02", "Cerco", "002")),
      enlosa: () =>
        sesion.guardarFilas("partidas", [{ item: "02.02", tipo: "Partida", cod: "L1", desc: "Losa" }]),
      // The item repeats that of Muro on purpose. The order value places the row after Muro and
      // before the title PISOS, and the repeated item must survive the uploads without being
      // renumbered.
      repite: () => sesion.guardarFilas("partidas", [{ id: de("Piso"), item: "01.01", ord: 2.5 }]),
      divide: () => operarSubpresupuestos(sesion, { op: "dividir" }, null),
      une: () => operarSubpresupuestos(sesion, { op: "quitar", confirmado: true }, null),
      respalda: () => void (respaldo = servidor.copiar()),
      vuelve: () => servidor.restaurar(respaldo),
    };
    // Awaiting each step covers both the immediate edits and the uploads, so the next step starts
    // from a finished one.
    await luego(acciones[que]!);
  }
  // The rows are not sorted here, unlike in precios: their order is part of what is checked. The
  // subpresupuesto goes in front only when there is one, which is how a divided budget differs
  // from a single one.
  const lista = ({ sesion }: Persona) =>
    sesion.db
      .listado("partidas")
      .map(({ subp, item, desc }) => `${subp ? `${subp} ` : ""}${item} ${desc}`)
      .join(", ");
  expect(await comoTermina(obra, lista)).toEqual(termina);
});

type Parte = readonly (readonly [subp: string, item: string])[];
const partes = (subp: string, ...items: string[]): Parte => items.map(item => [subp, item]);
// Ana writes first, yet the order of the result depends on the place of each row, not on who wrote
// it or when. In the third case Beto's three rows of 002 come before Ana's two of 003. In the
// second, items that alternate between the two people end up in one run, from 01.C to 01.F.
it.each<[que: string, tabla: "partidas" | "contrato", ana: Parte, beto: Parte, quedan: string]>([
  [
    "un capítulo cada una",
    "partidas",
    partes("001", "02", "02.01", "02.02"),
    partes("001", "03", "03.01", "03.02", "03.03"),
    "01 01.A 01.B 02 02.01 02.02 03 03.01 03.02 03.03",
  ],
  [
    "partidas del mismo capítulo",
    "partidas",
    partes("001", "01.C", "01.E"),
    partes("001", "01.D", "01.F"),
    "01 01.A 01.B 01.C 01.D 01.E 01.F",
  ],
  [
    "un subpresupuesto cada una",
    "partidas",
    partes("003", "01", "01.01"),
    partes("002", "01", "01.01", "01.02"),
    "01 01.A 01.B 01 01.01 01.02 01 01.01",
  ],
  [
    "las partidas de un adicional cada una, con un mes cerrado",
    "contrato",
    partes("003", "01.01", "01.02"),
    partes("002", "01.01", "01.02", "01.03"),
    "01.A 01.B 01.01 01.02 01.03 01.01 01.02",
  ],
])("%s: quedan en su lugar, no intercaladas", async (_, tabla, deAna, deBeto, quedan) => {
  const obra = await dosPersonas(sesion => {
    llenarObra(sesion);
    // Every starting row goes to 001, so that the parts added under 002 and 003 have a defined
    // place after it.
    sesion.guardarFilas(
      tabla,
      sesion.db.listado(tabla).map(({ id }) => ({ id, subp: "001" })),
    );
    const motor = new PuenteMotor(sesion, () => {});
    // Contract rows are added with a month already closed. Checking the result here stops the case
    // if the close is refused, instead of letting it go on without the condition it is about.
    if (tabla === "contrato")
      expect(motor.cerrarPeriodo({ usuario: "Ana", fecha: "2024-04-05" })).toMatchObject({ ok: true });
  });
  // Both people add their part before any exchange, so each one places its rows without knowing
  // about the other's.
  for (const [{ sesion }, parte] of [
    [obra.ana, deAna],
    [obra.beto, deBeto],
  ] as const)
    obra.luego(() => {
      // The subpresupuesto is part of the code, so 002-01.01 and 003-01.01 do not clash and the
      // case depends on order alone, not on renumbering.
      const filas = parte.map(([subp, item]) => ({ subp, item, cod: `${subp}-${item}`, desc: item }));
      // The rows go through completar before being saved, since a part brings little more than its
      // item. The cast hands it an object with just the session: if it came to read anything else
      // from there, the compiler would not warn.
      sesion.guardarFilas(tabla, completar(tabla, { s: sesion } as Parameters<typeof completar>[1], filas));
    });
  const ver = ({ sesion }: Persona) =>
    sesion.db
      .listado(tabla)
      .map(({ item }) => item)
      .join(" ");
  expect(await comoTermina(obra, ver)).toEqual([quedan]);
});

it("recuperar la línea de un recurso que otro también puso cambia la que quedó, y el otro lo lee", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(dosPartidas);
  luego(() => hacer(ana, ["ana", "apu", "", linea("C-1", "R-A-1", 1)]));
  luego(() => hacer(beto, ["beto", "apu", "", linea("C-1", "R-A-1", 3)]));
  await alDia();
  // Ana's line won, so C-1 is worth 100 + 1 × 50 in Beto's copy, and his quantity of 3 waits among
  // his conflicts.
  expect(precios(beto)).toBe("A-1 50, C-1 150");
  const [perdida] = listarConflictos(beto.sesion);
  luego(() => recuperarConflicto(beto.sesion, conflictoDe(beto.sesion, perdida!.id)));
  await alDia();
  // Recovering replaces the quantity in the existing line: 100 + 3 × 50 = 250. Had it added a
  // second line for the same resource, the price would be 300.
  expect([ana, beto].map(precios)).toEqual(Array(2).fill("A-1 50, C-1 250"));
  // The notice changes sides: now it is Ana's 1 that did not stay, and she has to be able to read
  // it.
  expect(listarConflictos(ana.sesion)).toMatchObject([{ campos: [{ quedo: "3", perdio: "1" }] }]);
});

it("la partida que otro borró se recupera bajo su título, en su subpresupuesto", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    // An item with a dot is a partida and takes the item as its code; one without is a title and
    // has none.
    const filas = ["01", "01.01", "01.02", "02", "02.01"].map(item => ({
      ...{ item, subp: "001", cod: item.includes(".") ? item : null, desc: item },
      tipo: item.includes(".") ? "Partida" : "Título",
    }));
    sesion.guardarFilas("partidas", filas);
  });
  luego(() => hacer(beto, ["beto", "partidas", "01.02", null]));
  luego(() => hacer(ana, ["ana", "partidas", "01.02", { metd: 5 }]));
  // Beto uploads first so that the deletion is already in the cloud when Ana's edit arrives. That
  // leaves the conflict on her side, where it is recovered next.
  await beto.subir();
  await luego(ana.subir);
  const [perdida] = listarConflictos(ana.sesion);
  luego(() => recuperarConflicto(ana.sesion, conflictoDe(ana.sesion, perdida!.id)));
  await alDia();
  // The rows are compared in listing order and in both copies: 01.02 must return between 01.01 and
  // chapter 02, not at the end, and with 001 still on it.
  for (const { sesion } of [ana, beto])
    expect(sesion.db.listado("partidas").map(({ item, subp }) => `${subp} ${item}`)).toEqual(
      ["01", "01.01", "01.02", "02", "02.01"].map(item => `001 ${item}`),
    );
});

// The list names the tables that Beto empties besides the partidas. In the first variant the lines
// stay behind without their partida; in the second they are gone as well, and the recovery must
// bring them back.
it.each([
  ["deja", []],
  ["también borra", ["apu", "metrados"]],
])(
  "el capítulo que otro borró vuelve entero con la partida cuyo análisis y metrados se corregían, si %s las líneas",
  async (_, limpia) => {
    const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
      sesion.guardarFilas("partidas", [{ item: "01", tipo: "Título", desc: "PISOS" }]);
      dosPartidas(sesion);
      // The fixed id lets Ana's correction below reach this very row.
      escribir(sesion, "metrados", { id: "m", par: "C-1", elem: "Eje", cdir: 3 });
    });
    const ver = (persona: Persona) => [
      precios(persona),
      ...persona.sesion.db.listado("metrados").map(({ par, cdir }) => `${par} ${cdir}`),
    ];
    luego(() => hacer(ana, ["ana", "apu", "R-C-1", { cant: 2 }]));
    luego(() => ana.sesion.guardarFilas("metrados", [{ id: "m", cdir: 5 }]));
    const { sesion } = beto;
    // Each table is emptied in a step of its own, with the partidas first, so the lines are
    // deleted when what they hang from is already gone.
    for (const tabla of ["partidas", ...limpia])
      luego(() =>
        sesion.borrarFilas(
          tabla,
          sesion.db.listado(tabla).map(({ id }) => id),
        ),
      );
    await beto.subir();
    await luego(ana.subir);
    // There may be conflicts in more than one table; the one to recover is that of the partida,
    // from which the rest is expected to return.
    const perdida = listarConflictos(ana.sesion).find(({ tabla }) => tabla === "Partidas")!;
    luego(() => recuperarConflicto(ana.sesion, conflictoDe(ana.sesion, perdida.id)));
    await alDia();
    // C-1 comes back with Ana's corrections, 2 × 100 in the analysis and 5 in the metrado, and A-1
    // returns with its 50 although she had not touched it.
    expect([ana, beto].map(ver)).toEqual(Array(2).fill(["A-1 50, C-1 200", "C-1 5"]));
    // One recovery settles everything: no separate notice may be left for the lines that came back
    // with the partida.
    expect(listarConflictos(ana.sesion)).toEqual([]);
  },
);

it("quien estrenó un recurso con el código de otro lee cuál es ahora el suyo, y dónde están los dos", async () => {
  const { ana, beto, luego } = await dosPersonas(dosPartidas);
  for (const [quien, persona, desc] of [
    ["ana", ana, "Volquete"],
    ["beto", beto, "Servicio de volquete"],
  ] as const) {
    luego(() => hacer(persona, [quien, "recursos", "", { ...PEON, desc }]));
    luego(() => hacer(persona, [quien, "apu", "", linea("C-1", "MO", 1)]));
  }
  await ana.subir();
  // Ana uploaded first and keeps MO, so Beto's resource takes MO-2. The notice also names C-1
  // because both lines ended up in the same partida, where the two resources could be confused.
  expect((await luego(beto.subir)).renumeradas).toEqual(["Recursos: MO → MO-2 (C-1 lleva los dos)"]);
});

it("lo que se escribe mientras la partida toma otro código sigue siendo de ella", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(dosPartidas);
  luego(() => hacer(ana, ["ana", "partidas", "", partida("P0001", "Muro alto")]));
  luego(() => hacer(beto, ["beto", "partidas", "", partida("P0001", "Zanja")]));
  await ana.subir();
  const { db } = beto.sesion;
  // Taken before the upload, while P0001 still means Beto's own partida. It has to be read here,
  // since the upload changes what the code stands for.
  const vista = db.version;
  // Two changes are reported: the code, and the item, because both partidas were written at 01.03.
  expect((await luego(beto.subir)).renumeradas).toEqual([
    "Partidas: P0001 → P0002",
    "Partidas, ítem: 01.03 → 01.04",
  ]);
  // Su pantalla todavía dice P0001, que ya es la de Ana.
  db.sinVer.viendo(vista, () => hacer(beto, ["beto", "apu", "", linea("P0001", "R-A-1", 3)]));
  // O Ana le cambia el suyo a la que él analiza.
  luego(() => hacer(ana, ["ana", "partidas", "C-1", { cod: "Z-1" }]));
  await ana.subir();
  // Taken after Ana has uploaded Z-1 but before Beto receives it, so in this view C-1 is still the
  // name of that partida.
  const despues = db.version;
  await luego(beto.subir);
  db.sinVer.viendo(despues, () => hacer(beto, ["beto", "apu", "", linea("C-1", "R-A-1", 1)]));
  await alDia();
  // Both late lines reached the partida their author was looking at: P0002 gets 3 × 50 = 150 and
  // Z-1 gets 100 + 50 = 150. Ana's P0001 has no analysis and stays at #N/A; a price there would
  // mean that Beto's line had gone into her partida.
  expect(precios(ana)).toBe("A-1 50, P0001 #N/A, P0002 150, Z-1 150");
});
