/*
 * Runs the calendario calculation on a three-month job and compares the resulting rows with
 * literal amounts. A case states only the data that departs from the base job; calcular turns it
 * into rows, and comprobar or toMatchObject checks the columns that matter. Rows build on earlier
 * ones through accumulated sums, so changing one month can move the figures of later months. The
 * last test skips calendario and drives calcularFila itself, so that it can watch the order in
 * which columns are read.
 */
import { describe, expect, it, test } from "vitest";
import type { ColumnaCal, FilaCal } from "../../tipos";
import { NAE } from "../../util/xl";
import { COLUMNAS, calcularFila, calendario } from ".";
import { calDePrueba, datosDePrueba, type Meses } from "./obra-de-tres-meses";

const calcular = (m: Meses = {}): FilaCal[] => {
  const { ctx, d } = datosDePrueba(m);
  return calendario(ctx, d);
};

const columna = (filas: readonly FilaCal[], col: ColumnaCal, hasta = 3) =>
  filas.slice(0, hasta).map(f => f[col]);

/**
 * The length of an expected array decides how many rows are compared, so a one-item list looks at
 * the first month alone. An expected [undefined] means that the column must not have been set on
 * that row, which is how the tests prove that a column does not exist in a version.
 */
const comprobar = (
  filas: readonly FilaCal[],
  esperado: { readonly [C in ColumnaCal]?: readonly unknown[] },
) => {
  const obtenido = Object.fromEntries(
    Object.entries(esperado).map(([col, v]) => [col, columna(filas, col as ColumnaCal, v.length)]),
  );
  // The comparison has no tolerance, so expected amounts must match the rounded result to the last
  // digit.
  expect(obtenido).toEqual(esperado);
};

/**
 * These amounts are the same in both calculation versions. In January, 30,000 of direct cost plus
 * 3,000 and 1,500 gives v = 34,500; the 1% readjustment is 345, the advances recover 10% and 20%
 * of v, and their deductions are 1% of what was recovered. The fourth row falls outside the term,
 * so its value columns stay empty.
 */
const HASTA_LOS_ADELANTOS = {
  estado: ["Abierto", "Abierto", "Abierto", "Fuera de plazo"],
  mes: ["Ene-25", "Feb-25", "Mar-25"],
  cdpa: [60_000, 80_000, 100_000],
  cde: [30_000, 40_000, 30_000, ""],
  gg: [3000, 4000, 3000, ""],
  ut: [1500, 2000, 1500],
  v: [34_500, 46_000, 34_500],
  reaj: [345, 2300, 2070],
  adir: [3450, 4600, 3450],
  amat: [6900, 9200, 6900],
  ddir: [34.5, 230, 207],
  dmat: [69, 460, 414],
};

test("versión 1: valorización, reajuste, adelantos, IGV y retención de cada mes", () => {
  // January's subtotal is 34,500 + 345 − 3,450 − 6,900 − 34.50 − 69 = 24,391.50. The columns dr
  // and abono belong to version 2 and must be absent here.
  const filas = calcular({ proyecto: { version_calculo: "1" } });
  comprobar(filas, {
    ...HASTA_LOS_ADELANTOS,
    sub: [24_391.5, 33_810, 25_599],
    igv: [4390.47, 6085.8, 4607.82],
    ret: [1439.1, 1994.79, 1510.34],
    val: ["OK", "OK", "OK", ""],
    dr: [undefined],
    abono: [undefined],
  });
  // Version 1 leaves amounts unrounded, so neto is compared as text with two decimals instead of
  // exactly.
  expect(filas.slice(0, 3).map(f => Number(f.neto).toFixed(2))).toEqual(["27342.87", "37901.01", "28696.48"]);
});

