// El registro de pantallas sin sus componentes: lo leen el menú, la búsqueda, las pestañas y los
// enlaces, que así no dependen de las pantallas.

import type { PerfilTrabajo } from "@marevia/shared/programa/perfiles";
import { esModoInternacional } from "@marevia/shared/texto/internacional";
import type { TipoReporte } from "../../respuestas";

/**
 * The "as const" keeps each id as a literal, and GrupoNav is built from those literals. The search
 * also reads this list: it shows a group's titulo as the caption of its screens, unless the screen
 * has a caption of its own there. A group added here counts as one that needs an open obra,
 * because GRUPOS_CON_OBRA leaves out just "consulta" and "sistema".
 */
export const GRUPOS_NAV = [
  { id: "inicio", titulo: "Inicio" },
  { id: "presupuesto", titulo: "Presupuesto" },
  { id: "contrato", titulo: "Contrato y programación" },
  { id: "abastecimiento", titulo: "Abastecimiento" },
  { id: "ejecucion", titulo: "Ejecución y campo" },
  { id: "control", titulo: "Control, Curva S y valorización" },
  { id: "cierre", titulo: "Cierre y liquidación" },
  { id: "consulta", titulo: "Consulta" },
  { id: "sistema", titulo: "Sistema" },
] as const;

/**
 * Derived from the list, so the two cannot drift apart: a new group widens this union, and
 * ICONO_GRUPO then fails to compile until it has an icon for it.
 */
export type GrupoNav = (typeof GRUPOS_NAV)[number]["id"];

/** Solo se listan con una obra abierta. */
export const GRUPOS_CON_OBRA: ReadonlySet<GrupoNav> = new Set(
  GRUPOS_NAV.map(({ id }) => id).filter(id => id !== "consulta" && id !== "sistema"),
);

/**
 * The Record type demands one entry per group, but the values are plain strings, so the compiler
 * does not notice a misspelled icon name.
 */
export const ICONO_GRUPO: Readonly<Record<GrupoNav, string>> = {
  inicio: "casa",
  presupuesto: "calculadora",
  contrato: "contrato_doc",
  abastecimiento: "caja",
  ejecucion: "pulso",
  control: "grafico",
  cierre: "escudo",
  consulta: "libro",
  sistema: "ajustes",
};

/**
 * Plain data about one screen, with no reference to its component. Apart from the first three
 * fields all are optional, and leaving one out has a meaning of its own, so an entry states just
 * what departs from the default.
 */
export interface FichaPantalla {
  /**
   * Must be unique, since lookups take the first match. The current screen, padre, hermana, the
   * tab groups and the international titles all refer to it as a plain string, so renaming it
   * means changing those by hand. The search also needs a guide under the same id in AYUDAS_FLUJO,
   * because it reads that guide without checking that it exists.
   */
  id: string;
  /**
   * The search compares it with the titles in PESTANAS_BUSCABLES: when a tab of this screen has
   * exactly the same title, the two become one result that opens on that tab. Changing one title
   * alone would list them separately.
   */
  titulo: string;
  /**
   * More than a heading: screens in "sistema" can be reached with no obra open and in
   * international mode, and those in "presupuesto" stay available there without the full obra.
   */
  grupo: GrupoNav;
  /** Módulo del asistente; sin él, el general. */
  ia?: string;
  /** Reporte que imprime Ctrl+P. */
  pdf?: TipoReporte;
  /**
   * The search treats each stretch between a comma and a space as one phrase. With "Cerrar
   * período, historial de cierres...", typing "cerrar período" matches a whole phrase and ranks
   * above a match on scattered words. Punctuation here therefore affects the order of results.
   */
  ayuda?: string;
  /** Otras con que se busca. */
  palabras?: string;
  /** El comienzo del título de sus bloques que quedan lejos, con las palabras que llevan a ellos. */
  bloques?: Readonly<Record<string, string>>;
  /** La pantalla que la representa en el menú. */
  padre?: string;
  /** Fuera del menú; se llega por enlaces, pestañas o la búsqueda. */
  oculta?: boolean;
  /** Está en las pestañas de esta otra, que la representa en el menú. */
  hermana?: string;
  /** El más sencillo con que el menú la lista; sin él, el del residente. */
  perfil?: PerfilTrabajo;
  /** Atada a normas o registros del Estado peruano. */
  soloPeru?: true;
  /** El modo internacional la ofrece, como las del presupuesto, sin la obra completa. */
  basica?: true;
  /**
   * Lets the screen be reached with no obra open, which otherwise only "inicio" and the "sistema"
   * group allow. It does not override the international mode: "normativa" has it, yet soloPeru
   * still withdraws that screen there.
   */
  sinObra?: boolean;
  /**
   * Set just on the screens of "consulta" and "sistema", the two groups that GRUPOS_CON_OBRA
   * leaves out.
   */
  icono?: string;
}

