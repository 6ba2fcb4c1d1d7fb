// El historial de cierres: la valorización, el K y el neto que conservó cada período cerrado.
import { decimalesKDelPeriodo } from "@marevia/shared/indices/ka";
import type { FilaGrilla } from "../../grilla/tipos";
import { montoOTexto, unirPuntos } from "../../nucleo/formato";
import { ListaVista } from "../../tabla/ListaVista";
import type { CabeceraTabla } from "../../tabla/vista-tabla";
import { formatoK } from "../../textos/k";

const NOTA =
  "Valores conservados al cerrar cada período. No se recalculan. La suma de control detecta cambios posteriores en este registro o en su detalle (no es una firma criptográfica).";

function contexto(fila: FilaGrilla, { inei }: CabeceraTabla): string {
  const { per, mes, v, k, neto } = fila;
  // The decimals depend on the row and on the inei of the table header, so both are passed. The
  // cast only tells the compiler about modo and changes nothing at run time. If formatoK gives an
  // empty text, the && below keeps a lone "K" from being written.
  const textoK = formatoK(k, decimalesKDelPeriodo(fila as { modo?: { inei?: boolean } }, inei));
  return `${unirPuntos(`Período ${per}`, mes)} — ${unirPuntos(
    `Valorización ${montoOTexto(v)}`,
    textoK && `K ${textoK}`,
    `Neto ${montoOTexto(neto)}`,
  )}`;
}

export const PantallaCierres = () => (
  <ListaVista titulo="Cierres" vista="cierres" xlsx="cierres" nota={NOTA} contexto={contexto} />
);
