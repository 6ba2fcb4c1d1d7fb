// Abrir, crear, copiar y restaurar las obras de una ventana.
import { existsSync, mkdirSync, readFileSync, realpathSync } from "node:fs";
import { basename, dirname, join, resolve, sep } from "node:path";
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import { soloTexto } from "@marevia/shared/base/leer";
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { explicacionRestaurar } from "@marevia/shared/programa/restaurar";
import { DE_COMPARTIDA } from "../db/apertura";
import { sinVedados } from "../db/archivo/archivos";
import { EXT } from "../db/archivo/carpetas-respaldo";
import { claveRuta, huellaArchivo } from "../db/archivo/lock";
import type { CambiosApartados } from "../db/archivo/sin-guardar";
import { fijarAutor } from "../db/edicion/permisos";
import { msgOtraCuenta, otraCuenta } from "../db/filas/cuenta";
import { enTramos } from "../db/filas/en-tramos";
import { ErrorAbierta, ErrorArchivo, ErrorLockPerdido, MSG_ABIERTA } from "../db/filas/errores";
import { mensajeUsuario } from "../db/filas/mensaje-usuario";
import { fechaHoraLocal } from "../db/filas/titular";
import { ObraSesion } from "../db/sesion";
import {
  anotarDevuelta,
  copiaGestion,
  dentroDeGestion,
  ErrorCopiaDanada,
  nombreCorto,
  obraDeOrigen,
  quedaEnGestion,
  resolverCopiaDanada,
  rutaCopiaGestion,
} from "./copias";
import type { ModoApertura, NucleoApp } from "./nucleo";
import { MSG_YA_EXISTE, restaurarCopia as restaurarArchivo } from "./restaurar";
import { MSG_OTRA_OBRA, type VentanaObra } from "./ventana";

export interface OpcionesObraNueva {
  plantilla?: unknown;
  nombre?: unknown;
  ruta?: unknown;
}

const EN_OTRA_VENTANA = " (en otra ventana de Marevia de este equipo).";
const MSG_COPIA_DE_COMPARTIDA =
  "La obra original se comparte en Marevia Cloud: lo que se haga en una copia no llega a las demás personas. Para trabajar con ellas, abra o descargue la obra en Nube.";
const FILTROS = [{ nombre: "Obras de Marevia", extensiones: [EXT.slice(1)] }];

// ——— La obra de una ventana ———

export async function cerrarSinGuardar(app: NucleoApp, sesion: ObraSesion): Promise<void> {
  try {
    await sesion.cerrar({ guardar: false });
  } catch (error) {
    app.log("error", "Cerrar obra", error);
  }
}

const LARGAS = ["cierre_detalle", "cierres", "avances", "apu", "partidas"] as const;

/** Pone la obra en la ventana, después de guardar y cerrar la que hubiera. */
export async function asociarSesion(app: NucleoApp, ventana: VentanaObra, sesion: ObraSesion): Promise<void> {
  try {
    // Con años de meses cerrados son cientos de miles de filas: las demás ventanas siguen respondiendo.
    for (const tabla of LARGAS) await enTramos(sesion.db.adelantarListado(tabla));
  } catch (error) {
    app.log("error", "Leer la obra", error);
  }
  let libre = true;
  // Mientras se espera, otra petición puede poner otra obra en la ventana.
  while (libre && ventana.sesion) libre = await dejarObra(app, ventana);
  if (!libre || ventana.win.destruida) {
    await cerrarSinGuardar(app, sesion);
    throw new ErrorUsuario(
      "No se abrió la otra obra: la obra actual tiene cambios sin guardar.",
      "cancelado",
    );
  }
  enlazarSesion(app, ventana, sesion);
}

/** Falso si la obra de la ventana tiene que seguir en ella. */
async function dejarObra(app: NucleoApp, ventana: VentanaObra): Promise<boolean> {
  if (!(await app.guardarAntesDeCerrar(ventana))) return false;
  const { sesion } = ventana;
  try {
    await sesion?.cerrar();
  } catch (error) {
    app.log("error", "Cerrar obra", error);
    return false;
  }
  if (ventana.sesion === sesion) ventana.soltar();
  return true;
}

