import { afterEach, expect, it, test } from "vitest";
import { fijarContextoInternacional } from "./internacional";
import { enteroALetras, montoEnLetras, nombreMonedaLargo } from "./letras";

afterEach(() => void fijarContextoInternacional());

it.each([
  [0, "CERO"],
  [1, "UNO"],
  [21, "VEINTIUNO"],
  [100, "CIEN"],
  [101, "CIENTO UNO"],
  [115, "CIENTO QUINCE"],
  [131, "CIENTO TREINTA Y UNO"],
  [200, "DOSCIENTOS"],
  [1_000, "MIL"],
  [1_100, "MIL CIEN"],
  [21_000, "VEINTIUN MIL"],
  [121_000, "CIENTO VEINTIUN MIL"],
  [1_000_000, "UN MILLON"],
  [2_500_000, "DOS MILLONES QUINIENTOS MIL"],
  [1_000_000_000, "MIL MILLONES"],
  [1_001_000_000, "MIL UN MILLONES"],
  [2_001_000_000, "DOS MIL UN MILLONES"],
  [1_000_001_000_000, "UN BILLON UN MILLON"],
  [21_000_000_042, "VEINTIUN MIL MILLONES CUARENTA Y DOS"],
])("%d", (n, letras) => expect(enteroALetras(n)).toBe(letras));

it.each([
  [1234.56, "PEN", "SON : MIL DOSCIENTOS TREINTA Y CUATRO Y 56/100 SOLES"],
  [-15.5, "US$", "SON : MENOS QUINCE Y 50/100 DOLARES AMERICANOS"],
  [2.675, "S/", "SON : DOS Y 68/100 SOLES"],
  [0.999, null, "SON : UNO Y 00/100 SOLES"],
  [1e15, "PEN", ""],
  [Number.NaN, "PEN", ""],
])("%d %s", (monto, moneda, linea) => expect(montoEnLetras(monto, moneda)).toBe(linea));

test("nombre de la moneda, con y sin modo internacional", () => {
  const nombres = () => ["USD", "US$", "PEN", "S/", "mxn $", "Dólares", ""].map(nombreMonedaLargo);
  const dolar = "DOLARES AMERICANOS";
  expect(nombres()).toEqual([dolar, dolar, "SOLES", "SOLES", "PESOS MEXICANOS", dolar, "SOLES"]);
  fijarContextoInternacional({ modoInternacional: true, paisInternacional: "ES" });
  expect(nombres()).toEqual(["EUROS", dolar, "SOLES", "SOLES", "PESOS MEXICANOS", "EUROS", "EUROS"]);
});
