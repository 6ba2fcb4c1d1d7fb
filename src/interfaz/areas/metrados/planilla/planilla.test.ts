/*
 * Checks the rules of the sheet as plain functions, with no screen or server. The first block
 * feeds partial row changes through the step that prepares a save, against one fixed set of stored
 * rows, and compares what comes out or the reason for refusing. The remaining cases take rows with
 * computed fields, those starting with an underscore, and check the texts shown for them, which
 * diameter columns appear, which cells can be edited and how a deletion is announced. The tests
 * share no mutable state, so their order does not matter.
 */
import type { FormaPlanilla } from "@marevia/shared/metrados/metrados-planilla";
import { describe, expect, it } from "vitest";
import { celdaEditable } from "../../../grilla/celda";
import type { FilaParcial } from "../../../grilla/tipos";
import { columnasPlanilla, diametrosConColumna } from "./columnas";
import { textoContextoFila, textoFormulaFila } from "./filas";
import { filasPorGuardar } from "./guardar";
import { textoBorrado } from "./metrados";

describe("guardar", () => {
  // One stored row per situation: a group, a row with a direct quantity, one whose quantity
  // carries a sust note, and two without tipo that differ in metodo. Under the default form "lin"
  // the Longitud one reads the same and the Volumen one does not.
  const FILAS = [
    { id: "g", tipo: "Grupo", elem: "Primer piso" },
    { id: "directa", tipo: "Fila", grupo: "g", cdir: 25 },
    { id: "pasada", tipo: "Fila", cdir: 9, sust: "Antes en Partidas y APU" },
    { id: "antigua", metodo: "Longitud", largo: 3 },
    { id: "otroMetodo", metodo: "Volumen", largo: 3 },
  ];
  // The label matters, not just the changes: the tests for titles and groups pass "Pegar", while
  // single edits go with the default.
  const guardar = (cambios: FilaParcial[], etiqueta = "Editar Metrados", forma: FormaPlanilla = "lin") =>
    filasPorGuardar(cambios, etiqueta, { forma, filas: FILAS, seccionesAnteriores: false });

  it("un pegado con títulos y negativos se vuelve grupos y descuentos", () => {
    const nueva = { grupo: "g" };
    // All three arrive in group g. The middle one has a name and no measures, which is what marks
    // it as a title among measured rows.
    const pegadas = [
      { id: "a", ...nueva, elem: "Eje A", largo: 2, cdir: 2 },
      { id: "b", ...nueva, elem: "Segundo piso" },
      { id: "c", ...nueva, elem: "Eje B", veces: -3, largo: 1.2 },
    ];
    // Three effects at once: a has a length, so its direct quantity 2 is cleared; b becomes a
    // group and leaves g; c moves under b, and its -3 turns into 3 with oper "Resta".
    expect(guardar(pegadas, "Pegar")).toEqual([
      { id: "a", tipo: "Fila", grupo: "g", elem: "Eje A", largo: 2, cdir: null },
      { id: "b", tipo: "Grupo", grupo: null, diam: null, elem: "Segundo piso" },
      { id: "c", tipo: "Fila", grupo: "b", elem: "Eje B", veces: 3, largo: 1.2, oper: "Resta" },
    ]);
    // The same title pasted alone stays a row in g, since there are no measured rows for it to
    // head.
    const sola = guardar([{ id: "b", ...nueva, elem: "Segundo piso" }], "Pegar");
    expect(sola).toMatchObject([{ tipo: "Fila", grupo: "g" }]);
  });

  it("un título pegado sobre una fila ya escrita no conserva su cantidad, y reúne a las de abajo", () => {
    const sinMedidas = { veces: null, largo: null };
    // directa already exists with cdir 25, so turning it into a title has to clear that quantity
    // explicitly. The rows below are one stored and one new, and both must end up under it.
    const pegadas = [
      { id: "directa", elem: "Primer piso", ...sinMedidas },
      { id: "antigua", elem: "Eje A", veces: 2, largo: 5 },
      { id: "a", grupo: "g", elem: "Eje B", largo: 4 },
    ];
    expect(guardar(pegadas, "Pegar")).toEqual([
      {
        id: "directa",
        elem: "Primer piso",
        ...sinMedidas,
        tipo: "Grupo",
        grupo: null,
        cdir: null,
        diam: null,
      },
      { ...pegadas[1], tipo: "Fila", grupo: "directa" },
      { ...pegadas[2], tipo: "Fila", grupo: "directa" },
    ]);
    // Un texto sin tabuladores no trae ni las celdas vacías.
    const corto = [{ id: "directa", elem: "Primer piso" }, pegadas[1]!];
    // Here the measure keys are absent rather than null, and the title must still be recognised
    // and lose its quantity.
    expect(guardar(corto, "Pegar")).toMatchObject([{ tipo: "Grupo", cdir: null }, { grupo: "directa" }]);
    const soloNombres = [
      { id: "directa", elem: "Eje C" },
      { id: "antigua", elem: "Eje D" },
    ];
    // With names only and no measures anywhere, nothing can be told apart as a title, so the
    // changes come back untouched.
    expect(guardar(soloNombres, "Pegar")).toEqual(soloNombres);
  });

  // Each case gives a title, one change and the extra fields the save must add. An empty object
  // means the change passes through exactly as written. "reciente" is not among the stored rows,
  // so it stands for a row the view has not delivered yet.
  it.each([
    ["las medidas reemplazan a la cantidad directa", { id: "directa", largo: 4 }, { cdir: null }],
    [
      "el metrado directo que se mide deja de decir de dónde venía",
      { id: "pasada", largo: 4 },
      { cdir: null, sust: null },
    ],
    ["una fila anterior que se lee igual pasa a ser una fila", { id: "antigua", largo: 5 }, { tipo: "Fila" }],
    ["la que se lee distinto queda como está", { id: "otroMetodo", largo: 5 }, {}],
    ["la que aún no llega con la vista no cambia de grupo", { id: "reciente", largo: 5 }, {}],
    ["el diámetro se guarda por su clave", { id: "directa", diam: "ø 1/2”" }, { diam: "1/2" }],
  ])("%s", (_, cambio, ademas) => {
    expect(guardar([cambio])).toEqual([{ ...cambio, ...ademas }]);
  });

  it.each([
    [{ id: "g", veces: -3 }, "El N° de veces de un grupo no puede ser negativo."],
    [{ id: "directa", diam: "16 mm" }, "Diámetro no reconocido: 16 mm."],
  ])("no guarda %j", (cambio, motivo) => {
    // A valid change travels first in the same batch, and the result must still carry the reason:
    // one bad row is not skipped in favour of the good ones.
    expect(guardar([{ id: "antigua", largo: 1 }, cambio])).toContain(motivo);
  });
});

