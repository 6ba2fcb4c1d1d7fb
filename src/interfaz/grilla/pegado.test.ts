/*
 * Covers the path of a paste: leerTabla splits the text into cells, repartosPosibles proposes
 * which row each line falls on, and planPegado turns one proposal into row changes, with errors
 * and counts of what was left out. The main difficulty is a blank line, which may stand for a
 * heading or for a row without a value. When the text does not settle it, the result is marked as
 * not certain.
 */
import { leerTabla } from "@marevia/shared/texto/leer-tabla";
import { describe, expect, it, vi } from "vitest";
import { campoDeColumna } from "./campos";
import { lectorDeColumna } from "./celda";
import { type PedidoPegado, planPegado, repartosPosibles } from "./pegado";
import type { ColumnaGrilla, FilaGrilla } from "./tipos";

const columnas: ColumnaGrilla[] = [
  { campo: "ref", titulo: "Ref.", tipo: "codigo", entrada: true },
  { campo: "pdesc", titulo: "Descripción", tipo: "texto" },
  { campo: "cant", titulo: "Cantidad", tipo: "num", entrada: true },
  { campo: "doc", titulo: "Documento", tipo: "texto", entrada: true },
];
const [REF, DESC, CANT, DOC] = [0, 1, 2, 3];

/**
 * Tests refer to these rows by index: headings at 0 and 2, writable rows at 1 and 3, a locked row
 * that is no heading at 4, and the new-row line at 5.
 */
const filas: FilaGrilla[] = [
  { id: "t1", _bloq: true, _tipo: "titulo" },
  { id: "a" },
  { id: "t2", _bloq: true, _tipo: "titulo" },
  { id: "b" },
  { id: "cerrada", _bloq: true },
  { id: "__nueva__" },
];

/**
 * Builds a request with a single selected cell, where rows may be added; cambios overrides any
 * part. Setting nuevas to null forbids new rows.
 */
const pedido = (
  texto: string,
  fila: number,
  col: number,
  cambios: Partial<PedidoPegado> = {},
): PedidoPegado => ({
  celdas: leerTabla(texto),
  rango: { arriba: fila, abajo: fila, izquierda: col, derecha: col },
  filas,
  columnas,
  nuevas: { estado: "Borrador" },
  copiadas: null,
  sinTitulos: false,
  lector: columna => lectorDeColumna(campoDeColumna("avances", columna), undefined, ""),
  titulo: ({ titulo }) => titulo,
  ...cambios,
});
/**
 * Demands a certain reading, so ambiguous pastes have to call repartosPosibles themselves.
 */
function pegar(...args: Parameters<typeof pedido>) {
  const suyo = pedido(...args);
  const { repartos, seguro } = repartosPosibles(suyo);
  expect(seguro).toBe(true);
  return planPegado(suyo, repartos[0]!);
}

describe("leerTabla", () => {
  // A final line break adds no row, but a line of empty cells is kept. Quotes wrap a cell when the
  // closing one ends it, and a doubled quote inside counts as one; in "obra" nueva more text
  // follows, so they stay as written.
  it.each([
    [
      "filas de Excel, con la última vacía",
      "a\tb\r\nc\td\r\n",
      [
        ["a", "b"],
        ["c", "d"],
      ],
    ],
    ["celda con saltos de línea", 'x\t"uno\n""dos"""\ty', [["x", 'uno\n"dos"', "y"]]],
    ["pulgadas y comillas sueltas", '2" x 4"\t"obra" nueva', [['2" x 4"', '"obra" nueva']]],
    [
      "celdas vacías en medio",
      "a\t\tb\n\t\t",
      [
        ["a", "", "b"],
        ["", "", ""],
      ],
    ],
  ])("%s", (_, texto, celdas) => expect(leerTabla(texto)).toEqual(celdas));
});

