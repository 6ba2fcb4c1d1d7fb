import type { FilaMetrado } from "@marevia/shared/metrados/metrados-planilla";
import type { OpcionesImportarPlano } from "@marevia/shared/metrados/planos";
import { describe, expect, it } from "vitest";
import { type ContextoComparacion, comparar, leerExistente, ordenesNuevas } from "./comparar";
import type { FilaPlano } from "./filas";
import { identidad } from "./identidad";
import { MARCA_ACERO, MARCA_BRUTA, nombreDistinto, nombreId, origenDe, sustento } from "./sustento";

const HUELLA = "0A1B2C";
const OTRA = "FFFFFF";
const ARCHIVO = "Planta.dxf";

const fila = (id: string, largo = 1, resto: Partial<FilaPlano> = {}): FilaPlano => ({
  ...{ clave: id, id, grupo: "muros", par: "A", elem: "Muro", sust: sustento(ARCHIVO, HUELLA, id), und: "m" },
  ...{ metodo: "Longitud", veces: null, largo, ancho: null, alto: null, cdir: null, peso: null },
  ...{ metrado: largo, exacto: largo },
  ...resto,
});
const guardada = (id: string, largo = 1, resto: Partial<FilaMetrado> = {}) =>
  leerExistente({
    ...{ id: `f-${id}`, ord: 1, par: "A", elem: "Muro", metodo: "Longitud", largo },
    sust: sustento(ARCHIVO, HUELLA, id),
    ...resto,
  });
const contexto: ContextoComparacion = {
  ...{ archivo: ARCHIVO, huella: HUELLA, revisionDe: null, revisionHuella: null, propias: true },
  grupoDe: new Map([
    ["G-111111", "muros"],
    ["1", "muros"],
    ["2", "muros"],
    ["9", "pisos"],
  ]),
  asignados: new Map([["muros", new Set(["A"])]]),
};
type Existente = ReturnType<typeof guardada>;
/** Lo que cambia, sin las listas vacías. */
const cambios = (filas: FilaPlano[], existentes: Existente[], ctx: Partial<ContextoComparacion> = {}) =>
  Object.fromEntries(
    Object.entries(comparar({ ...contexto, ...ctx }, filas, existentes))
      .filter(([, lista]) => lista.length > 0)
      .map(([nombre, lista]) => [
        nombre,
        lista.map((item: { id: string } | { n: number }) => ("id" in item ? item.id : item.n)),
      ]),
  );

describe("comparar", () => {
  it.each<[string, FilaPlano[], Existente[], object]>([
    ["lo mismo", [fila("1")], [guardada("1")], { iguales: ["1"] }],
    ["otra medida", [fila("1", 2)], [guardada("1")], { cambian: ["f-1"] }],
    ["un elemento nuevo", [fila("1"), fila("2")], [guardada("1")], { iguales: ["1"], nuevas: ["2"] }],
    [
      "uno borrado del plano",
      [fila("1")],
      [guardada("1"), guardada("7")],
      { iguales: ["1"], ausentes: ["f-7"] },
    ],
    [
      "una fila por grupo en lugar de una por elemento",
      [fila("G-111111", 2)],
      [guardada("1"), guardada("2")],
      { nuevas: ["G-111111"], reemplazadas: ["f-1", "f-2"] },
    ],
    [
      "el grupo pasó a otra partida",
      [fila("1")],
      [guardada("1", 1, { par: "B" })],
      { nuevas: ["1"], otrasPartidas: [1] },
    ],
    ["un grupo que ahora no se importa", [fila("1")], [guardada("9")], { nuevas: ["1"] }],
    [
      "un elemento que salió del plano con todo su grupo",
      [fila("1")],
      [guardada("fuera", 1, { par: "B" })],
      { nuevas: ["1"], otrasPartidas: [1] },
    ],
    [
      "una fila que se volvió de barras",
      [fila("1")],
      [guardada("1", 1, { tipo: "Fila" })],
      { cambian: ["f-1"] },
    ],
    ["una fila escrita a mano", [fila("1")], [guardada("1", 1, { sust: "Plano A-1" })], { nuevas: ["1"] }],
  ])("%s", (_, filas, existentes, esperado) => expect(cambios(filas, existentes)).toEqual(esperado));

  it("una revisión lleva las filas al archivo nuevo sin perder lo confirmado", () => {
    const vieja = (id: string, marca = "") => ({ sust: `${sustento("Planta v1.dxf", OTRA, id)}${marca}` });
    const { iguales, renombradas } = comparar(
      { ...contexto, revisionDe: "Planta v1.dxf", revisionHuella: OTRA, propias: false },
      [fila("1", 1, { bruta: true })],
      [guardada("1", 1, vieja("1", MARCA_BRUTA)), guardada("9", 1, vieja("9", MARCA_ACERO))],
    );
    expect(iguales).toHaveLength(1);
    expect(renombradas).toEqual([
      { id: "f-1", sust: sustento(ARCHIVO, HUELLA, "1") + MARCA_BRUTA },
      { id: "f-9", sust: sustento(ARCHIVO, HUELLA, "9") + MARCA_ACERO },
    ]);
  });

  it("de dos importaciones del mismo elemento queda la de este plano", () => {
    const vieja = guardada("1", 1, { id: "vieja", sust: sustento("v1.dxf", OTRA, "1") });
    const revision = { revisionDe: "v1.dxf", revisionHuella: OTRA };
    expect(cambios([fila("1")], [vieja, guardada("1")], revision)).toEqual({
      iguales: ["1"],
      reemplazadas: ["vieja"],
    });
  });
});

