// Lo que los controles leen de los cierres y de los tipos de índice, por período.
import { cierresCanonicos, esCerradoLaxo, perDe } from "@marevia/engine/compute/cerrados";
import { conIdentidadDelCierre } from "@marevia/engine/compute/modo-cierre";
import { agruparPor } from "@marevia/shared/agrupar-por";
import { memorizar } from "@marevia/shared/memorizar";
import { f2 } from "../../common/formato-num";
import { conCliente } from "../../common/regimen";
import type { Fila } from "../../common/schema/index";
import { estadoDeValorizacion } from "./estado-tramite";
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

/** Los cobros que pagan la valorización de su período. */
const PAGAN: readonly unknown[] = ["Valorización", "Detracción"];

/** Por qué la valorización de un período cerrado ya no se cambia; null si puede reabrirse. */
export function motivoNoReabre(sesion: Lectura, per: number): string | null {
  const { db } = sesion;
  const corrija =
    "La corrección va en la valorización siguiente (cantidad negativa aprobada o regularización)";
  const estado = estadoDeValorizacion(db.listado("val_estado").findLast(tramite => tramite.per === per));
  if (estado !== "" && estado !== "Borrador")
    return `La valorización del período ${per} está ${estado.toLowerCase()} ante ${conCliente("la entidad", proyectoDe(sesion))}: no se reabre. ${corrija}, o corrija primero sus fechas y su estado en Valorización si la presentación no llegó a hacerse.`;
  const cobrado = db
    .listado("cobros")
    .filter(cobro => cobro.per === per && cobro.estado === "Confirmado" && PAGAN.includes(cobro.concepto))
    .reduce((suma, { importe }) => suma + (importe ?? 0), 0);
  return cobrado > 0.005
    ? `La valorización del período ${per} ya se cobró (${f2(cobrado)}): no se reabre. ${corrija}, o corrija en Cobros el período si el pago es de otra.`
    : null;
}
