/*
 * Runs the whole import against real in-memory works: leer takes text or a file and returns a
 * token with the proposed columns, revisar counts what would happen, and aplicar writes it.
 * Results are checked through recalculated quantities, stored rows and messages, so the expected
 * numbers can be worked out by hand from the sample data. Each test starts from a new work held in
 * obra, and the helpers look that variable up when called, so replacing it redirects them. The SQL
 * engine and a temporary folder are shared by all tests. The token matters: a later read makes the
 * earlier one unusable, while applying does not use it up.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, describe, expect, it } from "vitest";
import { cargarSql } from "../../db/filas/sqlite";
import type { ObraSesion } from "../../db/sesion";
import { calcular, obraVacia } from "../presupuesto-de-prueba";
import { aplicar, leer, revisar } from "./importar-metrados";

const SQL = await cargarSql();
const carpeta = mkdtempSync(join(tmpdir(), "metrados-"));
afterAll(() => rmSync(carpeta, { recursive: true, force: true }));

let obra: ObraSesion;
beforeEach(() => {
  obra = obraVacia();
  // Each row has a role: MUR is described exactly as in the pasted sheet, CAN only resembles one
  // of its partidas, and PIS has a direct quantity of 12. There are five rows and no metrados,
  // which is the state expected after undoing.
  obra.guardarFilas("partidas", [
    { tipo: "Título", item: "01", desc: "Muros y tabiques" },
    { tipo: "Partida", item: "01.01", cod: "MUR", desc: "Muro de ladrillo de soga", und: "m2" },
    { tipo: "Partida", item: "01.02", cod: "CAN", desc: "Muro de ladrillo de canto", und: "m2" },
    { tipo: "Título", item: "02", desc: "Pisos" },
    { tipo: "Partida", item: "02.01", cod: "PIS", desc: "Piso de cemento pulido", und: "m2", metd: 12 },
  ]);
});

/**
 * Calculated results are matched by id, so the code is first translated into one. The value can
 * also be "#N/A" instead of a number.
 */
const metrado = (cod: string) => {
  const { id } = obra.db.listado("partidas").find(partida => partida.cod === cod)!;
  return calcular(obra).partidas.find(partida => partida.id === id)!.met;
};

/**
 * Semicolons separate the cells and commas mark decimals. Decisions name a partida by its row
 * counted from 1, header included: 05.01 is p3, 05.02 is p7 and 06.01 is p10. The last row has no
 * quantity and is not among the four counted.
 */
const PLANILLA = `ITEM;DESCRIPCIÓN;UND;N° VECES;LARGO;ANCHO;ALTO;PARCIAL
05;MUROS Y TABIQUES
05.01;Muro de ladrillo de soga;m2
;Primer piso
;Eje 1;;1;9;;2,4;21,60
;Puerta;;-2;0,9;;2,1;-3,78
05.02;Muro de ladrillo de cabeza;m2
;Eje 2;;1;5;;2;10
06;CIELORRASOS
06.01;Cielorraso con mezcla;m2
;Aulas;;4;8;6;;192
;Sin medidas`;

/**
 * Plays a user who accepts the proposed header and columns, so it needs a text whose header is
 * detected. The throw also narrows the type to a planilla.
 */
async function leerTextoDePrueba(texto: string) {
  const leida = await leer(obra, SQL, { texto });
  if (leida.tipo !== "planilla") throw new Error("Se esperaba una planilla.");
  const { token, hoja, encabezado } = leida;
  return { token, hoja, filaEncabezado: encabezado!.fila, mapeo: encabezado!.mapeo };
}

