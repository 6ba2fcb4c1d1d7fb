// Frases que comparten los servicios del presupuesto.
import { fechaPe } from "../../common/plazos-habiles";
import type { PrecioSinDeflactar } from "./precios-pactados";

/** Una tasa como porcentaje: 0.0825 es "8.25 %". */
export const porcentaje = (tasa: number | null, decimales = 2): string => {
  if (tasa === null) return "—";
  const forma = { minimumFractionDigits: decimales, maximumFractionDigits: decimales };
  return `${(tasa * 100).toLocaleString("en-US", forma)} %`;
};

/** La observación sin la palabra que dice su gravedad. */
export const sinGravedad = (estado: string): string => estado.replace(/^(Revisar|Aviso): /, "");

export const dondeGastos = (cod: string, desc: string): string =>
  `la pantalla Gastos generales, selector «Presupuesto» → «${desc ? `${cod} · ${desc}` : cod}» (cada línea que registre ahí queda con ese presupuesto)`;

export const listaDePrecios = (precios: readonly PrecioSinDeflactar[]): string =>
  precios.map(({ cod, fecha }) => `${cod} (${fechaPe(fecha)})`).join(", ");
