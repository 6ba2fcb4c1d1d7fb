// Peticiones que dicen con un aviso lo que pasó y no dejan escapar el fallo.

import { mensajeDe } from "@marevia/shared/base/errores";
import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import type { Respuestas, TipoLibro, TipoReporte } from "../../respuestas";
import type { FilaParcial } from "../grilla/tipos";
import { mostrarAviso } from "./avisos";
import { ErrorBorrador } from "./borrador";
import { accionesPara } from "./lugares";
import { vaciarPendientes } from "./pendientes";
import { type CanalConRespuesta, ErrorIpc, invocar, type OtroCanal, porRetirar } from "./puente";

interface ErrorCampo {
  campo?: string;
  mensaje?: string;
  detalle?: string;
}

const lineaError = ({ campo = "", mensaje = "", detalle }: ErrorCampo) =>
  `${campo}: ${mensaje}${detalle ? ` ${detalle}` : ""}`;

function detalleDe(error: unknown): string | undefined {
  if (!(error instanceof ErrorIpc)) return undefined;
  if (Array.isArray(error.detalle)) return error.detalle.map(lineaError).join("\n");
  return typeof error.detalle === "string" ? error.detalle : undefined;
}

/** Aviso de error, hasta que se logre lo mismo; el prefijo dice qué se intentaba. */
export function mostrarError(error: unknown, prefijo?: string): void {
  const texto = mensajeDe(error);
  const retirar = mostrarAviso("error", prefijo ? `${prefijo}: ${texto}` : texto, detalleDe(error), {
    accion: accionesPara(texto),
  });
  if (error instanceof ErrorIpc) porRetirar.set(error.accion, retirar);
}

/** Los datos de la respuesta, o null si falló (ya avisado) o si el usuario canceló. */
export function invocarConAviso<C extends CanalConRespuesta>(
  canal: C,
  datos?: unknown,
  textoOk?: string | ((datos: NonNullable<Respuestas[C]>) => string),
): Promise<Respuestas[C] | null>;
export function invocarConAviso<T = unknown>(
  canal: OtroCanal,
  datos?: unknown,
  textoOk?: string | ((datos: T) => string),
): Promise<T | null>;
export async function invocarConAviso<T>(
  canal: CanalInvoke,
  datos?: unknown,
  textoOk?: string | ((datos: T) => string),
): Promise<T | null> {
  try {
    const respuesta = await invocar<T | null>(canal as OtroCanal, datos);
    if (respuesta !== null && textoOk) {
      mostrarAviso("ok", typeof textoOk === "function" ? textoOk(respuesta) : textoOk);
    }
    return respuesta;
  } catch (error) {
    mostrarError(error);
    return null;
  }
}

/** Da si se pudo; si no, el usuario ya lo sabe. */
async function conAviso(hacer: () => Promise<unknown>): Promise<boolean> {
  try {
    await hacer();
    return true;
  } catch (error) {
    mostrarError(error);
    return false;
  }
}

export const guardarEnTabla = (
  tabla: string,
  filas: readonly FilaParcial[],
  etiqueta?: string,
  /** Si otra persona borró alguna, no la crea de nuevo con lo que aquí se corrige. Falso, si viene entera: vuelve. */
  yaEstan?: boolean,
): Promise<boolean> =>
  conAviso(async () => {
    const pedido = { tabla, filas, etiqueta, yaEstan };
    const respuesta = await invocar<{ avisos?: readonly ErrorCampo[] } | null>("datos:guardar", pedido);
    for (const { campo, mensaje } of respuesta?.avisos ?? []) {
      mostrarAviso("aviso", lineaError({ campo, mensaje }));
    }
  });

const borradas = new Set<string>();
/** Con esto la página ya sabe que no están; más tarde, quizá volvieron y las borró otro. */
const SE_RECUERDAN_MS = 30_000;

/** Se pidió borrarla en esta ventana. */
export const fueBorrada = (id: string): boolean => borradas.has(id);

export const anotarBorradas = (ids: readonly string[]): void => {
  for (const id of ids) borradas.add(id);
  setTimeout(() => {
    for (const id of ids) borradas.delete(id);
  }, SE_RECUERDAN_MS);
};

export function borrarDeTabla(tabla: string, ids: readonly string[]): Promise<boolean> {
  anotarBorradas(ids);
  return conAviso(() => invocar("datos:borrar", { tabla, ids }));
}

function rotuloDe(campo: HTMLElement): string {
  const { labels } = campo as HTMLInputElement;
  return labels?.[0]?.firstChild?.textContent?.trim() || campo.ariaLabel || "";
}

/** Guarda lo que se está escribiendo; si algo lo impide, lleva a ello. */
export async function vaciarConAviso(): Promise<boolean> {
  try {
    await vaciarPendientes();
    return true;
  } catch (error) {
    const campo = error instanceof ErrorBorrador ? error.campo : null;
    if (!campo) {
      mostrarError(error);
      return false;
    }
    const rotulo = rotuloDe(campo);
    const cual = rotulo ? `Corrija «${rotulo}»` : "Corrija lo escrito";
    const aviso = `${cual} para continuar: no se pudo guardar. Con Escape vuelve a como estaba.`;
    campo.addEventListener("input", mostrarAviso("error", aviso), { once: true });
    campo.scrollIntoView({ block: "center" });
    campo.focus();
    return false;
  }
}

/** Lo que se está exportando: pedirlo otra vez no da un segundo archivo. */
const exportando = new Set<string>();
const PARA_ABRIRLO_MS = 12_000;

/** Dice dónde quedó un archivo y ofrece ir a él; aparte, lo que le falta. */
export function avisarArchivo(texto: string, ruta: string, aviso = ""): void {
  mostrarAviso("ok", `${texto}: ${ruta}`, undefined, {
    duracion: PARA_ABRIRLO_MS,
    accion: {
      rotulo: "Mostrar en carpeta",
      hacer: () => invocarConAviso("app:mostrarArchivo", { ruta }),
    },
  });
  if (aviso) mostrarAviso("aviso", aviso, undefined, { duracion: PARA_ABRIRLO_MS });
}

async function exportar(canal: "obra:exportarPdf" | "obra:exportarXlsx", datos: object, rotulo: string) {
  const pedido = JSON.stringify([canal, datos]);
  if (exportando.has(pedido)) return;
  exportando.add(pedido);
  const terminar = mostrarAviso("info", `Preparando el ${rotulo}…`, undefined, { duracion: Infinity });
  // Un documento exportado con una celda a medio escribir saldría con la cifra anterior.
  const hecho =
    (await vaciarConAviso()) && (await invocarConAviso<{ ruta: string; aviso?: string }>(canal, datos));
  terminar();
  exportando.delete(pedido);
  if (hecho) avisarArchivo(`${rotulo} guardado`, hecho.ruta, hecho.aviso);
}

export const exportarPdf = (reporte: TipoReporte, opciones: object = {}): Promise<void> =>
  exportar("obra:exportarPdf", { reporte, opciones }, "PDF");

export const exportarXlsx = (vista: TipoLibro, extra: object = {}): Promise<void> =>
  exportar("obra:exportarXlsx", { vista, ...extra }, "Excel");
