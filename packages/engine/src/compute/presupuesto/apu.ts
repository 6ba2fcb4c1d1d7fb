// Análisis de precios unitarios: cada línea toma su recurso y su partida, y cada partida su precio.

import type {
  AnalisisPartida,
  CalcApu,
  CalcPartidaBase,
  CalcRecurso,
  Celda,
  FilaApu,
  FilaPartida,
  FilaRecurso,
} from "../../tipos";
import { claveDe, clavesDe } from "../../util/agg";
import { conservar, porValor, rehacerTramo, type Tramo, tramoCambiado } from "../../util/memoria";
import { blank, cell, empty, Matcher, SUM, type Valor } from "../../util/xl";
import { analizar, type RefPartida, type RefRecurso } from "./analisis";

export interface LineaApu {
  fila: FilaApu;
  calc: CalcApu;
}

/** El de un grupo, con sus líneas. */
interface Analisis extends AnalisisPartida {
  filas: readonly CalcApu[];
}
const SIN_ANALISIS: Analisis = { lineas: 0, parcial: 0, observadas: [], filas: [] };

/** Las líneas de una partida solo dependen unas de otras: al editar una se rehacen las suyas. */
export interface HojaApu {
  /** Todas, en el orden de la tabla: son decenas de miles y casi ninguna edición las pide. */
  filas(): readonly CalcApu[];
  observadas: CalcApu[];
  /** El análisis de una partida por su código. */
  analisisDe(cod: Valor): AnalisisPartida;
  lineasDe(cod: Valor): readonly LineaApu[];
  datos: DatosApu;
  /** Clave de la partida de cada línea. */
  claves: readonly Celda[];
  grupos: Grupos;
  /** El de cada grupo. */
  analisis: readonly Analisis[];
  recursos: Directorio<RefRecurso>;
  partidas: Directorio<RefPartida>;
}

/** Las líneas de una misma partida. Valen mientras ninguna línea cambie de clave. */
interface Grupos {
  lineas: readonly (readonly number[])[];
  /** El lugar del grupo de una clave. */
  lugares: ReadonlyMap<Celda, number>;
  /** Los de un código. */
  de(cod: Valor): readonly number[];
}

export interface DatosApu {
  filas: readonly FilaApu[];
  partidas: readonly FilaPartida[];
  base: readonly CalcPartidaBase[];
  recursos: readonly FilaRecurso[];
  calcRecursos: readonly CalcRecurso[];
  /** Aportes a 4 decimales y parciales al céntimo en cada línea. */
  s10: boolean;
}

interface Directorio<R> {
  refs: readonly R[];
  posiciones: Matcher;
  de(cod: Valor): R | undefined;
}

/** Aparte: una función que naciera junto al directorio anterior lo tendría en memoria, y ese a los suyos. */
const buscarEn = <R>(refs: readonly R[], posiciones: Matcher): Directorio<R>["de"] =>
  porValor(cod => (blank(cod) ? undefined : refs[posiciones.pos(cod) - 1]));

function directorio<R extends { fila: { cod: Valor } }>(
  nuevas: R[],
  anterior: Directorio<R> | undefined,
): Directorio<R> {
  const refs = conservar(anterior?.refs, nuevas);
  const mismos =
    anterior?.refs.length === refs.length &&
    refs.every((r, i) => r === anterior.refs[i] || r.fila.cod === anterior.refs[i]!.fila.cod);
  const posiciones = mismos ? anterior.posiciones : new Matcher(refs.map(r => r.fila.cod));
  return { refs, posiciones, de: buscarEn(refs, posiciones) };
}

function directorioDeRecursos(
  { recursos, calcRecursos }: DatosApu,
  anterior?: HojaApu,
): Directorio<RefRecurso> {
  if (anterior?.datos.recursos === recursos && anterior.datos.calcRecursos === calcRecursos)
    return anterior.recursos;
  const refs = recursos.map((fila, i): RefRecurso => ({ fila, est: calcRecursos[i]!.est }));
  return directorio(refs, anterior?.recursos);
}

