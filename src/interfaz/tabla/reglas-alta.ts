// Qué pide el formulario guiado según lo que se registra.

import { type DefCampo, fieldOf } from "@marevia/shared/catalogo";
import { roundHalfAwayFromZero } from "@marevia/shared/round";
import { esNumeroFinito } from "../../common/valor-motivo";
import { validarEntrada } from "../../common/valores";
import { formatoNumero } from "../nucleo/formato";

export const TITULO_ALTA = {
  recursos: "Agregar recurso",
  partidas: "Agregar partida o título",
  apu: "Agregar recurso al APU",
  metrados: "Registrar metrado",
  contrato: "Agregar partida contractual",
  modificaciones: "Registrar modificación",
  avances: "Registrar avance",
} as const;

export type TablaAlta = keyof typeof TITULO_ALTA;
export type ValoresAlta = Readonly<Record<string, string>>;

export const tieneAlta = (tabla: string): tabla is TablaAlta => Object.hasOwn(TITULO_ALTA, tabla);

/** El campo que no se repite entre los registros de la tabla. */
export const CAMPO_UNICO_ALTA: Partial<Record<TablaAlta, string>> = {
  recursos: "cod",
  partidas: "cod",
  metrados: "ref",
  contrato: "cod",
  avances: "ref",
};

const DEFECTOS: Partial<Record<TablaAlta, ValoresAlta>> = {
  partidas: { tipo: "Partida" },
  apu: { met: "Cantidad" },
  metrados: { metodo: "Directo", veces: "1", oper: "Suma" },
  contrato: { origen: "Base", estado: "Borrador" },
};

export const defectosFilaNueva = (tabla: TablaAlta): ValoresAlta => DEFECTOS[tabla] ?? {};

export const CAMPOS_OBLIGATORIOS: Readonly<Record<TablaAlta, readonly string[]>> = {
  recursos: ["cod", "desc", "tipo", "und"],
  partidas: ["item", "tipo", "desc"],
  apu: ["par", "rec", "met"],
  metrados: ["ref", "par", "elem", "metodo", "veces", "oper"],
  contrato: ["item", "cod", "desc", "und", "cbase", "pu", "origen", "estado"],
  modificaciones: ["num", "tipo", "par", "cant", "motivo"],
  avances: ["ref", "fecha", "par", "cant"],
};

const DE_TITULO = ["item", "tipo", "desc", "subp", "esp"];

/** Las medidas de cada método; sin método no se pide ninguna. */
const MEDIDAS_APU: Readonly<Record<string, readonly string[]>> = {
  Cantidad: ["cant", "desp"],
  Cuadrilla: ["cuad"],
  "% MO": ["pct"],
};
const MEDIDAS_METRADO: Readonly<Record<string, readonly string[]>> = {
  Directo: ["cdir"],
  Longitud: ["largo"],
  Área: ["largo", "ancho"],
  Volumen: ["largo", "ancho", "alto"],
  Acero: ["largo", "peso"],
  Secciones: ["largo", "ancho", "alto"],
};

const segunMetodo = (medidas: typeof MEDIDAS_APU, metodo: string | undefined, campo: string): boolean =>
  !Object.values(medidas).flat().includes(campo) || Boolean(medidas[metodo ?? ""]?.includes(campo));

/** Un campo que no aplica se guarda vacío. */
export function campoAplica(tabla: TablaAlta, campo: string, valores: ValoresAlta): boolean {
  switch (tabla) {
    case "partidas":
      return valores.tipo !== "Título" || DE_TITULO.includes(campo);
    case "apu":
      return segunMetodo(MEDIDAS_APU, valores.met, campo);
    case "metrados":
      return segunMetodo(MEDIDAS_METRADO, valores.metodo, campo);
    case "modificaciones":
      return campo !== "motivo_tipo" || valores.tipo === "Mayor metrado";
    default:
      return true;
  }
}

/** Los avances y las modificaciones se aprueban desde la tabla, nunca al registrarlos. */
export const naceBorrador = (tabla: TablaAlta): boolean => tabla === "avances" || tabla === "modificaciones";

export const campoVisible = (tabla: TablaAlta, campo: string, valores: ValoresAlta): boolean =>
  campoAplica(tabla, campo, valores) && !(campo === "estado" && naceBorrador(tabla));

export function campoObligatorio(tabla: TablaAlta, campo: string, valores: ValoresAlta): boolean {
  if (!campoVisible(tabla, campo, valores)) return false;
  if (CAMPOS_OBLIGATORIOS[tabla].includes(campo)) return true;
  switch (tabla) {
    case "recursos":
      return campo === "precio" && valores.und?.trim() !== "%MO";
    case "partidas":
      return valores.tipo === "Partida" && (campo === "cod" || campo === "und");
    case "apu":
      return campo === "cant" || campo === "cuad" || campo === "pct";
    case "metrados":
      return Boolean(MEDIDAS_METRADO[valores.metodo ?? ""]?.includes(campo));
    case "contrato":
      return valores.estado === "Aprobado" && (campo === "doc" || campo === "fecha");
    default:
      return false;
  }
}

/** "Código" se lee "código" dentro de una frase; "IU" sigue siendo "IU". */
export const minusculaInicial = (rotulo: string): string =>
  /^[A-ZÁÉÍÓÚÑ][a-záéíóúñ]/.test(rotulo)
    ? rotulo.charAt(0).toLocaleLowerCase("es") + rotulo.slice(1)
    : rotulo;

/** La partida de un avance en el período de su fecha. */
export interface ContextoAvance {
  per: number;
  descripcion: string;
  unidad: string | null;
  vigente: number | null;
  aprobado: number | null;
  saldo: number | null;
}

export interface ExcesoAvance {
  exceso: number;
  texto: string;
  detalle: string;
}

const CANTIDAD = fieldOf("avances", "cant") as DefCampo;
const MINIMO = 1e-6;

/** Cuánto pasa una cantidad del saldo del contrato; un registro ya aprobado está contado en él. */
export function excesoAvance(
  cantidad: string | number | null | undefined,
  contexto: ContextoAvance | null,
  registro?: Readonly<Record<string, unknown>> | null,
): ExcesoAvance | null {
  if (!contexto || !esNumeroFinito(contexto.saldo)) return null;
  const leida =
    typeof cantidad === "number" ? { ok: true, valor: cantidad } : validarEntrada(CANTIDAD, cantidad);
  const pedida = leida.ok && "valor" in leida ? leida.valor : null;
  if (!esNumeroFinito(pedida) || pedida <= 0) return null;
  const contada = registro?.estado === "Aprobado" && esNumeroFinito(registro.cant) ? registro.cant : 0;
  const disponible = contexto.saldo + contada;
  const exceso = roundHalfAwayFromZero(pedida - disponible, 6);
  if (exceso <= MINIMO) return null;
  const con = (n: number) => formatoNumero(n) + (contexto.unidad ? ` ${contexto.unidad}` : "");
  return {
    exceso,
    texto: `La cantidad (${con(pedida)}) supera el saldo contractual de la partida al período ${contexto.per} (${con(disponible)}) en ${con(exceso)}.`,
    detalle:
      "Se puede guardar como borrador; si se aprueba así, la valorización del período queda en «Revisar» y el cierre se bloquea. Registre antes el mayor metrado en Modificaciones o corrija la cantidad.",
  };
}
