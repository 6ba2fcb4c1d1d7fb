// Ana y Beto trabajan el mismo presupuesto sin conexión: uno crea, cambia o borra lo que el otro cita por su código.
import { describe, expect, it } from "vitest";
import { type DosPersonas, dosPersonas, type Persona } from "../../../pruebas/dos-personas";
import { deCorrido } from "../db/en-tramos";
import type { FilaParcial } from "../db/filas-db";
import { aplicarS10EnSesion } from "../servicios/importar/importar-s10";
import { libroS10 } from "../servicios/importar/s10-de-prueba";
import { interpretarLibroS10 } from "../servicios/importar/s10-hojas";
import { hojaDePrueba } from "../servicios/libro-de-prueba";
import { operarSubpresupuestos } from "../servicios/presupuesto/subpresupuestos-operar";
import { agregarPartida, calcular, escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";
import { recuperarConflicto } from "./recuperar-conflicto";

type Quien = "ana" | "beto";
/**
 * cod picks the row as it stands in that person's copy, "" is used for a row that does not exist
 * yet, and a null fila deletes. So "C-1" with { cod: "Z-1" } recodes C-1, and "C-1" with null
 * removes it.
 */
type Paso = readonly [quien: Quien, tabla: string, cod: string, fila: FilaParcial | null];

/** Cambia o borra la fila con ese código, o agrega una si no la hay. */
function hacer({ sesion }: Persona, [, tabla, cod, fila]: Paso): void {
  // An apu line is looked up by the resource it names, not by its partida, and an equal desc
  // matches too. Steps must follow the codes as they change: once C-1 has become X, the last step
  // of that swap has to ask for X. The first match in the list wins, so when two rows share a
  // code, one of them may have to be named by its description.
  const id = sesion.db
    .listado(tabla)
    .find(f => (tabla === "apu" ? f.rec : f.cod) === cod || f.desc === cod)?.id;
  // Without a match id is undefined and its spread adds nothing, so the row is saved as new. An id
  // inside fila is spread last and is the one used.
  if (fila) sesion.guardarFilas(tabla, [{ ...(id && { id }), ...fila }]);
  else sesion.borrarFilas(tabla, [id!]);
}
/**
 * The fixed item makes two partidas built here clash on 01.03 as well as on a repeated code. A
 * case that needs just the code to clash overrides item after the spread.
 */
const partida = (cod: string, desc: string): FilaParcial => ({
  cod,
  desc,
  item: "01.03",
  tipo: "Partida",
  und: "und",
  metd: 1,
});
/**
 * Both ends are codes, not ids: par names the partida and rec the resource. That is why recoding
 * or deleting a row can leave a line pointing at another row or at nothing. With R-C-1 at 100, a
 * cant of 2 adds 200.
 */
const linea = (par: string, rec: string, cant: number): FilaParcial => ({ par, rec, met: "Cantidad", cant });

/** «C-1 100»: cada partida con su precio. */
const precios = ({ sesion }: Persona): string =>
  calcular(sesion)
    .partidas.flatMap(({ id, pu }) => {
      // The code to show is in the row, not in the calculation. Sorting the texts lets two copies
      // with a different row order compare equal. A partida with no analysis, or whose resource is
      // gone, shows as "C-1 #N/A", so a lost line is visible here.
      const fila = sesion.db.obtener("partidas", id)!;
      return fila.tipo === "Partida" ? `${fila.cod} ${pu}` : [];
    })
    .sort()
    .join(", ");
/**
 * The value shown is the one that gave way: if Ana wrote 25 and 20 remains, she reads "Recursos:
 * Precio (sin IGV) 25".
 */
const perdio = ({ sesion }: Persona): string[] =>
  listarConflictos(sesion)
    .map(({ tabla, campos }) => `${tabla}: ${campos.map(c => `${c.campo} ${c.perdio}`).join(", ")}`)
    .sort();

/**
 * When both create this row with the same desc, one MO stays, at Beto's 20: A-1 is 50 + 20 = 70
 * and C-1 is 100 + 20 = 120. If Beto's desc is "Operario" both stay, C-1 uses Ana's 25 and gives
 * 125, and Beto reads that his resource gave up the code MO.
 */
const PEON = { cod: "MO", desc: "Peón", tipo: "Mano de obra", und: "hh", iu: "47" };
/**
 * The case adds cod, which ties this contract line to P0001. Without a contract, row a keeps the
 * disputed code over row b; with this line Ana's b keeps P0001 and Beto's a becomes P0002.
 */
const EN_CONTRATO = { item: "01.03", und: "und", cbase: 1, pu: 200, estado: "Aprobado", origen: "Base" };
/**
 * The lost value is the deletion itself: whoever deleted reads this when the row stays because the
 * other person was still working on its analysis.
 */
const BORRADA = "Partidas: La fila Borrada";

// queda is what both must see at the end; ana and beto are what each one lost, and leaving them
// out means nothing. In the first case Ana's row a stays P0001 with 2 × 100 = 200, and Beto's row
// b becomes P0002 with 3 × 50 = 150. Each keeps its own lines although both were written under
// P0001, so a line has to follow its partida and not the code it was written with.
it.each<[caso: string, pasos: Paso[], queda: string, ana?: string[], beto?: string[]]>([
  [
    "los dos crean una partida con el mismo código: cada una queda con su análisis",
    [
      ["ana", "partidas", "", { id: "a", ...partida("P0001", "Muro") }],
      ["ana", "apu", "", linea("P0001", "R-C-1", 2)],
      ["beto", "partidas", "", { id: "b", ...partida("P0001", "Zanja") }],
      ["beto", "apu", "", linea("P0001", "R-A-1", 3)],
    ],
    "A-1 50, C-1 100, P0001 200, P0002 150",
  ],
  [
    "la que ya está en el contrato conserva su código",
    [
      ["ana", "partidas", "", { id: "b", ...partida("P0001", "Muro") }],
      ["ana", "apu", "", linea("P0001", "R-C-1", 2)],
      ["ana", "contrato", "", { ...EN_CONTRATO, cod: "P0001", desc: "Muro" }],
      ["beto", "partidas", "", { id: "a", ...partida("P0001", "Zanja") }],
      ["beto", "apu", "", linea("P0001", "R-A-1", 3)],
    ],
    "A-1 50, C-1 100, P0001 200, P0002 150",
  ],
  [
    "los dos crean el mismo recurso: queda uno, y quien perdió su precio lo lee",
    [
      ["ana", "recursos", "", { id: "b", ...PEON, precio: 25 }],
      ["ana", "apu", "", linea("C-1", "MO", 1)],
      ["beto", "recursos", "", { id: "a", ...PEON, precio: 20 }],
      ["beto", "apu", "", linea("A-1", "MO", 1)],
    ],
    "A-1 70, C-1 120",
    ["Recursos: Precio (sin IGV) 25"],
  ],
  [
    "los dos crean con el mismo código recursos distintos: cada línea queda con el suyo",
    [
      ["ana", "recursos", "", { id: "a", ...PEON, precio: 25 }],
      ["ana", "apu", "", linea("C-1", "MO", 1)],
      ["beto", "recursos", "", { id: "b", ...PEON, desc: "Operario", precio: 20 }],
      ["beto", "apu", "", linea("A-1", "MO", 1)],
    ],
    "A-1 70, C-1 125",
    [],
    ["Recursos: Código MO"],
  ],
  [
    "una da a un recurso el código que el otro estrena: siguen siendo dos",
    [
      ["ana", "recursos", "R-A-1", { cod: "MO" }],
      ["beto", "recursos", "", { id: "zz", ...PEON, precio: 20 }],
      ["beto", "apu", "", linea("C-1", "MO", 1)],
    ],
    "A-1 50, C-1 120",
    [],
    ["Recursos: Código MO"],
  ],
  [
    "una cambia el código mientras el otro sigue el análisis: va con ella",
    [
      ["ana", "partidas", "C-1", { cod: "Z-1" }],
      ["beto", "apu", "", linea("C-1", "R-A-1", 1)],
    ],
    "A-1 50, Z-1 150",
  ],
  [
    "los dos cambian el código: lo que cada uno agregó va con el que queda",
    [
      ["ana", "partidas", "C-1", { cod: "Y-1" }],
      ["ana", "apu", "", linea("Y-1", "R-A-1", 1)],
      ["beto", "partidas", "C-1", { cod: "Z-1" }],
    ],
    "A-1 50, Z-1 150",
    ["Partidas: Código Y-1"],
  ],
  [
    "una borra la partida mientras el otro sigue su análisis: no se borra, y quien la borró lo sabe",
    [
      ["beto", "apu", "", linea("C-1", "R-A-1", 1)],
      ["ana", "partidas", "C-1", null],
    ],
    "A-1 50, C-1 150",
    [BORRADA],
  ],
  [
    "una borra la partida mientras el otro corrige su análisis: no se borra, y quien la borró lo sabe",
    [
      ["beto", "apu", "R-C-1", { cant: 2 }],
      ["ana", "partidas", "C-1", null],
    ],
    "A-1 50, C-1 200",
    [BORRADA],
  ],
  [
    "una reemplaza la partida mientras el otro sigue la anterior: la nueva queda como se escribió",
    [
      ["ana", "partidas", "C-1", null],
      ["ana", "partidas", "", partida("C-1", "Otra losa")],
      ["beto", "apu", "", linea("C-1", "R-A-1", 1)],
    ],
    "A-1 50, C-1 100",
    [],
    ["APU: La fila , Método Cantidad, Cantidad 1"],
  ],
  [
    "una reemplaza un recurso mientras el otro analiza con el anterior: cada línea queda con el suyo",
    [
      ["ana", "recursos", "R-C-1", null],
      ["ana", "recursos", "", { ...PEON, cod: "R-C-1", precio: 30 }],
      ["beto", "apu", "", linea("A-1", "R-C-1", 1)],
    ],
    "A-1 150, C-1 30",
    ["Recursos: La fila Borrada"],
  ],
  [
    "una borra un recurso que un análisis nombra, y nadie más lo toca: no vuelve",
    [["ana", "recursos", "R-C-1", null]],
    "A-1 50, C-1 #N/A",
  ],
  [
    "una borra un recurso mientras el otro le cambia el código, y da el que tenía a uno nuevo: el análisis sigue con el suyo",
    [
      ["ana", "recursos", "R-C-1", null],
      ["beto", "recursos", "R-C-1", { cod: "R-9" }],
      ["beto", "recursos", "", { ...PEON, cod: "R-C-1", precio: 30 }],
    ],
    "A-1 50, C-1 100",
    ["Recursos: La fila Borrada"],
  ],
  [
    "una borra un recurso mientras el otro borra la línea que lo nombra: ninguno vuelve, y nadie perdió nada",
    [
      ["ana", "apu", "R-C-1", null],
      ["beto", "recursos", "R-C-1", null],
    ],
    "A-1 50, C-1 #N/A",
  ],
  [
    "una corre los códigos mientras el otro sigue un análisis: va con su partida",
    [
      ["ana", "partidas", "C-1", { cod: "D-1" }],
      ["ana", "partidas", "A-1", { cod: "C-1" }],
      ["beto", "apu", "", linea("C-1", "R-A-1", 1)],
    ],
    "C-1 50, D-1 150",
  ],
  [
    "una intercambia dos códigos mientras el otro sigue un análisis: va con su partida",
    [
      ["ana", "partidas", "C-1", { cod: "X" }],
      ["ana", "partidas", "A-1", { cod: "C-1" }],
      ["ana", "partidas", "X", { cod: "A-1" }],
      ["beto", "apu", "", linea("C-1", "R-A-1", 1)],
    ],
    "A-1 150, C-1 50",
  ],
  [
    "una pasa una línea a otra partida mientras el otro intercambia sus códigos: va adonde la pasó",
    [
      ["ana", "apu", "R-C-1", { par: "A-1" }],
      ["beto", "partidas", "C-1", { cod: "X" }],
      ["beto", "partidas", "A-1", { cod: "C-1" }],
      ["beto", "partidas", "X", { cod: "A-1" }],
    ],
    "A-1 #N/A, C-1 150",
  ],
  [
    "una va a la mitad de un intercambio y el otro cambia el mismo código: cada análisis sigue con su partida",
    [
      ["ana", "partidas", "C-1", { cod: "X" }],
      ["beto", "partidas", "C-1", { cod: "Y" }],
      ["beto", "apu", "R-A-1", { cant: 2 }],
      ["ana", "partidas", "A-1", { cod: "C-1" }],
    ],
    "C-1 100, Y 100",
    ["Partidas: Código X"],
  ],
  [
    "cada uno hace la mitad de un intercambio: termina como si lo hubiera hecho uno solo",
    [
      ["ana", "partidas", "C-1", { cod: "A-1" }],
      ["beto", "partidas", "A-1", { cod: "C-1" }],
    ],
    "A-1 100, C-1 50",
  ],
  [
    "una toma el código que el otro estrena, y este corrige el análisis de aquella: cada línea con la suya",
    [
      ["ana", "partidas", "C-1", { cod: "P0001" }],
      ["beto", "apu", "R-C-1", { cant: 2 }],
      ["beto", "partidas", "", { id: "zz", ...partida("P0001", "Zanja") }],
    ],
    "A-1 50, P0001 200, P0002 #N/A",
  ],
  [
    "una borra una línea mientras el otro cambia los códigos que nombra: sigue borrada, y nadie perdió nada",
    [
      ["ana", "apu", "R-C-1", null],
      ["beto", "partidas", "C-1", { cod: "Z-1" }],
      ["beto", "recursos", "R-C-1", { cod: "MO" }],
    ],
    "A-1 50, Z-1 #N/A",
  ],
  [
    "una borra la partida que escribió sobre otra mientras cambia el código de un recurso: no vuelve",
    [
      ["ana", "partidas", "C-1", { cod: "Z-1", desc: "Zanja" }],
      ["ana", "partidas", "Z-1", null],
      ["beto", "recursos", "R-C-1", { cod: "MO" }],
    ],
    "A-1 50",
  ],
  [
    "una le quita el código a la partida que el otro analiza: le vuelve, y lo lee",
    [
      ["ana", "partidas", "C-1", { cod: null }],
      ["beto", "apu", "", linea("C-1", "R-A-1", 1)],
    ],
    "A-1 50, C-1 150",
    ["Partidas: Código (vacío)"],
  ],
  [
    "una borra la partida que nadie tocaba",
    [
      ["ana", "partidas", "C-1", null],
      ["beto", "apu", "", linea("A-1", "R-C-1", 1)],
    ],
    "A-1 150",
  ],
])("%s", async (_, pasos, queda, ana = [], beto = []) => {
  // The steps are repeated on a new pair with the other person uploading first, because the result
  // may not depend on who reaches the server first.
  for (const orden of ["ana", "beto"] as const) {
    const obra: DosPersonas = await dosPersonas(sesion => {
      // The totals in the cases are sums of these two: C-1 costs 100 through R-C-1 and A-1 costs
      // 50 through R-A-1.
      agregarPartida(sesion, { item: "01.01", cod: "C-1" }, 6, 100);
      agregarPartida(sesion, { item: "01.02", cod: "A-1" }, 8, 50);
    });
    // Running the steps before the first upload keeps each person unaware of the other: Beto still
    // finds C-1 in his copy after Ana has recoded it in hers.
    for (const paso of pasos) obra.luego(() => hacer(obra[paso[0]], paso));
    await obra[orden].subir();
    await obra.alDia();
    const personas = [obra.ana, obra.beto];
    // When Ana moves C-1's line to A-1 while Beto swaps the two codes, the line follows the
    // partida she chose, now called C-1: 50 + 100 = 150. The other one, now A-1, is left with no
    // analysis and shows #N/A. Following the written code would have put the 100 back where it
    // came from.
    expect(personas.map(precios)).toEqual([queda, queda]);
    expect(personas.map(perdio)).toEqual([ana, beto]);
  }
});

// Ana acts alone, so nothing is in dispute. In the first case C-1 takes A-1, then Muro takes C-1
// and is undone back to A-1, so the upload sees two rows called A-1. The row that took A-1 must
// keep it, or the last step could not end the swap as A-1 100, C-1 50.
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
    "otra partida escrita sobre una, cuando cambia el código de un recurso de la anterior",
    [
      ["ana", "partidas", "C-1", { cod: "Z-1", desc: "Zanja" }],
      ["ana", "recursos", "R-C-1", { cod: "MO" }],
    ],
    "A-1 50, Z-1 #N/A",
  ],
])("lo que hace una sola queda como si no se compartiera: %s", async (_, pasos, queda) => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    agregarPartida(sesion, { item: "01.01", cod: "C-1" }, 6, 100);
    // Later steps search by this description: in the middle of the swap both rows are called A-1,
    // and a search by code would stop at the first one listed.
    agregarPartida(sesion, { item: "01.02", cod: "A-1", desc: "Muro" }, 8, 50);
    // Sin partida vinculada: un código vacío no nombra nada.
    escribir(sesion, "metrados", { par: "A-1", elem: "Eje 1", cdir: 8 });
  });
  for (const paso of pasos) {
    if (paso === "sube") await luego(ana.subir);
    else if (paso === "deshace") luego(() => ana.sesion.deshacer());
    else if (paso === "rehace") luego(() => ana.sesion.rehacer());
    else luego(() => hacer(ana, paso));
  }
  await alDia();
  // A partida given a new desc together with its new code is treated as another one, so in the
  // last case Z-1 shows #N/A and not the 100 of C-1.
  expect([ana, beto].map(precios)).toEqual([queda, queda]);
  expect([ana, beto].flatMap(perdio)).toEqual([]);
});

