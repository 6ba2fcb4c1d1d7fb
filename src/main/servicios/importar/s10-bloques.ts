// Las hojas de análisis y de insumos de un libro de S10.
import type { HojaLibro } from "../leer-libro";
import { PORCENTAJE_MO } from "./s10-catalogo";
import { numDe, unidadNormalS10 } from "./s10-celdas";
import type { RevisorS10 } from "./s10-revisor";
import type { BloqueApuS10, InsumoS10, LineaApuS10 } from "./s10-tipos";

/**
 * Rows and columns count from 1 here, as in the spreadsheet; only direct access to `filas` has to
 * subtract one.
 */
const COL = { B: 2, C: 3, D: 4, E: 5, F: 6, G: 7, H: 8, I: 9 } as const;
/**
 * Anchored at both ends, so a description that merely contains "materiales" does not open a
 * section.
 */
const SECCION = /^(mano de obra|materiales|equipos|subcontratos|subpartidas)$/i;
const CABECERA_LINEAS = /^c[óo]digo$/i;
/** La cabecera del informe, que algunos libros repiten entre dos análisis. */
const DE_INFORME = /^(sub)?presupuesto$/i;
/**
 * Takes the row out of a formula that points to the budget sheet: "='Presupuesto'!$C$15" gives 15,
 * with or without the quotes and dollar signs.
 */
const A_PRESUPUESTO = /presupuesto'?!\$?[a-z]+\$?(\d+)/i;
/** Entre la cabecera de un bloque y sus líneas no hay más filas que estas. */
const FILAS_CABECERA = 6;

/**
 * Goes down the sheet block by block: finds a header, reads its yields, then collects lines until
 * the next header, and yields after each block. Numbers that end up in the obra are requested with
 * their field name, the rest without one.
 */
export function* leerHojaApu(hoja: HojaLibro, revisor: RevisorS10): Generator<undefined, BloqueApuS10[]> {
  const texto = (fila: number, columna: number) => revisor.texto(hoja, fila, columna);
  const numero = (fila: number, columna: number) => revisor.numero(hoja, fila, columna);
  const ultima = hoja.filas.length;
  // A header is recognised by the row beneath it, which must say "Rendimiento" in B, while the row
  // itself needs text in both B and C.
  const esCabecera = (fila: number) =>
    texto(fila + 1, COL.B).toLowerCase() === "rendimiento" &&
    texto(fila, COL.B) !== "" &&
    texto(fila, COL.C) !== "";

  /** Los rendimientos, la jornada y la fila donde empiezan las líneas. */
  function rendimientos(cabecera: number) {
    // The values printed on the "Rendimiento" row are the starting point; labelled rows further
    // down replace them.
    const leidos = { ...rendimientosImpresos(hoja, cabecera + 1), jor: 8 };
    const hasta = Math.min(cabecera + FILAS_CABECERA, ultima);
    for (let fila = cabecera + 2; fila <= hasta; fila++) {
      const rotulo = texto(fila, COL.B).toLowerCase();
      if (CABECERA_LINEAS.test(rotulo)) return { ...leidos, lineas: fila + 1 };
      if (rotulo.includes("mano de obra")) leidos.rendMo = numero(fila, COL.C);
      else if (rotulo.includes("equipo")) {
        leidos.rendEq = numero(fila, COL.C);
        // An empty or zero cell keeps the 8-hour day, and is filtered out before being read as
        // `partidas.jor`.
        if ((numero(fila, COL.F) ?? 0) > 0) {
          leidos.jor = revisor.numero(hoja, fila, COL.F, "partidas.jor") ?? 8;
        }
      }
    }
    // No "Código" row within the window: the lines are taken to start right after it.
    return { ...leidos, lineas: hasta + 1 };
  }

  function linea(fila: number, seccion: string): LineaApuS10 {
    // The unit is normally in E; when that cell is empty, D is used.
    const und = unidadNormalS10(texto(fila, COL.E) || texto(fila, COL.D));
    const cant = revisor.numero(hoja, fila, COL.G, "apu.cant");
    const esPorcentaje = und === PORCENTAJE_MO && cant !== null;
    // The sheet says 3 for 3 %, whereas the field holds a fraction, so 0.03 is what gets checked.
    // If it is not admitted the line stays, with a null quantity.
    const admitida = !esPorcentaje || revisor.admitido(hoja, fila, "apu.pct", cant / 100, cant) !== null;
    return {
      seccion,
      cod: texto(fila, COL.B),
      desc: texto(fila, COL.C),
      und,
      cuad: revisor.numero(hoja, fila, COL.F, "apu.cuad"),
      cant: admitida ? cant : null,
      precio: revisor.numero(hoja, fila, COL.H, "recursos.precio"),
      parcial: numero(fila, COL.I),
    };
  }

  const bloques: BloqueApuS10[] = [];
  let fila = 1;
  // Stops before the last row, since a header needs another row below it.
  while (fila < ultima) {
    if (!esCabecera(fila)) {
      fila++;
      continue;
    }
    // Los reportes impresos anteponen la palabra al ítem.
    const colItem = texto(fila, COL.B).toLowerCase() === "partida" ? COL.C : COL.B;
    // A cell without a formula, or with one pointing elsewhere, leaves `filaRef` undefined, and
    // the block will have to be found by its item.
    const [, filaRef] = A_PRESUPUESTO.exec(revisor.lector.formulaDe(hoja, fila, colItem) ?? "") ?? [];
    const { lineas: desde, ...cabecera } = rendimientos(fila);
    const bloque: BloqueApuS10 = {
      filaPresupuestoRef: filaRef ? Number(filaRef) : null,
      identificador: revisor.item(hoja, fila, colItem),
      puCabecera: numero(fila, COL.I),
      ...cabecera,
      lineas: [],
    };
    let seccion = "";
    // Advances the same `fila` as the outer loop, which resumes at the next header or at the
    // repeated report heading and reads no row twice.
    for (fila = desde; fila <= ultima && !esCabecera(fila); fila++) {
      if (DE_INFORME.test(texto(fila, COL.B))) break;
      const desc = texto(fila, COL.C);
      if (desc === "") continue;
      // With a code it is a line of the current section. Without one it only matters if it names a
      // section, which applies to the lines that follow; any other text is ignored.
      if (texto(fila, COL.B) !== "") bloque.lineas.push(linea(fila, seccion));
      else if (SECCION.test(desc)) seccion = desc;
    }
    bloques.push(bloque);
    yield;
  }
  return bloques;
}

