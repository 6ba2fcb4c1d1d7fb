import type { FilaRevision } from "@marevia/engine/tipos";
import { expect, it } from "vitest";
import { filasVerificacion, resumenRevision } from "./revision";

const check = (resultado: FilaRevision["resultado"], criterio: string, bloquea = "No"): FilaRevision => ({
  comprobacion: "Avance",
  resultado,
  criterio,
  bloquea: bloquea as "No",
  estado: "OK",
  hoja: "CierreDetalle",
});

it("una cifra escrita como texto se lee como número; lo demás queda como está", () => {
  const checks = [check("85.5", "≥ 80"), check(1234567, "12,5", ""), check(1234.56789, "")];
  const filas = filasVerificacion({ checks, bloqueos: 0, mensaje: "" });
  expect(filas.map(f => [f.n, f.valor, f.valorNum, f.criterioNum, f.bloquea])).toEqual([
    [1, "85.50", 85.5, "≥ 80", "No"],
    [2, "1234567", 1234567, "12,5", "No"],
    [3, "1,234.5679", 1234.56789, "", "No"],
  ]);
  expect(filas[0]!.pantalla).toBe("Detalle de cierres");
});

it.each([
  [null, "sin bloqueos del cierre. Listo"],
  [1, "1 bloquea el cierre. Listo"],
  [2, "2 bloquean el cierre. Listo"],
])("con %s bloqueos el resumen termina en «%s»", (bloqueos, final) => {
  expect(resumenRevision({ checks: [], bloqueos, mensaje: "Listo " })).toBe(`0 comprobaciones · ${final}`);
});
