// Qué campos del proyecto corresponden a la obra tal como está configurada, cuáles puede cambiar el
// usuario y cuáles muestra cada filtro del formulario.

import { type DefCampo, fieldOf } from "@marevia/shared/catalogo";
import {
  AMORT_MAT_UTILIZADO,
  PIE_POR_SUBPRESUPUESTO,
  REAJ_TIPO_INEI,
  RET_MODO_GARANTIA,
} from "@marevia/shared/catalogo/rotulos";
import { esPublico, reglaOferta } from "@marevia/shared/norma/regimen";
import { textoCadena } from "../../../nucleo/formato";
import { mismoValor } from "../../../nucleo/pendientes";
import { AYUDA_CAMPOS_PROYECTO, AYUDA_INTERNACIONAL } from "../../../textos/ayuda-proyecto";
import {
  CAMPOS_ESENCIALES,
  CAMPOS_SOLO_PERU,
  CAMPOS_VERSION_2,
  FILTROS_SECCIONES,
  plegarTexto,
  SECCIONES_PROYECTO,
  tituloSeccion,
} from "../../../textos/proyecto";
import { rotuloInternacional } from "../../../textos/regimen";

export type FilaProyecto = Readonly<Record<string, unknown>>;
/**
 * True means that the field does not apply, so a new rule must describe when to hide it, not when
 * to show it.
 */
type Regla = (obra: FilaProyecto) => boolean;

/**
 * Anything other than "2" after trimming, a missing version included, is handled as version 1.
 */
export const esVersion2 = ({ version_calculo }: FilaProyecto): boolean =>
  textoCadena(version_calculo).trim() === "2";

const version1: Regla = obra => !esVersion2(obra);
const noPublico: Regla = obra => !esPublico(textoCadena(obra.regimen));
/**
 * An empty regime also gives true, so the fields of private works stay hidden until a regime is
 * chosen.
 */
const noPrivadoNiOtro: Regla = ({ regimen }) => regimen !== "Privado" && regimen !== "Otro";
/**
 * Needs an explicit "No": while reaj is empty, the adjustment fields remain visible.
 */
const sinReajuste: Regla = ({ reaj }) => reaj === "No";
const conFactoresInei: Regla = ({ reaj_tipo }) => reaj_tipo === REAJ_TIPO_INEI;
/** Un campo vacío vale cero. */
const enCero =
  (clave: string): Regla =>
  obra =>
    !Number(obra[clave]);

/**
 * With "Privado" and "S/ por día" it gives false and the amount is asked for; with any other
 * penalty type, or under a public regime, it gives true.
 */
const sinPenalidadPactada: Regla = obra =>
  noPrivadoNiOtro(obra) ||
  (obra.pen_priv_tipo !== "S/ por día" && obra.pen_priv_tipo !== "Por mil del monto por día");

/**
 * amort_mat takes precedence and amort counts only when it is empty. With ad_mat 1 and amort_mat
 * "Manual" the result is true, whatever amort says.
 */
const sinMaterialUtilizado: Regla = obra =>
  !Number(obra.ad_mat) || (textoCadena(obra.amort_mat) || obra.amort) !== AMORT_MAT_UTILIZADO;

/**
 * Each entry gives one rule to several keys separated by single spaces. A key may be repeated
 * across entries, and it is hidden as soon as one of its rules holds.
 */
type Tabla = readonly (readonly [campos: string, regla: Regla])[];

