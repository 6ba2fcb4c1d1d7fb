// Los resultados que las fórmulas del libro dejaron guardados.
import { type Celda050, celda, dateIso, ERROR, type Hojas050, vacia } from "./grid";
import type { Filas050 } from "./input";
import {
  CALENDARIO,
  CIERRE,
  CIERRES,
  type ClaveTabla,
  direcciones,
  INSUMOS,
  PERIODOS,
  TABLAS,
  type Tabla050,
  VALORIZACION,
} from "./layout";

type Impreso = string | number;
type Registro = Record<string, Impreso>;
/**
 * Derived from CAMPOS, so a reader added there extends this type by itself, and changing what a
 * reader returns changes it for the callers.
 */
export type Cache050 = { readonly [C in keyof typeof CAMPOS]: ReturnType<(typeof CAMPOS)[C]> };

/**
 * Reduces a cell to text or number: dates become ISO text, booleans TRUE or FALSE, and empty cells
 * "". The filters below rely on that "" to recognise blanks.
 */
function pv(valor: Celda050): Impreso {
  if (valor instanceof Date) return dateIso(valor);
  return typeof valor === "boolean" ? String(valor).toUpperCase() : (valor ?? "");
}

const serie = (desde: number, cuantas: number): number[] =>
  Array.from({ length: cuantas }, (_, i) => desde + i);
/**
 * A 0 counts as data; only a row whose cells are all blank fails.
 */
const conDatos = (fila: Registro): boolean => Object.values(fila).some(valor => valor !== "");

/**
 * Reads cells by short address lists such as "cd:C9 gg:C10", where each entry is a result key and
 * a cell. A list may leave the rows out and take them from the caller, so one list serves many
 * rows. `filas` holds the rows already read as input for each table, and `de` and the readers in
 * CAMPOS return their results in that same order.
 */
class Lector050 {
  constructor(
    readonly hoja: Hojas050,
    readonly filas: Filas050,
  ) {}

  /** Celdas sueltas; en las que no dicen su fila vale la dada. */
  celdas(hoja: string, dichas: string, fila = 0): Registro {
    const suya = this.hoja(hoja);
    return Object.fromEntries(
      direcciones(dichas).map(d => [d.clave, pv(celda(suya, d.fila || fila, d.columna))]),
    );
  }
  valor = (hoja: string, donde: string): Impreso => this.celdas(hoja, `x:${donde}`).x!;
  lista = (hoja: string, filas: readonly number[], dichas: string): Registro[] =>
    filas.map(fila => this.celdas(hoja, dichas, fila));

  /** Columnas de una tabla; sin nombrarlas, todas. */
  columnas({ hoja, columnas }: Tabla050, filas: readonly number[], claves?: readonly string[]): Registro[] {
    if (filas.length === 0) return [];
    const suya = this.hoja(hoja);
    // Without `claves` the `?? true` keeps every column; with them, a false from includes is kept
    // as false.
    const pedidas = columnas.filter(({ clave }) => claves?.includes(clave) ?? true);
    return filas.map(fila =>
      Object.fromEntries(pedidas.map(({ clave, columna }) => [clave, pv(celda(suya, fila, columna))])),
    );
  }

  /** Lo que el libro calculó junto a cada fila leída. */
  de(clave: ClaveTabla): Registro[] {
    const tabla: Tabla050 = TABLAS[clave];
    // A column without `tipo` is one the workbook calculates; those with `tipo` are written data.
    // escritasDeCierre makes the opposite choice.
    const calculadas = tabla.columnas.filter(({ tipo }) => !tipo).map(columna => columna.clave);
    return this.columnas(tabla, this.filas[clave], calculadas);
  }

  /**
   * Covers the full capacity, blank rows included, so positions stay tied to the sheet; `usadas`
   * then drops the blanks.
   */
  toda = (tabla: Tabla050): Registro[] => this.columnas(tabla, serie(tabla.primera, tabla.capacidad));
  /**
   * Decides by the `fila` column, so the table must have one: for a table without it the value is
   * undefined and no row would be dropped.
   */
  usadas = (tabla: Tabla050): Registro[] =>
    this.toda(tabla).filter(({ fila }) => fila !== "" && fila !== ERROR);
}

type Grafico = { categorias: Impreso[]; series: { valores: Impreso[] }[] };
/**
 * Categories and series come from the same rows, so the value at index i belongs to the category
 * at index i.
 */