test("versión 2: retiene el reajuste del mes atrasado y lo devuelve cuando la obra se pone al día", () => {
  // By February the valued readjustment adds up to 345 + 2,300 = 2,645, while the programme allows
  // 690 + 1,150 = 1,840, so 805 is withheld. March completes the programmed 100,000 and gives the
  // 805 back as a negative dr, which raises sub from 25,599 to 26,404.
  comprobar(calcular(), {
    ...HASTA_LOS_ADELANTOS,
    rprog: [690, 1150, 1380],
    dr: [0, 805, -805],
    drAj: [0, 0, 0],
    sub: [24_391.5, 33_005, 26_404],
    igv: [4390.47, 5940.9, 4752.72],
    tot: [28_781.97, 38_945.9, 31_156.72],
    ret: [1439.1, 1947.3, 1557.84],
    neto: [27_342.87, 36_998.6, 29_598.88],
    abono: [27_342.87, 36_998.6, 29_598.88],
  });
});

describe("retención del reajuste por atraso", () => {
  // In the first case March does not refund: the accumulated excess is 4,715 − 3,220 = 1,495, and
  // taking off the 805 already withheld leaves 690. In the last case the 9,000 entered by hand is
  // cut to 2,645, the readjustment valued up to February, and March can then add no more than its
  // own 2,070.
  it.each<[string, Meses, number[]]>([
    ["con tope acumulado sigue desde el primer atraso", { proyecto: { reaj_atraso: null } }, [0, 805, 690]],
    ["no rige en una obra privada", { proyecto: { regimen: "Privado" } }, [0, 0, 0]],
    ["no rige si el contrato la excluye", { proyecto: { reaj_atraso: "No aplicar" } }, [0, 0, 0]],
    ["una obra al día no retiene", { programado: [30_000, 40_000, 30_000] }, [0, 0, 0]],
    ["un ajuste a mano no pasa del reajuste valorizado", { manual: { 2: { drajm: 9000 } } }, [0, 2645, 2070]],
  ])("%s", (_, m, dr) => comprobar(calcular(m), { dr }));
});

/**
 * With no readjustment, advances or retention, sub equals v and the expected totals depend only on
 * the rule under test.
 */
const SIN_REAJUSTE = { reaj: "No", ad_dir: 0, ad_mat: 0, ret: 0 };

describe("períodos", () => {
  // Dates are spreadsheet serial numbers and the start day counts towards the term: 45,672 plus 30
  // days ends on 45,701, not 45,702. The first period is cut at the end of its calendar month,
  // 45,688, and the next one starts the day after.
  it.each<[string, Meses["proyecto"], { [C in ColumnaCal]?: unknown[] }]>([
    [
      "el último termina con el plazo",
      { inicio: "2025-01-15", plazo: 30 },
      { ini: [45_672, 45_689], fin: [45_688, 45_701], estado: ["Abierto", "Abierto", "Fuera de plazo"] },
    ],
    [
      "sin fecha de inicio",
      { inicio: null },
      { ini: [""], fin: [""], mes: ["P1", "P2"], estado: ["Sin plazo"], cde: [NAE] },
    ],
    [
      "una obra atrasada se valoriza hasta el corte, sin programa",
      { obra_atrasada: "Sí", plazo: 59, corte: 3 },
      {
        estado: ["Abierto", "Abierto", "Atraso", "Fuera de plazo"],
        cdp: [60_000, 20_000, 0],
        cde: [30_000, 40_000, 30_000, ""],
      },
    ],
    [
      "y termina cuando culmina",
      { obra_atrasada: "Sí", plazo: 55, fecha_culminacion: "2025-03-10" },
      { fin: [45_688, 45_716, 45_726] },
    ],
    [
      "un corte inválido deja en error lo abierto",
      { corte: 70 },
      { estado: [NAE, NAE, NAE, "Fuera de plazo"], cde: [NAE] },
    ],
  ])("%s", (_, proyecto, esperado) =>
    comprobar(calcular({ proyecto: { ...SIN_REAJUSTE, ...proyecto } }), esperado),
  );
});

describe("gastos generales fijos en la segunda valorización", () => {
  // The variable part is 6% of direct cost and the fixed 4,000 enters in period 2 only: 1,800,
  // then 2,400 + 4,000 = 6,400, then 1,800. With a cap of 9,000, the first two months use 8,200
  // and March keeps just 800.
  const ggFijo = { per: 2, ggf: 4000, tasaV: 0.06 };
  it.each([
    ["dentro del tope", 10_000, [1800, 6400, 1800]],
    ["el tope recorta los variables", 9000, [1800, 6400, 800]],
  ])("%s", (_, ggTope, gg) => comprobar(calcular({ d: { ggFijo, ggTope } }), { gg }));
});

