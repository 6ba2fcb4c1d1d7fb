// Las filas de las vistas: lo guardado junto a lo calculado. La que no cambió conserva su objeto, y así no se
// vuelve a armar ni viaja otra vez a la página. Ninguna se modifica.
import { mismosCampos, tramoCambiado } from "@marevia/engine/util/memoria";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { FilaObra } from "@marevia/shared/base/tipos";
import type { Fila, NombreTabla } from "@marevia/shared/catalogo";
import { itemAgrupar } from "@marevia/shared/metrados/agrupar";
import type { ObraDb } from "../../db/filas/obra-db";
import type { ObraSesion } from "../../db/sesion";
import { alineadas, type Registro } from "../../servicios/filas";

type ConId = { readonly id?: unknown };

/** Lo guardado manda; de lo calculado no viajan los lugares que numera el motor. */
export type FilaVista<N extends NombreTabla, C extends ConId = ConId> = Readonly<Fila<N>> &
  Readonly<Partial<Omit<C, keyof Fila<N> | "idx" | "ordcap">>>;

/**
 * Une registros en uno fijo. Con muchos campos, `{ ...a, ...b }` deja un diccionario, siete veces más lento de
 * armar y de enviar que lo que nace de un constructor propio de su tabla.
 */
function juntador(): <A, B>(a: A, b: B) => A & B {
  const Registro = class {
    constructor(a: unknown, b: unknown) {
      Object.assign(this, a, b);
    }
  };
  return <A, B>(a: A, b: B) => Object.freeze(new Registro(a, b)) as A & B;
}

interface Unidas {
  juntar: ReturnType<typeof juntador>;
  guardadas: readonly object[];
  calculadas: readonly ConId[];
  /** Las calculadas, cada una en el lugar de su fila guardada. */
  suyas: readonly (ConId | undefined)[];
  filas: readonly object[];
}
const sinPrevias = (): Unidas => ({
  juntar: juntador(),
  guardadas: [],
  calculadas: [],
  suyas: [],
  filas: [],
});
const unidas = new WeakMap<ObraDb, Map<string, Unidas>>();

/** Sin los lugares que numera el motor: una fila insertada o borrada cambiaría todas las que la siguen. */
const sinLugares = ({ idx, ordcap, ...resto }: Registro = {}) => resto;

const dicenLoMismo = (a: Registro, b: Registro) => {
  const campos = Object.keys(a);
  return campos.length === Object.keys(b).length && campos.every(campo => a[campo] === b[campo]);
};

/** Cada fila de la tabla con lo que se calculó de ella. Donde coinciden, manda lo guardado, aunque sea vacío. */
export function unir<N extends NombreTabla, C extends ConId>(
  { db }: ObraSesion,
  tabla: N,
  calculadas: readonly C[],
): readonly FilaVista<N, C>[] {
  let tablas = unidas.get(db);
  if (!tablas) unidas.set(db, (tablas = new Map()));
  const guardadas = db.listado<string>(tabla);
  const previas = tablas.get(tabla) ?? sinPrevias();
  if (previas.guardadas === guardadas && previas.calculadas === calculadas) {
    return previas.filas as readonly FilaVista<N, C>[];
  }
  const calculada = alineadas(calculadas, guardadas);
  const suyas = guardadas.map((_, i) => calculada(i));
  const { fin, finPrevio } = tramoCambiado(previas.guardadas, guardadas);
  const filas = guardadas.map((guardada, i) => {
    const j = i < fin ? i : i - fin + finPrevio;
    const igual = previas.guardadas[j] === guardada;
    if (igual && previas.suyas[j] === suyas[i]) return previas.filas[j]!;
    const propios = sinLugares(suyas[i] as Registro | undefined);
    return igual && dicenLoMismo(sinLugares(previas.suyas[j] as Registro | undefined), propios)
      ? previas.filas[j]!
      : previas.juntar(propios, guardada);
  });
  tablas.set(tabla, { juntar: previas.juntar, guardadas, calculadas, suyas, filas });
  return filas as readonly FilaVista<N, C>[];
}

interface Repartidas {
  filas: readonly FilaObra[];
  posiciones: ReadonlyMap<unknown, readonly number[]>;
}
const repartidas = new WeakMap<ObraDb, Map<string, Repartidas>>();

