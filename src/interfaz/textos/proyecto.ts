// El formulario del proyecto: qué campos van en cada sección, cuáles bastan para empezar y qué falta.

import { vacio } from "@marevia/shared/base/leer";
import type { DefCampo } from "@marevia/shared/catalogo";
import { REAJ_TIPO_INEI } from "@marevia/shared/catalogo/rotulos";
import { AREA_IU_POR_DEPARTAMENTO } from "@marevia/shared/indices/areas-iu";
import { baseIuDeMes } from "@marevia/shared/indices/iu";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { fechaCorta, formatoNumero, porCien, textoCadena } from "../nucleo/formato";

interface SeccionProyecto {
  titulo: string;
  /**
   * Keys of the proyecto table, in the order written in the list.
   */
  campos: readonly string[];
}

/**
 * The keys are cut at each single space: "ret ret_modo" gives ["ret", "ret_modo"]. A double space
 * would produce an empty key, which is no field of the table.
 */
const seccion = (titulo: string, campos: string): SeccionProyecto => ({ titulo, campos: campos.split(" ") });

/**
 * Position counts here: FILTROS_SECCIONES points to these sections by number, so inserting or
 * moving one shifts what its filters show. The titles count too, because tituloSeccion compares
 * them letter by letter. A key may appear in one section only.
 */
export const SECCIONES_PROYECTO: readonly SeccionProyecto[] = [
  seccion(
    "Datos generales",
    "nombre codigo cliente contratista resp sup moneda version_calculo estado_obra estado_doc interv_causa interv_fecha",
  ),
  seccion(
    "Régimen y contratación",
    "regimen rotulo_total fecha_conv modalidad entrega sistema mype proc_seleccion cliente_tipo",
  ),
  seccion(
    "Ubicación e identificación",
    "dpto prov dist ubic cui infobras monto_viable fuente_fin area_techada",
  ),
  seccion(
    "Plazo",
    "inicio plazo_orig plazo dias_susp obra_atrasada fecha_culminacion dias_no_habiles prog_reparto prog_congelado",
  ),
  seccion(
    "Presupuesto y tasas",
    "fecha_ppto gg_modo gg ut igv igv_motivo igv_detalle apu_redondeo pie_modo pie_redondeo diversa diversa_just gg_u_max cot_min ppto_antig_meses",
  ),
  seccion(
    "Contrato: oferta y datos",
    "contrato_num contrato_fecha perfecc_fecha entrega_terreno seace ruc consorcio cuantia oferta_metodo oferta_fecha oferta_monto oferta_ggf oferta_ggv oferta_ut ggf_val ggf_val_per gg_mm_priv pen_modo modif_val cuaderno_nombre control_tipo resp_cip sup_cip sup_contrato latitud longitud",
  ),
  seccion(
    "Reajuste (DS 011-79-VC)",
    "reaj reaj_tipo reaj_base ded_ad reaj_momento ded_metodo dmat_metodo base_io area_iu area_iu25 inei_tipo inei_area inei_desde mgg_reaj",
  ),
  seccion(
    "Adelantos (montos sin IGV)",
    "ad_dir fecha_ad_dir ad_mat fecha_ad_mat amort amort_base amort_mat mono_mat ad_av fecha_ad_av amort_av ded_av ad_con_igv",
  ),
  seccion("Retención de garantía", "ret ret_modo ret_base ret_tope"),
  seccion("Control", "spi_umbral base80"),
  seccion(
    "Penalidades, atraso, detracción e intereses",
    "dias_atraso pen_priv_tipo pen_priv_valor pen_priv_tope pen_igv dias_mora_rec rec_sub_redondeo bloq_planos liq_intereses otras_pen detraccion comprobante ret_igv tipo_cambio tasa_interes int_metodo int_factores reaj_atraso sup_costo_diario",
  ),
  seccion("Liquidación", "reg_final saldo_gg_fijos"),
];

interface FiltroSecciones {
  id: string;
  etiqueta: string;
  /** Números de sección, desde 1; sin ellos, todas. */
  secciones?: readonly number[];
}

/**
 * The four numbered filters split sections 1 to 12 with no gap and no overlap, and the 12 in the
 * first label is written by hand; a new section touches both. "todas" and "esenciales" both go
 * without section numbers, so only the id tells them apart.
 */
