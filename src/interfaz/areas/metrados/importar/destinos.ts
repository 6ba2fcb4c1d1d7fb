// A dónde va cada partida importada y cuánto se importará.

import { agruparPor } from "@marevia/shared/base/agrupar-por";
import type { DestinoImportado, PartidaImportada } from "@marevia/shared/metrados/metrados-importar";
import { unidadNormal } from "@marevia/shared/metrados/metrados-planilla";
import type { Respuestas } from "../../../../respuestas";
import { esPartida } from "../arbol/nodos";
import type { NodoMetrados } from "../datos";

/**
 * These types are derived from the responses of the requests, so a change in a response shows up
 * here as a type error instead of a silent mismatch.
 */
export type Fuente = NonNullable<Respuestas["metrados:importarLeer"]>;
export type FuentePlanilla = Extract<Fuente, { tipo: "planilla" }>;
export type FuenteObra = Extract<Fuente, { tipo: "obra" }>;
export type RevisionPlanilla = Extract<Respuestas["metrados:importarRevisar"], { tipo: "planilla" }>;

/** Lo elegido para cada partida importada, por su clave: `usar:` y un código, `nueva` u `omitir`. */
export type Decisiones = Readonly<Record<string, string>>;

/**
 * The least a partida needs for its destination to be decided; the functions below ask for n or
 * total on top of it when they count.
 */
interface PorImportar {
  readonly clave: string;
  readonly und: string;
  readonly destino: DestinoImportado;
}

/**
 * Both the "Elija" option and the count of pending partidas compare with this constant, so they
 * must keep sharing it.
 */
const SIN_DECIDIR = "";
/**
 * Builds the one key shared by decisions, option values and the map of llegadas. A code written
 * without the prefix would match none of them.
 */
const usar = (cod: string): string => `usar:${cod}`;

/** Lo elegido o, mientras no se elija, lo que propone el programa; una partida parecida espera respuesta. */
export function decisionActual({ clave, destino }: PorImportar, decisiones: Decisiones): string {
  // Compared with undefined, not by truthiness: going back to the "Elija" option stores
  // SIN_DECIDIR, and that has to count as an answer of its own.
  const elegida = decisiones[clave];
  if (elegida !== undefined) return elegida;
  if (destino.tipo === "nueva") return "nueva";
  return destino.tipo === "posible" ? SIN_DECIDIR : usar(destino.cod);
}

type Opcion = readonly [valor: string, rotulo: string];

/** Las partidas de destino, por su unidad: una lista por fila revisada las recorrería todas cada vez. */
export function opcionesPorUnidad(arbol: readonly NodoMetrados[], subp: string): PorUnidad {
  // Stack of the titles open at the current node. It relies on the tree arriving in order, with a
  // title before its partidas.
  const titulos: NodoMetrados[] = [];
  const partidas = arbol.flatMap(nodo => {
    // Closes titles that don't contain this node. The added dot matters: "01" contains "01.01" but
    // not "010.01". On reaching "02", title "01" is popped before "02" is pushed.
    while (titulos.length > 0 && !nodo.item.startsWith(`${titulos.at(-1)!.item}.`)) titulos.pop();
    if (!esPartida(nodo)) titulos.push(nodo);
    // An empty subp accepts the partidas of any subpresupuesto. Nodes without a code are skipped
    // because the option value is built from it.
    const esDestino = esPartida(nodo) && nodo.cod !== null && (subp === "" || nodo.subp === subp);
    return esDestino ? [{ ...nodo, unidad: unidadNormal(nodo.und), titulo: titulos.at(-1)?.desc }] : [];
  });
  // Names are compared within one unit, since options of different units are not offered together.
  const iguales = agruparPor(partidas, ({ unidad, desc }) => `${unidad}|${desc}`);
  // A las que se llaman igual las distingue su título.
  const nombreDe = ({ item, desc, unidad, titulo }: (typeof partidas)[number]) =>
    iguales.get(`${unidad}|${desc}`)!.length > 1 && titulo
      ? `${item} ${titulo} › ${desc}`
      : `${item} ${desc}`;
  const porUnidad = agruparPor(partidas, ({ unidad }) => unidad);
  return new Map(
    [...porUnidad].map(([unidad, suyas]) => [unidad, suyas.map(p => [usar(p.cod!), nombreDe(p)] as const)]),
  );
}