/** El que el usuario tiene en la obra; ninguno si no se comparte. */
export function tomarRol(app: NucleoApp, ventana: VentanaObra, { db }: ObraSesion): void {
  const { rol, pendiente } = db.rolGuardado();
  // Sin conexión trabaja quien se conectó la última vez.
  const usuario = db.meta().cloud_obra_id && (app.nube?.cuenta?.usuario ?? app.ent.cfg.cuenta);
  ventana.rol = rol;
  const { archivoDe } = ventana;
  ventana.archivoDe = usuario ? otraCuenta(db.sql, usuario) : null;
  ventana.rolPendiente = pendiente || ventana.archivoDe !== null;
  if (ventana.archivoDe && ventana.archivoDe !== archivoDe)
    app.aviso(ventana, "aviso", msgOtraCuenta(ventana.archivoDe), undefined, "cuenta");
}

export const avisarSinGuardar = (app: NucleoApp, ventana: VentanaObra, motivo: string): void =>
  app.aviso(
    ventana,
    "error",
    "No se pudo guardar la obra. Sus cambios siguen abiertos en Marevia.",
    motivo,
    "guardado",
  );

export function enlazarSesion(app: NucleoApp, ventana: VentanaObra, sesion: ObraSesion): void {
  ventana.asociar(sesion, () => app.notificarObra(ventana));
  tomarRol(app, ventana, sesion);
  fijarAutor(sesion.db, () => ({ usuario: app.usuarioEn(sesion), rol: ventana.rol }));
  avisarGuardados(app, ventana, sesion);
  if (sesion.errorRespaldo) {
    app.aviso(ventana, "aviso", "La obra está guardada, pero falta su respaldo.", sesion.errorRespaldo);
  }
  if (sesion.ruta) anotarReciente(app, sesion.ruta);
  const { relojAdelantado } = sesion.db;
  if (relojAdelantado) {
    const hasta = fechaHoraLocal(relojAdelantado.hasta);
    app.aviso(
      ventana,
      "aviso",
      "El reloj del equipo estuvo adelantado.",
      `La obra tenía cambios fechados hasta ${hasta}. Marevia los volvió a fechar con la hora actual para que la sincronización no los rechace. Revise la fecha y hora de Windows.`,
    );
  }
  try {
    ventana.motor?.recalcular();
  } catch (error) {
    // La obra ya está en la ventana: sus datos se pueden ver y corregir.
    app.log("error", "Calcular al abrir", error);
    app.aviso(ventana, "error", "No se pudo calcular la obra.", mensajeUsuario(error));
  }
  app.notificarObra(ventana);
}

function avisarGuardados(app: NucleoApp, ventana: VentanaObra, sesion: ObraSesion): void {
  ventana.alOcurrir("errorRespaldo", error => {
    app.log("error", "Respaldo incompleto", error);
    const detalle = `${error.message} Revise espacio y permisos en Preferencias → Respaldos.`;
    app.aviso(ventana, "aviso", "La obra se guardó, pero su respaldo no se completó.", detalle);
    app.notificarObra(ventana);
  });
  ventana.alOcurrir("errorGuardado", error => {
    app.log("error", "Guardado fallido", error);
    app.notificarObra(ventana);
    if (!(error instanceof ErrorLockPerdido)) {
      avisarSinGuardar(app, ventana, error.message);
    } else if (sesion.sucio) void app.ofrecerGuardarComo(ventana);
    else app.aviso(ventana, "aviso", "Otra PC tomó esta obra: quedó en solo lectura.", error.message);
  });
  ventana.alOcurrir("guardadoRecuperado", () => {
    app.aviso(ventana, "ok", "La obra se guardó correctamente.", undefined, "guardado");
    app.notificarObra(ventana);
  });
}

/** Que la lista no se pueda escribir no impide trabajar en la obra. */
function anotarReciente(app: NucleoApp, ruta: string): void {
  app.ent.agregarReciente(ruta).catch(error => app.log("warn", "No se anotó la obra reciente", error));
}

