// Los análisis de precios unitarios: todos en una tabla, y cada uno en su ficha.

import type { ApuCalculado } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { esSintetica, porTipoRecurso } from "@marevia/shared/metrados/agrupar";
import { f2 } from "@marevia/shared/texto/formato-num";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { clave, porId, type Registro, texto } from "../../../servicios/filas";
import { partidasEnOrden } from "../../../servicios/presupuesto/orden-impreso";
import { TITULOS_XLSX } from "../../claves";
import { ajusteVisible, ROTULO_REDONDEO } from "../../importes";
import { cabecera, fx } from "../basico";
import type { CtxLibro } from "../contexto";
import { type Estilo, Fila, type Hoja, type ValorCelda } from "../documento";
import { BORDE, FMT, LETRA, RELLENO } from "../estilos";
import { type ColumnaHoja, type FilaHoja, hoja, valor } from "../hoja";
import { cederTurno } from "../turnos";

/** Una línea de análisis con lo que se ve de ella. */
type Linea = ReturnType<typeof lineaDe> & { _nivel: number };
/**
 * Joins what was entered for the line with what the engine worked out. Description, type and unit
 * come from the engine's side. Each call builds a new object, which is what lets agrupar change
 * it.
 */
const lineaDe = (
  { par, rec, met, cant, cuad, pct, desp }: FilaObra,
  { desc, tipo, und, aporte, precio, parcial, est }: ApuCalculado,
) => ({ par, rec, desc, tipo, und, met, cant, cuad, pct, desp, aporte, precio, parcial, est });

interface Grupo {
  titulo: string;
  suma: unknown;
  lineas: Linea[];
  /** Lo que falta a las líneas, como se leen, para dar la suma. */
  ajuste: number;
}

/**
 * One partida with its grouped lines, ready for both the table and the ficha.
 */
interface Analisis {
  /** Null reúne las líneas que no son de ninguna partida. */
  partida: Registro | null;
  pu: unknown;
  grupos: Grupo[];
}

/**
 * Turns the flat list of headings and lines into groups. It relies on porTipoRecurso putting a
 * heading before the lines of its type: a line with no heading before it would have no group to go
 * into.
 */
function agrupar(lineas: readonly ReturnType<typeof lineaDe>[]): Grupo[] {
  const grupos: Grupo[] = [];
  for (const fila of porTipoRecurso(lineas, { sumas: ["parcial"] })) {
    if (esSintetica(fila)) {
      grupos.push({ titulo: String(fila.desc), suma: fila.parcial, lineas: [], ajuste: 0 });
      continue;
    }
    // La fila es una copia que nadie más tiene: aquí se le da su importe impreso y su lugar en la tabla.
    const linea = fila as Linea;
    // From here on the line carries the amount as printed, so the adjustment is measured against
    // what the reader can add up. Values that are not finite numbers pass through unchanged.
    if (esNumeroFinito(linea.parcial)) linea.parcial = importeVisible(linea.parcial);
    // Level 3 marks the detail rows; filasDe uses it later to pick the amounts to add.
    linea._nivel = 3;
    grupos.at(-1)!.lineas.push(linea);
  }
  // A second pass, because a group's adjustment needs all its lines. If three lines read 10.33 and
  // the group's sum is 31.00, the adjustment is 0.01.
  for (const grupo of grupos) {
    const parciales = grupo.lineas.map(({ parcial }) => parcial);
    grupo.ajuste = ajusteVisible(parciales, grupo.suma);
  }
  return grupos;
}

/**
 * Las partidas con análisis, sin las de los presupuestos propios de los adicionales. Lee
 * la obra antes de la primera espera.
 */
async function* analisisDe({ lectura, resultado }: CtxLibro): AsyncGenerator<Analisis> {
  const r = resultado();
  // Both lists are taken together before giving up the turn, so an edit made during a wait can't
  // leave lines and partidas from different moments.
  const [apu, todas] = [lectura.db.listado("apu"), partidasEnOrden(lectura)];
  const deLinea = porId(r.apu);
  await cederTurno();
  // Lines the engine did not calculate are dropped here; gruposDe counts on this when it looks up
  // each remaining line without checking for a missing result.
  const lineas = apu.filter(({ id }) => deLinea.has(id));
  const porPartida = agruparPor(lineas, ({ par }) => clave(par));
  await cederTurno();
  const dePartida = porId(r.partidas);
  const partidas = todas.filter(
    ({ id, tipo, cod }) => tipo === "Partida" && clave(cod) !== "" && dePartida.has(id),
  );
  const gruposDe = (suyas: typeof lineas) =>
    agrupar(suyas.map(linea => lineaDe(linea, deLinea.get(linea.id)!)));

  // The order of the partidas sets the order of the book. Those without analysis lines are
  // skipped, and two partidas with the same code would each receive their own copies of the lines.
  for (const partida of partidas) {
    const suyas = porPartida.get(clave(partida.cod));
    if (!suyas) continue;
    yield { partida, pu: dePartida.get(partida.id)!.pu, grupos: gruposDe(suyas) };
    await cederTurno();
  }
  // Blank codes were already filtered out of the partidas, so a line with a blank code ends up
  // among the loose ones, as does one whose code matches no partida. They are handed over last,
  // with no unit price to compare.
  const codigos = new Set(partidas.map(({ cod }) => clave(cod)));
  const sueltas = lineas.filter(({ par }) => !codigos.has(clave(par)));
  if (sueltas.length > 0) yield { partida: null, pu: null, grupos: gruposDe(sueltas) };
}

