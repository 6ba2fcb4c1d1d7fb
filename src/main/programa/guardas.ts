// Lo que un manejador comprueba antes de tocar una obra, y lo que repite al responder.
import type { ResultadoOperacion } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { permisoGestion } from "@marevia/shared/gestion/permisos";
import { comprobarRolDeEscritura } from "../db/edicion/permisos";
import type { ObraSesion } from "../db/sesion";
import { MSG_SOLO_LECTURA } from "../db/sesion-archivo";
import type { Invocacion } from "../escritorio/contrato";
import type { PuenteMotor } from "../puente/puente";
import type { AppVantrel } from "./app";
import { MSG_OTRA_OBRA, type VentanaObra } from "./ventana";

/** La obra de una ventana al llegar la petición. Tras una espera puede ser otra: `exigirMismaObra`. */
export interface ObraDeVentana {
  v: VentanaObra;
  s: ObraSesion;
  motor: PuenteMotor;
}

export function obraDe(app: AppVantrel, remitente: Invocacion): ObraDeVentana {
  const { v, s } = app.sesionDe(remitente);
  return { v, s, motor: v.motor! };
}

export function exigirMismaObra({ v, s }: ObraDeVentana): void {
  if (v.sesion !== s || s.estaCerrada) {
    throw new ErrorUsuario(MSG_OTRA_OBRA, "sin_obra");
  }
}

export const exigirRol = (ventana: VentanaObra, tabla: string): void =>
  comprobarRolDeEscritura(ventana, tabla);

/** Su rol puede hacer justo eso en la gestión de la obra. */
export function exigirRolGestion(
  ventana: VentanaObra,
  { accion, tabla }: Pick<OperacionGestion, "accion" | "tabla">,
): void {
  if (ventana.rolPendiente) comprobarRolDeEscritura(ventana);
  const motivo = permisoGestion(ventana.rol, accion, tabla);
  if (motivo) throw new ErrorUsuario(motivo, "rol");
}

/** Para las operaciones, que escriben tablas cerradas a la edición general. */
export function conObra(app: AppVantrel, remitente: Invocacion, tabla: string): ObraDeVentana {
  const obra = obraDe(app, remitente);
  if (obra.s.soloLectura) throw new ErrorUsuario(MSG_SOLO_LECTURA, "solo_lectura");
  exigirRol(obra.v, tabla);
  return obra;
}

/** Para las ediciones: las fotos y los sustentos solo cambian por sus propios canales. */
export function editable(app: AppVantrel, remitente: Invocacion, tabla: string): ObraDeVentana {
  if (tabla === "galeria_foto" || tabla === "galeria_uso") {
    throw new ErrorUsuario("Use la Galería de fotos para administrar imágenes y vínculos.");
  }
  if (tabla === "adjuntos") {
    throw new ErrorUsuario(
      "Los sustentos se agregan y quitan con el botón Sustentos de cada fila.",
      "adjuntos",
    );
  }
  return conObra(app, remitente, tabla);
}

/** La respuesta de una operación del motor, después de decir a la página cómo quedó la obra. */
export function opRes(app: AppVantrel, v: VentanaObra, resultado: ResultadoOperacion): { mensaje: string } {
  app.notificarObra(v);
  if (!resultado.ok) throw new ErrorUsuario(resultado.mensaje, "operacion", resultado.detalle);
  return { mensaje: resultado.mensaje };
}
