/*
 * Checks the weekly curve and the count of kept promises on a small work built through the same
 * operations the program applies. obraDeDosSemanas gives a test its own document with two equal
 * six-day tasks, B after A, so each is half of the work and fills one week. Production enters
 * through parte, and the calculations then read obra.g at a chosen cutoff, which lets the expected
 * figures be worked out by hand. The last table tries the interpolation alone, with no document.
 */
import { expect, it } from "vitest";
import { calcularCurvaSemanal, interpolarSemanas } from "./curva-semanal";
import { GestionDePrueba } from "./gestion-de-prueba";
import { calcularConsolidadoPpc } from "./lps-calculos";

const SABADO = "2026-03-07";

/** Dos tareas de una semana, una tras otra, de la misma partida y en frentes distintos. */
function obraDeDosSemanas() {
  const base = GestionDePrueba.conBase();
  const { obra, actividad, responsable } = base;
  const [a, b] = [
    actividad("A", { partida: "01.01", duracion: 6, cantidad: 10 }),
    actividad("B", { partida: "01.01", duracion: 6, cantidad: 10, predecesoras: "A" }),
  ];
  const parte = (tarea: string, fecha: string, cantidad: number, compromiso = "") => {
    // operar stamps the operation with obra.hoy, so the day has to move before saving; it stays
    // moved for whatever the test does next.
    obra.hoy = fecha;
    // guardar returns the id of the new record, needed to confirm it: only confirmed reports count
    // as production.
    const id = obra.guardar("partes", {
      ...{ actividad: tarea, compromiso, fecha, cantidad, responsable },
      ...{ horas: 8, horasEquipo: 0, evidencia: "Foto" },
    });
    obra.operar("confirmar_parte", { id }, "partes");
  };
  return { ...base, a, b, parte };
}

it("un día cualquiera se compara con lo previsto hasta él, y no con toda su semana", () => {
  const { obra, a, parte } = obraDeDosSemanas();
  parte(a, "2026-03-04", 5);
  const alDia = (dia: string) => calcularCurvaSemanal(obra.g, dia).desvAlDiaPct;
  // Half of A is done, 25 % of the work. By Wednesday 3 of its 6 days were due, also 25; by
  // Saturday 50; by Tuesday 10 March, 50 plus 2/6 of B, 66.67. Before the first week there is
  // nothing to compare.
  expect(["2026-02-27", "2026-03-04", SABADO, "2026-03-10"].map(alDia)).toEqual([null, 0, -25, -41.67]);
});

it("pondera por contrato, suma partes y avances sin contarlos dos veces, y mide el atraso en semanas", () => {
  const { obra, a, parte } = obraDeDosSemanas();
  parte(a, "2026-03-04", 5);
  const curva = (
    montos?: Record<string, number>,
    avances: { par: string; fecha: string; cant: number }[] = [],
  ) => calcularCurvaSemanal(obra.g, SABADO, montos, avances);
  // Both tasks share one partida and have equal quantities, so the 1000 splits in halves. The 25 %
  // done is half of the first week's 50, hence half a week late.
  expect(curva({ "01.01": 1000 })).toMatchObject({
    ...{ criterioPeso: "monto_contrato", fuenteReal: "partes_lean", totalPeso: 1000, indiceCorte: 0 },
    semanas: [
      { etiqueta: "SEM 01", metaAcumPct: 50, realAcumPct: 25, desvPtsPct: -25, ritmoSemanas: -0.5 },
      { etiqueta: "SEM 02", metaAcumPct: 100, realAcumPct: null, desvPtsPct: null, ritmoSemanas: null },
    ],
    frentes: [
      { codigo: "F1", metaAlCortePct: 50, realAlCortePct: 25, impactoGlobalPts: -25, horasPersona: 8 },
    ],
  });
  // El avance del contrato va a la tarea que no tiene partes, hasta su meta.
  expect(curva(undefined, [{ par: "01.01", fecha: "2026-03-05", cant: 50 }])).toMatchObject({
    ...{ criterioPeso: "esfuerzo_dias", fuenteReal: "mixto" },
    semanas: [{ realAcumPct: 75, ritmoSemanas: 0.5 }, {}],
  });
});

it("sin actividades no hay curva", () => {
  expect(calcularCurvaSemanal(new GestionDePrueba().g, SABADO)).toMatchObject({
    ...{ fuenteReal: "sin_datos", indiceCorte: -1, semanas: [], frentes: [] },
  });
});

it("lo prometido se juzga cuando vence o tiene causa", () => {
  const { obra, a, responsable, parte } = obraDeDosSemanas();
  const semana = obra.guardar("semanas", { nombre: "Semana 1", inicio: "2026-03-02" });
  const prometer = (cantidad: number, hasta: string) =>
    obra.guardar("compromisos", {
      ...{ semana, actividad: a, cantidad, responsable, hasta, criterio: "Plano", aceptacion: "Residente" },
    });
  const hecho = prometer(2, "2026-03-03");
  prometer(3, "2026-03-04");
  prometer(5, SABADO);
  obra.operar("comprometer", { id: semana });
  parte(a, "2026-03-03", 2, hecho);

  // On 5 March the promise of 2 is met, the 3 due the day before are not, and the 5 due on
  // Saturday stay out of the total: 1 of 2.
  expect(calcularConsolidadoPpc(obra.g, "2026-03-05")).toMatchObject({
    semanas: [{ cumplidos: 1, total: 2, ppcSemanal: 50 }],
    cumpleMetaLean80: false,
    paretoCnc: [{ causa: "Sin causa registrada", frecuencia: 1, acumuladoPct: 100 }],
    incumplidos: [{ actividadNombre: "A · A", prometido: 3, ejecutado: 0 }],
  });
  // La curva puede llegar hasta fin de mes: eso no hace vencer nada.
  const { paretoCausas } = calcularCurvaSemanal(obra.g, "2026-03-31", undefined, [], "2026-03-05");
  expect(paretoCausas).toEqual([{ causa: "Sin causa registrada", cantidad: 1, pct: 100, acumPct: 100 }]);
});

// In the second row 80 lies halfway between 60 and 100, at 2.5 weeks, against 1 elapsed. In the
// third, 50 was already planned for week 1, so the flat week does not count in favour.
it.each([
  { metas: [20, 60, 100], indice: 1, real: 0, ritmo: -2 },
  { metas: [20, 60, 100], indice: 0, real: 80, ritmo: 1.5 },
  { metas: [50, 50, 100], indice: 2, real: 50, ritmo: -2 },
  { metas: [0, 0], indice: 0, real: 10, ritmo: null },
])(
  "con metas $metas, $real % en la semana $indice es un ritmo de $ritmo",
  ({ metas, indice, real, ritmo }) => {
    expect(interpolarSemanas(metas, indice, real)).toBe(ritmo);
  },
);
