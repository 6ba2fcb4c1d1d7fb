/*
 * Checks that splitting the F-01 among subbudgets keeps each one's own readjustment when one rises
 * and another falls. It sets up one closed period with two lines of opposite sign and a hand-made
 * F-01 whose total differs from their sum. The split must then share out only that difference.
 */
import { expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { importesF01 } from "./liquidacion-f01";
import { f01Subpresupuestos } from "./liquidacion-subp";
import type { FilaF01, LiquidacionF01 } from "./liquidacion-tipos";

/**
 * Valued equals calculated and nothing is paid unless propia, spread last, says otherwise.
 */
const fila = (clave: FilaF01["clave"], calculado: number, propia: Partial<FilaF01> = {}): FilaF01 => ({
  ...{ clave, concepto: clave, base: "" },
  ...importesF01({ calculado, valorizado: calculado, pagado: 0 }),
  ...propia,
});

it("con alzas y bajas a la vez, cada subpresupuesto conserva su reajuste y solo la diferencia se reparte", () => {
  const sesion = obraVacia();
  escribir(sesion, "subpresupuestos", { cod: "001" }, { cod: "002" });
  const linea = (cod: string, subp: string, reaj: number) => ({ cod, subp, monto: 100, gg: 0, ut: 0, reaj });
  const partes = [
    { tipo: "OP", clave: "OP", lineas: [linea("A", "001", 12_000), linea("B", "002", -11_000)] },
  ];
  escribir(sesion, "cierres", {
    per: 1,
    estado: "Cerrado",
    bases_fad: JSON.stringify({ "~partes": partes }),
  });
  const f01 = {
    ...{ aplica: true, cobrado: 0, retencionPorDevolver: 0 },
    filas: [
      fila("valorizacion", 200, { seccion: "igv" }),
      fila("reajuste", 3000, { seccion: "igv" }),
      fila("subtotal", 3200, { tipo: "sub" }),
      fila("igv", 576, { tipo: "sub" }),
      fila("total", 3776, { tipo: "tot" }),
      fila("neto", 3776, { tipo: "tot" }),
    ],
  } as unknown as LiquidacionF01;
  const r = resultadoDePrueba({ calendario: [{ per: 1, neto: 3540 }] });
  const grupos = f01Subpresupuestos(sesion, r, "2026-07-05", f01);
  // The lines add up to 1000 and the row says 3000, so 2000 is shared by 12 000 : 11 000. That
  // gives 1043.48 and 956.52, hence 13 043.48 and −10 043.48, which add up to 3000.
  expect(grupos.map(({ filas }) => filas[1]!.calculado)).toEqual([13_043.48, -10_043.48]);
  // Amounts that cancel out between the two groups would also add up to zero, so each one is
  // checked separately.
  expect(grupos.map(({ filas }) => filas[1]!.pagado)).toEqual([0, 0]);
});