function directorioDePartidas({ partidas, base }: DatosApu, anterior?: HojaApu): Directorio<RefPartida> {
  if (anterior?.datos.partidas === partidas && anterior.datos.base === base) return anterior.partidas;
  const previas = anterior?.partidas.refs ?? [];
  const refs = partidas.map((fila, i): RefPartida => {
    const { jore, met } = base[i]!;
    const previa = previas[i];
    return previa?.fila === fila && previa.jore === jore && previa.met === met ? previa : { fila, jore, met };
  });
  return directorio(refs, anterior?.partidas);
}

/** Los códigos de las fichas que cambiaron, con su código de antes y el de ahora. */
function codigosCambiados(
  antes: readonly { fila: { cod: Valor } }[],
  ahora: readonly { fila: { cod: Valor } }[],
): Set<Celda> {
  const cambiados = new Set<Celda>();
  const { inicio, fin, finPrevio } = tramoCambiado(antes, ahora);
  for (let i = inicio; i < Math.max(fin, finPrevio); i++) {
    if (fin === finPrevio && antes[i] === ahora[i]) continue;
    if (i < finPrevio) cambiados.add(claveDe(antes[i]!.fila.cod));
    if (i < fin) cambiados.add(claveDe(ahora[i]!.fila.cod));
  }
  return cambiados;
}

/** Las claves de las líneas; casi ninguna edición cambia de partida a una línea. */
function clavesDeLineas(filas: readonly FilaApu[], tramo: Tramo, previa?: HojaApu): readonly Celda[] {
  const clave = porValor(claveDe);
  const claveDeLinea = (l: FilaApu) => clave(l.par);
  if (!previa) return filas.map(claveDeLinea);
  const { inicio, fin, finPrevio } = tramo;
  const sinMover = filas.slice(inicio, fin).every((l, i) => claveDeLinea(l) === previa.claves[inicio + i]);
  return fin === finPrevio && sinMover
    ? previa.claves
    : rehacerTramo(previa.claves, filas, tramo, claveDeLinea);
}

type Hoja = Pick<HojaApu, "datos" | "claves" | "recursos" | "partidas">;

/** Las partidas cuyas líneas cambiaron, o cambió algo de lo que leen: su ficha o la de un recurso. */
function partidasPorRehacer(
  { datos, claves, recursos, partidas }: Hoja,
  tramo: Tramo,
  previa: HojaApu,
): Set<Celda> {
  const cambiadas = codigosCambiados(previa.partidas.refs, partidas.refs);
  for (let i = tramo.inicio; i < tramo.fin; i++) cambiadas.add(claves[i]!);
  for (let i = tramo.inicio; i < tramo.finPrevio; i++) cambiadas.add(previa.claves[i]!);
  const deRecursos = codigosCambiados(previa.recursos.refs, recursos.refs);
  if (deRecursos.size > 0)
    datos.filas.forEach((l, i) => {
      if (deRecursos.has(claveDe(l.rec))) cambiadas.add(claves[i]!);
    });
  return cambiadas;
}

function agrupar(claves: readonly Celda[]): Grupos {
  const lineas: number[][] = [];
  const lugares = new Map<Celda, number>();
  let suyas: number[] = [];
  claves.forEach((clave, i) => {
    // Las de una partida van casi siempre seguidas.
    if (i === 0 || clave !== claves[i - 1]) {
      const lugar = lugares.get(clave) ?? lineas.push([]) - 1;
      lugares.set(clave, lugar);
      suyas = lineas[lugar]!;
    }
    suyas.push(i);
  });
  const de = porValor((cod: Valor) => clavesDe(cod).flatMap(clave => lugares.get(clave) ?? []));
  return { lineas, lugares, de };
}

