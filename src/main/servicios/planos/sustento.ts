// El sustento de una fila importada: el único lazo entre la planilla y el plano del que salió.
import { texto } from "@marevia/shared/base/leer";
import { resumenCorto } from "./grupos";

export const MARCA_ACERO = " · longitud con ganchos, dobleces y traslapes (confirmado)";
export const MARCA_BRUTA = " · área bruta (sin descontar vanos)";

export interface OrigenPlano {
  /** El nombre con que se importó el archivo. */
  readonly archivo: string;
  readonly huella: string;
  readonly id: string;
}

const RE_SUST = /^(.*) \[([0-9A-F]{6})\] #(\S+)$/s;

export function origenDe(sust: unknown): OrigenPlano | null {
  const [, archivo, huella, id] = RE_SUST.exec(texto(sust)) ?? [];
  return archivo === undefined || !huella || !id ? null : { archivo, huella, id };
}

export const sustento = (archivo: string, huella: string, id: string): string =>
  `${nombreId(archivo)} [${huella}] #${id}`;

export const textoFila = (escrito: string, maximo: number): string =>
  escrito.replace(/\s+/g, " ").trim().slice(0, maximo).trim();

const MAX_NOMBRE = 100;
const MAX_RAIZ = 80;
const EXTENSION = /\.[a-z0-9]{1,5}$/i;
const extensionDe = (nombre: string): string => EXTENSION.exec(nombre)?.[0] ?? "";

/** El nombre de archivo que cabe en el sustento. */
export function nombreId(archivo: string): string {
  const nombre = textoFila(archivo, 10_000);
  if (nombre.length <= MAX_NOMBRE) return nombre;
  const extension = extensionDe(nombre);
  return `${nombre.slice(0, MAX_RAIZ - extension.length).trim()}~${resumenCorto(nombre)}${extension}`;
}

/** Para otro plano que se llama igual: "Planta (2).dxf". */
export function nombreDistinto(archivo: string, usados: ReadonlySet<string>): string {
  const extension = extensionDe(archivo);
  const raiz = archivo.slice(0, archivo.length - extension.length);
  for (let k = 2; ; k++) {
    const nombre = `${raiz} (${k})${extension}`;
    if (!usados.has(nombreId(nombre))) return nombre;
  }
}
