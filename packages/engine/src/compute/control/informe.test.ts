/*
 * Checks the monthly report and the panel against the same obra: a contract of 10,000 of direct
 * cost and a calendar whose second row is the cutoff period. The helpers build that obra, let a
 * case change the row, the cutoff, the costs or the contract, and add the extra data the panel
 * needs. The cases cover the normal reading and what is shown when the cutoff or the contract is
 * missing.
 */
import { describe, expect, it } from "vitest";
import type { FilaCal } from "../../tipos";
import { NAE } from "../../util/xl";
import { type Campos, proyecto, tabla } from "../obra-de-prueba";
import { informe } from "./informe";
import { OBRA, obraValorizada, partida } from "./obra-de-prueba";
import { type DatosPanel, panel } from "./panel";

/**
 * Against the 10,000 contract, 2,500 programmed and 2,000 executed give the 25.0% and 20.0% of the
 * texts. The empty `dr` and the "n.a." in `cpi` stand where a number could be, so the sums and
 * texts must cope with both.
 */
const FEBRERO: Partial<FilaCal> = {
  mes: "Feb-24",
  estado: "Abierto",
  cdpa: 2500,
  cdea: 2000,
  spi: 0.8,
  cpi: "n.a.",
  reaj: 100,
  ddir: 20,
  dmat: 5,
  rreg: -10,
  dav: 2,
  dr: "",
  adir: 300,
  amat: 50,
  aav: 7,
  neto: 1500,
};

function obra(
  fila: Partial<FilaCal> = {},
  corte = 2,
  costos: Campos[] = [],
  contrato = [partida("A", 100, 100)],
) {
  // The cutoff row is found by position, `corte` − 1, so the empty first row is what makes
  // February period 2.
  return obraValorizada(
    {
      proyecto: proyecto({ ...OBRA, cliente: "Municipalidad", spi_umbral: 0.9 }),
      contrato: tabla(contrato),
      costos: tabla(costos),
    },
    [{}, { ...FEBRERO, ...fila }],
    corte,
  );
}
function panelDe(v: ReturnType<typeof obra>, datos: Partial<DatosPanel> = {}) {
  const cap = (i: number) => ({ item: `0${i}`, desc: "Obras preliminares y provisionales", vig: i * 10 });
  return panel(v.ctx, {
    ...v.obra,
    bloqueos: 0,
    listoParaCerrar: true,
    totalVigente: 13_570,
    capitulos: [1, 2, 3].map(cap),
    ...datos,
  });
}

describe("informe mensual", () => {
  it("resume el período y lee su avance", () => {
    const { ctx, obra: o } = obra();
    const hoja = informe(ctx, o, 3);
    expect(hoja.titulo).toBe("Puente · Período 2 (Feb-24) · Abierto");
    // 100 − 20 − 5 − 10 − 2
    expect(hoja.derecha).toMatchObject({ reajNeto: 63, amort: 357, neto: 1500 });
    expect(hoja.izquierda).toMatchObject({ cdvig: 10_000, avance: 0.2, cpi: "n.a." });
    expect(hoja.lectura).toBe(
      "El avance económico acumulado a costo directo es 20.0% frente a 25.0% programado. El SPI está por debajo del umbral definido; documente causas y medidas. Bitácora: 3 registros abiertos.",
    );
  });

  it("lo que no se puede calcular pide revisión", () => {
    const sinContrato = obra({}, 2, [], []);
    expect(informe(sinContrato.ctx, sinContrato.obra, 0)).toMatchObject({
      izquierda: { avance: "Revisar" },
      lectura: "Complete contrato, programa y avances del período para generar la lectura.",
    });
    // With 36 periods at most, 99 finds no row. The title and `cdpa` keep the error itself, unlike
    // the indicators that fall back to "Revisar".
    const sinCorte = obra({}, 99);
    expect(informe(sinCorte.ctx, sinCorte.obra, 0)).toMatchObject({ titulo: NAE, izquierda: { cdpa: NAE } });
  });
});

describe("panel", () => {
  it("muestra el estado del corte y sus indicadores", () => {
    const hoja = panelDe(obra());
    expect(hoja.titulo).toBe("Puente · Municipalidad");
    expect(hoja.estado).toBe(
      "Período 2 · Feb-24 · Abierto · Cierres: 0 · Bloqueos en Revisión: 0 · Listo para cerrar",
    );
    expect(hoja.kpis).toMatchObject({
      contratoSub: "Costo directo vigente: 10,000.00",
      avance: 0.2,
      avanceSub: "Programado al corte: 25.0%",
      spiSub: "Por debajo del umbral (0.90)",
      cpiSub: "Sin costos reales registrados",
    });
    // The label joins the item with the first 24 characters of the description. Index 3 has no
    // chapter behind it: its label is empty and its value is the error.
    expect([hoja.capCat[2], hoja.capCat[3]]).toEqual(["03 Obras preliminares y pro", ""]);
    expect(hoja.capVal.slice(2, 4)).toEqual([30, NAE]);
  });

  it("sin corte válido lo pide; sin contrato el avance no aplica", () => {
    const hoja = panelDe(obra({}, 99));
    expect(hoja.estado).toBe("Elija el período de corte (1 a 36) en la celda de la derecha");
    expect(hoja.kpis).toMatchObject({ neto: "REVISAR", netoSub: "", spi: "REVISAR" });
    expect(panelDe(obra({}, 2, [], [])).kpis).toMatchObject({ avance: "n.a.", avanceSub: "" });
    expect(panelDe(obra({ spi: "n.a." })).kpis.spiSub).toBe("Sin programa al corte");
  });

  it("suma por tipo los costos sin observaciones hasta el corte", () => {
    const costo = (fecha: string, importe: number, campos: Campos = {}) => ({
      fecha,
      importe,
      tipo: "Equipo",
      doc: "F-1",
      ...campos,
    });
    // Only 100 + 20 of "Equipo" and the 3 of "Otro" count: the 7 falls in March, after the cutoff,
    // and the 5 has no document, which leaves it with an observation. The totals follow the order
    // of TIPOS_COSTO, so they land in the third and sixth places.
    const costos = [
      costo("2024-01-05", 100),
      costo("2024-02-28", 20),
      costo("2024-03-01", 7),
      costo("2024-02-01", 5, { doc: null }),
      costo("2024-02-01", 3, { tipo: "Otro" }),
    ];
    expect(panelDe(obra({}, 2, costos)).costoTipo).toEqual([0, 0, 120, 0, 0, 3]);
  });
});
