// El informe y el panel fotográfico en PDF, con el número de página de cada sección en el índice.
import type { IdentidadReporte } from "@marevia/shared/texto/membrete";
import { leerAparte } from "../../db/archivo/leer-aparte";
import type { Escritorio } from "../../escritorio/contrato";
import type { BloqueInforme, ModeloInforme } from "../../puente/informe-residente/bloques";
import type { FotoPanel } from "../../servicios/galeria/reportes";
import { marcoDeHoja, paginaHtml } from "../pagina";
import { buscarFuentes, conArchivos, imprimirHtml } from "../pdf";
import { CSS_DOC, cuerpoInforme } from "./documento";

type Imprime = Pick<Escritorio, "impresora" | "rutas">;

/** Lo que un documento necesita del programa. */
export interface Taller {
  escritorio: Imprime;
  /** La carpeta de la página, que tiene la tipografía. */
  dirRenderer: string;
  identidad: IdentidadReporte;
}

interface Paginas {
  total: number;
  /** La página de cada destino con nombre, desde 1. */
  destinos: Map<string, number>;
}

/** De un PDF que no se deja leer solo se pierden los números del índice. */
const paginasDe = (pdf: Uint8Array): Promise<Paginas | null> =>
  leerAparte(leerPaginas, pdf).catch(() => null);

async function leerPaginas(pdf: Uint8Array, cargar: NodeJS.Require): Promise<Paginas> {
  const { getDocumentProxy }: typeof import("unpdf") = cargar("unpdf");
  const documento = await getDocumentProxy(pdf, { verbosity: 0 });
  const destinos = new Map<string, number>();
  for (const [nombre, destino] of await documento.getDestinations())
    destinos.set(decodeURIComponent(nombre), (await documento.getPageIndex(destino[0])) + 1);
  return { total: documento.numPages, destinos };
}

export const fotosDe = ({ secciones }: ModeloInforme) =>
  secciones.flatMap(({ bloques }) =>
    bloques.flatMap(bloque => (bloque.tipo === "fotos" ? bloque.fotos : [])),
  );

export async function pdfInforme(
  { escritorio, dirRenderer, identidad }: Taller,
  modelo: ModeloInforme,
): Promise<{ bytes: Uint8Array; paginas: number | null }> {
  const titulo = `${modelo.titulo} · Período\u00a0${modelo.per}`;
  const estilos = CSS_DOC + marcoDeHoja(modelo.obra, titulo, identidad.membrete, identidad);
  const imprimir = (fotos: readonly FotoPanel[], paginas?: Paginas["destinos"]) => {
    const cuerpo = cuerpoInforme(modelo, { identidad, paginas });
    const html = paginaHtml({ titulo, estilos, cuerpo }, buscarFuentes(dirRenderer));
    return imprimirHtml(escritorio, html, {}, fotos);
  };
  const fotos = fotosDe(modelo);
  if (!modelo.indice) {
    const bytes = await imprimir(fotos);
    return { bytes, paginas: (await paginasDe(bytes))?.total ?? null };
  }
  // Para saber en qué página empieza cada sección bastan los lugares de las fotos.
  const medidas = await paginasDe(await imprimir([]));
  return { bytes: await imprimir(fotos, medidas?.destinos), paginas: medidas?.total ?? null };
}

const NITIDEZ = 2;

/** Null si no se pudo dibujar: el documento lo dice en su lugar. */
export async function svgAPng(
  { escritorio: { impresora, rutas }, dirRenderer }: Taller,
  { svg, ancho, alto }: Extract<BloqueInforme, { tipo: "grafico" }>,
): Promise<Uint8Array | null> {
  const tamano = { ancho: ancho * NITIDEZ, alto: alto * NITIDEZ };
  const estilos = `body{margin:0;overflow:hidden}svg{display:block;width:${tamano.ancho}px;height:${tamano.alto}px}`;
  const html = paginaHtml({ titulo: "", estilos, cuerpo: svg }, buscarFuentes(dirRenderer));
  const dibujo = conArchivos(rutas.temporal, [html], ([archivo]) => impresora.capturar(archivo!, tamano));
  return dibujo.catch(() => null);
}
