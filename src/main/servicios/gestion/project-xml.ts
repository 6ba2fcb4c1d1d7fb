// El cronograma como archivo XML de MS Project.
import { createHash } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { cronograma, ordenEDT } from "@marevia/shared/gestion/cronograma";
import { jornada } from "@marevia/shared/gestion/cronograma-calendario";
import { enlacesActividad, esResumen } from "@marevia/shared/gestion/cronograma-enlaces";
import type { ConfigGestion, DocumentoGestion, Turno } from "@marevia/shared/gestion/modelo";
import { type FilaCronograma, porId } from "@marevia/shared/gestion/modelo";
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import {
  ESPACIO_XML,
  escribirDur,
  escribirHora,
  horaDeMinuto,
  LO_ANTES_POSIBLE,
  MARCA_NEUTRA,
  MARCA_PROPIA,
  NO_ANTES_DE,
  TIPOS_ENLACE,
  turnosDe,
} from "./project-xml-formatos";

/** Las que guarda un archivo de MS Project. */
export const MAX_LINEAS_BASE = 11;
/**
 * The calendar writes one WorkingTime per shift, so an export with more shifts than this is
 * refused instead of losing some.
 */
const MAX_TURNOS = 5;
/**
 * Keeps derived numbers below 2,147,483,647, the largest signed 32-bit integer.
 */
const MAX_UID = 2_000_000_000;

// ——— Texto ———

