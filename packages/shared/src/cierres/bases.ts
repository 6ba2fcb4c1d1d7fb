// Lo que un cierre guarda en el JSON `bases_fad`: la base de cada fórmula adicional, por su nombre, y
// las claves «~» que leen los períodos siguientes, la liquidación y las reglas.
import { esRegistro, numero } from "../base/leer";
import { memorizar } from "../base/memorizar";
import type { FilaObra, LectorObra } from "../base/tipos";
import { enteroDe } from "./comparar";

type ClaveBase =
  | "~partes"
  | "~prog"
  | "~fin"
  | "~par"
  | "~adelantos"
  | "~usado"
  | "~amort"
  | "~materiales"
  | "~indep"
  | "~factor"
  | "~mayores";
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
  partes?: readonly Registro[] | undefined;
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

/** Todas las claves menos el reparto; null si el cierre no guardó bases legibles. */
export const leerBases = (cierre: Registro): Registro | null => leer(cierre)?.resto ?? null;

/** Valor de una clave «~», salvo el reparto; undefined si falta o el texto no se puede leer. */
export const leerBase = (cierre: Registro, clave: Exclude<ClaveBase, "~partes">): unknown =>
  leerBases(cierre)?.[clave];

const esParte = (v: unknown): v is Registro =>
  esRegistro(v) && Array.isArray(v.lineas) && v.lineas.every(esRegistro);

/** El reparto por documento; undefined si falta o está dañado. */
export function leerPartes(cierre: Registro): readonly Registro[] | undefined {
  const leido = leer(cierre);
  if (!leido) return undefined;
  if (!leido.conPartes) {
    const partes = leerJson(leido.texto)?.["~partes"];
    leido.partes = Array.isArray(partes) && partes.every(esParte) ? partes : undefined;
    leido.conPartes = true;
  }
  return leido.partes;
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

/** Las filas que entraron en un cierre: por tabla y por id, sus campos que tenían un valor y se usaron. */
export type Usado = { readonly [tabla: string]: { readonly [id: string]: readonly string[] } };

/** Null en los cierres de antes de guardarlo. */
export function usadoDelCierre(cierre: Registro): Usado | null {
  const usado = leerBase(cierre, "~usado");
  return esRegistro(usado) ? (usado as Usado) : null;
}

/** Lo que se amortizó de cada adelanto en el mes, por id; null si el cierre no lo guardó. */
export function amortizadoDelCierre(cierre: Registro): ReadonlyMap<string, number> | null {
  const amort = leerBase(cierre, "~amort");
  if (!esRegistro(amort)) return null;
  return new Map(Object.entries(amort).map(([id, monto]) => [id, numero(monto) ?? 0]));
}

interface Uso {
  /** Los períodos que usaron cada campo, por tabla y por id; el campo "" es la fila. */
  filas: ReadonlyMap<string, ReadonlyMap<string, readonly number[]>>;
  /** Los períodos cuyo cierre dice lo que usó. */
  conocidos: ReadonlySet<number>;
  ultimo: number;
}

const usos = memorizar((cierres: readonly FilaObra[]): Uso => {
  const filas = new Map<string, Map<string, number[]>>();
  const conocidos = new Set<number>();
  let ultimo = 0;
  for (const cierre of cierres) {
    const per = enteroDe(cierre.per) ?? 0;
    if (cierre.estado !== "Cerrado" || per <= 0) continue;
    ultimo = Math.max(ultimo, per);
    const usado = usadoDelCierre(cierre);
    if (!usado) continue;
    conocidos.add(per);
    for (const [tabla, suyas] of Object.entries(usado)) {
      const deTabla = filas.get(tabla) ?? new Map<string, number[]>();
      filas.set(tabla, deTabla);
      for (const [id, campos] of Object.entries(suyas))
        for (const campo of ["", ...campos]) {
          const clave = `${id}|${campo}`;
          deTabla.set(clave, [...(deTabla.get(clave) ?? []), per]);
        }
    }
  }
  return { filas, conocidos, ultimo };
});

interface Alcance {
  campo?: string;
  /** Lo de un período lo dice su cierre; lo que vale para toda la obra, el último. */
  per?: number;
}

/**
 * Los períodos cerrados que usaron la fila, o ese campo suyo; null cuando no se sabe, porque el cierre que lo diría
 * es de antes de guardarlo.
 */
export function periodosQueUsaron(
  lector: LectorObra,
  tabla: string,
  id: string,
  { campo = "", per }: Alcance = {},
): readonly number[] | null {
  const { filas, conocidos, ultimo } = usos(lector.listar("cierres"));
  return filas.get(tabla)?.get(`${id}|${campo}`) ?? (conocidos.has(per ?? ultimo) ? [] : null);
}

/** Si algún cierre la usó; null cuando no se sabe. */
export function fueUsado(lector: LectorObra, tabla: string, id: string, alcance?: Alcance): boolean | null {
  const periodos = periodosQueUsaron(lector, tabla, id, alcance);
  return periodos && periodos.length > 0;
}
