// Un libro exportado de S10, leído como presupuesto de obra.
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, extname } from "node:path";
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import { f2 } from "@marevia/shared/texto/formato-num";
import { SOLES } from "@marevia/shared/texto/moneda";
import { esLibro050 } from "@marevia/xlsx050/index";
import { enTramos, LARGO } from "../../db/filas/en-tramos";
import { segun } from "../item-control";
import { type HojaLibro, leerLibro } from "../leer-libro";
import { type HojasS10, type PresupuestoRearmado, rearmarPresupuesto } from "./s10-analisis";
import { leerHojaApu, leerHojaInsumos } from "./s10-bloques";
import { crearLector, type LectorS10, R2 } from "./s10-celdas";
import {
  detectarEsquemaCodigosS10,
  type EsquemaCodigosS10,
  esquemaS10Ambiguo,
  type MuestraCodigoS10,
} from "./s10-codigos";
import { buscarFecha, type EncabezadoS10, leerEncabezado } from "./s10-encabezado";
import type { MotivoIgv } from "./s10-pie";
import { leerTablaPresupuesto, type TablaS10 } from "./s10-presupuesto";
import { RevisorS10 } from "./s10-revisor";

/**
 * The summary that travels beside the imported rows. `interpretarLibroS10` builds it in one go at
 * the end, once the totals and warnings are known.
 */
interface PreviaS10 {
  /** Los códigos admiten dos lecturas y nadie eligió una. */
  esquemaAmbiguo: boolean;
  archivo: string;
  /**
   * One partida with an analysis is enough for `completo`; it does not promise that the rest have
   * theirs.
   */
  modoDetectado: "completo" | "solo_presupuesto";
  /**
   * Texts that the book does not give are empty strings; the date is null instead.
   */
  encabezado: {
    codigo: string;
    nombre: string;
    subpresupuesto: string;
    cliente: string;
    ubicacion: string;
    fechaPpto: string | null;
  };
  /**
   * Titles and partidas share one list, so `partidas` is its length less the titles.
   * `recursosConIu` counts the resources whose `iu` is not empty.
   */
  conteo: Record<"titulos" | "partidas" | "recursos" | "subpartidas" | "lineasApu" | "recursosConIu", number>;
  /** Lo que dice el libro; null lo que no dice. */
  totalesS10: {
    /**
     * Null when the table has neither a direct cost nor partials, so that a missing figure is not
     * taken for a cost of zero.
     */
    cd: number | null;
    /**
     * The rates are fractions: 10 % is 0.1.
     */
    ggPct: number | null;
    utPct: number | null;
    /**
     * 0 and null differ: 0 means that the foot shows no tax and raises a warning, null that it
     * says nothing.
     */
    igvPct: number | null;
    total: number;
  };
  /**
   * The difference is calculated minus read, so it is negative when the book costs more than what
   * was imported: 2757 against 4135.5 gives −1378.5.
   */
  totalesCalculados: { cd: number; diferenciaCd: number };
  muestraPartidas: PresupuestoRearmado["muestra"];
  avisos: string[];
}

/**
 * The three lists come from `rearmarPresupuesto` as they are; this type adds the preview and the
 * data of the work.
 */
export interface LecturaS10 extends Pick<PresupuestoRearmado, "recursos" | "partidas" | "apu"> {
  previa: PreviaS10;
  /** El libro no dice cómo se llama la obra: su nombre salió del subpresupuesto o del archivo. */
  nombreSupuesto: boolean;
  proyectoPatch: {
    id: "proyecto";
    apu_redondeo: "Tipo S10";
    /** Las que el pie no trae no están. */
    gg?: number;
    ut?: number;
    /**
     * May be present with the value 0, so test for the key or for undefined, not for truth.
     */
    igv?: number;
    igv_motivo?: MotivoIgv;
    nombre?: string;
    codigo?: string;
    cliente?: string;
    ubic?: string;
    fecha_ppto?: string;
  };
}

/**
 * Null when the caller has no set of index codes to offer.
 */
type Ius = ReadonlySet<string> | null;

/**
 * Goes from a path to a finished reading: existence, extension, opening, then interpretation.
 * Failures foreseen here come out as `ErrorUsuario`, with a text that tells the person what to do.
 */
