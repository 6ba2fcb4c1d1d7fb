// Primera parte del cálculo: el presupuesto con sus análisis, sus insumos y la fórmula que se propone.
import { clave, soloTexto } from "@marevia/shared/base/leer";
import { CAP, type Filas } from "../../entrada";
import type {
  CalcInsumo,
  CalcMetrado,
  CalcPartida,
  CalcPartidaBase,
  CalcRecurso,
  Celda,
  Dato,
  DesagregadoGg,
  FilaPartida,
  IndiceMonomio,
  ObraInput,
  PropuestaPolinomica,
  Tasas,
} from "../../tipos";
import { Grp } from "../../util/agg";
import { conservar, mismosCampos } from "../../util/memoria";
import { cell, eq, isnum, SUM, siNumero, str } from "../../util/xl";
import type { Ctx } from "../ctx";
import { FORMULA_BASE, formulasDelPresupuesto, indicesMonomios, monoDeFormula } from "../formulas";
import { gastosGenerales } from "../gastos-generales";
import {
  apu,
  buscarMedidas,
  CAMPOS_COMUNES,
  type HojaApu,
  insumos,
  type Medida,
  medir,
  metrado,
  numerar,
  partidaBase,
  partidas,
  polinomica,
  type Reparto,
  recursos,
  repartir,
  titulosDe,
} from "../presupuesto";
import { ajustePieSubp } from "../reglas-v2/pies";

/**
 * One proposed formula with what was derived for it. `propuesta` comes from the inputs of its own
 * partidas, `indices` is read from that proposal, and `partidas` stays empty when the budget has a
 * single formula.
 */
export interface FormulaPropuesta {
  formula: string;
  propuesta: PropuestaPolinomica;
  indices: IndiceMonomio[];
  /** Códigos de sus partidas. */
  partidas: string[];
  /** Las de su presupuesto, que lleva el índice de los gastos generales y la utilidad. */
  tasas: Pick<Tasas, "gg" | "ut">;
}

/**
 * `varias` is null with a single formula. Otherwise it holds one entry per formula in use, and
 * `principal` is one of those same objects.
 */
interface Formulas {
  principal: FormulaPropuesta;
  varias: FormulaPropuesta[] | null;
}

export interface Presupuesto {
  recursos: readonly CalcRecurso[];
  metrados: readonly CalcMetrado[];
  basePartidas: readonly CalcPartidaBase[];
  partidas: readonly CalcPartida[];
  apu: HojaApu;
  costoDirecto: Celda;
  gastosGenerales: DesagregadoGg | null;
  /** Las tasas con que se estima el presupuesto y las del contrato mientras no haya oferta. */
  tasasEstimado: Tasas;
  tasasContrato: Tasas;
  /** Los insumos y la fórmula recorren todos los análisis y pocas pantallas los leen: se calculan al pedirlos. */
  insumos(): readonly CalcInsumo[];
  formulas(): Formulas;
}

/**
 * Stages run in data order: resources and metrados first, then the base of each partida, the unit
 * analyses that read that base, and the final partidas. The direct cost is summed from those, and
 * the general expenses rate needs that sum. Each stage hands `memoria` a name and the list of
 * inputs it depends on, so a new input read by a stage belongs in its list too.
 */
