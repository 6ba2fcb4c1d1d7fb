/*
 * Checks the control of closed periods on a small obra with two partidas and one close whose
 * amounts agree with each other. A case changes one piece of that base (a stored amount, the
 * detail rows, the avances or the calculation version) and states the verdict expected for period
 * 1. The last test covers imported closes, where the control number is handed out instead of
 * compared.
 */
import { describe, expect, it } from "vitest";
import { type Campos, proyecto, tabla } from "../obra-de-prueba";
import { cierresControl, controlDeImportados, numeroDeControl } from "./cierres";
import { avance, OBRA, obraValorizada, partida } from "./obra-de-prueba";

/**
 * Each mper is cper × pu, 10 × 100 and 5 × 20, so the rows add up to the 1,100 stored as cd in
 * CIERRE. The control number in CIERRE is taken from these rows once, so a case that passes other
 * rows is compared with the number of the unchanged ones.
 */
const DETALLE: Campos[] = [
  { per: 1, cod: "A", cper: 10, cacum: 10, pu: 100, mper: 1000 },
  { per: 1, cod: "B", cper: 5, cacum: 5, pu: 20, mper: 100 },
];
// 1,100 + 110 de gastos + 55 de utilidad = 1,265; con 63.25 de reajuste y 200 de amortización, 1,128.25.
const CIERRE: Campos = {
  per: 1,
  estado: "Cerrado",
  cd: 1100,
  gg: 110,
  ut: 55,
  v: 1265,
  reaj: 63.25,
  ddir: 0,
  dmat: 0,
  adir: 200,
  amat: 0,
  rreg: 0,
  sub: 1128.25,
  igv: 203.09,
  tot: 1331.34,
  ret: 0,
  neto: 1331.34,
  ctrl: numeroDeControl(DETALLE),
};
const AVANCES = [avance("2024-01-10", "A", 10), avance("2024-01-20", "B", 5)];

interface Caso {
  cierre?: Campos;
  detalle?: Campos[];
  avances?: Campos[];
  version?: string;
}
/**
 * `cierre` is merged field by field over CIERRE, while `detalle` and `avances` replace their whole
 * table.
 */
function controlar({ cierre, detalle = DETALLE, avances = AVANCES, version = "2" }: Caso) {
  const { ctx, obra } = obraValorizada({
    proyecto: proyecto({ ...OBRA, version_calculo: version }),
    contrato: tabla([partida("A", 50, 100), partida("B", 50, 20)]),
    avances: tabla(avances),
    cierres: tabla([{ ...CIERRE, ...cierre }]),
    cierreDetalle: tabla(detalle),
  });
  return cierresControl(ctx, obra.cierres, obra.detalle, obra.avances, obra.calcAvances);
}

describe("integridad de un cierre", () => {
  const segundo: Campos = { per: 2, cod: "A", cper: 0, cacum: 10, pu: 100, mper: 0 };
  // Without the 63.25 of reajuste the subtotal is 1,265 − 200 = 1,065; with 191.70 of IGV the
  // total is 1,256.70. `reaj` keeps its 63.25, so the row agrees only if the check leaves it out.
  const diferido: Campos = { reaj_dif: "Sí", sub: 1065, igv: 191.7, tot: 1256.7, neto: 1256.7 };

  it.each<[string, Caso, string]>([
    ["está como se cerró", {}, "Íntegro"],
    ["cambió un monto del detalle", { detalle: [{ ...DETALLE[0], mper: 1000.01 }, DETALLE[1]!] }, "Alterado"],
    ["cambió una cantidad acumulada", { detalle: [{ ...DETALLE[0], cacum: 11 }, DETALLE[1]!] }, "Alterado"],
    ["falta una fila", { detalle: [DETALLE[0]!] }, "Alterado"],
    ["otro período quedó en medio", { detalle: [DETALLE[0]!, segundo, DETALLE[1]!] }, "Alterado"],
    ["otro período quedó después", { detalle: [...DETALLE, segundo] }, "Íntegro"],
    ["el subtotal no suma", { cierre: { sub: 1128.26 } }, "Alterado"],
    ["su reajuste va a la liquidación", { cierre: diferido }, "Íntegro"],
    ["la versión 1 no difiere el reajuste", { cierre: diferido, version: "1" }, "Alterado"],
    [
      "amortizó el adelanto por avance",
      { cierre: { ...diferido, aav: 100, sub: 965, tot: 1156.7, neto: 1156.7 } },
      "Íntegro",
    ],
    // 1,128.25 − 10 = 1,118.25; con 201.29 de IGV, 1,319.54.
    [
      "la penalidad bajó la base del IGV",
      { cierre: { pen: 10, igv: 201.29, tot: 1319.54, neto: 1319.54 } },
      "Íntegro",
    ],
    ["y se descontó otra vez", { cierre: { pen: 10, igv: 201.29, tot: 1319.54, neto: 1309.54 } }, "Alterado"],
    ["la penalidad se descontó después del IGV", { cierre: { pen: 10, neto: 1321.34 } }, "Íntegro"],
  ])("%s", (_, caso, esperado) => {
    expect(controlar(caso)[0]?.integ).toBe(esperado);
  });

  it("un período abierto no se controla", () => {
    expect(controlar({ cierre: { estado: "Abierto" } })[0]).toEqual({
      per: 1,
      ctrlv: "",
      integ: "",
      avq: "",
    });
  });
});

describe("avances de un período cerrado", () => {
  const CAMBIARON = "Revisar: los avances del período cambiaron";

  // Quantity and value are both compared. Moving the 5 units from B to A keeps 15 units but raises
  // the value from 1,100 to 1,500; moving them to February leaves period 1 with 10 units and
  // 1,000.
  it.each<[string, Campos[], string]>([
    ["los mismos", AVANCES, "OK"],
    ["uno más aprobado", [...AVANCES, avance("2024-01-31", "A", 1)], CAMBIARON],
    ["uno más en borrador", [...AVANCES, avance("2024-01-31", "A", 1, { estado: "Borrador" })], "OK"],
    ["la misma cantidad en otra partida", [AVANCES[0]!, avance("2024-01-20", "A", 5)], CAMBIARON],
    ["uno pasó a otro período", [AVANCES[0]!, avance("2024-02-01", "B", 5)], CAMBIARON],
  ])("%s", (_, avances, esperado) => {
    // `integ` stays intact in all these cases because it reads the close and its detail, not the
    // avances.
    expect(controlar({ avances })[0]).toMatchObject({ integ: "Íntegro", avq: esperado });
  });
});

it("un cierre importado recibe el control de este programa solo si está íntegro", () => {
  // The foreign number 123 must not matter, since the amounts of period 1 agree. Period 2 stores a
  // subtotal of 1 against a computed 1,128.25, so it gets no entry.
  const { obra } = obraValorizada({
    cierres: tabla([
      { ...CIERRE, ctrl: 123 },
      { ...CIERRE, per: 2, sub: 1 },
    ]),
    cierreDetalle: tabla([...DETALLE, ...DETALLE.map(d => ({ ...d, per: 2 }))]),
  });
  const controles = controlDeImportados([...obra.cierres.values()], obra.detalle);
  expect([...controles]).toEqual([[1, CIERRE.ctrl]]);
});
