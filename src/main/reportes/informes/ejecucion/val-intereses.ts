// La valorización de los intereses legales por pagos tardíos.

import { ErrorUsuario } from "@marevia/shared/base/errores";
import { r2 } from "@marevia/shared/base/round";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { citaIntereses } from "@marevia/shared/norma/regimen";
import { mesDeLaObra } from "../../../servicios/ejecucion/seace-ficha";
import { interesesDelPeriodo, MSG_SIN_INTERESES } from "../../../servicios/ejecucion/seace-intereses";
import { numero } from "../../../servicios/filas";
import { segun } from "../../../servicios/item-control";
import type { CtxReporte, Cuerpo } from "../../contexto";
import { firmasObra } from "../../firmas";
import { CIFRA, columnas, lista, TEXTO, total, vacia } from "../../lista";
import { n4 } from "../../pagina";
import { nota, num, seccion } from "../../piezas";

const INTERESES = columnas<ReturnType<typeof interesesDelPeriodo>[number]>(
  ["Cobro", i => i.ref, TEXTO],
  ["Valorización", i => i.per ?? "—", TEXTO],
  ["Monto pagado tarde", i => i.importe, CIFRA],
  ["Vencimiento", i => fechaPe(i.vence), TEXTO],
  ["Pago", i => fechaPe(i.pago), TEXTO],
  ["Días", i => i.dias, dias => n4(dias, 0)],
  ["Factor", i => i.factor, factor => (factor === null ? "—" : n4(factor, 6))],
  ["Interés", i => i.interes, CIFRA],
  ["Método", i => i.metodo, TEXTO],
);

export function pdfValorizacionIntereses({ sesion, resultado, proyecto, opciones }: CtxReporte): Cuerpo {
  const per = numero(opciones.per) ?? numero(resultado().config.corte) ?? 1;
  const intereses = interesesDelPeriodo(sesion, per);
  if (intereses.length === 0) throw new ErrorUsuario(MSG_SIN_INTERESES(per));
  const suma = r2(intereses.reduce((s, { interes }) => s + (interes ?? 0), 0));
  const sinTasa = intereses.filter(({ interes }) => interes === null).length;
  const falta =
    sinTasa === 0
      ? ""
      : nota(
          `Falta la tasa o los factores del interés legal en Proyecto: el total no incluye ${segun(sinTasa, "un pago", `${sinTasa} pagos`)}.`,
          true,
        );
  return {
    subtitulo: `Período ${per}`,
    cuerpo: seccion(
      `Valorización de intereses legales · período ${per} (${mesDeLaObra(sesion, per)})`,
      `${lista(INTERESES, [...intereses, total("Total de intereses legales", num(suma), vacia())])}${falta}
${nota(`Intereses de los pagos de valorizaciones hechos después de su vencimiento, en el mes en que se pagaron (cálculo referencial con la tasa o los factores de Proyecto). ${citaIntereses(proyecto)} Adjunte la copia de las tasas de interés legal (Directiva 018-2025-OECE-CD, anexo, 14f).`)}${firmasObra(proyecto)}`,
    ),
  };
}
