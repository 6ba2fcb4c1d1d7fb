// Las valorizaciones de mayores gastos y costos, con el reajuste de cada comprobante.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { decimalesK } from "@marevia/shared/indices/ka";
import { cita } from "@marevia/shared/norma/regimen";
import type { SesionLectura } from "../../../db/filas/lectura";
import { mesTexto } from "../../../servicios/contrato/mayores-meses";
import { criterioReajusteMayores } from "../../../servicios/contrato/mayores-reglas";
import {
  notaRegimen,
  type ValorizacionMayor,
  valorizacionesMayores,
} from "../../../servicios/contrato/mayores-valorizaciones";
import { calculoMcd } from "../../../servicios/contrato/mcd";
import { proyectoDe } from "../../../servicios/filas";
import { SIN_MAYORES } from "../../informes/contrato/val-mayores";
import { nota } from "../basico";
import type { CeldaFormula, Hoja, Libro } from "../documento";
import { estilar, LETRA } from "../estilos";
import { type ColumnaHoja, doceCifras, hoja, PRIMERA } from "../hoja";

/** La fórmula solo se escribe si una hoja de cálculo da con ella la misma cifra. */
export const siCuadra = (
  formula: string,
  result: number | null,
  recalculado: number | null,
): CeldaFormula | undefined =>
  result !== null && recalculado !== null && r2(recalculado) === result ? { formula, result } : undefined;

/** Lo que dice una tabla sin filas. */
export function sinFilas(h: Hoja, filas: readonly unknown[], texto: string): void {
  // Meant to be called once the sheet exists: the message takes the first data row, which is free
  // only when there are no rows.
  if (filas.length > 0) return;
  const celda = h.getCell(`A${PRIMERA}`);
  celda.value = texto;
  estilar(celda, { font: LETRA.dato });
}

/**
 * Names the sheet and also appears inside the formulas built by rangoDe, so both must use this
 * constant. Its spaces are why the reference there is quoted.
 */
const REAJUSTES = "Reajuste MGG y MCD";

/**
 * Both valuation sheets must receive the same numeradas, in the same order and with the same
 * objects: rangoDe works out row numbers from the order and recognises a valuation by identity.
 */
interface Datos {
  libro: Libro;
  sesion: SesionLectura;
  ident: string;
  numeradas: readonly ValorizacionMayor[];
}

/**
 * Under other criteria the K cell of the valuation is left empty and keeps the column's format.
 */
const conK = ({ criterio }: ValorizacionMayor): boolean =>
  criterio.clave === "kmes" || criterio.clave === "kgasto";
/**
 * Three decimals, for example, give the format 0.000.
 */
const formatoK = ({ inei }: ValorizacionMayor): string => `0.${"0".repeat(decimalesK(inei))}`;

/**
 * With soloConDatos, sheets that would be empty are left out; without it, the valuations and the
 * direct costs are still written with a message in place of rows. The adjustment sheet needs at
 * least one voucher in either case.
 */
export function hojasMayores(
  libro: Libro,
  sesion: SesionLectura,
  r: ResultadoMotor,
  ident: string,
  hoy: string,
  soloConDatos = false,
): void {
  // Valuations whose numero is null stay out of both valuation sheets and their totals.
  const numeradas = valorizacionesMayores(sesion, r, hoy).filter(({ numero }) => numero !== null);
  const datos: Datos = { libro, sesion, ident, numeradas };
  if (!soloConDatos || numeradas.length > 0) hojaValorizaciones(datos);
  if (reajustadas(numeradas).length > 0) hojaReajustes(datos);
  // Reads its own documents, so it runs even when there are no numbered valuations.
  hojasMcd(datos, hoy, soloConDatos);
}

// ——— Valorizaciones ———