export function calcularPresupuesto(ctx: Ctx, filas: Filas): Presupuesto {
  const { memoria, conSubp, apuS10 } = ctx;
  const cRecursos = memoria.etapa("recursos", [filas.recursos, filas.iu], () =>
    recursos(
      filas.recursos,
      filas.iu.map(f => f.cod),
    ),
  );
  /** Las partidas para quien solo lee sus campos comunes. */
  const numeradas = memoria.etapa<readonly FilaPartida[]>("partidas.comunes", [filas.partidas], anterior =>
    mismosCampos(anterior, filas.partidas, CAMPOS_COMUNES),
  );
  // Built on `numeradas` and not on `filas.partidas`, so the index hangs only from the version
  // kept for the common fields.
  const porCodigo = memoria.etapa(
    "partidas.codigos",
    [numeradas],
    () => new Grp(numeradas, f => f.cod, CAP.PART),
  );
  const partidaDe = memoria.etapa("metrados.partidas", [numeradas], () =>
    buscarMedidas(numeradas, porCodigo),
  );
  const cMetrados = memoria.porFila("metrados", [partidaDe], filas.metrados, f => metrado(f, partidaDe));
  const numeracion = memoria.etapa("partidas.numeracion", [numeradas, conSubp], () =>
    numerar(numeradas, porCodigo, conSubp),
  );
  const reparto = memoria.etapa("metrados.reparto", [filas.metrados], (anterior: Reparto | undefined) =>
    repartir(filas.metrados, anterior),
  );
  // One measure per partida, in row order. The base stage below reads them by position, so
  // filtering or sorting here would give a partida the quantities of another.
  const medidas = memoria.etapa(
    "partidas.medidas",
    [numeradas, reparto, cMetrados],
    (anteriores: readonly Medida[] | undefined) =>
      conservar(
        anteriores,
        numeradas.map(({ cod }) => medir(cod, reparto, cMetrados)),
      ),
  );
  const base = memoria.porFila(
    "partidas.base",
    [numeracion],
    filas.partidas,
    (f, i) => partidaBase(f, i, numeracion, medidas[i]!),
    medidas,
  );
  const hojaApu = memoria.etapa(
    "apu",
    [filas.apu, filas.partidas, base, filas.recursos, cRecursos, apuS10],
    (anterior: ReturnType<typeof apu> | undefined) =>
      apu(
        {
          filas: filas.apu,
          partidas: filas.partidas,
          base,
          recursos: filas.recursos,
          calcRecursos: cRecursos,
          s10: apuS10,
        },
        anterior,
      ),
  );
  const titulos = memoria.etapa("titulos", [numeradas, conSubp], () => titulosDe(numeradas, base, conSubp));
  const cPartidas = memoria.etapa(
    "partidas",
    [filas.partidas, base, hojaApu],
    (anteriores: CalcPartida[] | undefined) =>
      partidas(filas.partidas, base, titulos, hojaApu.analisisDe, anteriores),
  );
  // The result may not be a number, and `desagregar` checks for that before dividing by it.
  const costoDirecto = cell(() => SUM(cPartidas.map(p => p.parcp)));
  const gg = desagregar(ctx, costoDirecto);
  // Only `gg` is replaced. It takes the rate worked out from the breakdown or, when `desagregar`
  // returns null, the project percentage `pGG`.
  const tasasEstimado: Tasas = { ...ctx.tasas, gg: gg ? gg.tasa : ctx.P.pGG };
  const cInsumos = () =>
    memoria.etapa("insumos", [filas.recursos, filas.apu, hojaApu], () =>
      insumos(filas.recursos, hojaApu.recursos.posiciones, filas.apu, hojaApu.filas()),
    );
  /** Un subpresupuesto con tasas propias las lleva también a la fórmula de sus partidas. */
  const tasasDePartidas = (esSuya: (f: FilaPartida) => boolean): FormulaPropuesta["tasas"] => {
    // Without rates per subpresupuesto, the formulas share the general ones and the amounts of the
    // partidas are not looked at.
    const { gg, ut } = tasasEstimado;
    if (!ctx.pieSubp) return { gg, ut };
    // `cPartidas[i]` is the calculated row of `filas.partidas[i]`, so the index must come from the
    // full list, before dropping the partidas of other formulas.
    const suyas = filas.partidas.flatMap((f, i) =>
      esSuya(f) ? [{ subp: f.subp, monto: cPartidas[i]!.parcp }] : [],
    );
    const cd = SUM(suyas.map(f => (isnum(f.monto) ? f.monto : 0)));
    // Spreads the adjustment of the subpresupuestos over the direct cost of these partidas. With a
    // general rate of 0.10, a cost of 1000 and an adjustment of 20, the rate is 0.10 + 20 / 1000 =
    // 0.12. A cost of zero or a general rate that is not a number leaves the general value as it
    // is, which also avoids dividing by zero.
    const media = (cual: "gg" | "ut", general: Celda) =>
      isnum(general) && cd > 0 ? general + ajustePieSubp(ctx, suyas, cual, general) / cd : general;
    return { gg: media("gg", gg), ut: media("ut", ut) };
  };
  // Building the dependency list already calls `cInsumos()`, so asking for the formulas calculates
  // the inputs as well. `cPartidas` counts as a dependency only with `pieSubp`, because only then
  // do the rates read the partial amounts.
  const formulas = () =>
    memoria.etapa(
      "polinomica",
      [
        filas.iu,
        filas.partidas,
        cInsumos(),
        ctx.input.polinomica,
        ctx.input.polinomicaMono,
        ctx.input.subpresupuestos,
        tasasEstimado.gg,
        tasasEstimado.ut,
        ctx.v2,
        ctx.entradaIu1,
        ctx.pieSubp && cPartidas,
      ],
      () => proponerFormulas(ctx, filas, hojaApu, cInsumos(), tasasDePartidas),
    );
  return {
    recursos: cRecursos,
    metrados: cMetrados,
    basePartidas: base,
    partidas: cPartidas,
    apu: hojaApu,
    costoDirecto,
    gastosGenerales: gg?.desagregado ?? null,
    tasasEstimado,
    tasasContrato: ctx.ggSinTasa ? tasasEstimado : ctx.tasas,
    insumos: cInsumos,
    formulas,
  };
}