// deOtro happens after suyo has reached Beto and before Ana undoes it. In the second case Beto
// adds one R-A-1 to Z-1, and undoing gives C-1 back with 100 + 50 = 150. In the third, the line
// left by the deleted C-1 now counts for Beto's new C-1, which shows 100, and the partida that
// returns becomes C-1-2 with no analysis.
it.each<[caso: string, suyo: Paso, deOtro: Paso[], queda: string, ajenos: number]>([
  [
    "le puso otro código: queda el del otro, con su análisis",
    ["ana", "partidas", "C-1", { cod: "Z-1" }],
    [["beto", "partidas", "Z-1", { cod: "Y-1" }]],
    "A-1 50, Y-1 100",
    2,
  ],
  [
    "siguió su análisis con el código nuevo: va con ella",
    ["ana", "partidas", "C-1", { cod: "Z-1" }],
    [["beto", "apu", "", linea("Z-1", "R-A-1", 1)]],
    "A-1 50, C-1 150",
    0,
  ],
  [
    "usó el código que se borró: la que vuelve toma otro",
    ["ana", "partidas", "C-1", null],
    [["beto", "partidas", "", partida("C-1", "Zanja")]],
    "A-1 50, C-1 100, C-1-2 #N/A",
    0,
  ],
])("lo que se deshace después de que otro %s", async (_, suyo, deOtro, queda, ajenos) => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    agregarPartida(sesion, { item: "01.01", cod: "C-1" }, 6, 100);
    agregarPartida(sesion, { item: "01.02", cod: "A-1" }, 8, 50);
  });
  luego(() => hacer(ana, suyo));
  await alDia();
  for (const paso of deOtro) luego(() => hacer(beto, paso));
  await alDia();
  // luego hands back what its function returns, so the undo's own result can be read. ajenos is 2
  // where Beto recoded the very partida the undo was to restore, and there his Y-1 stays.
  expect(luego(() => ana.sesion.deshacerRehacer("deshacer"))!.ajenos).toBe(ajenos);
  await alDia();
  expect([ana, beto].map(precios)).toEqual([queda, queda]);
  expect([ana, beto].flatMap(perdio)).toEqual([]);
});

