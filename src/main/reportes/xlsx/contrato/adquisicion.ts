// El calendario de adquisición de materiales, el de utilización de equipos y los adelantos que financian.
import { importeVisible } from "@marevia/shared/base/centimos";
import type { AdelantoCam } from "../../../servicios/contrato/adelantos-cam";
import { camAdelantos } from "../../../servicios/contrato/adelantos-cam";
import {
  calendarioAdquisicion,
  type LineaAdquisicion,
  montoDe,
} from "../../../servicios/contrato/adquisicion";
import { clave } from "../../../servicios/filas";
import { todosSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-filas";
import { TITULOS_CAM } from "../../informes/contrato/adquisicion";
import type { CtxLibro } from "../contexto";
import { type ColumnaHoja, hoja } from "../hoja";

/**
 * Writes the purchase calendar of materials, the equipment calendar, an optional breakdown by
 * subpresupuesto and the advances tied to the inputs. One calculation for the whole work feeds the
 * first two sheets, filtered by type, and a second one feeds the breakdown. In between, filaDe
 * turns the list of months of a line into the keys m1, m2 and so on, which have to match the keys
 * of the month columns. Money is worked out for materials only, so equipment rows carry quantities
 * without an amount.
 */
const RECURSO: readonly ColumnaHoja[] = [
  { clave: "cod", titulo: "Código", ancho: 11 },
  { clave: "desc", titulo: "Recurso", ancho: 34 },
  { clave: "und", titulo: "Und.", ancho: 7 },
];
const ANTICIPO: ColumnaHoja = { clave: "anticipo", titulo: "Anticipo (meses)", ancho: 9, tipo: "int" };
const TOTALES: readonly ColumnaHoja[] = [
  { clave: "total", titulo: "Total", ancho: 12, tipo: "num" },
  { clave: "contrato", titulo: "Contrato vigente", ancho: 12, tipo: "num" },
];
const DIFERENCIA: ColumnaHoja = { clave: "diferencia", titulo: "Diferencia", ancho: 11, tipo: "num" };
const VALOR: readonly ColumnaHoja[] = [
  { clave: "precio", titulo: "Precio (sin IGV)", ancho: 11, tipo: "num" },
  { clave: "monto", titulo: "Monto", ancho: 13, tipo: "num" },
];
const ADELANTOS: readonly ColumnaHoja[] = [
  { clave: "numero", titulo: "Adelanto (N°)", ancho: 10 },
  { clave: "fecha", titulo: "Fecha de pago", ancho: 11, tipo: "fecha" },
  { clave: "monto", titulo: "Monto (sin IGV)", ancho: 14, tipo: "num" },
  { clave: "camSiguientes", titulo: "CAM valorizado desde el mes del adelanto", ancho: 16, tipo: "num" },
  { clave: "insumo", titulo: "Insumo", ancho: 30 },
  { clave: "cantidad", titulo: "Cantidad", ancho: 11, tipo: "num4" },
  { clave: "montoIns", titulo: "Monto del insumo", ancho: 14, tipo: "num" },
  { clave: "camCant", titulo: "Cantidad del CAM desde el mes del adelanto", ancho: 14, tipo: "num" },
  { clave: "estado", titulo: "Estado", ancho: 60 },
];

/** Un mes sin compras queda vacío. */
const filaDe = (linea: LineaAdquisicion) => ({
  ...linea,
  ...Object.fromEntries(linea.meses.map((cantidad, i) => [`m${i + 1}`, cantidad === 0 ? null : cantidad])),
  monto: linea.tipo === "Material" ? montoDe(linea) : null,
});

/**
 * Equipment lines have a null amount and add 0, so a mixed list gives the total of its materials.
 */
const montoTotal = (lineas: readonly LineaAdquisicion[]): number =>
  importeVisible(lineas.reduce((suma, linea) => suma + (filaDe(linea).monto ?? 0), 0));

/** Cada subpresupuesto redondea lo que compra: sin esto, la suma no sería la del calendario de la obra. */
function filaRedondeo(lineas: readonly LineaAdquisicion[], porSubp: readonly LineaAdquisicion[]): object[] {
  // If the whole work comes to 1,000.00 and the breakdown to 999.97, the extra row carries 0.03
  // and both totals agree. It can be negative, and at zero there is no row.
  const monto = importeVisible(montoTotal(lineas) - montoTotal(porSubp));
  return monto === 0 ? [] : [{ desc: "Redondeo de las cantidades", monto }];
}

/** Solo la primera fila de un adelanto lleva sus datos. */
function filasAdelanto({ insumos, numero, fecha, monto, camSiguientes, est }: AdelantoCam): object[] {
  // The input's amount is renamed because monto is already the column of the advance itself.
  const ligados = insumos.map(({ insumo, desc, cantidad, camCant, monto: montoIns }) => ({
    ...{ cantidad, camCant, montoIns },
    insumo: `${insumo} ${desc}`.trim(),
  }));
  // An advance with three inputs takes three rows; repeating its amount on each would triple the
  // column total. With no inputs, ligados[0] is undefined, spreading it adds nothing, and the
  // advance still gets its row.
  return [{ ...ligados[0], numero, fecha, monto, camSiguientes, estado: est }, ...ligados.slice(1)];
}

/** La sesión hace falta: los presupuestos de los adicionales se calculan aparte. */
export function hojasAdquisicion({ libro, sesion: abierta, resultado, ident, np }: CtxLibro): void {
  const r = resultado();
  // The caller must supply an open session: the type allows it to be missing and nothing here
  // checks it.
  const sesion = abierta!;
  // At least one month, even when the book covers zero periods.
  const n = Math.max(1, np);
  // The key follows the position, not the name of the month, to line up with filaDe. A period
  // without a name is titled by its number, such as "Mes 3".
  const meses = r.calendario.slice(0, n).map(
    ({ mes }, i): ColumnaHoja => ({
      clave: `m${i + 1}`,
      titulo: mes || `Mes ${i + 1}`,
      ancho: 11,
      tipo: "num",
    }),
  );
  const lineas = calendarioAdquisicion(sesion, r, n);
  const poner = (
    nombre: string,
    titulo: string,
    columnas: readonly ColumnaHoja[],
    filas: readonly object[],
    totales: readonly string[] = ["monto"],
  ) => hoja(libro, nombre, titulo, ident, columnas, filas, { totales });
  const deTipo = (tipo: LineaAdquisicion["tipo"]) => lineas.filter(linea => linea.tipo === tipo).map(filaDe);

  const materiales = [...RECURSO, ANTICIPO, ...meses, ...TOTALES, DIFERENCIA, ...VALOR];
  poner("CAM", TITULOS_CAM.Material, materiales, deTipo("Material"));
  // The empty list overrides the default total, since this sheet has no amount column.
  poner("Equipos", TITULOS_CAM.Equipo, [...RECURSO, ...meses, ...TOTALES, DIFERENCIA], deTipo("Equipo"), []);
  // The breakdown is added only if at least one subpresupuesto has a code.
  if (todosSubpresupuestos(sesion).some(({ cod }) => clave(cod) !== "")) {
    // A separate calculation, not a regrouping of the lines above: quantities are rounded within
    // each subpresupuesto, which is why filaRedondeo closes the gap.
    const porSubp = calendarioAdquisicion(sesion, r, n, { porSubp: true });
    poner(
      "CAM por subpresupuesto",
      "Calendario de adquisición de materiales y de utilización de equipos por subpresupuesto",
      [
        { clave: "subp", titulo: "Subpresupuesto", ancho: 12 },
        { clave: "tipo", titulo: "Tipo", ancho: 10 },
        ...[...RECURSO, ...meses, ...TOTALES],
        { clave: "monto", titulo: "Monto (sin IGV)", ancho: 13, tipo: "num" },
      ],
      [
        ...porSubp.map(linea => ({ ...filaDe(linea), subp: linea.subp || "Sin subpresupuesto" })),
        ...filaRedondeo(lineas, porSubp),
      ],
    );
  }
  // The two totals are independent: one adds the advances, the other the inputs linked to them.
  poner(
    "Adelantos",
    "Adelantos para materiales e insumos del calendario",
    ADELANTOS,
    camAdelantos(sesion, r).flatMap(filasAdelanto),
    ["monto", "montoIns"],
  );
}
