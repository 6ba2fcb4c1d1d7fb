/*
 * Checks the title rows that agruparLineas builds, with three titles: one with ordinary amounts,
 * one with zeros and one whose contract amount is an error text.
 */
import { expect, it } from "vitest";
import type { HojaValorizacion } from "./datos";
import { agruparLineas } from "./TablaLineas";

/**
 * The cast allows a line with only the fields the grouping needs.
 */
const linea = (cod: string, mvig: number | string, m_acum: number) =>
  ({ item: cod, cod, mvig, m_acum, m_ant: 0, m_act: m_acum }) as HojaValorizacion["lineas"][number];

it("un título suma sus partidas y da su avance por montos; sin montos, ninguno", () => {
  const titulos = ["01", "02", "03"].map(item => ({ item, desc: item }));
  const lineas = [
    linea("01.1", 300, 150),
    linea("01.2", 100, 50),
    linea("02.1", 0, 0),
    linea("03.1", "#N/A", 5),
  ];
  const filas = agruparLineas(lineas, titulos).filter(({ _tipo }) => _tipo === "titulo");
  expect(filas.map(({ mvig, m_acum, pav }) => [mvig, m_acum, pav])).toEqual([
    [400, 200, 0.5],
    [0, 0, undefined],
    ["#N/A", 5, undefined],
  ]);
});
