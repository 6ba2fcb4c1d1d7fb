// El cronograma: sus actividades, su calendario y sus líneas base.
import { ErrorUsuario } from "../base/errores";
import { esRegistro } from "../base/leer";
import { cronograma } from "./cronograma";
import { seguirCodigos } from "./cronograma-enlaces";
import { validarSeguimiento } from "./cronograma-seguimiento";
import {
  type ConfigGestion,
  type DocumentoGestion,
  type FilaCronograma,
  fijar,
  huellaPlan,
  LIMITES_G,
  type LineaBase,
  type PlanGestion,
  type ProgramaDeLineaBase,
  porId,
  type Turno,
} from "./modelo";
import { type Entrada, esFecha, fecha, numero, texto } from "./modelo-lectores";
import { type ActividadGestion, TABLAS_G } from "./modelo-tablas";
import {
  type AplicarAccion,
  agregar,
  type Borrador,
  type ContextoGestion,
  conservar,
  corregir,
  type OperacionGestion,
  pedido,
} from "./operaciones-borrador";
import { registro, sinPartidaVigente, tieneAlcanceFijo } from "./operaciones-registro";

/** Las operaciones que cambian el plan: el historial guarda su huella antes y después. */
export const esOperacionPlan = ({ accion, tabla }: Pick<OperacionGestion, "accion" | "tabla">): boolean =>
  ["planificar", "configurar", "corregir_seguimiento", "revertir_planificacion"].includes(accion) ||
  (accion === "guardar" && tabla === "actividades");

/**
 * What exigirConservadas holds fixed once an activity has production or commitments.
 */
const ALCANCE = ["unidad", "frente", "partida", "cantidad", "resumen"] as const;
/**
 * What exigirConservadas holds fixed once an activity has a finReal, unless a plan is being
 * restored.
 */
const TERMINADA = [
  "inicioReal",
  "finReal",
  "avanceDuracion",
  "desde",
  "duracion",
  "minutoInicio",
  "predecesoras",
] as const;
/** Un campo vacío y uno que no está dicen lo mismo. */
const cambia = (
  antes: ActividadGestion,
  ahora: ActividadGestion,
  campos: readonly (keyof ActividadGestion)[],
) => campos.some(campo => String(antes[campo] || "") !== String(ahora[campo] || ""));

/**
 * The lists whose records name an activity in their actividad field. A list left out of here would
 * not stop the removal of an activity it uses.
 */
const CON_ACTIVIDAD = [
  "restricciones",
  "compromisos",
  "necesidades",
  "requerimientos",
  "partes",
  "incidencias",
  "documentos",
  "subcontratos",
  "movimientos",
  "reservas",
] as const;

/** Más códigos no se leen. */
const MAX_NOMBRADAS = 12;

/**
 * Compares the document's activities with the proposed ones, so it has to run before g.actividades
 * is replaced. It throws at the first activity that breaks a rule and changes nothing itself.
 */
