/*
 * Exercises the trip between the works' schedule and MS Project XML in both directions. Some tests
 * export a full plan and import it back, expecting the same schedule; others feed handwritten XML
 * built from small string helpers, so that each can isolate one feature of a file. Importing has
 * two kinds of refusal, and the tests keep them apart: a plan that can be read but not applied
 * returns reasons in bloqueos, while a malformed file throws. Several expected dates are
 * recalculated with cronograma instead of being read from the plan, so they depend on its calendar
 * and links too.
 */
import { cronograma } from "@marevia/shared/gestion/cronograma";
import { actividadDePrueba, GestionDePrueba, LUNES } from "@marevia/shared/gestion/gestion-de-prueba";
import { type DocumentoGestion, fijar, gestionVacia } from "@marevia/shared/gestion/modelo";
import { expect, it } from "vitest";
import { exportarProject } from "./project-xml";
import { importarProject } from "./project-xml-importar";

const ENCARGO = { frente: "f", responsable: "p" };

/** Una obra con todo lo que un cronograma puede llevar. */
function obraCompleta(): DocumentoGestion {
  // The plan mixes what is easily lost on the way: markup characters and a control character in a
  // name, a start in the middle of the day, half days, lags in hours and in negative days, a
  // milestone, a summary and a holiday.
  const plan = {
    actividades: [
      actividadDePrueba("P1", { nombre: "Piso 1", resumen: true, cantidad: 0 }),
      actividadDePrueba("A", {
        ...{ nombre: 'Muro "eje <A>" & losa \u0007', padre: "P1", duracion: 2.5, partida: "01.01" },
        minutoInicio: 60,
      }),
      actividadDePrueba("B", { padre: "P1", predecesoras: "A", sinRestriccion: true, desde: "2026-03-11" }),
      actividadDePrueba("C", { padre: "P1", predecesoras: "A:CC+4h, B:FF-1", duracion: 4 }),
      actividadDePrueba("FIN", { duracion: 0, predecesoras: "B, C" }),
    ],
    config: { inicio: LUNES, laborables: [1, 2, 3, 4, 5, 6], feriados: ["2026-03-05"] },
  };
  // The baseline is the plan's own schedule, so on the way back its dates, durations and minutes
  // match and it must be recognised as one the works already have.
  const base = { id: "lb", nombre: "Contractual", autor: "Ana", fecha: LUNES, cronograma: cronograma(plan) };
  return fijar({ ...gestionVacia(LUNES), ...plan, lineasBase: [base] });
}

it("un plan que va a Project y vuelve queda como estaba, sin otra línea base", () => {
  const g = obraCompleta();
  const xml = exportarProject(g, "Obra", "");
  expect(xml).not.toContain("\u0007");
  const { plan, avisos, bloqueos } = importarProject(xml, g, ENCARGO, LUNES);
  expect(bloqueos).toEqual([]);
  // The exporter drops the control character, and the space before it, now at the end of the name,
  // does not come back either. Nothing else in the schedule may change.
  expect(cronograma(plan)).toEqual(
    cronograma(g).map(fila => ({ ...fila, nombre: fila.nombre.replace(" \u0007", "") })),
  );
  // The source configuration leaves the hours per day and the status date unset; the import fills
  // them with 8 and the day it was given.
  expect(plan.config).toEqual({ ...g.config, horasDia: 8, fechaEstado: LUNES });
  expect(plan.lineasBaseAgregar).toEqual([]);
  expect(avisos.join()).toContain("ya existe en la obra («Contractual»)");
  expect(avisos.join()).not.toContain("recalculado");
});

