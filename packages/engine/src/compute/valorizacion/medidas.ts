// Cuánto se ha valorizado de cada partida antes del período de corte y en él.
import type { Celda, FilaCierreDetalle } from "../../tipos";
import { blank, cell, isnum, ROUND, SUM } from "../../util/xl";
import type { ObraValorizada } from "../control/comun";
import type { Ctx } from "../ctx";
import { detallePorCodigo, type PartidaCerrada } from "../partidas-contrato";

export interface Medida {
  cant_ant: Celda;
  cant_act: Celda;
  m_ant: Celda;
  m_act: Celda;
}

const SIN_MEDIR: Medida = { cant_ant: 0, cant_act: 0, m_ant: 0, m_act: 0 };

function cerradaAntes(partida: PartidaCerrada, corte: number): Medida {
  if (partida.filas.length === 0) return SIN_MEDIR;
  const anterior = ({ per }: FilaCierreDetalle) => isnum(per) && per < corte;
  let { cantidad, monto } = partida;
  if (!partida.filas.every(anterior)) {
    const filas = partida.filas.filter(anterior);
    cantidad = SUM(filas.map(f => f.cper));
    monto = SUM(filas.map(f => f.mper));
  }
  return { cant_ant: ROUND(cantidad, 6), cant_act: 0, m_ant: monto, m_act: 0 };
}

interface Avance {
  cval: Celda;
  cd: Celda;
}

/** Los avances que suman, por posición de su partida en el contrato. */
function avancesPorPartida({ calcAvances }: ObraValorizada, corte: number) {
  const partidas = new Map<number, { antes: Avance[]; ahora: Avance[] }>();
  const agregar = (fila: Celda, per: Celda, avance: Avance) => {
    if (!isnum(fila) || !isnum(per) || per > corte) return;
    let partida = partidas.get(fila);
    if (!partida) partidas.set(fila, (partida = { antes: [], ahora: [] }));
    partida[per < corte ? "antes" : "ahora"].push(avance);
  };
  // Los avances en borrador y los de períodos cerrados no suman nada: son casi todos.
  for (const a of calcAvances) if (a.cval !== 0 || a.cd !== 0) agregar(a.fcon, a.per, a);
  for (const a of calcAvances.alDia) agregar(a.fila, a.per, { cval: 0, cd: a.monto });
  return partidas;
}

const sumar = (previo: Celda, avances: readonly Avance[], de: keyof Avance): Celda =>
  cell(() => SUM([previo, ...avances.map(a => a[de])]));

/** La medida de cada fila del contrato. La de una partida sin avances abiertos es siempre el mismo objeto. */
export function medidasDelContrato(ctx: Ctx, obra: ObraValorizada, corte: number): readonly Medida[] {
  const { contrato, detalle } = obra;
  const cerradas = ctx.memoria.etapa("valorizacion.cerradas", [contrato, detalle, corte], () => {
    const partidas = detallePorCodigo(ctx, detalle);
    return contrato.map(f => (blank(f.cod) ? SIN_MEDIR : cerradaAntes(partidas.de(f.cod), corte)));
  });
  const medidas = [...cerradas];
  for (const [fila, { antes, ahora }] of avancesPorPartida(obra, corte)) {
    const cerrada = cerradas[fila - 1]!;
    medidas[fila - 1] = {
      cant_ant: cell(() => ROUND(sumar(cerrada.cant_ant, antes, "cval"), 6)),
      cant_act: sumar(0, ahora, "cval"),
      m_ant: sumar(cerrada.m_ant, antes, "cd"),
      m_act: sumar(0, ahora, "cd"),
    };
  }
  return medidas;
}
