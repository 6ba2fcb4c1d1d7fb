// Lo que la gestión de este equipo tenía y no quedó en la de la nube: va a Conflictos, y de ahí se recupera.
import { randomUUID } from "node:crypto";
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import { NOMBRES_G, TABLAS_G, type TablaG } from "@marevia/shared/gestion/modelo-tablas";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import type { ValorFila } from "@marevia/shared/tipos";
import type { ObraDb } from "../../db/obra-db";
import type { FilaConflicto } from "../../db/remotas";

const MOTIVO = "Quedó la gestión de obra de la nube.";
const nombreDe = (tabla: TablaG | "movimientos" | "reservas"): string =>
  `Gestión de obra: ${tabla in NOMBRES_G ? NOMBRES_G[tabla as TablaG].pantalla : "Almacén"}`;

/** Cada registro que la nube no tiene, o tiene distinto, queda en los conflictos de este equipo. */
export function anotarPerdidos(db: ObraDb, local: DocumentoGestion, deNube: DocumentoGestion): void {
  for (const tabla of [...TABLAS_G, "movimientos", "reservas"] as const) {
    const enNube = porId<{ readonly id: string }>(deNube[tabla]);
    for (const registro of local[tabla]) {
      const queda = enNube.get(registro.id);
      if (queda && JSON.stringify(queda) === JSON.stringify(registro)) continue;
      const [gana, pierde] = [queda ?? { borrada: 1 }, registro] as readonly Readonly<
        Record<string, ValorFila>
      >[];
      db.registrarConflicto(nombreDe(tabla), registro.id, gana!, pierde!, null, null, MOTIVO);
    }
  }
}

/** La lista a la que vuelve lo perdido. El cronograma vuelve entero, con «Deshacer cambio»; el almacén, con otro movimiento. */
export const listaPerdida = ({ tbl }: Pick<FilaConflicto, "tbl">): TablaG | undefined =>
  TABLAS_G.find(tabla => tabla !== "actividades" && nombreDe(tabla) === tbl);

export const recuperarRegistro = (
  tabla: TablaG,
  { perdedor }: FilaConflicto,
  { revision }: DocumentoGestion,
): OperacionGestion => ({
  id: randomUUID(),
  revision,
  accion: "guardar",
  tabla,
  datos: JSON.parse(perdedor),
});
