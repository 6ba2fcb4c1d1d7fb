/*
 * Pins the texts and figures that valuation summaries show: rounding to the cent, reasons in place
 * of missing values, labels for K and Ka, adjustments, pending quantities and the penalty. The
 * cases call the helpers directly with small literal rows, so no shared state or order links the
 * tests. Many expectations are exact Spanish sentences, and rewording a label in the code breaks
 * them on purpose.
 */
import { describe, expect, it, test } from "vitest";
import { centimos, importeVisible } from "../base/centimos";
import {
  estadoKa,
  etiquetasValorizacion,
  opcionesKa,
  rotuloKDePeriodos,
  usaKaMateriales,
} from "../indices/ka";
import { conMotivos, NOTA_TOTALES_SIN_DATO, valorOMotivo } from "../texto/valor-motivo";
import { lineasAjustesV2 } from "./ajustes-v2";
import { lineaMmPendiente, notasMmPendiente } from "./mm-pendiente";
import { baseImponiblePeriodo, columnasPenalidadPeriodos, lineasPenalidad } from "./penalidad-periodo";

// Each row holds the input, what centimos gives and what importeVisible gives. They part on halves
// that binary can't hold: 1.005 is stored slightly below itself, so centimos yields 1 and
// importeVisible 1.01. They also part on negative halves, where −0.005 goes to 0 or to −0.01.
it.each([
  [0.005, 0.01, 0.01],
  [1.005, 1, 1.01],
  [2.675, 2.68, 2.68],
  [-0.005, 0, -0.01],
  [-0.004, 0, 0],
  [0.004, 0, 0],
  [70_443.25 * 1.18, 83_123.03, 83_123.04],
  [93_206_763.75 * 0.18, 16_777_217.47, 16_777_217.48],
  // Lo que dejan miles de sumas.
  [1234.005 - 3e-10, 1234, 1234.01],
])("%d al céntimo", (x, simple, visible) => {
  // Adding 0 turns −0 into 0, which toEqual tells apart. importeVisible gets no such help, so it
  // must itself return a plain 0 for −0.004.
  expect([centimos(x) + 0, importeVisible(x)]).toEqual([simple, visible]);
});

describe("motivos", () => {
  // A given reason replaces an error or «Revisar»; without one, errors and infinities read
  // «Revisar». A real 0 must survive, and only the empty text becomes null.
  it.each([
    [" #DIV/0! ", undefined, "Revisar"],
    ["#N/A", "Falta índice", "Falta índice"],
    ["Revisar", "Falta índice", "Falta índice"],
    [Number.POSITIVE_INFINITY, undefined, "Revisar"],
    [0, undefined, 0],
    ["", undefined, null],
  ])("%j con %j", (valor, motivo, visto) => expect(valorOMotivo(valor, motivo)).toBe(visto));
  // The missing K explains the reajuste that depends on it, but `val` keeps its own «Revisar» and
  // plain numbers pass untouched.
  test("una fila sin K dice que falta el índice, menos en su validación", () =>
    expect(conMotivos({ k: "#N/A", reaj: "Revisar", val: "Revisar", gg: 1 })).toEqual({
      k: "Falta índice",
      reaj: "Falta índice",
      val: "Revisar",
      gg: 1,
    }));
  test("con un avance por corregir no se culpa al índice", () =>
    expect(conMotivos({ cde: "#N/A", k: "#N/A" })).toEqual({ cde: "Revisar", k: "Revisar" }));
  test("nota de los totales", () =>
    expect(NOTA_TOTALES_SIN_DATO([2, 3])).toBe(
      "Los totales no incluyen las cifras sin valor de los períodos 2, 3 («Falta índice» o «Revisar»): se completan al registrar el dato.",
    ));
});

describe("K", () => {
  test("rótulo y decimales según el modo de cada período", () => {
    const [con, sin] = [{ modo: { inei: true } }, { modo: { inei: false } }];
    // Mixed modes get the neutral label. An empty list and a row without modo both follow the
    // second argument, here true.
    expect([[con, sin], [con], [], [{}]].map(f => rotuloKDePeriodos(f, true))).toEqual([
      "K (según período)",
      "K (factores del INEI)",
      "K (factores del INEI)",
      "K (factores del INEI)",
    ]);
    // Position 4 is the K row, and its third element asks for four decimals instead of the usual
    // two.
    expect(etiquetasValorizacion(true)[4]).toEqual(["k", "K (factores del INEI)", 4]);
  });
  test("con dos adelantos para materiales no hay un solo monomio", () => {
    const obra = {
      version_calculo: "2",
      ad_mat: 5,
      ad_av: 1,
      ded_metodo: "Literal 7 E: A·(K − 1)",
      mono_mat: 3,
    };
    const mat = { tipo: "Materiales", monto: 10 };
    // The second advance has amount 0 and doesn't count, so the single monomial 3 stands.
    expect(opcionesKa(obra, [mat, { ...mat, monto: 0 }])).toEqual({
      directo: false,
      materiales: true,
      avance: true,
      literal: true,
      monoMat: 3,
    });
    // Two advances with an amount leave no single monomial, hence null; version 1 also turns off
    // the advance and literal options.
    expect(opcionesKa({ ...obra, version_calculo: "1" }, [mat, mat])).toMatchObject({
      avance: false,
      literal: false,
      monoMat: null,
    });
    // Con el índice del propio adelanto, a ningún monomio le falta el suyo.
    expect(opcionesKa(obra, [{ ...mat, iam: 101.37 }]).monoMat).toBe(0);
  });
  test("celda de un Ka", () => {
    // Only an explicit false marks a Ka as not applicable: with undefined, an error still reads
    // «Falta». A null value gives an empty cell.
    const casos = [estadoKa(1, false), estadoKa(1, true, false), estadoKa(1, true), estadoKa(null, 1)];
    expect([...casos, estadoKa("#N/A", undefined)]).toEqual(["No aplica", "No se usa", 1, "", "Falta"]);
    // The monomial matches across types, so 3 equals "3"; with no monomial set, the Ka is used.
    expect([usaKaMateriales(null, null), usaKaMateriales(3, null, "3"), usaKaMateriales(3, null, 2)]).toEqual(
      [true, true, false],
    );
  });
});

