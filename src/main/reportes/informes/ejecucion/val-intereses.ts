// La valorización de los intereses legales por pagos tardíos.
import { ErrorUsuario } from "@marevia/shared/errores";
import { citaIntereses } from "@marevia/shared/regimen";
import { r2 } from "@marevia/shared/round";
import { fechaPe } from "../../../../common/plazos-habiles";
import { mesDeLaObra } from "../../../servicios/ejecucion/seace-ficha";
import { interesesDelPeriodo, MSG_SIN_INTERESES } from "../../../servicios/ejecucion/seace-intereses";
import { numero } from "../../../servicios/filas";
import { segun } from "../../../servicios/item-control";
import type { CtxReporte, Cuerpo } from "../../contexto";
import { firmasObra } from "../../firmas";
import { celda, nota, num, seccion, textos } from "../../piezas";

const TITULOS = [
  ...["Cobro", "Valorización", "Monto pagado tarde", "Vencimiento", "Pago", "Días", "Factor", "Interés"],
  "Método",
];
const CIFRAS = new Set(["Monto pagado tarde", "Días", "Factor", "Interés"]);
const CABECERA = `<thead><tr>${TITULOS.map(t => `<th${CIFRAS.has(t) ? ' class="n"' : ""}>${t}</th>`).join("")}</tr></thead>`;

export function pdfValorizacionIntereses({ sesion, resultado, proyecto, opciones }: CtxReporte): Cuerpo {
  const per = numero(opciones.per) ?? numero(resultado().config.corte) ?? 1;
  const intereses = interesesDelPeriodo(sesion, per);
  if (intereses.length === 0) throw new ErrorUsuario(MSG_SIN_INTERESES(per));
  const filas = intereses.map(
    i =>
      `<tr>${textos(i.ref, i.per ?? "—")}${num(i.importe)}${textos(fechaPe(i.vence), fechaPe(i.pago))}${num(i.dias, 0)}${i.factor === null ? celda("—") : num(i.factor, 6)}${num(i.interes)}${textos(i.metodo)}</tr>`,
  );
  const total = r2(intereses.reduce((s, { interes }) => s + (interes ?? 0), 0));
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
      `<table>${CABECERA}<tbody>${filas.join("")}<tr class="tot"><td colspan="7">Total de intereses legales</td>${num(total)}<td></td></tr></tbody></table>${falta}
${nota(`Intereses de los pagos de valorizaciones hechos después de su vencimiento, en el mes en que se pagaron (cálculo referencial con la tasa o los factores de Proyecto). ${citaIntereses(proyecto)} Adjunte la copia de las tasas de interés legal (Directiva 018-2025-OECE-CD, anexo, 14f).`)}${firmasObra(proyecto)}`,
    ),
  };
}
