/*
 * Checks the state given to each quality test, the warnings raised about tests and valuation
 * photos, and the rows for the monthly report. Cases start from a test row that would come out as
 * "OK" and override the fields they probe, on a project with a single budget item and, unless
 * added, no contract.
 */
import { expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { controlesCalidad, estEnsayo, filasCalidadInforme, partidasValidasEnsayo } from "./calidad";

const INICIO = "2026-03-10";
/**
 * It names no item, which is accepted: par is only checked when filled in.
 */
const ENSAYO = {
  fecha: "2026-04-02",
  tipo: "Compresión",
  conforme: "Conforme",
  resultado: "215",
  certificado: "C-1",
};

function obra() {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", inicio: INICIO, plazo: 90 });
  escribir(sesion, "partidas", { cod: "P-1", tipo: "Partida" });
  return sesion;
}

// The dates probe the day just before the start; the last row shows that the item code matches
// whatever its case.
it.each([
  [{ fecha: null }, "Falta: fecha"],
  [{ fecha: "2026-03-09" }, "Revisar: fecha previa al inicio"],
  [{ par: "X" }, "Revisar: partida inexistente"],
  [{ tipo: " " }, "Falta: ensayo"],
  [{ conforme: "No conforme" }, "Revisar: no conforme"],
  [{ resultado: null }, "Revisar: falta resultado"],
  [{ conforme: null }, "Pendiente"],
  [{ par: "p-1" }, "OK"],
])("%j: %s", (propio, est) => {
  const { codigos, delContrato } = partidasValidasEnsayo(obra());
  expect(estEnsayo({ ...ENSAYO, ...propio }, INICIO, codigos, delContrato)).toBe(est);
});

it("con contrato, la partida se busca en él", () => {
  const sesion = obra();
  // A single contract row is enough to make P-1 foreign, although it is still a valid budget item.
  escribir(sesion, "contrato", { cod: "C-1" });
  // One test with three faults gives three findings, in the order of the checks.
  escribir(sesion, "ensayos", { ...ENSAYO, par: "P-1", conforme: "No conforme", certificado: null });
  expect(
    controlesCalidad(sesion, resultadoDePrueba()).map(({ comprobacion, estado }) => [comprobacion, estado]),
  ).toEqual([
    ["Ensayo «Compresión» del 02/04/2026: la partida P-1 no está en el Contrato", "Revisar"],
    [
      "Ensayo «Compresión» del 02/04/2026 no conforme (P-1): registre la acción correctiva antes de valorizar lo observado",
      "Revisar",
    ],
    ["Ensayo «Compresión» del 02/04/2026: falta el N° del certificado o protocolo", "Informativo"],
  ]);
});

it("observa las fotos de cada valorización", () => {
  const sesion = obra();
  const foto = { documento: "valorizacion", per: 2, fecha: "2026-04-10", par: "P-1" };
  // The second photo is outside April; the third is too and also lacks its item, so it counts in
  // both messages. None is marked for SEACE, hence the last one.
  escribir(
    sesion,
    "galeria_uso",
    foto,
    { ...foto, fecha: "2026-03-30" },
    { ...foto, fecha: "2026-03-31", par: null },
  );
  const r = resultadoDePrueba({ calendario: [{ per: 2, mes: "abril 2026" }] });
  expect(controlesCalidad(sesion, r).map(({ comprobacion }) => comprobacion)).toEqual([
    "Valorización 2: 2 fotos tienen la fecha de toma fuera del período (abril 2026)",
    "Valorización 2: una foto no indica la partida ejecutada (Directiva 018: vistas de las partidas del período)",
    "Valorización 2: elija hasta 2 fotos para el SEACE (el panel completo va en el PDF)",
  ]);
});

it("el informe del mes los lista por fecha", () => {
  const sesion = obra();
  // Entered out of order, and with one dated in May, which belongs to period 3 and must not
  // appear.
  escribir(
    sesion,
    "ensayos",
    { ...ENSAYO, fecha: "2026-04-20" },
    { ...ENSAYO, norma: "E.060" },
    { ...ENSAYO, fecha: "2026-05-01" },
  );
  expect(filasCalidadInforme(sesion, 2).map(([fecha, ensayo]) => [fecha, ensayo])).toEqual([
    ["02/04/2026", "Compresión · E.060"],
    ["20/04/2026", "Compresión"],
  ]);
});
