/*
 * Checks what applying an S10 reading does to a work: its rows, its direct cost, its project data
 * and its undo history. The readings come either from a generated multi-sheet book or from a small
 * hand-written sheet, and both go through the real interpreter before being applied. Tests start
 * from their own empty session, apply one or two readings in order, and then look at the stored
 * rows or at a fresh calculation over them. Two independent figures are often compared: the total
 * the reading computed for itself and the one the engine gets from what was stored.
 */
import { describe, expect, it } from "vitest";
import { deCorrido } from "../../db/filas/en-tramos";
import type { ObraSesion } from "../../db/sesion";
import { type CeldaDePrueba, hojaDePrueba } from "../libro-de-prueba";
import { calcular, escribir, obraVacia } from "../presupuesto-de-prueba";
import { aplicarS10EnSesion } from "./importar-s10";
import { libroS10 } from "./s10-de-prueba";
import { interpretarLibroS10, type LecturaS10 } from "./s10-hojas";

/**
 * The seed also goes into the file name, so it reappears in the undo label: seed 1 gives "Libro
 * 1.xlsx".
 */
const lectura = (partidas: number, semilla: number): LecturaS10 =>
  deCorrido(
    interpretarLibroS10(
      Object.entries(libroS10({ partidas, semilla, subpartidas: 3 })).map(([nombre, filas]) =>
        hojaDePrueba(nombre, filas),
      ),
      `/x/Libro ${semilla}.xlsx`,
    ),
  );
/** Partidas a un precio directo, sin análisis. */
const sinAnalisis = (...precios: number[]): LecturaS10 =>
  deCorrido(
    interpretarLibroS10(
      [
        hojaDePrueba("Presupuesto", [
          ["Ítem", "Descripción", "Und.", "Metrado", "Precio", "Parcial"],
          ["01", "ESTRUCTURAS"],
          ...precios.map((pu, i) => [`01.0${i + 1}`, `PARTIDA ${i}`, "m3", 1, pu]),
        ]),
      ],
      "/x/Directo.xlsx",
    ),
  );

/**
 * Recalculates from the stored rows at each call, so it can be used before and after an undo.
 * `observadas` counts the rows whose state is not "OK"; a lost analysis or a broken code would
 * show up there even if the total happened to match.
 */
function presupuesto(sesion: ObraSesion) {
  const { presupuesto, partidas } = calcular(sesion);
  return { cd: presupuesto.estimado.cd, observadas: partidas.filter(({ est }) => est !== "OK").length };
}
/**
 * The expected cost comes from the reading itself, not from the engine, which is what makes
 * comparing it with `presupuesto` meaningful.
 */
const cdDe = ({ previa }: LecturaS10): number => previa.totalesCalculados.cd;

it("reemplaza el presupuesto de la obra en un paso que se deshace", async () => {
  const sesion = obraVacia();
  // This first budget, 100 + 200 = 300 with quantities of 1, is what the undo further down has to
  // bring back.
  await aplicarS10EnSesion(sesion, sinAnalisis(100, 200));
  const leido = lectura(30, 1);
  const { mensaje } = await aplicarS10EnSesion(sesion, leido);
  expect(presupuesto(sesion)).toEqual({ cd: cdDe(leido), observadas: 0 });
  expect(mensaje).toMatch(
    /^Presupuesto S10 importado: 30 partidas, 1 títulos, \d+ recursos y \d+ líneas de APU \(CD S\/ [\d,]+\.\d\d\)\. Puede deshacer con Ctrl\+Z\.$/,
  );
  // The index base is not in the book: it is derived from the date. 2024-03-15 falls before
  // 2026-01-01 and the budget is being replaced, so `base_io` becomes "1992".
  expect(sesion.db.obtener("proyecto", "proyecto")).toMatchObject({
    ...{ nombre: "COLEGIO DE PRUEBA", codigo: "0102003", gg: 0.1, ut: 0.08, igv: 0.18 },
    ...{ base_io: "1992", fecha_ppto: "2024-03-15" },
  });
  // Deleting the old rows, writing the new ones and changing the project form one edit, so a
  // single undo restores the 300.
  expect(sesion.deshacer()).toBe("Importar presupuesto S10 (Libro 1.xlsx)");
  expect(presupuesto(sesion)).toEqual({ cd: 300, observadas: 0 });
});

