/*
 * Checks completing, linking and comparing indices against an ObraSesion and an in-memory library
 * of published values. One context serves the whole run, while each test gets a new obra and an
 * empty library, so no test relies on what another stored. A test publishes values and edits rows,
 * calls the service, then reads both the returned counts and the stored tables. The engine result
 * is computed again on each call, because the periods come from the project row as it stands.
 */
import { rmSync } from "node:fs";
import { compute } from "@marevia/engine/compute";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { concederPermiso } from "../../db/edicion/permisos";
import { ObraSesion } from "../../db/sesion";
import { armarInput } from "../entrada";
import { completarIndices, type OpcionesCompletar } from "./indices";
import { codigoEnBase, mesDelIndice, rotuloMes } from "./indices-codigos";
import { enlazarBaseIu } from "./indices-enlace";
import { controlesIndicesDistintos } from "./indices-escritos";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
let obra: ObraSesion;
let publicados: Map<string, { valor: number; tipo: string }>;

/**
 * Reads the publicados variable at call time, so the new Map that beforeEach assigns takes effect.
 * Keys are base/area/code/month, and a missing key gives null, which the services treat as not
 * published.
 */
const biblioteca = {
  valorIu: (area: string | number, cod: string, mes: string, base = "1992") =>
    publicados.get(`${base}/${area}/${cod}/${mes}`) ?? null,
};
const publicar = (clave: string, valor: number, tipo = "Definitivo") =>
  publicados.set(clave, { valor, tipo });
/**
 * The fixed date makes December and January started periods and leaves February unstarted. Options
 * are spread last, so an explicit hoy of undefined also overrides it.
 */
const completar = (opciones: OpcionesCompletar = {}) =>
  completarIndices(obra, compute(armarInput(obra), { hoy: "2026-01-20" }), biblioteca, {
    hoy: "2026-01-20",
    ...opciones,
  });
const indices = () => obra.db.listar("reajuste_indice").map(f => [f.per, f.num, f.valor, f.valor2]);
const tipos = () => obra.db.listar("reajuste_tipo").map(f => [f.per, f.tipo, f.a_cuenta]);

// The void drops the assigned context, so the hook resolves to nothing; vitest takes a function
// returned from beforeAll as a teardown.
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));
// Sixty days from 10 December 2025 touch three months, so there are three periods: December on the
// 1992 base with area 1, and January and February on the 2025 base with area 2.
beforeEach(() => {
  publicados = new Map();
  obra = ObraSesion.nueva(ctx);
  const areas = { area_iu: "1", area_iu25: "2" };
  obra.guardarFilas("proyecto", [
    { base_io: "1992", version_calculo: "1", inicio: "2025-12-10", plazo_orig: 60, plazo: 60, ...areas },
  ]);
  obra.guardarFilas("reajuste_monomio", [{ num: 1, elem: "Mano de obra", iu: "47", coef: 1 }]);
});

it("el mes, su rótulo y el código de un índice", () => {
  // The same start date gives its own month with false and the following month with true, here
  // crossing the year end; an empty date gives null.
  expect([
    mesDelIndice("2025-12-10", false),
    mesDelIndice("2025-12-10", true),
    mesDelIndice("", true),
  ]).toEqual(["202512", "202601", null]);
  expect(rotuloMes("202609")).toBe("Set-26");
  // Code 23 becomes 21 in base 2025 unless the monomio carries its own iu25, which wins.
  expect([codigoEnBase({ iu: "23" }, "2025"), codigoEnBase({ iu: "23", iu25: "80" }, "2025")]).toEqual([
    "21",
    "80",
  ]);
});

