// Lo que alguien escribió en el libro, como entrada del motor.
import { type Celda050, type Conv, celda, type Hojas050, type Valor050, vacia } from "./grid";
import {
  CALENDARIO,
  CIERRES,
  type ClaveTabla,
  COLUMNA_PROYECTO,
  type Columna050,
  FILA_TIPOS_INDICE,
  PARAMETROS,
  PERIODOS,
  POLINOMICA,
  REAJUSTE,
  REGISTRO,
  TABLAS,
  type Tabla050,
  type Tipo050,
} from "./layout";

/**
 * `id` and `ord` are set by the readers; the other keys are the `clave` or `campo` names of the
 * layout.
 */
export type Fila050 = { id: string; ord: number } & Record<string, Valor050>;
type ClaveLista =
  | ClaveTabla
  | "polinomica"
  | "calendarioManual"
  | "reajusteMonomios"
  | "reajusteIndices"
  | "reajusteTipos"
  | "cierres"
  | "registro";
export type Input050 = { proyecto: Fila050 } & Record<ClaveLista, Fila050[]>;
/** De cada tabla, la fila de la hoja de la que salió cada una de las suyas. */
export type Filas050 = Record<ClaveTabla, number[]>;

/**
 * One context serves the whole reading: the shared `conv` gathers the warnings of all readers in
 * the order they run, and `hoja` is asked for each sheet by name.
 */
export interface Contexto050 {
  hoja: Hojas050;
  conv: Conv;
  newId: () => string;
}

type ColumnaEscrita = Columna050 & { tipo: Tipo050 };
/**
 * A column without a type is calculated by the workbook, so leaving it out here keeps formulas
 * from making a blank row look written.
 */
const escritas = ({ columnas }: Tabla050): ColumnaEscrita[] =>
  columnas.filter((columna): columna is ColumnaEscrita => columna.tipo !== undefined);

/** Los valores convertidos de una fila; null si no tiene nada escrito. */
function leerFila(
  { hoja, conv }: Contexto050,
  tabla: Tabla050,
  fila: number,
  columnas: readonly ColumnaEscrita[] = escritas(tabla),
  lugar = ({ clave }: ColumnaEscrita) => `${tabla.hoja}!${clave} fila ${fila}`,
): Record<string, Valor050> | null {
  // Blankness is judged on the raw cells, before converting, so an empty row leaves no warnings. A
  // cell with an error reads as "#N/A" and counts as written.
  const suya = hoja(tabla.hoja);
  const valores = columnas.map(({ columna }) => celda(suya, fila, columna));
  if (valores.every(vacia)) return null;
  const convertir = (columna: ColumnaEscrita, i: number): [string, Valor050] => [
    columna.clave,
    conv.any(valores[i] as Celda050, columna.tipo, lugar(columna)),
  ];
  // `valores` and `columnas` are paired by index. The result can still be all nulls if nothing
  // could be converted.
  return Object.fromEntries(columnas.map(convertir));
}

/**
 * Both lists grow together: `deHoja[i]` is the sheet row of `filas[i]`. The calculated values are
 * later looked up with those rows, so neither list may be filtered or sorted alone.
 */
export function readTable(ctx: Contexto050, tabla: Tabla050): { filas: Fila050[]; deHoja: number[] } {
  const filas: Fila050[] = [];
  const deHoja: number[] = [];
  const columnas = escritas(tabla);
  // Stops at whichever ends first, the table's capacity or the sheet. With 600 rows from row 9 the
  // limit is 608, but a sheet of 14 rows ends at 14.
  const hasta = Math.min(tabla.primera + tabla.capacidad - 1, ctx.hoja(tabla.hoja).filas.length);
  for (let fila = tabla.primera; fila <= hasta; fila++) {
    const valores = leerFila(ctx, tabla, fila, columnas);
    if (!valores) continue;
    // `ord` counts the rows kept, not their place: rows 9, 10 and 14 become 1, 2 and 3. A row
    // whose only content failed to convert is kept too, with nulls.
    filas.push({ id: ctx.newId(), ord: filas.length + 1, ...valores });
    deHoja.push(fila);
  }
  return { filas, deHoja };
}

/**
 * The order of these calls is the order of the warnings and of the ids requested from `newId`.
 */
export function readInput(ctx: Contexto050): { input: Input050; filas: Filas050 } {
  const proyecto = leerProyecto(ctx);
  const leidas = Object.entries(TABLAS).map(([clave, tabla]) => [clave, readTable(ctx, tabla)] as const);
  const input = {
    proyecto,
    ...(Object.fromEntries(leidas.map(([clave, { filas }]) => [clave, filas])) as Record<
      ClaveTabla,
      Fila050[]
    >),
    polinomica: leerPolinomica(ctx),
    calendarioManual: porPeriodo(ctx, CALENDARIO),
    ...leerReajuste(ctx),
    cierres: porPeriodo(ctx, CIERRES),
    registro: leerRegistro(ctx),
  };
  const filas = Object.fromEntries(leidas.map(([clave, { deHoja }]) => [clave, deHoja])) as Filas050;
  return { input, filas };
}

function leerProyecto({ hoja, conv }: Contexto050): Fila050 {
  const campos = PARAMETROS.map(({ campo, tipo, fila }) => [
    campo,
    conv.any(celda(hoja("Proyecto"), fila, COLUMNA_PROYECTO), tipo, `Proyecto!E${fila}`),
  ]);
  // Row 3, column 18 is R3. It doesn't go through `conv.num`, so a number typed as text is not
  // reinterpreted: "12" gives a warning and null.
  const corte = celda(hoja("Panel"), 3, 18);
  if (typeof corte !== "number" && !vacia(corte)) {
    conv.aviso(`Panel!R3: período de corte "${corte}" no es un número; se deja vacío`);
  }
  return {
    ...Object.fromEntries(campos),
    id: "proyecto",
    ord: 0,
    corte: typeof corte === "number" ? corte : null,
    area_iu: null,
  };
}

