/*
 * Pins down how a planilla row is read and numbered. Each partida's unit, template and earlier
 * rows settle a shape, and a row's method then picks the factors multiplied into its quantity. The
 * remaining cases cover the next free item and code, the specialty inherited from a title, and the
 * parsing of stored settings. The functions are called directly on literals, so no case depends on
 * another.
 */
import { describe, expect, it } from "vitest";
import {
  especialidades,
  type FilaMetrado,
  formaPartida,
  leerFirmas,
  leerSectores,
  metradoClasico,
  plantillaAFijar,
  siguienteCodigo,
  siguienteItem,
  sumaLO,
} from "./metrados-planilla";

/**
 * The index supplies both id and ord, so the cases state only the fields that matter.
 */
const filas = (...dadas: Omit<FilaMetrado, "id" | "ord">[]): FilaMetrado[] =>
  dadas.map((fila, i) => ({ id: `m${i}`, ord: i, ...fila }));

describe("forma de una partida", () => {
  const secciones = { metodo: "Secciones" };
  // Rows weigh in only for a volume unit with no template: "Secciones" rows turn it into secc, but
  // a single "Fila" row brings it back to vol. An explicit template wins over both.
  it.each([
    ["m.l.", null, [], "lin"],
    ["MC", null, [], "area"],
    ["M³", null, [], "vol"],
    ["kg", "Medidas", [], "vol"],
    ["und", "Secciones", [], "secc"],
    ["pto", null, [], "cant"],
    ["m3", null, [secciones], "secc"],
    ["m3", null, [secciones, { tipo: "Fila" }], "vol"],
    ["m3", "Secciones", [{ tipo: "Fila" }], "secc"],
  ])("%s con plantilla %s", (und, plantilla, suyas, forma) => {
    expect(formaPartida({ und, plantilla }, filas(...suyas))).toBe(forma);
  });

  it("solo hace falta fijar la de una partida de volumen sin plantilla", () => {
    expect(plantillaAFijar({ und: "m3" }, filas(secciones))).toBe("Secciones");
    expect(plantillaAFijar({ und: "m3" })).toBe("Medidas");
    expect(plantillaAFijar({ und: "m3", plantilla: "Secciones" })).toBeNull();
    expect(plantillaAFijar({ und: "m2" })).toBeNull();
  });
});

describe("cantidad de una fila", () => {
  // null marks a row with something wrong, undefined one with no measure. Secciones averages its
  // two end areas: 10 × (2 + 3) / 2 = 25. A numeric string such as "2" is rejected, not converted.
  it.each([
    [{ metodo: "Longitud", veces: 2, largo: 3.456, oper: "Resta" }, -6.91],
    [{ metodo: "volumen", largo: 2, ancho: 3, alto: 0.5 }, 3],
    [{ metodo: "Secciones", veces: 1, largo: 10, ancho: 2, alto: 3 }, 25],
    [{ metodo: "Acero", veces: 3, largo: 9, peso: 0.994 }, 26.84],
    [{ metodo: "Directo", cdir: 0 }, 0],
    [{ metodo: "Longitud", veces: "2", largo: 1 }, null],
    [{ metodo: "Longitud", largo: -1 }, null],
    [{ metodo: "Directo", cdir: 1, oper: "Por" }, null],
    [{ par: "P1" }, null],
    [{ veces: "" }, undefined],
  ])("%j", (fila, cantidad) => {
    expect(metradoClasico(fila)).toBe(cantidad);
  });

  it("dos opuestos que solo difieren en el error binario suman cero", () => {
    // 0.1 + 0.2 - 0.3 leaves about 5.6e-17, under the cutoff relative to the first operand.
    expect([sumaLO(0.1 + 0.2, -0.3), sumaLO(1, -0.5)]).toEqual([0, 0.5]);
  });
});

describe("ítems y códigos", () => {
  it("el siguiente sale del mayor de su nivel", () => {
    const partidas = ["01", "02", "02.01", "02.09", "02.09.15", "2.30"].map(item => ({ item }));
    // Under "02" the highest direct child is 09; "02.09.15" is a level deeper and "2.30" lacks the
    // exact prefix.
    expect([siguienteItem(partidas, "02"), siguienteItem(partidas), siguienteItem(partidas, "01")]).toEqual([
      "02.10",
      "03",
      "01.01",
    ]);
    expect(siguienteCodigo([{ cod: "P0007" }, { cod: "p12" }, { cod: "PX99" }])).toBe("P0013");
  });

  it("la especialidad se hereda dentro de cada subpresupuesto", () => {
    const titulo = { tipo: "Título", ord: 1 };
    const heredadas = especialidades([
      { ...titulo, id: "t1", item: "01", subp: "001", esp: "Estructuras" },
      { ...titulo, id: "t2", item: "01", subp: "002", esp: "Arquitectura" },
      { id: "p1", ord: 2, item: "01.02.03", subp: "002 " },
      { id: "p2", ord: 3, item: "02.01", subp: "001" },
    ]);
    // Both titles are item "01", so subp tells them apart; chapter "02" has no title and gets the
    // default.
    expect([heredadas.get("p1"), heredadas.get("p2")]).toEqual(["Arquitectura", "Sin especialidad"]);
  });
});

it("sectores sin repetir y firmas de un texto que puede estar dañado", () => {
  // Repeats are compared without case, and the first spelling stays.
  expect(leerSectores("Piso 1\r\n piso 1 \n\nBloque B")).toEqual(["Piso 1", "Bloque B"]);
  expect(leerFirmas('{"General":"Ana","Otra":3}')).toEqual({ General: "Ana" });
  expect([leerFirmas("[1]"), leerFirmas("{"), leerFirmas(null)]).toEqual([{}, {}, {}]);
});
