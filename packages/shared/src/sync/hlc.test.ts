import { describe, expect, it } from "vitest";
import { createHlc, parseHlc } from "./hlc";

const HORA = 3_600_000;
const T = 1_700_000_000_000;

describe("reloj lógico", () => {
  it("ordena sucesos del mismo milisegundo y pasa al siguiente cuando se acaban", () => {
    const reloj = createHlc("a", () => T);
    const sellos = Array.from({ length: 10_001 }, () => reloj.tick());
    expect(sellos.slice(0, 2)).toEqual([`${T}:0000:a`, `${T}:0001:a`]);
    expect(sellos.at(-1)).toBe(`${T + 1}:0000:a`);
    expect(sellos.every((s, i) => i === 0 || sellos[i - 1]! < s)).toBe(true);
  });

  it("no retrocede con la hora del equipo ni al reabrir", () => {
    let ahora = T;
    const reloj = createHlc("a", () => ahora, `${T + 5}:0007:b`);
    expect(reloj.tick()).toBe(`${T + 5}:0008:a`);
    ahora = T + 6;
    expect([reloj.tick(), reloj.last()]).toEqual([`${T + 6}:0000:a`, `${T + 6}:0000:a`]);
  });

  it.each([
    ["de otro equipo, 2 horas adelante", `${T + 2 * HORA}:0003:b`, `${T + 2 * HORA}:0004:a`],
    ["del mismo milisegundo", `${T}:0009:b`, `${T}:0010:a`],
    ["anterior", `${T - 9}:0009:b`, `${T}:0001:a`],
    ["25 horas adelante", `${T + 25 * HORA}:0000:b`, `${T}:0000:a`],
    ["ilegible", "ayer", `${T}:0000:a`],
  ])("al recibir un sello %s queda en el mayor creíble", (_, remoto, esperado) => {
    const reloj = createHlc("a", () => T);
    reloj.tick();
    reloj.receive(remoto);
    expect(reloj.last()).toBe(esperado);
  });

  it("el nodo admite cualquier texto, pero no falta", () => {
    expect(parseHlc(`${T}:0012:bib-import:2`)).toEqual({ ms: T, c: 12, nodo: "bib-import:2" });
    for (const sello of [`${T}:0012:`, `${T}:12:a`, ""]) expect(parseHlc(sello)).toBeNull();
  });
});
