/*
 * Checks which lines lineasResumenMes gives for a period, in what order, and how the tax is named
 * in them. The tests compare the joined keys, so one string pins both presence and order. The tax
 * name comes from a shared international context, which is reset after each test so that one
 * test's setting can't reach the next.
 */
import { afterEach, expect, it } from "vitest";
import { etiquetasValorizacion } from "../indices/ka";
import { fijarContextoInternacional } from "../texto/internacional";
import { lineasResumenMes } from "./resumen-mes";

afterEach(() => fijarContextoInternacional({}));

const FILAS = etiquetasValorizacion(false);
/**
 * Each row's value is just its index, since the order tests look at keys and not at amounts.
 */
const VALORES = Object.fromEntries(FILAS.map(([clave], i) => [clave, i]));
/**
 * One object serves as penalty, adjustments and payment; each part reads only its own keys.
 */
const PERIODO = {
  pen: 5,
  penPend: 2,
  aav: 10,
  dr: 3,
  drAj: 1,
  detr: 40,
  rigv: 3,
  abono: 900,
};
const claves = (partes: Partial<Parameters<typeof lineasResumenMes>[0]>) =>
  lineasResumenMes({ filas: FILAS, valores: VALORES, penalidad: null, penAntesIgv: false, ...partes })
    .map(({ clave }) => clave)
    .join(" ");

it("pone cada ajuste, penalidad y abono donde se lee", () => {
  const reajustePropio = [{ clave: "rad", rotulo: "del adicional", valor: 4 }];
  const todo = { penalidad: PERIODO, ajustes: PERIODO, reajustePropio, pago: PERIODO };
  expect(claves(todo)).toBe(
    "cde gg ut v k reaj rad ddir dmat adir amat rreg aav dr drAj sub igv tot ret pen neto penPend detr rigv abono",
  );
  // Taken before the tax, the penalty brings its base with it and no longer appears between ret
  // and neto.
  expect(claves({ ...todo, penAntesIgv: true })).toContain("sub pen bimp igv tot ret neto penPend");
});

it("un mes de la versión 1 solo lleva sus filas, con el impuesto del país", () => {
  expect(claves({ ajustes: {}, pago: {} })).toBe(FILAS.map(([clave]) => clave).join(" "));
  fijarContextoInternacional({ modoInternacional: true, impuestoEtiqueta: "IVA" });
  const lineas = lineasResumenMes({
    filas: FILAS,
    valores: VALORES,
    penalidad: PERIODO,
    penAntesIgv: true,
  });
  expect(lineas.find(({ clave }) => clave === "bimp")?.rotulo).toBe(
    "Base imponible del IVA (subtotal − penalidad)",
  );
});
