// Los canales de la biblioteca de normas.

import { readFile } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro, soloTexto } from "@marevia/shared/base/leer";
import type { NubeClient } from "@marevia/shared/nube/cliente";
import type { CanalInvoke, NombreEvento } from "@marevia/shared/programa/ipc";
import { ahoraLocalIso } from "@marevia/shared/texto/hora-local";
import { sha256 as huellaDe } from "../db/archivo/archivos";
import type { AppVantrel } from "../programa/app";
import { type Datos, manejarGrupo } from "../programa/registro";
import type { VentanaObra } from "../programa/ventana";
import { escribirSalida, rutaSalida } from "../reportes/salida";
import { leerLimitado } from "../servicios/leer-limitado";
import { type CambiosNormas, type NormaPublicada, ServicioNormativa } from "../servicios/normativa/normas";
import { abrirFuera, elegirArchivo, recordarCarpeta } from "./archivos";

/**
 * Applies to a PDF picked from disk; leerLimitado receives it together with the advice to show
 * when the file is too big.
 */
const MAX_MB = 100;

/**
 * Built anew for each call: v is the window that asked, normas the one service that every call
 * shares, and datos what the page sent.
 */
interface Pedido {
  app: AppVantrel;
  v: VentanaObra;
  normas: ServicioNormativa;
  datos: Datos;
}

/**
 * The library is common to the whole program, so the notice also goes to the window that made the
 * change. It takes only app because the timer has no window to offer.
 */
const avisarATodas = ({ app }: Pick<Pedido, "app">, evento: NombreEvento, datos: object) => {
  for (const ventana of app.ventanas.values()) ventana.enviar(evento, datos);
};

// ——— El servidor de la empresa ———

const PRIMERA_MS = 20_000;
/**
 * 6 × 3,600,000 = 21,600,000 ms, that is, six hours.
 */
const CADA_MS = 6 * 3_600_000;
const RUTA = "/api/v1/normas";

/**
 * Throws when there is no connection, with a message that leads the user to the other way of
 * adding a norm, importing its PDF.
 */
function servidorDe({ nube }: AppVantrel): NubeClient {
  if (!nube?.conectado) throw new ErrorUsuario("Agregue la norma desde un archivo PDF.");
  return nube.cliente();
}

const esPublicada = (norma: unknown): norma is NormaPublicada =>
  esRegistro(norma) && [norma.id, norma.titulo, norma.sha256].every(campo => soloTexto(campo) !== "");

/**
 * Serves both the channel and the timer, hence the narrow parameter. A reply without a list throws
 * before publicar, so it leaves the library as it was.
 */
async function actualizar(pedido: Pick<Pedido, "app" | "normas">): Promise<CambiosNormas> {
  const { normas } = await servidorDe(pedido.app).get(RUTA);
  if (!Array.isArray(normas)) throw new ErrorUsuario("El servidor no dio su lista de normas.");
  // A malformed entry is dropped without losing the rest of the list. Rebuilding each object keeps
  // other server fields out of the service.
  const publicadas = normas.filter(esPublicada).map(({ id, titulo, sha256 }) => ({ id, titulo, sha256 }));
  const cambios = await pedido.normas.publicar(publicadas);
  // Each value of cambios is a list of ids. When all are empty nothing is sent, so a periodic
  // check without news does not disturb the windows.
  if (Object.values(cambios).some(ids => ids.length > 0)) avisarATodas(pedido, "norma:actualizada", cambios);
  return cambios;
}

async function descargar(pedido: Pedido) {
  const { app, normas, datos } = pedido;
  const servidor = servidorDe(app);
  // The id and the expected hash come from the published entry, not from the page. The id is then
  // encoded to stay a single path segment: "a/b" travels as "a%2Fb".
  const { id, titulo, sha256 } = normas.publicada(datos.id);
  const { pdf } = await servidor.get(`${RUTA}/${encodeURIComponent(id)}`);
  // The type is checked first because the hash needs bytes. Throwing here, before agregar, is what
  // makes the message's promise of an unchanged library true.
  if (!(pdf instanceof Uint8Array) || huellaDe(pdf) !== sha256) {
    throw new ErrorUsuario("La norma llegó incompleta. Su biblioteca no cambió; descárguela de nuevo.");
  }
  const norma = await normas.agregar(pdf, titulo, id);
  avisarATodas(pedido, "norma:actualizada", { descargado: id });
  return norma;
}

