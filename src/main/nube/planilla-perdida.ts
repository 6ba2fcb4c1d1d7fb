// Un avance, o una modificación, que se recupera vuelve con la planilla que lo medía.
import { jsonAFila } from "@marevia/shared/sync/filas";
import type { FilaParcial } from "../db/filas-db";
import type { ObraDb } from "../db/obra-db";
import type { FilaConflicto } from "../db/remotas";
import type { FilasQueSiguen } from "../db/seguir-codigos";
import { ambitoDe, TABLA_SUSTENTO, valeComoCantidad } from "../servicios/ejecucion/sustentos-ambito";
import {
  calcularSustento,
  type FilaSustento,
  mismaCantidad,
  partidaDe,
} from "../servicios/ejecucion/sustentos-calculo";
import { proyectoDe } from "../servicios/filas";
import { planillasBorradas } from "./planilla-contada";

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
  const conflictos = db.conflictos().filter(({ tbl, ganador, perdedor }) => {
    const [gana, pierde] = [ganador, perdedor].map(version => JSON.parse(version));
    return tbl === planilla && gana.borrada && !pierde.borrada && pierde.reg === era;
  });
  const perdidas = conflictos
    .toReversed()
    .map(
      ({ row_id: id, perdedor }) => ({ ...jsonAFila(JSON.parse(perdedor)), id }) as unknown as FilaSustento,
    );
  const reg = registro.id!;
  const { par, cant } = { ...db.obtener(tabla, reg), ...registro };
  const suma = (filas: readonly FilaSustento[]) =>
    calcularSustento(filas, partidaDe(db, par), proyectoDe({ db })).total;
  const juntas = (...filas: readonly FilaSustento[]) =>
    [...new Map(filas.map(fila => [fila.id, { ...fila, reg }])).values()].sort((a, b) => a.ord - b.ord);
  const posibles = [...planillasBorradas(db, ambito, era), []].map(borradas =>
    juntas(...borradas, ...perdidas),
  );
  // Con él se pudo ir lo que otro midió a la vez: vuelven las que suman la cantidad que se recupera.
  const filas =
    posibles.find(filas => mismaCantidad(suma(filas), cant)) ??
    // Si ninguna la suma, vuelve sola: con las de otros se pagaría también lo suyo.
    (valeComoCantidad(suma(posibles[0]!), ambito) ? [] : posibles[0]!);
  const total = suma(filas);
  return {
    registro: valeComoCantidad(total, ambito) ? { ...registro, cant: total } : registro,
    planilla: [{ tabla: planilla, filas }],
    resueltos: conflictos.filter(({ row_id }) => filas.some(({ id }) => id === row_id)),
  };
}
