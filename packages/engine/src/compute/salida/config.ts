// La configuración con que se calculó y las listas de códigos que se pueden elegir.
import type { ConfigCalculo, ModoPeriodo, OpcionesCalculo } from "../../tipos";
import { conservarLista, type Memoria } from "../../util/memoria";
import { type Celda, isnum, oFecha, oNum, oTxt } from "../../util/xl";
import { type Ctx, diasDeAtrasoEn, periodosValorizables } from "../ctx";

/**
 * The optional flags are either true or absent, never false, so consumers should test for
 * presence. hoy is published as received because resultadoConParametrosDelCierre reads
 * fechaEvaluacion back to recalculate a closed period with the same date, and gives up when it is
 * empty.
 */
export function config(ctx: Ctx, { hoy }: OpcionesCalculo, modo: ModoPeriodo | undefined): ConfigCalculo {
  // It is compared with null further down, not by truthiness, so a value of 0 would still publish
  // both culminacionFalta and ultimoAvance.
  const { ultimoAvanceCompleta } = ctx;
  return {
    fechaEvaluacion: hoy,
    estado: ctx.cfg,
    ok: ctx.cfgOK,
    mensaje: ctx.cfgMsg,
    corte: oNum(ctx.Corte),
    fin: oFecha(ctx.pFin),
    np: oNum(ctx.pNP),
    identificacion: ctx.ident,
    horizonte: ctx.np,
    ...(ctx.atraso && {
      atraso: true,
      nv: periodosValorizables(ctx),
      culminacion: oFecha(ctx.pCulm),
      diasAtraso: diasDeAtrasoEn(ctx, ctx.Corte),
    }),
    ...(ultimoAvanceCompleta !== null && {
      culminacionFalta: true,
      ultimoAvance: oFecha(ultimoAvanceCompleta),
    }),
    ...(ctx.reajDif && { reajDif: true }),
    ...(ctx.inei && { inei: true }),
    ...(modo && { modo }),
  };
}

/** Los códigos de las filas numeradas, en el orden de la tabla. */
export const codigos = <F, C extends { readonly idx: Celda }>(
  memoria: Memoria,
  nombre: string,
  filas: readonly F[],
  calc: readonly C[],
  codigo: (fila: F) => Celda,
): readonly string[] =>
  memoria.etapa<readonly string[]>(`listas.${nombre}`, [filas, calc], anterior =>
    conservarLista(
      anterior,
      Object.freeze(filas.filter((_, i) => isnum(calc[i]!.idx)).map(f => oTxt(codigo(f)))),
    ),
  );
