// Los grupos de un plano llevados a partidas: cuánto da cada uno y qué falta para importarlo.

import type { AsignacionGrupo } from "@marevia/shared/metrados/planos";
import type { SugerenciaPlano } from "@marevia/shared/metrados/planos-ia";
import { type MedidaPlano, unidadDeMedida, unidadNormal } from "@marevia/shared/texto/unidades";
import { parseNumero } from "@marevia/shared/texto/valores";
import type { Respuestas } from "../../../../respuestas";

export type VistaPlano = NonNullable<Respuestas["planos:abrir"]>;
export type GrupoPlano = VistaPlano["grupos"][number];

/** Una fila de la tabla, con sus cifras como se escriben. */
export interface Asignacion {
  readonly key: string;
  readonly clave: string;
  readonly incluir: boolean;
  readonly par: string;
  readonly medida: MedidaPlano;
  readonly veces: string;
  readonly f1: string;
  readonly f2: string;
  /** Una sola fila por todo el grupo. */
  readonly agrupar: boolean;
  /** El grupo ya tiene otra fila. */
  readonly copia: boolean;
  /** El grupo cuyas áreas se descuentan. */
  readonly vanos: string;
  readonly bruta: boolean;
  readonly confirmaUnidad: boolean;
  /** Por qué la sugirió el asistente, y los textos que dan sus factores. */
  readonly iaMotivo?: string;
  readonly iaFuentes?: SugerenciaPlano["fuente_factores"];
  /** El usuario cambió lo sugerido. */
  readonly iaEditada?: boolean;
}

export interface PartidaPlano {
  readonly cod: string;
  readonly desc: string;
  readonly und: string;
}
export type Partidas = ReadonlyMap<string, PartidaPlano>;
export type Grupos = ReadonlyMap<string, GrupoPlano>;

export const estaAsignada = ({ incluir, par }: Asignacion): boolean => incluir && par !== "";

// ——— Cifras ———

const DOS_FACTORES: readonly MedidaPlano[] = ["longitud", "perimetro"];
const UN_FACTOR: readonly MedidaPlano[] = [...DOS_FACTORES, "area", "acero"];
export const llevaFactor1 = (medida: MedidaPlano): boolean => UN_FACTOR.includes(medida);
export const llevaFactor2 = (medida: MedidaPlano): boolean => DOS_FACTORES.includes(medida);

/** Null si está en blanco; NaN si no es un número. */
function numeroOpcional(escrito: string): number | null {
  if (escrito.trim() === "") return null;
  const n = parseNumero(escrito);
  return n !== null && Number.isFinite(n) ? n : Number.NaN;
}
const factor = (escrito: string): number | null => numeroOpcional(escrito) || null;

/** Los que cuentan: uno solo, en cualquiera de sus casillas, es el primero. */
function factores({ medida, f1, f2 }: Asignacion): readonly [number | null, number | null] {
  const primero = llevaFactor1(medida) ? factor(f1) : null;
  const segundo = llevaFactor2(medida) ? factor(f2) : null;
  return primero === null ? [segundo, null] : [primero, segundo];
}

export const unidadDe = (fila: Asignacion): string => unidadDeMedida(fila.medida, ...factores(fila))!;

export function totalDe(fila: Asignacion, grupos: Grupos): number {
  const totales = grupos.get(fila.clave)?.totales ?? {};
  const veces = factor(fila.veces) ?? 1;
  const [f1, f2] = factores(fila);
  const medido = fila.medida === "acero" && f1 !== null ? totales.longitud : totales[fila.medida];
  const bruto = (medido ?? 0) * (f1 ?? 1) * (f2 ?? 1) * veces;
  const vanos = unidadDe(fila) === "m2" && fila.vanos !== "" ? grupos.get(fila.vanos)?.totales.area : 0;
  return bruto - (vanos ?? 0) * veces;
}

// ——— Comprobaciones ———

export type Concordancia = "igual" | "distinta" | "global";

/** Si la partida se mide en lo que da la fila. */
export function concordancia(fila: Asignacion, partidas: Partidas): Concordancia {
  const und = unidadNormal(partidas.get(fila.par)?.und);
  if (und === "glb") return "global";
  return und === unidadNormal(unidadDe(fila)) ? "igual" : "distinta";
}

function problema(fila: Asignacion, partidas: Partidas, grupos: Grupos): string | null {
  const titulo = grupos.get(fila.clave)?.titulo ?? fila.clave;
  const cifras = [
    ["Veces", fila.veces],
    ["Factor", fila.f1],
    ["Factor", fila.f2],
  ] as const;
  const mala = cifras.find(([, escrito]) => {
    const n = numeroOpcional(escrito);
    return n !== null && !(n > 0);
  });
  if (mala) return `${titulo}: ${mala[0]} debe ser un número mayor que cero (o quedar vacío).`;
  if (concordancia(fila, partidas) === "global")
    return `${titulo}: la partida ${fila.par} es global (Glb) y un global no se mide desde el plano. Desagréguela en partidas medibles o elija otra partida.`;
  if (fila.iaMotivo && concordancia(fila, partidas) === "distinta")
    return `${titulo}: complete la medida y los factores de la sugerencia para que coincidan con la unidad de la partida.`;
  return fila.vanos !== "" && unidadDe(fila) !== "m2"
    ? `${titulo}: descontar vanos solo se aplica a un área (m²).`
    : null;
}

