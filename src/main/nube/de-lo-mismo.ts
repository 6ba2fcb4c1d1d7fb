// Con qué se reconoce que dos filas que dos personas escribieron a la vez son de lo mismo: lo que se paga, se cobra, se
// descuenta o suma días. Basta una de las maneras; si a una fila le falta un dato, esa no vale para ella.
import { clave, texto } from "@marevia/shared/leer";
import { LUGAR, lugarDe } from "@marevia/shared/nube/combinar";
import type { DatosSync } from "@marevia/shared/sync/filas";
import type { FilaObra } from "@marevia/shared/tipos";
import { padreDe } from "../../common/metrados-planilla";
import type { NombreTabla } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import { mesDePlanilla } from "../db/planilla-del-mes";
import { agrupadas } from "../db/seguir-codigos";
import { esOtraVezPagado } from "./pagado-dos-veces";
import { NUMEROS, nombreCon } from "./repetidas";

export type Manera = readonly string[];
/** En qué presupuesto y título está: la misma descripción puede repetirse en otro. */
const DENTRO = "dentro";

export const DE_LO_MISMO: Partial<Record<NombreTabla, readonly Manera[]>> = {
  // El presupuesto
  partidas: [["cod"], ["desc", DENTRO]],
  metrados: [["par"]],
  apu: [["par"]],
  apu_oferta: [["par"]],
  gg_desagregado: [["desc", DENTRO]],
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
  avances: [
    ["par", "cant"],
    ["par", LUGAR],
  ],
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
  recepcion_obs: [["num"], ["descripcion"]],
  inventario_obra: [["cod"], ["desc"]],
  liq_conceptos: [["concepto"]],
  liq_comparativo: [["concepto"]],
  // Dos cualesquiera: se recibe y se liquida una vez.
  recepcion: [[]],
  liquidacion_tramite: [[]],
};
export const esDeEstas = (tabla: string): tabla is NombreTabla => Object.hasOwn(DE_LO_MISMO, tabla);

/** Lo que no es una columna. */
const CALCULADAS: Readonly<Record<string, (fila: FilaObra) => string>> = {
  [LUGAR]: avance => lugarDe("avances", avance as DatosSync),
  [DENTRO]: ({ subp, pres, item }) => `en ${texto(subp ?? pres)} ${padreDe(texto(item))}`,
};

/** Nulo si le falta un dato. */
export function nombreDe(manera: Manera, fila: FilaObra): string | null {
  const calculadas = manera.flatMap(campo => (CALCULADAS[campo] ? [[campo, CALCULADAS[campo](fila)]] : []));
  return nombreCon(manera, calculadas.length > 0 ? { ...fila, ...Object.fromEntries(calculadas) } : fila);
}

/** Las que son de lo mismo, con ella. Con miles de filas, se leen solo las que tienen igual un dato. */
export function iguales(db: ObraDb, tabla: string, manera: Manera, fila: FilaObra): readonly FilaObra[] {
  const nombre = nombreDe(manera, fila);
  const campo = manera.find(cual => !CALCULADAS[cual] && !NUMEROS.includes(cual));
  const cerca = campo ? agrupadas(db, tabla, campo).get(clave(fila[campo])) : db.listado(tabla);
  return ((cerca ?? []) as readonly FilaObra[]).filter(
    // El que se paga en dos meses tiene su aviso.
    otra => nombreDe(manera, otra) === nombre && !esOtraVezPagado(otra.id),
  );
}

/** Un avance es parte de lo que se hizo en el mes; el de su planilla, todo. */
export const sonDeLoMismo = (manera: Manera, ...filas: readonly FilaObra[]): boolean =>
  !manera.includes(LUGAR) || filas.some(({ id }) => mesDePlanilla(id));