export async function leerLibroS10(
  ruta: string,
  ius: Ius = null,
  esquema: EsquemaCodigosS10 | null = null,
): Promise<LecturaS10> {
  // Comes before opening so that a missing file gets its own message, not the advice about
  // extensions or the general opening error.
  if (!existsSync(ruta)) throw new ErrorUsuario("No se encontró el archivo Excel seleccionado.");
  const libro = await abrirLibroS10(ruta);
  // Has to be asked before interpreting, since such a book needs a different import and would
  // otherwise be searched for S10 sheets.
  if (esLibro050(libro)) {
    throw new ErrorUsuario(
      "Este es un libro de Marevia 0.5.0. Impórtelo desde Inicio → «Migrar libro compatible 0.5.0 (.xlsm)».",
    );
  }
  // `enTramos` drives the generator, which pauses at its yields; the tests run the same generator
  // straight through.
  return enTramos(interpretarLibroS10(libro, ruta, ius, esquema));
}

/** Sus hojas; si ya se leyó el archivo, de sus bytes. */
export async function abrirLibroS10(ruta: string, bytes?: Uint8Array): Promise<HojaLibro[]> {
  // Lower case, so that `.XLSX` is accepted too. The extension is checked even when the bytes are
  // supplied.
  const extension = extname(ruta).toLowerCase();
  // Treated apart from other extensions because it has a remedy: saving it again as .xlsx.
  if (extension === ".xls") {
    throw new ErrorUsuario(
      "El archivo está en formato antiguo .xls (Excel 97-2003). Ábralo en Excel o LibreOffice, elija «Guardar como → Libro de Excel (.xlsx)» y vuelva a importarlo.",
    );
  }
  if (extension !== ".xlsx" && extension !== ".xlsm") {
    throw new ErrorUsuario("Seleccione un libro Excel (.xlsx) exportado desde S10.");
  }
  try {
    // The `await` is needed inside the `try`: returning the bare promise would let its rejection
    // skip the `catch` and reach the person without the explanation. The disk is read only when no
    // bytes were given.
    return await leerLibro(bytes ?? (await readFile(ruta)), { numeracion: true });
  } catch (error) {
    throw new ErrorUsuario(`No se pudo abrir el archivo Excel: ${mensajeDe(error)}`);
  }
}

// ——— Hojas ———

const HOJAS = {
  presupuesto: /presupuesto/i,
  analisis: /^(?!.*subpartida).*(apu_partidas|an[aá]lisis)|^apu$/i,
  subpartidas: /subpartida/i,
  insumos: /insumo|recurso/i,
} as const;

/** Una hoja oculta solo cuenta si ninguna visible tiene ese nombre. */
function hojaDe(libro: readonly HojaLibro[], nombre: RegExp): HojaLibro | undefined {
  // The patterns carry no `g` flag, so `test` keeps no position between one sheet and the next and
  // they can be reused.
  const suyas = libro.filter(hoja => nombre.test(hoja.nombre));
  return suyas.find(({ estado }) => estado === "visible") ?? suyas[0];
}

/** La que se llama así o, si ninguna, la primera; un resumen o una carátula ceden su lugar a la que tiene precios. */
function hojaPresupuesto(libro: readonly HojaLibro[], lector: LectorS10): HojaLibro | undefined {
  // The first choice by name; undefined if no sheet has "presupuesto" in its name, and then
  // `esSuya` lets the others compete too.
  const llamada = hojaDe(libro, HOJAS.presupuesto);
  const esSuya = (hoja: HojaLibro) => !llamada || HOJAS.presupuesto.test(hoja.nombre);
  // Each trial uses a reviewer of its own that is thrown away, so the complaints about rejected
  // sheets do not end up among the warnings. A sheet without a table gives `undefined === 0`,
  // which is false.
  const conPrecios = (hoja: HojaLibro) => leerEncabezado(hoja, new RevisorS10(lector))?.faltan.length === 0;
  // `/^/` matches any name, so this is the first visible sheet, or the first hidden one if none is
  // visible. It is undefined only for a book without sheets.
  const primera = llamada ?? hojaDe(libro, /^/);
  const otras = libro.filter(hoja => hoja.estado === "visible" && esSuya(hoja));
  // The preferred sheet is tried first and the rest in book order. If none has a complete table it
  // is returned anyway, and `leerHojas` can then say what that sheet lacks.
  return [primera, ...otras].find(hoja => hoja && conPrecios(hoja)) ?? primera;
}

