// Las tablas con que se empieza el costo de la hora-hombre. Las tasas por póliza o por obra se ajustan.
import { type Fila, LISTAS } from "@marevia/shared/catalogo";

/**
 * A row as the catalogue defines it, minus what depends on the project: the position is given when
 * the table is loaded, after the rows already there.
 */
export type CategoriaMo = Omit<Fila<"mo_categorias">, "id" | "ord">;
export type ComponenteMo = Omit<Fila<"mo_componentes">, "id" | "ord">;

/**
 * "texto" is what each 2026 category stores as its validity; it repeats the two dates, so the
 * three must change together.
 */
export const VIGENCIA_2026 = {
  desde: "2026-01-01",
  hasta: "2026-12-31",
  texto: "01/01/2026 al 31/12/2026",
} as const;
export const FUENTE_2026 = "R.M. 197-2025-TR (Convención CAPECO–FTCCP 2026)";

/** Sobre qué se aplica un beneficio o aporte. */
export const [BASE_JORNAL, BASE_JORNAL_BUC, BASE_REM_AFECTA, BASE_POR_DIA] = LISTAS.baseMO;

// ——— Construcción civil 2026 ———

const categoria2026 = (cat: string, jornal: number, buc: number, bae = ""): CategoriaMo => ({
  cat,
  jornal,
  buc,
  movilidad: 8.6,
  jornada: 8,
  fuente: `${FUENTE_2026}; BUC: R.D. 155-94-DPSC${bae}`,
  vigencia: VIGENCIA_2026.texto,
});
/**
 * Daily wage and BUC, the latter as a fraction of the wage: for Operario 89.30 × 0.32 = 28.58 a
 * day. The mobility and the eight-hour day are the same for all three.
 */
export const CATEGORIAS_2026: readonly CategoriaMo[] = [
  categoria2026("Operario", 89.3, 0.32),
  categoria2026("Oficial", 69.75, 0.3),
  categoria2026("Peón", 62.8, 0.3),
];

/** Bonificación por alta especialización, como fracción del jornal básico. */
export const BAE_TASAS_2026 = [
  ["Operario equipo mediano", 0.08],
  ["Topógrafo", 0.09],
  ["Operario equipo pesado", 0.1],
  ["Operario electromecánico", 0.15],
] as const;
/**
 * Rounds to a whole percentage: 0.15 gives "15 %", but a rate such as 0.0045 would read "0 %", so
 * it suits only rates in whole points.
 */
export const enPorcentaje = (tasa: number): string => `${Math.round(tasa * 100)} %`;
/**
 * These share the wage and BUC of Operario. The bonus is only mentioned in the source text; its
 * amount comes from the component that "cargarBae2026" adds for the category, so the row alone
 * would cost the same as an Operario.
 */
export const CATEGORIAS_BAE_2026: readonly CategoriaMo[] = BAE_TASAS_2026.map(([cat, tasa]) =>
  categoria2026(cat, 89.3, 0.32, `; BAE ${enPorcentaje(tasa)}`),
);

/**
 * A short form for writing the tables: the value and the source may be left out.
 */
type Componente = readonly [comp: string, base: string, valor?: number, fuente?: string];
/**
 * A missing value becomes null, which means "still to be registered" and is what "completarLey"
 * looks for. The operator ?? keeps a written 0 as a real value.
 */
const paraTodas = ([comp, base, valor, fuente]: Componente): ComponenteMo => ({
  comp,
  base,
  valor: valor ?? null,
  aplica: "Todas",
  fuente: fuente ?? null,
});

const TABLA_FTCCP = "Tabla salarial FTCCP 2026";
/** Los que no tienen valor dependen de una ley o de una póliza que el usuario registra. */
export const COMPONENTES_2026: readonly ComponenteMo[] = (
  [
    ["CTS (indemnización por tiempo de servicios)", BASE_JORNAL, 0.15, TABLA_FTCCP],
    ["Vacaciones", BASE_JORNAL, 0.1, TABLA_FTCCP],
    ["Fondo de Capacitación (aporte del empleador)", BASE_JORNAL, 0.0045, FUENTE_2026],
    ["Gratificaciones (Fiestas Patrias y Navidad: 40 jornales cada una)", BASE_JORNAL],
    ["Bonificación extraordinaria Ley 30334 (9 % de la gratificación)", BASE_JORNAL],
    ["Descanso dominical y feriados", BASE_JORNAL],
    ["Asignación escolar", BASE_JORNAL],
    ["EsSalud", BASE_REM_AFECTA],
    ["SCTR (salud y pensión)", BASE_REM_AFECTA],
    ["Seguro Vida Ley", BASE_REM_AFECTA],
    ["EsSalud +Vida", BASE_POR_DIA],
    ["Overol (2 und/año, R.D. 777-87-DR-LIM)", BASE_POR_DIA],
  ] satisfies Componente[]
).map(paraTodas);

