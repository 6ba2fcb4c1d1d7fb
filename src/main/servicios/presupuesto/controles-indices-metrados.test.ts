/*
 * Runs the checks on unified index codes, budget age and the Norma de Metrados against small test
 * works, each opened from the tables its case needs. Cases go through `examinar`, which calls
 * `controlesIndicesMetrados` with a fixed day and keeps four fields of each finding, so the order
 * and number of findings are asserted along with their text. `antiguedadPresupuesto`, `masMeses`
 * and `unidadCanonica` are also tested directly, because their month-end and spelling rules decide
 * what the checks report.
 */
import { rmSync } from "node:fs";
import { masMeses } from "@marevia/shared/norma/plazos-habiles";
import { unidadCanonica } from "@marevia/shared/texto/unidades";
import { afterAll, beforeAll, expect, test } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { antiguedadPresupuesto, controlesIndicesMetrados } from "./controles-indices-metrados";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
// `abrirObra` needs this context, so it must exist before a case runs; its folder is deleted once,
// after the last test.
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

type Partes = Parameters<typeof resultadoDePrueba>[0];
/**
 * A fixed day keeps the age findings from changing with the clock.
 */
const HOY = "2025-06-30";
const contiene = (texto: string) => expect.stringContaining(texto);
/**
 * The case's tables are spread over these, so a case that names none of the three examines empty
 * lists.
 */
const SIN_PARTIDAS: Tablas = { partidas: [], reajuste_monomio: [], recursos: [] };
/**
 * The code comes from the position, so a repeated IU still gives two distinct resources.
 */
const conIu = (...codigos: string[]) => codigos.map((iu, i) => ({ cod: `R${i}`, iu }));
/**
 * The limit that each finding carries is dropped here, so these cases don't assert it.
 */
const examinar = (tablas: Tablas, partes: Partes = {}) =>
  controlesIndicesMetrados(
    abrirObra(ctx, { ...SIN_PARTIDAS, ...tablas }),
    resultadoDePrueba(partes),
    HOY,
  ).map(({ comprobacion, resultado, estado, hoja }) => [comprobacion, resultado, estado, hoja]);

const BASE_2025: Tablas = { proyecto: [{ base_io: "2025" }] };
const enMonomio = (coef: number, iu: string, ius: string[] = []) => ({
  polinomica: {
    monomios: [{ num: 1, iu, coef, indice: { ius: ius.map(codigo => ({ iu: codigo })), obs: "" } }],
  },
});

// Each row holds a name, the tables, the engine parts and the exact findings; an empty list
// asserts silence. The first case has IU 22 in two resources and expects a result of 1, so
// distinct codes are counted. The second expects 6 with only four codes written before the
// ellipsis.
test.each<[string, Tablas, Partes, unknown[][]]>([
  [
    "base 2025: códigos que cambiaron o no existen",
    {
      ...BASE_2025,
      recursos: conIu("22", "99", "47-1", "22"),
      reajuste_monomio: [{ num: 3, formula: "F2", iu: "21", iu2: "45" }],
      polinomica: [{ iu: "69", mono: 4 }],
    },
    {},
    [
      [
        "Recursos con IU reagrupados en la base diciembre 2025: 22 → 21 (R.J. 016-2026-INEI, art. 5). Cambie el IU del recurso",
        1,
        "Revisar",
        "Recursos",
      ],
      ["Recursos con IU que no existen en la base diciembre 2025: 99", 1, "Revisar", "Recursos"],
      [
        contiene("usa IU reagrupados: 45 → 44 (monomio 3 de F2), 69 → 31 (agrupamiento, monomio 4). En"),
        2,
        "Revisar",
        "Reajuste",
      ],
    ],
  ],
  [
    "base 1992: códigos desconocidos, con la lista recortada",
    { recursos: conIu("a", "b", "c", "d", "e", "f", "47-1") },
    {},
    [["Recursos con IU que no existen en el catálogo de índices: a, b, c, d…", 6, "Revisar", "Recursos"]],
  ],
  [
    "base 1992 con períodos de 2026",
    { recursos: conIu("22") },
    { calendario: [{ per: 2, ini: "2026-01-01" }] },
    [[contiene("se reajustan con su código nuevo: 22 → 21"), 1, "Informativo", "Reajuste"]],
  ],
  [
    "un índice que dejó de publicarse, en un recurso",
    { recursos: conIu("79") },
    {},
    [
      [
        contiene("suspendida en la base julio 1992: 79 → 30 (R.J. N° 048-99-INEI). Sustitúyalo"),
        1,
        "Revisar",
        "Recursos",
      ],
    ],
  ],
  [
    "y en la fórmula que propone el presupuesto",
    {},
    enMonomio(0.2, "79"),
    [[contiene("79 → 30"), 1, "Revisar", "Reajuste"]],
  ],
  ["que ya no cuenta con el contrato aprobado", {}, { ...enMonomio(0.2, "79"), contrato: [{}] }, []],
  [
    "índices sin publicar en el área de la obra",
    { proyecto: [{ area_iu: "5", area_iu25: "3" }], reajuste_monomio: [{ num: 1, iu: "92" }] },
    enMonomio(0.2, "05", ["38"]),
    [
      [
        contiene(
          "en el área 5 (base julio 1992, «(*) Sin Producción») usados como índice de un monomio: 38. Agrúpelos",
        ),
        1,
        "Revisar",
        "Polinómica",
      ],
      [contiene("en el área 3 usados como índice de un monomio: 92. Agrúpelos"), 1, "Revisar", "Polinómica"],
    ],
  ],
])("%s", (_, tablas, partes, filas) => expect(examinar(tablas, partes)).toEqual(filas));