/** El análisis anterior de cada grupo, en una lista nueva. */
const analisisPrevios = (grupos: Grupos, previa?: HojaApu): Analisis[] =>
  previa?.grupos === grupos
    ? previa.analisis.slice()
    : Array.from(
        grupos.lugares.keys(),
        clave => previa?.analisis[previa.grupos.lugares.get(clave)!] ?? SIN_ANALISIS,
      );

export function apu(datos: DatosApu, anterior?: HojaApu): HojaApu {
  const previa = anterior?.datos.s10 === datos.s10 ? anterior : undefined;
  const { filas, s10 } = datos;
  const tramo = tramoCambiado(previa?.datos.filas ?? [], filas);
  const hoja: Hoja = {
    datos,
    claves: clavesDeLineas(filas, tramo, previa),
    recursos: directorioDeRecursos(datos, previa),
    partidas: directorioDePartidas(datos, previa),
  };
  // Casi ninguna edición cambia las claves, y los grupos siguen valiendo.
  const grupos = previa?.claves === hoja.claves ? previa.grupos : agrupar(hoja.claves);
  const { lineas, lugares } = grupos;
  const analisis = analisisPrevios(grupos, previa);

  for (const clave of previa ? partidasPorRehacer(hoja, tramo, previa) : lugares.keys()) {
    const lugar = lugares.get(clave);
    if (lugar === undefined) continue;
    const suyas = lineas[lugar]!.map(i => filas[i]!);
    const recursos = suyas.map(l => hoja.recursos.de(l.rec));
    const nuevas = analizar(suyas, hoja.partidas.de(suyas[0]!.par), recursos, s10);
    analisis[lugar] = {
      filas: nuevas,
      lineas: nuevas.length,
      parcial: cell(() => SUM(nuevas.map(c => c.parcial))),
      observadas: nuevas.filter(c => c.est !== "OK" && c.est !== ""),
    };
  }
  const observadas: CalcApu[] = [];
  for (const suyo of analisis) observadas.push(...suyo.observadas);
  return {
    ...hoja,
    filas: enSuLugar(grupos, analisis),
    observadas,
    grupos,
    analisis,
    analisisDe: buscador(grupos, analisis),
    lineasDe: buscadorDeLineas(filas, grupos, analisis),
  };
}

function enSuLugar({ lineas }: Grupos, analisis: readonly Analisis[]): HojaApu["filas"] {
  let todas: CalcApu[] | undefined;
  const reunir = () => {
    const filas = new Array<CalcApu>(lineas.reduce((n, suyas) => n + suyas.length, 0));
    lineas.forEach((suyas, lugar) => {
      const calculadas = analisis[lugar]!.filas;
      for (let i = 0; i < suyas.length; i++) filas[suyas[i]!] = calculadas[i]!;
    });
    return filas;
  };
  return () => (todas ??= reunir());
}

const buscadorDeLineas =
  (filas: readonly FilaApu[], { de, lineas }: Grupos, analisis: readonly Analisis[]): HojaApu["lineasDe"] =>
  cod =>
    de(cod)
      .flatMap(lugar =>
        lineas[lugar]!.map((i, n) => ({ i, fila: filas[i]!, calc: analisis[lugar]!.filas[n]! })),
      )
      .sort((a, b) => a.i - b.i);

/** Da siempre el mismo objeto mientras no cambien las líneas de la partida. */
function buscador(grupos: Grupos, analisis: readonly AnalisisPartida[]): HojaApu["analisisDe"] {
  return cod => {
    const suyos = grupos.de(cod);
    if (suyos.length === 1 && !empty(cod)) return analisis[suyos[0]!]!;
    // Una partida sin código tiene como líneas las filas en blanco del rango: vale 0 y no anula el total.
    const lineas = suyos.reduce((n, lugar) => n + analisis[lugar]!.lineas, empty(cod) ? 1 : 0);
    if (lineas === 0) return SIN_ANALISIS;
    return { lineas, parcial: cell(() => SUM(suyos.map(lugar => analisis[lugar]!.parcial))), observadas: [] };
  };
}
