// Las filas de metrado que salen de asignar un grupo del plano a una partida.
import { r2 } from "@marevia/shared/base/round";
import type { AsignacionGrupo } from "@marevia/shared/metrados/planos";
import { type ElementoPlano, type GrupoPlano, idGrupo } from "./grupos";
import type { PlanoLeido } from "./plano-leido";
import { sustento, textoFila } from "./sustento";

type MedidasFila = Record<"largo" | "ancho" | "alto" | "cdir" | "peso", number | null>;

export interface FilaPlano extends Readonly<MedidasFila> {
  readonly clave: string;
  readonly id: string;
  readonly grupo: string;
  readonly par: string;
  readonly elem: string;
  readonly sust: string;
  readonly und: string;
  readonly metodo: "Longitud" | "Área" | "Volumen" | "Acero" | "Directo";
  /**
   * Null means once; a count of 1 is also stored as null.
   */
  readonly veces: number | null;
  readonly oper?: "Resta";
  /** Un área a la que no se le descuentan los vanos. */
  readonly bruta?: true;
  /** Lo que suma en la planilla. */
  readonly metrado: number;
  /**
   * The same quantity as metrado, computed from the unrounded measure and not rounded itself.
   */
  readonly exacto: number;
}

export type Asignacion = Pick<
  AsignacionGrupo,
  "par" | "medida" | "veces" | "f1" | "f2" | "agrupar" | "bruta"
>;

const MAX_ETIQUETA = 200;
const r4 = (x: number): number => Math.round(x * 10_000) / 10_000;
/**
 * Null, undefined, zero, negative and NaN all become null, so callers can chain defaults with ??.
 */
const positivoO = (v: number | null | undefined): number | null => (v && v > 0 ? v : null);

/** Lo que se mide de un elemento, o de todo el grupo. */
interface Pieza {
  readonly id: string;
  readonly etiqueta: string;
  readonly x: number;
  /**
   * Kilograms per metre; 0 when the element declares none.
   */
  readonly kgm: number;
}
type Medido = Pick<FilaPlano, "metodo"> & Partial<MedidasFila> & { cantidad: number; exacto: number };

const SIN_MEDIDAS: MedidasFila = { largo: null, ancho: null, alto: null, cdir: null, peso: null };

function lineal({ x }: Pieza, { f1, f2 }: Asignacion): Medido {
  const largo = r4(x);
  // A single valid factor becomes the width, whichever of the two it is; alto exists only when
  // both are positive. With x = 5, f2 = 0.15 alone gives an area of 0.75, while f1 = 2 and f2 = 3
  // give a volume of 30.
  const ancho = positivoO(f1) ?? positivoO(f2);
  const alto = positivoO(f1) && positivoO(f2);
  if (ancho === null) return { metodo: "Longitud", largo, cantidad: largo, exacto: x };
  if (alto === null) return { metodo: "Área", largo, ancho, cantidad: largo * ancho, exacto: x * ancho };
  return {
    metodo: "Volumen",
    largo,
    ancho,
    alto,
    cantidad: largo * ancho * alto,
    exacto: x * ancho * alto,
  };
}
function directo({ x }: Pieza, factor = 1): Medido {
  // The factor is applied before rounding, so cdir already includes it and the row shows no
  // separate dimension.
  const cdir = r4(x * factor);
  return { metodo: "Directo", cdir, cantidad: cdir, exacto: x * factor };
}

const MEDIR: Readonly<Record<Asignacion["medida"], (pieza: Pieza, asignacion: Asignacion) => Medido>> = {
  longitud: lineal,
  perimetro: lineal,
  acero(pieza, { f1 }) {
    const largo = r4(pieza.x);
    // For steel, f1 is not a dimension but a weight per metre that replaces the bar's own.
    const peso = positivoO(f1) ?? pieza.kgm;
    return { metodo: "Acero", largo, peso, cantidad: largo * peso, exacto: pieza.x * peso };
  },
  area: (pieza, { f1 }) => directo(pieza, positivoO(f1) ?? 1),
  volumen: pieza => directo(pieza),
  cantidad: pieza => directo(pieza),
  peso: pieza => directo(pieza),
};

const contado = (n: number, nombre: string): string => `(${n} ${nombre}${n > 1 ? "s" : ""})`;
const suma = (valores: readonly number[]): number => valores.reduce((total, v) => total + v, 0);