const grafico = (filas: readonly Registro[], categorias: string, ...series: string[]): Grafico => ({
  categorias: filas.map(fila => fila[categorias]!),
  series: series.map(clave => ({ valores: filas.map(fila => fila[clave]!) })),
});

/** Los períodos de una serie horizontal, con sus columnas en `p`. */
const conPeriodos = (l: Lector050, hoja: string, fila: number, dichas: string, desde: number) => ({
  ...l.celdas(hoja, dichas, fila),
  p: PERIODOS.map((_, i) => pv(celda(l.hoja(hoja), fila, desde + i))),
});
const COL_P1 = 8;

const TOTALES = "cd gg ut sub igv tot".split(" ");
/**
 * Builds one address list per column over rows 9 to 14: totales("C") gives "cd:C9 gg:C10 ut:C11
 * sub:C12 igv:C13 tot:C14". The order of TOTALES therefore has to be that of the sheet.
 */
const totales = (letra: string): string => TOTALES.map((clave, i) => `${clave}:${letra}${9 + i}`).join(" ");
const MONOMIOS = serie(1, 8);

/**
 * Each block starts at a row and its keys take consecutive rows: the first covers 10 to 15, the
 * second 17 to 26. Inserting or moving a key shifts the ones after it in its block.
 */
const LIQUIDACION: readonly (readonly [desde: number, claves: string])[] = [
  [10, "contratoOriginal adicionales deductivos contratoVigente valorizadoCerrado saldoObra"],
  [
    17,
    "valorizacionAcum reajustes deducciones regularizaciones amortDirecto amortMateriales igv totalConIgv retenciones netoValorizado",
  ],
  [
    28,
    "adelantoDirPendiente adelantoMatPendiente cobrado saldoPorCobrar retencionesDevueltas retencionPendiente",
  ],
  [35, "costoTotal costoCerrados margen"],
];

/**
 * The row right after a block's capacity holds its subtotal: 19 + 14 = 33 for labour, 37 + 28 = 65
 * for materials.
 */
const BLOQUES_FICHA = [
  { tipo: "Mano de obra", titulo: "MANO DE OBRA", capacidad: 14, primera: 19 },
  { tipo: "Material", titulo: "MATERIALES", capacidad: 28, primera: 37 },
  { tipo: "Equipo", titulo: "EQUIPOS Y HERRAMIENTAS", capacidad: 14, primera: 69 },
  { tipo: "Subcontrato", titulo: "SUBCONTRATOS", capacidad: 8, primera: 87 },
] as const;

/**
 * One reader per part of the result, each taking only the Lector050, so none depends on another
 * having run first.
 */
