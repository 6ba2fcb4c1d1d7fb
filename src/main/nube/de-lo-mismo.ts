// Con qué se reconoce que dos filas que dos personas escribieron a la vez son de lo mismo: lo que se paga, se cobra, se
// descuenta o suma días. Basta una de las maneras; si a una fila le falta un dato, esa no vale para ella.
import { LUGAR } from "@marevia/shared/nube/combinar";
import type { NombreTabla } from "../../common/schema/index";

export type Manera = readonly string[];
/** El título en que está una partida: la misma descripción puede repetirse en otro. */
export const TITULO = "titulo";

export const DE_LO_MISMO: Partial<Record<NombreTabla, readonly Manera[]>> = {
  // El presupuesto
  partidas: [["cod"], ["desc", TITULO]],
  metrados: [["par"]],
  apu: [["par"]],
  apu_oferta: [["par"]],
  gg_desagregado: [["desc"]],
  mo_categorias: [["cat"]],
  mo_componentes: [["comp"]],
  ppto_conceptos: [["desc"]],
  inv_componentes: [["comp"]],
  // El contrato
  contrato: [
    ["item", "doc"],
    ["desc", "doc"],
  ],
  modif_docs: [["cod"], ["resolucion"], ["f_necesidad"], ["f_presenta"]],
  modificaciones: [
    ["par", "doc"],
    ["par", "cant"],
  ],
  programa: [["par"]],
  adelantos: [
    ["tipo", "numero"],
    ["tipo", "monto"],
  ],
  adelanto_cam: [["insumo", "adelanto"]],
  garantias: [
    ["numero", "emisor"],
    ["tipo", "monto"],
  ],
  garantia_renov: [
    ["garantia", "vence"],
    ["garantia", "doc"],
  ],
  penalidades: [
    ["supuesto", "doc"],
    ["supuesto", "per"],
    ["supuesto", "monto"],
    ["doc", "monto"],
  ],
  // El plazo, y lo que cuesta
  ampliaciones: [["cod"], ["resolucion"], ["f_ini"], ["f_fin"]],
  suspensiones: [["cod"], ["acta"], ["f_ini"], ["f_reinicio"]],
  mgg: [["cod"], ["resolucion"], ["amp"]],
  mgg_comprobantes: [
    ["numero", "emisor"],
    ["numero", "importe"],
  ],
  mcd: [["cod"], ["ampliacion", "monto"]],
  mcd_comprobantes: [
    ["doc", "mcd"],
    ["doc", "monto"],
  ],
  // Cada mes
  avances: [["par", "cant"], [LUGAR]],
  factores_inei: [["mes", "factor"]],
  regularizaciones: [["origen", "cobro"]],
  costos: [["ref"], ["doc", "importe"], ["fecha", "tipo", "importe"]],
  cobros: [["ref"], ["doc", "importe"], ["per", "concepto", "importe"]],
  cuenta_mancomunada: [
    ["doc", "ingreso"],
    ["doc", "egreso"],
    ["concepto", "ingreso"],
    ["concepto", "egreso"],
  ],
  // El cierre de la obra
  // Dos cualesquiera: la obra se recibe y se liquida una vez.
  recepcion: [[]],
  liquidacion_tramite: [[]],
  recepcion_obs: [["num"], ["descripcion"]],
  inventario_obra: [["cod"], ["desc"]],
  liq_conceptos: [["concepto"]],
  liq_comparativo: [["concepto"]],
};