/** Cada monomio se anota en la misma fila que su índice en "IU". */
function leerPolinomica({ hoja, conv, newId }: Contexto050): Fila050[] {
  const filas: Fila050[] = [];
  // The limit is the capacity of IU, 120 rows, because each monomial needs its index in the same
  // row there.
  for (let fila = POLINOMICA.primera; fila < POLINOMICA.primera + TABLAS.iu.capacidad; fila++) {
    const lugar = `Polinomica!E${fila}`;
    const mono = conv.num(celda(hoja("Polinomica"), fila, 5), lugar);
    const iu = conv.text(celda(hoja("IU"), fila, 1), `IU!A${fila}`);
    // Null covers both an empty cell and one that `conv.num` has already reported. A written 0 is
    // not null and is kept.
    if (mono === null) continue;
    if (iu === null) conv.aviso(`${lugar}: monomio sin IU en la fila; se omite`);
    else filas.push({ id: newId(), ord: filas.length + 1, iu, mono });
  }
  return filas;
}

/** El período es el lugar de la fila, diga lo que diga su primera columna. */
function porPeriodo(ctx: Contexto050, tabla: Tabla050): Fila050[] {
  return PERIODOS.flatMap(per => {
    // Period 1 is the first row, 9, so period 3 is row 11.
    const valores = leerFila(ctx, tabla, tabla.primera + per - 1);
    // A row holding only errors in numeric columns passes `leerFila` but converts to nulls, and
    // must not create a period.
    const vacios = !valores || Object.values(valores).every(valor => valor === null);
    // `per` has no type in either table, so spreading `valores` cannot replace the period taken
    // from the row.
    return vacios ? [] : [{ id: ctx.newId(), ord: per, per, ...valores }];
  });
}

function leerReajuste(
  ctx: Contexto050,
): Pick<Input050, "reajusteMonomios" | "reajusteIndices" | "reajusteTipos"> {
  const { hoja, conv, newId } = ctx;
  const reajusteMonomios: Fila050[] = [];
  const reajusteIndices: Fila050[] = [];
  for (let num = 1; num <= REAJUSTE.capacidad; num++) {
    const fila = REAJUSTE.primera + num - 1;
    // Keys ending in a digit are the period indices and are named by key, as in "Reajuste!i3 fila
    // 9". The others fall in columns A to G and get a cell address: `coef` is "Reajuste!D9".
    const valores = leerFila(ctx, REAJUSTE, fila, escritas(REAJUSTE), ({ clave, columna }) =>
      /\d$/.test(clave) ? `Reajuste!${clave} fila ${fila}` : `Reajuste!${"ABCDEFG"[columna - 1]}${fila}`,
    );
    if (!valores || Object.values(valores).every(valor => valor === null)) continue;
    const { elem = null, iu = null, coef = null, io = null, iad = null, iam = null } = valores;
    reajusteMonomios.push({ id: newId(), ord: num, num, elem, iu, coef, io, iad, iam });
    for (const per of PERIODOS) {
      // Each index becomes a row of its own, numbered across all monomials. An index of 0 is kept;
      // only null is skipped.
      const valor = valores[`i${per}`] ?? null;
      if (valor !== null)
        reajusteIndices.push({ id: newId(), ord: reajusteIndices.length + 1, num, per, valor });
    }
  }
  const primerPeriodo = REAJUSTE.columnas.find(({ clave }) => clave === "i1")!.columna;
  const reajusteTipos = PERIODOS.flatMap(per => {
    // The types sit in a row below the monomials, aligned with their index columns: period 1 in
    // H19, period 36 in AQ19.
    const escrito = celda(hoja(REAJUSTE.hoja), FILA_TIPOS_INDICE, primerPeriodo + per - 1);
    const tipo = conv.text(escrito, `Reajuste fila ${FILA_TIPOS_INDICE} P${per}`);
    return tipo === null ? [] : [{ id: newId(), ord: per, per, tipo }];
  });
  return { reajusteMonomios, reajusteIndices, reajusteTipos };
}

function leerRegistro({ hoja, conv, newId }: Contexto050): Fila050[] {
  const filas: Fila050[] = [];
  const { primera, capacidad } = REGISTRO;
  for (let fila = primera; fila < primera + capacidad; fila++) {
    // The columns of this table carry no type, so `leerFila` would find nothing to read; they are
    // taken by position.
    const [fecha, accion, per, usuario, detalle] = [1, 2, 3, 4, 5].map(c =>
      celda(hoja(REGISTRO.hoja), fila, c),
    );
    if ([fecha, accion, per, usuario, detalle].every(valor => vacia(valor!))) continue;
    const texto = (valor: Celda050 | undefined, letra: string) =>
      conv.text(valor ?? null, `Registro!${letra}${fila}`);
    filas.push({
      id: newId(),
      ord: filas.length + 1,
      fecha: conv.date(fecha ?? null, `Registro!A${fila}`, true),
      accion: texto(accion, "B"),
      per: periodoDe(per ?? null),
      usuario: texto(usuario, "D"),
      detalle: texto(detalle, "E"),
    });
  }
  return filas;
}

/**
 * Digits typed as text become a number, "2" gives 2, and other text such as "P2" stays as it is.
 * Dates and booleans give null. No case adds a warning.
 */
function periodoDe(valor: Celda050): Valor050 {
  if (typeof valor === "number") return valor;
  if (typeof valor !== "string" || valor === "") return null;
  return /^\d+$/.test(valor) ? Number(valor) : valor;
}
