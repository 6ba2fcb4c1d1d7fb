// La parte de la retención que la entidad devuelve al recibir la obra.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2 } from "@marevia/shared/texto/formato-num";
import type { ObraSesion } from "../../db/sesion";
import { AVISO_PEN_SIN_DEDUCIR, estadoRecepcion } from "../cierre/recepcion";
import { type Lectura, proyectoDe, texto } from "../filas";
import { hecho, porConfirmar, type RespuestaConfirmable } from "../operaciones";
import { retenidoEnCierres } from "./retencion-garantia";

/**
 * Both the search and the new row use this text. If they differed, the registered return would not
 * be found and a second one could be written.
 */
const CONCEPTO = "Devolución de retención";

interface DevolucionPendiente {
  monto: number;
  /** Fecha ISO. */
  recepcion: string;
  /** El cobro que ya la registra. */
  registrado: { importe: number | null; estado: string | null } | null;
}

/**
 * Works out what is to be returned without writing anything, so the control list and the
 * registration share one amount. Null means that there is no reception or no amount to return yet.
 */
export function devolucionPendiente(sesion: Lectura, r: ResultadoMotor): DevolucionPendiente | null {
  const recibida = estadoRecepcion(sesion, r);
  const recepcion = recibida.recepcion;
  const cincoPorCiento = recibida.devolucionRetencion;
  if (!recepcion || cincoPorCiento === null) return null;
  // The return cannot exceed what the closes retained: with 5000 as the 5 % and 3200 retained, it
  // is 3200. If the closes show nothing retained, the full 5 % is used.
  const retenido = retenidoEnCierres(sesion, r);
  // The concept alone identifies the row, so a draft counts as much as a confirmed collection.
  const cobro = sesion.db.listado("cobros").find(({ concepto }) => concepto === CONCEPTO);
  return {
    monto: importeVisible(retenido > 0 ? Math.min(cincoPorCiento, retenido) : cincoPorCiento),
    recepcion,
    registrado: cobro ? { importe: cobro.importe, estado: cobro.estado } : null,
  };
}

/**
 * Works in two calls: the first, without `confirmado`, returns the question and stores nothing;
 * the second stores the row. The conditions are evaluated again in each call, so a change between
 * them is noticed.
 */
export function proponerDevolucionRetencion(
  sesion: ObraSesion,
  r: ResultadoMotor,
  confirmado: boolean,
): RespuestaConfirmable {
  const pendiente = devolucionPendiente(sesion, r);
  if (!pendiente) {
    // `devolucionPendiente` gives the same null for several reasons; the reception is read again
    // to tell a return held back by penalties from one that does not apply.
    const recibida = estadoRecepcion(sesion, r);
    const enEspera = recibida.devolucionEnEspera !== null;
    throw new ErrorUsuario(
      enEspera
        ? `La devolución del 5 % de la retención ${AVISO_PEN_SIN_DEDUCIR(recibida.penPorDeducir)}.`
        : "No corresponde: la devolución desde la recepción es de la retención como garantía de fiel cumplimiento de la Ley 32069, con la recepción registrada.",
    );
  }
  const { monto, recepcion, registrado } = pendiente;
  // Checked before the confirmation, so repeating the operation reports the existing row instead
  // of adding another.
  if (registrado)
    return hecho(
      `Cobros ya tiene la devolución de la retención (${f2(registrado.importe)}, ${registrado.estado ?? "sin estado"}).`,
    );
  if (!confirmado)
    return porConfirmar(
      `Se registra en Cobros la devolución de la retención: ${f2(monto)} (5 % del monto vigente desde la recepción del ${fechaPe(recepcion)}; RLGCP 183.3), en Borrador hasta que la entidad la pague.`,
    );
  // The row is dated at the reception and not at payment, which is why it starts as a draft. A
  // blank client is stored as null.
  const cobro = {
    fecha: recepcion,
    concepto: CONCEPTO,
    importe: monto,
    doc: "Recepción de obra (RLGCP 183.3)",
    pagador: texto(proyectoDe(sesion)?.cliente) || null,
    estado: "Borrador",
  };
  sesion.guardarFilas("cobros", [cobro], "Cobros: devolución de la retención");
  return hecho(
    "Devolución de la retención registrada en Cobros como pendiente (Borrador). Confírmela cuando la entidad la pague.",
  );
}