/**
 * What the sheets gave before being joined. `conHojaApu` is kept because an empty list of analyses
 * does not tell a missing sheet from one without usable blocks, and the warnings differ.
 */
interface LibroLeido {
  hoja: HojaLibro;
  encabezado: EncabezadoS10;
  tabla: TablaS10;
  hojas: HojasS10;
  conHojaApu: boolean;
  revisor: RevisorS10;
}

/**
 * Reads the sheets in dependency order and stops with an error at the first thing the import
 * cannot do without: a sheet, a table, its required columns, a partida. The analysis, subpartida
 * and input sheets are optional and give empty lists.
 */
function* leerHojas(libro: readonly HojaLibro[]): Generator<unknown, LibroLeido> {
  const lector = crearLector(libro);
  const hoja = hojaPresupuesto(libro, lector);
  if (!hoja) throw new ErrorUsuario("El archivo Excel no contiene hojas.");
  // One reviewer goes through the heading, the table and the other sheets, so its warnings come
  // out in the order of reading.
  const revisor = new RevisorS10(lector);
  const encabezado = leerEncabezado(hoja, revisor);
  if (!encabezado) {
    throw new ErrorUsuario(
      "No se encontró la tabla de presupuesto (columnas «Ítem», «Descripción», «Unidad», «Metrado», «Precio» y «Parcial»).",
    );
  }
  if (encabezado.faltan.length > 0) {
    throw new ErrorUsuario(
      `En la tabla de la hoja ${hoja.nombre} no se encontró la columna de ${encabezado.faltan.join(" ni la de ")}. Póngale ese título en el Excel, guárdelo y vuelva a importarlo.`,
    );
  }
  const tabla = leerTablaPresupuesto(hoja, encabezado, revisor);
  // A table made only of titles is not enough: nothing in it can be priced.
  if (!tabla.filas.some(({ tipo }) => tipo === "Partida")) {
    throw new ErrorUsuario("No se encontraron partidas con unidad y metrado en la hoja de Presupuesto.");
  }
  // The pattern refuses names with "subpartida", so "Análisis de subpartidas" goes to the next
  // lookup and not to this one.
  const hojaApu = hojaDe(libro, HOJAS.analisis);
  const hojaSubpartidas = hojaDe(libro, HOJAS.subpartidas);
  const hojaInsumos = hojaDe(libro, HOJAS.insumos);
  // The date in the budget sheet wins, then that of the analyses, then that of the inputs. With
  // `??=`, the search is skipped once a date is there.
  for (const otra of [hojaApu, hojaInsumos]) {
    if (otra) encabezado.fechaPpto ??= buscarFecha(otra, revisor);
  }
  // Gives control back to whoever drives the generator before the longest sheets are read.
  yield LARGO;
  // `yield*` passes on the pauses of the inner reading and then delivers its blocks.
  const subpartidas = hojaSubpartidas ? yield* leerHojaApu(hojaSubpartidas, revisor) : [];
  // Subpartidas are indexed by identifier, the value that an analysis line carries in `cod`; if
  // two blocks share one, the later stays.
  const hojas = {
    insumos: hojaInsumos ? leerHojaInsumos(hojaInsumos, revisor) : [],
    analisis: hojaApu ? yield* leerHojaApu(hojaApu, revisor) : [],
    subpartidas: new Map(subpartidas.map(bloque => [bloque.identificador, bloque])),
    presupuesto: tabla.filas,
  };
  return { hoja, encabezado, tabla, hojas, conHojaApu: !!hojaApu, revisor };
}

/** Cada insumo una vez, aunque esté en miles de análisis. */
function muestrasDe({ insumos, analisis, subpartidas }: HojasS10): MuestraCodigoS10[] {
  // Keyed by code, unit and section together: the same code in two units gives two samples, and a
  // repetition just raises `veces`.
  const distintas = new Map<string, Required<MuestraCodigoS10>>();
  const anotar = ({ cod, und, seccion }: MuestraCodigoS10) => {
    const clave = [cod, und, seccion].join("|");
    const vista = distintas.get(clave);
    if (vista) vista.veces++;
    else distintas.set(clave, { cod, und, seccion, veces: 1 });
  };
  insumos.forEach(anotar);
  // A line whose code names a subpartida is skipped, as it is a composition and not an input; the
  // inputs inside it are counted through its own block.
  for (const { lineas } of [...analisis, ...subpartidas.values()])
    for (const linea of lineas) if (!subpartidas.has(linea.cod)) anotar(linea);
  return [...distintas.values()];
}