describe("agregar a un presupuesto", () => {
  // The second case repeats the price 200 in both books, and the third repeats every code. Neither
  // may merge or drop a cost: the direct-price pair must give 300 + 212 = 512.
  it.each<[string, LecturaS10, LecturaS10]>([
    ["dos con análisis", lectura(50, 1), lectura(45, 2)],
    ["dos a precio directo", sinAnalisis(100, 200), sinAnalisis(7, 200, 5)],
    ["el mismo dos veces", lectura(20, 3), lectura(20, 3)],
  ])("%s: se suman los costos directos", async (_, primero, segundo) => {
    const sesion = obraVacia();
    await aplicarS10EnSesion(sesion, primero);
    await aplicarS10EnSesion(sesion, segundo, { reemplazar: false });
    expect(presupuesto(sesion)).toEqual({
      cd: expect.closeTo(cdDe(primero) + cdDe(segundo), 2),
      observadas: 0,
    });
  });

  it("lo que quedó de partidas eliminadas no se suma a las que toman su código", async () => {
    const sesion = obraVacia();
    const leida = lectura(20, 3);
    await aplicarS10EnSesion(sesion, leida);
    sesion.borrarFilas(
      "partidas",
      sesion.db.listado("partidas").map(({ id }) => id),
    );
    // Deleting the partidas can leave their analysis lines behind. The import removes the lines
    // whose `par` matches an incoming code before writing its own; otherwise old and new lines
    // would add up under the same code.
    await aplicarS10EnSesion(sesion, leida, { reemplazar: false });
    expect(presupuesto(sesion)).toEqual({ cd: expect.closeTo(cdDe(leida), 2), observadas: 0 });
  });

  it("sus capítulos siguen a los de la obra y sus filas van al final", async () => {
    const sesion = obraVacia();
    await aplicarS10EnSesion(sesion, sinAnalisis(100));
    await aplicarS10EnSesion(sesion, sinAnalisis(7), { reemplazar: false });
    // The added book also starts at chapter 01, so it is renumbered to 02, and the generated code
    // follows the item: P-01.01 becomes P-02.01. Titles keep a null code.
    expect(sesion.db.listado("partidas").map(({ item, cod }) => [item, cod])).toEqual([
      ["01", null],
      ["01.01", "P-01.01"],
      ["02", null],
      ["02.01", "P-02.01"],
    ]);
  });

  // Only the first word of the book's subpresupuesto is looked up. No word, or a code the work
  // lacks such as 007, falls back to 001, while 002 is found and used.
  it.each([
    ["", true, "001"],
    ["", false, "001"],
    ["007 SANITARIAS", true, "001"],
    ["002 ARQUITECTURA", false, "002"],
  ])("el libro «%s» (reemplazar: %s) entra en el subpresupuesto %s", async (suyo, reemplazar, subp) => {
    const sesion = obraVacia();
    // Written ahead of 001 so that simply taking the first row of the list would fail: an
    // "Adicional" must not receive the imported budget.
    const adicional = { cod: "009", tipo: "Adicional", doc: "AD-01" };
    escribir(sesion, "subpresupuestos", adicional, { cod: "001" }, { cod: "002" });
    const libro = sinAnalisis(7);
    libro.previa.encabezado.subpresupuesto = suyo;
    await aplicarS10EnSesion(sesion, libro, { reemplazar });
    expect(sesion.db.listado("partidas").map(fila => fila.subp)).toEqual([subp, subp]);
  });

  // The last column lists the subpresupuestos the work must end up with. An empty list means none
  // is created and the second book continues as chapter 02, either because `aparte` is false or
  // because both books name the same one.
  it.each([
    ["", "002 ARQUITECTURA", true, ["001 Presupuesto", "002 ARQUITECTURA"]],
    ["001 ESTRUCTURAS", "002 ARQUITECTURA", true, ["001 ESTRUCTURAS", "002 ARQUITECTURA"]],
    ["002 ARQUITECTURA", "001 ESTRUCTURAS", true, ["002 ARQUITECTURA", "001 ESTRUCTURAS"]],
    ["001 ESTRUCTURAS", "002 ARQUITECTURA", false, []],
    ["001 ESTRUCTURAS", "001 ESTRUCTURAS", true, []],
  ])("al libro «%s» se suma «%s» (aparte: %s)", async (uno, otro, aparte, subps) => {
    const sesion = obraVacia();
    const libroDe = (precio: number, subpresupuesto: string) => {
      const libro = sinAnalisis(precio);
      libro.previa.encabezado.subpresupuesto = subpresupuesto;
      return libro;
    };
    await aplicarS10EnSesion(sesion, libroDe(100, uno));
    await aplicarS10EnSesion(sesion, libroDe(7, otro), { reemplazar: false, aparte });
    const partidas = () => sesion.db.listado("partidas");
    // Built once after the second import, whereas `partidas` is a function because the rows are
    // read again after the undo. The map keeps insertion order, so comparing its values also
    // checks the order of the list.
    const nombres = new Map(
      sesion.db.listado("subpresupuestos").map(({ cod, desc }) => [cod, `${cod} ${desc}`]),
    );
    const [primero = null, segundo = null] = subps;
    expect([...nombres.values()]).toEqual(subps);
    // Kept apart, both books retain their 01 numbering, told apart by `subp`; joined, the second
    // is renumbered. A null `subp` stays null instead of being looked up.
    expect(partidas().map(({ subp, item }) => [subp && nombres.get(subp), item])).toEqual([
      [primero, "01"],
      [primero, "01.01"],
      ...(segundo
        ? [
            [segundo, "01"],
            [segundo, "01.01"],
          ]
        : [
            [null, "02"],
            [null, "02.01"],
          ]),
    ]);
    expect(presupuesto(sesion)).toEqual({ cd: 107, observadas: 0 });
    sesion.deshacer();
    // The first book's rows received their `subp` during the second import, so undoing that import
    // must also return them to null, not just remove the added rows.
    expect(partidas().map(({ subp }) => subp)).toEqual([null, null]);
    expect(sesion.db.contar("subpresupuestos")).toBe(0);
  });

  it("una partida a precio directo no toma el recurso de otra que cuesta lo mismo", async () => {
    const sesion = obraVacia();
    // Same code, unit and price as the resource the book generates; only the description differs.
    // That is enough to make it another resource, so the new one takes the suffix -2 and the
    // existing row stays untouched.
    escribir(sesion, "recursos", {
      cod: "S10-P0101",
      desc: "EXCAVACIÓN",
      tipo: "Subcontrato",
      und: "m3",
      precio: 7,
    });
    await aplicarS10EnSesion(sesion, sinAnalisis(7), { reemplazar: false });
    expect(sesion.db.listado("recursos").map(({ cod, desc }) => [cod, desc])).toEqual([
      ["S10-P0101", "EXCAVACIÓN"],
      ["S10-P0101-2", "PARTIDA 0"],
    ]);
  });
});

