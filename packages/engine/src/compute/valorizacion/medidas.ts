// Cuánto se ha valorizado de cada partida antes del período de corte y en él.
import type { Celda, Celdas } from "../../tipos";
import { blank, cell, isnum, ROUND } from "../../util/xl";
import type { ObraValorizada } from "../control/comun";
import type { Ctx } from "../ctx";
import { detalleCierres, type PartidaCerrada } from "../detalle-cierres";
import { posicionesDeContrato } from "../partidas-contrato";
import { Suma } from "../presupuesto";

export type Medida = Celdas<"cant_ant" | "cant_act" | "m_ant" | "m_act">;

const SIN_MEDIR: Medida = { cant_ant: 0, cant_act: 0, m_ant: 0, m_act: 0 };

function cerradaAntes(partida: PartidaCerrada, corte: number): Medida {
  if (partida.filas.length === 0) return SIN_MEDIR;
  const { cantidad, monto } = partida.antesDe(corte);
  return { cant_ant: ROUND(cantidad, 6), cant_act: 0, m_ant: monto, m_act: 0 };
}

/** Las filas que repiten el código de otra anterior, con la posición de esa. */
const repetidas = (ctx: Ctx, contrato: ObraValorizada["contrato"]): readonly (readonly [number, number])[] =>
  ctx.memoria.etapa("valorizacion.repetidas", [contrato], () => {
    const posiciones = posicionesDeContrato(ctx, contrato);
    return contrato.flatMap(({ cod }, i) => {
      const primera = blank(cod) ? i : posiciones.pos(cod) - 1;
      return primera === i ? [] : [[i, primera] as const];
    });
  });

/** La medida de cada fila del contrato. La de una partida sin avances abiertos es siempre el mismo objeto. */
export function medidasDelContrato(ctx: Ctx, obra: ObraValorizada, corte: number): readonly Medida[] {
  const { contrato, detalle, calcAvances } = obra;
  const cerradas = ctx.memoria.etapa("valorizacion.cerradas", [contrato, detalle, corte], () => {
    const cerradas = detalleCierres(ctx, detalle);
    return contrato.map(f => (blank(f.cod) ? SIN_MEDIR : cerradaAntes(cerradas.partida(f.cod), corte)));
  });
  const abiertas = new Map<number, { [C in keyof Medida]: Suma }>();
  const agregar = (fila: Celda, per: Celda, cantidad: Celda, monto: Celda) => {
    if (!isnum(fila) || !isnum(per) || per > corte) return;
    let sumas = abiertas.get(fila);
    if (!sumas) {
      const { cant_ant, m_ant } = cerradas[fila - 1]!;
      sumas = {
        cant_ant: new Suma(cant_ant),
        cant_act: new Suma(),
        m_ant: new Suma(m_ant),
        m_act: new Suma(),
      };
      abiertas.set(fila, sumas);
    }
    (per < corte ? sumas.cant_ant : sumas.cant_act).add(cantidad);
    (per < corte ? sumas.m_ant : sumas.m_act).add(monto);
  };
  // Los avances en borrador y los de períodos cerrados no suman nada: son casi todos.
  for (let i = 0; i < calcAvances.length; i++) {
    const { partida, per, cval, cd } = calcAvances[i]!;
    if (cval !== 0 || cd !== 0) agregar(partida.fcon, per, cval, cd);
  }
  for (const a of calcAvances.alDia) agregar(a.fila, a.per, 0, a.monto);

  const medidas = [...cerradas];
  for (const [fila, { cant_ant, cant_act, m_ant, m_act }] of abiertas) {
    medidas[fila - 1] = {
      cant_ant: cell(() => ROUND(cant_ant.value, 6)),
      cant_act: cant_act.value,
      m_ant: m_ant.value,
      m_act: m_act.value,
    };
  }
  for (const [i, primera] of repetidas(ctx, contrato)) medidas[i] = medidas[primera]!;
  return medidas;
}