/** A tramos: un libro grande detendría las ventanas. */
export function* interpretarLibroS10(
  libro: readonly HojaLibro[],
  ruta: string,
  ius: Ius = null,
  elegido: EsquemaCodigosS10 | null = null,
): Generator<unknown, LecturaS10> {
  // Control goes from sheets to code samples, from these to the code scheme, and with it to the
  // rebuilt budget; the preview is assembled last. The pauses between steps do not change the
  // result.
  const leido = yield* leerHojas(libro);
  const { encabezado, hojas, tabla, revisor } = leido;
  const muestras = muestrasDe(hojas);
  // Handed empty to `rearmarPresupuesto` and spread among the warnings afterwards, so the preview
  // has to be built after that call.
  const ciclos: string[] = [];
  yield LARGO;
  // A scheme chosen by the caller is taken without detection, and for the same reason the preview
  // then does not report ambiguity.
  const esquema = elegido ?? detectarEsquemaCodigosS10(muestras, ius);
  yield LARGO;
  const rearmado = yield* rearmarPresupuesto(hojas, esquema, ius, ciclos);

  const { recursos, partidas, apu, muestra, cdCalculado } = rearmado;
  const { cd, gg, ut, igv, total } = tabla.pie;
  const diferenciaCd = R2(cdCalculado - cd);
  const archivo = basename(ruta);
  const { cliente, ubicacion, subpresupuesto, fechaPpto } = encabezado;
  const obra = { ...nombrar(encabezado, archivo), subpresupuesto, cliente, ubicacion, fechaPpto };
  const titulos = partidas.filter(({ tipo }) => tipo === "Título").length;
  // The order of `avisos` matters to whoever reads the first ones: budgets left out, rejected
  // cells, cycles, missing indices and, last, the general remarks.
  const previa: PreviaS10 = {
    esquemaAmbiguo: !elegido && esquemaS10Ambiguo(muestras),
    archivo,
    modoDetectado: rearmado.conAnalisis > 0 ? "completo" : "solo_presupuesto",
    encabezado: obra,
    conteo: {
      titulos,
      partidas: partidas.length - titulos,
      recursos: recursos.length,
      subpartidas: rearmado.subpartidasUsadas,
      lineasApu: apu.length,
      recursosConIu: recursos.filter(({ iu }) => iu).length,
    },
    totalesS10: { cd: tabla.conCosto ? cd : null, ggPct: gg, utPct: ut, igvPct: igv, total },
    totalesCalculados: { cd: cdCalculado, diferenciaCd },
    muestraPartidas: muestra,
    avisos: [
      ...presupuestosFuera(libro, leido),
      ...revisor.avisos,
      ...ciclos,
      ...(esquema === "sin_indice" ? [sinIndice(recursos)] : []),
      ...advertir(rearmado, leido, diferenciaCd),
    ],
  };
  // Asks the heading and not `obra`, where `nombrar` has already filled the gap.
  const nombreSupuesto = encabezado.nombre === "";
  return { previa, nombreSupuesto, proyectoPatch: parametros(obra, tabla.pie), recursos, partidas, apu };
}

// ——— Datos de la obra ———

/** "0102003 - MEJORAMIENTO…" trae también el código. */
function nombrar({ nombre, subpresupuesto }: EncabezadoS10, archivo: string) {
  // The code takes 3 to 16 letters, digits, dots, hyphens or underscores, as many as possible, so
  // "CUI-2345678 - PISTA NORTE" is cut at the second hyphen. The `s` flag lets the name run over
  // several lines; without a match, `?? []` leaves both parts undefined.
  const [, codigo, resto] = /^([\w.-]{3,16})\s*-\s*(.+)$/s.exec(nombre) ?? [];
  if (codigo && resto) return { codigo, nombre: resto.trim() };
  // `Presupuesto_Colegio.xlsx` becomes "Colegio".
  const delArchivo = archivo.slice(0, -extname(archivo).length).replace(/^presupuesto[_\s-]*/i, "");
  // `||` and not `??`, because what is missing arrives as an empty string.
  return { codigo: "", nombre: nombre || subpresupuesto || delArchivo };
}

