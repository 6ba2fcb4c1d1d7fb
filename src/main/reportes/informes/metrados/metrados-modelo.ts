// Lo que imprimen y exportan las planillas de metrados.
import { clave, texto } from "@marevia/shared/base/leer";
import { leerFirmas } from "@marevia/shared/metrados/metrados-planilla";
import type { ObraSesion } from "../../../db/sesion";
import { proyectoDe } from "../../../servicios/filas";
import { arbol, type NodoMetrados } from "../../../servicios/metrados/metrados-arbol";
import { type MotorMetrados, valoresDeFilas } from "../../../servicios/metrados/metrados-propios";
import {
  esAceroAnterior,
  type FilaVistaPlanilla,
  type PlanillaPartida,
  vistaPlanilla,
} from "../../../servicios/metrados/metrados-vista";
import { todosSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-filas";
import { fechaHoyPe } from "../../pagina";

export interface ModeloMetrados {
  readonly nodos: readonly NodoMetrados[];
  /** En el orden en que aparecen. */
  readonly esps: readonly string[];
  /** El nombre de cada subpresupuesto, por su código. */
  readonly subps: ReadonlyMap<string, string>;
  readonly vistas: ReadonlyMap<NodoMetrados, PlanillaPartida>;
  /** El firmante de cada especialidad; "General" y "Revisado" valen para todas. */
  readonly firmas: Readonly<Record<string, string>>;
  readonly fecha: string;
}

export function modeloMetrados(sesion: ObraSesion, motor: MotorMetrados): ModeloMetrados {
  const nodos = arbol(sesion, motor);
  const adaptacion = motor.planilla();
  const valores = valoresDeFilas(sesion, motor);
  return {
    nodos,
    esps: [...new Set(nodos.map(({ esp }) => esp))],
    subps: new Map(todosSubpresupuestos(sesion).map(({ cod, desc }) => [texto(cod), texto(desc)])),
    vistas: new Map(
      nodos.flatMap(nodo =>
        nodo.tipo === "Partida" && clave(nodo.cod) !== ""
          ? [[nodo, vistaPlanilla(nodo, adaptacion, valores)] as const]
          : [],
      ),
    ),
    firmas: leerFirmas(proyectoDe(sesion)?.met_firmas),
    fecha: fechaHoyPe(),
  };
}

export interface PartidaConPlanilla {
  readonly nodo: NodoMetrados;
  readonly vista: PlanillaPartida;
}

/** Las partidas de una especialidad, o de todas, con su planilla. */
export const conPlanilla = ({ nodos, vistas }: ModeloMetrados, esp: string | null): PartidaConPlanilla[] =>
  nodos.flatMap(nodo => {
    const vista = vistas.get(nodo);
    return vista && (esp === null || nodo.esp === esp) ? [{ nodo, vista }] : [];
  });

export const planillasDeAcero = (modelo: ModeloMetrados, esp: string | null): PartidaConPlanilla[] =>
  conPlanilla(modelo, esp).filter(({ vista }) => vista.forma === "acero");

/** El metrado directo vale por la planilla mientras ninguna fila mida nada. */
export const usaMetd = (
  vista: PlanillaPartida | undefined,
  { metd }: { readonly metd: number | null },
): boolean =>
  metd !== null &&
  !vista?.filas.some(
    ({ tipo, _parcial, _error }) => tipo === "Barra" || _parcial !== null || _error !== null,
  );

/** Se pesa por su longitud. */
export const esDeAcero = (fila: FilaVistaPlanilla): boolean => fila.tipo === "Barra" || esAceroAnterior(fila);
