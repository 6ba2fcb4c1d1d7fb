// El coeficiente K de una fórmula: por período, por adelanto y por mes.
import { NP_MAX } from "@marevia/shared/base/periodos";
import { normText } from "../entrada";
import type { Celda, Dato, FilaMonomio, ResultadoReajuste, TerminosMonomio } from "../tipos";
import { COUNT, cell, eq, esPositivo, gt, iferror, isErr, isnum, NAE, num2, ROUND, SUM } from "../util/xl";
import type { Ctx } from "./ctx";
import { indiceEnBaseDelPeriodo, ioParaAdelanto } from "./enlace-iu";
import { conFactoresInei } from "./factores-inei";
import { estadoDeFormula, type IndicesDelMes, leerFormula, MONOMIOS, revisarMonomios } from "./monomios";

export { conFactoresInei, mesDeTexto } from "./factores-inei";
export { formulasDeSubpContrato } from "./monomios";

/** Lleva un índice base a la base en que está el índice corriente, con su enlace. */
type Convertir = (io: Dato, enlace: Dato) => Celda;

/**
 * coef × Ir ÷ Io, o coef × Σ w·Ir ÷ Σ w·Io en un monomio ponderado; null si falta algún índice. La base se
 * convierte antes de mirar si hay índice: sin enlace no hay término aunque el mes aún no se haya publicado.
 */
function termino(r: FilaMonomio, indices: readonly Dato[], convertir: Convertir): number | null {
  const ios = r.pond?.io ?? [r.io];
  const enlaces = r.pond?.dic ?? [r.iu_dic25];
  const pesos = r.pond?.w ?? [1];
  const bases = ios.map((io, i) => convertir(io, enlaces[i] ?? null));
  if (![indices, ios, pesos].every(lista => lista.every(esPositivo))) return null;
  const ponderar = (valores: readonly Celda[]) => SUM(valores.map((v, i) => num2(v) * num2(pesos[i])));
  return ROUND((num2(r.coef) * ponderar(indices)) / ponderar(bases), 3);
}

const indicesDe = (r: FilaMonomio, n: number): readonly Dato[] =>
  r.pond?.idx[n - 1] ?? [r.idx[n - 1] ?? null];

/** El período no se valoriza: la hoja lo deja en blanco. */
const fueraDelHorizonte =
  (ctx: Ctx) =>
  (n: number): boolean =>
    ctx.atraso ? !ctx.enHorizonte(n) : gt(n, ctx.pNP);

function terminosDe(ctx: Ctx, r: FilaMonomio, fuera: (n: number) => boolean): TerminosMonomio {
  // Un monomio sin coeficiente vale 0, igual que uno que no existe.
  const nulo = eq(r.coef, 0);
  const enPeriodo = (n: number): Celda => {
    if (fuera(n)) return "";
    if (nulo) return 0;
    return cell<Celda>(() => {
      const t = termino(r, indicesDe(r, n), (io, f) => indiceEnBaseDelPeriodo(ctx, io, f, n));
      return t ?? (gt(n, ctx.Corte) ? "" : NAE);
    });
  };
  const enAdelanto = (campo: "iad" | "iam" | "iaav", fecha: Celda): Celda =>
    nulo
      ? 0
      : cell<Celda>(
          () =>
            termino(r, r.pond?.[campo] ?? [r[campo]], (io, f) => ioParaAdelanto(ctx, io, f, fecha)) ?? NAE,
        );
  return {
    elem: r.elem,
    iad: enAdelanto("iad", ctx.P.pFAdDir),
    iam: enAdelanto("iam", ctx.P.pFAdMat),
    ...(ctx.v2 ? { iaav: enAdelanto("iaav", ctx.P.pFAdAv) } : {}),
    p: ctx.periodos.map(enPeriodo),
  };
}

/** K exige los ocho términos. */
function sumarTerminos(estado: string, terminos: readonly Celda[]): Celda {
  if (estado !== "OK") return NAE;
  if (COUNT(terminos) < MONOMIOS) return terminos.some(isErr) ? NAE : "Pendiente";
  return ROUND(SUM(terminos), 3);
}

/** K de cada mes tomado solo de los índices: también fuera del plazo y después del corte. */
function kPorMes(
  ctx: Ctx,
  estado: string,
  rows: readonly FilaMonomio[],
  indices: IndicesDelMes,
): (number | null)[] {
  const activos = rows.filter(r => !eq(r.coef, 0));
  return Array.from({ length: NP_MAX }, (_, i) => {
    if (estado !== "OK") return null;
    const n = i + 1;
    return iferror(() => {
      const terminos = activos.map(r =>
        termino(r, indices(r.num, n).slice(0, r.pond?.ius.length ?? 1), (io, f) =>
          indiceEnBaseDelPeriodo(ctx, io, f, n),
        ),
      );
      return terminos.every(isnum) ? ROUND(SUM(terminos), 3) : null;
    }, null);
  });
}

/** Reajuste con la fórmula del contrato o, con nombre, con la de un subpresupuesto o un adicional. */
export function reajuste(ctx: Ctx, formula: string | null = null): ResultadoReajuste {
  const { rows, indices } = leerFormula(ctx, formula);
  const est = revisarMonomios(ctx, rows);
  const estado = estadoDeFormula(rows, est);
  const fuera = fueraDelHorizonte(ctx);
  const terms = rows.map(r => terminosDe(ctx, r, fuera));
  const k = (columna: (t: TerminosMonomio) => Celda | undefined): Celda =>
    sumarTerminos(
      estado,
      terms.map(t => columna(t) ?? null),
    );
  const tipos = new Map<unknown, Dato>();
  for (const f of ctx.input.reajusteTipos) if (!tipos.has(f.per)) tipos.set(f.per, normText(f.tipo));

  const rj: ResultadoReajuste = {
    rows,
    est,
    sumaCoef: SUM(rows.map(r => r.coef)),
    estado,
    terms,
    kIad: k(t => t.iad),
    kIam: k(t => t.iam),
    kIaav: ctx.v2 ? k(t => t.iaav) : null,
    kP: ctx.periodos.map(n => (fuera(n) ? "" : k(t => t.p[n - 1]))),
    tipos: ctx.periodos.map(n => tipos.get(n) ?? null),
    kMes: kPorMes(ctx, estado, rows, indices),
  };
  return ctx.inei && formula === null ? conFactoresInei(ctx, rj) : rj;
}
