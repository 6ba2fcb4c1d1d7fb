// Recalcula un libro guardado como lo haría una hoja de cálculo, con las funciones que usan sus fórmulas.
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import ExcelJS from "exceljs";
import { letraDe } from "./documento";

/**
 * Checks a workbook's formulas against their stored results by means of a small recursive
 * interpreter. For each formula cell, recalcular asks valorDe for its value; valorDe hands the
 * formula to evaluar, which in turn asks valorDe for the cells it cites. Results are cached by
 * sheet and address, so a cell is worked out once however many formulas use it. Formulas must not
 * form a cycle, because a value enters the cache only when it is complete.
 */
type Dato = number | string | boolean | null | undefined;
/**
 * Ranges become flat lists, row by row, without their two-dimensional shape.
 */
type Valor = Dato | Dato[];
/** Un rango conserva de qué celdas sale: SUBTOTAL no cuenta las que ya son subtotales. */
interface Rango {
  hoja: string;
  celdas: string[];
}

/**
 * Sticky, so it matches only at lastIndex. Its groups, in order: text, quoted sheet, first cell,
 * last cell, number, function and symbol. A function token already includes its opening
 * parenthesis.
 */
const FICHA =
  /\s*(?:"((?:[^"]|"")*)"|('(?:[^']|'')+'!)?(\$?[A-Z]{1,3}\$?\d+)(?::(\$?[A-Z]{1,3}\$?\d+))?|(\d+(?:\.\d+)?)|([A-Z]+)\(|(<>|<=|>=|[-+*/=<>(),]))/y;

const lista = (v: Valor): Dato[] => (Array.isArray(v) ? v : [v]);
/**
 * Skips text, blanks and booleans, so 2, "x", null and 3 add up to 5.
 */
const numeros = (...valores: Valor[]): number[] => valores.flatMap(lista).filter(v => typeof v === "number");
const sumar = (...valores: Valor[]): number => numeros(...valores).reduce((a, b) => a + b, 0);
const num = (v: Valor): number => Number(v ?? 0);

const FUNCIONES: Record<string, (...args: Valor[]) => Valor> = {
  SUM: sumar,
  // Halves move away from zero, as in a spreadsheet: -2.5 to no decimals gives -3, where
  // Math.round would give -2.
  ROUND: (x, d) => roundHalfAwayFromZero(num(x), num(d)),
  // Both branches have already been evaluated when this runs; it merely picks one.
  IF: (condicion, si, no) => (condicion ? si : no),
  N: x => (typeof x === "number" ? x : 0),
  ABS: x => Math.abs(num(x)),
  AND: (...args) => args.every(Boolean),
  MAX: (...args) => Math.max(...numeros(...args)),
  MIN: (...args) => Math.min(...numeros(...args)),
  COUNT: (...args) => numeros(...args).length,
  AVERAGE: (...args) => sumar(...args) / numeros(...args).length,
  // Exact match, counted from 1; 0 means not found.
  MATCH: (x, en) => lista(en).indexOf(x as Dato) + 1,
  // Pairs both ranges by position: with keys A, B, A and amounts 10, 20, 30, the sum for A is 40.
  SUMIF: (en, x, montos) => sumar(lista(montos).filter((_, i) => lista(en)[i] === x)),
  SUMPRODUCT: sumar,
};
/**
 * An empty cell counts as 0 in arithmetic and equals an empty text in comparisons.
 */
const OPERACIONES: Record<string, (a: Dato, b: Dato) => Dato> = {
  "+": (a, b) => num(a) + num(b),
  "-": (a, b) => num(a) - num(b),
  "*": (a, b) => num(a) * num(b),
  "/": (a, b) => num(a) / num(b),
  "=": (a, b) => (a ?? "") === (b ?? ""),
  "<>": (a, b) => (a ?? "") !== (b ?? ""),
  "<": (a, b) => num(a) < num(b),
  ">": (a, b) => num(a) > num(b),
  "<=": (a, b) => num(a) <= num(b),
  ">=": (a, b) => num(a) >= num(b),
};
/**
 * From loosest to tightest; the index is the level that expresion descends through.
 */
const PRECEDENCIA = [
  ["=", "<>", "<", ">", "<=", ">="],
  ["+", "-"],
  ["*", "/"],
];

function operar(op: string, a: Valor, b: Valor): Valor {
  const hacer = OPERACIONES[op]!;
  if (!Array.isArray(a) && !Array.isArray(b)) return hacer(a, b);
  // Lists are combined element by element and a single value is repeated: 1, 2 times 3 gives 3, 6.
  // SUMPRODUCT depends on this, since its argument arrives already multiplied.
  const largo = Math.max(lista(a).length, lista(b).length);
  const en = (v: Valor, i: number) => (Array.isArray(v) ? v[i] : v);
  return Array.from({ length: largo }, (_, i) => hacer(en(a, i), en(b, i)));
}

