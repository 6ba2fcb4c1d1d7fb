// Cómo se leen los valores de un registro DXF y cómo se escriben los números de las huellas.
import type { Punto3 } from "./geometria";

/** Un código de grupo con su valor, tal como está en su línea. */
export interface Par {
  readonly codigo: number;
  readonly valor: string;
}
export type Registro = readonly Par[];

export function valor(registro: Registro, codigo: number): string | undefined {
  for (const par of registro) if (par.codigo === codigo) return par.valor;
  return undefined;
}

export function num(escrito: string | undefined, defecto = 0): number {
  if (escrito === undefined) return defecto;
  const n = Number(escrito);
  return Number.isFinite(n) ? n : defecto;
}

export const numero = (registro: Registro, codigo: number, defecto = 0): number =>
  num(valor(registro, codigo), defecto);

export const textoDxf = (escrito: string): string =>
  (escrito.includes("\\")
    ? escrito.replace(/\\U\+([0-9a-f]{4})/gi, (_, hex: string) =>
        String.fromCharCode(Number.parseInt(hex, 16)),
      )
    : escrito
  ).trim();

/** Hasta diez milésimas: así dos dibujos de lo mismo dan el mismo texto. */
export const f4g = (x: number): string => String(Math.round(x * 10000) / 10000 || 0);
export const pt3g = ([x, y, z]: Punto3): string => `${f4g(x)},${f4g(y)},${f4g(z)}`;
export const menor = (a: string, b: string): string => (a < b ? a : b);