// precio is what P-1 costs after the undo: 2 MO at 20 plus 1 R-C-1 at 50 is 90, and measuring does
// not change it. Raising MO to 3 gives 60 + 50 = 110.
it.each<[caso: string, paso: Paso, precio: number]>([
  ["le puso su metrado", ["beto", "partidas", "P-1", { metd: 7 }], 90],
  ["la midió", ["beto", "metrados", "", { par: "P-1", elem: "Eje 1", cdir: 4 }], 90],
  ["corrigió su análisis", ["beto", "apu", "MO", { cant: 3 }], 110],
])(
  "de un capítulo pegado se deshace lo demás, si otro trabajó en una partida: %s",
  async (_, paso, precio) => {
    const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
      agregarPartida(sesion, { item: "01.01", cod: "C-1" }, 6, 50),
    );
    // The three tables go in one edit so that a single deshacer reaches the whole paste. P-1's
    // line has to come before P-2's: both name MO, and Beto's step corrects the first match.
    luego(() =>
      ana.sesion.editarVarias("Pegar", [
        { tabla: "recursos", filas: [{ ...PEON, precio: 20 }] },
        {
          tabla: "partidas",
          filas: [
            { item: "02", tipo: "Título", desc: "PISOS" },
            { ...partida("P-1", "Piso"), item: "02.01" },
            { ...partida("P-2", "Zócalo"), item: "02.02" },
            { item: "03", tipo: "Título", desc: "TECHOS" },
          ],
        },
        { tabla: "apu", filas: [linea("P-1", "MO", 2), linea("P-1", "R-C-1", 1), linea("P-2", "MO", 1)] },
      ]),
    );
    await alDia();
    luego(() => hacer(beto, paso));
    await alDia();
    // Ana already has Beto's work here, so the undo must spare P-1 and what it needs: its two
    // lines, the resource MO and the title 02 above it. P-2 and the title 03 go.
    luego(() => ana.sesion.deshacer());
    await alDia();
    for (const persona of [ana, beto]) {
      expect(precios(persona)).toBe(`C-1 50, P-1 ${precio}`);
      expect(persona.sesion.db.listado("partidas").map(({ item }) => item)).toEqual(["01.01", "02", "02.01"]);
    }
  },
);

