// Un plan propuesto a partir de un archivo XML de MS Project. No escribe nada en la obra.
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import { cronograma } from "@marevia/shared/gestion/cronograma";
import { calendarioPlan, indiceDesde } from "@marevia/shared/gestion/cronograma-calendario";
import { enlacesActividad, textoEnlace } from "@marevia/shared/gestion/cronograma-enlaces";
import {
  type ConfigGestion,
  type DocumentoGestion,
  type FilaCronograma,
  LIMITES_G,
  type LineaBase,
  type PlanGestion,
  planDe,
} from "@marevia/shared/gestion/modelo";
import { esFecha, redondear } from "@marevia/shared/gestion/modelo-lectores";
import { ACTIVIDAD_VACIA, type ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { leerCalendario } from "./project-xml-calendario";
import {
  claseDuracion,
  DEBE_COMENZAR,
  LO_ANTES_POSIBLE,
  leerDur,
  leerHora,
  minutoDeHora,
  minutosAntesDe,
  NO_ANTES_DE,
  OTRAS_RESTRICCIONES,
  TIPOS_ENLACE,
  turnosDe,
} from "./project-xml-formatos";
import { type Identidad, identidadesDe, type TareaXml, tareasDe } from "./project-xml-identidad";
import { type Elemento, hijo, hijosDe, leerArbolXML, marcado, valor } from "./project-xml-leer";
import { lineasBaseXml, type TareaCalculada } from "./project-xml-lineas-base";

/**
 * Builds a proposed plan from a Project XML and returns it with warnings and blocking reasons,
 * leaving the decision to the caller. importarProject creates an Importacion, whose constructor
 * reads tasks, calendar and identities; it then converts the tasks, recalculates the schedule,
 * collects baselines and compares finishes. Structural errors throw and give no plan, whereas
 * problems in a task or in the calendar are mostly gathered in bloqueos. Converting the tasks also
 * fills the counters behind the final warnings, so it has to come before the summary.
 */
export interface PlanImportado {
  plan: {
    actividades: ActividadGestion[];
    config: ConfigGestion;
    lineasBaseAgregar: LineaBase[];
    /** El plan con que se preparó. */
    antes: PlanGestion;
  };
  avisos: string[];
  bloqueos: string[];
}
/** A quién se encargan las tareas nuevas. */
export interface Encargo {
  readonly frente: string;
  readonly responsable: string;
}

const HORA_HABITUAL = "08:00:00";
/**
 * Cuts an XML moment into its date (first 10 characters) and its time (characters 11 to 18). A
 * moment without a time counts as 08:00:00, and an empty one leaves fecha empty, so a task without
 * ActualStart gets an empty inicioReal.
 */
const partirMomento = (momento: string) => ({
  fecha: momento.slice(0, 10),
  hora: momento.slice(11, 19) || HORA_HABITUAL,
});

/**
 * Holds the state of one import. The order in the constructor matters: the calendar is read with
 * minutosDia, the plan start is taken from the active tasks, and turnos can be asked for only once
 * config exists. Use an instance once, since actividades() adds to the counters and lists that
 * resumir() reports. Sets keep a repeated warning or reason from appearing twice.
 */
class Importacion {
  readonly avisos = new Set<string>();
  readonly bloqueos = new Set<string>();
  /**
   * An arrow field, like bloquear, so that it keeps its this when handed to the readers or
   * destructured by importarProject.
   */
  readonly avisar = (aviso: string): void => void this.avisos.add(aviso);
  readonly bloquear = (motivo: string): void => void this.bloqueos.add(motivo);
  readonly proyecto: Elemento;
  readonly minutosDia: number;
  readonly config: ConfigGestion;
  readonly tareas: readonly TareaXml[];
  readonly #inactivas: ReadonlySet<string>;
  readonly #identidades: ReadonlyMap<string, Identidad>;
  /**
   * Filled by the first pass of actividades() and read by the second to resolve links.
   */
  readonly #porUid = new Map<string, ActividadGestion>();
  readonly #reparadas: string[] = [];
  readonly #conSegundos = new Set<string>();
  #estimadas = 0;

  constructor(
    texto: string,
    readonly g: DocumentoGestion,
    readonly asignar: Encargo,
    readonly hoy: string,
  ) {
    this.proyecto = leerArbolXML(texto);
    this.minutosDia = Number(valor(this.proyecto, "MinutesPerDay", "480"));
    // Written as a negation so that a value that is not a number, whose comparisons are all false,
    // is refused too. The accepted range is 1 to 16 hours.
    if (!(this.minutosDia >= 60 && this.minutosDia <= 960)) {
      throw new ErrorUsuario("Jornada XML fuera del intervalo admitido.");
    }
    const leidas = tareasDe(this.proyecto, this.avisar);
    if (leidas.length > LIMITES_G.actividades) {
      throw new ErrorUsuario(`El XML supera ${LIMITES_G.actividades} tareas.`);
    }
    this.tareas = leidas.filter(({ inactiva }) => !inactiva);
    const fuera = leidas.filter(({ inactiva }) => inactiva);
    this.#inactivas = new Set(fuera.map(({ uid }) => uid));
    if (fuera.length > 0) {
      const nombres = fuera.map(({ e, uid }) => `«${valor(e, "Name") || uid}»`).join(", ");
      this.avisar(
        `Las tareas inactivas no entran en el cronograma, ni los enlaces que pasan por ellas: ${nombres}.`,
      );
    }
    this.config = this.#leerConfig();
    this.#identidades = identidadesDe(g, this.tareas);
  }

  get horasDia(): number {
    return this.minutosDia / 60;
  }
  get turnos() {
    return turnosDe(this.config, this.horasDia);
  }

  #leerConfig(): ConfigGestion {
    if (!esFecha(this.#inicioEscrito)) {
      throw new ErrorUsuario("El XML no contiene un inicio de proyecto válido.");
    }
    const comienzos = this.tareas.filter(({ resumen }) => !resumen).map(this.#comienzoEscrito);
    // #comienzoEscrito returns either the project start or an earlier date, so the first after
    // sorting is the earliest start needed. Text order works because the dates are year-month-day.
    // With no tasks other than summaries, the project start is used.
    const inicio = comienzos.sort()[0] ?? this.#inicioEscrito;
    const estado = partirMomento(valor(this.proyecto, "StatusDate")).fecha;
    const fechaEstado = esFecha(estado) ? estado : this.hoy;
    if (fechaEstado > this.hoy) {
      this.bloquear("La fecha de estado del XML es futura. Corrígela en el archivo de origen.");
    }
    const { laborables, feriados, turnos } = leerCalendario(this.proyecto, this.minutosDia, this.bloquear);
    // The previous shifts are taken out of the copied settings, so an old timetable cannot survive
    // next to the laborables and horasDia of the file.
    const { turnos: previos, ...previa } = this.g.config;
    const config = { ...previa, inicio, fechaEstado, laborables, feriados, horasDia: this.horasDia };
    // El horario corrido que la obra no tiene escrito sigue sin escribirse.
    const implicito = !previos && JSON.stringify(turnosDe(config, this.horasDia)) === JSON.stringify(turnos);
    // With 480 minutes, a file with the single shift 08:00–16:00 equals what turnosDe assumes by
    // default, so nothing is written if the plan had no shifts. A file with 08:00–12:00 and
    // 13:00–17:00 differs, and its shifts are stored.
    return implicito || turnos.length === 0 ? config : { ...config, turnos };
  }

  get #inicioEscrito(): string {
    return partirMomento(valor(this.proyecto, "StartDate")).fecha;
  }

  /** Una tarea puede estar programada antes del inicio del proyecto. */
  readonly #comienzoEscrito = ({ e }: TareaXml): string => {
    const { fecha } = partirMomento(valor(e, "Start") || valor(e, "ConstraintDate"));
    return esFecha(fecha) && fecha < this.#inicioEscrito ? fecha : this.#inicioEscrito;
  };

  // ——— Las tareas ———

  actividades(): ActividadGestion[] {
    // The id of the latest task at each outline level. A level 3 task reads its parent at position
    // 1, cuts the list to two entries and writes itself at position 2, which drops deeper tasks of
    // the previous branch. Level 1 reads position -1 and gets an empty parent.
    const abiertas: string[] = [];
    const actividades = this.tareas.map((tarea, i) => {
      const padre = abiertas[tarea.nivel - 2] ?? "";
      const actividad = this.#actividad(tarea, i, padre);
      abiertas.length = tarea.nivel - 1;
      abiertas[tarea.nivel - 1] = actividad.id;
      this.#porUid.set(tarea.uid, actividad);
      return actividad;
    });
    // Links need a second pass because a task may depend on one that appears later in the file and
    // whose id and code are not yet in #porUid. The index pairs each activity with its task, so
    // both lists must keep the same order.
    return actividades.map((a, i) => ({ ...a, predecesoras: this.#predecesoras(this.tareas[i]!) }));
  }

  #actividad(tarea: TareaXml, orden: number, padre: string): ActividadGestion {
    const { e, uid, notas, resumen } = tarea;
    const { id, codigo, previa, porNotas } = this.#identidades.get(uid)!;
    const nombre = valor(e, "Name") || `Actividad ${uid}`;
    // Only a match made by UID is doubtful: another file can use the same small numbers for
    // unrelated work. A match through the notes is taken as a plain rename.
    if (previa && !porNotas && previa.nombre !== nombre) {
      this.avisar(
        `${previa.codigo}: «${nombre}» del XML toma el lugar de «${previa.nombre}» por su UID (${uid}), con su partida y su cantidad. Si es otra obra o cronograma, no lo confirme.`,
      );
    }
    const comun = { id, codigo, nombre, padre, orden, projectUID: Number(uid), predecesoras: "" };
    if (resumen) {
      // A summary keeps the start data that its activity already had; the defaults serve only for
      // new ones. Neither its dates nor its duration are taken from the file.
      const { desde = this.config.inicio, minutoInicio = 0, sinRestriccion = true } = previa ?? {};
      return {
        ...ACTIVIDAD_VACIA,
        ...comun,
        ...{ desde, minutoInicio, sinRestriccion },
        resumen,
        frente: previa?.frente ?? "",
        responsable: previa?.responsable ?? "",
      };
    }
    // What the plan already knows (partida, quantity, unit, people) wins over the notes, and the
    // notes over the defaults; a quantity of 0 or one that is not a number ends as 1. A missing
    // RemainingDuration stays as empty text, which is different from 0 days left.
    const restante = valor(e, "RemainingDuration");
    return {
      ...comun,
      ...this.#comienzo(tarea, previa),
      resumen,
      frente: previa?.frente || this.asignar.frente,
      partida: previa?.partida ?? "",
      responsable: previa?.responsable || this.asignar.responsable,
      cantidad: Number(previa?.cantidad ?? notas?.cantidad) || 1,
      unidad: String(previa?.unidad || notas?.unidad || "und"),
      duracion: this.#duracion(tarea),
      inicioReal: partirMomento(valor(e, "ActualStart")).fecha,
      finReal: partirMomento(valor(e, "ActualFinish")).fecha,
      avanceDuracion: Number(valor(e, "PercentComplete", "0")),
      restante: restante ? redondear(leerDur(restante, this.horasDia)) : "",
    };
  }

  #comienzo(tarea: TareaXml, previa: ActividadGestion | undefined) {
    const { e, uid, conMarca } = tarea;
    const bloquear = (motivo: string) => this.bloquear(`UID ${uid}: ${motivo}`);
    let tipo = Number(valor(e, "ConstraintType", "0"));
    // This must run before the checks below, which would otherwise block type 2. Only tasks
    // carrying the export mark are converted; the same restriction in any other task is still
    // refused.
    if (tipo === DEBE_COMENZAR && conMarca) {
      tipo = NO_ANTES_DE;
      this.#reparadas.push(uid);
    }
    const momento = valor(e, "ConstraintDate");
    if (tipo > 1 && !momento) bloquear(`la restricción (tipo ${tipo}) necesita ConstraintDate.`);
    if (tipo !== LO_ANTES_POSIBLE && tipo !== NO_ANTES_DE) {
      const nombre = OTRAS_RESTRICCIONES[tipo];
      bloquear(
        `restricción de fecha no admitida (${tipo}${nombre ? ` · ${nombre}` : ""}). Use «lo antes posible» o «no comenzar antes del».`,
      );
    }
    if (marcado(e, "Manual")) bloquear("convierta la tarea manual a programación automática.");
    const calendario = valor(e, "CalendarUID", "-1");
    if (calendario !== "-1" && calendario !== valor(this.proyecto, "CalendarUID")) {
      bloquear("calendario de tarea diferente al calendario base.");
    }
    const sinRestriccion = tipo === LO_ANTES_POSIBLE;
    // A task that was free and remains free keeps its stored start, so importing an unchanged file
    // does not alter it.
    if (sinRestriccion && previa?.sinRestriccion) {
      return { sinRestriccion, desde: previa.desde, minutoInicio: previa.minutoInicio };
    }
    // Suppose the project starts on the 10th but another task is scheduled on the 3rd, so
    // config.inicio is the 3rd. A free task written for the 14th gets desde the 10th, not the
    // 14th; as that differs from the 3rd, it loses sinRestriccion and cannot move before the 10th.
    // Blocked restriction types also come through here and receive a provisional start.
    if (tipo !== NO_ANTES_DE || !momento) {
      const desde = this.#comienzoEscrito(tarea);
      // Si el plan empieza antes, «lo antes posible» la adelantaría.
      return { sinRestriccion: sinRestriccion && desde === this.config.inicio, desde, minutoInicio: 0 };
    }
    const { fecha, hora } = partirMomento(momento);
    if (!esFecha(fecha)) throw new ErrorUsuario(`Fecha de tarea no válida: UID ${uid}`);
    let minuto = 0;
    try {
      minuto = minutoDeHora(hora, this.turnos);
    } catch (error) {
      bloquear(mensajeDe(error));
    }
    // minutoInicio has to fall within the day, from 0 to minutosDia - 1. With 08:00–12:00 and
    // 13:00–17:00, a time of 17:00 gives 480 worked minutes and is lowered to 479.
    return { sinRestriccion, desde: fecha, minutoInicio: Math.min(minuto, this.minutosDia - 1) };
  }

  #alMinuto(minutos: number, { e, uid }: TareaXml): number {
    const enteros = Math.round(minutos);
    // The tolerance separates real seconds from the noise of dividing and multiplying by the
    // working day. PT1H0M30S gives 60.5 minutes, is rounded to 61 and leaves the task's name for
    // the warning; 59.9999999999 becomes 60 in silence.
    if (Math.abs(minutos - enteros) > 1e-6) this.#conSegundos.add(`«${valor(e, "Name") || uid}»`);
    return enteros;
  }

  #duracion(tarea: TareaXml): number {
    const { e, uid } = tarea;
    const bloquear = (motivo: string) => this.bloquear(`UID ${uid}: ${motivo}`);
    const formato = Number(valor(e, "DurationFormat", "7"));
    const clase = claseDuracion(formato);
    const escrita = valor(e, "Duration");
    if (!escrita) {
      // Only a milestone may come without a duration. Any other task is blocked, though it still
      // returns 0 so that the remaining tasks can be examined.
      if (!marcado(e, "Milestone")) {
        bloquear(
          `duración nula (DurationFormat ${formato}): la tarea no tiene una duración utilizable. Asígnele una duración laborable en Microsoft Project antes de importar.`,
        );
      }
      return 0;
    }
    // Blocking does not stop the conversion: the number obtained keeps the activity complete while
    // further reasons are gathered.
    if (clase === "transcurrida") {
      bloquear(
        `duración transcurrida (DurationFormat ${formato}) no admitida: Marevia programa en tiempo laborable. Convierta la duración a laborable antes de importar.`,
      );
    }
    if (!clase) {
      bloquear(
        `formato de duración desconocido (DurationFormat ${formato}). Use minutos, horas, días, semanas o meses laborables.`,
      );
    }
    if (clase === "estimada") this.#estimadas++;
    try {
      // The rounding is done in minutes and the result goes back to days: with 480 minutes,
      // PT12H0M0S is 720 minutes, or 1.5 days.
      return this.#alMinuto(leerDur(escrita, this.horasDia) * this.minutosDia, tarea) / this.minutosDia;
    } catch (error) {
      bloquear(mensajeDe(error));
      return 0;
    }
  }

  // ——— Los enlaces ———

  #predecesoras(tarea: TareaXml): string {
    const { e, uid } = tarea;
    const enlaces = hijosDe(e, "PredecessorLink").flatMap(enlace => {
      const previa = this.#porUid.get(valor(enlace, "PredecessorUID"));
      if (!previa) {
        // A link to an inactive task is dropped, as the warning in the constructor announces. A
        // UID that is in neither group means a broken file and stops the import.
        if (this.#inactivas.has(valor(enlace, "PredecessorUID"))) return [];
        throw new ErrorUsuario("El enlace apunta a una tarea ausente.");
      }
      const tipo = TIPOS_ENLACE[Number(valor(enlace, "Type", "1"))];
      if (!tipo) throw new ErrorUsuario("Tipo de dependencia XML desconocido.");
      if (marcado(enlace, "CrossProject")) {
        this.bloquear("Los vínculos entre archivos externos no se importan.");
      }
      const formato = Number(valor(enlace, "LagFormat", "7"));
      if (![3, 5, 7, 9, 11].includes(formato)) {
        this.bloquear(`UID ${uid}: desfase transcurrido o porcentual no admitido.`);
      }
      const decimas = Number(valor(enlace, "LinkLag", "0"));
      if (!Number.isInteger(decimas)) throw new ErrorUsuario("El desfase requiere precisión de minutos.");
      const minutos = this.#alMinuto(decimas / 10, tarea);
      // LinkLag comes in tenths of a minute and LagFormat only chooses the unit shown. With 480
      // minutes per day, 4800 is 480 minutes: format 7 writes 1 d and format 5 writes 8 h.
      const unidad = formato === 7 ? "d" : "h";
      const demora = redondear(minutos / (unidad === "d" ? this.minutosDia : 60));
      return { id: previa.id, codigo: previa.codigo, tipo, demora, unidad, minutos } as const;
    });
    const actual = this.#enlacesActuales(this.#identidades.get(uid)!.previa);
    // Links are compared by id, type and minutes, sorted so that their order does not count. A
    // stored lag of 1 d therefore equals an 8 h one from the file when the day has 480 minutes,
    // and the user's own text is kept. Its codes remain valid because matched activities keep
    // theirs.
    const escritos = enlaces.map(({ id, tipo, minutos }) => `${id} ${tipo} ${minutos}`);
    if (actual && actual.enlaces === escritos.sort().join()) return actual.texto;
    return enlaces.map(enlace => textoEnlace(enlace.codigo, enlace)).join(", ");
  }

  /** Los que la obra ya tiene, para dejar el texto que escribió el usuario si dicen lo mismo. */
  #enlacesActuales(previa: ActividadGestion | undefined): { texto: string; enlaces: string } | null {
    if (!previa) return null;
    try {
      const enlaces = enlacesActividad(previa, this.g.actividades).map(
        ({ id, tipo, demora, unidad }) =>
          `${id} ${tipo} ${Math.round(demora * (unidad === "h" ? 60 : this.minutosDia))}`,
      );
      return { texto: previa.predecesoras, enlaces: enlaces.sort().join() };
    } catch {
      // If the stored text cannot be interpreted there is nothing to compare, and the links are
      // written again from the file.
      return null;
    }
  }

  // ——— El resultado ———

  resumir(lineasBase: readonly LineaBase[]): void {
    if (this.#reparadas.length > 0) {
      this.avisar(
        `UID ${this.#reparadas.join(", ")}: el XML exportado por Marevia 1.0.5 traía la restricción «debe comenzar el» (tipo 2); se reparó como «no comenzar antes del» (tipo 4), la que exporta Marevia. Revise esas fechas antes de confirmar.`,
      );
    }
    if (this.#estimadas > 0) {
      this.avisar(
        `${this.#estimadas} tarea${this.#estimadas > 1 ? "s tenían" : " tenía"} duración estimada («?»): se importó como duración laborable en su unidad; la marca de estimada no se conserva.`,
      );
    }
    if (this.#conSegundos.size > 0) {
      this.avisar(
        `El cronograma cuenta en minutos enteros: se redondearon la duración o los desfases de ${[...this.#conSegundos].join(", ")}, que traían segundos.`,
      );
    }
    if (lineasBase.length > 0) {
      this.avisar(
        `${lineasBase.length > 1 ? `Se agregarán ${lineasBase.length} líneas base` : "Se agregará 1 línea base"} del XML como referencia. Las existentes se conservan; deshacer la planificación no elimina estas referencias.`,
      );
    }
    this.avisar(
      "MS Project XML experimental: confirme el intercambio con una copia en Microsoft Project antes de uso contractual.",
    );
    this.avisar(
      "Las tareas nuevas requieren revisar unidad, cantidad y partida contractual antes de generar propuestas valorizadas.",
    );
  }

  /** Project escribe el comienzo de un día donde aquí es el final del anterior: se compara el trabajo hecho. */
  compararFines(calculadas: readonly TareaCalculada[]): void {
    const fechas = calendarioPlan(this);
    // Places a moment on a single line of worked minutes. With 480 per day, the end of the day at
    // index 4 is 4 × 480 + 480 = 2400, and 08:00 of the day at index 5 is 5 × 480 + 0 = 2400, so
    // no difference is reported. On a date that is not in the calendar the minutes are ignored,
    // since no work is done that day.
    const posicion = (fecha: string, minuto: number): number => {
      const indice = indiceDesde(fechas, fecha);
      return indice * this.minutosDia + (fechas[indice] === fecha ? minuto : 0);
    };
    for (const { e, fila } of calculadas) {
      const { codigo, fin, minutoFin = this.minutosDia } = fila;
      const { fecha, hora } = partirMomento(valor(e, "Finish"));
      // Finishes on the same date are not compared by time; only a change of day can lead to a
      // warning.
      if (!esFecha(fecha) || fecha === fin) continue;
      const enArchivo = posicion(fecha, minutosAntesDe(leerHora(hora), this.turnos));
      if (enArchivo === posicion(fin, minutoFin)) continue;
      this.avisar(
        `${codigo}: fin recalculado ${fechaPe(fin)}, XML ${fechaPe(fecha)}. Revise las restricciones antes de confirmar.`,
      );
    }
  }
}

