// La hoja que comparten los libros: una fila por registro, con títulos y totales que se recalculan.
import { esSintetica } from "../../../common/agrupar";
import { esNumeroFinito, valorOMotivo } from "../../../common/valor-motivo";
import type { CeldaFormula, ColumnaHoja, ConstructorHoja, FilaHoja, OpcionesHoja } from "./contexto";
import { type Hoja, letraDe, type ValorCelda } from "./documento";
import { altoDe, BORDE, type Estilo, FMT, LETRA, lineasDe, RELLENO } from "./estilos";
import { decorarCabeceraHoja } from "./identidad";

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
    alignment: { horizontal, vertical: "center", wrapText: esTexto, indent },
  };
}

const subtotal = (letra: string, primera: number, ultima: number): string =>
  `SUBTOTAL(9,${letra}${primera}:${letra}${ultima})`;
const nivelDe = (fila: FilaHoja): number => (typeof fila._nivel === "number" ? fila._nivel : 1);

/** Por cada título, la posición de la última fila que tiene debajo; -1 en las demás filas. */
function ultimasDebajo(filas: readonly FilaHoja[]): number[] {
  const ultimas = filas.map(() => -1);
  const abiertos: { i: number; nivel: number }[] = [];
  const cerrar = (hasta: number, nivel: number) => {
    while (abiertos.length > 0 && abiertos.at(-1)!.nivel >= nivel) {
      const { i } = abiertos.pop()!;
      if (hasta > i) ultimas[i] = hasta;
    }
  };
  filas.forEach((fila, i) => {
    const nivel = nivelDe(fila);
    cerrar(i - 1, nivel);
    if (esSintetica(fila)) abiertos.push({ i, nivel });
  });
  cerrar(filas.length - 1, Number.NEGATIVE_INFINITY);
  return ultimas;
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
    celda.value = titulo;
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

export const hoja: ConstructorHoja = (
  libro,
  nombre,
  titulo,
  ident,
  columnas,
  filas,
  opciones: OpcionesHoja = {},
) => {
  const { totales = [], sangria, formulaFila, titulos } = opciones;
  const anchos = columnas.map(({ ancho }) => ancho);
  const h = libro.addWorksheet(nombre, anchos, { horizontal: columnas.length > 9, fijas: PRIMERA - 1 });
  decorarCabeceraHoja(h, titulo, ident, columnas.length);
  filaDeTitulos(h, columnas);

  const letras = new Map(columnas.map(({ clave }, c) => [clave, letraDe(c + 1)]));
  const letra = (clave: string): string => letras.get(clave) ?? "";
  const totalizadas = new Map(totales.map(clave => [clave, [] as ValorCelda[]]));
  const ultimas = ultimasDebajo(filas);
  const separacion = separaciones(columnas);

  // Las filas de una clase y un nivel comparten sus estilos.
  const estilos = new Map<string, readonly Estilo[]>();
  const estilosDe = (clase: Clase, nivel: number): readonly Estilo[] => {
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

  filas.forEach((fila, i) => {
    const numero = PRIMERA + i;
    const ultima = ultimas[i]! < 0 ? -1 : PRIMERA + ultimas[i]!;
    const formulas = formulaFila?.(fila, numero, letra, ultima);
    const nivel = nivelDe(fila);
    const esTitulo = esSintetica(fila) || titulos?.(fila);
    const clase: Clase = esTitulo ? (nivel <= 1 ? "titulo" : "subtitulo") : "dato";
    const suyos = estilosDe(clase, nivel);
    const destino = h.getRow(numero);
    let lineas = 1;
    columnas.forEach(({ clave, tipo, ancho }, c) => {
      const propio = fila[clave];
      const total = totalizadas.get(clave);
      const contenido =
        conResultado(formulas?.[clave], propio) ??
        (total && ultima > 0 && esNumeroFinito(propio)
          ? { formula: subtotal(letra(clave), numero + 1, ultima), result: doceCifras(propio) }
          : valor(propio, tipo));
      total?.push(contenido);
      const celda = destino.getCell(c + 1);
      if (contenido !== null) celda.value = contenido;
      const estilo = suyos[c]!;
      celda.style = estilo;
      if (typeof contenido === "string")
        lineas = Math.max(lineas, lineasDe(contenido, ancho - (estilo.alignment?.indent ?? 0)));
    });
    if (lineas > 1) destino.height = altoDe(lineas);
  });

  if (filas.length > 0 && totales.length > 0) {
    const fin = PRIMERA + filas.length;
    columnas.forEach(({ clave }, c) => {
      const celda = h.getRow(fin).getCell(c + 1);
      const sumadas = totalizadas.get(clave);
      if (sumadas)
        celda.value = {
          formula: subtotal(letra(clave), PRIMERA, fin - 1),
          result: resultadoTotal(sumadas),
        };
      else if (c === 0) celda.value = "Total";
      celda.style = { font: LETRA.total, border: BORDE.encima, numFmt: FMT.num };
    });
  }
  h.filtro = `A${PRIMERA - 1}:${letraDe(columnas.length)}${PRIMERA - 1 + Math.max(1, filas.length)}`;
  return h;
};
