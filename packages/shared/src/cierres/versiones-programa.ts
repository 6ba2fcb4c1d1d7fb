// Qué hace cada versión del programa: actualizarlo, acelerarlo o reprogramar la obra desde donde va.
import { numero, texto, vacio } from "../base/leer";
import { memorizar } from "../base/memorizar";

type Version = { readonly [campo: string]: unknown };

const ACELERADO = "Acelerado (R 207)";
/** El acelerado sirve para controlar el avance, pero nunca es el programa vigente. */
export const esAcelerado = ({ tipo }: Version): boolean => texto(tipo) === ACELERADO;

/** Una versión que otra reemplazó también rigió. */
export const seAprobo = ({ estado }: Version): boolean => ["Aprobada", "Reemplazada"].includes(texto(estado));

/** Con períodos cerrados, el programa solo se edita mientras haya una así. */
export const actualizaElPrograma = (version: Version): boolean =>
  texto(version.estado) === "Borrador" && !vacio(version.doc) && !esAcelerado(version);

const REPROGRAMAN = ["Reinicio tras suspensión", "Actualizado por ampliación"];
export const reprograma = ({ tipo }: Version): boolean => REPROGRAMAN.includes(texto(tipo));

/** Los períodos desde los que rigió cada una que reprogramó la obra, en orden. */
export const reprogramaciones = memorizar<[readonly Version[]], readonly number[]>(versiones =>
  versiones
    .filter(v => reprograma(v) && seAprobo(v))
    .map(({ desde }) => numero(desde) ?? 0)
    .sort((a, b) => a - b),
);

/**
 * El período desde el que rige el programa que se lee en el período `n`; 0 si nadie reprogramó la obra. Lo cerrado
 * antes cuenta en lo programado acumulado como se ejecutó.
 */
export const reprogramadoDesde = (desde: readonly number[], n: number): number =>
  desde.findLast(d => d <= n) ?? 0;

/**
 * Los períodos cerrados antes de este ya no se completan con el programa: la obra se reprogramó, o lo hará al
 * aprobarse la versión en curso. 0 si nadie la reprograma.
 */
export function seReprogramaDesde(proyecto: Version | null, versiones: readonly Version[]): number {
  if (texto(proyecto?.version_calculo) !== "2") return 0;
  if (versiones.some(v => reprograma(v) && !seAprobo(v))) return Number.POSITIVE_INFINITY;
  return reprogramaciones(versiones).at(-1) ?? 0;
}
