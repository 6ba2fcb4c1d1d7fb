/*
 * Checks the row that a quick test template produces: which number it takes, which date it gets
 * and which fields it leaves out for the user.
 */
import { expect, it } from "vitest";
import { ensayoDePlantilla, PLANTILLAS_ENSAYO } from "./plantillas";

const CAB = {
  corte: 2,
  periodos: [{ per: 2, mes: "abr 2026", estado: "Abierto", ini: "2026-04-01", fin: "2026-04-30" }],
};
/**
 * Today is a fixed argument, so the results do not depend on the day the tests run.
 */
const nuevo = (refs: string[], hoy = "2026-06-01", cab = CAB) =>
  ensayoDePlantilla(
    PLANTILLAS_ENSAYO[0]!,
    refs.map(ref => ({ ref })),
    cab,
    hoy,
  );

// E-3 counts as a row but gives no number: the larger of 3 rows and QC-002, plus one, is 4.
it("anota el ensayo sin inventar su partida, su resultado ni su conformidad", () => {
  expect(nuevo(["QC-001", "QC-002", "E-3"])).toEqual({
    ref: "QC-004",
    fecha: "2026-04-30",
    tipo: "Rotura de probetas de concreto f'c",
    norma: "NTP 339.034 / ASTM C39",
    lab: "Control de calidad en obra",
  });
});

// Two rows remain but the highest is 3, so 4 follows. A period end later than today gives way to
// today.
it("no repite un número después de borrar ni pone una fecha que no ha llegado", () => {
  expect(nuevo(["QC-002", "QC-003"])).toMatchObject({ ref: "QC-004" });
  expect(nuevo([], "2026-04-12")).toMatchObject({ fecha: "2026-04-12" });
  expect(nuevo([], "2026-04-12", { corte: null!, periodos: [] })).toMatchObject({ fecha: "2026-04-12" });
});
