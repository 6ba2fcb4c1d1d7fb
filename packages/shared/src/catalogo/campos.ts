// Piezas con que se escribe el catálogo de tablas.
import { NP_MAX } from "../base/periodos";

export type TipoCampo =
  "text" | "code" | "num" | "pct" | "int" | "list" | "date" | "datetime" | "memo" | "blob" | "any";
export interface DefCampo {
  readonly key: string;
  readonly label: string;
  readonly kind: TipoCampo;
  readonly ancho?: number;
  readonly dec?: number;
  readonly min?: number;
  readonly max?: number;
  readonly minExcl?: boolean;
  readonly mensaje?: string;
  readonly opciones?: readonly string[];
  readonly alias?: Readonly<Record<string, string>>;
  readonly fuente?: string;
  readonly aviso?: boolean;
  /** Las tablas cuyas filas nombra, por su código o su número. */
  readonly cita?: readonly string[];
  /** Lo pone el programa: fuera de su hoja no se lee. */
  readonly interno?: true;
  /** Puede ser una tasa, que se guarda como fracción: «12%» es 0.12. */
  readonly tasa?: boolean;
  /** Es una lista de fechas. */
  readonly fechas?: boolean;
}
export interface DefTabla<C extends string = string> {
  readonly name: string;
  readonly label: string;
  /** De qué trata, para saber qué rol la escribe en una obra compartida; nulo, si se queda en el archivo. */
  readonly grupo: "presupuesto" | "contrato" | "ejecucion" | "cierre" | "registro" | null;
  /**
   * Qué la protege cuando hay períodos cerrados: las «reglas» que `cierres` tiene para ella, o que lo de un «periodo» cerrado no
   * cambia. Las de «operacion» las escribe solo el programa. Una valorización sale del contrato, su fórmula y lo que guardó cada
   * cierre: las que no lo cambian son libres. Las de una valorización «propia» también, pero el cierre la guarda como se presentó.
   */
  readonly cierre: "reglas" | "periodo" | "operacion" | "libre" | "propia";
  /** Se deshace lo que se pudo hacer sin documento, aunque la regla no admita volver. */
  readonly reversible?: true;
  readonly singleton?: string;
  /**
   * Los papeles de un mes cerrado salen con las filas que tenía. Estas siguen después de cerrarlo: siempre, o solo en el último
   * mes de la obra.
   */
  readonly sigue?: "siempre" | "al final";
  /**
   * Hay una sola fila con cada valor de estos campos. La que no tiene alguno no se une a otra, salvo que aquí diga lo que ese campo
   * vale vacío.
   */
  readonly clave?: readonly (C | readonly [campo: C, vacio: string])[];
  /** La nombran otras por su código. Si cambia uno de estos datos ya es otra cosa, y lo del código anterior no es suyo. */
  readonly identidad?: readonly C[];
  /** El papel que es de una sola, aunque uno de los dos la anotara con menos datos. */
  readonly papel?: C;
  /** Lo que la nombra sigue a su código: con el anterior quedaría donde nadie lo ve, o sin cálculo. */
  readonly llevaLoSuyo?: true;
  /** Dos personas registraron a la vez lo mismo si coinciden en esto: un papel cuenta una vez. */
  readonly loMismo?: readonly C[];
  /** Quién da ese papel, o con cuál otro se impuso: cada emisor numera los suyos. */
  readonly distingue?: C;
  /** Donde lleva el número con que se registra. */
  readonly numero?: C;
  /** Lo que se aprueba, o se confirma, con cada fila: si otro lo cambió, no es lo que se vio. */
  readonly seAprueba?: readonly C[];
  /** Los estados en que un documento ya obliga. */
  readonly aprobada?: readonly string[];
  /** Es la planilla que mide las filas de esta otra, que señala con el campo `reg`. */
  readonly mide?: string;
  /** Admite archivos en cada fila. */
  readonly sustentos?: true;
  /** Las columnas por las que se busca en la base de datos. */
  readonly indice?: readonly (C | "ord")[];
  readonly fields: readonly DefCampo[];
}
type Extra = Partial<Omit<DefCampo, "key" | "label" | "kind">>;
export const campo = <const K extends string, const T extends TipoCampo>(
  key: K,
  label: string,
  kind: T,
  extra: Extra = {},
) => ({ key, label, kind, ...extra });
export const interno = <C extends DefCampo>(suyo: C) => ({ ...suyo, interno: true }) as const;
export const t = <const K extends string>(key: K, label: string, ancho?: number, ...cita: string[]) =>
  campo(key, label, "text", { ...(ancho === undefined ? {} : { ancho }), cita });
export const code = <const K extends string>(
  key: K,
  label: string,
  ancho: number,
  fuente?: string,
  aviso?: boolean,
) =>
  campo(key, label, "code", {
    ancho,
    ...(fuente ? { fuente, cita: [fuente] } : {}),
    ...(aviso ? { aviso } : {}),
  });
export const num = <const K extends string>(key: K, label: string, extra: Extra = {}) =>
  campo(key, label, "num", { dec: 2, min: 0, ...extra });
/** Sin límites: también negativo. */
export const conSigno = <const K extends string>(key: K, label: string, dec = 2) =>
  campo(key, label, "num", { dec });
/** Su tipo conserva las opciones. */
export const lst = <const K extends string, const O extends string>(
  key: K,
  label: string,
  opciones: readonly O[],
  ancho?: number,
) => ({ ...campo(key, label, "list", ancho === undefined ? {} : { ancho }), opciones });
/** Período de valorización. */
export const periodo = <const K extends string>(key: K, label: string, ...cita: string[]) =>
  campo(key, label, "int", { min: 1, max: NP_MAX, cita });
export const porcentaje = <const K extends string>(key: K, label: string, max = 0.99, dec = 2) =>
  campo(key, label, "pct", { dec, min: 0, max, mensaje: `Porcentaje entre 0% y ${max * 100}%.` });
export const dias = <const K extends string>(key: K, label: string) =>
  campo(key, label, "int", { min: 0, max: 3650, mensaje: "Días: entero de 0 a 3650." });
export const CUALQUIER_SIGNO = { min: -1e12, max: 1e12 } as const;
export const date = <const K extends string>(key: K, label: string) => campo(key, label, "date");
export const tabla = <const N extends string, const F extends readonly DefCampo[]>(
  name: N,
  label: string,
  marcas: Omit<DefTabla<NoInfer<F>[number]["key"]>, "name" | "label" | "fields">,
  fields: F,
) => ({ name, label, ...marcas, fields });
