// Desagregado de los gastos generales de un presupuesto: líneas fijas, variables y en porcentaje.
import { numero, soloTexto } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import type { DesagregadoGg, FilaGgCalculada } from "../tipos";

/**
 * The direct cost is known beforehand; the other two bases contain the very line that is computed
 * on them, so valorarTasas has to solve for them.
 */
const BASES = ["Costo directo", "Subtotal sin IGV", "Total con IGV"];
/**
 * Months are a fixed 30 days, whatever the calendar says: 135 days are 4.5 months.
 */
const DIAS_DEL_MES = 30;

/**
 * A raw row once read. Null means not filled in and differs from zero: a null cant counts as 1,
 * while a cant of 0 values the line at 0.
 */
interface Linea {
  id: string;
  tipo: "Fijo" | "Variable" | null;
  vacia: boolean;
  und: string;
  cant: number | null;
  tiempo: number | null;
  part: number | null;
  pu: number | null;
  tasa: number | null;
  base: string;
  vinculada: boolean;
}

type Registro = { readonly [campo: string]: unknown };

/**
 * An unknown tipo becomes null and is reported later, not here. A row with only its type, unit or
 * time filled in still counts as blank, since vacia does not look at them.
 */
function leerLinea(f: Registro): Linea {
  const tipo = soloTexto(f.tipo);
  const cant = numero(f.cant);
  const pu = numero(f.pu);
  const tasa = numero(f.tasa);
  return {
    id: String(f.id),
    tipo: tipo === "Fijo" || tipo === "Variable" ? tipo : null,
    vacia:
      soloTexto(f.desc) === "" && soloTexto(f.rubro) === "" && pu === null && tasa === null && cant === null,
    und: soloTexto(f.und),
    cant,
    tiempo: numero(f.tiempo),
    part: numero(f.part),
    pu,
    tasa,
    base: soloTexto(f.base),
    vinculada: soloTexto(f.vinc) === "Sí",
  };
}

const porTiempo = (l: Linea): boolean => l.und === "mes" || l.und === "día";

/** El plazo del expediente en la unidad de la línea. */
const plazoEn = (und: string, plazo: number): number => (und === "mes" ? plazo / DIAS_DEL_MES : plazo);

export const FALTA_EL_PLAZO = "Revisar: falta el plazo del expediente";

/** Tiempo de la línea, o el texto que dice qué le falta. */
function tiempoDe(l: Linea, plazo: number | null): number | string {
  // A linked line takes the whole term and ignores its own tiempo: with 135 days, 4.5 in "mes" and
  // 135 in "día". No other unit can be converted.
  if (l.vinculada) {
    if (plazo === null) return FALTA_EL_PLAZO;
    return porTiempo(l) ? plazoEn(l.und, plazo) : "Revisar: una línea vinculada al plazo va en meses o días";
  }
  // Outside months and days a missing time is 1, which leaves the product unchanged.
  if (l.tiempo === null) return porTiempo(l) ? "Revisar: falta el tiempo" : 1;
  return l.tiempo < 0 ? "Revisar: tiempo negativo" : l.tiempo;
}

/**
 * Notices do not stop the line from being valued. The first one that applies wins.
 */
function avisoDe(l: Linea, tiempo: number, plazo: number | null): string {
  if (l.tipo === "Fijo" && porTiempo(l)) return "Aviso: un gasto que depende del tiempo suele ser variable";
  if (l.tipo === "Variable" && !porTiempo(l)) {
    return "Aviso: un gasto variable depende del plazo (meses o días)";
  }
  // The margin absorbs the binary error of dividing by 30, so a time equal to the term raises no
  // notice.
  if (plazo !== null && porTiempo(l) && tiempo > plazoEn(l.und, plazo) + 1e-9) {
    return "Aviso: el tiempo supera el plazo";
  }
  return "OK";
}

function estadoDeTasa(l: Linea): string {
  if (l.tasa === null) return "Revisar: falta la tasa";
  if (l.tasa < 0) return "Revisar: tasa negativa";
  return BASES.includes(l.base) ? "OK" : "Revisar: falta la base de la tasa";
}

/** Las líneas en porcentaje quedan sin parcial: dependen de todas las demás. */
function valorarLinea(l: Linea, plazo: number | null): FilaGgCalculada {
  // A row that fails keeps parcial null, which the sums count as 0.
  const fila = (est: string, tiempo: number | null = null, parcial: number | null = null) => ({
    id: l.id,
    tipo: l.tipo,
    tiempo,
    parcial,
    est,
  });
  // Blank goes first, or an empty row would be asked for its type.
  if (l.vacia) return fila("");
  if (l.tipo === null) return fila("Revisar: indique si es fijo o variable");
  // Percentage lines leave before time and price are required. An "OK" with a null parcial is what
  // valorarTasas picks up.
  if (l.und === "%") return fila(estadoDeTasa(l));
  const tiempo = tiempoDe(l, plazo);
  if (typeof tiempo === "string") return fila(tiempo);
  const cant = l.cant ?? 1;
  const part = l.part ?? 1;
  if (l.pu === null) return fila("Revisar: falta el precio", tiempo);
  if (cant < 0 || part < 0 || l.pu < 0) return fila("Revisar: valores negativos", tiempo);
  // Each line is rounded to cents before any sum: 2 × 4.5 × 0.5 × 4000 = 18 000.
  return fila(avisoDe(l, tiempo, plazo), tiempo, r2(cant * tiempo * part * l.pu));
}