/**
 * Spreading false, null or an empty string adds no key, so the patch holds just what the book
 * says. Rates are compared with null so that a 0 survives; texts are tested for truth so that
 * empty ones drop out.
 */
function parametros(obra: PreviaS10["encabezado"], pie: TablaS10["pie"]): LecturaS10["proyectoPatch"] {
  const { nombre, codigo, cliente, ubicacion, fechaPpto } = obra;
  const { gg, ut, igv, motivo } = pie;
  return {
    id: "proyecto",
    apu_redondeo: "Tipo S10",
    ...(gg !== null && { gg }),
    ...(ut !== null && { ut }),
    ...(igv !== null && { igv }),
    ...(motivo && { igv_motivo: motivo }),
    ...(nombre && { nombre }),
    ...(codigo && { codigo }),
    ...(cliente && { cliente }),
    ...(ubicacion && { ubic: ubicacion }),
    ...(fechaPpto && { fecha_ppto: fechaPpto }),
  };
}

// ——— Avisos ———

/** Un libro trae a veces varios presupuestos, uno por especialidad; solo el primero entra. */
function presupuestosFuera(libro: readonly HojaLibro[], leido: LibroLeido): string[] {
  // Partidas that follow the first budget within the same sheet, already counted by
  // `leerTablaPresupuesto`.
  const { fuera } = leido.tabla;
  // Lo que se rechace en las otras hojas no interesa: no se importan.
  const revisor = new RevisorS10(leido.revisor.lector);
  const avisos: string[] = [];
  const avisar = (n: number, donde: string) =>
    avisos.push(
      `${segun(n, "No se importó 1 partida", `No se importaron ${n} partidas`)} ${donde}: ${segun(n, "es", "son")} de otro presupuesto. Guarde cada uno en su propio archivo e impórtelos uno por uno, sin reemplazar los anteriores.`,
    );
  // Goes first, so the rest of the main sheet is reported before the other sheets.
  if (fuera.partidas > 0) {
    avisar(fuera.partidas, `desde la fila ${fuera.desde} de la hoja ${leido.hoja.nombre}`);
  }
  // Junto al presupuesto completo, algunos libros repiten cada una de sus partes en otra hoja.
  const partidasDe = (filas: TablaS10["filas"]) =>
    filas.flatMap(({ tipo, desc, und, metrado, pu }) =>
      tipo === "Partida" ? JSON.stringify([desc, und, metrado, pu]) : [],
    );
  // The comparison leaves out the item, so a part that numbers its partidas differently is still
  // recognised as a copy.
  const importadas = partidasDe(leido.tabla.filas);
  const entraron = new Set(importadas);
  for (const hoja of libro) {
    // Compared by identity, not by name. Hidden sheets are passed over without a warning.
    if (hoja === leido.hoja || hoja.estado !== "visible") continue;
    const encabezado = leerEncabezado(hoja, revisor);
    // A sheet without a full price table, such as one of quantities, is not a budget and is not
    // reported.
    if (!encabezado || encabezado.faltan.length > 0) continue;
    const { filas, fuera: debajo } = leerTablaPresupuesto(hoja, encabezado, revisor);
    const suyas = partidasDe(filas);
    // Both conditions are needed: fewer partidas than the imported budget, and each of them
    // already in it. A sheet of the same size counts as another budget even if its rows are equal.
    const yaEntraron = suyas.length < importadas.length && suyas.every(fila => entraron.has(fila));
    // What lies below the foot of that sheet is counted even when its first table is a copy.
    const partidas = (yaEntraron ? 0 : suyas.length) + debajo.partidas;
    if (partidas > 0) avisar(partidas, `de la hoja ${hoja.nombre}`);
  }
  return avisos;
}

/**
 * Used only with the `sin_indice` scheme; counts the resources that were still left without `iu`.
 */
