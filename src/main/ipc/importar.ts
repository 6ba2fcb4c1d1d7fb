// Los presupuestos que llegan en libros de otros programas y de la edición anterior.
import { readFile, stat } from "node:fs/promises";
import { basename, extname } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { numero, soloTexto } from "@marevia/shared/base/leer";
import { esPartida } from "@marevia/shared/metrados/metrados-planilla";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import type { CanalInvoke, EstadoObra } from "@marevia/shared/programa/ipc";
import { hoyIso } from "@marevia/shared/texto/hora-local";
import { mensajeUsuario } from "../db/filas/mensaje-usuario";
import { ObraSesion } from "../db/sesion";
import type { Invocacion } from "../escritorio/contrato";
import type { AppVantrel } from "../programa/app";
import { cerrarSinGuardar } from "../programa/app-obras";
import { editable, exigirMismaObra } from "../programa/guardas";
import { type Datos, type Manejador, manejarGrupo } from "../programa/registro";
import type { VentanaObra } from "../programa/ventana";
import { calcularDeAPocos } from "../puente/de-a-pocos";
import { proyectoDe } from "../servicios/filas";
import { sinPisarLaBiblioteca } from "../servicios/importar/biblioteca-s10";
import { importarLibro050 } from "../servicios/importar/importacion";
import { aplicarS10EnSesion, conGastosDetallados } from "../servicios/importar/importar-s10";
import type { LecturaS10 } from "../servicios/importar/s10-hojas";
import { subpresupuestoNuevo } from "../servicios/importar/s10-subpresupuesto";
import { elegirArchivo, recordarCarpeta } from "./archivos";
import { guardarPrevia, previaConfirmada, usarPrevia } from "./previas-s10";

/**
 * An inclusive limit, 62,914,560 bytes. The message in previaS10 states the figure in words, so
 * both must change together.
 */
const MAX_BYTES = 60 * 1024 * 1024;
const TARDA_MS = 500;

/**
 * The functions are declared further down and hoisted, so they can be listed here.
 * RespuestasImportar takes its types from this table, and a new channel needs no other entry in
 * this module.
 */
const IMPORTADORES = {
  "s10:previa": previaS10,
  "s10:importarNueva": importarS10Nueva,
  "s10:importarEnObra": importarS10EnObra,
  "obra:importar050": importar050,
} satisfies Partial<Record<CanalInvoke, Importador>>;
export type RespuestasImportar = {
  readonly [C in keyof typeof IMPORTADORES]: Awaited<ReturnType<(typeof IMPORTADORES)[C]>>;
};
type Importador = (app: AppVantrel, remitente: Invocacion, datos: Datos) => unknown;

export function registrarImportar(app: AppVantrel): void {
  // Adapts an importer to the registry, which calls handlers without the app: the app is fixed
  // here, and sender and data arrive with each call.
  const conApp = ([canal, importar]: [string, Importador]): [string, Manejador] => [
    canal,
    (remitente, datos) => importar(app, remitente, datos),
  ];
  manejarGrupo(app, Object.fromEntries(Object.entries(IMPORTADORES).map(conApp)));
}

/** Un libro grande tarda varios segundos: que no parezca que el programa no hizo caso. */
async function leyendo<T>(app: AppVantrel, ventana: VentanaObra, ruta: string, leer: Promise<T>): Promise<T> {
  const avisar = () => app.aviso(ventana, "info", `Leyendo ${basename(ruta)}…`);
  // The notice appears only if the reading is still going after half a second; a quick one shows
  // nothing.
  const reloj = setTimeout(avisar, TARDA_MS);
  try {
    // The await is needed: returning the bare promise would run the finally at once and cancel the
    // notice before it could appear. It also clears the timer when the reading fails.
    return await leer;
  } finally {
    clearTimeout(reloj);
  }
}

async function exigirTamano(ruta: string, mensaje: string): Promise<void> {
  // Asks the disk for the size before any content is loaded into memory.
  if ((await stat(ruta)).size > MAX_BYTES) throw new ErrorUsuario(mensaje);
}

// ——— S10 ———

async function previaS10(app: AppVantrel, remitente: Invocacion, datos: Datos) {
  const ventana = app.ventanaDe(remitente);
  let ruta = app.rutaDelRenderer(datos.ruta);
  if (!ruta) {
    ruta = await elegirArchivo(app, ventana, {
      titulo: "Importar presupuesto exportado de S10",
      filtro: ["Presupuesto Excel S10", "xlsx", "xlsm", "xls"],
    });
    if (!ruta) return null;
    recordarCarpeta(app, ruta);
  }
  await exigirTamano(ruta, "El archivo Excel supera el tamaño máximo permitido (60 MB).");
  // The reading starts when guardarPrevia is called, and leyendo only watches it. The token is
  // tied to this window and is what the import channels ask for later.
  const { token, datos: leido } = await leyendo(app, ventana, ruta, guardarPrevia(ventana, ruta));
  // Besides the preview itself, the page gets what it needs to offer choices: what the open obra
  // already holds and whether the book brings a new subpresupuesto.
  return {
    token,
    previa: leido.previa,
    gastosDeObra: gastosDetallados(ventana),
    presupuestoDeObra: presupuestoActual(ventana),
    subpresupuestoNuevo:
      ventana.sesion && subpresupuestoNuevo(ventana.sesion, leido.previa.encabezado.subpresupuesto),
  };
}

