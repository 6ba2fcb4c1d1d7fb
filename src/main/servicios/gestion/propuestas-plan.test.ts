/*
 * Checks how a plan of activities becomes a monthly programme for the contract, with its amounts
 * and its purchases. Most tests go through proponer, which sets up one contracted partida of 10
 * units at 10.01 and lets each test change only the activities or a few tables. The last one calls
 * repartirCentimos directly, the split that makes the monthly amounts add up. The tests read the
 * outcome in bloqueos, avisos and the proposed rows, without applying anything.
 */
import { completa } from "@marevia/engine/compute";
import { actividadDePrueba } from "@marevia/shared/gestion/gestion-de-prueba";
import { fijar, gestionVacia } from "@marevia/shared/gestion/modelo";
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { expect, it } from "vitest";
import { proponerPlan, repartirCentimos } from "./propuestas-plan";

const INICIO = "2026-03-23";
type Campos = Readonly<Record<string, string | number | null>>;
/**
 * Rows and list are frozen, so code that tried to modify its input would throw in these tests. Ids
 * follow position: f1, f2 and so on.
 */
const tabla = (...filas: Campos[]) =>
  Object.freeze(filas.map((f, i) => Object.freeze({ id: `f${i + 1}`, ord: i + 1, ...f })));

/** Una partida de 10 m3 a 10.01 en una obra de dos meses. */
function proponer(actividades: readonly Partial<ActividadGestion>[], resto: object = {}) {
  // The term of 39 days from 23 March ends on 30 April, so there are two periods. The later spread
  // of resto replaces whole tables, not single rows.
  const input = completa({
    proyecto: { id: "proyecto", ord: 0, version_calculo: "2", inicio: INICIO, plazo: 39, plazo_orig: 39 },
    partidas: tabla({ item: "01.01", tipo: "Partida", cod: "M", desc: "Muro", und: "m3", metd: 10, rend: 5 }),
    recursos: tabla({ cod: "CEM", desc: "Cemento", tipo: "Material", und: "bol", precio: 1 }),
    apu: tabla({ par: "M", rec: "CEM", met: "Cantidad", cant: 2 }),
    contrato: tabla({
      ...{ item: "01.01", cod: "M", desc: "Muro", und: "m3", cbase: 10, pu: 10.01 },
      ...{ origen: "Base", doc: "Contrato 1", fecha: "2026-03-10", estado: "Aprobado" },
    }),
    programa: tabla({ par: "M", ini: 1, dur: 1 }),
    ...resto,
  });
  const filas = actividades.map((a, i) => actividadDePrueba(`A${i + 1}`, { partida: "M", ...a }));
  const g = fijar({ ...gestionVacia(INICIO), actividades: filas });
  return proponerPlan(g, input, "2026-03-23");
}

it("reparte cada partida por sus días de trabajo, cuadra al céntimo y pide sus materiales", () => {
  const p = proponer([{ duracion: 12 }]);
  expect(p.bloqueos).toEqual([]);
  // Del lunes 23 de marzo al sábado 4 de abril: ocho días en marzo y cuatro en abril.
  expect(p.programa).toMatchObject([
    { id: "PLAN-f1-1", par: "M", ini: 1, dur: 1, pct: 6673 / 10_010 },
    { id: "PLAN-f1-2", ini: 2, pct: 3337 / 10_010 },
  ]);
  expect(p).toMatchObject({ totalPrograma: 100.1, totalContrato: 100.1 });
  expect(p.periodos).toMatchObject([
    { anterior: 100.1, propuesto: 66.73 },
    { anterior: 0, propuesto: 33.37, acumulado: 100.1 },
  ]);
  // Ten m3 at 2 bags each make 20. They are needed on the day work starts, and a lead time of 7
  // days puts the order on 16 March.
  expect(p.adquisiciones).toEqual([
    {
      ...{ actividad: "A1", partida: "M", recurso: "CEM", descripcion: "Cemento", unidad: "bol" },
      ...{ cantidad: 20, necesario: INICIO, solicitar: "2026-03-16", plazo: 7 },
    },
  ]);
});

// Each case breaks one thing in a plan that is otherwise accepted. The third activity list starts
// on 2 May, two days past the end of the term.
it.each([
  ["M: falta vincular actividades al contrato.", [{ partida: "" }]],
  ["M: el alcance de las actividades no suma 10 m3.", [{ cantidad: 9 }]],
  ["M: la unidad de las actividades no coincide con el contrato.", [{ unidad: "m2" }]],
  ["A1: trabajo fuera del plazo contractual (02/05/2026).", [{ desde: "2026-05-02" }]],
  ["A2: actividad vinculada a una partida sin contrato aprobado (X).", [{}, { partida: "X" }]],
])("no se aplica si %s", (motivo, actividades) => {
  expect(proponer(actividades).bloqueos).toContain(motivo);
});

it("un período cerrado conserva lo programado, y no recibe trabajo nuevo", () => {
  const cierres = tabla({ per: 1, cdprog: 100.1 });
  const conservada = proponer([{ duracion: 12 }], { cierres });
  // The row keeps its id f1, without the PLAN- prefix of proposed rows: it is the existing
  // programme, not a new one that happens to match.
  expect(conservada.programa).toMatchObject([{ id: "f1", ini: 1 }]);
  expect(conservada.avisos).toContain(
    "M: se conserva íntegramente su programación porque incluye períodos cerrados.",
  );
  const programa = tabla({ par: "M", ini: 2, dur: 1 });
  // Here period 1 is closed with nothing programmed and the existing row lies in period 2. The
  // twelve days would begin in March, inside the closed period.
  const { bloqueos } = proponer([{ duracion: 12 }], { cierres: tabla({ per: 1, cdprog: 0 }), programa });
  expect(bloqueos.join()).toContain("M: la propuesta agregaría trabajo a un período cerrado.");
});

it("tras una suspensión cerrada en cero, se aplica con el programa del reinicio", () => {
  const suspendida = {
    cierres: tabla({ per: 1, estado: "Cerrado", cdprog: 100.1, cd: 0 }),
    programa: tabla({ par: "M", ini: 2, dur: 1 }),
  };
  const versionesPrograma = tabla({ tipo: "Reinicio tras suspensión", estado: "Aprobada", desde: 2 });
  const enAbril = [{ desde: "2026-04-06", duracion: 5 }];
  // The closing froze 100.1 in period 1, but the programme now has that work in period 2, so the
  // amounts disagree. The approved restart version that takes effect in period 2 is the only
  // difference in the next call, and it lifts the block.
  expect(proponer(enAbril, suspendida).bloqueos.join()).toContain("importe congelado del cierre");
  expect(proponer(enAbril, { ...suspendida, versionesPrograma }).bloqueos).toEqual([]);
});

it("los céntimos que sobran van a las fracciones mayores y, entre iguales, al primero", () => {
  const tercios = new Map([1, 2, 3].map(per => [per, 1 / 3]));
  // Each third is 3333.33, so one céntimo is left over and the fractions tie; the first period
  // takes it.
  expect([...repartirCentimos(10_000, tercios).values()]).toEqual([3334, 3333, 3333]);
  // The shares are 3.1 and 6.9. Rounding down gives 3 and 6, and the remaining céntimo goes to
  // period 5 because 0.9 is larger than 0.1, even though period 4 comes first.
  expect([
    ...repartirCentimos(
      10,
      new Map([
        [4, 0.31],
        [5, 0.69],
      ]),
    ),
  ]).toEqual([
    [4, 3],
    [5, 7],
  ]);
});