describe("completar los índices", () => {
  it("cada período toma el de su mes, base y área; lo que falta se dice", () => {
    publicar("1992/1/47/202512", 767.67);
    expect(completar()).toMatchObject({
      ...{ completados: 1, aCuenta: 0, posiblesACuenta: 0 },
      faltantes: [
        { num: 1, per: 2, iu: "47", mes: expect.any(String) },
        { num: 1, per: 3, iu: "47" },
      ],
    });
    // Periods 2 and 3 get no type row, since no published index was used in them.
    expect([indices(), tipos()]).toEqual([[[1, 1, 767.67, null]], [[1, "Definitivo", null]]]);
    // Indices and types are two tables and so two steps to undo. Array elements are evaluated in
    // order, so both reads happen after the second undo.
    expect([obra.deshacer(), obra.deshacer(), indices(), tipos()]).toEqual([
      "Completar índices",
      "Completar índices",
      [],
      [],
    ]);
  });

  it("a cuenta vale el último de la misma base, hasta que se publica el del mes", () => {
    publicar("1992/1/47/202510", 750);
    // Without the option, October's 750 is only counted as possible and nothing is stored.
    expect(completar()).toMatchObject({ completados: 0, posiblesACuenta: 1 });
    expect(indices()).toEqual([]);
    // En enero de 2026 ya no hay un mes anterior de su base.
    expect(completar({ aCuenta: true })).toMatchObject({ completados: 1, aCuenta: 1, posiblesACuenta: 0 });
    expect([indices(), tipos()]).toEqual([[[1, 1, 750, null]], [[1, "Provisional", "Oct-25"]]]);
    publicar("1992/1/47/202512", 767.67, "Provisional");
    // A provisional publication normally does not replace a registered value, but this one was on
    // account, so 750 becomes 767.67 and the Oct-25 label is cleared.
    expect(completar()).toMatchObject({ completados: 0, actualizados: 1 });
    expect([indices(), tipos()]).toEqual([[[1, 1, 767.67, null]], [[1, "Provisional", null]]]);
    publicar("1992/1/47/202512", 767.67);
    // The definitive value equals the stored one, so no index is updated; only the type moves from
    // Provisional to Definitivo.
    expect(completar().actualizados).toBe(0);
    expect(tipos()).toEqual([[1, "Definitivo", null]]);
  });

  it("sin publicar, vale el que la obra ya tiene en otra fórmula, y la Revisión los compara", () => {
    obra.guardarFilas("reajuste_monomio", [
      { num: 1, formula: "AD-01", elem: "Jornales", iu: "47", coef: 1 },
    ]);
    obra.guardarFilas("reajuste_indice", [{ num: 1, per: 1, valor: 104.5 }]);
    // The contract's 104.5 is copied to AD-01, which has the same code in the same period. It
    // counts as completed, but no type row is written because nothing was published.
    expect(completar()).toMatchObject({ completados: 1, posiblesACuenta: 0 });
    const [, delAdicional] = obra.db.listar("reajuste_indice");
    expect(delAdicional).toMatchObject({ num: 1, per: 1, formula: "AD-01", valor: 104.5 });
    expect(tipos()).toEqual([]);

    const distintos = () => controlesIndicesDistintos(obra, compute(armarInput(obra), { hoy: "2026-01-20" }));
    expect(distintos()).toEqual([]);
    // Moving one copy to 105.4 creates the difference; the contract's 104.50 remains the reference
    // because it is listed first.
    obra.guardarFilas("reajuste_indice", [{ id: delAdicional!.id, valor: 105.4 }]);
    expect(distintos().map(({ comprobacion }) => comprobacion)).toEqual([
      "Período 1: el IU 47 de Dic-25 es 105.40 en la fórmula del adicional AD-01 y 104.50 en la fórmula del contrato. El índice de un mes es uno solo",
    ]);
  });

  it.each([
    ["F2", "F2"],
    ["AD-01", "Adicional AD-01"],
  ])("lo que falta en %s lleva su título", (formula, titulo) => {
    obra.guardarFilas("reajuste_monomio", [{ num: 1, formula, elem: "Cemento", iu: "21", coef: 1 }]);
    // The search goes by code 21 because the contract's monomio, with code 47, is missing too.
    expect(completar().faltantes.find(({ iu }) => iu === "21")).toMatchObject({ formula: titulo });
  });

  // Without a date no period counts as started, so November's 760 is neither used nor offered,
  // even with aCuenta on.
  it("un período sin empezar no toma nada a cuenta", () => {
    publicar("1992/1/47/202511", 760);
    expect(completar({ aCuenta: true, hoy: undefined })).toMatchObject({
      completados: 0,
      posiblesACuenta: 0,
    });
  });

  // There is no type row here, and an empty type is treated like a definitive one: only
  // Provisional lets a publication replace 700.
  it("un valor registrado como definitivo no se cambia", () => {
    obra.guardarFilas("reajuste_indice", [{ num: 1, per: 1, valor: 700 }]);
    publicar("1992/1/47/202512", 767.67);
    expect(completar()).toMatchObject({ completados: 0, actualizados: 0 });
    expect(indices()).toEqual([[1, 1, 700, null]]);
  });

  it("en la versión 2 el índice es del mes siguiente, ya en la base nueva", () => {
    obra.guardarFilas("proyecto", [{ version_calculo: "2" }]);
    // December's period now looks for January 2026, so the key switches to base 2025 and area 2,
    // not only to another month.
    publicar("2025/2/47/202601", 101.35);
    completar();
    expect(indices()).toEqual([[1, 1, 101.35, null]]);
    // Clearing the base 2025 area must stop the whole run, since the periods are built before
    // anything is saved.
    obra.guardarFilas("proyecto", [{ area_iu25: null }]);
    expect(() => completar()).toThrow("Elija el área geográfica de los índices IU base 2025 en Proyecto.");
  });

  it("un período cerrado con índice definitivo lo conserva y lo dice", () => {
    obra.guardarFilas("reajuste_indice", [{ num: 1, per: 1, valor: 700 }]);
    obra.guardarFilas("reajuste_tipo", [{ per: 1, tipo: "Provisional" }]);
    // tipoidx is what sets this test apart from the next one. The stored type is Provisional in
    // both, so 767.67 would replace 700 if the closure did not hold it.
    const cierre = { per: 1, estado: "Cerrado", ver_calc: "2", tipoidx: "Definitivo" };
    obra.aplicarOperacion("Cerrar período", { cierres: [cierre] }, {});
    publicar("1992/1/47/202512", 767.67);
    expect(completar().conservados).toEqual([
      "Período 1: se conservó el índice (cerrado con índice definitivo)",
    ]);
    expect([indices(), tipos()]).toEqual([[[1, 1, 700, null]], [[1, "Provisional", null]]]);
  });

  it("uno que cerró provisional toma el definitivo, y entonces su tipo también", () => {
    obra.guardarFilas("reajuste_indice", [{ num: 1, per: 1, valor: 700 }]);
    obra.guardarFilas("reajuste_tipo", [{ per: 1, tipo: "Provisional" }]);
    const cierre = { per: 1, estado: "Cerrado", ver_calc: "2", tipoidx: "Provisional" };
    obra.aplicarOperacion("Cerrar período", { cierres: [cierre] }, {});
    publicar("1992/1/47/202512", 767.67);
    // The value and the type both change in one run, which works only because the indices are
    // saved before the type becomes definitive.
    expect(completar()).toMatchObject({ actualizados: 1, conservados: [] });
    expect([indices(), tipos()]).toEqual([[[1, 1, 767.67, null]], [[1, "Definitivo", null]]]);
  });

  it("el índice de un adelanto para materiales es la media de los del monomio a la fecha del pago", () => {
    // The weights w1 and w2 give the advance's index: 0.6 × 500 + 0.4 × 600 = 540.
    const ponderado = { num: 2, elem: "Cemento y acero", iu: "21", iu2: "03", w1: 0.6, w2: 0.4 };
    obra.guardarFilas("reajuste_monomio", [ponderado]);
    obra.guardarFilas("adelantos", [{ tipo: "Materiales", fecha: "2025-11-20", mono: 2 }]);
    obra.guardarFilas("proyecto", [{ mono_mat: 2, ad_mat: 1000, fecha_ad_mat: "2025-11-20" }]);
    publicar("1992/1/21/202511", 500);
    // With only code 21 published the weighted index cannot be formed, so iam stays null on the
    // advance; the one completed value is the monomio's own iam.
    expect([completar().completados, obra.db.listar("adelantos")[0]!.iam]).toEqual([1, null]);
    publicar("1992/1/03/202511", 600);
    // The two completed values are the advance's 540 and the monomio's iam2; its iam was already
    // stored by the previous call.
    expect([completar().completados, obra.db.listar("adelantos")[0]!.iam]).toEqual([2, 540]);
    expect(obra.db.listar("reajuste_monomio")[1]).toMatchObject({ iam: 500, iam2: 600 });

    // La fecha corregida trae el suyo; uno escrito a mano se queda, y se nombra.
    publicar("1992/1/21/202510", 400);
    publicar("1992/1/03/202510", 600);
    const { id } = obra.db.listar("adelantos")[0]!;
    obra.guardarFilas("adelantos", [{ id, fecha: "2025-10-20" }]);
    obra.guardarFilas("proyecto", [{ fecha_ad_mat: "2025-10-20" }]);
    // With October's values the result is 0.6 × 400 + 0.4 × 600 = 480, and it replaces the 540 of
    // the earlier date without a notice.
    expect([completar().conservados, obra.db.listar("adelantos")[0]!.iam]).toEqual([[], 480]);
    expect(obra.db.listar("reajuste_monomio")[1]).toMatchObject({ iam: 400, iam2: 600 });
    obra.guardarFilas("adelantos", [{ id, numero: "2", iam: 481 }]);
    expect([completar().conservados, obra.db.listar("adelantos")[0]!.iam]).toEqual([
      [
        "Adelanto para materiales N° 2: se conservó el índice escrito a mano (481.00; el publicado de su fecha es 480.00)",
      ],
      481,
    ]);
  });

  it("sin fórmula o sin plazo no hay qué completar", () => {
    obra.guardarFilas("proyecto", [{ inicio: null }]);
    expect(() => completar()).toThrow("Complete la fecha de inicio y el plazo en Proyecto.");
    obra.borrarFilas("reajuste_monomio", [obra.db.listar("reajuste_monomio")[0]!.id]);
    // The start date is still missing, yet this error wins because monomios are checked before
    // periods.
    expect(() => completar()).toThrow("Registre primero los monomios de la fórmula en Reajuste.");
  });
});

