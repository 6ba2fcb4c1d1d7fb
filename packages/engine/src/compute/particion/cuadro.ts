// El cuadro de una valorización por documento, que cuadra con la fila del calendario.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { r2 } from "@marevia/shared/base/round";
import type { Celda, FilaCal, LineaParte, ParteValorizada } from "../../tipos";
import { exigir } from "../../util/xl";
import type { LineaPeriodo } from "./segmentos";

const REPARTIDOS = ["gg", "ut", "reaj"] as const;

export interface ReajusteDelCuadro {
  aplica: boolean;
  /** Se reajusta el costo directo y no la valorización. */
  baseCd: boolean;
  /** K del período con la fórmula de un tramo. */
  coeficiente(formula: string): Celda;
}

function titulo({ tipo, doc }: LineaPeriodo): string {
  if (tipo === "OP") return "Obra principal";
  return tipo === "MM" ? "Mayores metrados" : `Adicional ${doc === "" ? "(sin documento)" : doc}`;
}

/** La última línea publicada de cada una del período, que se reutiliza mientras diga lo mismo. */
const publicadas = new WeakMap<LineaPeriodo, LineaParte>();

function publicar(l: LineaPeriodo, reaj: number): LineaParte {
  const previa = publicadas.get(l);
  if (previa?.reaj === reaj) return previa;
  const { cod, desc, subp, cant, cd, acum, tg, tu, formula } = l;
  const linea = { cod, desc, subp, cant, monto: cd, acum, gg: r2(cd * tg), ut: r2(cd * tu), reaj, formula };
  publicadas.set(l, linea);
  return linea;
}

function parteDe(lineas: readonly LineaPeriodo[], reajuste: ReajusteDelCuadro): ParteValorizada {
  const primera = lineas[0]!;
  const alzas = new Map<string, number>();
  /** Cuánto sube K con una fórmula. */
  const alza = (formula: string): number => {
    let x = alzas.get(formula);
    if (x === undefined) alzas.set(formula, (x = exigir(reajuste.coeficiente(formula)) - 1));
    return x;
  };
  const total = { cd: 0, gg: 0, ut: 0 };
  const bases = new Map<string, number>();
  const detalle = lineas.map(l => {
    if (l.cd === 0) return publicar(l, 0);
    total.cd += l.cd;
    total.gg += l.cd * l.tg;
    total.ut += l.cd * l.tu;
    if (!reajuste.aplica) return publicar(l, 0);
    const base = l.cd * (reajuste.baseCd ? 1 : 1 + l.tg + l.tu);
    bases.set(l.formula, (bases.get(l.formula) ?? 0) + base);
    return publicar(l, r2(base * alza(l.formula)));
  });
  let reaj = 0;
  for (const [formula, base] of bases) reaj += base === 0 ? 0 : r2(base * alza(formula));
  return {
    tipo: primera.tipo,
    clave: primera.clave,
    titulo: titulo(primera),
    cd: r2(total.cd),
    gg: r2(total.gg),
    ut: r2(total.ut),
    v: 0,
    reaj: r2(reaj),
    lineas: detalle,
  };
}

/** La línea de mayor monto lleva lo que falta para sumar los montos de su parte. */
function cuadrarLineas({ lineas, ...parte }: ParteValorizada): LineaParte[] {
  let mayor = 0;
  lineas.forEach((l, i) => {
    if (Math.abs(l.monto) > Math.abs(lineas[mayor]!.monto)) mayor = i;
  });
  const cuadrada = { ...lineas[mayor]! };
  for (const c of REPARTIDOS) {
    cuadrada[c] = r2(cuadrada[c] + parte[c] - lineas.reduce((s, l) => s + l[c], 0));
  }
  return lineas.with(mayor, cuadrada);
}

/** La obra principal absorbe la diferencia con el calendario; las demás partes quedan como salen. */
export function cuadroPartes(
  lineas: readonly LineaPeriodo[],
  fila: FilaCal,
  reajuste: ReajusteDelCuadro,
): ParteValorizada[] {
  const porClave = agruparPor(lineas, l => l.clave);
  const partes = [...porClave.values()].map(suyas => parteDe(suyas, reajuste));
  const calendario = {
    cd: exigir(fila.cde),
    gg: exigir(fila.gg),
    ut: exigir(fila.ut),
    reaj: exigir(fila.reaj),
  };
  const principal = partes.find(p => p.tipo === "OP");
  if (principal) {
    for (const m of ["cd", ...REPARTIDOS] as const) {
      principal[m] = r2(principal[m] + calendario[m] - partes.reduce((s, p) => s + p[m], 0));
    }
  }
  for (const parte of partes) {
    parte.v = r2(parte.cd + parte.gg + parte.ut);
    parte.lineas = cuadrarLineas(parte);
  }
  return partes;
}