test("una fórmula adicional reajusta solo su base, con su propio K", () => {
  const rj = { ...datosDePrueba({ k: [1, 1.1, 1.1] }).d.rj, kIad: NAE };
  // February's 11,500 leaves the main base and takes the additional K of 1.10, giving 1,150. The
  // other 34,500 keeps 1.05 and gives 1,725, so reaj is 2,875. The ddir values match the base job,
  // because the additional K must not reach the deductions of the main advances.
  const base = (n: number) => (n === 2 ? 11_500 : 0);
  comprobar(calcular({ d: { formulasAd: [{ key: "AD-01", rj, base, progBase: base }] } }), {
    reaj: [345, 2875, 2070],
    rad: [0, 1150, 0],
    bfad: ['{"AD-01":0}', '{"AD-01":11500}'],
    ddir: [34.5, 230, 207],
  });
});

describe("adelantos", () => {
  const material = { amort_mat: "Material utilizado (D.S. 022-80-VC)" };
  // In the first case 80,500 remained to be valued when the 10,000 was paid, so February recovers
  // 10,000 × 46,000 / 80,500 = 5,714.29. Recovery by material used takes 34,500 × 0.3 × 100 / 80 =
  // 12,937.50 in January and stops at the 23,000 advanced. With two material advances, February's
  // 9,200 is split by their amounts: 4,000 falls to the first and is deducted at 5%, while the
  // second, received at index 105, deducts nothing yet.
  it.each<[string, Meses, { [C in ColumnaCal]?: unknown[] }]>([
    [
      "por avance: en proporción a lo que faltaba valorizar cuando se pagó",
      { proyecto: { ad_av: 10_000, fecha_ad_av: "2025-02-15" } },
      { aav: [0, 5714.29, 4285.71], dav: [0, 285.71, 257.14] },
    ],
    [
      "por material utilizado, hasta agotarlo",
      { proyecto: material, monomio: { coef: 0.3, io: 80 } },
      { amat: [12_937.5, 10_062.5, 0], dmat: [129.38, 503.13, 0], dmatA: [undefined] },
    ],
    [
      "por material utilizado, con la deducción del texto de la norma",
      { proyecto: { ...material, dmat_metodo: "Texto del art. 7 D b" }, monomio: { coef: 0.3, io: 80 } },
      { amat: [12_937.5, 10_062.5, 0], dmatA: [10_350, 12_650, 0], dmat: [103.5, 632.5, 0] },
    ],
    [
      "uno de materiales con su índice: con él se amortiza y se deduce",
      {
        proyecto: material,
        monomio: { coef: 0.3, io: 80 },
        tablas: { adelantos: [{ tipo: "Materiales", mono: 1, monto: 23_000, iam: 90 }] },
      },
      { amat: [11_643.75, 11_356.25, 0], dmat: [1423.13, 1892.71, 0] },
    ],
    [
      "dos de materiales: cada uno se deduce con su índice desde que se entrega",
      {
        tablas: {
          adelantos: [
            { tipo: "Materiales", mono: 1, monto: 10_000, fecha: "2024-12-20", iam: 100 },
            { tipo: "Materiales", mono: 2, monto: 13_000, fecha: "2025-02-10", iam: 105 },
          ],
        },
      },
      { amat: [6900, 9200, 6900], dmat: [69, 200, 217.14] },
    ],
    [
      "al terminar el plazo sin terminar la obra se sigue amortizando en proporción",
      { ejecutado: [30_000, 10_000, 5000] },
      { adir: [3450, 1150, 575] },
    ],
    [
      "la del mes en que culminó absorbe el saldo, aunque se ejecutara menos",
      { ejecutado: [30_000, 40_000, 20_000], proyecto: { fecha_culminacion: "2025-03-20" } },
      { adir: [3450, 4600, 3450] },
    ],
    [
      "ingresado a mano en un mes; el último absorbe el saldo",
      { manual: { 1: { adirm: 1000 } } },
      { adir: [1000, 4600, 5900], val: ["OK", "OK", "OK"] },
    ],
    [
      "más de lo que se adelantó",
      { proyecto: { amort: "Manual" }, manual: { 1: { adirm: 11_500 }, 2: { adirm: 0.01 } } },
      { val: ["OK", "Revisar: la amortización excede el adelanto"] },
    ],
  ])("%s", (_, m, esperado) => comprobar(calcular(m), esperado));

  // Nothing is recovered in the first two months, so the whole 11,500 is left for a last valuation
  // of only 5,750 + 345 = 6,095. Recovery and deduction share that amount: with K at 1.06 and a
  // base of 0.9, 6,095 × 0.9 / 1.06 = 5,175 is recovered and 920 deducted, which leaves sub at
  // exactly zero.
  it.each<[string, Meses, { [C in ColumnaCal]?: unknown[] }]>([
    ["", {}, { adir: [0, 0, 5175], ddir: [0, 0, 920], sub: [69_690, 42_262.5, 0] }],
    [
      ", ni un céntimo menos en la versión 1, que no redondea",
      {
        proyecto: { version_calculo: "1" },
        ejecutado: [60_000, 34_976, 5024],
        manual: { 3: { rregm: -50 } },
      },
      { adir: [0, 0, 5157.39], ddir: [0, 0, 916.87] },
    ],
  ])("la última valorización amortiza solo lo que no la deja en negativo%s", (_, otra, esperado) => {
    // The order of the spreads matters: a case may replace the executed amounts, but proyecto and
    // manual are merged afterwards so that the zero material advance and the two zero recoveries
    // survive.
    const m: Meses = {
      ejecutado: [60_000, 35_000, 5000],
      programado: [60_000, 35_000, 5000],
      ...otra,
      proyecto: { ad_mat: 0, ...otra.proyecto },
      manual: { 1: { adirm: 0 }, 2: { adirm: 0 }, ...otra.manual },
    };
    const rj = { ...datosDePrueba(m).d.rj, kIad: 0.9 };
    comprobar(calcular({ ...m, d: { rj } }), esperado);
  });

  test("un ingreso a mano se deduce aunque la valorización tenga error", () => {
    // The thrown value is the error value itself; it must end up in v without stopping adir, which
    // was entered by hand, or its 1% deduction.
    const ajusteGg = () => {
      throw NAE;
    };
    const [enero] = calcular({ manual: { 1: { adirm: 1000 } }, d: { ajusteGg } });
    expect(enero).toMatchObject({ v: NAE, adir: 1000, ddir: 10 });
  });
});

