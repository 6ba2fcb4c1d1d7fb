// Cómo se encuentra una partida del contrato. Lo comparten el contrato, el programa y los avances.
import { CAP } from "../entrada";
import type { Dato, FilaContrato, FilaPrograma } from "../tipos";
import { Grp } from "../util/agg";
import { blank, Matcher } from "../util/xl";
import type { Ctx } from "./ctx";

interface Partidas {
  grupo: Grp<FilaContrato>;
  posiciones: Matcher;
}

const partidas = (ctx: Ctx, contrato: readonly FilaContrato[]): Partidas =>
  ctx.memoria.etapa("con.cod", [contrato], () => ({
    grupo: new Grp(contrato, f => f.cod, CAP.CON),
    posiciones: new Matcher(contrato.map(f => f.cod)),
  }));

/** Un código que nombra a una sola partida; un blanco no nombra a ninguna. */
export function codigoUnico(ctx: Ctx, contrato: readonly FilaContrato[]): (cod: Dato) => boolean {
  const { grupo } = partidas(ctx, contrato);
  return cod => !blank(cod) && grupo.count(cod) === 1;
}

/** Los tramos del programa de cada partida. */
export const tramosPorPartida = (ctx: Ctx, programa: readonly FilaPrograma[]): Grp<FilaPrograma> =>
  ctx.memoria.etapa("prg.par", [programa], () => new Grp(programa, f => f.par, CAP.PRG));

/** Posición, desde 1, de la partida con cada código. */
export const posicionesDeContrato = (ctx: Ctx, contrato: readonly FilaContrato[]): Matcher =>
  partidas(ctx, contrato).posiciones;