/** Costo por día del ejemplo de edificación de 2026. */
export const DIA_EJEMPLO: Readonly<Record<string, number>> = {
  Operario: 231.52,
  Oficial: 181.26,
  Peón: 164.11,
};

/**
 * What "completarLey" writes in a component that has a name but no value.
 */
interface ReferenciaLey {
  /** Sobre el nombre del componente: gana la primera que cumple. */
  nombre: RegExp;
  /**
   * A fraction of the base, or an amount of money when the base is a sum per day: 0.09 is 9 %,
   * while 0.6 for the overalls is 0.60 a day.
   */
  valor: number;
  /**
   * Given only when the rate makes sense on one base; if absent, the component keeps the one it
   * has.
   */
  base?: string;
  /**
   * Used only if the component has no source of its own.
   */
  fuente: string;
}
/**
 * The order matters: "EsSalud +Vida" also matches the plain EsSalud pattern, so its entry must
 * come first; otherwise it would get 9 % of the remuneration instead of 0.17 a day. The patterns
 * have no "g" flag, so testing them over many rows keeps no position between calls.
 */
export const REF_LEY: readonly ReferenciaLey[] = [
  {
    nombre: /^gratificaciones/i,
    valor: 0.2222,
    fuente: "Ley 29351 / Convención CAPECO–FTCCP (40 jornales ÷ 180 días)",
  },
  { nombre: /ley 30334/i, valor: 0.02, fuente: "Ley 30334 (9 % sobre gratificación: 0.09 × 22.22 %)" },
  {
    nombre: /descanso dominical/i,
    valor: 0.2155,
    fuente: "D. Leg. 713 (dominical + 16 feriados no laborables CAPECO 2026)",
  },
  {
    nombre: /asignaci[óo]n escolar/i,
    valor: 0.25,
    base: BASE_JORNAL,
    fuente: "Convención CAPECO–FTCCP (30 jornales/año × 3 hijos ref. = 25 % JB; ajuste según cuadrilla)",
  },
  {
    nombre: /^essalud\s*\+\s*vida/i,
    valor: 0.17,
    base: BASE_POR_DIA,
    fuente: "EsSalud +Vida (póliza mensual ÷ 30 días)",
  },
  {
    nombre: /^essalud/i,
    valor: 0.09,
    base: BASE_REM_AFECTA,
    fuente: "Ley 26790, art. 6 (9 % empleador sobre remuneración afecta)",
  },
  {
    nombre: /^sctr/i,
    valor: 0.03,
    base: BASE_REM_AFECTA,
    fuente: "Ley 26790 / D.S. 003-98-SA (salud y pensión ref. CAPECO 3 %; ajuste según póliza)",
  },
  {
    nombre: /vida ley/i,
    valor: 0.0053,
    base: BASE_REM_AFECTA,
    fuente: "D. Leg. 688 / D.S. 009-2020-TR (tasa referencial; ajuste según póliza)",
  },
  { nombre: /^overol/i, valor: 0.6, base: BASE_POR_DIA, fuente: "R.D. 777-87-DR-LIM (2 overoles/año ref.)" },
];

// ——— Plantilla internacional ———

export const CATEGORIAS_INTERNACIONAL: readonly CategoriaMo[] = (
  [
    ["Operario", 40],
    ["Oficial", 32],
    ["Peón", 24],
  ] as const
).map(([cat, jornal]) => ({
  cat,
  jornal,
  buc: 0,
  movilidad: 0,
  jornada: 8,
  fuente: "Plantilla base internacional (ajustar según convenio o nómina local)",
  vigencia: "Vigente",
}));

const SEGUN_LEY = "Referencial editable según legislación laboral local";
/**
 * Every row has a value, even the 0 of the last one, so after loading this template "completarLey"
 * finds nothing to fill in. For Operario the rates on the wage add up to 0.4366: 40 + 17.46 =
 * 57.46 a day, or 7.18 an hour over eight hours.
 */
export const COMPONENTES_INTERNACIONAL: readonly ComponenteMo[] = (
  [
    ["Prestaciones / cesantías / indemnización", BASE_JORNAL, 0.12, SEGUN_LEY],
    ["Vacaciones y prima vacacional", BASE_JORNAL, 0.0833, SEGUN_LEY],
    ["Aguinaldo / primas legales", BASE_JORNAL, 0.0833, SEGUN_LEY],
    ["Seguridad social y salud (aporte empleador)", BASE_JORNAL, 0.12, SEGUN_LEY],
    ["Seguro de riesgos laborales / accidentes", BASE_JORNAL, 0.03, "Referencial editable según póliza"],
    ["Dotación, EPP y otros aportes", BASE_POR_DIA, 0, "Ajustar según cuadrilla"],
  ] satisfies Componente[]
).map(paraTodas);
