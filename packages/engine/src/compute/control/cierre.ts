// Si el período de corte se puede cerrar y lo que guardaría su cierre.
import { COND_DEF, type IdCondicion } from "../../sheets/definiciones";
import type {
  CalcCierre,
  CalcDetalleCierre,
  CalcLineaValorizacion,
  CalcValorizacion,
  Celda,
  ClaveCierre,
  ColumnaCal,
} from "../../tipos";
import { cat, cell, chk, eq, iferror, isErr, isnum, le, N, num2, SUM, str, text00 } from "../../util/xl";
import type { Ctx } from "../ctx";
import { tipoDe } from "../valorizacion";
import { numeroDeControl } from "./cierres";
import { CIE_WRITE, conReajuste, filaDeCorte, type ObraValorizada } from "./comun";

const codigoDeCierre = (ctx: Ctx): string => cat("C", text00(ctx.Corte), "-", ctx.P.pCodigo);

interface Detalle {
  codigo: Celda;
  lineas: readonly CalcLineaValorizacion[];
  /** La fila de cada línea; null en una partida sin aprobar. */
  filas: (CalcDetalleCierre | null)[];
  detalle: CalcDetalleCierre[];
}

/** Una fila por partida aprobada, también las que no avanzaron. Solo se rehace la de una línea que cambió. */
function detalleDe(ctx: Ctx, { calcContrato }: ObraValorizada, hoja: CalcValorizacion): CalcDetalleCierre[] {
  const { Corte, memoria } = ctx;
  const { lineas, conIdx } = hoja;
  if (hoja.perCerr !== false) return [];
  const codigo = cell(() => codigoDeCierre(ctx));
  const hacer = (l: CalcLineaValorizacion): CalcDetalleCierre => ({
    fila: l.fila,
    per: Corte,
    cod: l.cod,
    item: l.item,
    desc: l.desc,
    und: l.und,
    cvig: l.cvig,
    pu: l.pu,
    cper: l.cant_act,
    cacum: l.cant_acum,
    mper: l.m_act,
    macum: l.m_acum,
    mvig: l.mvig,
    idc: codigo,
    clave: cat(Corte, "|", l.cod),
  });
  return memoria.etapa<Detalle>("cierre.detalle", [lineas, codigo], anterior => {
    const previo = anterior?.codigo === codigo ? anterior : null;
    const filas = lineas.map((l, i) => {
      if (previo?.lineas[i] === l) return previo.filas[i]!;
      return isnum(calcContrato[conIdx[i]!]?.idxap) ? hacer(l) : null;
    });
    return { codigo, lineas, filas, detalle: filas.filter(f => f !== null) };
  }).detalle;
}

interface PorCerrar {
  ctx: Ctx;
  obra: ObraValorizada;
  detalle: CalcDetalleCierre[];
  /** Comprobaciones de la revisión que bloquean. */
  bloqueos: number;
}

interface Condicion {
  cumple(p: PorCerrar): boolean;
  falla(p: PorCerrar): string;
}

const CONDICIONES: { readonly [K in IdCondicion]: Condicion } = {
  siguiente: {
    cumple: ({ ctx, obra }) => eq(ctx.Corte, obra.cerrados + 1),
    falla: ({ obra }) => `el siguiente período por cerrar es el ${obra.cerrados + 1}`,
  },
  plazo: {
    // Sin plazo registrado lo que falta es la configuración.
    cumple: ({ ctx }) => le(ctx.Corte, ctx.pNP) || ctx.atrasoPer(num2(ctx.Corte)),
    falla: () => "el período está fuera del plazo vigente",
  },
  config: {
    cumple: ({ ctx }) => ctx.cfgOK,
    falla: () => "la configuración del proyecto está incompleta (ver Proyecto)",
  },
  revision: {
    cumple: ({ bloqueos }) => bloqueos === 0,
    falla: ({ bloqueos }) => `hay ${bloqueos} ${bloqueos === 1 ? "bloqueo" : "bloqueos"} en Revisión`,
  },
  sinError: {
    cumple: ({ ctx, obra }) => isnum(filaDeCorte(ctx, obra.calendario).neto),
    falla: () => "la valorización del período tiene datos con error (ver Revisión)",
  },
  detalle: {
    cumple: ({ ctx, obra, detalle }) =>
      Math.abs(SUM(detalle.map(d => d.mper)) - N(filaDeCorte(ctx, obra.calendario).cde)) < 0.005,
    falla: () => "el detalle por partida no coincide con el CD del calendario",
  },
  partidas: {
    cumple: ({ detalle }) => detalle.length > 0,
    falla: () => "no hay partidas aprobadas en el contrato",
  },
};

function estadoDe(p: PorCerrar, cerrado: Celda, condiciones: readonly string[]): string {
  const { Corte } = p.ctx;
  if (isErr(Corte)) return "NO DISPONIBLE: elija el período de corte en el Panel";
  if (cerrado === true) return `PERÍODO ${Corte} YA CERRADO`;
  const falla = COND_DEF.find((_, i) => condiciones[i] !== "OK");
  return falla ? `NO DISPONIBLE: ${CONDICIONES[falla.id].falla(p)}` : "LISTO PARA CERRAR";
}

/** Columnas del calendario que el cierre guarda con otro nombre. */
const OTRO_NOMBRE: { readonly [K in ClaveCierre]?: ColumnaCal } = { cd: "cde", cdprog: "cdp" };

function resumenDe({ ctx, obra, detalle }: PorCerrar): CalcCierre["resumen"] {
  const propias: { readonly [K in ClaveCierre]?: () => Celda } = {
    fecha: () => "",
    version: () => codigoDeCierre(ctx),
    ctrl: () => numeroDeControl(detalle),
    resp: () => str(ctx.P.pResp),
    obs: () => "",
    tipoidx: () => (conReajuste(ctx) ? str(tipoDe(obra.reajuste.tipos, ctx.Corte)) : ""),
    estado: () => "Cerrado",
  };
  const delCalendario = (clave: ClaveCierre): Celda =>
    chk(filaDeCorte(ctx, obra.calendario)[OTRO_NOMBRE[clave] ?? (clave as ColumnaCal)] ?? "");
  return Object.fromEntries(
    CIE_WRITE.map(clave => [clave, cell(propias[clave] ?? (() => delCalendario(clave)))]),
  ) as CalcCierre["resumen"];
}

export function cierre(ctx: Ctx, obra: ObraValorizada, hoja: CalcValorizacion, bloqueos: number): CalcCierre {
  const p: PorCerrar = { ctx, obra, bloqueos, detalle: detalleDe(ctx, obra, hoja) };
  const E = COND_DEF.map(({ id }) => (iferror(() => CONDICIONES[id].cumple(p), false) ? "OK" : "Revisar"));
  return {
    C8: estadoDe(p, hoja.perCerr, E),
    E,
    A20: ctx.Corte,
    resumen: resumenDe(p),
    detalle: p.detalle,
  };
}
