/*
 * Checks which settlement rows filasLiquidacion returns, in what order and with which wording. A
 * base set of options with everything off is overridden case by case, so each test names just what
 * it changes. The order checks use fixed positions and totals, so adding a row to the tables means
 * updating them; the wording checks look for a fragment of one label found by its key.
 */
import { describe, expect, it } from "vitest";
import { filasLiquidacion, LIQ_FILAS } from "./definiciones";

const OPCIONES = {
  v2: false,
  reajDif: false,
  libro050: false,
  adSinIgv: false,
  regimen: "",
  penPactada: false,
};
const filas = (o: Partial<typeof OPCIONES>) => filasLiquidacion({ ...OPCIONES, ...o });
const rotulo = (clave: string, o: Partial<typeof OPCIONES>) => filas(o).find(f => f.clave === clave)?.rotulo;

describe("filas de la liquidación", () => {
  it("la hoja de la edición anterior conserva sus filas y sus textos", () => {
    // toBe asks for the very same array: with libro050 the other options must not even cause a
    // copy.
    expect(filas({ libro050: true, adSinIgv: true, regimen: "Privado" })).toBe(LIQ_FILAS);
    // Row numbers come from the section sizes: the first title is on 9, its six rows fill 10 to
    // 15, the next title takes 16 and valorizacionAcum lands on 17.
    const lugar = Object.fromEntries(LIQ_FILAS.map(f => [f.clave, f.fila]));
    expect(lugar).toMatchObject({
      contratoOriginal: 10,
      saldoObra: 15,
      valorizacionAcum: 17,
      netoValorizado: 26,
      adelantoDirPendiente: 28,
      retencionPendiente: 33,
      costoTotal: 35,
      margen: 37,
    });
  });

  it("la versión 1 muestra los adelantos después del saldo y el resultado al final", () => {
    const lista = filas({});
    // Nineteen rows come before: 6 of scope, 10 of closed valuations and the first 3 of balances.
    expect(lista.slice(19).map(f => f.clave)).toEqual([
      "saldoPorCobrar",
      "amortPendienteConIgv",
      "dedReajPendienteConIgv",
      "saldoDespuesAdelantos",
      "retencionesDevueltas",
      "retencionPendiente",
      "costoTotal",
      "costoCerrados",
      "margen",
    ]);
    expect(lista[19]?.rotulo).toBe("Saldo antes de adelantos");
    expect(lista.at(-1)).toMatchObject({
      seccion: "RESULTADO ECONÓMICO — USO INTERNO (NO FORMA PARTE DE LA LIQUIDACIÓN DEL CONTRATO)",
      rotulo: "Resultado económico interno (CD valorizado − costo)",
    });
  });

  it("la versión 2 agrega las suyas antes del resultado, sin repetir ninguna", () => {
    const claves = filas({ v2: true, reajDif: true, regimen: "Ley 32069" }).map(f => f.clave);
    // Index 23 is the first version 2 row: 22 fixed rows outside the result, plus the one reajDif
    // inserts.
    expect(claves.slice(23, 24)).toEqual(["regularizacionFinal"]);
    expect(claves.slice(-6)).toEqual([
      "reajusteRetenido",
      "reajusteDiferido",
      "incentivo",
      "costoTotal",
      "costoCerrados",
      "margen",
    ]);
    expect(new Set(claves).size).toBe(claves.length);
    // 23 rows before version 2, its 19 fixed ones, 2 conditional ones (reajusteDiferido and
    // incentivo) and 3 of the result.
    expect(claves).toHaveLength(23 + 19 + 2 + 3);
  });

  // The padded " Ley 30225 " must still be recognised, "Otro" shares the private wording, and an
  // unlisted regime such as "Concurso" keeps the default label with both citations.
  it.each([
    ["amortPendienteConIgv", { regimen: " Ley 30225 " }, "(RLCE 183.3; incluida"],
    [
      "amortPendienteConIgv",
      { regimen: "Otro", adSinIgv: true },
      "sin IGV): se deduce en la liquidación (según contrato;",
    ],
    [
      "ggPorValorizar",
      { regimen: "Privado" },
      "(el saldo se define en la liquidación, según contrato). Negativo",
    ],
    ["penalidadDiaria", { regimen: "Privado", penPactada: true }, "la pactada en el contrato"],
    ["penalidadDiaria", { regimen: "Privado" }, "la fórmula de la Ley 32069 como referencia"],
    ["penalidadDiaria", { regimen: "Concurso" }, "(RLGCP 120.1; RLCE 162.1)"],
  ])("%s cita la norma de su régimen: %j", (clave, o, parte) => {
    expect(rotulo(clave, { v2: true, ...o })).toContain(parte);
  });
});
