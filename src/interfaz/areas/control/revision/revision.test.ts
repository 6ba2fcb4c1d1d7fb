/*
 * Checks how the review groups its findings, where it sends the user to correct them and which
 * line sums up the closing state. The cases call the functions directly with small hand-made
 * checks, without drawing the screen. Together they fix the priority rules: blocking comes before
 * any other state, and an arrow in the text comes before the check's own sheet.
 */
import { expect, it } from "vitest";
import { type Comprobacion, conSuFila, dondeSeCorrige, gruposPendientes, lineaEstado } from "./datos";

/**
 * The text repeats the state and the blocking flag, so the expected lists show which check landed
 * in which group.
 */
const check = (estado: string, bloquea: "Sí" | "No"): Comprobacion => ({
  comprobacion: `${estado} ${bloquea}`,
  resultado: 1,
  criterio: "0",
  bloquea,
  estado,
  hoja: "Avances",
});

it("separa lo que impide cerrar de lo demás y no deja grupos vacíos", () => {
  const resumir = (checks: Comprobacion[]) =>
    gruposPendientes(checks).map(({ titulo, checks: suyos }) => [titulo, suyos.map(c => c.comprobacion)]);
  const todos = [
    check("Revisar", "No"),
    check("OK", "Sí"),
    check("Informativo", "No"),
    check("Revisar", "Sí"),
    // Aunque solo informe, si bloquea hay que atenderla primero.
    check("Informativo", "Sí"),
  ];
  expect(resumir(todos)).toEqual([
    ["Bloquean el cierre (2)", ["Revisar Sí", "Informativo Sí"]],
    ["Observaciones (1)", ["Revisar No"]],
    ["Informativas (1)", ["Informativo No"]],
  ]);
  expect(resumir([check("OK", "Sí")])).toEqual([]);
});

it("lleva a donde la comprobación dice que se corrige", () => {
  const lugar = (comprobacion: string) => {
    const { pantalla, params } = dondeSeCorrige({ comprobacion, criterio: "0", hoja: "Calendario" })!;
    return [pantalla, params];
  };
  // Two destinations are named; the first arrow wins, and the text before it travels along as
  // dicho.
  expect(lugar("Calendario con error. Período 3: falta el índice → Reajuste; y otro → Avances")).toEqual([
    "reajuste",
    { dicho: "Calendario con error. Período 3: falta el índice " },
  ]);
  expect(lugar("Sin tope de penalidad (Proyecto → Contrato)")).toEqual(["proyecto", { seccion: "Contrato" }]);
  // Proyecto is named without an arrow and isn't the check's own screen, so the sheet Calendario
  // decides.
  expect(lugar("Registre el régimen en Proyecto")).toEqual(["calendario", {}]);
});

// The third row has no blocking data but cannot close: the closing state must then replace the
// review message. In the fourth, an already closed period counts as correct although listo is
// false.
it.each([
  [2, false, "NO DISPONIBLE: hay bloqueos", "Quedan 2 bloqueos", false],
  [0, true, "LISTO PARA CERRAR", "Sin bloqueos: puede cerrar", true],
  [
    0,
    false,
    "NO DISPONIBLE: falta un índice",
    "Sin bloqueos de datos. NO DISPONIBLE: falta un índice",
    false,
  ],
  [0, false, "PERÍODO 2 YA CERRADO", "Sin bloqueos de datos. PERÍODO 2 YA CERRADO", true],
])("con %i bloqueos y el cierre listo=%s dice lo que falta", (bloqueos, listo, estado, texto, correcto) => {
  const mensaje = bloqueos > 0 ? "Quedan 2 bloqueos" : "Sin bloqueos: puede cerrar";
  const datos = { revision: { checks: [], bloqueos, mensaje }, cierre: { listo, estado } };
  expect(lineaEstado(datos)).toEqual({ texto, correcto });
});

// The amount 75,325.80 must not be taken for a code. A known partida gives only par, while
// elsewhere codes and period go together, which is why Abr-26 appears beside per 1.
it.each([
  ["garantias", "Garantía CF-0001: monto menor que el exigido (75,325.80)", { codigos: ["CF-0001"] }],
  ["partidas", "Una partida es global (Glb): 01.02.02 Equipos (RLGCP, num. 61)", { par: "01.02.02" }],
  ["infobras", "Avance del período 1 (Abr-26) sin registro en INFOBRAS", { codigos: ["Abr-26"], per: 1 }],
])("en %s, a la fila que nombra «%s»", (pantalla, comprobacion, params) => {
  const lugar = { nombre: "", pantalla, params: {} };
  expect(conSuFila(lugar, { comprobacion }, ["01.02.01", "01.02.02"]).params).toEqual(params);
});
