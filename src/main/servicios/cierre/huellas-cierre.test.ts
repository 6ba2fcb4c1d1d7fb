/*
 * Checks the warnings that controlesCierres raises when a formula or an index changes after a
 * period was closed, and when an annulled document is still cited as approved. Each case opens a
 * works with a few table rows, builds an engine result by hand and compares the texts, figures or
 * states of the resulting controls. The cases share one test context, created before them all and
 * deleted from disk at the end.
 */
import { rmSync } from "node:fs";
import type { FilaCalendario } from "@marevia/engine/tipos";
import { afterAll, beforeAll, expect, test } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { controlesCierres } from "./huellas-cierre";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

/**
 * Period 2 is the one used throughout, and its K has four decimals so that rounding to three shows
 * in the expected texts.
 */
const CERRADO: Tablas["cierres"] = [{ per: 2, estado: "Cerrado", k: 1.0385 }];
/**
 * Calendar row for the same period 2, with the flags that say what changed. Its K of 1.2 differs
 * from the 1.0385 of the close, so the contract's own K is the one reported.
 */
const cambio = (formula: boolean, indices: boolean): Partial<FilaCalendario> => ({
  per: 2,
  huella: { formula, indices },
  kvig: 1.2,
  rsug: 1234.5,
});
const nota = (tabla: string, doc: string) => ({ tabla, doc });

// Each row gives the title, the tables, changes to the calendar row, the engine configuration and
// the expected text, result and criterion. In the first, the last formula note has no document, so
// "Laudo 2" is cited, and 1.0385 prints as 1.039. In the second, the inei setting raises K to four
// decimals.
test.each<[string, Tablas, Partial<FilaCalendario>, object, unknown[][]]>([
  [
    "cambiaron la fórmula y los índices: manda la fórmula, con su último documento",
    {
      cierres: CERRADO,
      registro: [
        nota("reajuste_monomio", "Adenda 1"),
        nota("reajuste_monomio", "Laudo 2"),
        nota("reajuste_monomio", ""),
        nota("reajuste_indice", "R.J. 9"),
      ],
    },
    cambio(true, true),
    {},
    [
      [
        "Cambió la fórmula después del cierre 2. Rectificación de fórmula (Laudo 2): período 2, K del cierre 1.039, K con la fórmula actual 1.200; regularización sugerida 1,234.50. El cierre conserva sus importes: la diferencia se regulariza en una valorización posterior o en la liquidación (D.S. 011-79-VC art. 2, según contrato)",
        "1.200",
        "1.039",
      ],
    ],
  ],
  [
    "cambió un índice sin documento, en una obra con factores del INEI",
    { cierres: CERRADO },
    { ...cambio(false, true), kvig: null },
    { inei: true },
    [
      [
        expect.stringContaining(
          "Cambió el índice publicado después del cierre 2. Corrección del índice publicado: período 2, K del cierre 1.0385, K con los índices actuales —; regularización",
        ),
        "—",
        "1.0385",
      ],
    ],
  ],
  ["el período se reabrió", { cierres: [{ per: 2, estado: "Reabierto" }] }, cambio(true, false), {}, []],
])("%s", (_, tablas, fila, config, esperado) => {
  const filas = controlesCierres(abrirObra(ctx, tablas), resultadoDePrueba({ config, calendario: [fila] }));
  expect(filas.map(({ comprobacion, resultado, criterio }) => [comprobacion, resultado, criterio])).toEqual(
    esperado,
  );
});

test("si cambió la fórmula de un subpresupuesto, dice su K y no el del contrato", () => {
  // The contract's K is 1.0385 both at the close and now, so the warning has to look among the
  // other formulas. F2 closed period 2 with 1.066, and the second value of its current series is
  // 1.072.
  const periodos = [{ per: 2, base: 1000, k: 1.066, reaj: 66 }];
  const r = resultadoDePrueba({
    calendario: [{ ...cambio(true, false), v: 3000, reaj: 143, k: 1.0385, kvig: 1.0385, rsugp: 1234.5 }],
    reajuste: { formulasAd: [{ formula: "F2", periodos, k: { p: [1, 1.072] } }] },
  });
  const [aviso] = controlesCierres(abrirObra(ctx, { cierres: CERRADO }), r);
  expect(aviso!.comprobacion).toContain("período 2 (F2), K del cierre 1.066, K con la fórmula actual 1.072");
});

test("un índice corregido deja de pedir revisión cuando se registra lo que faltaba cobrar", () => {
  // The suggested amount is 1234.5. Registering 1000 leaves 234.5 pending and still asks for
  // review; registering all of it turns the warning informative.
  const estados = (regularizaciones: Tablas["regularizaciones"]) =>
    controlesCierres(
      abrirObra(ctx, { cierres: CERRADO, regularizaciones }),
      resultadoDePrueba({ calendario: [cambio(false, true)] }),
    ).map(({ estado }) => estado);
  expect(estados([])).toEqual(["Revisar"]);
  expect(estados([{ origen: 2, cobro: 3, monto: 1000 }])).toEqual(["Revisar"]);
  expect(estados([{ origen: 2, cobro: 3, monto: 1234.5 }])).toEqual(["Informativo"]);
});

test("un documento anulado que todavía se cita como aprobado", () => {
  // The citation is written "ad-01 ", in lower case and with a trailing space, to prove that it
  // still matches AD-01. Only the text before the first colon is compared, which leaves the advice
  // out of the test.
  const citar = (...estados: string[]) =>
    controlesCierres(
      abrirObra(ctx, {
        modif_docs: [{ cod: "AD-01", estado: "Anulado", motivo_anula: "Error" }],
        modificaciones: estados.map(estado => ({ doc: "ad-01 ", estado })),
      }),
      resultadoDePrueba(),
    ).map(({ comprobacion, resultado }) => [comprobacion.split(":")[0], resultado]);
  // A draft that cites the annulled document is no problem: only approved rows count.
  expect(citar("Borrador")).toEqual([]);
  expect(citar("Aprobado")).toEqual([
    [
      "El documento AD-01 está anulado (Error), pero 1 fila de Contrato o Modificaciones lo cita como aprobada",
      1,
    ],
  ]);
  expect(citar("Aprobado", "Aprobado")).toEqual([
    [
      "El documento AD-01 está anulado (Error), pero 2 filas de Contrato o Modificaciones lo citan como aprobadas",
      2,
    ],
  ]);
});
