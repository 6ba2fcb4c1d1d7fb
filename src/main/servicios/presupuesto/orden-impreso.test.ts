/*
 * Writes items in the order of the first list, reads them back through partidasEnOrden and
 * compares with the second. It covers both what must be sorted and what must stay as written, such
 * as repeated or Roman-numbered items.
 */
import { expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { partidasEnOrden } from "./orden-impreso";

it.each([
  [
    "la que pasó a otro subpresupuesto va donde dice su ítem",
    "1:01 1:01.01 2:02.02 2:02 2:02.01",
    "1:01 1:01.01 2:02 2:02.01 2:02.02",
  ],
  [
    "la insertada antes de renumerar las demás queda en medio",
    "1:01 1:01.02 1:01.01 1:01.10 1:01.9",
    "1:01 1:01.01 1:01.02 1:01.9 1:01.10",
  ],
  ["con las siglas de la norma", "1:OE.1 1:OE.2 1:OE.1.10 1:OE.1.9", "1:OE.1 1:OE.1.9 1:OE.1.10 1:OE.2"],
  ["con un ítem repetido quedan como están", "1:01 1:01.02 1:01.01 1:01", "1:01 1:01.02 1:01.01 1:01"],
  ["con números romanos quedan como están", "1:V 1:IX 1:X", "1:V 1:IX 1:X"],
  ["las que no tienen subpresupuesto, al final", "1:01 :03", "1:01 :03"],
  ["un título sin subpresupuesto sigue sobre lo suyo", ":01 1:01.01 :02 2:02.01", ":01 1:01.01 :02 2:02.01"],
  ["la que no tiene ítem sigue donde se escribió", "1:02 1: 1:01 1:03", "1:01 1:02 1: 1:03"],
])("%s", (_, lista, esperada) => {
  const sesion = obraVacia();
  escribir(sesion, "subpresupuestos", { cod: "1" }, { cod: "2" });
  // Each word is "subpresupuesto:item", and either side may be blank: ":03" has no subpresupuesto
  // and is stored with null, while "1:" has an empty item.
  const filas = lista.split(" ").map(fila => fila.split(":") as [string, string]);
  escribir(
    sesion,
    "partidas",
    ...filas.map(([subp, item]) => ({ subp: subp || null, item, tipo: "Título" })),
  );
  expect(
    partidasEnOrden(sesion)
      .map(({ subp, item }) => `${subp ?? ""}:${item}`)
      .join(" "),
  ).toBe(esperada);
});
