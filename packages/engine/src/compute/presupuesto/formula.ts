// La fórmula polinómica que se propone para el presupuesto: los insumos agrupados por índice en monomios.
import { CAP } from "../../entrada";
import type {
  CalcInsumo,
  Celda,
  FilaIu,
  FilaPropuesta,
  MonomioPropuesto,
  PropuestaPolinomica,
  Tasas,
} from "../../tipos";
import { Grp, sumG } from "../../util/agg";
import {
  blank,
  cat,
  cell,
  chk,
  div,
  empty,
  eq,
  gt,
  isnum,
  lt,
  NAE,
  num2,
  ROUND,
  SUM,
  str,
} from "../../util/xl";
import { IU_IPC } from "../formulas";

/**
 * Adds up the cost of the insumos per index, turns it into shares of the budget and fits those
 * shares into eight monomios. polinomica builds one row per index, groups the rows by monomio and
 * only then writes each rank, because a rank depends on the other rows of its group.
 * proponerMonomios has to come after that, since it names a monomio after the row ranked 1. The
 * closing estado compares the sums and reports cost left outside the monomios.
 */
const MONOMIOS = 8;
const COEFICIENTE_MINIMO = 0.05;
const TOLERANCIA = 1e-7;
export const COSTO_SIN_IU = "Costo de recursos sin IU asignado (debe ser cero)";
const SIN_ASIGNAR = "Revisar: asigne todos los índices";

/**
 * Ties are settled by position: incidences 0.3, 0.2 and 0.2 rank 1, 2 and 3, so a single row gets
 * rank 1. The row must be the very object held in the group, because indexOf compares by identity.
 */
const ranking = (fila: FilaPropuesta, suyas: readonly FilaPropuesta[]): number => {
  const inc = chk(fila.inc);
  const mayores = suyas.filter(f => isnum(f.inc) && isnum(inc) && gt(f.inc, inc)).length;
  const hastaEsta = suyas.slice(0, suyas.indexOf(fila) + 1);
  return mayores + hastaEsta.filter(f => f.inc !== NAE && eq(f.inc, inc)).length;
};

/** `monoDe` da el monomio asignado a cada código de índice. */
export function polinomica(
  indices: readonly FilaIu[],
  monoDe: (cod: FilaIu["cod"]) => Celda,
  insumos: readonly CalcInsumo[],
  tasas: Pick<Tasas, "gg" | "ut">,
): PropuestaPolinomica {
  const porIu = new Grp(insumos, x => x.iu, CAP.REC);
  const total = cell(() => SUM(insumos.map(x => x.costo)));
  const indirectos = cell(() => num2(tasas.gg) + num2(tasas.ut));
  const incidencia = (costo: Celda): Celda =>
    cell(() => (blank(costo) || eq(total, 0) ? "" : div(num2(costo), num2(total) * (1 + num2(indirectos)))));

  const filas = indices.map((f): FilaPropuesta => {
    const iu = blank(f.cod) ? "" : str(f.cod);
    // The gg and ut rates have no insumo, so the IU_IPC row carries them. With a total of 1000 and
    // rates 0.10 and 0.05 it gains 150, and incidencia divides by 1150, which lets the shares add
    // up to 1.
    const costo = cell(() => {
      if (iu === "") return "";
      const suyo = sumG(porIu, x => x.costo, iu);
      return iu === IU_IPC ? suyo + num2(total) * num2(indirectos) : suyo;
    });
    return {
      iu,
      desc: iu === "" ? "" : str(f.desc),
      costo,
      inc: incidencia(costo),
      mono: iu === "" ? null : monoDe(f.cod),
      rank: "",
      clave: "",
    };
  });
  const conIu = insumos.filter(x => typeof x.iu === "string" && x.iu !== "");
  // Rounded to cents so that floating-point residue does not pass for cost without an index.
  const costoSinIu = cell(() => ROUND(num2(total) - SUM(conIu.map(x => x.costo)), 2));
  const sinIu: FilaPropuesta = {
    iu: "—",
    desc: COSTO_SIN_IU,
    costo: costoSinIu,
    inc: incidencia(costoSinIu),
    mono: null,
    rank: "",
    clave: "",
  };

  const porMonomio = new Grp(filas, f => f.mono, 0);
  for (const fila of filas) {
    if (empty(fila.mono)) continue;
    fila.rank = cell(() => (eq(fila.inc, 0) ? "" : ranking(fila, porMonomio.iguales(fila.mono))));
    fila.clave = cell(() => (blank(fila.rank) ? "" : cat(fila.mono, "|", fila.rank)));
  }

  const mono = proponerMonomios(filas, porMonomio);
  const suma = cell(() => SUM(mono.map(m => m.coef)));
  const incTotal = cell(() => SUM([...filas, sinIu].map(f => f.inc)));
  // incTotal counts sinIu and the rows with no monomio, so whatever was not placed in monomios 1
  // to 8 shows up here as a difference.
  const sinMonomio = cell(() => num2(incTotal) - SUM(mono.map(m => m.inc)));
  const estado = cell(() => {
    if (eq(incTotal, 0)) return "Sin presupuesto";
    if (Math.abs(num2(sinMonomio)) > TOLERANCIA) return SIN_ASIGNAR;
    // Un costo que ningún índice recoge, o que dos repiten, iría sin aviso al monomio mayor.
    if (Math.abs(num2(incTotal) - 1) > TOLERANCIA) return SIN_ASIGNAR;
    if (mono.some(m => str(m.estado).toLowerCase().startsWith("revisar")))
      return "Revisar: monomio menor que 0.05";
    return Math.abs(num2(suma) - 1) > TOLERANCIA ? "Revisar suma" : "OK";
  });
  return { filas, sinIu, mono, suma, sinMonomio, estado };
}

function proponerMonomios(
  filas: readonly FilaPropuesta[],
  porMonomio: Grp<FilaPropuesta>,
): MonomioPropuesto[] {
  const base = Array.from({ length: MONOMIOS }, (_, i): Omit<MonomioPropuesto, "coef" | "estado"> => {
    const num = i + 1;
    const suyas = porMonomio.iguales(num);
    const iu = suyas.find(f => f.rank === 1)?.iu ?? "";
    const desc = iu === "" ? "" : (filas.find(f => f.iu === iu)?.desc ?? "");
    const inc = cell(() => SUM(suyas.map(f => f.inc)));
    return { num, iu, desc, inc, coefRed: cell(() => ROUND(inc, 3)) };
  });
  // El mayor absorbe lo que falta para que los coeficientes sumen 1.
  const mayor = cell(() => base.reduce((a, b) => (gt(b.coefRed, a.coefRed) ? b : a)).num);
  // Three monomios rounded to 0.333 add up to 0.999; the missing 0.001 raises the first one to
  // 0.334.
  const resto = cell(() => 1 - SUM(base.map(m => m.coefRed)));
  return base.map((m): MonomioPropuesto => {
    const coef = cell(() =>
      eq(m.coefRed, 0) ? 0 : num2(m.coefRed) + (chk(mayor) === m.num ? num2(resto) : 0),
    );
    const estado = cell(() => {
      if (eq(coef, 0)) return "";
      return lt(coef, COEFICIENTE_MINIMO) ? "Revisar: menor que 0.05; agrupe" : "OK";
    });
    return { ...m, coef, estado };
  });
}
