// Fotos que entran a la galería y quedan vinculadas al informe del período.
import { mensajeDe } from "@marevia/shared/base/errores";
import { MAX_ELEGIDAS, MAX_FOTO_ORIGINAL } from "@marevia/shared/programa/galeria";
import { mostrarAviso } from "../../nucleo/avisos";
import { leerEstado } from "../../nucleo/estado";
import { textoConteo } from "../../nucleo/formato";
import { invocar } from "../../nucleo/puente";

/**
 * Either sign is enough, since browsers may report an empty type for some files; the extension
 * check ignores case, so "A.JPEG" passes. The content itself is not examined here.
 */
const esFoto = ({ type, name }: File): boolean =>
  type === "image/jpeg" || type === "image/png" || /\.(jpe?g|png)$/i.test(name);
const nombres = (archivos: readonly File[]): string => archivos.map(({ name }) => name).join(", ");

/**
 * Picks the verb by number and forms the plural by adding an s, which holds for the two nouns its
 * type admits.
 */
const omitidos = (n: number, que: "archivo" | "foto"): string =>
  `${n === 1 ? "Se omitió" : "Se omitieron"} ${textoConteo(n, que, `${que}s`)}`;

/** Las que se pueden enviar; de las demás dice por qué no. */
function aceptadas(archivos: readonly File[]): File[] {
  // Each file is judged by kind first and by size second, so a large file that is not a photo is
  // reported once, as the wrong kind.
  const otros = archivos.filter(archivo => !esFoto(archivo));
  const fotos = archivos.filter(esFoto);
  const grandes = fotos.filter(({ size }) => size > MAX_FOTO_ORIGINAL);
  if (otros.length > 0) {
    const cuantos = omitidos(otros.length, "archivo");
    mostrarAviso("aviso", `${cuantos}: solo se admiten fotos JPG o PNG.`, nombres(otros));
  }
  if (grandes.length > 0) {
    const cuantas = omitidos(grandes.length, "foto");
    mostrarAviso("aviso", `${cuantas} de más de 30 MB.`, nombres(grandes));
  }
  // A photo of exactly the maximum size is kept, the exact complement of the filter that collects
  // the large ones.
  const quedan = fotos.filter(({ size }) => size <= MAX_FOTO_ORIGINAL);
  // The count is taken after the rejections, so discarded files do not use up places in the batch.
  // Beyond the limit the whole batch is refused instead of being cut, and no photo is chosen on
  // the user's behalf.
  if (quedan.length <= MAX_ELEGIDAS) return quedan;
  mostrarAviso("aviso", `Seleccione hasta ${MAX_ELEGIDAS} fotos por lote.`);
  return [];
}

/**
 * Does not throw for a file that fails: results are gathered per file and reported together once
 * the loop ends.
 */
export async function agregarFotosInforme(archivos: readonly File[], per: number): Promise<void> {
  // Read once before the first wait, so the whole batch goes to the same obra even if another one
  // is opened meanwhile.
  const obra = leerEstado().obra.obraId;
  const destino = { documento: "informe", per, registro: "" };
  const fallas: string[] = [];
  const repetidas: string[] = [];
  let vinculadas = 0;
  // Files go one after another, each read and linked before the next begins, so uploads keep the
  // chosen order and the loop does not load the whole batch at once.
  for (const archivo of aceptadas(archivos)) {
    // The try sits inside the loop so that one bad file does not stop the rest. A failure in
    // reading, adding or linking ends in the same list.
    try {
      const bytes = new Uint8Array(await archivo.arrayBuffer());
      const { id } = await invocar("galeria:agregar", { nombre: archivo.name, bytes, obra });
      // Linking needs the id that the gallery has just returned, so these two calls cannot be
      // swapped or run together.
      const nuevas = await invocar("galeria:vincular", { ids: [id], destino });
      vinculadas += nuevas;
      // Zero new links means that the photo was already in this report, which is reported as
      // information and not as an error.
      if (nuevas === 0) repetidas.push(archivo.name);
    } catch (error) {
      fallas.push(`${archivo.name}: ${mensajeDe(error)}`);
    }
  }
  // The three notices are independent. A batch of five with three linked, one repeated and one
  // failed shows all of them; an empty batch shows none.
  if (vinculadas > 0) {
    const cuantas = textoConteo(vinculadas, "foto vinculada", "fotos vinculadas");
    mostrarAviso("ok", `${cuantas} al informe. Las imágenes quedan disponibles en Galería.`);
  }
  if (repetidas.length > 0) {
    const cuantas = textoConteo(repetidas.length, "foto ya estaba", "fotos ya estaban");
    mostrarAviso("info", `${cuantas} en el informe.`, repetidas.join(", "));
  }
  if (fallas.length > 0) {
    const cuantas = textoConteo(fallas.length, "foto no se pudo agregar", "fotos no se pudieron agregar");
    mostrarAviso("error", `${cuantas}.`, fallas.join("\n"));
  }
}
