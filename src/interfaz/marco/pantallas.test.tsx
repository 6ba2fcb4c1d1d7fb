import { expect, it } from "vitest";
import { FICHAS_PANTALLA } from "./fichas";
import { PantallaPendiente } from "./PantallaPendiente";
import { PANTALLAS, unirPantallas } from "./pantallas";

const Pantalla = () => null;

it("un área no puede registrar una pantalla que no existe ni la de otra", () => {
  expect(() => unirPantallas(FICHAS_PANTALLA, [{ COMPONENTES: { partida: Pantalla } }])).toThrow("partida");
  const dos = [{ COMPONENTES: { partidas: Pantalla } }, { COMPONENTES: { partidas: Pantalla } }];
  expect(() => unirPantallas(FICHAS_PANTALLA, dos)).toThrow("partidas");
});

// Cada área quita las suyas al construirse.
const PENDIENTES =
  "subpresupuestos recursos partidas presupuesto insumos polinomica contrato garantias programa modificaciones ampliaciones calidad bitacora cuaderno calendario iu reajuste penalidades costos cobros infobras cierres cierredetalle registro".split(
    " ",
  );

it("ninguna otra pantalla está pendiente", () => {
  const pendientes = PANTALLAS.filter(({ componente }) => componente === PantallaPendiente).map(
    ({ id }) => id,
  );
  expect(pendientes.filter(id => !PENDIENTES.includes(id))).toEqual([]);
});
