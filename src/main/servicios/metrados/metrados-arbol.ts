// El árbol de títulos y partidas de las planillas, con el metrado de cada una y los lugares que la usan.
import type { PartidaCalculada } from "@marevia/engine/tipos";
import { clave, numero, texto, vacio } from "@marevia/shared/base/leer";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { FilaObra } from "@marevia/shared/base/tipos";
import type { NombreTabla } from "@marevia/shared/catalogo";
import { compararItem } from "@marevia/shared/metrados/agrupar";
import {
  esPartida,
  especialidades,
  type FilaPartida,
  type FormaPlanilla,
  formaPartida,
} from "@marevia/shared/metrados/metrados-planilla";
import type { ObraSesion } from "../../db/sesion";
import { type Lectura, porId } from "../filas";
import { conPropios, type MotorMetrados } from "./metrados-propios";

/**
 * Builds the ordered list of titles and items that the page shows as a tree, each node with its
 * calculated quantity, sheet form and the places that use its code. `arbol` joins the stored rows
 * with the engine's results, the adapted sheets and the map from `referencias`. Both functions
 * keep their last answer per database object and compare its inputs by identity, so unchanged data
 * yields the same objects. That makes stable references in the inputs matter as much as their
 * values.
 */
export interface NodoMetrados {
  readonly id: string;
  readonly item: string;
  /** Solo con subpresupuestos. */
  readonly subp?: string;
  readonly tipo: "Título" | "Partida";
  readonly nivel: number;
  readonly cod: string | null;
  readonly desc: string;
  readonly und: string | null;
  /** La que hereda de su título de primer nivel. */
  readonly esp: string;
  readonly espPropia: string | null;
  readonly plantilla: string | null;
  readonly forma: FormaPlanilla | null;
  readonly met: PartidaCalculada["met"];
  readonly est: string | null;
  readonly metd: number | null;
  readonly nfilas: number;
  /** Dónde más se usa su código. */
  readonly referencias: readonly string[];
}

// ——— Quién usa cada partida ———

const USOS: readonly (readonly [tabla: NombreTabla, campo: string, lugar: string])[] = [
  ["apu", "par", "APU"],
  ["contrato", "cod", "Contrato"],
  ["programa", "par", "Programa"],
  ["avances", "par", "Avances"],
  ["modificaciones", "par", "Modificaciones"],
  ["costos", "par", "Costos"],
  ["cierre_detalle", "cod", "Cierres"],
];
type Lugares = ReadonlyMap<string, readonly string[]>;
const SIN_USOS: readonly string[] = [];

/**
 * One memoized function per entry of `USOS`, matched by index in `referencias`. Raw codes are
 * deduplicated before `clave` runs, and again afterwards, because different spellings can give the
 * same key.
 */
const codigosEn = USOS.map(([, campo]) =>
  memorizar((filas: readonly FilaObra[]) => new Set([...new Set(filas.map(fila => fila[campo]))].map(clave))),
);

/**
 * A link from an item to itself is not counted as another place of use.
 */
const sonVinculos = ({ tipo, par, vinc }: FilaObra) => tipo === "Vínculo" && clave(par) !== clave(vinc);

interface Usos {
  readonly de: readonly unknown[];
  readonly lugares: Lugares;
}
/**
 * Keyed weakly by the database object, so an entry can be collected along with it.
 */
const usosDe = new WeakMap<object, Usos>();

/** Los lugares que usan cada partida, por la clave de su código. */
export function referencias({ db }: Lectura): Lugares {
  const codigos = USOS.map(([tabla], i) => codigosEn[i]!(db.listado<string>(tabla)));
  const vinculos = db.listado<string>("metrados").filter(sonVinculos);
  // The link rows are spread one by one because `filter` returns a new array on each call;
  // comparing that array by identity would never match, while its rows can.
  const de = [...codigos, ...vinculos];
  const previos = usosDe.get(db);
  // The length check comes first because `every` only walks the new list: without it, a removed
  // link at the end would go unnoticed and the old places would be returned.
  if (previos?.de.length === de.length && de.every((dato, i) => dato === previos.de[i]))
    return previos.lugares;

  const lugares = new Map<string, string[]>();
  const anotar = (cod: string, lugar: string) => {
    const suyos = lugares.get(cod);
    // Empty codes are dropped, so rows without a code do not all appear to use one another. A
    // place is listed once per code even when several rows there mention it.
    if (cod === "" || suyos?.includes(lugar)) return;
    if (suyos) suyos.push(lugar);
    else lugares.set(cod, [lugar]);
  };
  for (const [i, [, , lugar]] of USOS.entries()) for (const cod of codigos[i]!) anotar(cod, lugar);
  for (const { par, vinc } of vinculos) anotar(clave(vinc), `el vínculo de ${texto(par)}`);
  usosDe.set(db, { de, lugares });
  return lugares;
}

// ——— El árbol ———

