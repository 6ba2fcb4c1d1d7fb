// Lo que cada etapa del cálculo recuerda de la corrida anterior. Nada de esto cambia un resultado: una etapa
// se repite en cuanto cambia algo de lo que lee.

/** Las filas de `inicio` a `fin` no estaban en la lista previa, donde ocupaban hasta `finPrevio`. */
export interface Tramo {
  inicio: number;
  fin: number;
  finPrevio: number;
}

/** El tramo que cambió entre dos listas: una edición deja iguales el principio y el final. */
export function tramoCambiado(previas: readonly unknown[], filas: readonly unknown[]): Tramo {
  const comun = Math.min(previas.length, filas.length);
  let inicio = previas === filas ? comun : 0;
  while (inicio < comun && previas[inicio] === filas[inicio]) inicio++;
  let fin = filas.length;
  let finPrevio = previas.length;
  while (fin > inicio && finPrevio > inicio && previas[finPrevio - 1] === filas[fin - 1]) {
    fin--;
    finPrevio--;
  }
  return { inicio, fin, finPrevio };
}

/** La misma función, que calcula una sola vez cada valor: en una columna larga se repiten, y muchos van seguidos. */
export function porValor<A, B>(calcular: (valor: A) => B): (valor: A) => B {
  const hechos = new Map<A, B>();
  let ultimo: A;
  let hecho: B | undefined;
  return valor => {
    if (hecho !== undefined && valor === ultimo) return hecho;
    ultimo = valor;
    hecho = hechos.get(valor);
    if (hecho === undefined) hechos.set(valor, (hecho = calcular(valor)));
    return hecho;
  };
}

/** Lo calculado para cada fila, repitiendo solo el tramo que cambió. */
export function rehacerTramo<F, T>(
  previos: readonly T[],
  filas: readonly F[],
  { inicio, fin, finPrevio }: Tramo,
  hacer: (fila: F, i: number) => T,
): T[] {
  const iguales = previos.length === filas.length;
  const lista = iguales ? previos.slice() : new Array<T>(filas.length);
  for (let i = inicio; i < fin; i++) lista[i] = hacer(filas[i]!, i);
  if (iguales) return lista;
  for (let i = 0; i < inicio; i++) lista[i] = previos[i]!;
  for (let i = fin; i < filas.length; i++) lista[i] = previos[i - fin + finPrevio]!;
  return lista;
}

/** La lista anterior mientras la nueva diga lo mismo en esos campos: lo que solo lee de ellos no se repite. */
export function mismosCampos<F extends object>(
  anterior: readonly F[] | undefined,
  filas: readonly F[],
  campos: readonly (keyof F)[],
): readonly F[] {
  if (anterior?.length !== filas.length) return filas;
  const { inicio, fin } = tramoCambiado(anterior, filas);
  for (let i = inicio; i < fin; i++) if (!dicenLoMismo(anterior[i]!, filas[i]!, campos)) return filas;
  return anterior;
}

/** La lista anterior cuando la nueva tiene lo mismo: quien calculó con ella no repite nada. */
export function conservarLista<T>(anterior: readonly T[] | undefined, nueva: readonly T[]): readonly T[] {
  const igual = anterior?.length === nueva.length && tramoCambiado(anterior, nueva).inicio === nueva.length;
  return igual ? anterior : nueva;
}

export const dicenLoMismo = <T extends object>(
  a: T,
  b: T,
  campos: readonly (keyof T)[] = Object.keys(b) as (keyof T)[],
): boolean => a === b || campos.every(campo => a[campo] === b[campo]);

/**
 * Las filas nuevas, con el objeto anterior de cada una cuando dice lo mismo: quien lo usó no se repite. Se busca
 * en su posición, también contada desde el final: una fila insertada o borrada corre a las que la siguen. Si todas
 * dicen lo mismo, es la lista anterior.
 */
export function conservar<T extends object>(
  anteriores: readonly T[] | undefined,
  filas: readonly T[],
): readonly T[] {
  if (!anteriores) return filas;
  const campos = Object.keys(filas[0] ?? {}) as (keyof T)[];
  const corrida = anteriores.length - filas.length;
  const lista = filas.map((fila, i) => {
    const igual = (previa?: T) => (previa && dicenLoMismo(previa, fila, campos) ? previa : undefined);
    return igual(anteriores[i]) ?? igual(anteriores[i + corrida]) ?? fila;
  });
  return conservarLista(anteriores, lista);
}

interface Resultado {
  lee: readonly unknown[];
  valor: unknown;
}

/** Corridas que se recuerdan de cada etapa: la del corte de la obra y las de otros cortes o parámetros. */
const CORRIDAS = 4;

/** El cálculo de hoy y el de los períodos cerrados se alternan: cada uno sigue del suyo. */
function masParecida(corridas: readonly Resultado[], lee: readonly unknown[]): Resultado | undefined {
  const iguales = (r: Resultado) => lee.filter((v, k) => Object.is(v, r.lee[k])).length;
  return corridas.toSorted((a, b) => iguales(b) - iguales(a))[0];
}

const NADA: readonly unknown[] = [];

interface PorFila {
  comun: readonly unknown[];
  filas: readonly unknown[];
  otros: readonly unknown[];
  lista: readonly object[];
}

export class Memoria {
  readonly #etapas = new Map<string, Resultado[]>();

  /**
   * El valor de una etapa mientras sea idéntico todo lo que `lee` (listas inmutables y valores sueltos). Si no,
   * la repite y le da el valor que leyó lo más parecido, para que rehaga solo lo que cambió; ese valor no se
   * modifica.
   */
  etapa<T>(
    nombre: string,
    lee: readonly unknown[],
    hacer: (anterior: T | undefined) => T,
    recordadas = CORRIDAS,
  ): T {
    let corridas = this.#etapas.get(nombre);
    if (!corridas) this.#etapas.set(nombre, (corridas = []));
    const i = corridas.findIndex(
      r => r.lee.length === lee.length && r.lee.every((v, k) => Object.is(v, lee[k])),
    );
    const corrida =
      i >= 0 ? corridas.splice(i, 1)[0]! : { lee, valor: hacer(masParecida(corridas, lee)?.valor as T) };
    corridas.unshift(corrida);
    if (corridas.length > recordadas) corridas.pop();
    return corrida.valor as T;
  }

  /**
   * Un valor por fila. Mientras no cambie lo que leen en común, solo se repite el de las filas que cambiaron, o
   * cambió lo que `otros` dice de ellas. Lo que dependa de su posición va en lo común.
   */
  porFila<F, T extends object>(
    nombre: string,
    comun: readonly unknown[],
    filas: readonly F[],
    hacer: (fila: F, i: number) => T,
    otros: readonly unknown[] = NADA,
  ): readonly T[] {
    return this.etapa<PorFila>(nombre, [...comun, filas, otros], anterior => {
      const previo = anterior?.comun.every((v, k) => Object.is(v, comun[k])) ? anterior : null;
      const previas = anterior?.lista as T[] | undefined;
      const corrida = previo ? previo.filas.length - filas.length : 0;
      const esLaMisma = (i: number, j: number) =>
        previo!.filas[j] === filas[i] && previo!.otros[j] === otros[i];
      const lista = filas.map((fila, i) => {
        if (previo && esLaMisma(i, i)) return previas![i]!;
        if (previo && corrida !== 0 && esLaMisma(i, i + corrida)) return previas![i + corrida]!;
        return hacer(fila, i);
      });
      return { comun, filas, otros, lista: conservar(previas, lista) };
    }).lista as readonly T[];
  }
}
