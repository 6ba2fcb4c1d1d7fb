// Reparte lo valorizado y lo programado de cada partida entre los documentos que la pagan.
import { r2 } from "@marevia/shared/base/round";
import { conservar, conservarLista, porValor } from "../util/memoria";
import { NAE } from "../util/xl";
import type { Ctx } from "./ctx";
import { cantidadesAnteriores, historiaPartesRevisable } from "./particion/historia";
import { type Programado, programadoPorPeriodo } from "./particion/programado";
import { type Recibir, repartirValorizado, type Segmentos } from "./particion/reparto";
import {
  type Contratado,
  type LineaPeriodo,
  lineaDe,
  segmentosDelContrato,
  segmentosDelPrograma,
} from "./particion/segmentos";
import { gruposDeTasas, type ParteSumada, sumarPorTasas, type Tasas } from "./particion/sumas";
import type { Valorizado } from "./particion/valorizado";
import { reglasGgPublicas } from "./reglas-regimen";

export { cuadroPartes } from "./particion/cuadro";
export {
  cantidadesAnteriores,
  historiaPartesRevisable,
  leerPartesCierre,
  partesGuardadas,
  sinLoQueSigue,
} from "./particion/historia";
export type { Programado } from "./particion/programado";
export type { Contratado, LineaPeriodo, SegmentoParte } from "./particion/segmentos";
export type { ParteSumada } from "./particion/sumas";
export {
  type Valorizado,
  type ValorizadoFila,
  valorizadoDelPeriodo,
  valorizadoPorFila,
} from "./particion/valorizado";

export interface Particion {
  /** Los tramos de cada partida del contrato. */
  segmentos: readonly Segmentos[];
  /** Alguna partida se debe a más de un documento. */
  compartida: boolean;
  /** Todo el contrato vigente. */
  vigente(): LineaPeriodo[];
  /** Lo valorizado en el período `n`; el error cuando no se puede atribuir. */
  periodo(n: number, valorizado: Valorizado): LineaPeriodo[];
  /** Lo programado en el período `n`. */
  programado(n: number, programado: Programado): LineaPeriodo[];
  /** Lo mismo que `periodo` y `programado`, sumado por tasas. */
  sumaDelPeriodo(n: number, valorizado: Valorizado): ParteSumada[];
  sumaProgramada(n: number, programado: Programado): ParteSumada[];
}

function comoLineas(repartir: (recibir: Recibir) => void): LineaPeriodo[] {
  const lineas: LineaPeriodo[] = [];
  repartir((s, porcion) => {
    lineas.push(lineaDe(s, porcion));
  });
  return lineas;
}

interface Tramos extends Pick<Particion, "segmentos" | "compartida"> {
  /** Con gastos generales también en los mayores metrados. */
  delPrograma: readonly Segmentos[];
  gruposDe(segmentos: readonly Segmentos[]): readonly Tasas[];
}

/** Casi ninguna edición cambia a qué documento se debe una partida. */
const conservarTramos = (
  anteriores: readonly Segmentos[] | undefined,
  segmentos: readonly Segmentos[],
): readonly Segmentos[] =>
  conservarLista(
    anteriores,
    segmentos.map((suyos, i) => conservar(anteriores?.[i], suyos)),
  );

export function particionContrato(ctx: Ctx, contratado: Contratado): Particion {
  const { contrato, calcContrato, mods, calcMods } = contratado;
  const { input, memoria, P } = ctx;
  const { segmentos, compartida, delPrograma, gruposDe } = memoria.etapa<Tramos>(
    "particion",
    [
      contrato,
      calcContrato,
      mods,
      calcMods,
      input.contrato,
      input.modifDocs,
      input.subpresupuestos,
      input.reajusteMonomios,
      ctx.pieSubp !== null,
      P.pGG,
      P.pUT,
      P.pRegimen,
      reglasGgPublicas(ctx),
    ],
    anterior => {
      const segmentos = conservarTramos(anterior?.segmentos, segmentosDelContrato(ctx, contratado));
      const delPrograma = conservarTramos(
        anterior?.delPrograma,
        segmentosDelPrograma(ctx, contrato, segmentos),
      );
      if (segmentos === anterior?.segmentos && delPrograma === anterior.delPrograma) return anterior;
      return {
        segmentos,
        compartida: segmentos.some(s => s.length > 1),
        delPrograma,
        gruposDe: porValor(gruposDeTasas),
      };
    },
  );

  const enPeriodo = (n: number, valorizado: Valorizado, conCantidades: boolean) => (recibir: Recibir) => {
    if (historiaPartesRevisable(ctx, n)) throw NAE;
    // El costo directo de una partida con un solo documento es todo suyo, se le atribuyera lo que fuera antes.
    const anteriores = conCantidades || compartida ? cantidadesAnteriores(ctx, n) : null;
    repartirValorizado(segmentos, valorizado, anteriores, recibir);
  };
  const enPrograma = (n: number, programado: Programado) => (recibir: Recibir) => {
    const { programa, calcPrograma } = programado;
    const meses = memoria.etapa("particion.programa", [contrato, programa, calcPrograma, ctx.np], () =>
      programadoPorPeriodo(ctx, contrato, programado),
    );
    repartirValorizado(delPrograma, meses[n] ?? new Map(), null, recibir);
  };

  return {
    segmentos,
    compartida,
    vigente: () =>
      segmentos.flat().map(s => ({ ...s, cant: s.limite, acum: s.limite, cd: r2(s.limite * s.pu) })),
    periodo: (n, valorizado) => comoLineas(enPeriodo(n, valorizado, true)),
    programado: (n, programado) => comoLineas(enPrograma(n, programado)),
    sumaDelPeriodo: (n, valorizado) => sumarPorTasas(gruposDe(segmentos), enPeriodo(n, valorizado, false)),
    sumaProgramada: (n, programado) => sumarPorTasas(gruposDe(delPrograma), enPrograma(n, programado)),
  };
}
