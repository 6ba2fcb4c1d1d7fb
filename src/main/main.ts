// El arranque del programa, lo que atiende del sistema y cómo termina.
import { existsSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname, extname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { componer } from "./composicion";
import { CLAVES_ACTUALIZACION, EMPAQUETADA } from "./construccion";
import { EXT } from "./db/archivo/carpetas-respaldo";
import { mensajeUsuario } from "./db/filas/mensaje-usuario";
import { cargarSql } from "./db/filas/sqlite";
import type { Adelanto } from "./escritorio/adelanto";
import type { Escritorio, RespuestaPagina } from "./escritorio/contrato";
import { cuadroError } from "./escritorio/cuadros-sistema";
import { iniciarEscritorio } from "./escritorio/escritorio";
import { registrarBasicos } from "./ipc/basicos";
import { registrarGestion } from "./ipc/gestion";
import { registrarSistema } from "./ipc/sistema";
import { AppVantrel } from "./programa/app";
import { abrirRecibida, ventanaDeObra } from "./programa/app-obras";
import { conexionPrincipal } from "./programa/conexion";
import { APP_VERSION, Entorno } from "./programa/entorno";
import { atenderInvocacion } from "./programa/registro";
import { CSP, rutaSegura, type VentanaObra } from "./programa/ventana";
import { quitarPaginasAbandonadas } from "./reportes/pdf";
import { Biblioteca } from "./servicios/biblioteca/biblioteca";
import { quitarFotosAbandonadas } from "./servicios/galeria/qr";

export { cargarSql };

/** Por extensión; lo demás se sirve como bytes sin tipo. */
const TIPOS: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ico": "image/x-icon",
  ".wasm": "application/wasm",
};

/** La primera obra que nombran los argumentos; las rutas relativas cuelgan de la carpeta de quien los dio. */
export const archivoDeArgv = (argumentos: readonly string[], carpeta = process.cwd()): string | undefined =>
  argumentos
    .slice(1)
    .filter(argumento => argumento.toLowerCase().endsWith(EXT))
    .map(argumento => resolve(carpeta, argumento))
    .find(existsSync);

// ——— La página ———

const NO_ENCONTRADO: RespuestaPagina = { estado: 404, cabeceras: {}, cuerpo: "No encontrado" };

/**
 * Each file is read from disk on its first request and its buffer is kept in `leidos` for as long
 * as the program runs, so a page file that changes on disk is not seen until the next start. A
 * wrong host, a path `rutaSegura` does not accept and a failed read all give the same 404.
 */
function servirRenderer(escritorio: Escritorio, dirRenderer: string): void {
  const leidos = new Map<string, Buffer>();
  escritorio.servirPaginas(async direccion => {
    const { host, pathname } = new URL(direccion);
    // The leading slashes go so that the path is relative to `dirRenderer`: "/js/a.js" becomes
    // "js/a.js", and "/" becomes an empty string, which is served as index.html.
    const archivo = rutaSegura(dirRenderer, pathname.replace(/^\/+/, "") || "index.html");
    if (host !== "vantrel" || !archivo) return NO_ENCONTRADO;
    try {
      const cuerpo = leidos.get(archivo) ?? (await readFile(archivo));
      leidos.set(archivo, cuerpo);
      const cabeceras = {
        "content-type": TIPOS[extname(archivo).toLowerCase()] ?? "application/octet-stream",
        "content-security-policy": CSP,
        "x-content-type-options": "nosniff",
      };
      return { estado: 200, cabeceras, cuerpo };
    } catch {
      return NO_ENCONTRADO;
    }
  });
}

// ——— Otro inicio ———

/** Lo que abrirá cada ventana que aún carga: el archivo siguiente va en otra. */
const porAbrir = new WeakMap<VentanaObra, string>();

/**
 * A page that has finished loading gets the file at once. Otherwise the opening waits for
 * "cargada", and meanwhile the window is reserved in `porAbrir`.
 */
function abrirAlCargar(obra: AppVantrel, ventana: VentanaObra, archivo: string): void {
  const abrir = () => abrirRecibida(obra, ventana, archivo);
  if (!ventana.wc.cargando) {
    void abrir();
    return;
  }
  // The window has no session yet, so without this entry `atenderInicio` would take it for a free
  // one and give it a second file.
  porAbrir.set(ventana, archivo);
  // `al` returns the function that removes the listener. It is called first, so a later reload of
  // the page does not open the same file again.
  const terminar = ventana.wc.al("cargada", () => {
    terminar();
    porAbrir.delete(ventana);
    void abrir();
  });
}

