// Tablas con una sola fila por clave natural: un índice por período, un metrado final por partida…
import { type DefTabla, fieldOf, TABLE_NAMES, TABLES } from ".";

type Fila = Readonly<Record<string, unknown>>;
type Parte = readonly [campo: string, leer: (valor: unknown) => string | null];

function entero(valor: unknown): string | null {
  if (valor == null || String(valor).trim() === "") return null;
  const numero = Math.trunc(Number(valor));
  return Number.isFinite(numero) ? String(numero) : null;
}

const CLAVES: Readonly<Record<string, readonly Parte[]>> = Object.fromEntries(
  TABLE_NAMES.flatMap(tabla => {
    const { clave }: DefTabla = TABLES[tabla];
    const partes = clave?.map((parte): Parte => {
      const [campo, vacio = null] = typeof parte === "string" ? [parte] : parte;
      const esEntero = fieldOf(tabla, campo)!.kind === "int";
      return [campo, esEntero ? entero : valor => String(valor ?? "").trim() || vacio];
    });
    return partes ? [[tabla, partes]] : [];
  }),
);

export const TABLAS_CLAVE_UNICA = Object.keys(CLAVES);

export const tieneClaveUnica = (tabla: string): boolean => Object.hasOwn(CLAVES, tabla);

export const camposClaveUnica = (tabla: string): string[] => CLAVES[tabla]!.map(([campo]) => campo);

/** Null cuando la tabla no tiene clave o a la fila le falta una parte: nunca se une a otra. */
export function claveUnicaFila(tabla: string, fila: Fila): string | null {
  if (!tieneClaveUnica(tabla)) return null;
  const partes = CLAVES[tabla]!.map(([campo, leer]) => leer(fila[campo]));
  return partes.includes(null) ? null : partes.join("\0");
}