export const FILTROS_SECCIONES: readonly FiltroSecciones[] = [
  { id: "todas", etiqueta: "Todas (12)" },
  { id: "esenciales", etiqueta: "⚡ Inicio rápido (esenciales)" },
  { id: "identificacion", etiqueta: "1. Identificación y Régimen", secciones: [1, 2, 3] },
  { id: "presupuesto", etiqueta: "2. Plazo y Presupuesto", secciones: [4, 5] },
  { id: "contrato", etiqueta: "3. Contrato, Reajuste y Adelantos", secciones: [6, 7, 8] },
  { id: "cierre", etiqueta: "4. Garantías, Penalidades y Cierre", secciones: [9, 10, 11, 12] },
];

/**
 * Holds each field that an HITOS_ESENCIALES entry leads to through campo. Keep it so when adding a
 * milestone, or its link would point to a field outside this set.
 */
export const CAMPOS_ESENCIALES: ReadonlySet<string> = new Set(
  "nombre codigo cliente contratista moneda regimen sistema dpto inicio plazo fecha_ppto gg_modo gg ut igv reaj base_io area_iu area_iu25".split(
    " ",
  ),
);

/** Solo intervienen con la versión 2 del cálculo. */
export const CAMPOS_VERSION_2: ReadonlySet<string> = new Set(
  "fecha_ad_dir fecha_ad_mat amort_mat ret_modo reg_final dias_atraso otras_pen detraccion tasa_interes ad_av fecha_ad_av reaj_atraso amort_av ded_av reaj_momento ded_metodo dmat_metodo".split(
    " ",
  ),
);

/** Atados a la norma o a los registros peruanos: el modo internacional no los muestra. */
export const CAMPOS_SOLO_PERU: ReadonlySet<string> = new Set(
  "regimen dpto igv_detalle fecha_conv mype proc_seleccion cliente_tipo cui infobras monto_viable seace base_io area_iu area_iu25 reaj_tipo inei_tipo inei_area inei_desde detraccion comprobante ret_igv tipo_cambio base80 bloq_planos".split(
    " ",
  ),
);

/** El título de una sección, sin la norma peruana que nombra cuando esta no rige. */
export function tituloSeccion(titulo: string, internacional: boolean): string {
  if (!internacional) return titulo;
  // The cases repeat the titles of SECCIONES_PROYECTO exactly. If a title is reworded there and
  // not here, it falls to default and is returned with its Peruvian wording.
  switch (titulo) {
    case "Régimen y contratación":
      return "Contratación";
    case "Reajuste (DS 011-79-VC)":
      return "Reajuste de precios";
    case "Adelantos (montos sin IGV)":
      return `Adelantos (montos sin ${etiquetaImpuesto()})`;
    case "Penalidades, atraso, detracción e intereses":
      return "Penalidades, atraso e intereses";
    default:
      return titulo;
  }
}

/**
 * Zero counts as filled in: a profit of 0 is an answer, not a gap. The milestones and
 * campoDeMensaje rely on this.
 */
const tieneValor = (valor: unknown): boolean => !vacio(valor);

type FilaProyecto = Readonly<Record<string, unknown>>;

/** Los campos que pide cada mensaje del motor, por las palabras que los nombran. */
const CAMPOS_DE_MENSAJE: readonly (readonly [palabras: string, ...campos: string[]])[] = [
  ["nombre", "nombre"],
  ["código", "codigo"],
  ["fecha de inicio", "inicio"],
  ["plazo", "plazo"],
  ["tasas", "gg", "ut", "igv"],
  ["si aplica reajuste", "reaj"],
  ["del reajuste", "reaj_base", "ded_ad"],
  ["amortización", "amort"],
  ["retención", "ret", "ret_base"],
  ["monomio", "mono_mat"],
  ["régimen", "regimen"],
];