export function importarProject(
  texto: string,
  g: DocumentoGestion,
  asignar: Encargo,
  hoy: string,
): PlanImportado {
  const xml = new Importacion(texto, g, asignar, hoy);
  // avisos and bloqueos are the live sets of the instance, so whatever is added later is seen in
  // the checks below and in the result.
  const { config, proyecto, minutosDia, turnos, avisos, bloqueos, avisar, bloquear } = xml;
  const actividades = xml.actividades();
  if (["Resources", "Assignments"].some(lista => hijo(proyecto, lista)?.hijos.length)) {
    avisar(
      "Recursos, costos y asignaciones se conservan en el sistema de origen; no reemplazan el presupuesto.",
    );
  }
  let filas: readonly FilaCronograma[] = [];
  try {
    filas = cronograma({ actividades, config });
  } catch (error) {
    // When something is already blocked, a failure of the schedule may just follow from those
    // provisional values, so its message is left out. Alone, it becomes the blocking reason. In
    // both cases filas stays empty.
    if (bloqueos.size === 0) bloquear(mensajeDe(error));
  }
  // Rows are joined to their XML tasks by position, which relies on cronograma returning one row
  // per activity in the order received.
  const calculadas = filas.map((fila, i) => ({ fila, e: xml.tareas[i]!.e }));
  const { lineasBase } = g;
  const lineasBaseAgregar = lineasBaseXml(calculadas, {
    ...{ lineasBase, minutosDia, turnos, hoy, avisar },
  });
  xml.resumir(lineasBaseAgregar);
  // With blocked data the recalculated dates would differ for reasons already reported, so
  // finishes are compared only when nothing is blocked.
  if (bloqueos.size === 0) xml.compararFines(calculadas);
  return {
    plan: { actividades, config, lineasBaseAgregar, antes: planDe(g) },
    avisos: [...avisos],
    bloqueos: [...bloqueos],
  };
}
