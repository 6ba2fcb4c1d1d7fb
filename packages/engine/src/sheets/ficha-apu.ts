// La ficha imprimible del análisis de precios unitarios de una partida.
import { compute, internalsOf } from "../compute";
import type { LineaApu } from "../compute/presupuesto/apu";
import { apu } from "../compute/salida/filas";
import type { ApuCalculado, Celda, EntradaParcial, ResultadoMotor, Salida } from "../tipos";
import { cell, eq, isnum, NA, oNum, oTxt, ROUND, SUM } from "../util/xl";

/**
 * The order is that of the printed blocks; tipo is compared with the type of each line and titulo
 * is what gets printed. A line whose type is none of these four enters no block and no subtotal,
 * so its cost would show up as a difference in controlar.
 */
export const BLOQUES = [
  { tipo: "Mano de obra", titulo: "MANO DE OBRA" },
  { tipo: "Material", titulo: "MATERIALES" },
  { tipo: "Equipo", titulo: "EQUIPOS Y HERRAMIENTAS" },
  { tipo: "Subcontrato", titulo: "SUBCONTRATOS" },
] as const;

export interface LineaFicha {
  rec: string;
  desc: string;
  und: string;
  cuad: Salida;
  aporte: Salida;
  precio: Salida;
  parcial: Salida;
}

export interface BloqueFicha {
  tipo: string;
  titulo: string;
  lineas: LineaFicha[];
  subtotal: Salida;
}

/**
 * The shape is the same whether or not the code is found: an unknown one gives empty texts, null
 * figures and the four blocks without lines.
 */
export interface DatosFichaApu {
  cod: string;
  item: string;
  desc: string;
  und: string;
  rend: Salida;
  jore: Salida;
  met: Salida;
  /** Unidad del precio unitario. */
  undPor: string;
  cu: Salida;
  bloques: BloqueFicha[];
  total: Salida;
  control: string;
}

/**
 * A "% MO" contribution is stored as a fraction and shown as a percentage: 0.05 comes out as 5.
 * Other methods keep their figure, and an aporte that is not a number is passed on without
 * multiplying.
 */
const publicarLinea = ({ fila, calc }: LineaApu): LineaFicha => ({
  rec: oTxt(fila.rec),
  desc: oTxt(calc.desc),
  und: oTxt(calc.und),
  cuad: fila.cuad === null ? null : oNum(fila.cuad),
  aporte: oNum(eq(fila.met, "% MO") && isnum(calc.aporte) ? calc.aporte * 100 : calc.aporte),
  precio: oNum(calc.precio),
  parcial: oNum(calc.parcial),
});

/**
 * Compares the unit price with the sum of the blocks, for instance 81 against 20 + 60 + 1. The sum
 * is rounded to cents, so the 0.005 margin absorbs floating-point noise while a difference of one
 * cent is reported. A price that is not a number is answered first, before any sum is tried.
 */
function controlar(pu: Celda, subtotales: readonly Celda[]): string {
  if (!isnum(pu)) return "Revisar: la partida tiene observaciones en APU";
  const suma = cell(() => ROUND(SUM(subtotales), 2));
  if (!isnum(suma)) return NA;
  return Math.abs(suma - pu) < 0.005 ? "Coincide con Partidas" : "Revisar diferencia";
}

/** Las líneas calculadas de una partida: publicar las de todas se nota al escribir. */
export function lineasApu(resultado: ResultadoMotor, par: string): readonly ApuCalculado[] {
  const interno = internalsOf(resultado);
  // A result without internals returns its published lines whole, not filtered by par.
  if (!interno) return resultado.apu;
  const hoja = interno.ppto.apu;
  const publicar = apu(hoja);
  return hoja.lineasDe(par).map(({ fila, calc }) => publicar(fila, calc));
}

export function fichaApu(input: EntradaParcial, resultado: ResultadoMotor, cod: string): DatosFichaApu {
  // A result that has lost its internals, such as a structuredClone, is computed again from input.
  // The fixed hoy keeps that run independent of the clock.
  const interno = internalsOf(resultado) ?? internalsOf(compute(input, { hoy: "2000-01-01" }))!;
  const { filas, ppto } = interno;
  // The same index reads both the input row and its calculated one, so the two lists must stay in
  // the same order. An empty code goes straight to -1, which finds nothing.
  const i = cod === "" ? -1 : ppto.apu.partidas.posiciones.pos(cod) - 1;
  const fila = filas.partidas[i];
  const calc = ppto.partidas[i];
  if (!fila || !calc) {
    const bloques = BLOQUES.map(b => ({ ...b, lineas: [], subtotal: null }));
    const sinDatos = { item: "", desc: "", und: "", rend: null, jore: null, met: null, undPor: "", cu: null };
    return { cod, ...sinDatos, bloques, total: null, control: "" };
  }

  const lineas = ppto.apu.lineasDe(cod);
  const subtotales: Celda[] = [];
  const bloques = BLOQUES.map((b): BloqueFicha => {
    const suyas = lineas.filter(l => typeof l.calc.tipo === "string" && eq(l.calc.tipo, b.tipo));
    const subtotal = cell(() => SUM(suyas.map(l => l.calc.parcial)));
    // The raw value is kept for controlar, which needs the cell and not its published form.
    subtotales.push(subtotal);
    return { ...b, lineas: suyas.map(publicarLinea), subtotal: oNum(subtotal) };
  });
  const cu = isnum(calc.pu) ? calc.pu : "Revisar APU";
  return {
    cod,
    item: oTxt(fila.item),
    desc: oTxt(fila.desc),
    und: oTxt(fila.und),
    rend: oNum(fila.rend),
    jore: oNum(calc.base.jore),
    met: oNum(calc.base.met),
    undPor: oTxt(fila.und),
    cu,
    bloques,
    total: cu,
    control: controlar(calc.pu, subtotales),
  };
}
