// El coeficiente de reajuste K en pantallas y documentos: su nombre, sus decimales y cuándo se usa Ka.

import { positivo } from "../base/leer";
import { DED_LITERAL } from "../catalogo/rotulos";
import { etiquetaImpuesto } from "../texto/internacional";

export const decimalesK = (inei: boolean): number => (inei ? 4 : 3);
const rotuloK = (inei: boolean): string => (inei ? "K (factores del INEI)" : "K (fórmula polinómica)");
export const tituloReajuste = (inei: boolean): string =>
  inei ? "Reajuste por factores del INEI" : "Reajuste por fórmula polinómica";

export const SIN_REAJUSTE = "La obra no tiene reajuste por fórmula polinómica (Proyecto).";

type FilaPeriodo = { readonly modo?: { readonly inei?: boolean } | null };

const ineiDelPeriodo = (fila: FilaPeriodo | null | undefined, porDefecto = false): boolean =>
  fila?.modo?.inei ?? porDefecto;
export const decimalesKDelPeriodo = (fila: FilaPeriodo | null | undefined, porDefecto?: boolean): number =>
  decimalesK(ineiDelPeriodo(fila, porDefecto));
export function rotuloKDePeriodos(filas: readonly FilaPeriodo[], porDefecto = false): string {
  const [inei = porDefecto, otro] = new Set(filas.map(f => ineiDelPeriodo(f, porDefecto)));
  return otro === undefined ? rotuloK(inei) : "K (según período)";
}

/** Las 16 filas del resumen de una valorización: clave, rótulo y, si no son 2, decimales. */
export function etiquetasValorizacion(
  inei: boolean,
): readonly (readonly [clave: string, rotulo: string, decimales?: number])[] {
  const impuesto = etiquetaImpuesto();
  return [
    ["cde", "Costo directo del período"],
    ["gg", "Gastos generales"],
    ["ut", "Utilidad"],
    ["v", `Valorización (sin ${impuesto})`],
    ["k", rotuloK(inei), decimalesK(inei)],
    ["reaj", "Reajuste"],
    ["ddir", "Deducción de reajuste por adelanto directo"],
    ["dmat", "Deducción de reajuste por adelanto para materiales"],
    ["adir", "Amortización del adelanto directo"],
    ["amat", "Amortización del adelanto para materiales"],
    ["rreg", "Regularización de reajuste"],
    ["sub", "Subtotal"],
    ["igv", impuesto],
    ["tot", "Total"],
    ["ret", "Retención de garantía"],
    ["neto", "Neto a pagar"],
  ];
}

export interface OpcionesKa {
  directo: boolean;
  materiales: boolean;
  avance: boolean;
  /** La deducción sigue el literal 7 E, que no usa Ka. */
  literal: boolean;
  /** Único monomio del adelanto para materiales; null si no hay uno solo y 0 si basta el índice del adelanto. */
  monoMat: number | null;
}
type Fila = { readonly [campo: string]: unknown };

export function opcionesKa(proyecto: Fila, adelantos: readonly Fila[]): OpcionesKa {
  const version2 = String(proyecto.version_calculo) === "2";
  const deMateriales = adelantos.filter(a => a.tipo === "Materiales" && positivo(a.monto));
  const conSuIndice = version2 && deMateriales.length > 0 && deMateriales.every(a => positivo(a.iam));
  const mono = conSuIndice ? 0 : deMateriales.length < 2 ? proyecto.mono_mat : null;
  return {
    directo: positivo(proyecto.ad_dir),
    materiales: positivo(proyecto.ad_mat),
    avance: version2 && positivo(proyecto.ad_av),
    literal:
      version2 &&
      String(proyecto.ded_metodo ?? "")
        .trim()
        .startsWith(DED_LITERAL),
    monoMat: typeof mono === "number" ? mono : null,
  };
}

/** Qué se lee en la celda de un Ka: el número, o por qué no lo hay. */
export function estadoKa(valor: unknown, aplica: unknown, seUsa = true): number | string {
  if (aplica === false) return "No aplica";
  if (!seUsa) return "No se usa";
  if (typeof valor === "number") return valor;
  return valor === null || valor === undefined || valor === "" ? "" : "Falta";
}

/** Si el Ka de materiales interviene en un monomio. */
export const usaKaMateriales = (designado: number | null, valor: unknown, monomio?: unknown): boolean =>
  designado === null ||
  typeof valor === "number" ||
  (monomio !== undefined && monomio !== null && Number(monomio) === designado);