describe("penalidades en cada valorización de una obra que culminó diez días tarde", () => {
  const atrasada = {
    ...SIN_REAJUSTE,
    obra_atrasada: "Sí",
    fecha_culminacion: "2025-04-10",
    corte: 4,
    pen_modo: "En cada valorización",
  };
  // The 999 is assigned to the settlement, so it must not show up in peno of the fourth valuation.
  const otras = (monto: number) => ({
    penalidades: [
      { per: 4, monto, momento: "Valorización" },
      { per: 4, monto: 999, momento: "Liquidación" },
    ],
  });
  const cuarta = (cde: number) => [30_000, 40_000, 20_000, cde];
  // A last month of 10,000 gives 11,500 × 1.18 = 13,570 to pay, less 6,531.10 of penalties.
  // Applied before the tax, the penalty lowers the taxable amount to 4,968.90 and the total to
  // 5,863.30. The shared cap is 10% of 135,700, so a delay penalty of 6,031.10 leaves 7,538.90 for
  // the others; with separate caps, each class can reach 13,570.
  it.each<[string, Meses, Partial<FilaCal>]>([
    [
      "después del IGV",
      { tablas: otras(500), ejecutado: cuarta(10_000) },
      { diasPen: 10, penm: 6031.1, peno: 500, pen: 6531.1, tot: 13_570, neto: 7038.9, penPend: 0 },
    ],
    [
      "antes del IGV",
      { proyecto: { pen_igv: "Antes del IGV" }, tablas: otras(500), ejecutado: cuarta(10_000) },
      { pen: 6531.1, igv: 894.4, tot: 5863.3, neto: 5863.3 },
    ],
    [
      "no pasan de lo que hay por pagar",
      { tablas: otras(500), ejecutado: cuarta(3000) },
      { tot: 4071, pen: 4071, neto: 0, penPend: 2460.1 },
    ],
    ["comparten un tope", { tablas: otras(15_000) }, { penm: 6031.1, peno: 7538.9 }],
    [
      "o tienen uno cada clase en la Ley 30225",
      { proyecto: { regimen: "Ley 30225" }, tablas: otras(15_000) },
      { penm: 10_051.9, peno: 13_570 },
    ],
  ])("%s", (_, m, esperado) => {
    // A case can replace the executed amounts, while its proyecto is merged over the late job so
    // that the completion date and the cut-off remain.
    const filas = calcular({ ejecutado: cuarta(10_000), ...m, proyecto: { ...atrasada, ...m.proyecto } });
    expect(filas[3]).toMatchObject(esperado);
  });
});

