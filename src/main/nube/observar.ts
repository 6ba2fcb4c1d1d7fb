// Lo que llega de la nube entra como está en los demás equipos; lo que una hoja no admitiría, además se dice.

import { esEditable, fieldOf, TABLES } from "@marevia/shared/catalogo";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { jsonAFila, mismoValor } from "@marevia/shared/sync/filas";
import { validarValorTipado } from "@marevia/shared/texto/valores";
import type { ObraDb } from "../db/filas/obra-db";
import { nombreDe } from "./como-se-lee";

/** Una frase por cada valor recibido que cambia algo y no valdría escrito a mano. */
export function observar(db: ObraDb, { tbl, id, deleted, data }: FilaNube): string[] {
  if (deleted || !data || !esEditable(tbl) || tbl === "adjuntos") return [];
  const previa = db.obtener(tbl, id) as Record<string, unknown> | null;
  return Object.entries(jsonAFila(data)).flatMap(([columna, valor]) => {
    const campo = fieldOf(tbl, columna);
    if (!campo || mismoValor(previa?.[columna] as never, data[columna])) return [];
    const revisado = validarValorTipado(campo, valor);
    return revisado.ok
      ? []
      : [`${TABLES[tbl].label} ${nombreDe(data)}: ${campo.label} = ${valor}. ${revisado.mensaje}`];
  });
}
