// Los datos con que el asistente redacta un informe, y la comprobación de lo que redactó.
import { numero } from "@marevia/shared/base/leer";
import type { RespuestaTurno, SeccionInformeIa } from "@marevia/shared/nube/ia";
import { leerSecciones } from "@marevia/shared/nube/ia";
import type { ObraSesion } from "../db/sesion";
import { contexto } from "../puente/informe-residente/contexto";
import type { PuenteMotor } from "../puente/puente";
import { comprobador } from "./cifras";
import { legible } from "./paginas";

const MAX_PARTIDAS = 500;

const legibles = (filas: readonly unknown[]): unknown[] => filas.map(legible);

/** Un período de la obra, con ese período como corte. */
export function datosInforme(sesion: ObraSesion, motor: PuenteMotor, per: number, hoy: string) {
  const { r, proyecto, periodo, bitacora } = contexto(sesion, motor, per, hoy);
  const { resumen, totales, titulo, fechas, lineas } = r.valorizacion;
  const { izquierda, derecha, lectura } = r.informe;
  // Lines with no quantity in the period are left out. The rest are sorted by absolute size, so
  // -80 comes before 50 and the cut at MAX_PARTIDAS drops the smallest movements.
  const valorizadas = lineas
    .filter(({ m_act }) => (numero(m_act) ?? 0) !== 0)
    .sort((a, b) => Math.abs(Number(b.m_act)) - Math.abs(Number(a.m_act)));
  // The calendar is cut by position: with per = 3 it keeps the first three entries, which relies
  // on one entry per period, in order.
  return {
    obra: legible({ ...proyecto, ppto_firmas: null }),
    periodo: legible({ per, ini: periodo?.ini, fin: periodo?.fin, mes: periodo?.mes }),
    resumen: legible({ ...izquierda, ...derecha, lectura }),
    valorizacion: legible({ titulo, fechas, resumen, totales }),
    calendario: legibles(r.calendario.slice(0, per)),
    partidas: legibles(valorizadas.slice(0, MAX_PARTIDAS)),
    modificaciones: legibles(sesion.db.listado("modificaciones")),
    adelantos: legibles(sesion.db.listado("adelantos")),
    bitacora: legibles(bitacora),
    revision: legible({
      mensaje: r.revision.mensaje,
      observaciones: r.revision.checks.filter(({ estado }) => estado !== "OK"),
    }),
  };
}

/** Un modelo que no da las secciones aparte las escribe como JSON, o como texto seguido. */
export function seccionesDe({ informe, texto }: RespuestaTurno, titulo: string): readonly SeccionInformeIa[] {
  if (informe) return informe;
  // Text that is not JSON makes JSON.parse throw and is split at blank lines, all under titulo:
  // "A", a blank line and "B" give two paragraphs.
  try {
    return leerSecciones(JSON.parse(texto)?.secciones);
  } catch {
    return [{ titulo, parrafos: texto.split(/\n{2,}/) }];
  }
}

/**
 * guardarInforme stores this object as JSON and leerContenido reads it back by field name, so
 * renaming a field would affect reports already saved.
 */
export interface InformeComprobado {
  secciones: SeccionInformeIa[];
  observaciones: string[];
  verificadas: number;
}

/**
 * One comprobador serves all the sections, so the data is gathered once. Doubts and counts
 * accumulate across titles and paragraphs.
 */
export function procesarInforme(secciones: readonly SeccionInformeIa[], datos: unknown): InformeComprobado {
  const comprobar = comprobador(datos);
  const observaciones: string[] = [];
  let verificadas = 0;
  // The title is bound first so that each doubt says where it was found, as in "17 (Avance)".
  const revisar = (titulo: string) => (escrito: string) => {
    const { texto, dudas, verificadas: suyas } = comprobar(escrito);
    observaciones.push(...dudas.map(duda => `${duda} (${titulo})`));
    verificadas += suyas;
    return texto;
  };
  // Each title is checked before its paragraphs, which keeps the doubts in reading order.
  // Paragraph doubts carry the title as received, without added marks.
  const revisadas = secciones.map(({ titulo, parrafos }) => ({
    titulo: revisar("título")(titulo),
    parrafos: parrafos.map(revisar(titulo)),
  }));
  return { secciones: revisadas, observaciones, verificadas };
}