const CAMPOS = {
  config: (l: Lector050) => ({
    ...l.celdas("Proyecto", "estado:J10 mensaje:J11 corte:K14 fin:K15 np:K16"),
    identificacion: l.valor("Presupuesto", "A7"),
  }),
  recursos: (l: Lector050) => l.de("recursos"),
  partidas: (l: Lector050) => l.de("partidas"),
  apu: (l: Lector050) => l.de("apu"),
  metrados: (l: Lector050) => l.de("metrados"),
  // Chapters take rows 17 to 46, with unused ones filtered out, and row 47 holds what has no
  // chapter. The detail repeats the partidas 43 rows further down, so its lines match the input
  // partidas one to one.
  presupuesto: (l: Lector050) => ({
    estimado: l.celdas("Presupuesto", totales("C")),
    original: l.celdas("Presupuesto", totales("D")),
    vigente: l.celdas("Presupuesto", totales("E")),
    diferencia: l.celdas("Presupuesto", totales("F")),
    capitulos: l
      .lista("Presupuesto", serie(17, 30), "item:A desc:B est:C ori:D vig:E dif:F")
      .filter(conDatos),
    sinCapitulo: l.celdas("Presupuesto", "est:C47 ori:D47 vig:E47 dif:F47"),
    detalle: l.lista(
      "Presupuesto",
      l.filas.partidas.map(fila => fila + 43),
      "item:A desc:B und:C met:D pu:E parc:F",
    ),
  }),
  insumos: (l: Lector050) => l.columnas(INSUMOS, l.filas.recursos),
  polinomica: (l: Lector050) => ({
    filas: l.lista("Polinomica", l.filas.iu, "iu:A desc:B costo:C inc:D rank:F clave:G"),
    sinIu: l.celdas("Polinomica", "costo:C129 inc:D129 rank:F129 clave:G129"),
    monomios: MONOMIOS.map(num => ({
      num,
      ...l.celdas("Polinomica", "iu:J desc:K inc:L coefRed:M coef:N estado:O", 8 + num),
    })),
    ...l.celdas("Polinomica", "suma:N17 sinMonomio:L19 estado:L20"),
  }),
  contrato: (l: Lector050) => l.de("contrato"),
  modificaciones: (l: Lector050) => ({
    filas: l.de("modificaciones"),
    ...l.celdas("Modificaciones", "adicionales:N9 deductivos:N10 neto:N11"),
  }),
  programa: (l: Lector050) =>
    l.filas.programa.map(fila => conPeriodos(l, "Programa", fila, "mvig:E mprog:F est:G", COL_P1)),
  calendario: (l: Lector050) => l.toda(CALENDARIO),
  // Three row ranges share the monomial number: 1 to 8 sit on rows 9 to 16 for the coefficients
  // and 22 to 29 for the terms. K follows on row 30, with its periods in the same columns as the
  // terms.
  reajuste: (l: Lector050) => ({
    monomios: MONOMIOS.map(num => ({ num, ...l.celdas("Reajuste", "est:AR", 8 + num) })),
    ...l.celdas("Reajuste", "sumaCoef:D17 estado:E17 kaDir:F30 kaMat:G30"),
    terminos: MONOMIOS.map(num => ({
      num,
      ...conPeriodos(l, "Reajuste", 21 + num, "elem:B iad:F iam:G", COL_P1),
    })),
    k: conPeriodos(l, "Reajuste", 30, "iad:F iam:G", COL_P1),
  }),
  avances: (l: Lector050) => l.de("avances"),
  valorizacion: (l: Lector050) => ({
    ...l.celdas("Valorizacion", "titulo:A8 fechas:H8 nota:I17 totalPeriodo:T6"),
    resumen: l.celdas(
      "Valorizacion",
      "cde:F9 gg:F10 ut:F11 v:F12 k:F13 reaj:F14 ddir:F15 dmat:F16 adir:N9 amat:N10 rreg:N11 sub:N12 igv:N13 tot:N14 ret:N15 neto:N16",
    ),
    firmas: l.celdas("Valorizacion", "residente:O13 supervisor:O18"),
    totales: l.celdas("Valorizacion", "mvig:G20 m_ant:M20 m_act:N20 m_acum:O20"),
    lineas: l.usadas(VALORIZACION),
  }),
  costos: (l: Lector050) => l.de("costos"),
  cobros: (l: Lector050) => l.de("cobros"),
  bitacora: (l: Lector050) => l.de("bitacora"),
  informe: (l: Lector050) => ({
    ...l.celdas("Informe", "titulo:B9 lectura:B20"),
    izquierda: l.celdas("Informe", "cdvig:C11 cdpa:C12 cdea:C13 avance:C14 spi:C15 cra:C16 cpi:C17"),
    derecha: l.celdas("Informe", "v:F11 reajNeto:F12 amort:F13 sub:F14 igv:F15 tot:F16 ret:F17 neto:F18"),
    firmas: l.celdas("Informe", "residente:B32 supervisor:E32"),
  }),
  revision: (l: Lector050) => ({
    checks: l.lista("Revision", serie(9, 28), "comprobacion:A resultado:B criterio:C bloquea:D estado:E"),
    ...l.celdas("Revision", "bloqueos:C5 mensaje:H9"),
  }),
  // The summary reuses the column layout of the saved closings on another sheet, and takes just
  // the written columns. The detail keeps only the rows in use.
  cierre: (l: Lector050) => ({
    ...l.celdas("Cierre", "estado:C8 periodo:A20"),
    condiciones: l.lista("Cierre", serie(10, 7), "condicion:A estado:E"),
    // La fila 20 tiene las mismas columnas que los cierres guardados.
    resumen: l.columnas({ ...CIERRES, hoja: "Cierre" }, [20], escritasDeCierre)[0]!,
    detalle: l.usadas(CIERRE),
  }),
  // Every period gets an entry, closed or not: period 1 is on row 9, and a blank row gives "" in
  // its three controls.
  cierres: (l: Lector050) =>
    PERIODOS.map(per => ({ per, ...l.celdas("Cierres", "ctrlv:AA integ:AB avq:AC", 8 + per) })),
  liquidacion: (l: Lector050) => {
    const filas = LIQUIDACION.flatMap(([desde, claves]) =>
      claves.split(" ").map((clave, i) => ({
        clave,
        ...(l.celdas("Liquidacion", "rotulo:B valor:C", desde + i) as { rotulo: Impreso; valor: Impreso }),
      })),
    );
    // The same figures go out twice: `filas` keeps labels and sheet order, and `valores` allows
    // lookup by key, which requires the keys in LIQUIDACION to be unique.
    return {
      filas,
      valores: Object.fromEntries(filas.map(({ clave, valor }) => [clave, valor])),
      estado: l.valor("Liquidacion", "B39"),
      firmas: l.celdas("Liquidacion", "residente:B46 supervisor:B51"),
    };
  },
  panel: (l: Lector050) => {
    const np = l.valor("Proyecto", "K16");
    // Cuts the charts to the project's number of periods. A blank, a text or a number outside 1 to
    // 36 falls back to 36, so a bad cell gives longer charts and not empty ones.
    const meses = l.toda(CALENDARIO).slice(0, typeof np === "number" && np >= 1 && np <= 36 ? np : 36);
    return {
      ...l.celdas("Panel", "titulo:D3 estado:D5"),
      kpis: l.celdas(
        "Panel",
        "contrato:D8 contratoSub:D10 avance:G8 avanceSub:G10 neto:J8 netoSub:J10 spi:M8 spiSub:M10 cpi:P8 cpiSub:P10",
      ),
      graficos: {
        avance: grafico(meses, "ch_mes", "ch_pla", "ch_eje"),
        cdPeriodo: grafico(meses, "ch_mes", "ch_cdp", "ch_cde"),
        capitulos: grafico(l.lista("Panel", serie(10, 12), "cat:W n:X"), "cat", "n"),
        costoTipo: grafico(l.lista("Panel", serie(2, 6), "cat:U n:V"), "cat", "n"),
      },
    };
  },
  listas: (l: Lector050) => {
    // Blanks are removed, so an index in the result is not a sheet row. Codes stored as numbers
    // become text.
    const lista = (letra: string, filas: number) =>
      l.lista("Listas", serie(2, filas), `x:${letra}`).flatMap(({ x }) => (x === "" ? [] : String(x)));
    return {
      partidas: lista("A", 600),
      recursos: lista("B", 600),
      contrato: lista("C", 600),
      bitacora: lista("D", 400),
    };
  },
  ficha: (l: Lector050) => {
    const cod = l.valor("FichaAPU", "C9");
    // With no code chosen the whole ficha is undefined, and callers must allow for that. Otherwise
    // each block keeps the lines whose `usada` is not blank, and that marker is left out of the
    // result.
    if (vacia(cod)) return undefined;
    return {
      ...l.celdas(
        "FichaAPU",
        "item:C10 desc:C11 und:C12 rend:C13 jore:C14 met:C15 undPor:H10 cu:H11 total:H97 control:J97",
      ),
      cod: String(cod),
      bloques: BLOQUES_FICHA.map(({ primera, ...bloque }) => ({
        ...bloque,
        lineas: l
          .lista(
            "FichaAPU",
            serie(primera, bloque.capacidad),
            "rec:B desc:C und:D cuad:E aporte:F precio:G parcial:H usada:L",
          )
          .flatMap(({ usada, ...linea }) => (usada === "" ? [] : [linea])),
        ...l.celdas("FichaAPU", "subtotal:H aviso:J", primera + bloque.capacidad),
      })),
    };
  },
  cuaderno: (l: Lector050) => ({
    ...l.celdas("Cuaderno", "fecha:C11 frente:C12 tipoResp:C13 hechos:C14 sust:C15 accion:C16"),
    ref: String(l.valor("Cuaderno", "C9")),
  }),
};

/**
 * Declared after CAMPOS, which works because the closing reader touches it only when called, once
 * the module has finished loading. Using it directly in the CAMPOS literal would fail at load.
 */
const escritasDeCierre = CIERRES.columnas.filter(({ tipo }) => tipo).map(({ clave }) => clave);

/**
 * Runs every reader on one shared Lector050. `filas` must come from the same workbook as `hoja`,
 * or the results would be paired with the wrong rows. The cast restores the per-key types that
 * Object.fromEntries loses, and an exception in one reader stops the whole read.
 */
export function readCached(hoja: Hojas050, filas: Filas050): Cache050 {
  const lector = new Lector050(hoja, filas);
  return Object.fromEntries(Object.entries(CAMPOS).map(([campo, leer]) => [campo, leer(lector)])) as Cache050;
}
