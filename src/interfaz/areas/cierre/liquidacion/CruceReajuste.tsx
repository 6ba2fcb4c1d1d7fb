// El cruce del reajuste entre la liquidación económica y el F-01, si hay retención por atraso.
import type { Vistas } from "../../../../respuestas";
import { numeroOGuion, numeroONulo, redondearCentimos } from "../../../nucleo/formato";

/** Desde cuándo una cifra se lee distinta de 0.00. */
const MEDIO_CENTIMO = 0.005;

/** Con reajuste retenido por atraso, de dónde sale el neto que reconoce el F-01. */
export function CruceReajuste({ filas }: Pick<Vistas["liquidacion"]["liquidacion"], "filas">) {
  const valor = (clave: string) => numeroONulo(filas.find(fila => fila.clave === clave)?.valor) ?? 0;
  const retenido = valor("reajusteRetenido");
  if (Math.abs(retenido) < MEDIO_CENTIMO) return null;
  const reajustes = valor("reajustes");
  const deducciones = valor("deducciones") + valor("deduccionesAvance");
  const regularizaciones = valor("regularizaciones");
  const neto = redondearCentimos(reajustes - deducciones - retenido + regularizaciones);
  return (
    <p className="bloque-nota">
      Cruce con Liquidación del contrato (F-01): reajuste neto valorizado = <b>{numeroOGuion(neto)}</b>{" "}
      (reajustes {numeroOGuion(reajustes)} − deducciones {numeroOGuion(deducciones)} − retención por atraso
      D.S. 011-79-VC 7.B de {numeroOGuion(retenido)} + regularizaciones {numeroOGuion(regularizaciones)}).
    </p>
  );
}