describe("retención de garantía y detracción", () => {
  const obra = { ...SIN_REAJUSTE, plazo: 180, ret: 0.1 };
  // The guarantee is 10% of 135,700. Half of the six payments gives 13,570 / 3, with the odd cent
  // falling in the second month, and spreading it over all six gives 2,261.67. Detraction is
  // rounded to whole units: 4% of 40,710 is 1,628.40 and 1,628 is withheld.
  it.each<[string, Meses["proyecto"], { [C in ColumnaCal]?: unknown[] }]>([
    [
      "garantía prorrateada en la primera mitad de los pagos",
      { ret_modo: "Garantía prorrateada (Ley 32069)", detraccion: 0.04 },
      {
        ret: [4523.33, 4523.34, 4523.33],
        detr: [1628, 2171, 1628],
        abono: [34_558.67, 47_585.66, 34_558.67],
      },
    ],
    [
      "una micro o pequeña empresa la reparte en todos",
      {
        ret_modo: "Garantía prorrateada (Ley 32069)",
        regimen: "Ley 30225",
        mype: "Sí",
        fecha_conv: "2024-08-01",
      },
      { ret: [2261.67, 2261.67, 2261.67] },
    ],
    ["un porcentaje con tope", { ret_tope: 5000 }, { ret: [4071, 929, 0] }],
    ["sin detracción se retiene el IGV", { ret: 0, ret_igv: "Sí" }, { rigv: [1221.3, 1628.4, 1221.3] }],
  ])("%s", (_, proyecto, esperado) => comprobar(calcular({ proyecto: { ...obra, ...proyecto } }), esperado));
});

