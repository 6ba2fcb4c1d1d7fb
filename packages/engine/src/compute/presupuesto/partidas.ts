// Títulos y partidas: primero lo que sale de su propia fila y sus metrados; con los análisis hechos, su
// precio, su parcial y la suma de los títulos.
import { CAP } from "../../entrada";
import type { AnalisisPartida, CalcPartida, CalcPartidaBase, Celda, FilaPartida } from "../../tipos";
import { countG, Grp } from "../../util/agg";
import { blank, countaRow, empty, eq, esPositivo, isnum, NAE, nb, ROUND } from "../../util/xl";
import { CODIGO_NUMERICO, CODIGO_REPETIDO } from "../observaciones";
import type { HojaApu } from "./apu";
import { chapterOf, critSubp, esJornada, itemText, Suma } from "./comun";
import type { Medida } from "./metrados";
import { FALTA_PRECIO } from "./recursos";

/**
 * Checks the rows of titles and partidas and works out their amounts in two passes. numerar
 * prepares the counters and the row checker, and partidaBase uses them with the measured quantity
 * to build what does not depend on cost. partidas then takes those bases, joins each partida with
 * its analysis, and adds the amounts to the titles above it. Rows, bases and title lists are
 * matched by index, so they must keep the same order and length. An observation from the first
 * pass outranks one about cost.
 */
const CAMPOS = ["item", "tipo", "cod", "desc", "und", "rend", "jor", "metd", "rend_eq"] as const;
const DATOS_DE_PARTIDA = ["cod", "und", "rend", "jor", "metd", "rend_eq"] as const;

const esPartida = (f: FilaPartida) => eq(f.tipo, "Partida");
const esTitulo = (f: FilaPartida) => eq(f.tipo, "Título");

/**
 * "01.02.03" gives "01.02", and "01" gives an empty text, which means there is no parent to look
 * for.
 */
function padreDe(item: string): string {
  const punto = item.lastIndexOf(".");
  return punto < 0 ? "" : item.slice(0, punto);
}

/** Lo que otras filas leen de una partida: casi ninguna edición lo cambia. */
export const CAMPOS_COMUNES = ["item", "tipo", "cod", "und", "subp"] as const;

export interface Numeracion {
  /** Lo que se observa de una fila sin mirar su metrado ni su análisis; "OK" cuando nada. */
  observar(f: FilaPartida, padre: string): string;
  /** Lugar de cada fila entre los capítulos y entre las partidas con código. */
  ordcap: readonly Celda[];
  idx: readonly Celda[];
}

export function numerar(
  filas: readonly FilaPartida[],
  porCodigo: Grp<FilaPartida>,
  conSubp: boolean,
): Numeracion {
  // Both counters are shared by the closures below and grow as the maps run, so the numbers follow
  // the order of the rows.
  let capitulos = 0;
  let codigos = 0;
  const esCapitulo = (f: FilaPartida) => esTitulo(f) && !blank(f.item) && !itemText(f.item).includes(".");
  const contar = (f: FilaPartida): Celda => {
    if (!esPartida(f)) return "";
    // Only a text code raises the count. A partida with a numeric code gets the number reached so
    // far: "A", 7, "B" yield 1, 1, 2.
    if (typeof f.cod === "string" && f.cod !== "") codigos++;
    return nb(f.cod) ? codigos : "";
  };
  return {
    observar: observador(filas, porCodigo, conSubp),
    ordcap: filas.map(f => (esCapitulo(f) ? ++capitulos : "")),
    idx: filas.map(contar),
  };
}

function observador(
  filas: readonly FilaPartida[],
  porCodigo: Grp<FilaPartida>,
  conSubp: boolean,
): (f: FilaPartida, padre: string) => string {
  // Titles and partidas are counted together, so a title and a partida with the same item are
  // duplicates. The parent is looked up among titles only: a partida cannot stand in for one.
  const porItem = new Grp(filas, f => f.item, CAP.PART);
  const titulos = new Grp(filas.filter(esTitulo), f => f.item, 0);

  const numeracion = (f: FilaPartida, padre: string): string => {
    if (!conSubp) {
      if (porItem.count(f.item) !== 1) return "Revisar: ítem duplicado o equivalente (01 y 1)";
      if (padre !== "" && titulos.count(padre) === 0) return `Revisar: falta el título ${padre}`;
      return "";
    }
    if (blank(f.subp)) return "Revisar: indique el subpresupuesto";
    // Restricts both counts to the row's own subpresupuesto, so two of them may each have an item
    // "01".
    const mismo = [(x: FilaPartida) => x.subp, critSubp(f.subp)] as const;
    if (countG(porItem, f.item, mismo) !== 1)
      return "Revisar: ítem duplicado o equivalente (01 y 1) en el subpresupuesto";
    if (padre !== "" && countG(titulos, padre, mismo) === 0)
      return `Revisar: falta el título ${padre} en el subpresupuesto`;
    return "";
  };

  // The first failed check decides the message. Titles leave before the checks on code, unit and
  // yields, which apply to partidas only, and a row with no data gets an empty text instead of
  // "OK".
  return (f, padre) => {
    if (countaRow(f, CAMPOS) === 0) return "";
    if (blank(f.item) || blank(f.desc)) return "Revisar: ítem o descripción";
    if (typeof f.item === "number" || typeof f.cod === "number") return CODIGO_NUMERICO;
    const mal = numeracion(f, padre);
    if (mal !== "") return mal;
    if (esTitulo(f))
      return countaRow(f, DATOS_DE_PARTIDA) > 0 ? "Revisar: título con datos de partida" : "OK";
    if (!esPartida(f)) return "Revisar: tipo";
    if (blank(f.cod) || blank(f.und)) return "Revisar: código o unidad";
    if (porCodigo.count(f.cod) !== 1) return CODIGO_REPETIDO;
    if (nb(f.rend) && !esPositivo(f.rend)) return "Revisar: rendimiento";
    if (nb(f.rend_eq) && !esPositivo(f.rend_eq)) return "Revisar: rendimiento de equipo";
    if (nb(f.jor) && !esJornada(f.jor)) return "Revisar: jornada";
    return "OK";
  };
}