describe("una planilla", () => {
  it("cada cantidad entra en su partida, y un solo deshacer quita todo", async () => {
    const pedido = await leerTextoDePrueba(PLANILLA);
    // The ladrillo de soga exists, cabeza resembles canto, and the cielorraso is new. The four
    // rows are Eje 1, Puerta, Eje 2 and Aulas, with Puerta as the deduction because its count is
    // -2.
    expect(revisar(obra, pedido)).toMatchObject({
      resumen: { partidas: 3, existen: 1, posibles: 1, nuevas: 1, filas: 4, descuentos: 1, errores: 0 },
    });
    // A destination that is only possible must be confirmed; until then aplicar rejects.
    await expect(aplicar(obra, pedido)).rejects.toThrow(
      "Confirme el destino de «Muro de ladrillo de cabeza»: se parece a la partida CAN",
    );
    const antes = obra.historial.tamano;
    expect((await aplicar(obra, { ...pedido, decisiones: { p7: "nueva" } })).mensaje).toBe(
      "Importado de Rango pegado: 3 partidas (2 nuevas, sin APU) y 4 filas. Ctrl+Z deshace la importación.",
    );
    // MUR is 1 × 9 × 2.4 = 21.60 minus 2 × 0.9 × 2.1 = 3.78, so 17.82. The others are 1 × 5 × 2 =
    // 10 and 4 × 8 × 6 = 192.
    expect(["MUR", "P0001", "P0002"].map(metrado)).toEqual([17.82, 10, 192]);
    // The pasted title 05 joins the existing 01 despite its capitals, so its new partida becomes
    // 01.03. Title 06 has no counterpart and is numbered 03, after the last one.
    expect(obra.db.listado("partidas").map(({ item, desc }) => `${item} ${desc}`)).toEqual([
      "01 Muros y tabiques",
      "01.01 Muro de ladrillo de soga",
      "01.02 Muro de ladrillo de canto",
      "01.03 Muro de ladrillo de cabeza",
      "02 Pisos",
      "02.01 Piso de cemento pulido",
      "03 CIELORRASOS",
      "03.01 Cielorraso con mezcla",
    ]);
    // Titles, partidas and rows together add a single history entry, so one undo removes them all.
    expect(obra.historial.tamano).toBe(antes + 1);
    obra.deshacer();
    expect([obra.db.contar("partidas"), obra.db.contar("metrados")]).toEqual([5, 0]);
  });

  it("en una partida con metrado directo se agrega a él o lo reemplaza", async () => {
    // The written partial, 9, deliberately differs from 4 × 2 = 8, so the result shows which of
    // the two was used.
    const pedido = await leerTextoDePrueba(
      "Descripción\tUnd\tLargo\tAncho\tParcial\nPISO DE CEMENTO PULIDO\tm2\nAulas\t\t4\t2\t9",
    );
    // The text has no item column, so item and description are both read from column 0.
    const conItem = { ...pedido, mapeo: { ...pedido.mapeo, item: 0 } };
    const decisiones = { p2: "usar:PIS" };
    await expect(aplicar(obra, { ...conItem, decisiones })).rejects.toThrow(
      "La partida PIS ya tiene metrado.",
    );
    await aplicar(obra, { ...conItem, decisiones, existentes: "agregar" });
    // The earlier 12 plus the measured 4 × 2 = 8. The written 9 is not used unless noCuadran asks
    // for it.
    expect(metrado("PIS")).toBe(20);
    // To add rows without losing the direct quantity, it becomes a row of its own ahead of the
    // imported group.
    expect(obra.db.listado("metrados").map(({ tipo, elem }) => `${tipo} ${elem}`)).toEqual([
      "Fila Metrado directo",
      "Grupo Importado: Rango pegado",
      "Fila Aulas",
    ]);
    // Now the written partial counts, and replacing leaves a single row: neither the earlier rows
    // nor a group heading remain.
    await aplicar(obra, { ...conItem, decisiones, existentes: "reemplazar", noCuadran: "parcial" });
    expect([metrado("PIS"), obra.db.contar("metrados")]).toEqual([9, 1]);
  });

  it("una fila sin medidas ni parcial deja la partida por revisar", async () => {
    // The -0 falls under Veces and there is no length. The result must be "#N/A", not a quantity
    // of zero.
    const pedido = await leerTextoDePrueba(
      "Item\tDescripción\tUnd\tVeces\tLargo\n01\tZócalo\tm\n\tAula\t\t-0\n",
    );
    await aplicar(obra, { ...pedido, decisiones: { p2: "nueva" } });
    expect(metrado("P0001")).toBe("#N/A");
  });

  it("dice qué falta para importar", async () => {
    const pedido = await leerTextoDePrueba(PLANILLA);
    const decidir = (decisiones: object) => aplicar(obra, { ...pedido, decisiones });
    // Leaves out all three partidas. The cases below override only p3, so each error comes from
    // that one decision.
    const omitir = { p3: "omitir", p7: "omitir", p10: "omitir" };
    await expect(decidir(omitir)).rejects.toThrow("No hay filas para importar");
    await expect(decidir({ ...omitir, p3: "usar:X" })).rejects.toThrow("La partida X no existe en la obra.");
    await expect(decidir({ ...omitir, p3: "otra" })).rejects.toThrow("Decisión de importación no válida.");
    // ZOC is measured in metres, while the rows of p3 have a length and a height, so the two forms
    // clash.
    obra.guardarFilas("partidas", [{ tipo: "Partida", item: "02.02", cod: "ZOC", desc: "Zócalo", und: "m" }]);
    await expect(decidir({ ...omitir, p3: "usar:ZOC" })).rejects.toThrow(
      "sus filas son en m2 (dos medidas) y la partida ZOC de esta obra usa la planilla en metros (largo)",
    );
    // revisar throws synchronously, so it is wrapped in a function, unlike the rejections of
    // aplicar.
    expect(() => revisar(obra, { ...pedido, mapeo: { item: 0 } })).toThrow("Indique qué columna");
    // Reading again, even the same text, replaces the pending source, and the first token stops
    // working.
    await leerTextoDePrueba(PLANILLA);
    expect(() => revisar(obra, pedido)).toThrow("Vuelva a elegir el archivo que quiere importar.");
  });
});

