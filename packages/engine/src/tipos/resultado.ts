// El resultado publicado del motor. Un valor con error sale como el texto "#N/A".

import type { Salida } from "../util/salida";
import type {
  CalcApu,
  CalcContrato,
  CalcInsumo,
  CalcMetrado,
  CalcModificacion,
  CalcRecurso,
  Capitulo,
  Columna,
  DesagregadoGg,
  FilaPropuesta,
  IndiceMonomio,
  MonomioPropuesto,
} from "./calculo";
import type {
  ClaveResumen,
  NumeroCalendario,
  NumeroCalendarioV2,
  NumeroPenalidad,
} from "./columnas-calendario";
import type {
  CalcDetalleCierre,
  CalcLineaValorizacion,
  ClaveCierre,
  ClaveDerecha,
  ClaveIzquierda,
  ClaveKpi,
  DetallePenalidades,
  EjecutadoAbierto,
  FilaReajusteDiferido,
  ModoPeriodo,
  PagoDelPeriodo,
  ParteValorizada,
} from "./control";

type ConId = { id: string };
/** Unas columnas calculadas como salen: las de texto, y las demás con un número o un aviso. */
type Publicada<C, Textos extends keyof C> = { [K in keyof C]: K extends Textos ? string : Salida };

export interface ConfigCalculo {
  fechaEvaluacion: string;
  estado: string;
  ok: boolean;
  mensaje: string;
  corte: Salida;
  /** Fin del plazo, fecha ISO. */
  fin: string | null;
  /** Períodos del plazo. */
  np: Salida;
  identificacion: string;
  /** Períodos del cálculo, de 36 a 60. */
  horizonte: number;
  atraso?: true;
  /** Períodos valorizables de una obra atrasada. */
  nv?: number;
  culminacion?: string | null;
  diasAtraso?: number | null;
  culminacionFalta?: true;
  ultimoAvance?: string | null;
  reajDif?: true;
  inei?: true;
  /** Modo de hoy; solo en la versión 2. */
  modo?: ModoPeriodo;
}

export type RecursoCalculado = ConId & Publicada<CalcRecurso, "est">;

export interface PartidaCalculada {
  id: string;
  met: Salida;
  pu: Salida;
  parc: Salida;
  est: string;
  niv: Salida;
  cap: string;
  parcp: Salida;
  ordcap: Salida;
  idx: Salida;
  jore: Salida;
  padre: string;
}

export type ApuCalculado = ConId &
  Publicada<CalcApu, "desc" | "tipo" | "und" | "est"> & {
    clave: string;
    /** Posición, desde 1, del recurso y de la partida. */
    frec: Salida;
    fpar: Salida;
  };

export type MetradoCalculado = ConId & Publicada<CalcMetrado, "und" | "est">;

export type CapituloPresupuesto = Publicada<Omit<Capitulo, "subp">, "item" | "desc"> & { subp?: string };

export interface DetallePresupuesto {
  id: string;
  item: string;
  desc: string;
  und: string;
  met: Salida;
  pu: Salida;
  parc: Salida;
}

export interface HojaPresupuesto {
  estimado: Columna<Salida>;
  original: Columna<Salida>;
  vigente: Columna<Salida>;
  diferencia: Columna<Salida>;
  capitulos: CapituloPresupuesto[];
  /** Lo que cada columna tiene fuera de los capítulos. */
  sinCapitulo: { est: Salida; ori: Salida; vig: Salida; dif: Salida };
  detalle: readonly DetallePresupuesto[];
}

export type InsumoCalculado = ConId & Publicada<CalcInsumo, "cod" | "desc" | "tipo" | "und" | "iu">;

export type IndicePropuesto = ConId & Publicada<FilaPropuesta, "iu" | "desc" | "clave">;

export type MonomioFormula = Publicada<Omit<MonomioPropuesto, "num">, "iu" | "desc" | "estado"> & {
  num: number;
  indice: IndiceMonomio;
};

