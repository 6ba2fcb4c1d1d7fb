// Cómo se escribe todo lo que la página muestra: números, importes, fechas y textos del motor.

import { MESES, sinRestoBinario } from "@marevia/shared/texto/formato-num";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import {
  esErrorMotor,
  esNumeroFinito,
  MOTIVO_REVISAR,
  valorOMotivo,
} from "@marevia/shared/texto/valor-motivo";
import { pad, parseFecha } from "@marevia/shared/texto/valores";
import { claseEstado, textoPantalla } from "./palabras";

export { centimos as redondearCentimos } from "@marevia/shared/base/centimos";
export { numero as numeroONulo } from "@marevia/shared/base/leer";

// Crear un formateador cuesta treinta veces más que usarlo, y cada celda pide uno.
const porDecimales = (opciones: (dec: number) => Intl.NumberFormatOptions) => {
  const hechos: Intl.NumberFormat[] = [];
  return (valor: number, dec: number): string => {
    hechos[dec] ??= new Intl.NumberFormat("en-US", { signDisplay: "negative", ...opciones(dec) });
    return hechos[dec].format(sinRestoBinario(valor));
  };
};

/** Miles con coma, decimales con punto, sin cero negativo. */
const escribirNumero = porDecimales(dec => ({ minimumFractionDigits: dec, maximumFractionDigits: dec }));
const escribirSinMiles = porDecimales(dec => ({ useGrouping: false, maximumFractionDigits: dec }));

export function formatoNumero(valor: unknown, dec = 2): string {
  if (esNumeroFinito(valor)) return escribirNumero(valor, dec);
  if (typeof valor !== "string") return "";
  return esErrorMotor(valor) ? MOTIVO_REVISAR : valor;
}

/** "S/ 1,234.50"; un importe que el motor no dio no lleva símbolo. */
export const formatoMoneda = (valor: unknown, moneda = "PEN", dec = 2): string =>
  prefijoSiNumero(simboloMoneda({ moneda }), valor) + formatoNumero(valor, dec);

/** 0.07 × 100 no da 7 exacto; con 12 cifras sí. */
export const porCien = (fraccion: number): number => Number((fraccion * 100).toPrecision(12));

/** De una fracción: 0.125 es 12.50%. */
export const formatoPorcentaje = (valor: unknown, dec = 2): string =>
  esNumeroFinito(valor) ? `${escribirNumero(porCien(valor), dec)}%` : formatoNumero(valor, dec);

export const prefijoSiNumero = (prefijo: string, valor: unknown): string =>
  esNumeroFinito(valor) ? `${prefijo} ` : "";

export const numeroOGuion = (valor: unknown, dec = 2): string =>
  esNumeroFinito(valor) ? escribirNumero(valor, dec) : "—";

export const pctOGuion = (valor: unknown): string => (esNumeroFinito(valor) ? formatoPorcentaje(valor) : "—");

/** Con "+" delante de lo positivo: desviaciones. */
export const conSigno = (valor: number, dec = 2): string =>
  (valor > 0 ? "+" : "") + formatoNumero(valor, dec);

export function valorKpi(valor: unknown, formato: string, moneda: string): string {
  if (valor === "#N/A" || valor === "REVISAR") return "Revisar";
  if (typeof valor === "string") return valor;
  if (!esNumeroFinito(valor)) return "—";
  if (formato === "monto") return formatoMoneda(valor, moneda);
  return formato === "pct" ? formatoPorcentaje(valor) : formatoNumero(valor);
}

const KIB = 1024;
const MIB = KIB * KIB;

export const textoTamano = (bytes: number): string =>
  bytes < MIB ? `${escribirNumero(bytes / KIB, 1)} KB` : `${escribirNumero(bytes / MIB, 1)} MB`;

// Fechas

const dmaLocal = (fecha: Date) =>
  `${pad(fecha.getDate())}/${pad(fecha.getMonth() + 1)}/${fecha.getFullYear()}`;

/** De una fecha ISO; cualquier otro texto queda como está. */
export function fechaCorta(valor: unknown): string {
  if (typeof valor !== "string") return "";
  const m = /^(\d{4})-(\d{2})-(\d{2})(?:T|$)/.exec(valor);
  return m ? `${m[3]}/${m[2]}/${m[1]}` : valor;
}

export const fechaDmaOGuion = (valor: unknown): string => fechaCorta(valor) || "—";

export function fechaDeValor(valor: unknown): string {
  // Un día sin hora se leería en UTC: en el Perú mostraría el día anterior.
  if (typeof valor === "string" && !valor.includes(":")) return fechaCorta(valor);
  const fecha = valor instanceof Date ? valor : new Date(valor as string | number);
  if (valor === null || valor === undefined || Number.isNaN(fecha.getTime())) {
    return typeof valor === "string" ? valor : "";
  }
  return dmaLocal(fecha);
}

/** dd/mm/aaaa hh:mm en hora local. */
export function fechaHora(valor: unknown): string {
  if (typeof valor !== "string" || !/T\d{2}:\d{2}/.test(valor)) return fechaCorta(valor);
  const fecha = new Date(valor);
  if (Number.isNaN(fecha.getTime())) return valor;
  return `${dmaLocal(fecha)} ${pad(fecha.getHours())}:${pad(fecha.getMinutes())}`;
}

