// Los informes que redactó el asistente, guardados en la obra.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { Fila } from "@marevia/shared/catalogo";
import { leerSecciones } from "@marevia/shared/nube/ia";
import type { InformeIa } from "@marevia/shared/programa/ia";
import { ahoraLocalIso as ahoraLocal } from "@marevia/shared/texto/hora-local";
import { identidadDeApp } from "@marevia/shared/texto/membrete";
import { autorDe } from "../db/edicion/permisos";
import type { ObraSesion } from "../db/sesion";
import type { AppVantrel } from "../programa/app";
import type { ObraDeVentana } from "../programa/guardas";
import { informeIa } from "../reportes/informes/ejecucion/informe-ia";
import { htmlAPdf } from "../reportes/pdf";
import { escribirSalida, rutaSalida } from "../reportes/salida";
import { proyectoDe } from "../servicios/filas";
import type { InformeComprobado } from "./informes";

/**
 * Null or unreadable content gives an empty report instead of an error, so the row still opens
 * with its title and date. Null becomes "", which JSON.parse rejects, and so takes the same path
 * as damaged text.
 */
function leerContenido(contenido: string | null): InformeComprobado {
  try {
    const { secciones, observaciones, verificadas } = JSON.parse(contenido ?? "");
    return { secciones: leerSecciones(secciones), observaciones, verificadas };
  } catch {
    return { secciones: [], observaciones: [], verificadas: 0 };
  }
}

const informeDe = ({ id, titulo, per, fecha, usuario, contenido }: Fila<"informe_ia">): InformeIa => ({
  id,
  titulo: titulo ?? "",
  per,
  fecha: fecha ?? "",
  usuario: usuario ?? "",
  ...leerContenido(contenido),
});

/**
 * Lists the reports without parsing contenido, which abrirInforme reads when one is opened. Dates
 * are compared as text, newest first, which needs them all in the same year-first format; a
 * missing date becomes "" and sinks to the end.
 */
export const listarInformes = ({ db }: ObraSesion): Omit<InformeIa, keyof InformeComprobado>[] =>
  db
    .listado("informe_ia")
    .map(({ id, titulo, per, fecha, usuario }) => ({
      id,
      titulo: titulo ?? "",
      per,
      fecha: fecha ?? "",
      usuario: usuario ?? "",
    }))
    .sort((a, b) => (a.fecha < b.fecha ? 1 : -1));

/**
 * The id arrives unchecked: anything but a string gets the same message as a report that was
 * deleted.
 */
export function abrirInforme({ db }: ObraSesion, id: unknown): InformeIa {
  const fila = typeof id === "string" ? db.obtener("informe_ia", id) : null;
  if (!fila) throw new ErrorUsuario("Ese informe ya no está en la obra.");
  return informeDe(fila as unknown as Fila<"informe_ia">);
}

export function guardarInforme(
  sesion: ObraSesion,
  { tipo, titulo, per }: { tipo: string; titulo: string; per: number },
  informe: InformeComprobado,
): InformeIa {
  // The author comes from the session's database, not from the caller. contenido must keep the
  // shape that leerContenido unpacks.
  const fila = {
    per,
    tipo,
    titulo,
    fecha: ahoraLocal(sesion.db.now()),
    usuario: autorDe(sesion.db).usuario,
    contenido: JSON.stringify(informe),
  };
  // One row goes in, so ids[0] is its id. Reading it back returns the report as stored, with the
  // same defaults as any later opening.
  const { ids } = sesion.guardarFilas("informe_ia", [fila], "Informe del asistente");
  return abrirInforme(sesion, ids[0]);
}

/** Nulo si el usuario cancela. */
export async function exportarInforme(
  app: AppVantrel,
  dirRenderer: string,
  { v, s }: ObraDeVentana,
  { id, ruta: pedida }: Readonly<Record<string, unknown>>,
): Promise<{ ruta: string } | null> {
  // Opening the report first makes a missing one fail before any output path is requested.
  const { titulo, per, secciones, observaciones } = abrirInforme(s, id);
  const identidad = identidadDeApp(app, proyectoDe(s));
  // The doubts found when the report was written are passed to the body along with its sections.
  const documento = {
    ...identidad,
    titulo,
    subtitulo: `Período ${per}`,
    obra: s.nombre,
    horizontal: false,
    cuerpo: informeIa(secciones, observaciones, identidad),
  };
  // The path is settled before the PDF is rendered, so cancelling costs no rendering and writes
  // nothing.
  const ruta = await rutaSalida(app, v, `${s.nombre} - ${titulo} (período ${per})`, "pdf", pedida);
  if (!ruta) return null;
  await escribirSalida(ruta, await htmlAPdf(app.escritorio, documento, dirRenderer));
  return { ruta };
}
