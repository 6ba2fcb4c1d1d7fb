// Valores de índices unificados de un archivo delimitado: área; código; mes; valor; tipo.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import {
  areaIuValida,
  type BaseIu,
  baseIuDeMes,
  esMesIu,
  NOMBRES_IU,
  reagrupadoEn2025,
} from "@marevia/shared/indices/iu";
import { normaliza } from "@marevia/shared/texto/valores";
import type { ValorIndiceIu } from "../biblioteca/biblioteca-iu";
import { celdasDe, lineasDe } from "../texto-delimitado";

/**
 * Accepted titles for each column, in order of preference: with both «Mes» and «AAAAMM» in the
 * header, the value is taken from «AAAAMM».
 */
const COLUMNAS = {
  area: ["area"],
  cod: ["cod", "codigo"],
  mes: ["yyyymm", "aaaamm", "mes"],
  valor: ["valor"],
  tipo: ["tipo"],
  base: ["base"],
};
type Columna = keyof typeof COLUMNAS;
type Celdas = Record<Columna, string>;

/** Sin encabezado, cada columna en su lugar; la base no tiene uno. */
const SIN_ENCABEZADO = ["area", "cod", "yyyymm", "valor", "tipo"];
/**
 * One of these titles is enough to take a row as the header. «mes» is not among them, so a header
 * with only «mes» and «valor» would be read as data.
 */
const MARCAS_ENCABEZADO = ["area", "yyyymm", "aaaamm"];
const TEXTO_BASE: Record<BaseIu, string> = { "1992": "julio 1992", "2025": "diciembre 2025" };

const MAX_LINEA = 2000;

export function leerCsvIu(texto: string, fuente: string): ValorIndiceIu[] {
  // Both variables last from one row to the next: a declared base or a header holds until another
  // one replaces it.
  let baseDelArchivo = "";
  let encabezado = SIN_ENCABEZADO;
  const valores: ValorIndiceIu[] = [];
  for (const { n, linea } of lineasDe(texto)) {
    if (linea.length > MAX_LINEA) throw new ErrorUsuario(`La fila ${n} no es de una tabla de índices IU.`);
    // The colon tells a declaration from a header with a «base» column, so this test can run
    // before the cells are split.
    if (/base\s*:/i.test(linea)) {
      baseDelArchivo = baseDeclarada(linea, n);
      continue;
    }
    const celdas = celdasDe(linea, [";", "\t", ","]);
    const nombres = celdas.map(normaliza);
    if (nombres.some(nombre => MARCAS_ENCABEZADO.includes(nombre))) {
      encabezado = nombres;
      continue;
    }
    // Takes the first alias present in the header. A missing column or a short row gives an empty
    // string, never undefined.
    const celda = (columna: Columna): string =>
      celdas[COLUMNAS[columna].map(nombre => encabezado.indexOf(nombre)).find(i => i >= 0) ?? -1] ?? "";
    const fila = Object.fromEntries(
      Object.keys(COLUMNAS).map(columna => [columna, celda(columna as Columna)]),
    ) as Celdas;
    // The base written in the row wins over the one declared for the file; if both are empty,
    // `valorDe` uses the base of the month.
    valores.push(valorDe({ ...fila, base: fila.base || baseDelArchivo }, n, fuente));
  }
  return valores;
}

const FORMATO =
  "Cada fila del archivo CSV lleva área; código; mes; valor; tipo. Por ejemplo: 1;47;202609;767.67;Definitivo.";

function baseDeclarada(linea: string, n: number): BaseIu {
  if (/diciembre\s*2025/i.test(linea)) return "2025";
  if (/julio\s*1992/i.test(linea)) return "1992";
  throw new ErrorUsuario(`Base IU desconocida en la fila ${n}.`);
}

function valorDe(celdas: Celdas, n: number, fuente: string): ValorIndiceIu {
  const { area, mes, tipo } = celdas;
  // Stays empty for an invalid month. That is reported as a base problem when no base was given,
  // and further down as a month problem when one was.
  const baseDelMes = esMesIu(mes) ? baseIuDeMes(mes) : "";
  const base = celdas.base || baseDelMes;
  if (base !== "1992" && base !== "2025") {
    throw new ErrorUsuario(`Revise la base o el mes IU en la fila ${n}. ${FORMATO}`);
  }
  if (!areaIuValida(base, area)) {
    throw new ErrorUsuario(`Área IU inválida para la base ${base} en la fila ${n}.`);
  }
  // Only the first comma is replaced: «98,5» gives 98.5, while «1,234.5» becomes «1.234.5», which
  // is NaN and is rejected. An empty cell gives 0 and fails as well.
  const valor = Number(celdas.valor.replace(",", "."));
  if (!baseDelMes || !/^\d{1,2}(-\d+)?$/.test(celdas.cod) || !Number.isFinite(valor) || valor <= 0) {
    throw new ErrorUsuario(`Revise el código, mes y valor IU en la fila ${n}. ${FORMATO}`);
  }
  // December 2025 is the one month accepted with either base.
  if (base !== baseDelMes && mes !== "202512") {
    throw new ErrorUsuario(
      `La base ${TEXTO_BASE[base]} no corresponde al mes ${mes} en la fila ${n}: desde enero de 2026 los índices son de la base diciembre 2025 (R.J. 016-2026-INEI).`,
    );
  }
  // Codes are looked up with two digits, so «5» becomes «05»; one with a suffix, such as «47-1»,
  // is kept as written.
  const cod = celdas.cod.includes("-") ? celdas.cod : celdas.cod.padStart(2, "0");
  if (!NOMBRES_IU[base].has(cod)) {
    const destino = base === "2025" ? reagrupadoEn2025(cod) : undefined;
    const nota = destino ? ` (se reagrupó en el ${destino})` : "";
    throw new ErrorUsuario(
      `El código IU ${cod} de la fila ${n} no existe en la base ${TEXTO_BASE[base]}${nota}.`,
    );
  }
  return {
    base,
    area,
    cod,
    yyyymm: mes,
    valor,
    tipo: /prov/i.test(tipo) ? "Provisional" : "Definitivo",
    fuente,
  };
}
