// Los canales de la galería de fotos y de su recepción desde el teléfono.
import { existsSync } from "node:fs";
import { base64Encode } from "@marevia/shared/base/codec";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { numero, soloTexto, texto } from "@marevia/shared/base/leer";
import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import type { AppVantrel } from "../programa/app";
import { exigirMismaObra, type ObraDeVentana, obraDe } from "../programa/guardas";
import { recepciones } from "../programa/recepciones";
import { type Datos, type Manejador, manejarGrupo } from "../programa/registro";
import { MSG_OTRA_OBRA } from "../programa/ventana";
import { uriJpeg } from "../reportes/fotos-pdf";
import { exportarPanel } from "../reportes/panel-fotos";
import { escribirSalida, rutaSalida } from "../reportes/salida";
import {
  agregarFotoGaleria,
  borrarFotos,
  bytesGaleria,
  comprobarEdicion,
  ErrorGaleria,
  editarFotos,
  leerGaleria,
  originalGaleria,
} from "../servicios/galeria/almacen";
import { fotosSeace } from "../servicios/galeria/fotos-seace";
import { miniatura } from "../servicios/galeria/imagen";
import { redesLocales } from "../servicios/galeria/qr";
import {
  destinoValido,
  editarUso,
  ordenarUsos,
  quitarUso,
  vincularFotos,
} from "../servicios/galeria/vinculos";
import { horizonte } from "../servicios/horizonte";
import type { OpcionesSistema } from "./opciones";

/**
 * What a channel handler works with: the obra the window had when the request arrived, plus the
 * raw datos from the page. Since s is fixed at that moment, handlers that wait for something must
 * check that the window still shows it.
 */
interface Pedido extends ObraDeVentana {
  app: AppVantrel;
  dirRenderer: string;
  datos: Datos;
}

/** La ventana sigue en la misma obra y puede cambiar sus fotos. */
function exigirEdicion(obra: ObraDeVentana): void {
  exigirMismaObra(obra);
  comprobarEdicion(obra.s);
  const { rol, rolPendiente } = obra.v;
  // A pending role is refused whatever its value. Once settled, an empty role passes, as do admin
  // and residente, while supervisor is rejected with the code "rol".
  if (rolPendiente || (rol && rol !== "admin" && rol !== "residente"))
    throw new ErrorUsuario("Solo el administrador o residente puede editar la galería.", "rol");
}

/**
 * Wraps a handler so that exigirEdicion runs before it. That covers only the start: handlers that
 * wait on images or on the phone also pass exigirEdicion as a callback, so the check can be
 * repeated later.
 */
const editar =
  <R>(hacer: (p: Pedido) => R) =>
  (p: Pedido): R => {
    exigirEdicion(p);
    return hacer(p);
  };

// ——— Imágenes ———

const MAX_MINIATURAS = 250;
/** Por la huella de la foto: la misma imagen sirve a toda ventana. */
const miniaturas = new Map<string, string>();

async function imagen({ app, s, datos }: Pedido): Promise<string> {
  const id = soloTexto(datos.id);
  // Looked up before the cache, so a deleted photo gives an error even while its thumbnail is
  // still in the map.
  const foto = s.db.obtener("galeria_foto", id);
  if (!foto) throw new ErrorGaleria("La foto ya no existe.");
  const huella = texto(foto.hash_jpeg);
  // The large version neither reads the cache nor enters it; only thumbnails are kept.
  const hecha = datos.grande !== true && miniaturas.get(huella);
  if (hecha) return hecha;
  const bytes = bytesGaleria(s, id);
  if (!bytes) throw new ErrorGaleria("No se encuentra la imagen guardada.");
  const uri = (jpeg: Uint8Array) => `data:image/jpeg;base64,${base64Encode(jpeg)}`;
  if (datos.grande === true) return uri(bytes);
  const pequena = uri(await miniatura(bytes, app.escritorio.imagen));
  // The size is tested before adding, so the map can reach 251 entries. The next new thumbnail
  // then empties it and stays as the only one; the others are made again when asked for.
  if (miniaturas.size > MAX_MINIATURAS) miniaturas.clear();
  miniaturas.set(huella, pequena);
  return pequena;
}

// ——— Archivos ———

async function original({ app, v, s, datos }: Pedido) {
  const id = soloTexto(datos.id);
  const bytes = originalGaleria(s, id);
  const nombre = texto(s.db.obtener("galeria_foto", id)?.nombre);
  // Decided by the stored name alone: ".png" in upper or lower case gives png, and anything else
  // gives jpg.
  const extension = /\.png$/i.test(nombre) ? "png" : "jpg";
  // Only the last extension is cut, so "muro.norte.png" proposes "muro.norte" with png.
  const ruta = await rutaSalida(app, v, nombre.replace(/\.[^.]*$/, ""), extension, datos.ruta);
  if (!ruta) return null;
  await escribirSalida(ruta, bytes);
  return { ruta };
}

/** El cuadro solo preguntó por la primera: las demás no reemplazan nada. */
function rutaSiguiente(primera: string, desde: number): string {
  const base = primera.replace(/\.jpg$/i, "");
  // Starts at the photo's own position in the batch and moves up until a number is free on disk.
  // It reserves nothing, so the file must be written before the next name is looked for.
  let n = desde;
  while (existsSync(`${base} (${n}).jpg`)) n++;
  return `${base} (${n}).jpg`;
}