export async function abrirLibro(bytes: Uint8Array): Promise<ExcelJS.Workbook> {
  const libro = new ExcelJS.Workbook();
  await libro.xlsx.load(bytes as unknown as ExcelJS.Buffer);
  return libro;
}

/** Las celdas cuya fórmula no da el resultado guardado, y cuántas fórmulas hay. */
export function recalcular(libro: ExcelJS.Workbook): { formulas: number; distintas: string[] } {
  const calculados = new Map<string, Valor>();
  const celda = (hoja: string, direccion: string) => libro.getWorksheet(hoja)!.getCell(direccion);

  function valorDe(hoja: string, direccion: string): Valor {
    const clave = `${hoja}!${direccion}`;
    // Asks has and not get, because an empty cell's value is itself cached.
    if (!calculados.has(clave)) {
      const { formula, value } = celda(hoja, direccion);
      calculados.set(clave, formula ? evaluar(formula, hoja) : (value as Dato));
    }
    return calculados.get(clave);
  }

  function evaluar(formula: string, propia: string): Valor {
    let i = 0;
    // Looks at the next token without consuming it. The position lives in i because FICHA is
    // shared with the nested evaluations.
    const ver = () => {
      FICHA.lastIndex = i;
      return FICHA.exec(formula) ?? [];
    };
    const tomar = () => {
      const ficha = ver();
      i = FICHA.lastIndex;
      return ficha;
    };
    const rangoDe = ([, , hoja, desde = "", hasta = desde]: readonly (string | undefined)[]): Rango => {
      const [a, b] = [desde, hasta].map(d => /([A-Z]+)(\d+)/.exec(d.replaceAll("$", ""))!);
      const [primera, ultima] = [Number(a![2]), Number(b![2])];
      // The first sheet serves only to turn column letters into numbers.
      const [izquierda, derecha] = [a, b].map(d => libro.worksheets[0]!.getColumn(d![1]!).number) as [
        number,
        number,
      ];
      const celdas: string[] = [];
      for (let fila = primera; fila <= ultima; fila++)
        for (let c = izquierda; c <= derecha; c++) celdas.push(`${letraDe(c)}${fila}`);
      // Cuts the opening quote and the closing quote with its exclamation mark; without a sheet,
      // the formula's own applies.
      return { hoja: hoja?.slice(1, -2).replaceAll("''", "'") ?? propia, celdas };
    };
    const leer = ({ hoja, celdas }: Rango): Valor => {
      const valores = celdas.map(direccion => valorDe(hoja, direccion) as Dato);
      return valores.length > 1 ? valores : valores[0];
    };

    function termino(): Valor {
      const ficha = tomar();
      const [, texto, , desde, , numero, funcion, simbolo] = ficha;
      if (texto !== undefined) return texto;
      if (numero !== undefined) return Number(numero);
      if (desde !== undefined) return leer(rangoDe(ficha));
      // The sign binds tighter than any operator: -2*3 is read as (-2)*3.
      if (simbolo === "-") return operar("-", 0, termino());
      if (simbolo === "(") {
        const dentro = expresion();
        tomar();
        return dentro;
      }
      if (funcion === "SUBTOTAL") {
        tomar();
        tomar();
        const { hoja, celdas } = rangoDe(tomar());
        tomar();
        // Cells that are subtotals themselves are left out, so nested groups are not added twice.
        // The function code was discarded above: the result is always a sum.
        const propias = celdas.filter(d => !celda(hoja, d).formula?.includes("SUBTOTAL("));
        return sumar(...propias.map(direccion => valorDe(hoja, direccion)));
      }
      const args: Valor[] = [];
      do args.push(expresion());
      while (tomar()[7] === ",");
      return FUNCIONES[funcion!]!(...args);
    }
    function expresion(nivel = 0): Valor {
      const operadores = PRECEDENCIA[nivel];
      if (!operadores) return termino();
      let izquierda = expresion(nivel + 1);
      // Looping here groups from the left: 10-4-3 gives 3, not 9.
      for (let op = ver()[7]; op && operadores.includes(op); op = ver()[7]) {
        tomar();
        izquierda = operar(op, izquierda, expresion(nivel + 1));
      }
      return izquierda;
    }
    return expresion();
  }

  let formulas = 0;
  const distintas: string[] = [];
  libro.eachSheet(hoja =>
    hoja.eachRow(fila =>
      fila.eachCell(({ address, formula, result }) => {
        if (!formula) return;
        formulas++;
        const dato = valorDe(hoja.name, address);
        // Numbers may differ by less than a millionth, to absorb floating-point noise; other
        // results must be identical.
        const igual = typeof result === "number" ? Math.abs(num(dato) - result) < 1e-6 : dato === result;
        if (!igual) distintas.push(`${hoja.name}!${address} =${formula}: ${dato}, guardado ${result}`);
      }),
    ),
  );
  return { formulas, distintas };
}
