// Cómo se encuentra una partida del contrato y lo que los cierres ya valorizaron de ella. Lo comparten el
// contrato, el programa y los avances.

import { CAP } from "../entrada";
import type { Dato, FilaCierreDetalle, FilaContrato } from "../tipos";
import { Grp } from "../util/agg";
import { Acc, blank, isnum, Matcher } from "../util/xl";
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

/** Posición, desde 1, de la partida con cada código. */
export const posicionesDeContrato = (ctx: Ctx, contrato: readonly FilaContrato[]): Matcher =>
  partidas(ctx, contrato).posiciones;

/** Lo que los cierres valorizaron de una partida. */
export interface PartidaCerrada {
  filas: readonly FilaCierreDetalle[];
  cantidad: number;
  monto: number;
  /** Algún cierre valorizó más que la cantidad vigente de entonces. */
  excedida: boolean;
}

const clave = (cod: Dato): Dato => (typeof cod === "string" ? cod.toLowerCase() : cod);

function sumarCierres(filas: readonly FilaCierreDetalle[]): PartidaCerrada {
  const cantidad = new Acc();
  const monto = new Acc();
  let excedida = false;
  for (const { cper, mper, cacum, cvig } of filas) {
    if (isnum(cper)) cantidad.add(cper);
    if (isnum(mper)) monto.add(mper);
    if (isnum(cacum) && isnum(cvig) && cacum > cvig + 1e-6) excedida = true;
  }
  return { filas, cantidad: cantidad.value, monto: monto.value, excedida };
}

/** Con muchos cierres el detalle pasa de cien mil filas: se agrupa una vez y cada partida se suma al pedirla. */
export class DetalleCerrado {
  readonly #filas = new Map<Dato, FilaCierreDetalle[]>();
  readonly #partidas = new Map<Dato, PartidaCerrada>();

  constructor(detalle: readonly FilaCierreDetalle[]) {
    for (const fila of detalle) {
      const cod = clave(fila.cod);
      const filas = this.#filas.get(cod);
      if (filas) filas.push(fila);
      else this.#filas.set(cod, [fila]);
    }
  }

  de(codigo: Dato): PartidaCerrada {
    const cod = clave(codigo);
    let partida = this.#partidas.get(cod);
    if (!partida) this.#partidas.set(cod, (partida = sumarCierres(this.#filas.get(cod) ?? [])));
    return partida;
  }
}

export const detallePorCodigo = (ctx: Ctx, detalle: readonly FilaCierreDetalle[]): DetalleCerrado =>
  ctx.memoria.etapa("cdt.cod", [detalle], () => new DetalleCerrado(detalle));
