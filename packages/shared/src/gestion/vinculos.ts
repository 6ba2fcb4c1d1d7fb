// El vínculo de un parte de campo con su fila de Avances: qué se envió, qué hay ahora y en qué difieren.
import { isIsoDate } from "../base/dates";
import { esRegistro } from "../base/leer";
import { sha256 } from "./huella";
import { type DocumentoGestion, deId, porId } from "./modelo";
import { redondear } from "./modelo-lectores";
import { cantidadParte } from "./modelo-partes";
import type { ParteGestion } from "./modelo-tablas";

const NOMBRE_CAMPO = {
  fecha: "fecha",
  par: "partida",
  cant: "cantidad",
  resp: "responsable",
  doc: "sustento",
} as const;
export type CampoAvance = keyof typeof NOMBRE_CAMPO;
export const CAMPOS_AVANCE = Object.keys(NOMBRE_CAMPO) as readonly CampoAvance[];

/** Una fila de Avances, como la guarda la obra. */
export type FilaAvance = { readonly id: string } & { readonly [campo: string]: unknown };

export interface ContenidoAvance {
  fecha: string;
  par: string;
  cant: number;
  resp: string;
  doc: string;
}

export interface DiferenciaAvance {
  campo: CampoAvance;
  nombre: string;
  exportado: string | number;
  actual: string | number;
}

/** La referencia con que el avance de un parte queda en Avances. */
export const referenciaDe = ({ id }: Pick<ParteGestion, "id">): string => `GEST-${id}`;

const texto = (v: unknown): string => (v === undefined || v === null ? "" : String(v));
const partidaDe = ({ actividades }: Pick<DocumentoGestion, "actividades">, { actividad }: ParteGestion) =>
  porId(actividades).get(actividad)?.partida ?? "";

type ConPartes = Pick<DocumentoGestion, "partes" | "actividades">;

/** Lo que el parte lleva a Avances; null si no existe. */
export function exportacionAvance(g: ConPartes, id: string, autor: string) {
  const parte = deId(g.partes, id);
  if (!parte) return null;
  return {
    ref: referenciaDe(parte),
    fecha: texto(parte.fecha),
    par: partidaDe(g, parte),
    cant: cantidadParte(parte),
    estado: "Borrador",
    resp: autor,
    doc: texto(parte.evidencia),
  };
}

export const contenidoAvance = (fila: Readonly<Record<string, unknown>>): ContenidoAvance => ({
  fecha: texto(fila.fecha).slice(0, 10),
  par: texto(fila.par),
  cant: redondear(Number(fila.cant ?? 0)),
  resp: texto(fila.resp),
  doc: texto(fila.doc),
});

export const huellaAvance = (fila: Readonly<Record<string, unknown>>): string =>
  sha256(JSON.stringify(contenidoAvance(fila)));

/** Lo que se envió. De los partes que no lo guardaron se sabe menos, y solo eso se compara. */
export function exportado(parte: ParteGestion, g: ConPartes): Partial<ContenidoAvance> {
  try {
    const guardado: unknown = JSON.parse(parte.avanceDatos ?? "");
    if (esRegistro(guardado)) return contenidoAvance(guardado);
  } catch {
    // Ilegible: vale lo que dice el parte.
  }
  const { fecha, par, cant } = contenidoAvance({ ...parte, par: partidaDe(g, parte), cant: parte.cantidad });
  return { fecha, par, cant };
}

export interface VinculoAvance {
  parte: string;
  avanceId: string;
  /** La fila ya no está en Avances. */
  falta: boolean;
  fila?: FilaAvance;
  estadoAvance: string;
  diferencias: DiferenciaAvance[];
  huellaActual: string;
}

function filaDe({ id, avanceId, referenciaAvance }: ParteGestion, avances: readonly FilaAvance[]) {
  if (avanceId) return porId(avances).get(avanceId);
  const referencia = referenciaDe({ id });
  return (
    porId(avances).get(referencia) ??
    avances.find(({ ref }) => ref === referencia) ??
    (referenciaAvance ? avances.find(({ ref }) => ref === referenciaAvance) : undefined)
  );
}

export function vinculoAvance(
  parte: ParteGestion,
  avances: readonly FilaAvance[],
  g: ConPartes,
): VinculoAvance {
  const fila = filaDe(parte, avances);
  const avanceId = parte.avanceId || fila?.id || "";
  if (!fila) {
    return { parte: parte.id, avanceId, falta: true, estadoAvance: "", diferencias: [], huellaActual: "" };
  }
  const enviado = exportado(parte, g);
  const actual = contenidoAvance(fila);
  return {
    parte: parte.id,
    avanceId,
    falta: false,
    fila,
    estadoAvance: texto(fila.estado),
    diferencias: CAMPOS_AVANCE.filter(c => c in enviado && enviado[c] !== actual[c]).map(campo => ({
      campo,
      nombre: NOMBRE_CAMPO[campo],
      exportado: enviado[campo]!,
      actual: actual[campo],
    })),
    huellaActual: huellaAvance(fila),
  };
}

const legible = (valor: string | number): string =>
  isIsoDate(valor) ? valor.split("-").reverse().join("/") : String(valor || "—");

export const textoDiferencias = (diferencias: readonly DiferenciaAvance[]): string =>
  diferencias.map(d => `${d.nombre}: ${legible(d.exportado)} → ${legible(d.actual)}`).join("; ");

/** Por qué un parte no puede anularse junto con su avance. */
export const MENSAJES_VINCULO = {
  falta:
    "El avance vinculado a este parte ya no existe en Avances. Use «Reconciliar» para volver a crearlo en Borrador o «Desvincular» con motivo; el parte se conserva y no se borró nada.",
  aprobado: (estado: string) =>
    `El avance vinculado está «${estado || "sin estado"}», no en Borrador: no se anula producción aprobada. Use «Corregir producción» para el registro de campo y registre la rectificación económica en Avances, en un período abierto. No se borró nada.`,
  editado: (diferencias: string) =>
    `El avance vinculado se editó después de enviarse (${diferencias}). Revise las diferencias y confirme explícitamente que desea retirarlo; no se borró nada.`,
};
