// Un avance, o una modificación, que se recupera vuelve con la planilla que lo medía.
import { jsonAFila } from "@marevia/shared/sync/filas";
import type { FilaParcial } from "../db/filas-db";
import type { ObraDb } from "../db/obra-db";
import type { FilaConflicto } from "../db/remotas";
import type { FilasQueSiguen } from "../db/seguir-codigos";
import { ambitoDe, TABLA_SUSTENTO, valeComoCantidad } from "../servicios/ejecucion/sustentos-ambito";
import { calcularSustento, type FilaSustento, partidaDe } from "../servicios/ejecucion/sustentos-calculo";
import { proyectoDe } from "../servicios/filas";
import { quitadasCon } from "./planillas";

interface ConPlanilla {
  registro: FilaParcial;
  planilla: readonly FilasQueSiguen[];
  /** Lo que de ella se había perdido, y vuelve también. */
  resueltos: readonly FilaConflicto[];
}

/**
 * Las filas que se fueron con él, y las que además perdió quien lo recupera, como las tenía. `era`, el que se perdió: lo
 * suyo puede volver al que quedó en su lugar.
 */
export function conSuPlanilla(db: ObraDb, tabla: string, registro: FilaParcial, era: string): ConPlanilla {
  const ambito = ambitoDe(tabla);
  if (!ambito) return { registro, planilla: [], resueltos: [] };
  const planilla = TABLA_SUSTENTO[ambito];
  const resueltos = db.conflictos().filter(({ tbl, ganador, perdedor }) => {
    const [gana, pierde] = [ganador, perdedor].map(version => JSON.parse(version));
    return tbl === planilla && gana.borrada && !pierde.borrada && pierde.reg === era;
  });
  const suyas = new Map(quitadasCon(db, ambito, era).map(fila => [fila.id, fila]));
  for (const { row_id: id, perdedor } of resueltos.toReversed())
    suyas.set(id, { ...jsonAFila(JSON.parse(perdedor)), id } as unknown as FilaSustento);
  const reg = registro.id!;
  const filas = [...suyas.values()].map(fila => ({ ...fila, reg })).sort((a, b) => a.ord - b.ord);
  const { par } = { ...db.obtener(tabla, reg), ...registro };
  const { total } = calcularSustento(filas, partidaDe(db, par), proyectoDe({ db }));
  return {
    registro: valeComoCantidad(total, ambito) ? { ...registro, cant: total } : registro,
    planilla: [{ tabla: planilla, filas }],
    resueltos,
  };
}
