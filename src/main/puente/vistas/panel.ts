// El panel: la obra en una pantalla, entera o por subpresupuesto.
import type { HojaPanel, ResultadoMotor } from "@marevia/engine/tipos";
import { gruposSubp } from "../../servicios/cierre/cierres-subpresupuesto";
import { kpiGastosGenerales, panelSubpresupuesto } from "../../servicios/cierre/panel-subpresupuesto";
import { kpisContractuales } from "../../servicios/contrato/panel-contractual";
import { avisosDelCierre } from "../../servicios/ejecucion/avances-borrador";
import { impactoCapitulos } from "../../servicios/ejecucion/impacto-capitulos";
import { dosPlanes } from "../../servicios/gestion/dos-planes";
import { textosVista } from "../textos";
import { type Contexto, estadoCierre, primerosPasos, revisionDe } from "./comunes";

/** Los capítulos que tiene el presupuesto, con su ítem, y con su subpresupuesto cuando lo tienen. */
function conCapitulos(panel: HojaPanel, { presupuesto }: ResultadoMotor): HojaPanel {
  const { categorias, series, ...propio } = panel.graficos.capitulos;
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
  return { ...panel, graficos: { ...panel.graficos, capitulos } };
}

export const panel = (c: Contexto) => {
  const { sesion, r, params, hoy, cab, proyecto } = c;
  const subp = typeof params.subp === "string" && params.subp !== "*" ? params.subp : undefined;
  const subpPanel = subp === undefined ? null : panelSubpresupuesto(sesion, r, subp);
  const cdVigente = subpPanel ? subpPanel.cdVigente : r.presupuesto.vigente.cd;
  const revision = revisionDe(c);
  const { estado, listo } = estadoCierre(c, revision);
  const datos = {
    panel: conCapitulos(r.panel, r),
    impactoCapitulos: impactoCapitulos(sesion, r),
    calendarioCurva: r.calendario
      .slice(0, Math.max(cab.np ?? 0, cab.nv ?? 0, 1))
      .map(({ per, mes, estado, cdp, cdpa, cde, cdea, cr, cra }) => ({
        per,
        mes,
        estado,
        cdp,
        cdpa,
        cde,
        cdea,
        cr,
        cra,
      })),
    cdVigente: typeof cdVigente === "number" ? cdVigente : null,
    contractual: kpisContractuales(sesion, r, hoy),
    subpresupuestos: gruposSubp(sesion).filter(({ cod }) => cod !== ""),
    subpPanel,
    kpiGg: kpiGastosGenerales(sesion, r),
    config: r.config,
    revisionBloqueos: revision.bloqueos,
    cierre: { estado, listo, borradores: avisosDelCierre(sesion, r).borradores },
    pasos: primerosPasos(sesion, r),
    planes: dosPlanes(sesion, r),
  };
  return { ...textosVista(datos), proyecto };
};
