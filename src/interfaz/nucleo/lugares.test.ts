/*
 * Runs sample system messages through the two readers of place names and compares the screens they
 * find. The first table pins the main screen with its parameters, the second the list of screens
 * in order and without repeats. The expectations rest on the real catalogue and sheet map, so a
 * renamed label there can break them.
 */
import { expect, it } from "vitest";
import { lugarEn, lugaresEn } from "./lugares";

// The «Reajuste» row splits at «→ Reajuste» and keeps the first piece, so its expected text ends
// in a space.
it.each([
  [
    "Antes de aprobar el presupuesto como contrato, registre en Proyecto el régimen del contrato.",
    "proyecto",
    { campo: "regimen" },
  ],
  ["Sin ese dato no se calcula (Proyecto → Plazo).", "proyecto", { seccion: "Plazo" }],
  [
    "«Penalidad por mora» solo se cambia con su documento. Use «Cambios contractuales…» en Proyecto.",
    "proyecto",
    { campo: "pen_modo", cambios: true },
  ],
  [
    "Período 3: falta el índice → Reajuste; falta el del adicional AD-01 → Reajuste",
    "reajuste",
    { dicho: "Período 3: falta el índice " },
  ],
  [
    "Registre las partidas del adicional en Partidas y APU con el subpresupuesto 002 (con su APU)",
    "partidas",
    { subp: "002" },
  ],
  [
    "Último período: registre en Recepción los planos post construcción.",
    "recepcion",
    { bloque: "Planos post construcción" },
  ],
  ["Registre la resolución en Documentos de modificación.", "modificaciones", {}],
  [
    "Registre sus gastos en la pantalla Gastos generales, selector «Presupuesto» → «004 · Adicional AD-03»",
    "gastos",
    { presupuesto: "004" },
  ],
  ["Cuente primero los gastos en Gastos generales y en Proyecto.", "gastos", {}],
  ["El contrato ya está aprobado: sus tasas no cambian.", undefined, undefined],
])("%s", (texto, pantalla, params) => {
  const lugar = lugarEn(texto);
  // A text that names no screen gives null, which optional chaining turns into the two undefined
  // of the last row.
  expect([lugar?.pantalla, lugar?.params]).toEqual([pantalla, params]);
});

// «Proyecto →» is the first form tried, so proyecto leads although the text names it last; the
// others follow in reading order. «Contrato» after that arrow belongs to the same match and adds
// no screen.
it.each([
  [
    "Antes de aprobar: registre el documento en Documentos de modificación; registre sus partidas en Partidas y APU con su APU; falta el plazo (Proyecto → Contrato).",
    ["proyecto", "modificaciones", "partidas"],
  ],
  ["Falta en Contrato su código. Regístrelo en Contrato.", ["contrato"]],
  ["El contrato ya está aprobado: sus tasas no cambian.", []],
])("todos los lugares de «%s»", (texto, pantallas) => {
  expect(lugaresEn(texto).map(({ pantalla }) => pantalla)).toEqual(pantallas);
});
