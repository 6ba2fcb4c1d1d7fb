// Una obra de tres meses para las pruebas del calendario: S/ 100,000 de costo directo, 10 % de gastos generales,
// 5 % de utilidad y un índice que sube 1 %, 5 % y 6 %.
import type { CalcAvance, CalcPrograma, FilaMonomio, ManualPeriodo, ResultadoReajuste } from "../../tipos";
import { type Campos, preparar, proyecto, tabla } from "../obra-de-prueba";
import { Cal, type DatosCalendario } from "./cal";

const PROYECTO: Campos = {
  nombre: "Puente",
  codigo: "OB-7",
  moneda: "PEN",
  regimen: "Ley 32069",
  inicio: "2025-01-01",
  plazo: 90,
  corte: 3,
  gg: 0.1,
  ut: 0.05,
  igv: 0.18,
  reaj: "Sí",
  reaj_base: "Valorización (CD+GG+U)",
  reaj_atraso: "Solo mientras la obra está atrasada (Formato 09 MTC)",
  ded_ad: "Sí",
  ad_dir: 11_500,
  ad_mat: 23_000,
  mono_mat: 1,
  amort: "Proporcional",
  ret: 0.05,
  ret_base: "Total con IGV",
};

const SIN_INGRESOS: ManualPeriodo = {
  adirm: null,
  amatm: null,
  rregm: null,
  aavm: null,
  davm: null,
  drajm: null,
  drdoc: null,
};

export interface Meses {
  proyecto?: Campos;
  /** Costo directo ejecutado y programado de cada período. */
  ejecutado?: readonly number[];
  programado?: readonly number[];
  /** K de cada período; sus índices son K × 100 y los de los adelantos, 100. */
  k?: readonly number[];
  monomio?: Partial<FilaMonomio>;
  manual?: { readonly [per: number]: Partial<ManualPeriodo> };
  /** Tablas de la obra que la prueba necesita. */
  tablas?: { readonly [clave: string]: readonly Campos[] };
  d?: Partial<DatosCalendario>;
}

/** El primer monomio lleva toda la fórmula, salvo lo que la prueba cambie. */
export function reajusteDePrueba(
  k: readonly number[],
  np: number,
  primero: Partial<FilaMonomio> = {},
): ResultadoReajuste {
  const kP = Array.from({ length: np }, (_, i) => k[i] ?? "");
  const monomio = (num: number): FilaMonomio => ({
    num,
    elem: num === 1 ? "Acero" : null,
    iu: num === 1 ? "03" : null,
    coef: num === 1 ? 1 : null,
    io: 100,
    iad: 100,
    iam: 100,
    iaav: 100,
    iu_dic25: null,
    idx: kP.map(x => (x === "" ? null : x * 100)),
  });
  return {
    rows: [{ ...monomio(1), ...primero }, ...Array.from({ length: 7 }, (_, i) => monomio(i + 2))],
    est: [],
    sumaCoef: 1,
    estado: "OK",
    terms: [],
    kIad: 1,
    kIam: 1,
    kIaav: 1,
    kP,
    tipos: [],
    kMes: [],
  };
}

export function datosDePrueba(m: Meses) {
  const {
    ejecutado = [30_000, 40_000, 30_000],
    programado = [60_000, 20_000, 20_000],
    k = [1.01, 1.05, 1.06],
  } = m;
  const tablas = Object.fromEntries(Object.entries(m.tablas ?? {}).map(([clave, f]) => [clave, tabla(f)]));
  const { ctx, filas } = preparar({ ...tablas, proyecto: proyecto({ ...PROYECTO, ...m.proyecto }) });
  const avances = ejecutado.map((cd, i) => ({ per: i + 1, cd }) as CalcAvance);
  const prg: CalcPrograma = { mvig: 0, est: "OK", mprog: 0, ini: 1, p: programado };
  const d: DatosCalendario = {
    prgC: [prg],
    avRows: Object.assign(avances, { alDia: [] }),
    cieByPer: new Map(filas("cierres").map(f => [Number(f.per), f])),
    integ: Array.from({ length: ctx.np }, () => "Íntegro"),
    rj: reajusteDePrueba(k, ctx.np, m.monomio),
    costos: [],
    xVori: 115_000,
    xCDvig: 100_000,
    xTotOri: 135_700,
    xTotVig: 135_700,
    xVvig: 115_000,
    manual: new Map(
      Object.entries(m.manual ?? {}).map(([per, x]) => [Number(per), { ...SIN_INGRESOS, ...x }]),
    ),
    ...m.d,
  };
  return { ctx, d };
}

export function calDePrueba(m: Meses): Cal {
  const { ctx, d } = datosDePrueba(m);
  return new Cal(ctx, d);
}
