/*
 * Checks the cost of the labour hour from the loaded tables to the prices of the resources. Most
 * cases build a project in memory, run operations on it through operarManoObra and read the result
 * from the view or straight from the database; the formula is also tried alone with small made-up
 * rows. The order of the operations is part of what is tested: a table is loaded before its
 * components are completed, and resources are linked before prices are applied. Expected messages
 * are compared as text, so rewording one breaks its case.
 */
import { uitDeFecha } from "@marevia/shared/norma/datos-anuales";
import { fijarContextoInternacional } from "@marevia/shared/texto/internacional";
import { afterEach, describe, expect, it } from "vitest";
import type { ObraSesion } from "../../db/sesion";
import { calcular, escribir, obraDeMil, obraVacia } from "../presupuesto-de-prueba";
import { vistaManoObra } from "./mano-obra";
import { calcularManoObra } from "./mano-obra-calculo";
import { operarManoObra } from "./mano-obra-operar";
import { CATEGORIAS_2026 } from "./mano-obra-tablas";

/**
 * Permission is given by default, so the operations that ask first write at once. Pass false to
 * get the question instead.
 */
const operar = (sesion: ObraSesion, op: string, confirmado = true) =>
  operarManoObra(sesion, { op, confirmado });
/**
 * Calculates the budget again on each call, so the warnings reflect what was written just before.
 */
const ver = (sesion: ObraSesion) => vistaManoObra(sesion, calcular(sesion));

/** La tabla 2026 con sus aportes completos. */
function obra2026(proyecto = {}) {
  const sesion = obraDeMil(proyecto);
  // Loading goes first: completing throws when the project has no components.
  operar(sesion, "cargar2026");
  operar(sesion, "completarLey");
  return sesion;
}

describe("la hora-hombre", () => {
  it("es la del ejemplo de 2026, concepto por concepto", () => {
    const { calculo, comparacion2026 } = ver(obra2026());
    // For Operario, 89.30 of wage + 28.58 of BUC + 8.60 of mobility + 104.99 of components =
    // 231.47 a day; over 8 hours, 28.93.
    expect(calculo.map(({ cat, buc, dia, hh, est }) => [cat, buc, dia, hh, est])).toEqual([
      ["Operario", 28.58, 231.47, 28.93, "OK"],
      ["Oficial", 20.93, 181.29, 22.66, "OK"],
      ["Peón", 18.84, 164.14, 20.52, "OK"],
    ]);
    // In the order of the 2026 table, each amount already rounded to cents: 89.30 × 0.15 = 13.40
    // for the first and 0.60 a day for the last.
    expect(calculo[0]!.componentes.map(({ monto }) => monto)).toEqual([
      13.4, 8.93, 0.4, 19.84, 1.79, 19.24, 22.33, 13.14, 4.38, 0.77, 0.17, 0.6,
    ]);
    // The difference is per hour, not per day: the example's 231.52 / 8 = 28.94 against 28.93
    // gives -0.01.
    expect(comparacion2026.map(({ diferencia }) => diferencia)).toEqual([-0.01, 0, 0.01]);
  });

  // Without changes the day is 100 + 10 of BUC = 110. Over 10 hours that is 11. With 10 % of the
  // wage, 120 / 8 = 15; with 10 % of wage and BUC, 121 / 8 = 15.125, rounded to 15.13. In the last
  // case 110 + 20 + 13 = 143, and 143 / 8 = 17.875 gives 17.88.
  it.each([
    [{ jornal: null }, [], null, "Revisar: falta el jornal básico"],
    [{ jornada: 10 }, [], 11, "OK"],
    // La base vacía es el jornal; la de otra categoría no cuenta.
    [
      {},
      [
        { comp: "A", valor: 0.1 },
        { comp: "B", valor: 9, aplica: "Peón" },
      ],
      15,
      "OK",
    ],
    [
      {},
      [{ comp: "A", base: "% del jornal básico + BUC", valor: 0.1 }, { comp: "B" }],
      15.13,
      "Aviso: 1 componente sin valor (regístrelos con su fuente)",
    ],
    // La BAE forma parte de la remuneración sobre la que se aporta: (100 + 10 + 20) × 10 %.
    [
      {},
      [
        { comp: "BAE", valor: 0.2 },
        { comp: "EsSalud", base: "% remuneración afecta (…)", valor: 0.1 },
      ],
      17.88,
      "OK",
    ],
  ])("una categoría de 110 por día con %j y %j: %d", (campos, componentes, hh, est) => {
    // The fields of the case are spread last so that they replace the defaults, including a wage
    // set to null.
    const [costo] = calcularManoObra([{ cat: "Oficial", jornal: 100, buc: 0.1, ...campos }], componentes);
    expect([costo!.hh, costo!.est]).toEqual([hh, est]);
  });
});

