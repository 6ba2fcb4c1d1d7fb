// El avance de un subpresupuesto y los gastos generales valorizados, para el panel.
import { GGF_VAL_PERIODO } from "@marevia/engine/compute/gg-fijos";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { clave, type Lectura, leerProyecto, numero, porId } from "../filas";
import { cierresCerrados, detallePorPeriodo } from "../periodos-cerrados";
import { filasContratoSubp, gruposSubp, subpDeDetalle, tasasPieMotor } from "./cierres-subpresupuesto";
import { repartoCierres } from "./cierres-subpresupuesto-reparto";

const razon = (parte: number, todo: number): number | null => (todo > 0 ? parte / todo : null);
const sumar = (montos: readonly number[]): number =>
  importeVisible(montos.reduce((s, monto) => s + monto, 0));

export interface PanelSubpresupuesto {
  cod: string;
  desc: string;
  cdVigente: number;
  cdValorizado: number;
  cdProgramado: number;
  /** Fracciones del vigente y de lo programado. */
  avance: number | null;
  ia: number | null;
  /** Con gastos generales y utilidad, en todos los períodos cerrados. */
  valorizadoCerrado: number;
  porPeriodo: { per: number; cdProg: number; cdVal: number }[];
}

export function panelSubpresupuesto(
  sesion: Lectura,
  r: ResultadoMotor,
  cod: string,
): PanelSubpresupuesto | null {
  const grupo = gruposSubp(sesion).find(g => g.cod === clave(cod));
  if (!grupo) return null;
  const { db } = sesion;
  const contrato = filasContratoSubp(sesion, r);
  const esSuya = (par: unknown) => (contrato.get(clave(par))?.subp ?? "") === grupo.cod;
  const cerrados = cierresCerrados(sesion);
  const n = Math.max(0, numero(r.config.corte) ?? 0);
  const periodos = Array.from({ length: n }, (_, i) => i + 1);

  const abiertos = new Map<number, number>();
  const avances = porId(r.avances);
  for (const { id, estado, par } of db.listado("avances")) {
    const per = numero(avances.get(id)?.per);
    if (per === null || per > n || cerrados.has(per) || estado !== "Aprobado" || !esSuya(par)) continue;
    abiertos.set(per, (abiertos.get(per) ?? 0) + (numero(avances.get(id)?.cd) ?? 0));
  }
  const detalle = detallePorPeriodo(sesion);
  const valorizado = (per: number): number =>
    cerrados.has(per)
      ? (detalle.get(per) ?? []).reduce(
          (s, fila) => (subpDeDetalle(fila, contrato).subp === grupo.cod ? s + (fila.mper ?? 0) : s),
          0,
        )
      : (abiertos.get(per) ?? 0);

  const programa = porId(db.listado("programa"));
  const suyo = new Array<number>(n).fill(0);
  const deTodos = new Array<number>(n).fill(0);
  for (const { id, p } of r.programa) {
    const propia = esSuya(programa.get(id)?.par);
    for (let i = 0; i < n; i++) {
      const monto = numero(p[i]) ?? 0;
      deTodos[i]! += monto;
      if (propia) suyo[i]! += monto;
    }
  }
  // Lo que se programó para un período cerrado no cambia: se reparte con el programa de hoy.
  const programado = (per: number): number => {
    const guardado = cerrados.get(per)?.cdprog ?? null;
    const [parte, todo] = [suyo[per - 1]!, deTodos[per - 1]!];
    return guardado === null ? parte : todo === 0 ? 0 : guardado * (parte / todo);
  };

  const calculadas = porId(r.contrato);
  const cdVigente = sumar(
    db
      .listado("contrato")
      .filter(fila => fila.estado === "Aprobado" && esSuya(fila.cod))
      .map(({ id }) => numero(calculadas.get(id)?.mvig) ?? 0),
  );
  const porPeriodo = periodos.map(per => ({ per, cdProg: programado(per), cdVal: valorizado(per) }));
  const cdValorizado = sumar(porPeriodo.map(({ cdVal }) => cdVal));
  const cdProgramado = sumar(porPeriodo.map(({ cdProg }) => cdProg));
  return {
    cod: grupo.cod,
    desc: grupo.desc,
    cdVigente,
    cdValorizado,
    cdProgramado,
    avance: razon(cdValorizado, cdVigente),
    ia: razon(cdValorizado, cdProgramado),
    valorizadoCerrado: sumar(
      repartoCierres(sesion, r).flatMap(({ filas }) =>
        filas.filter(({ subp }) => subp === grupo.cod).map(({ v }) => v),
      ),
    ),
    porPeriodo: porPeriodo.map(({ per, cdProg, cdVal }) => ({
      per,
      cdProg: importeVisible(cdProg),
      cdVal: importeVisible(cdVal),
    })),
  };
}

