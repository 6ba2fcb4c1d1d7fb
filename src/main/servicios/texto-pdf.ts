// El texto de un PDF, línea por línea como se ve en la página.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { leerAparte } from "../db/archivo/leer-aparte";

/**
 * Milliseconds, so 30 seconds; passed to leerAparte along with the memory limit.
 */
const PLAZO_MS = 30_000;
/** El texto de veinte páginas cabe de sobra. */
const MEMORIA_MB = 400;

interface Pieza {
  texto: string;
  x: number;
  y: number;
}

/**
 * Pages stay in document order, and one with no text adds no lines, so a PDF without any text
 * gives "".
 */
export async function textoDePdf(bytes: Uint8Array): Promise<string> {
  const paginas = await leerAparte(leerPiezas, bytes, PLAZO_MS, MEMORIA_MB);
  return paginas.flatMap(lineasDePagina).join("\n");
}

/**
 * Handed over as a value, this function keeps its page limit inside and loads unpdf through
 * cargar, so its body uses nothing from the module's scope.
 */
async function leerPiezas(bytes: Uint8Array, cargar: NodeJS.Require): Promise<Pieza[][]> {
  const MAX_PAGINAS = 20;
  const { getDocumentProxy }: typeof import("unpdf") = cargar("unpdf");
  const documento = await getDocumentProxy(bytes, { useSystemFonts: false, verbosity: 0 });
  const paginas: Pieza[][] = [];
  // Pages are numbered from 1; those after the twentieth are dropped without an error.
  for (let n = 1; n <= Math.min(documento.numPages, MAX_PAGINAS); n++) {
    const pagina = await documento.getPage(n);
    const { items } = await pagina.getTextContent();
    paginas.push(
      items.flatMap(item => {
        // Marked-content items carry no str, and blank pieces would only add stray spaces to the
        // join.
        if (!("str" in item) || !item.str.trim()) return [];
        const [, , , , x = 0, y = 0]: number[] = item.transform;
        // Rounding lets pieces with slightly different baselines share a line: 699.8 and 700.2
        // both become 700.
        return [{ texto: item.str, x, y: Math.round(y) }];
      }),
    );
  }
  return paginas;
}

/**
 * PDF y grows upwards, so the descending sort puts the top line first: y 700 comes before y 650.
 */
const lineasDePagina = (piezas: readonly Pieza[]): string[] =>
  [...agruparPor(piezas, ({ y }) => y)]
    .sort(([a], [b]) => b - a)
    .map(([, linea]) =>
      linea
        .sort((a, b) => a.x - b.x)
        .map(({ texto }) => texto)
        .join(" "),
    );