/** El campo no corresponde aunque tenga un valor. */
const NO_CORRESPONDE: Tabla = [
  [[...CAMPOS_VERSION_2].join(" "), version1],
  [
    "reaj_base ded_ad ded_av reaj_atraso reg_final reaj_tipo reaj_momento ded_metodo dmat_metodo",
    sinReajuste,
  ],
  ["mono_mat fecha_ad_mat amort_mat", enCero("ad_mat")],
  ["fecha_ad_dir", enCero("ad_dir")],
  ["ad_av", obra => obra.regimen !== "Ley 32069" && !Number(obra.ad_av)],
  ["fecha_ad_av amort_av ded_av", enCero("ad_av")],
  ["reaj_atraso", noPublico],
  ["ret_base ret_tope ret_modo", enCero("ret")],
  ["ret_base ret_tope", obra => esVersion2(obra) && obra.ret_modo === RET_MODO_GARANTIA],
  ["pie_redondeo", obra => version1(obra) || obra.pie_modo !== PIE_POR_SUBPRESUPUESTO],
  ["comprobante ret_igv", version1],
  ["tipo_cambio", ({ moneda }) => mismoValor(moneda, "") || moneda === "PEN"],
  ["dias_mora_rec", obra => noPublico(obra) && !Number(obra.dias_mora_rec)],
  ["bloq_planos", ({ regimen }) => regimen !== "Ley 32069"],
  [
    "reaj_momento",
    ({ regimen, reaj_momento }) => regimen === "Ley 30225" && reaj_momento !== "En la liquidación",
  ],
  ["reaj_tipo", obra => !noPublico(obra) && !conFactoresInei(obra)],
  ["inei_tipo inei_area inei_desde", obra => !conFactoresInei(obra)],
  ["base_io area_iu area_iu25", conFactoresInei],
  ["ded_metodo", obra => !Number(obra.ad_dir) && !Number(obra.ad_av)],
  ["dmat_metodo", sinMaterialUtilizado],
  ["rotulo_total", ({ regimen }) => regimen !== "Otro"],
  ["igv_motivo", ({ igv }) => igv !== 0],
  ["diversa_just", ({ diversa }) => diversa !== "Sí"],
  ["mype", ({ regimen }) => regimen === "Privado"],
  ...["cui", "infobras", "monto_viable", "seace"].map(
    clave => [clave, (obra: FilaProyecto) => obra.regimen === "Privado" && sinDato(obra[clave])] as const,
  ),
  ["dias_susp", enCero("dias_susp")],
];

/** No corresponde mientras esté vacío: un valor ya escrito queda a la vista. */
const NO_CORRESPONDE_VACIO: Tabla = [
  ["pen_priv_tipo gg_mm_priv cliente_tipo", noPrivadoNiOtro],
  ["pen_priv_valor pen_priv_tope", sinPenalidadPactada],
  ["proc_seleccion rec_sub_redondeo sup_costo_diario base80 saldo_gg_fijos", noPublico],
  ["mgg_reaj", ({ regimen }) => regimen !== "Ley 32069"],
  ["oferta_metodo", obra => reglaOferta(obra).metodos.length === 0],
  ["interv_causa interv_fecha", ({ estado_obra }) => estado_obra !== "Intervenida"],
  ["ggf_val ggf_val_per", ({ gg_modo }) => gg_modo !== "Desagregado"],
  ["ggf_val_per", ({ ggf_val }) => ggf_val !== "En la valorización N°"],
];

/**
 * A numeric 0 counts as no data as well, so in private works a zero in monto_viable does not keep
 * the field in view.
 */
function sinDato(valor: unknown): boolean {
  return mismoValor(valor, "") || valor === 0;
}

/**
 * Turns the table around, from rule to keys into key to rules. The earlier list is spread into the
 * new one because a key can come up again: ret_tope collects both enCero("ret") and the guarantee
 * rule, and a plain set would keep just the last.
 */
function porCampo(tabla: Tabla): ReadonlyMap<string, readonly Regla[]> {
  const reglas = new Map<string, Regla[]>();
  for (const [campos, regla] of tabla) {
    for (const campo of campos.split(" ")) reglas.set(campo, [...(reglas.get(campo) ?? []), regla]);
  }
  return reglas;
}

/**
 * Built once when the module loads; the rules receive the project row on each call, so nothing has
 * to be rebuilt when the project changes.
 */
const SIEMPRE = porCampo(NO_CORRESPONDE);
const SI_VACIO = porCampo(NO_CORRESPONDE_VACIO);
/**
 * A key without rules has no list and gives false, which means that the field applies.
 */
const alguna = (reglas: readonly Regla[] | undefined, obra: FilaProyecto) =>
  reglas?.some(regla => regla(obra)) ?? false;

/**
 * The first table hides a field even if it holds a value; the second only while it is empty. Under
 * "Ley 32069", pen_priv_valor is hidden when empty but shown with 50, so data already written is
 * not lost from sight.
 */
export const campoNoAplica = (clave: string, obra: FilaProyecto): boolean =>
  alguna(SIEMPRE.get(clave), obra) || (mismoValor(obra[clave], "") && alguna(SI_VACIO.get(clave), obra));

// ——— Lo que el usuario puede cambiar ———

