// Las versiones del programa: qué guardó cada una y cuál rige.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { esRegistro } from "@marevia/shared/base/leer";
import { memorizar } from "@marevia/shared/base/memorizar";
import { NP_MAX } from "@marevia/shared/base/periodos";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import {
  esAcelerado,
  reprograma,
  reprogramaciones,
  reprogramadoDesde,
} from "@marevia/shared/cierres/versiones-programa";
import { ACUMULADO_REPROGRAMADO } from "@marevia/shared/valorizacion/titulos-periodo";
import { clave, type Lectura, numero, porId, proyectoDe, texto } from "../filas";
import { horizonte, topeHorizonte } from "../horizonte";

export type VersionPrograma = Readonly<Fila<"programa_version">>;

export const programaCongelado = (proyecto: { readonly prog_congelado?: unknown } | null): boolean =>
  texto(proyecto?.prog_congelado) === "Sí";

// ——— El contenido congelado ———

export interface TramoPrograma {
  par: string | null;
  ini: number | null;
  dur: number | null;
  pct: number | null;
}

export interface InstantaneaPrograma {
  tramos: readonly TramoPrograma[];
  /** Monto de cada período, por partida. */
  partidas: Readonly<Record<string, readonly number[]>>;
  /** Costo directo programado de cada período. */
  cd: readonly number[];
  total: number;
  np: number;
  /** Fecha ISO. */
  capturado: string;
  /** Lo programado en cada tramo, en su orden. Las primeras versiones no lo guardaban. */
  montos?: readonly (number | null)[];
}

const leidas = new WeakMap<object, InstantaneaPrograma | null>();

function interpretar(snapshot: unknown): InstantaneaPrograma | null {
  if (typeof snapshot !== "string" || snapshot === "") return null;
  try {
    const v: unknown = JSON.parse(snapshot);
    return esRegistro(v) && Array.isArray(v.cd) && Array.isArray(v.tramos)
      ? (v as unknown as InstantaneaPrograma)
      : null;
  } catch {
    return null;
  }
}

/** Null si no guardó nada legible. Puede ocupar un megabyte: se interpreta una vez por fila. */
export function leerSnapshot(version: { readonly snapshot?: unknown }): InstantaneaPrograma | null {
  let leida = leidas.get(version);
  if (leida === undefined) {
    leida = interpretar(version.snapshot);
    if (Object.isFrozen(version)) leidas.set(version, leida);
  }
  return leida;
}

/**
 * Desde qué período rige el último programa que reprogramó la obra, sin pasar de `hasta`; 0 si no hay. Una versión de
 * ese tipo que aún no se aprueba lo hará después de todo lo cerrado.
 */
export function reprogramadaDesde(
  sesion: Lectura,
  { porAprobar, hasta = NP_MAX }: { porAprobar?: unknown; hasta?: number } = {},
): number {
  if (texto(proyectoDe(sesion)?.version_calculo) !== "2") return 0;
  if (reprograma({ tipo: porAprobar })) return Number.POSITIVE_INFINITY;
  return reprogramadoDesde(reprogramaciones(sesion.db.listado("programa_version")), hasta);
}

/** Va con todo programado acumulado; vacía si suma lo programado en cada mes. */
export const notaAcumulado = (sesion: Lectura): string =>
  reprogramadaDesde(sesion) > 0 ? ACUMULADO_REPROGRAMADO : "";

/** Lo que suma el programa entero, también en los períodos cerrados. */
export const programaEntero = ({ programa }: ResultadoMotor): number =>
  programa.reduce((suma, { mprog }) => r2(suma + (numero(mprog) ?? 0)), 0);

/** Lo programado en cada período; lo cerrado antes de reprogramar la obra va como se ejecutó. */
const costoProgramado = ({ calendario }: ResultadoMotor, desde: number): number[] =>
  calendario.map(({ per, estado, cde, cdp }) =>
    r2(numero(per < desde && estado === "Cerrado" ? cde : cdp) ?? 0),
  );

/** El programa como está hoy, con los montos del resultado dado. */
export function capturarPrograma(
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
  tipo: unknown,
): InstantaneaPrograma {
  const { db } = sesion;
  const h = horizonte(r);
  const np = topeHorizonte(r, r.config.np, h);
  const calculados = porId(r.programa);
  const filas = db.listado("programa").filter(({ par }) => texto(par));
  const partidas: Record<string, number[]> = Object.create(null);
  for (const { id, par } of filas) {
    const montos = (partidas[texto(par)] ??= new Array<number>(h).fill(0));
    for (const [i, monto] of (calculados.get(id)?.p ?? []).slice(0, h).entries())
      if (typeof monto === "number") montos[i] = r2(montos[i]! + monto);
  }
  const desde = reprogramadaDesde(sesion, { porAprobar: tipo });
  const cd = costoProgramado(r, desde);
  return {
    tramos: filas.map(({ par, ini, dur, pct }) => ({ par: texto(par), ini, dur, pct })),
    partidas,
    cd,
    total: desde > 0 ? programaEntero(r) : r2(cd.slice(0, np).reduce((suma, monto) => suma + monto, 0)),
    np,
    capturado: hoy,
    montos: filas.map(({ id }) => numero(calculados.get(id)?.mprog)),
  };
}

/** Dos programas tienen la misma clave si reparten igual las mismas partidas, sin importar el orden. */
export function claveTramos(tramos: readonly TramoPrograma[]): string {
  const listas = tramos.map(({ par, ini, dur, pct }) => [texto(par), ini, dur, pct] as const);
  listas.sort(
    (a, b) =>
      (a[0] < b[0] ? -1 : a[0] > b[0] ? 1 : 0) ||
      (a[1] ?? 0) - (b[1] ?? 0) ||
      (a[2] ?? 0) - (b[2] ?? 0) ||
      (a[3] ?? 0) - (b[3] ?? 0),
  );
  return JSON.stringify(listas);
}

// ——— Cuál rige ———

export interface VersionesVigentes {
  vigente: VersionPrograma | null;
  acelerado: VersionPrograma | null;
}

/**
 * La última aprobada de cada familia; entre las de la misma fecha, la última de la tabla. El acelerado recupera el
 * atraso frente a un programa: termina cuando se aprueba otro.
 */
export const elegirVigentes = memorizar((versiones: readonly VersionPrograma[]): VersionesVigentes => {
  const aprobadas = versiones
    .filter(({ estado }) => estado === "Aprobada")
    .map(version => ({ version, fecha: texto(version.f_aprobacion) }))
    .sort((a, b) => (a.fecha < b.fecha ? -1 : a.fecha > b.fecha ? 1 : a.version.ord - b.version.ord))
    .map(({ version }) => version);
  const ultima = aprobadas.at(-1);
  return {
    vigente: aprobadas.findLast(version => !esAcelerado(version)) ?? null,
    acelerado: ultima && esAcelerado(ultima) ? ultima : null,
  };
});

export const versionesVigentes = ({ db }: Lectura): VersionesVigentes =>
  elegirVigentes(db.listado("programa_version"));

/** El siguiente código libre: V1, V2… o AC-1, AC-2… */
export function siguienteCodigo({ db }: Lectura, tipo: string): string {
  const usados = new Set(db.listado("programa_version").map(({ cod }) => clave(cod)));
  const prefijo = esAcelerado({ tipo }) ? "AC-" : "V";
  let n = 1;
  while (usados.has(`${prefijo}${n}`)) n++;
  return `${prefijo}${n}`;
}
