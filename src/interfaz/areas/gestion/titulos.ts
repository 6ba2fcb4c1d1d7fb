// Las secciones de la gestión de obra y los títulos de sus pestañas: también con ellos se buscan.
import { esTablaG, NOMBRES_G, type TablaG } from "@marevia/shared/gestion/modelo-tablas";

/**
 * Key set of SECCIONES, whose Record type demands an entry for each member: a new section does not
 * compile until it has a screen, a title and tabs. The value also goes into the key under which
 * useGestion keeps the chosen tab.
 */
export type Seccion = "planificacion" | "produccion" | "logistica" | "operacion" | "direccion" | "guia";

interface TitulosSeccion {
  pantalla: string;
  titulo: string;
  /**
   * Tab ids, each a table name or a key of PROPIOS. Order counts: useGestion takes the first as
   * the default tab, so the list must not be empty, and it ignores a requested tab that is not in
   * it.
   */
  pestanas: readonly string[];
}

/**
 * Section order matters in two places: dondeSeAgrega stops at the first section that has the
 * table, and PESTANAS_BUSCABLES lists its tabs in this same order.
 */
export const SECCIONES: Readonly<Record<Seccion, TitulosSeccion>> = {
  planificacion: {
    pantalla: "gestion_plan",
    titulo: "Cronograma operativo",
    pestanas: ["cronograma", "preparacion", "actividades", "frentes", "restricciones", "bases", "calendario"],
  },
  produccion: {
    pantalla: "gestion_produccion",
    titulo: "Producción y seguimiento Lean",
    pestanas: [
      ...["semana", "lookahead", "restricciones_lean", "trenes"],
      ...["semanas", "compromisos", "partes", "ppc_cnc"],
    ],
  },
  logistica: {
    pantalla: "gestion_logistica",
    titulo: "Abastecimiento y almacén",
    pestanas: [
      ...["existencias", "movimientos", "reservas", "necesidades", "requerimientos"],
      ...["cotizaciones", "comparativo", "compras", "materiales", "almacenes"],
    ],
  },
  operacion: {
    pantalla: "gestion_operacion",
    titulo: "Operación y registros de campo",
    pestanas: ["personas", "equipos", "productividad_ip", "incidencias", "documentos", "subcontratos"],
  },
  direccion: {
    pantalla: "gestion_direccion",
    titulo: "Dirección de obra",
    pestanas: ["panel", "rendimientos", "empresa", "auditoria"],
  },
  guia: { pantalla: "gestion_guia", titulo: "Guía de gestión", pestanas: ["guia"] },
};

/** Los de las pestañas que no son una lista del documento. */
const PROPIOS: Readonly<Record<string, string>> = {
  cronograma: "Cronograma operativo",
  preparacion: "Próximas semanas",
  restricciones: "Restricciones",
  bases: "Líneas base",
  calendario: "Calendario laboral",
  semana: "Tablero semanal",
  lookahead: "Lookahead 4S / ITE",
  restricciones_lean: "Matriz de restricciones",
  trenes: "Sectorización y Takt",
  ppc_cnc: "PPC y Causas (CNC)",
  existencias: "Existencias",
  movimientos: "Movimientos",
  reservas: "Reservas",
  comparativo: "Comparar ofertas",
  productividad_ip: "Productividad IP / ISP",
  subcontratos: "Subcontratos",
  panel: "Panel de obra",
  rendimientos: "Producción y consumos",
  empresa: "Mis obras",
  auditoria: "Historial",
  guia: "Guía práctica",
};

/**
 * An own title wins over the table's name, so «restricciones» gives "Restricciones" without
 * looking in NOMBRES_G. «semanas» has no own title and takes the one of its table. An id that is
 * neither comes back unchanged.
 */
export const tituloPestana = (id: string): string =>
  PROPIOS[id] ?? (esTablaG(id) ? NOMBRES_G[id].pantalla : id);

