/*
 * Checks which columns the calendar shows, where the optional ones land, and which periods become
 * rows. A helper builds a view of three periods, passes it through filasCalendario and then
 * columnasCalendario, and keeps just the field names in order. The row test calls filasCalendario
 * directly.
 */
import { expect, it } from "vitest";
import { columnasCalendario, type DatosCalendario, filasCalendario } from "./columnas";

const columnas = (fila: object, datos: object = {}) => {
  const vista = {
    calendario: [{ per: 1, estado: "Cerrado", ...fila }, { per: 2, estado: "Abierto", ...fila }, { per: 3 }],
    _cab: { np: 2, nv: 1, inei: false, penAntesIgv: true },
    ...datos,
  } as unknown as DatosCalendario;
  return columnasCalendario(vista, filasCalendario(vista)).map(({ campo }) => campo);
};

it("la versión 1 no lleva detracción, abono ni adelanto por avance", () => {
  expect(columnas({})).not.toEqual(expect.arrayContaining(["detr"]));
  expect(columnas({ aav: 5 }, { ingAv: true })).not.toEqual(expect.arrayContaining(["aav"]));
});

it("lo que la obra descuenta va junto al total que cambia", () => {
  const campos = columnas({ detr: 1, aav: 1, pen: 2, sub: 10 }, { ingAv: true, ingRet: false });
  // Returns n field names starting with the given one, so a neighbour out of place fails the
  // comparison too.
  const tras = (campo: string, n: number) => campos.slice(campos.indexOf(campo), campos.indexOf(campo) + n);
  expect(tras("rreg", 5)).toEqual(["rreg", "aav", "dav", "dr", "sub"]);
  expect(tras("sub", 4)).toEqual(["sub", "pen", "bimp", "igv"]);
  expect(tras("neto", 3)).toEqual(["neto", "detr", "abono"]);
  expect(tras("rregm", 4)).toEqual(["rregm", "aavm", "davm", "val"]);
});

it("solo los períodos de la obra, y los cerrados no se editan", () => {
  // With np 2 and nv null the row limit is max(2, 0, 1) = 2, so period 3 drops out. Period 2 has
  // no estado and therefore stays editable.
  const vista = {
    calendario: [{ per: 1, estado: "Cerrado" }, { per: 2 }, { per: 3 }],
    _cab: { np: 2, nv: null, penAntesIgv: false },
  } as unknown as DatosCalendario;
  expect(filasCalendario(vista).map(({ id, _bloq }) => [id, _bloq])).toEqual([
    ["per-1", true],
    ["per-2", false],
  ]);
});
