// El logo de la empresa en los informes: pequeño y siempre en un formato que todos leen.
import { existsSync, readFileSync, statSync } from "node:fs";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { validarLogoDataUri } from "@marevia/shared/texto/membrete";
import type { CodecImagen } from "../escritorio/contrato";
import type { ConfigUsuario } from "../programa/ajustes";
import type { AppVantrel } from "../programa/app";
import type { Datos } from "../programa/registro";
import type { VentanaObra } from "../programa/ventana";
import { elegirArchivo } from "./archivos";

/**
 * Equals 5,242,880 bytes, and a file of exactly that size is accepted. The limit is applied twice:
 * to the file's size before it is read, and to the bytes whichever way they arrived.
 */
const MAX_BYTES = 5 * 1024 * 1024;
const RECUADRO = { ancho: 420, alto: 140 };

const rechazo = (mensaje: string) => new ErrorUsuario(mensaje, "logo");

/** Null si el usuario cancela. */
export async function cambiarLogo(
  app: AppVantrel,
  ventana: VentanaObra,
  { accion, dataUri, ruta }: Datos,
): Promise<ConfigUsuario | null> {
  let empresaLogo = "";
  if (accion !== "quitar") {
    const bytes =
      dataUri && typeof dataUri === "string" ? deDataUri(dataUri) : await elegir(app, ventana, ruta);
    // Cancelling leaves before setConfig, so the logo already saved stays as it was.
    if (!bytes) return null;
    empresaLogo = await normalizar(app.escritorio.imagen, bytes);
  }
  return { ...(await app.ent.setConfig({ empresaLogo })) };
}

/**
 * The base64 part starts after the first comma: from "data:image/png;base64,AAAA" just "AAAA" is
 * decoded.
 */
function deDataUri(dataUri: string): Uint8Array {
  const valido = validarLogoDataUri(dataUri);
  if (!valido) throw rechazo("Formato de logo no válido. Use PNG o JPG.");
  return Buffer.from(valido.slice(valido.indexOf(",") + 1), "base64");
}

/**
 * The dialog opens when rutaDelRenderer gives no path for the one requested. Null comes back if
 * the user then picks nothing; a file that is missing or too large throws instead.
 */
async function elegir(app: AppVantrel, ventana: VentanaObra, pedida: unknown): Promise<Uint8Array | null> {
  const ruta =
    app.rutaDelRenderer(pedida) ??
    (await elegirArchivo(app, ventana, {
      titulo: "Seleccionar logo de la empresa",
      filtro: ["Imágenes (PNG, JPG, WEBP)", "png", "jpg", "jpeg", "webp"],
    }));
  if (!ruta) return null;
  if (!existsSync(ruta)) throw rechazo("No se encontró el archivo de imagen seleccionado.");
  // The size is asked of the file system first, so an oversized file is not loaded into memory.
  if (statSync(ruta).size > MAX_BYTES) throw rechazo("El logo no debe superar 5 MB.");
  return readFileSync(ruta);
}

async function normalizar(imagen: CodecImagen, bytes: Uint8Array): Promise<string> {
  if (bytes.length < 16) throw rechazo("El archivo de imagen está vacío o incompleto.");
  if (bytes.length > MAX_BYTES) throw rechazo("El logo no debe superar 5 MB.");
  // A codec failure is not final: it becomes null and the original bytes get a second chance by
  // their signature.
  const png = await imagen.png(bytes, RECUADRO).catch(() => null);
  return png ? comoDataUri("png", png) : sinDecodificar(bytes);
}

/** Una imagen que este equipo no sabe leer puede valer tal cual en un informe. */
function sinDecodificar(bytes: Uint8Array): string {
  const empiezaCon = (...firma: number[]) => firma.every((byte, i) => bytes[i] === byte);
  // The first bytes decide, not the file extension: 255, 216, 255 is taken as JPEG. A WEBP that
  // the codec could not read matches neither signature and is refused.
  const formato = empiezaCon(137, 80, 78, 71) ? "png" : empiezaCon(255, 216, 255) ? "jpeg" : null;
  if (!formato) throw rechazo("Elija una imagen PNG o JPG válida para el logo.");
  // Here the original bytes are kept at their full dimensions, without the reduction to RECUADRO,
  // so the result still has to pass the data URI validation.
  const logo = validarLogoDataUri(comoDataUri(formato, bytes));
  if (!logo) throw rechazo("El logo excede el tamaño permitido; use una imagen más liviana.");
  return logo;
}

/**
 * Declared below the functions that use it, which works because they run after the module has
 * finished loading.
 */
const comoDataUri = (formato: string, bytes: Uint8Array): string =>
  `data:image/${formato};base64,${Buffer.from(bytes).toString("base64")}`;