test("ajustes de la versión 2: solo los que no son cero", () => {
  const dr = "Retención de reajuste por atraso (D.S. 011-79-VC 7.B; negativo = reintegro)";
  // The zero `aav` is dropped, but `dr` stays at 0 when `drAj` has an amount, because the «de
  // ello» line needs its parent above it.
  const previo = (drAj: number) => lineasAjustesV2({ aav: 0, dr: 0, drAj }).map(l => [l.rotulo, l.valor]);
  expect(previo(125.5)).toEqual([
    [dr, 0],
    ["· de ello, retención que correspondía a períodos ya cerrados", 125.5],
  ]);
  expect(previo(-125.5)[1]![0]).toContain("devolución");
  const ingresados = ["aav", "dr"];
  // `draj` and `drAj` are different keys: this one adds no line of its own and is told inside the
  // label of `dr`, with its document trimmed. An error in `aav` is not taken for zero, so its line
  // remains.
  expect(
    lineasAjustesV2({ aav: "#N/A", dr: 2, draj: 1500, drdoc: " Carta 5 ", ingresados }).map(l => l.rotulo),
  ).toEqual([
    "Amortización del adelanto por avance (ingresado)",
    `${dr}; incluye un ajuste ingresado de 1,500.00 (Carta 5)`,
  ]);
});

test("mayores metrados pendientes", () => {
  expect(lineaMmPendiente({ totales: { m_pend: 0.004 } })).toBeNull();
  expect(lineaMmPendiente({ totales: { m_pend: 0.005 } })?.valor).toBe(0.005);
  const linea = { cod: "P1", und: "m2", cant_ant: 8, cant_act: 4, cant_acum: 12, cant_pend: 2, m_pend: 300 };
  const textos = (l: object) => notasMmPendiente([l], String).map(n => n.texto);
  const acumulado =
    "Acumulado pendiente de aprobación: 2 m2 · 300 (mayor metrado autorizado, fuera del neto)";
  expect(textos(linea)).toEqual([
    `Del período: 2 m2 valorizados y 2 m2 presentados, pendientes de aprobación para pago. ${acumulado}`,
  ]);
  // With all 12 presented earlier and 10 valued, the earlier valuation is capped at 10. The period
  // then has 0 valued and 0 pending, and only the accumulated sentence is left.
  expect(textos({ ...linea, cant_ant: 12, cant_act: 0 })).toEqual([acumulado]);
  expect(textos({ ...linea, cant_pend: 0 })).toEqual([]);
});

describe("penalidad del período", () => {
  const fila = { sub: 100, pen: 10.005, penPend: 3 };
  const claves = (clave: string, antes: boolean) => {
    const l = lineasPenalidad(clave, fila, antes, 100);
    return [l.antes, l.despues].map(x => x.map(y => [y.clave, y.valor]));
  };
  test("antes del IGV lleva su base imponible; si no, va antes del neto", () => {
    expect(claves("igv", true)).toEqual([
      [
        ["pen", 10.005],
        ["bimp", 90],
      ],
      [],
    ]);
    expect(claves("igv", false)).toEqual([[], []]);
    expect(claves("neto", false)).toEqual([[["pen", 10.005]], [["penPend", 3]]]);
    expect(claves("neto", true)).toEqual([[], [["penPend", 3]]]);
    // Without a numeric penalty, even a valid remainder of 3 must not appear.
    expect(lineasPenalidad("neto", { pen: "#N/A", penPend: 3 }, false, 1)).toEqual({
      antes: [],
      despues: [],
    });
    expect([baseImponiblePeriodo(fila, true), baseImponiblePeriodo(fila)]).toEqual([90, 100]);
  });
  test("columnas de varios períodos", () => {
    const [antes, despues] = [{ modo: { penAntesIgv: true } }, { modo: { penAntesIgv: false } }];
    const ver = (filas: object[]) => {
      const c = columnasPenalidadPeriodos(filas);
      return [c.delanteDe, ...c.columnas.map(x => x.rotulo)];
    };
    expect(ver([antes, despues])).toEqual(["igv", "Penalidad del período", "Base imponible del IGV"]);
    expect(ver([antes])[1]).toBe("Penalidad del período (antes del IGV)");
    // A row without modo takes the default false, so it agrees with the other one and the columns
    // don't fall into the mixed layout.
    expect(ver([despues, {}])).toEqual(["neto", "Penalidad del período"]);
  });
});