const COLS_VAL: readonly ColumnaHoja[] = [
  { clave: "titulo", titulo: "Valorización", ancho: 44 },
  { clave: "cod", titulo: "Documento", ancho: 10 },
  { clave: "amp", titulo: "Ampliación", ancho: 9 },
  { clave: "per", titulo: "Período", ancho: 7, tipo: "int" },
  { clave: "mesPago", titulo: "Mes de pago", ancho: 14 },
  { clave: "criterio", titulo: "Criterio de reajuste", ancho: 28 },
  { clave: "monto", titulo: "Monto acreditado (sin IGV)", ancho: 14, tipo: "num" },
  { clave: "kPago", titulo: "K de pago", ancho: 8, tipo: "num3" },
  { clave: "reajuste", titulo: "Reajuste", ancho: 12, tipo: "num" },
  { clave: "sub", titulo: "Subtotal", ancho: 14, tipo: "num" },
  { clave: "tasaIgv", titulo: "Tasa del IGV", ancho: 8, tipo: "pct" },
  { clave: "igv", titulo: "IGV", ancho: 12, tipo: "num" },
  { clave: "tot", titulo: "Total", ancho: 14, tipo: "num" },
  { clave: "est", titulo: "Control", ancho: 40 },
];

/** Los comprobantes de cada valorización que se reajustan uno a uno, en el orden de su hoja. */
const reajustadas = (numeradas: readonly ValorizacionMayor[]) =>
  numeradas
    .filter(({ criterio }) => criterio.clave === "kgasto")
    .flatMap(v => v.comprobantes.map(comprobante => ({ v, comprobante })));

/** Dónde están, en la hoja de reajustes, los de una valorización. */
function rangoDe(v: ValorizacionMayor, numeradas: readonly ValorizacionMayor[]): string | null {
  const filas = reajustadas(numeradas).flatMap((fila, i) => (fila.v === v ? [PRIMERA + i] : []));
  // A valuation without vouchers has no range, and its adjustment then gets no formula.
  return filas.length > 0 ? `'${REAJUSTES}'!I${filas[0]}:I${filas.at(-1)}` : null;
}

function hojaValorizaciones({ libro, sesion, ident, numeradas }: Datos): void {
  const proyecto = proyectoDe(sesion);
  const norma = cita(proyecto, "RLGCP 201", "RLCE 199 a 201", "según el contrato");
  const titulo = `Valorizaciones de mayores gastos generales y costos directos (${norma})`;
  // The whole valuation travels in v because criterio, mesPago and kPago are replaced by what the
  // cell shows; formulaFila needs the original values.
  const filas = numeradas.map(v => ({
    ...v,
    v,
    mesPago: mesTexto(v.mesPago),
    criterio: v.criterio.rotulo,
    kPago: conK(v) ? v.kPago : null,
  }));
  const h = hoja(libro, "Valorizaciones MGG y MCD", titulo, ident, COLS_VAL, filas, {
    totales: ["monto", "reajuste", "sub", "igv", "tot"],
    formulaFila: (fila, n, letra) => {
      const { v } = fila as unknown as (typeof filas)[number];
      const { monto, reajuste, sub, igv, tot, kPago, tasaIgv } = v;
      // One missing amount leaves the row without formulas. tot is not tested here because
      // siCuadra already rejects a null result.
      if (monto === null || reajuste === null || sub === null || igv === null) return {};
      const en = (clave: string) => `${letra(clave)}${n}`;
      const rango = v.criterio.clave === "kgasto" ? rangoDe(v, numeradas) : null;
      // A voucher without adjustment adds 0, just as SUM skips an empty cell, so both sides can be
      // compared.
      const suma = v.comprobantes.reduce((total, c) => total + (c.reajuste ?? 0), 0);
      // Each formula is recalculated from the stored figures and kept only if it gives the stored
      // result to the cent. With 10 000.00 and a K of 1.045 the adjustment is 450.00, the subtotal
      // 10 450.00, the tax at 18 % 1 881.00 and the total 12 331.00. Had the adjustment been
      // stored as 450.01, siCuadra would return undefined for it.
      return {
        reajuste:
          v.criterio.clave === "kmes" && kPago !== null
            ? siCuadra(
                `ROUND(${en("monto")}*(${en("kPago")}-1),2)`,
                reajuste,
                monto * (doceCifras(kPago) - 1),
              )
            : rango
              ? siCuadra(`ROUND(SUM(${rango}),2)`, reajuste, suma)
              : undefined,
        sub: siCuadra(`ROUND(${en("monto")}+${en("reajuste")},2)`, sub, monto + reajuste),
        igv: siCuadra(`ROUND(${en("sub")}*${en("tasaIgv")},2)`, igv, sub * tasaIgv),
        tot: siCuadra(`ROUND(${en("sub")}+${en("igv")},2)`, tot, sub + igv),
      };
    },
  });
  numeradas.forEach((v, i) => {
    // H is the kPago column of COLS_VAL. The decimals of K depend on the inei of each valuation,
    // so the format is set row by row over the column's own.
    if (conK(v)) estilar(h.getCell(`H${PRIMERA + i}`), { numFmt: formatoK(v) });
  });
  sinFilas(h, numeradas, SIN_MAYORES);
  // Taken after sinFilas, so that the note falls below the message when there are no rows.
  const pie = h.rowCount + 2;
  nota(h, pie, `${criterioReajusteMayores(proyecto).texto} ${notaRegimen(proyecto)}`);
  estilar(h.getCell(`A${pie}`), { font: LETRA.fichaNota });
}