export async function hojasApu(c: CtxLibro): Promise<void> {
  const fichas: Analisis[] = [];
  const filas: FilaHoja[] = [];
  // One pass feeds both sheets, so table and fichas show the same figures. The loose lines go to
  // the table alone, since a ficha needs a partida for its heading; escribirFicha relies on that.
  for await (const analisis of analisisDe(c)) {
    filas.push(...filasDe(analisis));
    if (analisis.partida) fichas.push(analisis);
  }
  hojaTabla(c, filas);
  await hojaFichas(c, fichas);
}

// ——— La tabla ———

const COLUMNAS: readonly ColumnaHoja[] = [
  { clave: "par", titulo: "Partida", ancho: 10 },
  { clave: "rec", titulo: "Recurso", ancho: 10 },
  { clave: "desc", titulo: "Descripción del recurso", ancho: 40 },
  { clave: "tipo", titulo: "Tipo", ancho: 12 },
  { clave: "und", titulo: "Und.", ancho: 7 },
  { clave: "met", titulo: "Método", ancho: 10 },
  { clave: "cant", titulo: "Cantidad", ancho: 11, tipo: "num4" },
  { clave: "cuad", titulo: "Cuadrilla", ancho: 10, tipo: "num4" },
  { clave: "pct", titulo: "% MO", ancho: 8, tipo: "pct" },
  { clave: "desp", titulo: "Desperdicio", ancho: 10, tipo: "pct" },
  { clave: "aporte", titulo: "Aporte", ancho: 11, tipo: "num4" },
  { clave: "precio", titulo: "Precio", ancho: 11, tipo: "num" },
  { clave: "parcial", titulo: "Parcial (costo unitario en la partida)", ancho: 14, tipo: "num" },
  { clave: "est", titulo: "Estado", ancho: 28 },
];
const SUELTAS = "Líneas de APU sin partida en el presupuesto (revise el código)";

/**
 * Returns a list so that it can be spread in place: an adjustment of zero adds no row.
 */
const filaAjuste = (_nivel: number, parcial: number): FilaHoja[] =>
  parcial === 0 ? [] : [{ _nivel, desc: ROTULO_REDONDEO, parcial }];

/**
 * Builds the rows as a tree: partida at level 1, groups at 2, lines and their adjustment at 3. The
 * order matters, because the formula of a heading adds up the rows that follow it.
 */
function filasDe({ partida, pu, grupos }: Analisis): FilaHoja[] {
  const titulo = { _tipo: "titulo", _bloq: true, _nivel: 1 };
  const { cod, item, desc, und } = partida ?? {};
  const nombre = [texto(item), texto(desc)].filter(Boolean).join(" · ");
  const debajo = grupos.flatMap((g): FilaHoja[] => [
    { _tipo: "grupo", _bloq: true, _nivel: 2, desc: g.titulo, parcial: g.suma },
    ...g.lineas,
    ...filaAjuste(3, g.ajuste),
  ]);
  // Level 3 includes the groups' adjustments, so these amounts already give the group sums. What
  // is left against the unit price is a second rounding: groups of 31.00 and 12.35 with a price of
  // 43.36 leave 0.01. It goes at level 2, under the partida and outside the last group.
  const importes = debajo.flatMap(fila => (fila._nivel === 3 ? [fila.parcial] : []));
  return [
    partida ? { ...titulo, par: cod, desc: nombre, und, parcial: pu } : { ...titulo, desc: SUELTAS },
    ...debajo,
    ...filaAjuste(2, ajusteVisible(importes, pu)),
  ];
}

function hojaTabla({ libro, ident }: CtxLibro, filas: readonly FilaHoja[]): void {
  hoja(libro, "APU", TITULOS_XLSX.apu, ident, COLUMNAS, filas, {
    sangria: "desc",
    // M is the position of the parcial column, so moving columns means changing the letter.
    // SUBTOTAL skips other subtotals inside its range, so a partida's row does not count its
    // groups twice. Rows with nothing beneath, or without a finite amount, get no formula.
    formulaFila: ({ parcial }, fila, _, ultima) =>
      ultima > 0 && esNumeroFinito(parcial)
        ? { parcial: fx(`ROUND(SUBTOTAL(9,M${fila + 1}:M${ultima}),2)`, parcial) }
        : {},
  });
}

// ——— Las fichas ———

const ANCHOS = [13, 42, 8, 11, 11, 13, 14];
const TITULOS = ["Código", "Descripción Recurso", "Unidad", "Cuadrilla", "Cantidad", "Precio", "Parcial"];
/**
 * Goes by position, like the widths and titles: the three lists must keep the same seven columns
 * in the same order.
 */
