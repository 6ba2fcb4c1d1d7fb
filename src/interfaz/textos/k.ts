// El coeficiente de reajuste K y los coeficientes de adelanto, como se leen en pantalla.

import { estadoKa } from "@marevia/shared/indices/ka";
import { esErrorMotor, MOTIVO_FALTA_INDICE } from "@marevia/shared/texto/valor-motivo";
import { formatoNumero, textoCadena } from "../nucleo/formato";

export function formatoK(valor: unknown, dec = 3): string {
  if (typeof valor === "number") return formatoNumero(valor, dec);
  return esErrorMotor(valor) ? MOTIVO_FALTA_INDICE : textoCadena(valor);
}

/** "No aplica", "No se usa" o "Falta" cuando el coeficiente no es un número. */
export function textoNumeroAplica(valor: unknown, dec: number, aplica: boolean, seUsa = true): string {
  const estado = estadoKa(valor, aplica, seUsa);
  return typeof estado === "number" ? formatoNumero(estado, dec) : estado;
}