// Pairs a row with its remark. A multiplier of 1 is left out, so that group has no text, and a
// link mentions its factor only when it has one: 12.5 reads "(12.50)" with or without "× 0.5".
it.each([
  [{ tipo: "Fila", _error: "falta el largo" }, "Revisar: falta el largo"],
  [{ tipo: "Grupo", _mult: 2, sector: "Piso 1" }, "× 2 · Piso 1"],
  [{ tipo: "Grupo", _mult: 1 }, ""],
  [{ tipo: "Vínculo", vinc: "P0003", _vinculado: 12.5 }, "= P0003 (12.50)"],
  [{ tipo: "Vínculo", vinc: "P0003", factor: 0.5, _vinculado: 12.5 }, "= P0003 × 0.5 (12.50)"],
  [{ tipo: "Fila", _directa: true }, "Cantidad directa sin sustento"],
  [{ metodo: "Acero" }, "Acero de una versión anterior"],
  [{ _legado: "Volumen" }, "Método Volumen (anterior)"],
  [{ tipo: "Fila", oper: "Resta" }, "Descuento"],
])("observación de %j", (fila, texto) => {
  expect(textoFormulaFila(fila).texto).toBe(texto);
});

it("el pie dice de dónde sale la cantidad de la fila", () => {
  // The bar has no veces, and the text must read it as 1 element: 1 × 20 pieces × 2.10 m = 42.00
  // m.
  const barra = {
    id: "b",
    tipo: "Barra",
    elem: "Estribos",
    diam: "3/8",
    np: 20,
    _longPieza: 2.1,
    _longitud: 42,
  };
  expect(textoContextoFila(barra, "acero", "kg")).toBe(
    'Estribos — Ø 3/8" · 1 elem. × 20 piezas × 2.10 m = 42.00 m',
  );
  // The partial of 24 already includes the multiplier, so the text says "incluye × 4" and must not
  // multiply again to 96.
  const fila = { id: "f", tipo: "Fila", elem: "Eje A", _parcial: 24, _mult: 4 };
  expect(textoContextoFila(fila, "area", "m2")).toBe("Eje A — Parcial 24.00 m2 (incluye × 4)");
});

