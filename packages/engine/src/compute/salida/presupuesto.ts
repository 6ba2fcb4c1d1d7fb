// El presupuesto publicado: sus columnas, sus capítulos y la fórmula propuesta.
import type {
  CalcContrato,
  CalcPartida,
  Capitulo,
  CapituloPresupuesto,
  Celdas,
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
import { convertir } from "./filas";

export function diferencia(ctx: Ctx, a: ColumnaPresupuesto, b: ColumnaPresupuesto): ColumnaPresupuesto {
  const menos = (monto: keyof ColumnaPresupuesto) =>
    cell(() => {
      const d = num2(a[monto]) - num2(b[monto]);
      return ctx.v2 ? ROUND(d, 2) : d;
    });
  return {
    cd: menos("cd"),
    gg: menos("gg"),
    ut: menos("ut"),
    sub: menos("sub"),
    igv: menos("igv"),
    tot: menos("tot"),
  };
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
  filas.map(({ item, desc, subp, ...montos }) => ({
    item: oTxt(item),
    desc: oTxt(desc),
    ...convertir(montos, oNum),
    ...(conSubp && { subp: oTxt(subp) }),
  }));

type Monto = "est" | "ori" | "vig" | "dif";

/** El costo directo de cada columna que ningún capítulo recoge. */
export function sinCapitulo({ filas }: Capitulos, cd: Celdas<Monto>): { [M in Monto]: Salida } {
  const resto = (monto: Monto) => oNum(cell(() => ROUND(num2(cd[monto]) - SUM(filas.map(c => c[monto])), 2)));
  return { est: resto("est"), ori: resto("ori"), vig: resto("vig"), dif: resto("dif") };
}

export function hojaPolinomica(
  indices: readonly FilaIu[],
  { propuesta, indices: ius, tasas }: FormulaPropuesta,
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
    tasas: { gg: oNum(tasas.gg), ut: oNum(tasas.ut) },
  };
}