// ——— El reajuste de cada comprobante ———

const COLS_REAJ: readonly ColumnaHoja[] = [
  { clave: "titulo", titulo: "Valorización", ancho: 40 },
  { clave: "ref", titulo: "Comprobante", ancho: 18 },
  { clave: "fecha", titulo: "Fecha", ancho: 11, tipo: "fecha" },
  { clave: "mes", titulo: "Mes del gasto", ancho: 14 },
  { clave: "base", titulo: "Importe reconocido", ancho: 13, tipo: "num" },
  { clave: "kGasto", titulo: "K del mes del gasto", ancho: 9, tipo: "num3" },
  { clave: "kPago", titulo: "K del mes de pago", ancho: 9, tipo: "num3" },
  { clave: "factor", titulo: "Factor (K pago ÷ K gasto)", ancho: 11, tipo: "num4" },
  { clave: "reajuste", titulo: "Reajuste", ancho: 12, tipo: "num" },
];

function hojaReajustes({ libro, ident, numeradas }: Datos): void {
  // Uses the same reajustadas list as rangoDe, so the rows here are those its ranges point to.
  // Sorting or filtering them would make the sums on the other sheet pick up the wrong vouchers.
  const filas = reajustadas(numeradas).map(({ v, comprobante }) => ({
    ...comprobante,
    titulo: v.titulo,
    mes: mesTexto(comprobante.mes),
    kPago: v.kPago,
    formato: formatoK(v),
  }));
  const titulo = "Reajuste de cada comprobante: K del mes de pago ÷ K del mes del gasto";
  const h = hoja(libro, REAJUSTES, titulo, ident, COLS_REAJ, filas, {
    totales: ["base", "reajuste"],
    formulaFila: (fila, n) => {
      const { kGasto, kPago, factor, base, reajuste } = fila as unknown as (typeof filas)[number];
      // A null or zero K yields no formulas, which also keeps the quotient from dividing by zero.
      if (!kGasto || !kPago || factor === null) return {};
      // The quotient is not rounded, since H holds a live division in the sheet. For 1 000.00 with
      // K 1.300 at payment and 1.250 at the expense, the factor is 1.04 and the adjustment 40.00.
      const recalculado = base * (doceCifras(kPago) / doceCifras(kGasto) - 1);
      // The factor is written as a formula without passing through siCuadra; only the adjustment
      // is checked. The letters are fixed, so they depend on the order of COLS_REAJ.
      return {
        factor: { formula: `G${n}/F${n}`, result: factor },
        reajuste: siCuadra(`ROUND(E${n}*(H${n}-1),2)`, reajuste, recalculado),
      };
    },
  });
  // Rows from different valuations can need different decimals, so each one carries its own
  // formato.
  filas.forEach(({ formato }, i) => {
    for (const columna of ["F", "G"]) estilar(h.getCell(`${columna}${PRIMERA + i}`), { numFmt: formato });
  });
}