it("cada diámetro usado tiene su columna, y «otro» va delante", () => {
  const filas = ["3/4", "1/2", "otro"].map(_diam => ({ _diam }));
  // With true only the used diameters appear, ordered by size and not by arrival: 3/4 comes in
  // first and goes out last. With false, unused ones such as 6mm and 5/8 are there too. An empty
  // sheet still gets four columns even with true.
  expect(diametrosConColumna(filas, true)).toEqual(["otro", "1/2", "3/4"]);
  expect(diametrosConColumna(filas, false)).toEqual(["otro", "6mm", "3/8", "1/2", "5/8", "3/4"]);
  expect(diametrosConColumna([], true)).toHaveLength(4);
});

it("una fila recién creada se sigue escribiendo antes de que la vista diga qué es", () => {
  const largo = columnasPlanilla("acero").find(({ campo }) => campo === "largo")!;
  // A row with only an id has no tipo yet. It must count as editable, or typing would be cut off
  // until the view arrives; a known group is refused.
  expect(largo.editableEn!({ id: "nueva" })).toBe(true);
  expect(largo.editableEn!({ id: "g", tipo: "Grupo", _tipo: "grupo" })).toBe(false);
});

it.each<[FormaPlanilla, string, string]>([
  ["vol", "Fila", "elem veces largo ancho alto sust"],
  ["acero", "Barra", "elem _rotuloDiam veces np largo sust"],
])("en %s, Tab para en las mismas celdas se escriba despacio o de corrido", (forma, tipo, paradas) => {
  const columnas = columnasPlanilla(forma, { sectores: ["Norte"], otro: true });
  // The stops are the entry columns whose cell is editable for that row, in column order, which is
  // the path Tab follows.
  const enQuePara = (fila: object) =>
    columnas.filter(c => c.entrada && celdaEditable(c, { id: "__nueva__", ...fila })).map(c => c.campo);
  // The three moments of one row: being typed, created with its real id, and delivered by the view
  // with its type. If the stops differed between them, Tab would land elsewhere depending on
  // typing speed.
  const escrita = { elem: "Zapata", largo: 2 };
  const creada = { ...escrita, _idReal: "f" };
  const llegada = { ...creada, tipo, diam: "1/2", _tipo: "fila" };
  for (const fila of [escrita, creada, llegada]) expect(enQuePara(fila).join(" ")).toBe(paradas);
  // Sin medidas, el parcial se escribe.
  expect(enQuePara({ elem: "Según plano" })).toContain("_parcial");
});

it("antes de borrar un grupo dice cuántas filas se lleva", () => {
  const filas = ["a", "b", "c"].map(id => ({ id, grupo: "g" }));
  const grupo = { id: "g", tipo: "Grupo" };
  // The group counts as the 1 selected row and its 3 children are announced apart, because they
  // were not selected. A single row with no children gets the singular wording instead.
  expect(textoBorrado([grupo], [grupo, ...filas])).toBe(
    "¿Eliminar 1 fila? Se eliminan también las 3 filas de su grupo. Ctrl+Z deshace.",
  );
  expect(textoBorrado([filas[0]!], filas)).toBe("¿Eliminar la fila seleccionada? Ctrl+Z deshace.");
});