it("las tareas copiadas en Project llegan como actividades nuevas", () => {
  const g = obraCompleta();
  const xml = exportarProject(g, "Obra", "");
  // The inner lookahead keeps the match from crossing another opening Task. Without it, the match
  // would begin at the first task, Piso 1, and swallow both.
  const copia = /<Task>(?:(?!<Task>).)*<Name>Muro.*?<\/Task>/.exec(xml)![0];
  // The copy keeps the notes of the original, including its id and partida. Only its UID changes,
  // and it moves to the first outline level so that it can stand before its former parent.
  const conCopia = xml.replace(
    "<Tasks>",
    `<Tasks>${copia.replace(/<UID>\d+/, "<UID>77").replace("<OutlineLevel>2", "<OutlineLevel>1")}`,
  );
  const { plan, bloqueos } = importarProject(conCopia, g, ENCARGO, LUNES);
  expect(bloqueos).toEqual([]);
  // The new UID outweighs the copied notes: the copy gets its own id and code, and no partida, so
  // the quantity of 01.01 is not claimed twice.
  expect(plan.actividades[0]).toMatchObject({
    ...{ id: "project-77", codigo: "MP77", partida: "", cantidad: 10, unidad: "m3", frente: "f" },
  });
  expect(plan.actividades.find(({ codigo }) => codigo === "A")).toMatchObject({ partida: "01.01" });
});

// ——— Archivos de Project ———

const DIA =
  "<DayWorking>1</DayWorking><WorkingTimes><WorkingTime><FromTime>08:00:00</FromTime><ToTime>12:00:00</ToTime></WorkingTime><WorkingTime><FromTime>13:00:00</FromTime><ToTime>17:00:00</ToTime></WorkingTime></WorkingTimes>";
/**
 * The same day off goes into the file twice, as a dated WeekDay and as an Exception, and the
 * import must list it as one holiday.
 */
const NAVIDAD =
  "<TimePeriod><FromDate>2026-03-04T00:00:00</FromDate><ToDate>2026-03-04T23:59:00</ToDate></TimePeriod><DayWorking>0</DayWorking>";
const tarea = (uid: number, campos: string) =>
  `<Task><UID>${uid}</UID><Name>T${uid}</Name><OutlineLevel>1</OutlineLevel>${campos}</Task>`;
const dura = (horas: number, formato = 53) =>
  `<Duration>PT${horas}H0M0S</Duration><DurationFormat>${formato}</DurationFormat>`;
/**
 * A project with a Monday to Friday week, DayType 2 to 6, of eight hours in two shifts. The text
 * opens with a byte order mark, so every test built on it also checks that the mark does no harm.
 */
const archivo = (
  tareas: string,
  calendario = "<IsBaseCalendar>1</IsBaseCalendar><BaseCalendarUID>0</BaseCalendarUID>",
) =>
  `\uFEFF<?xml version="1.0"?><Project xmlns="http://schemas.microsoft.com/project"><StartDate>${LUNES}T08:00:00</StartDate><CalendarUID>1</CalendarUID><Calendars><Calendar><UID>1</UID>${calendario}<WeekDays>${[2, 3, 4, 5, 6].map(d => `<WeekDay><DayType>${d}</DayType>${DIA}</WeekDay>`).join("")}<WeekDay><DayType>0</DayType>${NAVIDAD}</WeekDay></WeekDays><Exceptions><Exception>${NAVIDAD}<Type>1</Type></Exception></Exceptions></Calendar></Calendars><Tasks>${tareas}</Tasks></Project>`;
const importar = (xml: string, g = fijar(gestionVacia(LUNES))) => importarProject(xml, g, ENCARGO, LUNES);

