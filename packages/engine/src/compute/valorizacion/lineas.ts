// Las líneas de la valorización: de los avances en un período abierto, de su cierre en uno cerrado.
import type { CalcContrato, CalcLineaValorizacion, CalcValorizacion, Celda, FilaContrato } from "../../tipos";
import { add, blank, cell, eq, isErr, isnum, NAE, ROUND, SUM, str, sub } from "../../util/xl";
import type { ObraValorizada } from "../control/comun";
import type { Ctx } from "../ctx";
import { type Valorizado, valorizadoPorFila } from "../particion";
import { posicionesDeContrato } from "../partidas-contrato";
import { type Medida, medidasDelContrato } from "./medidas";

const TOLERANCIA = 1e-6;

type Linea = CalcLineaValorizacion;
/** Lo que una línea copia del contrato o del cierre. */
type Partida = Pick<Linea, "fila" | "item" | "cod" | "desc" | "und" | "cvig" | "pu" | "mvig">;

const operar = (a: Celda, b: Celda, hacer: (a: number, b: number) => number): Celda =>
  isnum(a) && isnum(b) ? hacer(a, b) : NAE;

/** Lo presentado por encima de la cantidad vigente, que aún no se paga. */
function montoPendiente(acumulado: number, pu: Celda, pagado: Celda): number {
  if (!isnum(pu) || !isnum(pagado)) return 0;
  return Math.max(0, ROUND(ROUND(acumulado * pu, 2) - pagado, 2));
}

/** `cpres` es la cantidad que se puede presentar: la vigente y los mayores metrados autorizados. */
function estadoAbierta(f: FilaContrato, l: Omit<Linea, "est">): string {
  if (isErr(l.m_act) || isErr(l.cant_act) || isErr(l.m_ant)) return "Revisar: avances con observaciones";
  if (!isnum(l.saldo)) return "Revisar: contrato con observaciones";
  if (l.saldo < -TOLERANCIA) {
    return Number(l.cant_acum) <= Number(l.cpres) + TOLERANCIA
      ? "Pendiente: mayor metrado autorizado, por aprobar para pago"
      : "Revisar: excede cantidad vigente";
  }
  return eq(f.estado, "Aprobado") ? "OK" : "Sin aprobación";
}

function completar(
  p: Partida,
  m: Medida & Pick<Linea, "cant_acum" | "m_acum">,
  cpres: Celda,
  valorizado: { qn: number; qant: number } | undefined,
): Omit<Linea, "est"> {
  const { cvig, pu } = p;
  const { cant_acum, m_acum } = m;
  const excede = isnum(cvig) && isnum(cant_acum) && cant_acum > cvig + TOLERANCIA;
  return {
    fila: p.fila,
    item: p.item,
    cod: p.cod,
    desc: p.desc,
    und: p.und,
    cvig,
    pu,
    mvig: p.mvig,
    cant_ant: m.cant_ant,
    cant_act: m.cant_act,
    cant_acum,
    saldo: operar(cvig, cant_acum, sub),
    pav: isnum(cvig) && cvig !== 0 ? operar(cant_acum, cvig, (a, b) => a / b) : "n.a.",
    m_ant: m.m_ant,
    m_act: m.m_act,
    m_acum,
    cant_pend: excede ? ROUND(cant_acum - cvig, 6) : 0,
    m_pend: excede ? montoPendiente(cant_acum, pu, m_acum) : 0,
    cpres,
    cval_acum: valorizado?.qn ?? null,
    cval_ant: valorizado?.qant ?? null,
  };
}

function lineaAbierta(
  f: FilaContrato,
  i: number,
  calc: CalcContrato,
  m: Medida,
  valorizado: Valorizado,
): Linea {
  const { cvig, cpres, mvig } = calc;
  const partida: Partida = {
    fila: i + 1,
    item: str(f.item),
    cod: str(f.cod),
    desc: str(f.desc),
    und: str(f.und),
    cvig,
    pu: f.pu,
    mvig,
  };
  const acumulado = {
    cant_acum: operar(m.cant_ant, m.cant_act, (a, b) => ROUND(a + b, 6)),
    m_acum: operar(m.m_ant, m.m_act, add),
  };
  const linea = completar(
    partida,
    { ...m, ...acumulado },
    isnum(cpres) ? cpres : cvig,
    valorizado.get(i + 1),
  );
  return Object.assign(linea, { est: estadoAbierta(f, linea) });
}