it("el análisis que otro siguió queda en su partida cuando se deshace un intercambio de códigos", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    agregarPartida(sesion, { item: "01.01", cod: "C-1" }, 6, 100);
    agregarPartida(sesion, { item: "01.02", cod: "A-1" }, 8, 50);
  });
  const [c, a] = ana.sesion.db.listado("partidas").filter(({ tipo }) => tipo === "Partida");
  // Both codes go in one save, so a single deshacer takes back the whole swap.
  luego(() =>
    ana.sesion.guardarFilas("partidas", [
      { id: c!.id, cod: "A-1" },
      { id: a!.id, cod: "C-1" },
    ]),
  );
  await alDia();
  // After the swap A-1 is the name of the partida worth 100, so this line takes it to 150.
  luego(() => hacer(beto, ["beto", "apu", "", linea("A-1", "R-A-1", 1)]));
  await alDia();
  luego(() => ana.sesion.deshacer());
  await alDia();
  // The line was written under A-1 but has to return to C-1 with its partida: 100 + 50 = 150. Left
  // under the written code, both partidas would show 100.
  expect([ana, beto].map(precios)).toEqual(Array(2).fill("A-1 50, C-1 150"));
});

it("de un reemplazo que se deshace se quita lo nuevo, aunque el programa cambiara su ítem y otro usara el código que vuelve", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
    sesion.guardarFilas("partidas", [{ id: "muro", ...partida("C-1", "Muro") }]),
  );
  luego(() => beto.sesion.guardarFilas("partidas", [{ ...partida("A-1", "Zanja"), item: "02.01" }]));
  const nueva = { id: "nueva", ...partida("A-2", "Cerco"), item: "02.01" };
  luego(() =>
    ana.sesion.editarVarias("Reemplazar", [{ tabla: "partidas", borrar: ["muro"], filas: [nueva] }]),
  );
  await alDia();
  // C-1 is free in Beto's copy by now, since the sync has taken Muro away; he is not repeating a
  // code he can see.
  luego(() => beto.sesion.guardarFilas("partidas", [{ ...partida("C-1", "Losa"), item: "04.01" }]));
  await alDia();
  luego(() => ana.sesion.deshacer());
  await alDia();
  // Cerco must go even though its item, shared with Zanja, was altered by the program after Ana
  // wrote it. C-1 stays with Losa, which is using it, and Muro returns as C-1-2.
  for (const { sesion } of [ana, beto])
    expect(
      sesion.db
        .listado("partidas")
        .map(({ cod, desc }) => `${cod} ${desc}`)
        .sort(),
    ).toEqual(["A-1 Zanja", "C-1 Losa", "C-1-2 Muro"]);
});