export interface HojaPolinomica {
  filas: IndicePropuesto[];
  sinIu: { costo: Salida; inc: Salida; rank: Salida; clave: string };
  monomios: MonomioFormula[];
  suma: Salida;
  sinMonomio: Salida;
  estado: string;
  /** Gastos generales y utilidad de sus partidas, sobre el costo directo. */
  tasas: { gg: Salida; ut: Salida };
}

export interface HojaPolinomicaFormula extends HojaPolinomica {
  formula: string;
  partidas: string[];
}

export type ContratoCalculado = ConId & Publicada<Omit<CalcContrato, "cpres">, "cap" | "val">;

export type ModificacionCalculada = ConId & Publicada<CalcModificacion, "val">;

export interface ProgramaCalculado {
  id: string;
  mvig: Salida;
  mprog: Salida;
  est: string;
  p: Salida[];
}

export type FilaCalendario = {
  per: number;
  ini: string | null;
  fin: string | null;
  mes: string;
  estado: string;
  ch_mes: string;
  val: string;
  adirm: number | null;
  amatm: number | null;
  rregm: number | null;
} & { [K in NumeroCalendario]: Salida } & {
  [K in NumeroCalendarioV2 | NumeroPenalidad | "rsugp" | "dmatA" | "rigv"]?: Salida;
} & {
  aavm?: number | null;
  davm?: number | null;
  drajm?: number | null;
  drdoc?: string | null;
  /** Montos del período que se ingresaron a mano: "aav", "dav", "dr". */
  ingresados?: string[];
  /** Modo del cierre; solo en un período cerrado de la versión 2. */
  modo?: ModoPeriodo;
  bfad?: string;
  bprog?: string;
  amatPor?: string;
  /** Qué cambió después del cierre. */
  huella?: { formula: boolean; indices: boolean };
};

export interface HojaReajuste {
  monomios: { num: number; est: string }[];
  sumaCoef: Salida;
  estado: string;
  terminos: { num: number; elem: string; iad: Salida; iam: Salida; iaav?: Salida; p: Salida[] }[];
  k: { iad: Salida; iam: Salida; p: Salida[] };
  kaDir: Salida;
  kaMat: Salida;
  kaAv?: Salida;
  kMes?: (number | null)[];
  imaImoMat?: Salida;
  formulasAd?: FormulaAdicionalPublica[];
}

export interface FormulaAdicionalPublica {
  formula: string;
  /** En un mes cerrado, con el K y el reajuste de su cierre. */
  periodos: { per: number; base: Salida; k: Salida; reaj: Salida }[];
  monomios: { num: number; est: string }[];
  sumaCoef: Salida;
  estado: string;
  terminos: HojaReajuste["terminos"];
  k: { iad: Salida; iaav: Salida; p: Salida[] };
}

export interface AvanceCalculado {
  id: string;
  per: Salida;
  pu: Salida;
  cvig: Salida;
  acum: Salida;
  cval: Salida;
  cd: Salida;
  val: string;
  fcon: Salida;
  vq: Salida;
}

export interface Firmas {
  residente: string;
  supervisor: string;
}

/** Lo que una línea solo trae cuando difiere de lo vigente o queda algo por aprobar. */
type SoloSiDifiere = "cant_pend" | "m_pend" | "cpres" | "cval_acum" | "cval_ant";
export type LineaValorizacion = Publicada<
  Omit<CalcLineaValorizacion, SoloSiDifiere>,
  "item" | "cod" | "desc" | "und" | "est"
> & { [C in Exclude<SoloSiDifiere, "m_pend">]?: number } & { m_pend?: Salida };

export interface HojaValorizacion {
  partes?: ParteValorizada[];
  titulo: string;
  fechas: string;
  resumen: { [K in ClaveResumen]: Salida };
  nota: string;
  firmas: Firmas;
  modo?: ModoPeriodo;
  totales: { mvig: Salida; m_ant: Salida; m_act: Salida; m_acum: Salida; m_pend?: number };
  totalPeriodo: Salida;
  lineas: readonly LineaValorizacion[];
}

