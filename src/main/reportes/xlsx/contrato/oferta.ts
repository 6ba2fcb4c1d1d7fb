// El anexo de la oferta económica: las partidas con su precio, el pie de la oferta y lo que se le compara.
import type { Columna, ResultadoMotor, Salida } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { conTitulos, esDeSubpresupuesto, titulosDe } from "@marevia/shared/metrados/agrupar";
import { porcentaje } from "@marevia/shared/texto/formato-num";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import type { SesionLectura } from "../../../db/filas/lectura";
import { type EstadoOferta, esOfertaFija, estadoOferta } from "../../../servicios/contrato/oferta";
import { numero, type Proyecto, porId, proyectoDe, texto } from "../../../servicios/filas";
import { pieSubpActivo } from "../../../servicios/presupuesto/hoja-resumen";
import { enOrdenDePartidas } from "../../../servicios/presupuesto/orden-impreso";
import { todosSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-filas";
import { TITULOS_XLSX } from "../../claves";
import { enFormula, escribirPie, fx, type LineaPie, nota, productoVisible, rotular } from "../basico";
import { COLS_DET, type FilaDetalle, filasDetalle, hojaDetalle } from "../detalle";
import type { Hoja, Libro } from "../documento";
import { estilar, FMT_PIE, LETRA } from "../estilos";

/**
 * cod is an empty string on heading rows, so only partidas carry one.
 */
type FilaOferta = FilaDetalle & { cod: string };
/**
 * The rows and the footer have to come from the same source, or the direct cost of the footer
 * would not belong to the partidas above it.
 */
interface Fuente {
  /** Las partidas son las del contrato firmado. */
  deContrato: boolean;
  filas: readonly FilaOferta[];
  pie: Columna<Salida>;
}

/** El contrato como se firmó; antes de tenerlo, el presupuesto. */
function fuenteDe(lectura: SesionLectura, r: ResultadoMotor, tipos: ReadonlyMap<string, string>): Fuente {
  const { db } = lectura;
  const calculadas = porId(r.contrato);
  const firmadas = db.listado("contrato").flatMap((fila): (FilaOferta & { subp: string })[] => {
    // Quantity and price are taken from the stored row but the amount from the calculated
    // contract, joined by id; a row that was not calculated has a null amount.
    const parc = calculadas.get(fila.id)?.mbase ?? null;
    // Rows without a code are skipped. Those of origin Adicional also drop out when their amount
    // is zero or missing, while a row of another origin stays with a zero amount.
    if (texto(fila.cod) === "" || (fila.origen === "Adicional" && !numero(parc))) return [];
    const { cbase: met, pu } = fila;
    // map returns an array of unknown length, so the cast gives back the four positions; the order
    // must match Textos.
    const [cod, item, desc, und] = [fila.cod, fila.item, fila.desc, fila.und].map(texto) as Textos;
    return [{ clase: "partida", cod, item, desc, und, met, pu, parc, subp: texto(fila.subp) }];
  });
  const titulos = titulosDe(db.listado("partidas"), todosSubpresupuestos(lectura));
  // conTitulos adds the headings, with parc summed over what hangs from them, and marks them with
  // _tipo. Rows without that mark are the partidas and pass unchanged; a heading gets no quantity
  // or price, only its sum.
  const filas = conTitulos(firmadas, titulos, { sumas: ["parc"] }).map((fila): FilaOferta => {
    if (!("_tipo" in fila)) return fila;
    const { item, desc, parc, _nivel } = fila as typeof fila & Pick<FilaOferta, "item" | "desc" | "parc">;
    const clase = esDeSubpresupuesto(fila.id) ? "subp" : "titulo";
    return { clase, cod: "", item, desc, und: "", met: null, pu: null, parc, _nivel };
  });
  const { detalle, original, estimado } = r.presupuesto;
  // A single usable contract row is enough to choose the contract; the budget is read only when
  // there is none.
  if (filas.length > 0) return { deContrato: true, filas, pie: original };
  const partidas = porId(db.listado("partidas"));
  // filasDetalle does not give the code in the form needed here, so it is looked up by id, for
  // partidas alone.
  const conCodigo = filasDetalle(enOrdenDePartidas(lectura, detalle), tipos).map(fila => ({
    ...fila,
    cod: fila.clase === "partida" ? texto(partidas.get(fila.id)?.cod) : "",
  }));
  return { deContrato: false, filas: conCodigo, pie: estimado };
}
type Textos = [cod: string, item: string, desc: string, und: string];

/**
 * ggf and ggv are amounts of money, whereas gg, ut and igv are rates. A null rate means that no
 * single one can be quoted, not that it is zero.
 */
interface TasasOferta {
  /** Gastos generales de la oferta; null mientras no se registre con su utilidad. */
  gastos: { ggf: number; ggv: number } | null;
  gg: number | null;
  ut: number | null;
  igv: number | null;
}

/** Con tasas por subpresupuesto, el gasto general y la utilidad no salen de una sola. */
function tasasDe(proyecto: Proyecto, porSubp: boolean): TasasOferta {
  const { oferta_ggf: ggf, oferta_ggv: ggv, oferta_ut: ut } = proyecto;
  // The offer counts as registered when it has its utility and at least one of the two expenses;
  // the other is then taken as 0. The comparison with null lets a registered zero count as a
  // value.
  const registrada = numero(ut) !== null && (numero(ggf) ?? numero(ggv)) !== null;
  // gg is also null when gg_modo is Desagregado. The utility of the offer goes before that of the
  // project.
  return {
    gastos: registrada ? { ggf: numero(ggf) ?? 0, ggv: numero(ggv) ?? 0 } : null,
    gg: porSubp || proyecto.gg_modo === "Desagregado" ? null : numero(proyecto.gg),
    ut: porSubp ? null : (numero(ut) ?? numero(proyecto.ut)),
    igv: numero(proyecto.igv),
  };
}

/** Antes del contrato, el pie del presupuesto no conoce la oferta: aquí se aplica sobre su costo directo. */
function pieOfertado(estimado: Columna<Salida>, { gastos, ut: tasaUt, igv: tasaIgv }: TasasOferta) {
  const [cd, utEstimada] = [numero(estimado.cd), numero(estimado.ut)];
  // If a needed figure is missing the budget footer is returned whole, never a mix of offer and
  // budget.
  if (!gastos || cd === null || utEstimada === null || tasaIgv === null) return estimado;
  // Each step is rounded before the next uses it, as the ROUND formulas in the sheet do. A direct
  // cost of 100 000, expenses of 6 000 and 4 000, utility of 5 % and tax of 18 % give 10 000, 5
  // 000, a subtotal of 115 000, a tax of 20 700 and a total of 135 700.
  const gg = r2(gastos.ggf + gastos.ggv);
  // Without a single rate the utility stays as the budget calculated it.
  const ut = tasaUt === null ? utEstimada : r2(cd * tasaUt);
  const sub = r2(cd + gg + ut);
  const igv = r2(sub * tasaIgv);
  return { cd, gg, ut, sub, igv, tot: r2(sub + igv) };
}

type ClaveOferta = "cd" | "ggf" | "ggv" | "gg" | "ut" | "sub" | "igv" | "tot";
type Linea = LineaPie<ClaveOferta>;

/**
 * Describes the footer without writing it: each formula is a function that receives the cells of
 * the lines by clave, because their addresses are not known until escribirPie places them.
 */
function lineasPie(pie: Fuente["pie"], tasas: TasasOferta, formulaCd: string | null): Linea[] {
  const { gastos, gg, ut, igv } = tasas;
  const conTasa = (nombre: string, tasa: number | null, sufijo = ""): string =>
    tasa === null ? nombre : `${nombre} (${porcentaje(tasa)}${sufijo})`;
  // El contrato pudo firmarse con tasas por subpresupuesto: la cuenta general va solo donde da su cifra.
  const sobre = (base: "cd" | "sub", tasa: number | null, cifra: unknown): Linea["formula"] => {
    const monto = numero(pie[base]);
    // The product has to equal the figure exactly as stored. With 100 000 at 10 % the formula is
    // given only if the footer says 10 000; otherwise the function returns null.
    const cuadra = tasa !== null && monto !== null && productoVisible(monto, tasa) === cifra;
    return celdas => (cuadra ? `ROUND(${celdas[base]}*${enFormula(tasa)},2)` : null);
  };
  // These amounts are entered by hand in the project, so there is nothing to calculate them from.
  const dato = (clave: "ggf" | "ggv", rotulo: string, valor: number): Linea => ({
    clave,
    rotulo,
    formula: () => null,
    valor,
  });
  const cd = numero(pie.cd);
  const sumaGg = gastos && r2(gastos.ggf + gastos.ggv);
  // Under a signed contract the expenses in the footer may differ from the registered sum; then
  // neither the percentage nor the addition is shown.
  const cuadraGg = sumaGg === pie.gg;
  // With the offer registered the expenses take three lines, otherwise one. The percentage is
  // derived from the amounts: 10 000 over 100 000 reads as 10 % of the direct cost. The test on cd
  // avoids dividing by zero.
  const lineasGg: Linea[] = gastos
    ? [
        dato("ggf", "Gastos generales fijos (oferta)", gastos.ggf),
        dato("ggv", "Gastos generales variables (oferta)", gastos.ggv),
        {
          clave: "gg",
          rotulo: conTasa("Gastos generales", cd && cuadraGg ? sumaGg! / cd : null, " del CD"),
          formula: c => (cuadraGg ? `${c.ggf}+${c.ggv}` : null),
          valor: pie.gg,
        },
      ]
    : [
        {
          clave: "gg",
          rotulo: conTasa("Gastos generales", gg),
          formula: sobre("cd", gg, pie.gg),
          valor: pie.gg,
        },
      ];
  // The subtotal and the total always carry a formula, unlike the lines that depend on a rate.
  return [
    { clave: "cd", rotulo: "Costo directo", formula: () => formulaCd, valor: pie.cd },
    ...lineasGg,
    { clave: "ut", rotulo: conTasa("Utilidad", ut), formula: sobre("cd", ut, pie.ut), valor: pie.ut },
    { clave: "sub", rotulo: "Subtotal", formula: c => `${c.cd}+${c.gg}+${c.ut}`, valor: pie.sub },
    {
      clave: "igv",
      rotulo: conTasa(etiquetaImpuesto(), igv),
      formula: sobre("sub", igv, pie.igv),
      valor: pie.igv,
    },
    { clave: "tot", rotulo: "Total de la oferta", formula: c => `${c.sub}+${c.igv}`, valor: pie.tot },
  ];
}

/** El código es lo que reconoce «Importar oferta» cuando el libro vuelve con sus precios. */
const COLUMNAS = [
  ...COLS_DET.map(columna =>
    columna.clave === "pu" ? { ...columna, titulo: "Precio unitario ofertado" } : columna,
  ),
  { clave: "cod", titulo: "Código", ancho: 11 },
];

/**
 * Writes the partidas, then the footer, then the range block, each placed by the row where the
 * previous one ended. The cell of the footer's total ties the last two together.
 */
export function libroOferta(
  libro: Libro,
  lectura: SesionLectura,
  r: ResultadoMotor,
  ident: string,
  tipos: ReadonlyMap<string, string>,
): void {
  const proyecto: Proyecto = proyectoDe(lectura) ?? {};
  const porSubp = pieSubpActivo(lectura, r);
  const tasas = tasasDe(proyecto, porSubp);
  const fuente = fuenteDe(lectura, r, tipos);
  // Only the budget footer is adapted to the offer; that of the contract is used as it comes. It
  // has to happen before the lines and the comparison read fuente.pie.
  if (!fuente.deContrato) fuente.pie = pieOfertado(fuente.pie, tasas);
  const detalle = hojaDetalle(libro, "Oferta", TITULOS_XLSX.oferta, ident, fuente.filas, COLUMNAS);

  const { hoja: h, ultima } = detalle;
  const inicio = ultima + 2;
  const lineas = lineasPie(fuente.pie, tasas, detalle.formulaCd(fuente.pie.cd));
  const { tot } = escribirPie(h, inicio, lineas);
  const oferta = estadoOferta(lectura, r);
  // Leaves one empty row after the footer, which has eight lines with the offer registered and six
  // without.
  const primera = inicio + lineas.length + 1;
  rotular(h, primera, esOfertaFija(oferta) ? "Oferta fija al 100 %" : "Rango de la oferta", LETRA.bloque, 2);
  // Both groups go in one call because their formulas share the map of cells that escribirLineas
  // builds.
  const fila = escribirLineas(h, primera + 1, [
    ...lineasRango(oferta, proyecto, tot, numero(fuente.pie.tot)),
    ...lineasRegistrada(oferta, tot, numero(fuente.pie.tot)),
  ]);
  nota(h, fila + 1, notaOferta(fuente.deContrato, tasas.gastos !== null, porSubp), 2);
}

// ——— El rango ———

interface LineaRango {
  rotulo: string;
  /** Recibe la celda de las líneas ya escritas, por su clave. */
  formula?: (celdas: Readonly<Record<string, string>>) => string;
  /**
   * A null leaves the line with its label alone, even if it has a formula.
   */
  valor: number | string | null;
  clave?: string;
  formato?: string;
  negrita?: true;
}

/** Devuelve la fila que sigue. */
function escribirLineas(h: Hoja, primera: number, lineas: readonly LineaRango[]): number {
  // Filled as the lines are written, so a formula can refer only to keys on its own line or above;
  // the order of the array matters.
  const celdas: Record<string, string> = {};
  lineas.forEach(({ rotulo, formula, valor, clave, formato = FMT_PIE, negrita }, i) => {
    const celda = `F${primera + i}`;
    const letra = negrita ? LETRA.total : LETRA.dato;
    if (clave) celdas[clave] = celda;
    rotular(h, primera + i, rotulo, letra, 2);
    // The key was recorded before this exit, so a later formula may point to a cell left empty.
    if (valor === null) return;
    h.getCell(celda).value = formula ? fx(formula(celdas), valor) : valor;
    estilar(h.getCell(celda), { font: letra, numFmt: formato });
  });
  return primera + lineas.length;
}

function lineasRango(
  oferta: EstadoOferta,
  proyecto: Proyecto,
  tot: string,
  total: number | null,
): LineaRango[] {
  const { aplica, cuantia, min, max, rango } = oferta;
  // When no range applies its text is the only line, and there is no verification.
  if (!aplica) return [{ rotulo: rango, valor: null }];
  const fija = esOfertaFija(oferta);
  // Takes the lower bound from the text for the label; a rango without " a " is used whole.
  const [desde] = rango.split(" a ");
  return [
    {
      rotulo: proyecto.regimen === "Ley 30225" ? "Valor referencial" : "Cuantía de la contratación",
      clave: "cuantia",
      valor: cuantia,
    },
    ...(fija
      ? [{ rotulo: "Importe exigido (100 % de la cuantía, RLGCP 165 b)", clave: "min", valor: min }]
      : [
          { rotulo: `Mínimo (${desde} de la cuantía, en céntimos enteros)`, clave: "min", valor: min },
          { rotulo: "Máximo (110 % de la cuantía, en céntimos enteros)", clave: "max", valor: max },
        ]),
    {
      rotulo: "Total de la oferta ÷ cuantía",
      // N turns an empty or text cell into 0, so clearing the base amount in the sheet gives a
      // blank instead of a division error.
      formula: c => `IF(N(${c.cuantia})=0,"",${tot}/${c.cuantia})`,
      valor: total === null || !cuantia ? null : total / cuantia,
      formato: "0.00%",
    },
    { rotulo: "Verificación del total de la oferta", negrita: true, ...verificacion(oferta, tot, total) },
  ];
}

/**
 * Each answer is worked out twice, here and as a sheet formula, so that it still responds when
 * someone types prices. The texts of both must stay the same, or the message would change on
 * recalculation.
 */
function verificacion({ min, max, ...oferta }: EstadoOferta, tot: string, total: number | null) {
  if (min === null || max === null) return { valor: "Registre la cuantía en Proyecto" };
  if (total === null) return { valor: "Revisar: falta un importe válido de la oferta" };
  // The margin absorbs binary noise in the decimals and is far below a cent: with a minimum of 90
  // 000.00, a total of 89 999.99 is still outside.
  const dentro = total >= min - 1e-9 && total <= max + 1e-9;
  // min and max were taken out of the object above, so they are put back for esOfertaFija.
  return esOfertaFija({ min, max, ...oferta })
    ? {
        formula: (c: Readonly<Record<string, string>>) =>
          `IF(ROUND(ABS(${tot}-${c.min}),2)=0,"Coincide con el 100 %","Difiere del 100 %")`,
        valor: dentro ? "Coincide con el 100 %" : "Difiere del 100 %",
      }
    : {
        formula: (c: Readonly<Record<string, string>>) =>
          `IF(AND(${tot}>=${c.min},${tot}<=${c.max}),"Dentro del rango","Fuera del rango")`,
        valor: dentro ? "Dentro del rango" : "Fuera del rango",
      };
}

/**
 * Positive when the sheet's total exceeds the registered amount: 135 700 against 135 000 gives
 * 700. With nothing registered the two lines are omitted.
 */
const lineasRegistrada = ({ monto }: EstadoOferta, tot: string, total: number | null): LineaRango[] =>
  monto === null
    ? []
    : [
        { rotulo: "Monto ofertado registrado (Proyecto)", clave: "monto", valor: monto },
        {
          rotulo: "Diferencia: total de la oferta − monto registrado",
          formula: c => `ROUND(${tot}-${c.monto},2)`,
          valor: total === null ? null : r2(total - monto),
        },
      ];

/**
 * Column E is named in plain text, so the sentence must be changed if the price column moves.
 */
const notaOferta = (deContrato: boolean, conOferta: boolean, porSubp: boolean): string =>
  [
    deContrato
      ? "Metrados y precios del contrato original (los de la oferta, si se importaron en Contrato)."
      : "Metrados del expediente y precios del presupuesto: escriba los precios unitarios ofertados en la columna E.",
    "Precios sin IGV.",
    conOferta
      ? "Gastos generales y utilidad de la oferta registrada en Proyecto."
      : "Gastos generales y utilidad del expediente; registre los de la oferta en Proyecto → Contrato.",
    ...(porSubp
      ? [
          "Con el pie por subpresupuesto, el GG y la utilidad son los del presupuesto (ver el libro del presupuesto).",
        ]
      : []),
  ].join(" ");