it("deshacer un cambio de código no trae de vuelta la línea que otro llevaba entre tanto a otra partida", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    agregarPartida(sesion, { item: "01.01", cod: "C-1" }, 6, 100);
    agregarPartida(sesion, { item: "01.02", cod: "A-1" }, 8, 50);
  });
  luego(() => hacer(ana, ["ana", "partidas", "C-1", { cod: "Z-1" }]));
  await alDia();
  luego(() => beto.sesion.guardarFilas("apu", [{ id: "linea", ...linea("Z-1", "R-A-1", 1) }]));
  await alDia();
  // The move to A-1 and Ana's undo have no sync between them. In her copy the line is still under
  // Z-1, so undoing the code concerns that line too; Beto's move must stand when the two changes
  // meet.
  luego(() => beto.sesion.guardarFilas("apu", [{ id: "linea", par: "A-1" }]));
  luego(() => ana.sesion.deshacer());
  await alDia();
  expect([ana, beto].map(({ sesion }) => sesion.db.obtener("apu", "linea")!.par)).toEqual(["A-1", "A-1"]);
  expect([ana, beto].flatMap(perdio)).toEqual([]);
});

it("los dos crean el mismo subpresupuesto y queda uno: cada uno repone la partida que borró, con su análisis", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    agregarPartida(sesion, { item: "01", cod: "C-1" }, 6, 100);
    agregarPartida(sesion, { item: "02", cod: "A-1" }, 8, 50);
  });
  const personas = [
    { sesion: ana.sesion, cod: "C-1" },
    { sesion: beto.sesion, cod: "A-1" },
  ];
  for (const { sesion, cod } of personas) {
    luego(() => operarSubpresupuestos(sesion, { op: "unico" }, null));
    const idsDe = (tabla: "partidas" | "apu", campo: string) =>
      sesion.db.listarDonde(tabla, campo, cod).map(({ id }) => id);
    // The lines and their partida are deleted in one edit because one undo has to bring back both;
    // alone, the partida would return as #N/A.
    luego(() =>
      sesion.editarVarias("Borrar", [
        { tabla: "apu", borrar: idsDe("apu", "par") },
        { tabla: "partidas", borrar: idsDe("partidas", "cod") },
      ]),
    );
  }
  await alDia();
  for (const { sesion } of personas) luego(() => sesion.deshacer());
  await alDia();
  expect([ana, beto].map(precios)).toEqual(Array(2).fill("A-1 50, C-1 100"));
});

/**
 * semilla tells one book from another and partidas sets its length: libro(5, 2) repeats the codes
 * of libro(5, 1), while libro(3, 2) lacks the last partida.
 */
const libro = (partidas: number, semilla: number) =>
  deCorrido(
    interpretarLibroS10(
      Object.entries(libroS10({ partidas, semilla })).map(([nombre, filas]) => hojaDePrueba(nombre, filas)),
      `/x/Libro ${semilla}.xlsx`,
    ),
  );

describe("un presupuesto que se importa mientras otro corrige el anterior", () => {
  it.each([
    ["con los mismos códigos", 5, "antes"],
    ["con los mismos códigos", 5, "después"],
    ["sin la partida corregida", 3, "antes"],
    ["sin la partida corregida", 3, "después"],
  ])("%s (%i partidas, corregido %s): queda como se importó", async (_, partidas, cuando) => {
    for (const orden of ["ana", "beto"] as const) {
      const { ana, beto, luego, alDia } = await dosPersonas(() => {});
      await aplicarS10EnSesion(ana.sesion, libro(5, 1));
      await alDia();
      // Writes three rows in Beto's copy: the metrado of the last partida, the quantity of its
      // first line, and a new line with the same resource. Those are the three losses he must read
      // at the end.
      const corregir = () =>
        luego(() => {
          const { sesion } = beto;
          const ultima = sesion.db.listado("partidas").at(-1)!;
          const [suya] = sesion.db.listado("apu").filter(({ par }) => par === ultima.cod);
          sesion.guardarFilas("partidas", [{ id: ultima.id, metd: 777 }]);
          sesion.guardarFilas("apu", [{ id: suya!.id, cant: 3 }, linea(ultima.cod!, suya!.rec!, 5)]);
        });
      if (cuando === "antes") corregir();
      await luego(() => aplicarS10EnSesion(ana.sesion, libro(partidas, 2)));
      // Beto's changes are still in his own copy, even when he corrected first, so this holds the
      // import alone. Lines are counted too because one citing a missing partida would not show in
      // precios, which goes through the partidas.
      const importado = [precios(ana), ana.sesion.db.contar("apu")];
      if (cuando === "después") corregir();
      await { ana, beto }[orden].subir();
      await alDia();
      for (const persona of [ana, beto]) {
        expect([precios(persona), persona.sesion.db.contar("apu")]).toEqual(importado);
      }
      expect(perdio(beto)).toHaveLength(3);
    }
  });
});

it("la importación que reemplazó un presupuesto no se deshace a medias si otro ya corrigió un análisis", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(() => {});
  await aplicarS10EnSesion(ana.sesion, libro(5, 1));
  await luego(() => aplicarS10EnSesion(ana.sesion, libro(5, 2)));
  await alDia();
  const [corregida] = beto.sesion.db.listado("apu");
  luego(() => beto.sesion.guardarFilas("apu", [{ id: corregida!.id, met: "Cantidad", cant: 3 }]));
  await alDia();
  // Taken after the correction, so the expected prices include Beto's quantity of 3. The undo must
  // leave them whole: putting back part of the old book would mix the analyses of two budgets.
  const importado = precios(beto);
  luego(() => ana.sesion.deshacer());
  await alDia();
  expect([ana, beto].map(precios)).toEqual([importado, importado]);
});