// ——— Mayores costos directos ———

const COLS_MCD: readonly ColumnaHoja[] = [
  { clave: "cod", titulo: "N°", ancho: 9 },
  { clave: "amp", titulo: "Ampliación", ancho: 9 },
  { clave: "concepto", titulo: "Concepto", ancho: 30 },
  { clave: "estado", titulo: "Estado", ancho: 10 },
  { clave: "per", titulo: "Período", ancho: 7, tipo: "int" },
  { clave: "registrado", titulo: "Monto registrado", ancho: 13, tipo: "num" },
  { clave: "acreditado", titulo: "Acreditado (comprobantes)", ancho: 13, tipo: "num" },
  { clave: "tasaIgv", titulo: "Tasa del IGV", ancho: 8, tipo: "pct" },
  { clave: "igv", titulo: "IGV", ancho: 12, tipo: "num" },
  { clave: "total", titulo: "Total", ancho: 13, tipo: "num" },
  { clave: "n", titulo: "Comprobantes", ancho: 13, tipo: "int" },
  { clave: "est", titulo: "Control", ancho: 40 },
];
const COLS_COMPROBANTES: readonly ColumnaHoja[] = [
  { clave: "mcd", titulo: "MCD (N°)", ancho: 9 },
  { clave: "fecha", titulo: "Fecha", ancho: 11, tipo: "fecha" },
  { clave: "doc", titulo: "Comprobante (N°)", ancho: 18 },
  { clave: "monto", titulo: "Importe (sin IGV)", ancho: 13, tipo: "num" },
  { clave: "est", titulo: "Control", ancho: 40 },
];

/**
 * Writes the documents first and, if they have vouchers, a second sheet with those in the order of
 * their documents.
 */
function hojasMcd({ libro, sesion, ident }: Datos, hoy: string, soloConDatos: boolean): void {
  const documentos = calculoMcd(sesion, hoy);
  if (soloConDatos && documentos.length === 0) return;
  const norma = cita(proyectoDe(sesion), "RLGCP 201.1", "RLCE 199.1 y 199.2", "según el contrato");
  // Without the accredited amount or its tax the total stays null rather than showing a partial
  // sum.
  const filas = documentos.map(m => ({
    ...m,
    total: m.acreditado === null || m.igv === null ? null : r2(m.acreditado + m.igv),
    n: m.comprobantes.length,
  }));
  // The registered amount is left without a total; only the accredited figures are added up.
  const h = hoja(libro, "Mayores CD", `Mayores costos directos (${norma})`, ident, COLS_MCD, filas, {
    totales: ["acreditado", "igv", "total"],
    formulaFila: (fila, n) => {
      const { acreditado, tasaIgv, igv, total } = fila as unknown as (typeof filas)[number];
      if (acreditado === null || igv === null) return {};
      return {
        igv: siCuadra(`ROUND(G${n}*H${n},2)`, igv, acreditado * tasaIgv),
        total: siCuadra(`ROUND(G${n}+I${n},2)`, total, acreditado + igv),
      };
    },
  });
  sinFilas(h, filas, "No hay mayores costos directos registrados.");
  const comprobantes = documentos.flatMap(m => m.comprobantes);
  // No message is written for this second sheet: without vouchers it is not created, whatever
  // soloConDatos says.
  if (comprobantes.length === 0) return;
  const titulo = "Comprobantes de los mayores costos directos";
  hoja(libro, "Comprobantes MCD", titulo, ident, COLS_COMPROBANTES, comprobantes, { totales: ["monto"] });
}