export interface SituacionObra {
  /**
   * Read here only for gg_modo; the other conditional locks depend on the three flags, which the
   * caller works out.
   */
  proyecto: FilaProyecto;
  hayCierres: boolean;
  conContrato: boolean;
  plazoCalculado: boolean;
}

/** Por qué un campo se muestra pero no se escribe; null si se puede cambiar. */
export function motivoFijo(clave: string, obra: SituacionObra): string | null {
  // apu_redondeo shares the contract lock of pie_modo by falling through. dias_susp is locked in
  // every situation, and the first table also hides it while it is zero.
  switch (clave) {
    case "inicio":
      return obra.hayCierres ? "Hay períodos cerrados: la fecha de inicio ya no cambia." : null;
    case "gg":
      return obra.proyecto.gg_modo === "Desagregado" ? "Se calcula en Gastos generales." : null;
    case "apu_redondeo":
    case "pie_modo":
      return obra.conContrato ? "El contrato se aprobó con esta forma de cálculo." : null;
    case "plazo":
      return obra.plazoCalculado ? "Se calcula con las ampliaciones de plazo registradas." : null;
    case "dias_susp":
      return "Se calculan con las suspensiones registradas en Ampliaciones de plazo.";
    default:
      return null;
  }
}

// ——— Lo que muestra el formulario ———

export interface VistaFormulario {
  /**
   * Either "esenciales" or the id of a group of sections; an id that matches no group leaves all
   * the sections in.
   */
  filtro: string;
  /**
   * Takes priority over filtro and todas as soon as it holds something besides spaces.
   */
  busqueda: string;
  /** También las condiciones que no corresponden a la obra. */
  todas: boolean;
  internacional: boolean;
}

export interface SeccionVisible {
  /** Desde 1. */
  numero: number;
  titulo: string;
  /**
   * May be empty: sections without fields are still returned, and whoever draws them must allow
   * for it.
   */
  campos: readonly DefCampo[];
}

/**
 * Prefers the text written for international projects and otherwise adapts the general one; a key
 * without help passes an empty text instead of undefined.
 */
export const ayudaDe = (clave: string, internacional: boolean): string =>
  (internacional && AYUDA_INTERNACIONAL[clave]) ||
  rotuloInternacional("", AYUDA_CAMPOS_PROYECTO[clave] ?? "", internacional);

/**
 * Settles the mode once per view and returns the test that seccionesVisibles applies to each
 * field. The order is search, essentials, group, and only the last one consults campoNoAplica.
 */
function elegirCampos(
  { filtro, busqueda, todas, internacional }: VistaFormulario,
  obra: FilaProyecto,
): (numero: number, titulo: string, campo: DefCampo) => boolean {
  const buscado = plegarTexto(busqueda).trim();
  if (buscado) {
    // The section title is among the texts compared, so a match there lets through every field of
    // that section.
    return (_, titulo, { key, label }) =>
      [titulo, rotuloInternacional(key, label, internacional), key, ayudaDe(key, internacional)].some(texto =>
        plegarTexto(texto).includes(buscado),
      );
  }
  if (filtro === "esenciales") return (_, __, { key }) => CAMPOS_ESENCIALES.has(key);
  const grupo = FILTROS_SECCIONES.find(({ id }) => id === filtro)?.secciones;
  return (numero, _, { key }) => (!grupo || grupo.includes(numero)) && (todas || !campoNoAplica(key, obra));
}

/** Las 12 secciones, con los campos que toca mostrar de cada una. */
export function seccionesVisibles(vista: VistaFormulario, obra: FilaProyecto): SeccionVisible[] {
  const elegido = elegirCampos(vista, obra);
  return SECCIONES_PROYECTO.map((seccion, i) => {
    // Groups refer to sections by this number, so moving a section within SECCIONES_PROYECTO
    // changes what each group shows.
    const numero = i + 1;
    const titulo = tituloSeccion(seccion.titulo, vista.internacional);
    // Fields exclusive to Peru are dropped first, so neither a search nor todas can bring them
    // back. A key that the catalogue does not know turns into an empty list and disappears in
    // flatMap.
    const campos = seccion.campos
      .filter(clave => !(vista.internacional && CAMPOS_SOLO_PERU.has(clave)))
      .flatMap(clave => fieldOf("proyecto", clave) ?? [])
      .filter(campo => elegido(numero, titulo, campo));
    return { numero, titulo, campos };
  });
}
