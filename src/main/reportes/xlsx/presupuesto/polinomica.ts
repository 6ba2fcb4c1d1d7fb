// La fórmula polinómica: del costo de los insumos a los coeficientes, y las fórmulas del contrato.
import { SUMA_OBSERVADA } from "@marevia/engine/compute/monomios";
import { COSTO_SIN_IU } from "@marevia/engine/compute/presupuesto/formula";
import type { HojaPolinomicaFormula, MonomioFormula, ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { importeVisible } from "@marevia/shared/base/centimos";
import { r2, roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { porcentaje } from "@marevia/shared/texto/formato-num";
import type { SesionLectura } from "../../../db/filas/lectura";
import { clave, numero, type Proyecto, porId, proyectoDe, texto } from "../../../servicios/filas";
import { INDICES_MONOMIO } from "../../../servicios/indices/indices-codigos";
import { redondeoHasta, redondeoInsumos } from "../../../servicios/presupuesto/subpresupuestos";
import { resumenSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-resumen";
import { TITULOS_XLSX } from "../../claves";
import { insumosVisibles } from "../../importes";
import { type FormulaPropuesta, formulasPropuestas } from "../../informes/presupuesto/polinomica";
import {
  cabecera,
  enFormula,
  escribirFila,
  filaCab,
  fx,
  montoEn,
  nota,
  ref,
  rotular,
  subtitulo,
  sumaDe,
} from "../basico";
import type { Hoja, Libro } from "../documento";
import { estilar, estilarFila, FMT, LETRA } from "../estilos";
import { type ColumnaHoja, hoja, PRIMERA } from "../hoja";

/**
 * Three decimals of a percentage, so 0.12345 shows as 12.345%. That is two digits finer than the
 * thousandth used for coefficients, which lets a reader see how each rounding fell.
 */
const INC = "0.000%";
const TASA = "0.0000%";
/** El índice que lleva, además de sus insumos, los gastos generales y la utilidad. */
const IU_GENERAL = "39";
const CUADRA = "Suma 1.000";

/**
 * Must round as the sheet's own ROUND(x,3) does, halves away from zero, because its results are
 * stored next to cells that carry that formula.
 */
const milesimo = (x: number): number => roundHalfAwayFromZero(x, 3);
/**
 * The tolerance absorbs floating-point noise after adding thousandths; a real gap is at least
 * 0.001, so 0.999 still counts as observed. The sheets repeat this test in an IF with the same two
 * texts.
 */
const estadoSuma = (suma: number): string => (Math.abs(suma - 1) < 1e-9 ? CUADRA : SUMA_OBSERVADA);
/**
 * Values that numero can't turn into a number count as 0, so one blank amount doesn't spoil the
 * sum.
 */
const sumar = (valores: readonly unknown[]): number =>
  valores.reduce<number>((suma, v) => suma + (numero(v) ?? 0), 0);

/**
 * Writes two sheets for each proposal, then one for the contract. With r.polinomicas the insumos
 * are split by formula; without it, the single source is the whole work and the formula name
 * passed to it is ignored.
 */
export function libroPolinomica(
  libro: Libro,
  lectura: SesionLectura,
  r: ResultadoMotor,
  ident: string,
): void {
  const propuestas = formulasPropuestas(r);
  const insumosDe = r.polinomicas
    ? insumosPorFormula(lectura, r, r.polinomicas)
    : insumosDeLaObra(lectura, r);
  const proyecto = proyectoDe(lectura) ?? {};
  const { pieMotor } = resumenSubpresupuestos(lectura, r);
  for (const propuesta of propuestas) {
    const tasas = tasasDe(proyecto, r, propuesta, pieMotor);
    const insumos = insumosDe(propuesta.formula);
    // The rounding difference must be measured against the same scope as the insumos: the direct
    // cost of the proposal's own partidas when it lists them, the whole budget otherwise.
    const redondeo = propuesta.partidas
      ? redondeoHasta(
          costoDirectoDe(lectura, r, propuesta.partidas),
          insumos.map(({ costo }) => costo),
        )
      : redondeoInsumos(lectura, r);
    // The grouping sheet goes first because it returns the cells where the incidences ended up,
    // and the formula sheet links to them.
    const incidencias = hojaAgrupamiento(libro, ident, propuesta, { insumos, redondeo, tasas });
    hojaFormula(libro, ident, propuesta, incidencias);
  }
  hojaContrato(libro, ident, lectura.db.listado("reajuste_monomio"));
}

/**
 * The formula name is added just when the proposal has its own partidas, which keeps sheet names
 * distinct when there are several, as in "Fórmula F2".
 */
const nombreDe = (base: string, { formula, partidas }: FormulaPropuesta): string =>
  partidas ? `${base} ${formula}` : base;

// ——— De dónde sale la propuesta ———

interface Insumo {
  cod: string;
  desc: string;
  iu: unknown;
  costo: number;
}
type InsumosDe = (formula: string) => readonly Insumo[];

/**
 * Insumos whose cost isn't a number are dropped. The index comes from the stored resource row; the
 * one carried by the insumo is used just when no such row exists, so a row with a blank index
 * stays blank and is counted as cost without IU.
 */
function insumosDeLaObra({ db }: SesionLectura, r: ResultadoMotor): InsumosDe {
  const recursos = porId(db.listado("recursos"));
  const todos = insumosVisibles(r).flatMap(({ id, cod, desc, iu, costo }) =>
    typeof costo === "number" ? [{ cod, desc, iu: (recursos.get(id) ?? { iu }).iu, costo }] : [],
  );
  return () => todos;
}

/** Cada fórmula lleva lo que sus partidas gastan de cada recurso. */
function insumosPorFormula(
  { db }: SesionLectura,
  r: ResultadoMotor,
  propuestas: readonly HojaPolinomicaFormula[],
): InsumosDe {
  // Maps each partida code, normalised with clave, to its formula. The lookup below normalises the
  // code in the same way; skipping that on either side would send the cost to the wrong formula.
  const formulaDe = new Map(propuestas.flatMap(p => p.partidas.map(cod => [clave(cod), p.formula])));
  const lineas = porId(db.listado("apu"));
  const costos = new Map(propuestas.map(({ formula }) => [formula, new Map<string, number>()]));
  for (const { id, costot } of r.apu) {
    const linea = lineas.get(id);
    if (!linea || typeof costot !== "number") continue;
    // A partida that no proposal claims falls to F1. If there is no F1 among the proposals, suyos
    // is undefined and the line adds nothing.
    const suyos = costos.get(formulaDe.get(clave(linea.par)) ?? "F1");
    const rec = clave(linea.rec);
    suyos?.set(rec, (suyos.get(rec) ?? 0) + costot);
  }
  // Costs are accumulated as they come and pass through importeVisible once, at the end, so the
  // error of each APU line isn't added up. The list follows the order of the resources table and
  // leaves out those that this formula doesn't use.
  return formula =>
    db.listado("recursos").flatMap(({ cod, desc, iu }) => {
      const costo = costos.get(formula)?.get(clave(cod));
      return costo === undefined
        ? []
        : [{ cod: texto(cod), desc: texto(desc), iu, costo: importeVisible(costo) }];
    });
}

/** Lo que esas partidas suman en el presupuesto. */
function costoDirectoDe({ db }: SesionLectura, r: ResultadoMotor, partidas: readonly string[]): number {
  // Codes are compared after clave on both sides. Detail rows whose met is null are skipped, so
  // their amounts don't enter the sum.
  const codigos = new Set(partidas.map(clave));
  const filas = porId(db.listado("partidas"));
  return sumar(
    r.presupuesto.detalle.flatMap(({ id, met, parc }) =>
      met !== null && codigos.has(clave(filas.get(id)?.cod)) ? [parc] : [],
    ),
  );
}

/**
 * Both rates are fractions, 0.10 for 10%, since they are added straight into 1 + GG + U. The
 * origin texts complete the row labels.
 */
interface Tasas {
  gg: number;
  ut: number;
  origenGg: string;
  origenUt: string;
  /** De qué cociente sale la de gastos generales. */
  desagregado: { total: number; cd: number } | null;
}

function tasasDe(
  { gg_modo }: Proyecto,
  { presupuesto, gastosGenerales }: ResultadoMotor,
  propuesta: FormulaPropuesta,
  porSubp: boolean,
): Tasas {
  // A missing rate becomes 0, which leaves the base equal to the cost of the insumos.
  const gg = numero(propuesta.tasas.gg) ?? 0;
  const ut = numero(propuesta.tasas.ut) ?? 0;
  // This case is decided before gg_modo: an average over subpresupuestos is not one single
  // quotient, so no desagregado is returned and the rate is written as a figure.
  if (porSubp) {
    const origen = "(promedio de sus subpresupuestos, por su costo directo)";
    return { gg, ut, origenGg: origen, origenUt: origen, desagregado: null };
  }
  const origenUt = "(% de Proyecto)";
  if (gg_modo !== "Desagregado") return { gg, ut, origenGg: origenUt, origenUt, desagregado: null };
  const cd = numero(presupuesto.estimado.cd) ?? 0;
  // The quotient is offered just with a positive direct cost, which keeps E/F in the sheet from
  // dividing by zero.
  const desagregado = gastosGenerales && cd > 0 ? { total: gastosGenerales.total, cd } : null;
  return { gg, ut, origenGg: "del expediente (GG desagregado ÷ CD)", origenUt, desagregado };
}

// ——— Agrupamiento ———

interface Agrupado {
  insumos: readonly Insumo[];
  /** Lo que les falta para el costo directo del presupuesto. */
  redondeo: ReturnType<typeof redondeoInsumos>;
  tasas: Tasas;
}

/**
 * Carries one monomio's result between the two sheets. The list keeps the order of
 * propuesta.monomios, and hojaFormula pairs both by position.
 */
interface Incidencia {
  /** Desde otra hoja. */
  celda: string;
  inc: number;
}

/** La incidencia de cada monomio. */
function hojaAgrupamiento(
  libro: Libro,
  ident: string,
  propuesta: FormulaPropuesta,
  { insumos, redondeo, tasas }: Agrupado,
): Incidencia[] {
  const nombre = nombreDe("Agrupamiento", propuesta);
  const titulo = "Fórmula polinómica: agrupamiento preliminar";
  const deFormula = propuesta.partidas ? ` (${propuesta.formula})` : "";
  const h = cabecera(libro, nombre, titulo + deFormula, ident, [12, 44, 10, 16, 14, 16]);

  subtitulo(h, 5, "Insumos del presupuesto (costo directo, sin IGV)");
  filaCab(h, 6, ["Código", "Recurso", "IU", "Costo total"], [0, 1, 2]);
  insumos.forEach(({ cod, desc, iu, costo }, i) => {
    escribirFila(h, 7 + i, [cod, desc, iu]);
    montoEn(h, `D${7 + i}`, null, costo);
  });
  // Last row of the insumos. With 10 of them n is 16, so the total sits in D17, the rates in D19
  // and D20 and the base in D21. With none, n is 6 and D7:D6 would run backwards over the header,
  // which is why the formulas below check the length first.
  const n = 6 + insumos.length;
  const [costos, total, gg, ut, base] = [`D7:D${n}`, `D${n + 1}`, `D${n + 3}`, `D${n + 4}`, `D${n + 5}`];
  const suma = sumar(insumos.map(({ costo }) => costo));
  rotular(h, n + 1, "Costo de los insumos", LETRA.total);
  montoEn(h, total, insumos.length > 0 ? `SUM(${costos})` : "0", suma);
  // The rounding row is informative: neither the total nor the base refers to it. Row n + 2 stays
  // reserved even when there is nothing to write, so the rates don't move.
  for (const { desc, costo } of redondeo) {
    rotular(h, n + 2, desc, LETRA.dato);
    montoEn(h, `D${n + 2}`, null, costo);
  }
  escribirTasas(h, n + 3, tasas);
  rotular(h, n + 5, "Base de la incidencia: costo de los insumos × (1 + GG + U)", LETRA.total);
  // The same calculation as the cell's formula, done here for its stored value. Insumos of 1000
  // with GG 0.10 and U 0.05 give 1150.
  const conGeneral = suma * (1 + tasas.gg + tasas.ut);
  montoEn(h, base, `${total}*(1+${gg}+${ut})`, conGeneral);
  for (const fila of [n + 1, n + 5]) estilarFila(h, fila, { font: LETRA.total });

  subtitulo(h, n + 7, "Agrupamiento por índice unificado (IU)");
  filaCab(h, n + 8, ["IU", "Descripción", "Monomio", "Costo en el presupuesto", "Incidencia"], [0, 1]);
  const primera = n + 9;
  const ius = `C7:C${n}`;
  // Adds up incidences by monomio number for the last table. Map compares keys strictly, so mono
  // in the rows and num in the monomios must have the same type.
  const deMonomios = new Map<unknown, number>();
  // Writes the cost and incidence of one row and adds the latter to its monomio. With a zero base
  // the cell shows blank instead of a division error, and that blank counts as 0 in the sum.
  const conIncidencia = (fila: number, formula: string, costo: number, mono?: unknown) => {
    montoEn(h, `D${fila}`, formula, costo);
    const inc = conGeneral === 0 ? "" : costo / conGeneral;
    montoEn(h, `E${fila}`, `IF(${base}=0,"",D${fila}/${base})`, inc, INC);
    deMonomios.set(mono, (deMonomios.get(mono) ?? 0) + (inc || 0));
  };
  const costoDe = (iu: string) => sumar(insumos.filter(i => texto(i.iu) === iu).map(({ costo }) => costo));
  // An index stays if it has a cost or is assigned to a monomio; one with neither would be an
  // empty row.
  const indices = propuesta.filas.filter(({ costo, mono }) => numero(costo) || numero(mono) !== null);
  indices.forEach(({ iu, desc, mono }, i) => {
    const fila = primera + i;
    escribirFila(h, fila, [iu, desc, mono]);
    const partes = [
      ...(insumos.length > 0 ? [`SUMPRODUCT((${ius}=A${fila})*${costos})`] : []),
      ...(iu === IU_GENERAL ? [`${total}*(${gg}+${ut})`] : []),
    ];
    // The general index also bears GG and U, because the base includes them. With insumos of 1000,
    // rates adding up to 0.15 and 50 of its own, it takes 50 + 150 = 200, an incidence of 200 /
    // 1150 = 17.391%.
    const general = iu === IU_GENERAL ? suma * (tasas.gg + tasas.ut) : 0;
    conIncidencia(fila, sumaDe(partes), costoDe(texto(iu)) + general, mono);
  });
  const sinIu = primera + indices.length;
  escribirFila(h, sinIu, ["—", COSTO_SIN_IU]);
  // What is left of the total after removing the insumos that do have an index. ROUND clears the
  // residue of the subtraction.
  const resto = insumos.length > 0 ? `ROUND(${total}-SUMPRODUCT((${ius}<>"")*${costos}),2)` : "0";
  // Called without a monomio, so this incidence is kept under undefined and reaches none of the
  // rows below.
  conIncidencia(sinIu, resto, r2(costoDe("")));
  estilarFila(h, sinIu, { font: LETRA.nota });

  subtitulo(h, sinIu + 2, "Incidencia de cada monomio");
  filaCab(h, sinIu + 3, ["Monomio", "IU representativo", "", "Incidencia"], [0, 1]);
  // Each incidence is a SUMIF of column E over the monomio numbers in column C, so changing an
  // assignment in the sheet recalculates it. A monomio with no index rows gets 0.
  return propuesta.monomios.map(({ num, iu, desc }, i) => {
    const fila = sinIu + 4 + i;
    escribirFila(h, fila, [num, iu && `${iu} · ${desc}`]);
    const suya = `SUMIF(C${primera}:C${sinIu},${num},E${primera}:E${sinIu})`;
    const inc = deMonomios.get(num) ?? 0;
    montoEn(h, `D${fila}`, suya, inc, INC);
    return { celda: ref(h.name, `D${fila}`), inc };
  });
}

/**
 * Takes two rows, fila and fila + 1; the base formula of the caller points to column D of both.
 */
function escribirTasas(h: Hoja, fila: number, { gg, ut, origenGg, origenUt, desagregado }: Tasas): void {
  escribirFila(h, fila, [`Gastos generales ${origenGg}`]);
  // With a desagregado the rate is a live quotient of the two amounts to its right: 12000 / 100000
  // gives 12.0000%. Otherwise the formula is null and the rate goes in as a plain figure.
  montoEn(h, `D${fila}`, desagregado && `E${fila}/F${fila}`, gg, TASA);
  if (desagregado) {
    montoEn(h, `E${fila}`, null, desagregado.total);
    montoEn(h, `F${fila}`, null, desagregado.cd);
  }
  escribirFila(h, fila + 1, [`Utilidad ${origenUt}`]);
  montoEn(h, `D${fila + 1}`, null, ut, TASA);
}

// ——— Fórmula propuesta ———

const COLUMNAS_FORMULA = [
  "Monomio",
  "Índice (IU)",
  "Descripción",
  "Incidencia",
  "Al milésimo",
  "Ajuste a 1.000",
  "Coeficiente",
  "Estado",
];

/** Los índices de un monomio con su peso, y lo que nombran. */
function indicesDe({ iu, desc, indice }: MonomioFormula): [ius: string, descripcion: string] {
  const { ius } = indice;
  // With one index, or none, there is nothing to weight: the index's own data are used, or those
  // of the monomio where they are lacking.
  if (ius.length < 2) return [ius[0]?.iu ?? iu, ius[0]?.desc ?? desc];
  // An index with a null weight is listed without a percentage.
  const conPeso = ius.map(i => (i.w === null ? i.iu : `${i.iu} (${porcentaje(i.w)})`));
  return [conPeso.join(" + "), `Promedio ponderado: ${ius.map(i => i.desc).join("; ")}`];
}

function hojaFormula(
  libro: Libro,
  ident: string,
  propuesta: FormulaPropuesta,
  incidencias: readonly Incidencia[],
): void {
  const { formula, partidas, monomios, suma, estado } = propuesta;
  const nombre = nombreDe("Fórmula", propuesta);
  const titulo = nombreDe(TITULOS_XLSX.polinomica, propuesta);
  const h = cabecera(libro, nombre, titulo, ident, [9, 30, 34, 12, 12, 12, 12, 30]);
  filaCab(h, 5, COLUMNAS_FORMULA, [0, 1, 2, 7]);

  // Row of the sum, right below the last monomio; columna builds its ranges up to the row before
  // it.
  const total = PRIMERA + monomios.length;
  const columna = (letra: string) => `${letra}${PRIMERA}:${letra}${total - 1}`;
  const redondeados = monomios.map(({ coefRed }) => numero(coefRed) ?? 0);
  const mayor = Math.max(...redondeados);
  // On a tie indexOf picks the first, as MATCH with 0 does in the sheet, so both adjust the same
  // monomio. If all are zero, or there are no monomios, the result is -1 and nobody is adjusted.
  const ajustado = mayor > 0 ? redondeados.indexOf(mayor) : -1;
  // Three coefficients of 0.333 add up to 0.999, so the adjustment is 0.001 and the first of them
  // ends at 0.334. Rounding again removes the floating-point residue.
  const ajuste = milesimo(1 - sumar(redondeados));
  monomios.forEach((m, i) => {
    const fila = PRIMERA + i;
    escribirFila(h, fila, [m.num, ...indicesDe(m), null, null, null, null, m.estado]);
    const { celda, inc } = incidencias[i]!;
    montoEn(h, `D${fila}`, celda, inc, INC);
    montoEn(h, `E${fila}`, `ROUND(D${fila},3)`, m.coefRed, FMT.num3);
    const mayorEs = `MATCH(MAX(${columna("E")}),${columna("E")},0)`;
    // MATCH counts from 1, hence i + 1. The adjustment lands on a single row, the first one with
    // the highest value, and the rest show 0.
    const formulaAjuste = `IF(AND(MAX(${columna("E")})>0,${i + 1}=${mayorEs}),1-SUM(${columna("E")}),0)`;
    montoEn(h, `F${fila}`, formulaAjuste, i === ajustado ? ajuste : 0, FMT.num3);
    // A monomio that rounds to zero stays at zero.
    montoEn(h, `G${fila}`, `IF(E${fila}=0,0,E${fila}+F${fila})`, m.coef, FMT.num3);
  });
  escribirFila(h, total, [null, null, "Suma"]);
  montoEn(h, `G${total}`, `SUM(${columna("G")})`, suma, FMT.num3);
  const cuadra = `IF(ROUND(G${total},3)=1,"${CUADRA}","${SUMA_OBSERVADA}")`;
  h.getCell(`H${total}`).value = fx(cuadra, estadoSuma(numero(suma) ?? 0));
  estilar(h.getCell(`H${total}`), { alignment: { indent: 1, horizontal: "left" } });
  estilarFila(h, total, { font: LETRA.total });

  // Proposals without their own partidas cover the whole work and carry no scope text; an empty
  // list is shown as a dash.
  const alcance = partidas
    ? ` Partidas comprendidas en ${formula} (art. 4): ${partidas.join(", ") || "—"}.`
    : "";
  nota(
    h,
    total + 2,
    `Estado de la propuesta: ${estado}. Cada coeficiente se redondea al milésimo y la diferencia con 1.000 se ajusta en el monomio de mayor incidencia (D.S. 011-79-VC, art. 2).${alcance}`,
  );
}

// ——— Fórmulas del contrato ———

const COLUMNAS_CONTRATO: readonly ColumnaHoja[] = [
  { clave: "num", titulo: "N°", ancho: 6 },
  { clave: "elem", titulo: "Monomio / elemento", ancho: 40 },
  { clave: "iu", titulo: "IU", ancho: 8 },
  { clave: "coef", titulo: "Coeficiente", ancho: 12, tipo: "num3" },
  { clave: "io", titulo: "Io", ancho: 12, tipo: "num" },
  { clave: "peso", titulo: "Peso", ancho: 9, tipo: "num4" },
  { clave: "dic25", titulo: "IU dic. 2025", ancho: 12, tipo: "num" },
];

/** Una fila por índice: los de un promedio ponderado van bajo su monomio. */
const filasContrato = (monomios: readonly Readonly<Fila<"reajuste_monomio">>[]) =>
  monomios.flatMap(m =>
    INDICES_MONOMIO.filter(({ iu }, i) => i === 0 || texto(m[iu]) !== "").map((campos, i) => ({
      ...(i === 0 ? { num: m.num, elem: m.elem, coef: m.coef } : { num: null, elem: null, coef: null }),
      iu: m[campos.iu],
      io: m[campos.io],
      peso: texto(m.iu2) === "" ? null : m[campos.peso],
      dic25: m[campos.dic25],
    })),
  );
/**
 * Taken from filasContrato so that the sum accepts exactly what that function yields, including
 * the extra index rows with a null coefficient.
 */
type FilaMonomio = ReturnType<typeof filasContrato>[number];

/**
 * The cell keeps the recorded value inside its formula and shows the thousandth: 0.12345 is
 * written as ROUND(0.12345,3) and reads 0.123. Without a number the cell stays empty.
 */
const coeficiente = (coef: unknown) =>
  numero(coef) === null ? null : fx(`ROUND(${enFormula(Number(coef))},3)`, milesimo(Number(coef)));

function hojaContrato(
  libro: Libro,
  ident: string,
  filas: readonly Readonly<Fila<"reajuste_monomio">>[],
): void {
  // Sorts a copy, since the list received is read-only.
  const ordenadas = [...filas].sort((a, b) => Number(a.num) - Number(b.num));
  const porFormula = agruparPor(ordenadas, ({ formula }) => texto(formula));
  const principal = filasContrato(porFormula.get("") ?? []);
  // The main formula has already been taken out; leaving it in the map would write it again in the
  // loop below.
  porFormula.delete("");

  const titulo = "Fórmula polinómica del contrato (Reajuste)";
  const h = hoja(libro, "Fórmula del contrato", titulo, ident, COLUMNAS_CONTRATO, principal, {
    formulaFila: ({ coef }) => {
      const redondeado = coeficiente(coef);
      return redondeado ? { coef: redondeado } : {};
    },
  });
  // First row after the main table, where its sum goes.
  let fila = PRIMERA + principal.length;
  sumaCoeficientes(h, fila, principal);

  const orden = new Intl.Collator("es");
  for (const [cual, monomios] of [...porFormula].sort(([a], [b]) => orden.compare(a, b))) {
    // Skips the sum just written and one blank row: with the sum in row 12, the next subtitle goes
    // in row 14 and its monomios start in row 15.
    fila += 2;
    // F2 to F8 are labelled as formulas of subpresupuestos; any other name is taken as that of an
    // adicional.
    const deSubp = /^F[2-8]$/.test(cual);
    const rotulo = deSubp
      ? `Fórmula ${cual} (subpresupuestos con ${cual})`
      : `Fórmula propia del adicional ${cual}`;
    subtitulo(h, fila++, rotulo);
    const suyos = filasContrato(monomios);
    for (const { num, elem, iu, coef, io, peso, dic25 } of suyos) {
      escribirFila(h, fila, [num, elem, iu]);
      h.getCell(`D${fila}`).value = coeficiente(coef);
      estilar(h.getCell(`D${fila}`), { font: LETRA.dato, numFmt: FMT.num3 });
      montoEn(h, `E${fila}`, null, io);
      montoEn(h, `F${fila}`, null, peso, FMT.num4);
      // This increment moves to the next row, so it must stay in the last write. When the loop
      // ends, fila is the row of the sum.
      montoEn(h, `G${fila++}`, null, dic25);
    }
    sumaCoeficientes(h, fila, suyos);
  }
}

/** Debajo de los monomios de una fórmula. */
function sumaCoeficientes(h: Hoja, fila: number, monomios: readonly FilaMonomio[]): void {
  // Counts index rows, not monomios: the range must span the rows right above, and the additional
  // ones have no coefficient and add 0.
  const n = monomios.length;
  // Each coefficient is rounded before adding, as its cell does. 0.3334 + 0.3333 + 0.3333 would
  // make 1, but the visible values are 0.333 three times, so the sum is 0.999 and is reported as
  // observed.
  const suma = milesimo(sumar(monomios.map(({ coef }) => milesimo(numero(coef) ?? 0))));
  escribirFila(h, fila, [null, null, "Suma"]);
  montoEn(h, `D${fila}`, n > 0 ? `ROUND(SUM(D${fila - n}:D${fila - 1}),3)` : null, suma, FMT.num3);
  h.getCell(`E${fila}`).value =
    n > 0
      ? fx(`IF(D${fila}=1,"${CUADRA}","${SUMA_OBSERVADA}")`, estadoSuma(suma))
      : "Sin monomios: registre la fórmula del contrato en Reajuste";
  estilar(h.getCell(`E${fila}`), { alignment: { indent: 1, horizontal: "left" } });
  estilarFila(h, fila, { font: LETRA.total });
}
