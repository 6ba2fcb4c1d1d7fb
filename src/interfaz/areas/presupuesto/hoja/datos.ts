// Lo que trae la vista del presupuesto estimado.

import { etiquetaImpuesto } from "../../../../common/internacional";
import type { FilaGrilla } from "../../../grilla/tipos";
import type { CabeceraPeriodos } from "../../../nucleo/estado";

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

export interface FilaDetalle {
  id: string;
  item: string;
  desc: string;
  und: string;
  met: Valor;
  pu: Valor;
  parc: Valor;
  tipo: string | null;
  subp: string | null;
}

interface Comparado {
  est: Valor;
  ori: Valor;
  vig: Valor;
  dif: Valor;
}

export interface Capitulo extends Comparado {
  item: string;
  desc: string;
  subp?: string | null;
}

export interface FilaSubpresupuesto extends Partial<PiePresupuesto> {
  id: string;
  cod: string;
  desc: string;
  esp?: string | null;
  formula?: string | null;
  cd: number;
  pct: number | null;
  /** Código usado en partidas y sin registrar. */
  _bloq?: boolean;
}

export interface ResumenSubpresupuestos {
  activo: boolean;
  pieModo: "Pie general" | "Pie por subpresupuesto";
  filas: readonly FilaSubpresupuesto[];
  sinSubp: { n: number; cd: number } & Partial<PiePresupuesto>;
  cd: number | null;
  sumaCd: number;
  cuadra: boolean;
  pie?: Omit<PiePresupuesto, "cd">;
  /** Rige el pie por subpresupuesto. */
  pieMotor: boolean;
  /** El presupuesto es la suma de los pies, redondeados uno a uno. */
  sumaPies: boolean;
}

export interface HojaResumen {
  lineas: readonly { clave: string; concepto: string; monto: Valor; clase?: "sub" | "tot" | "nota" }[];
  m2: { area: number; cd: Valor; total: Valor } | null;
  fuera: readonly { concepto: string; monto: Valor }[];
  totalProyecto: Valor;
}

export interface Firma {
  cargo: string;
  nombre: string;
}

export interface CabeceraPresupuesto extends CabeceraPeriodos {
  identificacion: string;
  moneda: string;
}

export interface DatosPresupuesto {
  readonly _cab?: CabeceraPresupuesto;
  presupuesto: Readonly<Record<"estimado" | "original" | "vigente" | "diferencia", PiePresupuesto>> & {
    detalle: readonly FilaDetalle[];
    capitulos: readonly Capitulo[];
    sinCapitulo: Comparado;
  };
  subp: ResumenSubpresupuestos;
  hoja: HojaResumen;
  firmas: readonly Firma[];
  conceptos: readonly FilaGrilla[];
}