/** Las posiciones de las filas de una partida; casi ninguna edición cambia una fila de partida. */
function posicionesDe(db: ObraDb, tabla: string, par: string): readonly number[] {
  let tablas = repartidas.get(db);
  if (!tablas) repartidas.set(db, (tablas = new Map()));
  const filas = db.listado<string>(tabla);
  const previas = tablas.get(tabla);
  const posiciones =
    previas && mismosCampos(previas.filas, filas, ["par"]) === previas.filas
      ? previas.posiciones
      : agruparPor([...filas.keys()], i => filas[i]!.par);
  tablas.set(tabla, { filas, posiciones });
  return posiciones.get(par) ?? [];
}

/** Como `unir`, solo las filas de una partida: entre decenas de miles, unirlas todas se nota al escribir. */
export function unirDePartida<N extends NombreTabla, C extends ConId>(
  { db }: ObraSesion,
  tabla: N,
  calculadas: readonly C[],
  par: string,
): readonly FilaVista<N, C>[] {
  const guardadas = db.listado<string>(tabla);
  const calculada = alineadas(calculadas, guardadas);
  return posicionesDe(db, tabla, par).map(i => ({ ...calculada(i), ...guardadas[i] }) as FilaVista<N, C>);
}

/** Añade campos a cada fila; la que no cambia y recibe lo mismo conserva su objeto. */
export function anexador<E extends object>() {
  const hechas = new WeakMap<object, E>();
  const juntar = juntador();
  return <F extends object>(filas: readonly F[], campos: (fila: F) => E): readonly (F & E)[] =>
    filas.map(fila => {
      const nuevos = campos(fila);
      const previa = hechas.get(fila);
      if (previa && (Object.keys(nuevos) as (keyof E)[]).every(c => previa[c] === nuevos[c]))
        return previa as F & E;
      const anexada = juntar(fila, nuevos);
      hechas.set(fila, anexada);
      return anexada;
    });
}

/** Descripción e ítem de cada código; el contrato manda sobre el presupuesto. */
const porCodigo = memorizar((partidas: readonly FilaObra[], contrato: readonly FilaObra[]) => {
  const codigos = new Map<unknown, { desc: unknown; item: string | null }>();
  for (const { cod, desc, item, subp } of [...partidas.filter(p => p.tipo === "Partida"), ...contrato])
    if (cod) codigos.set(cod, { desc, item: itemAgrupar(item, subp) || null });
  return codigos;
});
const codigosDe = ({ db }: ObraSesion) => porCodigo(db.listado("partidas"), db.listado("contrato"));

const describir = anexador<{ pdesc: unknown }>();
const numerar = anexador<{ _item: string | null }>();

type DePartida = { readonly par?: unknown };

/** Con la descripción de su partida. */
export function conDescripcion<F extends DePartida>(sesion: ObraSesion, filas: readonly F[]) {
  const codigos = codigosDe(sesion);
  return describir(filas, ({ par }) => ({ pdesc: codigos.get(par)?.desc ?? null }));
}

/** Con el ítem que la agrupa bajo los títulos del presupuesto. */
export function conItem<F extends DePartida>(sesion: ObraSesion, filas: readonly F[]) {
  const codigos = codigosDe(sesion);
  return numerar(filas, ({ par }) => ({ _item: codigos.get(par)?.item ?? null }));
}

type Conteo = Record<string, number>;
/** Sin prototipo: un id viene del archivo y puede llamarse como algo heredado. */
const sinConteo = (): Conteo => Object.create(null);
const adjuntosPorTabla = memorizar((adjuntos: readonly Fila<"adjuntos">[]) => {
  const tablas = new Map<unknown, Conteo>();
  for (const { ref_tbl, ref_id } of adjuntos) {
    if (ref_id === null) continue;
    let conteo = tablas.get(ref_tbl);
    if (!conteo) tablas.set(ref_tbl, (conteo = sinConteo()));
    conteo[ref_id] = (conteo[ref_id] ?? 0) + 1;
  }
  return tablas;
});

/** Cuántos sustentos tiene cada fila de la tabla, por id. */
export const contarAdjuntos = ({ db }: ObraSesion, tabla: string): Readonly<Conteo> =>
  adjuntosPorTabla(db.listado("adjuntos")).get(tabla) ?? sinConteo();
