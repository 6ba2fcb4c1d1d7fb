// La hoja de acero: cada elemento con sus barras y el peso de cada diámetro por partida.
import { numero, texto, vacio } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import {
  DIAM_OTRO,
  esDiametro,
  etiquetaDiam,
  kgmVisible,
  ordenDiametro,
} from "@marevia/shared/metrados/metrados-acero";
import { factorUnidadAcero } from "@marevia/shared/metrados/metrados-planilla";
import {
  esAceroAnterior,
  esResta,
  type FilaVistaPlanilla,
  type ResumenDiametro,
} from "../../../servicios/metrados/metrados-vista";
import {
  esDeAcero,
  type ModeloMetrados,
  type PartidaConPlanilla,
  planillasDeAcero,
  usaMetd,
} from "../../informes/metrados/metrados-modelo";
import { METRADO_DIRECTO } from "../../informes/metrados/metrados-piezas";
import { cabecera, filaCab } from "../basico";
import { type Libro, letraDe, type ValorCelda } from "../documento";
import { doceCifras, PRIMERA } from "../hoja";
import { CONTEO, conFormula, EscritorFilas, MEDIDA, productoDe, REVISAR } from "./metrados-celdas";

/** Las columnas que van antes de los diámetros. */
const FIJAS = [
  ["Elemento", 40],
  ["Ø", 9],
  ["N° elem.", 8, CONTEO],
  ["N° piezas", 8, CONTEO],
  ["Long. pieza (m)", 10, "#,##0.000"],
] as const satisfies readonly (readonly [titulo: string, ancho: number, formato?: string])[];
/**
 * Half a millimetre, in metres. A product of 10 against a stored length of 10.0004 keeps its
 * formula; against 10.001 the cell holds just the stored figure.
 */
const TOLERANCIA_LONGITUD = 0.0005;

/** Cada peso fuera de la tabla tiene su propia columna. */
const claveDe = (diam: string | null, kgm: number | null): string =>
  esDiametro(diam) ? diam : `${DIAM_OTRO} ${kgm ?? 0}`;

/**
 * All partidas share one set of columns, so their diameters are gathered before anything is
 * written; then each block goes below the previous one.
 */
export function hojaAcero(libro: Libro, modelo: ModeloMetrados, ident: string): void {
  const partidas = planillasDeAcero(modelo, null);
  const diametros = new Map<string, ResumenDiametro>();
  for (const { vista } of partidas)
    for (const d of vista.diametros) {
      const clave = claveDe(d.diam, d.kgm);
      // The first summary found for a key provides the label and the order of the column; later
      // ones with that key share it.
      if (!diametros.has(clave)) diametros.set(clave, d);
    }
  const columnas = [...diametros].sort(([, a], [, b]) => ordenDiametro(a.diam) - ordenDiametro(b.diam));
  // A missing unit counts as kg. With a single unit the heading of the total names it; with
  // several it says only Total, and the subtitle of each partida gives its own.
  const unidades = new Set(partidas.map(({ nodo }) => nodo.und ?? "kg"));
  const titulos = [
    ...FIJAS.map(([titulo]) => titulo),
    ...columnas.map(([, { lbl }]) => `Ø ${lbl} (m)`),
    "Peso directo",
    unidades.size === 1 ? `Total (${[...unidades][0]})` : "Total",
    "Plano",
  ];
  // Widths, titles and formats must keep the same order and length: the fixed columns, one per
  // diameter, then direct weight, total and drawing. With three diameters that makes 5 + 3 + 3 =
  // 11.
  const anchos = [...FIJAS.map(([, ancho]) => ancho), ...columnas.map(() => 11), 11, 12, 14];
  const h = cabecera(libro, "Acero", "Planilla de acero", ident, anchos, {
    horizontal: true,
    fijas: PRIMERA - 1,
  });
  filaCab(h, PRIMERA - 1, titulos, [0, 1, titulos.length - 1]);
  const formatos = [
    ...FIJAS.map(([, , formato]) => formato),
    ...columnas.map(() => MEDIDA),
    MEDIDA,
    MEDIDA,
    undefined,
  ];
  const escritor = new EscritorFilas(h, formatos, 0);
  const claves = columnas.map(([clave]) => clave);
  let n = PRIMERA;
  // The added one leaves an empty row between partidas.
  for (const partida of partidas) n = escribirPartida(escritor, partida, claves, n) + 1;
}

