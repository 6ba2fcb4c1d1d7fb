// El presupuesto publicado: sus columnas, sus capítulos y la fórmula propuesta.
import type {
  CalcContrato,
  CalcPartida,
  CapituloPresupuesto,
  Celda,
  Columna,
  ColumnaPresupuesto,
  FilaContrato,
  FilaIu,
  FilaPartida,
  HojaPolinomica,
  IndicePropuesto,
} from "../../tipos";
import {
  blank,
  cell,
  empty,
  num2,
  oNum,
  oTxt,
  ROUND,
  type Salida,
  SUM,
  str,
  type Valor,
} from "../../util/xl";
import type { Ctx } from "../ctx";
import type { FormulaPropuesta } from "../etapas/presupuesto";
import { claveSubp, Suma } from "../presupuesto";
import { modeloActual } from "../reglas-regimen";

export const columna = (c: ColumnaPresupuesto): Columna<Salida> => ({
  cd: oNum(c.cd),
  gg: oNum(c.gg),
  ut: oNum(c.ut),
  sub: oNum(c.sub),
  igv: oNum(c.igv),
  tot: oNum(c.tot),
});

export function diferencia(ctx: Ctx, a: ColumnaPresupuesto, b: ColumnaPresupuesto): ColumnaPresupuesto {
  const menos = (x: Celda, y: Celda) =>
    cell(() => {
      const d = num2(x) - num2(y);
      return ctx.v2 ? ROUND(d, 2) : d;
    });
  return {
    cd: menos(a.cd, b.cd),
    gg: menos(a.gg, b.gg),
    ut: menos(a.ut, b.ut),
    sub: menos(a.sub, b.sub),
    igv: menos(a.igv, b.igv),
    tot: menos(a.tot, b.tot),
  };
}

/** Un capítulo con lo estimado, lo contratado y lo vigente. */
export interface Capitulo {
  item: Celda;
  desc: Celda;
  subp: Celda;
  est: Celda;
  ori: Celda;
  vig: Celda;
  dif: Celda;
}

export interface Capitulos {
  filas: Capitulo[];
  conSubp: boolean;
}

/** Capítulos que muestra una obra de la edición anterior. */
const CAPITULOS_DEL_LIBRO = 30;

/** El contrato sumado por capítulo, y por subpresupuesto cuando los hay. */
function contratoPorCapitulo(
  contrato: readonly FilaContrato[],
  calc: readonly CalcContrato[],
  clave: (cap: Valor, subp: Valor) => string,
): Map<string, { ori: Suma; vig: Suma }> {
  const sumas = new Map<string, { ori: Suma; vig: Suma }>();
  contrato.forEach(({ subp }, i) => {
    const { cap, mbase, mvig } = calc[i]!;
    if (empty(cap)) return;
    const k = clave(cap, subp);
    let suma = sumas.get(k);
    if (!suma) sumas.set(k, (suma = { ori: new Suma(), vig: new Suma() }));
    suma.ori.add(mbase);
    suma.vig.add(mvig);
  });
  return sumas;
}

export function capitulos(
  ctx: Ctx,
  partidas: readonly FilaPartida[],
  calcPartidas: readonly CalcPartida[],
  contrato: readonly FilaContrato[],
  calcContrato: readonly CalcContrato[],
): Capitulos {
  const { conSubp, contratado } = ctx.memoria.etapa(
    "capitulos",
    [contrato, calcContrato, ctx.conSubp],
    () => {
      const conSubp = ctx.conSubp || contrato.some(f => !blank(f.subp));
      const clave = (cap: Valor, subp: Valor) =>
        `${str(cap).toLowerCase()}|${conSubp ? claveSubp(subp) : ""}`;
      const sumas = contratoPorCapitulo(contrato, calcContrato, clave);
      return { conSubp, contratado: (cap: Valor, subp: Valor) => sumas.get(clave(cap, subp)) };
    },
  );
  const limite = ctx.conSubp || modeloActual(ctx) ? Number.POSITIVE_INFINITY : CAPITULOS_DEL_LIBRO;
  const filas: Capitulo[] = [];
  for (let i = 0; i < partidas.length; i++) {
    const { base, parc } = calcPartidas[i]!;
    const { ordcap } = base;
    if (typeof ordcap !== "number" || ordcap > limite) continue;
    const { item, desc, subp } = partidas[i]!;
    const suma = contratado(item, subp);
    const vig = suma?.vig.value ?? 0;
    const dif = cell(() => num2(vig) - num2(parc));
    filas.push({ item, desc, subp, est: parc, ori: suma?.ori.value ?? 0, vig, dif });
  }
  return { filas, conSubp };
}

export const capitulosPublicos = ({ filas, conSubp }: Capitulos): CapituloPresupuesto[] =>
  filas.map(c => ({
    item: oTxt(c.item),
    desc: oTxt(c.desc),
    est: oNum(c.est),
    ori: oNum(c.ori),
    vig: oNum(c.vig),
    dif: oNum(c.dif),
    ...(conSubp ? { subp: oTxt(c.subp) } : {}),
  }));

/** El costo directo de cada columna que ningún capítulo recoge. */
export function sinCapitulo(
  { filas }: Capitulos,
  cd: { est: Celda; ori: Celda; vig: Celda; dif: Celda },
): { est: Salida; ori: Salida; vig: Salida; dif: Salida } {
  const resto = (total: Celda, de: (c: Capitulo) => Celda) =>
    oNum(cell(() => ROUND(num2(total) - SUM(filas.map(de)), 2)));
  return {
    est: resto(cd.est, c => c.est),
    ori: resto(cd.ori, c => c.ori),
    vig: resto(cd.vig, c => c.vig),
    dif: resto(cd.dif, c => c.dif),
  };
}

export function hojaPolinomica(
  indices: readonly FilaIu[],
  { propuesta, indices: ius }: FormulaPropuesta,
): HojaPolinomica {
  const { filas, sinIu, mono, suma, sinMonomio, estado } = propuesta;
  return {
    filas: filas.map(
      (f, i): IndicePropuesto => ({
        id: indices[i]!.id,
        iu: oTxt(f.iu),
        desc: oTxt(f.desc),
        costo: oNum(f.costo),
        inc: oNum(f.inc),
        mono: f.mono === null ? null : oNum(f.mono),
        rank: oNum(f.rank),
        clave: oTxt(f.clave),
      }),
    ),
    sinIu: {
      costo: oNum(sinIu.costo),
      inc: oNum(sinIu.inc),
      rank: oNum(sinIu.rank),
      clave: oTxt(sinIu.clave),
    },
    monomios: mono.map((m, i) => ({
      num: m.num,
      iu: oTxt(m.iu),
      desc: oTxt(m.desc),
      inc: oNum(m.inc),
      coefRed: oNum(m.coefRed),
      coef: oNum(m.coef),
      estado: oTxt(m.estado),
      indice: ius[i]!,
    })),
    suma: oNum(suma),
    sinMonomio: oNum(sinMonomio),
    estado: oTxt(estado),
  };
}
