// Las valorizaciones independientes del período, como anexo de su valorización.
import { f2 } from "../../../../common/formato-num";
import {
  type BloqueValorizacion,
  CIFRAS_BLOQUE,
  docDeBloque,
  rotuloBloque,
  type ValorizacionPorTipo,
} from "../../../servicios/ejecucion/valorizaciones-independientes-tipos";
import { esc } from "../../pagina";
import { cabecera, conSigno, nota, num, seccion, textos } from "../../piezas";

/** Vacío cuando el período se presenta en una sola valorización. */
export function htmlIndependientes(v: ValorizacionPorTipo): string {
  if (!v.activo || v.bloques.length < 2) return "";
  const { bloques, consolidado, redondeo } = v;
  const filas = bloques.map(
    bloque =>
      `<tr>${textos(rotuloBloque(bloque))}${CIFRAS_BLOQUE.map(([clave]) => conSigno(bloque[clave])).join("")}</tr>`,
  );
  const total = `<tr class="tot"><td colspan="8">Consolidado (lo que se paga)</td>${num(consolidado.sub)}${num(consolidado.igv)}${num(consolidado.tot)}</tr>`;
  const diferencia =
    redondeo === 0
      ? ""
      : `<tr><td colspan="9">${esc(v.rotuloRedondeo)}</td>${v.cuadra ? conSigno(redondeo) : "<td></td>"}${conSigno(redondeo)}</tr>`;
  const titulos = ["Valorización", ...CIFRAS_BLOQUE.map(([, titulo]) => titulo)];
  return seccion(
    `Valorizaciones independientes del período (${v.cita})`,
    [
      `<table>${cabecera(titulos, 1)}<tbody>${filas.join("")}${total}${diferencia}</tbody></table>`,
      v.reajDif ? nota(enLiquidacion(bloques)) : "",
      ...bloques.map(({ pen }) =>
        pen === undefined
          ? ""
          : nota(
              `«Otros» de la obra principal incluye la penalidad del período descontada antes del IGV (−${f2(pen)}): su subtotal y el del consolidado son la base imponible del IGV (subtotal − penalidad).`,
            ),
      ),
      v.aviso ? nota(v.aviso, true) : "",
      ...bloques.filter(({ tipo }) => tipo !== "OP").map(detalle),
      nota(
        `Las amortizaciones, las deducciones de reajuste, la retención por atraso y la regularización van en la valorización de obra principal. ${v.notaMm} Cada adicional conserva el importe calculado con su propia fórmula.`,
      ),
    ].join(""),
    "salto",
  );
}

function enLiquidacion(bloques: readonly BloqueValorizacion[]): string {
  const informados = bloques.flatMap(bloque => {
    const { info } = bloque;
    if (!info) return [];
    const partes = [
      `reajuste ${f2(info.reaj)}`,
      ...(info.deducciones === 0 ? [] : [`deducciones ${f2(info.deducciones)}`]),
      ...(info.otros === 0 ? [] : [`regularización ${f2(info.otros)}`]),
    ];
    return [`${docDeBloque(bloque) || bloque.tipo}: ${partes.join(", ")}`];
  });
  const comoInformacion = informados.length > 0 ? ` Como información: ${informados.join("; ")}.` : "";
  return `El reajuste, sus deducciones, la retención por atraso y la regularización se pagan en la liquidación (RLGCP 209.4) y no entran en el subtotal de estas valorizaciones.${comoInformacion}`;
}

function detalle(bloque: BloqueValorizacion): string {
  const filas = bloque.lineas.map(
    ({ cod, desc, cant, monto }) => `<tr>${textos(cod, desc)}${num(cant)}${num(monto)}</tr>`,
  );
  return `<h3>${esc(rotuloBloque(bloque))}</h3><table>${cabecera(["Código", "Partida", "Cantidad del período", "Monto"], 2)}<tbody>${filas.join("")}</tbody></table>`;
}
