// Los subpresupuestos del expediente para las vistas e informes: sus insumos, el de cada partida y su programa.

import type { InsumoCalculado, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible, sumaVisible } from "@marevia/shared/base/centimos";
import { FORMULA_CONTRATO } from "@marevia/shared/cierres/formulas";
import { formulaDe } from "@marevia/shared/cierres/partidas";
import { periodosCerrados } from "../../db/edicion/reglas";
import type { ObraSesion } from "../../db/sesion";
import { clave, conContrato, type Lectura, numero, porId, porResultado, texto } from "../filas";
import { type ResumenPropio, resumenPropio } from "./presupuesto-adicional";
import type { AdicionalHeredado } from "./presupuesto-adicional-controles";
import { adicionalesHeredados } from "./presupuesto-adicional-controles";
import { esSubpPropio, subpresupuestosPropios, todosSubpresupuestos } from "./subpresupuestos-filas";
import {
  type FilaResumenSubp,
  type Importe,
  type ResumenSubpresupuestos,
  resumenSubpresupuestos,
  sumar,
} from "./subpresupuestos-resumen";
import { subpPorCod } from "./titulos-periodo";

// ——— La vista de Subpresupuestos ———

interface VistaSubpresupuestos extends Omit<ResumenSubpresupuestos, "filas"> {
  filas: readonly (Omit<FilaResumenSubp, "cd"> & { cd: Importe | null })[];
  contrato: boolean;
  /** Períodos con cierre. */
  cerrados: number;
  adicionales: readonly ResumenPropio[];
  heredados: readonly AdicionalHeredado[];
}

export function vistaSubpresupuestos(sesion: ObraSesion, r: ResultadoMotor): VistaSubpresupuestos {
  const resumen = resumenSubpresupuestos(sesion, r);
  const adicionales = subpresupuestosPropios(sesion).map(({ cod }) => resumenPropio(sesion, r, cod));
  const propios = resumen.propios.map((fila, i) => {
    const { n, est } = adicionales[i]!;
    return { ...fila, n, est, cd: null };
  });
  return {
    ...resumen,
    filas: [...resumen.filas, ...propios],
    contrato: conContrato(sesion),
    cerrados: periodosCerrados(sesion.db).size,
    adicionales,
    heredados: adicionalesHeredados(sesion, r),
  };
}

// ——— Insumos de un subpresupuesto ———

interface Consumo {
  cant: Importe;
  costo: Importe;
}

/** Por la clave del subpresupuesto y la del recurso. */
const consumos = porResultado((sesion: Lectura, r): ReadonlyMap<string, ReadonlyMap<string, Consumo>> => {
  const partidas = sesion.db.listado("partidas").filter(({ tipo, cod }) => tipo === "Partida" && clave(cod));
  const subpDe = new Map(partidas.map(({ cod, subp }) => [clave(cod), clave(subp)]));
  const calculadas = porId(r.apu);
  const porSubp = new Map<string, Map<string, Consumo>>();
  for (const { id, par, rec } of sesion.db.listado("apu")) {
    const subp = subpDe.get(clave(par));
    if (!subp || clave(rec) === "") continue;
    let recursos = porSubp.get(subp);
    if (!recursos) porSubp.set(subp, (recursos = new Map()));
    let consumo = recursos.get(clave(rec));
    if (!consumo) recursos.set(clave(rec), (consumo = { cant: 0, costo: 0 }));
    const linea = calculadas.get(id);
    consumo.cant = sumar(consumo.cant, linea?.cantot);
    consumo.costo = sumar(consumo.costo, linea?.costot);
  }
  return porSubp;
});

export function insumosPorSubp(sesion: Lectura, r: ResultadoMotor, cod: string): InsumoCalculado[] {
  const suyos = consumos(sesion, r).get(clave(cod));
  const insumos = r.insumos.flatMap(insumo => {
    const consumo = suyos?.get(clave(insumo.cod));
    // Las herramientas, que son un % de la mano de obra, no tienen cantidad.
    return consumo ? [{ ...insumo, ...consumo, cant: insumo.cant === null ? null : consumo.cant }] : [];
  });
  const total = insumos.reduce<Importe>((suma, { costo }) => sumar(suma, costo), 0);
  const incidencia = (costo: Importe) =>
    typeof total === "string" ? total : total === 0 ? null : Number(costo) / total;
  return insumos.map(insumo => ({ ...insumo, inc: incidencia(insumo.costo) }));
}

/** Lo que separa la suma de los insumos, como se leen, del costo directo del presupuesto o de un subpresupuesto. */
export function redondeoInsumos(sesion: Lectura, r: ResultadoMotor, cod: string | null = null) {
  const cd =
    cod === null
      ? numero(r.presupuesto.estimado.cd)
      : resumenSubpresupuestos(sesion, r).filas.find(fila => clave(fila.cod) === clave(cod))?.cd;
  const insumos = cod === null ? r.insumos : insumosPorSubp(sesion, r, cod);
  const costos = insumos.filter(insumo => insumo.cod !== "").map(({ costo }) => numero(costo));
  return typeof cd !== "number" || costos.includes(null) ? [] : redondeoHasta(cd, costos as number[]);
}

/** La línea que completa esos insumos hasta su costo directo. */
export function redondeoHasta(cd: number, costos: readonly number[]) {
  const costo = importeVisible(cd - sumaVisible(costos));
  return costo === 0 ? [] : [{ id: "redondeo", cod: "", desc: "Redondeo de los precios unitarios", costo }];
}

// ——— Lo programado de cada fórmula ———

export interface FilaCalendarioFormula {
  /** F1 a F8, o el documento de un adicional. */
  formula: string;
  /** Costo directo de cada período. */
  p: number[];
  total: number;
}

/** Primero las fórmulas del expediente, por su número. */
const compararFormulas = (a: string, b: string): number => {
  const orden = (formula: string) => (/^F\d$/.test(formula) ? Number(formula[1]) : 10);
  return orden(a) - orden(b) || (a < b ? -1 : 1);
};

export function calendarioPorFormula(
  sesion: Lectura,
  r: ResultadoMotor,
  np: number,
): FilaCalendarioFormula[] {
  const formulas = new Map(
    todosSubpresupuestos(sesion).map(fila => [
      clave(fila.cod),
      esSubpPropio(fila) ? clave(fila.doc) : formulaDe(fila),
    ]),
  );
  if ([...formulas.values()].every(formula => formula === FORMULA_CONTRATO)) return [];
  const subps = subpPorCod(sesion);
  const programa = porId(sesion.db.listado("programa"));
  const porFormula = new Map<string, number[]>();
  for (const { id, p } of r.programa) {
    const subp = subps.get(texto(programa.get(id)?.par));
    const formula = formulas.get(clave(subp)) ?? FORMULA_CONTRATO;
    let montos = porFormula.get(formula);
    if (!montos) porFormula.set(formula, (montos = new Array<number>(np).fill(0)));
    for (let i = 0; i < np; i++) montos[i]! += numero(p[i]) ?? 0;
  }
  return [...porFormula]
    .sort(([a], [b]) => compararFormulas(a, b))
    .map(([formula, montos]) => ({
      formula,
      p: montos.map(importeVisible),
      total: importeVisible(montos.reduce((a, b) => a + b, 0)),
    }));
}