export function primerProblema(
  filas: readonly Asignacion[],
  partidas: Partidas,
  grupos: Grupos,
): string | null {
  for (const fila of filas.filter(estaAsignada)) {
    const suyo = problema(fila, partidas, grupos);
    if (suyo) return suyo;
  }
  return null;
}

export const sinConfirmarUnidad = (
  filas: readonly Asignacion[],
  partidas: Partidas,
): Asignacion | undefined =>
  filas.find(fila => estaAsignada(fila) && !fila.confirmaUnidad && concordancia(fila, partidas) !== "igual");

// ——— Lo que se pide ———

export function pedido(fila: Asignacion): AsignacionGrupo {
  const { clave, par, medida, agrupar, confirmaUnidad } = fila;
  const esArea = unidadDe(fila) === "m2";
  const vanos = esArea && fila.vanos !== "" ? fila.vanos : null;
  return {
    clave,
    par,
    medida,
    agrupar,
    veces: numeroOpcional(fila.veces),
    f1: llevaFactor1(medida) ? numeroOpcional(fila.f1) : null,
    f2: llevaFactor2(medida) ? numeroOpcional(fila.f2) : null,
    vanos,
    bruta: esArea && vanos === null && fila.bruta,
    confirmaUnidad,
  };
}

// ——— Las filas de cada plano ———

const enBlanco = ({ clave, sugerida }: GrupoPlano): Asignacion => ({
  key: `${clave}#0`,
  clave,
  incluir: false,
  par: "",
  medida: sugerida,
  veces: "",
  f1: "",
  f2: "",
  agrupar: false,
  copia: false,
  vanos: "",
  bruta: false,
  confirmaUnidad: false,
});

/** Las que había, si su grupo sigue en el plano, y una en blanco para cada grupo sin ninguna. */
export function filasDelPlano(
  { grupos }: Pick<VistaPlano, "grupos">,
  antes: readonly Asignacion[],
): Asignacion[] {
  const deGrupo = new Map<string, Asignacion[]>();
  const enPlano = new Set(grupos.map(({ clave }) => clave));
  for (const fila of antes) deGrupo.set(fila.clave, [...(deGrupo.get(fila.clave) ?? []), fila]);
  return grupos.flatMap(grupo => {
    const suyas = deGrupo.get(grupo.clave) ?? [enBlanco(grupo)];
    return suyas.map(fila => ({
      ...fila,
      medida: grupo.medidas.includes(fila.medida) ? fila.medida : grupo.sugerida,
      vanos: enPlano.has(fila.vanos) ? fila.vanos : "",
    }));
  });
}

let copias = 0;

/** El mismo grupo, también para otra partida. */
export function conCopia(filas: readonly Asignacion[], key: string): Asignacion[] {
  return filas.flatMap(fila => {
    if (fila.key !== key) return [fila];
    const nueva = `${fila.clave}#${Date.now()}.${++copias}`;
    return [fila, { ...fila, key: nueva, par: "", incluir: true, copia: true }];
  });
}

/** Lo que cambia en una fila sugerida deja de ser solo del asistente. */
export const conCambio = (fila: Asignacion, cambio: Partial<Asignacion>): Asignacion => ({
  ...fila,
  ...cambio,
  ...(fila.iaMotivo && { iaEditada: true }),
});

export const yaAsignada = (
  filas: readonly Asignacion[],
  { clave, par }: Pick<SugerenciaPlano, "clave" | "par">,
): boolean => filas.some(fila => fila.clave === clave && fila.par === par);

const escrito = (n: number | undefined): string => (n === undefined ? "" : String(n));

/** Ocupa la fila en blanco de su grupo, si la hay; lo que el usuario ya asignó no se toca. */
export function aceptarSugerencia(
  filas: readonly Asignacion[],
  sugerencia: SugerenciaPlano,
  key: string,
): readonly Asignacion[] {
  if (yaAsignada(filas, sugerencia)) return filas;
  const { clave, par, medida, agrupar, veces, f1, f2, motivo, fuente_factores } = sugerencia;
  const libre = filas.find(fila => fila.clave === clave && fila.par === "" && !fila.incluir);
  const nueva: Asignacion = {
    key: libre?.key ?? key,
    clave,
    incluir: true,
    par,
    medida,
    veces: escrito(veces),
    f1: escrito(f1),
    f2: escrito(f2),
    agrupar,
    copia: libre?.copia ?? true,
    vanos: "",
    bruta: false,
    confirmaUnidad: false,
    iaMotivo: motivo,
    iaFuentes: fuente_factores,
  };
  return libre ? filas.map(fila => (fila === libre ? nueva : fila)) : [...filas, nueva];
}
