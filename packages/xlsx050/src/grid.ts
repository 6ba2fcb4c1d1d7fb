// Las celdas del libro y cómo se convierte lo que alguien escribió en ellas.
import type { Tipo050 } from "./layout";

export type Celda050 = string | number | boolean | Date | null;
/** Una hoja ya leída: `filas[0][0]` es A1 y `errores` dice qué celdas ("fila,columna") muestran uno. */
export interface Hoja050 {
  readonly nombre: string;
  readonly filas: readonly (readonly Celda050[])[];
  readonly errores: ReadonlySet<string>;
}
export type Valor050 = string | number | null;
export type Hojas050 = (nombre: string) => Hoja050;

export const ERROR = "#N/A";

export const celda = ({ filas, errores }: Hoja050, fila: number, columna: number): Celda050 =>
  filas[fila - 1]?.[columna - 1] ?? (errores.size > 0 && errores.has(`${fila},${columna}`) ? ERROR : null);

export const vacia = (valor: Celda050): boolean => valor === null || valor === "";

const DIA_MS = 86_400_000;
const DIA_CERO = Date.UTC(1899, 11, 30);

/** Sin la hora cuando es medianoche. */
export function dateIso(fecha: Date): string {
  const iso = fecha.toISOString().slice(0, 19);
  return iso.endsWith("T00:00:00") ? iso.slice(0, 10) : iso;
}

const NUMERO = /^\s*[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?\s*$/i;
const MAX_AVISOS = 200;

/** Lo que se reinterpreta o se deja vacío queda en `avisos`, con su lugar. */
export class Conv {
  readonly avisos: string[] = [];

  aviso(texto: string): void {
    if (this.avisos.length < MAX_AVISOS) this.avisos.push(texto);
  }

  text(valor: Celda050, lugar: string): string | null {
    if (valor === null || valor === "") return null;
    if (valor instanceof Date) return dateIso(valor);
    if (typeof valor === "boolean") return valor ? "VERDADERO" : "FALSO";
    if (typeof valor === "string") return valor;
    this.aviso(`${lugar}: número ${valor} leído como texto`);
    return String(Number(valor.toPrecision(15)));
  }

  num(valor: Celda050, lugar: string): number | null {
    if (valor === null || valor === "") return null;
    if (valor instanceof Date) return Math.round((valor.getTime() - DIA_CERO) / DIA_MS);
    if (typeof valor !== "string") return Number(valor);
    if (valor === ERROR) {
      this.aviso(`${lugar}: celda con error, se deja vacía`);
      return null;
    }
    const n = NUMERO.test(valor) ? Number(valor) : Number.NaN;
    if (Number.isFinite(n)) {
      this.aviso(`${lugar}: texto "${valor}" leído como número`);
      return n;
    }
    this.aviso(`${lugar}: texto "${valor}" en un campo numérico, se deja vacío`);
    return null;
  }

  date(valor: Celda050, lugar: string, conHora = false): string | null {
    if (valor === null || valor === "" || typeof valor === "boolean") return null;
    const fecha = fechaEscrita(valor);
    if (fecha) return conHora ? fecha : fecha.slice(0, 10);
    this.aviso(`${lugar}: fecha no reconocida "${valor}", se deja vacía`);
    return null;
  }

  any(valor: Celda050, tipo: Tipo050, lugar: string): Valor050 {
    if (tipo === "t") return this.text(valor, lugar);
    return tipo === "n" ? this.num(valor, lugar) : this.date(valor, lugar);
  }
}

function fechaEscrita(valor: string | number | Date): string | null {
  if (typeof valor === "string") {
    if (/^\d{4}-\d{2}-\d{2}/.test(valor)) return valor;
    const [, dia, mes, anio] = /^(\d{1,2})[/.-](\d{1,2})[/.-](\d{4})$/.exec(valor.trim()) ?? [];
    return dia && mes ? `${anio}-${mes.padStart(2, "0")}-${dia.padStart(2, "0")}` : null;
  }
  const fecha = typeof valor === "number" ? new Date(DIA_CERO + Math.trunc(valor) * DIA_MS) : valor;
  // Un número que pasa del año 9999 no es una fecha de obra, y más allá ni siquiera es una fecha.
  const anio = fecha.getUTCFullYear();
  return anio >= 0 && anio <= 9999 ? dateIso(fecha) : null;
}
