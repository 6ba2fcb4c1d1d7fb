// El cronograma por ruta crítica: de las actividades y el calendario del plan, las fechas y holguras de cada una.
// El tiempo se cuenta en jornadas desde el primer día laborable, con precisión de un minuto.
import { agruparPor } from "../base/agrupar-por";
import { ErrorUsuario } from "../base/errores";
import { memorizar } from "../base/memorizar";
import { calendarioPlan, indiceDesde, jornada } from "./cronograma-calendario";
import { type EnlacePredecesora, enlacesActividad, esResumen } from "./cronograma-enlaces";
import { type ConfigGestion, type DocumentoGestion, type FilaCronograma, LIMITES_G } from "./modelo";
import { esFecha } from "./modelo-lectores";
import type { ActividadGestion } from "./modelo-tablas";

type Actividades = readonly ActividadGestion[];
type Plan = Pick<DocumentoGestion, "actividades" | "config">;

/**
 * Absorbs floating-point residue when positions are compared, so that a finish a hair past 6 does
 * not spill into another day.
 */
const DESPRECIABLE = 1e-9;

// ——— La estructura de desglose ———

/** De arriba abajo, cada resumen seguido de sus hijos. */
export function ordenEDT(actividades: Actividades): ActividadGestion[] {
  const porId = new Map(actividades.map(a => [a.id, a]));
  // The map keeps one entry per id, so a smaller size reveals a duplicate.
  if (porId.size < actividades.length) throw new ErrorUsuario("Identificador de actividad duplicado.");
  // Holds the ids already known to reach the root, written as the empty string. Later walks stop
  // on meeting one, so each activity is climbed through only once.
  const conSalida = new Set<string>([""]);
  for (const a of actividades) {
    const cadena = new Set<string>();
    let id = a.id;
    while (!conSalida.has(id)) {
      // Only a repeat within the current climb is a cycle; meeting an id settled by an earlier
      // climb ends the loop instead.
      if (cadena.has(id)) throw new ErrorUsuario("La EDT forma un ciclo.");
      cadena.add(id);
      const padre = porId.get(id)!.padre || "";
      const resumen = porId.get(padre);
      if (padre !== "" && !(resumen && esResumen(resumen))) {
        throw new ErrorUsuario("El padre EDT debe ser un resumen existente.");
      }
      id = padre;
    }
    for (const visto of cadena) conSalida.add(visto);
  }
  const hijos = agruparPor(actividades, ({ padre }) => padre || "");
  // The sort is stable, so siblings with equal or missing orden keep the order they had in their
  // group.
  for (const grupo of hijos.values()) grupo.sort((a, b) => (a.orden || 0) - (b.orden || 0));
  const orden: ActividadGestion[] = [];
  // Pushed in reverse because pop takes the last element: the first sibling comes out first, and
  // its whole branch is emitted before the next one.
  const pila = [...(hijos.get("") ?? [])].reverse();
  while (pila.length > 0) {
    const a = pila.pop()!;
    orden.push(a);
    for (const hijo of [...(hijos.get(a.id) ?? [])].reverse()) pila.push(hijo);
  }
  return orden;
}

/** Las tareas, cada una después de todas sus predecesoras. */
function ordenDeCalculo(edt: Actividades, enlaces: Enlaces, porId: ReadonlyMap<string, ActividadGestion>) {
  // A depth-first walk with its own stack instead of recursion, so a long chain of predecessors
  // cannot exhaust the call stack. A task is added to orden only when its links run out, which
  // places it after all of them.
  const orden: ActividadGestion[] = [];
  const estado = new Map<string, "abierta" | "hecha">();
  for (const raiz of edt) {
    if (esResumen(raiz) || estado.has(raiz.id)) continue;
    estado.set(raiz.id, "abierta");
    const pila = [{ a: raiz, siguiente: 0 }];
    while (pila.length > 0) {
      const visita = pila.at(-1)!;
      // The counter advances before the link is examined, so the visit resumes at the next link
      // when it returns to the top of the stack. Past the last one the result is undefined.
      const enlace = enlaces.get(visita.a.id)![visita.siguiente++];
      if (!enlace) {
        estado.set(visita.a.id, "hecha");
        orden.push(visita.a);
        pila.pop();
      } else if (estado.get(enlace.id) === "abierta") {
        // An open task is still on the stack, waiting for its own predecessors; reaching it again
        // means it depends on itself through others.
        throw new ErrorUsuario("Las dependencias forman un ciclo. Revise la secuencia.");
      } else if (!estado.has(enlace.id)) {
        estado.set(enlace.id, "abierta");
        pila.push({ a: porId.get(enlace.id)!, siguiente: 0 });
      }
    }
  }
  return orden;
}