/** Vacío si la copia no salió de una obra compartida, o si después se compartió también. */
const notaDeCopia = ({ db }: ObraSesion): string =>
  db.getLocal(DE_COMPARTIDA) && !db.meta().cloud_obra_id ? MSG_COPIA_DE_COMPARTIDA : "";

// ——— Abrir ———

/** Una obra de fuera de la carpeta de trabajo se abre como copia; en las pruebas, solo si se pide. */
const esExterna = ({ ent }: NucleoApp, ruta: string): boolean =>
  (!ent.test || process.env.GESTION_PROBAR_COPIAS === "1") &&
  existsSync(ruta) &&
  !dentroDeGestion(ruta, ent.carpetaObras);

/** La ventana que muestra esa obra o, si se abrió como copia, su copia de trabajo. */
export const ventanaDeObra = (app: NucleoApp, ruta: string): VentanaObra | undefined =>
  app.ventanaConRuta(
    esExterna(app, ruta) ? rutaCopiaGestion(app.ctxSesion(), ruta, app.ent.carpetaObras) : ruta,
  );

export async function abrirObra(
  app: NucleoApp,
  ventana: VentanaObra,
  ruta: string,
  modo: ModoApertura = "normal",
): Promise<EstadoObra> {
  if (!ruta.toLowerCase().endsWith(EXT)) throw new ErrorUsuario("Elija un archivo de obra (.vantrel).");
  const externa = esExterna(app, ruta);
  const otra = ventanaDeObra(app, ruta);
  if (otra === ventana) return app.estadoObra(ventana);
  if (otra && !externa) {
    otra.traerAlFrente();
    throw new ErrorUsuario(MSG_ABIERTA + EN_OTRA_VENTANA, "abierta");
  }
  let sesion: ObraSesion;
  try {
    sesion = externa
      ? abrirCopia(app, ruta, modo)
      : ObraSesion.abrir(app.ctxSesion(ruta), ruta, opcionesDe(modo));
  } catch (error) {
    throw errorDeApertura(app, ruta, error, !!otra);
  }
  await asociarSesion(app, ventana, sesion);
  const aviso =
    sesion.avisoApertura ??
    (externa ? "Se abrió una copia independiente. La obra original permanece intacta." : undefined);
  const nota = externa ? notaDeCopia(sesion) : "";
  if (aviso) app.aviso(ventana, nota ? "aviso" : sesion.avisoAperturaTipo, aviso, nota || undefined);
  if (sesion.apartados) void ofrecerApartados(app, ventana, sesion.nombre, sesion.apartados);
  return app.estadoObra(ventana);
}

/** La que se abrió desde el sistema: la página no la pidió y no puede ofrecer otro modo. */
export async function abrirRecibida(app: NucleoApp, ventana: VentanaObra, ruta: string): Promise<void> {
  try {
    await app.abrirObra(ventana, ruta);
  } catch (error) {
    const texto = mensajeUsuario(error);
    if (!(error instanceof ErrorUsuario && error.codigo === "abierta")) {
      app.aviso(ventana, "error", texto);
      return;
    }
    const detalle = "Puede abrirla en solo lectura para verla, imprimirla o exportarla.";
    if (!(await confirmar(app, ventana, texto, detalle, "Abrir en solo lectura"))) return;
    await app.abrirObra(ventana, ruta, "lectura").catch(otro => {
      app.aviso(ventana, "error", mensajeUsuario(otro));
    });
  }
}

/** Un aviso se va solo: aquí puede estar el trabajo de una noche. */
async function ofrecerApartados(
  app: NucleoApp,
  ventana: VentanaObra,
  nombre: string,
  { archivo, fecha }: CambiosApartados,
): Promise<void> {
  const mensaje = "La última vez, esta obra se cerró sin poder guardar sus cambios";
  const detalle = `No se perdieron: están en el respaldo del ${fechaHoraLocal(fecha)}. Puede recuperarlos ahora en una obra nueva, sin tocar esta, o más tarde desde Preferencias → Respaldos.`;
  try {
    if (await confirmar(app, ventana, mensaje, detalle, "Recuperar en una obra nueva", "Más tarde")) {
      await restaurarCopia(app, ventana, readFileSync(archivo), nombre, null, "operacion", fecha);
    }
  } catch (error) {
    app.aviso(ventana, "error", mensajeUsuario(error));
  }
}

