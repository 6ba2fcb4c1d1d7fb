// Las partes de la vista del presupuesto estimado.

import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import type { Vistas } from "../../../../respuestas";

export type DatosPresupuesto = Vistas["presupuesto"];
export type CabeceraPresupuesto = DatosPresupuesto["_cab"];
export type FilaDetalle = DatosPresupuesto["presupuesto"]["detalle"][number];
export type ResumenSubpresupuestos = DatosPresupuesto["subp"];
export type FilaSubpresupuesto = ResumenSubpresupuestos["filas"][number];
export type HojaResumen = DatosPresupuesto["hoja"];
export type Firma = DatosPresupuesto["firmas"][number];

/** Un número, o el texto con que el motor dice por qué no lo hay. */
export type Valor = number | string | null;

export const PIE = ["cd", "gg", "ut", "sub", "igv", "tot"] as const;
export type ClavePie = (typeof PIE)[number];
export type PiePresupuesto = Readonly<Record<ClavePie, Valor>>;

const ROTULOS: Readonly<Record<Exclude<ClavePie, "igv">, string>> = {
  cd: "Costo directo",
  gg: "Gastos generales",
  ut: "Utilidad",
  sub: "Subtotal",
  tot: "Total",
};

/** El impuesto se llama como en el país de la obra. */
export const rotuloPie = (clave: ClavePie): string => (clave === "igv" ? etiquetaImpuesto() : ROTULOS[clave]);
