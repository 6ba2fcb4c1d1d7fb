// Los insumos del presupuesto: cada recurso con su cantidad y su costo en toda la obra.
import type { CalcApu, CalcInsumo, Dato, FilaApu, FilaRecurso } from "../../tipos";
import { porValor } from "../../util/memoria";
import { blank, cell, eq, type Matcher, NAE, numText, SUM, str } from "../../util/xl";
import { Suma } from "./comun";
import { UND_MO } from "./recursos";

export function insumos(
  recursos: readonly FilaRecurso[],
  /** La de cada recurso por su código. */
  posicion: Matcher,
  lineas: readonly FilaApu[],
  calc: readonly CalcApu[],
): CalcInsumo[] {
  const posicionDe = porValor((rec: Dato) => (blank(rec) ? 0 : posicion.pos(rec)));
  const cantidades = recursos.map(() => new Suma());
  const costos = recursos.map(() => new Suma());
  // Una línea que nombra el recurso con un número no lo encuentra, pero lo deja con error.
  const comoNumero = new Set<number>();
  for (let i = 0; i < lineas.length; i++) {
    const { rec } = lineas[i]!;
    const pos = posicionDe(rec);
    if (pos > 0) {
      const { cantot, costot } = calc[i]!;
      cantidades[pos - 1]!.add(cantot);
      costos[pos - 1]!.add(costot);
    } else if (typeof rec === "number") comoNumero.add(rec);
  }

  const filas = recursos.map((r): CalcInsumo => {
    if (blank(r.cod))
      return { cod: "", desc: "", tipo: "", und: "", iu: "", cant: "", precio: "", costo: "", inc: "" };
    const i = posicion.pos(r.cod) - 1;
    const mal = comoNumero.size > 0 && typeof r.cod === "string" && comoNumero.has(numText(r.cod) ?? NaN);
    const sinPrecio = eq(r.und, UND_MO);
    return {
      cod: str(r.cod),
      desc: str(r.desc),
      tipo: str(r.tipo),
      und: str(r.und),
      iu: str(r.iu),
      cant: sinPrecio ? "" : mal ? NAE : cantidades[i]!.value,
      precio: sinPrecio ? "" : r.precio,
      costo: mal ? NAE : costos[i]!.value,
      inc: "",
    };
  });
  const total = cell(() => SUM(filas.map(f => f.costo)));
  if (total === 0) return filas;
  for (const f of filas) {
    if (f.costo === "") continue;
    f.inc = typeof total === "number" && typeof f.costo === "number" ? f.costo / total : NAE;
  }
  return filas;
}
