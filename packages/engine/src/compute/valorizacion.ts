// La valorización del período de corte, y la revisión de los costos, los cobros y la bitácora.
import { normText } from "../entrada";
import type {
  CalcValorizacion,
  Celda,
  Dato,
  FilaBitacora,
  FilaCobro,
  FilaContrato,
  FilaCosto,
  ModoPeriodo,
} from "../tipos";
import { RESUMEN_KEYS } from "../tipos/columnas-calendario";
import {
  blank,
  cat,
  cell,
  chk,
  countaRow,
  dma,
  eq,
  iferror,
  isErr,
  isnum,
  NAE,
  nb,
  num2,
  str,
} from "../util/xl";
import { cieEstado, periodoDe } from "./avances";
import { filaDeCorte, type ObraValorizada, porcentaje } from "./control/comun";
import { type Ctx, conReajuste } from "./ctx";
import { posicionesDeContrato } from "./partidas-contrato";
import { type LineasDelCorte, lineasDelCorte } from "./valorizacion/lineas";

/** Con qué reglas y con qué índices se cerró el período de corte. */
export interface CierreDelCorte {
  modo: ModoPeriodo;
  tipoidx: string;
}

/** Índices del período: "Definitivo", "Provisional" o sin registrar. */
export function tipoDe(tipos: readonly Dato[], per: Celda): Dato {
  const n = Math.trunc(num2(per));
  if (n < 1 || n > tipos.length) throw NAE;
  return tipos[n - 1] ?? null;
}

/** El avance acumulado de un cierre es el que se valorizó entonces, aunque el contrato haya cambiado. */
function avanceDelCierre({ lineas, totales }: LineasDelCorte): string | null {
  const { m_acum, mvig } = totales;
  if (!lineas.every(l => isnum(l.m_acum) && isnum(l.mvig)) || !isnum(m_acum) || !isnum(mvig)) return null;
  return mvig > 0 ? porcentaje(m_acum, mvig) : null;
}

function notaDe(
  ctx: Ctx,
  obra: ObraValorizada,
  lineas: LineasDelCorte,
  cierre: CierreDelCorte | null,
): string {
  const { cdea } = filaDeCorte(ctx, obra.calendario);
  const avance = (cierre && avanceDelCierre(lineas)) ?? iferror(() => porcentaje(cdea, obra.cdVigente), "—");
  const { reaj, inei } = cierre?.modo ?? { reaj: conReajuste(ctx), inei: ctx.inei };
  const inicio = `Avance acumulado: ${avance}.`;
  if (reaj && inei) return `${inicio} Reajuste: factores del INEI para edificación.`;
  const tipo = () => (cierre ? cierre.tipoidx : str(tipoDe(obra.reajuste.tipos, ctx.Corte)));
  return `${inicio} Índices de reajuste: ${reaj ? tipo() || "sin indicar" : "no aplica"}.`;
}

/** La hoja de la valorización. `cierre` solo se conoce en la versión 2 y con el período de corte cerrado. */
export function valorizacion(
  ctx: Ctx,
  obra: ObraValorizada,
  cierre: CierreDelCorte | null = null,
): CalcValorizacion {
  const { Corte } = ctx;
  const { resp, sup } = ctx.input.proyecto;
  const perCerr = cell(() => eq(cieEstado(ctx, obra.cierres, chk(Corte)), "Cerrado"));
  const delCorte = lineasDelCorte(ctx, obra, perCerr);
  const { lineas, conIdx, totales } = delCorte;
  const fila = () => filaDeCorte(ctx, obra.calendario);
  const resumen = RESUMEN_KEYS.map(k => [k, iferror(() => chk(fila()[k]!), "Revisar")]);
  return {
    titulo: isErr(Corte)
      ? "VALORIZACIÓN · elija el período de corte en el Panel"
      : cell(() => cat("VALORIZACIÓN N° ", Corte, " · ", fila().mes, " · ", fila().estado)),
    fechas: iferror(() => {
      const { ini, fin } = fila();
      return isnum(ini) && isnum(fin) ? `Del ${dma(ini)} al ${dma(fin)}` : "";
    }, ""),
    resumen: Object.fromEntries(resumen) as CalcValorizacion["resumen"],
    nota: cell(() => notaDe(ctx, obra, delCorte, cierre)),
    firmas: { residente: normText(resp), supervisor: normText(sup) },
    perCerr,
    lineas,
    conIdx,
    totales,
    t6: totales.m_act,
  };
}