/** Escribe una partida desde esa fila y da la que sigue. */
function escribirPartida(
  escritor: EscritorFilas,
  { nodo, vista }: PartidaConPlanilla,
  claves: readonly string[],
  desde: number,
): number {
  const und = nodo.und ?? "kg";
  // Position of the direct weight, counted from zero; the total and the drawing follow it. With
  // three diameters it is 8, that is, column I.
  const directa = FIJAS.length + claves.length;
  const fila = (inicio: readonly ValorCelda[], celdas: Readonly<Record<number, ValorCelda>> = {}) =>
    Array.from({ length: directa + 3 }, (_, c) => celdas[c] ?? inicio[c] ?? null);
  let n = desde;
  escritor.escribir(n++, "subtitulo", fila([`${nodo.item} ${nodo.desc} (${und})`]));
  const primera = n;
  let pesoDirecto = 0;
  let hayDirecto = false;
  // A null weight leaves its cell empty and adds nothing, but still sets hayDirecto, so the totals
  // include the direct weight column.
  const ponerDirecto = (peso: number | null): ValorCelda => {
    hayDirecto = true;
    pesoDirecto += peso ?? 0;
    return peso === null ? null : doceCifras(peso);
  };
  if (usaMetd(vista, nodo))
    escritor.escribir(n++, "dato", fila([METRADO_DIRECTO], { [directa]: ponerDirecto(nodo.metd) }));

  // Row and multiplier of each group, by id. It fills up as the rows are walked, so a group has to
  // come before its bars; if it does not, they are treated as having none.
  const grupos = new Map<string, readonly [fila: number, veces: number]>();
  for (const f of vista.filas) {
    const plano = { [directa + 2]: texto(f.sust) || null };
    if (f.tipo === "Grupo") {
      const mult = f._mult ?? 1;
      grupos.set(f.id, [n, mult]);
      escritor.escribir(n++, "grupo", fila([texto(f.elem), null, doceCifras(mult)], plano));
      continue;
    }
    const nombre = (esResta(f) ? "Descuento: " : "") + texto(f.elem) + estribos(f);
    const clase = esResta(f) ? "descuento" : "dato";
    const sangria = f._nivel === 2 ? 2 : 1;
    if (!esDeAcero(f)) {
      // A row with an error shows REVISAR and does not go through ponerDirecto, so it neither adds
      // weight nor marks the column as used.
      const peso = f._error === null ? ponerDirecto(f._parcial) : REVISAR;
      escritor.escribir(n++, clase, fila([nombre], { ...plano, [directa]: peso }), sangria);
      continue;
    }
    const barra = f.tipo === "Barra";
    const pieza = numero(barra ? f._longPieza : f.largo);
    // A missing count is taken as 1, which leaves the product unchanged; rows other than Barra
    // have one piece per element and use largo as its length.
    const [veces, piezas] = [numero(f.veces) ?? 1, barra ? (numero(f.np) ?? 1) : 1];
    // El resumen junta las filas de la planilla anterior por el peso que se ve.
    const kgm = f._kgm !== null && esAceroAnterior(f) ? kgmVisible(f._kgm) : f._kgm;
    const columna = claves.indexOf(claveDe(f._diam, kgm));
    // The length is written only when the piece, the calculated length and the column all exist;
    // otherwise the cell stays empty.
    const longitud =
      pieza === null || f._longitud === null || columna < 0
        ? {}
        : { [FIJAS.length + columna]: longitudDe(f, n, [veces, piezas, pieza], grupos.get(texto(f.grupo))) };
    const inicio = [
      nombre,
      etiquetaDiam(f._diam ?? (texto(f.diam) || DIAM_OTRO), f._kgm ?? f.peso),
      doceCifras(veces),
      doceCifras(piezas),
      // Con su longitud la fila tiene fórmula, aunque lo demás esté por revisar.
      pieza === null && f._error !== null ? REVISAR : pieza && doceCifras(pieza),
    ];
    escritor.escribir(n++, clase, fila(inicio, { ...plano, ...longitud }), sangria);
  }
  // n is already the first free row, so it serves as an exclusive end. Null says that there was no
  // direct weight, which is different from a direct weight of zero.
  return escribirTotales(escritor, { nodo, vista }, claves, [primera, n], hayDirecto ? pesoDirecto : null);
}

