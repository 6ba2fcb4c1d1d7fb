/*
 * Checks the question asked before changing how general expenses are calculated. Each case alters
 * a few values of a common base and looks for one fragment of the text, so the rest of the wording
 * can change without breaking it.
 */
import { expect, it } from "vitest";
import type { DatosGastos } from "./datos";
import { preguntaModo } from "./modo";

type Linea = DatosGastos["filas"][number];
/**
 * The cast is enough because preguntaModo reads only est from each line.
 */
const linea = (est: string) => ({ id: est, est }) as Linea;
/**
 * The figures agree with each other: over a direct cost of 1,000,000, the 120,000 in force is 12%
 * and the itemised 95,000 is 9.5%.
 */
const PORCENTAJE = {
  filas: [] as Linea[],
  modo: "Porcentaje" as const,
  contrato: false,
  resumen: {
    cd: 1_000_000,
    plazo: 180,
    total: 95_000,
    pct: 0.095,
    estado: "Revisar: 2 líneas con observaciones",
  },
  ggPresupuesto: 120_000,
  pctProyecto: 0.12,
};

it("no pregunta por el modo que ya rige", () => {
  expect(preguntaModo(PORCENTAJE, "Porcentaje")).toBeNull();
});

// A line with "Aviso" is not counted as incomplete, while "Revisar" and "Falta" are, hence the 2
// in the warning.
it.each([
  [
    "sin líneas conserva el monto",
    {},
    " Como aún no hay líneas, se crea una «sin desagregar» con el monto actual",
  ],
  [
    "sin líneas ni porcentaje no promete una línea",
    { pctProyecto: null },
    "(GG ÷ costo directo). Al aprobar",
  ],
  [
    "con líneas dice de cuánto a cuánto",
    { filas: [linea("OK"), linea("Aviso: sin sustento")] },
    "pasará de 120,000.00 (12.00%) a 95,000.00 (9.50% del costo directo). Al aprobar",
  ],
  [
    "advierte de las líneas incompletas",
    { filas: [linea("OK"), linea("Revisar: falta el precio"), linea("Falta la tasa")] },
    "\n\nATENCIÓN: hay 2 rubros sin precio o con observaciones (Revisar: 2 líneas con observaciones)",
  ],
  ["con contrato no le cambia su porcentaje", { contrato: true }, "El contrato ya aprobado conserva su %."],
])("al desagregado: %s", (_, cambio, parte) => {
  expect(preguntaModo({ ...PORCENTAJE, ...cambio }, "Desagregado")?.texto).toContain(parte);
});

it.each([
  [0.1, "10.00%"],
  [null, "9.50%"],
])("al porcentaje con %s en Proyecto rige %s", (pctProyecto, rige) => {
  // With null in pctProyecto the question falls back to the percentage of the summary, 0.095,
  // shown as 9.50%.
  const datos = { ...PORCENTAJE, modo: "Desagregado" as const, pctProyecto };
  expect(preguntaModo(datos, "Porcentaje")?.texto).toContain(`el % que rige (${rige})`);
});