/** El programa ya abierto recibe lo que se le pidió a otro. */
function atenderInicio(obra: AppVantrel, archivo: string | undefined): void {
  const ventanas = [...obra.ventanas.values()];
  // A file counts as already attended if a window has it open or is still loading in order to open
  // it. Asking twice for the same file during loading therefore just brings that window forward.
  const suya =
    archivo && (ventanaDeObra(obra, archivo) ?? ventanas.find(ventana => porAbrir.get(ventana) === archivo));
  if (suya) {
    suya.traerAlFrente();
    return;
  }
  // Free means without a session and without a reserved file. With one empty window still loading
  // and two files requested, the first file reserves that window and the second gets a new one.
  const libre = ventanas.find(ventana => !ventana.sesion && !porAbrir.has(ventana));
  // Without a file no window is created: a free one or else the first comes to the front, and if
  // there are none nothing happens.
  const ventana = libre ?? (archivo ? obra.nuevaVentana() : ventanas[0]);
  ventana?.traerAlFrente();
  if (ventana && archivo) abrirAlCargar(obra, ventana, archivo);
}

// ——— Salida ———

function atenderSalida(escritorio: Escritorio, obraActual: () => AppVantrel | undefined): void {
  // `preparando` is true while `prepararSalida` is pending, so that repeated exit requests do not
  // start it again. `saliendo` stays true once the exit is agreed and lets the final `salir`
  // through.
  let preparando = false;
  let saliendo = false;

  /** Un paso que falla queda en el registro y no impide los siguientes. */
  const intentar = async (obra: AppVantrel, paso: () => unknown): Promise<boolean> => {
    try {
      // The `await` has to be inside the `try`: returning the bare promise would let a rejection
      // escape the `catch`.
      return !!(await paso());
    } catch (error) {
      obra.log("error", "Al salir", error);
      return false;
    }
  };

  const preguntarYSalir = async (obra: AppVantrel) => {
    preparando = true;
    // A failure here counts as a refusal, because `intentar` returns false, and the program stays
    // open.
    saliendo = await intentar(obra, () => obra.prepararSalida());
    preparando = false;
    if (!saliendo) return;
    // The works are closed before the library is saved, and the installer comes last, when both
    // have been written or their failure logged.
    await intentar(obra, () => obra.cerrarTodo());
    await intentar(obra, () => obra.servicios.biblioteca.guardarSiHace());
    // When `instalarAlSalir` returns true it has already called `salir` itself. A false, a failure
    // or the absence of the service leaves that call to this line.
    if (!(await intentar(obra, () => obra.actualizaciones?.instalarAlSalir()))) escritorio.salir();
  };

  escritorio.al("antesDeSalir", peticion => {
    const obra = obraActual();
    if (saliendo || !obra) return;
    // The exit is stopped right away because the closing is asynchronous. When it ends, `salir`
    // raises this event again, and then `saliendo` lets it pass.
    peticion.evitar();
    if (!preparando) void preguntarYSalir(obra);
  });
  // Una obra que no se pudo guardar vuelve a abrir su ventana.
  escritorio.al("ventanasCerradas", () => {
    // The windows are counted only after the pending `despedidas` settle, since one of them may
    // have put a window back. Counting earlier would end the program with that window open.
    setImmediate(async () => {
      await Promise.all(obraActual()?.despedidas ?? []);
      if (escritorio.ventanas.length === 0) escritorio.salir();
    });
  });
}

// ——— Arranque ———

interface CarpetasPrograma {
  /** La página ya construida. */
  dirRenderer: string;
  /** Icono y, en `semilla`, las obras y la biblioteca de partida. */
  recursos: string;
}

/**
 * A seed that is absent and one that is not valid JSON give the same result, `undefined`, so
 * neither stops the start.
 */
function leerSemilla(archivo: string): unknown {
  try {
    return JSON.parse(readFileSync(archivo, "utf8"));
  } catch {
    return undefined;
  }
}

