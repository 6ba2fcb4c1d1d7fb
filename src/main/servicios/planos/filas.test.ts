/*
 * Checks the path from a drawing or model to the rows of the metrado. Small DXF drawings are
 * written as code and value lists, read and grouped in metres, while IFC elements are built by
 * hand and grouped directly. The resulting groups are then turned into rows, with factors,
 * grouping and openings applied. Expected figures are literal, so a change in rounding or labels
 * shows up here.
 */
import type { MedidaPlano } from "@marevia/shared/texto/unidades";
import { describe, expect, it } from "vitest";
import { deCorrido } from "../../db/filas/en-tramos";
import { kgPorMetro, nombreDiametro } from "./acero-plano";
import { type Asignacion, filasDeAsignacion, filasDeVanos } from "./filas";
import { type GrupoPlano, gruposEnMetros, gruposIfc } from "./grupos";
import type { ElementoIfc } from "./ifc";
import { type PlanoLeido, planoDesdeDxf } from "./plano-leido";
import { cuadrado, dibujo, type EntidadEscrita, leerTextoDxf } from "./planos-de-prueba";

/**
 * The factor f converts drawing units to metres, so 0.001 stands for a drawing in millimetres.
 */
const planoDe = (entidades: EntidadEscrita[], f = 1): PlanoLeido => {
  const plano = planoDesdeDxf("Planta.dxf", leerTextoDxf(dibujo({ entidades })), null);
  return { ...plano, grupos: deCorrido(gruposEnMetros(plano.grupos, f)) };
};
/**
 * With no kgm given it stays undefined, and the weight then has to come from the diameter.
 */
const barra = (diametro: number, longitud: number, kgm?: number): ElementoIfc => ({
  ...{ id: `b${diametro}-${longitud}`, clase: "IFCREINFORCINGBAR", nombre: "B:7", tipo: "B", nivel: "" },
  ...{ marca: "", fuente: "atributos", cantidades: { diametro, longitud }, kgm },
});

describe("los grupos", () => {
  it("de un dibujo van por capa y forma de medir, en metros", () => {
    const { grupos, avisos } = planoDe(
      [
        ["LINE", 5, "A", 8, "MUROS", 11, 2000],
        ["LINE", 5, "B", 8, "MUROS", 11, 2000],
        ["TEXT"],
        ["POLYLINE", 70, 64],
        cuadrado(3000, 0, 0, 8, "MUROS"),
        ["INSERT", 8, "VANOS", 2, "PUERTA", 66, 1],
        ["ATTRIB", 2, "TIPO", 1, "P-1"],
        ["SEQEND"],
      ],
      0.001,
    );
    // Two lines of 2000 give 4 m, and a square with sides of 3000 gives 9 m² and 12 m. The
    // overlapping line is reported in the warnings but still adds to the length and the count.
    expect(grupos.map(({ titulo, sugerida, totales }) => [titulo, sugerida, totales])).toEqual([
      ["Bloque PUERTA", "cantidad", { cantidad: 1 }],
      ["Capa MUROS", "area", { area: 9, perimetro: 12, cantidad: 1 }],
      ["Capa MUROS", "longitud", { longitud: 4, cantidad: 2 }],
    ]);
    expect(grupos[0]!.elementos[0]!.etiqueta).toBe("PUERTA P-1 · capa VANOS");
    expect(avisos).toEqual([
      "No se miden: textos (1), polilíneas mallas (1).",
      expect.stringMatching(/^Se detectaron 1 entidad duplicada superpuesta .*: MUROS \(1\)\. /),
    ]);
  });

  it("de barras van por diámetro; el peso que declara el modelo manda", () => {
    // 12.7 and 12.6 mm both fall under 1/2", so their 2 m and 1 m share a group at 0.994 kg/m. The
    // third bar uses its declared weight: 10 × 0.617 = 6.17.
    const grupos = gruposIfc({ elementos: [barra(0.0127, 2), barra(0.0126, 1), barra(0.012, 10, 0.617)] });
    expect(grupos.map(({ titulo, totales }) => [titulo, totales.acero])).toEqual([
      ['Acero de refuerzo · B · Ø 1/2"', 3 * 0.994],
      ["Acero de refuerzo · B · Ø 12 mm", 6.17],
    ]);
  });

  // A short mark is shown as an Id. Long identifiers are not shown, and the label carries the type
  // part of the name instead.
  it.each([
    ["88", "Piso 1 · Muro · Id 88"],
    ["", "Piso 1 · Muro"],
    ["4E567244-877A-453F-BD-15-E8D98D599364", "Piso 1 · Muro:Soga"],
    ["ID54c74c46-0000-0bbe-3134-323233373331", "Piso 1 · Muro:Soga"],
  ])("un elemento de marca «%s» se lee «%s»", (marca, etiqueta) => {
    const muro = { ...barra(0, 0), clase: "IFCWALL", nombre: "Muro:Soga:7", tipo: "Soga", nivel: "Piso 1" };
    const [grupo] = gruposIfc({ elementos: [{ ...muro, marca }] });
    expect(grupo!.elementos[0]!.etiqueta).toBe(etiqueta);
  });

  it("dos elementos con el mismo id se distinguen", () => {
    // The second line has no handle, so its position gives it "E2", the handle the first already
    // has; the suffix keeps them apart.
    const { grupos } = planoDe([
      ["LINE", 5, "E2", 11, 1],
      ["LINE", 11, 2],
    ]);
    expect(grupos[0]!.elementos.map(({ id }) => id)).toEqual(["E2", "E2~2"]);
  });

  // Sizes near a commercial diameter take its name and weight: 12.5 mm reads as 1/2".
  it.each([
    [10, 0.617, "10 mm"],
    [6, 0.222, "6 mm"],
    [28.6, 5.06, '1 1/8"'],
    [12.5, 0.994, '1/2"'],
  ])("una barra de %s mm pesa %s kg/m y se llama %s", (mm, kgm, nombre) => {
    expect(kgPorMetro(mm / 1000)).toBe(kgm);
    expect(nombreDiametro(mm / 1000)).toBe(nombre);
  });
});

