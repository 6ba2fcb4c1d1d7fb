// Quién tiene abierta la obra, y cómo se dice: usuario, equipo y desde cuándo.
import { fechaHoraPe } from "@marevia/shared/texto/hora-local";
/** Contenido del archivo de bloqueo: quién tiene abierta la obra. */
export interface InfoLock {
  pid: number;
  host: string;
  app: string;
  fecha: string;
  usuario: string;
}

/** "dd/mm/aaaa hh:mm" en hora local; vacío cuando la hora no es válida. */
export function fechaHoraLocal(iso: string): string {
  const momento = new Date(iso);
  return Number.isNaN(momento.getTime()) ? "" : fechaHoraPe(momento);
}

/** Texto del titular para los mensajes; vacío cuando no se conoce. */
export function describirLock(info: InfoLock | null | undefined): string {
  if (!info || info.host === "?") return "";
  const conocido = info.usuario && info.usuario !== "?";
  const quien = conocido ? `usuario ${info.usuario} en el equipo ${info.host}` : `equipo ${info.host}`;
  const desde = fechaHoraLocal(info.fecha);
  return desde ? `${quien}, desde ${desde}` : quien;
}