function sinIndice(recursos: LecturaS10["recursos"]): string {
  const faltan = recursos.filter(({ iu }) => !iu).length;
  const resto = `Falta el ${segun(faltan, "de 1 insumo", `de ${faltan} insumos`)}: póngalo en Recursos, porque la fórmula polinómica sale de él.`;
  // `trim` removes the space that remains when nothing is missing.
  return `Los códigos de este libro no dicen el índice unificado (IU). La mano de obra entra con el 47 y las herramientas manuales, con el 37. ${faltan > 0 ? resto : ""}`.trim();
}

/**
 * With 12 rows, the first ten are listed and followed by "…".
 */
const MAX_CITADAS = 10;
const PRECIO_DIRECTO =
  "cada partida se importó con su precio unitario directo para que pueda programar y valorizar, o completar sus APU después.";

/**
 * Turns the counts of the reading into sentences. The blocks are independent, except for two pairs
 * that exclude each other: no analysis sheet or none that matches, and no cost to compare or a
 * cost that differs.
 */
function advertir(
  { conAnalisis, subpartidasUsadas: sub, ajustadas, mayorAjuste }: PresupuestoRearmado,
  { hoja, conHojaApu, tabla: { pie, conCosto, sinItem, repetidas } }: LibroLeido,
  diferenciaCd: number,
): string[] {
  const avisos: string[] = [];
  const citar = (filas: readonly number[]) =>
    `${segun(filas.length, "fila", "filas")} ${filas.slice(0, MAX_CITADAS).join(", ")}${filas.length > MAX_CITADAS ? "…" : ""}`;
  if (sinItem.length > 0) {
    const n = sinItem.length;
    avisos.push(
      `${segun(n, "No se importó 1 fila", `No se importaron ${n} filas`)} de la hoja ${hoja.nombre} con metrado y precio, porque su ítem no es un número como 01.02 (${citar(sinItem)}).`,
    );
  }
  if (repetidas.length > 0) {
    avisos.push(
      `La hoja ${hoja.nombre} repite ítems (${citar(repetidas)}). Excel quita el cero final de 1.10 si su celda es un número: corríjalos en Partidas después de importar.`,
    );
  }
  // `conAnalisis` is 0 in both cases; asking for the sheet first tells a missing sheet from one
  // whose items do not match.
  if (!conHojaApu) {
    avisos.push(`El archivo solo contiene la hoja de Presupuesto (sin APU_Partidas): ${PRECIO_DIRECTO}`);
  } else if (conAnalisis === 0) {
    avisos.push(`Ningún análisis del libro corresponde a las partidas del presupuesto: ${PRECIO_DIRECTO}`);
  }
  if (sub > 0) {
    avisos.push(
      `Se desagregaron recursivamente ${sub} ${segun(sub, "subpartida", "subpartidas")} de APU_Subpartidas en sus insumos hoja, preservando sus pesos reales por índice unificado INEI y precios actualizables.`,
    );
  }
  // Strictly 0: a foot that does not mention the tax gives null and no warning.
  if (pie.igv === 0) {
    const motivo = pie.motivo ? ` (${pie.motivo})` : "";
    avisos.push(
      `Presupuesto con IGV 0 % detectado en el pie de S10${motivo}. Verifique el motivo y sustento en Proyecto.`,
    );
  }
  // "hasta" appears when the largest adjustment exceeds one céntimo; at 0.01 the figure already
  // describes the adjustments.
  if (ajustadas > 0) {
    const presentan = segun(ajustadas, "partida presenta", "partidas presentan");
    avisos.push(
      `${ajustadas} ${presentan} diferencia de redondeo de ${mayorAjuste > 0.01 ? "hasta " : ""}±${f2(mayorAjuste)} en su PU frente a S10.`,
    );
  }
  // Asked before the difference, which means nothing when the book has no cost to subtract.
  if (!conCosto) {
    avisos.push(
      "El libro no dice cuánto cuesta: no trae su costo directo ni los parciales. Compare el costo calculado con el presupuesto impreso.",
    );
  } else if (Math.abs(diferenciaCd) >= 0.01) {
    // From one céntimo up, in either direction; the sign is kept in the text, so a negative figure
    // says that the import came out below the book.
    avisos.push(
      `Diferencia de costo directo calculado frente al pie de S10: ${SOLES} ${diferenciaCd.toFixed(2)}.`,
    );
  }
  return avisos;
}
