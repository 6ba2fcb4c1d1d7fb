// Qué se importaría de una fuente, antes de escribir nada.

import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave, texto, vacio } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import { compararItem } from "@marevia/shared/metrados/agrupar";
import {
  type ClasificacionPlanilla,
  COLUMNAS_PLANILLA,
  clasificar,
  type DestinoImportado,
  type MapeoColumnas,
  rotuloSubpresupuesto,
} from "@marevia/shared/metrados/metrados-importar";
import {
  emparejar,
  normalizarDesc,
  titulosDe,
  ubicarPartidas,
} from "@marevia/shared/metrados/metrados-importar-destinos";
import {
  esPartida,
  type FilaPartida,
  type FormaPlanilla,
  formaPartida,
} from "@marevia/shared/metrados/metrados-planilla";
import type { ObraSesion } from "../../db/sesion";
import { deCodigo, type Registro } from "../filas";
import type { Pedido } from "../operaciones";
import { esSubpPropio } from "../presupuesto/subpresupuestos-filas";
import { type FuenteObra, type FuentePlanilla, type HojaImportada, MAX_COLS } from "./importar-metrados-leer";
import { metradoDe } from "./metrados-filas";
import { type AdaptacionMetrados, adaptarMetrados } from "./metrados-motor";

/**
 * The labels complete sentences such as "usa la planilla en metros (largo)", so they must still
 * read well after those words. The Record type demands one for every form.
 */
export const NOMBRE_FORMA: Readonly<Record<FormaPlanilla, string>> = {
  lin: "en metros (largo)",
  area: "en m2 (dos medidas)",
  vol: "por volumen (largo × ancho × alto)",
  secc: "por secciones (distancia y áreas)",
  acero: "de acero",
  cant: "por cantidad",
};

/** El subpresupuesto que recibe lo importado; vacío si la obra no los tiene. */
export function subpDeImportacion({ db }: ObraSesion, pedido: unknown): string {
  // Rows with a blank code are dropped first, so a request without a subpresupuesto cannot match
  // one of them.
  const subps = db.listado("subpresupuestos").filter(({ cod }) => !vacio(cod));
  // A requested code that is not found raises no error: the choice falls to the first row for
  // which esSubpPropio is false, and then to the first of all.
  const elegido =
    subps.find(({ cod }) => clave(cod) === clave(pedido)) ?? subps.find(s => !esSubpPropio(s)) ?? subps[0];
  return clave(elegido?.cod);
}

/**
 * sp must already have gone through clave, because only the row side is normalised here. An empty
 * sp means no filter and returns the same array.
 */
export const delSubp = <F extends FilaPartida>(partidas: readonly F[], sp: string): readonly F[] =>
  sp === "" ? partidas : partidas.filter(({ subp }) => clave(subp) === sp);

const rotuloDe = ({ cod, desc }: Registro): string => rotuloSubpresupuesto(texto(cod), texto(desc));

/** El subpresupuesto de la obra que se llama como el de la fuente, con su mismo código o siendo el único. */
function buscadorDeSubp({ db }: ObraSesion): (rotulo: string | null) => string | undefined {
  // The list is read once, when the finder is built; subpresupuestos added afterwards need a new
  // finder.
  const nombrados = db
    .listado("subpresupuestos")
    .map(fila => ({ cod: clave(fila.cod), rotulo: rotuloDe(fila), desc: normalizarDesc(fila.desc) }));
  return buscado => {
    if (!buscado) return undefined;
    // From "001 · Estructuras" this takes "Estructuras". A label without the separator leaves an
    // empty description and can then match only as a whole.
    const [, desc = ""] = buscado.split(" · ");
    const mismos = nombrados.filter(fila => desc !== "" && fila.desc === normalizarDesc(desc));
    const exacto = nombrados.find(({ rotulo }) => rotulo === buscado);
    // The full label wins. Otherwise the description decides only if a single row has it; with two
    // equal ones the answer is undefined and the caller uses the chosen subpresupuesto rather than
    // picking one by chance.
    return (exacto ?? (mismos.length === 1 ? mismos[0] : undefined))?.cod;
  };
}

// ——— Una planilla ———

interface PlanillaElegida {
  readonly hoja: HojaImportada;
  /** -1 si no tiene. */
  readonly encabezado: number;
  readonly mapeo: MapeoColumnas;
}

