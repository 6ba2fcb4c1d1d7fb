// Si el período de corte se puede cerrar y lo que guardaría su cierre.
import { GUARDADOS } from "../../entrada";
import { COND_DEF, hayBloqueos, type IdCondicion } from "../../sheets/definiciones";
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
import { type Ctx, conReajuste } from "../ctx";
import { tipoDe } from "../valorizacion";
import { numeroDeControl } from "./cierres";
import { filaDeCorte, type ObraValorizada } from "./comun";

/**
 * Period 1 of work "OB-7" gives "C01-OB-7".
 */
const codigoDeCierre = (corte: Celda, codigo: Celda): string => cat("C", text00(corte), "-", codigo);

/** Las líneas que guardaría el cierre: las de las partidas aprobadas, también las que no avanzaron. */
function aprobadas({ calcContrato }: ObraValorizada, hoja: CalcValorizacion): CalcLineaValorizacion[] {
  const { lineas, conIdx, perCerr } = hoja;
  // Anything but a clear false, including an error, leaves no lines, so a closed period never
  // offers a detail to save again.
  if (perCerr !== false) return [];
  // conIdx leads from each line to its contract row, where only approved items have a numeric
  // idxap.
  return lineas.filter((_, i) => isnum(calcContrato[conIdx[i]!]?.idxap));
}

interface Detalle {
  codigo: Celda;
  /**
   * Kept to compare with the next calculation, line by line.
   */
  lineas: readonly CalcLineaValorizacion[];
  filas: CalcDetalleCierre[];
}

/** Solo se rehace la fila de una línea que cambió. */
function detalleDe(
  { Corte, memoria, P }: Ctx,
  lineas: readonly CalcLineaValorizacion[],
): CalcDetalleCierre[] {
  const codigo = cell(() => codigoDeCierre(Corte, P.pCodigo));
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
    // Each row carries the code, and its key carries the period, so a change of code discards all
    // the saved rows even if the lines are the same.
    const previo = anterior?.codigo === codigo ? anterior : null;
    // Compares by identity and position: a line modified in place would keep its old row, and
    // inserting one rebuilds those that shift.
    const filas = lineas.map((l, i) => (previo?.lineas[i] === l ? previo.filas[i]! : hacer(l)));
    return { codigo, lineas, filas };
  }).filas;
}

interface PorCerrar {
  ctx: Ctx;
  obra: ObraValorizada;
  lineas: readonly CalcLineaValorizacion[];
  /** Comprobaciones de la revisión que bloquean. */
  bloqueos: number;
}

/**
 * falla is only asked for its text once cumple has failed.
 */
interface Condicion {
  cumple(p: PorCerrar): boolean;
  falla(p: PorCerrar): string;
}

/**
 * The type demands an entry for every condition. The order in which they are reported comes from
 * COND_DEF, not from here.
 */
const CONDICIONES: { readonly [K in IdCondicion]: Condicion } = {
  siguiente: {
    // With 1 period closed only 2 passes, so periods close in sequence without gaps.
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
    falla: ({ bloqueos }) => hayBloqueos(bloqueos),
  },
  sinError: {
    cumple: ({ ctx, obra }) => isnum(filaDeCorte(ctx, obra.calendario).neto),
    falla: () => "la valorización del período tiene datos con error (ver Revisión)",
  },
  detalle: {
    // Half a cent of tolerance absorbs floating-point noise but still catches a real cent: 1016.00
    // against 1016.01 fails.
    cumple: ({ ctx, obra, lineas }) =>
      Math.abs(SUM(lineas.map(l => l.m_act)) - N(filaDeCorte(ctx, obra.calendario).cde)) < 0.005,
    falla: () => "el detalle por partida no coincide con el CD del calendario",
  },
  partidas: {
    cumple: ({ lineas }) => lineas.length > 0,
    falla: () => "no hay partidas aprobadas en el contrato",
  },
};

/**
 * A cut-off in error is handled first because the later texts print it. An already closed period
 * comes next, since its conditions would fail for reasons that no longer matter. The results share
 * their index with COND_DEF.
 */
function estadoDe(p: PorCerrar, cerrado: Celda, condiciones: readonly string[]): string {
  const { Corte } = p.ctx;
  if (isErr(Corte)) return "NO DISPONIBLE: elija el período de corte en el Panel";
  if (cerrado === true) return `PERÍODO ${Corte} YA CERRADO`;
  const falla = COND_DEF.find((_, i) => condiciones[i] !== "OK");
  return falla ? `NO DISPONIBLE: ${CONDICIONES[falla.id].falla(p)}` : "LISTO PARA CERRAR";
}

/** Columnas del calendario que el cierre guarda con otro nombre. */
const OTRO_NOMBRE: { readonly [K in ClaveCierre]?: ColumnaCal } = { cd: "cde", cdprog: "cdp" };

function resumenDe({ ctx, obra, lineas }: PorCerrar): CalcCierre["resumen"] {
  // They are functions so that each value is calculated inside its own cell when its turn comes.
  const propias: { readonly [K in ClaveCierre]?: () => Celda } = {
    fecha: () => "",
    version: () => codigoDeCierre(ctx.Corte, ctx.P.pCodigo),
    // Uses the same three figures as the detail rows, so the number matches the one obtained from
    // them without having to build them.
    ctrl: () => numeroDeControl(lineas.map(l => ({ mper: l.m_act, cacum: l.cant_acum, pu: l.pu }))),
    resp: () => str(ctx.P.pResp),
    obs: () => "",
    tipoidx: () => (conReajuste(ctx) ? str(tipoDe(obra.reajuste.tipos, ctx.Corte)) : ""),
    estado: () => "Cerrado",
  };
  // Looks for the column under its other name first and then under the key itself; a value that is
  // absent is saved as "".
  const delCalendario = (clave: ClaveCierre): Celda =>
    chk(filaDeCorte(ctx, obra.calendario)[OTRO_NOMBRE[clave] ?? (clave as ColumnaCal)] ?? "");
  return Object.fromEntries(
    GUARDADOS.map(clave => [clave, cell(propias[clave] ?? (() => delCalendario(clave)))]),
  ) as CalcCierre["resumen"];
}

export function cierre(ctx: Ctx, obra: ObraValorizada, hoja: CalcValorizacion, bloqueos: number): CalcCierre {
  const p: PorCerrar = { ctx, obra, bloqueos, lineas: aprobadas(obra, hoja) };
  // A condition that ends in an error counts as not met, so a doubtful period is never offered for
  // closing.
  const E = COND_DEF.map(({ id }) => (iferror(() => CONDICIONES[id].cumple(p), false) ? "OK" : "Revisar"));
  return {
    C8: estadoDe(p, hoja.perCerr, E),
    E,
    A20: ctx.Corte,
    resumen: resumenDe(p),
    // Built only when asked for, because the status and the summary do not need it.
    detalle: () => detalleDe(ctx, p.lineas),
  };
}
