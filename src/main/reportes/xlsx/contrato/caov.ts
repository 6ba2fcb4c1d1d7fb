// El calendario de avance de obra valorizado, con un pie que se recalcula: el de la obra, el de cada
// subpresupuesto y el de los adicionales con fórmula propia.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { r2 } from "@marevia/shared/base/round";
import { conTitulos, titulosDe } from "@marevia/shared/metrados/agrupar";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { AJUSTE_REPROGRAMADO } from "@marevia/shared/valorizacion/titulos-periodo";
import {
  acumuladoReprogramado,
  type BasesCaov,
  basesDelContrato,
  basesDePartes,
  type FilaCaov,
  filasCaov,
  type PieCaov,
  pieCaov,
} from "../../../servicios/contrato/programa-calculo";
import { nombreDelPrograma } from "../../../servicios/contrato/programa-en-uso";
import { notaAcumulado } from "../../../servicios/contrato/programa-versiones";
import { clave, type Lectura, numero, type Proyecto, proyectoDe, texto } from "../../../servicios/filas";
import {
  listaSubpresupuestos,
  todosSubpresupuestos,
} from "../../../servicios/presupuesto/subpresupuestos-filas";
import { TITULOS_XLSX } from "../../claves";
import { notaCaov, notaCerrados, rotulosPie } from "../../informes/contrato/caov";
import { firmasHoja, fx, montoEn, productoVisible, rotular } from "../basico";
import type { CtxLibro } from "../contexto";
import { type Hoja, letraDe } from "../documento";
import { estilar, FMT_PIE, LETRA } from "../estilos";
import { type ColumnaHoja, hoja, PRIMERA } from "../hoja";

/**
 * Six columns, A to F, and the months begin at G. The formulas name D (quantity), E (unit price),
 * F (amount, and below it the bases of the footer) and G (first month), so adding or moving one
 * here means changing those formulas too.
 */
const FIJAS: readonly ColumnaHoja[] = [
  { clave: "item", titulo: "Ítem", ancho: 10 },
  { clave: "desc", titulo: "Partida", ancho: 40 },
  { clave: "und", titulo: "Und.", ancho: 6 },
  { clave: "cvig", titulo: "Metrado vigente", ancho: 11, tipo: "num" },
  { clave: "pu", titulo: "P.U.", ancho: 11, tipo: "num" },
  { clave: "mvig", titulo: "Parcial", ancho: 13, tipo: "num" },
];

// ——— Qué partidas lleva cada hoja ———

interface Parte {
  /**
   * Name of the worksheet; titulo is the longer heading printed on it.
   */
  nombre: string;
  titulo: string;
  filas: readonly FilaCaov[];
  /** Sin ellas, las de todo el contrato. */
  bases?: BasesCaov;
}

/**
 * The whole code has to match, from F1 to F8: "F10" or "F1-A" do not count as formulas of a
 * sub-budget.
 */
const DE_SUBPRESUPUESTO = /^F[1-8]$/;

/**
 * Splits the rows into sheets: first the whole work, then the sub-budgets, then each additional
 * with its own formula. A row appears on the first sheet and on at most one kind of partial sheet,
 * because the additionals with their own formula are taken out of the sub-budgets.
 */
function partesDe(lectura: Lectura, r: ResultadoMotor, caov: readonly FilaCaov[]): Parte[] {
  // Formula codes that have at least one monomial with a coefficient, leaving out F1 to F8. An
  // additional counts as having its own formula when its document is one of these codes.
  const formulas = new Set(
    lectura.db
      .listado("reajuste_monomio")
      .flatMap(({ formula, coef }) =>
        coef === null || DE_SUBPRESUPUESTO.test(clave(formula)) ? [] : clave(formula),
      ),
  );
  const esPropia = ({ origen, doc }: FilaCaov) =>
    origen === "Adicional" && clave(doc) !== "" && formulas.has(clave(doc));
  const subps = listaSubpresupuestos(lectura);
  // With a single sub-budget its sheet would largely repeat the one for the whole work, so
  // sub-budget sheets need two or more.
  const porSubp = subps.length < 2 ? [] : subps;
  const propias = agruparPor(caov.filter(esPropia), ({ doc }) => clave(doc));
  const titulo = TITULOS_XLSX.caov;
  const partes = [
    ...porSubp.flatMap(({ cod, desc, formula }) => {
      const filas = caov.filter(fila => clave(fila.subp) === clave(cod) && !esPropia(fila));
      // A sub-budget left without rows gets no sheet, for instance when all its rows belong to
      // additionals with their own formula.
      if (filas.length === 0) return [];
      const titulo = `CAOV · Subpresupuesto ${texto(cod)} ${texto(desc)} (fórmula ${texto(formula) || "F1"})`;
      return { nombre: `CAOV ${texto(cod)}`, titulo, filas };
    }),
    ...[...propias].map(([doc, filas]) => ({
      nombre: `CAOV ${doc}`,
      titulo: `CAOV · Adicional ${doc} (fórmula propia)`,
      filas,
    })),
  ];
  // One call for all the parts. The bases are matched to the parts by index, so the list must not
  // be filtered or reordered between this call and the map below.
  const bases = basesDePartes(
    lectura,
    r,
    partes.map(({ filas }) => filas),
  );
  // The first entry has no bases, and that absence is what later marks it as the sheet for the
  // whole contract.
  return [
    { nombre: "CAOV", titulo, filas: caov },
    ...partes.map((parte, i) => ({ ...parte, bases: bases[i]! })),
  ];
}

