// Lectura y validación de lo que el usuario escribe, pega o importa en un campo de la obra.

import { addDays, isIsoDate } from "../base/dates";
import { normaliza } from "../base/leer";
import type { DefCampo } from "../catalogo";
import { MAX_TEXTO_CELDA } from "../sync/tablas";
import { cifra } from "./formato-num";

export { normaliza };

export const MAX_TEXTO_LINEA = 2000;
const MAX_TEXTO_MEMO = MAX_TEXTO_CELDA;
const MAX_CODIGO = 500;
const TOLERANCIA = 1e-12;
const PRIMER_DIA = "2000-01-01";
const ULTIMO_DIA = "2100-12-31";

export type ResultadoValidacion =
  | { ok: true; valor: string | number | null; aviso?: string }
  | { ok: false; mensaje: string; detalle?: string };
/** Códigos de la tabla de origen de un campo; un conjunto cuando se validan muchas filas. */
export type Codigos = readonly string[] | ReadonlySet<string>;

const acepta = (valor: string | number | null): ResultadoValidacion => ({ ok: true, valor });
const rechaza = (mensaje: string, detalle?: string): ResultadoValidacion =>
  detalle === undefined ? { ok: false, mensaje } : { ok: false, mensaje, detalle };
/** El mensaje propio del campo pasa delante y la explicación general queda de detalle. */
const rechazaCampo = (campo: DefCampo, general: string, detalle: string) =>
  campo.mensaje ? rechaza(campo.mensaje, detalle) : rechaza(general);

export const pad = (n: number): string => String(n).padStart(2, "0");

const conPunto = (t: string): string => {
  const coma = t.lastIndexOf(",");
  if (coma < 0) return t;
  const punto = t.lastIndexOf(".");
  if (punto > coma) return t.replaceAll(",", "");
  if (punto >= 0) return t.replaceAll(".", "").replace(",", ".");
  // Nadie escribe quinientos como «0,500».
  if (/^(?!0+,)\d{1,3}(,\d{3})+$/.test(t)) return t.replaceAll(",", "");
  return t.replace(",", ".");
};

/** Null si no hay número; NaN si no se entiende. */
export function parseNumero(texto: string): number | null {
  let t = texto
    // El sol se escribió "S/." hasta 2015: tomar su punto por decimal haría de "S/. 100" un 0.1.
    .replace(/^\s*S\s*\/\./i, "S/")
    .replace(/\s/g, "")
    .replace(/^(S\/|US\$|\$)/i, "");
  if (t === "" || t === "-" || t === "–") return null;
  let negativo = false;
  if (t.startsWith("(") && t.endsWith(")")) {
    negativo = true;
    t = t.slice(1, -1);
  }
  if (t.startsWith("-")) {
    negativo = !negativo;
    t = t.slice(1);
  }
  t = conPunto(t);
  if (!/^(\d+(?:\.\d*)?|\.\d+)(e[+-]?\d+)?$/i.test(t)) return Number.NaN;
  const n = Number(t);
  return negativo && n !== 0 ? -n : n;
}

/** Null si está vacío; "invalida" si no es una fecha; si lo es, "aaaa-mm-dd". */
export function parseFecha(texto: string): string | null {
  const t = texto.trim();
  if (t === "") return null;
  if (/^\d{5}(\.\d+)?$/.test(t)) return addDays("1899-12-30", Math.trunc(Number(t)));
  // Si ninguna forma encaja quedan NaN, que tampoco son una fecha.
  const [, aIso, mIso, dIso] = /^(\d{4})-(\d{1,2})-(\d{1,2})(?:[T ].*)?$/s.exec(t) ?? [];
  const [, dia, mes, a] = /^(\d{1,2})[/.-](\d{1,2})[/.-](\d{4}|\d{2})$/.exec(t) ?? [];
  const anio = aIso ? Number(aIso) : Number(a) < 100 ? 2000 + Number(a) : Number(a);
  const fecha = `${anio}-${pad(Number(mIso ?? mes))}-${pad(Number(dIso ?? dia))}`;
  return isIsoDate(fecha) ? fecha : "invalida";
}

