// Detalle de cierres: lo que se valorizó de cada partida en los períodos cerrados.
import type { PeriodoCabecera } from "@marevia/shared/programa/tipos-vistas";
import { useState } from "react";
import type { FilaGrilla } from "../../grilla/tipos";
import { SelectorCabecera } from "../../kit/SelectorCabecera";
import { useEstado } from "../../nucleo/estado";
import { montoOTexto, unirPuntos } from "../../nucleo/formato";
import { ListaVista } from "../../tabla/ListaVista";

const NOTA =
  "Una fila por partida y período cerrado, escrita como valores al cerrar. La Valorización de un período cerrado se lee de aquí.";
const SIN_PERIODOS: readonly PeriodoCabecera[] = [];

/**
 * Each half is joined separately, so the dash divides what identifies the item from its amounts.
 */
const contexto = ({ per, item, cod, desc, cper, mper }: FilaGrilla): string =>
  `${unirPuntos(`P${per}`, item, cod, desc)} — ${unirPuntos(
    `Cant. período ${montoOTexto(cper)}`,
    `Monto período ${montoOTexto(mper)}`,
  )}`;

/**
 * The month can arrive as the error text "#N/A"; it is turned into null so that the marker stays
 * out of the label.
 */
const rotuloPeriodo = ({ per, mes }: PeriodoCabecera): string =>
  unirPuntos(`Período ${per}`, mes === "#N/A" ? null : mes);

export function PantallaCierreDetalle() {
  const [per, elegir] = useState("");
  const periodos = useEstado(e => e.cab?.periodos) ?? SIN_PERIODOS;
  // If none is closed, the selector offers whatever periods the header has.
  const cerrados = periodos.filter(({ estado }) => estado === "Cerrado");
  const selector = (
    <SelectorCabecera
      rotulo="Período"
      valor={per}
      opciones={[
        ["", "Último período cerrado"],
        ["todos", "Todos los períodos cerrados"],
        ...(cerrados.length > 0 ? cerrados : periodos).map(p => [String(p.per), rotuloPeriodo(p)] as const),
      ]}
      alCambiar={elegir}
    />
  );
  // After choosing all periods, the data on hand may still belong to one; the waiting text stays
  // until a result arrives whose per is null.
  return (
    <ListaVista
      titulo="Detalle de cierres"
      vista="cierredetalle"
      params={per ? { per: per === "todos" ? per : Number(per) } : {}}
      extra={datos => (
        <>
          {per === "todos" && datos && datos.per !== null && (
            <span role="status">Reuniendo los períodos…</span>
          )}
          {selector}
        </>
      )}
      nota={NOTA}
      contexto={contexto}
    />
  );
}
