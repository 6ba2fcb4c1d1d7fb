// Pasar a la versión 2 del cálculo corre los índices un mes: lo que se escribe sin saberlo valdría para otro.
import { claveFila } from "@marevia/shared/nube/formato";
import { mismoValor } from "@marevia/shared/sync/filas";
import type { Caer, Encuentro } from "./encuentro";

const INDICES: ReadonlySet<string> = new Set(["reajuste_indice", "reajuste_tipo"]);
const PROYECTO = { tbl: "proyecto", id: "proyecto" };
export const MOTIVO_OTRO_MES =
  "Otra persona pasó la obra a la versión 2 del cálculo, que corre los índices un mes. Escríbalo en el que le toca ahora.";
const MOTIVO_CAMBIARON =
  "Otra persona cambió los índices entre tanto: pase otra vez a la versión 2 del cálculo.";

/**
 * Two clashes are covered, and the first wins. If someone else's proyecto took the version from 1
 * to 2, the index rows waiting here fall, except those of clase entera. If the version changed
 * here and others touched an index, the whole proyecto row falls, not just that column.
 */
export function sinCorrerIndices(en: Encuentro, cae: Caer): void {
  const proyecto = claveFila(PROYECTO);
  const [suya, ajena] = [en.suyas.get(proyecto), en.distintas.get(proyecto)];
  const version = "version_calculo";
  const cambia = (una: typeof ajena | null, otra: typeof ajena | null) =>
    !!una?.data && !!otra?.data && !mismoValor(una.data[version], otra.data[version]);
  // Compared with the row as it was seen here, so when others changed only different columns of
  // proyecto, the second case is still tried.
  if (ajena && cambia(en.eran.get(proyecto), ajena)) {
    for (const { tbl, clave, clase } of en.suyas.values())
      if (INDICES.has(tbl) && clase !== "entera") cae(clave, MOTIVO_OTRO_MES);
  } else if (
    suya?.base &&
    suya.clase === "cambio" &&
    !mismoValor(suya.base.data?.[version], suya.mia.data?.[version])
  )
    if ([...en.distintas.values()].some(({ tbl }) => INDICES.has(tbl))) cae(proyecto, MOTIVO_CAMBIARON);
}
