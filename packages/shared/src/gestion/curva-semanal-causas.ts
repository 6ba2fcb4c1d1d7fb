// Por qué no se cumple lo que se promete cada semana.
import { agruparPor } from "../base/agrupar-por";
import { type DocumentoGestion, porId } from "./modelo";
import { esFecha } from "./modelo-lectores";
import { producidoCompromiso } from "./modelo-partes";
import type { RegistroG } from "./modelo-tablas";

export interface CausaPareto {
  readonly causa: string;
  readonly cantidad: number;
  readonly pct: number;
  readonly acumPct: number;
}

const SIN_CAUSA = "Sin causa registrada";
export const causaDe = ({ causa }: Pick<RegistroG<"compromisos">, "causa">): string =>
  causa?.trim() || SIN_CAUSA;

/** Ya se puede juzgar: la semana cerró, venció el plazo o se registró por qué no se hizo. */
export const seEvalua = (
  { hasta, causa }: RegistroG<"compromisos">,
  estado: string | undefined,
  hoy: string,
): boolean => estado === "Cerrada" || (estado === "Comprometida" && (hasta < hoy || !!causa?.trim()));

/** Los que se pueden juzgar y quedaron por debajo de lo prometido. */
export function incumplidos(g: DocumentoGestion, hoy: string): RegistroG<"compromisos">[] {
  const semanas = porId(g.semanas);
  return g.compromisos.filter(
    c =>
      seEvalua(c, semanas.get(c.semana)?.estado, hoy) &&
      producidoCompromiso(g, c.id, c.hasta) < c.cantidad - 1e-6,
  );
}

const dosDecimales = (x: number): number => Math.round(x * 100) / 100;

export function calcularParetoCausas(g: DocumentoGestion, hoy: string): CausaPareto[] {
  const corte = esFecha(hoy) ? hoy : new Date().toISOString().slice(0, 10);
  const fallas = incumplidos(g, corte);
  let acumulado = 0;
  return [...agruparPor(fallas, causaDe)]
    .map(([causa, suyas]) => ({ causa, cantidad: suyas.length }))
    .sort((a, b) => b.cantidad - a.cantidad || (a.causa < b.causa ? -1 : 1))
    .map(({ causa, cantidad }) => {
      acumulado += cantidad;
      return {
        causa,
        cantidad,
        pct: dosDecimales((cantidad / fallas.length) * 100),
        acumPct: dosDecimales((acumulado / fallas.length) * 100),
      };
    });
}
