// Cuánto se valorizó de cada partida hasta un período: lo que guardó su cierre o, si está abierto, sus avances.
import { normText } from "../../entrada";
import type { CalcAvances, CalcContrato, FilaAvance, FilaContrato } from "../../tipos";
import { blank, isnum, NAE, siNumero } from "../../util/xl";
import type { Ctx } from "../ctx";
import { detalleCierres } from "../detalle-cierres";
import { posicionesDeContrato } from "../partidas-contrato";

export interface ValorizadoFila {
  /** Costo directo del período. */
  cd: number;
  /** Algún avance del período tiene su monto con error. */
  cdErr: boolean;
  /** Cantidad acumulada hasta el período y hasta el anterior. */
  qn: number;
  qant: number;
}

/** Por posición de la partida en el contrato, desde 1. */
export type Valorizado = ReadonlyMap<number, ValorizadoFila>;

type Sumas = Map<number, ValorizadoFila>;

/**
 * Los avances aprobados de cada partida hasta el período `n`, sin mirar lo que guardaron los cierres. Las partidas
 * van en el orden en que aparecen sus avances, que es el del cuadro por documento.
 */
function sumarAvances(partidas: number, calcAvances: CalcAvances, n: number): Sumas {
  const porFila = new Array<ValorizadoFila | undefined>(partidas + 1).fill(undefined);
  /** Último período con avances de cada partida, antes de `n` y hasta él. */
  const antes = new Float64Array(partidas + 1).fill(Number.NEGATIVE_INFINITY);
  const hasta = antes.slice();
  const sumas: Sumas = new Map();
  const de = (fila: number): ValorizadoFila => {
    const previa = porFila[fila];
    if (previa) return previa;
    const nueva = { cd: 0, cdErr: false, qn: 0, qant: 0 };
    sumas.set(fila, nueva);
    porFila[fila] = nueva;
    return nueva;
  };
  for (let i = 0; i < calcAvances.length; i++) {
    const { partida, per, acum, cd } = calcAvances[i]!;
    const { fcon } = partida;
    // Un avance que no cuenta en su partida no tiene acumulado.
    if (typeof fcon !== "number" || typeof per !== "number" || per > n || typeof acum !== "number") continue;
    const suma = de(fcon);
    if (per >= hasta[fcon]!) {
      hasta[fcon] = per;
      suma.qn = acum;
    }
    if (per < n && per >= antes[fcon]!) {
      antes[fcon] = per;
      suma.qant = acum;
    }
    if (per < n) continue;
    if (cd === NAE) suma.cdErr = true;
    else if (typeof cd === "number") suma.cd += cd;
  }
  for (const a of calcAvances.alDia) if (a.per === n) de(a.fila).cd += a.monto;
  return sumas;
}

/** La cantidad vigente limita lo que se paga. */
const hastaVigente = (cantidad: number, c: CalcContrato | undefined): number =>
  typeof c?.cvig === "number" ? Math.min(cantidad, c.cvig) : cantidad;

export function valorizadoPorFila(
  ctx: Ctx,
  contrato: readonly FilaContrato[],
  calcContrato: readonly CalcContrato[],
  avances: readonly FilaAvance[],
  calcAvances: CalcAvances,
): (n: number) => Valorizado {
  const detalle = ctx.input.cierreDetalle;

  /** Lo acumulado al cerrar un período; vale la primera fila de cada partida. */
  const alCerrar = (n: number): ReadonlyMap<number, number> =>
    ctx.memoria.etapa("valorizado.cierre", [contrato, calcContrato, detalle, n], () => {
      const cantidades = new Map<number, number>();
      const posiciones = posicionesDeContrato(ctx, contrato);
      for (const { cod, cacum } of detalleCierres(ctx, detalle).periodo(n)) {
        const codigo = normText(cod);
        const fila = blank(codigo) ? 0 : posiciones.pos(codigo);
        if (fila === 0 || !isnum(cacum) || cantidades.has(fila)) continue;
        cantidades.set(fila, hastaVigente(cacum, calcContrato[fila - 1]));
      }
      return cantidades;
    });

  return n =>
    ctx.memoria.etapa("valorizado", [contrato, calcContrato, avances, calcAvances, detalle, n], () => {
      const sumas = sumarAvances(contrato.length, calcAvances, n);
      const ahora = alCerrar(n);
      const antes = alCerrar(n - 1);
      for (const [fila, v] of sumas) {
        const calc = calcContrato[fila - 1];
        v.qn = ahora.get(fila) ?? hastaVigente(v.qn, calc);
        v.qant = antes.get(fila) ?? hastaVigente(v.qant, calc);
      }
      return sumas;
    });
}

/**
 * Solo las partidas con avances en un período abierto. Basta para sumar lo que valorizan sus documentos, salvo
 * que un cierre haya repartido antes una partida entre varios.
 */
export function valorizadoDelPeriodo(
  calcContrato: readonly CalcContrato[],
  avances: readonly FilaAvance[],
  calcAvances: CalcAvances,
  n: number,
): Valorizado {
  const sumas: Sumas = new Map();
  const sumar = (fila: number, hasta: number, cantidad: number, cd: unknown) => {
    const previa = sumas.get(fila) ?? { cd: 0, cdErr: false, qn: hasta, qant: hasta };
    sumas.set(fila, {
      cd: previa.cd + siNumero(cd),
      cdErr: previa.cdErr || cd === NAE,
      qn: hasta,
      qant: previa.qant - cantidad,
    });
  };
  for (let i = 0; i < calcAvances.length; i++) {
    const { partida, per, acum, cd } = calcAvances[i]!;
    const { fcon } = partida;
    if (per !== n || typeof fcon !== "number" || typeof acum !== "number") continue;
    const { cant } = avances[i]!;
    sumar(fcon, acum, siNumero(cant), cd);
  }
  for (const a of calcAvances.alDia) if (a.per === n) sumar(a.fila, sumas.get(a.fila)?.qn ?? 0, 0, a.monto);
  for (const [fila, v] of sumas) {
    v.qn = hastaVigente(v.qn, calcContrato[fila - 1]);
    v.qant = hastaVigente(v.qant, calcContrato[fila - 1]);
  }
  return sumas;
}