describe("archivos", () => {
  const escribir = (nombre: string, bytes: Uint8Array | string) => {
    const ruta = join(carpeta, nombre);
    writeFileSync(ruta, bytes);
    return leer(obra, SQL, { ruta });
  };

  it("un CSV se lee en la codificación en que se guardó", async () => {
    // The accented letters have different bytes in each encoding, so a wrong guess would spoil the
    // heading and desc would not be found in column 0.
    const texto = "Descripción;Und;Parcial\nPiñón;und;3";
    for (const [nombre, bytes] of [
      ["utf8.csv", Buffer.from(`\uFEFF${texto}`)],
      ["ansi.csv", Buffer.from(texto, "latin1")],
      ["utf16.txt", Buffer.from(`\uFEFF${texto}`, "utf16le")],
    ] as const)
      expect(await escribir(nombre, bytes)).toMatchObject({
        hoja: nombre,
        encabezado: { mapeo: { desc: 0 } },
      });
  });

  it.each([
    ["viejo.xls", "En Excel: Archivo → Guardar como"],
    ["foto.png", "Elija un libro de Excel"],
    ["otra.vantrel", "no es una obra de Marevia"],
  ])("%s se rechaza con su motivo", async (nombre, motivo) => {
    // The bytes are a valid database without the expected tables. The first two names are rejected
    // by extension alone; only otra.vantrel gets as far as the table check.
    const base = SQL.crear();
    base.guion("CREATE TABLE x (id)");
    await expect(escribir(nombre, base.exportar())).rejects.toThrow(motivo);
  });

  it("de otra obra, un vínculo sigue a su partida o deja su cantidad", async () => {
    const otra = obraVacia();
    otra.guardarFilas("partidas", [
      { tipo: "Título", item: "07", desc: "Cubiertas" },
      { tipo: "Partida", item: "07.01", cod: "A", desc: "Cobertura", und: "m2" },
      { tipo: "Partida", item: "07.02", cod: "B", desc: "Impermeabilización", und: "m2" },
      { tipo: "Partida", item: "07.03", cod: "C", desc: "Correas", und: "m2", metd: 7 },
    ]);
    // A is 5 × 2 = 10. B adds half of A, 5, and the direct 7 of C, which makes 12. C has no rows
    // of its own, so it is not offered for import.
    otra.guardarFilas("metrados", [
      { par: "A", tipo: "Fila", largo: 5, ancho: 2 },
      { par: "B", tipo: "Vínculo", vinc: "A", elem: "Igual", factor: 0.5 },
      { par: "B", tipo: "Vínculo", vinc: "C", elem: "Correas" },
    ]);
    const leida = await escribir("Otra.vantrel", otra.db.exportar());
    expect(leida).toMatchObject({
      tipo: "obra",
      partidas: [
        { clave: "A", met: 10 },
        { clave: "B", met: 12 },
      ],
    });
    const { token } = leida;
    await aplicar(obra, { token });
    // The link to A now points to its new code, P0001. C was not imported, so that link becomes a
    // direct quantity of 7.
    expect(obra.db.listado("metrados").map(({ vinc, cdir }) => [vinc, cdir])).toEqual([
      [null, null],
      ["P0001", null],
      [null, 7],
    ]);
    expect(metrado("P0002")).toBe(12);
    // The same token works again after being applied. B on its own still has to reach 12.
    await aplicar(obra, { token, partidas: ["B"], decisiones: { B: "nueva" } });
    expect(metrado("P0003")).toBe(12);
  });

  it("de otra obra, las barras traen su tabla de acero sin cambiar la de las que ya hay", async () => {
    const otra = obraVacia();
    const acero = { "1/2": { kgm: 1, gancho: 0.25 }, "3/8": { kgm: 0.6 } };
    otra.guardarFilas("proyecto", [{ id: "proyecto", met_acero: JSON.stringify(acero) }]);
    otra.guardarFilas("partidas", [{ tipo: "Partida", item: "01", cod: "ACE", desc: "Acero", und: "kg" }]);
    const barra = { tipo: "Barra", largo: 9 };
    // The 1/2 bar weighs (9 + 2 × 0.25) × 1 = 9.5 with the table of the source work.
    otra.guardarFilas("metrados", [
      { par: "ACE", diam: "1/2", ng: 2, ...barra },
      { par: "ACE", diam: "3/8", ...barra },
    ]);
    obra.guardarFilas("partidas", [{ tipo: "Partida", item: "03", cod: "MIO", desc: "Malla", und: "kg" }]);
    // This bar makes 3/8 a diameter already in use here, so its weight must not change with the
    // import.
    obra.guardarFilas("metrados", [{ par: "MIO", diam: "3/8", ...barra }]);
    const { token } = await escribir("Acero.vantrel", otra.db.exportar());
    const { mensaje } = await aplicar(obra, { token, decisiones: { ACE: "nueva" } });
    // Both 3/8 bars give 9 × 0.56 = 5.04 with the table of this work; the 0.6 of the source would
    // have given 5.4.
    expect([metrado("P0001"), metrado("MIO")]).toEqual([9.5 + 5.04, 5.04]);
    expect(mensaje).toContain('El acero Ø 3/8" se mide con la tabla de esta obra');
  });

  it("de otra obra, cada una va a la de su título y su subpresupuesto", async () => {
    const TITULOS = ["Zapatas", "Columnas"];
    // Codes follow the position in the list, so the same subpresupuesto gets a different code when
    // the order changes.
    const armar = (subps: readonly string[]) => {
      const sesion = obraVacia();
      sesion.guardarFilas(
        "subpresupuestos",
        subps.map((desc, i) => ({ cod: `00${i + 1}`, desc })),
      );
      // Descriptions and units are the same in all four partidas, and item numbers repeat in each
      // subpresupuesto, so none of these can identify a destination alone.
      const filas = subps.flatMap((_, s) =>
        TITULOS.flatMap((desc, t) => [
          { subp: `00${s + 1}`, item: `0${t + 1}`, tipo: "Título", desc },
          ...[{ subp: `00${s + 1}`, item: `0${t + 1}.01`, tipo: "Partida", cod: `${subps[s]} ${desc}` }].map(
            fila => ({ ...fila, desc: "Encofrado y desencofrado", und: "m2" }),
          ),
        ]),
      );
      sesion.guardarFilas("partidas", filas);
      return sesion;
    };
    const otra = armar(["A", "B"]);
    const codigos = ["A Zapatas", "A Columnas", "B Zapatas", "B Columnas"];
    // Each quantity doubles the one before, so any swap between partidas shows up in the result.
    otra.guardarFilas(
      "metrados",
      codigos.map((par, i) => ({ par, tipo: "Fila", cdir: 10 * 2 ** i })),
    );
    // With the order reversed, A is 001 in the source and 002 here. Matching by code alone would
    // send its quantities to B; the description, unique in this work, leads to the right one.
    obra = armar(["B", "A"]);
    const { token } = await escribir("Modelo.vantrel", otra.db.exportar());
    await aplicar(obra, { token });
    expect(codigos.map(metrado)).toEqual([10, 20, 40, 80]);
  });
});
