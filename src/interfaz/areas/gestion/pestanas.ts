// Las secciones de la gestión de obra, sus pestañas en orden y lo que muestra cada una.
import { esTablaG, NOMBRES_G } from "@marevia/shared/gestion/modelo-tablas";
import type { ComponentType } from "react";
import { CronogramaAvanzado } from "./cronograma/CronogramaAvanzado";
import type { PropsGestion } from "./gestion";
import { TablaRegistros } from "./TablaRegistros";

export type Seccion = "planificacion" | "produccion" | "logistica" | "operacion" | "direccion" | "guia";

interface DatosSeccion {
  titulo: string;
  pestanas: readonly string[];
  /** Sobre las pestañas que se indican; sin `en`, sobre todas. */
  franja?: { Vista: ComponentType<PropsGestion>; en?: readonly string[] };
}

export const SECCIONES_GESTION: Readonly<Record<Seccion, DatosSeccion>> = {
  planificacion: {
    titulo: "Cronograma operativo",
    pestanas: ["cronograma", "preparacion", "actividades", "frentes", "restricciones", "bases", "calendario"],
  },
  produccion: {
    titulo: "Producción y seguimiento Lean",
    pestanas: [
      "semana",
      "lookahead",
      "restricciones_lean",
      "trenes",
      "semanas",
      "compromisos",
      "partes",
      "ppc_cnc",
    ],
  },
  logistica: {
    titulo: "Abastecimiento y almacén",
    pestanas: [
      "existencias",
      "movimientos",
      "reservas",
      "necesidades",
      "requerimientos",
      "cotizaciones",
      "comparativo",
      "compras",
      "materiales",
      "almacenes",
    ],
  },
  operacion: {
    titulo: "Operación y registros de campo",
    pestanas: ["personas", "equipos", "productividad_ip", "incidencias", "documentos", "subcontratos"],
  },
  direccion: {
    titulo: "Dirección de obra",
    pestanas: ["panel", "rendimientos", "empresa", "auditoria"],
  },
  guia: { titulo: "Guía de gestión", pestanas: ["guia"] },
};

interface DatosPestana {
  titulo: string;
  Vista: ComponentType<PropsGestion>;
}

/** Las que no son una lista del documento. */
export const PESTANAS_PROPIAS: Readonly<Record<string, DatosPestana>> = {
  cronograma: { titulo: "Cronograma operativo", Vista: CronogramaAvanzado },
};

export function pestanaDe(id: string): DatosPestana {
  const propia = PESTANAS_PROPIAS[id];
  if (propia) return propia;
  return { titulo: esTablaG(id) ? NOMBRES_G[id].pantalla : id, Vista: TablaRegistros };
}
