// El pie de un presupuesto de S10: costo directo, gastos generales, utilidad, impuesto y totales.
import { R2, R8 } from "./s10-celdas";

export type MotivoIgv = "Exonerado (Ley 27037)" | "No gravado";

export interface FilaPie {
  rotulo: string;
  /** Lo que dicen las columnas de precio y de parcial. */
  tasa: number | null;
  monto: number | null;
}

interface Pie {
  cd: number | null;
  gg: number | null;
  /** La suma de los fijos y los variables, si van en filas separadas. */
  ggPorPartes: number | null;
  ut: number | null;
  igv: number;
  conFilaIgv: boolean;
  motivo: MotivoIgv | null;
  subtotal: number | null;
  total: number | null;
}

/** El que rige cuando el presupuesto no dice otro. */
export const IGV = 0.18;

export const pieVacio = (): Pie => ({
  cd: null,
  subtotal: null,
  total: null,
  gg: null,
  ggPorPartes: null,
  ut: null,
  igv: IGV,
  conFilaIgv: false,
  motivo: null,
});

/** «Total costo directo estructuras» es de un capítulo: la tabla sigue debajo. */
export const ES_COSTO_DIRECTO =
  /^costo\s+directo\b|^(total\s+(del?\s+)?costo\s+directo\b|(total\s+)?c\.\s?d\.)(?!\s+[a-zñáéíóú])/;

/** Vale la primera regla que encaja. */
const REGLAS: readonly (readonly [RegExp, (pie: Pie, fila: FilaPie) => void])[] = [
  [/^sub[-\s]*total/, (pie, { monto }) => void (pie.subtotal = monto ?? pie.subtotal)],
  [
    /^total(\b|_)(?!.*÷)|^(presupuesto|costo|monto)\s+total\b/,
    (pie, { monto }) => void (pie.total = monto ?? pie.total),
  ],
  [/gastos generales|^g\.?\s*g\b|^gastos (fijos|variables)\b/, leerGastos],
  [/utilidad/, (pie, fila) => void (pie.ut = tasaDe(fila, pie.cd) ?? pie.ut)],
  [/igv|i\.g\.v\.|impuesto/, leerIgv],
];

export function leerFilaPie(pie: Pie, fila: FilaPie): void {
  const rotulo = fila.rotulo.toLowerCase();
  REGLAS.find(([es]) => es.test(rotulo))?.[1](pie, { ...fila, rotulo });
}

/** Escrita como 0.10 o como 10. */
function fraccion(tasa: number | null): number | null {
  if (tasa === null || tasa < 0 || tasa >= 100) return null;
  return tasa < 1 ? tasa : tasa / 100;
}

/** La más corta que da el monto al céntimo: con 7.00 % escrito en el rótulo, 0.07 y no 0.06999999. */
function tasaDelMonto(monto: number, cd: number): number {
  const exacta = R8(monto / cd);
  const cortas = [2, 3, 4, 5, 6].map(decimales => Number(exacta.toFixed(decimales)));
  return cortas.find(corta => R2(cd * corta) === R2(monto)) ?? exacta;
}

function tasaDe({ tasa, monto }: FilaPie, cd: number | null): number | null {
  const delMonto = monto !== null && cd !== null && cd > 0 ? tasaDelMonto(monto, cd) : null;
  const escrita = fraccion(tasa);
  if (escrita === null || delMonto === null) return escrita ?? delMonto;
  // Un 0.95 puede ser 95 % o 0.95 %: lo dice el monto.
  const enPorcentaje = tasa! / 100;
  return Math.abs(enPorcentaje - delMonto) < Math.abs(escrita - delMonto) ? enPorcentaje : escrita;
}

/** Los fijos y los variables se suman, salvo que el pie traiga además su total. */
function leerGastos(pie: Pie, fila: FilaPie): void {
  const tasa = tasaDe(fila, pie.cd);
  const [fijos, variables] = [/\bfij/, /\bvariab/].map(parte => parte.test(fila.rotulo));
  if (tasa === null) return;
  if (fijos === variables) pie.gg = tasa;
  else pie.ggPorPartes = R8((pie.ggPorPartes ?? 0) + tasa);
}
const gastosDe = ({ gg, ggPorPartes }: Pie): number | null => gg ?? ggPorPartes;

function antesDeImpuesto(pie: Pie): number {
  const { cd, ut, subtotal } = pie;
  return subtotal ?? (cd === null ? 0 : R2(cd + R2(cd * (gastosDe(pie) ?? 0)) + R2(cd * (ut ?? 0))));
}

function leerIgv(pie: Pie, { rotulo, tasa, monto }: FilaPie): void {
  pie.conFilaIgv = true;
  if (/exonerad|27037|amazon/.test(rotulo)) pie.motivo = "Exonerado (Ley 27037)";
  else if (/inafect|no gravad/.test(rotulo)) pie.motivo = "No gravado";
  pie.igv = fraccion(tasa) ?? igvSinTasa(pie, rotulo, monto) ?? pie.igv;
}

function igvSinTasa(pie: Pie, rotulo: string, monto: number | null): number | null {
  if (monto !== null && Math.abs(monto) <= 1e-9) return 0;
  const [, delRotulo] = /(\d+(?:\.\d+)?)\s*%/.exec(rotulo) ?? [];
  if (delRotulo && Number(delRotulo) < 100) return Number(delRotulo) / 100;
  if (monto === null) return pie.motivo ? 0 : null;
  const base = antesDeImpuesto(pie);
  if (monto <= 0 || base <= 0) return null;
  const razon = monto / base;
  return Math.abs(razon - 0.18) <= 0.0005 ? 0.18 : Math.round(razon * 1e6) / 1e6;
}

const AMAZONIA = /loreto|ucayali|madre de dios|san mart[ií]n|amazonas/i;

/** Lo que el pie no dice, deducido de lo demás; una tasa que nada dice es null. */
export function completarPie(pie: Pie, sumaPartidas: number, ubicacion: string) {
  const cd = pie.cd ?? R2(sumaPartidas);
  const subtotal = antesDeImpuesto({ ...pie, cd });
  const sinImpuesto =
    !pie.conFilaIgv && pie.total !== null && subtotal > 0 && Math.abs(pie.total - subtotal) <= 0.02;
  const igv = sinImpuesto ? 0 : pie.igv;
  const motivo = pie.motivo ?? (AMAZONIA.test(ubicacion) ? "Exonerado (Ley 27037)" : null);
  return {
    cd,
    gg: gastosDe(pie),
    ut: pie.ut,
    igv: pie.conFilaIgv || sinImpuesto ? igv : null,
    motivo: igv === 0 ? motivo : null,
    total: pie.total ?? R2(subtotal + R2(subtotal * igv)),
  };
}
