// Las huellas que guarda un cierre con reajuste: revelan que su fórmula o sus índices cambiaron después.
// No son una firma.

import { clave, texto } from "@marevia/shared/base/leer";
import { usadoDelCierre } from "@marevia/shared/cierres/bases";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { ENLACES_DE_BASE } from "@marevia/shared/cierres/formulas";
import type { FilaEntrada } from "../entrada";
import type { ObraInput } from "../tipos";
import { isnum } from "../util/xl";
import { perDe } from "./cerrados";
import { FORMULA_BASE, formulaPorSubp } from "./formulas";

/** "h1" es la de los primeros cierres, que no miraba los adelantos. */
export type VersionHuella = "h1" | "h2";

type Fila = { readonly [campo: string]: unknown };
type Normal = string | number | null;

const campos = (lista: string): readonly string[] => lista.trim().split(/\s+/);

export const CAMPOS_HUELLA_FORMULA_H1 = campos("formula num elem iu iu2 iu3 coef io io2 io3 w1 w2 w3");
export const CAMPOS_KA = {
  directo: campos("iad iad2 iad3"),
  materiales: campos("iam iam2 iam3"),
  avance: campos("iaav iaav2 iaav3"),
} as const;
export const CAMPOS_HUELLA_FORMULA = [
  ...CAMPOS_HUELLA_FORMULA_H1,
  ...ENLACES_DE_BASE,
  ...Object.values(CAMPOS_KA).flat(),
];
/** Con qué se amortiza un adelanto para materiales. */
export const CAMPOS_DEL_ADELANTO = campos("mono iam");
export const FECHA_AD = {
  directo: "fecha_ad_dir",
  materiales: "fecha_ad_mat",
  avance: "fecha_ad_av",
} as const;
export const CAMPOS_HUELLA_PROYECTO = ["base_io", ...Object.values(FECHA_AD)];
export const CAMPOS_HUELLA_ADELANTO = campos("tipo mono monto fecha iam");
const VALORES_INDICE = campos("valor valor2 valor3");
export const CAMPOS_HUELLA_INDICE = ["formula", "num", ...VALORES_INDICE];

const AMORTIZADO = { directo: "adir", materiales: "amat", avance: "aav" } as const;
const ADELANTOS = ["directo", "materiales", "avance"] as const;

/** cyrb53 con semilla 0, en hexadecimal. */
export function hash(s: string): string {
  let h1 = 0xdeadbeef;
  let h2 = 0x41c6ce57;
  for (let i = 0; i < s.length; i++) {
    const c = s.charCodeAt(i);
    h1 = Math.imul(h1 ^ c, 0x9e3779b1);
    h2 = Math.imul(h2 ^ c, 0x5f356495);
  }
  const mezclar = (a: number, b: number) =>
    Math.imul(a ^ (a >>> 16), 0x85ebca6b) ^ Math.imul(b ^ (b >>> 13), 0xc2b2ae35);
  h1 = mezclar(h1, h2);
  h2 = mezclar(h2, h1);
  return (2 ** 32 * (h2 & 0x1fffff) + (h1 >>> 0)).toString(16).padStart(14, "0");
}

const norm = (v: unknown): Normal => (typeof v === "number" ? v : texto(v) || null);

const comparar = (a: string, b: string): number => (a === b ? 0 : a < b ? -1 : 1);

/**
 * Las filas en un orden que no depende de la tabla. Los textos se comparan por código y no por idioma: otra
 * máquina debe obtener la misma huella.
 */
const ordenar = (filas: Normal[][]): Normal[][] =>
  filas.sort(
    (a, b) =>
      comparar(texto(a[0]), texto(b[0])) ||
      Number(a[1] ?? 0) - Number(b[1] ?? 0) ||
      comparar(JSON.stringify(a), JSON.stringify(b)),
  );

/**
 * Las fórmulas que reajustan las partidas con avance en un cierre; "" es la del contrato. Sin otras fórmulas no
 * se llega a pedir su detalle.
 */
export function formulasDelCierre(
  input: ObraInput,
  detalle: () => readonly Fila[],
  version: VersionHuella = "h2",
): Set<string> {
  const formulas = new Set([""]);
  const nombres = new Map<string, string>();
  for (const m of input.reajusteMonomios) {
    const nombre = texto(m.formula);
    if (nombre !== "" && isnum(m.coef)) nombres.set(clave(nombre), nombre);
  }
  if (version === "h2" && nombres.size === 0) return formulas;

  const conAvance = new Map(
    detalle()
      .filter(d => isnum(d.cacum) && d.cacum !== 0)
      .map(d => [clave(d.cod), d] as const),
  );
  const porSubp = formulaPorSubp(input);
  for (const f of input.contrato) {
    const d = conAvance.get(clave(f.cod));
    if (!d) continue;
    const documento = texto(f.origen) === "Adicional" ? texto(f.doc) : "";
    if (version === "h1") {
      formulas.add(documento);
      continue;
    }
    const deSubp = clave(porSubp.get(clave(d.subp) || clave(f.subp)) ?? FORMULA_BASE);
    const propia = nombres.get(clave(documento)) ?? (deSubp === FORMULA_BASE ? "" : nombres.get(deSubp));
    if (propia) formulas.add(propia);
  }
  return formulas;
}