function piezaDe({ id, etiqueta, m, kgm = 0 }: ElementoPlano, medida: Asignacion["medida"]): Pieza | null {
  // Steel is measured by its length. An element without the requested measure gives null, which
  // the callers drop; a measure of 0 is kept.
  const x = medida === "acero" ? m.longitud : m[medida];
  return x === undefined ? null : { id, etiqueta, x, kgm };
}

/** Una barra de cada lote puede pesar distinto por metro: el grupo pesa lo que suman. */
function pesoComun(piezas: readonly Pieza[]): number {
  // Needs at least one piece; the callers return early when there are none.
  const { kgm } = piezas[0]!;
  if (piezas.every(pieza => pieza.kgm === kgm)) return kgm;
  // Average weighted by length: 10 m at 0.6 and 30 m at 0.8 give 30 / 40 = 0.75. If the lengths
  // add up to 0 the division gives NaN, and the first weight is used.
  return suma(piezas.map(({ x, kgm }) => x * kgm)) / suma(piezas.map(({ x }) => x)) || kgm;
}

export function filasDeAsignacion(
  plano: PlanoLeido,
  grupo: GrupoPlano,
  asignacion: Asignacion,
  und = "",
): FilaPlano[] {
  const { medida, f1, agrupar, bruta } = asignacion;
  let piezas = grupo.elementos.flatMap(elemento => piezaDe(elemento, medida) ?? []);
  // A bar of unknown weight would add a row of 0 kg, so it is dropped unless f1 supplies the
  // weight.
  if (medida === "acero") piezas = piezas.filter(({ kgm }) => kgm > 0 || positivoO(f1));
  if (piezas.length === 0) return [];
  if (agrupar) {
    const etiqueta = `${grupo.titulo} ${contado(piezas.length, "elemento")}`;
    const x = suma(piezas.map(pieza => pieza.x));
    // Label, sum and common weight are all taken from the separate pieces before this single one
    // replaces them.
    piezas = [{ id: idGrupo(grupo.clave), etiqueta, x, kgm: pesoComun(piezas) }];
  }
  const fila = armador(plano, grupo, asignacion, und);
  return piezas.map(pieza => {
    const medido = fila(pieza, MEDIR[medida](pieza, asignacion));
    return bruta ? { ...medido, bruta } : medido;
  });
}

/** Lo que un grupo de vanos descuenta de la partida. */
export function filasDeVanos(
  plano: PlanoLeido,
  vanos: GrupoPlano,
  asignacion: Asignacion,
  und = "",
): FilaPlano[] {
  let piezas = vanos.elementos.flatMap(elemento => piezaDe(elemento, "area") ?? []);
  if (piezas.length === 0) return [];
  if (asignacion.agrupar) {
    const etiqueta = `${vanos.titulo} ${contado(piezas.length, "vano")}`;
    piezas = [{ id: idGrupo(vanos.clave), etiqueta, x: suma(piezas.map(({ x }) => x)), kgm: 0 }];
  }
  const fila = armador(plano, vanos, asignacion, und);
  return piezas.map(pieza => {
    // directo gets no factor, so f1 and f2 of the wall do not alter the opening; veces still
    // applies through armador.
    const vano = fila({ ...pieza, etiqueta: `Vano: ${pieza.etiqueta}` }, directo(pieza));
    // Both totals change sign, while cdir stays positive.
    return { ...vano, oper: "Resta", metrado: -vano.metrado, exacto: -vano.exacto };
  });
}

function armador(plano: PlanoLeido, grupo: GrupoPlano, { par, veces: dadas }: Asignacion, und: string) {
  // Multiplying by 1 changes nothing, so 1 is stored as null and read back as 1 below.
  const veces = positivoO(dadas) === 1 ? null : positivoO(dadas);
  // SIN_MEDIDAS is spread first so that dimensions the method does not use stay null. Rounding to
  // metrado comes after multiplying by veces.
  return ({ id, etiqueta }: Pieza, { cantidad, exacto, ...medidas }: Medido): FilaPlano => ({
    clave: `${plano.huella}|${id}|${par}`,
    id,
    grupo: grupo.clave,
    par,
    elem: textoFila(etiqueta, MAX_ETIQUETA),
    sust: sustento(plano.archivo, plano.huella, id),
    und,
    veces,
    ...SIN_MEDIDAS,
    ...medidas,
    metrado: r2((veces ?? 1) * cantidad),
    exacto: (veces ?? 1) * exacto,
  });
}
