// Filas que la pantalla arma para cada período o partida, estén o no en la tabla.

import type { NombreTabla } from "@marevia/shared/catalogo";
import type { FilaGrilla, FilaParcial, GuardarFilas } from "../grilla/tipos";
import { guardarEnTabla } from "../nucleo/peticiones";

/** Los campos de la tabla que dicen qué fila es: `{ per: 3 }`, `{ par: "01.02" }`. */
export type ClaveDe = (fila: FilaGrilla) => FilaParcial;

/**
 * Guarda sin id, con la clave natural: si la fila ya está en la tabla se corrige, y si no, se crea. Así la
 * de la pantalla conserva su id para siempre, y lo que se escribe al lado tras el primer guardado no se pierde.
 */
export const guardarPorClave =
  (tabla: NombreTabla, vista: readonly FilaGrilla[], claveDe: ClaveDe): GuardarFilas =>
  (filas, etiqueta) => {
    const porId = new Map(vista.map(fila => [fila.id, fila]));
    return guardarEnTabla(
      tabla,
      filas.map(({ id, ...campos }) => ({ ...claveDe(porId.get(id!)!), ...campos })),
      etiqueta,
    );
  };
