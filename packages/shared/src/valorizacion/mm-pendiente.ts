// Mayores metrados presentados que todavía no están aprobados para pago.
import { numero } from "../base/leer";
import { esNumeroFinito, type LineaRotulo } from "../texto/valor-motivo";

const ROTULO_MM_PENDIENTE = "Mayores metrados presentados, pendientes de aprobación para pago";
const NOTA_MM_PENDIENTE =
  "Costo directo acumulado, fuera del neto a cobrar: entra en la valorización del período en que se apruebe para pago";

type LineaValorizada = {
  readonly [C in
    | "cod"
    | "und"
    | "cant_ant"
    | "cant_act"
    | "cant_acum"
    | "cant_pend"
    | "cval_ant"
    | "cval_acum"
    | "m_pend"]?: unknown;
};
type Hoja = { readonly totales?: { readonly m_pend?: unknown } | null } | null | undefined;

export function lineaMmPendiente(valorizacion: Hoja): LineaRotulo | null {
  // A missing sheet, missing totals and a non-numeric amount all end in null. The 0.004 cut drops
  // amounts that would print as 0.00: 0.004 gives no line, 0.005 does.
  const valor = valorizacion?.totales?.m_pend;
  return esNumeroFinito(valor) && valor > 0.004
    ? { clave: "mm_pend", rotulo: ROTULO_MM_PENDIENTE, valor, nota: NOTA_MM_PENDIENTE }
    : null;
}

interface CantidadesMm {
  valorizadaPeriodo: number;
  pendientePeriodo: number;
  valorizadaAcum: number;
  pendienteAcum: number;
  montoPendiente: number;
}

/**
 * Rounds to six decimals so that subtractions leave no binary residue: 0.3 − 0.1 becomes 0.2 and
 * not 0.19999999999999998.
 */
const r6 = (x: number): number => Math.round(x * 1e6) / 1e6;

/**
 * Returns null when nothing is pending, which is how textoFilaMm and notasMmPendiente come to drop
 * the line.
 */
function cantidadesMm(linea: LineaValorizada | null | undefined): CantidadesMm | null {
  const pendiente = numero(linea?.cant_pend) ?? 0;
  if (!linea || pendiente <= 0) return null;
  const acum = numero(linea.cant_acum) ?? 0;
  const act = numero(linea.cant_act) ?? 0;
  const ant = numero(linea.cant_ant) ?? r6(acum - act);
  const valorizadaAcum = numero(linea.cval_acum) ?? r6(acum - pendiente);
  // Without a recorded earlier valuation, what was presented before counts as valued first, up to
  // the total valued. With ant 8, act 4, acum 12 and pendiente 2, 10 are valued in all, 8 before
  // and 2 now, so 2 of this period's 4 stay pending.
  const valorizadaAntes = numero(linea.cval_ant) ?? Math.min(ant, valorizadaAcum);
  const valorizadaPeriodo = r6(valorizadaAcum - valorizadaAntes);
  return {
    valorizadaPeriodo,
    pendientePeriodo: r6(act - valorizadaPeriodo),
    valorizadaAcum,
    pendienteAcum: pendiente,
    montoPendiente: numero(linea.m_pend) ?? 0,
  };
}

type Formato = (x: number) => string;

function textoFilaMm(linea: LineaValorizada | null | undefined, formato: Formato): string | null {
  const c = cantidadesMm(linea);
  if (!c) return null;
  const und = String(linea?.und ?? "").trim();
  const cantidad = (x: number) => formato(x) + (und && ` ${und}`);
  // The period sentence is left out when nothing moved; 5e-7 is half of the last decimal r6 keeps.
  // When quantity pending from earlier is valued now, pendientePeriodo goes negative (act 0 with 2
  // valued gives −2) and is printed as 0.
  const periodo =
    c.pendientePeriodo > 5e-7 || c.valorizadaPeriodo !== 0
      ? `Del período: ${cantidad(c.valorizadaPeriodo)} valorizados y ${cantidad(Math.max(0, c.pendientePeriodo))} presentados, pendientes de aprobación para pago. `
      : "";
  return `${periodo}Acumulado pendiente de aprobación: ${cantidad(c.pendienteAcum)} · ${formato(c.montoPendiente)} (mayor metrado autorizado, fuera del neto)`;
}

export const notasMmPendiente = (lineas: readonly LineaValorizada[], formato: Formato) =>
  lineas.flatMap(linea => {
    const texto = textoFilaMm(linea, formato);
    return texto === null ? [] : [{ cod: String(linea.cod ?? ""), texto }];
  });