it("no toca los datos que la obra ya tiene, ni una obra con contrato", async () => {
  const sesion = obraVacia();
  sesion.guardarFilas("proyecto", [{ id: "proyecto", nombre: "Puente", cliente: "Región", base_io: "2025" }]);
  // Only `codigo` was empty, so only it is filled in. Although the book is dated 2024, adding does
  // not switch the base: that happens when replacing.
  await aplicarS10EnSesion(sesion, lectura(5, 1), { reemplazar: false });
  expect(sesion.db.obtener("proyecto", "proyecto")).toMatchObject({
    ...{ nombre: "Puente", cliente: "Región", codigo: "0102003", base_io: "2025" },
  });
  // Un libro sin el nombre de la obra no le pone el del archivo.
  await aplicarS10EnSesion(sesion, sinAnalisis(7));
  expect(sesion.db.obtener("proyecto", "proyecto")).toMatchObject({ nombre: "Puente" });
  // The contract check comes before any step is built, so the call rejects without editing the
  // work.
  escribir(sesion, "contrato", { cod: "P-01.01" });
  await expect(aplicarS10EnSesion(sesion, lectura(5, 1))).rejects.toThrow("ya tiene un contrato aprobado");
});

describe("las tasas del pie", () => {
  // `sinAnalisis` brings no footer rates, so the 5 % is placed by hand in the project patch.
  const conGastos = { ...sinAnalisis(100), proyectoPatch: { ...sinAnalisis(100).proyectoPatch, gg: 0.05 } };
  const tasasTras = async (lectura: LecturaS10, antes: object, opciones = {}) => {
    const sesion = obraVacia();
    sesion.guardarFilas("proyecto", [{ id: "proyecto", ...antes }]);
    await aplicarS10EnSesion(sesion, lectura, { reemplazar: false, ...opciones });
    const { gg, ut, igv, gg_modo } = sesion.db.obtener("proyecto", "proyecto")!;
    return { gg, ut, igv, gg_modo };
  };

  it("las que no trae no cambian las de la obra", async () => {
    const suyas = { gg: 0.12, ut: 0.07, igv: 0, gg_modo: null };
    // The 0 in `igv` matters: a rate set to zero is a value, not a gap, and must not be replaced
    // by the usual 0.18. The usual rates apply only where both book and work are silent, as in the
    // next line.
    expect(await tasasTras(sinAnalisis(100), suyas)).toEqual(suyas);
    expect(await tasasTras(sinAnalisis(100), {})).toMatchObject({ gg: 0, ut: 0, igv: 0.18 });
  });

  it("con gastos generales detallados, la del libro solo vale si se elige", async () => {
    const detallados = { gg: null, gg_modo: "Desagregado" };
    // With a detailed breakdown `gg` is not written at all, so it stays null and the mode is kept.
    // Choosing the book's rate changes both together, since a percentage has no effect while the
    // mode is still "Desagregado".
    expect(await tasasTras(conGastos, detallados)).toMatchObject(detallados);
    expect(await tasasTras(conGastos, detallados, { gastosDelLibro: true })).toMatchObject({
      ...{ gg: 0.05, gg_modo: "Porcentaje" },
    });
  });
});

