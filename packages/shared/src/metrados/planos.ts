// Lo que la página pide al importar un plano.
import type { MedidaPlano } from "../texto/unidades";

/** Un grupo del plano llevado a una partida. */
export interface AsignacionGrupo {
  readonly clave: string;
  readonly par: string;
  readonly medida: MedidaPlano;
  readonly veces?: number | null;
  readonly f1?: number | null;
  readonly f2?: number | null;
  /** Una sola fila por todo el grupo. */
  readonly agrupar?: boolean;
  /** El grupo cuyas áreas se descuentan. */
  readonly vanos?: string | null;
  readonly bruta?: boolean;
  /** El usuario acepta que la unidad no sea la de la partida. */
  readonly confirmaUnidad?: boolean;
}

export interface OpcionesImportarPlano {
  /** Con qué nombre se importó antes este archivo. */
  readonly nombre: string | null;
  /** La importación que este archivo revisa. */
  readonly revisionDe: string | null;
  readonly revisionHuella: string | null;
  /** En una revisión, también cuentan las filas que ya tiene este mismo archivo. */
  readonly incluirMismo: boolean;
  /** Es otro plano, que solo se llama igual. */
  readonly distinto: boolean;
  readonly aceroConGanchos: boolean;
}

/** Qué se hace con lo que las partidas ya tienen. */
export interface DecisionesPlano {
  /** Quitar las filas de importaciones anteriores cuyo elemento ya no sale del plano. */
  readonly quitarAusentes: boolean;
  /** Quitar lo escrito a mano, también el metrado directo; si no, el plano se le suma. */
  readonly reemplazarManuales: boolean;
  /** En las filas corregidas a mano, tomar la medida nueva del plano. */
  readonly tomarPlano: boolean;
}
export const claveDecisiones = (d: DecisionesPlano): string =>
  [d.quitarAusentes, d.reemplazarManuales, d.tomarPlano].map(Number).join("");
