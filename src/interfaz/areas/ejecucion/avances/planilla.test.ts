/*
 * Checks how the progress sheet's rows are built and how edits on them become changes to send. The
 * lines go through filasPlanilla, which puts a title row with its weighted progress ahead of them,
 * and cambiosPlanilla compares pasted rows with those same rows by id.
 */
import { expect, it } from "vitest";
import type { LineaAvances, RegistroAvance } from "./datos";
import { admiteCantidad, cambiosPlanilla, filasPlanilla } from "./filas-planilla";

const registro = (estado: string, npl = 0): RegistroAvance => ({
  ...{ id: "r", ref: "AV-001", fecha: "2026-05-10", doc: "", cant: 1 },
  ...{ estado, npl },
});
/**
 * The overrides in resto are spread last, so they replace the defaults.
 */
const linea = (cod: string, resto: Partial<LineaAvances> = {}): LineaAvances => ({
  ...{ id: `l:${cod}`, item: `01.${cod}`, cod, desc: cod, und: "m3", pu: 10, cvig: 10, ant: 0 },
  ...{ act: 5, acum: 5, saldo: 5, pct: 0.5, borr: 0, estado: "", registros: [], est: "" },
  ...resto,
});

// Weights are price times cvig: 30 × 10 = 300 and 10 × 10 = 100. Executed is 300 of 400, hence
// 0.75; the line with no price adds nothing to either side.
it("el avance de un título pesa cada partida por su monto, aunque falte una cifra", () => {
  const lineas = [
    linea("01", { pu: 30, acum: 10 }),
    linea("02", { pu: 10, acum: 0 }),
    linea("03", { pu: null, acum: 9 }),
  ];
  const [titulo] = filasPlanilla(lineas, [{ item: "01", desc: "Estructuras" }]);
  expect(titulo).toMatchObject({ _tipo: "titulo", pct: 0.75 });
});

// A second argument of 2 sets npl, which is enough to close the cell.
it("la cantidad solo se escribe donde es de un único registro sin planilla", () => {
  const casos = [
    [],
    [registro("Borrador")],
    [registro("Borrador", 2)],
    [registro("Borrador"), registro("Aprobado")],
  ];
  const admiten = casos.map(registros => admiteCantidad({ ...linea("01", { registros }) }));
  expect(admiten).toEqual([true, true, false, false]);
});

it("lo pegado sobre un título no se envía, y una cantidad borrada sí", () => {
  const filas = filasPlanilla([linea("01")], [{ item: "01", desc: "Estructuras" }]);
  const nuevas = filas.map(({ id }) => ({ id, cant: null }));
  expect(cambiosPlanilla(nuevas, filas)).toEqual([{ cod: "01", cant: null }]);
});
