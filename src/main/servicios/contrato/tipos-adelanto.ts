// Los adelantos que puede recibir el contratista y dónde está cada dato de ellos.
import type { FilaCalendario } from "@marevia/engine/tipos";
import type { Fila, Opcion } from "@marevia/shared/catalogo";

export interface TipoAdelanto {
  tipo: Opcion<"adelantos", "tipo">;
  /** Monto entregado y fecha de pago, en Proyecto. */
  campo: keyof Fila<"proyecto"> & `ad_${string}`;
  fecha: keyof Fila<"proyecto"> & `fecha_ad_${string}`;
  /** Parte del contrato original sin IGV que la ley admite. */
  tope: number;
  /** Columna del calendario que lo amortiza. */
  amort: keyof FilaCalendario & ("adir" | "amat" | "aav");
  garantia: Opcion<"garantias", "tipo">;
  cobro: Opcion<"cobros", "concepto">;
}

/** En el orden de todas las listas. */
export const TIPOS_ADELANTO = [
  {
    tipo: "Directo",
    campo: "ad_dir",
    fecha: "fecha_ad_dir",
    tope: 0.1,
    amort: "adir",
    garantia: "Adelanto directo",
    cobro: "Adelanto directo",
  },
  {
    tipo: "Materiales",
    campo: "ad_mat",
    fecha: "fecha_ad_mat",
    tope: 0.2,
    amort: "amat",
    garantia: "Adelanto para materiales",
    cobro: "Adelanto para materiales",
  },
  {
    tipo: "Avance",
    campo: "ad_av",
    fecha: "fecha_ad_av",
    tope: 0.1,
    amort: "aav",
    garantia: "Adelanto por avance",
    cobro: "Adelanto por avance",
  },
] as const satisfies readonly TipoAdelanto[];