/** La pestaña de una lista, y en qué pantalla está. */
export function dondeSeAgrega(tabla: TablaG): string {
  // Needs a tab with the same id as the table in some section; for a table without one, find gives
  // undefined and the destructuring throws.
  const { titulo } = Object.values(SECCIONES).find(({ pestanas }) => pestanas.includes(tabla))!;
  // For «personas» the text reads "Operación y registros de campo →" followed by the title of that
  // tab.
  return `Lo que falte se agrega en ${titulo} → ${tituloPestana(tabla)}.`;
}

/** Otras palabras con que se pide cada una. */
const PALABRAS: Readonly<Record<string, string>> = {
  calendario: "feriados, jornada, días laborables, turnos",
  semana: "programación semanal, metas de la semana, last planner",
  semanas: "plan semanal, cerrar la semana, comprometer, reabrir",
  partes:
    "parte diario, avance diario, producción, tareo, cuadrilla, horas de equipo, horas máquina, horómetro, horas de mezcladora, evidencias, maquinaria, asistencia, horas de obreros, horas de trabajadores, horas hombre, horas trabajadas, horas extras, sobretiempo",
  trenes: "tren de trabajo",
  ppc_cnc: "porcentaje de plan cumplido, cumplimiento semanal, causas de incumplimiento",
  existencias:
    "qué hay en almacén, cuánto queda, cuánto cemento queda, kárdex, stock, inventario, saldos de almacén, balance de materiales, consumo de materiales, cemento, acero, usado y previsto, bajo mínimo, agotarse, sobrante, reponer, conteo físico",
  movimientos:
    "kárdex, vale de almacén, despacho de materiales, entregar, entrega, sacar cemento, herramientas, préstamo de herramientas, prestar, prestada, devolver, consumo de combustible, petróleo, diésel, gasolina, salida, merma, pérdida, se perdió, traslado, transferencia, devolución, reversión, anular, inventario inicial",
  requerimientos: "pedido de materiales, pedir, solicitud de compra",
  necesidades: "faltantes",
  materiales: "catálogo",
  cotizaciones: "proveedores, precios de proveedores, proforma",
  comparativo: "cuadro comparativo, cotizaciones",
  compras:
    "pedidos a proveedores, recibir, recepción de materiales, entrada, ingreso, llegada, factura de proveedor, guía de remisión, OC",
  personas: "personal, capataz, trabajadores, obreros, responsables, planilla",
  equipos:
    "equipos en obra, maquinaria, equipo malogrado, se malogró, herramientas, préstamo de herramientas",
  productividad_ip: "horas hombre, HH",
  incidencias:
    "consultas al supervisor, RFI, observaciones, incidentes, accidentes, seguridad, SSOMA, EPP, cascos, guantes, trabajo en altura, charlas, capacitación, no conformidades, defectos, cangrejeras, fisuras, filtraciones, consulta al proyectista",
  documentos: "vigentes",
  subcontratos: "subcontratistas",
  rendimientos: "materiales",
  auditoria: "auditoría, quién cambió, quién registró, quién anotó",
};

export interface PestanaBuscable {
  pantalla: string;
  pestana: string;
  titulo: string;
  /** La sección en que está. */
  seccion: string;
  /**
   * Synonyms in one comma-separated string; empty when PALABRAS has no entry, as with
   * «cronograma».
   */
  palabras: string;
}

/**
 * Built once, when the module loads, so PROPIOS and PALABRAS must be declared above it. A section
 * with a single tab adds nothing: «guia» is left out and the other five give 7 + 8 + 10 + 6 + 4 =
 * 35 entries. The section's title is renamed to seccion because titulo is the tab's here.
 */
export const PESTANAS_BUSCABLES: readonly PestanaBuscable[] = Object.values(SECCIONES).flatMap(
  ({ pantalla, titulo: seccion, pestanas }) =>
    pestanas.length < 2
      ? []
      : pestanas.map(pestana => ({
          pantalla,
          pestana,
          titulo: tituloPestana(pestana),
          seccion,
          palabras: PALABRAS[pestana] ?? "",
        })),
);
