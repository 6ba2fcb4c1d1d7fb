import { describe, expect, it } from "vitest";
import { type FilaEntrada, garantiaTodosLosPagos, leerRows } from "./entrada";

const fila = (campos: Record<string, string | number | null>): FilaEntrada => ({
  id: "a",
  ord: 1,
  ...campos,
});
const congelar = (filas: FilaEntrada[]) => Object.freeze(filas.map(f => Object.freeze(f)));

describe("normalización", () => {
  it("convierte las fechas que lo son y deja lo demás como está", () => {
    const filas = [
      fila({ fecha: "2024-02-30", doc: "  ", ref: "" }),
      fila({ fecha: "30/01/2024" }),
      fila({ fecha: 1e20 }),
    ];
    expect(leerRows(filas, "costos").map(f => [f.fecha, f.doc, f.ref])).toEqual([
      [45352, "  ", null],
      ["30/01/2024", null, null],
      ["100000000000000000000", null, null],
    ]);
  });

  it("recuerda solo lo que no puede cambiar, y da lo mismo que sin recordarlo", () => {
    const sueltas = [fila({ cod: "A", desc: "" })];
    const fijas = congelar(sueltas.map(f => ({ ...f })));
    expect(leerRows(fijas, "contrato")).toEqual(leerRows(sueltas, "contrato"));
    expect(leerRows(fijas, "contrato")).toBe(leerRows(fijas, "contrato"));
    expect(leerRows(sueltas, "contrato")).not.toBe(leerRows(sueltas, "contrato"));
  });

  it("el cálculo vuelve a leer solo las filas que cambiaron", () => {
    const antes = congelar([fila({ cod: "A" }), fila({ cod: "B" }), fila({ cod: "C" })]);
    const normales = leerRows(antes, "recursos");
    const despues = leerRows(
      Object.freeze([antes[0]!, Object.freeze(fila({ cod: "X" })), antes[2]!]),
      "recursos",
    );
    expect(despues.map(f => f.cod)).toEqual(["A", "X", "C"]);
    expect([despues[0] === normales[0], despues[2] === normales[2]]).toEqual([true, true]);
  });
});

it("la garantía se prorratea en todos los pagos solo para la mype del régimen anterior", () => {
  const mype = { regimen: "Ley 30225", mype: "Sí", fecha_conv: "2024-07-03", plazo: 60 };
  expect(garantiaTodosLosPagos(fila(mype))).toBe(true);
  const otras: Record<string, string | number | null>[] = [
    { regimen: "Ley 32069" },
    { mype: "No" },
    { fecha_conv: "2024-07-02" },
    { fecha_conv: "03/07/2024" },
    { plazo_orig: 59 },
  ];
  for (const cambio of otras) expect(garantiaTodosLosPagos(fila({ ...mype, ...cambio }))).toBe(false);
  expect(garantiaTodosLosPagos(null)).toBe(false);
});
