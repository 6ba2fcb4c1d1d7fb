// El análisis de una partida: aporte, precio y parcial de cada una de sus líneas.
import type { CalcApu, Celda, FilaApu, FilaPartida, FilaRecurso } from "../../tipos";
import { blank, countaRow, empty, eq, NAE, ROUND, SUM, str } from "../../util/xl";
import { esJornada, esPositivo, isNonNeg } from "./comun";
import { UND_MO } from "./recursos";

const CAMPOS = ["par", "rec", "met", "cant", "cuad", "pct", "desp"] as const;

/** Lo que una línea lee de su recurso. El mismo objeto mientras nada de eso cambie. */
export interface RefRecurso {
  pos: number;
  fila: FilaRecurso;
  est: Celda;
}

export interface RefPartida {
  pos: number;
  fila: FilaPartida;
  jore: Celda;
  met: Celda;
}

/** Lo de una línea que no depende de las demás de su partida. */
interface Aporte {
  est: string;
  aporte: Celda;
  prec0: Celda;
  pmo: Celda;
}

/** Las líneas de una misma partida, ya con su recurso cada una. */
export function analizar(
  lineas: readonly FilaApu[],
  partida: RefPartida | undefined,
  recursos: readonly (RefRecurso | undefined)[],
  s10: boolean,
): CalcApu[] {
  const redondear = (x: number, decimales: number) => (s10 ? ROUND(x, decimales) : x);

  const aportes = lineas.map((l, i): Aporte => {
    const r = recursos[i];
    const repetido = recursos.indexOf(r) !== recursos.lastIndexOf(r);
    const est = observar(l, partida, r, repetido);
    const aporte = est === "" ? "" : est === "OK" ? aporteDe(l, partida!, r!, redondear) : NAE;
    const prec0 = precioBase(l, r);
    return { est, aporte, prec0, pmo: manoDeObra(l, r, aporte, prec0, redondear) };
  });
  const pmos = aportes.map(a => a.pmo);
  const manoDeObraTotal = pmos.includes(NAE) ? NAE : SUM(pmos);

  const ordenes = new Map<Celda, number>();
  const metpar = partida ? partida.met : blank(lineas[0]!.par) ? "" : NAE;
  return lineas.map((l, i): CalcApu => {
    const r = recursos[i];
    const { est, aporte, prec0, pmo } = aportes[i]!;
    const sinRecurso = blank(l.rec);
    const esPct = eq(l.met, "% MO");
    const precio = aporte === "" ? "" : aporte === NAE ? NAE : esPct ? manoDeObraTotal : prec0;
    const producto = por(aporte, precio);
    const parcial = typeof producto === "number" ? redondear(producto, 2) : producto;

    const tipo = sinRecurso ? "" : r ? r.fila.tipo : NAE;
    let orden: Celda = "";
    if (!blank(l.par) && !sinRecurso) {
      const claveTipo = typeof tipo === "string" ? tipo.toLowerCase() : tipo;
      orden = tipo === NAE ? NAE : (ordenes.get(claveTipo) ?? 0) + 1;
      if (typeof orden === "number") ordenes.set(claveTipo, orden);
    }
    return {
      frec: sinRecurso ? "" : r ? r.pos : NAE,
      fpar: blank(l.par) ? "" : partida ? partida.pos : NAE,
      desc: sinRecurso ? "" : r ? r.fila.desc : NAE,
      tipo,
      und: sinRecurso ? "" : r ? r.fila.und : NAE,
      prec0,
      est,
      aporte,
      pmo,
      precio,
      parcial,
      metpar,
      cantot: aporte !== NAE && esPct ? "" : por(aporte, metpar),
      costot: por(parcial, metpar),
      orden,
      clave: typeof orden === "number" ? `${str(l.par)}|${str(tipo)}|${orden}` : orden,
    };
  });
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

function observar(
  l: FilaApu,
  partida: RefPartida | undefined,
  r: RefRecurso | undefined,
  repetido: boolean,
): string {
  if (countaRow(l, CAMPOS) === 0) return "";
  if (!partida) return "Revisar: partida";
  if (!eq(partida.fila.tipo, "Partida")) return "Revisar: el código no es una partida";
  if (!r) return "Revisar: recurso";
  if (r.est !== "OK") return "Revisar: recurso con observaciones";
  if (repetido) return "Revisar: recurso repetido en la partida";
  const { und } = r.fila;
  const { cant, cuad, pct, desp } = l;
  if (eq(l.met, "Cantidad")) {
    const despOk = empty(desp) || (isNonNeg(desp) && desp < 1);
    const ok = isNonNeg(cant) && empty(cuad) && empty(pct) && !eq(und, UND_MO) && despOk;
    return ok ? "OK" : "Revisar: cantidad o desperdicio";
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
    return ok ? "OK" : "Revisar: cuadrilla, unidad hh/hm o rendimiento de la partida";
  }
  if (eq(l.met, "% MO")) {
    const ok = esPositivo(pct) && pct <= 1 && empty(cant) && empty(cuad) && empty(desp) && eq(und, UND_MO);
    return ok ? "OK" : "Revisar: porcentaje o recurso con unidad %MO";
  }
  return "Revisar: método";
}

/** Aporte de una línea ya revisada, por unidad de la partida. */
function aporteDe(
  l: FilaApu,
  partida: RefPartida,
  r: RefRecurso,
  redondear: (x: number, decimales: number) => number,
): number {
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
  redondear: (x: number, decimales: number) => number,
): Celda {
  if (blank(l.par) || eq(l.met, "% MO")) return 0;
  if (!r) return blank(l.rec) ? 0 : NAE;
  if (!eq(r.fila.tipo, "Mano de obra")) return 0;
  const parcial = por(aporte, prec0);
  return typeof parcial === "number" ? redondear(parcial, 2) : parcial;
}
