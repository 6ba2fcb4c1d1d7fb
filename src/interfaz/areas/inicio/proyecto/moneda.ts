// Cambiar la moneda de la obra no convierte nada: quien ya escribió precios lo lee antes.

import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { pedirConfirmacion } from "../../../kit/dialogos";
import { formatoNumero } from "../../../nucleo/formato";
import { invocar } from "../../../nucleo/puente";

/** Donde están los precios: los del presupuesto o, si la obra empezó con su contrato, los de este. */
const PRECIOS = [
  ["recursos", "precio"],
  ["contrato", "pu"],
] as const;

async function preciosEscritos(): Promise<number[]> {
  for (const [tabla, campo] of PRECIOS) {
    const filas = await invocar<readonly Record<string, unknown>[]>("datos:listar", { tabla });
    const escritos = filas.flatMap(({ [campo]: precio }) => (precio ? Number(precio) : []));
    if (escritos.length > 0) return escritos;
  }
  return [];
}

export async function confirmarMoneda(
  obra: Readonly<Record<string, unknown>>,
  moneda: string,
): Promise<boolean> {
  const [antes, despues] = [simboloMoneda(obra), simboloMoneda({ moneda })];
  if (antes === despues) return true;
  const precios = await preciosEscritos();
  if (precios.length === 0) return true;
  const cuales =
    precios.length === 1 ? "El precio no se convierte" : `Los ${precios.length} precios no se convierten`;
  const ejemplo = formatoNumero(precios[0]);
  return pedirConfirmacion(
    "Cambiar la moneda",
    `${cuales}: ${antes} ${ejemplo} pasa a ser ${despues} ${ejemplo}.`,
    `Pasar a ${despues}`,
  );
}
