import { expect, it } from "vitest";
import { bien, ponerPuente } from "../../../nucleo/puente.doble";
import { conMetodo } from "./metodo";

const RECURSOS = [
  { cod: "PEON", und: "HH" },
  { cod: "HERR", und: "%MO" },
  { cod: "CEM", und: "bls" },
];

it("una línea que solo dice el recurso toma el método de su unidad; lo demás queda como vino", async () => {
  const puente = ponerPuente(() => bien(RECURSOS));
  const lineas = [{ id: "1", rec: "CEM", met: "Cantidad" }];
  const guardadas = [
    { rec: "PEON" },
    { rec: "HERR" },
    { rec: "CEM", met: "Cuadrilla" },
    { id: "1", rec: "PEON" },
  ];
  expect((await conMetodo(guardadas, lineas)).map(({ met }) => met)).toEqual([
    "Cuadrilla",
    "% MO",
    "Cuadrilla",
    undefined,
  ]);
  expect(await conMetodo([{ id: "1", cant: 2 }], lineas)).toEqual([{ id: "1", cant: 2 }]);
  expect(puente.pedidos).toHaveLength(1);
});
