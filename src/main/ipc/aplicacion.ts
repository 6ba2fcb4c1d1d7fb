// El programa: sus datos, sus preferencias y los archivos que abre fuera.
import { existsSync } from "node:fs";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { AppVantrel } from "../programa/app";
import { APP_VERSION } from "../programa/entorno";
import { manejarGrupo } from "../programa/registro";
import { abrirFuera, seAbre } from "./archivos";
import { cambiarLogo } from "./logo";

/**
 * Null and undefined become an empty string, and any other value is converted before cutting, so
 * the page may send any type.
 */
const recortado = (valor: unknown, largo: number): string => String(valor ?? "").slice(0, largo);

export function registrarAplicacion(app: AppVantrel): void {
  const { ent, escritorio } = app;

  manejarGrupo(app, {
    "app:info": () => ({
      version: APP_VERSION,
      plataforma: process.platform,
      arch: process.arch,
      navegador: escritorio.version,
      userData: ent.userData,
      carpetaObras: ent.carpetaObras,
      test: ent.test,
      empaquetada: ent.empaquetada,
    }),

    "app:settings:get": () => ({ ...ent.cfg }),

    "app:settings:set": async (_, cambios) => {
      try {
        return { ...(await ent.configDesdeRenderer(cambios)) };
      } catch (error) {
        // Only errors meant for the user get the "config" code; anything else goes up unchanged.
        if (error instanceof ErrorUsuario) throw new ErrorUsuario(error.message, "config");
        throw error;
      }
    },

    "app:empresaLogo": (remitente, datos) => cambiarLogo(app, app.ventanaDe(remitente), datos),

    "app:mostrarArchivo": async (_, { ruta }) => {
      // A path that is not accepted, or no longer exists, is skipped silently and the reply is
      // still true.
      const propia = typeof ruta === "string" && (app.aceptaRutasDelRenderer || app.rutaDeLaApp(ruta));
      if (propia && existsSync(ruta)) await abrirFuera(app, ruta, false);
      return true;
    },

    "app:abrirExterno": async (_, { url, ruta }) => {
      // When both arrive, url wins and ruta is not looked at.
      if (url) {
        if (!String(url).startsWith("https://")) throw new ErrorUsuario("Solo se abren direcciones https.");
        // Not awaited: the reply does not wait for the browser, and a failure only reaches the
        // log.
        escritorio.sistema.abrirEnlace(String(url)).catch(error => app.log("warn", "Abrir enlace", error));
        return true;
      }
      // The type check goes first because the other two need a string. All three failures give the
      // same message, so the page cannot tell a missing file from a foreign one.
      if (typeof ruta !== "string" || !existsSync(ruta) || !app.rutaDeLaApp(ruta)) {
        throw new ErrorUsuario("Ese archivo no se puede abrir desde Marevia.", "ruta");
      }
      // Types outside the seAbre list are shown in their folder and not run.
      await abrirFuera(app, ruta, seAbre(ruta));
      return true;
    },

    "app:registrarError": (_, { pantalla, mensaje, pila }) => {
      const texto = `Error de pantalla ${recortado(pantalla, 60)}: ${recortado(mensaje, 500)}`;
      // The stack has its own, larger limit, so a long message does not use up its space.
      app.log("error", texto, { pila: recortado(pila, 6000) });
      return true;
    },
  });
}
