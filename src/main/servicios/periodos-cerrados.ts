// Lo que los controles leen de los cierres y de los tipos de índice, por período.
import { cierresCanonicos, esCerradoLaxo, perDe } from "@marevia/engine/compute/cerrados";
import { conIdentidadDelCierre } from "@marevia/engine/compute/modo-cierre";
import { agruparPor } from "@marevia/shared/agrupar-por";
import { memorizar } from "@marevia/shared/memorizar";
import type { Fila } from "../../common/schema/index";
import { type Lectura, type Proyecto, proyectoDe, texto } from "./filas";

type Cierre = Readonly<Fila<"cierres">>;

const porPeriodo = memorizar((cierres: readonly Cierre[]): ReadonlyMap<number, Cierre> => {
  const cerrados = new Map<number, Cierre>();
  for (const cierre of cierresCanonicos(cierres)) {
    const per = perDe(cierre);
    if (per !== null && esCerradoLaxo(cierre)) cerrados.set(per, cierre);
  }
  return cerrados;
});

export const cierresCerrados = ({ db }: Lectura): ReadonlyMap<number, Cierre> =>
  porPeriodo(db.listado("cierres"));

/** La obra de hoy; en un período cerrado, con los nombres y las personas de entonces. */
export const proyectoDelPeriodo = (sesion: Lectura, per: unknown): Proyecto =>
  conIdentidadDelCierre<Proyecto>(proyectoDe(sesion) ?? {}, cierresCerrados(sesion).get(Number(per)));

const detalleAgrupado = memorizar((detalle: readonly Readonly<Fila<"cierre_detalle">>[]) =>
  agruparPor(detalle, ({ per }) => per),
);

/** Las partidas que guardó cada cierre. */
export const detallePorPeriodo = ({ db }: Lectura) => detalleAgrupado(db.listado("cierre_detalle"));

/** El tipo de índice registrado hoy; si un período se repite, vale el último. */
export const tiposDeIndice = ({ db }: Lectura): ReadonlyMap<number, string> =>
  new Map(db.listado("reajuste_tipo").flatMap(({ per, tipo }) => (per === null ? [] : [[per, texto(tipo)]])));

/** Con cierres, un término del contrato no se escribe en Proyecto: quien pide cambiarlo dice por dónde. */
export const porSuDocumento = (cierres: { readonly length: number }): string =>
  cierres.length > 0 ? ". Con períodos cerrados se registra con «Cambios contractuales…»" : "";