// ——— Una hoja ———

const SIN_AJUSTE =
  "Esta hoja acumula lo programado en sus meses; la de toda la obra cuenta como se ejecutaron los que se cerraron antes de la última ampliación o del último reinicio.";

/**
 * Writes one sheet per part. The table goes first, since the footer is placed by the number of
 * rows it ended up with, section titles included.
 */
export function libroCaov({ libro, lectura, resultado, ident, np }: CtxLibro): void {
  const r = resultado();
  const n = Math.max(1, np);
  const proyecto: Proyecto = proyectoDe(lectura) ?? {};
  const titulos = titulosDe(lectura.db.listado("partidas"), todosSubpresupuestos(lectura));
  // The keys m0, m1… tie each column to the amounts of the row by index. A period without a month
  // name is titled by its position: the third is "Mes 3".
  const meses = Array.from({ length: n }, (_, i): ColumnaHoja => {
    const titulo = r.calendario[i]?.mes || `Mes ${i + 1}`;
    return { clave: `m${i}`, titulo, ancho: 14, tipo: "num" };
  });
  const columnas: ColumnaHoja[] = [
    ...FIJAS,
    ...meses,
    { clave: "prog", titulo: "Total programado", ancho: 14, tipo: "num" },
  ];
  const totales = ["mvig", ...meses.map(mes => mes.clave), "prog"];
  // First and last month letters: with 12 months they are G and R.
  const [primero, ultimo] = [letraDe(FIJAS.length + 1), letraDe(FIJAS.length + n)];

  for (const { nombre, titulo, filas, bases } of partesDe(lectura, r, filasCaov(lectura, r, n))) {
    // Zero months become null, while the row total is added from the original amounts and rounded
    // once at the end.
    const registros = filas.map(fila => ({
      ...fila,
      ...Object.fromEntries(fila.montos.map((monto, i) => [`m${i}`, monto === 0 ? null : monto])),
      prog: r2(fila.montos.reduce((suma, monto) => suma + monto, 0)),
    }));
    const agrupadas = conTitulos(registros, titulos, { sumas: totales });
    const h = hoja(libro, nombre, titulo, `${ident}\n${identidad(lectura, proyecto)}`, columnas, agrupadas, {
      totales,
      sangria: "desc",
      // Title rows carry _tipo and get no formula here, because their cells hold the sums of their
      // section. In a normal row the amount becomes D × E when that product gives exactly the
      // stored amount: 10.5 × 20 matches 210.00. If it differs, the stored figure stays, so
      // opening the book does not change it.
      formulaFila: ({ _tipo, cvig, pu, mvig, prog }, fila) =>
        _tipo
          ? {}
          : {
              prog: fx(`SUM(${primero}${fila}:${ultimo}${fila})`, prog),
              ...(typeof cvig === "number" &&
                typeof pu === "number" &&
                productoVisible(cvig, pu) === mvig && { mvig: fx(`ROUND(D${fila}*E${fila},2)`, mvig) }),
            },
    });
    const importes = bases ?? basesDelContrato(r);
    // The adjustment for reprogrammed months belongs to the whole work; the partial sheets get an
    // empty list and explain it with SIN_AJUSTE.
    const acumulado = bases ? [] : acumuladoReprogramado(lectura, r);
    // Takes the rows without their section titles, so the sums of the titles do not enter the
    // footer twice.
    const pie = pieCaov(filas, n, importes, numero(proyecto.igv) ?? 0, acumulado);
    escribirPie(h, agrupadas.length, filas, pie, importes, proyecto, bases !== undefined);
    const reprogramada = notaAcumulado(lectura);
    // A partial sheet carries its warning when there is a note about the accumulated amounts; the
    // general sheet joins that note to the one about closed months.
    const cerrados = bases ? reprogramada && SIN_AJUSTE : `${notaCerrados(r, filas)} ${reprogramada}`.trim();
    // Twenty rows below the table falls between the footer note (19) and the signatures (22);
    // moving the footer means moving this too.
    if (cerrados) rotular(h, PRIMERA + agrupadas.length + 20, cerrados, LETRA.nota, 2);
  }
}

