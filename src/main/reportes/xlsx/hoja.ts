// La hoja que comparten los libros: una fila por registro, con títulos y totales que se recalculan.
import { esSintetica } from "@marevia/shared/metrados/agrupar";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { esNumeroFinito, valorOMotivo } from "@marevia/shared/texto/valor-motivo";
import {
  type CeldaFormula,
  type Estilo,
  Fila,
  type Hoja,
  type Libro,
  letraDe,
  type ValorCelda,
} from "./documento";
import { altoDe, BORDE, FMT, LETRA, lineasDe, RELLENO } from "./estilos";
import { decorarCabeceraHoja } from "./identidad";

export interface ColumnaHoja {
  clave: string;
  titulo: string;
  /** En caracteres. */
  ancho: number;
  tipo?: "num" | "num3" | "num4" | "pct" | "int" | "fecha" | "texto";
}

/** Columnas cuyos títulos están en una tabla. */
export const columnaTitulada =
  <C extends string>(titulos: Readonly<Record<C, string>>) =>
  (clave: C, ancho: number, tipo?: ColumnaHoja["tipo"]): ColumnaHoja => ({
    clave,
    titulo: titulos[clave],
    ancho,
    tipo,
  });

export type FilaHoja = Readonly<Record<string, unknown>>;

export interface OpcionesHoja {
  /** Columnas con subtotales en los títulos y un total al final. */
  totales?: readonly string[];
  /** La columna que se sangra según el nivel de la fila. */
  sangria?: string;
  /** `ultima` es la última fila bajo un título; -1 si la fila no es un título o no tiene nada debajo. */
  formulaFila?: (
    fila: FilaHoja,
    numero: number,
    letra: (clave: string) => string,
    ultima: number,
  ) => Readonly<Record<string, CeldaFormula | undefined>>;
  /** Filas que se ven como títulos sin serlo. */
  titulos?: (fila: FilaHoja) => boolean;
}

/** Lo que una hoja de cálculo muestra de un número; el resto es ruido binario. */
export const doceCifras = (x: number): number => Number(x.toPrecision(12));

const FECHA = /^\d{4}-\d{2}-\d{2}/;

export function valor(dato: unknown, tipo?: ColumnaHoja["tipo"], motivo?: string): ValorCelda {
  if (esNumeroFinito(dato)) return doceCifras(dato);
  if (tipo === "fecha" && typeof dato === "string") {
    const [iso] = FECHA.exec(dato) ?? [];
    const fecha = new Date(`${iso}T00:00:00Z`);
    if (!Number.isNaN(fecha.getTime())) return fecha;
  }
  return valorOMotivo(dato, motivo);
}

/** La fila del primer registro. */
export const PRIMERA = 6;
const NUMERICOS: ReadonlySet<ColumnaHoja["tipo"]> = new Set(["num", "num3", "num4", "pct", "int"]);

type Clase = "dato" | "titulo" | "subtitulo";

function estiloDe(tipo: ColumnaHoja["tipo"], clase: Clase, indent: number): Estilo {
  const esTexto = !tipo || tipo === "texto";
  const horizontal = NUMERICOS.has(tipo) ? "right" : "left";
  return {
    font: clase === "dato" ? LETRA.dato : LETRA.total,
    ...(clase !== "dato" && { fill: RELLENO[clase] }),
    ...(!esTexto && { numFmt: FMT[tipo] }),
    alignment: { horizontal, vertical: "middle", wrapText: esTexto, indent },
  };
}

const subtotal = (letra: string, primera: number, ultima: number): string =>
  `SUBTOTAL(9,${letra}${primera}:${letra}${ultima})`;
const nivelDe = (fila: FilaHoja): number => (typeof fila._nivel === "number" ? fila._nivel : 1);

/** La posición de la última fila bajo un título; -1 si la fila no es un título o no tiene nada debajo. */
function ultimaDebajo(filas: readonly FilaHoja[], i: number): number {
  if (!esSintetica(filas[i])) return -1;
  const nivel = nivelDe(filas[i]!);
  let fin = i + 1;
  while (fin < filas.length && nivelDe(filas[fin]!) > nivel) fin++;
  return fin > i + 1 ? fin - 1 : -1;
}

/** Lo que dará el total de una columna: una hoja de cálculo no cuenta otra vez los subtotales. */
function resultadoTotal(celdas: readonly ValorCelda[]): number | undefined {
  let suma = 0;
  for (const celda of celdas) {
    const formula = typeof celda === "object" && celda !== null && "formula" in celda ? celda : null;
    if (formula?.formula.includes("SUBTOTAL(")) continue;
    const dato = formula ? formula.result : celda;
    if (typeof dato === "number") suma += dato;
    else if (formula) return undefined;
  }
  return doceCifras(suma);
}

/** La fórmula pedida con un resultado que mostrar; sin ninguno, la celda lleva el valor de la fila. */
function conResultado(pedida: CeldaFormula | undefined, propio: unknown): CeldaFormula | null {
  if (!pedida) return null;
  const { formula, result } = pedida;
  if (typeof result === "string" || esNumeroFinito(result)) return pedida;
  return esNumeroFinito(propio) ? { formula, result: doceCifras(propio) } : null;
}

