// Las valorizaciones en que se presenta un período cuando sus modificaciones van por separado.
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";

/** El orden en que el cierre las guarda: no cambia nunca. */
export const CIFRAS = [
  "cd",
  "gg",
  "ut",
  "v",
  "reaj",
  "deducciones",
  "amortizaciones",
  "otros",
  "sub",
  "igv",
  "tot",
] as const;
type Cifras = { [C in (typeof CIFRAS)[number]]: number };

export type DelReajuste = Pick<Cifras, "reaj" | "deducciones" | "otros">;

interface LineaBloque {
  cod: string;
  desc: string;
  /** Cantidad y costo directo del período. */
  cant: number;
  monto: number;
}

export interface BloqueValorizacion extends Cifras {
  tipo: "OP" | "AD" | "MM";
  /** "OP", "MM", o "AD:" y el documento en mayúsculas. */
  clave: string;
  numero: number;
  titulo: string;
  lineas: LineaBloque[];
  /** La penalidad que se descontó antes del IGV. */
  pen?: number;
  /** Lo que se paga en la liquidación; no entra en el subtotal. */
  info?: DelReajuste;
}

export interface Citas {
  cita: string;
  notaMm: string;
}

interface Comun extends Citas {
  per: number | null;
  bloques: BloqueValorizacion[];
  /** Lo que se paga en el período. */
  consolidado: { sub: number; igv: number; tot: number };
  /** Del total consolidado menos la suma de los bloques. */
  redondeo: number;
}

interface ValorizacionConjunta extends Comun {
  activo: false;
}

export interface ValorizacionIndependiente extends Comun {
  activo: true;
  /** El reajuste se paga en la liquidación. */
  reajDif: boolean;
  penAntesIgv: boolean;
  /** Los bloques suman el consolidado. */
  cuadra: boolean;
  rotuloRedondeo: string;
  /** "recalculado": el cierre no guardó sus bloques. */
  origen: "abierto" | "recalculado" | "cierre";
  aviso?: string;
  /** Las claves de los bloques valorizados: los períodos siguientes se numeran con ellas. */
  marcas: string[];
}

export type ValorizacionPorTipo = ValorizacionConjunta | ValorizacionIndependiente;

export const rotuloRedondeo = (cuadra: boolean): string =>
  cuadra
    ? `Redondeo del ${etiquetaImpuesto()} por bloque`
    : "Revisar: los bloques no suman el consolidado (diferencia)";

/** El documento de un adicional, como va en su clave; vacío en los demás bloques. */
export const docDeBloque = ({ tipo, clave }: Pick<BloqueValorizacion, "tipo" | "clave">): string =>
  tipo === "AD" ? clave.replace(/^AD:/, "") : "";

/** "MM N° 1", "ADIC-01 N° 2". */
export const nombreBloque = (bloque: BloqueValorizacion): string =>
  `${docDeBloque(bloque) || bloque.tipo} N° ${bloque.numero}`;

/** Las cifras de cada valorización, como se titulan en su anexo y en su hoja. */
export const CIFRAS_BLOQUE = [
  ["cd", "Costo directo"],
  ["gg", "GG"],
  ["ut", "Utilidad"],
  ["reaj", "Reajuste"],
  ["deducciones", "Deducciones"],
  ["amortizaciones", "Amortizaciones"],
  ["otros", "Otros"],
  ["sub", "Subtotal"],
  ["igv", "IGV"],
  ["tot", "Total"],
] as const;

export const rotuloBloque = (bloque: BloqueValorizacion): string =>
  `${nombreBloque(bloque)} · ${bloque.titulo}`;
