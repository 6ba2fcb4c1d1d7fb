// Cómo se lleva la obra en el terreno: cronograma, tres semanas de trabajo comprometido, almacén y compras.

export const CASO = "Cuatro aulas en construcción, al final de su segundo mes.";

/** Código, partida, días laborables y dependencias. Lo demás sale del contrato. */
type Tarea = readonly [codigo: string, partida: string, dias: number, predecesoras: string];
/**
 * One chapter of the schedule. The additional work uses the same shape, so it can join the
 * contract's groups without conversion.
 */
export interface Grupo {
  /**
   * Also the prefix of its tasks' codes: group E holds E01 to E25. Codes are quoted across the
   * whole file, so they must stay unique.
   */
  codigo: string;
  nombre: string;
  /**
   * A codigo from FRENTES. The type is a plain string, so the compiler won't catch an unknown one.
   */
  frente: string;
  /**
   * The last element of each task is a comma-separated list of predecessors: a code, optionally
   * followed by a colon, a link and a signed lag. CC, FC and FF are the usual start-to-start,
   * finish-to-start and finish-to-finish links. E06 with "E04:CC+1" starts one day after E04
   * starts; E02 with "E01:FC-2" may start two days before E01 ends.
   */
  tareas: readonly Tarea[];
}

/**
 * Groups refer to these by codigo; the names can change without touching the schedule, except for
 * the copy in fotos.ts.
 */
export const FRENTES = [
  { codigo: "PAB", nombre: "Pabellones de aulas", sector: "Ejes 1 a 9" },
  { codigo: "SER", nombre: "Servicios higiénicos y patio", sector: "Ejes A a C" },
] as const;

/**
 * The names are posts, not real people. Three rows share the function "Capataz", so funcion alone
 * doesn't identify a row.
 */
export const PERSONAS = [
  { nombre: "Ing. residente de la Demo", especialidad: "Ingeniería civil", funcion: "Residente" },
  { nombre: "Maestro de obra de la Demo", especialidad: "Estructuras", funcion: "Capataz" },
  { nombre: "Capataz de albañilería de la Demo", especialidad: "Muros y acabados", funcion: "Capataz" },
  {
    nombre: "Capataz de instalaciones de la Demo",
    especialidad: "Sanitarias y eléctricas",
    funcion: "Capataz",
  },
  { nombre: "Almacenero de la Demo", especialidad: "", funcion: "Almacenero" },
] as const;

/**
 * Five preliminary tasks name this code as their predecessor; it is the root from which the rest
 * of the network hangs.
 */
export const INICIO_DE_OBRA = { codigo: "INI", nombre: "Entrega del terreno e inicio de obra" };
/**
 * Same syntax as a task's predecessors. A new closing task is linked to the finish only if its
 * code is added here or it leads to one of these five.
 */
export const FIN_DE_OBRA = { codigo: "FIN", nombre: "Fin de obra", predecesoras: "A23, A24, S06, S11, L07" };

/**
 * Each item appears in one task only, so progress measured by item can be traced back to its task:
 * 02.03.10 is E16. Every predecessor is INI or a task listed earlier, which rules out cycles; keep
 * that order when adding tasks. Durations are working days, and no dates are stored, because they
 * follow from the start and the links.
 */