/** "MO. 25.0000" y "EQ. 25.0000" en la misma fila de "Rendimiento". */
function rendimientosImpresos({ filas }: HojaLibro, fila: number) {
  // Looks through the whole row, as the column of the printed text is not fixed; the first cell
  // that matches wins, and "MO. 25.0000" gives 25.
  const impreso = (sigla: RegExp): number | null => {
    for (const valor of filas[fila - 1] ?? []) {
      const [, n] = (typeof valor === "string" && sigla.exec(valor)) || [];
      if (n) return numDe(n);
    }
    return null;
  };
  return { rendMo: impreso(/^\s*MO\.?\s*([\d.,]+)\s*$/i), rendEq: impreso(/^\s*EQ\.?\s*([\d.,]+)\s*$/i) };
}

const PRIMERA_DE_INSUMOS = 8;

export function leerHojaInsumos(hoja: HojaLibro, revisor: RevisorS10): InsumoS10[] {
  const insumos: InsumoS10[] = [];
  let seccion = "";
  for (let fila = PRIMERA_DE_INSUMOS; fila <= hoja.filas.length; fila++) {
    const cod = revisor.texto(hoja, fila, COL.B);
    const desc = revisor.texto(hoja, fila, COL.C);
    // Section rows have no code, so the next check discards them once their name has been noted.
    if (cod === "" && SECCION.test(desc)) seccion = desc;
    if (cod === "" || desc === "" || CABECERA_LINEAS.test(cod) || desc.toLowerCase() === "total") continue;
    const und = unidadNormalS10(revisor.texto(hoja, fila, COL.D));
    // Of the percentage units, only the one on labour becomes a resource.
    if (und.startsWith("%") && und !== PORCENTAJE_MO) continue;
    // F is preferred and E used only when F gives null; a zero in F counts as a price and is kept.
    const precio =
      revisor.numero(hoja, fila, COL.F, "recursos.precio") ??
      revisor.numero(hoja, fila, COL.E, "recursos.precio");
    insumos.push({ cod, desc, und, precio, seccion });
  }
  return insumos;
}