/** Como los codifica el catálogo de hoy: sus cifras ya no son el índice. */
const DE_HOY: Readonly<Record<string, string>> = { 47: "010101", 21: "021301", 49: "031101", 37: "030101" };

it("el índice que los códigos no dicen se pone a mano, y volver a importar lo conserva", async () => {
  // Swaps the two leading digits of a six-digit code for a six-digit prefix: "470007" becomes
  // "0101010007". Each leading pair present in the book needs its entry in `DE_HOY`.
  const celda = (valor: CeldaDePrueba) =>
    typeof valor === "string" && /^\d{6}$/.test(valor) ? DE_HOY[valor.slice(0, 2)] + valor.slice(2) : valor;
  const libro = Object.entries(libroS10({ partidas: 12 })).map(([nombre, filas]) =>
    hojaDePrueba(
      nombre,
      filas.map(fila => fila.map(celda)),
    ),
  );
  const leido = deCorrido(interpretarLibroS10(libro, "/x/De hoy.xlsx"));
  // 13 resources, 4 with an index, hence the 9 the warning asks for.
  expect(leido.previa).toMatchObject({ esquemaAmbiguo: false, conteo: { recursos: 13, recursosConIu: 4 } });
  expect(leido.previa.avisos.join()).toContain("Falta el de 9 insumos");

  const sesion = obraVacia();
  const indices = () =>
    Object.fromEntries(sesion.db.listado<string>("recursos").map(({ desc, iu }) => [desc, iu]));
  await aplicarS10EnSesion(sesion, leido);
  expect(indices()).toMatchObject({
    PEON: "47",
    "HERRAMIENTAS MANUALES": "37",
    CEMENTO: null,
    RODILLO: null,
  });
  const cemento = sesion.db.listado<string>("recursos").find(({ desc }) => desc === "CEMENTO")!;
  sesion.guardarFilas("recursos", [{ id: cemento.id, iu: "21" }]);
  // Replacing deletes the resource rows, including the one just edited. The index survives because
  // it is collected from the stored rows beforehand and matched by description and unit; ARENA,
  // never set, stays null.
  await aplicarS10EnSesion(sesion, leido);
  expect(indices()).toMatchObject({ CEMENTO: "21", ARENA: null });
});

it("lleva los índices de los recursos a la base de la obra", async () => {
  const sesion = obraVacia();
  const leido = sinAnalisis(7);
  // One index per outcome: 23 is not in the 2025 list and is regrouped into 21, 47 is there as it
  // stands, and 99 has no equivalent and ends as null.
  leido.recursos = ["23", "47", "99"].map((iu, i) => ({
    ...leido.recursos[0]!,
    ord: i + 1,
    cod: `R${i}`,
    iu,
  }));
  // The analysis lines would still name the resource code that was just replaced.
  leido.apu = [];
  await aplicarS10EnSesion(sesion, leido);
  expect(sesion.db.listado("recursos").map(({ iu }) => iu)).toEqual(["21", "47", null]);
});
