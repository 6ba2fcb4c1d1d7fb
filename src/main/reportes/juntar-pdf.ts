// Junta lo impreso en partes: las hojas de una siguen a las de otra, y también sus etiquetas de accesibilidad.
// Al oírlas, una tabla partida repite su cabecera y continúa.
import {
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFName,
  PDFNumber,
  PDFObjectCopier,
  PDFPage,
  type PDFPageLeaf,
} from "@cantoo/pdf-lib";
import { OBJETOS_POR_TURNO } from "./fotos-pdf";
import { IDIOMA } from "./pagina";

const n = PDFName.of;
const etiquetasDe = ({ catalog }: PDFDocument) => catalog.lookupMaybe(n("StructTreeRoot"), PDFDict);
const lista = (etiquetas: PDFDict, rama: string, clave: string) =>
  etiquetas.lookupMaybe(n(rama), PDFDict)?.lookup(n(clave), PDFArray);

export function abrirParte(pdf: Uint8Array, parte: number): Promise<PDFDocument> {
  // Todas llaman igual a sus celdas de cabecera. El nombre nuevo mide lo mismo: nada cambia de lugar en el archivo.
  const texto = Buffer.from(pdf).toString("latin1");
  const propio = texto.replace(/\(node(?=\d{8}\))/g, `(par${parte}`);
  const opciones = { updateMetadata: false, parseSpeed: OBJETOS_POR_TURNO };
  return PDFDocument.load(Buffer.from(propio, "latin1"), opciones);
}

export function juntarPartes(partes: readonly PDFDocument[]): Promise<Uint8Array> {
  const [junto, ...demas] = partes as [PDFDocument, ...PDFDocument[]];
  const etiquetas = etiquetasDe(junto);
  for (const parte of demas) {
    const copia = PDFObjectCopier.for(parte.context, junto.context);
    const hojasAntes = junto.getPageCount();
    for (const { ref } of parte.getPages()) {
      const hoja = copia.copy(ref);
      junto.addPage(PDFPage.of(junto.context.lookup(hoja) as PDFPageLeaf, hoja, junto));
    }
    const suyas = etiquetasDe(parte);
    if (etiquetas && suyas) agregarEtiquetas(etiquetas, copia.copy(suyas), hojasAntes);
  }
  junto.setLanguage(IDIOMA);
  // Cada hoja halla sus etiquetas por su número.
  if (etiquetas)
    for (const [i, { node }] of junto.getPages().entries()) node.set(n("StructParents"), PDFNumber.of(i));
  return junto.save({ useObjectStreams: false, objectsPerTick: OBJETOS_POR_TURNO });
}

function agregarEtiquetas(etiquetas: PDFDict, suyas: PDFDict, hojasAntes: number): void {
  const documento = suyas.lookup(n("K"), PDFDict);
  documento.set(n("S"), n("NonStruct"));
  documento.set(n("P"), etiquetas.get(n("K"))!);
  lista(etiquetas, "K", "K")?.push(suyas.get(n("K"))!);
  for (const nombres of lista(suyas, "IDTree", "Kids")?.asArray() ?? [])
    lista(etiquetas, "IDTree", "Kids")?.push(nombres);
  for (const dato of lista(suyas, "ParentTree", "Nums")?.asArray() ?? []) {
    const corrido = dato instanceof PDFNumber ? PDFNumber.of(hojasAntes + dato.asNumber()) : dato;
    lista(etiquetas, "ParentTree", "Nums")?.push(corrido);
  }
}
