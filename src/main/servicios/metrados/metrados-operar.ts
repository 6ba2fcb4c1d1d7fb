// Lo que se hace desde las planillas de metrado. Cada operación es un solo paso para deshacer.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { clave, texto } from "@marevia/shared/base/leer";
import type { FilaMetrado, FilaPartida } from "@marevia/shared/metrados/metrados-planilla";
import type { ObraSesion } from "../../db/sesion";
import type { Biblioteca } from "../biblioteca/biblioteca";
import { conContrato } from "../filas";
import type { Pedido } from "../operaciones";
import type { MotorMetrados } from "./metrados-propios";

export interface ContextoMetrados {
  readonly sesion: ObraSesion;
  readonly motor: MotorMetrados;
  readonly biblioteca: Biblioteca | null;
  readonly partidas: readonly FilaPartida[];
  readonly metrados: readonly FilaMetrado[];
  readonly conContrato: boolean;
  /** Códigos de los subpresupuestos, en su orden. */
  readonly subps: readonly string[];
}
export type OperacionMetrados = (c: ContextoMetrados, datos: Pedido) => unknown;

export const contextoDe = (
  sesion: ObraSesion,
  motor: MotorMetrados,
  biblioteca: Biblioteca | null,
): ContextoMetrados => ({
  sesion,
  motor,
  biblioteca,
  partidas: sesion.db.listado<string>("partidas"),
  metrados: sesion.db.listado<string>("metrados"),
  conContrato: conContrato(sesion),
  subps: sesion.db.listado("subpresupuestos").map(({ cod }) => clave(cod)),
});

/** El título o la partida con ese id. */
export function filaPartida({ partidas }: ContextoMetrados, id: unknown): FilaPartida {
  const fila = partidas.find(partida => partida.id === id);
  if (!fila) throw new ErrorUsuario("El título o la partida ya no existe.");
  return fila;
}

export function partidaPorCod({ partidas }: ContextoMetrados, cod: unknown): FilaPartida {
  const buscado = clave(cod);
  const fila = partidas.find(
    ({ tipo, cod }) => tipo === "Partida" && buscado !== "" && clave(cod) === buscado,
  );
  if (!fila) throw new ErrorUsuario(`No existe la partida ${texto(cod)}.`);
  return fila;
}

/** Las filas entre las que se numera: las de un subpresupuesto, si la obra los tiene. */
export const ambitoDe = ({ partidas, subps }: ContextoMetrados, subp: unknown): readonly FilaPartida[] =>
  subps.length > 0 ? partidas.filter(fila => clave(fila.subp) === clave(subp)) : partidas;

/** Lo escrito con coma o punto decimal; null si está vacío, NaN si no es un número. */
export function numeroEscrito(valor: unknown): number | null {
  if (typeof valor === "number") return valor;
  const escrito = texto(valor);
  return escrito === "" ? null : Number(escrito.replace(",", "."));
}