describe("planPegado", () => {
  // Starting at row 1, the second value passes over the heading at 2 and reaches b at 3.
  it("pasa por encima de los títulos sin gastar filas del texto", () => {
    expect(pegar("1\n2", 1, CANT!).filas).toEqual([
      { id: "a", cant: 1 },
      { id: "b", cant: 2 },
    ]);
  });

  // One letter per row: T is a locked heading, any other letter is a row with that id.
  const hoja = (ids: string) =>
    Array.from(ids, (id, i) => (id === "T" ? { id: `t${i}`, _bloq: true, _tipo: "titulo" } : { id }));
  // Expected strings join row id and quantity; ¿d? comes before an uncertain reading and names the
  // row where its last value would fall. In TaTbcde, the blank line can be the heading, giving a1
  // b3 c4, or row b, giving a1 c3 d4. In TaTbc neither reading has room for the last value, so
  // none is offered.
  it.each([
    ["con sus títulos, desde el primero", "TabTTcd", "\n1\n2\n\n\n3\n4", 0, ["a1 b2 c3 d4"]],
    [
      "con sus títulos, en la primera celda que se escribe",
      "TabTTcd",
      "\n1\n2\n\n\n3\n4",
      1,
      ["a1 b2 c3 d4"],
    ],
    ["con sus títulos, hasta la última sin valor", "TabTcTd", "1\n\n\n3\n\n ", 1, ["a1 c3"]],
    ["solo de las partidas, una sin valor", "TabTTcd", "1\n\n3\n4", 1, ["¿d?", "a1 c3 d4"]],
    [
      "que puede ser de unas filas o de otras",
      "TaTbcde",
      "1\n\n3\n4",
      1,
      ["¿c?", "a1 b3 c4", "¿d?", "a1 c3 d4"],
    ],
    ["con más filas que las que quedan", "TaTbc", "1\n\n2\n\n3", 1, []],
  ])("una columna copiada %s", (_, ids, texto, fila, esperado) => {
    const suyo = pedido(texto, fila, CANT!, { filas: hoja(ids), nuevas: null });
    const { repartos, ultima, seguro } = repartosPosibles(suyo);
    const leidos = repartos.flatMap(reparto => {
      // A blank line that falls on a row plans a null, left out here to keep the expected text
      // short.
      const filas = planPegado(suyo, reparto).filas.filter(({ cant }) => cant !== null);
      const caen = filas.map(({ id, cant }) => `${id}${cant}`).join(" ");
      return seguro ? caen : [`¿${suyo.filas[reparto[ultima]!]!.id}?`, caen];
    });
    expect(leidos).toEqual(esperado);
  });

  // The same text that is ambiguous above becomes certain here, and the blank line empties b
  // instead of skipping it.
  it.each([
    [
      "con las celdas de destino elegidas",
      { rango: { arriba: 1, abajo: 5, izquierda: CANT!, derecha: CANT! } },
    ],
    ["en lo copiado de una hoja con títulos", { sinTitulos: true }],
  ])("%s, una fila vacía es de una partida", (_, cambios) => {
    const plan = pegar("1\n\n3\n4", 1, CANT!, { filas: hoja("TaTbcde"), nuevas: null, ...cambios });
    expect(plan.filas.map(({ id, cant }) => `${id} ${cant}`)).toEqual(["a 1", "b null", "c 3", "d 4"]);
  });

  // The range includes the heading at row 2, which gets nothing. Each column reads the text in its
  // own type: 7 as a quantity, "7" as text.
  it("un solo valor llena todo el rango", () => {
    const rango = { arriba: 1, abajo: 3, izquierda: CANT!, derecha: DOC! };
    const plan = pegar("7", 1, CANT!, { rango });
    expect(plan.filas).toEqual([
      { id: "a", cant: 7, doc: "7" },
      { id: "b", cant: 7, doc: "7" },
    ]);
  });

  it("salta las columnas calculadas si a la derecha caben los valores", () => {
    expect(pegar("5\tPlanilla", 1, DESC!).filas).toEqual([{ id: "a", cant: 5, doc: "Planilla" }]);
  });

  // The separator is decided for the column as a whole. 12,5 can only be a decimal comma, so 1.250
  // becomes 1250; without that clue 42,357 is read as thousands and 1.250 as 1.25.
  it.each([
    ["con coma decimal a la vista", "12,5\n42,357\n1.250", [12.5, 42.357, 1250]],
    ["sin ella", "12\n42,357\n1.250", [12, 42357, 1.25]],
  ])("una cifra de tres decimales se lee como las demás: %s", (_, texto, cifras) => {
    expect(pegar(texto, 5, CANT!).filas.map(({ cant }) => cant)).toEqual(cifras);
  });

  // The description stays over its calculated column and counts as omitted. If it were shifted to
  // the right, it would land in cant.
  it("lo copiado de estas mismas columnas vuelve a su lugar", () => {
    const plan = pegar("AV-1\tExcavación\t5", 1, REF!, { copiadas: [] });
    expect(plan).toMatchObject({ filas: [{ id: "a", ref: "AV-1", cant: 5 }], omitidas: 1 });
  });

  it("prepara la lista de códigos una vez por columna, no por celda", () => {
    const lector = vi.fn((columna: ColumnaGrilla) =>
      lectorDeColumna(campoDeColumna("avances", columna), undefined, ""),
    );
    pegar("AV-1\nAV-2\nAV-3", 5, REF!, { lector });
    expect(lector).toHaveBeenCalledTimes(1);
  });

  // Row 5 is the new-row line, so every value makes a row, and the blank line makes none. Where
  // rows cannot be added, the value is counted as omitted.
  it("lo que sobra bajo la última fila son filas nuevas, con sus valores iniciales", () => {
    const plan = pegar("AV-1\nAV-2\n\nAV-3", 5, REF!);
    expect(plan.filas).toEqual(["AV-1", "AV-2", "AV-3"].map(ref => ({ estado: "Borrador", ref })));
    expect(pegar("AV-1", 5, REF!, { nuevas: null })).toMatchObject({ filas: [], omitidas: 1 });
  });

  // _idReal is the id to save under; the line's own id is just its place in the grid.
  it("en la línea de una fila ya creada actualiza esa fila", () => {
    const conCreada = [...filas.slice(0, -1), { id: "__nueva__", _idReal: "n1" }];
    expect(pegar("3", 5, CANT!, { filas: conCreada }).filas).toEqual([{ id: "n1", cant: 3 }]);
  });

  // Row numbers in messages count from 1, so the second value, at index 4, is reported as Fila 5.
  it("dice la fila, la columna y el texto de cada valor no válido", () => {
    expect(
      pegar("1\nabc", 3, CANT!, { filas: [{ id: "a" }, { id: "b" }, { id: "c" }, { id: "d" }, { id: "e" }] }),
    ).toMatchObject({
      errores: [
        expect.stringMatching(/^Fila 5, Cantidad: "abc" — Ingrese una cantidad.* Escriba un número\.$/),
      ],
    });
  });

  // Both cells are on a heading; the calculated column is checked first, so that paste counts
  // under omitidas and not under sinteticas.
  it("en el título de una columna calculada, lo que impide pegar es que se calcula", () => {
    expect(pegar("5", 0, CANT!)).toMatchObject({ filas: [], sinteticas: 1, omitidas: 0 });
    expect(pegar("5", 0, DESC!)).toMatchObject({ filas: [], sinteticas: 0, omitidas: 1 });
  });

  it("no toca filas cerradas", () => {
    expect(pegar("9", 4, CANT!)).toMatchObject({ filas: [], cerradas: 1, omitidas: 0 });
  });
});
