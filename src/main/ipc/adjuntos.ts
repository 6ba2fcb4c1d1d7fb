// Los sustentos de cada fila.

import { basename } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { admiteSustentos } from "@marevia/shared/catalogo";
import { EXT } from "../db/archivo/carpetas-respaldo";
import type { AppVantrel } from "../programa/app";
import { conObra, exigirMismaObra } from "../programa/guardas";
import { manejarGrupo } from "../programa/registro";
import { abrirAdjunto, agregarAdjunto, quitarAdjunto } from "../servicios/adjuntos";
import { abrirFuera, elegirArchivo, seAbre } from "./archivos";

/**
 * Listing looks rows up by ref_id alone and then filters by ref_tbl, because rows of two tables
 * can share an id. The file contents are left out of that read.
 */
export function registrarAdjuntos(app: AppVantrel): void {
  manejarGrupo(app, {
    "adj:listar": (remitente, { ref_tbl, ref_id }) =>
      app
        .sesionDe(remitente)
        .s.db.listarDonde("adjuntos", "ref_id", String(ref_id), { sinBlob: true })
        .filter(adjunto => adjunto.ref_tbl === ref_tbl)
        .map(({ id, nombre, mime, sha256 }) => ({
          id,
          nombre,
          mime,
          sha256,
          fotoInforme: ref_tbl === "informe_foto",
        })),

    "adj:agregar": async (remitente, datos) => {
      const obra = conObra(app, remitente, "adjuntos");
      const [tabla, id] = [String(datos.ref_tbl), String(datos.ref_id)];
      if (!admiteSustentos(tabla)) throw new ErrorUsuario("Esta tabla no admite sustentos.");
      // Kept as a closure because the same check runs before the dialog, after it, and again
      // wherever agregarAdjunto calls it.
      const comprobar = () => {
        exigirMismaObra(obra);
        if (!obra.s.db.obtener(tabla, id)) {
          throw new ErrorUsuario("Guarde la fila antes de adjuntar su sustento.");
        }
      };
      comprobar();
      const ruta =
        app.rutaDelRenderer(datos.ruta) ??
        (await elegirArchivo(app, obra.v, { titulo: "Adjuntar sustento" }));
      // Cancelling the dialog is a normal outcome: the caller gets null, not an error.
      if (!ruta) return null;
      // The dialog may stay open for a long time, and meanwhile the row can be deleted or the
      // window can move to another obra.
      comprobar();
      return agregarAdjunto(obra.s, tabla, id, ruta, { codec: app.escritorio.imagen, comprobar });
    },

    "adj:abrir": async (remitente, { id }) => {
      const ruta = abrirAdjunto(app.sesionDe(remitente).s, String(id), app.escritorio.rutas.temporal);
      // EXT is in the list seAbre accepts, so an attached obra file has to be excluded here; it is
      // shown in its folder instead.
      const abierto = seAbre(ruta) && !ruta.toLowerCase().endsWith(EXT);
      if (!app.aceptaRutasDelRenderer) await abrirFuera(app, ruta, abierto);
      return { ruta, nombre: basename(ruta), abierto };
    },

    "adj:borrar": (remitente, { id }) => quitarAdjunto(conObra(app, remitente, "adjuntos").s, String(id)),
  });
}
