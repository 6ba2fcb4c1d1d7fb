// Tablas con más columnas de las que caben en la hoja: se reparten en bloques que repiten las columnas fijas.
import {
  atributos,
  CELDA_DE_CIFRA,
  type ColumnaLista,
  celdasDe,
  celdasFranja,
  columnas,
  type Franja,
  titular,
} from "./lista";
import { esc } from "./pagina";

interface ColumnaAncha {
  /** Celda de cabecera, en HTML. */
  th: string;
  /** Ancho fijo, en puntos. */
  pt?: number;
  /** Ancho en em; sin él se mide por sus textos. */
  em?: number;
}

export interface TablaPorBloques {
  /** A la izquierda de cada bloque. */
  fijas: readonly ColumnaAncha[];
  cols: readonly ColumnaAncha[];
  /** Solo a la derecha del último bloque. */
  finales?: readonly ColumnaAncha[];
  filas: readonly {
    /** Atributos de la fila, como una clase. */
    attrs?: string;
    /** Todas las celdas fijas juntas. */
    fijas: string;
    cols: readonly string[];
    finales?: readonly string[];
  }[];
  /** Título de cada bloque cuando hay varios. */
  rotulo?: (primera: number, ultima: number, bloque: number, bloques: number) => string;
}

const MM = 72 / 25.4;
/** De una hoja apaisada. */
export const ANCHO_PT = 275 * MM;
const HOLGURA = 0.97;
/** Relleno y reglas de cada columna medida. */
const RELLENO_PT = 8.5;
const FUENTE_MAX = 8.4;
const FUENTE_MIN = 7;
/** Una tabla así de corta no se parte entre dos hojas. */
const FILAS_JUNTAS = 16;

// ——— Medir ———

const OTRO = 0.6;
const ANCHOS = new Map<string, number>();
for (const [letras, ancho] of [
  ["0123456789", 0.65],
  [".,:;' ", 0.28],
  ["ABCDEFGHIJKLMNOPQRSTUVWXYZÁÉÍÓÚÑ", 0.7],
  ["abcdefghijklmnopqrstuvwxyzáéíóúñü", 0.53],
] as const) {
  for (const letra of letras) ANCHOS.set(letra, ancho);
}

/** Ancho aproximado de un texto, en em. */
export function emDe(texto: string): number {
  let em = 0;
  for (const letra of texto) em += ANCHOS.get(letra) ?? OTRO;
  return em;
}

