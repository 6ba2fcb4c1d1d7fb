// El pie del presupuesto repartido entre sus subpresupuestos, al céntimo.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { numero, type Proyecto } from "../filas";
import { prorratear } from "./subpresupuestos-filas";

export interface PieImportes {
  gg: number;
  ut: number;
  sub: number;
  igv: number;
  tot: number;
}

/** Lo que lleva un pie: un subpresupuesto, o las partidas que no tienen ninguno. */
interface GrupoPie {
  readonly cd: number;
  /** Sus tasas, como fracción del costo directo. */
  readonly gg_pct?: unknown;
  readonly ut_pct?: unknown;
}

interface Reparto {
  /** Uno por grupo, en su orden. */
  pies: PieImportes[];
  /** El del presupuesto. */
  pie: PieImportes;
  /** Lo que daría la suma de los pies cuando el presupuesto se redondea una sola vez. */
  sumaAlternativa?: Omit<PieImportes, "sub">;
}

const sinNegativos = (pesos: readonly number[]): number[] => pesos.map(peso => Math.max(0, peso));

export function tasaValida(v: unknown): number | null {
  const tasa = numero(v);
  return tasa !== null && tasa >= 0 && tasa < 1 ? tasa : null;
}

/** Nulo mientras el motor no pueda calcular alguno de esos importes. */
function estimadoCompleto(
  { presupuesto: { estimado } }: ResultadoMotor,
  campos: readonly (keyof typeof estimado)[],
): (PieImportes & { cd: number }) | null {
  if (campos.some(campo => numero(estimado[campo]) === null)) return null;
  const importe = (campo: keyof typeof estimado) => numero(estimado[campo]) ?? 0;
  return {
    cd: importe("cd"),
    gg: importe("gg"),
    ut: importe("ut"),
    sub: importe("sub"),
    igv: importe("igv"),
    tot: importe("tot"),
  };
}

function armarPie(cd: number, gg: number, ut: number, igvDe: (sub: number) => number): PieImportes {
  const sub = importeVisible(cd + gg + ut);
  const igv = igvDe(sub);
  return { gg, ut, sub, igv, tot: importeVisible(sub + igv) };
}

/** Todo se reparte por el costo directo, también el impuesto. */
export function pieGeneral(grupos: readonly GrupoPie[], r: ResultadoMotor): Reparto | null {
  const estimado = estimadoCompleto(r, ["gg", "ut", "igv", "tot"]);
  if (!estimado) return null;
  const { cd: _, ...pie } = estimado;
  const pesos = sinNegativos(grupos.map(({ cd }) => cd));
  const [gg, ut, igv] = [pie.gg, pie.ut, pie.igv].map(total => prorratear(total, pesos));
  return { pie, pies: grupos.map(({ cd }, i) => armarPie(cd, gg![i]!, ut![i]!, () => igv![i]!)) };
}

/** Cada grupo con sus tasas; las que no tiene son las generales. `sumaPies`: se redondean uno a uno. */
export function pieDeCadaUno(
  grupos: readonly GrupoPie[],
  r: ResultadoMotor,
  proyecto: Proyecto,
  sumaPies: boolean,
): Reparto | null {
  const estimado = estimadoCompleto(r, ["cd", "gg", "ut", "igv"]);
  if (!estimado) return null;
  const { cd: cdTotal, ...pie } = estimado;
  const ggGeneral = tasaGeneralGg(proyecto, r, cdTotal);
  const exactos = grupos.map(({ cd, gg_pct, ut_pct }) => ({
    cd,
    gg: cd * (tasaValida(gg_pct) ?? ggGeneral),
    ut: cd * (tasaValida(ut_pct) ?? proyecto.ut ?? 0),
  }));
  const separados = exactos.map(({ cd, gg, ut }) =>
    armarPie(cd, importeVisible(gg), importeVisible(ut), sub => importeVisible(sub * (proyecto.igv ?? 0))),
  );
  if (sumaPies) return { pie, pies: separados };

  const ggs = prorratear(pie.gg, sinNegativos(exactos.map(({ gg }) => gg)));
  const uts = prorratear(pie.ut, sinNegativos(exactos.map(({ ut }) => ut)));
  const subs = exactos.map(({ cd }, i) => importeVisible(cd + ggs[i]! + uts[i]!));
  const igvs = prorratear(pie.igv, sinNegativos(subs));
  const suma = (campo: "gg" | "ut" | "igv") =>
    importeVisible(separados.reduce((total, separado) => total + separado[campo], 0));
  const [gg, ut, igv] = [suma("gg"), suma("ut"), suma("igv")];
  return {
    pie,
    pies: exactos.map(({ cd }, i) => armarPie(cd, ggs[i]!, uts[i]!, () => igvs[i]!)),
    sumaAlternativa: { gg, ut, igv, tot: importeVisible(cdTotal + gg + ut + igv) },
  };
}

function tasaGeneralGg(proyecto: Proyecto, r: ResultadoMotor, cd: number): number {
  if (proyecto.gg_modo !== "Desagregado") return proyecto.gg ?? 0;
  return cd > 0 ? (r.gastosGenerales?.total ?? 0) / cd : 0;
}
