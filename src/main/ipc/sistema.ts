// La biblioteca, los índices de precios y la ayuda; y el registro de todas las demás áreas.

import { registrarActualizaciones } from "../nube/actualizaciones";
import { registrarDiagnostico } from "../nube/diagnostico";
import type { AppVantrel } from "../programa/app";
import { exigirMismaObra, exigirRol, type ObraDeVentana, obraDe } from "../programa/guardas";
import { manejarGrupo } from "../programa/registro";
import { imprimirGuia } from "../reportes/guia";
import { completarIndices } from "../servicios/indices/indices";
import { enlazarBaseIu } from "../servicios/indices/indices-enlace";
import { cargarBoletinesOficialesEnBiblioteca } from "../servicios/indices/iu-boletines-inei";
import { registrarGaleria } from "./galeria";
import { registrarIa } from "./ia";
import { registrarImportar } from "./importar";
import { importarCatalogo, importarFactoresInei, importarValoresIu } from "./importar-archivos";
import { registrarInformeResidente } from "./informe-residente";
import { registrarNormativa } from "./normativa";
import { registrarNube } from "./nube";
import type { OpcionesSistema } from "./opciones";
import { registrarPlanos } from "./planos";
import { registrarReportes } from "./reportes";

/**
 * Registers this file's own channels first and then calls the registration of the other areas. It
 * is asynchronous because of the cloud, so the caller must await it before counting on all of
 * them.
 */
export async function registrarSistema(app: AppVantrel, opciones: OpcionesSistema): Promise<void> {
  const { biblioteca } = app.servicios;

  manejarGrupo(app, {
    "bib:resumen": () => biblioteca.resumen(),
    "bib:buscar": (_, { texto, limite }) =>
      biblioteca.buscar(String(texto ?? ""), typeof limite === "number" ? limite : 30),
    "bib:insertarPartida": (remitente, datos) => {
      const { v, s } = app.sesionDe(remitente);
      // Inserting changes the open work, so it needs the role for "partidas". Saving to the
      // library, further down, passes the session on with no role check here.
      exigirRol(v, "partidas");
      return biblioteca.insertarPartida(s, datos);
    },
    "bib:guardarPartida": (remitente, datos) => biblioteca.guardarPartida(app.sesionDe(remitente).s, datos),
    "bib:guardarObra": (remitente, datos) => biblioteca.guardarObra(app.sesionDe(remitente).s, datos),
    "bib:importarArchivo": (remitente, datos) => importarCatalogo(app, app.ventanaDe(remitente), datos),

    "iu:importarArchivo": (remitente, datos) => importarValoresIu(app, app.ventanaDe(remitente), datos),
    "inei:importarArchivo": (remitente, datos) => importarFactoresInei(app, remitente, datos),
    "iu:enlazarBase": remitente => {
      const { v, s } = app.sesionDe(remitente);
      exigirRol(v, "reajuste_monomio");
      return enlazarBaseIu(s, biblioteca);
    },
    "iu:cargarBoletinesInei": remitente => {
      // The bulletins go into the library, not into the work, but the sender still needs an open
      // session whose role covers "reajuste_monomio".
      exigirRol(app.sesionDe(remitente).v, "reajuste_monomio");
      return cargarBoletinesOficialesEnBiblioteca(biblioteca);
    },
    "iu:completarIndices": async (remitente, { aCuenta, desdeNube }) => {
      const obra = obraDe(app, remitente);
      const { v, s, motor } = obra;
      exigirRol(v, "reajuste_indice");
      // Only a literal false skips the cloud; leaving the option out tries the download. The role
      // is checked before this, so a refused request never reaches the network.
      const nube = desdeNube === false ? null : await descargarIndices(app, obra);
      // The download may take long enough for the window to change work, and completing the
      // indices then would act on the one left behind.
      exigirMismaObra(obra);
      // The engine's result is requested here, after the download, so the calculation isn't one
      // taken before the wait.
      const completados = completarIndices(s, motor.resultado(), biblioteca, {
        aCuenta: aCuenta === true,
        hoy: motor.hoyIso(),
      });
      // nube is null when the cloud was skipped, absent or failed, so the page cannot tell those
      // cases apart; the warning in the log marks a failure.
      return { ...completados, nube };
    },

    "ayuda:pdf": (remitente, { pantalla }) =>
      imprimirGuia(app, app.ventanaDe(remitente), pantalla, opciones.dirRenderer),
    "ayuda:abrir": (_, { tema }) => ({ tema: tema || "inicio" }),
  });

  registrarGaleria(app, opciones);
  registrarImportar(app);
  registrarPlanos(app);
  registrarReportes(app, opciones);
  // The areas below are not registered until this finishes, and a rejection here would leave them
  // without channels.
  await registrarNube(app, opciones);
  registrarActualizaciones(app, opciones);
  registrarIa(app, opciones);
  registrarDiagnostico(app);
  registrarInformeResidente(app, opciones);
  registrarNormativa(app);
}

/** Sin la nube, la biblioteca completa los índices con lo que ya tiene. */
async function descargarIndices({ nube, ent }: AppVantrel, { s }: ObraDeVentana) {
  try {
    // The await inside the try is needed: returning the bare promise would let a rejection escape
    // the catch. ?? null covers an app without a cloud.
    return (await nube?.descargarIndices(s)) ?? null;
  } catch (error) {
    // Logged as a warning and not rethrown, because the library can still complete the indices
    // with what it holds.
    ent.log("warn", "IU desde la nube", error);
    return null;
  }
}