function programar(app: AppVantrel, normas: ServicioNormativa): void {
  const buscar = () => {
    // Without this check servidorDe would throw on each round, and a user without a connection
    // would get a warning in the log every six hours.
    if (!app.nube?.conectado) return;
    actualizar({ app, normas }).catch(error => app.log("warn", "Normas del servidor", error));
  };
  // A missing variable gives NaN and "0" gives 0; both fall back to 20,000 ms. With unref, a
  // waiting timer does not keep the process alive.
  setTimeout(buscar, Number(app.ent.envPrueba("VANTREL_NORMATIVA_PRIMERA_MS")) || PRIMERA_MS).unref();
  setInterval(buscar, CADA_MS).unref();
}

/**
 * satisfies checks the channel names yet keeps each handler's own return type, from which
 * RespuestasNormativa is derived.
 */
const CANALES = {
  "norma:catalogo": ({ normas }: Pedido) => normas.catalogo(),
  "norma:buscar": ({ normas, datos }: Pedido) => normas.buscar(soloTexto(datos.texto)),
  "norma:leer": ({ normas, datos }: Pedido) => normas.leer(datos.id, datos.pagina),
  "norma:importarPaquete": async (pedido: Pedido) => {
    const { app, v, normas, datos } = pedido;
    const ruta = await elegirArchivo(app, v, {
      titulo: "Agregar el PDF de una norma",
      filtro: ["PDF", "pdf"],
    });
    if (!ruta) return null;
    recordarCarpeta(app, ruta);
    const bytes = await leerLimitado(ruta, MAX_MB, "busque una copia más liviana de la norma.");
    // The file name without its last extension becomes the title: "/docs/E.060.pdf" gives "E.060".
    const norma = await normas.agregar(bytes, basename(ruta, extname(ruta)), datos.id);
    avisarATodas(pedido, "norma:actualizada", { descargado: norma.id });
    return norma;
  },
  "norma:abrir": async ({ app, normas, datos }: Pedido) => {
    await abrirFuera(app, normas.rutaPdf(datos.id), true);
    return { abierto: true };
  },
  "norma:pdf": async ({ app, v, normas, datos }: Pedido) => {
    // Read before asking for a destination, so a missing PDF fails without first making the user
    // choose where to save it.
    const bytes = await readFile(normas.rutaPdf(datos.id));
    const ruta = await rutaSalida(app, v, normas.norma(datos.id).titulo, "pdf", datos.ruta);
    if (!ruta) return null;
    await escribirSalida(ruta, bytes);
    return { ruta };
  },
  "norma:apuntes": ({ normas, datos }: Pedido) => normas.apuntes(datos.norma),
  "norma:guardarApunte": async (pedido: Pedido) => {
    const apunte = await pedido.normas.guardarApunte(pedido.datos, ahoraLocalIso());
    avisarATodas(pedido, "norma:apuntesCambiaron", {});
    return apunte;
  },
  "norma:borrarApunte": async (pedido: Pedido) => {
    await pedido.normas.borrarApunte(pedido.datos.id);
    avisarATodas(pedido, "norma:apuntesCambiaron", {});
    return { ok: true };
  },
  "norma:marcar": async (pedido: Pedido) => {
    // Only a literal true withdraws the norm; a missing value or the text "true" counts as false.
    await pedido.normas.marcar(pedido.datos.id, pedido.datos.retirada === true);
    avisarATodas(pedido, "norma:actualizada", {});
    return { ok: true };
  },
  "norma:actualizar": actualizar,
  "norma:descargar": descargar,
} satisfies Partial<Record<CanalInvoke, (pedido: Pedido) => unknown>>;

export type RespuestasNormativa = {
  readonly [C in keyof typeof CANALES]: Awaited<ReturnType<(typeof CANALES)[C]>>;
};

export function registrarNormativa(app: AppVantrel): void {
  // A single instance for the timer and the channels, so both work on the same library.
  const normas = new ServicioNormativa(join(app.ent.userData, "normativa"));
  programar(app, normas);
  manejarGrupo(
    app,
    Object.fromEntries(
      Object.entries(CANALES).map(([canal, atender]) => [
        canal,
        (remitente, datos) => atender({ app, v: app.ventanaDe(remitente), normas, datos }),
      ]),
    ),
  );
}
