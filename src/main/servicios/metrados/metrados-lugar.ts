// Dónde va una fila nueva: su `ord` entre las que la rodean.
import { clave, texto } from "@marevia/shared/base/leer";
import type { FilaMetrado, FilaPartida } from "@marevia/shared/metrados/metrados-planilla";

const mayor = (ordenes: readonly number[], sinNinguno: number): number =>
  ordenes.reduce((a, b) => Math.max(a, b), sinNinguno);

/** Lo que toma del hueco cada fila nueva: con la mitad, a las cincuenta seguidas no quedaría ninguno. */
const PARTE_DEL_HUECO = 1 / 1024;

/** Entre qué órdenes cae una fila nueva. */
export interface Hueco {
  readonly tras: number;
  readonly hasta: number;
}
export const ordEn = ({ tras, hasta }: Hueco): number =>
  Number.isFinite(hasta) ? tras + (hasta - tras) * PARTE_DEL_HUECO : tras + 1;

/** Tras todo lo que cuelga del título; sin título, al final. `ambito` son las filas de su subpresupuesto. */
export function huecoTrasTitulo(
  ambito: readonly FilaPartida[],
  titulo: FilaPartida | null,
  todas: readonly FilaPartida[],
): Hueco {
  const sinFin = Number.POSITIVE_INFINITY;
  if (!titulo) return { tras: todas.reduce((a, { ord }) => Math.max(a, ord), 0), hasta: sinFin };
  const prefijo = `${texto(titulo.item)}.`;
  const tras = ambito.reduce(
    (a, { ord, item }) => (ord > a && texto(item).startsWith(prefijo) ? ord : a),
    titulo.ord,
  );
  return { tras, hasta: todas.reduce((a, { ord }) => (ord > tras && ord < a ? ord : a), sinFin) };
}

export const ordTrasTitulo = (...lugar: Parameters<typeof huecoTrasTitulo>): number =>
  ordEn(huecoTrasTitulo(...lugar));

interface Lugar {
  readonly ord: number;
  /** Las que hay que correr para hacerle sitio. */
  readonly mover: readonly { readonly id: string; readonly ord: number }[];
}

const HUECO_MINIMO = 1e-6;
const PASO_MINIMO = 1e-4;

/** El lugar de una fila nueva de la partida: tras la fila dada o tras las suyas, o las del grupo. */
export function lugarFila(
  filas: readonly FilaMetrado[],
  cod: string,
  tras: FilaMetrado | null,
  grupo: string | null = null,
): Lugar {
  const suyas = filas.filter(
    fila => clave(fila.par) === clave(cod) && (grupo === null || fila.grupo === grupo || fila.id === grupo),
  );
  const base =
    tras?.ord ??
    mayor(
      suyas.map(({ ord }) => ord),
      Number.NEGATIVE_INFINITY,
    );
  if (!Number.isFinite(base)) {
    const ultimo = mayor(
      filas.map(({ ord }) => ord),
      0,
    );
    return { ord: ultimo + 1, mover: [] };
  }
  const ordenadas = filas.toSorted((a, b) => a.ord - b.ord);
  const posterior = ordenadas.findIndex(({ ord }) => ord > base);
  if (posterior < 0) return { ord: base + 1, mover: [] };
  const siguiente = ordenadas[posterior]!.ord;
  return siguiente - base > HUECO_MINIMO
    ? { ord: (base + siguiente) / 2, mover: [] }
    : hacerSitio(ordenadas, posterior);
}

/** Corre las menos filas posibles: primero las de antes, que caben hasta donde haya espacio. */
function hacerSitio(ordenadas: readonly FilaMetrado[], posterior: number): Lugar {
  const siguiente = ordenadas[posterior]!.ord;
  const correr = (desde: number, hasta: number, inicio: number, paso: number) =>
    ordenadas.slice(desde, hasta).map(({ id }, i) => ({ id, ord: inicio + paso * (i + 1) }));
  for (let desde = posterior - 1; desde >= 0; desde--) {
    const inicio = ordenadas[desde - 1]?.ord ?? ordenadas[desde]!.ord - 1;
    const corridas = posterior - desde;
    const paso = (siguiente - inicio) / (corridas + 1);
    if (paso > PASO_MINIMO)
      return {
        ord: inicio + paso * (corridas + 0.5),
        mover: correr(desde, posterior, inicio, paso),
      };
  }
  const base = ordenadas[posterior - 1]!.ord;
  for (let hasta = posterior + 1; ; hasta++) {
    const limite = ordenadas[hasta]?.ord ?? ordenadas[hasta - 1]!.ord + 1;
    const paso = (limite - base) / (hasta - posterior + 1);
    if (paso > PASO_MINIMO || hasta >= ordenadas.length)
      return { ord: base + paso, mover: correr(posterior, hasta, base + paso, paso) };
  }
}