async function exportarSeace({ app, v, s, datos }: Pedido) {
  const fotos = fotosSeace(s, Number(datos.per));
  // The first photo names the file, which relies on fotosSeace returning at least one. With an
  // empty list, fotos[0] would be undefined and this line would throw.
  const primera = await rutaSalida(app, v, fotos[0]!.nombre.replace(/\.jpg$/, ""), "jpg", datos.ruta);
  if (!primera) return null;
  const rutas: string[] = [];
  for (const [i, { bytes }] of fotos.entries()) {
    const ruta = i === 0 ? primera : rutaSiguiente(primera, i + 1);
    // Awaited within the loop so the next search sees this file. If the second photo had to take
    // (3), the third starts at 3, finds it used and takes (4).
    await escribirSalida(ruta, bytes);
    rutas.push(ruta);
  }
  // With several photos this is a text listing all the paths, not a path that can be opened.
  return { ruta: rutas.join(" · ") };
}

async function exportar(p: Pedido) {
  const { app, v, s, datos, dirRenderer } = p;
  const { formato, porPagina, ids } = datos;
  if (formato !== "pdf" && formato !== "docx") throw new ErrorGaleria("Elija PDF o Word.");
  // Checked before the dialog opens, so a bad destination fails without asking for a file name.
  // Without a destination, the panel is requested with destino undefined.
  const destino = datos.destino ? destinoValido(s, datos.destino, false) : undefined;
  const ruta = await rutaSalida(app, v, `${s.nombre} - Panel fotográfico`, formato, datos.ruta);
  if (!ruta) return null;
  // The window may have changed obra while the dialog was open. The corte below is read through
  // the window and the photos through s, so without this check they could belong to different
  // obras.
  exigirMismaObra(p);
  const { corte } = app.estadoObra(v);
  const pedido = { formato, porPagina, destino, ids, corte } as const;
  await escribirSalida(ruta, await exportarPanel(app, dirRenderer, s, pedido));
  return { ruta };
}

// ——— Canales ———

const CANALES = {
  "galeria:leer": ({ s, motor }: Pedido) => {
    const r = motor.resultado();
    // A corte of zero falls back to 1, so the page receives a usable period number.
    return { ...leerGaleria(s), periodos: horizonte(r), corte: numero(r.config.corte) || 1 };
  },
  "galeria:agregar": editar(p => {
    const { nombre, bytes, original, obra } = p.datos;
    // El lote se empezó en otra obra, que esta ventana ya no muestra.
    if (obra !== undefined && obra !== p.s.obraId) throw new ErrorUsuario(MSG_OTRA_OBRA, "sin_obra");
    return agregarFotoGaleria(p.s, texto(nombre), bytes, p.app.escritorio.imagen, {
      original: original === true,
      // Handed over so that permission can be checked again during the work, since the role or the
      // obra may change while the image is processed.
      comprobar: () => exigirEdicion(p),
    });
  }),
  "galeria:editar": editar(({ s, datos }) => editarFotos(s, datos.ids, Object(datos.cambios))),
  "galeria:borrar": editar(({ s, datos }) => borrarFotos(s, datos.ids)),
  "galeria:miniatura": imagen,
  "galeria:original": original,
  "galeria:vincular": editar(({ s, datos }) => vincularFotos(s, datos.ids, datos.destino)),
  "galeria:editarUso": editar(({ s, datos }) => editarUso(s, datos.id, Object(datos.cambios))),
  "galeria:quitarUso": editar(({ s, datos }) => quitarUso(s, datos.id)),
  "galeria:ordenar": editar(({ s, datos }) => ordenarUsos(s, datos.ids)),
  "galeria:exportarSeace": exportarSeace,
  "galeria:exportar": exportar,

  "galeria:redes": () => redesLocales(),
  "galeria:qrIniciar": editar((p: Pedido) =>
    recepciones.iniciar(p, texto(p.datos.ip), () => exigirEdicion(p)),
  ),
  "galeria:qrEstado": ({ v, s }: Pedido) => recepciones.estado(v, s),
  "galeria:qrMiniatura": async ({ app, v, s, datos }: Pedido) =>
    uriJpeg(await recepciones.miniaturaDe(v, s, texto(datos.id), app.escritorio.imagen)),
  "galeria:qrAceptar": editar(p =>
    recepciones.aceptar(p, texto(p.datos.id), p.app.escritorio.imagen, () => exigirEdicion(p)),
  ),
  "galeria:qrDescartar": editar(({ v, s, datos }) => recepciones.descartar(v, s, texto(datos.id))),
  "galeria:qrCerrar": ({ v }: Pedido) => recepciones.cerrar(v),
} satisfies Partial<Record<CanalInvoke, (pedido: Pedido) => unknown>>;

/**
 * Derived from CANALES, so a change in what a handler returns reaches its callers as a type error
 * instead of going unnoticed. Awaited removes the promise from the asynchronous ones.
 */
export type RespuestasGaleria = {
  readonly [C in keyof typeof CANALES]: Awaited<ReturnType<(typeof CANALES)[C]>>;
};

export function registrarGaleria(
  app: AppVantrel,
  { dirRenderer }: Pick<OpcionesSistema, "dirRenderer">,
): void {
  // obraDe is called on each request, not at registration, so a handler gets the obra its window
  // shows at that moment.
  const conObra =
    (atender: (pedido: Pedido) => unknown): Manejador =>
    (remitente, datos) =>
      atender({ ...obraDe(app, remitente), app, dirRenderer, datos });
  manejarGrupo(
    app,
    Object.fromEntries(Object.entries(CANALES).map(([canal, atender]) => [canal, conObra(atender)])),
  );
  // Receptions listen for phones outside of any single request, so leaving the program has to
  // close them explicitly.
  app.escritorio.al("saliendo", () => recepciones.cerrarTodas());
}