/** De los que pide el mensaje, el primero que falta. */
export function campoDeMensaje(mensaje: unknown, proyecto: FilaProyecto): string | undefined {
  // The first entry whose words occur in the message wins, so the order of CAMPOS_DE_MENSAJE
  // decides: a message with both "fecha de inicio" and "plazo" leads to inicio. The comparison
  // heeds capitals and accents, so "Plazo" does not match "plazo".
  const pedidos = CAMPOS_DE_MENSAJE.find(([palabras]) => textoCadena(mensaje).includes(palabras));
  if (!pedidos) return undefined;
  // Drops the search words at the head of the tuple and keeps the field keys.
  const [, ...campos] = pedidos;
  // For "tasas" with gg filled and ut empty the answer is ut. With all three filled it falls back
  // to gg, so a recognised message still leads somewhere when the value is present but not
  // accepted.
  return campos.find(campo => !tieneValor(proyecto[campo])) ?? campos[0];
}

interface HitoEsencial {
  id: string;
  etiqueta: string;
  /** El campo al que lleva. */
  campo: string;
  /**
   * Depends only on the row passed in, so it can be run again after each edit.
   */
  listo: (proyecto: FilaProyecto) => boolean;
}

/**
 * hitosVigentes picks out "regimen", "dpto" and "igv" by id; renaming one of them here without
 * changing it there would undo that choice.
 */
export const HITOS_ESENCIALES: readonly HitoEsencial[] = [
  {
    id: "ident",
    etiqueta: "Nombre y código",
    campo: "nombre",
    listo: p => tieneValor(p.nombre) && tieneValor(p.codigo),
  },
  {
    id: "regimen",
    etiqueta: "Régimen y sistema",
    campo: "regimen",
    listo: p => tieneValor(p.regimen) && tieneValor(p.sistema),
  },
  {
    id: "dpto",
    etiqueta: "Departamento / Área IU",
    campo: "dpto",
    // Either one is enough, since choosing a department fills area_iu through camposDerivados.
    listo: p => tieneValor(p.dpto) || tieneValor(p.area_iu),
  },
  {
    id: "moneda",
    etiqueta: "Moneda y fecha ppto.",
    campo: "fecha_ppto",
    listo: p => tieneValor(p.moneda) && tieneValor(p.fecha_ppto),
  },
  {
    id: "plazo",
    etiqueta: "Inicio y plazo",
    campo: "inicio",
    // Number accepts a term typed as text, so "120" passes. An empty text gives 0 and "abc" gives
    // NaN, and neither is greater than 0.
    listo: p => tieneValor(p.inicio) && Number(p.plazo) > 0,
  },
  {
    id: "pie",
    etiqueta: "GG y utilidad",
    campo: "gg",
    // With gg_modo "Desagregado" no gg percentage is asked for; in other modes it is. The profit
    // is needed in both cases, and 0 is valid.
    listo: p => (p.gg_modo === "Desagregado" || tieneValor(p.gg)) && tieneValor(p.ut),
  },
  { id: "igv", etiqueta: "IGV", campo: "igv", listo: p => tieneValor(p.igv) },
  {
    id: "reajuste",
    etiqueta: "Reajuste / Base Io",
    campo: "reaj",
    // "No" settles the matter by itself. Otherwise a base_io is needed, unless reaj_tipo is
    // REAJ_TIPO_INEI, which stands in for it. A base_io without an answer in reaj is not enough.
    listo: p =>
      tieneValor(p.reaj) && (p.reaj === "No" || tieneValor(p.base_io) || p.reaj_tipo === REAJ_TIPO_INEI),
  },
];

/**
 * International mode leaves six of the eight milestones. The igv one is copied before its label
 * changes, so the shared list keeps "IGV" for Peruvian projects. The tax label is read at each
 * call, so a result kept from before a change of context would show the old one.
 */
export const hitosVigentes = (internacional: boolean): readonly HitoEsencial[] =>
  internacional
    ? HITOS_ESENCIALES.filter(({ id }) => id !== "regimen" && id !== "dpto").map(hito =>
        hito.id === "igv" ? { ...hito, etiqueta: etiquetaImpuesto() } : hito,
      )
    : HITOS_ESENCIALES;

