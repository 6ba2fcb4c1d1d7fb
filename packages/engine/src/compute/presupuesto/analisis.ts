// El análisis de una partida: aporte, precio y parcial de cada una de sus líneas.
import type { CalcApu, Celda, FilaApu, FilaPartida, FilaRecurso } from "../../tipos";
import { claveDe } from "../../util/agg";
import { blank, cell, countaRow, empty, eq, esPositivo, NAE, ROUND, SUM } from "../../util/xl";
import { esJornada, isNonNeg } from "./comun";
import { FALTA_PRECIO, SIN_PRECIO, UND_MO } from "./recursos";

const CAMPOS = ["par", "rec", "met", "cant", "cuad", "pct", "desp"] as const;

/** Lo que una línea lee de su recurso. El mismo objeto mientras nada de eso cambie. */
export interface RefRecurso {
  fila: FilaRecurso;
  est: Celda;
}

type Redondeo = (x: number, decimales: number) => number;

export interface RefPartida {
  fila: FilaPartida;
  jore: Celda;
  met: Celda;
}

/** Las líneas de una misma partida, ya con su recurso cada una. */
export function analizar(
  lineas: readonly FilaApu[],
  partida: RefPartida | undefined,
  recursos: readonly (RefRecurso | undefined)[],
  s10: boolean,
): CalcApu[] {
  const redondear: Redondeo = (x, decimales) => (s10 ? ROUND(x, decimales) : x);
  const sinPartida = blank(lineas[0]!.par);
  const metpar = partida ? partida.met : sinPartida ? "" : NAE;

  const calc = lineas.map((l, i): CalcApu => {
    const r = recursos[i];
    const est = observar(l, partida, recursos, i);
    // Sin precio, la cantidad del recurso ya se conoce.
    const conAporte = est === "OK" || est.startsWith(FALTA_PRECIO);
    const aporte = est === "" ? "" : conAporte ? aporteDe(l, partida!, r!, redondear) : NAE;
    const prec0 = precioBase(l, r);
    const vacio = blank(l.rec) ? "" : NAE;
    return {
      desc: r ? r.fila.desc : vacio,
      tipo: r ? r.fila.tipo : vacio,
      und: r ? r.fila.und : vacio,
      prec0,
      est,
      aporte,
      pmo: manoDeObra(l, r, aporte, prec0, redondear),
      precio: aporte === "" || aporte === NAE ? aporte : prec0,
      parcial: "",
      metpar,
      cantot: "",
      costot: "",
      orden: "",
    };
  });

  // Las herramientas se pagan con un porcentaje de toda la mano de obra de la partida.
  const mano = cell(() => SUM(calc.map(c => c.pmo)));
  const tipos: Celda[] = [];
  const ordenes: number[] = [];
  for (let i = 0; i < lineas.length; i++) {
    const c = calc[i]!;
    const esPct = eq(lineas[i]!.met, "% MO");
    if (esPct && typeof c.aporte === "number") c.precio = mano;
    const producto = por(c.aporte, c.precio);
    c.parcial = typeof producto === "number" ? redondear(producto, 2) : producto;
    c.cantot = c.aporte !== NAE && esPct ? "" : por(c.aporte, metpar);
    c.costot = por(c.parcial, metpar);
    if (sinPartida || blank(lineas[i]!.rec)) continue;
    if (c.tipo === NAE) c.orden = NAE;
    else {
      const tipo = claveDe(c.tipo);
      let k = tipos.indexOf(tipo);
      if (k < 0) k = tipos.push(tipo) - 1;
      c.orden = ordenes[k] = (ordenes[k] ?? 0) + 1;
    }
  }
  return calc;
}

/** El producto de dos celdas: vacío si la primera lo está, y error si alguna no es un número. */
const por = (a: Celda, b: Celda): Celda =>
  a === "" ? "" : typeof a === "number" && typeof b === "number" ? a * b : NAE;

function precioBase(l: FilaApu, r: RefRecurso | undefined): Celda {
  if (blank(l.rec)) return "";
  if (r?.est !== "OK") return NAE;
  return eq(r.fila.und, UND_MO) ? 0 : r.fila.precio;
}

function rendimiento(partida: RefPartida, r: RefRecurso): Celda {
  const { rend, rend_eq } = partida.fila;
  return eq(r.fila.und, "hm") && !blank(rend_eq) ? rend_eq : rend;
}

/** Lo que falta a una línea bien escrita es de su recurso. */
const deSuRecurso = ({ est, fila }: RefRecurso): string =>
  est === SIN_PRECIO ? `${FALTA_PRECIO}: ${fila.desc || fila.cod}` : "OK";

function observar(
  l: FilaApu,
  partida: RefPartida | undefined,
  recursos: readonly (RefRecurso | undefined)[],
  i: number,
): string {
  const r = recursos[i];
  if (countaRow(l, CAMPOS) === 0) return "";
  if (!partida) return "Revisar: partida";
  if (!eq(partida.fila.tipo, "Partida")) return "Revisar: el código no es una partida";
  if (!r) return "Revisar: recurso";
  if (r.est !== "OK" && r.est !== SIN_PRECIO) return "Revisar: recurso con observaciones";
  if (recursos.indexOf(r) !== recursos.lastIndexOf(r)) return "Revisar: recurso repetido en la partida";
  const { und } = r.fila;
  const { cant, cuad, pct, desp } = l;
  if (eq(l.met, "Cantidad")) {
    const despOk = empty(desp) || (isNonNeg(desp) && desp < 1);
    const ok = isNonNeg(cant) && empty(cuad) && empty(pct) && !eq(und, UND_MO) && despOk;
    return ok ? deSuRecurso(r) : "Revisar: cantidad o desperdicio";
  }
  if (eq(l.met, "Cuadrilla")) {
    const ok =
      esPositivo(cuad) &&
      empty(cant) &&
      empty(pct) &&
      empty(desp) &&
      (eq(und, "hh") || eq(und, "hm")) &&
      esPositivo(rendimiento(partida, r)) &&
      esJornada(partida.jore);
    return ok ? deSuRecurso(r) : "Revisar: cuadrilla, unidad hh/hm o rendimiento de la partida";
  }
  if (eq(l.met, "% MO")) {
    const ok = esPositivo(pct) && pct <= 1 && empty(cant) && empty(cuad) && empty(desp) && eq(und, UND_MO);
    return ok ? "OK" : "Revisar: porcentaje o recurso con unidad %MO";
  }
  return "Revisar: método";
}

/** Aporte de una línea ya revisada, por unidad de la partida. */
function aporteDe(l: FilaApu, partida: RefPartida, r: RefRecurso, redondear: Redondeo): number {
  if (eq(l.met, "Cantidad")) return redondear(Number(l.cant) * (1 + Number(l.desp ?? 0)), 4);
  if (eq(l.met, "% MO")) return Number(l.pct);
  return redondear((Number(l.cuad) * Number(partida.jore)) / Number(rendimiento(partida, r)), 4);
}

/** El parcial de mano de obra de una línea: la base de las líneas "% MO" de su partida. */
function manoDeObra(
  l: FilaApu,
  r: RefRecurso | undefined,
  aporte: Celda,
  prec0: Celda,
  redondear: Redondeo,
): Celda {
  if (blank(l.par) || eq(l.met, "% MO")) return 0;
  if (!r) return blank(l.rec) ? 0 : NAE;
  if (!eq(r.fila.tipo, "Mano de obra")) return 0;
  const parcial = por(aporte, prec0);
  return typeof parcial === "number" ? redondear(parcial, 2) : parcial;
}
