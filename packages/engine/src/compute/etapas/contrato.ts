// Segunda parte del cálculo: el contrato, sus modificaciones y las tres columnas del presupuesto.

import type { Filas } from "../../entrada";
import type {
  CalcContrato,
  CalcModificaciones,
  Celda,
  ColumnaPresupuesto,
  Tasas,
  TasasOferta,
} from "../../tipos";
import { conservar } from "../../util/memoria";
import { cell, eq, ROUND, SUM } from "../../util/xl";
import { contrato, modificaciones } from "../contrato";
import type { Ctx } from "../ctx";
import { ofertaDelContrato } from "../oferta";
import type { Contratado } from "../particion";
import { presCol } from "../presupuesto";
import {
  ajusteGgVigenteV2,
  ajustePieSubp,
  ajusteUtVigenteV2,
  type FilaPie,
  gruposPieSubp,
  gruposPieVigente,
  pieSumaSubp,
  presColSumaSubp,
} from "../reglas-v2";
import type { Presupuesto } from "./presupuesto";

/**
 * Everything later stages read about the contract. The entries of filas stand in the order of the
 * contract rows they were computed from, and contratado bundles both lists with the modifications
 * so they travel together.
 */
export interface Contrato {
  filas: readonly CalcContrato[];
  modificaciones: CalcModificaciones;
  contratado: Contratado;
  oferta: TasasOferta | null;
  estimado: ColumnaPresupuesto;
  original: ColumnaPresupuesto;
  vigente: ColumnaPresupuesto;
}

/** Una columna con el pie general o con el de cada subpresupuesto. */
function columnaConPies(ctx: Ctx, cd: Celda, leer: () => FilaPie[], tasas: Tasas): ColumnaPresupuesto {
  // With the general footer the function returns before calling leer, so the per-subp rows are not
  // built.
  if (!ctx.pieSubp) return presCol(ctx, cd, { tasas });
  const filas = leer();
  if (pieSumaSubp(ctx)) {
    // The direct cost is rounded to cents before the per-subp footers are added, and cell keeps an
    // error as the value of the cost instead of letting it escape.
    const redondeado = cell(() => ROUND(cd, 2));
    return presColSumaSubp(ctx, redondeado, gruposPieSubp(ctx, filas, tasas.gg, tasas.ut));
  }
  return presCol(ctx, cd, {
    tasas,
    ajusteGg: () => ajustePieSubp(ctx, filas, "gg", tasas.gg),
    ajusteUt: () => ajustePieSubp(ctx, filas, "ut", tasas.ut),
  });
}

/**
 * Version 1 uses the plain column. Version 2 either adds up the footers of the groups or keeps one
 * footer and corrects its gg and ut through functions that presCol receives uncalled.
 */
function columnaVigente(ctx: Ctx, cd: Celda, contratado: Contratado): ColumnaPresupuesto {
  if (!ctx.v2) return presCol(ctx, cd);
  if (pieSumaSubp(ctx)) return presColSumaSubp(ctx, cd, gruposPieVigente(ctx, contratado));
  return presCol(ctx, cd, {
    ajusteGg: () => ajusteGgVigenteV2(ctx, contratado),
    ajusteUt: () => ajusteUtVigenteV2(ctx, contratado),
  });
}

/**
 * The order matters because ctx changes midway: the estimated column comes first with its own
 * rates, then fijarTasas replaces the rates in ctx, and the original and current columns follow.
 */
export function calcularContrato(ctx: Ctx, filas: Filas, ppto: Presupuesto): Contrato {
  const { memoria, input } = ctx;
  const mods = memoria.etapa<CalcModificaciones>(
    "modificaciones",
    [filas.modificaciones, filas.contrato],
    anterior => {
      const mods = modificaciones(ctx, filas.modificaciones, filas.contrato);
      return { ...mods, filas: conservar(anterior?.filas, mods.filas) };
    },
  );
  // Uses mods.filas, so the modifications must be computed first; they are also listed as an input
  // here so that a change in them reaches the contract rows.
  const calc = memoria.etapa<readonly CalcContrato[]>(
    "contrato",
    [filas.contrato, filas.modificaciones, mods.filas, input.cierreDetalle],
    anterior =>
      conservar(
        anterior,
        contrato(ctx, filas.contrato, filas.modificaciones, mods.filas, input.cierreDetalle),
      ),
  );
  const contratado: Contratado = {
    contrato: filas.contrato,
    calcContrato: calc,
    mods: filas.modificaciones,
    calcMods: mods.filas,
  };

  // Pairs rows by position: partida i takes its amount from ppto.partidas[i], so both lists must
  // keep the same order and length.
  const presupuestadas = () =>
    filas.partidas.map((f, i): FilaPie => ({ subp: f.subp, monto: ppto.partidas[i]!.parcp }));
  const tasas = ppto.tasasEstimado;
  const estimado = ctx.conSubp
    ? columnaConPies(ctx, ppto.costoDirecto, presupuestadas, tasas)
    : presCol(ctx, ppto.costoDirecto, { tasas });

  // When there is an offer, its gg and ut override the ones in tasasContrato through the later
  // spread; the other rates stay as they were.
  const oferta = ofertaDelContrato(input.proyecto, calc);
  // Desde aquí rigen las tasas del contrato; lo anterior recibió las suyas.
  ctx.fijarTasas({ ...ppto.tasasContrato, ...(oferta && { gg: oferta.gg, ut: oferta.ut }) });
  // A row of origin Adicional gets a blank amount but is not dropped, so f and calc[i] still refer
  // to the same row.
  const originales = () =>
    filas.contrato.map(
      (f, i): FilaPie => ({ subp: f.subp, monto: eq(f.origen, "Adicional") ? "" : calc[i]!.mbase }),
    );
  const costo = memoria.etapa("contrato.costo", [calc], () => ({
    base: cell(() => SUM(calc.map(c => c.mbase))),
    vigente: cell(() => SUM(calc.map(c => c.mvig))),
  }));
  const original = columnaConPies(ctx, costo.base, originales, ctx.tasas);
  const vigente = columnaVigente(ctx, costo.vigente, contratado);
  return { filas: calc, modificaciones: mods, contratado, oferta, estimado, original, vigente };
}
