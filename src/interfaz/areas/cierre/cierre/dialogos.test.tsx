/*
 * Fixes what the dialogs for closing and reopening a period say and accept. The explanation is
 * rendered to static HTML from a small hand-built DatosCierre, so the expected texts include the
 * bold tags around the net amount. The date check and the confirmation word are plain functions
 * and are called directly, without opening a dialog.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { expect, it } from "vitest";
import type { DatosCierre } from "./datos";
import { confirmaReapertura, ExplicacionCierre, errorFechaCierre } from "./dialogos";

/**
 * Drops everything up to "respaldos. ", so the cases compare only amounts and not the fixed
 * introduction. The values in resumen override the defaults: with neto 1080, the 1180 is replaced
 * while tot stays at 1180.
 */
const explicar = (pen: object | null, resumen: object, penAntesIgv = false) =>
  renderToStaticMarkup(
    <ExplicacionCierre
      datos={
        {
          _cab: { moneda: "PEN", penAntesIgv },
          cierre: { resumen: { sub: 1000, tot: 1180, neto: 1180, ...resumen } },
          pen,
          avisos: [],
        } as unknown as DatosCierre
      }
    />,
  ).replace(/^.*respaldos\. /s, "");

// The first case has a retention of 59 and still expects only the net, because the breakdown is
// written only when there is a penalty. The second has ret 0 and expects no mention of it.
it.each([
  ["sin penalidad", null, { ret: 59 }, "Neto a pagar: <b>S/ 1,180.00</b>. ¿Desea continuar?"],
  [
    "con penalidad y sin retención",
    { pen: 100, penPend: 0 },
    { ret: 0, neto: 1080 },
    "Total S/ 1,180.00, penalidad del período S/ 100.00. Neto a pagar: <b>S/ 1,080.00</b>. ¿Desea continuar?",
  ],
  [
    "con penalidad y retención",
    { pen: 100, penPend: 0 },
    { ret: 59, neto: 1021 },
    "Total S/ 1,180.00, retención de garantía S/ 59.00, penalidad del período S/ 100.00. Neto a pagar: <b>S/ 1,021.00</b>. ¿Desea continuar?",
  ],
])("antes de cerrar dice lo que se cobra: %s", (_, pen, resumen, texto) => {
  expect(explicar(pen, resumen)).toBe(texto);
});

// An empty text and a wrong date get different messages. The last case shows that a one-digit
// month and a two-digit year are accepted.
it.each([
  ["", "Indique la fecha del cierre (dd/mm/aaaa)."],
  ["31/02/2027", "Use una fecha válida dd/mm/aaaa (p. ej. 28/02/2027)."],
  ["ayer", "Use una fecha válida dd/mm/aaaa (p. ej. 28/02/2027)."],
  ["28/2/27", undefined],
])("la fecha de cierre «%s» da %s", (fecha, error) => {
  expect(errorFechaCierre(fecha)).toBe(error);
});

it("reabrir pide la palabra entera, en cualquier letra", () => {
  expect(["reabrir", "REABRIR ", "REABRIRLO", ""].map(confirmaReapertura)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});
