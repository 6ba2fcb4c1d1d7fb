// Cómo se escriben y se leen los permisos y los valores en las filas del registro.
import { texto, vacio } from "../base/leer";
import { roundHalfAwayFromZero } from "../base/round";
import type { PermisosRegla } from "../base/tipos";

export const ACCION_CIERRE = "Cierre de período";
export const ACCION_REAPERTURA = "Reapertura de período";
export const ACCION_MIGRACION_V2 = "Migración a la versión de cálculo 2";
export const ACCION_PARAMETRO = "Cambio de parámetro del contrato";
export const ACCION_PROGRAMA = "Programa: cambio con cierres";
export const CON_DOCUMENTO = ": cambio con documento";
export const TERMINADO = ": terminado";

export const OPERACIONES_PERMISO = {
  parametros: "Modificar parámetros contractuales",
  formula: "Rectificar fórmula polinómica",
  indices: "Corregir índice publicado",
} as const;
export type AmbitoPermiso = keyof typeof OPERACIONES_PERMISO;
export const AMBITOS = Object.keys(OPERACIONES_PERMISO) as AmbitoPermiso[];

const sinMarca = (accion: unknown): string => texto(accion).replace(/ \((deshacer|rehacer)\)$/, "");

export const esAnotacionDeCierre = (accion: unknown): boolean => sinMarca(accion) === ACCION_CIERRE;
/** Dice que un mes se cerró o se reabrió. */
export const esAnotacionDelMes = (accion: unknown): boolean =>
  [ACCION_CIERRE, ACCION_REAPERTURA].includes(sinMarca(accion));

export type Nota = Readonly<Record<string, unknown>>;

type PermisoRegistrado =
  | { clase: "migracion" }
  | { clase: "inicio"; ambito: AmbitoPermiso; doc: string }
  | { clase: "fin"; ambito: AmbitoPermiso }
  | { clase: "cambio"; tabla: string; campo: string; valor?: string };

const SIN_CAMBIO_DOCUMENTADO = new Set(["proyecto", "registro", "cierres", "cierre_detalle"]);

/** Lo que una fila del registro autorizó; null cuando no autoriza nada. */
export function permisoDeRegistro(fila: Nota): PermisoRegistrado | null {
  const accion = sinMarca(fila.accion);
  const [doc, tabla, campo] = [texto(fila.doc), texto(fila.tabla), texto(fila.campo)];
  if (accion === ACCION_MIGRACION_V2) return { clase: "migracion" };
  for (const ambito of AMBITOS) {
    if (accion === OPERACIONES_PERMISO[ambito]) return doc ? { clase: "inicio", ambito, doc } : null;
    if (accion === OPERACIONES_PERMISO[ambito] + TERMINADO) return { clase: "fin", ambito };
  }
  if (!doc) return null;
  if (accion === ACCION_PARAMETRO && tabla === "proyecto" && campo)
    return { clase: "cambio", tabla, campo, valor: texto(fila.despues) };
  if (accion === ACCION_PROGRAMA) return { clase: "cambio", tabla: "programa", campo: "*" };
  if (accion.endsWith(CON_DOCUMENTO) && tabla && !SIN_CAMBIO_DOCUMENTADO.has(tabla))
    return { clase: "cambio", tabla, campo: campo || "*" };
  return null;
}

const volvioProvisional = ({ tabla, despues }: Nota): boolean =>
  tabla === "reajuste_tipo" && despues === "Provisional";

/** Sus notas llevan el documento del permiso o, si no hizo falta, el de la propia fila. */
const CON_EL_SUYO = ["penalidades", "modif_docs"];
const seAbrio = (nota: Nota): string | null => {
  const permiso = permisoDeRegistro(nota);
  return permiso?.clase === "inicio" ? permiso.doc : null;
};

/** De las que llegan con un cambio, las que pueden autorizarlo: el documento de una penalidad no deja corregirla. */
export const lasQueAutorizan = <N extends Nota>(
  notas: readonly N[],
  registro: readonly Nota[],
): readonly N[] =>
  notas.filter(nota => {
    if (seAbrio(nota)) return false;
    if (!CON_EL_SUYO.includes(texto(nota.tabla)) || permisoDeRegistro(nota)) return true;
    return [...notas, ...registro].some(otra => seAbrio(otra) === texto(nota.doc));
  });

/** Lo que autorizan, juntas, las filas del registro que llegan con un cambio. */
export function permisosDelRegistro(notas: readonly Nota[]): PermisosRegla {
  const conDocumento = () => notas.some(({ doc }) => texto(doc));
  return {
    para: conDocumento,
    formula: conDocumento,
    indices: conDocumento,
    provisionales: per => notas.some(nota => nota.per === per && volvioProvisional(nota)),
  };
}

/** Un valor como se lee en el registro. */
export function valorRegistro(valor: unknown): string {
  if (vacio(valor)) return "(vacío)";
  if (typeof valor !== "number") return texto(valor).replace(/\s+/g, " ").slice(0, 200);
  if (Number.isInteger(valor)) return String(valor);
  const redondeado = roundHalfAwayFromZero(valor, 6);
  const corto = redondeado.toFixed(2);
  return Number(corto) === redondeado ? corto : String(redondeado);
}
