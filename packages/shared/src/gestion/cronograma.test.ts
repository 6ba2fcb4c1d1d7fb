/*
 * Exercises the scheduler, the link parser, the calendar and the progress checks on small plans
 * held in memory. Most cases go through programar, which lays activities and configuration changes
 * over an empty plan starting on LUNES and returns the calculated rows. Rows come back in document
 * order, so the tests pick them by position. Failure cases are collected as a list of messages and
 * compared at once, which shows every mismatch in one run. Expected dates rest on a Monday to
 * Saturday week and an eight-hour day unless a case overrides them.
 */
import { expect, test } from "vitest";
import { cronograma, ordenEDT } from "./cronograma";
import { calendarioPlan, jornada } from "./cronograma-calendario";
import { aclararPredecesora, enlacesActividad, predecesorasAmbiguas } from "./cronograma-enlaces";
import { avisosSeguimiento, validarSeguimiento } from "./cronograma-seguimiento";
import { actividadDePrueba as act, LUNES } from "./gestion-de-prueba";
import { type ConfigGestion, gestionVacia, type Turno } from "./modelo";
import type { ActividadGestion } from "./modelo-tablas";

/**
 * The configuration is merged one level deep: a given turnos or feriados list replaces the default
 * one whole, while untouched settings stay.
 */
const plan = (actividades: ActividadGestion[], config: Partial<ConfigGestion> = {}) => ({
  ...gestionVacia(LUNES),
  actividades,
  config: { ...gestionVacia(LUNES).config, ...config },
});
const programar = (...args: Parameters<typeof plan>) => cronograma(plan(...args));

test("cada clase de enlace mueve a la sucesora según su desfase", () => {
  // A starts at 0 and lasts 3; B lasts 2. FC gives 0 + 3 = 3, and four hours add half a day. FF
  // aligns the ends, so B starts at 3 − 2 = 1; CF+4 gives 0 − 2 + 4 = 2. With two links the later
  // limit wins: max(1, 3) = 3.
  const casos: [predecesoras: string, temprano: number][] = [
    ["A", 3],
    ["A+2", 5],
    ["a:fc+4h", 3.5],
    ["A-2", 1],
    ["A:CC", 0],
    ["A:CC+1d", 1],
    ["A:FF", 1],
    ["A:CF+4", 2],
    ["A:CC+1, A:FC", 3],
  ];
  const obtenidos = casos.map(([predecesoras]) => {
    const [, b] = programar([act("A", { duracion: 3 }), act("B", { duracion: 2, predecesoras })]);
    return [predecesoras, b!.temprano];
  });
  // Comparing the pairs, not just the numbers, keeps the link text beside any wrong result.
  expect(obtenidos).toEqual(casos);
});

test("las fechas saltan domingos y feriados, y los minutos dicen en qué punto del día termina", () => {
  const [a, b, hito] = programar(
    [
      act("A", { duracion: 5.5 }),
      act("B", { duracion: 0.5, predecesoras: "A" }),
      act("H", { duracion: 0, predecesoras: "A" }),
    ],
    { feriados: ["2026-03-04"] },
  );
  // With the 4th a holiday, five full days fall on the 2nd, 3rd, 5th, 6th and 7th. Sunday is
  // skipped and the remaining half day ends on the 9th at minute 240 of 480.
  expect(a).toMatchObject({
    inicio: LUNES,
    fin: "2026-03-09",
    minutoInicio: 0,
    minutoFin: 240,
    critica: true,
  });
  // B runs from 5.5 to 6.0. An end exactly on a day boundary belongs to the day that closes, hence
  // minute 480 of the 9th and not minute 0 of the 10th.
  expect(b).toMatchObject({ inicio: "2026-03-09", fin: "2026-03-09", minutoInicio: 240, minutoFin: 480 });
  // The milestone sits at 5.5 while the work ends at 6, which leaves half a day of slack.
  expect(hito).toMatchObject({ inicio: "2026-03-09", fin: "2026-03-09", minutoFin: 240, holgura: 0.5 });
});

test("un hito fijado por el fin de una tarea es de ese día; por su propia fecha, del día que dice", () => {
  // A fills positions 0 to 6, so its end and the next Monday's opening are the same number. FIN
  // takes the Saturday because a finish set it, and ENTREGA inherits that. INICIO gets the same
  // position from its own date, so it and ACTA stay on Monday; B has work to do and also opens on
  // Monday.
  const filas = programar([
    act("R", { resumen: true }),
    act("A", { duracion: 6, padre: "R" }),
    act("FIN", { duracion: 0, predecesoras: "A", padre: "R" }),
    act("ENTREGA", { duracion: 0, predecesoras: "FIN" }),
    act("INICIO", { duracion: 0, desde: "2026-03-09" }),
    act("ACTA", { duracion: 0, predecesoras: "INICIO" }),
    act("B", { predecesoras: "FIN" }),
  ]);
  const fechas = Object.fromEntries(filas.map(f => [f.codigo, `${f.inicio} ${f.fin}`]));
  expect(fechas).toEqual({
    R: "2026-03-02 2026-03-07",
    A: "2026-03-02 2026-03-07",
    FIN: "2026-03-07 2026-03-07",
    ENTREGA: "2026-03-07 2026-03-07",
    INICIO: "2026-03-09 2026-03-09",
    ACTA: "2026-03-09 2026-03-09",
    B: "2026-03-09 2026-03-09",
  });
  // The position remains 6 even though the row shows Saturday: only the displayed day and minute
  // move back.
  expect(filas[2]).toMatchObject({ temprano: 6, minutoInicio: 480, minutoFin: 480 });
});

