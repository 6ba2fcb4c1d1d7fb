/*
 * Fixes how S10 resource codes are interpreted: the resource type and unified index a code yields
 * under each scheme, and the scheme voted for by a set of samples. The first tables run the same
 * code through two schemes, so each row shows where they part. The later ones build samples with a
 * shared helper and check ambiguity, votes and chapter titles.
 */
import { expect, it } from "vitest";
import {
  detectarEsquemaCodigosS10,
  especialidadDeTitulo,
  esquemaS10Ambiguo,
  extraerIuDesdeCodigoS10,
  tipoDesdeSeccionOCodigo,
} from "./s10-codigos";

// The last row has a labour section and a " %mo" unit: the unit is checked before the section, so
// it is equipment. With 930101, the classic scheme needs a unit such as glb to say subcontract;
// the prefixed one does not.
it.each([
  ["", "470101", "hh", "Mano de obra", "Material"],
  ["", "0301010002", "und", "Material", "Equipo"],
  ["", "930101", "glb", "Subcontrato", "Subcontrato"],
  ["", "930101", "kg", "Material", "Subcontrato"],
  ["", "999999", "HM", "Equipo", "Subcontrato"],
  ["Equipos", "210101", "und", "Equipo", "Equipo"],
  ["Mano de Obra", "370101", " %mo", "Equipo", "Equipo"],
])("%s %s %s es %s, o %s con prefijo", (seccion, cod, und, clasico, prefijado) => {
  expect(tipoDesdeSeccionOCodigo(seccion, cod, und, "clasico")).toBe(clasico);
  expect(tipoDesdeSeccionOCodigo(seccion, cod, und, "prefijado")).toBe(prefijado);
});

it("sin índice en los códigos, la unidad también dice quién trabaja", () => {
  expect(tipoDesdeSeccionOCodigo("", "MO-01", "hh", "sin_indice")).toBe("Mano de obra");
});

it.each([
  ["470101", "47", "47"],
  ["0301010002", "03", "01"],
  ["0147010001", "01", "47"],
  ["99010", null, null],
  ["0100010001", "01", null],
  ["MAT-01", null, null],
])("el índice de %s es %s, o %s con prefijo", (cod, clasico, prefijado) => {
  expect(extraerIuDesdeCodigoS10(cod, null, "clasico")).toBe(clasico);
  // An empty set behaves like null: both fall back to the built-in catalogues.
  expect(extraerIuDesdeCodigoS10(cod, new Set(), "prefijado")).toBe(prefijado);
});

const muestra = (cod: string, und: string, seccion = "") => ({ cod, und, seccion });
const CEMENTO = muestra("0221010001", "bls", "Materiales");

it("los códigos que admiten dos lecturas son ambiguos hasta que hay mano de obra", () => {
  expect(esquemaS10Ambiguo([CEMENTO])).toBe(true);
  expect(esquemaS10Ambiguo([CEMENTO, muestra("0147010001", "hh")])).toBe(false);
  // With no samples, "every" would hold trivially, so this pins the check for at least one usable
  // code.
  expect(esquemaS10Ambiguo([])).toBe(false);
});

// In the last row, 20 labour lines carry index 47 and one does not: 20 - 1 = 19 is not negative,
// so the codes do state their index and the vote goes ahead. A tie, even 0 to 0, goes to
// "prefijado".
it.each([
  ["clasico", [muestra("470101", "hh"), muestra("490301", "hm"), muestra("210401", "kg")]],
  ["clasico", [muestra("370101", "%MO")]],
  ["prefijado", [CEMENTO]],
  ["prefijado", [muestra("0348010001", "hm"), muestra("210401", "kg")]],
  ["prefijado", [muestra("470101", "hh", "Subpartidas")]],
  ["prefijado", []],
  ["sin_indice", [muestra("0101010003", "hh"), muestra("0301010006", "%mo"), CEMENTO, CEMENTO]],
  ["sin_indice", [muestra("MO-01", "", "Mano de obra"), muestra("0147010001", "hh", "Subpartidas"), CEMENTO]],
  ["sin_indice", [muestra("0311010001", "hm"), muestra("0301010006", "%mo"), CEMENTO, CEMENTO]],
  ["sin_indice", [muestra("47 0101", "hh"), CEMENTO]],
  ["prefijado", [{ ...muestra("0147010001", "hh"), veces: 20 }, muestra("0101010003", "hh"), CEMENTO]],
])("vota %s (%#)", (esquema, muestras) => {
  expect(detectarEsquemaCodigosS10(muestras)).toBe(esquema);
});

it("el nombre de un capítulo dice su especialidad", () => {
  expect(especialidadDeTitulo("OBRAS PROVISIONALES")).toMatch(/^Obras provisionales/);
  expect(especialidadDeTitulo("INSTALACIONES ELÉCTRICAS")).toBe("Instalaciones eléctricas y mecánicas");
  // No pattern matches, so findIndex gives -1 and the lookup ends in null.
  expect(especialidadDeTitulo("PAVIMENTOS")).toBeNull();
});
