// Un adicional de obra: el subdren que pidió un afloramiento de agua detrás del primer pabellón.
import type { Capitulos, Registro } from "./tipos";

/**
 * Holds one additional work as plain constants: its paperwork, its work items, the measurements
 * behind them and the overheads it adds. The item codes tie these together: a code described in
 * PARTIDAS is measured in METRADOS under the same key and scheduled by the ADICIONAL group of
 * gestion.ts. Nothing is computed here, so a code or text repeated elsewhere has to be changed by
 * hand in each place.
 */
export const DOCUMENTO = {
  cod: "AD-01",
  causal: "Causa no previsible",
  f_necesidad: "2026-05-09",
  f_informe_sup: "2026-05-12",
  f_presenta: "2026-05-15",
  f_opinion_proy: "2026-05-18",
  f_opinion_sup: "2026-05-20",
  elabora: "Contratista",
  resolucion: "R.G.M. N° 033-2026-MDT",
  res_fecha: "2026-05-26",
  autoridad: "Gerencia municipal",
  plazo_dias: 12,
  f_infobras: "2026-05-28",
  f_08a: "2026-05-28",
} as const satisfies Registro<"modif_docs">;

/**
 * The desc is the same text as ADICIONAL.nombre in gestion.ts and spells out DOCUMENTO.cod.
 * Neither is derived, so a new code must be typed in both.
 */
export const SUBPRESUPUESTO = { cod: "004", desc: "Adicional AD-01: subdren del pabellón 1" } as const;
export const ACTA = "Acta 01 del 14/05/2026";
/** La fianza del contrato crece con él. */
export const AMPLIACION_DE_FIANZA = { fecha: "2026-05-27", doc: "Endoso 1 de la CF-0001" } as const;
/** Se ejecuta en junio, el tercer mes. */
export const MES = 3;

/** Por el código de cada partida; su ítem dentro del adicional es su lugar. */
export const PARTIDAS: Capitulos = {
  "AD1-01": {
    desc: "Excavación manual de zanja para subdren",
    und: "m3",
    rend: 4,
    cuadrilla: { peon: 1 },
  },
  "AD1-02": {
    desc: "Filtro de piedra mediana para subdren",
    und: "m3",
    rend: 8,
    cuadrilla: { oficial: 1, peon: 2 },
    materiales: { piedraMediana: 1.05 },
  },
  "AD1-03": {
    desc: 'Tubería de PVC de 4" perforada en obra',
    und: "m",
    rend: 40,
    cuadrilla: { operario: 1, peon: 1 },
    materiales: { tuboDesague4: 1.05, accesorioDesague4: 0.1, pegamentoPvc: 0.005 },
  },
};

/**
 * Width and height can be left out. The pipe of AD1-03 is measured in metres and gives just 36 + 9
 * = 45 m, while the trench of AD1-01, in m3, needs all three sides: 36 × 0.6 × 1.2 + 9 × 0.5 × 0.8
 * = 29.52.
 */
type Medida = Pick<Registro<"metrados">, "elem" | "veces" | "largo" | "ancho" | "alto">;

export const LAMINA = "AD-01";
export const METRADOS: Readonly<Record<keyof typeof PARTIDAS, readonly Medida[]>> = {
  "AD1-01": [
    { elem: "Detrás del pabellón 1", veces: 1, largo: 36, ancho: 0.6, alto: 1.2 },
    { elem: "Descarga al canal", veces: 1, largo: 9, ancho: 0.5, alto: 0.8 },
  ],
  "AD1-02": [{ elem: "Detrás del pabellón 1", veces: 1, largo: 36, ancho: 0.6, alto: 0.8 }],
  "AD1-03": [
    { elem: "Detrás del pabellón 1", veces: 1, largo: 36 },
    { elem: "Descarga al canal", veces: 1, largo: 9 },
  ],
};

/**
 * The second line charges a quarter of the resident engineer's month, 0.25 × 8000 = 2000, at the
 * same monthly price as in gastos-generales.ts. Its two spreads share no key, so neither
 * overwrites the other.
 */
export const GASTOS: readonly Registro<"gg_desagregado">[] = [
  {
    tipo: "Fijo",
    rubro: "Control de calidad",
    desc: "Granulometría del filtro",
    und: "glb",
    cant: 1,
    pu: 180,
  },
  {
    ...{ tipo: "Variable", rubro: "Personal técnico", desc: "Residente de obra", und: "mes" },
    ...{ cant: 1, vinc: "Sí", part: 0.25, pu: 8000 },
  },
];
