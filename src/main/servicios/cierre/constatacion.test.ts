/*
 * Checks what follows from resolving a contract: which constatación governs, how the inventory is
 * preloaded and valued, which notices the controls raise, and how the joint account compares with
 * what was collected. Each case opens a fresh session with the same two contract lines and adds
 * only the tables it needs. The inventory cases build on the governing date, which limits the
 * avances that the preload counts.
 */
import { beforeAll, describe, expect, it } from "vitest";
import { componer } from "../../composicion";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { importeInventario, operarConstatacion, resolucionDe } from "./constatacion";
import { controlesConstatacion } from "./constatacion-controles";
import { cuentaMancomunada } from "./cuenta-mancomunada";

type Campos = Parameters<typeof escribir>[2];

beforeAll(componer);

const r = resultadoDePrueba();

/**
 * The contract prices, A at 10 and B at 20, are what the preload copies and what the controls
 * compare inventory prices with. Fields in proyecto override the default regimen.
 */
function abrir(proyecto: Campos, tablas: Readonly<Record<string, readonly Campos[]>> = {}) {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", regimen: "Ley 32069", ...proyecto });
  escribir(sesion, "contrato", { cod: "A", pu: 10 }, { cod: "B", pu: 20 });
  for (const [tabla, filas] of Object.entries(tablas)) escribir(sesion, tabla, ...filas);
  return sesion;
}

// The latest date wins whatever the row order, and an undated acta is passed over. If no acta has
// a date, the trámite supplies both date and document, so acta "3" gives way to "T-1". The project
// has no estado_obra here: the inicio_tipo of the trámite is enough to make the contract resolved.
it("manda la constatación más reciente; sin ninguna fechada, la del trámite", () => {
  const tramite = {
    inicio_tipo: "Resolución del contrato consentida",
    f_constatacion: "2025-01-05",
    doc_constatacion: "T-1",
  };
  const con = (...constatacion: Campos[]) =>
    resolucionDe(abrir({}, { liquidacion_tramite: [tramite], constatacion }));
  const actas: Campos[] = [
    { fecha: "2025-03-10", acta: "2" },
    { fecha: "2025-02-01", acta: "1" },
    { acta: "3" },
  ];
  expect(con(...actas)).toMatchObject({ resuelta: true, fecha: "2025-03-10", acta: "2" });
  expect(con({ acta: "3" })).toMatchObject({ fecha: "2025-01-05", acta: "T-1" });
});

it("a suma alzada se paga lo valorizado: el inventario no es el metrado final, y se avisa", () => {
  const resuelto = (sistema: string) =>
    abrir(
      { estado_obra: "Resuelta", sistema },
      { constatacion: [{ fecha: "2025-03-10" }], inventario_obra: [{ cod: "A", cant: 1, pu: 10 }] },
    );
  const [unitarios, alzada] = ["Precios unitarios", "Suma alzada"].map(resuelto);
  expect([unitarios!, alzada!].map(s => resolucionDe(s).comoMetradoFinal)).toEqual([true, false]);
  expect(controlesConstatacion(alzada!, r)).toContainEqual(
    expect.objectContaining({ comprobacion: expect.stringContaining("la liquidación paga lo valorizado") }),
  );
});