/**
 * `mas` is spread last, so a case can add `cod_norma` or replace a default.
 */
const partida = (item: string, desc: string, und: string, mas = {}) => ({
  item,
  cod: `P${item}`,
  desc,
  und,
  tipo: "Partida",
  ...mas,
});

// Partida 1 is concrete in m2 where m3 is expected. Partida 2 has the right unit, since «Kg.»
// reads as kg, but OE9 lacks the dot. Partida 3 mentions concrete and walls, yet formwork is
// recognised first and m² equals m2. Row 4 would fail on its unit, but a Título is not examined.
test("las partidas frente a la Norma de Metrados", () => {
  const filas = examinar({
    partidas: [
      partida("1", "Concreto en zapatas", "m2", { cod_norma: "OE.2.3" }),
      partida("2", "Acero de refuerzo fy=4200", "Kg.", { cod_norma: "OE9" }),
      partida("3", "Encofrado de muros de concreto", "m²"),
      { item: "4", desc: "Concreto", und: "m2", tipo: "Título" },
    ],
  });
  expect(filas).toEqual([
    [
      "Una partida tiene una unidad distinta de la Norma Técnica de Metrados (R.D. 073-2010-VIVIENDA/VMCS-DNC): 1 Concreto en zapatas en m2 (norma: m3)",
      1,
      "Informativo",
      "Partidas y APU",
    ],
    [contiene("sin el formato OE.x, HU.x o «No normalizada»: 2 (OE9)"), 1, "Informativo", "Partidas y APU"],
  ]);
});

// P1 is supported by two analysis lines, one of them written « p1»; P2 by its metrado's `sust`; P3
// by an attachment to its row id. P4 has two lines but only one names a resource, so it alone
// lacks support, while all four still count as globals.
test("un global se sustenta con su análisis, su metrado o un adjunto", () => {
  const global = (n: number) => ({
    ...partida(String(n), "Movilización y desmovilización", "Glb"),
    id: `g${n}`,
  });
  const filas = examinar({
    partidas: [1, 2, 3, 4].map(global),
    apu: [
      { par: "P1", rec: "A" },
      { par: " p1", rec: "B" },
      { par: "P4", rec: "A" },
      { par: "P4" },
      { rec: "suelta" },
    ],
    metrados: [{ par: "P2", sust: "Lámina 3" }],
    adjuntos: [{ ref_tbl: "partidas", ref_id: "g3" }],
  });
  expect(filas).toEqual([
    [contiene("Una partida global no tiene desagregado"), 1, "Revisar", "Partidas y APU"],
    [
      contiene(
        "4 partidas son globales (Glb): 1 Movilización y desmovili, 2 Movilización y desmovili, 3 Movilización y desmovili, 4 Movilización y desmovili. Una partida debe ser medible (para valorizarla con metrados)",
      ),
      4,
      "Informativo",
      "Partidas y APU",
    ],
  ]);
  // Proves that the unsupported list starts and ends with partida 4. Its description is cut at 24
  // characters.
  expect(filas[0]![0]).toContain("en Metrados): 4 Movilización y desmovili. La guía");
});

