import { afterEach, describe, expect, it, test } from "vitest";
import { f2 } from "./formato-num";
import {
  etiquetaColegiatura,
  etiquetaIdFiscal,
  etiquetaImpuesto,
  fijarContextoInternacional,
  normalizarConfigInternacional,
  PAISES_INTERNACIONALES,
} from "./internacional";
import { conMoneda, fichaMoneda, monedaConSimbolo, monedaDoc, nombreMoneda, textoEnMoneda } from "./moneda";

afterEach(() => void fijarContextoInternacional());

describe("configuración internacional", () => {
  const co = ["CO", "COP", "IVA", "NIT", "Matrícula Prof."];
  const int = ["INT", "USD", "IVA", "ID Fiscal", "Reg. Prof."];
  it.each([
    [undefined, int],
    [{ paisInternacional: " co " }, co],
    [{ paisInternacional: "XX", monedaInternacional: "XXX" }, int],
    [{ paisInternacional: "PA", monedaInternacional: "" }, ["PA", "USD", "ITBMS", "RUC", "Idoneidad JTIA"]],
    [
      { paisInternacional: "CO", impuestoEtiqueta: "x".repeat(20), idFiscalEtiqueta: "  " },
      ["CO", "COP", "x".repeat(16), "NIT", "Matrícula Prof."],
    ],
  ])("%j", (cfg, esperado) => {
    const c = normalizarConfigInternacional(cfg);
    expect([
      c.paisInternacional,
      c.monedaInternacional,
      c.impuestoEtiqueta,
      c.idFiscalEtiqueta,
      c.colegiaturaEtiqueta,
    ]).toEqual(esperado);
  });
  test("apagado, los rótulos son los peruanos", () => {
    const rotulos = () => [etiquetaImpuesto(), etiquetaIdFiscal(), etiquetaColegiatura()];
    fijarContextoInternacional({ paisInternacional: "MX" });
    expect(rotulos()).toEqual(["IGV", "RUC", "CIP N°"]);
    fijarContextoInternacional({ paisInternacional: "MX", modoInternacional: true });
    expect(rotulos()).toEqual(["IVA", "RFC", "Cédula Prof."]);
  });
  test("cada país toma su moneda de la tabla de monedas", () =>
    expect(PAISES_INTERNACIONALES.find(p => p.codigo === "CR")).toMatchObject({
      simbolo: "₡",
      nombreLargo: "COLONES COSTARRICENSES",
    }));
});

test("obra en dólares", () => {
  const sinCambio = { moneda: "USD", tipo_cambio: 0 };
  expect(monedaDoc(sinCambio)).toEqual({
    simbolo: "US$",
    detraccion:
      "Detracción (no calculada: falta el tipo de cambio en Proyecto; se deposita en soles en el Banco de la Nación)",
    ficha:
      "Dólares (US$) · sin tipo de cambio registrado: la detracción, que se deposita en soles, no se calcula",
  });
  expect(fichaMoneda({ moneda: "USD", tipo_cambio: 3.7 })).toBe(
    "Dólares (US$) · tipo de cambio de la detracción: 3.700 soles por dólar",
  );
  expect(textoEnMoneda("Soles: S/ 5 en soles, mesoles y S/5 (S/)", sinCambio)).toBe(
    "Dólares: US$ 5 en dólares, mesoles y S/5 (US$)",
  );
});

test("la moneda internacional sustituye a los soles salvo que la obra diga PEN", () => {
  fijarContextoInternacional({ modoInternacional: true, paisInternacional: "ES" });
  const textos = (moneda: string | null) => [
    conMoneda("Monto", { moneda }),
    nombreMoneda({ moneda }),
    monedaConSimbolo({ moneda }),
  ];
  expect(textos("PEN")).toEqual(["Monto (S/)", "soles", "Soles (S/)"]);
  for (const m of ["USD", null]) expect(textos(m)).toEqual(["Monto (€)", "euros", "Euros (€)"]);
  fijarContextoInternacional({ modoInternacional: true, paisInternacional: "CO" });
  expect(textoEnMoneda("Monto (S/)", null)).toBe("Monto (COP $)");
});

it.each([
  [1234567.891, "1,234,567.89"],
  [-1234.5, "-1,234.50"],
  [-123.4, "-123.40"],
  [999, "999.00"],
  [1.005, "1.00"],
  [-0.004, "0.00"],
  [-0.005, "-0.01"],
  [0, "0.00"],
  [null, "—"],
  ["5", "—"],
  [Number.POSITIVE_INFINITY, "—"],
])("f2 de %s", (x, texto) => expect(f2(x)).toBe(texto));
