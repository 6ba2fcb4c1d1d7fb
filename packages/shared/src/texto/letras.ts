// Importes en letras, como se escriben al pie de un presupuesto: en mayúsculas y sin tildes.
import { importeVisible } from "../base/centimos";
import { contextoInternacional, MONEDAS_INTERNACIONALES, monedaInternacionalDe } from "./internacional";
import { SOLES } from "./moneda";

const UNIDADES = [
  "",
  ..."UN DOS TRES CUATRO CINCO SEIS SIETE OCHO NUEVE DIEZ ONCE DOCE TRECE CATORCE QUINCE".split(" "),
  ..."DIECISEIS DIECISIETE DIECIOCHO DIECINUEVE VEINTE VEINTIUN VEINTIDOS VEINTITRES".split(" "),
  ..."VEINTICUATRO VEINTICINCO VEINTISEIS VEINTISIETE VEINTIOCHO VEINTINUEVE".split(" "),
];
const DECENAS = " DIEZ VEINTE TREINTA CUARENTA CINCUENTA SESENTA SETENTA OCHENTA NOVENTA".split(" ");
const CENTENAS =
  " CIENTO DOSCIENTOS TRESCIENTOS CUATROCIENTOS QUINIENTOS SEISCIENTOS SETECIENTOS OCHOCIENTOS NOVECIENTOS".split(
    " ",
  );

const unir = (...partes: (string | undefined)[]): string => partes.filter(Boolean).join(" ");

/** De 0 a 999, con la forma corta "UN". */
function tresCifras(n: number): string {
  if (n === 100) return "CIEN";
  const resto = n % 100;
  const unidad = UNIDADES[resto % 10];
  const menor = resto < 30 ? UNIDADES[resto] : unir(DECENAS[Math.floor(resto / 10)], unidad && `Y ${unidad}`);
  return unir(CENTENAS[Math.floor(n / 100)], menor);
}

/** Un número entero menor de 10^15. */
export function enteroALetras(n: number): string {
  if (n === 0) return "CERO";
  const grupo = (potencia: number) => Math.floor(n / 10 ** potencia) % 1000;
  const [billones = 0, milMillones = 0, millones = 0, miles = 0] = [12, 9, 6, 3].map(grupo);
  const enMiles = (x: number) => (x === 1 ? "MIL" : unir(tresCifras(x), "MIL"));
  return unir(
    billones === 1 ? "UN BILLON" : billones ? `${tresCifras(billones)} BILLONES` : "",
    milMillones ? enMiles(milMillones) : "",
    millones === 1 && !milMillones
      ? "UN MILLON"
      : millones || milMillones
        ? unir(tresCifras(millones), "MILLONES")
        : "",
    miles ? enMiles(miles) : "",
    // Solo el final del número lleva la forma completa.
    tresCifras(n % 1000).replace(/UN$/, "UNO"),
  );
}

/** Nombre de la moneda a partir de su código o su símbolo. */
export function nombreMonedaLargo(moneda?: string | null): string {
  const texto = (moneda ?? "").trim().toUpperCase();
  const conocida = MONEDAS_INTERNACIONALES.find(m => m.codigo === texto || m.simbolo.toUpperCase() === texto);
  if (conocida && texto !== "USD") return conocida.nombreLargo;
  const { modoInternacional, monedaInternacional } = contextoInternacional();
  if (modoInternacional && texto !== "PEN" && texto !== SOLES) {
    return monedaInternacionalDe(monedaInternacional).nombreLargo;
  }
  if (texto === "USD" || texto === "$" || /D[OÓ]LAR/.test(texto)) return "DOLARES AMERICANOS";
  return texto.includes("EURO") ? "EUROS" : "SOLES";
}

/** Vacío cuando el importe no se puede escribir. */
export function montoEnLetras(monto: number, moneda?: string | null): string {
  const total = Math.round(importeVisible(Math.abs(monto)) * 100);
  if (!Number.isSafeInteger(total)) return "";
  const cts = String(total % 100).padStart(2, "0");
  const signo = monto < 0 ? "MENOS " : "";
  return `SON : ${signo}${enteroALetras(Math.floor(total / 100))} Y ${cts}/100 ${nombreMonedaLargo(moneda)}`;
}