/** El período de un cierre y lo que amortizó de cada adelanto: los que aún no contaban quedan fuera. */
export interface AlcanceHuella {
  readonly per: number;
  readonly adir?: unknown;
  readonly amat?: unknown;
  readonly aav?: unknown;
}

const amortizo = (alcance: AlcanceHuella, cual: keyof typeof AMORTIZADO): boolean => {
  const monto = alcance[AMORTIZADO[cual]];
  return isnum(monto) && monto !== 0;
};

export function huellaFormula(
  input: ObraInput,
  formulas: ReadonlySet<string>,
  version: VersionHuella = "h2",
  alcance: AlcanceHuella | null = null,
): string {
  const { proyecto } = input;
  const entregado = (fecha: unknown): boolean =>
    alcance === null || (periodoDeFecha(proyecto.inicio, fecha) ?? 0) <= alcance.per;
  const ajenos = new Set(
    ADELANTOS.filter(
      cual => alcance !== null && !entregado(proyecto[FECHA_AD[cual]]) && !amortizo(alcance, cual),
    ).flatMap(cual => [...CAMPOS_KA[cual], FECHA_AD[cual]]),
  );
  const valores = (fila: Fila, lista: readonly string[]) =>
    lista.map(campo => (ajenos.has(campo) ? null : norm(fila[campo])));

  const campos = version === "h1" ? CAMPOS_HUELLA_FORMULA_H1 : CAMPOS_HUELLA_FORMULA;
  const monomios = ordenar(
    input.reajusteMonomios.filter(m => formulas.has(texto(m.formula))).map(m => valores(m, campos)),
  );
  if (version === "h1") return `h1:${hash(JSON.stringify(monomios))}`;

  const materiales = input.adelantos.filter(a => texto(a.tipo) === "Materiales");
  const entregados = materiales.filter(a => entregado(a.fecha));
  const todos = entregados.length === 0 && alcance !== null && amortizo(alcance, "materiales");
  const adelantos = ordenar(
    (todos ? materiales : entregados).map(a => CAMPOS_HUELLA_ADELANTO.map(campo => norm(a[campo]))),
  );
  return `h2:${hash(JSON.stringify([monomios, valores(proyecto, CAMPOS_HUELLA_PROYECTO), adelantos]))}`;
}

export function huellaIndices(
  input: ObraInput,
  per: number,
  formulas: ReadonlySet<string>,
  version: VersionHuella = "h2",
): string {
  const indices = input.reajusteIndices
    .filter(f => perDe(f) === per && formulas.has(texto(f.formula)))
    .map(f => CAMPOS_HUELLA_INDICE.map(campo => norm(f[campo])));
  return `${version}:${hash(JSON.stringify(ordenar(indices)))}`;
}

/**
 * Lo que el cierre no usó se completa o se corrige después: en su huella va vacío. Los índices de los adelantos de uno
 * provisional esperan su valor definitivo, como los del mes: su diferencia se regulariza y no es un cambio de la fórmula.
 */
export function soloLoUsado(input: ObraInput, cierre: Fila): ObraInput {
  const usado = usadoDelCierre(cierre);
  if (!usado) return input;
  const provisional = (texto(cierre.tipoidx) || "Provisional") === "Provisional";
  const indices = Object.values(CAMPOS_KA).flat();
  const vaciar = (tabla: string, cuales: readonly string[]) => {
    const suyas = usado[tabla] ?? {};
    return <F extends FilaEntrada>(fila: F): F => {
      const sobra = (campo: string) =>
        (provisional && indices.includes(campo)) || !suyas[fila.id]?.includes(campo);
      return { ...fila, ...Object.fromEntries(cuales.filter(sobra).map(campo => [campo, null])) };
    };
  };
  const delMonomio = [...ENLACES_DE_BASE, ...Object.values(CAMPOS_KA).flat()];
  return {
    ...input,
    reajusteMonomios: input.reajusteMonomios.map(vaciar("reajuste_monomio", delMonomio)),
    reajusteIndices: input.reajusteIndices.map(vaciar("reajuste_indice", VALORES_INDICE)),
    adelantos: input.adelantos
      .filter(({ id }) => usado.adelantos?.[id])
      .map(vaciar("adelantos", CAMPOS_DEL_ADELANTO)),
  };
}

/** Qué cambió desde que se cerró el período. `detalle` da sus filas de detalle. */
export function huellaCambiada(
  obra: ObraInput,
  per: number,
  detalle: () => readonly Fila[],
  cierre: Fila,
): { formula: boolean; indices: boolean } {
  const guardada = (v: unknown) => (typeof v === "string" ? v.trim() : "");
  const formula = guardada(cierre.huella_formula);
  const indices = guardada(cierre.huella_indices);
  if (formula === "" && indices === "") return { formula: false, indices: false };

  const input = soloLoUsado(obra, cierre);
  const versionDe = (huella: string): VersionHuella => (huella.startsWith("h1:") ? "h1" : "h2");
  const version = versionDe(formula || indices);
  const versionIndices = versionDe(indices || formula);
  const formulas = formulasDelCierre(input, detalle, version);
  const conIndices =
    versionIndices === version ? formulas : formulasDelCierre(input, detalle, versionIndices);
  const { adir, amat, aav } = cierre;
  return {
    formula: formula !== "" && formula !== huellaFormula(input, formulas, version, { per, adir, amat, aav }),
    indices: indices !== "" && indices !== huellaIndices(input, per, conIndices, versionIndices),
  };
}