/**
 * Leaves out the three fields that the builder takes as arguments. The builder spreads this object
 * last, so a repeated id, titulo or grupo would win over the argument; the type rules that out.
 */
type Resto = Omit<FichaPantalla, "id" | "titulo" | "grupo">;

/**
 * Takes the group first and returns a builder for its screens, so the group is written once. For
 * example, inicio("panel", "Panel", { pdf: "informe" }) gives id "panel", titulo "Panel", grupo
 * "inicio" and pdf "informe". Without a third argument the entry has just the three basic fields,
 * as "gestion_direccion" does.
 */
const ficha =
  (grupo: GrupoNav) =>
  (id: string, titulo: string, resto: Resto = {}): FichaPantalla => ({
    id,
    titulo,
    grupo,
    ...resto,
  });

/**
 * One builder for each group with several screens; "abastecimiento" and "consulta" have a single
 * screen and call ficha directly. They must stay above FICHAS_PANTALLA, which calls them while the
 * module loads.
 */
const inicio = ficha("inicio");
const presupuesto = ficha("presupuesto");
const contrato = ficha("contrato");
const ejecucion = ficha("ejecucion");
const control = ficha("control");
const cierre = ficha("cierre");
const sistema = ficha("sistema");

/** El orden es el del menú y el de la búsqueda. */
export const FICHAS_PANTALLA: readonly FichaPantalla[] = [
  inicio("inicio", "Inicio", {
    basica: true,
    ia: "general",
    oculta: true,
    palabras: "guardar como, copia de la obra",
  }),
  inicio("proyecto", "Proyecto", {
    perfil: "Presupuesto",
    basica: true,
    ia: "proyecto",
    palabras:
      "datos generales, entidad, contratista, supervisor, CUI, fecha de inicio, terreno, moneda, IGV, utilidad, retenciones",
  }),
  inicio("panel", "Panel", {
    perfil: "Presupuesto",
    basica: true,
    ia: "panel",
    pdf: "informe",
    palabras: "atraso",
  }),
  inicio("gestion_guia", "Guía de gestión", { perfil: "Presupuesto" }),

  presupuesto("subpresupuestos", "Subpresupuestos", {
    perfil: "Empresa",
    palabras: "presupuesto del adicional",
  }),
  presupuesto("recursos", "Recursos", {
    perfil: "Presupuesto",
    ia: "recursos",
    palabras: "catálogo, precios, materiales, cemento, acero, fierro",
  }),
  presupuesto("mano_obra", "Mano de obra", {
    perfil: "Presupuesto",
    pdf: "mano_obra",
    palabras: "jornales, sueldos, tabla salarial, costo de la hora hombre, HH",
  }),
  presupuesto("equipos_hm", "Costo horario de equipos (HM)", {
    pdf: "equipos_hm",
    oculta: true,
    padre: "mano_obra",
    palabras: "maquinaria, alquiler",
  }),
  presupuesto("cotizaciones", "Cotizaciones", {
    perfil: "Empresa",
    pdf: "cotizaciones",
    palabras: "proveedores, fletes",
  }),
  presupuesto("partidas", "Partidas y APU", {
    perfil: "Presupuesto",
    ia: "partidas",
    pdf: "fichas",
    palabras: "análisis de precios unitarios, rendimientos, cuadrillas, importar S10",
  }),
  presupuesto("metrados", "Metrados", {
    perfil: "Presupuesto",
    ia: "metrados",
    pdf: "metrados",
    palabras: "planilla",
  }),
  presupuesto("metrados_plano", "Metrados desde plano", { ia: "metrados", oculta: true, padre: "metrados" }),
  presupuesto("gastos", "Gastos generales", {
    perfil: "Empresa",
    palabras: "gastos generales del adicional, GG, desagregado, sueldo del residente",
  }),
  presupuesto("presupuesto", "Presupuesto", {
    perfil: "Presupuesto",
    ia: "presupuesto",
    pdf: "presupuesto",
    palabras: "hoja resumen, pie de presupuesto, presupuesto base, costo directo",
  }),
  presupuesto("insumos", "Insumos", {
    perfil: "Presupuesto",
    ia: "insumos",
    pdf: "insumos",
    palabras: "relación, listado de materiales, cemento, acero, fierro",
  }),
  presupuesto("polinomica", "Polinómica", {
    perfil: "Presupuesto",
    ia: "polinomica",
    pdf: "polinomica",
    palabras: "fórmula polinómica, monomios",
  }),

  contrato("contrato", "Contrato", {
    perfil: "Presupuesto",
    ia: "contrato",
    palabras: "contrato de obra, adenda",
  }),
  contrato("garantias", "Garantías y oferta", {
    perfil: "Empresa",
    pdf: "garantias",
    palabras:
      "cartas fianza, pólizas de caución, adelantos, adelanto directo y para materiales, fiel cumplimiento, oferta económica, calendario o cronograma de adquisición de materiales",
  }),
  contrato("gestion_plan", "Cronograma operativo", {
    perfil: "Presupuesto",
    basica: true,
    ayuda: "Secuencia constructiva CPM, ruta crítica y líneas base (Gantt)",
    palabras: "hitos, holgura, predecesoras, importar MS Project",
  }),
  contrato("programa", "Programación valorizada", {
    perfil: "Presupuesto",
    basica: true,
    ia: "programa",
    pdf: "caov",
    ayuda: "Distribución porcentual y valorizada por período contractual (CAO)",
    palabras: "programa valorizado, atraso",
    bloques: { "Versiones del programa": "CAOV, aprobar, calendario de avance, acelerado, reprogramación" },
  }),
  contrato("modificaciones", "Modificaciones", {
    perfil: "Presupuesto",
    ia: "modificaciones",
    palabras:
      "adicionales, deductivos, mayores metrados, gastos generales del adicional, órdenes de cambio, Contraloría",
  }),
  contrato("ampliaciones", "Ampliaciones de plazo", {
    perfil: "Empresa",
    palabras: "suspensión, paralización, mayores gastos generales",
  }),

  ficha("abastecimiento")("gestion_logistica", "Abastecimiento y almacén"),

  ejecucion("gestion_operacion", "Operación y campo", { perfil: "Presupuesto" }),
  ejecucion("gestion_produccion", "Producción Lean", { palabras: "producción y seguimiento lean" }),
  ejecucion("avances", "Avances", {
    ia: "avances",
    palabras: "registros, metrado ejecutado del mes, planilla, aprobar, avance físico, avanzar, avanzamos",
  }),
  ejecucion("calidad", "Controles de calidad", {
    perfil: "Empresa",
    pdf: "calidad",
    palabras:
      "ensayos, no conforme, protocolos, probetas, rotura, slump, concreto, laboratorio, certificados",
  }),
  ejecucion("bitacora", "Bitácora y cuaderno", {
    ia: "bitacora",
    palabras: "cuaderno de obra, asientos, ocurrencias, lluvias, llovió, clima, temperatura, visitas",
  }),
  ejecucion("cuaderno", "Cuaderno", {
    hermana: "bitacora",
    soloPeru: true,
    ia: "cuaderno",
    pdf: "cuaderno",
    palabras: "borrador de asientos",
  }),
  ejecucion("galeria", "Galería de fotos", {
    perfil: "Presupuesto",
    palabras: "panel fotográfico, fotografías, evidencias",
  }),

  control("calendario", "Curva S y calendario", {
    perfil: "Presupuesto",
    basica: true,
    ia: "calendario",
    pdf: "calendario",
    ayuda: "Curva S unificada (mensual contractual y semanal de campo) y calendario valorizado",
    palabras: "programado y ejecutado",
    bloques: { "Curva S semanal": "informe semanal" },
  }),
  control("gestion_direccion", "Dirección de obra"),
  control("iu", "Índices IU", {
    perfil: "Presupuesto",
    ia: "indices",
    palabras: "índices unificados, INEI, IPC",
  }),
  control("reajuste", "Reajuste", {
    perfil: "Presupuesto",
    ia: "reajuste",
    pdf: "reajuste",
    palabras:
      "factor K, deducciones, índices de precios, índices unificados del mes, INEI, provisionales y definitivos, regularización",
  }),
  control("valorizacion", "Valorización", {
    ia: "valorizacion",
    pdf: "valorizacion",
    palabras:
      "valorización del mes, resumen, mensual, neto a pagar, amortización de adelantos, deducciones, IGV, SEACE",
    bloques: {
      "Trámite de las valorizaciones": "presentar, aprobar",
      "Informe del supervisor": "supervisión, inspector, observaciones",
    },
  }),
  control("penalidades", "Penalidades", {
    perfil: "Empresa",
    pdf: "penalidades",
    palabras: "multas, mora",
    bloques: { "Intereses legales": "por pago tardío" },
  }),
  control("costos", "Costos", {
    ia: "costos",
    palabras: "costo real, margen, ganancia, rentabilidad, flujo de caja, caja chica, gastos del mes",
  }),
  control("cobros", "Cobros", {
    ia: "cobros",
    palabras:
      "pagos de la entidad, valorizaciones pagadas, depósitos, facturas, cobranza, detracción, retenciones, intereses",
  }),
  control("informe", "Informes del período", {
    ia: "informe",
    pdf: "informe",
    ayuda: "Resumen ejecutivo del período e Informe mensual del residente",
  }),
  control("informe_residente", "Informe del residente", {
    hermana: "informe",
    ia: "informe",
    ayuda: "Informe mensual estructurado de residencia con anexos",
  }),
  control("infobras", "INFOBRAS y Formato 12-B", { perfil: "Empresa", soloPeru: true, pdf: "f12b" }),
  control("revision", "Revisión", {
    perfil: "Presupuesto",
    ia: "revision",
    palabras: "errores, alertas, pendientes, observaciones",
  }),

  cierre("cierre", "Cierre de períodos", {
    ia: "cierre",
    pdf: "cierre",
    ayuda: "Cerrar período, historial de cierres y detalle congelado por partida",
    palabras: "cerrar o reabrir valorización, mes, mensual",
  }),
  cierre("cierres", "Cierres", {
    hermana: "cierre",
    ia: "cierres",
    ayuda: "Listado resumen de períodos cerrados y abiertos",
    palabras: "historial",
  }),
  cierre("cierredetalle", "Detalle de cierres", {
    hermana: "cierre",
    ia: "detalle_cierres",
    ayuda: "Partidas y montos congelados en cada período cerrado",
  }),
  cierre("recepcion", "Recepción", {
    pdf: "acta_recepcion",
    ayuda: "Comité, pliego de observaciones y acta de recepción de obra",
    palabras: "metrado final, término, culminación, levantamiento, subsanar observaciones, as built",
  }),
  cierre("liq_contrato", "Liquidación del contrato", {
    pdf: "liquidacion_contrato",
    ayuda: "Expediente F-01, liquidación económica final y constatación física",
  }),
  cierre("constatacion", "Constatación física e inventario", {
    hermana: "liq_contrato",
    pdf: "acta_constatacion",
    ayuda: "Acta de constatación física e inventario ante resolución contractual",
    palabras: "resolver el contrato",
  }),
  cierre("liquidacion", "Liquidación económica", {
    hermana: "liq_contrato",
    ia: "liquidacion",
    pdf: "liquidacion",
    ayuda: "Cálculo económico final del saldo a favor o a cargo del contratista",
  }),
  cierre("registro", "Registro", {
    ia: "registro",
    palabras: "historial de cambios, auditoría, quién cerró, quién reabrió",
  }),

  ficha("consulta")("normativa", "Normativa", {
    perfil: "Presupuesto",
    soloPeru: true,
    ia: "general",
    sinObra: true,
    icono: "libro",
    palabras: "leyes, reglamentos, directivas, bases integradas",
  }),

  sistema("nube", "Nube y sincronización", {
    ia: "general",
    icono: "nube",
    palabras: "compartir, invitar, participantes, usuarios, conflictos",
  }),
  sistema("actualizaciones", "Actualizaciones", { ia: "general", icono: "bajar" }),
  sistema("biblioteca", "Biblioteca", { ia: "biblioteca", icono: "biblioteca" }),
  sistema("preferencias", "Preferencias", {
    ia: "general",
    icono: "ajustes",
    palabras: "respaldos, copias de seguridad, restaurar, recuperar, tema, modo oscuro, usuario, carpeta",
  }),
  sistema("ayuda", "Ayuda", { ia: "ayuda", icono: "ayuda", palabras: "atajos de teclado, teclas, manual" }),
];

