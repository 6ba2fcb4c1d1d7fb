// El contrato, sus garantías y el adelanto directo.
import type { Registro } from "./tipos";

export const CONTRATO = {
  contrato_num: "Contrato N° 012-2026-MDT",
  contrato_fecha: "2026-03-16",
  perfecc_fecha: "2026-03-16",
  oferta_fecha: "2026-02-23",
  oferta_metodo: "Limitada (95 % a 110 %)",
  seace: "LP-ABR-3-2026-MDT",
} as const satisfies Registro<"proyecto">;

/** Sin IGV: no llega al 10 % del contrato. */
export const ADELANTO_DIRECTO = {
  tipo: "Directo",
  numero: "1",
  fecha: "2026-03-30",
  monto: 60_000,
  garantia: "CF-0002",
  sust: "Factura F001-00001",
  asiento: "2",
} as const satisfies Registro<"adelantos">;

/** Vencen lejos porque la Demo se abre mucho después de sus fechas. */
const VENCE = "2030-12-31";
const CARTA = {
  forma: "Carta fianza",
  emisor: "Banco de la Demo",
  vence: VENCE,
  estado: "Vigente",
} as const satisfies Registro<"garantias">;

export const FIEL_CUMPLIMIENTO = {
  ...CARTA,
  tipo: "Fiel cumplimiento",
  numero: "CF-0001",
  emision: "2026-03-12",
} as const satisfies Registro<"garantias">;

export const GARANTIA_DEL_ADELANTO = {
  ...CARTA,
  tipo: "Adelanto directo",
  numero: "CF-0002",
  emision: "2026-03-24",
} as const satisfies Registro<"garantias">;