function exigirConservadas(
  g: DocumentoGestion,
  nuevas: readonly ActividadGestion[],
  restaurando: boolean,
  contexto: ContextoGestion,
): void {
  const ahora = porId(nuevas);
  let usadas: ReadonlySet<string> | undefined;
  for (const antes of g.actividades) {
    const nueva = ahora.get(antes.id);
    // The same object means that planificar found no difference and kept the previous record, so
    // there is nothing to compare.
    if (nueva === antes) continue;
    if (!nueva) {
      // Built at the first activity found missing and reused for the rest; a plan that removes
      // nothing never goes through these lists.
      usadas ??= new Set(CON_ACTIVIDAD.flatMap(lista => g[lista].map(({ actividad }) => actividad)));
      if (usadas.has(antes.id)) {
        // Gathers the other activities that are also being removed while in use, so that one
        // message covers them. With 15 of them it names 12 and ends with "y 3 más".
        const otras = g.actividades.filter(({ id }) => id !== antes.id && usadas!.has(id) && !ahora.has(id));
        const cuales = otras.slice(0, MAX_NOMBRADAS).map(({ codigo }) => codigo);
        const resto = otras.length > cuales.length ? ` y ${otras.length - cuales.length} más` : "";
        const tampoco = otras.length > 0 ? ` Tampoco ${cuales.join(", ")}${resto}.` : "";
        throw new ErrorUsuario(
          `La actividad ${antes.codigo} tiene registros vinculados y no se puede eliminar.${tampoco}`,
        );
      }
      continue;
    }
    // An activity whose partida is empty or no longer in the contract may still be given another
    // one, even with production; its other scope fields stay fixed.
    const fijos = sinPartidaVigente(antes, contexto) ? ALCANCE.filter(campo => campo !== "partida") : ALCANCE;
    if (cambia(antes, nueva, fijos) && tieneAlcanceFijo(g, antes.id)) {
      throw new ErrorUsuario(
        `Conserve el alcance de ${antes.codigo}: tiene producción o compromisos confirmados.`,
      );
    }
    // Restoring skips only this check. The ones above, on linked records and on scope, also apply
    // when a plan is restored.
    if (!restaurando && antes.finReal && cambia(antes, nueva, TERMINADA)) {
      throw new ErrorUsuario(
        `La actividad ${antes.codigo} terminó; sus fechas se conservan. Use Corregir seguimiento con un motivo.`,
      );
    }
  }
}

/**
 * Builds the calendar from the incoming plan. The reopening alert comes from the current
 * configuration, not from the plan received; missing hours become 8 and a missing fechaEstado
 * becomes today.
 */
function calendarioDe(config: unknown, previo: ConfigGestion, hoy: string): ConfigGestion {
  if (!esRegistro(config) || !Array.isArray(config.laborables) || !Array.isArray(config.feriados)) {
    throw new ErrorUsuario("Calendario no válido.");
  }
  const { laborables, feriados, horasDia, turnos, fechaEstado } = config;
  const { alertaReaperturaDias } = previo;
  const nuevo: ConfigGestion = {
    inicio: fecha(config, "inicio"),
    laborables,
    feriados,
    horasDia: (horasDia as number | null | undefined) ?? 8,
    ...(turnos ? { turnos: turnos as Turno[] } : {}),
    fechaEstado: fechaEstado ? String(fechaEstado) : hoy,
    ...(alertaReaperturaDias === undefined ? {} : { alertaReaperturaDias }),
  };
  // Returns the previous object when nothing changed, because exigirTerminadasIguales compares
  // configurations by identity. The text comparison depends on key order, so a different order
  // counts as a change.
  return JSON.stringify(nuevo) === JSON.stringify(previo) ? previo : nuevo;
}

/** Reemplaza la lista de actividades. Al restaurar se admite que cambie lo que ya terminó. */
export function planificar(
  g: Borrador,
  { actividades, config, lineasBaseAgregar }: Entrada,
  contexto: ContextoGestion,
  restaurando = false,
): void {
  if (!Array.isArray(actividades) || actividades.length > LIMITES_G.actividades) {
    throw new ErrorUsuario("Revise las actividades propuestas.");
  }
  const previas = porId(g.actividades);
  const nuevas = actividades.map((a: unknown) => {
    if (!esRegistro(a)) throw new ErrorUsuario("Actividad no válida.");
    const id = texto(a, "id");
    // Each activity is read again field by field, and the previous object is kept if the result
    // says the same. The identity checks in exigirConservadas and below rely on it.
    return conservar(previas.get(id), registro(g, "actividades", a, id));
  });
  // Goes before any assignment to g, since it needs the old list next to the new one.
  exigirConservadas(g, nuevas, restaurando, contexto);
  if (config !== undefined && config !== null) {
    g.config = fijar(calendarioDe(config, g.config, contexto.hoy));
  }
  // Position counts too: the same activities in another order are a different list. When they are
  // equal, g.actividades keeps its reference.
  const iguales = nuevas.length === g.actividades.length && nuevas.every((a, i) => a === g.actividades[i]);
  if (!iguales) g.actividades = Object.freeze(seguirCodigos(g.actividades, nuevas));
  // Runs once both the calendar and the activities are in place, so it judges them together.
  validarSeguimiento(g, contexto.hoy);
  // Comes last because the imported rows are checked against the activities that have just been
  // stored.
  if (lineasBaseAgregar !== undefined && lineasBaseAgregar !== null) {
    agregarLineasBase(g, lineasBaseAgregar, contexto);
  }
}