describe("los avisos", () => {
  // The international context is global to the module and one case turns it on; without this reset
  // it would reach the cases that follow.
  afterEach(() => void fijarContextoInternacional());

  it("la tabla de otro año, la obra pequeña y los recursos sin categoría", () => {
    // The date falls outside 2026 so that the first warning appears.
    const sesion = obra2026({ fecha_ppto: "2025-12-15" });
    escribir(sesion, "recursos", { cod: "MO", tipo: "Mano de obra", und: "HH" });
    // The whole list is compared, so the order of the warnings counts too. The limit is 50 × 5,350
    // = 267,500.
    expect(ver(sesion).avisos).toEqual([
      "La fecha del presupuesto (15/12/2025) está fuera de la vigencia de la tabla 2026 (01/01/2026 al 31/12/2026). Use la tabla del período del presupuesto.",
      "El costo directo (S/ 1,000.00) no supera 50 UIT (S/ 267,500.00): verifique si corresponde el régimen de construcción civil.",
      "1 recurso de mano de obra sin categoría: asígnela en Recursos (columna Categoría de mano de obra) para calcular su precio.",
    ]);
  });

  it("en dólares, la tabla peruana no se compara ni se convierte", () => {
    const sesion = obra2026({ moneda: "USD", tipo_cambio: 3.75 });
    const { avisos, comparacion2026 } = ver(sesion);
    expect(comparacion2026).toEqual([]);
    expect(avisos[0]).toContain("No se convierte automáticamente");
    // The limit is in soles, so the cost is converted only for this comparison: 1,000 × 3.75 =
    // 3,750.
    expect(avisos[1]).toContain("(US$ 1,000.00, equiv. S/ 3,750.00)");
    // Same project, with only the context changed: a single warning is left.
    fijarContextoInternacional({ modoInternacional: true });
    expect(ver(sesion).avisos).toHaveLength(1);
  });
});

// A bare year with a blank before it is accepted. A year as late as 2031 and a missing date both
// give 5500.
it.each([
  ["2023-05-01", 4950],
  [" 2020", 4300],
  ["2031-01-01", 5500],
  [null, 5500],
])("la UIT de %s es %d", (fecha, uit) => expect(uitDeFecha(fecha)).toBe(uit));

describe("las tablas", () => {
  it("solo se cargan una vez, y respetan los componentes que ya hay", () => {
    const sesion = obraVacia();
    expect(() => operar(sesion, "completarLey")).toThrow("Cargue primero la tabla 2026");
    // This component has no value and is there before the table, so the load adds the categories
    // and leaves the components alone. That is why only one is completed below.
    escribir(sesion, "mo_componentes", { comp: "Overol", fuente: "Factura 12" });
    operar(sesion, "cargar2026");
    expect(() => operar(sesion, "cargarInternacional")).toThrow(
      "La obra ya tiene categorías de mano de obra.",
    );
    // Refusing permission must leave the component empty; the next call proves it by still finding
    // one to complete.
    expect(operar(sesion, "completarLey", false)).toMatchObject({ ok: false });
    expect(operar(sesion, "completarLey")).toEqual({
      ok: true,
      mensaje: "Se completaron 1 componente de mano de obra.",
    });
    // Comparing the array also fixes its length: one row, with the rate and base of the reference
    // and the user's own source.
    expect(sesion.db.listado("mo_componentes")).toMatchObject([
      { valor: 0.6, base: "Monto por día", fuente: "Factura 12" },
    ]);
    expect(operar(sesion, "completarLey")).toMatchObject({
      mensaje: "Todos los componentes de ley ya tienen valor registrado.",
    });
  });

  it("la BAE agrega lo que falta: la categoría y su bonificación", () => {
    const sesion = obra2026();
    // Registered by hand without its bonus, so three categories are new but four bonuses are
    // missing.
    escribir(sesion, "mo_categorias", { cat: "Topógrafo", jornal: 89.3 });
    // No son la BAE, aunque la nombren.
    escribir(sesion, "mo_componentes", { comp: "Vacaciones sobre la BAE", valor: 0.01, aplica: "Todas" });
    expect(operar(sesion, "cargarBae2026")).toMatchObject({
      mensaje: expect.stringMatching(/^Se agregaron 3 categoría/),
    });
    const conBae = ver(sesion).calculo.filter(({ bae }) => bae);
    // Topógrafo comes first because it was already in the project. Each bonus is a fraction of
    // 89.30: 0.09 gives 8.04 and 0.15 gives 13.40.
    expect(conBae.map(({ cat, bae }) => [cat, bae])).toEqual([
      ["Topógrafo", 8.04],
      ["Operario equipo mediano", 7.14],
      ["Operario equipo pesado", 8.93],
      ["Operario electromecánico", 13.4],
    ]);
    expect(operar(sesion, "cargarBae2026")).toMatchObject({
      mensaje: "Las categorías con BAE 2026 ya están registradas.",
    });
  });
});

