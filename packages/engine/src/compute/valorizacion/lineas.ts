// Las líneas de la valorización: de los avances en un período abierto, de su cierre en uno cerrado.
import { normText } from "../../entrada";
import type {
  CalcContrato,
  CalcLineaValorizacion,
  CalcValorizacion,
  Celda,
  Dato,
  FilaContrato,
} from "../../tipos";
import { add, blank, cell, eq, isErr, isnum, NAE, ROUND, SUM, str, sub } from "../../util/xl";
import type { ObraValorizada } from "../control/comun";
import type { Ctx } from "../ctx";
import { CONTRATO_OBSERVADO } from "../observaciones";
import { type Valorizado, valorizadoPorFila } from "../particion";
import { posicionesDeContrato } from "../partidas-contrato";
import { type Medida, medidasDelContrato } from "./medidas";

const TOLERANCIA = 1e-6;

type Linea = CalcLineaValorizacion;

const operar = (a: Celda, b: Celda, hacer: (a: number, b: number) => number): Celda =>
  isnum(a) && isnum(b) ? hacer(a, b) : NAE;

/** Lo presentado por encima de la cantidad vigente, que aún no se paga. */
function montoPendiente(acumulado: number, pu: Celda, pagado: Celda): number {
  if (!isnum(pu) || !isnum(pagado)) return 0;
  return Math.max(0, ROUND(ROUND(acumulado * pu, 2) - pagado, 2));
}

/** `cpres` es la cantidad que se puede presentar: la vigente y los mayores metrados autorizados. */
function estadoAbierta(f: FilaContrato, l: Linea): string {
  if (isErr(l.m_act) || isErr(l.cant_act) || isErr(l.m_ant)) return "Revisar: avances con observaciones";
  if (!isnum(l.saldo)) return CONTRATO_OBSERVADO;
  if (l.saldo < -TOLERANCIA) {
    return Number(l.cant_acum) <= Number(l.cpres) + TOLERANCIA
      ? "Pendiente: mayor metrado autorizado, por aprobar para pago"
      : "Revisar: excede cantidad vigente";
  }
  return eq(f.estado, "Aprobado") ? "OK" : "Sin aprobación";
}

/** Llena las columnas que se deducen de las demás. */
function deducir(l: Linea): Linea {
  const { cvig, cant_acum } = l;
  l.saldo = operar(cvig, cant_acum, sub);
  l.pav = isnum(cvig) && cvig !== 0 ? operar(cant_acum, cvig, (a, b) => a / b) : "n.a.";
  if (isnum(cvig) && isnum(cant_acum) && cant_acum > cvig + TOLERANCIA) {
    l.cant_pend = ROUND(cant_acum - cvig, 6);
    l.m_pend = montoPendiente(cant_acum, l.pu, l.m_acum);
  }
  return l;
}

function lineaAbierta(
  f: FilaContrato,
  i: number,
  { cvig, cpres, mvig }: CalcContrato,
  { cant_ant, cant_act, m_ant, m_act }: Medida,
  valorizado: Valorizado,
): Linea {
  const valorizada = valorizado.get(i + 1);
  const linea = deducir({
    fila: i + 1,
    item: str(f.item),
    cod: str(f.cod),
    desc: str(f.desc),
    und: str(f.und),
    cvig,
    pu: f.pu,
    mvig,
    cant_ant,
    cant_act,
    cant_acum: operar(cant_ant, cant_act, (a, b) => ROUND(a + b, 6)),
    m_ant,
    m_act,
    m_acum: operar(m_ant, m_act, add),
    cpres: isnum(cpres) ? cpres : cvig,
    cval_acum: valorizada?.qn ?? null,
    cval_ant: valorizada?.qant ?? null,
    saldo: NAE,
    pav: NAE,
    cant_pend: 0,
    m_pend: 0,
    est: "",
  });
  linea.est = estadoAbierta(f, linea);
  return linea;
}