/**
 * An empty contract number prints as a dash, but a term of 0 days prints as 0, since ?? replaces
 * just null and undefined.
 */
function identidad(lectura: Lectura, { contrato_num, plazo_orig, plazo }: Proyecto): string {
  return `Contrato: ${contrato_num || "—"} · Plazo original / vigente: ${plazo_orig ?? "—"} / ${plazo ?? "—"} días · Versión del programa: ${nombreDelPrograma(lectura)}`;
}

// ——— El pie ———

const PORCENTAJE = "0.00%";
/**
 * Four decimals for the rates that are derived from the bases; the tax and the progress rows use
 * two.
 */
const TASA = "0.0000%";

/** `registros` son las filas de la tabla, con sus títulos. */
function escribirPie(
  h: Hoja,
  registros: number,
  filas: readonly FilaCaov[],
  pie: PieCaov,
  importes: BasesCaov,
  proyecto: Proyecto,
  deParte: boolean,
): void {
  const np = pie.totM.length;
  const rotulos = rotulosPie(pie, numero(proyecto.igv));
  // The footer begins on the row right after the last record, and its formulas replace the monthly
  // totals written there with the table.
  const cd = PRIMERA + registros;
  // Consecutive rows below the direct cost; the captions further down are laid out in this same
  // order.
  const [gg, ut, sub, igvF, tot, acum, delMes, acumulado] = [1, 2, 3, 4, 5, 6, 7, 8].map(n => cd + n) as [
    ...[number, number, number, number, number, number, number, number],
  ];
  // The adjustment row appears if some month has a non-zero adjustment. The bases stay at cd + 11
  // either way, so the formulas and notes below do not depend on it.
  const ajuste = pie.ajusteM.some(monto => monto !== 0) ? cd + 9 : null;
  const bases = cd + 11;
  const ultima = PRIMERA + registros - 1;
  const columna = (i: number) => letraDe(FIJAS.length + 1 + i);
  // Index np is one past the last month, that is, the "Total programado" column.
  const programado = columna(np);

  const negritas = new Set([cd, sub, tot]);
  [
    ...["Costo directo", rotulos.gg, rotulos.ut, "Subtotal", rotulos.igv],
    ...["Total del mes", "Total acumulado", "% del mes", "% acumulado"],
  ].forEach((rotulo, n) => {
    const fila = cd + n;
    h.getCell(`A${fila}`).value = null;
    rotular(h, fila, rotulo, negritas.has(fila) ? LETRA.total : LETRA.dato, 2);
  });
  if (ajuste) rotular(h, ajuste, AJUSTE_REPROGRAMADO, LETRA.dato, 2);
  escribirBases(h, bases, importes, pie, deParte);

  /** La tasa sobre lo acumulado, menos lo que ya llevaban los meses anteriores. */
  const cuota = (tasa: number, base: number, i: number): string => {
    // Rounding the accumulated figure keeps cents from piling up. At 10 % on three months of
    // 33.33, the accumulated values are 3.33, 6.67 and 10.00, so the months get 3.33, 3.34 and
    // 3.33 and add up to 10.00; rounding each month alone would give 9.99.
    const hasta = (c: string) => `ROUND(SUM($G${base}:${c}${base})*$F$${tasa},2)`;
    return hasta(columna(i)) + (i > 0 ? `-${hasta(columna(i - 1))}` : "");
  };
  const totalObra = `$${programado}$${tot}`;
  const parte = (celda: string) => `IF(${totalObra}=0,"",${celda}/${totalObra})`;
  for (let i = 0; i < np; i++) {
    const c = columna(i);
    const poner = (fila: number, formula: string, monto: number) => montoEn(h, `${c}${fila}`, formula, monto);
    // SUBTOTAL leaves out cells that are themselves SUBTOTAL formulas. With no records the range
    // would run backwards and take in this very cell, hence the literal 0.
    poner(cd, registros === 0 ? "0" : `ROUND(SUBTOTAL(9,${c}${PRIMERA}:${c}${ultima}),2)`, pie.cdM[i]!);
    // The rates sit in column F of the bases block: + 4 for general expenses, + 5 for profit and +
    // 6 for the tax. The first two apply to the direct cost and the tax to the subtotal.
    poner(gg, cuota(bases + 4, cd, i), pie.ggM[i]!);
    poner(ut, cuota(bases + 5, cd, i), pie.utM[i]!);
    poner(sub, `ROUND(${c}${cd}+${c}${gg}+${c}${ut},2)`, pie.subM[i]!);
    poner(igvF, cuota(bases + 6, sub, i), pie.igvM[i]!);
    poner(tot, `ROUND(${c}${sub}+${c}${igvF},2)`, pie.totM[i]!);
    if (ajuste) montoEn(h, `${c}${ajuste}`, null, pie.ajusteM[i]!);
    // Previous accumulated, month total and adjustment, dropping the ones that do not apply. In
    // the first month without adjustment a single reference remains and needs no ROUND.
    const sumandos = [i > 0 && columna(i - 1) + acum, c + tot, ajuste && c + ajuste].filter(Boolean);
    poner(acum, sumandos.length === 1 ? `${c}${tot}` : `ROUND(${sumandos.join("+")},2)`, pie.acumM[i]!);
    for (const [fila, de, monto] of [
      [delMes, tot, pie.totM[i]!],
      [acumulado, acum, pie.acumM[i]!],
    ] as const) {
      const celda = h.getCell(`${c}${fila}`);
      // The stored result follows the formula: empty text when the work total is zero, the
      // quotient otherwise.
      celda.value = fx(parte(`${c}${de}`), pie.totalObra === 0 ? "" : monto / pie.totalObra);
      estilar(celda, { numFmt: PORCENTAJE, font: LETRA.dato });
    }
  }

  // The inner reduce starts from the sum so far, so all amounts are added unrounded and rounded
  // once.
  const programados = r2(filas.reduce((suma, { montos }) => montos.reduce((s, monto) => s + monto, suma), 0));
  const sumaProgramada = `SUBTOTAL(9,${programado}${PRIMERA}:${programado}${ultima})`;
  montoEn(h, `${programado}${cd}`, registros === 0 ? null : sumaProgramada, programados);
  // This cell is the denominator of both percentage rows, which refer to it with an absolute
  // address.
  montoEn(h, `${programado}${tot}`, `SUM(G${tot}:${columna(np - 1)}${tot})`, pie.totalObra);

  rotular(h, bases + 8, notaCaov(proyecto, filas), LETRA.nota, 2);
  firmasHoja(h, bases + 11, proyecto);
}

