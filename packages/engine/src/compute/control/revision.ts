// La revisión de la obra antes de cerrar un período.
import { REV_DEF } from "../../sheets/definiciones";
import type { CalcRevision, Celda, DefRevision, FilaCal } from "../../tipos";
import { cell, eq, isErr, N } from "../../util/xl";
import type { Ctx } from "../ctx";
import { diagnosticoPeriodo } from "../diagnostico";
import { modeloActual } from "../reglas-regimen";
import { startsRevisar } from "./comun";
import type { DatosRevision, Situacion } from "./revision/datos";
import { VALORES } from "./revision/fijas";
import {
  adelantoSinIgv,
  atrasoPorCierre,
  avancesPosteriores,
  mmPendientes,
  regimen,
  version1Liquidacion,
} from "./revision/obra";
import {
  baseIndices,
  dedSinKa,
  enlaceBaseIu,
  ineiMesEjecutado,
  reajPendienteSinAmortizar,
  reembolsable,
} from "./revision/reajuste";

export type { DatosRevision } from "./revision/datos";

/** En el orden en que se muestran, después de las comprobaciones fijas. */
const SITUACIONES: { readonly [id: string]: Situacion } = {
  enlaceBaseIu,
  baseIndices,
  regimen,
  reembolsable,
  version1Liquidacion,
  ineiMesEjecutado,
  adelantoSinIgv,
  dedSinKa,
  mmPendientes,
  reajPendienteSinAmortizar,
  atrasoPorCierre,
  avancesPosteriores,
};

const PROVISIONALES_V2 =
  "Regularizaciones de reajuste pendientes (índices provisionales, índices o fórmula cambiados después del cierre, o cierres migrados de la versión 1)";
const NO_EVALUADO =
  " — no evaluado: el costo directo del período de corte tiene datos con error (vea la comprobación del Calendario)";

/**
 * One row of the result while it is being built. The definition travels with its value and state
 * because later steps may replace the label, the blocking flag or the value of a single row.
 */
interface Comprobacion {
  def: DefRevision;
  valor: Celda;
  estado: string;
}

/**
 * Turns a value into its state. An "info" check is never judged, not even with an error value, and
 * for the other types an error is always "Revisar". "eq0" compares with zero through eq, while the
 * remaining types accept a residue under half a cent: 0.004 is "OK", 0.005 is "Revisar".
 */
function juzgar({ tipo }: DefRevision, valor: Celda): string {
  if (tipo === "info") return "Informativo";
  if (isErr(valor)) return "Revisar";
  const bien = tipo === "eq0" ? eq(valor, 0) : Math.abs(N(valor)) < 0.005;
  return bien ? "OK" : "Revisar";
}

/**
 * Recognizes the cause by fragments of the calendar's own message, so rewording those messages
 * changes which branch answers. An unrecognized one is shown without its prefix: "Revisar: x" in
 * period 4 becomes "Período 4: x → Calendario".
 */
function explicarPeriodo(ctx: Ctx, d: DatosRevision, { per, val }: FilaCal): string {
  const texto = String(val);
  if (texto.includes("datos con error")) {
    return (
      diagnosticoPeriodo(ctx, d, per)?.texto ?? `Período ${per}: revise los datos del período → Calendario`
    );
  }
  if (texto.includes("amortización excede")) {
    return `Período ${per}: la amortización excede el adelanto → Calendario`;
  }
  if (texto.includes("cierre alterado")) return `Período ${per}: el cierre fue alterado → Cierres`;
  return `Período ${per}: ${texto.replace(/^revisar:\s*/i, "")} → Calendario`;
}

const EXPLICADOS = 3;

/** La comprobación del calendario dice qué pasa en los primeros períodos observados. */
function explicarCalendario(ctx: Ctx, d: DatosRevision): string {
  const observados = d.calendario.filter(f => startsRevisar(f.val));
  const causas = observados.slice(0, EXPLICADOS).map(f => explicarPeriodo(ctx, d, f));
  // With five observed periods, three are explained and the text ends in "y 2 períodos más"; with
  // four it ends in "y 1 período más".
  const otros = observados.length - causas.length;
  if (otros > 0) causas.push(`y ${otros} ${otros === 1 ? "período" : "períodos"} más`);
  return causas.join(" · ");
}

const DEPENDEN_DEL_CORTE = ["valVsCal", "saldoAdelantos"];

/** Lo que no se puede calcular por un error que el calendario ya informa no bloquea otra vez. */
function sinJuzgar({ def, valor, estado }: Comprobacion): Comprobacion {
  // Only an error value is excused. A real numeric difference in these same checks keeps its state
  // and can still block.
  if (!isErr(valor) || !DEPENDEN_DEL_CORTE.includes(def.id)) return { def, valor, estado };
  return {
    def: { ...def, lbl: def.lbl + NO_EVALUADO, bloq: "No", tipo: "info" },
    valor: "No evaluado",
    estado: "Informativo",
  };
}

function mensajeDe(bloqueos: number): string {
  if (bloqueos === 0) return "Sin bloqueos: el período puede cerrarse";
  return `${bloqueos} ${bloqueos === 1 ? "comprobación bloquea" : "comprobaciones bloquean"} el cierre`;
}

export function revision(ctx: Ctx, d: DatosRevision): CalcRevision {
  const fijas = REV_DEF.map(def => ({
    def: def.id === "provisionales" && ctx.v2 ? { ...def, lbl: PROVISIONALES_V2 } : def,
    valor: cell(() => VALORES[def.id](ctx, d)),
  }));
  // The defaults come before the notice's own fields, so a notice blocks or changes type only when
  // it says so. With the default "eq0", a value of 1 shows as "Revisar" without blocking.
  const situacionales = Object.entries(SITUACIONES).flatMap(([id, situacion]) => {
    const aviso = situacion(ctx, d);
    if (!aviso) return [];
    const { valor, ...def } = aviso;
    return [{ def: { id, bloq: "No", tipo: "eq0", ...def } as const, valor }];
  });
  let lista = [...fijas, ...situacionales].map(
    (c): Comprobacion => ({ ...c, estado: juzgar(c.def, c.valor) }),
  );

  const calendario = lista.find(c => c.def.id === "calendario");
  if (modeloActual(ctx) && calendario) {
    if (calendario.estado === "Revisar") {
      // A new object is assigned because this def can be the very one held in REV_DEF; writing to
      // its label would carry the text into later calculations.
      calendario.def = { ...calendario.def, lbl: `${calendario.def.lbl}. ${explicarCalendario(ctx, d)}` };
      // Corte counts from 1 and the array from 0. The first condition keeps an error value from
      // being used in the subtraction.
      if (!isErr(ctx.Corte) && isErr(d.calendario[ctx.Corte - 1]?.cde)) lista = lista.map(sinJuzgar);
    }
    // This has to come last: juzgar and sinJuzgar both recognize errors by the value, which is
    // lost once the text replaces it.
    for (const c of lista) if (isErr(c.valor)) c.valor = "No calculado";
  }

  const bloqueos = lista.filter(c => c.def.bloq === "Sí" && c.estado === "Revisar").length;
  // The three lists run in parallel, so position i of each belongs to the same check.
  return {
    defs: lista.map(c => c.def),
    B: lista.map(c => c.valor),
    E: lista.map(c => c.estado),
    C5: bloqueos,
    H9: mensajeDe(bloqueos),
  };
}