// T1 takes 16 hours, Monday 2 and Tuesday 3 March. The file ends it on Thursday 5 at 08:00, but
// Wednesday is a holiday and no work lies between, so it counts as the same finish. T3 waits one
// day after T1: Wednesday is off, Thursday is the lag, and it works on Friday 6, not on Monday 9
// as the file says.
it("lee lo que las versiones nuevas escriben, y compara los fines por el trabajo y no por la fecha", () => {
  const { plan, avisos, bloqueos } = importar(
    archivo(
      [
        tarea(
          1,
          `${dura(16)}<Finish>2026-03-05T08:00:00</Finish><RemainingDuration>PT10H43M12S</RemainingDuration><PercentComplete>33</PercentComplete><ActualStart>${LUNES}T08:00:00</ActualStart><Baseline><Number>0</Number><Cost>5</Cost></Baseline>`,
        ),
        tarea(2, `${dura(8)}<Active>0</Active>`),
        tarea(
          3,
          `${dura(8)}<Finish>2026-03-09T17:00:00</Finish><PredecessorLink><PredecessorUID>1</PredecessorUID><LinkLag>4800</LinkLag></PredecessorLink><PredecessorLink><PredecessorUID>2</PredecessorUID></PredecessorLink>`,
        ),
      ].join(""),
    ),
  );
  expect(bloqueos).toEqual([]);
  expect(plan.config.feriados).toEqual(["2026-03-04"]);
  // The only baseline holds a cost and no dates, so it adds nothing and is not an incomplete one
  // either.
  expect(plan.lineasBaseAgregar).toEqual([]);
  // The remaining 10 h 43 min 12 s are 643.2 minutes, and over a day of 480 that is 1.34. A lag of
  // 4800 tenths of a minute is 480 minutes, one day. T2 is inactive, so it disappears together
  // with its link to T3.
  expect(plan.actividades).toMatchObject([
    { codigo: "MP1", duracion: 2, restante: 1.34, avanceDuracion: 33 },
    { codigo: "MP3", predecesoras: "MP1:FC+1d" },
  ]);
  expect(cronograma(plan)).toMatchObject([
    { fin: "2026-03-03" },
    { inicio: "2026-03-06", fin: "2026-03-06" },
  ]);
  expect(avisos).toContain(
    "MP3: fin recalculado 06/03/2026, XML 09/03/2026. Revise las restricciones antes de confirmar.",
  );
  expect(avisos.join()).toContain(
    "inactivas no entran en el cronograma, ni los enlaces que pasan por ellas: «T2»",
  );
  expect(avisos.join()).not.toContain("MP1: fin");
});

it("el plan empieza con su primera tarea, aunque el proyecto diga después", () => {
  const antes = "2026-02-23T08:00:00";
  // The constraint falls a week before the project's StartDate. If the plan kept that StartDate,
  // T1 could not be placed where the file has it.
  const restriccion = `<ConstraintType>4</ConstraintType><ConstraintDate>${antes}</ConstraintDate>`;
  const { plan, avisos } = importar(
    archivo(
      tarea(1, `${dura(8)}<Start>${antes}</Start><Finish>2026-02-23T17:00:00</Finish>${restriccion}`) +
        tarea(2, `${dura(8)}<Start>${LUNES}T08:00:00</Start><Finish>${LUNES}T17:00:00</Finish>`),
    ),
  );
  expect(plan.config.inicio).toBe("2026-02-23");
  // Moving the start of the plan back must not drag T2 along: it has no links, yet it stays on its
  // own Monday.
  expect(cronograma(plan).map(({ inicio }) => inicio)).toEqual(["2026-02-23", LUNES]);
  expect(avisos.join()).not.toContain("recalculado");
});

// T1 has a baseline start but no finish, T2 has both. One incomplete task must not discard the
// baseline for the rest, nor block the plan.
it("una tarea con media línea base queda fuera de ella, con su nombre, y lo demás entra", () => {
  const base = (fechas: string) => `${dura(8)}<Baseline><Number>0</Number>${fechas}</Baseline>`;
  const inicio = `<Start>${LUNES}T08:00:00</Start>`;
  const { plan, avisos, bloqueos } = importar(
    archivo(tarea(1, base(inicio)) + tarea(2, base(`${inicio}<Finish>${LUNES}T17:00:00</Finish>`))),
  );
  expect(bloqueos).toEqual([]);
  expect(plan.lineasBaseAgregar.map(({ cronograma: filas }) => filas.map(({ nombre }) => nombre))).toEqual([
    ["T2"],
  ]);
  expect(avisos.join()).toContain("sin fechas completas en el archivo: «T1».");
});