/** Las que no dependen de las partidas de la obra. */
function opcionesPropias(partida: PorImportar, porUnidad: PorUnidad, conOmitir: boolean): Opcion[] {
  const { destino } = partida;
  const fijas: Opcion[] = [
    ["nueva", "Crear como partida nueva"],
    ...(conOmitir ? [["omitir", "No importar"] as const] : []),
  ];
  // A new partida has no proposed destination, so there is no code to build an option from.
  if (destino.tipo === "nueva") return fijas;
  const suya = usar(destino.cod);
  // Takes the name from the unit list so that a repeated description keeps its title. If the
  // proposed partida is not in that list, for example because its unit differs, the name is made
  // from the item and description that came with the proposal.
  const [, nombre] = deSuUnidad(partida, porUnidad).find(([valor]) => valor === suya) ?? [
    suya,
    `${destino.item} ${destino.desc}`,
  ];
  // The order decides what is shown first: an existing partida leads with itself, a merely similar
  // one with the pending question.
  return destino.tipo === "existe"
    ? [[suya, nombre], ...fijas]
    : [[SIN_DECIDIR, `Elija: ¿es ${nombre}?`], [suya, `Sí, usar ${nombre}`], ...fijas];
}

type PorUnidad = ReadonlyMap<string, readonly Opcion[]>;
/**
 * The unit is normalised the same way as the keys of the map; looking up the raw text would miss
 * "M2." under "m2". An unknown unit gives an empty list.
 */
const deSuUnidad = ({ und }: PorImportar, porUnidad: PorUnidad): readonly Opcion[] =>
  porUnidad.get(unidadNormal(und)) ?? [];

export function opcionesDestino(
  partida: PorImportar,
  porUnidad: PorUnidad,
  conOmitir: boolean,
): readonly Opcion[] {
  const propias = opcionesPropias(partida, porUnidad, conOmitir);
  // The proposed partida is also in the list of its unit; without this filter it would appear
  // twice with the same value.
  const otras = deSuUnidad(partida, porUnidad).filter(([valor]) => !propias.some(([suyo]) => suyo === valor));
  return [...propias, ...otras];
}

/**
 * Searches with "omitir" included, even where it is not offered, so a stored decision still finds
 * its label. The partida's own options win over those of the unit, and an unknown value gives an
 * empty text.
 */
export const rotuloDestino = (valor: string, partida: PorImportar, porUnidad: PorUnidad): string =>
  [opcionesPropias(partida, porUnidad, true), deSuUnidad(partida, porUnidad)]
    .map(opciones => opciones.find(([suyo]) => suyo === valor)?.[1])
    .find(Boolean) ?? "";

/** Lo que una partida de la obra ya tiene y lo que le llega. */
export interface Llegada {
  /**
   * Null when the partida has metrado but its met is not a number.
   */
  readonly hoy: number | null;
  /**
   * Null when the total of at least one partida going there is unknown.
   */
  readonly llega: number | null;
}