/** Si el modo internacional ofrece la pantalla; sin obra completa se queda en el presupuesto. */
export function disponibleInternacional(pantalla: string, obraCompleta: boolean): boolean {
  // Throws on an id that is not registered, since there would be nothing to destructure. The
  // search passes a screen's padre when it has one, so a padre must be a real id: "equipos_hm" is
  // judged by "mano_obra". The child's own soloPeru is not seen here; seOfrece checks it
  // separately.
  const { soloPeru, grupo, basica } = FICHAS_PANTALLA.find(({ id }) => id === pantalla)!;
  // soloPeru outweighs the rest: "infobras" is refused even with the full obra. Without it,
  // "programa" passes because it is basica, "metrados" because of its group, and "costos" only
  // when obraCompleta is true. "nube" would also be refused without the full obra, so the
  // exception for "inicio" and "sistema" has to be applied before calling, as seOfrece does.
  return !soloPeru && (obraCompleta || grupo === "presupuesto" || basica === true);
}

/**
 * The id names the tab group, not a screen or a menu group, even where the words coincide:
 * "liquidacion" is also a screen, while "informes" is not.
 */
interface GrupoPestanas {
  id: string;
  /**
   * Here pantalla is the id of a registered screen, and etiqueta is the tab's own text, which may
   * differ from the screen's titulo: "cierre" reads "Cerrar período" on its tab and "Cierre de
   * períodos" as a title.
   */
  items: readonly { pantalla: string; etiqueta: string }[];
}