const igual = (l: Linea, m: Medida, v: { qn: number; qant: number } | undefined): boolean =>
  l.cant_ant === m.cant_ant &&
  l.cant_act === m.cant_act &&
  l.m_ant === m.m_ant &&
  l.m_act === m.m_act &&
  l.cval_acum === (v?.qn ?? null) &&
  l.cval_ant === (v?.qant ?? null);

type Lineas = Pick<CalcValorizacion, "lineas" | "conIdx">;

/** Una edición cambia la línea de una partida o de unas pocas: las demás conservan la suya. */
function lineasAbiertas(
  ctx: Ctx,
  obra: ObraValorizada,
  corte: number,
  valorizado: Valorizado,
  anterior: Estado | undefined,
): Lineas {
  const { contrato, calcContrato } = obra;
  const mismaPartida = (i: number) =>
    anterior !== undefined &&
    anterior.contrato[i] === contrato[i] &&
    anterior.calcContrato[i] === calcContrato[i];
  const medidas = medidasDelContrato(ctx, obra, corte);
  const lineas: Linea[] = [];
  const conIdx: number[] = [];
  for (let i = 0; i < contrato.length; i++) {
    const f = contrato[i]!;
    if (blank(f.cod)) continue;
    const m = medidas[i]!;
    const previa = anterior?.lineas[lineas.length];
    lineas.push(
      previa?.fila === i + 1 && mismaPartida(i) && igual(previa, m, valorizado.get(i + 1))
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
    const cod = normText(f.cod);
    const numero = (v: unknown): Dato => normText(v) ?? 0;
    const cvig = numero(f.cvig);
    const [cant_act, cant_acum] = [numero(f.cper), numero(f.cacum)];
    const [m_act, m_acum] = [numero(f.mper), numero(f.macum)];
    const valorizada = blank(cod) ? undefined : valorizado.get(posiciones.pos(cod));
    const linea = deducir({
      fila: i + 1,
      item: str(normText(f.item)),
      cod: str(cod),
      desc: str(normText(f.desc)),
      und: str(normText(f.und)),
      cvig,
      pu: numero(f.pu),
      mvig: numero(f.mvig),
      cant_ant: operar(cant_acum, cant_act, (a, b) => ROUND(a - b, 6)),
      cant_act,
      cant_acum,
      m_ant: operar(m_acum, m_act, (a, b) => ROUND(a - b, 2)),
      m_act,
      m_acum,
      cpres: cvig,
      cval_acum: valorizada?.qn ?? null,
      cval_ant: valorizada?.qant ?? null,
      saldo: NAE,
      pav: NAE,
      cant_pend: 0,
      m_pend: 0,
      est: "Cerrado",
    });
    lineas.push(linea);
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

interface Estado extends LineasDelCorte, Pick<ObraValorizada, "contrato" | "calcContrato"> {
  corte: number;
  cerrado: Celda;
}

export function lineasDelCorte(ctx: Ctx, obra: ObraValorizada, cerrado: Celda): LineasDelCorte {
  const { Corte: corte, memoria, np } = ctx;
  if (isErr(cerrado) || isErr(corte)) return SIN_LINEAS;
  const { contrato, calcContrato, avances, calcAvances, detalle } = obra;
  return memoria.etapa<Estado>(
    "valorizacion.lineas",
    [contrato, calcContrato, corte, cerrado, avances, calcAvances, detalle, np],
    anterior => {
      const valorizado = valorizadoPorFila(ctx, contrato, calcContrato, avances, calcAvances)(corte);
      const previo = anterior?.corte === corte && anterior.cerrado === cerrado ? anterior : undefined;
      const { lineas, conIdx } = cerrado
        ? lineasCerradas(ctx, obra, corte, valorizado)
        : lineasAbiertas(ctx, obra, corte, valorizado, previo);
      const totales = {
        mvig: sumar(lineas, "mvig"),
        m_ant: sumar(lineas, "m_ant"),
        m_act: sumar(lineas, "m_act"),
        m_acum: sumar(lineas, "m_acum"),
        m_pend: cell(() => ROUND(sumar(lineas, "m_pend"), 2)),
      };
      return { lineas, conIdx, totales, contrato, calcContrato, corte, cerrado };
    },
  );
}
