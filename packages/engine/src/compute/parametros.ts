// Los parámetros de la obra con los nombres que usan las hojas.
import { lugarDeObra } from "@marevia/shared/texto/ficha-obra";
import { type DatoDe, type FilaEntrada, normDate, normText } from "../entrada";
import type { Celda } from "../tipos";

/**
 * Maps each sheet name to its project column. `as const` keeps the column names as literal types,
 * which `Parametros` needs to look up each value's type.
 */
const TEXTOS_Y_NUMEROS = {
  pNombre: "nombre",
  pCodigo: "codigo",
  pCliente: "cliente",
  pContratista: "contratista",
  pResp: "resp",
  pSup: "sup",
  pMoneda: "moneda",
  pPlazo: "plazo",
  pGG: "gg",
  pUT: "ut",
  pIGV: "igv",
  pReaj: "reaj",
  pReajBase: "reaj_base",
  pDedAd: "ded_ad",
  pAdDir: "ad_dir",
  pAdMat: "ad_mat",
  pAmort: "amort",
  pMonoMat: "mono_mat",
  pRet: "ret",
  pRetBase: "ret_base",
  pRetTope: "ret_tope",
  pSPI: "spi_umbral",
  pAmortMat: "amort_mat",
  pRetModo: "ret_modo",
  pRegFinal: "reg_final",
  pAdAv: "ad_av",
  pReajAtraso: "reaj_atraso",
  pAmortAv: "amort_av",
  pDedAv: "ded_av",
  pDiasAtraso: "dias_atraso",
  pOtrasPen: "otras_pen",
  pDetr: "detraccion",
  pTasaInt: "tasa_interes",
  pRegimen: "regimen",
} as const;

/**
 * Kept apart because these columns go through `normDate` instead of `normText`.
 */
const FECHAS = {
  pInicio: "inicio",
  pFAdDir: "fecha_ad_dir",
  pFAdMat: "fecha_ad_mat",
  pFAdAv: "fecha_ad_av",
} as const;

type Nombres = typeof TEXTOS_Y_NUMEROS;
/**
 * `-readonly` drops the modifier that `as const` puts on the keys, so these parameters can be
 * reassigned.
 */
export type Parametros = { -readonly [K in keyof Nombres]: DatoDe<"proyecto", Nombres[K], Celda> } & {
  [K in keyof typeof FECHAS]: Celda;
} & { pLugar: string };

export function leerParametros(proyecto: FilaEntrada): Parametros {
  const p: Record<string, Celda> = {};
  for (const [nombre, campo] of Object.entries(TEXTOS_Y_NUMEROS)) p[nombre] = normText(proyecto[campo]);
  for (const [nombre, campo] of Object.entries(FECHAS)) p[nombre] = normDate(proyecto[campo]);
  // The place is worked out from the whole row, so it belongs to neither table.
  p.pLugar = lugarDeObra(proyecto);
  // The cast hides missing names from the compiler: a parameter added to the type by hand must
  // also be filled here.
  return p as Parametros;
}