it("lo que Project calculó con segundos entra redondeado al minuto, y dice de qué tareas", () => {
  const { plan, avisos, bloqueos } = importar(
    archivo(
      tarea(1, "<Duration>PT8H8M24S</Duration>") +
        tarea(
          2,
          `${dura(8)}<PredecessorLink><PredecessorUID>1</PredecessorUID><LinkLag>1584</LinkLag><LagFormat>5</LagFormat></PredecessorLink>`,
        ) +
        tarea(3, dura(8)),
    ),
  );
  expect(bloqueos).toEqual([]);
  // T1 lasts 8 h 8 min 24 s, or 488.4 minutes, which enters as 488. Multiplying by 480 turns the
  // days back into minutes.
  expect(plan.actividades.map(({ duracion }) => duracion * 480)).toEqual([488, 480, 480]);
  // The lag of 1584 tenths is 158.4 minutes. Rounded to 158 and divided by 60 it gives 2.633333
  // hours.
  expect(plan.actividades[1]!.predecesoras).toBe("MP1:FC+2.633333h");
  expect(avisos.join()).toContain("los desfases de «T1», «T2», que traían segundos.");
  expect(cronograma(plan)).toHaveLength(3);
});

it("avisa cuando otro cronograma toma el lugar de una actividad", () => {
  const { obra, actividad } = GestionDePrueba.conBase();
  actividad("EXC", { nombre: "Excavación", projectUID: 1 });
  const { avisos } = importar(archivo(tarea(1, dura(8))), obra.g);
  // The warning has to be the first in the list. The task matches the activity by UID 1 alone,
  // since the two names have nothing in common.
  expect(avisos[0]).toMatch(/^EXC: «T1» del XML toma el lugar de «Excavación»/);
});

// Each file here is well formed and gets read, but holds something the schedule cannot represent,
// so the import returns a reason and does not throw. In the last case, 12:30 falls in the break
// between the shifts, 12:00 to 13:00.
it.each([
  ["hereda otro calendario", archivo(tarea(1, dura(8)), "<BaseCalendarUID>2</BaseCalendarUID>")],
  ["UID 1: Duración XML no admitida", archivo(tarea(1, "<Duration>8 horas</Duration>"))],
  ["UID 1: duración nula (DurationFormat 53)", archivo(tarea(1, "<DurationFormat>53</DurationFormat>"))],
  ["UID 1: duración transcurrida (DurationFormat 8)", archivo(tarea(1, dura(8, 8)))],
  ["UID 1: convierta la tarea manual", archivo(tarea(1, `${dura(8)}<Manual>1</Manual>`))],
  [
    "(2 · debe comenzar el)",
    archivo(
      tarea(
        1,
        `${dura(8)}<ConstraintType>2</ConstraintType><ConstraintDate>${LUNES}T08:00:00</ConstraintDate>`,
      ),
    ),
  ],
  [
    "UID 1: Una hora de tarea cae fuera",
    archivo(
      tarea(
        1,
        `${dura(8)}<ConstraintType>4</ConstraintType><ConstraintDate>${LUNES}T12:30:00</ConstraintDate>`,
      ),
    ),
  ],
])("no se aplica un plan con %s", (motivo, xml) => {
  expect(importar(xml).bloqueos.join()).toContain(motivo);
});

// These files fail before there is any plan to show, so the import throws. The third one loses its
// last nine characters, which leaves only the opening bracket of the closing Project tag.
it.each([
  ["El XML contiene DTD o entidades no permitidas.", `<!DOCTYPE x>${archivo("")}`],
  ["Espacio de nombres XML no admitido.", archivo('<Task xmlns="otro"/>')],
  ["El XML está incompleto o no tiene una estructura válida.", archivo("").slice(0, -9)],
  ["UID duplicado o inválido en el XML.", archivo(tarea(1, dura(8)) + tarea(1, dura(8)))],
  [
    "El enlace apunta a una tarea ausente.",
    archivo(tarea(1, `${dura(8)}<PredecessorLink><PredecessorUID>9</PredecessorUID></PredecessorLink>`)),
  ],
])("%s", (mensaje, xml) => {
  expect(() => importar(xml)).toThrow(mensaje);
});
