// Los subpresupuestos que fijan la fórmula y las tasas de lo ya valorizado.
import { agruparPor } from "../agrupar-por";
import { clave, texto } from "../leer";
import { memorizar } from "../memorizar";
import type { CambioFila, LectorObra, PermisosRegla } from "../tipos";
import { camposCambiados, difierenNum } from "./comparar";
import { esOriginal, formulaDe, partidasConCierre } from "./partidas";
import { CIERRES_CONSERVADOS, hayCierres, rechazoPeriodo } from "./politica";

const LIBRES = new Set(["desc", "esp", "componente", "doc", "ord", "formula", "gg_pct", "ut_pct"]);

const porSubpresupuesto = memorizar(contrato => agruparPor(contrato, fila => clave(fila.subp)));

export function reglasSubpresupuestos(
  lector: LectorObra,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla,
): void {
  if (!hayCierres(lector) || permisos.para("subpresupuestos")) return;
  for (const cambio of cambios) {
    const { antes, despues } = cambio;
    if (!antes) continue;
    const cod = texto(antes.cod);
    const delContrato = esOriginal(antes.tipo) || (!!despues && esOriginal(despues.tipo));
    const partidas = porSubpresupuesto(lector.listar("contrato")).get(clave(cod)) ?? [];
    const conCierre = partidasConCierre(lector);
    const valorizado = partidas.some(fila => conCierre.has(clave(fila.cod)));
    const cambiaTasa =
      difierenNum(antes.gg_pct, despues?.gg_pct) || difierenNum(antes.ut_pct, despues?.ut_pct);
    if ((delContrato || valorizado) && cambiaTasa)
      throw rechazoPeriodo(
        `Hay períodos cerrados: el GG y la utilidad del subpresupuesto ${cod} son parámetros del contrato (pie por subpresupuesto) y solo se cambian con su documento. Use «Cambios contractuales…» en Proyecto. ${CIERRES_CONSERVADOS}`,
      );
    if (permisos.formula() || !(valorizado || (delContrato && partidas.length))) continue;
    if (despues && (formulaDe(antes) !== formulaDe(despues) || clave(antes.cod) !== clave(despues.cod)))
      throw rechazoPeriodo(
        `Hay períodos cerrados: la fórmula polinómica del subpresupuesto ${cod}, que tiene partidas en el contrato, no se cambia después de firmado el contrato (D.S. 011-79-VC, art. 2). Si una adenda, resolución o laudo la rectifica, use «Cambios contractuales…» en Proyecto (Rectificar fórmula).`,
      );
    if (!despues || camposCambiados(cambio, LIBRES).length)
      throw rechazoPeriodo(
        `Hay períodos cerrados: el subpresupuesto ${cod} tiene partidas en el contrato; su tipo y su sistema de contratación no se cambian, ni se quita (fijan su fórmula polinómica, D.S. 011-79-VC, art. 2, y sus tasas). Si una adenda, resolución o laudo lo rectifica, use «Cambios contractuales…» en Proyecto.`,
      );
  }
}