/** El desagregado de gastos generales y la tasa que resulta; null cuando la obra usa un porcentaje. */
function desagregar(ctx: Ctx, cd: Celda): { desagregado: DesagregadoGg | null; tasa: Celda } | null {
  if (!ctx.ggDesagregado) return null;
  // A direct cost that is not a number is returned as the rate itself, so the failure reaches
  // whoever uses the rate instead of looking like 0 %.
  if (!isnum(cd)) return { desagregado: null, tasa: cd };
  const { pUT, pIGV, pPlazo } = ctx.P;
  const original = ctx.input.proyecto.plazo_orig;
  // The original term of the project comes first, then the `pPlazo` parameter, and null when
  // neither is a number.
  const plazo = isnum(original) ? original : isnum(pPlazo) ? pPlazo : null;
  const desagregado = gastosGenerales(ctx.input.ggDesagregado, cd, siNumero(pUT), siNumero(pIGV), plazo);
  // The rate is the total over the direct cost: 150 over 1000 gives 0.15. With a cost of zero it
  // is 0, not a division by zero.
  return { desagregado, tasa: cd > 0 ? desagregado.total / cd : 0 };
}

/** Monomio de cada índice en la fórmula del contrato. */
function monoPrincipal(input: ObraInput): (cod: Dato) => Dato {
  // A row with no formula written belongs to the base one, so both spellings are accepted.
  const suyas = input.polinomica.filter(f => ["", FORMULA_BASE].includes(soloTexto(f.formula)));
  const porIu = new Grp(suyas, f => f.iu as Dato, 0);
  return cod => (porIu.iguales(cod)[0]?.mono ?? null) as Dato;
}

/**
 * With one formula, the inputs already calculated for the whole budget are used. With several, the
 * inputs are totalled again for each formula from the analysis lines of its partidas.
 */
function proponerFormulas(
  ctx: Ctx,
  filas: Filas,
  hojaApu: HojaApu,
  todos: readonly CalcInsumo[],
  tasasDe: (esSuya: (f: FilaPartida) => boolean) => FormulaPropuesta["tasas"],
): Formulas {
  const { input } = ctx;
  const { multi, lista, deCod } = formulasDelPresupuesto(ctx, filas.partidas);
  const proponer = (
    formula: string,
    monoDe: (cod: Dato) => Dato,
    suyos: readonly CalcInsumo[],
    esSuya: (f: FilaPartida) => boolean = () => true,
  ): FormulaPropuesta => {
    const tasas = tasasDe(esSuya);
    const propuesta = polinomica(filas.iu, monoDe, suyos, tasas);
    return { formula, propuesta, indices: indicesMonomios(ctx, propuesta, formula), partidas: [], tasas };
  };
  if (!multi) return { principal: proponer(FORMULA_BASE, monoPrincipal(input), todos), varias: null };

  const formulaDe = (cod: Dato) => deCod.get(clave(cod));
  const varias = lista.map(formula => {
    // Positions are kept instead of lines because `hojaApu.filas()` runs parallel to `filas.apu`:
    // the same indices must pick from both lists. A line whose partida has no formula in `deCod`
    // enters none.
    const indices = filas.apu.flatMap((l, i) => (formulaDe(l.par) === formula ? [i] : []));
    const suyos = insumos(
      filas.recursos,
      hojaApu.recursos.posiciones,
      indices.map(i => filas.apu[i]!),
      indices.map(i => hojaApu.filas()[i]!),
    );
    const esSuya = (p: FilaPartida) => eq(p.tipo, "Partida") && formulaDe(p.cod) === formula;
    return {
      ...proponer(formula, monoDeFormula(input, formula), suyos, esSuya),
      partidas: filas.partidas.filter(esSuya).map(p => str(p.cod)),
    };
  });
  // F1 is the principal if some partida uses it. If not, it is the first in the list, which comes
  // sorted by number: with F2 and F10, it is F2. The list has at least one formula, so `varias[0]`
  // exists.
  return { principal: varias.find(f => f.formula === FORMULA_BASE) ?? varias[0]!, varias };
}