/** El proyecto de donde viene el plan guarda como máximo once. */
const MAX_LINEAS_IMPORTADAS = 11;

function agregarLineasBase(g: Borrador, lineas: unknown, { autor, ahora }: ContextoGestion): void {
  if (!Array.isArray(lineas) || lineas.length > MAX_LINEAS_IMPORTADAS) {
    throw new ErrorUsuario("Revise las líneas base importadas.");
  }
  const actividades = porId(g.actividades);
  // A row must name an activity of the current plan and must not end before it starts; the same
  // day is valid. One bad row rejects the whole import.
  const filaValida = (fila: unknown): boolean =>
    esRegistro(fila) &&
    actividades.has(String(fila.id)) &&
    esFecha(fila.inicio) &&
    esFecha(fila.fin) &&
    fila.inicio <= fila.fin &&
    Number.isFinite(fila.duracion);
  for (const linea of lineas) {
    const filas: unknown = esRegistro(linea) ? linea.cronograma : null;
    if (!Array.isArray(filas) || filas.length > LIMITES_G.actividades || !filas.every(filaValida)) {
      throw new ErrorUsuario("Línea base importada no válida.");
    }
    const id = texto(linea, "id");
    // An id already present is skipped, neither duplicated nor overwritten, so importing again
    // adds nothing. The index is taken anew on each turn because agregar replaces the list, so a
    // repeated id within the same import is skipped too.
    if (porId(g.lineasBase).has(id)) continue;
    const nombre = texto(linea, "nombre");
    // The author and date are those of this operation; any that came with the imported line are
    // ignored.
    agregar(g, "lineasBase", { id, nombre, autor, fecha: ahora, cronograma: filas as FilaCronograma[] });
  }
}

export const configurar: AplicarAccion = (g, { datos }) => {
  // Removes duplicates, so [1, 1, 2] becomes [1, 2]. Anything that is not a list becomes empty,
  // which is an error for working days but valid for holidays.
  const lista = (v: unknown): unknown[] => (Array.isArray(v) ? [...new Set(v)] : []);
  const inicio = fecha(datos, "inicio");
  const laborables = lista(datos.laborables) as number[];
  const feriados = lista(datos.feriados) as string[];
  const diasValidos = laborables.every(dia => Number.isInteger(dia) && dia >= 0 && dia <= 6);
  if (laborables.length === 0 || !diasValidos || !feriados.every(esFecha)) {
    throw new ErrorUsuario("Revise los días laborables y feriados.");
  }
  const { turnos, ...resto } = g.config;
  const previas = resto.horasDia ?? 8;
  // Blank or missing hours mean "leave them as they are"; a value given must lie between 1 and 16.
  const horas = (datos.horasDia ?? "") === "" ? previas : numero(datos, "horasDia", 1, 16);
  // When the hours change, the stored turnos are dropped, since they described the previous day.
  // Going from 8 to 10 hours leaves turnosDe to derive a single shift from 480 to 1080. With the
  // same hours the turnos are kept.
  const nuevo: { -readonly [K in keyof ConfigGestion]: ConfigGestion[K] } = {
    ...(horas === previas ? g.config : { ...resto, horasDia: horas }),
    inicio,
    laborables,
    feriados,
  };
  // Left blank, the previous alert stays, because nuevo already carries it from the configuration.
  if ((datos.alertaReaperturaDias ?? "") !== "") {
    nuevo.alertaReaperturaDias = numero(datos, "alertaReaperturaDias", 1, 3650);
    if (!Number.isInteger(nuevo.alertaReaperturaDias)) {
      throw new ErrorUsuario("La alerta de reapertura se indica en días enteros.");
    }
  }
  g.config = fijar(nuevo);
};

