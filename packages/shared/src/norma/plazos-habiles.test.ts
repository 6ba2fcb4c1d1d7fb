/*
 * Checks the Peruvian working-day calendar, from Easter and the national holidays up to the
 * deadlines that rest on them. Working-day sums skip weekends and holidays, while calendar-day
 * deadlines count straight through and move only when they land on a non-working day. Dates go in
 * and out as ISO text, and a time part does not change the day.
 */
import { expect, it, test } from "vitest";
import {
  diasEntre,
  fechaPe,
  feriadosDe,
  feriadosNacionales,
  Habiles,
  pascua,
  primerHabilDelMes,
  venceCalendario,
} from "./plazos-habiles";

test("Pascua y feriados", () => {
  expect([2024, 2025, 2026, 2027, 2028].map(pascua)).toEqual([
    "2024-03-31",
    "2025-04-20",
    "2026-04-05",
    "2027-03-28",
    "2028-04-16",
  ]);
  const de2026 = feriadosNacionales(2026);
  expect(de2026).toHaveLength(16);
  expect(de2026.slice(0, 4)).toEqual(["2026-01-01", "2026-04-02", "2026-04-03", "2026-05-01"]);
});

test("plazos en días hábiles", () => {
  const h = new Habiles();
  expect(["2026-07-28", "2023-12-08", "2025-06-30", "2025-06-28T08:00"].map(d => h.esHabil(d))).toEqual([
    false,
    false,
    true,
    false,
  ]);
  // From Friday the 24th, one day gives Monday the 27th; the second jumps the holidays of the 28th
  // and 29th.
  expect([0, 1, 2].map(n => h.sumar("2026-07-24T10:00", n))).toEqual([
    "2026-07-24",
    "2026-07-27",
    "2026-07-30",
  ]);
  expect(h.sumar("2026-12-31", 1)).toBe("2027-01-04");
  expect(h.entre("2026-07-24", "2026-07-24")).toBe(0);
  expect(h.entre("2026-07-24", "2026-07-27")).toBe(1);
  // A reversed range gives 0, not a negative count.
  expect(h.entre("2026-07-27", "2026-07-24")).toBe(0);
});

// Eight days from the 20th land on the 28th, a holiday, so the deadline moves to the 30th, or the
// 31st if the 30th is also declared non-working.
it.each([
  ["2026-07-20", 8, undefined, "2026-07-30"],
  ["2026-07-20", 8, "2026-07-30", "2026-07-31"],
  ["2026-07-20", 1, new Habiles("2026-07-21"), "2026-07-22"],
])("%s más %d días calendario", (desde, n, calendario, vence) =>
  expect(venceCalendario(desde, n, calendario)).toBe(vence),
);

test("días no laborables de la obra: lo que no es fecha se ignora", () => {
  const extra = "2026-03-02; 3/3/2026, huelga 2026-13-01";
  // The filter keeps month 13 so that an invalid date let through would show up.
  const propios = [...feriadosDe(extra, [2026, 2026])].filter(d => /-(03|13)-/.test(d));
  expect(propios).toEqual(["2026-03-02", "2026-03-03"]);
  expect(new Habiles(7).extra).toBe("");
});

test("fechas sueltas", () => {
  expect(primerHabilDelMes("2027-01-20")).toBe("2027-01-04");
  expect([fechaPe("2026-07-28T10:00"), fechaPe(""), fechaPe(null)]).toEqual(["28/07/2026", "", ""]);
  // Unlike entre, this difference is signed.
  expect(diasEntre("2026-03-01T23:00", "2026-02-27")).toBe(-2);
});
