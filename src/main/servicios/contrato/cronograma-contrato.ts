// El cronograma de obra frente al plazo del contrato.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { cronograma } from "@marevia/shared/gestion/cronograma";
import { calendarioPlan, indiceDesde } from "@marevia/shared/gestion/cronograma-calendario";
import { esResumen } from "@marevia/shared/gestion/cronograma-enlaces";
import type { DocumentoGestion, FilaCronograma } from "@marevia/shared/gestion/modelo";
import { diasEntre, fechaPe, sumarDias } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import type { ObraSesion } from "../../db/sesion";
import { proyectoDe } from "../filas";
import { leerGestion } from "../gestion/servicio";
import { type ItemControl, revisar, segun } from "../item-control";
import { dia, enDias } from "./observar";

export interface ActividadAtrasada {
  codigo: string;
  nombre: string;
  /** Días laborables; negativa. */
  holgura: number;
}

/**
 * Without termino there is nothing to compare with: diferencia and ajuste are null and atrasadas
 * is empty.
 */
export interface ResumenContractual {
  inicioPlan: string;
  inicioObra: string | null;
  /** Fin del cronograma. */
  finCpm: string;
  /** Término vigente del contrato. */
  termino: string | null;
  /** Días calendario del término al fin del cronograma. */
  diferencia: number | null;
  /** Días laborables que el término deja de margen. */
  ajuste: number | null;
  atrasadas: readonly ActividadAtrasada[];
}

/** El documento de gestión con un cronograma que leer; null si no lo hay o está dañado. */
export function gestionConCronograma(sesion: Pick<ObraSesion, "db">): DocumentoGestion | null {
  // A read that throws ends in the same null as a schedule made up of summary rows alone, so
  // callers have one case to handle.
  try {
    const documento = leerGestion(sesion);
    return documento.actividades.some(a => !esResumen(a)) ? documento : null;
  } catch {
    return null;
  }
}

/** Las tareas y los hitos, en el orden del cronograma. Falla si no se puede programar. */
export const tareasDe = (documento: DocumentoGestion): readonly FilaCronograma[] =>
  cronograma(documento).filter(({ resumen }) => !resumen);

/**
 * Working-day index just past the last task. Tasks with temprano 0 and duracion 5, and temprano 3
 * and duracion 4, give 7; an empty list gives 0.
 */
export const finLaborable = (tareas: readonly FilaCronograma[]): number =>
  tareas.reduce((fin, { temprano, duracion }) => Math.max(fin, temprano + duracion), 0);
/**
 * Sorting as text matches date order as long as fin is an ISO date. The map has already made a new
 * array, so sort leaves tareas as it was.
 */
export const finDe = (tareas: readonly FilaCronograma[]): string =>
  tareas
    .map(({ fin }) => fin)
    .sort()
    .at(-1) ?? "";

/**
 * Measures the delay twice: diferencia in calendar days between the two dates, and ajuste in
 * working days on the plan's own calendar. The second is the one that can be added to holgura,
 * which is also in working days.
 */
export function resumenContractual(
  documento: DocumentoGestion,
  inicioObra: string | null,
  termino: string | null,
): ResumenContractual | null {
  const tareas = tareasDe(documento);
  if (tareas.length === 0) return null;
  const finCpm = finDe(tareas);
  // One day is added because finLaborable points past the last task, so both indexes mark a day
  // after. If that day is at 20 and the tasks end at 23, ajuste is -3: a task with holgura 2 comes
  // out at -1 and is listed, one with holgura 3 comes out at 0 and is not. The small tolerance
  // below keeps decimal noise from counting as delay.
  const hastaElTermino = termino && indiceDesde(calendarioPlan(documento), sumarDias(termino, 1));
  const ajuste = typeof hastaElTermino === "number" ? hastaElTermino - finLaborable(tareas) : null;
  return {
    inicioPlan: documento.config.inicio,
    inicioObra,
    finCpm,
    termino,
    diferencia: termino ? diasEntre(termino, finCpm) : null,
    ajuste,
    atrasadas:
      ajuste === null
        ? []
        : tareas
            .filter(({ holgura }) => holgura + ajuste < -1e-8)
            .map(({ codigo, nombre, holgura }) => ({ codigo, nombre, holgura: r2(holgura + ajuste) })),
  };
}

/** Con el término que calcula el motor. Null si no hay cronograma o no se puede programar. */
export function resumenDeLaObra(sesion: ObraSesion, r: ResultadoMotor): ResumenContractual | null {
  const documento = gestionConCronograma(sesion);
  const inicio = dia(proyectoDe(sesion)?.inicio) || null;
  // A document can be readable and still fail to schedule. That also ends in null, so the controls
  // give no rows instead of an error.
  try {
    return documento && resumenContractual(documento, inicio, dia(r.config.fin) || null);
  } catch {
    return null;
  }
}

const PANTALLA = "Cronograma operativo";

export function controlesCronograma(sesion: ObraSesion, r: ResultadoMotor): ItemControl[] {
  const resumen = resumenDeLaObra(sesion, r);
  if (!resumen) return [];
  const { inicioPlan, inicioObra, finCpm, termino, diferencia, atrasadas } = resumen;
  const filas: ItemControl[] = [];
  if (inicioObra && inicioObra !== inicioPlan)
    filas.push(
      revisar(
        `El cronograma operativo empieza el ${fechaPe(inicioPlan)} y el plazo de la obra el ${fechaPe(inicioObra)}: iguale el inicio para comparar con el término vigente`,
        inicioPlan,
        inicioObra,
        PANTALLA,
      ),
    );
  // Null means there is no term and zero means ending on the very day; neither gives a row.
  if (diferencia !== null && diferencia > 0) {
    const n = atrasadas.length;
    // Three codes at most, with an ellipsis from the fourth on: late tasks A to E show as "A, B,
    // C…".
    const primeras = atrasadas.slice(0, 3).map(({ codigo }) => codigo);
    const lista = n === 0 ? "" : `: ${primeras.join(", ")}${n > 3 ? "…" : ""}`;
    filas.push(
      revisar(
        `El cronograma operativo termina el ${fechaPe(finCpm)}, ${enDias(diferencia)} después del término vigente (${fechaPe(termino)}): ${n} ${segun(n, "actividad", "actividades")} con holgura negativa (ruta crítica atrasada${lista}). Con atraso en la ruta crítica, el supervisor puede ordenar un programa acelerado (${cita(proyectoDe(sesion), "RLGCP 207.1", "RLCE 203.1")})`,
        diferencia,
        "≤ 0",
        PANTALLA,
      ),
    );
  }
  return filas;
}
