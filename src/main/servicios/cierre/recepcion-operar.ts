// Lo que la pantalla de Recepción lleva a otras tablas: la mora, a las penalidades; lo valorizado, al metrado final.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { conPermisoAcotado } from "../../db/edicion/permisos";
import type { ObraSesion } from "../../db/sesion";
import { enDias } from "../contrato/observar";
import { proyectoDe, texto } from "../filas";
import { segun } from "../item-control";
import {
  hecho,
  operacionDesconocida,
  type Pedido,
  porConfirmar,
  type RespuestaConfirmable,
} from "../operaciones";
import { cerradosDe, metradoFinal, SUSTENTO_VALORIZADO } from "./metrado-final";
import { estadoRecepcion, hastaMora } from "./recepcion";

export function operarRecepcion(
  sesion: ObraSesion,
  r: ResultadoMotor,
  { op, confirmado }: Pedido,
): RespuestaConfirmable {
  switch (texto(op)) {
    case "llevarMora":
      return llevarMora(sesion, r, confirmado === true);
    case "metradoAcumulado":
      return registrarValorizado(sesion, r, confirmado === true);
    default:
      return operacionDesconocida();
  }
}

const MORA = "Recepción: mora en la subsanación";

function llevarMora(sesion: ObraSesion, r: ResultadoMotor, confirmado: boolean): RespuestaConfirmable {
  const e = estadoRecepcion(sesion, r);
  const proyecto = proyectoDe(sesion);
  if (!e.publico)
    throw new ErrorUsuario(
      "La mora en la subsanación de observaciones es de la obra pública (RLGCP 212.6; RLCE 208.13).",
    );
  const dias = e.diasMoraSub;
  if ((proyecto?.dias_mora_rec ?? 0) === dias) return hecho("Penalidades ya tiene esos días de mora.");
  const hasta = hastaMora(e);
  if (!confirmado)
    return porConfirmar(
      `${segun(dias, "Se registra", "Se registran")} ${enDias(dias)} de mora en la subsanación de observaciones (vencía el ${fechaPe(e.limSubsanacion) || "—"}; ${hasta}) en Proyecto. La penalidad por mora los suma a los de atraso, con el mismo tope (${cita(proyecto, "RLGCP 212.6 y 119.2", "RLCE 208.13 y 161")}).${cerradosDe(sesion).size > 0 ? " No se deshace con Ctrl+Z: para volver atrás, corrija las fechas de la recepción y llévelos otra vez." : ""}`,
    );
  const pliego = fechaPe(e.fila?.f_pliego);
  const doc = ["Recepción de obra", pliego && `pliego del ${pliego}`, hasta].filter(Boolean).join(" · ");
  conPermisoAcotado(sesion.db, { doc, motivo: MORA, campos: ["dias_mora_rec"] }, () =>
    sesion.guardarFilas("proyecto", [{ id: "proyecto", dias_mora_rec: dias }], MORA),
  );
  const provisional = !e.moraProvisional
    ? ""
    : e.recepcion
      ? " (hasta la recepción; registre la fecha de subsanación y actualice)"
      : ` (provisional al ${fechaPe(e.corteMora)}; actualice mientras siga pendiente)`;
  return hecho(
    `${enDias(dias)} de mora ${segun(dias, "registrado", "registrados")} para la penalidad${provisional}.`,
  );
}

/** Solo donde no hay ninguno: una fila guardada sin metrado se respeta. */
function registrarValorizado(
  sesion: ObraSesion,
  r: ResultadoMotor,
  confirmado: boolean,
): RespuestaConfirmable {
  const faltan = metradoFinal(sesion, r).filter(({ final, id }) => final === null && id === null);
  const n = faltan.length;
  if (n === 0) return hecho("Todas las partidas ya tienen metrado final.");
  if (!confirmado)
    return porConfirmar(
      `Se registra como metrado final el valorizado acumulado de ${n} partidas sin metrado final. Corrija después las que difieran con su planilla de post construcción.`,
      faltan.map(({ cod, valorizado }) => [cod, valorizado]),
    );
  const filas = faltan.map(({ cod }) => ({ par: cod, sust: SUSTENTO_VALORIZADO }));
  sesion.guardarFilas("metrado_final", filas, "Recepción: metrado final");
  return hecho(`${n} ${segun(n, "partida", "partidas")} con metrado final.`);
}
