// Los subpresupuestos que fijan la fórmula y las tasas de lo ya valorizado.
import { agruparPor } from "../base/agrupar-por";
import { clave, texto, vacio } from "../base/leer";
import { memorizar } from "../base/memorizar";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "../base/tipos";
import { camposCambiados, conCambios, difierenNum } from "./comparar";
import { esOriginal, formulaDe, partidasConCierre } from "./partidas";
import { CIERRES_CONSERVADOS, hayCierres, rechazoPeriodo } from "./politica";

/**
 * The formula and the rates are listed as free because reglasSubpresupuestos judges them earlier,
 * each with its own message.
 */
const LIBRES = new Set(["desc", "esp", "componente", "doc", "ord", "formula", "gg_pct", "ut_pct"]);

const porSubpresupuesto = memorizar(contrato => agruparPor(contrato, fila => clave(fila.subp)));

/**
 * Looks at the table as the whole batch would leave it: a code that another row gives up in the
 * same batch is not a repetition.
 */
const seRepite = (lector: LectorObra, cambios: readonly CambioFila[], fila: FilaObra): boolean =>
  conCambios(lector.listar("subpresupuestos"), cambios, "despues").some(
    otra => otra.id !== fila.id && clave(otra.cod) === clave(fila.cod),
  );

export function reglasSubpresupuestos(
  lector: LectorObra,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla,
): void {
  if (!hayCierres(lector) || permisos.para("subpresupuestos")) return;
  const conCierre = partidasConCierre(lector);
  // A blank code has no partidas; otherwise it would collect those whose `subp` is blank too.
  const partidasDe = (fila: FilaObra | null): readonly FilaObra[] =>
    (!vacio(fila?.cod) && porSubpresupuesto(lector.listar("contrato")).get(clave(fila?.cod))) || [];
  for (const cambio of cambios) {
    const { antes, despues } = cambio;
    const cod = texto(antes?.cod) || texto(despues?.cod);
    // The new code counts as well, because partidas may already carry it before the subpresupuesto
    // takes it.
    const partidas = [...partidasDe(antes), ...partidasDe(despues)];
    const delContrato = [antes, despues].some(fila => fila && esOriginal(fila.tipo));
    // A subpresupuesto of the original contract is in use as soon as it has any partida; the
    // others need one that is in a closing.
    const enUso =
      partidas.some(fila => conCierre.has(clave(fila.cod))) || (delContrato && partidas.length > 0);
    const estrena = !!despues && clave(antes?.cod) !== clave(despues.cod);
    if (enUso && estrena && seRepite(lector, cambios, despues))
      throw rechazoPeriodo(
        `Hay períodos cerrados: ya hay un subpresupuesto ${texto(despues.cod)}. Repetir su código cambiaría la fórmula y las tasas de sus partidas; use otro.`,
      );
    const cambiaTasa =
      difierenNum(antes?.gg_pct, despues?.gg_pct) || difierenNum(antes?.ut_pct, despues?.ut_pct);
    // An existing subpresupuesto of the contract keeps its rates even with no partidas. A new one
    // with no partidas may bring its own.
    if ((enUso || (antes && delContrato)) && cambiaTasa)
      throw rechazoPeriodo(
        `Hay períodos cerrados: el GG y la utilidad del subpresupuesto ${cod} son parámetros del contrato (pie por subpresupuesto) y solo se cambian con su documento. Use «Cambios contractuales…» en Proyecto. ${CIERRES_CONSERVADOS}`,
      );
    // The formula permission comes after the rates, so it does not free them, but it does skip
    // every check below for this row.
    if (!enUso || permisos.formula()) continue;
    // Changing an existing code counts as changing the formula, since partidas are tied to their
    // subpresupuesto by code.
    if (despues && (formulaDe(antes) !== formulaDe(despues) || (estrena && !vacio(antes?.cod))))
      throw rechazoPeriodo(
        `Hay períodos cerrados: la fórmula polinómica del subpresupuesto ${cod}, que tiene partidas en el contrato, no se cambia después de firmado el contrato (D.S. 011-79-VC, art. 2). Si una adenda, resolución o laudo la rectifica, use «Cambios contractuales…» en Proyecto (Rectificar fórmula).`,
      );
    // A row that is new or had no code held no partidas before, so there is no earlier type to
    // preserve.
    if (!antes || vacio(antes.cod)) continue;
    if (!despues || camposCambiados(cambio, LIBRES).length)
      throw rechazoPeriodo(
        `Hay períodos cerrados: el subpresupuesto ${cod} tiene partidas en el contrato; su tipo y su sistema de contratación no se cambian, ni se quita (fijan su fórmula polinómica, D.S. 011-79-VC, art. 2, y sus tasas). Si una adenda, resolución o laudo lo rectifica, use «Cambios contractuales…» en Proyecto.`,
      );
  }
}