it("las filas nuevas van después de las de su partida", () => {
  const existentes = [
    { par: "A", ord: 1 },
    { par: "A", ord: 2 },
    { par: "B", ord: 3 },
  ];
  const nuevas = ["A", "A", "C", "C"].map(par => ({ par }));
  expect(ordenesNuevas(nuevas, existentes)).toEqual([2 + 1 / 3, 2 + 2 / 3, 4, 5]);
});

describe("el sustento", () => {
  it("se lee como se escribió; marcado o mal escrito, no", () => {
    const sust = sustento("Planta  1.dxf", HUELLA, "2F4");
    expect(sust).toBe("Planta 1.dxf [0A1B2C] #2F4");
    expect(origenDe(` ${sust} `)).toEqual({ archivo: "Planta 1.dxf", huella: HUELLA, id: "2F4" });
    for (const otro of [sust + MARCA_ACERO, sust.toLowerCase(), `${sust} b`])
      expect(origenDe(otro)).toBeNull();
  });

  it("abrevia los nombres largos y numera los repetidos", () => {
    const largo = `${"x".repeat(116)}.ifc`;
    expect(nombreId(largo)).toMatch(/^x{76}~[0-9A-F]{6}\.ifc$/);
    expect(nombreId("x".repeat(100))).toHaveLength(100);
    expect(nombreDistinto(ARCHIVO, new Set([ARCHIVO, "Planta (2).dxf"]))).toBe("Planta (3).dxf");
  });
});

describe("la identidad", () => {
  const opciones: OpcionesImportarPlano = {
    ...{ nombre: null, revisionDe: null, revisionHuella: null, incluirMismo: false, distinto: false },
    ...{ aceroConGanchos: false, reemplazarManuales: false },
  };
  const deV1 = guardada("1", 1, { sust: sustento("v1.dxf", OTRA, "1") });
  it.each<[string, Existente[], Partial<OpcionesImportarPlano>, object]>([
    ["la primera vez", [], {}, { archivo: ARCHIVO, propias: true, renombrado: false }],
    [
      "otro plano que se llama igual",
      [guardada("1")],
      { distinto: true },
      { archivo: "Planta (2).dxf", renombrado: true },
    ],
    [
      "la revisión de otro archivo",
      [deV1],
      { revisionDe: "v1.dxf" },
      { archivo: ARCHIVO, revisionDe: "v1.dxf", revisionHuella: OTRA, propias: false, renombrado: false },
    ],
    [
      "una revisión cuando este archivo ya se importó",
      [deV1, guardada("1")],
      { revisionDe: "v1.dxf" },
      { archivo: "v1.dxf", propias: false, renombrado: true },
    ],
    ["una revisión que ya no está", [], { revisionDe: "v1.dxf" }, { revisionDe: null, propias: true }],
  ])("%s", (_, existentes, pedido, esperada) =>
    expect(
      identidad({ archivo: ARCHIVO, huella: HUELLA }, existentes, { ...opciones, ...pedido }),
    ).toMatchObject(esperada),
  );
});