type Enlaces = ReadonlyMap<string, readonly EnlacePredecesora[]>;

// ——— El cálculo ———

interface Calculo {
  /**
   * Positions are workdays from the calendar's first date, with fractions for part of a day: 5.5
   * is the middle of the sixth day.
   */
  temprano: number;
  duracion: number;
  /**
   * The latest start, not the latest finish, that does not delay the end of the work.
   */
  tardio: number;
  /** Un hito fijado por el fin de otra tarea es del final de ese día, no del comienzo del siguiente. */
  alCierre: boolean;
  /**
   * peso is the minimum distance between the two starts, whatever the link type, so both passes
   * can use it without looking at the type again.
   */
  sucesoras: { id: string; peso: number }[];
}

function calcular(actividades: Actividades, config: ConfigGestion): readonly FilaCronograma[] {
  if (actividades.length > LIMITES_G.actividades) {
    throw new ErrorUsuario(`El cronograma admite hasta ${LIMITES_G.actividades} actividades por obra.`);
  }
  if (new Set(actividades.map(a => a.codigo)).size < actividades.length) {
    throw new ErrorUsuario("Cada actividad necesita un código único.");
  }
  // Calendar and structure are settled before any date is calculated, so their errors come first,
  // even with no activities.
  const fechas = calendarioPlan({ config });
  const horas = jornada({ config });
  const minutos = horas * 60;
  const edt = ordenEDT(actividades);
  const enlaces: Enlaces = new Map(actividades.map(a => [a.id, enlacesActividad(a, actividades)]));
  const porId = new Map(actividades.map(a => [a.id, a]));
  const orden = ordenDeCalculo(edt, enlaces, porId);

  const alMinuto = (t: number) => Math.round(t * minutos) / minutos;
  // A finish on a boundary belongs to the day before: 6 gives day 5, and so does 5.5. The maximum
  // keeps the result from falling before the starting day.
  const ultimoDia = (inicio: number, fin: number) =>
    Math.max(Math.floor(inicio), Math.ceil(fin - DESPRECIABLE) - 1);

  const indiceDe = buscadorDeFechas(fechas);
  const calculos = new Map<string, Calculo>();
  let finObra = 0;
  for (const a of orden) {
    const propio = inicioPropio(a, config, indiceDe, fechas.length, minutos);
    const duracion = duracionDe(a, minutos);
    let temprano = propio;
    let alCierre = false;
    for (const { id, tipo, demora, unidad } of enlaces.get(a.id)!) {
      const previa = calculos.get(id)!;
      const desdeFin = tipo === "FC" || tipo === "FF";
      // Turns each link into a distance between starts. For FF with a predecessor of 3 days and a
      // task of 2, it is 3 − 2 = 1. Lags in hours are divided by the working day, so 4h in an
      // 8-hour day adds 0.5.
      const peso =
        (desdeFin ? previa.duracion : 0) -
        (tipo === "FF" || tipo === "CF" ? duracion : 0) +
        (unidad === "h" ? demora / horas : demora);
      // Recorded here so the backward pass can walk from a task to those that wait for it.
      previa.sucesoras.push({ id: a.id, peso });
      const limite = previa.temprano + peso;
      // A zero lag closes the day only after real work or after a milestone that itself closes
      // one; a negative lag does not.
      const cierra = desdeFin && (demora > 0 || (demora === 0 && (previa.duracion > 0 || previa.alCierre)));
      // A clearly later limit decides the flag alone. On a tie every limit must agree on closing,
      // and since the task's own date starts as false, a tie with it keeps the milestone at the
      // opening.
      if (limite > temprano + DESPRECIABLE) alCierre = cierra;
      else if (limite > temprano - DESPRECIABLE) alCierre &&= cierra;
      temprano = Math.max(temprano, limite);
    }
    temprano = alMinuto(temprano);
    const fin = temprano + duracion;
    // Checked before any row is built, because the positions are later used as indexes into
    // fechas.
    if (fin >= fechas.length) throw new ErrorUsuario("El cronograma supera 5000 días laborables.");
    finObra = Math.max(finObra, fin);
    // Only a milestone on an exact boundary can move to the previous close, and position 0 has no
    // previous day.
    alCierre &&= duracion === 0 && temprano >= 1 && Number.isInteger(temprano);
    calculos.set(a.id, { temprano, duracion, tardio: 0, alCierre, sucesoras: [] });
  }
  // Reversed order means each successor already has its final tardio when its predecessors read
  // it.
  for (const { id } of orden.toReversed()) {
    const c = calculos.get(id)!;
    c.tardio = finObra - c.duracion;
    for (const { id: sucesora, peso } of c.sucesoras) {
      // Takes the tightest successor. If the work ends at 6 and a 5.5-day task precedes a half-day
      // one, the latter may start at 5.5 and the former at 0, which leaves it no slack.
      c.tardio = Math.min(c.tardio, calculos.get(sucesora)!.tardio - peso);
    }
  }

  const numeros = numerarEDT(edt);
  const filas = new Map<string, FilaCronograma>();
  for (const a of orden) {
    const { temprano, duracion, tardio, alCierre } = calculos.get(a.id)!;
    // Rounded to the minute so that residue from the subtractions does not make a critical task
    // look slack.
    const holgura = alMinuto(tardio - temprano);
    const fin = temprano + duracion;
    const minutoInicio = alCierre ? minutos : Math.round((temprano % 1) * minutos);
    // At position 6, a closing milestone shows day 5 at the last minute of the shift; an opening
    // one shows day 6 at minute 0.
    const dia = Math.floor(temprano) - (alCierre ? 1 : 0);
    const diaFin = duracion === 0 ? dia : ultimoDia(temprano, fin);
    filas.set(a.id, {
      id: a.id,
      codigo: a.codigo,
      nombre: a.nombre,
      frente: a.frente,
      responsable: a.responsable,
      cantidad: Number(a.cantidad) || 0,
      unidad: a.unidad,
      duracion,
      inicio: fechas[dia]!,
      fin: fechas[diaFin]!,
      temprano,
      tardio,
      holgura,
      critica: Math.abs(holgura) < 1e-8,
      predecesoras: a.predecesoras,
      minutoInicio,
      minutoFin: duracion === 0 ? minutoInicio : Math.round((fin - diaFin) * minutos),
      resumen: false,
      padre: a.padre || "",
      ...numeros.get(a.id)!,
    });
  }
  const hijosDe = agruparPor(edt, ({ padre }) => padre || "");
  // From the bottom up, so a nested summary already has its row when its parent gathers its
  // children.
  for (const a of edt.toReversed()) {
    if (!esResumen(a)) continue;
    const hijos = (hijosDe.get(a.id) ?? []).map(({ id }) => filas.get(id)!);
    if (hijos.length === 0) throw new ErrorUsuario(`Agregue al menos un hijo al resumen ${a.codigo}.`);
    // The summary's duration is measured from this start to the latest finish, so gaps between
    // children count too.
    const temprano = Math.min(...hijos.map(h => h.temprano));
    filas.set(a.id, {
      id: a.id,
      codigo: a.codigo,
      nombre: a.nombre,
      frente: "",
      responsable: a.responsable,
      cantidad: 0,
      unidad: "",
      duracion: Math.max(...hijos.map(h => h.temprano + h.duracion)) - temprano,
      inicio: hijos.map(h => h.inicio).sort()[0]!,
      fin: hijos
        .map(h => h.fin)
        .sort()
        .at(-1)!,
      temprano,
      tardio: temprano,
      holgura: 0,
      critica: false,
      predecesoras: "",
      resumen: true,
      padre: a.padre || "",
      ...numeros.get(a.id)!,
    });
  }
  // Back to document order, which is neither the calculation order nor the outline order.
  return Object.freeze(actividades.map(({ id }) => conservarFila(filas.get(id)!)));
}