/** Por código, las partidas de destino que ya tienen metrado. */
export function llegadasDe(
  porImportar: readonly (PorImportar & { readonly n: number; readonly total: number | null })[],
  decisiones: Decisiones,
  arbol: readonly NodoMetrados[],
): ReadonlyMap<string, Llegada> {
  // A partida has metrado if it has rows or a direct metrado. Null is a valid value here, so a
  // missing key, read as undefined, is what means "nothing yet".
  const conMetrado = new Map(
    arbol.flatMap(({ cod, nfilas, metd, met }) =>
      cod !== null && (nfilas > 0 || metd !== null)
        ? [[usar(cod), typeof met === "number" ? met : null]]
        : [],
    ),
  );
  const llegadas = new Map<string, Llegada>();
  for (const partida of porImportar) {
    const valor = decisionActual(partida, decisiones);
    const hoy = conMetrado.get(valor);
    // "nueva", "omitir" and pending values are not keys of conMetrado, so they leave here too,
    // along with partidas that bring no rows.
    if (hoy === undefined || partida.n === 0) continue;
    const previa = llegadas.get(valor)?.llega;
    // Three states: undefined is the first arrival and counts as 0, a number accumulates, and null
    // sticks. With totals 10, null and 5 the result is null, not 15, because a partial sum would
    // look complete.
    const llega = previa === null || partida.total === null ? null : (previa ?? 0) + partida.total;
    llegadas.set(valor, { hoy, llega });
  }
  return llegadas;
}

export interface ResumenImportacion {
  partidas: number;
  filas: number;
  sinDecidir: number;
}

export function resumenImportacion(
  porImportar: readonly (PorImportar & { readonly n: number })[],
  decisiones: Decisiones,
): ResumenImportacion {
  // Pending partidas stay in the count, so partidas and filas include them and sinDecidir tells
  // how many of those still need an answer.
  const valores = porImportar
    .map(partida => ({ n: partida.n, valor: decisionActual(partida, decisiones) }))
    .filter(({ n, valor }) => n > 0 && valor !== "omitir");
  return {
    partidas: valores.length,
    filas: valores.reduce((suma, { n }) => suma + n, 0),
    sinDecidir: valores.filter(({ valor }) => valor === SIN_DECIDIR).length,
  };
}

/**
 * Largest difference between both totals that still counts as equal: 10.26 against 10.25 passes,
 * 10.30 against 10.25 does not.
 */
const HOLGURA = 0.011;

/** Si lo calculado concuerda con la planilla de origen. */
export function controlPartida(
  partida: PartidaImportada,
  decisiones: Decisiones,
): { texto: string; clase?: string } {
  const { filas, totalExcel, totalCalc, destino, aviso } = partida;
  const seUsa = destino.tipo === "nueva" ? null : usar(destino.cod);
  // The warning concerns the proposed destination, so it goes away once another is chosen; for a
  // new partida it stays whatever the decision. It comes before the row checks and hides their
  // result.
  if (aviso && (seUsa === null || decisionActual(partida, decisiones) === seUsa))
    return { texto: aviso, clase: "est-rev" };
  if (filas.length === 0) return { texto: "Sin filas" };
  // The strict comparison leaves out rows where cuadra is absent or null: nothing was compared
  // there, which is not a mismatch. A row with both problems counts once.
  const porRevisar = filas.filter(({ cuadra, error }) => cuadra === false || error).length;
  if (porRevisar > 0)
    return { texto: `${porRevisar} ${porRevisar === 1 ? "fila" : "filas"} por revisar`, clase: "est-rev" };
  // Totals are compared when both exist; if one is null, the result rests on the rows alone.
  return totalExcel !== null && totalCalc !== null && Math.abs(totalExcel - totalCalc) > HOLGURA
    ? { texto: "Total no cuadra", clase: "est-rev" }
    : { texto: "Cuadra", clase: "est-ok" };
}

/** Como las nombra la hoja de cálculo: A, Z, AA. */
export function letraColumna(indice: number): string {
  // 65 is the character code of "A", and the remainder picks the last letter.
  const letra = String.fromCharCode(65 + (indice % 26));
  // Subtracting 1 is needed because these names have no zero digit. For 701 the remainder 25 gives
  // "Z", and 701 / 26 rounds down to 26, minus 1 is 25, again "Z": "ZZ". Without it, 26 would give
  // "BA" instead of "AA".
  return indice < 26 ? letra : letraColumna(Math.floor(indice / 26) - 1) + letra;
}