it("dos presupuestos que se importan a la vez sobre el mismo quedan los dos, cada partida con su análisis", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(() => {});
  await aplicarS10EnSesion(ana.sesion, libro(5, 1));
  await alDia();
  await luego(() => aplicarS10EnSesion(ana.sesion, libro(5, 2)));
  await luego(() => aplicarS10EnSesion(beto.sesion, libro(5, 3)));
  // Before syncing, each copy holds just the book its owner imported last, so this sum is what
  // must remain. More lines would mean that the replaced first book came back; fewer, that one
  // import lost lines to the other.
  const lineas = ana.sesion.db.contar("apu") + beto.sesion.db.contar("apu");
  await alDia();
  for (const { sesion } of [ana, beto]) expect(sesion.db.contar("apu")).toBe(lineas);
});

it("si los dos miden la misma partida, quedan las filas de ambos y el segundo en subir lo sabe", async () => {
  const { ana, beto, luego } = await dosPersonas(sesion =>
    sesion.guardarFilas("partidas", [{ cod: "C-1", desc: "Losa", tipo: "Partida", und: "und" }]),
  );
  for (const { sesion } of [ana, beto]) {
    luego(() => sesion.guardarFilas("metrados", [{ par: "C-1", elem: "Eje 1", cdir: 5 }]));
  }
  expect((await ana.subir()).deLosDos).toEqual([]);
  expect((await beto.subir()).deLosDos).toEqual(["Metrados: C-1"]);
  // Measurements add up instead of replacing one another, so both rows of 5 stay under C-1. The
  // next upload returns an empty list: the notice is given once.
  expect(beto.sesion.db.contar("metrados")).toBe(2);
  expect((await beto.subir()).deLosDos).toEqual([]);
});

// papel is what both register and otro is what Beto writes differently. His value carries a 7 in
// every row, which lets one check serve all the tables.
it.each([
  ["modificaciones", { num: "M-1", doc: "R-7", par: "C-1", cant: 5 }, { cant: 7 }],
  ["ampliaciones", { cod: "AP-01", f_ini: "2026-05-04", dias_apr: 5 }, { dias_apr: 7 }],
  ["adelantos", { tipo: "Directo", numero: "1", fecha: "2026-03-10", monto: 5 }, { monto: 7 }],
  ["cobros", { concepto: "Valorización", fecha: "2026-05-22", importe: 5, doc: "F 5" }, { doc: "F 7" }],
  ["costos", { fecha: "2026-05-22", doc: "F 5", importe: 5, tipo: "Material" }, { par: "C 7" }],
  ["penalidades", { tipo: "Otra penalidad", supuesto: "EPP", fecha: "2026-05-22", monto: 5 }, { monto: 7 }],
  ["mgg_comprobantes", { mgg: "MGG-01", numero: "F-5", fecha: "2026-05-05", importe: 5 }, { importe: 7 }],
  ["recepcion", { f_solicitud: "2026-09-11", comite: "Comité 5" }, { comite: "Comité 7" }],
  ["liquidacion_tramite", { f_presenta: "2026-11-10", saldo_entidad: 5 }, { saldo_entidad: 7 }],
])(
  "los dos registran el mismo papel en %s: cuenta una vez, y quien perdió lo lee",
  async (tabla, papel, otro) => {
    const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
      escribir(sesion, "contrato", { item: "01", cod: "C-1", desc: "Losa", und: "m3" }),
    );
    luego(() => ana.sesion.guardarFilas(tabla, [{ id: "a", ...papel }]));
    luego(() => beto.sesion.guardarFilas(tabla, [{ id: "b", ...papel, ...otro }]));
    await alDia();
    // toMatchObject also compares the length of the array, so this asserts a single row and not
    // merely that a matching one exists.
    for (const { sesion } of [ana, beto]) expect(sesion.db.listado(tabla)).toMatchObject([papel]);
    expect([perdio(ana), perdio(beto)]).toEqual([[], [expect.stringContaining(" 7")]]);
  },
);

// Which field separates two papers depends on the table: a different doc makes two penalidades,
// while two cobros with a different doc were one paper in the table above.
it.each([
  ["mgg_comprobantes", { mgg: "MGG-01", numero: "E001-12", fecha: "2026-05-31" }, "emisor", "Ing. Quispe"],
  ["penalidades", { tipo: "Otra penalidad", supuesto: "EPP", fecha: "2026-05-20" }, "doc", "Acta 1"],
])("dos papeles de %s con el mismo número son dos si lo dice su dato", async (tabla, papel, campo, suyo) => {
  const { ana, beto, luego, alDia } = await dosPersonas(() => {});
  luego(() => ana.sesion.guardarFilas(tabla, [{ id: "a", ...papel, [campo]: suyo }]));
  luego(() => beto.sesion.guardarFilas(tabla, [{ id: "b", ...papel, [campo]: "Otro 2" }]));
  await alDia();
  for (const { sesion } of [ana, beto]) expect(sesion.db.contar(tabla)).toBe(2);
});

it("el papel que registran los dos cuenta una vez aunque una sincronización se corte", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(() => {});
  const cobro = { concepto: "Valorización", fecha: "2026-05-22", importe: 5 };
  for (const { sesion } of [ana, beto]) luego(() => sesion.guardarFilas("cobros", [cobro]));
  await luego(ana.subir);
  await luego(() => beto.subirACortes());
  await alDia();
  for (const { sesion } of [ana, beto]) expect(sesion.db.listado("cobros")).toMatchObject([cobro]);
});

it("dos papeles de otra fecha que tomaron el mismo número quedan los dos", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(() => {});
  // Both take AP-01 with a different f_ini and must stay. With an equal f_ini, as in the table of
  // papers above, they count as one.
  const registrar = ({ sesion }: typeof ana, id: string, f_ini: string) =>
    luego(() => sesion.guardarFilas("ampliaciones", [{ id, cod: "AP-01", f_ini }]));
  registrar(ana, "a", "2026-05-04");
  registrar(beto, "b", "2026-06-08");
  await alDia();
  for (const { sesion } of [ana, beto]) expect(sesion.db.contar("ampliaciones")).toBe(2);
});