describe("enlazar a la base de diciembre de 2025", () => {
  const monomio = () => obra.db.listar("reajuste_monomio")[0]!;
  beforeEach(() => {
    // The second code, 47, has no December publication, so the tests below cover a linked and a
    // missing index in the same monomio.
    obra.guardarFilas("reajuste_monomio", [{ id: monomio().id, iu: "23", iu_dic25: 400, iu2: "47" }]);
    publicar("1992/1/23/202512", 1259.64);
  });

  it("toma el valor publicado y el código que le sigue", () => {
    // With no closure the registered 400 is overwritten, and the result carries neither
    // conservados nor informativo.
    expect(enlazarBaseIu(obra, biblioteca)).toEqual({ completados: 1, faltantes: [{ num: 1, iu: "47" }] });
    expect(monomio()).toMatchObject({ iu25: "21", iu_dic25: 1259.64, iu_dic25_2: null });
  });

  it("después de un cierre conserva el registrado, salvo con un documento que lo corrija", () => {
    obra.aplicarOperacion("Cerrar período", { cierres: [{ per: 1, estado: "Cerrado" }] }, {});
    // The text is split off so that it can be matched by pattern while the rest is compared
    // exactly.
    const { informativo, ...resultado } = enlazarBaseIu(obra, biblioteca);
    expect(resultado).toEqual({
      completados: 0,
      faltantes: [{ num: 1, iu: "47" }],
      conservados: [{ num: 1, iu: "23", registrado: 400, publicado: 1259.64 }],
    });
    expect(informativo).toMatch(
      /^0 monomios enlazados a base diciembre 2025\. .* monomio 1 \(IU 23: registrado 400\.00, publicado 1,259\.64\), porque .* Falta IU dic-2025 en base 1992: monomio 1 \(IU 47\)\.$/,
    );
    // The new code is stored even though the value 400 is kept.
    expect(monomio()).toMatchObject({ iu25: "21", iu_dic25: 400 });
    // A permit for indices is enough to make the same call overwrite 400 with 1259.64.
    concederPermiso(obra.db, "indices", { doc: "R.J. 9", motivo: "Fe de erratas" });
    expect(enlazarBaseIu(obra, biblioteca).completados).toBe(1);
    expect(monomio().iu_dic25).toBe(1259.64);
  });

  it("una fórmula que ya está en la base nueva no se enlaza", () => {
    obra.guardarFilas("proyecto", [{ base_io: "2025" }]);
    expect(enlazarBaseIu(obra, biblioteca)).toMatchObject({
      completados: 0,
      informativo: expect.stringContaining("ya está en base"),
    });
    // The base goes back to 1992 first; with 2025 the function would return before it looks at the
    // area.
    obra.guardarFilas("proyecto", [{ base_io: "1992", area_iu: null }]);
    expect(() => enlazarBaseIu(obra, biblioteca)).toThrow(
      "Elija el área geográfica base julio 1992 en Proyecto.",
    );
  });
});