export const CRONOGRAMA: readonly Grupo[] = [
  {
    codigo: "P",
    nombre: "Obras provisionales y preliminares",
    frente: "PAB",
    tareas: [
      ["P01", "01.01.01", 1, "INI"],
      ["P02", "01.01.02", 5, "INI"],
      ["P03", "01.01.03", 6, "INI"],
      ["P04", "01.01.04", 5, "INI"],
      ["P05", "01.01.05", 3, "P04:CC+2"],
      ["P06", "01.02.01", 3, "INI"],
      ["P07", "01.02.02", 90, "P03"],
    ],
  },
  {
    codigo: "E",
    nombre: "Estructuras",
    frente: "PAB",
    tareas: [
      ["E01", "02.01.01", 7, "P04, P05"],
      ["E02", "02.02.01", 3, "E01:FC-2"],
      ["E03", "02.03.02", 4, "E02:CC"],
      ["E04", "02.03.01", 3, "E02, E03"],
      ["E05", "02.02.02", 3, "E04"],
      ["E06", "02.03.05", 10, "E04:CC+1"],
      ["E07", "02.03.04", 8, "E06:FF+1"],
      ["E08", "02.03.03", 4, "E07:FF+1"],
      ["E09", "02.02.04", 4, "E08:FC-2"],
      ["E10", "02.02.03", 3, "E09:FF+1"],
      ["E11", "02.03.08", 12, "E04"],
      ["E12", "02.03.07", 4, "E10, E11"],
      ["E13", "02.03.06", 3, "E12:FF+2"],
      ["E14", "02.01.02", 4, "E10"],
      ["E15", "02.01.05", 2, "E14"],
      ["E16", "02.03.10", 16, "E13"],
      ["E17", "02.03.11", 15, "E16:CC+1"],
      ["E18", "02.03.09", 8, "E17:FF+1"],
      ["E19", "02.03.13", 8, "E16"],
      ["E20", "02.03.15", 4, "E19:FC-3"],
      ["E21", "02.03.14", 4, "E20:CC+1"],
      ["E22", "02.03.12", 2, "E18, E21"],
      ["E23", "02.01.03", 3, "E22:FC+12"],
      ["E24", "02.02.05", 3, "E23"],
      ["E25", "02.01.04", 2, "E22:FC+10"],
    ],
  },
  {
    codigo: "A",
    nombre: "Arquitectura",
    frente: "PAB",
    tareas: [
      ["A01", "03.01.01", 18, "E13:CC+3"],
      ["A02", "03.01.02", 18, "A01:CC+2"],
      ["A03", "03.06.01", 10, "E22:FC+3"],
      ["A04", "03.06.02", 2, "A03"],
      ["A05", "03.02.01", 12, "A02, E22:FC+3"],
      ["A06", "03.02.03", 7, "A05:CC+3"],
      ["A07", "03.02.02", 9, "A05"],
      ["A08", "03.02.04", 4, "A07:FF"],
      ["A09", "03.03.01", 10, "A05, E24"],
      ["A10", "03.04.02", 1, "E24"],
      ["A11", "03.04.04", 4, "A07"],
      ["A12", "03.04.06", 9, "E22:FC+6"],
      ["A13", "03.04.05", 5, "A12"],
      ["A14", "03.04.01", 10, "A09"],
      ["A15", "03.04.03", 2, "A10, A09"],
      ["A16", "03.05.01", 4, "A15"],
      ["A17", "03.07.01", 4, "A09"],
      ["A18", "03.08.01", 5, "A07"],
      ["A19", "03.10.01", 3, "A18"],
      ["A20", "03.11.01", 8, "A09"],
      ["A21", "03.11.02", 5, "A18"],
      ["A22", "03.11.03", 4, "A20:FF+1"],
      ["A23", "03.11.04", 2, "A17"],
      ["A24", "03.12.01", 1, "A14, A22"],
      ["A25", "03.05.02", 5, "A07, A15"],
      ["A26", "03.09.02", 2, "A17:FF"],
      ["A27", "03.09.01", 1, "A26"],
    ],
  },
  {
    codigo: "S",
    nombre: "Instalaciones sanitarias",
    frente: "SER",
    tareas: [
      ["S01", "04.06.03", 10, "E13:FC+3"],
      ["S02", "04.06.02", 6, "S01:CC+6"],
      ["S03", "04.06.01", 6, "S02:CC"],
      ["S04", "04.02.02", 4, "A02"],
      ["S05", "04.02.01", 4, "S04"],
      ["S06", "04.02.04", 2, "A04"],
      ["S07", "04.06.05", 3, "S01, S03, A12:CC"],
      ["S08", "04.05.01", 3, "A04"],
      ["S09", "04.05.02", 2, "S08"],
      ["S10", "04.01.01", 2, "A16, S05"],
      ["S11", "04.01.02", 2, "S10"],
      ["S12", "04.01.03", 1, "S10"],
      ["S13", "04.02.03", 1, "S05"],
      ["S14", "04.06.04", 1, "S01"],
    ],
  },
  {
    codigo: "L",
    nombre: "Instalaciones eléctricas",
    frente: "PAB",
    tareas: [
      ["L01", "05.02.01", 6, "E21:CC"],
      ["L02", "05.02.03", 6, "A02"],
      ["L03", "05.02.02", 3, "L02"],
      ["L04", "05.04.01", 2, "L01"],
      ["L05", "05.02.04", 3, "L02, L04"],
      ["L06", "05.02.05", 2, "L05, A20"],
      ["L07", "05.05.01", 4, "L06, A22"],
    ],
  },
];