test("los resúmenes abarcan a sus hijos y la EDT los numera por su orden", () => {
  // The list is deliberately out of outline order, so that row order, numbering and orden can be
  // told apart.
  const actividades = [
    act("B1", { padre: "B", duracion: 4, orden: 2 }),
    act("B", { resumen: true, orden: 2 }),
    act("A", { orden: 1 }),
    act("B0", { padre: "B", orden: 1, desde: "2026-03-04" }),
  ];
  const filas = programar(actividades);
  expect(filas.map(f => [f.codigo, f.edt, f.nivel])).toEqual([
    ["B1", "2.2", 1],
    ["B", "2", 0],
    ["A", "1", 0],
    ["B0", "2.1", 1],
  ]);
  // B spans its earliest start to its latest finish: B1 covers positions 0 to 4, which ends on the
  // 5th. Summaries are not marked critical, even when a child is.
  expect(filas[1]).toMatchObject({ duracion: 4, inicio: LUNES, fin: "2026-03-05", critica: false });
  expect(ordenEDT(actividades).map(a => a.id)).toEqual(["A", "B", "B0", "B1"]);
});

test("un código que también se lee como código con desfase vale entero, y se puede aclarar", () => {
  // A01-2 is both an existing code and a way to write A01 less two days.
  const actividades = [
    act("A01", { duracion: 5 }),
    act("A01-2"),
    act("C", { predecesoras: "A01-2, A01:CC" }),
  ];
  const [ambigua, ...otras] = predecesorasAmbiguas({ actividades });
  // The exact code wins, so the link points to A01-2 with no lag.
  expect(enlacesActividad(actividades[2]!, actividades)[0]).toMatchObject({ id: "A01-2", demora: 0 });
  expect(otras).toEqual([]);
  expect(ambigua).toMatchObject({ reemplazoCodigo: "A01-2:FC", reemplazoDesfase: "A01:FC-2d" });
  const claras = aclararPredecesora(actividades, ambigua!, "desfase");
  expect(claras[2]!.predecesoras).toBe("A01:FC-2d, A01:CC");
  // The ambiguity was found in the earlier text. Applying it again after the replacement must fail
  // instead of editing a link that is no longer there.
  expect(() => aclararPredecesora(claras, ambigua!, "codigo")).toThrow("Las predecesoras cambiaron.");
});

test("lo que no se puede programar dice por qué", () => {
  // Each case breaks one rule and gives a fragment of its message. The id and code cases are
  // separate because two activities may differ in one and clash in the other.
  const casos: [mensaje: string, actividades: ActividadGestion[], config?: Partial<ConfigGestion>][] = [
    ["admite hasta 1500 actividades", Array.from({ length: 1501 }, (_, i) => act(`A${i}`))],
    ["código único", [act("A"), act("A", { id: "otra" })]],
    ["Identificador de actividad duplicado", [act("A"), act("B", { id: "A" })]],
    ["coincide con varios códigos (AB, ab)", [act("AB"), act("ab"), act("C", { predecesoras: "Ab" })]],
    ["no puede depender de sí misma", [act("A", { predecesoras: "A" })]],
    ["A depende de «Z», y el cronograma no tiene", [act("A", { predecesoras: "Z:FC" })]],
    ["Predecesora inválida en A", [act("A", { predecesoras: "Z; B" })]],
    ["Enlace repetido en B", [act("A"), act("B", { predecesoras: "A, A:FC+2" })]],
    ["límite de 1500 unidades", [act("A"), act("B", { predecesoras: "A+1501" })]],
    ["forman un ciclo", [act("A", { predecesoras: "B" }), act("B", { predecesoras: "A" })]],
    [
      "La EDT forma un ciclo",
      [act("A", { resumen: true, padre: "B" }), act("B", { resumen: true, padre: "A" })],
    ],
    ["resumen existente", [act("A"), act("B", { padre: "A" })]],
    ["al menos un hijo al resumen A", [act("A", { resumen: true })]],
    [
      "Vincule las tareas",
      [act("R", { resumen: true }), act("B", { padre: "R" }), act("C", { predecesoras: "R" })],
    ],
    ["precisión de un minuto", [act("A", { duracion: 0.001 })]],
    ["dentro de la jornada", [act("A", { minutoInicio: 480 })]],
    ["Fecha inicial inválida: A", [act("A", { desde: "2026-02-30" })]],
    ["supera el horizonte", [act("A", { desde: "2090-01-01" })]],
    ["supera 5000 días", [act("A", { duracion: 1500, desde: "2040-01-02" })]],
    ["Revise el calendario laboral", [], { laborables: [] }],
    ["entre 1 y 16 horas", [], { horasDia: 17 }],
    [
      "Los turnos deben coincidir",
      [],
      {
        turnos: [
          { desde: 480, hasta: 720 },
          { desde: 700, hasta: 940 },
        ],
      },
    ],
    ["Los turnos deben coincidir", [], { turnos: [null as unknown as Turno] }],
  ];
  // A plan that schedules without complaint gives "nada", which matches none of the expected
  // fragments and so fails the comparison.
  const dichos = casos.map(([, ...args]) => {
    try {
      programar(...args);
      return "nada";
    } catch (error) {
      return (error as Error).message;
    }
  });
  expect(dichos).toEqual(casos.map(([mensaje]) => expect.stringContaining(mensaje)));
});