// The resource is in tonnes and the partida in kg: 0.001 × (1 + 0.07) × 1000 / 1 = 1.07 kg per kg.
// The analysis writes «ac» for resource «AC», so the match also covers letter case.
test("el desperdicio del acero va una sola vez, en el análisis", () => {
  const acero = (desp: number, factor: number, tipo = "Fila") =>
    examinar({
      partidas: [partida("1", "Acero corrugado", "kg")],
      recursos: [{ cod: "AC", tipo: "Material", und: "t" }],
      apu: [{ par: "P1", rec: "ac", met: "Cantidad", cant: 0.001, desp }],
      metrados: [{ par: "P1", factor, tipo }],
    });
  expect(acero(0.07, 1.05)).toEqual([
    [
      contiene(
        "Acero con doble desperdicio: 1 Acero corrugado: 1.07 kg por kg en el APU y factor 1.05 en su metrado. La",
      ),
      1,
      "Revisar",
      "Metrados",
    ],
  ]);
  // One condition is missing in each: no waste in the analysis, a factor of 1, and a factor that
  // sits on a Grupo row.
  expect([acero(0, 1.05), acero(0.07, 1), acero(0.07, 1.05, "Grupo")]).toEqual([[], [], []]);
});

// One month after 31 January is 28 February, and that day itself does not exceed the limit. It
// also counts 0 full months, because 28 is below 31. On 1 March the limit is passed and the count
// is 2 − 1 = 1.
test("la antigüedad del presupuesto cuenta meses completos hasta la convocatoria o hasta hoy", () => {
  const obra = { fecha_ppto: "2025-01-31", ppto_antig_meses: 1 };
  expect(antiguedadPresupuesto(obra, "2025-02-28")).toMatchObject({ excede: false, meses: 0 });
  expect(antiguedadPresupuesto(obra, "2025-03-01")).toMatchObject({
    excede: true,
    meses: 1,
    texto: contiene(
      "El presupuesto tiene más de 1 mes de antigüedad: «Costo al» 31/01/2025 y hoy 01/03/2025 (1 mes completos).",
    ),
  });
  // The call date wins over today, so a today of 2026 does not make this budget old.
  expect(antiguedadPresupuesto({ ...obra, fecha_conv: "2025-02-01" }, "2026-01-01")).toMatchObject({
    excede: false,
    ref: "2025-02-01",
    deConvocatoria: true,
  });
  // With no alert configured the limit is below 1 and there is nothing to compare.
  expect(antiguedadPresupuesto({ fecha_ppto: "2025-01-31" }, HOY)).toBeNull();
  // January to June is 5 months, less one because day 30 falls before day 31, hence 4.
  expect(examinar({ proyecto: [obra] })).toEqual([[contiene("de antigüedad"), 4, "Informativo", "Proyecto"]]);
});

// A day that the target month lacks becomes its last day; the third case crosses the year with its
// day unchanged.
test.each([
  ["2025-01-31", 1, "2025-02-28"],
  ["2024-11-30", 15, "2026-02-28"],
  ["2025-12-15", 1, "2026-01-15"],
])("%s más %d meses es %s", (fecha, n, esperada) => expect(masMeses(fecha, n)).toBe(esperada));

// A missing unit becomes an empty string, which `clasificar` takes as no unit to compare.
test.each([
  [" M². ", "m2"],
  ["ML", "m"],
  ["Glb.", "glb"],
  ["Bolsa", "bolsa"],
  [null, ""],
])("la unidad «%s» es «%s»", (escrita, canonica) => expect(unidadCanonica(escrita)).toBe(canonica));
