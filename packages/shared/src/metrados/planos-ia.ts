// Lo que el asistente sugiere para un plano.
import type { CuotaIa } from "../nube/ia";
import type { MedidaPlano } from "../texto/unidades";

/** Acompaña a toda cantidad que sale de un plano, hasta que se compruebe con planos de obra. */
export const AVISO_PLANOS_SIN_VALIDAR =
  "La lectura de planos todavía no está validada con planos reales de obra: compare las cantidades con su planilla de metrados antes de importar.";

export const FACTORES_PLANO = [
  ["veces", "Veces"],
  ["f1", "Factor 1"],
  ["f2", "Factor 2"],
] as const;
export type FactorPlano = (typeof FACTORES_PLANO)[number][0];

export interface SugerenciaPlano extends Partial<Readonly<Record<FactorPlano, number>>> {
  readonly clave: string;
  readonly par: string;
  readonly medida: MedidaPlano;
  readonly agrupar: boolean;
  readonly motivo: string;
  /** El texto del plano o de la partida que da cada factor. */
  readonly fuente_factores: Partial<Readonly<Record<FactorPlano, string>>>;
  /** Lo que el usuario tiene que completar. */
  readonly faltantes: readonly string[];
}

export interface SugerenciasPlano {
  readonly sugerencias: readonly SugerenciaPlano[];
  readonly descartadas: readonly { clave: string; par: string; motivo: string }[];
  readonly avisos: readonly string[];
  readonly cuota: CuotaIa | null;
}