export const NOTAS_PROYECTO: readonly string[] = [
  "El sistema de contratación y el régimen activan solo los controles que indica el manual (mayores metrados en suma alzada, nombre del cuaderno y umbral de atraso); no sustituyen la revisión del contrato.",
  "Versión de cálculo 2 (obras nuevas): índice del mes de pago, base de índices de los adelantos por su fecha de pago, mayores metrados sin GG, GG propio de adicionales, tope del GG valorizado, retención prorrateada de la Ley 32069 (aumenta si sube el monto contractual), detracción, penalidades, intereses legales referenciales, adelanto por avance, amortización de materiales por material utilizado, retención de reajuste en obras atrasadas y regularización final. La versión 1 conserva las reglas anteriores.",
  "Precios de estimación: Recursos y APU. Precios reconocidos: Contrato. Un período cerrado conserva sus cantidades, precios e importes.",
  'Reajuste: K y cada monomio se redondean al milésimo (DS 011-79-VC). Si la base es "Valorización", K se aplica a CD+GG+U sin IGV.',
  "Plazo en días calendario desde la fecha de inicio (inclusive). Cada mes calendario del plazo es un período de valorización; el último termina en la fecha de término.",
  "Amortización proporcional: valorización del período x adelanto / monto contractual original sin IGV, sin exceder el saldo. En la valorización que completa la obra se amortiza el saldo hasta el monto de la valorización del período; lo que no alcance queda pendiente para la liquidación. Un monto escrito en Calendario reemplaza el cálculo de ese período.",
  "Las amortizaciones y deducciones se restan antes del IGV. La retención se calcula sobre la base elegida y respeta el tope; en la forma «Garantía prorrateada» se distribuye según el régimen. Para la MYPE acogida a la Ley 32077 bajo Ley 30225 se reparte en todos los pagos.",
];

/** Sin tildes ni mayúsculas: la forma en que se busca un parámetro. */
export const plegarTexto = (valor: unknown): string =>
  textoCadena(valor)
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .toLowerCase();

/** Lo que muestra la entrada de un campo: un porcentaje se escribe 18, no 0.18. */
export function textoValorCampo({ kind, dec }: DefCampo, valor: unknown): string {
  // A rate is stored as a fraction, so 0.18 is shown as "18" and 0.075 as "7.5". The field's dec
  // is not applied here: rounding in the entry box would alter the rate once it is saved again.
  if (kind === "pct" && typeof valor === "number") return String(porCien(valor));
  // Text in a numeric field is not a number, so it passes through to the last line unformatted.
  if (kind === "num" && typeof valor === "number") return formatoNumero(valor, dec);
  return kind === "date" ? fechaCorta(valor) : textoCadena(valor);
}

/**
 * Object.hasOwn looks at own keys only. With the in operator, "constructor" would pass as a
 * department, because objects inherit that name.
 */
const esDepartamento = (valor: unknown): valor is keyof typeof AREA_IU_POR_DEPARTAMENTO =>
  typeof valor === "string" && Object.hasOwn(AREA_IU_POR_DEPARTAMENTO, valor);

/** Los campos que cambian junto con otro; con un período cerrado ninguno, pues ya se valorizó con ellos. */
export function camposDerivados(clave: string, valor: unknown, hayCierres: boolean): Record<string, string> {
  // Comes before any lookup, so the caller can merge the result without checking for closed
  // periods: an empty object changes nothing.
  if (hayCierres) return {};
  if (clave === "dpto" && esDepartamento(valor)) {
    // One department fills both index areas, one for each base: "Lima" gives area_iu "2" and
    // area_iu25 "4". A department not in the table skips this block and ends with an empty object.
    const { a1992, a2025 } = AREA_IU_POR_DEPARTAMENTO[valor];
    return { area_iu: a1992, area_iu25: a2025 };
  }
  // Only year and month are taken, and the day is ignored: "2025-12-31" is looked up as "202512"
  // and gives base "1992", while "2026-01-10" gives "2025". Text that does not start as year-month
  // leaves mes null and changes nothing. The year has exactly four digits, so comparing it as text
  // with "2100" orders it as a number would.
  const mes = clave === "fecha_ppto" ? /^(\d{4})-(\d{2})/.exec(textoCadena(valor)) : null;
  // Una fecha admite el año 2100, que la regla de los índices no conoce.
  return mes ? { base_io: mes[1]! < "2100" ? baseIuDeMes(mes[1]! + mes[2]!) : "2025" } : {};
}