/** Un texto a la derecha de un número necesita separarse de él. */
const separaciones = (columnas: readonly ColumnaHoja[]): number[] =>
  columnas.map(({ tipo }, c) => Number(!NUMERICOS.has(tipo) && NUMERICOS.has(columnas[c - 1]?.tipo)));

function filaDeTitulos(hoja: Hoja, columnas: readonly ColumnaHoja[]): void {
  const separacion = separaciones(columnas);
  const fila = hoja.getRow(PRIMERA - 1);
  fila.height = 30;
  columnas.forEach(({ titulo, tipo }, c) => {
    const celda = fila.getCell(c + 1);
    celda.value = conImpuesto(titulo);
    celda.style = {
      font: LETRA.columnas,
      fill: RELLENO.columnas,
      border: BORDE.cierre,
      alignment: {
        horizontal: NUMERICOS.has(tipo) ? "right" : "left",
        vertical: "bottom",
        wrapText: true,
        indent: separacion[c],
      },
    };
  });
}

/** Las filas de una clase y un nivel comparten sus estilos. */
function estilosDeFila(columnas: readonly ColumnaHoja[], sangria: string | undefined) {
  const separacion = separaciones(columnas);
  const estilos = new Map<string, readonly Estilo[]>();
  return (clase: Clase, nivel: number): readonly Estilo[] => {
    const cual = `${clase} ${nivel}`;
    let suyos = estilos.get(cual);
    if (!suyos) {
      const margen = (clave: string, c: number) =>
        clave === sangria ? Math.min(6, nivel - 1) : separacion[c]!;
      suyos = columnas.map(({ clave, tipo }, c) => estiloDe(tipo, clase, margen(clave, c)));
      estilos.set(cual, suyos);
    }
    return suyos;
  };
}

/** Agrega una hoja al final del libro; quien la pidió puede seguir escribiendo en ella. */
export function hoja(
  libro: Libro,
  nombre: string,
  titulo: string,
  ident: string,
  columnas: readonly ColumnaHoja[],
  registros: readonly object[],
  opciones: OpcionesHoja = {},
): Hoja {
  const { totales = [], sangria, formulaFila, titulos } = opciones;
  const filas = registros as readonly FilaHoja[];
  const anchos = columnas.map(({ ancho }) => ancho);
  const h = libro.addWorksheet(nombre, anchos, { horizontal: columnas.length > 9, fijas: PRIMERA - 1 });
  decorarCabeceraHoja(h, titulo, ident, columnas.length);
  filaDeTitulos(h, columnas);
  const estilosDe = estilosDeFila(columnas, sangria);
  h.estilos = estilosDe("dato", 1);

  const letras = new Map(columnas.map(({ clave }, c) => [clave, letraDe(c + 1)]));
  const letra = (clave: string): string => letras.get(clave) ?? "";
  const valoresDe = (i: number, cuales = columnas): ValorCelda[] => {
    const fila = filas[i]!;
    const numero = PRIMERA + i;
    const debajo = ultimaDebajo(filas, i);
    const ultima = debajo < 0 ? -1 : PRIMERA + debajo;
    const formulas = formulaFila?.(fila, numero, letra, ultima);
    return cuales.map(({ clave, tipo }) => {
      const propio = fila[clave];
      const pedida = conResultado(formulas?.[clave], propio);
      if (pedida) return pedida;
      if (ultima < 0 || !totales.includes(clave) || !esNumeroFinito(propio)) return valor(propio, tipo);
      return { formula: subtotal(letra(clave), numero + 1, ultima), result: doceCifras(propio) };
    });
  };

  h.ponerTabla(PRIMERA, filas.length, numero => {
    const fila = filas[numero - PRIMERA]!;
    const nivel = nivelDe(fila);
    const esTitulo = esSintetica(fila) || titulos?.(fila);
    const estilos = estilosDe(esTitulo ? (nivel <= 1 ? "titulo" : "subtitulo") : "dato", nivel);
    const valores = valoresDe(numero - PRIMERA);
    const lineas = valores.map((dato, c) =>
      typeof dato === "string" ? lineasDe(dato, anchos[c]! - (estilos[c]!.alignment?.indent ?? 0)) : 1,
    );
    const maximo = Math.max(...lineas);
    return new Fila(valores, estilos, maximo > 1 ? altoDe(maximo) : undefined);
  });

  const fin = PRIMERA + filas.length;
  if (filas.length > 0 && totales.length > 0) {
    const sumadas = columnas.filter(({ clave }) => totales.includes(clave));
    const celdas = filas.map((_, i) => valoresDe(i, sumadas));
    columnas.forEach((columna, c) => {
      const celda = h.getRow(fin).getCell(c + 1);
      const suma = sumadas.indexOf(columna);
      if (suma >= 0)
        celda.value = {
          formula: subtotal(letra(columna.clave), PRIMERA, fin - 1),
          result: resultadoTotal(celdas.map(fila => fila[suma]!)),
        };
      else if (c === 0) celda.value = "Total";
      const numFmt = columna.tipo === "int" ? FMT.int : FMT.num;
      celda.style = { font: LETRA.total, border: BORDE.encima, numFmt };
    });
  }
  h.filtro = `A${PRIMERA - 1}:${letraDe(columnas.length)}${Math.max(PRIMERA, fin - 1)}`;
  return h;
}