const NUMERICAS = [undefined, undefined, undefined, FMT.num4, FMT.num4, FMT.num, FMT.num];

/** El estilo de cada una de las siete celdas de una fila; todas las fichas usan los mismos. */
const estilos = (comun: Estilo, deColumna: (columna: number) => Estilo = () => ({})): readonly Estilo[] =>
  ANCHOS.map((_, c) => ({ ...comun, ...deColumna(c) }));

const derecha = { alignment: { horizontal: "right" } } as const;
const centro = { alignment: { horizontal: "center" } } as const;
/**
 * Column 6, counting from zero, is G, the one with the amounts.
 */
const importe = (c: number): Estilo => (c === 6 ? { numFmt: FMT.num } : {});

const ESTILOS = {
  partida: estilos({ font: LETRA.total, fill: RELLENO.subtitulo, border: BORDE.encima }),
  rendimiento: estilos({ fill: RELLENO.subtitulo, border: BORDE.debajo }, c => ({
    font: c === 0 || c > 3 ? LETRA.fichaTotal : LETRA.ficha,
    ...importe(c),
  })),
  columnas: estilos({ font: LETRA.fichaTotal, fill: RELLENO.columnas, border: BORDE.ambos }, c =>
    c === 2 ? centro : c > 2 ? derecha : {},
  ),
  grupo: estilos({ font: LETRA.fichaGrupo }),
  linea: estilos({ font: LETRA.ficha }, c => ({ numFmt: NUMERICAS[c], ...(c === 2 && centro) })),
  ajuste: estilos({ font: LETRA.fichaNota }, importe),
  subtotal: estilos({ font: LETRA.fichaTotal }, c =>
    c === 6 ? { ...importe(c), border: BORDE.encima } : derecha,
  ),
  total: estilos({ font: LETRA.total, fill: RELLENO.subtitulo, border: BORDE.cierre }, c =>
    c === 6 ? importe(c) : derecha,
  ),
} as const;

async function hojaFichas({ libro, ident }: CtxLibro, fichas: readonly Analisis[]): Promise<void> {
  const titulo = "Análisis de precios unitarios (Formato S10)";
  const h = cabecera(libro, "Fichas APU (S10)", titulo, ident, ANCHOS);
  let fila = 5;
  for (const ficha of fichas) {
    // The function returns the last row used; adding two leaves one blank row between fichas.
    fila = escribirFicha(h, fila, ficha) + 2;
    await cederTurno();
  }
}

/** Devuelve la última fila de la ficha. */
function escribirFicha(h: Hoja, inicio: number, { partida, pu, grupos }: Analisis): number {
  let fila = inicio;
  // Writes at the current row and then moves on, so between calls the counter points to the next
  // free row. The ranges below depend on that.
  const poner = (estilo: readonly Estilo[], valores: ValorCelda[]) =>
    h.setRow(fila++, new Fila(valores, estilo));
  const { cod, item, desc, und, rend, rend_eq } = partida!;
  const codigo = texto(item) ? `${texto(item)} (${texto(cod)})` : texto(cod);
  // Without a yield of its own, the equipment takes the labour one. Only a missing value is
  // replaced; a zero is kept.
  const equipo = rend_eq ?? rend;
  poner(ESTILOS.partida, ["Partida", `${codigo}   ${texto(desc)}`]);
  poner(ESTILOS.rendimiento, [
    "Rendimiento",
    `${texto(und)}/DIA   MO. ${f2(rend)}   EQ. ${f2(equipo)}`,
    null,
    null,
    `Costo unitario directo por : ${texto(und)}`,
    null,
    valor(pu, "num"),
  ]);
  poner(ESTILOS.columnas, [...TITULOS]);
  for (const { titulo, suma, lineas, ajuste } of grupos) {
    poner(ESTILOS.grupo, [null, titulo]);
    // Taken after the group's title is written, so it is the row of its first line.
    const primera = fila;
    for (const { rec, desc: recurso, und: unidad, cuad, aporte, precio, parcial } of lineas)
      poner(
        ESTILOS.linea,
        [rec, recurso, unidad, cuad, aporte, precio, parcial].map(v => valor(v)),
      );
    if (ajuste !== 0) poner(ESTILOS.ajuste, [null, ROTULO_REDONDEO, null, null, null, null, ajuste]);
    // Must be built before the subtotal's own row is written, while the last filled row is still
    // the group's. With the title in row 8, three lines in 9 to 11 and an adjustment in 12, it
    // gives SUM(G9:G12) in row 13. The adjustment has to be inside the range, or the formula would
    // miss the stored sum by those cents.
    const total = esNumeroFinito(suma) ? fx(`ROUND(SUM(G${primera}:G${fila - 1}),2)`, suma) : valor(suma);
    poner(ESTILOS.subtotal, [null, null, null, null, null, `Subtotal ${titulo}`, total]);
  }
  poner(ESTILOS.total, [null, null, null, null, null, "Costo unitario directo", valor(pu)]);
  return fila - 1;
}