/** Las fechas de un texto que trae varias, cada una como la lee `parseFecha`. */
export const parseFechas = (texto: string): string[] =>
  texto.split(/[,;\s]+/).flatMap(parte => parseFecha(parte) ?? []);

const limite = (campo: DefCampo, n: number): string =>
  campo.kind === "pct" ? `${Number((n * 100).toPrecision(10))}%` : String(n);

const pideNumero = (campo: DefCampo): string =>
  campo.kind === "int" ? "Escriba un número entero." : "Escriba un número.";

/** El rango admitido, en palabras. */
function rango(campo: DefCampo): string {
  const { min, max } = campo;
  if (min === undefined) return pideNumero(campo);
  const valor = campo.kind === "int" ? "Valor entero" : "Valor";
  if (max !== undefined) return `${valor} entre ${limite(campo, min)} y ${limite(campo, max)}.`;
  return `${valor} mayor ${campo.minExcl ? "que" : "o igual que"} ${limite(campo, min)}.`;
}

const esNumerico = ({ kind }: DefCampo) =>
  kind === "num" || kind === "int" || kind === "pct" || kind === "any";

/** Un porcentaje llega aquí ya como fracción. */
function validarNumero(campo: DefCampo, n: number): ResultadoValidacion {
  if (!esNumerico(campo)) return acepta(String(n));
  const { min, max, mensaje } = campo;
  if (!Number.isFinite(n)) {
    return mensaje && !/n[úu]mero|entero|porcentaje|%/i.test(mensaje)
      ? rechaza(mensaje, "Escriba un número.")
      : rechaza(mensaje ?? pideNumero(campo));
  }
  const fuera =
    (campo.kind === "int" && !Number.isInteger(n)) ||
    (min !== undefined && (campo.minExcl ? n <= min : n < min - TOLERANCIA)) ||
    (max !== undefined && n > max + TOLERANCIA);
  if (fuera) return rechaza(mensaje ?? rango(campo));
  return acepta(campo.kind === "pct" ? Number(n.toPrecision(12)) : n);
}

const NOMBRE_FUENTE: Readonly<Record<string, string>> = {
  partidas: "partidas",
  recursos: "recursos",
  contrato: "partidas del contrato",
  iu: "índices IU",
  bitacora: "registros de bitácora",
};
const nombreFuente = (fuente: string): string => NOMBRE_FUENTE[fuente] ?? fuente;

