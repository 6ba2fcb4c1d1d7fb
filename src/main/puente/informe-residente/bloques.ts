// De qué está hecho un informe: textos ya escritos, que la página, el PDF y Word solo distribuyen.

import type { FotosPorPagina } from "@marevia/shared/programa/galeria";
import type { ClaveSeccion } from "@marevia/shared/programa/informe-residente";
import { cifra, MESES } from "@marevia/shared/texto/formato-num";
import { valorOMotivo } from "@marevia/shared/texto/valor-motivo";
import type { FotoPanel } from "../../servicios/galeria/reportes";

export type Par = readonly [rotulo: string, valor: string];

export interface ColumnaBloque {
  t: string;
  /** De cifras: a la derecha. */
  num?: boolean;
  /** En puntos; si falta, se reparte lo que queda. */
  ancho?: number;
}

export interface TablaInforme {
  tipo: "tabla";
  titulo?: string;
  columnas: readonly ColumnaBloque[];
  filas: readonly (readonly string[])[];
  /** Posiciones de las filas que se resaltan. */
  destacar?: readonly number[];
  total?: readonly string[];
  /** Lo que se lee cuando no hay filas. */
  vacio?: string;
  nota?: string;
}

export interface Firma {
  nombre: string;
  cargo: string;
  extra?: string;
}

/** Lo escrito entre ⟦ y ⟧ es una cifra que el autor debe revisar. */
export type BloqueInforme =
  | TablaInforme
  | { tipo: "pares"; filas: readonly Par[]; fuerte?: readonly string[] }
  | { tipo: "parrafos"; textos: readonly string[] }
  | { tipo: "nota"; texto: string }
  | { tipo: "detalle"; items: readonly { titulo: string; texto: string }[] }
  | { tipo: "grafico"; titulo: string; svg: string; ancho: number; alto: number }
  | { tipo: "fotos"; porPagina: FotosPorPagina; fotos: readonly FotoPanel[] }
  | { tipo: "firmas"; lugarFecha: string; firmas: readonly Firma[] };

export interface SeccionModelo {
  clave: ClaveSeccion;
  num: number;
  titulo: string;
  bloques: readonly BloqueInforme[];
}

export interface ModeloInforme {
  per: number;
  titulo: string;
  subtitulo: string;
  obra: string;
  portada: readonly Par[];
  indice: boolean;
  secciones: readonly SeccionModelo[];
}

// ——— Las cifras de una celda ———

/** Vacía si falta; un error del motor se lee como su motivo. */
export function num(valor: unknown, decimales = 2, motivo?: string): string {
  const v = valorOMotivo(valor, motivo);
  if (typeof v !== "number") return v ?? "";
  const escrita = cifra(v, decimales);
  return Number(escrita) === 0 ? escrita.replace("-", "") : escrita;
}

/** Una proporción como porcentaje. */
export const pct = (valor: unknown, decimales = 2): string =>
  typeof valor === "number" && Number.isFinite(valor) ? `${num(valor * 100, decimales)}%` : num(valor);

export const dinero = (simbolo: string, valor: unknown): string =>
  typeof valor === "number" && Number.isFinite(valor) ? `${simbolo} ${num(valor)}` : "—";

/** 5 de marzo de 2026 */
export function fechaLarga(iso: string): string {
  const [anio, mes, dia] = iso.split("-").map(Number);
  return anio && mes && dia ? `${dia} de ${MESES[mes - 1]} de ${anio}` : "";
}