/** Lo que la importación reemplazaría o a lo que se sumaría; null si la obra abierta no tiene partidas. */
function presupuestoActual({ sesion, motor }: VentanaObra) {
  // Titles do not count. A table with a title and one partida gives 1, and an obra that has only
  // titles is treated as having no budget.
  const partidas = sesion?.db.listado("partidas").filter(esPartida).length ?? 0;
  if (!sesion || !motor || partidas === 0) return null;
  const cd = numero(motor.resultado().presupuesto.estimado.cd);
  return { partidas, metrados: sesion.db.contar("metrados"), cd };
}

/** Lo que suman los gastos generales detallados de la obra abierta; null si no los usa. */
function gastosDetallados({ sesion, motor }: VentanaObra): number | null {
  // Null and 0 mean different things here: null when the obra does not use detailed expenses, 0
  // when it does but the result has no total yet.
  if (!sesion || !motor || !conGastosDetallados(proyectoDe(sesion))) return null;
  return motor.resultado().gastosGenerales?.total ?? 0;
}

/** Lo que se dice después del mensaje de la importación, que ya está hecha: un fallo aquí no la deshace. */
async function guardarEnBiblioteca(
  { servicios: { biblioteca } }: AppVantrel,
  lectura: LecturaS10,
  { guardarEnBiblioteca: pedido, categoriaBiblioteca }: Datos,
): Promise<{ nota: string; avisos: string[] }> {
  const { previa, partidas, apu, recursos } = lectura;
  // Only a literal true saves. The nota returned further down begins with a space because the
  // callers append it directly to their message.
  if (pedido !== true) return { nota: "", avisos: previa.avisos };
  try {
    const guardado = await biblioteca.guardarLoteEnTramos({
      ...sinPisarLaBiblioteca(biblioteca, { partidas, apu, recursos }),
      categoria: soloTexto(categoriaBiblioteca),
      origen: `S10: ${previa.archivo}`,
    });
    const nota = ` También se guardaron ${guardado.partidas} partidas y ${guardado.recursos} recursos en su Biblioteca.`;
    return { nota, avisos: previa.avisos };
  } catch (error) {
    // The failure is turned into text and not thrown, as the budget is already in the obra. It
    // also goes first in the avisos, ahead of those of the preview.
    const falta = `Su Biblioteca no se actualizó: ${mensajeUsuario(error, "el archivo tiene datos que no se pueden leer.")}`;
    return { nota: ` ${falta}`, avisos: [falta, ...previa.avisos] };
  }
}

async function importarS10Nueva(
  app: AppVantrel,
  remitente: Invocacion,
  datos: Datos,
): Promise<(EstadoObra & { mensaje: string; avisos: string[] }) | null> {
  const ventana = app.ventanaDe(remitente);
  // Checked before asking about the open obra, so an expired preview does not make the user decide
  // whether to save for nothing.
  const lectura = await previaConfirmada(ventana, datos);
  const destino = app.rutaDelRenderer(datos.destino);
  // If the user backs out here, usarPrevia has not run yet, so this attempt has not used up the
  // preview.
  if (ventana.sesion && !(await app.guardarAntesDeCerrar(ventana))) return null;
  const { archivo, encabezado, conteo } = lectura.previa;
  const pedido = soloTexto(datos.nombre);
  // The typed name wins, then the one in the book, then the file name: Presupuesto_Colegio.xlsx
  // gives Presupuesto_Colegio. This one names the file, while crearObraS10 receives only what was
  // typed.
  const nombre = pedido || encabezado.nombre || basename(archivo, extname(archivo));
  const ruta = destino ?? app.rutaUnica(app.ent.carpetaObras, nombre);

  const { sesion, mensaje } = await usarPrevia(datos.token, () => crearObraS10(app, lectura, ruta, pedido));
  const { nota, avisos } = await guardarEnBiblioteca(app, lectura, datos);
  // The window takes the new session only when it has been filled and saved, so a failure in
  // crearObraS10 never leaves it showing a half-made obra.
  await app.asociarSesion(ventana, sesion);
  app.log("info", `Importado presupuesto S10 como obra nueva → ${ruta}`, conteo);
  return { ...app.estadoObra(ventana), mensaje: mensaje + nota, avisos };
}

/**
 * The session belongs to this function until it returns. No window knows it yet, so if something
 * fails nobody else would close it.
 */
async function crearObraS10(app: AppVantrel, lectura: LecturaS10, ruta: string, nombre: string) {
  const sesion = ObraSesion.nueva(app.ctxSesion(), ruta);
  try {
    const hecho = await aplicarS10EnSesion(sesion, lectura, {}, db => calcularDeAPocos(db, hoyIso()));
    // Written after the book has been applied, so that the typed name prevails over the one the
    // book brings. If none was typed, this step is skipped.
    if (nombre) sesion.guardarFilas("proyecto", [{ id: "proyecto", nombre }], "Nombre de la obra S10");
    await sesion.guardar();
    return { sesion, ...hecho };
  } catch (error) {
    // Closes without saving and rethrows the original error, so the user learns why the import
    // failed.
    await cerrarSinGuardar(app, sesion);
    throw error;
  }
}

