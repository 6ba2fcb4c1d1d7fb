// Cómo se lee cada dato de un registro: lo que no sirve se rechaza con la frase que ve el usuario.
import { isIsoDate } from "../base/dates";
import { ErrorUsuario } from "../base/errores";

/** Lo que llega de un formulario o de un archivo, sin comprobar. */
export type Entrada = Readonly<Record<string, unknown>>;

/** Cuando se cumple, la operación no se hace y el usuario lee por qué. */
export function rechazar(seCumple: boolean, mensaje: string): void {
  if (seCumple) throw new ErrorUsuario(mensaje);
}

const ausente = (v: unknown): boolean => v === undefined || v === null || v === "";

/** A seis decimales, con los empates hacia arriba: así se comparan y guardan las cantidades. */
export const redondear = (x: number): number => Math.round((x + Number.EPSILON) * 1_000_000) / 1_000_000;

/** Una fecha de obra: un año que no sea de otro siglo es un error de tecleo. */
export const esFecha = (v: unknown): v is string => isIsoDate(v) && v >= "1900" && v < "2201";

export interface OpcionesTexto {
  opcional?: boolean;
  max?: number;
}

export function texto(
  d: Entrada,
  clave: string,
  { opcional = false, max = 500 }: OpcionesTexto = {},
): string {
  const valor = d[clave];
  if (opcional && ausente(valor)) return "";
  if (!ausente(valor) && (typeof valor !== "string" || valor.length > max)) {
    throw new ErrorUsuario(`Revise «${clave}».`);
  }
  const limpio = ausente(valor) ? "" : String(valor).trim();
  if (limpio === "" && !opcional) throw new ErrorUsuario(`Complete «${clave}».`);
  return limpio;
}

export function numero(d: Entrada, clave: string, minimo = 0, maximo = 1_000_000_000): number {
  const valor = d[clave];
  const escrito = typeof valor === "string" && valor.trim() !== "";
  const n = escrito ? Number(valor) : valor;
  if (typeof n !== "number" || !(n >= minimo && n <= maximo)) {
    throw new ErrorUsuario(`«${clave}» debe estar entre ${minimo} y ${maximo}.`);
  }
  return n;
}

/** El número, o el valor que toma el campo cuando no viene. */
export const numeroO = <V>(
  d: Entrada,
  clave: string,
  minimo: number,
  maximo: number,
  sinDato: V,
): number | V => (ausente(d[clave]) ? sinDato : numero(d, clave, minimo, maximo));

export function fecha(d: Entrada, clave: string): string {
  const valor = texto(d, clave);
  if (!esFecha(valor)) throw new ErrorUsuario(`Revise la fecha «${clave}».`);
  return valor;
}

export function elegir<O extends string>(d: Entrada, clave: string, opciones: readonly O[]): O {
  const valor = texto(d, clave);
  const opcion = opciones.find(o => o === valor);
  if (opcion === undefined) throw new ErrorUsuario(`Seleccione un valor válido para «${clave}».`);
  return opcion;
}

export const conSeisDecimales = (n: number): number => {
  const redondo = redondear(n);
  if (Math.abs(n - redondo) > 1e-9) throw new ErrorUsuario("La cantidad admite hasta seis decimales.");
  return redondo;
};

export const positivo = (d: Entrada, clave = "cantidad"): number =>
  conSeisDecimales(numero(d, clave, 0.000001));
