// Dos personas se reparten el presupuesto y cada una agrega lo suyo sin ver lo de la otra.
import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";
import { completar } from "../ipc/datos";
import { llenarObra } from "../puente/obra-de-prueba";
import { PuenteMotor } from "../puente/puente";

type Parte = readonly (readonly [subp: string, item: string])[];
const partes = (subp: string, ...items: string[]): Parte => items.map(item => [subp, item]);

// The expected text holds only the items, in list order, without their subp. In the third case it
// reads 001, then Beto's 002, then Ana's 003, although Ana adds hers first.
it.each<[que: string, tabla: "partidas" | "contrato", ana: Parte, beto: Parte, quedan: string]>([
  [
    "un capítulo cada una",
    "partidas",
    partes("001", "02", "02.01", "02.02"),
    partes("001", "03", "03.01", "03.02", "03.03"),
    "01 01.A 01.B 02 02.01 02.02 03 03.01 03.02 03.03",
  ],
  [
    "partidas del mismo capítulo",
    "partidas",
    partes("001", "01.C", "01.E"),
    partes("001", "01.D", "01.F"),
    "01 01.A 01.B 01.C 01.D 01.E 01.F",
  ],
  [
    "un subpresupuesto cada una",
    "partidas",
    partes("003", "01", "01.01"),
    partes("002", "01", "01.01", "01.02"),
    "01 01.A 01.B 01 01.01 01.02 01 01.01",
  ],
  [
    "las partidas de un adicional cada una, con un mes cerrado",
    "contrato",
    partes("003", "01.01", "01.02"),
    partes("002", "01.01", "01.02", "01.03"),
    "01.A 01.B 01.01 01.02 01.03 01.01 01.02",
  ],
])("%s: quedan en su lugar, no intercaladas", async (_, tabla, deAna, deBeto, quedan) => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion => {
    llenarObra(sesion);
    // The rows already there go into 001, so that the new ones have a definite place before or
    // after them.
    const filas = sesion.db.listado(tabla).map(({ id }) => ({ id, subp: "001" }));
    sesion.guardarFilas(tabla, filas);
    const motor = new PuenteMotor(sesion, () => {});
    // Without this check a closing that failed would go unnoticed, and the case would pass without
    // its closed month.
    if (tabla === "contrato")
      expect(motor.cerrarPeriodo({ usuario: "Ana", fecha: "2024-04-05" })).toMatchObject({ ok: true });
  });
  const agregar = ({ sesion }: typeof ana, parte: Parte) =>
    luego(() => {
      // The code carries the subp, so item 01.01 of 002 and item 01.01 of 003 get different codes
      // and are two rows, not one written twice.
      const filas = parte.map(([subp, item]) => ({ subp, item, cod: `${subp}-${item}`, desc: item }));
      // Only the session is given and the cast hides the rest: any other member that completar
      // came to read would be undefined here.
      const obra = { s: sesion } as Parameters<typeof completar>[1];
      sesion.guardarFilas(tabla, completar(tabla, obra, filas));
    });
  agregar(ana, deAna);
  agregar(beto, deBeto);
  await alDia();
  // Nothing is sorted here, since the order that listado gives is the very thing being tested.
  const ver = ({ sesion }: typeof ana) =>
    sesion.db
      .listado(tabla)
      .map(({ item }) => item)
      .join(" ");
  expect([ver(ana), ver(beto)]).toEqual([quedan, quedan]);
});