// ——— Gastos generales ———

interface AvanceGg {
  valorizado: number;
  vigente: number;
  pct: number | null;
}

export interface KpiGastosGenerales extends AvanceGg {
  /** Nulos cuando no se conoce qué parte es fija. */
  fijos: AvanceGg | null;
  variables: AvanceGg | null;
  criterio: string;
}

const avanceGg = (valorizado: number, vigente: number): AvanceGg => ({
  valorizado,
  vigente,
  pct: razon(valorizado, vigente),
});

export function kpiGastosGenerales(sesion: Lectura, r: ResultadoMotor): KpiGastosGenerales | null {
  const vigente = numero(r.presupuesto.vigente.gg) ?? 0;
  if (vigente <= 0) return null;
  const corte = numero(r.config.corte) ?? 0;
  const valorizado = sumar(r.calendario.slice(0, Math.max(0, corte)).map(({ gg }) => numero(gg) ?? 0));
  const total = avanceGg(valorizado, vigente);
  const fijo = gastosFijos(sesion, r, vigente);
  if (fijo === null)
    return {
      ...total,
      fijos: null,
      variables: null,
      criterio: "Sin el desagregado de GG fijos y variables (oferta o expediente) no se separan por tipo",
    };

  const unaVez = periodoDeLosFijos(sesion);
  const juntos = unaVez !== null;
  const proporcional = importeVisible((valorizado * fijo) / vigente);
  const fijoValorizado = juntos ? (corte >= unaVez ? fijo : 0) : proporcional;
  return {
    ...total,
    fijos: avanceGg(fijoValorizado, fijo),
    variables: avanceGg(importeVisible(valorizado - fijoValorizado), importeVisible(vigente - fijo)),
    criterio: juntos
      ? `GG fijos en la valorización N° ${unaVez}`
      : "GG fijos y variables proporcionales al costo directo valorizado",
  };
}

/** El período que valoriza juntos todos los fijos; null si van en proporción al avance. */
export function periodoDeLosFijos(sesion: Lectura): number | null {
  const { txt, num } = leerProyecto(sesion);
  return txt("ggf_val") === GGF_VAL_PERIODO && tasasPieMotor(sesion) === null ? num("ggf_val_per") : null;
}

/** La parte fija de los gastos generales vigentes: la de la oferta o la del desagregado. */
export function gastosFijos(
  sesion: Lectura,
  { gastosGenerales }: ResultadoMotor,
  vigente: number,
): number | null {
  const { txt, num } = leerProyecto(sesion);
  const [fijos, variables] = [num("oferta_ggf"), num("oferta_ggv")];
  if (fijos !== null && variables !== null && fijos + variables > 0)
    return importeVisible((vigente * fijos) / (fijos + variables));
  if (txt("gg_modo") === "Desagregado" && gastosGenerales && gastosGenerales.total > 0)
    return importeVisible((vigente * gastosGenerales.fijos) / gastosGenerales.total);
  return null;
}