export async function iniciar(
  escritorio: Escritorio,
  ent: Entorno,
  { dirRenderer, recursos }: CarpetasPrograma,
  argumentos: readonly string[] = process.argv,
): Promise<AppVantrel> {
  // While this is undefined the program is still starting: files asked for go to `pendientes`, and
  // an exit request is not held back.
  let enMarcha: AppVantrel | undefined;
  const pendientes = [archivoDeArgv(argumentos)];
  const alPedirInicio = (archivo: string | undefined) => {
    if (enMarcha) atenderInicio(enMarcha, archivo);
    else pendientes.push(archivo);
  };
  // These listeners are registered before the first `await`, so a request that arrives while SQL
  // loads is queued instead of lost. Relative paths are resolved against the folder of the other
  // start, not this one's.
  escritorio.al("segundoInicio", otro => alPedirInicio(archivoDeArgv(otro.argumentos, otro.carpeta)));
  escritorio.al("abrirArchivo", alPedirInicio);
  escritorio.al("activar", () => {
    if (escritorio.ventanas.length === 0) enMarcha?.nuevaVentana();
  });
  atenderSalida(escritorio, () => enMarcha);

  ent.log("info", `Inicio Marevia ${APP_VERSION} (${process.platform} ${process.arch})`);
  componer();
  const SQL = await cargarSql();
  servirRenderer(escritorio, dirRenderer);
  const semillas = join(recursos, "semilla");
  const icono = join(recursos, process.platform === "win32" ? "icon.ico" : "icon.png");
  const obra = new AppVantrel(escritorio, ent, SQL, {
    icono: existsSync(icono) ? icono : undefined,
    semillas,
    dirRenderer,
  });
  const conexion = conexionPrincipal({
    prueba: ent.test,
    desarrollo: !ent.empaquetada,
    // Passed as a function so that the configured server is read when it is called and not fixed
    // at startup.
    servidor: () => ent.cfg.servidor,
    enviar: fetch,
  });
  obra.servicios.biblioteca = new Biblioteca(
    SQL,
    ent.rutaBiblioteca,
    ent.cfg.nodeId,
    leerSemilla(join(semillas, "biblioteca.json")),
  );
  registrarBasicos(obra);
  registrarGestion(obra, { fetch: conexion });
  await registrarSistema(obra, { fetch: conexion, recursos, dirRenderer, publicas: CLAVES_ACTUALIZACION });
  // Calls are attended once the groups above are registered and before the first window exists, so
  // its page does not ask for a channel that is still to be added.
  escritorio.atenderInvocaciones(atenderInvocacion);

  const ventana = obra.nuevaVentana();
  // From here to the loop over `pendientes` there is no `await`, so no request from the event loop
  // can slip between the change of route and the emptying of the queue.
  enMarcha = obra;
  ent.quitarRestos();
  quitarPaginasAbandonadas(escritorio.rutas.temporal);
  quitarFotosAbandonadas(escritorio.rutas.temporal);
  for (const { texto, detalle } of obra.servicios.biblioteca.incidencias) {
    ent.log("warn", texto, detalle);
    obra.aviso(ventana, "aviso", texto, detalle);
  }
  // The first file takes the window just created, if it is still free, and each different one
  // after it gets its own. The entry from this start's own arguments can be undefined, hence the
  // check.
  for (const archivo of pendientes) if (archivo) atenderInicio(obra, archivo);
  return obra;
}

export async function arrancar(carpetaUsuario: string, adelanto: Promise<Adelanto | null>): Promise<void> {
  // `ent` and `obra` are filled in as the start advances, and the handlers below read them at the
  // moment of the error: `ent` decides whether there is a log to write to, and `obra` whether the
  // start had finished.
  let ent: Entorno | undefined;
  let obra: AppVantrel | undefined;
  const anotar = (texto: string, error: unknown) => {
    if (ent) ent.log("error", texto, error);
    else console.error(`${texto}:`, error);
  };
  // Before `iniciar` returns, an uncaught exception ends the process with code 1. Afterwards it is
  // only logged and the program goes on, so that open works are not cut off.
  process.on("uncaughtException", async error => {
    anotar("Excepción no controlada en main", error);
    if (obra) return;
    // The box is awaited, so the process does not exit until it is dismissed. A test run skips it
    // because nobody would be there to close it.
    if (process.env.VANTREL_TEST !== "1") {
      await cuadroError("Marevia", `Error inesperado al iniciar: ${error.message}`);
    }
    process.exit(1);
  });
  process.on("unhandledRejection", razon => anotar("Promesa rechazada no controlada en main", razon));

  const dirMain = dirname(fileURLToPath(import.meta.url));
  const construido = resolve(dirMain, "..");
  try {
    const puente = readFileSync(join(construido, "enlace/enlace.js"), "utf8");
    const escritorio = await iniciarEscritorio({ carpetaUsuario, puente }, adelanto);
    if (!escritorio) return;
    const recursos = join(construido, "recursos");
    const { usuario: userData, documentos } = escritorio.rutas;
    ent = new Entorno({ userData, documentos, recursos, empaquetada: EMPAQUETADA });
    obra = await iniciar(escritorio, ent, { dirRenderer: join(construido, "interfaz"), recursos });
  } catch (error) {
    // Lo que ya se explica en una frase no necesita su traza.
    if (!(error instanceof ErrorUsuario)) anotar("No se pudo iniciar", error);
    const { message } = error as Error;
    // If the translated reason equals the raw message, the box shows it alone. The advice about
    // the data folder is added only when `mensajeUsuario` gave another text.
    const motivo = mensajeUsuario(error, message);
    // Lo único que el arranque escribe está en esa carpeta.
    const consejo =
      motivo === message
        ? ""
        : ` Revise la carpeta de datos de Marevia: ${carpetaUsuario}. Sus obras no cambiaron.`;
    await cuadroError("Marevia", `No se pudo iniciar: ${motivo}${consejo}`);
    process.exit(1);
  }
}