// A par means the partida as its writer sees it. Beto writes A-1, which is Muro in his copy, but
// Ana's swap has renamed Muro to B-1, so the row must end as B-1. vuelve adds a server restored to
// a copy made before the swap.
it.each([
  ["intercambiara los códigos", false],
  ["los intercambiara y el servidor vuelva a un respaldo", true],
])("lo que pasa a otra partida mientras se sincroniza va con ella, aunque otro %s", async (_, vuelve) => {
  const { ana, beto, luego, alDia, servidor } = await dosPersonas(sesion =>
    sesion.guardarFilas("partidas", [
      { ...partida("A-1", "Muro"), id: "muro" },
      { ...partida("B-1", "Zanja"), id: "zanja" },
    ]),
  );
  const medir = (par: string) =>
    luego(() => beto.sesion.guardarFilas("metrados", [{ id: "m", par, cdir: 5 }]));
  medir("B-1");
  if (vuelve) await alDia();
  const respaldo = servidor.copiar();
  ana.sesion.guardarFilas("partidas", [
    { id: "muro", cod: "B-1" },
    { id: "zanja", cod: "A-1" },
  ]);
  await ana.subir();
  let pedidos = 0;
  servidor.cortar = () => {
    // This hook serves to write in the middle of Beto's sync. The number picks the moment, so a
    // change in how many requests a sync makes would move it. The counter keeps rising, so the row
    // is written once.
    if (++pedidos === (vuelve ? 2 : 3)) medir("A-1");
    return undefined;
  };
  await beto.subir();
  if (vuelve) servidor.restaurar(respaldo);
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(sesion.db.obtener("metrados", "m")).toMatchObject({ par: "B-1" });
});

it("quien sincroniza sin haber escrito nada no mueve lo suyo cuando otro repite un código", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    agregarPartida(sesion, { item: "01.01", cod: "C-1" }, 6, 100);
    agregarPartida(sesion, { item: "01.02", cod: "A-1" }, 8, 50);
  });
  luego(() => hacer(beto, ["beto", "partidas", "A-1", { cod: "C-1" }]));
  // Ana must end with exactly these lines. She wrote nothing, so the repeated C-1 gives her
  // program no reason to move the analysis that was under A-1.
  const escrito = beto.sesion.db.listado("apu");
  await alDia();
  expect(ana.sesion.db.listado("apu")).toEqual(escrito);
});

it.each(["ana", "beto"] as const)(
  "quien cedió su código lo lee, y recuperar lo demás no se lo quita al otro: primero sube %s",
  async primero => {
    const obra = await dosPersonas(() => {});
    const { ana, beto, luego, alDia } = obra;
    luego(() => ana.sesion.guardarFilas("partidas", [{ id: "a", ...partida("C-9", "Muro") }]));
    luego(() => beto.sesion.guardarFilas("partidas", [{ id: "b", ...partida("C-9", "Zanja") }]));
    await obra[primero].subir();
    await alDia();
    expect(listarConflictos(ana.sesion)).toEqual([]);
    // Beto's row b gives up the code in both upload orders. The conflict is not recoverable
    // because restoring C-9 would take it from Ana, and trying to recover it below must leave both
    // codes as they are.
    expect(listarConflictos(beto.sesion)).toMatchObject([
      { fila: "C-9-2 Zanja", motivo: expect.stringContaining("el mismo código"), recuperable: false },
    ]);
    const { db } = beto.sesion;
    for (const conflicto of db.conflictos()) recuperarConflicto(beto.sesion, conflicto);
    expect(db.listado("partidas").map(({ cod }) => cod)).toEqual(["C-9", "C-9-2"]);
  },
);

const adicional = (desc: string) => ({ cod: "AD-1", desc, und: "m3", pu: 5, origen: "Adicional" });
const avance = (cant: number) => ({ ref: "AV-1", fecha: "2026-05-26", cant });
// The first row puts Beto's partida in 02.01 so that just the code clashes; the second has
// different codes and the same item 01.03. The program settles a clash by changing row b itself,
// and that change must not count as someone still using the row once it is removed.
it.each<[que: string, tabla: string, deAna: FilaParcial, deBeto: FilaParcial]>([
  ["código", "partidas", partida("P0001", "Muro"), { ...partida("P0001", "Zanja"), item: "02.01" }],
  ["ítem", "partidas", partida("P0001", "Muro"), partida("P0002", "Zanja")],
  ["código", "contrato", adicional("Muro"), adicional("Zanja")],
  ["número", "avances", avance(1), avance(2)],
])(
  "el %s que el programa cambia solo en %s no vale más que quitar la fila",
  async (_, tabla, deAna, deBeto) => {
    for (const como of ["la borra", "la deshace", "la deshace después", "la borra Ana"]) {
      const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
        sesion.guardarFilas("partidas", [
          { item: "01", tipo: "Título" },
          { item: "02", tipo: "Título" },
        ]),
      );
      luego(() => ana.sesion.guardarFilas(tabla, [{ id: "a", ...deAna }]));
      luego(() => beto.sesion.guardarFilas(tabla, [{ id: "b", ...deBeto }]));
      // Ana uploads twice: Beto sends b after her first upload, so she needs the second to receive
      // it before she can delete it.
      if (como === "la borra Ana") {
        await ana.subir();
        await beto.subirACortes();
        await luego(ana.subir);
      } else await (como === "la deshace después" ? alDia : beto.subir)();
      if (como.startsWith("la deshace")) luego(() => beto.sesion.deshacer());
      else luego(() => (como === "la borra" ? beto : ana).sesion.borrarFilas(tabla, ["b"]));
      // Antes de saberlo, el programa del otro cambia lo que las dos tienen igual.
      await luego(como === "la borra Ana" ? beto.subir : ana.subir);
      await alDia();
      for (const { sesion } of [ana, beto]) {
        expect([como, sesion.db.obtener(tabla, "b")]).toEqual([como, null]);
        expect([como, listarConflictos(sesion)]).toEqual([como, []]);
      }
    }
  },
);

