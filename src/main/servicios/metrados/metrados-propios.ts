// Lo calculado de cada partida y de cada fila de planilla, también en los presupuestos propios de los adicionales.
import type { MetradoCalculado, PartidaCalculada, ResultadoMotor } from "@marevia/engine/tipos";
import { tramoCambiado } from "@marevia/engine/util/memoria";
import { clave, numero, vacio } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { esPartida, metradoClasico } from "@marevia/shared/metrados/metrados-planilla";
import type { ObraSesion } from "../../db/sesion";
import { porId } from "../filas";
import { calculoPropios } from "../presupuesto/presupuesto-adicional";
import { codigosSubpPropios, subpresupuestosPropios } from "../presupuesto/subpresupuestos-filas";
import type { PlanillaAdaptada } from "./metrados-adaptada";
import type { AdaptacionMetrados } from "./metrados-motor";

/** Lo que las planillas piden al puente del motor. */
export interface MotorMetrados {
  resultado(): ResultadoMotor;
  planilla(): AdaptacionMetrados;
}

type PartidaMedida = Pick<PartidaCalculada, "id" | "met" | "est">;
type FilaMedida = Pick<MetradoCalculado, "id" | "metrado" | "est">;
interface Medidas {
  readonly partidas: readonly PartidaMedida[];
  readonly metrados: readonly FilaMedida[];
}

/**
 * Marks a quantity that can't be calculated. It is not the same as an empty metrado, which means
 * the row contributes no quantity at all.
 */
const NO_CALCULADO = "#N/A";

/**
 * porId must mirror lista exactly: the next call compares against lista to know which entries of
 * the map to touch.
 */
interface Indice {
  lista: readonly FilaMedida[];
  readonly porId: Map<string, FilaMedida>;
}
/**
 * Keyed weakly by the database object, so an index can be collected along with it.
 */
const indices = new WeakMap<object, Indice>();

/** Lo calculado de cada fila de la obra. Una edición cambia pocas: el índice se corrige en vez de rehacerse. */
export function valoresDeFilas(sesion: ObraSesion, motor: MotorMetrados): ReadonlyMap<string, FilaMedida> {
  const { metrados } = conPropios(sesion, motor);
  // Con presupuestos propios, una fila puede estar en dos cálculos.
  if (subpresupuestosPropios(sesion).length > 0) return porId(metrados);
  const indice = indices.get(sesion.db) ?? { lista: [], porId: new Map() };
  indices.set(sesion.db, indice);
  // The changed stretch runs from inicio to finPrevio in the old list and from inicio to fin in
  // the new one.
  const { inicio, fin, finPrevio } = tramoCambiado(indice.lista, metrados);
  // Old ids go first. A corrected row has its id in both stretches, and deleting after setting
  // would lose it.
  for (let i = inicio; i < finPrevio; i++) indice.porId.delete(indice.lista[i]!.id);
  for (let i = inicio; i < fin; i++) indice.porId.set(metrados[i]!.id, metrados[i]!);
  indice.lista = metrados;
  return indice.porId;
}

/** Lo que calculó el motor, con las partidas de los presupuestos propios de los adicionales. */
export function conPropios(sesion: ObraSesion, motor: MotorMetrados): Medidas {
  // Without presupuestos propios the engine's result is returned untouched.
  const r = motor.resultado();
  const propios = subpresupuestosPropios(sesion);
  if (propios.length === 0) return r;
  const calculados = calculoPropios(sesion, r);
  const partidas: PartidaMedida[] = [...r.partidas, ...calculados.partidas];
  const metrados: FilaMedida[] = [...r.metrados, ...calculados.metrados];
  const medidas = new Set(partidas.map(({ id }) => id));
  const filasMedidas = new Set(metrados.map(({ id }) => id));
  const codigos = codigosSubpPropios(propios);
  const adaptacion = motor.planilla();
  for (const partida of sesion.db.listado<string>("partidas")) {
    // Only partidas that neither calculation has measured are measured here, so none appears
    // twice.
    if (!codigos.has(clave(partida.subp)) || medidas.has(partida.id) || !esPartida(partida)) continue;
    const filas = medirFilas(adaptacion.planilla(partida.cod));
    partidas.push(medirPartida(partida, filas));
    metrados.push(...filas.filter(({ id }) => !filasMedidas.has(id)));
  }
  return { partidas, metrados };
}

/**
 * A missing planilla gives no rows. The error belongs to the source row, so it is applied only to
 * the output with the same id. A quantity of undefined becomes empty and null becomes #N/A.
 */
function medirFilas(planilla: PlanillaAdaptada | null): FilaMedida[] {
  return (planilla?.filas ?? []).flatMap(({ salida, fila, error }) => {
    if (!salida) return [];
    const cantidad = metradoClasico(salida);
    const motivo = salida.id === fila.id ? error : undefined;
    const est = motivo ? `Revisar: ${motivo}` : cantidad === null ? "Revisar" : "OK";
    return [{ id: salida.id, metrado: cantidad === undefined ? "" : (cantidad ?? NO_CALCULADO), est }];
  });
}

function medirPartida({ id, metd }: FilaObra, filas: readonly FilaMedida[]): PartidaMedida {
  const cantidades = filas.map(({ metrado }) => metrado).filter(metrado => metrado !== "");
  // With no quantities in its rows, the partida takes its direct metrado.
  if (cantidades.length === 0) return { id, met: numero(metd), est: "OK" };
  // A direct metrado and measured rows together are not added up: 12.5 in metd plus a row of 12.5
  // gives #N/A to be checked, not 25. One uncalculated row has the same effect on the whole
  // partida.
  if (!vacio(metd) || cantidades.includes(NO_CALCULADO)) return { id, met: NO_CALCULADO, est: "Revisar" };
  return {
    id,
    met: r2(cantidades.reduce<number>((suma, cantidad) => suma + Number(cantidad), 0)),
    est: "OK",
  };
}