export function emCelda(html: string): number {
  const cabecera = /^<th\b([^>]*)>/.exec(html);
  const envuelve = cabecera && /white-space:\s*normal|class="[^"]*\benv\b/.test(cabecera[1]!);
  const texto = html
    .replace(/<br\b[^>]*>/g, "\n")
    .replace(/<[^>]*>/g, "")
    .replace(/&(?:amp|lt|gt|quot|nbsp|#\w+);/g, "&");
  const piezas = texto.split(envuelve ? /\s+/ : "\n");
  const em = Math.max(...piezas.map(pieza => emDe(pieza.trim())));
  return cabecera ? em * 1.02 : em;
}

interface Medida {
  pt: number;
  em: number;
}

function medir({ th, pt, em }: ColumnaAncha, celdas: () => Iterable<number>): Medida {
  if (pt !== undefined) return { pt, em: 0 };
  let ancho = em ?? emCelda(th);
  if (em === undefined) for (const otro of celdas()) ancho = Math.max(ancho, otro);
  return { pt: RELLENO_PT, em: ancho };
}

const sumar = (medidas: readonly Medida[]): Medida =>
  medidas.reduce((a, b) => ({ pt: a.pt + b.pt, em: a.em + b.em }), { pt: 0, em: 0 });

// ——— Repartir ———

interface PlanBloques {
  /** Primera y última columna de cada bloque; uno vacío cuando no hay columnas. */
  bloques: [primera: number, ultima: number][];
  /** Tamaño de letra, en puntos. */
  fuente: number;
}

/** Los menos bloques con que todo se lee a 7 puntos o más. */
export function planBloques(tabla: TablaPorBloques): PlanBloques {
  const { cols, finales = [], filas } = tabla;
  const ancho = ANCHO_PT * HOLGURA;
  const fijas = sumar(tabla.fijas.map(c => medir(c, () => [])));
  const medidas = cols.map((c, i) => medir(c, () => filas.map(f => emCelda(f.cols[i] ?? ""))));
  const ultimas = sumar(finales.map((c, i) => medir(c, () => filas.map(f => emCelda(f.finales?.[i] ?? "")))));

  for (let n = 1; ; n++) {
    const porBloque = Math.max(1, Math.ceil(cols.length / n));
    const bloques: PlanBloques["bloques"] = [];
    for (let d = 0; d < cols.length || d === 0; d += porBloque)
      bloques.push([d, Math.min(d + porBloque, cols.length) - 1]);
    const fuentes = bloques.map(([d, h], i) => {
      const suyas = [fijas, ...medidas.slice(d, h + 1)];
      const { pt, em } = sumar(i === bloques.length - 1 ? [...suyas, ultimas] : suyas);
      return em === 0 ? FUENTE_MAX : (ancho - pt) / em;
    });
    const fuente = Math.min(...fuentes);
    if (fuente >= FUENTE_MIN || n >= cols.length) {
      const recortada = Math.floor(fuente * 10) / 10;
      return { bloques, fuente: Math.min(FUENTE_MAX, Math.max(FUENTE_MIN, recortada)) };
    }
  }
}

export function tablaAncha(tabla: TablaPorBloques): string {
  const { fijas, cols, finales = [], filas, rotulo } = tabla;
  const { bloques, fuente } = planBloques(tabla);
  const estilo = `font-size:${fuente}pt${filas.length <= FILAS_JUNTAS ? ";break-inside:avoid" : ""}`;
  const cabeceras = (columnas: readonly ColumnaAncha[]) => columnas.map(({ th }) => th).join("");
  return bloques
    .map(([d, h], i) => {
      const ultimo = i === bloques.length - 1;
      const titulo =
        rotulo && bloques.length > 1
          ? `<div class="rotulo-tabla">${rotulo(d, h, i, bloques.length)}</div>`
          : "";
      const cabeza = cabeceras(fijas) + cabeceras(cols.slice(d, h + 1)) + (ultimo ? cabeceras(finales) : "");
      const cuerpo = filas.map(fila => {
        const resto = ultimo ? (fila.finales ?? []).join("") : "";
        const attrs = fila.attrs?.trim();
        return `<tr${attrs ? ` ${attrs}` : ""}>${fila.fijas}${fila.cols.slice(d, h + 1).join("")}${resto}</tr>`;
      });
      // Juntos en su caja, el título sigue a su tabla y las firmas que vengan detrás no quedan solas.
      const tabla = `<table class="ancha" style="${estilo}"><thead><tr>${cabeza}</tr></thead><tbody>${cuerpo.join("")}</tbody></table>`;
      return titulo ? `<div>${titulo}${tabla}</div>` : tabla;
    })
    .join("");
}

/** "Períodos P1 a P12 (parte 1 de 2)". */
export const rotuloBloques =
  (nombres: readonly string[], plural = "Períodos", singular = "Período") =>
  (primera: number, ultima: number, bloque: number, bloques: number): string => {
    const [d, h] = [esc(nombres[primera]), esc(nombres[ultima])];
    const columnas = primera === ultima ? `${singular} ${d}` : `${plural} ${d} a ${h}`;
    return `${columnas} (parte ${bloque + 1} de ${bloques})`;
  };

// ——— Con las columnas de una lista ———

interface ListaAncha<F> {
  fijas: readonly ColumnaLista<F>[];
  cols: readonly ColumnaLista<F>[];
  finales?: readonly ColumnaLista<F>[];
  filas: readonly F[];
  /** Lo que un título o un total lleva en lugar de las columnas fijas. */
  franja?: (fila: F) => Franja | undefined;
  deFila?: (fila: F) => string;
  rotulo?: TablaPorBloques["rotulo"];
}

export function listaAncha<F>(ancha: ListaAncha<F>): string {
  const { fijas, cols, finales = [], filas, franja, deFila, rotulo } = ancha;
  const impresas = filas.map(fila => ({
    ...{ fila, suya: franja?.(fila), fijas: celdasDe(fijas, fila) },
    ...{ cols: celdasDe(cols, fila), finales: celdasDe(finales, fila) },
  }));
  const medida = (columna: ColumnaLista<F>): ColumnaAncha => {
    const { pt, em } = columna.forma;
    return { th: titular(columna), pt, em };
  };
  return tablaAncha({
    fijas: fijas.map((columna, i) => {
      const propia = medida(columna);
      if (propia.pt !== undefined || propia.em !== undefined) return propia;
      // Las últimas celdas de una franja están en su columna.
      const celdas = impresas.map(({ suya, fijas: suyas }) =>
        suya ? (suya.datos.despues?.at(i - fijas.length) ?? "") : suyas[i]!,
      );
      const em = celdas.reduce((ancho, suya) => Math.max(ancho, emCelda(suya)), emCelda(propia.th));
      return { ...propia, em };
    }),
    cols: cols.map(medida),
    finales: finales.map(medida),
    filas: impresas.map(({ fila, suya, ...celdas }) => ({
      ...celdas,
      attrs: suya ? atributos(suya.datos.clase, suya.datos.estilo) : atributos(deFila?.(fila)),
      fijas: suya ? celdasFranja(suya, fijas.length) : celdas.fijas.join(""),
    })),
    rotulo,
  });
}

/** Con una columna por período, que da su celda entera. */
export function listaPeriodos<F>(
  np: number,
  celda: (fila: F, i: number) => string,
  resto: Omit<ListaAncha<F>, "cols" | "rotulo">,
): string {
  const nombres = Array.from({ length: np }, (_, i) => `P${i + 1}`);
  const cols = columnas<F>(
    ...nombres.map((nombre, i) => [nombre, (fila: F) => celda(fila, i), CELDA_DE_CIFRA] as const),
  );
  return listaAncha({ ...resto, cols, rotulo: rotuloBloques(nombres) });
}