const igual = (l: Linea, m: Medida, v: { qn: number; qant: number } | undefined): boolean =>
  l.cant_ant === m.cant_ant &&
  l.cant_act === m.cant_act &&
  l.m_ant === m.m_ant &&
  l.m_act === m.m_act &&
  l.cval_acum === (v?.qn ?? null) &&
  l.cval_ant === (v?.qant ?? null);

type Lineas = Pick<CalcValorizacion, "lineas" | "conIdx">;

/** `previas` son las del mismo contrato: al editar un avance solo cambia la línea de su partida. */
function lineasAbiertas(
  ctx: Ctx,
  obra: ObraValorizada,
  corte: number,
  valorizado: Valorizado,
  previas: readonly Linea[],
): Lineas {
  const { contrato, calcContrato } = obra;
  const medidas = medidasDelContrato(ctx, obra, corte);
  const lineas: Linea[] = [];
  const conIdx: number[] = [];
  for (let i = 0; i < contrato.length; i++) {
    const f = contrato[i]!;
    if (blank(f.cod)) continue;
    const m = medidas[i]!;
    const previa = previas[lineas.length];
    lineas.push(
      previa && igual(previa, m, valorizado.get(i + 1))
        ? previa
        : lineaAbierta(f, i, calcContrato[i]!, m, valorizado),
    );
    conIdx.push(i);
  }
  return { lineas, conIdx };
}

function lineasCerradas(ctx: Ctx, obra: ObraValorizada, corte: number, valorizado: Valorizado): Lineas {
  const posiciones = posicionesDeContrato(ctx, obra.contrato);
  const lineas: Linea[] = [];
  obra.detalle.forEach((f, i) => {
    if (f.per !== corte) return;
    const partida: Partida = {
      fila: i + 1,
      item: str(f.item),
      cod: str(f.cod),
      desc: str(f.desc),
      und: str(f.und),
      cvig: f.cvig ?? 0,
      pu: f.pu ?? 0,
      mvig: f.mvig ?? 0,
    };
    const [cant_act, cant_acum, m_act, m_acum] = [f.cper ?? 0, f.cacum ?? 0, f.mper ?? 0, f.macum ?? 0];
    const medida = {
      cant_ant: operar(cant_acum, cant_act, (a, b) => ROUND(a - b, 6)),
      cant_act,
      cant_acum,
      m_ant: operar(m_acum, m_act, (a, b) => ROUND(a - b, 2)),
      m_act,
      m_acum,
    };
    const pos = blank(f.cod) ? 0 : posiciones.pos(f.cod);
    const linea = completar(partida, medida, partida.cvig, valorizado.get(pos));
    lineas.push(Object.assign(linea, { est: "Cerrado" }));
  });
  return { lineas, conIdx: lineas.map(() => -1) };
}

const sumar = (lineas: readonly Linea[], columna: keyof Linea): Celda =>
  cell(() => SUM(lineas.map(l => l[columna])));

export interface LineasDelCorte extends Lineas {
  totales: CalcValorizacion["totales"];
}

const SIN_LINEAS: LineasDelCorte = {
  lineas: [],
  conIdx: [],
  totales: { mvig: NAE, m_ant: NAE, m_act: NAE, m_acum: NAE, m_pend: NAE },
};

interface Estado extends LineasDelCorte {
  /** El contrato y el período de los que salieron. */
  de: readonly unknown[];
}

export function lineasDelCorte(ctx: Ctx, obra: ObraValorizada, cerrado: Celda): LineasDelCorte {
  const { Corte: corte, memoria, np } = ctx;
  if (isErr(cerrado) || isErr(corte)) return SIN_LINEAS;
  const { contrato, calcContrato, avances, calcAvances, detalle } = obra;
  const de = [contrato, calcContrato, corte, cerrado];
  return memoria.etapa<Estado>(
    "valorizacion.lineas",
    [...de, avances, calcAvances, detalle, np],
    anterior => {
      const valorizado = valorizadoPorFila(ctx, contrato, calcContrato, avances, calcAvances)(corte);
      const previas = anterior?.de.every((v, i) => v === de[i]) ? anterior.lineas : [];
      const { lineas, conIdx } = cerrado
        ? lineasCerradas(ctx, obra, corte, valorizado)
        : lineasAbiertas(ctx, obra, corte, valorizado, previas);
      const totales = {
        mvig: sumar(lineas, "mvig"),
        m_ant: sumar(lineas, "m_ant"),
        m_act: sumar(lineas, "m_act"),
        m_acum: sumar(lineas, "m_acum"),
        m_pend: cell(() => ROUND(sumar(lineas, "m_pend"), 2)),
      };
      return { lineas, conIdx, totales, de };
    },
  );
}