function programaDe(programa: unknown): ProgramaDeLineaBase {
  if (!esRegistro(programa)) throw new ErrorUsuario("Revise la versión del programa de la línea base.");
  const tipo = texto(programa, "tipo", { opcional: true, max: 60 });
  const doc = texto(programa, "doc", { opcional: true, max: 120 });
  // An empty tipo or doc is left out of the record instead of being stored empty.
  return {
    id: texto(programa, "id", { max: 80 }),
    cod: texto(programa, "cod", { max: 40 }),
    ...(tipo && { tipo }),
    ...(doc && { doc }),
  };
}

export const lineaBase: AplicarAccion = (g, { id, datos }, { ahora, autor }) => {
  const programa = datos.programa === undefined ? {} : { programa: programaDe(datos.programa) };
  const nombre = texto(datos, "nombre");
  // The schedule is calculated now and stored with the line, so later changes to the plan do not
  // alter it.
  const linea: LineaBase = { id, fecha: ahora, nombre, autor, cronograma: cronograma(g), ...programa };
  agregar(g, "lineasBase", linea);
};

/**
 * Falso si algo más que el plan cambió después de esas operaciones: lo que crearon ya puede estar en uso.
 */
export function siembraIntacta(
  { auditoria }: Pick<DocumentoGestion, "auditoria">,
  siembra: readonly unknown[],
): boolean {
  // Gives -1 if the first operation is not in the history or the list is empty, and the result is
  // then false.
  const desde = auditoria.findIndex(({ id }) => id === siembra[0]);
  const despues = auditoria.slice(desde + siembra.length);
  // The operations must appear together and in the same order, and each later row must carry a
  // planDespues. With history a, b, c, d and siembra b, c, the answer depends on whether d has
  // one.
  return (
    desde >= 0 &&
    siembra.every((id, i) => auditoria[desde + i]?.id === id) &&
    despues.every(({ planDespues }) => planDespues !== undefined)
  );
}

/** Un registro lleva el id de la operación que lo creó. */
function retirarSembrados(g: Borrador, siembra: readonly unknown[]): void {
  if (!siembraIntacta(g, siembra)) {
    throw new ErrorUsuario("Esos registros ya no se pueden retirar: la gestión de la obra cambió después.");
  }
  const creados = new Set(siembra);
  // Only the tables that hold a created record are replaced; the others keep their reference.
  const listas = TABLAS_G.filter(tabla => g[tabla].some(({ id }) => creados.has(id)));
  const quedan = listas.map(tabla => [tabla, g[tabla].filter(({ id }) => !creados.has(id))]);
  Object.assign(g, fijar(Object.fromEntries(quedan)));
}

/**
 * Vuelve a la versión del plan que había antes, o después, de un cambio que consta en el historial; con `siembra`,
 * también retira los registros que esas operaciones crearon de una vez.
 */