/**
 * Turns short pairs into named fields and keeps their order: ["cierres", "Historial de cierres"]
 * becomes pantalla "cierres" with etiqueta "Historial de cierres".
 */
const pestanas = (id: string, ...items: readonly (readonly [string, string])[]): GrupoPestanas => ({
  id,
  items: items.map(([pantalla, etiqueta]) => ({ pantalla, etiqueta })),
});

/**
 * In every group except "tarifas_insumos", the first tab is the screen that the others name as
 * their hermana. Nothing in the code ties the two together, so moving a screen to another group
 * means changing its hermana as well.
 */
const GRUPOS_PESTANAS: readonly GrupoPestanas[] = [
  pestanas(
    "tarifas_insumos",
    ["recursos", "Catálogo de recursos"],
    ["mano_obra", "Mano de obra (HH)"],
    ["equipos_hm", "Costo horario equipos (HM)"],
  ),
  pestanas(
    "cierre",
    ["cierre", "Cerrar período"],
    ["cierres", "Historial de cierres"],
    ["cierredetalle", "Detalle por partida"],
  ),
  pestanas(
    "liquidacion",
    ["liq_contrato", "Liquidación del contrato"],
    ["liquidacion", "Liquidación económica"],
    ["constatacion", "Constatación física"],
  ),
  pestanas("informes", ["informe", "Resumen del período"], ["informe_residente", "Informe del residente"]),
  pestanas("cuaderno", ["bitacora", "Bitácora de obra"], ["cuaderno", "Borrador de asientos"]),
];

/** El cuaderno es de la norma peruana: fuera de ella su grupo no existe. */
export const pestanasVigentes = (internacional = esModoInternacional()): readonly GrupoPestanas[] =>
  internacional ? GRUPOS_PESTANAS.filter(({ id }) => id !== "cuaderno") : GRUPOS_PESTANAS;

/**
 * Keyed by screen id; a screen that is absent keeps its registered titulo. The title for
 * "bitacora" drops the cuaderno, in step with pestanasVigentes, which removes that tab group in
 * the same mode.
 */
const TITULOS_INTERNACIONALES: Readonly<Record<string, string>> = {
  iu: "Índices de precios",
  bitacora: "Bitácora de obra",
};

/**
 * The mode is read on each call unless the caller passes it, as the search does from its own
 * context. In international mode "iu" gives "Índices de precios"; otherwise, or for an id without
 * a replacement, the titulo received comes back unchanged, even when empty.
 */
export const tituloPantalla = (id: string, titulo: string, internacional = esModoInternacional()): string =>
  (internacional && TITULOS_INTERNACIONALES[id]) || titulo;