export interface HojaInforme {
  titulo: string;
  izquierda: { [K in ClaveIzquierda]: Salida };
  derecha: { [K in ClaveDerecha]: Salida };
  lectura: string;
  firmas: Firmas;
}

export interface FilaRevision {
  comprobacion: string;
  resultado: Salida;
  criterio: string;
  bloquea: "Sí" | "No";
  estado: string;
  hoja: string;
}

export interface HojaRevision {
  checks: FilaRevision[];
  bloqueos: Salida;
  mensaje: string;
}

export type FilaDetalleCierre = Publicada<
  CalcDetalleCierre,
  "cod" | "item" | "desc" | "und" | "idc" | "clave"
>;

type TextoCierre = "version" | "mes" | "resp" | "obs" | "tipoidx" | "estado";
export type ResumenCierre = { fecha: string | null } & { [K in TextoCierre]: string } & {
  [K in Exclude<ClaveCierre, TextoCierre | "fecha">]: Salida;
};

export interface HojaCierre {
  estado: string;
  listo: boolean;
  condiciones: { condicion: string; estado: string }[];
  periodo: Salida;
  resumen: ResumenCierre;
  detalle: readonly FilaDetalleCierre[];
}

export interface HojaLiquidacion {
  filas: { clave: string; rotulo: string; seccion: string; valor: Salida }[];
  valores: { [clave: string]: Salida };
  estado: string;
  firmas: Firmas;
  abiertos: readonly EjecutadoAbierto[];
  /** El que retuvo el cliente al pagar. */
  igvRetenido: readonly PagoDelPeriodo[];
  penalidades?: DetallePenalidades;
  reajusteDiferido?: FilaReajusteDiferido[];
}

export interface Grafico {
  titulo: string;
  categorias: string[];
  series: { nombre: string; valores: Salida[] }[];
}

export interface HojaPanel {
  titulo: string;
  estado: string;
  kpis: { [K in ClaveKpi]: Salida } & { [K in `${ClaveKpi}Sub`]: string };
  graficos: { avance: Grafico; cdPeriodo: Grafico; capitulos: Grafico; costoTipo: Grafico };
}

export interface ResultadoMotor {
  /** Versión de las reglas de cálculo. */
  reglas: string;
  config: ConfigCalculo;
  recursos: readonly RecursoCalculado[];
  partidas: readonly PartidaCalculada[];
  apu: readonly ApuCalculado[];
  metrados: readonly MetradoCalculado[];
  presupuesto: HojaPresupuesto;
  insumos: readonly InsumoCalculado[];
  polinomica: HojaPolinomica;
  /** Una propuesta por fórmula; solo cuando el presupuesto tiene varias. */
  polinomicas?: HojaPolinomicaFormula[];
  contrato: readonly ContratoCalculado[];
  modificaciones: {
    filas: readonly ModificacionCalculada[];
    adicionales: Salida;
    deductivos: Salida;
    neto: Salida;
  };
  programa: readonly ProgramaCalculado[];
  calendario: FilaCalendario[];
  reajuste: HojaReajuste;
  avances: readonly AvanceCalculado[];
  valorizacion: HojaValorizacion;
  costos: { id: string; per: Salida; est: string }[];
  cobros: { id: string; val: string }[];
  bitacora: { id: string; idx: Salida }[];
  informe: HojaInforme;
  revision: HojaRevision;
  cierre: HojaCierre;
  cierres: { per: number; ctrlv: Salida; integ: string; avq: string }[];
  liquidacion: HojaLiquidacion;
  panel: HojaPanel;
  /** Códigos de las filas válidas, para las listas de elección. */
  listas: { readonly [K in "partidas" | "recursos" | "contrato" | "bitacora"]: readonly string[] };
  gastosGenerales?: DesagregadoGg;
}