describe("los recursos", () => {
  // Returns the ids in the order of the names, which the price case uses to find each resource
  // again.
  const manoDeObra = (sesion: ObraSesion, ...nombres: string[]) =>
    escribir(
      sesion,
      "recursos",
      ...nombres.map((desc, i) => ({ cod: `MO${i}`, desc, tipo: "Mano de obra", und: "hh" })),
    );
  const categorias = (sesion: ObraSesion) =>
    sesion.db.listado("recursos").flatMap(({ tipo, cat_mo }) => (tipo === "Mano de obra" ? [cat_mo] : []));

  it("toman su categoría del nombre; la especializada, solo si la obra la tiene", () => {
    const sesion = obraVacia();
    escribir(sesion, "mo_categorias", { cat: "Topógrafo", jornal: 1 });
    // Covers capitals, a missing accent and a name that fits no category. Equipment is not
    // registered here, so the operator falls back to "Operario".
    manoDeObra(sesion, "Topógrafo", "OPERADOR DE EQUIPO PESADO", "Peon", "Capataz", "Oficial");
    expect(operar(sesion, "vincular")).toMatchObject({ mensaje: "4 recursos vinculados a su categoría." });
    expect(categorias(sesion)).toEqual(["Topógrafo", "Operario", "Peón", null, "Oficial"]);
    expect(operar(sesion, "vincular")).toMatchObject({
      mensaje: expect.stringMatching(/^Ya hay 4 recursos vinculados; los demás no contienen/),
    });
    // The second "vincular" wrote nothing, so one undo takes back the four links of the first.
    sesion.deshacer();
    expect(categorias(sesion)).toEqual([null, null, null, null, null]);
  });

  it("reciben la hora calculada, con su permiso y de una vez", () => {
    const sesion = obra2026();
    const [con, sin] = manoDeObra(sesion, "Operario", "Peón");
    // Passing an id updates the existing row; this one gets an old price and a mark that applying
    // must remove.
    escribir(sesion, "recursos", { id: con!, precio: 25, sust: "Tarifa ficticia" });
    operar(sesion, "vincular");
    expect(operar(sesion, "aplicar", false)).toEqual({
      ok: false,
      confirmar:
        "Se actualiza el precio de 2 recursos de mano de obra. Cambia el presupuesto estimado. (Operario: 25.00 → 28.93 (+16 %) · Peón: — → 20.52).",
    });
    expect(operar(sesion, "aplicar")).toMatchObject({
      mensaje: "Se actualizaron 2 precios de mano de obra.",
    });
    const fuente = "Cálculo de mano de obra (tabla de la obra)";
    expect(sesion.db.obtener("recursos", con!)).toMatchObject({ precio: 28.93, sust: null, fuente });
    expect(operar(sesion, "aplicar")).toMatchObject({
      mensaje: "Los precios de mano de obra de Recursos ya coinciden con el cálculo.",
    });
    // The repeated "aplicar" made no edit, so a single undo restores both prices, one of them
    // empty.
    sesion.deshacer();
    expect([con, sin].map(id => sesion.db.obtener("recursos", id!)!.precio)).toEqual([25, null]);
  });

  it("una hora incompleta avisa antes de aplicarse", () => {
    const sesion = obraVacia();
    operar(sesion, "cargar2026");
    escribir(sesion, "recursos", { cod: "MO", cat_mo: CATEGORIAS_2026[0]!.cat });
    // The 2026 table has 12 components and only 3 come with a value, hence 9.
    expect(operar(sesion, "aplicar", false)).toMatchObject({
      confirmar: expect.stringContaining("ATENCIÓN: hay 9 componentes sin valor (Operario: — → "),
    });
  });
});
