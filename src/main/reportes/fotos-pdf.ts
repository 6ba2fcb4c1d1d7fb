// Poner las fotos de un informe en su PDF después de imprimirlo.
import type { FotoPanel } from "../servicios/galeria/reportes";

// Las fotos de un informe entran a su PDF ya impreso: el navegador tardaría más de un décimo de segundo en cada una.

/** Lo que basta de un JPEG para que el navegador sepa su tamaño y sus colores. */
const CABECERA = 2048;

/** De un PDF que se lee o se escribe: entre un turno y otro responden las ventanas. */
export const OBJETOS_POR_TURNO = 1000;

export const uriJpeg = (bytes: Uint8Array): string =>
  `data:image/jpeg;base64,${Buffer.from(bytes).toString("base64")}`;

/** La cabecera de una foto, con un comentario que la distingue de las demás. */
function cabeceraDe({ id, bytes }: FotoPanel): Uint8Array {
  const quien = Buffer.from(id);
  return Buffer.concat([
    bytes!.subarray(0, 2),
    Buffer.from([0xff, 0xfe, 0, quien.length + 2]),
    quien,
    bytes!.subarray(2, CABECERA),
  ]);
}

/** Lo que ocupa el lugar de una foto mientras se imprime. */
export const uriCabecera = (foto: FotoPanel): string => uriJpeg(cabeceraDe(foto));

const letras = (bytes: Uint8Array): string => Buffer.from(bytes).toString("latin1");

/** Null si el navegador no dejó alguna como se le dio: queda imprimirlas con el resto. */
export async function ponerFotos(pdf: Uint8Array, fotos: readonly FotoPanel[]): Promise<Uint8Array | null> {
  const { PDFDocument, PDFRawStream } = await import("@cantoo/pdf-lib");
  const documento = await PDFDocument.load(pdf, { updateMetadata: false, parseSpeed: OBJETOS_POR_TURNO });
  const enteras = new Map(fotos.map(foto => [letras(cabeceraDe(foto)), foto.bytes!]));
  const puestas = new Set<string>();
  for (const [ref, objeto] of documento.context.enumerateIndirectObjects()) {
    if (!(objeto instanceof PDFRawStream) || objeto.contents.length > CABECERA * 2) continue;
    const cabecera = letras(objeto.contents);
    const foto = enteras.get(cabecera);
    if (!foto) continue;
    documento.context.assign(ref, PDFRawStream.of(objeto.dict, foto));
    puestas.add(cabecera);
  }
  if (puestas.size < enteras.size) return null;
  return documento.save({ useObjectStreams: false, objectsPerTick: OBJETOS_POR_TURNO });
}

/** La misma página con las fotos dentro. */
export function conFotos(html: string, fotos: readonly FotoPanel[]): string {
  const enteras = new Map(fotos.map(foto => [uriCabecera(foto), foto.bytes!]));
  return html.replace(/data:image\/jpeg;base64,[^"]+/g, uri => {
    const foto = enteras.get(uri);
    return foto ? uriJpeg(foto) : uri;
  });
}
