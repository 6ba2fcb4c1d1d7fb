// Las secciones de la gestión de obra, sus pestañas en orden y lo que muestra cada una.
import { esTablaG, NOMBRES_G } from "@marevia/shared/gestion/modelo-tablas";
import type { ComponentType } from "react";
import { FranjaPlan } from "./cronograma/AccesosPlan";
import { CronogramaAvanzado } from "./cronograma/CronogramaAvanzado";
import type { PropsGestion } from "./gestion";
import { TablaRegistros } from "./TablaRegistros";
import { Existencias, Movimientos, Reservas } from "./vistas/Almacen";
import { RevisionAnticipada } from "./vistas/Anticipada";
import { CalendarioTrabajo } from "./vistas/Calendario";
import { TiraCampo, VistaProductividad } from "./vistas/Campo";
import { Historial, MisObras, PanelObra } from "./vistas/Direccion";
import { GuiaPractica } from "./vistas/Guia";
import { LineasBase } from "./vistas/LineasBase";
import { LookaheadLps } from "./vistas/Lookahead";
import { PpcCausas } from "./vistas/PpcCausas";
import { ComparaCotizaciones, EmbudoProcura } from "./vistas/Procura";
import { VistaRendimientos } from "./vistas/Rendimientos";
import { MatrizRestricciones } from "./vistas/Restricciones";
import { ResumenLps } from "./vistas/ResumenLps";
import { VistaSemana } from "./vistas/Semana";
import { PanelSubcontratos } from "./vistas/Subcontratos";
import { TrenActividades } from "./vistas/Tren";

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
    franja: { Vista: FranjaPlan },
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
    franja: { Vista: ResumenLps },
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
    franja: { Vista: EmbudoProcura, en: ["requerimientos", "cotizaciones", "compras", "movimientos"] },
  },
  operacion: {
    titulo: "Operación y registros de campo",
    pestanas: ["personas", "equipos", "productividad_ip", "incidencias", "documentos", "subcontratos"],
    franja: {
      Vista: TiraCampo,
      en: ["personas", "equipos", "productividad_ip", "incidencias", "documentos"],
    },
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
const PESTANAS_PROPIAS: Readonly<Record<string, DatosPestana>> = {
  cronograma: { titulo: "Cronograma operativo", Vista: CronogramaAvanzado },
  preparacion: { titulo: "Próximas semanas", Vista: RevisionAnticipada },
  restricciones: { titulo: "Restricciones", Vista: MatrizRestricciones },
  bases: { titulo: "Líneas base", Vista: LineasBase },
  calendario: { titulo: "Calendario laboral", Vista: CalendarioTrabajo },
  semana: { titulo: "Tablero semanal", Vista: VistaSemana },
  lookahead: { titulo: "Lookahead 4S / ITE", Vista: LookaheadLps },
  restricciones_lean: { titulo: "Matriz de restricciones", Vista: MatrizRestricciones },
  trenes: { titulo: "Sectorización y Takt", Vista: TrenActividades },
  ppc_cnc: { titulo: "PPC y Causas (CNC)", Vista: PpcCausas },
  existencias: { titulo: "Existencias", Vista: Existencias },
  movimientos: { titulo: "Movimientos", Vista: Movimientos },
  reservas: { titulo: "Reservas", Vista: Reservas },
  comparativo: { titulo: "Comparar ofertas", Vista: ComparaCotizaciones },
  productividad_ip: { titulo: "Productividad IP / ISP", Vista: VistaProductividad },
  subcontratos: { titulo: "Subcontratos", Vista: PanelSubcontratos },
  panel: { titulo: "Panel de obra", Vista: PanelObra },
  rendimientos: { titulo: "Producción y consumos", Vista: VistaRendimientos },
  empresa: { titulo: "Mis obras", Vista: MisObras },
  auditoria: { titulo: "Historial", Vista: Historial },
  guia: { titulo: "Guía práctica", Vista: GuiaPractica },
};

export function pestanaDe(id: string): DatosPestana {
  const propia = PESTANAS_PROPIAS[id];
  if (propia) return propia;
  return { titulo: esTablaG(id) ? NOMBRES_G[id].pantalla : id, Vista: TablaRegistros };
}