/** De dónde salen las tasas: las del contrato o, en la hoja de una parte, las suyas. */
function escribirBases(
  h: Hoja,
  fila: number,
  { cd, gg, ut }: BasesCaov,
  { ggR, utR, igvR }: PieCaov,
  deParte: boolean,
): void {
  const deQue = deParte ? "vigentes de esta hoja" : "del contrato vigente";
  // Divides the amount n rows below the heading by the direct cost, which is on the first; a zero
  // direct cost gives a rate of 0 instead of an error.
  const tasa = (n: number) => `IF(F${fila + 1}=0,0,F${fila + n}/F${fila + 1})`;
  rotular(
    h,
    fila,
    `Bases del pie (${deParte ? "partidas de esta hoja" : "contrato vigente"})`,
    LETRA.rotulo,
    2,
  );
  // The order is a contract with the footer: its formulas look for the two rates and the tax on
  // the fourth, fifth and sixth lines. The amounts without formula can be edited, and the rates
  // and the footer follow.
  const lineas: readonly (readonly [
    rotulo: string,
    formula: string | null,
    valor: number,
    formato: string,
  ])[] = [
    [
      deParte ? "Costo directo vigente de esta hoja" : "Costo directo del contrato vigente",
      null,
      cd,
      FMT_PIE,
    ],
    [`Gastos generales ${deQue}`, null, gg, FMT_PIE],
    [deParte ? "Utilidad vigente de esta hoja" : "Utilidad del contrato vigente", null, ut, FMT_PIE],
    ["GG ÷ CD", tasa(2), ggR, TASA],
    ["Utilidad ÷ CD", tasa(3), utR, TASA],
    [etiquetaImpuesto(), null, igvR, PORCENTAJE],
  ];
  lineas.forEach(([rotulo, formula, valor, formato], i) => {
    rotular(h, fila + 1 + i, rotulo, LETRA.dato, 2);
    montoEn(h, `F${fila + 1 + i}`, formula, valor, formato);
  });
}
