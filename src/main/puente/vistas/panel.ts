// El panel: la obra en una pantalla, entera o por subpresupuesto.
import type { HojaPanel, ResultadoMotor } from "@marevia/engine/tipos";
import { gruposSubp } from "../../servicios/cierre/cierres-subpresupuesto";
import { kpiGastosGenerales, panelSubpresupuesto } from "../../servicios/cierre/panel-subpresupuesto";
import { kpisContractuales } from "../../servicios/contrato/panel-contractual";
import { programaComparado } from "../../servicios/contrato/programa-en-uso";
import { avisosDelCierre } from "../../servicios/ejecucion/avances-borrador";
import { impactoCapitulos } from "../../servicios/ejecucion/impacto-capitulos";
import { obraDelCorte } from "../al-cerrar";
import { textosVista } from "../textos";
import { type Contexto, curvaDelPeriodo, estadoCierre, primerosPasos, revisionDe } from "./comunes";

/** Los capítulos que tiene el presupuesto, con su ítem, y con su subpresupuesto cuando lo tienen. */
function graficosDe({ panel: { graficos }, presupuesto }: ResultadoMotor): HojaPanel["graficos"] {
  const { categorias, series, ...propio } = graficos.capitulos;
  // El motor siempre da la misma cantidad: los lugares que sobran dejarían medio gráfico en blanco.
  const hay = (_: unknown, i: number) => categorias[i] !== "";
  const rotulos = categorias.map((rotulo, i) => {
    const capitulo = presupuesto.capitulos[i];
    if (!capitulo?.item) return rotulo;
    const subp = capitulo.subp ? `${capitulo.subp} · ` : "";
    return `${subp}${capitulo.item} ${capitulo.desc}`.trim();
  });
  const capitulos = {
    ...propio,
    categorias: rotulos.filter(hay),
    series: series.map(serie => ({ ...serie, valores: serie.valores.filter(hay) })),
  };
  return { ...graficos, capitulos };
}

/** Los de un mes cerrado no llevan los costos que lleguen después, pero tampoco los niegan. */
function kpisDe({ panel: { kpis } }: ResultadoMotor, cerrado: boolean): HojaPanel["kpis"] {
  if (typeof kpis.cpi === "number" || !cerrado) return kpis;
  return { ...kpis, cpiSub: "Sin costos reales al cerrar el mes; los de después están en Costos" };
}

export const panel = (c: Contexto) => {
  const { sesion, r, params, hoy, proyecto } = c;
  // Lo que se mira de un mes cerrado es lo que dicen sus papeles; lo que falta hacer, de hoy.
  const delMes = obraDelCorte(sesion, c.motor, hoy);
  const { r: suyo, contractual, fecha } = delMes;
  const subp = typeof params.subp === "string" && params.subp !== "*" ? params.subp : undefined;
  const capitulos = impactoCapitulos(sesion, suyo, contractual);
  const { proximo, recibida } = kpisContractuales(sesion, r, hoy);
  const revision = revisionDe(c);
  const { estado, listo } = estadoCierre(c, revision);
  const datos = {
    panel: { ...r.panel, kpis: kpisDe(suyo, contractual !== sesion), graficos: graficosDe(suyo) },
    impactoCapitulos: capitulos,
    ...curvaDelPeriodo(sesion, delMes, r),
    contractual: { ...kpisContractuales(contractual, suyo, fecha), proximo, recibida },
    subpresupuestos: gruposSubp(sesion).filter(({ cod }) => cod !== ""),
    subpPanel: subp === undefined ? null : panelSubpresupuesto(contractual, suyo, subp, capitulos),
    programa: sesion.db.contar("programa") > 0 ? programaComparado(contractual) : null,
    kpiGg: kpiGastosGenerales(contractual, suyo),
    config: r.config,
    revisionBloqueos: revision.bloqueos,
    cierre: { estado, listo, borradores: avisosDelCierre(sesion, r).borradores },
    pasos: primerosPasos(sesion, r),
  };
  return { ...textosVista(datos), proyecto };
};