const opcionesDe = (modo: ModoApertura) => ({ soloLectura: modo === "lectura", forzar: modo === "forzar" });

function abrirCopia(app: NucleoApp, ruta: string, modo: ModoApertura): ObraSesion {
  const { carpetaObras } = app.ent;
  const ctx = app.ctxSesion();
  if (modo === "recuperarRespaldo") return resolverCopiaDanada(ctx, ruta, carpetaObras, "respaldo");
  if (modo === "reimportar") return resolverCopiaDanada(ctx, ruta, carpetaObras, "reimportar");
  const { soloLectura, ...opciones } = opcionesDe(modo);
  return copiaGestion(ctx, ruta, carpetaObras, soloLectura, opciones);
}

/** Con la ficha, la página puede pedir la misma obra de otro modo. */
function errorDeApertura(app: NucleoApp, ruta: string, error: unknown, enOtraVentana: boolean): unknown {
  const ficha = app.ficha(ruta);
  if (error instanceof ErrorAbierta) {
    const texto = enOtraVentana ? MSG_ABIERTA + EN_OTRA_VENTANA : error.message;
    return new ErrorUsuario(texto, "abierta", { info: error.info, ficha, soloLectura: enOtraVentana });
  }
  if (error instanceof ErrorCopiaDanada) {
    const { message, codigo, respaldo } = error;
    return new ErrorUsuario(message, codigo, {
      ficha,
      respaldo: respaldo ? { fecha: respaldo.fecha, nombre: respaldo.nombre } : null,
    });
  }
  if (error instanceof ErrorArchivo) return new ErrorUsuario(error.message, error.codigo);
  return error;
}

// ——— Crear ———

/** Una ruta libre en la carpeta para una obra con ese nombre. */
export function rutaUnica(carpeta: string, nombre: string): string {
  const base = nombreCorto(sinVedados(nombre).trim()).trim() || "Obra";
  mkdirSync(carpeta, { recursive: true });
  let ruta = join(carpeta, base + EXT);
  for (let n = 2; existsSync(ruta); n++) ruta = join(carpeta, `${base} (${n})${EXT}`);
  return ruta;
}

function semilla({ rutas }: NucleoApp, demo: boolean): Uint8Array | null {
  const archivo = join(rutas.semillas, demo ? "demo.vantrel" : "nueva.vantrel");
  return existsSync(archivo) ? readFileSync(archivo) : null;
}

export async function nuevaObra(
  app: NucleoApp,
  ventana: VentanaObra,
  opciones: OpcionesObraNueva,
): Promise<EstadoObra | null> {
  const demo = opciones.plantilla === "demo";
  const partida = semilla(app, demo);
  if (demo && !partida) throw new ErrorUsuario("La obra Demo no está incluida en esta instalación.");
  const pedido = soloTexto(opciones.nombre);
  const nombre = pedido || (demo ? "Demo Marevia" : "Obra nueva");
  const elegida = app.rutaDelRenderer(opciones.ruta);
  if (ventana.sesion && !(await app.guardarAntesDeCerrar(ventana))) return null;
  const ruta = elegida ?? rutaUnica(app.ent.carpetaObras, nombre);
  const sesion = ObraSesion.nueva(app.ctxSesion(ruta), ruta, partida);
  try {
    if (!demo && pedido) {
      sesion.guardarFilas("proyecto", [{ id: "proyecto", nombre: pedido }]);
      sesion.historial.limpiar();
    }
    await sesion.guardar();
  } catch (error) {
    await cerrarSinGuardar(app, sesion);
    throw error;
  }
  await asociarSesion(app, ventana, sesion);
  return app.estadoObra(ventana);
}

// ——— Otro archivo ———

const conExtension = (ruta: string): string => (ruta.toLowerCase().endsWith(EXT) ? ruta : ruta + EXT);

