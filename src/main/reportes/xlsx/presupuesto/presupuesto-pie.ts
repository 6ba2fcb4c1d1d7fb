// Las fórmulas de los pies del libro del presupuesto, según cómo se calcula y redondea el pie de la obra.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { porcentaje } from "@marevia/shared/texto/formato-num";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { numero, type Proyecto } from "../../../servicios/filas";
import type {
  FilaResumenSubp,
  ResumenSubpresupuestos,
} from "../../../servicios/presupuesto/subpresupuestos-resumen";
import { enFormula, type LineaPie, ref, sumaDe } from "../basico";
import type { FilaDetalle } from "../detalle";
import type { CeldasGastos } from "./gastos";

export type ClavePie = "cd" | "gg" | "ut" | "sub" | "igv" | "tot";
export type CeldasPie = Readonly<Record<ClavePie, string>>;
type Formula = LineaPie<ClavePie>["formula"];

/** Partidas que comparten tasas. Sin tasa propia, las suyas son las generales. */
export interface GrupoPie {
  /** La celda de su costo directo en el detalle del presupuesto. */
  celda: string;
  gg: number | null;
  ut: number | null;
}

/** Un subpresupuesto y dónde está cada cosa suya en el libro. */
export interface GrupoLibro extends Omit<GrupoPie, "celda"> {
  fila: FilaResumenSubp;
  formula: string;
  partidas: readonly FilaDetalle[];
  /** Su costo directo en el detalle; sin partidas no está. */
  celda?: string;
  /** Su hoja y el pie que lleva. */
  hoja?: { nombre: string; pie: CeldasPie };
}

interface ReglasPie {
  /**
   * "general": unas solas tasas. "unico": tasas por subpresupuesto y un redondeo del total. "suma": cada
   * subpresupuesto redondea su pie y el presupuesto los suma.
   */
  modo: "general" | "unico" | "suma";
  /** Tasas generales como se escriben en una fórmula. */
  gg: string | null;
  ut: string | null;
  igv: string | null;
  /** La general de gastos generales, para los rótulos. */
  tasaGg: number | null;
  rotuloIgv: string;
}

const tasaEnFormula = (tasa: number | null): string | null => (tasa === null ? null : enFormula(tasa));

export function reglasPie(
  proyecto: Proyecto,
  r: ResultadoMotor,
  { pieMotor, sumaPies }: ResumenSubpresupuestos,
  /** La celda del costo directo del presupuesto, vista desde cualquier hoja. */
  cd: string,
  /** El desagregado, cuando de él sale el gasto general. */
  gastos: CeldasGastos | null,
): ReglasPie {
  const [gg, ut, igv] = [numero(proyecto.gg), numero(proyecto.ut), numero(proyecto.igv)];
  const estimado = numero(r.presupuesto.estimado.cd) ?? 0;
  const desagregada = estimado > 0 ? (r.gastosGenerales?.total ?? 0) / estimado : 0;
  return {
    modo: pieMotor ? (sumaPies ? "suma" : "unico") : "general",
    gg: gastos ? `IF(${cd}<=0,0,${ref(gastos.nombre, gastos.total)}/${cd})` : tasaEnFormula(gg),
    ut: tasaEnFormula(ut),
    igv: tasaEnFormula(igv),
    tasaGg: gastos ? desagregada : gg,
    rotuloIgv: etiquetaImpuesto() + (igv === null ? "" : ` (${porcentaje(igv)})`),
  };
}

/** El gasto general, la utilidad y el impuesto del presupuesto. */
export function formulasPie(
  { modo, gg, ut, igv }: ReglasPie,
  grupos: readonly GrupoPie[],
): Record<"gg" | "ut" | "igv", Formula> {
  const parte = (grupo: GrupoPie, clave: "gg" | "ut", general: string): string =>
    `${grupo.celda}*${tasaEnFormula(grupo[clave]) ?? `(${general})`}`;
  const concepto =
    (clave: "gg" | "ut", general: string | null): Formula =>
    ({ cd }) => {
      if (general === null) return null;
      if (modo === "general") return `ROUND(${cd}*${general},2)`;
      const partes = grupos.map(grupo => parte(grupo, clave, general));
      return modo === "unico" ? `ROUND(${sumaDe(partes)},2)` : sumaDe(partes.map(p => `ROUND(${p},2)`));
    };
  const impuesto: Formula = ({ sub }) => {
    if (igv === null) return null;
    if (modo !== "suma" || gg === null || ut === null) return `ROUND(${sub}*${igv},2)`;
    return sumaDe(
      grupos.map(
        g => `ROUND((${g.celda}+ROUND(${parte(g, "gg", gg)},2)+ROUND(${parte(g, "ut", ut)},2))*${igv},2)`,
      ),
    );
  };
  return { gg: concepto("gg", gg), ut: concepto("ut", ut), igv: impuesto };
}

/** El pie de la hoja de un subpresupuesto. Solo se recalcula si es suyo y no una parte del general. */
export function pieSubpresupuesto(
  reglas: ReglasPie,
  grupo: Omit<GrupoPie, "celda">,
  fila: FilaResumenSubp,
  formulaCd: string | null,
): LineaPie<ClavePie>[] {
  const { modo, igv, tasaGg, rotuloIgv } = reglas;
  const tasaUt = tasaEnFormula(grupo.ut) ?? reglas.ut;
  const siEsSuyo =
    (base: "cd" | "sub", tasa: string | null): Formula =>
    celdas =>
      modo === "suma" && tasa !== null ? `ROUND(${celdas[base]}*${tasa},2)` : null;

  const propia = grupo.gg === null ? null : porcentaje(grupo.gg);
  const general = tasaGg === null ? "" : `, ${porcentaje(tasaGg)}`;
  const rotulos = {
    general: {
      gg: "parte del pie general, por costo directo",
      ut: "parte del pie general, por costo directo",
      igv: `${etiquetaImpuesto()} (parte del pie general)`,
    },
    unico: {
      gg: `${propia ?? "tasa general"}; parte del pie con un solo redondeo del total`,
      ut: "parte del pie con un solo redondeo del total",
      igv: `${etiquetaImpuesto()} (parte del pie con un solo redondeo del total)`,
    },
    suma: {
      gg: propia ?? `sin tasa propia: la general${general}`,
      ut: tasaUt === null ? "—" : porcentaje(Number(tasaUt)),
      igv: rotuloIgv,
    },
  }[modo];
  return [
    {
      clave: "cd",
      rotulo: `Costo directo del subpresupuesto ${fila.cod}`,
      formula: () => formulaCd,
      valor: fila.cd,
    },
    {
      clave: "gg",
      rotulo: `Gastos generales (${rotulos.gg})`,
      formula: siEsSuyo("cd", tasaEnFormula(grupo.gg) ?? reglas.gg),
      valor: fila.gg,
    },
    { clave: "ut", rotulo: `Utilidad (${rotulos.ut})`, formula: siEsSuyo("cd", tasaUt), valor: fila.ut },
    {
      clave: "sub",
      rotulo: "Subtotal",
      formula: ({ cd, gg, ut }) => `${cd}+${gg}+${ut}`,
      valor: fila.sub,
    },
    { clave: "igv", rotulo: rotulos.igv, formula: siEsSuyo("sub", igv), valor: fila.igv },
    {
      clave: "tot",
      rotulo: `Total del subpresupuesto ${fila.cod}`,
      formula: ({ sub, igv }) => `${sub}+${igv}`,
      valor: fila.tot,
    },
  ];
}