/** Las del último cálculo: la que dice lo mismo sigue siendo el mismo objeto, y no se vuelve a enviar. */
const ultimas = new Map<string, FilaCronograma>();

function conservarFila(fila: FilaCronograma): FilaCronograma {
  const previa = ultimas.get(fila.id);
  const campos = Object.keys(fila) as (keyof FilaCronograma)[];
  // Only the new row's fields are compared. A task turned into a summary loses its minute fields,
  // but the change in resumen still tells them apart.
  if (previa && campos.every(campo => previa[campo] === fila[campo])) return previa;
  // Bounds the store across plans. Clearing it costs only the reuse of identical objects, not
  // correctness of the rows.
  if (ultimas.size > 2 * LIMITES_G.actividades) ultimas.clear();
  ultimas.set(fila.id, Object.freeze(fila));
  return fila;
}

/** La posición de cada fecha en el calendario. En un plan se repiten mucho. */
function buscadorDeFechas(fechas: readonly string[]): (fecha: string) => number | null {
  const vistas = new Map<string, number | null>();
  return fecha => {
    let indice = vistas.get(fecha);
    // undefined means not looked up yet; null is a remembered answer for an invalid date, so it is
    // not checked twice.
    if (indice === undefined) {
      indice = esFecha(fecha) ? indiceDesde(fechas, fecha) : null;
      vistas.set(fecha, indice);
    }
    return indice;
  };
}

