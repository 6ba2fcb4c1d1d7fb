/*
 * Checks which contract columns stay visible and in what order, by running columnasContrato on
 * minimal rows and keeping the fields not marked hidden.
 */
import { expect, it } from "vitest";
import { columnasContrato, type DatosContrato } from "./columnas";

const partida = (origen: string, doc: string) => ({ id: doc, cod: doc, origen, doc, estado: "Aprobado" });
const visibles = (filas: object[], regimen = "Ley 32069") =>
  columnasContrato({ filas, regimen } as unknown as DatosContrato)
    .filter(({ oculta }) => !oculta)
    .map(({ campo }) => campo);

const DEL_DOCUMENTO = ["doc", "fecha", "estado"];

it("las columnas del documento solo se ven si las partidas no comparten uno", () => {
  // The same row twice shares one document, so its three columns hide; a second document, or a
  // lone Adicional, brings them back.
  const base = partida("Base", "C-1");
  expect(visibles([base, base])).not.toEqual(expect.arrayContaining(DEL_DOCUMENTO));
  expect(visibles([base, partida("Base", "C-2")])).toEqual(expect.arrayContaining(DEL_DOCUMENTO));
  expect(visibles([partida("Adicional", "AD-1")])).toEqual(expect.arrayContaining(DEL_DOCUMENTO));
});

it("con adicionales, su documento y sus tasas van después de los montos", () => {
  const filas = [partida("Base", "C-1"), partida("Adicional", "AD-1")];
  expect(visibles(filas).slice(-5)).toEqual(["val", ...DEL_DOCUMENTO, "gg_ad"]);
  // Under "Privado" the additional profit rate also shows, and closes the list.
  expect(visibles(filas, "Privado").at(-1)).toBe("ut_ad");
});