it("lo que otro analiza sigue en su partida, aunque la que tomó su código se borre", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    agregarPartida(sesion, { id: "c", item: "01.01", cod: "C-1" }, 6, 100);
    agregarPartida(sesion, { item: "01.02", cod: "A-1" }, 8, 50);
  });
  luego(() => ana.sesion.guardarFilas("partidas", [{ id: "c", cod: "A-1" }]));
  await alDia();
  // Both partidas are called A-1 in Beto's copy, and his line has to count for the one that had
  // the code first. Ana deletes c without having seen that line.
  luego(() => hacer(beto, ["beto", "apu", "", linea("A-1", "R-C-1", 1)]));
  luego(() => ana.sesion.borrarFilas("partidas", ["c"]));
  await alDia();
  // 50 + 100 = 150 is the original A-1 plus Beto's line. If the line that C-1 had from the start
  // also counted here, the price would be 250.
  expect([ana, beto].map(precios)).toEqual(Array(2).fill("A-1 150"));
  expect([ana, beto].flatMap(perdio)).toEqual([]);
});

it("lo que una persona repite a mano queda como lo escribió, con su observación", async () => {
  const { ana, luego, alDia } = await dosPersonas(sesion => {
    agregarPartida(sesion, { item: "01.01", cod: "C-1" }, 6, 100);
    agregarPartida(sesion, { item: "01.02", cod: "A-1" }, 8, 50);
  });
  const { db } = ana.sesion;
  // Ana repeats A-1 with the other row in her own copy, unlike two people who choose a code
  // unaware of each other, so syncing must not renumber it.
  luego(() => ana.sesion.guardarFilas("partidas", [{ cod: "A-1", desc: "Otra", tipo: "Partida" }]));
  const [c1, a1] = db.listado("partidas");
  for (const [uno, otro] of [
    ["A-1", "C-1"],
    ["C-1", "A-1"],
  ])
    luego(() =>
      ana.sesion.guardarFilas("partidas", [
        { id: c1!.id, cod: uno },
        { id: a1!.id, cod: otro },
      ]),
    );
  const escrito = db.listado("partidas");
  await alDia();
  expect(db.listado("partidas")).toEqual(escrito);
});

const MEDIDA = { elem: "Eje", cdir: 5 };
it("dos que una persona repitió y corrigió toman códigos distintos si después se llaman igual sin saberlo", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
    sesion.guardarFilas("partidas", [
      { ...partida("A-1", "Muro"), id: "muro" },
      { ...partida("B-1", "Zanja"), id: "zanja" },
    ]),
  );
  const llamar = ({ sesion }: Persona, id: string, cod: string) =>
    luego(() => sesion.guardarFilas("partidas", [{ id, cod }]));
  // The first round makes Zanja repeat A-1 and the second gives it B-1 back, with a sync after
  // each. That accepted repetition must not excuse the later clash over Z-1.
  for (const cod of ["A-1", "B-1"]) {
    llamar(ana, "zanja", cod);
    luego(() => ana.sesion.guardarFilas("partidas", [{ id: "muro", metd: cod === "A-1" ? 2 : 3 }]));
    await alDia();
  }
  llamar(ana, "muro", "Z-1");
  llamar(beto, "zanja", "Z-1");
  await alDia();
  const codigos = ({ sesion }: Persona) => sesion.db.listado("partidas").map(({ cod }) => cod);
  expect(codigos(ana)).toEqual(codigos(beto));
  // Equal lists would also pass with Z-1 twice; a set of two shows that the codes were told apart.
  // Which row keeps Z-1 is left open.
  expect(new Set(codigos(ana)).size).toBe(2);
});

// antes is synced first; the steps of beto and ana then happen unaware of each other. suya is the
// id of the partida the measurement must end under. In the second case Beto measures C-2, meaning
// the losa he has just recoded, while Ana creates her own C-2: the measurement must stay with
// losa.
it.each<[caso: string, suya: string, antes: Paso[], beto: Paso[], ana: Paso[]]>([
  [
    "el código que cambió y estrenó en otra",
    "zanja",
    [],
    [
      ["beto", "partidas", "C-1", { cod: "C-2" }],
      ["beto", "partidas", "", { id: "zanja", ...partida("C-1", "Zanja") }],
      ["beto", "metrados", "", { par: "C-1", ...MEDIDA }],
    ],
    [],
  ],
  [
    "el código que aquí se estrena en otra",
    "losa",
    [],
    [
      ["beto", "partidas", "C-1", { cod: "C-2" }],
      ["beto", "metrados", "", { par: "C-2", ...MEDIDA }],
    ],
    [["ana", "partidas", "", { id: "a", ...partida("C-2", "Muro") }]],
  ],
  [
    "el código que aquí se cambia",
    "losa",
    [["ana", "partidas", "C-1", { cod: "C-2" }]],
    [["beto", "metrados", "", { par: "C-2", ...MEDIDA }]],
    [["ana", "partidas", "C-2", { cod: "C-1" }]],
  ],
])(
  "lo que sube un programa que no dice qué fila nombra sigue con la suya: %s",
  async (_, suya, antes, deBeto, deAna) => {
    const obra = await dosPersonas(({ db }) =>
      db.escribir("partidas", { id: "losa", ...partida("C-1", "Losa") }),
    );
    const hacerlos = (pasos: readonly Paso[]) => {
      for (const paso of pasos) obra.luego(() => hacer(obra[paso[0]], paso));
    };
    hacerlos(antes);
    await obra.alDia();
    hacerlos([...deBeto, ...deAna]);
    await obra.beto.subir();
    // Emptying citas after Beto's upload and before Ana's leaves his rows with codes alone,
    // without saying which row each code names. Ana's upload has to work that out.
    for (const fila of obra.servidor.obras.get("puente")!.filas.values())
      Object.assign(fila, { citas: undefined });
    await obra.luego(obra.ana.subir);
    const { db } = obra.ana.sesion;
    const [medida] = db.listado("metrados");
    // The check goes from par to a partida and compares its id, because the codes may have changed
    // on either side.
    expect(db.listado("partidas").find(({ cod }) => cod === medida!.par)?.id).toBe(suya);
  },
);