describe("un período cerrado", () => {
  // Several amounts differ on purpose from what the calculation would give, such as gg 3,001
  // against 3,000 and dr 12.34 against 0. A column recalculated by mistake would therefore show
  // up.
  const CIERRE = {
    per: 1,
    estado: "Cerrado",
    mes: "Ene-25",
    cd: 30_000,
    cdprog: 50_000,
    gg: 3001,
    ut: 1500,
    v: 34_501,
    k: 1.01,
    reaj: 345,
    ddir: 34.5,
    dmat: 69,
    adir: 3450,
    amat: 6900,
    rreg: 0,
    sub: 24_392.5,
    igv: 4390.65,
    tot: 28_783.15,
    ret: 1439.16,
    neto: 27_343.99,
    detr: 1151,
    abono: 26_192.99,
    dr: 12.34,
    tipoidx: "Provisional",
  };
  // The current K for January becomes 1.02 while the closing keeps 1.01, and that gap is what the
  // regularisation tests measure. The tablas of a case are replaced by this single closing.
  const cerrada = (cierre = {}, m: Meses = {}): Meses => ({
    k: [1.02, 1.05, 1.06],
    ...m,
    tablas: { cierres: [{ ...CIERRE, ...cierre }] },
  });

  test("conserva lo que se pagó, aunque cambien el contrato y los índices", () => {
    const [enero] = calcular(cerrada({}, { proyecto: { gg: 0.2, detraccion: 0.1 }, ejecutado: [1, 40_000] }));
    // The closing calls two columns by other names, cd for cde and cdprog for cdp, so they are
    // taken out and compared under the names of the row; per and tipoidx are left out.
    const { per, cd, cdprog, tipoidx, ...guardado } = CIERRE;
    expect(enero).toMatchObject({ ...guardado, cde: cd, cdp: cdprog });
  });

  test("sugiere regularizar con los índices definitivos, y deja de hacerlo cuando se paga", () => {
    // 34,501 × 0.02 − 345 = 345.02; las deducciones suben 34.50 y 69.00.
    comprobar(calcular(cerrada()), {
      rsug: [241.52, ""],
      rsugp: [241.52, ""],
      rsugf: [1, 0],
      kvig: [1.02, ""],
    });
    const pagada = { manual: { 2: { rregm: 241.52 } } };
    comprobar(calcular(cerrada({}, pagada)), { rsugp: [0], rsugf: [0], rreg: [0, 241.52] });
    comprobar(calcular(cerrada({}, { ...pagada, proyecto: { version_calculo: "1" } })), { rsugf: [0] });
  });

  test("con índices definitivos solo se regulariza si su fórmula cambió", () => {
    const definitivo = { tipoidx: "Definitivo" };
    comprobar(calcular(cerrada(definitivo)), {
      rsug: [241.52],
      rsugp: [""],
      rsugf: [0],
      huella: [undefined],
    });
    // With both fingerprint fields stored and not matching, the suggested amount becomes pending
    // even though the indices were definitive.
    comprobar(calcular(cerrada({ ...definitivo, huella_formula: "h2:0", huella_indices: "h2:0" })), {
      rsugp: [241.52],
      huella: ["FI"],
    });
  });

  test("hecho con otros parámetros se compara con ellos", () => {
    // The suggestion and its K come from the historical row, but k stays at the 1.01 that was
    // paid. That row has no rprog, and the result must not show one either.
    const historico = (n: number): FilaCal => ({ per: n, rsug: 7, rsugp: 7, kvig: 1.03, huella: "F" });
    const [enero] = calcular(cerrada({}, { d: { historico } }));
    expect(enero).toMatchObject({ rsug: 7, rsugp: 7, kvig: 1.03, huella: "F", k: 1.01 });
    expect(enero).not.toHaveProperty("rprog");
  });
});

it.each(["Antes del IGV", "Después del IGV"])("ninguna columna se lee antes de calcularse (%s)", pen_igv => {
  const obra: Meses = {
    proyecto: {
      pen_modo: "En cada valorización",
      pen_igv,
      ret_igv: "Sí",
      ad_av: 1000,
      fecha_ad_av: "2025-01-05",
      amort_mat: "Material utilizado (D.S. 022-80-VC)",
      dmat_metodo: "Texto del art. 7 D b: A·(Imr − Ima)/Ima",
    },
  };
  const c = calDePrueba(obra);
  // Steps that are plain functions and columns switched off by solo are left out, since nothing
  // promises that they have a value. The options in obra switch on as many conditional columns as
  // the case needs.
  const propias = COLUMNAS.flatMap(x => (typeof x !== "function" && (x.solo?.(c) ?? true) ? [x.col] : []));
  const vigilar = (f: FilaCal) =>
    new Proxy(f, {
      get(fila, col: ColumnaCal) {
        if (propias.includes(col) && !(col in fila)) throw new Error(`${col} se lee antes de calcularse`);
        return fila[col];
      },
    });
  for (let per = 1; per <= 3; per++) {
    const f = vigilar({ per });
    // The row joins c.filas before it is calculated because accumulated sums can include the
    // current period. Pushing the guarded row means that reads made through those sums are watched
    // too.
    c.filas.push(f);
    calcularFila(c, f);
  }
  // Rules run inside iferror, so a premature read may end as an error value in a column rather
  // than failing the test; neto, close to the end of the payment chain, is checked for it.
  expect(c.filas.map(f => f.neto)).not.toContain(NAE);
});
