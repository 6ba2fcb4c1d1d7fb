// Las operaciones sobre las fichas de costo horario de equipos: guardar, borrar, vincular y aplicar a Recursos.
import { operarConPermiso } from "../../../kit/dialogos";
import { mostrarAviso } from "../../../nucleo/avisos";
import type { BorradorFichaHm } from "./ficha";

export const TITULO = "Costo horario de equipos (HM)";

type OperacionHm =
  | { op: "cargar2026" | "sincronizarOperario" | "vincular" | "aplicar" }
  | { op: "borrarFicha" | "crearEnRecursos"; id: string }
  | { op: "guardarFicha"; ficha: BorradorFichaHm };

/** Verdadero si se hizo; si no, el usuario ya sabe por qué. */
export async function operarHm(operacion: OperacionHm): Promise<boolean> {
  const respuesta = await operarConPermiso("hm:operar", operacion, TITULO);
  if (!respuesta?.ok) return false;
  if (respuesta.mensaje) mostrarAviso("ok", respuesta.mensaje);
  return true;
}
