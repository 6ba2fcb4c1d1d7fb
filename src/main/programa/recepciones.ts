// La recepción de fotos de cada ventana: una a la vez, y solo para la obra que muestra.
import { readFile } from "node:fs/promises";
import QRCode from "qrcode";
import type { ObraSesion } from "../db/sesion";
import type { CodecImagen } from "../escritorio/contrato";
import { agregarFotoGaleria, ErrorGaleria, type FotoAgregada } from "../servicios/galeria/almacen";
import { miniatura } from "../servicios/galeria/imagen";
import { type EstadoReceptorQr, ReceptorQr } from "../servicios/galeria/qr";
import type { AppVantrel } from "./app";
import type { ObraDeVentana } from "./guardas";
import type { VentanaObra } from "./ventana";

/**
 * Ties a receiver to the session it was started for. That session is later compared by identity,
 * so a window that moves to another session no longer matches its old reception.
 */
interface Recepcion {
  receptor: ReceptorQr;
  sesion: ObraSesion;
  url: string;
  /** El enlace como imagen. */
  qr: string;
}

/**
 * Both extras are optional because the inactive answer of `estado` carries neither.
 */
type EstadoRecepcion = EstadoReceptorQr & Partial<Pick<Recepcion, "url" | "qr">>;

const abiertas = new Map<VentanaObra, Recepcion>();

/**
 * A window without a reception is accepted too: the optional call does nothing and deleting a
 * missing key has no effect.
 */
function cerrar(ventana: VentanaObra): true {
  abiertas.get(ventana)?.receptor.cerrar();
  abiertas.delete(ventana);
  return true;
}

/**
 * Asking for the state can change it: when the window's reception belongs to a different session,
 * it is closed and forgotten before the inactive answer goes out.
 */
function estado(ventana: VentanaObra, sesion: ObraSesion): EstadoRecepcion {
  const recepcion = abiertas.get(ventana);
  if (recepcion?.sesion === sesion) {
    const { receptor, url, qr } = recepcion;
    return { ...receptor.estado(), url, qr };
  }
  cerrar(ventana);
  return { activa: false, recibidas: 0, pendientes: [] };
}

async function iniciar(
  { app, v, s }: ObraDeVentana & { app: AppVantrel },
  ip: string,
  exigirEdicion: () => void,
): Promise<EstadoRecepcion> {
  // Checked before `cerrar`, so a refused request leaves the current reception and its pending
  // photos as they were.
  if (abiertas.get(v)?.receptor.pendientes.size)
    throw new ErrorGaleria("Acepta o descarta las fotos recibidas antes de crear otro QR.");
  cerrar(v);
  // Turns a check that throws into a yes or no. Each call runs `exigirEdicion` again, so the
  // answer reflects that moment and not the start of the reception.
  const vigente = () => {
    try {
      exigirEdicion();
      return true;
    } catch {
      return false;
    }
  };
  const receptor = new ReceptorQr(vigente, { temporal: app.escritorio.rutas.temporal });
  const recepcion = { receptor, sesion: s, url: "", qr: "" };
  // Stored before the first wait: a second request arriving during start-up finds this receiver in
  // the map and closes it through `cerrar`.
  abiertas.set(v, recepcion);
  v.win.al("cerrada", () => receptor.cerrar());
  try {
    recepcion.url = await receptor.iniciar(ip, app.ent.test);
    recepcion.qr = await QRCode.toDataURL(recepcion.url, {
      errorCorrectionLevel: "M",
      margin: 3,
      width: 300,
    });
  } catch (error) {
    // Otro pedido pudo abrir ya la suya en esta ventana.
    receptor.cerrar();
    if (abiertas.get(v) === recepcion) abiertas.delete(v);
    throw error;
  }
  return estado(v, s);
}

/**
 * The common gate for accepting, previewing and discarding. The session is compared before the id
 * is looked up, so an id from another obra's reception is refused even while its photo is still
 * pending.
 */
function pendienteDe(ventana: VentanaObra, sesion: ObraSesion, id: string) {
  const recepcion = abiertas.get(ventana);
  if (recepcion?.sesion !== sesion) throw new ErrorGaleria("No hay una sesión QR para esta obra.");
  const foto = recepcion.receptor.pendientes.get(id);
  if (!foto) throw new ErrorGaleria("La foto pendiente ya no está disponible.");
  return { foto, receptor: recepcion.receptor };
}

async function aceptar(
  { v, s }: ObraDeVentana,
  id: string,
  codec: CodecImagen,
  comprobar: () => void,
): Promise<FotoAgregada> {
  const { foto, receptor } = pendienteDe(v, s, id);
  const bytes = await readFile(foto.ruta);
  // Reading the file is a wait during which the window may have changed, so the condition is
  // checked again before the obra is touched.
  comprobar();
  const agregada = await agregarFotoGaleria(s, foto.nombre, bytes, codec, { comprobar });
  // Runs only once the photo has been added. If the read, the check or the addition throws, the
  // photo is not removed from the pending ones.
  receptor.quitar(id);
  return agregada;
}

/** Lo recibido, antes de que entre a la obra. */
async function miniaturaDe(
  ventana: VentanaObra,
  sesion: ObraSesion,
  id: string,
  codec: CodecImagen,
): Promise<Uint8Array> {
  return miniatura(await readFile(pendienteDe(ventana, sesion, id).foto.ruta), codec, 240);
}

function descartar(ventana: VentanaObra, sesion: ObraSesion, id: string): true {
  pendienteDe(ventana, sesion, id).receptor.quitar(id);
  return true;
}

function cerrarTodas(): void {
  // The keys are copied first because `cerrar` deletes from the same map during the loop.
  for (const ventana of [...abiertas.keys()]) cerrar(ventana);
}

export const recepciones = { iniciar, estado, miniaturaDe, aceptar, descartar, cerrar, cerrarTodas };
