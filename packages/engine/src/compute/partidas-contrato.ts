// Cómo se encuentra una partida del contrato. Lo comparten el contrato, el programa y los avances.
import { CAP } from "../entrada";
import type { Dato, FilaContrato, FilaPrograma } from "../tipos";
import { Grp } from "../util/agg";
import { porValor } from "../util/memoria";
import { blank, Matcher } from "../util/xl";
import type { Ctx } from "./ctx";

interface Partidas {
  unica(cod: Dato): boolean;
  posiciones: Matcher;
}

const partidas = (ctx: Ctx, contrato: readonly FilaContrato[]): Partidas =>
  ctx.memoria.etapa("con.cod", [contrato], () => {
    const porCodigo = new Grp(contrato, f => f.cod, CAP.CON);
    return {
      unica: porValor(cod => !blank(cod) && porCodigo.count(cod) === 1),
      posiciones: new Matcher(contrato.map(f => f.cod)),
    };
  });

/** Un código que nombra a una sola partida; un blanco no nombra a ninguna. */
export const codigoUnico = (ctx: Ctx, contrato: readonly FilaContrato[]): ((cod: Dato) => boolean) =>
  partidas(ctx, contrato).unica;

/** Los tramos del programa de cada partida. */
export const tramosPorPartida = (ctx: Ctx, programa: readonly FilaPrograma[]): Grp<FilaPrograma> =>
  ctx.memoria.etapa("prg.par", [programa], () => new Grp(programa, f => f.par, CAP.PRG));

/** Posición, desde 1, de la partida con cada código. */
export const posicionesDeContrato = (ctx: Ctx, contrato: readonly FilaContrato[]): Matcher =>
  partidas(ctx, contrato).posiciones;