const elegirDestino = (
  { escritorio, ent }: NucleoApp,
  { win }: VentanaObra,
  titulo: string,
  nombre: string,
) =>
  escritorio.dialogos.guardarArchivo(win, {
    titulo,
    propuesta: rutaUnica(ent.carpetaObras, nombre),
    filtros: FILTROS,
  });

/** De lo de fuera solo se reemplaza la copia que dejó este programa, si nadie la cambió. */
function protegerExternas({ ent }: NucleoApp, destino: string): void {
  if (ent.test || !existsSync(destino) || dentroDeGestion(destino, ent.carpetaObras)) return;
  const dejada = ent.cfg.copiasAfuera?.[claveRuta(destino)];
  if (dejada && huellaArchivo(destino) === dejada) return;
  throw new ErrorUsuario(
    "No se pueden reemplazar obras externas existentes desde esta instalación. Elija un nombre nuevo en su carpeta de trabajo.",
  );
}

/** Verdadero si el usuario elige el primer botón. */
async function confirmar(
  { escritorio }: NucleoApp,
  { win }: VentanaObra,
  mensaje: string,
  detalle: string,
  aceptar: string,
  rechazar = "Cancelar",
): Promise<boolean> {
  const botones = [aceptar, rechazar];
  const pregunta = { tipo: "pregunta", titulo: "Marevia", mensaje, detalle, botones } as const;
  return (await escritorio.dialogos.preguntar(win, pregunta)) === 0;
}

/**
 * Lo de fuera de la carpeta de trabajo no se edita en su lugar. Una obra que no se puede guardar en el suyo sí
 * pasa al otro archivo: si no, sus cambios se quedarían sin ninguno.
 */
const dejaCopia = ({ ent }: NucleoApp, sesion: ObraSesion, destino: string): boolean =>
  !ent.test &&
  sesion.ruta !== undefined &&
  sesion.conCerrojo &&
  sesion.errorGuardado === null &&
  dentroDeGestion(sesion.ruta, ent.carpetaObras) &&
  !quedaEnGestion(destino, ent.carpetaObras);

const MAX_COPIAS_AFUERA = 50;

/** Si no se puede anotar, la copia está igual: solo habrá que darle otro nombre la próxima vez. */
function anotarCopia(app: NucleoApp, destino: string, huella: string): void {
  const clave = claveRuta(destino);
  const otras = Object.entries(app.ent.cfg.copiasAfuera ?? {}).filter(([ruta]) => ruta !== clave);
  const copiasAfuera = Object.fromEntries([...otras, [clave, huella]].slice(-MAX_COPIAS_AFUERA));
  app.ent.setConfig({ copiasAfuera }).catch(error => app.log("warn", "No se anotó la copia guardada", error));
}

async function escribirOExplicar(escribir: () => Promise<void>): Promise<void> {
  try {
    await escribir();
  } catch (error) {
    const { codigo } = error as { codigo?: string };
    if (codigo) throw new ErrorUsuario(mensajeDe(error), codigo);
    // Lo que dice el sistema no tranquiliza a nadie.
    const motivo = mensajeUsuario(error, "No se pudo escribir el archivo.");
    throw new ErrorUsuario(`${motivo} Sus cambios siguen abiertos en Marevia.`, "guardado");
  }
}

