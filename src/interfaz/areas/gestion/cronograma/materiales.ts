// Las cantidades con que se piden los materiales.
import { formatoNumero } from "../../../nucleo/formato";

/** Lo que no se vende en partes. */
const ENTEROS: ReadonlySet<string> = new Set(
  "bl bls bolsa bolsas und unid u pza pzas pieza piezas var varilla varillas".split(" "),
);

export function formatoCantidadMaterial(cantidad: unknown, unidad: string): string {
  if (typeof cantidad !== "number" || !Number.isFinite(cantidad)) return String(cantidad ?? "");
  return ENTEROS.has(unidad.trim().toLowerCase())
    ? formatoNumero(Math.ceil(cantidad - 1e-9), 0)
    : formatoNumero(cantidad);
}
