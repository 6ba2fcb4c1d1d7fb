// Qué formulario está abierto y cuál lo sigue: un insumo creado desde un análisis vuelve a él ya elegido.

import type { FilaGrilla, FilaParcial } from "../../../grilla/tipos";
import { metodoDeUnidad, type ValoresAlta } from "../../../tabla/reglas-alta";

export type TablaPartidas = "partidas" | "apu" | "recursos";

export interface EstadoAlta {
  abierto: { tabla: TablaPartidas; registro?: FilaGrilla; escrito?: ValoresAlta } | null;
  /** La línea del análisis que se dejó a medias para crear o traer un insumo. */
  aMedias: { registro?: FilaGrilla; escrito: ValoresAlta } | null;
  /** El recurso recién creado y su método, por proponer en el análisis. */
  preseleccion: ValoresAlta | null;
  catalogo: boolean;
  /** Códigos que la vista todavía no ofrece. */
  creados: readonly string[];
  /** Crece con cada apertura: un formulario nuevo no hereda lo escrito en el anterior. */
  n: number;
}

export const SIN_ALTA: EstadoAlta = {
  abierto: null,
  aMedias: null,
  preseleccion: null,
  catalogo: false,
  creados: [],
  n: 0,
};

export type AccionAlta =
  | { tipo: "abrir"; tabla: TablaPartidas; registro?: FilaGrilla }
  | { tipo: "guardado"; tabla: TablaPartidas; fila: FilaParcial }
  | { tipo: "cerrar" }
  | { tipo: "crearInsumo"; escrito: ValoresAlta }
  | { tipo: "catalogo"; escrito: ValoresAlta }
  | { tipo: "cerrarCatalogo"; conPartida: boolean };

const abrir = (
  estado: EstadoAlta,
  abierto: NonNullable<EstadoAlta["abierto"]>,
  preseleccion: ValoresAlta | null = null,
): EstadoAlta => ({ ...estado, abierto, aMedias: null, preseleccion, catalogo: false, n: estado.n + 1 });

function volverAlAnalisis(estado: EstadoAlta, preseleccion: ValoresAlta | null = null): EstadoAlta {
  const { aMedias } = estado;
  const linea = aMedias && { ...aMedias, escrito: { ...aMedias.escrito, ...preseleccion } };
  return abrir(estado, { tabla: "apu", ...linea }, preseleccion);
}

export function flujoAlta(estado: EstadoAlta, accion: AccionAlta): EstadoAlta {
  const { abierto, preseleccion, creados } = estado;
  switch (accion.tipo) {
    case "abrir":
      return abrir(estado, { tabla: accion.tabla, registro: accion.registro });
    case "guardado": {
      const { cod, und } = accion.fila;
      if (accion.tabla !== "recursos" || !cod) return { ...estado, preseleccion: null };
      const rec = String(cod);
      return { ...estado, creados: [...creados, rec], preseleccion: { rec, met: metodoDeUnidad(und) } };
    }
    case "cerrar":
      // Cerrar el propio análisis lo cierra de verdad: la propuesta no lo vuelve a abrir.
      return abierto?.tabla === "recursos" && (preseleccion || estado.aMedias)
        ? volverAlAnalisis(estado, preseleccion)
        : { ...estado, abierto: null, preseleccion: null };
    case "crearInsumo":
      return {
        ...abrir(estado, { tabla: "recursos" }),
        aMedias: { registro: abierto?.registro, escrito: accion.escrito },
      };
    case "catalogo":
      return {
        ...estado,
        abierto: null,
        aMedias: { registro: abierto?.registro, escrito: accion.escrito },
        preseleccion: null,
        catalogo: true,
      };
    case "cerrarCatalogo":
      return accion.conPartida ? volverAlAnalisis(estado) : { ...estado, aMedias: null, catalogo: false };
  }
}