/** Primera pasada. `obs` guarda lo que se observa de la fila antes de conocer su costo. */
export function partidaBase(
  f: FilaPartida,
  i: number,
  { observar, ordcap, idx }: Numeracion,
  medida: Medida,
): CalcPartidaBase {
  const sinItem = blank(f.item);
  const texto = sinItem ? "" : itemText(f.item);
  const padre = padreDe(texto);
  const partida = esPartida(f);
  return {
    niv: sinItem ? "" : texto.split(".").length,
    cap: sinItem ? "" : chapterOf(f.item),
    padre,
    jore: !partida ? "" : blank(f.jor) ? 8 : f.jor,
    clase: partida ? "partida" : esTitulo(f) ? "titulo" : "",
    met: partida ? metradoDe(f, medida) : "",
    conPlanilla: partida && medida.filas > 0,
    ordcap: ordcap[i]!,
    idx: idx[i]!,
    obs: observar(f, padre),
  };
}

/**
 * The two sources exclude each other: a row with both planilla lines and metd gets an error, and
 * so does one with neither. observarCosto later uses conPlanilla and metd to tell these cases
 * apart.
 */
function metradoDe(f: FilaPartida, planilla: Medida): Celda {
  if (planilla.filas > 0) return nb(f.metd) ? NAE : planilla.suma;
  return typeof f.metd === "number" ? f.metd : NAE;
}

/** Segunda pasada: precio, parcial y observación final de cada fila. `titulos` dice a cuáles se suma. */
export function partidas(
  filas: readonly FilaPartida[],
  base: readonly CalcPartidaBase[],
  titulos: readonly (readonly number[])[],
  analisisDe: HojaApu["analisisDe"],
  anteriores: readonly CalcPartida[] = [],
): CalcPartida[] {
  const calc = filas.map((f, i): CalcPartida => {
    const b = base[i]!;
    const analisis = b.clase === "partida" ? analisisDe(f.cod) : null;
    const previa = anteriores[i];
    // The earlier row is reused only if its base and its analysis are the same objects, so a base
    // rebuilt with equal contents is still recalculated.
    return previa?.base === b && previa.analisis === analisis ? previa : conCosto(f, b, analisis);
  });
  const sumas = new Map<number, Suma>();
  base.forEach((b, i) => {
    if (b.clase === "titulo" && !empty(filas[i]!.item)) sumas.set(i, new Suma());
  });
  titulos.forEach((suyos, i) => {
    // The assertion holds while titulosDe picks titles by the same condition as the map above:
    // class "titulo" and an item that is not empty.
    for (const t of suyos) sumas.get(t)!.add(calc[i]!.parcp);
  });
  for (const [i, suma] of sumas) {
    const titulo = calc[i]!;
    // The row may belong to the previous result, so it is copied and not changed in place. With an
    // equal sum the same object stays.
    if (titulo.parc !== suma.value) calc[i] = { ...titulo, parc: suma.value };
  }
  return calc;
}

function conCosto(f: FilaPartida, base: CalcPartidaBase, analisis: AnalisisPartida | null): CalcPartida {
  if (!analisis) return { base, analisis, pu: "", parcp: "", parc: "", est: base.obs };
  const { lineas, parcial } = analisis;
  // The price is rounded before multiplying: a parcial of 3.333 with 100 units gives 333.00, not
  // 333.30.
  const pu = lineas > 0 && isnum(parcial) ? ROUND(parcial, 2) : NAE;
  const parcp = isnum(pu) && isnum(base.met) ? ROUND(base.met * pu, 2) : NAE;
  const est = base.obs === "OK" ? observarCosto(f, base, analisis) : base.obs;
  return { base, analisis, pu, parcp, parc: empty(f.item) ? "" : parcp, est };
}

function observarCosto(f: FilaPartida, b: CalcPartidaBase, analisis: AnalisisPartida): string {
  if (b.met === NAE) {
    if (!b.conPlanilla) return "Revisar: falta metrado";
    return nb(f.metd) ? "Revisar: use metrado directo o planilla, no ambos" : "Revisar: planilla de metrados";
  }
  if (isnum(b.met) && b.met < 0) return "Revisar: metrado negativo";
  if (analisis.lineas === 0) return "Revisar: falta APU";
  if (isnum(analisis.parcial)) return "OK";
  // The slice drops the prefix and the two characters after it, so the lines must separate prefix
  // and name with exactly two.
  const sinPrecio = analisis.observadas
    .map(({ est }) => String(est))
    .filter(est => est.startsWith(FALTA_PRECIO))
    .map(est => est.slice(FALTA_PRECIO.length + 2));
  return sinPrecio.length > 0 ? `${FALTA_PRECIO}: ${sinPrecio.join(", ")}` : "Revisar: APU con observaciones";
}
