import { leerTabla } from "@marevia/shared/texto/leer-tabla";
import { describe, expect, it, vi } from "vitest";
import { campoDeColumna } from "./campos";
import { lectorDeColumna } from "./celda";
import { type PedidoPegado, planPegado } from "./pegado";
import type { ColumnaGrilla, FilaGrilla } from "./tipos";

const columnas: ColumnaGrilla[] = [
  { campo: "ref", titulo: "Ref.", tipo: "codigo", entrada: true },
  { campo: "pdesc", titulo: "Descripción", tipo: "texto" },
  { campo: "cant", titulo: "Cantidad", tipo: "num", entrada: true },
  { campo: "doc", titulo: "Documento", tipo: "texto", entrada: true },
];
const [REF, DESC, CANT, DOC] = [0, 1, 2, 3];

const filas: FilaGrilla[] = [
  { id: "t1", _bloq: true, _tipo: "titulo" },
  { id: "a" },
  { id: "t2", _bloq: true, _tipo: "titulo" },
  { id: "b" },
  { id: "cerrada", _bloq: true },
  { id: "__nueva__" },
];

const pegar = (texto: string, fila: number, col: number, cambios: Partial<PedidoPegado> = {}) =>
  planPegado({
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

describe("leerTabla", () => {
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
  it("pasa por encima de los títulos sin gastar filas del texto", () => {
    expect(pegar("1\n2", 1, CANT!).filas).toEqual([
      { id: "a", cant: 1 },
      { id: "b", cant: 2 },
    ]);
  });

  // El número de un título es su nivel.
  const hoja = (...ids: string[]) =>
    ids.map(id => (id.startsWith("T") ? { id, _bloq: true, _tipo: "titulo", _nivel: +id[1]! } : { id }));
  const grupos = hoja("T1", "a", "b", "T1", "T2", "c", "d");
  it.each([
    ["con sus títulos, desde el primero", "\n1\n2\n\n\n3\n4", 0, { a: 1, b: 2, c: 3, d: 4 }],
    [
      "con sus títulos, en la primera celda que se escribe",
      "\n1\n2\n\n\n3\n4",
      1,
      { a: 1, b: 2, c: 3, d: 4 },
    ],
    ["con sus títulos, una parte", "2\n\n\n3", 2, { b: 2, c: 3 }],
    ["solo las partidas, una sin cantidad", "1\n\n3\n4", 1, { a: 1, b: null, c: 3, d: 4 }],
    ["filas vacías que no son los títulos", "1\n\n2\n\n3", 1, null],
  ])("una columna copiada %s", (_, texto, fila, esperado) => {
    const plan = pegar(texto, fila, CANT!, { filas: grupos, nuevas: null });
    expect(plan.desalineado).toBe(esperado === null);
    expect(Object.fromEntries(plan.filas.map(({ id, cant }) => [id, cant]))).toEqual(esperado ?? {});
  });

  it.each([
    ["un subpresupuesto", [{ id: "t:s:002", _bloq: true, _tipo: "titulo", _nivel: 1 }, { id: "e" }]],
    ["un capítulo más", hoja("T1", "e")],
  ])("lo copiado del contrato entra aunque lo siga un adicional, que es %s", (_, adicional) => {
    const obra = [...hoja("T1", "a", "b", "T2", "c", "d"), ...adicional];
    const plan = pegar("1\n\n3\n4", 1, CANT!, { filas: obra, nuevas: null });
    expect(plan.filas.map(({ cant }) => cant)).toEqual([1, null, 3, 4]);
  });

  it("una fila vacía que también puede ser un título se dice, y con las celdas de destino elegidas es de su partida", () => {
    const filas = hoja("T1", "a", "T1", "b", "c", "d", "e");
    const alPegar = (abajo: number) => {
      const rango = { arriba: 1, abajo, izquierda: CANT!, derecha: CANT! };
      const plan = pegar("1\n\n3\n4", 1, CANT!, { filas, rango, nuevas: null });
      return [plan.dudoso, ...plan.filas.map(({ id, cant }) => `${id} ${cant}`)];
    };
    expect(alPegar(1)).toEqual([true, "a 1", "b 3", "c 4"]);
    expect(alPegar(5)).toEqual([false, "a 1", "b null", "c 3", "d 4"]);
  });

  it("en lo copiado de una hoja con títulos, cada fila vacía es de una partida", () => {
    const plan = pegar("1\n\n3", 1, CANT!, { filas: grupos, sinTitulos: true });
    expect(plan.filas.map(({ id, cant }) => [id, cant])).toEqual([
      ["a", 1],
      ["b", null],
      ["c", 3],
    ]);
  });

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

  it.each([
    ["con coma decimal a la vista", "12,5\n42,357\n1.250", [12.5, 42.357, 1250]],
    ["sin ella", "12\n42,357\n1.250", [12, 42357, 1.25]],
  ])("una cifra de tres decimales se lee como las demás: %s", (_, texto, cifras) => {
    expect(pegar(texto, 5, CANT!).filas.map(({ cant }) => cant)).toEqual(cifras);
  });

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

  it("lo que sobra bajo la última fila son filas nuevas, con sus valores iniciales", () => {
    const plan = pegar("AV-1\nAV-2\n\nAV-3", 5, REF!);
    expect(plan.filas).toEqual(["AV-1", "AV-2", "AV-3"].map(ref => ({ estado: "Borrador", ref })));
    expect(pegar("AV-1", 5, REF!, { nuevas: null })).toMatchObject({ filas: [], omitidas: 1 });
  });

  it("en la línea de una fila ya creada actualiza esa fila", () => {
    const conCreada = [...filas.slice(0, -1), { id: "__nueva__", _idReal: "n1" }];
    expect(pegar("3", 5, CANT!, { filas: conCreada }).filas).toEqual([{ id: "n1", cant: 3 }]);
  });

  it("dice la fila, la columna y el texto de cada valor no válido", () => {
    expect(
      pegar("1\nabc", 3, CANT!, { filas: [{ id: "a" }, { id: "b" }, { id: "c" }, { id: "d" }, { id: "e" }] }),
    ).toMatchObject({
      errores: [
        expect.stringMatching(/^Fila 5, Cantidad: "abc" — Ingrese una cantidad.* Escriba un número\.$/),
      ],
    });
  });

  it("en el título de una columna calculada, lo que impide pegar es que se calcula", () => {
    expect(pegar("5", 0, CANT!)).toMatchObject({ filas: [], sinteticas: 1, omitidas: 0 });
    expect(pegar("5", 0, DESC!)).toMatchObject({ filas: [], sinteticas: 0, omitidas: 1 });
  });

  it("no toca filas cerradas", () => {
    expect(pegar("9", 4, CANT!)).toMatchObject({ filas: [], cerradas: 1, omitidas: 0 });
  });
});