export const revertirPlanificacion: AplicarAccion = (g, { datos }, contexto) => {
  const { plan, siembra } = datos;
  if (!esRegistro(plan) || !Array.isArray(plan.actividades) || !esRegistro(plan.config)) {
    throw new ErrorUsuario("Indique la versión del cronograma que desea recuperar.");
  }
  const pedida = { actividades: plan.actividades, config: plan.config } as unknown as PlanGestion;
  // Both fingerprints are taken before retirarSembrados, which may remove activities. Taken
  // afterwards, the current one might no longer match what the history recorded.
  const [actual, anterior] = [huellaPlan(g), huellaPlan(pedida)];
  if (Array.isArray(siembra)) {
    retirarSembrados(g, siembra);
    // The requested plan is the current one, so withdrawing the records was all there was to do.
    if (actual === anterior) return;
  }
  // Some history row must lead from the requested plan to the current one. This rejects a plan
  // that was changed afterwards and a version that this history never held.
  if (!g.auditoria.some(({ planAntes, planDespues }) => planDespues === actual && planAntes === anterior)) {
    throw new ErrorUsuario(
      "Ese cambio ya no se puede deshacer: el cronograma cambió después (otra ventana o persona) o la versión no corresponde a esta obra.",
    );
  }
  // Used here for its checks: linked records and fixed scope still count, while changes to
  // finished activities are admitted.
  planificar(g, plan, contexto, true);
  // planificar rebuilds the activities and keeps the current reopening alert, so its result may
  // differ from the version requested. Overwriting both leaves exactly the plan whose fingerprint
  // was found in the history.
  g.actividades = fijar(pedida.actividades);
  g.config = fijar(pedida.config);
  // Repeated because the two assignments above replaced what planificar had validated.
  validarSeguimiento(g, contexto.hoy);
};

const SEGUIMIENTO = ["inicioReal", "finReal", "avanceDuracion", "restante"] as const;

export const corregirSeguimiento: AplicarAccion = (g, { datos }, { hoy }) => {
  const antes = pedido(g, "actividades", datos);
  if (antes.resumen) throw new ErrorUsuario("Seleccione una tarea, no un resumen.");
  const motivo = texto(datos, "motivo");
  // Takes only the fields present in the data: one that was not sent keeps its value, while one
  // sent empty is passed on to be read as such.
  const dados = Object.fromEntries(SEGUIMIENTO.filter(c => c in datos).map(c => [c, datos[c]]));
  // The whole activity is read again with the new values, so a bad one throws before anything is
  // written.
  const despues = registro(g, "actividades", { ...antes, ...dados }, antes.id);
  const nota = corregir(g, "actividades", antes, motivo, despues);
  // Needs the corrected activity already in g, so it comes after corregir.
  validarSeguimiento(g, hoy);
  return nota;
};

/** Lo que ya terminó no se mueve porque cambien el calendario o lo que iba antes. */
export function exigirTerminadasIguales(previo: DocumentoGestion, g: DocumentoGestion): void {
  const terminadas = previo.actividades.filter(({ finReal }) => finReal);
  // Compares by identity to avoid calculating two schedules. It works because planificar keeps the
  // same references when nothing changed.
  if (terminadas.length === 0 || (previo.actividades === g.actividades && previo.config === g.config)) return;
  const [antes, ahora] = [porId(cronograma(previo)), porId(cronograma(g))];
  // The shifts are compared apart from the rows: the same dates and minutes under another working
  // day are not the same work.
  const mismoDia = JSON.stringify(turnosDe(previo.config)) === JSON.stringify(turnosDe(g.config));
  const actuales = porId(g.actividades);
  for (const a of terminadas) {
    const [fila, nueva, actual] = [antes.get(a.id)!, ahora.get(a.id), actuales.get(a.id)];
    // A finished activity missing from the new schedule or from the new list also counts as
    // different, so it cannot disappear unnoticed.
    const igual =
      mismoDia &&
      nueva &&
      (["inicio", "fin", "duracion", "minutoInicio", "minutoFin"] as const).every(
        c => fila[c] === nueva[c],
      ) &&
      actual &&
      !cambia(a, actual, ["inicioReal", "finReal", "avanceDuracion"]);
    if (!igual) {
      throw new ErrorUsuario(`La actividad ${a.codigo} terminó; sus fechas y duración se conservan.`);
    }
  }
}

/**
 * Without turnos it derives one shift from the hours: 8 gives 480 to 960. A configuration that
 * states that same shift explicitly therefore compares as equal to one that leaves it out.
 */
const turnosDe = ({ horasDia = 8, turnos }: ConfigGestion) => [
  horasDia,
  turnos ?? [{ desde: 480, hasta: 480 + 60 * horasDia }],
];
