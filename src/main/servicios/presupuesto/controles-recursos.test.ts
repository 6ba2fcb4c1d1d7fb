/*
 * Builds one work in which each check of `controlesRecursos` finds something, then compares all
 * the findings, in order, with their text, value, state and sheet. The same work under a private
 * regime must lose the quotation findings, and the plain work from `obraDeMil` must give none.
 * `obraPorRevisar` prepares the data in steps, and each step sets off particular findings.
 */
import { expect, it } from "vitest";
import { agregarPartida, calcular, escribir, obraDeMil } from "../presupuesto-de-prueba";
import { controlesRecursos } from "./controles-recursos";
import { operarManoObra } from "./mano-obra-operar";

/** Cada comprobación halla algo. */
function obraPorRevisar(regimen: string) {
  // A 2025 budget date, so that the 2026 wage table loaded below falls outside its period.
  const sesion = obraDeMil({ regimen, fecha_ppto: "2025-12-15" });
  // MO sets off three findings at once: an index other than 47, a source that marks a reference
  // price, and a price of 1 that differs from the calculated hour. COT asks for a quotation rule
  // and has no quotations.
  escribir(
    sesion,
    "recursos",
    {
      cod: "MO",
      desc: "Operario",
      tipo: "Mano de obra",
      und: "hh",
      precio: 1,
      iu: "01",
      cat_mo: "Operario",
      fuente: "Requiere calculo",
    },
    { cod: "HERR", desc: "Herramientas", tipo: "Equipo", und: "%MO" },
    { cod: "COT", desc: "Clavos", tipo: "Material", und: "kg", precio: 1, regla: "Menor cotización" },
  );
  // Without loaded wages there is no calculated hour, and neither the price mismatch nor the date
  // finding would appear.
  operarManoObra(sesion, { op: "cargar2026" });
  // Four partidas, one more than the messages list, so that the ellipsis shows.
  for (const n of [1, 2, 3, 4]) agregarPartida(sesion, { item: `03.0${n}`, cod: `M-${n}` }, 1, 0);
  // Labour with quantity 0 leaves M-1 to M-4 with a unit price of 0.00 and without tools. C-1 gets
  // the opposite: a tools line with no labour.
  escribir(
    sesion,
    "apu",
    ...[1, 2, 3, 4].map(n => ({ par: `M-${n}`, rec: "MO", met: "Cantidad", cant: 0 })),
    { par: "C-1", rec: "HERR", met: "% MO", pct: 0.03 },
  );
  return sesion;
}

it("cada hallazgo dice cuántos son, cuáles y dónde se corrigen", () => {
  const sesion = obraPorRevisar("Ley 32069");
  expect(
    controlesRecursos(sesion, calcular(sesion)).map(
      ({ comprobacion: texto, resultado: valor, estado, hoja: ir }) => [texto, valor, estado, ir],
    ),
  ).toEqual([
    [
      "Un recurso de mano de obra tiene otro índice unificado que el 47 (MO): la fórmula polinómica sale de él",
      1,
      "Revisar",
      "Recursos",
    ],
    [
      "Un recurso de mano de obra tiene un precio referencial de la biblioteca (MO). Calcule la hora-hombre en Mano de obra con la tabla vigente y actualice el precio",
      1,
      "Informativo",
      "Mano de obra",
    ],
    [
      "Un recurso de mano de obra no tiene el precio calculado en Mano de obra (MO)",
      1,
      "Informativo",
      "Mano de obra",
    ],
    [
      "Los jornales son de la tabla 2026 (01/01/2026 al 31/12/2026) y la fecha del presupuesto es 15/12/2025: use la tabla del período del presupuesto",
      "15/12/2025",
      "Informativo",
      "Mano de obra",
    ],
    [
      "4 partidas tienen mano de obra y no tienen herramientas manuales como % de la mano de obra (M-1, M-2, M-3…). En S10 se usa 3 % o 5 %",
      4,
      "Informativo",
      "Partidas y APU",
    ],
    [
      "Una partida tiene herramientas manuales (% MO) sin recursos de mano de obra (C-1): su parcial es 0.00",
      1,
      "Revisar",
      "Partidas y APU",
    ],
    [
      "4 partidas tienen metrado mayor que cero y precio unitario 0.00 (M-1, M-2, M-3…): revise su APU y precios de recursos",
      4,
      "Revisar",
      "Partidas y APU",
    ],
    [
      "2 materiales de mayor incidencia tienen menos de dos cotizaciones (R-C-1, R-A-1). Las guías del MEF y de MINEDU las piden con proforma",
      2,
      "Informativo",
      "Cotizaciones",
    ],
    [
      "Un recurso usa una regla de precio por cotizaciones sin cotizaciones registradas (COT)",
      1,
      "Revisar",
      "Cotizaciones",
    ],
  ]);
});

// The private work keeps its other defects, so the absence of the quotation sheet comes from the
// regime and not from clean data.
it("una obra privada no necesita cotizaciones, y una bien hecha no tiene hallazgos", () => {
  const privada = obraPorRevisar("Privado");
  expect(controlesRecursos(privada, calcular(privada)).some(({ hoja }) => hoja === "Cotizaciones")).toBe(
    false,
  );
  const obra = obraDeMil({ regimen: "Otro" });
  expect(controlesRecursos(obra, calcular(obra))).toEqual([]);
});