const ENTIDADES: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&apos;",
};
/** Un texto pegado puede traer caracteres que XML no admite, y Project rechaza el archivo entero. */
const PROHIBIDOS = /[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu;
/**
 * Forbidden characters go first, then the five special ones are replaced in a single pass, so the
 * ampersand of an entity just written is not escaped again.
 */
const escapar = (texto: string): string =>
  texto.replace(PROHIBIDOS, "").replace(/[&<>"']/g, c => ENTIDADES[c]!);

type Contenido = string | number | boolean | undefined | readonly string[];

/** Un elemento; sin contenido no se escribe. Una lista son elementos ya escritos. */
function el(nombre: string, contenido: Contenido): string {
  // Only undefined leaves the element out. An empty string or a zero is still written, false
  // becomes 0, and a list is joined without escaping because its pieces have been through here
  // already.
  if (contenido === undefined) return "";
  const dentro = Array.isArray(contenido)
    ? contenido.join("")
    : escapar(String(typeof contenido === "boolean" ? Number(contenido) : contenido));
  return `<${nombre}>${dentro}</${nombre}>`;
}
/**
 * Elements come out in the order of the object's keys, so reordering a literal passed here
 * reorders the XML.
 */
const grupo = (campos: Readonly<Record<string, Contenido>>): string[] =>
  Object.entries(campos).map(([nombre, contenido]) => el(nombre, contenido));

// ——— Identidad ———

/** El número con que cada actividad figura en el archivo: siempre el mismo, para reconocerla al volver. */
export function uidsProject(actividades: readonly ActividadGestion[]): ReadonlyMap<string, number> {
  // When two activities carry the same projectUID, the last one in the list keeps it and the other
  // falls through to a derived number.
  const propios = new Map(actividades.flatMap(a => (a.projectUID ? [[a.projectUID, a.id]] : [])));
  // Known numbers are reserved before any is derived, so a derived one cannot take the UID of an
  // activity further down the list.
  const usados = new Set(propios.keys());
  return new Map(
    actividades.map(({ id, projectUID }) => {
      if (projectUID && propios.get(projectUID) === id) return [id, projectUID];
      // The first four bytes of the id's hash give a number from 1 to 2,000,000,000, the same on
      // each export while it is free. On a clash it moves up to the next unused one, and then the
      // result also depends on the order of the activities.
      let uid = (createHash("sha256").update(id).digest().readUInt32BE(0) % MAX_UID) + 1;
      while (usados.has(uid)) uid++;
      usados.add(uid);
      return [id, uid];
    }),
  );
}

/**
 * What goes as JSON into the notes of each task, after the mark.
 */
const CAMPOS_PROPIOS = [
  "id",
  "codigo",
  "frente",
  "responsable",
  "partida",
  "cantidad",
  "unidad",
  "desde",
  "minutoInicio",
] as const;

// ——— El archivo ———

const SEMANA = [0, 1, 2, 3, 4, 5, 6];

function calendario({ laborables, feriados }: ConfigGestion, turnos: readonly Turno[]): string {
  const horario = turnos.map(({ desde, hasta }) =>
    el("WorkingTime", grupo({ FromTime: escribirHora(desde), ToTime: escribirHora(hasta) })),
  );
  // The configuration counts days from 0 for Sunday, the file from 1, so Monday goes from 1 to 2.
  // Rest days are written too, without shifts.
  const dias = SEMANA.map(dia => {
    const DayWorking = laborables.includes(dia);
    return el(
      "WeekDay",
      grupo({ DayType: dia + 1, DayWorking, WorkingTimes: DayWorking ? horario : undefined }),
    );
  });
  // Holidays use DayType 0 with a period that runs from 00:00 to 23:59 of that single day.
  const libres = feriados.map(fecha => {
    const TimePeriod = grupo({ FromDate: `${fecha}T00:00:00`, ToDate: `${fecha}T23:59:00` });
    return el("WeekDay", grupo({ DayType: 0, DayWorking: 0, TimePeriod }));
  });
  return el(
    "Calendar",
    grupo({
      UID: 1,
      Name: "Calendario de obra",
      IsBaseCalendar: 1,
      BaseCalendarUID: -1,
      WeekDays: [...dias, ...libres],
    }),
  );
}

/**
 * Checks first what the format cannot hold, then calculates the schedule once and writes each
 * activity from its calculated row: dates, duration and outline come from there, while
 * constraints, progress and notes come from the activity itself. Tasks refer to one another by the
 * numbers of uidsProject.
 */
export function exportarProject(
  g: DocumentoGestion,
  nombre: string,
  membrete: string,
  ocultarMarca = false,
): string {
  const horas = jornada(g);
  const turnos = turnosDe(g.config, horas);
  if (turnos.length > MAX_TURNOS) {
    throw new ErrorUsuario(
      "MS Project XML admite hasta cinco turnos por día. Revise el calendario antes de exportar.",
    );
  }
  // A blank progress counts as 0. Something like 33.5 stops the export before anything is written.
  if (g.actividades.some(({ avanceDuracion }) => !Number.isInteger(Number(avanceDuracion || 0)))) {
    throw new ErrorUsuario(
      "MS Project requiere porcentajes enteros. Revise los avances decimales antes de exportar; no se redondean silenciosamente.",
    );
  }
  const emisor = membrete.trim();
  const company = (emisor || (ocultarMarca ? "EXPEDIENTE TÉCNICO" : "Marevia")).slice(0, 255);
  // The mark is neutral when hiding is requested, or when the letterhead names someone else. An
  // empty letterhead without hiding keeps the own mark.
  const neutra = ocultarMarca || (emisor !== "" && !/marevia/i.test(emisor));
  const marca = neutra ? MARCA_NEUTRA : MARCA_PROPIA;

  const minutos = horas * 60;
  const filas = porId(cronograma(g));
  const orden = ordenEDT(g.actividades);
  const uids = uidsProject(orden);
  // Baselines are numbered by position, 0 to 10; those after the eleventh are not exported.
  const bases = g.lineasBase.slice(0, MAX_LINEAS_BASE).map(({ cronograma }) => porId(cronograma));
  const alEmpezar = (fecha: string, minuto = 0) => `${fecha}T${horaDeMinuto(minuto, turnos)}`;
  // Finishes pass true as the last argument. With shifts of 08:00 to 12:00 and 13:00 to 17:00,
  // minute 240 can be read as 12:00 or 13:00, so a start and a finish have to be told apart.
  // Without a minute, a finish is the end of the day.
  const alTerminar = (fecha: string, minuto = minutos) => `${fecha}T${horaDeMinuto(minuto, turnos, true)}`;
  // Tasks and baselines share this conversion, so equal rows give equal text.
  const lapso = ({ inicio, minutoInicio, fin, minutoFin, duracion }: FilaCronograma) => ({
    Start: alEmpezar(inicio, minutoInicio),
    Finish: alTerminar(fin, minutoFin),
    Duration: escribirDur(duracion, horas),
  });

  const tareas = orden.map((a, i) => {
    const fila = filas.get(a.id)!;
    const resumen = esResumen(a);
    // Con una fecha propia, Project retendría en ella a los hijos del resumen.
    const libre = resumen || a.sinRestriccion;
    // LinkLag is in tenths of a minute: 4 hours give 2400, and one day less, with a day of 480
    // minutes, gives -4800. Type is the position within TIPOS_ENLACE, so the order of that list is
    // part of the format.
    const enlaces = enlacesActividad(a, g.actividades).map(({ id, tipo, demora, unidad }) =>
      el(
        "PredecessorLink",
        grupo({
          PredecessorUID: uids.get(id),
          Type: TIPOS_ENLACE.indexOf(tipo),
          CrossProject: 0,
          LinkLag: Math.round(demora * (unidad === "h" ? 60 : minutos) * 10),
          LagFormat: unidad === "h" ? 5 : 7,
        }),
      ),
    );
    // An activity that did not exist when a baseline was taken gets no element for it, while the
    // others keep the same number.
    const lineasBase = bases.flatMap((base, numero) => {
      const suya = base.get(a.id);
      return suya ? el("Baseline", grupo({ Number: numero, ...lapso(suya) })) : [];
    });
    // The empty string matters: JSON.stringify would leave out an undefined field, and with it the
    // notes hold all the keys for each activity.
    const propios = Object.fromEntries(CAMPOS_PROPIOS.map(campo => [campo, a[campo] ?? ""]));
    // A blank restante leaves RemainingDuration out, but 0 is written as a zero duration, because
    // no work left is not the same as no data.
    const campos = grupo({
      UID: uids.get(a.id),
      ID: i + 1,
      Name: a.nombre,
      Type: 1,
      WBS: fila.edt,
      OutlineNumber: fila.edt,
      OutlineLevel: fila.nivel + 1,
      ...lapso(fila),
      DurationFormat: 7,
      Milestone: !resumen && fila.duracion === 0,
      Summary: resumen,
      Critical: fila.critica,
      PercentComplete: a.avanceDuracion || 0,
      ActualStart: a.inicioReal ? alEmpezar(a.inicioReal) : undefined,
      ActualFinish: a.finReal ? alTerminar(a.finReal) : undefined,
      RemainingDuration: (a.restante ?? "") === "" ? undefined : escribirDur(Number(a.restante), horas),
      ConstraintType: libre ? LO_ANTES_POSIBLE : NO_ANTES_DE,
      CalendarUID: 1,
      ConstraintDate: libre ? undefined : alEmpezar(a.desde || g.config.inicio, a.minutoInicio || 0),
      Notes: marca + JSON.stringify(propios),
    });
    return el("Task", [...campos, ...enlaces, ...lineasBase]);
  });

  // Weekdays pass through a Set, so a repeated one is not counted twice: six days of 480 minutes
  // give 2880 per week.
  const campos = grupo({
    SaveVersion: 12,
    Name: nombre.slice(0, 255),
    Title: nombre.slice(0, 512),
    Company: company,
    Author: company,
    ScheduleFromStart: 1,
    StartDate: alEmpezar(g.config.inicio),
    CalendarUID: 1,
    DefaultStartTime: horaDeMinuto(0, turnos),
    DefaultFinishTime: horaDeMinuto(minutos, turnos, true),
    MinutesPerDay: minutos,
    MinutesPerWeek: minutos * new Set(g.config.laborables).size,
    DaysPerMonth: 20,
    StatusDate: g.config.fechaEstado ? `${g.config.fechaEstado}T17:00:00` : undefined,
    Calendars: [calendario(g.config, turnos)],
    Tasks: tareas,
  });
  return `<?xml version="1.0" encoding="UTF-8"?><Project xmlns="${ESPACIO_XML}">${campos.join("")}</Project>`;
}
