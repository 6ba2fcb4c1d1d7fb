/*
 * Checks how an analysis line gets its method and which measures that method leaves editable.
 * `conMetodo` reads units through the bridge double and keeps them in a module-level map; the
 * editing cases use rows without a resource, so they do not depend on it.
 */
import { expect, it } from "vitest";
import { COLUMNAS_APU_FICHA } from "../../../columnas/calendario";
import { bien, ponerPuente } from "../../../nucleo/puente.doble";
import { conMetodo, segunSuMetodo } from "./metodo";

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
  // No resource, no unit to look up: the request count stays at one.
  expect(await conMetodo([{ id: "1", cant: 2 }], lineas)).toEqual([{ id: "1", cant: 2 }]);
  expect(puente.pedidos).toHaveLength(1);
});

// A filled quantity stays editable under "% MO" so that it can be emptied.
it.each([
  ["Cuadrilla", {}, ["cuad"]],
  ["% MO", { cant: 3 }, ["cant", "pct"]],
  [null, {}, ["cant", "cuad", "pct", "desp"]],
])("con el método %s y %j, Tab para en %j", (met, medidas, paradas) => {
  const columnas = COLUMNAS_APU_FICHA.map(segunSuMetodo).filter(({ editableEn }) => editableEn);
  const fila = { id: "1", met, ...medidas };
  expect(columnas.filter(({ editableEn }) => editableEn!(fila)).map(({ campo }) => campo)).toEqual(paradas);
});