describe("las filas", () => {
  const plano = planoDe([
    ["LINE", 5, "A", 8, "EJES", 11, 10.123456],
    ["LINE", 5, "B", 8, "EJES", 11, 5],
    cuadrado(10, 0, 0, 5, "C", 8, "PISO"),
  ]);
  const grupo = (titulo: string): GrupoPlano => plano.grupos.find(g => g.titulo === titulo)!;
  const filas = (titulo: string, medida: MedidaPlano, resto: Partial<Asignacion> = {}) =>
    filasDeAsignacion(plano, grupo(titulo), { par: "01.01", medida, ...resto });

  // Length is rounded to four decimals before multiplying: 10.123456 becomes 10.1235, and × 0.15 ×
  // 2.4 × 2 gives 7.28892, stored as 7.29. A lone f2 acts as the width, and veces of 1 is stored
  // as null. Only the listed fields are compared.
  it.each<[string, MedidaPlano, Partial<Asignacion>, object]>([
    ["Capa EJES", "longitud", {}, { metodo: "Longitud", largo: 10.1235, metrado: 10.12 }],
    ["Capa EJES", "longitud", { f2: 0.15 }, { metodo: "Área", ancho: 0.15, alto: null, metrado: 1.52 }],
    [
      "Capa EJES",
      "longitud",
      { f1: 0.15, f2: 2.4, veces: 2 },
      { metodo: "Volumen", ancho: 0.15, alto: 2.4, veces: 2, metrado: 7.29 },
    ],
    ["Capa PISO", "area", { f1: 0.2, veces: 1 }, { metodo: "Directo", cdir: 20, veces: null, metrado: 20 }],
    ["Capa PISO", "perimetro", {}, { metodo: "Longitud", largo: 40 }],
    ["Capa PISO", "area", { bruta: true }, { bruta: true }],
  ])("%s por %s con %o", (titulo, medida, resto, esperada) =>
    expect(filas(titulo, medida, resto)[0]).toMatchObject(esperada),
  );

  it("una por elemento o una por grupo, con su sustento", () => {
    const sueltas = filas("Capa EJES", "longitud");
    expect(sueltas.map(({ sust }) => sust)).toEqual(
      ["A", "B"].map(id => `Planta.dxf [${plano.huella}] #${id}`),
    );
    // Grouping adds first and rounds afterwards: 10.123456 + 5 becomes 15.1235.
    expect(filas("Capa EJES", "longitud", { agrupar: true })).toMatchObject([
      { id: expect.stringMatching(/^G-[0-9A-F]{6}$/), elem: "Capa EJES (2 elementos)", largo: 15.1235 },
    ]);
  });

  it("los vanos restan su área sin los factores del muro", () => {
    const asignacion: Asignacion = { par: "01.01", medida: "longitud", f1: 2.4, veces: 2, agrupar: true };
    // The opening measures 10 × 10 = 100 and is doubled by veces; f1 = 2.4 plays no part,
    // otherwise the result would be -480.
    expect(filasDeVanos(plano, grupo("Capa PISO"), asignacion)).toMatchObject([
      { elem: "Vano: Capa PISO (1 vano)", oper: "Resta", cdir: 100, metrado: -200, exacto: -200 },
    ]);
  });

  it("barras de distinto peso en una sola fila pesan lo que suman", () => {
    // 10 × 0.6 + 30 × 0.8 = 30 kg over 40 m, so the single row uses 0.75 kg/m.
    const grupos = gruposIfc({ elementos: [barra(0.012, 10, 0.6), barra(0.012, 30, 0.8)] });
    const [fila] = filasDeAsignacion({ ...plano, grupos }, grupos[0]!, {
      ...{ par: "01.01", medida: "acero", agrupar: true },
    });
    expect(fila).toMatchObject({ metodo: "Acero", largo: 40, metrado: 30 });
  });
});