async function importarS10EnObra(app: AppVantrel, remitente: Invocacion, datos: Datos) {
  const obra = editable(app, remitente, "partidas");
  const lectura = await previaConfirmada(obra.v, datos);
  // Reading the confirmed preview is awaited, and the window may have changed obra meanwhile. The
  // check sits right before the edit so that the budget does not end up in another one.
  exigirMismaObra(obra);
  // Three options are on unless the page sends false, so leaving them out means replacing,
  // updating the project and keeping apart. The expenses of the book must be asked for by name.
  const opciones = {
    reemplazar: datos.reemplazar !== false,
    actualizarProyecto: datos.actualizarProyecto !== false,
    gastosDelLibro: datos.gastos === "libro",
    aparte: datos.aparte !== false,
  };
  // Applying runs inside usarPrevia, which is what lets just one of two simultaneous requests
  // through.
  const { mensaje } = await usarPrevia(datos.token, () =>
    aplicarS10EnSesion(obra.s, lectura, opciones, obra.motor.adelantarCopia),
  );
  const { nota, avisos } = await guardarEnBiblioteca(app, lectura, datos);
  app.notificarObra(obra.v);
  // Matters only when replacing: then all the prices come from the book. It is sent as a separate
  // notice and does not alter the reply.
  const otraFecha = opciones.reemplazar && avisoDeFecha(obra.s, lectura);
  if (otraFecha) app.aviso(obra.v, "aviso", otraFecha);
  return { mensaje: mensaje + nota, avisos };
}

/** La fecha de la obra no se pisa, pero los precios ya son de la del libro. */
function avisoDeFecha({ db }: ObraSesion, { proyectoPatch }: LecturaS10): string | null {
  const [suya, llega] = [db.obtener("proyecto", "proyecto")?.fecha_ppto, soloTexto(proyectoPatch.fecha_ppto)];
  // With a date missing on either side there is nothing to compare. A stored 2026-01-31 against an
  // incoming 2026-04-30 does give the warning.
  if (!suya || !llega || suya === llega) return null;
  return `Los precios importados son al ${fechaPe(llega)} y la obra dice «Costo al» ${fechaPe(suya)}. Corríjalo en Proyecto: lo imprimen los reportes, y los índices base de la fórmula son los de esa fecha.`;
}

// ——— Edición anterior ———

async function importar050(
  app: AppVantrel,
  remitente: Invocacion,
  datos: Datos,
): Promise<(EstadoObra & { avisos: string[]; filas: Record<string, number> }) | null> {
  const ventana = app.ventanaDe(remitente);
  const ruta =
    app.rutaDelRenderer(datos.ruta) ??
    (await elegirArchivo(app, ventana, {
      titulo: "Importar libro Marevia 0.5.0",
      filtro: ["Libros Marevia 0.5.0", "xlsm", "xlsx"],
    }));
  if (!ruta) return null;
  // Checked before the size, so a wrong format is reported without touching the disk.
  if (!EXCEL.test(ruta)) throw new ErrorUsuario("Elija un libro de Excel de Marevia 0.5.0 (.xlsm o .xlsx).");
  await exigirTamano(ruta, "El archivo es demasiado grande para ser un libro de Marevia.");
  // Dorvani_Vantrel_Puente.xlsm becomes Puente, and the obra is proposed under that name. The
  // prefix is removed only at the beginning.
  const nombre = basename(ruta)
    .replace(EXCEL, "")
    .replace(/^Dorvani_Vantrel_/, "");
  // A destination given by the page is used as it is; otherwise rutaUnica works out a path in the
  // folder of obras.
  const destino = app.rutaDelRenderer(datos.destino) ?? app.rutaUnica(app.ent.carpetaObras, nombre);
  if (ventana.sesion && !(await app.guardarAntesDeCerrar(ventana))) return null;
  const importacion = importarLibro050(app.ctxSesion(), await readFile(ruta), destino);
  // The log keeps the path and the original error, while the user gets a readable cause under the
  // code "importacion". As the error is rethrown, the window is not given any session.
  const { sesion, avisos, filas } = await leyendo(app, ventana, ruta, importacion).catch(error => {
    app.log("error", `Importar ${ruta}`, error);
    const causa = mensajeUsuario(error, "el libro está dañado o no es de Marevia 0.5.0.");
    throw new ErrorUsuario(`No se pudo importar el libro: ${causa}`, "importacion");
  });
  await app.asociarSesion(ventana, sesion);
  app.log("info", `Importado libro 0.5.0 ${ruta} → ${destino}`, { filas, avisos });
  return { ...app.estadoObra(ventana), avisos, filas };
}
/**
 * Accepts .xlsx and .xlsm in any case, but not .xls. Without the g flag, test keeps no position
 * between calls, so the same expression can serve both to check and to trim.
 */
const EXCEL = /\.xls[xm]$/i;