function inicioPropio(
  { codigo, desde, minutoInicio }: ActividadGestion,
  config: ConfigGestion,
  indiceDe: (fecha: string) => number | null,
  dias: number,
  minutos: number,
): number {
  const indice = indiceDe(desde || config.inicio);
  if (indice === null) throw new ErrorUsuario(`Fecha inicial inválida: ${codigo}.`);
  // An index equal to the number of days lies past the last date of the calendar.
  if (indice === dias) throw new ErrorUsuario("La fecha supera el horizonte del cronograma.");
  const minuto = Number(minutoInicio ?? 0);
  if (!(minuto >= 0 && minuto < minutos)) {
    throw new ErrorUsuario("El inicio debe estar dentro de la jornada.");
  }
  // Minute 240 of a 480-minute day on index 6 gives 6.5.
  return indice + minuto / minutos;
}

function duracionDe({ duracion }: ActividadGestion, minutos: number): number {
  const dias = Number(duracion);
  const total = dias * minutos;
  // 0.5 days of 480 minutes is 240 and passes; 0.001 is 0.48 minutes and fails. The small
  // tolerance lets through fractions that floating point cannot hold exactly, and NaN fails the
  // comparisons.
  if (!(dias >= 0 && dias <= 1500 && Math.abs(total - Math.round(total)) <= 1e-6)) {
    throw new ErrorUsuario(
      "La duración debe expresarse en días laborables con precisión de un minuto, entre 0 y 1500.",
    );
  }
  return dias;
}

/** 1, 1.1, 1.1.1… por cada actividad, y cuántos resúmenes tiene encima. */
function numerarEDT(edt: Actividades): ReadonlyMap<string, { edt: string; nivel: number }> {
  const numeros = new Map<string, { edt: string; nivel: number }>();
  const hermanos = new Map<string, number>();
  // Relies on outline order: the parent is numbered before its children, so its prefix is ready.
  // The second child of 2 becomes 2.2 at level 1.
  for (const { id, padre } of edt) {
    const n = (hermanos.get(padre || "") ?? 0) + 1;
    hermanos.set(padre || "", n);
    const suyo = numeros.get(padre || "");
    numeros.set(id, suyo ? { edt: `${suyo.edt}.${n}`, nivel: suyo.nivel + 1 } : { edt: String(n), nivel: 0 });
  }
  return numeros;
}

/**
 * Receives the two parts separately, so the plan object that carries them plays no part in what is
 * remembered.
 */
const recordado = memorizar(calcular);

/** Una fila por actividad, en el orden del documento. Falla con la frase que explica qué impide programar. */
export const cronograma = ({ actividades, config }: Plan): readonly FilaCronograma[] =>
  recordado(actividades, config);
