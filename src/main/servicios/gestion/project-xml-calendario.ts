// El calendario de un archivo de MS Project: días que se trabajan, horario y feriados.
import { addDays, diffDays } from "@marevia/shared/base/dates";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { Turno } from "@marevia/shared/gestion/modelo";
import { esFecha } from "@marevia/shared/gestion/modelo-lectores";
import { leerHora } from "./project-xml-formatos";
import { type Elemento, hijo, hijosDe, marcado, valor } from "./project-xml-leer";

/**
 * Turns the base calendar of a Project XML into worked weekdays, holidays and one common set of
 * shifts. leerCalendario finds the calendar that the project names, walks its week days and then
 * its exceptions, and has turnosValidos check the shifts of each working day. A missing calendar
 * or week throws and ends the reading. A feature the plan does not admit goes to bloquear instead,
 * and reading goes on so that several reasons can be gathered; what is returned after such a call
 * is only provisional.
 */
export interface CalendarioXml {
  laborables: number[];
  feriados: string[];
  turnos: Turno[];
}

const MEDIANOCHE = 1440;
const MAX_EXCEPCION = 366;

function turnosDelDia(dia: Elemento): Turno[] {
  return hijosDe(hijo(dia, "WorkingTimes"), "WorkingTime").map(horario => ({
    desde: leerHora(valor(horario, "FromTime")),
    // Lo que termina a las 00:00 termina con el día.
    hasta: leerHora(valor(horario, "ToTime")) || MEDIANOCHE,
  }));
}

/**
 * Shifts may touch but not overlap, and must add up exactly to minutosDia. With 480, the shifts
 * 08:00–12:00 and 13:00–17:00 pass: 780 >= 720, and 240 + 240 = 480. An empty list fails.
 */
function turnosValidos(turnos: readonly Turno[], minutosDia: number): boolean {
  const enOrden = turnos.every(
    ({ desde, hasta }, i) => hasta > desde && (i === 0 || desde >= turnos[i - 1]!.hasta),
  );
  const total = turnos.reduce((suma, { desde, hasta }) => suma + hasta - desde, 0);
  return turnos.length > 0 && enOrden && total === minutosDia;
}

export function leerCalendario(
  proyecto: Elemento,
  minutosDia: number,
  bloquear: (motivo: string) => void,
): CalendarioXml {
  const uid = valor(proyecto, "CalendarUID");
  const calendario = hijosDe(hijo(proyecto, "Calendars"), "Calendar").find(c => valor(c, "UID") === uid);
  if (!calendario) throw new ErrorUsuario("Falta el calendario base del proyecto.");
  // En un calendario base, Project escribe ahí cualquier número.
  if (!marcado(calendario, "IsBaseCalendar") && valor(calendario, "BaseCalendarUID", "-1") !== "-1") {
    bloquear("El calendario hereda otro calendario. Se requiere un calendario base explícito.");
  }
  const semana = hijo(calendario, "WeekDays");
  if (!semana) throw new ErrorUsuario("Faltan los días del calendario.");

  const laborables = new Set<number>();
  const feriados = new Set<string>();
  let turnos: Turno[] | undefined;

  const excepcion = (e: Elemento): void => {
    if (marcado(e, "DayWorking")) {
      bloquear("Hay excepciones de trabajo especiales no admitidas.");
      return;
    }
    const periodo = hijo(e, "TimePeriod");
    const [desde, hasta] = ["FromDate", "ToDate"].map(campo => valor(periodo, campo).slice(0, 10)) as [
      string,
      string,
    ];
    // Both ends count: a one-day exception gives 0 and the loop below still adds that day. The
    // largest difference accepted is 365, which makes 366 days. An unreadable date becomes -1 and
    // is blocked by the same test.
    const dias = esFecha(desde) && esFecha(hasta) ? diffDays(hasta, desde) : -1;
    if (dias < 0 || dias >= MAX_EXCEPCION) {
      bloquear("Excepción de calendario inválida o mayor de un año.");
      return;
    }
    for (let i = 0; i <= dias; i++) feriados.add(addDays(desde, i));
  };

  for (const dia of hijosDe(semana, "WeekDay")) {
    const tipo = Number(valor(dia, "DayType"));
    if (tipo === 0 && hijo(dia, "TimePeriod")) excepcion(dia);
    else if (!(Number.isInteger(tipo) && tipo >= 1 && tipo <= 7)) bloquear("Día de calendario inválido.");
    else if (marcado(dia, "DayWorking")) {
      const suyos = turnosDelDia(dia);
      if (!turnosValidos(suyos, minutosDia)) {
        bloquear("La jornada de cada día debe coincidir con MinutesPerDay y tener turnos sin solapamiento.");
      }
      // The plan holds a single list of shifts for all its days, so a Saturday that starts one
      // hour later blocks even when its total is right.
      if (turnos && JSON.stringify(turnos) !== JSON.stringify(suyos)) {
        bloquear("Los horarios por día son distintos: se admite una jornada común para los días laborables.");
      }
      // DayType runs from 1 to 7 and laborables from 0 to 6: type 2 is stored as 1.
      laborables.add(tipo - 1);
      turnos = suyos;
    }
  }
  // Las versiones nuevas repiten aquí las excepciones que ya están entre los días.
  for (const e of hijosDe(hijo(calendario, "Exceptions"), "Exception")) {
    if (hijo(e, "TimePeriod") && ["1", "9"].includes(valor(e, "Type", "9"))) excepcion(e);
    else bloquear("Excepción recurrente no admitida.");
  }
  if (hijo(calendario, "WorkWeeks")?.hijos.length) {
    bloquear("El calendario contiene semanas especiales no admitidas.");
  }
  return {
    laborables: [...laborables].sort((a, b) => a - b),
    feriados: [...feriados].sort(),
    turnos: turnos ?? [],
  };
}