const CAMPOS_COSTO = ["ref", "fecha", "tipo", "importe", "doc", "par"] as const;

/** El período y la revisión de cada costo. Lo comprado antes de empezar es del primero. */
export function costos(
  ctx: Ctx,
  filas: readonly FilaCosto[],
  contrato: readonly FilaContrato[],
): { per: Celda; est: string }[] {
  const posiciones = posicionesDeContrato(ctx, contrato);
  const revisar = (f: FilaCosto, per: Celda): string => {
    if (countaRow(f, CAMPOS_COSTO) === 0) return "";
    if (!isnum(per)) return "Revisar: fecha";
    // Uno negativo resta: lo que volvió al almacén, una nota de crédito o la corrección de un mes cerrado.
    if (!isnum(f.importe) || blank(f.doc) || blank(f.tipo)) {
      return "Revisar: importe, tipo o documento";
    }
    return nb(f.par) && !posiciones.has(f.par) ? "Revisar: partida" : "OK";
  };
  return filas.map(f => {
    const suyo = periodoDe(ctx, f.fecha);
    const per = isnum(suyo) ? Math.max(1, suyo) : suyo;
    return { per, est: revisar(f, per) };
  });
}

const CAMPOS_COBRO = ["ref", "fecha", "per", "concepto", "importe", "doc", "pagador", "estado"] as const;
const ESTADOS_COBRO = ["Confirmado", "Borrador"];
/** En negativo es lo que el contratista devolvió. */
const PAGO_DEL_CONTRATISTA = "Liquidación";
const COBROS_DE_UN_PERIODO = ["Valorización", "Detracción"];
const DETRACCION = "Valorización N°; la de un adelanto lleva de concepto su adelanto";

export function cobros(ctx: Ctx, filas: readonly FilaCobro[]): { val: string }[] {
  const uno = (v: Dato, opciones: readonly string[]) => opciones.some(o => eq(v, o));
  const faltas = (f: FilaCobro): string[] =>
    (
      [
        ["Ref.", nb(f.ref)],
        ["Fecha", isnum(f.fecha)],
        [
          eq(f.concepto, "Detracción") ? DETRACCION : "Valorización N°",
          !uno(f.concepto, COBROS_DE_UN_PERIODO) || (isnum(f.per) && f.per >= 1 && f.per <= ctx.np),
        ],
        ["Concepto", nb(f.concepto)],
        ["Importe", isnum(f.importe) && (f.importe >= 0 || eq(f.concepto, PAGO_DEL_CONTRATISTA))],
        ["Documento", nb(f.doc)],
        ["Estado", uno(f.estado, ESTADOS_COBRO)],
      ] as const
    ).flatMap(([campo, completo]) => (completo ? [] : campo));
  return filas.map(f => {
    if (countaRow(f, CAMPOS_COBRO) === 0) return { val: "" };
    const falta = faltas(f);
    return { val: falta.length === 0 ? "OK" : `Revisar: cobro incompleto (${falta.join(", ")})` };
  });
}

/** Los asientos se numeran en el orden de la tabla; los que no tienen referencia, no. */
export function bitacora(filas: readonly FilaBitacora[]): { idx: Celda }[] {
  let n = 0;
  return filas.map(f => ({ idx: blank(f.ref) ? "" : ++n }));
}