/** Entra en el cronograma cuando se aprueba. */
export const ADICIONAL: Grupo = {
  codigo: "D",
  nombre: "Adicional AD-01: subdren del pabellón 1",
  frente: "PAB",
  tareas: [
    ["D01", "AD1-01", 6, "E16"],
    ["D02", "AD1-02", 4, "D01:CC+2"],
    ["D03", "AD1-03", 2, "D02:CC"],
  ],
};

/** Los lunes de las tres semanas; la última sigue abierta. */
export const SEMANAS = ["2026-05-11", "2026-05-18", "2026-05-25"] as const;

/**
 * What was promised for one task in one week, next to what was really produced. The same task can
 * be promised again the following week, as E16 is in all three.
 */
interface Compromiso {
  tarea: string;
  /**
   * Promised for the week, in the unit of the task's item. It is met when the daily figures add up
   * to it: E12 promised 162 and made 54 + 54 + 54.
   */
  cantidad: number;
  /** Lo producido cada día. */
  partes: { readonly [fecha: string]: number };
  /**
   * Present just where the promise fell short: E16 made 0 of 12 in the first week, and A02 made 20
   * + 18 = 38 of 45 in the second. The pair gives the reason and the corrective action.
   */
  causa?: readonly [causa: string, accion: string];
}

/**
 * The mapped type demands one entry for each Monday in SEMANAS, so adding a week there fails to
 * compile until its promises are written here. The dates inside each entry must fall in its own
 * week. By number of promises met, the weeks give 4 of 5, 4 of 5 and 7 of 7.
 */
export const COMPROMISOS: { readonly [lunes in (typeof SEMANAS)[number]]: readonly Compromiso[] } = {
  "2026-05-11": [
    { tarea: "E12", cantidad: 162, partes: { "2026-05-11": 54, "2026-05-12": 54, "2026-05-13": 54 } },
    { tarea: "E13", cantidad: 13, partes: { "2026-05-14": 6.5, "2026-05-16": 6.5 } },
    { tarea: "E14", cantidad: 28, partes: { "2026-05-13": 14, "2026-05-14": 14 } },
    { tarea: "E15", cantidad: 41, partes: { "2026-05-16": 41 } },
    {
      tarea: "E16",
      cantidad: 12,
      partes: {},
      causa: ["1. Materiales no disponibles a tiempo", "Pedir el encofrado con diez días de anticipación"],
    },
  ],
  "2026-05-18": [
    { tarea: "E16", cantidad: 40, partes: { "2026-05-18": 15, "2026-05-20": 15, "2026-05-22": 10 } },
    { tarea: "E17", cantidad: 700, partes: { "2026-05-19": 350, "2026-05-21": 350 } },
    { tarea: "A01", cantidad: 30, partes: { "2026-05-20": 18, "2026-05-23": 12 } },
    {
      tarea: "A02",
      cantidad: 45,
      partes: { "2026-05-22": 20, "2026-05-23": 18 },
      causa: ["5. Mano de obra insuficiente o ausentismo", "Completar la cuadrilla antes del lunes"],
    },
    { tarea: "S01", cantidad: 30, partes: { "2026-05-21": 16, "2026-05-22": 14 } },
  ],
  "2026-05-25": [
    { tarea: "E16", cantidad: 30, partes: { "2026-05-25": 15, "2026-05-27": 15 } },
    { tarea: "E17", cantidad: 700, partes: { "2026-05-26": 400, "2026-05-28": 300 } },
    { tarea: "E18", cantidad: 10.2, partes: { "2026-05-30": 10.2 } },
    { tarea: "A01", cantidad: 30, partes: { "2026-05-26": 15, "2026-05-29": 15 } },
    { tarea: "A02", cantidad: 40, partes: { "2026-05-27": 20, "2026-05-30": 20 } },
    { tarea: "S02", cantidad: 3, partes: { "2026-05-29": 3 } },
    { tarea: "S03", cantidad: 5, partes: { "2026-05-28": 5 } },
  ],
};