/** Nulo si la ventana sigue en su archivo. */
export async function guardarComo(
  app: NucleoApp,
  ventana: VentanaObra,
  ruta?: string | null,
): Promise<EstadoObra | null> {
  const { sesion } = ventana;
  if (!sesion) throw new ErrorUsuario("No hay una obra abierta.");
  const elegida = ruta || (await elegirDestino(app, ventana, "Guardar obra como", sesion.nombre));
  if (!elegida) return null;
  const destino = conExtension(elegida);
  protegerExternas(app, destino);
  const otra = app.ventanaConRuta(destino);
  if (otra && otra !== ventana) {
    throw new ErrorUsuario(`${MSG_ABIERTA}: ciérrela antes de reemplazarla.`, "abierta");
  }
  if (!otra && dejaCopia(app, sesion, destino)) {
    await escribirOExplicar(async () => {
      const original = obraDeOrigen(destino, sesion.ruta!);
      const huella = await sesion.dejarCopia(destino, original);
      anotarCopia(app, destino, huella);
      if (original) anotarDevuelta(destino, sesion.ruta!, huella);
    });
    const detalle = `Aquí sigue trabajando en «${basename(sesion.ruta!)}». Lo que cambie desde ahora no llega solo a la copia: para llevarlo, use otra vez «Guardar como» y elija el mismo archivo.`;
    const nota = sesion.db.meta().cloud_obra_id ? ` ${MSG_COPIA_DE_COMPARTIDA}` : "";
    app.aviso(ventana, nota ? "aviso" : "ok", `Se guardó una copia en «${destino}».`, detalle + nota);
    return null;
  }
  if (!ruta && !otra && !app.aceptaRutasDelRenderer && sesion.db.meta().cloud_obra_id) {
    const mensaje = "Guardar como crea una copia independiente";
    const detalle =
      "La copia no se sincroniza con Marevia Cloud; la obra en la nube sigue en el archivo original. Desde aquí trabajará en la copia, y lo que haga en ella no llegará a las demás personas.";
    if (!(await confirmar(app, ventana, mensaje, detalle, "Crear copia independiente"))) return null;
  }
  if (ventana.sesion !== sesion) throw new ErrorUsuario(MSG_OTRA_OBRA);
  // Lo escrito hasta aquí es también de la obra compartida, que sigue en su archivo.
  if (sesion.db.meta().cloud_obra_id) await sesion.autoguardar();
  await escribirOExplicar(() => sesion.guardarComo(destino));
  // En su mismo archivo sigue siendo la obra compartida.
  tomarRol(app, ventana, sesion);
  // La copia ya es suya: elige su período como en cualquier obra.
  ventana.motor?.mirarPeriodo(null);
  anotarReciente(app, destino);
  app.notificarObra(ventana);
  return app.estadoObra(ventana);
}

export async function restaurarCopia(
  app: NucleoApp,
  ventana: VentanaObra,
  bytes: Uint8Array,
  nombre: string,
  ruta: string | null | undefined,
  tipo: string,
  fecha?: string,
): Promise<EstadoObra | null> {
  const base = nombre.toLowerCase().endsWith(EXT) ? nombre.slice(0, -EXT.length) : nombre;
  const titulo = "Restaurar copia — Guardar como";
  const elegida = ruta || (await elegirDestino(app, ventana, titulo, `${base} restaurada`));
  if (!elegida) return null;
  const destino = conExtension(elegida);
  protegerExternas(app, destino);
  if (existsSync(destino)) {
    throw new ErrorUsuario(MSG_YA_EXISTE);
  }
  if (!(await app.guardarAntesDeCerrar(ventana))) return null;
  await restaurarArchivo(app.ctxSesion(), bytes, destino, fecha);
  const estado = await app.abrirObra(ventana, destino);
  const nota = ventana.sesion ? notaDeCopia(ventana.sesion) : "";
  const detalle = [explicacionRestaurar(tipo).despues, nota].filter(Boolean).join(" ");
  app.aviso(ventana, nota ? "aviso" : "ok", "Copia restaurada.", detalle);
  return estado;
}

// ——— Carpetas del programa ———

/** Si el archivo, sin enlaces de por medio, está donde el programa guarda los suyos. */
export function rutaDeLaApp({ ent, escritorio }: NucleoApp, ruta: string): boolean {
  const carpetas = [
    ent.carpetaObras,
    ent.carpetaReportes,
    ent.carpetaRespaldos,
    join(escritorio.rutas.temporal, "vantrel-adjuntos"),
    ...ent.cfg.recientes.map(reciente => dirname(reciente)),
  ];
  const pedida = claveRuta(sinEnlaces(ruta));
  return carpetas.some(carpeta => {
    const suya = claveRuta(sinEnlaces(carpeta));
    // La raíz de una memoria USB ya termina en la barra.
    return pedida.startsWith(suya.endsWith(sep) ? suya : suya + sep);
  });
}

function sinEnlaces(ruta: string): string {
  try {
    return realpathSync(ruta);
  } catch {
    return resolve(ruta);
  }
}