export const fechasEnTexto = (texto: string): string =>
  texto.replace(/\b(\d{4})-(\d{2})-(\d{2})\b(?!T)/g, "$3/$2/$1");

export function mesAnio(fecha: unknown): string {
  const m = typeof fecha === "string" ? /^(\d{4})-(\d{2})/.exec(fecha) : null;
  return m ? `${MESES[Number(m[2]) - 1] ?? ""} ${m[1]}` : "";
}

/** Fechas pegadas de cualquier forma, una o varias por línea. */
export function leerListaFechas(texto: string): { fechas: string[]; errores: string[] } {
  const fechas = new Set<string>();
  const errores: string[] = [];
  for (const [i, linea] of texto.split("\n").entries()) {
    for (const trozo of linea.split(/[\s,;]+/).filter(Boolean)) {
      const fecha = parseFecha(trozo);
      if (fecha === "invalida") errores.push(`Línea ${i + 1}: ${trozo}`);
      else if (fecha) fechas.add(fecha);
    }
  }
  return { fechas: [...fechas].sort(), errores };
}

// Celdas

export interface TextoCelda {
  texto: string;
  clase?: string;
}

/** Texto y color de un valor calculado; el motivo reemplaza a lo que el motor no pudo dar. */
export function textoYClase(valor: unknown, dec = 2, motivo?: string): TextoCelda {
  if (typeof valor === "string") {
    if (esErrorMotor(valor) || (motivo && valor === MOTIVO_REVISAR)) {
      return { texto: String(valorOMotivo(valor, motivo)), clase: "est-rev" };
    }
    return { texto: valor, clase: claseEstado(valor) };
  }
  return { texto: formatoNumero(valor, dec), clase: esNumeroFinito(valor) && valor < 0 ? "neg" : undefined };
}

/** Lo que una celda deja en el portapapeles: números sin miles, para que otra hoja los lea. */
export function textoCopia(valor: unknown, tipo: string, dec = 2): string {
  if (valor === null || valor === undefined) return "";
  if (tipo === "fecha") return fechaCorta(valor);
  if (esNumeroFinito(valor)) {
    return tipo === "pct" ? `${porCien(valor)}%` : escribirSinMiles(valor, Math.max(dec, 6));
  }
  return String(valor).replace(/\t|\r?\n/g, " ");
}

// Textos

export const textoCadena = (valor: unknown): string => String(valor ?? "");

export const montoOTexto = (valor: unknown, dec = 2): string =>
  typeof valor === "number" ? formatoNumero(valor, dec) : textoCadena(valor);

/** La línea que describe una fila: código · descripción · unidad. */
export const unirPuntos = (...partes: unknown[]): string =>
  partes.map(textoCadena).filter(Boolean).join(" · ");

/** Muchas obras usan el ítem como código: se escribe una sola vez. */
export const itemYCodigo = (item: unknown, cod: unknown): string =>
  [...new Set([textoCadena(item), textoCadena(cod)])].filter(Boolean).join(" ");

export interface CodigoYNombre {
  cod: string;
  desc: string | null;
}

export const codigoYDescripcion = ({ cod, desc }: { cod?: string | null; desc?: string | null }): string =>
  unirPuntos(cod, desc);

/** El rango en que debe caer la oferta; sin él, el método elegido. */
export const textoRangoOferta = (metodo: string, rango: string | null | undefined): string => rango || metodo;

/** "1 fila", "10,000 filas". */
export const textoConteo = (n: number, singular: string, plural: string): string =>
  `${Number.isInteger(n) ? formatoNumero(n, 0) : n} ${n === 1 ? singular : plural}`;

/** La frase útil de una validación primero; la genérica, si la hay, aparte. */
export function partesMensaje({ mensaje, detalle }: { mensaje: string; detalle?: string }): {
  principal: string;
  extra?: string;
} {
  return detalle && mensaje.startsWith("El valor no coincide con las restricciones")
    ? { principal: textoPantalla(detalle), extra: textoPantalla(mensaje) }
    : { principal: textoPantalla(mensaje) };
}

export const textoNoGuardado = (campo: string, porque: string): string =>
  `No se guardó ${campo}: ${porque} Revise el dato antes de continuar.`;

/** Acorta una ruta por el principio: lo que distingue un archivo está al final. */
export function acortarRuta(ruta: unknown, max = 48): string {
  if (typeof ruta !== "string" || ruta.length <= max) return typeof ruta === "string" ? ruta : "";
  const separador = ruta.includes("\\") ? "\\" : "/";
  const tramos = ruta.split(/[\\/]/).filter(Boolean);
  let cola = tramos.pop() ?? "";
  for (let tramo = tramos.pop(); tramo && cola.length + tramo.length + 2 <= max; tramo = tramos.pop()) {
    cola = tramo + separador + cola;
  }
  return `…${separador}${cola}`;
}

export function listaAcotada(lineas: readonly string[], max = 8): string {
  const sobran = lineas.length - max;
  const visibles = lineas.slice(0, max);
  if (sobran > 0) visibles.push(`Y ${sobran} más (${lineas.length} en total).`);
  return visibles.join("\n");
}