test("la jornada partida suma sus turnos, y una cadena de 1500 tareas se programa", () => {
  // Each shift lasts 240 minutes, so the day has 8 hours; the hour between 720 and 780 is not
  // counted.
  const turnos = [
    { desde: 480, hasta: 720 },
    { desde: 780, hasta: 1020 },
  ];
  expect(jornada({ config: { ...gestionVacia(LUNES).config, turnos } })).toBe(8);
  // Each task depends on the next one in the list, so the walk from T0 must go down 1500 levels
  // before it can finish any task.
  const cadena = Array.from({ length: 1500 }, (_, i) =>
    act(`T${i}`, { predecesoras: i < 1499 ? `T${i + 1}` : "", duracion: 2 }),
  );
  const filas = programar(cadena);
  // 1500 tasks of 2 days occupy 3000 workdays, numbered from 0, so T0 ends on index 2999.
  expect(filas[0]!.fin).toBe(calendarioPlan(plan(cadena))[2999]);
});

test("el seguimiento registra hechos coherentes con la fecha de corte", () => {
  const hoy = "2026-03-14";
  // A null message marks data that must be accepted. The cut-off is hoy unless a case sets
  // fechaEstado, which is why a start on the 14th fails against a cut-off on the 13th.
  const casos: [mensaje: string | null, datos: Partial<ActividadGestion>, config?: Partial<ConfigGestion>][] =
    [
      [null, { inicioReal: LUNES, avanceDuracion: 40, restante: 2 }],
      [null, { inicioReal: LUNES, finReal: LUNES, avanceDuracion: 100, restante: 0 }],
      ["no puede ser futura", {}, { fechaEstado: "2026-03-15" }],
      ["no posterior al corte", { inicioReal: hoy }, { fechaEstado: "2026-03-13" }],
      ["El fin real requiere", { finReal: LUNES }],
      ["números finitos", { avanceDuracion: 101 }],
      ["es un hito", { duracion: 0, restante: 1 }],
      ["requiere también fin real", { inicioReal: LUNES, avanceDuracion: 100 }],
      ["requiere también fin real", { inicioReal: LUNES, finReal: LUNES, avanceDuracion: 99 }],
      ["positiva mientras", { inicioReal: LUNES, avanceDuracion: 40, restante: 0 }],
    ];
  const dichos = casos.map(([, datos, config]) => {
    try {
      validarSeguimiento(plan([act("A", datos)], config), hoy);
      return null;
    } catch (error) {
      return (error as Error).message;
    }
  });
  // The && leaves null as null, so accepted cases are compared with the null returned above.
  expect(dichos).toEqual(casos.map(([mensaje]) => mensaje && expect.stringContaining(mensaje)));
});

test("se advierte el pronóstico que se aleja más de la mitad de lo planificado", () => {
  // Ocho días laborables entre el lunes y el martes de la semana siguiente.
  const aviso = (restante: number, inicioReal = LUNES) =>
    avisosSeguimiento(plan([act("A", { duracion: 10, inicioReal, restante })]), "2026-03-10");
  // 8 elapsed plus 10 remaining make 18, and (18 − 10) / 10 is +80 %.
  expect(aviso(10)[0]).toContain(
    "es 18 días laborables (8 transcurridos + 10 restantes) frente a 10 planificados (+80 %)",
  );
  // 8 + 5 = 13 is only 30 % over the plan, below the threshold.
  expect(aviso(5)).toEqual([]);
  // Starting on the 9th leaves 2 elapsed days. The 4.25 total is about 57.5 % short, and
  // Math.round takes that negative half upwards, to −57.
  expect(aviso(2.25, "2026-03-09")[0]).toContain(
    "es 4,25 días laborables (2 transcurridos + 2,25 restantes) frente a 10 planificados (-57 %)",
  );
});
