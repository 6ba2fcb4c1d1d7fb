// Lo que muestra cada pestaña de la gestión de obra.
import type { ComponentType } from "react";
import { FranjaPlan } from "./cronograma/AccesosPlan";
import { CronogramaAvanzado } from "./cronograma/CronogramaAvanzado";
import type { PropsGestion } from "./gestion";
import { TablaPartes, TablaRegistros } from "./TablaRegistros";
import type { Seccion } from "./titulos";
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

/** Sobre las pestañas que se indican; sin `en`, sobre todas las de la sección. */
interface Franja {
  Vista: ComponentType<PropsGestion>;
  en?: readonly string[];
}

/**
 * A section without an entry here has no strip at all. Tab names in `en` are plain strings, so the
 * compiler does not notice a renamed tab: its strip simply stops appearing.
 */
const FRANJAS: Readonly<Partial<Record<Seccion, Franja>>> = {
  planificacion: {
    Vista: FranjaPlan,
    en: ["preparacion", "actividades", "frentes", "restricciones", "bases", "calendario"],
  },
  produccion: { Vista: ResumenLps },
  logistica: { Vista: EmbudoProcura, en: ["requerimientos", "cotizaciones", "compras", "movimientos"] },
  operacion: {
    Vista: TiraCampo,
    en: ["personas", "equipos", "incidencias", "documentos"],
  },
};

/**
 * Returns the component itself rather than an element, and null when nothing is to be drawn. The
 * reference comes from a module constant, so it stays the same between renders and React has no
 * reason to remount it.
 */
export function franjaDe(seccion: Seccion, pestana: string): ComponentType<PropsGestion> | null {
  const franja = FRANJAS[seccion];
  // Without `en` the optional call gives undefined and `?? true` lets the strip through, as for
  // `produccion`. With it, `logistica` and "compras" give `EmbudoProcura`, while `logistica` and
  // "existencias" give null.
  return franja && (franja.en?.includes(pestana) ?? true) ? franja.Vista : null;
}

/** Las que no son una lista del documento. */
const VISTAS: Readonly<Record<string, ComponentType<PropsGestion>>> = {
  cronograma: CronogramaAvanzado,
  preparacion: RevisionAnticipada,
  restricciones: MatrizRestricciones,
  bases: LineasBase,
  calendario: CalendarioTrabajo,
  semana: VistaSemana,
  lookahead: LookaheadLps,
  restricciones_lean: MatrizRestricciones,
  trenes: TrenActividades,
  partes: TablaPartes,
  ppc_cnc: PpcCausas,
  existencias: Existencias,
  movimientos: Movimientos,
  reservas: Reservas,
  comparativo: ComparaCotizaciones,
  productividad_ip: VistaProductividad,
  subcontratos: PanelSubcontratos,
  panel: PanelObra,
  rendimientos: VistaRendimientos,
  empresa: MisObras,
  auditoria: Historial,
  guia: GuiaPractica,
};

/**
 * A tab missing from `VISTAS` is taken as a list of the document: "actividades" has no entry and
 * gets `TablaRegistros`. A mistyped key therefore raises no error and shows the generic table
 * instead of its own view.
 */
export const vistaDe = (pestana: string): ComponentType<PropsGestion> => VISTAS[pestana] ?? TablaRegistros;