/** Lo que está a medio hacer al cierre de mayo: cuánto va y cuántos días faltan. */
export const EN_MARCHA: {
  /**
   * The progress is a percentage, and the start is the first day with output in COMPROMISOS,
   * except for P07, which isn't promised there. The remaining days are an estimate of their own,
   * not a result of the percentage: S01 lasts 10 days and is at 56 %, which would leave 4.4, yet 3
   * are given.
   */
  readonly [tarea: string]: readonly [inicio: string, avance: number, restante: number];
} = {
  P07: ["2026-04-10", 50, 45],
  E16: ["2026-05-18", 54, 7],
  E17: ["2026-05-19", 52, 7],
  E18: ["2026-05-30", 53, 4],
  A01: ["2026-05-20", 52, 9],
  A02: ["2026-05-22", 52, 9],
  S01: ["2026-05-21", 56, 3],
  S02: ["2026-05-29", 60, 2],
  S03: ["2026-05-28", 56, 3],
};

/**
 * Needs of tasks still to come, to be set against the stock. Steel covers its 1440 with the 1525
 * left after SALIDAS, but then drops to 85, under its minimum of 500. The 2300 of MT-LHT depend
 * entirely on the purchase still on its way.
 */
export const NECESIDADES = [
  { tarea: "E20", material: "MT-LHT", cantidad: 2300, hasta: "2026-06-10" },
  { tarea: "E21", material: "MT-ACE", cantidad: 1440, hasta: "2026-06-11" },
  { tarea: "E22", material: "MT-CEM", cantidad: 220, hasta: "2026-06-16" },
] as const;

/**
 * Obstacles to clear before a task can start, each with its deadline. One without liberada is
 * still pending.
 */
export const RESTRICCIONES = [
  {
    tarea: "E19",
    tipo: "Material",
    detalle: "Ladrillo de techo: confirmar la entrega con el proveedor",
    hasta: "2026-06-06",
  },
  {
    tarea: "E22",
    tipo: "Equipo",
    detalle: "Separar una segunda mezcladora para vaciar la losa",
    hasta: "2026-06-13",
  },
  {
    tarea: "A03",
    tipo: "Información",
    detalle: "Detalle del encuentro de la cobertura con la canaleta",
    hasta: "2026-05-29",
    liberada: "Respuesta a la consulta, asiento 13",
  },
] as const;

/** Con menos que esto se pide otra vez. */
export const MINIMOS: Readonly<Record<string, number>> = {
  "MT-CEM": 100,
  "MT-ACE": 500,
  "MT-LKK": 1000,
  "MT-LHT": 500,
};

/** Lo que había en el almacén al empezar mayo. */
export const INVENTARIO = { fecha: "2026-05-02", material: "MT-CEM", cantidad: 180, precio: 28.6 } as const;

