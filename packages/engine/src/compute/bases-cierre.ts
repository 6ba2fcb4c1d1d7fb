// Lo que un cierre guarda en el JSON `bases_fad`: la base de cada fórmula adicional, por su nombre, y
// las claves «~» que leen los períodos siguientes y la liquidación.
import { isIsoDate } from "@marevia/shared/dates";
import { clave, esRegistro } from "@marevia/shared/leer";
import type { ParteValorizada } from "../tipos";

type ClaveBase = "~partes" | "~prog" | "~fin" | "~par" | "~adelantos" | "~indep" | "~mayores";
type Registro = { readonly [clave: string]: unknown };

export function leerJson(texto: string): Registro | null {
  try {
    const v: unknown = JSON.parse(texto);
    return esRegistro(v) ? v : null;
  } catch {
    return null;
  }
}

/**
 * El reparto por documento ocupa casi todo el texto y pocos lo piden: se salta para leer el resto.
 * Dentro de un texto JSON la comilla va escapada, así que `],"~` solo aparece entre dos claves.
 */
function sinPartes(texto: string): string {
  const inicio = texto.indexOf('"~partes":[');
  const fin = inicio < 0 ? -1 : texto.indexOf('],"~', inicio);
  return fin < 0 ? texto : texto.slice(0, inicio) + texto.slice(fin + 2);
}

interface Leido {
  texto: string;
  resto: Registro | null;
  partes?: readonly ParteValorizada[] | undefined;
  conPartes: boolean;
}
const leidos = new WeakMap<object, Leido>();

function leer(cierre: Registro): Leido | null {
  const texto = cierre.bases_fad;
  if (typeof texto !== "string" || texto === "") return null;
  let leido = leidos.get(cierre);
  if (leido?.texto !== texto) {
    leido = { texto, resto: leerJson(sinPartes(texto)), conPartes: false };
    leidos.set(cierre, leido);
  }
  return leido;
}

/** Valor de una clave «~», salvo el reparto; undefined si falta o el texto no se puede leer. */
export const leerBase = (cierre: Registro, clave: Exclude<ClaveBase, "~partes">): unknown =>
  leer(cierre)?.resto?.[clave];

const esParte = (v: unknown): v is ParteValorizada =>
  esRegistro(v) && Array.isArray(v.lineas) && v.lineas.every(esRegistro);

/** El reparto por documento que se guardó al cerrar; undefined si falta o está dañado. */
export function leerPartesCierre(cierre: Registro): readonly ParteValorizada[] | undefined {
  const leido = leer(cierre);
  if (!leido) return undefined;
  if (!leido.conPartes) {
    const partes = leerJson(leido.texto)?.["~partes"];
    leido.partes = Array.isArray(partes) && partes.every(esParte) ? partes : undefined;
    leido.conPartes = true;
  }
  return leido.partes;
}

/** Último día del período como quedó al cerrarlo. */
export function finDelCierre(cierre: Registro): string | null {
  const fin = leerBase(cierre, "~fin");
  return isIsoDate(fin) ? fin : null;
}

const numerosPorFormula = (r: Registro): Map<string, number> =>
  new Map(
    Object.entries(r).flatMap(([nombre, v]) =>
      typeof v === "number" && !nombre.startsWith("~") ? [[clave(nombre), v] as const] : [],
    ),
  );

/** Monto programado del período y su parte en cada fórmula adicional. */
export function programaDelCierre(cierre: Registro): { v: number; ad: ReadonlyMap<string, number> } | null {
  const prog = leerBase(cierre, "~prog");
  if (!esRegistro(prog) || typeof prog.v !== "number") return null;
  return { v: prog.v, ad: esRegistro(prog.ad) ? numerosPorFormula(prog.ad) : new Map() };
}

/** Base de cada fórmula adicional en el período; null si el cierre no guardó bases legibles. */
export function basesDeFormulas(cierre: Registro): ReadonlyMap<string, number> | null {
  const resto = leer(cierre)?.resto;
  return resto ? numerosPorFormula(resto) : null;
}

/** Los adelantos que existían al cerrar, por id. */
export function adelantosDelCierre(cierre: Registro): readonly string[] | null {
  const ids = leerBase(cierre, "~adelantos");
  return Array.isArray(ids) ? ids.map(String) : null;
}

/** Añade claves al texto; uno que no se puede leer se devuelve intacto. Null si no queda nada que guardar. */
export function ampliarBases(
  texto: string | null,
  claves: { readonly [C in ClaveBase]?: unknown },
): string | null {
  const previas = texto ? leerJson(texto) : {};
  if (previas === null) return texto;
  const bases = { ...previas, ...claves };
  return Object.values(bases).some(v => v !== undefined) ? JSON.stringify(bases) : null;
}