const estribos = ({ dist }: FilaVistaPlanilla): string =>
  vacio(dist) ? "" : ` (${texto(dist).replace("|", "·")})`;

/**
 * Multiplies the same rounded values that the row shows in C, D and E, to find out whether the
 * formula would give the stored length. For row 12, in a group at row 10 and with a factor of
 * 1.05, it is C12*D12*E12*$C$10*1.05, with a minus sign in front for a discount.
 */
function longitudDe(
  fila: FilaVistaPlanilla,
  n: number,
  [veces, piezas, pieza]: readonly [number, number, number],
  grupo: readonly [fila: number, veces: number] | undefined,
): ValorCelda {
  const factor = numero(fila.factor);
  const conFactor = factor !== null && factor !== 1;
  const producto =
    doceCifras(veces) * doceCifras(piezas) * doceCifras(pieza) * (grupo?.[1] ?? 1) * (conFactor ? factor : 1);
  const signo = esResta(fila) ? -1 : 1;
  const formula = `${signo < 0 ? "-" : ""}C${n}*D${n}*E${n}${grupo ? `*$C$${grupo[0]}` : ""}${conFactor ? `*${factor}` : ""}`;
  // Cannot be null here: the caller checks it before asking for the cell.
  const longitud = fila._longitud!;
  const result = doceCifras(longitud);
  return Math.abs(signo * producto - longitud) <= TOLERANCIA_LONGITUD ? { formula, result } : result;
}

function escribirTotales(
  escritor: EscritorFilas,
  { nodo, vista }: PartidaConPlanilla,
  claves: readonly string[],
  [primera, fin]: readonly [number, number],
  pesoDirecto: number | null,
): number {
  const und = nodo.und ?? "kg";
  const factor = factorUnidadAcero(nodo.und);
  // With no detail rows fin equals primera, and the range would end above its start; this keeps it
  // to one row.
  const ultima = Math.max(primera, fin - 1);
  const [longitudes, nominales, pesos]: ValorCelda[][] = [
    ["Longitud total por diámetro (m)"],
    [`Peso nominal (${factor === 1 ? "kg" : "t"}/m)`],
    [`Peso por diámetro (${und})`],
  ];
  let suma = pesoDirecto ?? 0;
  let completo = true;
  claves.forEach((clave, i) => {
    const d = vista.diametros.find(({ diam, kgm }) => claveDe(diam, kgm) === clave);
    if (!d) return;
    const c = FIJAS.length + i;
    const letra = letraDe(c + 1);
    // The factor takes the nominal weight from kg to the unit of the partida, so the weights below
    // need no further conversion.
    const nominal = doceCifras(d.kgm * factor);
    longitudes![c] = { formula: `SUM(${letra}${primera}:${letra}${ultima})`, result: doceCifras(d.longitud) };
    nominales![c] = nominal;
    // The length is rounded to two decimals in the formula and in the figure alike; otherwise the
    // two products could differ.
    const [formula, calculado] = productoDe([
      [`ROUND(${letra}${fin},2)`, r2(d.longitud)],
      [`${letra}${fin + 1}`, nominal],
    ]);
    pesos![c] = d.legado && d.peso !== null ? doceCifras(d.peso) : conFormula(formula, calculado, d.peso);
    suma += d.peso ?? 0;
    // A diameter without weight adds zero to suma, so the sum would look complete without being
    // so; this makes the total say REVISAR instead.
    completo &&= d.peso !== null;
  });
  const directa = FIJAS.length + claves.length;
  const letra = letraDe(directa + 1);
  if (pesoDirecto !== null)
    pesos![directa] = { formula: `SUM(${letra}${primera}:${letra}${ultima})`, result: r2(pesoDirecto) };
  // Runs along the row of weights from the first diameter to the direct weight. With three
  // diameters and fin at 20, it is SUM(F22:I22).
  const total = `SUM(${letraDe(FIJAS.length + 1)}${fin + 2}:${letra}${fin + 2})`;
  pesos![directa + 1] = completo ? conFormula(total, r2(suma), nodo.met) : REVISAR;
  for (const [i, valores] of [longitudes, nominales, pesos].entries())
    escritor.escribir(
      fin + i,
      i === 1 ? "nominal" : "total",
      Array.from({ length: directa + 3 }, (_, c) => valores![c] ?? null),
    );
  // The totals take the rows fin, fin + 1 and fin + 2, which the formulas above refer to, so this
  // is the next free one.
  return fin + 3;
}
