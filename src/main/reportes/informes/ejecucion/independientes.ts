// Las valorizaciones independientes del período, como anexo de su valorización.

import { f2 } from "@marevia/shared/texto/formato-num";
import {
  type BloqueValorizacion,
  CIFRAS_BLOQUE,
  docDeBloque,
  rotuloBloque,
  type ValorizacionPorTipo,
} from "../../../servicios/ejecucion/valorizaciones-independientes-tipos";
import { CIFRA, CON_SIGNO, columnas, lista, pie, TEXTO, total, vacia } from "../../lista";
import { esc } from "../../pagina";
import { conSigno, nota, num, seccion } from "../../piezas";

/**
 * The figure columns come from CIFRAS_BLOQUE, so adding one there adds it here.
 */
const BLOQUES = columnas<BloqueValorizacion>(
  ["Valorización", rotuloBloque, TEXTO],
  ...CIFRAS_BLOQUE.map(
    ([clave, titulo]) => [titulo, (bloque: BloqueValorizacion) => bloque[clave], CON_SIGNO] as const,
  ),
);
const PARTIDAS = columnas<BloqueValorizacion["lineas"][number]>(
  ["Código", l => l.cod, TEXTO],
  ["Partida", l => l.desc, TEXTO],
  ["Cantidad del período", l => l.cant, CIFRA],
  ["Monto", l => l.monto, CIFRA],
);

/** Vacío cuando el período se presenta en una sola valorización. */
export function htmlIndependientes(v: ValorizacionPorTipo): string {
  // A single block would just repeat the main valuation, so at least two are required even when
  // v.activo is set.
  if (!v.activo || v.bloques.length < 2) return "";
  const { bloques, consolidado, redondeo } = v;
  const { sub, igv, tot } = consolidado;
  // The order subtotal, tax and total is fixed here, while the columns follow CIFRAS_BLOQUE; both
  // have to agree for the figures to line up.
  const consolidada = total("Consolidado (lo que se paga)", ...[sub, igv, tot].map(monto => num(monto)));
  // The rounding difference goes in the last cell, and also in the one before it when v.cuadra
  // holds.
  const diferencia = [v.cuadra ? conSigno(redondeo) : vacia(), conSigno(redondeo)];
  // A rounding of 0 adds no row. The penalty note tests for undefined, so a penalty of 0 would
  // still print it. The main work, type "OP", gets no item breakdown here; each of the other
  // blocks does.
  return seccion(
    `Valorizaciones independientes del período (${v.cita})`,
    [
      lista(BLOQUES, [
        ...bloques,
        consolidada,
        ...(redondeo === 0 ? [] : [pie(v.rotuloRedondeo, diferencia)]),
      ]),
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
  // Blocks without info are skipped, and zero deductions or regularisations are not mentioned. A
  // block with reaj 120, deducciones 20 and otros 0 reads "reajuste 120.00, deducciones 20.00"
  // after its document, or after its type if it has none.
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
  // With nothing to report, the sentence ends after the explanation instead of leaving an empty
  // list.
  const comoInformacion = informados.length > 0 ? ` Como información: ${informados.join("; ")}.` : "";
  return `El reajuste, sus deducciones, la retención por atraso y la regularización se pagan en la liquidación (RLGCP 209.4) y no entran en el subtotal de estas valorizaciones.${comoInformacion}`;
}

/**
 * The heading is assembled by hand, so the block's label has to be escaped here.
 */
const detalle = (bloque: BloqueValorizacion): string =>
  `<h3>${esc(rotuloBloque(bloque))}</h3>${lista(PARTIDAS, bloque.lineas)}`;