/** Los importes de los tres primeros están en los gastos de mayo. El último todavía no llega. */
export const COMPRAS = [
  {
    material: "MT-ACE",
    tarea: "E17",
    cantidad: 4000,
    precio: 3.87,
    proveedor: "Aceros de la Demo S.A.C.",
    pedida: "2026-05-07",
    recibida: "2026-05-12",
  },
  {
    material: "MT-CEM",
    tarea: "E18",
    cantidad: 500,
    precio: 28,
    proveedor: "Cementos de la Demo S.A.C.",
    pedida: "2026-05-14",
    recibida: "2026-05-20",
  },
  {
    material: "MT-LKK",
    tarea: "A01",
    cantidad: 8000,
    precio: 1.15,
    proveedor: "Ladrillera de la Demo E.I.R.L.",
    pedida: "2026-05-13",
    recibida: "2026-05-20",
  },
  {
    material: "MT-LHT",
    tarea: "E20",
    cantidad: 2300,
    precio: 3.05,
    proveedor: "Ladrillera de la Demo E.I.R.L.",
    pedida: "2026-05-28",
    recibida: null,
  },
] as const;

/**
 * Balances follow from INVENTARIO plus the received COMPRAS minus these rows. Cement: 180 − 126 =
 * 54, then + 500 − 40 − 98 = 416. On a shared date the delivery must count before the withdrawal:
 * the bricks of 20 May arrive and go out the same day, and the reverse order would leave −2100.
 * Bricks end at 8000 − 7300 = 700, below their minimum of 1000.
 */
export const SALIDAS: readonly [fecha: string, material: string, tarea: string, cantidad: number][] = [
  ["2026-05-12", "MT-ACE", "E11", 1000],
  ["2026-05-14", "MT-CEM", "E13", 126],
  ["2026-05-19", "MT-ACE", "E17", 740],
  ["2026-05-20", "MT-CEM", "A01", 40],
  ["2026-05-20", "MT-LKK", "A01", 2100],
  ["2026-05-22", "MT-LKK", "A02", 1500],
  ["2026-05-26", "MT-ACE", "E17", 735],
  ["2026-05-26", "MT-LKK", "A01", 2100],
  ["2026-05-27", "MT-LKK", "A02", 1600],
  ["2026-05-29", "MT-CEM", "E18", 98],
];

/** Del presupuesto, los que están en la obra. */
export const EQUIPOS = [
  { codigo: "EQ-MEZ", estado: "Disponible", observacion: "" },
  { codigo: "EQ-VIB", estado: "Disponible", observacion: "" },
  { codigo: "EQ-WIN", estado: "Mantenimiento", observacion: "Cambio de cable: vuelve el 03/06/2026" },
] as const;

/**
 * Here fecha is the day it was found and hasta the deadline for solving it. An incident without
 * cerrada remains open.
 */
export const INCIDENCIAS = [
  {
    tarea: "E13",
    tipo: "Calidad",
    detalle: "Cangrejera al pie de la columna C-7: resanar con mortero epóxico",
    fecha: "2026-05-18",
    hasta: "2026-05-22",
    cerrada: "Resane recibido, asiento 12",
  },
  {
    tarea: "E16",
    tipo: "Seguridad",
    detalle: "Línea de vida para el encofrado de vigas del pabellón 2",
    fecha: "2026-05-27",
    hasta: "2026-06-03",
  },
] as const;

/**
 * Drawing codes carry a hyphen and are not task codes: drawing E-03 goes with task E16, while E03
 * is a different task.
 */
export const DOCUMENTOS = [
  { codigo: "E-03", nombre: "Vigas y losa aligerada", tarea: "E16" },
  { codigo: "A-05", nombre: "Detalles de cobertura y canaletas", tarea: "A03" },
] as const;

/**
 * The retention is a percentage, not a fraction like tasa in gastos-generales.ts: 10 withholds
 * 16.50 out of every 165. Task A18 links the subcontract to item 03.08.01.
 */
export const SUBCONTRATOS = [
  {
    codigo: "SC-01",
    proveedor: "Vidrios y Aluminios de la Demo S.A.C.",
    tarea: "A18",
    precio: 165,
    retencionPct: 10,
    documento: "Contrato SC-01 del 25/05/2026",
  },
] as const;