function validarCodigo(campo: DefCampo, texto: string, codigos?: Codigos): ResultadoValidacion {
  // Las hojas de cálculo anteponen un apóstrofo a lo que es texto.
  const codigo = texto.replace(/^'/, "").trim();
  if (codigo === "") return acepta(null);
  if (codigo.length > MAX_CODIGO) return rechaza("Código demasiado largo: hasta 500 caracteres.");
  if (!campo.fuente || !codigos) return acepta(codigo);
  const esta = "has" in codigos ? codigos.has(codigo) : codigos.includes(codigo);
  if (esta) return acepta(codigo);
  const falta = `"${codigo}" no está en la lista de ${nombreFuente(campo.fuente)}.`;
  return campo.aviso ? { ok: true, valor: codigo, aviso: falta } : rechaza(falta);
}

interface Opciones {
  exactas: ReadonlyMap<string, string>;
  parecidas: ReadonlyMap<string, string>;
}
const opcionesDeCampo = new WeakMap<DefCampo, Opciones>();

/** De cada texto admitido, la opción que se guarda; entre dos iguales manda el primero. */
function opcionesDe(campo: DefCampo): Opciones {
  const hechas = opcionesDeCampo.get(campo);
  if (hechas) return hechas;
  const alias = new Map(Object.entries(campo.alias ?? {}));
  const exactas = new Map<string, string>();
  const parecidas = new Map<string, string>();
  for (const texto of [...(campo.opciones ?? []), ...alias.keys(), ...alias.values()]) {
    const guardado = alias.get(texto) ?? texto;
    if (!exactas.has(texto)) exactas.set(texto, guardado);
    if (!parecidas.has(normaliza(texto))) parecidas.set(normaliza(texto), guardado);
  }
  const opciones = { exactas, parecidas };
  opcionesDeCampo.set(campo, opciones);
  return opciones;
}

function validarOpcion(campo: DefCampo, texto: string): ResultadoValidacion {
  const { exactas, parecidas } = opcionesDe(campo);
  const guardado = exactas.get(texto) ?? parecidas.get(normaliza(texto));
  if (guardado !== undefined) return acepta(guardado);
  const lista = `${(campo.opciones ?? []).join(", ")}.`;
  return rechazaCampo(campo, `Elija un valor de la lista: ${lista}`, `Opciones: ${lista}`);
}

function validarFecha(campo: DefCampo, texto: string): ResultadoValidacion {
  const fecha = parseFecha(texto);
  if (fecha === null || (fecha >= PRIMER_DIA && fecha <= ULTIMO_DIA)) return acepta(fecha);
  const forma = "dd/mm/aaaa, entre 01/01/2000 y 31/12/2100.";
  return rechazaCampo(campo, `Fecha no válida: escriba ${forma}`, `Escriba la fecha como ${forma}`);
}

function validarFechas(texto: string): ResultadoValidacion {
  const fechas = parseFechas(texto);
  const mala = texto.split(/[,;\s]+/).filter(Boolean)[fechas.indexOf("invalida")];
  return mala === undefined
    ? acepta(fechas.join(", "))
    : rechaza(`«${mala}» no es una fecha: escriba dd/mm/aaaa, y separe las fechas con comas.`);
}

/** La fracción de un porcentaje escrito con su signo o sin él. */
function porCiento(texto: string): number | null {
  const n = parseNumero(texto.replace(/%$/, ""));
  return n === null ? null : n / 100;
}

/** Valida lo escrito en una celda o un formulario. */
export function validarEntrada(
  campo: DefCampo,
  valor: string | number | null | undefined,
  codigos?: Codigos,
): ResultadoValidacion {
  if (valor === null || valor === undefined) return acepta(null);
  if (typeof valor === "number") return validarNumero(campo, valor);
  const texto = valor.trim();
  if (texto === "") return acepta(null);
  switch (campo.kind) {
    case "text":
      if (campo.fechas) return validarFechas(texto);
      return texto.length > MAX_TEXTO_LINEA
        ? rechaza("Texto demasiado largo: hasta 2,000 caracteres.")
        : acepta(texto);
    case "memo": {
      const maximo = campo.max ?? MAX_TEXTO_MEMO;
      return valor.length > maximo
        ? rechaza(`Texto demasiado largo: hasta ${cifra(maximo, 0)} caracteres.`)
        : acepta(valor);
    }
    case "any":
    case "datetime":
      return acepta(texto);
    case "code":
      return validarCodigo(campo, texto, codigos);
    case "list":
      return validarOpcion(campo, texto);
    case "date":
      return validarFecha(campo, texto);
    case "blob":
      return rechaza("Este campo no admite texto.");
    case "pct": {
      const n = porCiento(texto);
      return n === null ? acepta(null) : validarNumero(campo, n);
    }
    case "num":
    case "int": {
      const porCien = campo.tasa && texto.endsWith("%");
      const n = porCien ? porCiento(texto) : parseNumero(texto);
      return n === null ? acepta(null) : validarNumero(campo, n);
    }
  }
}

/** Valida un valor que ya trae tipo: de una petición, una importación o una propuesta. */
export function validarValorTipado(campo: DefCampo, valor: unknown, codigos?: Codigos): ResultadoValidacion {
  if (valor === null || valor === undefined || valor === "" || campo.kind === "blob") return acepta(null);
  if (typeof valor === "string") return validarEntrada(campo, valor, codigos);
  if (typeof valor !== "number") return rechaza("Tipo de dato no admitido.");
  if (campo.kind === "date") return rechaza("Fecha no válida: se espera aaaa-mm-dd.");
  if (esNumerico(campo)) return validarNumero(campo, valor);
  // Un NaN quedaría escrito como texto.
  if (!Number.isFinite(valor)) return rechaza("Tipo de dato no admitido.");
  return validarEntrada(campo, String(valor), codigos);
}
