// Los valores por defecto de una obra nueva: IGV, moneda, retenciones, amortización y demás parámetros.
import type { Valores } from "@marevia/shared/catalogo";
import { AMORT_MAT_UTILIZADO, PIE_REDONDEO_SUMA } from "@marevia/shared/catalogo/rotulos";
import { IGV_VIGENTE } from "@marevia/shared/texto/internacional";

/** Los parámetros con que nace una obra. Las que ya existen conservan sus campos vacíos. */
export const PROYECTO_DEFECTO: Valores<"proyecto"> = {
  sistema: "Precios unitarios",
  moneda: "PEN",
  igv: IGV_VIGENTE,
  amort: "Proporcional",
  ret_base: "Total con IGV",
  spi_umbral: 0.9,
  corte: 1,
  ia_activa: 1,
  version_calculo: "2",
  ret_modo: "Porcentaje de cada pago",
  detraccion: 0.04,
  apu_redondeo: "Tipo S10",
  obra_atrasada: "Sí",
  amort_base: "Obra principal / contrato original",
  ded_metodo: "Con Ka: A·(K/Ka − 1)",
  dmat_metodo: "Formato 21: A·(Imr − Ima)/Imo",
  amort_mat: AMORT_MAT_UTILIZADO,
  bloq_planos: "Sí",
  ded_ad: "Sí",
  reaj_base: "Valorización (CD+GG+U)",
  prog_congelado: "Sí",
  base80: "Valorización sin IGV",
  rec_sub_redondeo: "Hacia arriba (a favor del contratista)",
  saldo_gg_fijos: "Proporcional al CD final",
  cot_min: 2,
  ad_con_igv: "Sí",
  gg_mm_priv: "Según contrato (CD × % GG)",
  pen_igv: "Después del IGV",
  pie_redondeo: PIE_REDONDEO_SUMA,
};