/** La hoja y las columnas que el usuario confirmó. */
export function planillaElegida({ hojas }: FuentePlanilla, datos: Pedido): PlanillaElegida {
  const columnas = (datos.mapeo ?? {}) as Readonly<Record<string, unknown>>;
  // The mapping arrives untyped, so only known columns with an integer from 0 to 39 survive: {
  // desc: 1, item: 40 } becomes { desc: 1 }. Building it in the order of COLUMNAS_PLANILLA also
  // makes equal choices serialise equally, which the cache in clasificarElegida relies on.
  const mapeo: MapeoColumnas = Object.fromEntries(
    COLUMNAS_PLANILLA.flatMap(columna => {
      const i = columnas[columna];
      return Number.isInteger(i) && (i as number) >= 0 && (i as number) < MAX_COLS ? [[columna, i]] : [];
    }),
  );
  // Compared with undefined because column 0 is a valid place for the description.
  if (mapeo.desc === undefined) throw new ErrorUsuario("Indique qué columna tiene la descripción.");
  // An unknown sheet name falls back to the first sheet. The assertion holds because the readers
  // return at least one: leerExcel throws if none is left, and text gives exactly one.
  return {
    hoja: hojas.find(({ nombre }) => nombre === datos.hoja) ?? hojas[0]!,
    encabezado: Number.isInteger(datos.filaEncabezado) ? (datos.filaEncabezado as number) : -1,
    mapeo,
  };
}

/** Lo último que se clasificó de cada hoja: lo que se revisa es lo que después se importa. */
const hechas = new WeakMap<HojaImportada, { columnas: string; clasificada: ClasificacionPlanilla }>();

/**
 * Classifying depends only on the sheet and its columns, so it is cached; subpresupuestos and
 * destinations depend on the current state of the work, so they are worked out again on each call.
 */
export function clasificarElegida(
  { hoja, encabezado, mapeo }: PlanillaElegida,
  sesion: ObraSesion,
  subp: string,
): ClasificacionPlanilla {
  const columnas = JSON.stringify([encabezado, mapeo]);
  let hecha = hechas.get(hoja);
  // Each sheet keeps one entry. Another header row or mapping replaces it, and the entry can be
  // collected together with the sheet.
  if (hecha?.columnas !== columnas) {
    hecha = { columnas, clasificada: clasificar(hoja.filas, encabezado, mapeo) };
    hechas.set(hoja, hecha);
  }
  const subpDe = buscadorDeSubp(sesion);
  /** Lo que la planilla pone bajo un subpresupuesto de la obra va a él; lo demás, al elegido. */
  const enObra = <F extends { readonly subp: string | null }>(filas: readonly F[]): F[] =>
    filas.map(fila => ({ ...fila, subp: subpDe(fila.subp) ?? subp }));
  const { omitidas, ...leidas } = hecha.clasificada;
  // enObra spreads every row into a new object, so what is later set on a title or partida does
  // not reach the cached classification. The copy is shallow: nested lists are still shared.
  const [titulos, partidas] = [enObra(leidas.titulos), enObra(leidas.partidas)];
  const todas = sesion.db.listado<string>("partidas");
  // Matching runs once per subpresupuesto, so a partida is compared only with those of its own and
  // not with a similar one elsewhere.
  for (const suyo of new Set([...titulos, ...partidas].map(({ subp }) => subp))) {
    const del = <F extends { readonly subp: string | null }>(filas: readonly F[]) =>
      filas.filter(fila => fila.subp === suyo);
    // The return value is not used: destinations are set on the objects passed in, which are the
    // same ones returned below.
    emparejar({ titulos: del(titulos), partidas: del(partidas), omitidas }, delSubp(todas, suyo ?? ""));
  }
  return { titulos, partidas, omitidas };
}

export function revisarPlanilla(sesion: ObraSesion, fuente: FuentePlanilla, datos: Pedido) {
  const { db } = sesion;
  const elegida = planillaElegida(fuente, datos);
  const subp = subpDeImportacion(sesion, datos.subp);
  const { titulos, partidas, omitidas } = clasificarElegida(elegida, sesion, subp);
  const enObra: readonly FilaPartida[] = db.listado("partidas");
  // Only real partidas enter the map, keyed by normalised code, so that titles cannot be taken as
  // a destination.
  const porCodigo = new Map(enObra.filter(esPartida).map(fila => [clave(fila.cod), fila]));
  for (const partida of partidas) {
    const { destino, filas, forma } = partida;
    // A new partida has no earlier form to clash with, and rows that only carry a direct quantity
    // have no measurements to compare. A partida without rows is skipped too, since every is true
    // for an empty list.
    if (destino.tipo === "nueva" || filas.every(({ directa }) => directa)) continue;
    const { cod } = destino;
    // The assertion relies on any destination other than "nueva" carrying the code of a partida in
    // this work. Its form takes into account the metrados it already has.
    const suForma = formaPartida(
      porCodigo.get(clave(cod))!,
      deCodigo(db.listado<string>("metrados"), "par", cod),
    );
    if (suForma !== forma)
      partida.aviso = `La partida ${cod} de la obra usa la planilla ${NOMBRE_FORMA[suForma]} y estas filas son ${NOMBRE_FORMA[forma]}: elija otra partida o «Crear como partida nueva».`;
  }
  const filas = partidas.flatMap(partida => partida.filas);
  const conDestino = (tipo: DestinoImportado["tipo"]) =>
    partidas.filter(({ destino }) => destino.tipo === tipo).length;
  // With encabezado at -1 the row lookup gives undefined and encabezados is empty. noCuadran
  // counts only an explicit false, so rows without a verdict are left out.
  return {
    tipo: "planilla" as const,
    titulos,
    partidas,
    omitidas,
    encabezados: (elegida.hoja.filas[elegida.encabezado] ?? []).map(texto),
    resumen: {
      titulos: titulos.length,
      partidas: partidas.length,
      existen: conDestino("existe"),
      posibles: conDestino("posible"),
      nuevas: conDestino("nueva"),
      subtitulos: partidas.reduce((n, { subtitulos }) => n + subtitulos.length, 0),
      filas: filas.length,
      descuentos: filas.filter(({ descuento }) => descuento).length,
      directas: filas.filter(({ directa }) => directa).length,
      noCuadran: filas.filter(({ cuadra }) => cuadra === false).length,
      errores: filas.filter(({ error }) => error !== null).length,
      omitidas: omitidas.length,
    },
  };
}