/** Por subpresupuesto, dados los códigos de todos, y número de ítem; sin ítem, al final. */
export function enOrden<F extends FilaPartida>(partidas: readonly F[], subps: readonly string[]): F[] {
  // Position in the list gives the sort rank. With codes A and B, A ranks 0, B ranks 1, and an
  // unknown or empty code ranks 2, after both.
  const lugares = new Map(subps.map((cod, i) => [cod, i]));
  return partidas
    .map(fila => ({ fila, subp: lugares.get(clave(fila.subp)) ?? lugares.size, sinItem: vacio(fila.item) }))
    .sort(
      (a, b) =>
        a.subp - b.subp ||
        Number(a.sinItem) - Number(b.sinItem) ||
        compararItem(a.fila.item, b.fila.item) ||
        a.fila.ord - b.fila.ord,
    )
    .map(({ fila }) => fila);
}

/**
 * Titles without an item number are left out, while an item stays even without one and sorts last
 * within its subbudget.
 */
const delArbol = memorizar((partidas: readonly FilaObra[], subpresupuestos: readonly FilaObra[]) =>
  enOrden<FilaPartida>(
    partidas.filter(fila => !vacio(fila.item) || esPartida(fila)),
    subpresupuestos.map(({ cod }) => clave(cod)),
  ),
);
const especialidadesDe = memorizar((partidas: readonly FilaObra[]) => especialidades(partidas));

interface Hecho {
  /** Todo lo que dice el nodo. */
  readonly de: readonly unknown[];
  readonly nodo: NodoMetrados;
}
const hechos = new WeakMap<object, ReadonlyMap<string, Hecho>>();

/** Un nodo por título con ítem y por partida. El que no cambió conserva su objeto, y no viaja otra vez. */
export function arbol(sesion: ObraSesion, motor: MotorMetrados): readonly NodoMetrados[] {
  const { db } = sesion;
  const calculadas = porId(conPropios(sesion, motor).partidas);
  const adaptacion = motor.planilla();
  const usos = referencias(sesion);
  const partidas = db.listado<string>("partidas");
  const subpresupuestos = db.listado<string>("subpresupuestos");
  const conSubp = subpresupuestos.length > 0;
  const especialidad = especialidadesDe(partidas);
  const anteriores = hechos.get(db);
  // Built afresh on each call and then swapped in, so nodes of deleted rows do not linger in the
  // cache.
  const nuevos = new Map<string, Hecho>();
  const nodos = delArbol(partidas, subpresupuestos).map(fila => {
    const planilla = adaptacion.planilla(fila.cod);
    const calculada = calculadas.get(fila.id);
    const forma = planilla?.forma ?? null;
    const nfilas = planilla?.filas.length ?? 0;
    // Relies on `especialidades` giving an entry for each row of the list.
    const esp = especialidad.get(fila.id)!;
    // The shared empty list matters: a new `[]` here would differ by identity each time and
    // rebuild every unused node.
    const lugares = usos.get(clave(fila.cod)) ?? SIN_USOS;
    // Must hold everything `nodoDe` reads. A value left out of this list could change while the
    // page keeps the old node. The order and length are fixed, since the comparison goes by index.
    const de = [fila, calculada?.met, calculada?.est, forma, nfilas, esp, lugares, conSubp];
    const previo = anteriores?.get(fila.id);
    const hecho = previo?.de.every((dato, i) => dato === de[i])
      ? previo
      : { de, nodo: nodoDe(fila, { calculada, forma, nfilas, esp, lugares, conSubp }) };
    nuevos.set(fila.id, hecho);
    return hecho.nodo;
  });
  hechos.set(db, nuevos);
  return nodos;
}

interface DeNodo {
  calculada: Pick<PartidaCalculada, "met" | "est"> | undefined;
  forma: FormaPlanilla | null;
  nfilas: number;
  esp: string;
  lugares: readonly string[];
  conSubp: boolean;
}

/**
 * Depends only on its arguments, which is what lets `arbol` reuse a node. The level is the number
 * of dotted parts: "01.02.03" gives 3, and an empty item gives 1. Titles get a null form and
 * quantity but keep any calculated `est`. An item with no adapted sheet takes its form from its
 * own row.
 */
function nodoDe(
  fila: FilaPartida,
  { calculada, forma, nfilas, esp, lugares, conSubp }: DeNodo,
): NodoMetrados {
  const partida = esPartida(fila);
  const item = texto(fila.item);
  return Object.freeze({
    id: fila.id,
    item,
    ...(conSubp ? { subp: texto(fila.subp) } : {}),
    tipo: partida ? "Partida" : "Título",
    nivel: item === "" ? 1 : item.split(".").length,
    cod: texto(fila.cod) || null,
    desc: texto(fila.desc),
    und: texto(fila.und) || null,
    esp,
    espPropia: texto(fila.esp) || null,
    plantilla: texto(fila.plantilla) || null,
    forma: partida ? (forma ?? formaPartida(fila)) : null,
    met: partida ? (calculada?.met ?? null) : null,
    est: calculada?.est ?? null,
    metd: numero(fila.metd),
    nfilas,
    referencias: lugares,
  });
}
