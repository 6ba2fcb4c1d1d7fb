// El desagregado de gastos generales: cada línea con su cuenta y las bases de que depende.
import { gastosGenerales } from "@marevia/engine/compute/gastos-generales";
import type { DesagregadoGg, ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import type { SesionLectura } from "../../../db/filas/lectura";
import { numero, porId, proyectoDe, texto } from "../../../servicios/filas";
import {
  type GastosDeSubpresupuesto,
  gastosDeSubpresupuestos,
  plazoDelPresupuesto,
  porqueEsPrevio,
} from "../../../servicios/presupuesto/gastos-generales-presupuestos";
import { TITULOS } from "../../claves";
import {
  cabecera,
  enFormula,
  filaCab,
  fx,
  montoEn,
  nota,
  productoVisible,
  ref,
  rotular,
  sumaDe,
} from "../basico";
import type { CeldaFormula, Estilo, Libro } from "../documento";
import { estilar, estilarFila, FMT, FMT_PIE, LETRA } from "../estilos";
import { type ColumnaHoja, doceCifras, hoja, PRIMERA } from "../hoja";

/**
 * Formulas refer to these columns by letter: E quantity, F time, G share, H price or rate, J
 * amount. A column inserted or moved shifts them all.
 */
const COLUMNAS: readonly ColumnaHoja[] = [
  { clave: "tipo", titulo: "Tipo", ancho: 10 },
  { clave: "rubro", titulo: "Rubro", ancho: 18 },
  { clave: "desc", titulo: "Descripción", ancho: 36 },
  { clave: "und", titulo: "Und.", ancho: 7 },
  { clave: "cantE", titulo: "Cantidad", ancho: 9, tipo: "num4" },
  { clave: "tcalc", titulo: "Tiempo", ancho: 9, tipo: "num4" },
  { clave: "partE", titulo: "Particip.", ancho: 9, tipo: "pct" },
  { clave: "puT", titulo: "Precio unitario / tasa", ancho: 13, tipo: "num" },
  { clave: "baseT", titulo: "Base de la tasa", ancho: 16 },
  { clave: "parcial", titulo: "Parcial", ancho: 14, tipo: "num" },
  { clave: "est", titulo: "Estado", ancho: 30 },
];

/** Una línea en % no tiene cantidad ni tiempo, y su tasa ocupa la columna del precio. */
function lineasDe(registradas: readonly FilaObra[], { filas }: DesagregadoGg) {
  const calculadas = porId(filas);
  // Keeps the order and number of the registered lines, because the sheet later finds each one by
  // its row. A missing quantity or share counts as 1, while a zero stays zero; a line the engine
  // did not value has a null amount.
  return registradas.map(linea => {
    const calculada = calculadas.get(linea.id);
    const enTasa = linea.und === "%";
    return {
      tipo: calculada?.tipo ?? linea.tipo,
      rubro: linea.rubro,
      desc: linea.desc,
      und: linea.und,
      cantE: enTasa ? null : (numero(linea.cant) ?? 1),
      tcalc: enTasa ? null : (calculada?.tiempo ?? numero(linea.tiempo)),
      partE: enTasa ? null : (numero(linea.part) ?? 1),
      puT: numero(enTasa ? linea.tasa : linea.pu),
      baseT: enTasa ? texto(linea.base) : null,
      parcial: calculada?.parcial ?? null,
      est: calculada?.est,
      vinculada: linea.vinc === "Sí",
    };
  });
}
type Linea = ReturnType<typeof lineasDe>[number];

/** Sobre qué va una tasa: la cifra y la celda donde está. */
interface Base {
  monto: number | null;
  /**
   * May be a whole expression rather than one cell, as with the total including tax, so it is
   * placed as a factor in the formula.
   */
  celda: string;
}

function formulasDe(
  { cantE, tcalc, partE, puT, baseT, parcial, und, vinculada }: Linea,
  n: number,
  bases: Readonly<Record<string, Base>>,
  plazo: string,
): Record<string, CeldaFormula> {
  // Without an amount or a price there is nothing to reproduce, and the row keeps its plain
  // values.
  if (parcial === null || puT === null) return {};
  if (baseT !== null) {
    // The line's base is looked up by its text, so a valued line must name one of the keys of
    // bases; a new kind of base needs its entry there.
    const { monto, celda } = bases[baseT]!;
    // A rate of 0.02 on 150000 gives 3000.00; if that is the line's amount the formula is written,
    // and if not the amount remains as a value.
    const cuadra = monto !== null && r2(doceCifras(puT) * monto) === parcial;
    return cuadra ? { parcial: fx(`ROUND(H${n}*${celda},2)`, parcial) } : {};
  }
  // A missing time is passed as NaN, which equals nothing, so it is not mistaken for a time of
  // zero.
  const cuadra = productoVisible(cantE!, tcalc ?? Number.NaN, partE!, puT) === parcial;
  // A linked line takes its time from the term's cell, so changing the term moves its amount too.
  // For lines in months the days are divided by 30: 180 days are 6 months.
  return {
    ...(vinculada && { tcalc: fx(und === "mes" ? `${plazo}/30` : plazo, tcalc) }),
    ...(cuadra && { parcial: fx(`ROUND(E${n}*F${n}*G${n}*H${n},2)`, parcial) }),
  };
}

/**
 * Where the results ended up, so that other sheets can point to them. The addresses carry no sheet
 * name; it has to be joined to them.
 */
export interface CeldasGastos {
  /** La hoja. */
  nombre: string;
  total: string;
  fijos: string;
  variables: string;
}

/** El desagregado del expediente y, detrás, el de cada subpresupuesto que tiene el suyo. */
export function hojaGastosGenerales(
  libro: Libro,
  lectura: SesionLectura,
  r: ResultadoMotor,
  ident: string,
  /** La celda del costo directo en otra hoja del libro. */
  cdRef: string | null = null,
): CeldasGastos | null {
  const proyecto = proyectoDe(lectura);
  const [ut, igv] = [proyecto?.ut ?? 0, proyecto?.igv ?? 0];
  const plazo = plazoDelPresupuesto(proyecto);
  const lineas = lectura.db.listado("gg_desagregado").filter(({ pres }) => texto(pres) === "");
  const estimado = numero(r.presupuesto.estimado.cd) ?? 0;
  // The engine's breakdown is used when there is one; otherwise it is worked out here from the
  // lines without a subpresupuesto, on the estimated direct cost.
  const gastos = r.gastosGenerales ?? gastosGenerales(lineas, estimado, ut, igv, plazo);
  const propios = gastosDeSubpresupuestos(lectura, r);
  const titulo = TITULOS.gastos;
  const porque = porqueEsPrevio(lectura, r);
  const aviso = porque && `${porque}: este desagregado es una vista previa, no el GG del presupuesto.`;
  const datos = { titulo, lineas, gastos, ut, aviso, cdRef };
  // The general sheet is left out only when no direct cost cell was given, it has no lines and
  // some subpresupuesto has its own breakdown. The function then returns null, and callers must
  // allow for it.
  const conGeneral = cdRef !== null || lineas.length > 0 || propios.length === 0;
  const general = conGeneral ? hojaDesagregado(libro, "Gastos generales", ident, datos) : null;
  // These sheets get no reference for the direct cost: the cell received belongs to the general
  // breakdown, not to a single subpresupuesto.
  const celdas = propios.map(({ cod, desc, lineas, gastos }) =>
    hojaDesagregado(libro, `GG ${cod}`, ident, {
      titulo: `${titulo} · ${cod} ${desc}`,
      ...{ lineas, gastos, ut, aviso, cdRef: null },
    }),
  );
  // Goes last because it points to the total of each sheet just written, pairing subpresupuestos
  // and cells by position.
  if (propios.length > 0) hojaTotal(libro, ident, r, propios, celdas);
  return general;
}

/** Lo que suman los subpresupuestos y lo que lleva el presupuesto, con sus tasas. */
function hojaTotal(
  libro: Libro,
  ident: string,
  { presupuesto: { estimado } }: ResultadoMotor,
  propios: readonly GastosDeSubpresupuesto[],
  celdas: readonly CeldasGastos[],
): void {
  const h = cabecera(libro, "GG del presupuesto", "Gastos generales del presupuesto", ident, [44, 18, 18]);
  filaCab(h, 5, ["Subpresupuesto", "Su desagregado", "En el presupuesto"], [0]);
  propios.forEach(({ cod, desc, gastos, delPresupuesto }, i) => {
    rotular(h, PRIMERA + i, `${cod} ${desc}`, LETRA.dato);
    montoEn(h, `B${PRIMERA + i}`, ref(celdas[i]!.nombre, celdas[i]!.total), gastos.total);
    montoEn(h, `C${PRIMERA + i}`, null, delPresupuesto);
  });
  // Two closing rows follow the list: the remainder and then the total. The sum therefore stops at
  // total - 2, the last subpresupuesto.
  const total = PRIMERA + propios.length + 1;
  const suma = `SUM(C${PRIMERA}:C${total - 2})`;
  // With 30000 in the budget and subpresupuestos of 12000.50 and 17000.49, the remainder is
  // 999.01. A missing amount counts as zero.
  const resto = r2((numero(estimado.gg) ?? 0) - propios.reduce((s, p) => s + (p.delPresupuesto ?? 0), 0));
  rotular(h, total - 1, "Lo demás del presupuesto y su redondeo", LETRA.dato);
  montoEn(h, `C${total - 1}`, `ROUND(C${total}-${suma},2)`, resto);
  rotular(h, total, "Total de gastos generales del presupuesto", LETRA.total);
  // The total is a fixed value and the remainder is derived from it; making it a sum of the rows
  // above would create a circular reference.
  montoEn(h, `C${total}`, null, estimado.gg);
  estilarFila(h, total, { font: LETRA.total });
}

interface DatosDesagregado {
  titulo: string;
  lineas: readonly FilaObra[];
  gastos: DesagregadoGg;
  /** La tasa de utilidad. */
  ut: number;
  aviso: string;
  cdRef: string | null;
}

function hojaDesagregado(
  libro: Libro,
  nombre: string,
  ident: string,
  { titulo, lineas: registradas, gastos: g, ut, aviso, cdRef }: DatosDesagregado,
): CeldasGastos {
  const lineas = lineasDe(registradas, g);

  // El pie empieza dos filas debajo de las líneas.
  const ultima = PRIMERA - 1 + lineas.length;
  // Every cell of the foot has a fixed distance from the last line, so the formulas can name cells
  // that have not been written yet. Changing one offset means checking the labels and the closing
  // note, which count from the same row.
  const fila = (k: number): string => `J${ultima + 1 + k}`;
  const [fijos, variables, total] = [fila(1), fila(2), fila(3)];
  const [cd, utilidad, impuesto, dias, subtotal] = [fila(7), fila(8), fila(9), fila(10), fila(11)];
  // Absolute references keep pointing to the foot when someone copies a line's formula to another
  // row.
  const fija = (celda: string): string => celda.replace("J", "$J$");
  const bases: Record<string, Base> = {
    "Costo directo": { monto: g.cd, celda: fija(cd) },
    "Subtotal sin IGV": { monto: g.baseSubtotal, celda: fija(subtotal) },
    "Total con IGV": {
      monto: g.baseSubtotal === null ? null : g.baseSubtotal * (1 + g.igv),
      celda: `${fija(subtotal)}*(1+${fija(impuesto)})`,
    },
  };

  const h = hoja(libro, nombre, titulo, ident, COLUMNAS, lineas, {
    formulaFila: (_, n) => formulasDe(lineas[n - PRIMERA]!, n, bases, fija(dias)),
  });
  // Done after the sheet is written, because rates share the price column and need a percentage
  // format there. Only the cell's text is changed: the line keeps its original base, which the
  // formulas still look up.
  lineas.forEach(({ baseT }, i) => {
    if (baseT === null) return;
    estilar(h.getCell(`H${PRIMERA + i}`), { numFmt: "0.0000%" });
    h.getCell(`I${PRIMERA + i}`).value = conImpuesto(baseT);
  });

  /** Las celdas de las líneas valoradas que van sobre una base; null, las que no son una tasa. */
  const celdas = (columna: string, base: string | null): string =>
    `(${sumaDe(lineas.flatMap((l, i) => (l.parcial !== null && l.baseT === base ? [`${columna}${PRIMERA + i}`] : [])))})`;
  const delTipo = (tipo: string): string =>
    lineas.length === 0 ? "0" : `ROUND(SUMIF(A${PRIMERA}:A${ultima},"${tipo}",J${PRIMERA}:J${ultima}),2)`;
  const despejado = `(${cd}+${utilidad}+${celdas("J", null)}+${celdas("J", "Costo directo")})/(1-${celdas("H", "Subtotal sin IGV")}-${celdas("H", "Total con IGV")}*(1+${impuesto}))`;

  // Hacia la izquierda hay sitio para los rótulos largos.
  const rotularPie = (n: number, rotulo: string, font: Estilo["font"]) => {
    rotular(h, n, conImpuesto(rotulo), font, 9);
    estilar(h.getCell(`I${n}`), { alignment: { horizontal: "right" } });
  };
  const linea = (celda: string, rotulo: string, formula: string | null, cifra: unknown, numFmt = FMT_PIE) => {
    const font = [fijos, variables, total].includes(celda) ? LETRA.total : LETRA.dato;
    // The row is read back from the address, so "J25" puts its label in row 25.
    rotularPie(Number(celda.slice(1)), rotulo, font);
    montoEn(h, celda, formula, cifra, numFmt);
    estilar(h.getCell(celda), { font });
  };
  linea(fijos, "Gastos generales fijos", delTipo("Fijo"), g.fijos);
  linea(variables, "Gastos generales variables", delTipo("Variable"), g.variables);
  linea(total, "Total de gastos generales", `ROUND(${fijos}+${variables},2)`, g.total);
  // The test on the cost avoids a division by zero and leaves the cell blank.
  linea(fila(4), "% sobre el costo directo", `IF(${cd}>0,${total}/${cd},"")`, g.pct, FMT.pct);
  rotularPie(ultima + 7, "Bases del cálculo", LETRA.rotulo);
  // Linked to the other sheet when a reference was given; otherwise the figure is written as a
  // value.
  linea(cd, "Costo directo", cdRef, g.cd);
  linea(utilidad, "Utilidad (ROUND(CD × U; 2))", `ROUND(${cd}*${enFormula(ut)},2)`, g.ut);
  linea(impuesto, "IGV (tasa)", null, g.igv, FMT.pct);
  linea(dias, "Plazo del expediente (días calendario; mes = días ÷ 30)", null, g.plazo, FMT.int);
  // Without this base no line's formula uses the cell, so its row can stay empty; the row below
  // does not move up.
  if (g.baseSubtotal !== null)
    linea(subtotal, "Subtotal sin IGV para las líneas en % (sin iterar)", despejado, g.baseSubtotal);
  linea(
    fila(12),
    "GG variable diario (GGV ÷ plazo)",
    `IF(N(${dias})>0,${variables}/${dias},"")`,
    g.ggvDiario,
  );
  if (aviso) nota(h, ultima + 15, aviso);
  return { nombre: h.name, total, fijos, variables };
}
