// Lo que el régimen de contratación exige antes de cerrar un período y de presentar la liquidación.
import { PEN_ANTES_DEL_IGV } from "@marevia/engine/compute/modo-cierre";
import { materialIncompatible } from "@marevia/engine/ops/comun";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { cita, esPublico } from "@marevia/shared/norma/regimen";
import type { ObraSesion } from "../../db/sesion";
import { controlesBloqueLiquidacion } from "../cierre/controles-antes-de-liquidar";
import { clave, leerProyecto, proyectoDe, texto } from "../filas";
import { type ItemControl, revisar, segun } from "../item-control";
import { controlesGgTributos } from "./controles-gg-tributos";
import { incidenciaModificaciones } from "./incidencia";
import { docDeFila } from "./incidencia-documentos";
import { fmtPctIncidencia } from "./incidencia-tramos";

export { controlesBloqueLiquidacion, controlesGgTributos };

/**
 * A percentage. The comparison lets exactly 50 through, so the block starts just above it.
 */
const TOPE_INCIDENCIA = 50;

/**
 * Gathers the rows in a fixed order: penalties, material method, then the two checks for public
 * works. The order matters because bloqueoCierreRegimen shows the first row alone. An empty array
 * lets the period close.
 */
export function bloqueosRegimen(sesion: ObraSesion, r: ResultadoMotor): ItemControl[] {
  const { txt, monto } = leerProyecto(sesion);
  const publica = esPublico(txt("regimen"));
  const filas: ItemControl[] = [];
  // With another calculation version, or an IGV of zero, the choice of penalties before IGV is not
  // questioned.
  const gravadaV2 = txt("version_calculo") === "2" && monto("igv") > 0;
  if (publica && gravadaV2 && txt("pen_igv") === PEN_ANTES_DEL_IGV)
    filas.push(
      revisar(
        "En Proyecto elija Después del IGV para las penalidades de esta obra pública",
        PEN_ANTES_DEL_IGV,
        "Después del IGV",
        "Proyecto",
      ),
    );
  // Not tied to the public regime: a private work with an incompatible material setting is blocked
  // too.
  const obra = proyectoDe(sesion);
  if (obra && materialIncompatible(obra))
    filas.push(
      revisar(
        "Seleccione Formato 21 en Proyecto antes del cierre con material utilizado",
        txt("dmat_metodo"),
        "Formato 21",
        "Proyecto",
      ),
    );
  if (publica) {
    filas.push(...incidenciaExcesiva(sesion, r));
    // A blank system, or any text other than exactly "Suma alzada", goes through the authorisation
    // check.
    if (txt("sistema") !== "Suma alzada") filas.push(...mayoresSinAutorizar(sesion));
  }
  // The mark is put on here, over copies, so a check added above blocks without having to set it
  // itself.
  return filas.map(fila => ({ ...fila, bloquea: "Sí" }));
}

export function bloqueoCierreRegimen(sesion: ObraSesion, r: ResultadoMotor): string | null {
  const [primero] = bloqueosRegimen(sesion, r);
  return primero ? `No se puede cerrar el período: ${primero.comprobacion}.` : null;
}

export const controlesRegimen = (sesion: ObraSesion, r: ResultadoMotor, hoy: string): ItemControl[] => [
  ...bloqueosRegimen(sesion, r),
  ...controlesGgTributos(sesion, r),
  ...controlesBloqueLiquidacion(sesion, r, hoy),
];

function incidenciaExcesiva(sesion: ObraSesion, r: ResultadoMotor): ItemControl[] {
  const incidencia = incidenciaModificaciones(sesion, r);
  // The exact percentage decides, not pct: 50.004 is over the limit although it reads 50.00 at two
  // decimals. A missing incidence, or a null or zero percentage, gives no row.
  if (!incidencia?.pctExacto || incidencia.pctExacto <= TOPE_INCIDENCIA) return [];
  const { pctExacto, pct, sumPA, sumMM, sumaAlzada } = incidencia;
  // With both sums at zero there is no row, whatever percentage came back.
  if (sumPA === 0 && sumMM === 0) return [];
  const norma = cita(leerProyecto(sesion).proyecto, "RLGCP 194.5 y 197.4", "RLCE 206.7");
  return [
    revisar(
      `La incidencia acumulada de adicionales${sumaAlzada ? "" : " y mayores metrados"} menos deductivos vinculados es ${fmtPctIncidencia(pctExacto)} % del contrato original con IGV: supera el 50 %, causal de resolución del contrato (${norma}). No se cierra el período hasta resolver la modificación (déjela en Borrador o regístrela anulada)`,
      pct,
      "≤ 50 %",
      "Modificaciones",
    ),
  ];
}

function mayoresSinAutorizar(sesion: ObraSesion): ItemControl[] {
  const { db } = sesion;
  // Codes pass through clave here and below, so a document registered as "mm-01" authorises rows
  // written "MM-01". A blank as_aut leaves the document out.
  const autorizados = new Set(
    db.listado("modif_docs").flatMap(doc => (texto(doc.as_aut) ? [clave(doc.cod)] : [])),
  );
  /** De la clave de cada documento a como se escribió la primera vez. */
  const sinAsiento = new Map<string, string>();
  for (const fila of db.listado("modificaciones")) {
    if (texto(fila.tipo) !== "Mayor metrado" || texto(fila.estado) !== "Aprobado") continue;
    const documento = docDeFila(fila);
    const id = clave(documento);
    // Several rows of one document count once and show its first spelling. With MM-01, mm-01 and
    // MM-02 unauthorised, n is 2 and the message lists "MM-01, MM-02", in table order.
    if (!autorizados.has(id) && !sinAsiento.has(id)) sinAsiento.set(id, documento);
  }
  const n = sinAsiento.size;
  if (n === 0) return [];
  const norma = cita(leerProyecto(sesion).proyecto, "RLGCP 197.1", "RLCE 205.10");
  return [
    revisar(
      `${segun(n, "Mayor metrado aprobado", `${n} mayores metrados aprobados`)} sin el asiento de autorización del supervisor en el cuaderno (${[...sinAsiento.values()].join(", ")}): en precios unitarios el supervisor lo autoriza en el cuaderno antes de su ejecución (${norma}). Registre el asiento en Documentos de modificación («Asiento de autorización»)`,
      n,
      "0",
      "Modificaciones",
    ),
  ];
}