// ——— Otra obra ———

export interface PartidaDeObraImportada {
  /**
   * The code in the source work; decisions are keyed by it, as in { B: "nueva" }.
   */
  readonly clave: string;
  readonly item: string;
  readonly desc: string;
  readonly und: string;
  readonly nfilas: number;
  readonly met: number | null;
  /** El subpresupuesto de esta obra al que va. */
  readonly subp: string;
  readonly destino: DestinoImportado;
}

/**
 * Metrados refer to their partida by code, so one without a code could not be linked to any rows.
 */
export const partidasConCodigo = ({ partidas }: FuenteObra): readonly FilaPartida[] =>
  partidas.filter(fila => esPartida(fila) && !vacio(fila.cod));

export const adaptarFuente = ({ metrados, partidas, proyecto }: FuenteObra): AdaptacionMetrados =>
  adaptarMetrados(metrados, partidas, proyecto);

/** El metrado que la partida tiene en su obra; null si está por revisar. */
export function metradoEnFuente(adaptacion: AdaptacionMetrados, { cod, metd }: FilaPartida): number | null {
  // A partida without a planilla gives an empty list, and rows with no salida add nothing.
  const leidas = adaptacion.planilla(cod)?.filas.flatMap(({ salida }) => salida ?? []) ?? [];
  const total = metradoDe(leidas, metd);
  // Null is kept apart from 0: one is a quantity still to be reviewed, the other a real result.
  return total === null ? null : r2(total);
}

/** Las partidas con planilla, en el orden de su presupuesto. */
export function revisarObra(sesion: ObraSesion, fuente: FuenteObra, subp: unknown): PartidaDeObraImportada[] {
  const adaptacion = adaptarFuente(fuente);
  const titulos = titulosDe(fuente.partidas);
  const elegido = subpDeImportacion(sesion, subp);
  const subpDe = buscadorDeSubp(sesion);
  // A value may be undefined when nothing matches. The later ?? elegido covers that case as well
  // as a code missing from the map.
  const enObra = new Map(fuente.subpresupuestos.map(fila => [clave(fila.cod), subpDe(rotuloDe(fila))]));
  const conPlanilla = partidasConCodigo(fuente)
    .toSorted((a, b) => compararItem(a.item, b.item))
    .flatMap(fila => {
      const nfilas = adaptacion.planilla(fila.cod)?.filas.length ?? 0;
      // Partidas without rows are not offered, even if they have a direct quantity.
      if (nfilas === 0) return [];
      const [cod, item, desc, und] = [fila.cod, fila.item, fila.desc, fila.und].map(texto) as Textos;
      const met = metradoEnFuente(adaptacion, fila);
      const suyo = enObra.get(clave(fila.subp)) ?? elegido;
      return [{ clave: cod, item, desc, und, nfilas, met, subp: suyo, titulos: titulos(fila) }];
    });
  const todas = sesion.db.listado<string>("partidas");
  // ubicarPartidas answers in the order of its input, so index i pairs each row with its
  // destination. Keying by the row object lets the final map restore the budget order that
  // grouping by subpresupuesto breaks.
  const destinos = new Map(
    [...agruparPor(conPlanilla, fila => fila.subp)].flatMap(([suyo, filas]) => {
      const ubicadas = ubicarPartidas(filas, delSubp(todas, suyo));
      return filas.map((fila, i) => [fila, ubicadas[i]!] as const);
    }),
  );
  return conPlanilla.map(fila => {
    // titulos was attached only to help ubicarPartidas and is not part of the result.
    const { titulos: _, ...partida } = fila;
    return { ...partida, destino: destinos.get(fila)! };
  });
}
type Textos = [cod: string, item: string, desc: string, und: string];