describe("el inventario", () => {
  // The date of the constatación is included: the 2 units of 2025-03-10 count, those of the next
  // day and the undated ones do not. B has no avances and still enters with 0, so the inventory
  // covers the whole contract, while the earlier cement row disappears.
  it("se precarga con lo ejecutado hasta la constatación y reemplaza lo que había", () => {
    const avance = (par: string, fecha: string | null, cant: number) => ({
      par,
      fecha,
      cant,
      estado: "Aprobado",
    });
    const sesion = abrir(
      { estado_obra: "Resuelta" },
      {
        constatacion: [{ fecha: "2025-03-10" }],
        inventario_obra: [{ desc: "Cemento", cant: 5 }],
        avances: [avance("a", "2025-03-10", 2), avance("A", "2025-03-11", 9), avance("A", null, 9)],
      },
    );
    // Without confirmation the operation only returns the question to ask, with the number of rows
    // that would be replaced.
    expect(operarConstatacion(sesion, r, false)).toMatchObject({
      confirmar: expect.stringContaining(
        "las 2 partidas del contrato y el metrado ejecutado (avances aprobados) hasta el 10/03/2025, al PU contractual. Reemplaza las 1 filas registradas.",
      ),
    });
    // The same call with true carries out the replacement.
    operarConstatacion(sesion, r, true);
    expect(sesion.db.listado("inventario_obra").map(({ cod, cant, pu }) => [cod, cant, pu])).toEqual([
      ["A", 2, 10],
      ["B", 0, 20],
    ]);
  });

  // Confirmation does not get round the missing date: the call throws even with true.
  it("sin fecha de constatación no se precarga", () =>
    expect(() => operarConstatacion(abrir({}), r, true)).toThrow(
      "Registre la fecha de la constatación física",
    ));

  // When metrado and PU are both present, their product is the value, whatever amount was written:
  // 2.5 × 10 gives 25 even with 25.01 written, which is flagged, while 25.004 passes. A written
  // amount counts only if both are missing. With just one of them the value is null and needs
  // attention; an entirely blank row gets no status.
  it.each([
    [2.5, 10, null, 25, /^OK$/],
    [2.5, 10, 25.004, 25, /^OK$/],
    [2.5, 10, 25.01, 25, /^Revisar: el monto escrito \(25\.01\)/],
    [null, null, 300, 300, /^OK$/],
    [2.5, null, null, null, /^Revisar: falta el metrado o el PU/],
    [null, null, null, null, /^$/],
  ])("%d × %d, con %d escrito, vale %d", (cant, pu, monto, importe, est) =>
    expect(importeInventario({ cant, pu, monto } as never)).toEqual({
      importe,
      est: expect.stringMatching(est),
    }),
  );

  // Exactly two notices are expected. Having inventory rows and a party in resol_imputable
  // silences the checks for those two, and the cement row without a partida leads to a notice, not
  // to a price mismatch.
  it("se avisa lo que el acta y la liquidación no valorizarían igual", () => {
    const sesion = abrir(
      { estado_obra: "Resuelta" },
      {
        constatacion: [{ fecha: "2025-03-10" }],
        liquidacion_tramite: [{ resol_imputable: "Entidad" }],
        inventario_obra: [
          { cod: "a", cant: 1, pu: 11 },
          { desc: "Cemento", monto: 50 },
        ],
      },
    );
    expect(controlesConstatacion(sesion, r).map(({ comprobacion }) => comprobacion)).toEqual([
      expect.stringContaining("1 fila sin partida (material, insumo o equipo) va en el acta"),
      expect.stringContaining("1 partida tiene un PU distinto del PU del contrato (a: 11.00 frente a 10.00)"),
    ]);
  });
});

// With no intervention date the count starts at the ingreso of 2025-03-01, though its row is
// written second: only the 90 collected on 03-15 enters, and the difference is 100 − 90 = 10. The
// balance is 100 − 30 = 70. An intervention date of 2025-01-01 takes precedence and brings in the
// 40 as well, giving 130.
it("la cuenta mancomunada se compara con lo cobrado desde la intervención o su primer movimiento", () => {
  const cobro = (fecha: string, importe: number) => ({
    ...{ fecha, importe, concepto: "Valorización", estado: "Confirmado" },
  });
  const cuenta = (interv_fecha: string | null, primera: string | null) =>
    cuentaMancomunada(
      abrir(
        { estado_obra: "Intervenida", interv_fecha },
        {
          cuenta_mancomunada: [
            { fecha: "2025-04-01", egreso: 30 },
            { fecha: primera, ingreso: 100 },
          ],
          cobros: [cobro("2025-02-01", 40), cobro("2025-03-15", 90)],
        },
      ),
    );
  expect(cuenta(null, "2025-03-01")).toMatchObject({ saldo: 70, valorizacionesCobradas: 90, diferencia: 10 });
  expect(cuenta("2025-01-01", "2025-03-01")).toMatchObject({ valorizacionesCobradas: 130 });
  // With the ingreso undated, the egreso of 2025-04-01 does not set a start, so no collection is
  // counted.
  expect(cuenta(null, null)).toMatchObject({ desde: null, valorizacionesCobradas: 0 });
});
