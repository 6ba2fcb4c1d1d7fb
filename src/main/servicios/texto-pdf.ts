// El texto de un PDF, línea por línea como se ve en la página.
import { agruparPor } from "@marevia/shared/agrupar-por";

const MAX_PAGINAS = 20;

interface Pieza {
  texto: string;
  x: number;
  y: number;
}

export async function textoDePdf(bytes: Uint8Array): Promise<string> {
  const { getDocumentProxy } = await import("unpdf");
  // El lector se queda con los bytes que recibe.
  const documento = await getDocumentProxy(new Uint8Array(bytes), { useSystemFonts: false, verbosity: 0 });
  try {
    const lineas: string[] = [];
    for (let n = 1; n <= Math.min(documento.numPages, MAX_PAGINAS); n++) {
      const pagina = await documento.getPage(n);
      const { items } = await pagina.getTextContent();
      lineas.push(
        ...lineasDePagina(items.flatMap(item => ("str" in item && item.str.trim() ? [aPieza(item)] : []))),
      );
    }
    return lineas.join("\n");
  } finally {
    await documento.destroy();
  }
}

const aPieza = ({ str, transform }: { str: string; transform: number[] }): Pieza => ({
  texto: str,
  x: transform[4] ?? 0,
  y: Math.round(transform[5] ?? 0),
});

const lineasDePagina = (piezas: readonly Pieza[]): string[] =>
  [...agruparPor(piezas, ({ y }) => y)]
    .sort(([a], [b]) => b - a)
    .map(([, linea]) =>
      linea
        .sort((a, b) => a.x - b.x)
        .map(({ texto }) => texto)
        .join(" "),
    );