/**
 * Valora las líneas en porcentaje. Las que van sobre el subtotal o el total forman parte de su propia
 * base, que se despeja: devuelve ese subtotal, o null si ninguna lo usa.
 */
function valorarTasas(
  lineas: readonly Linea[],
  filas: FilaGgCalculada[],
  cd: number,
  utilidad: number,
  igv: number,
): number | null {
  // lineas and filas must run in parallel, index by index. Each entry holds the row object itself,
  // so writing to t.fila changes the caller's array.
  const enTasa = lineas.flatMap((l, i) => {
    const fila = filas[i]!;
    return l.und === "%" && fila.est === "OK" ? [{ fila, base: l.base, tasa: l.tasa! }] : [];
  });
  // These go first because their amounts are part of the subtotal solved below.
  for (const t of enTasa) if (t.base === "Costo directo") t.fila.parcial = r2(t.tasa * cd);
  const circulares = enTasa.filter(t => t.base !== "Costo directo");
  if (circulares.length === 0) return null;

  const factor = (base: string) => (base === "Total con IGV" ? 1 + igv : 1);
  // With S as the subtotal, S = cd + utilidad + valorado + S × Σ(tasa × factor). Moving the last
  // term to the left leaves 1 − Σ as the divisor.
  const divisor = 1 - circulares.reduce((s, t) => s + t.tasa * factor(t.base), 0);
  // 0.7 + 0.2 + 0.1 no llega a 1 en binario: sin tolerancia, la base sería astronómica.
  if (divisor < 1e-9) {
    // Only the lines that depend on the subtotal are marked; those on the direct cost keep their
    // value.
    for (const t of circulares) {
      t.fila.est = "Revisar: las tasas sobre el subtotal o el total suman 100 % o más";
    }
    return null;
  }
  // The circular lines are still null here and add 0. Filling any of them before this sum would
  // count it twice.
  const valorado = filas.reduce((s, f) => s + (f.parcial ?? 0), 0);
  const subtotal = (cd + utilidad + valorado) / divisor;
  for (const t of circulares) t.fila.parcial = r2(t.tasa * subtotal * factor(t.base));
  return subtotal;
}

/**
 * Blank rows neither count nor raise observations. With no rows at all, every is true and the
 * state is also "Sin desagregado".
 */
function estadoDelDesagregado(filas: readonly FilaGgCalculada[]): string {
  if (filas.every(f => f.est === "")) return "Sin desagregado";
  const n = filas.filter(f => f.est.startsWith("Revisar")).length;
  if (n === 0) return "OK";
  return `Revisar: ${n === 1 ? "una línea" : `${n} líneas`} con observaciones`;
}

/** `pres` elige el presupuesto: vacío es el del expediente; si no, el código del subpresupuesto. */
export function gastosGenerales(
  lineas: readonly Registro[],
  cd: number,
  tasaUt: number,
  igv: number,
  plazo: number | null,
  pres = "",
): DesagregadoGg {
  // Filtering comes before everything else, so the percentages and totals see the lines of a
  // single budget.
  const propias = lineas.filter(f => soloTexto(f.pres) === pres).map(leerLinea);
  // A term of zero or less is treated as missing, which also avoids dividing by it for ggvDiario.
  // The result still returns plazo as received.
  const plazoUtil = plazo !== null && plazo > 0 ? plazo : null;
  const ut = r2(cd * tasaUt);
  const filas = propias.map(l => valorarLinea(l, plazoUtil));
  // Must run before the sums: it fills in the missing parciales and may turn an "OK" into an
  // observation.
  const baseSubtotal = valorarTasas(propias, filas, cd, ut, igv);

  const suma = (tipo: string) => r2(filas.reduce((s, f) => s + (f.tipo === tipo ? (f.parcial ?? 0) : 0), 0));
  const fijos = suma("Fijo");
  const variables = suma("Variable");
  const total = r2(fijos + variables);
  // Without a direct cost there is no percentage: null instead of a division by zero.
  const sobreCd = (monto: number) => (cd > 0 ? monto / cd : null);
  return {
    cd,
    ut,
    igv,
    plazo,
    filas,
    fijos,
    variables,
    total,
    pctFijos: sobreCd(fijos),
    pctVariables: sobreCd(variables),
    pct: sobreCd(total),
    ggvDiario: plazoUtil === null ? null : variables / plazoUtil,
    baseSubtotal,
    estado: estadoDelDesagregado(filas),
  };
}
