// El resumen de cotizaciones: de cada recurso, sus proformas y el precio que sale de ellas.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { r2 } from "@marevia/shared/base/round";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import type { SesionLectura } from "../../../db/filas/lectura";
import { clave, texto } from "../../../servicios/filas";
import {
  precioCotizado,
  type ResumenCotizacion,
  resumenCotizaciones,
} from "../../../servicios/presupuesto/cotizaciones";
import { TITULOS_XLSX } from "../../claves";
import { notaCotizaciones } from "../../informes/presupuesto/cotizaciones";
import { cabecera, escribirFila, filaCab, montoEn, nota } from "../basico";
import type { Libro } from "../documento";
import { altoDe, estilar, estilarFila, FMT, LETRA, lineasDe } from "../estilos";

/**
 * The formulas below name columns by letter, so the order is fixed: E price, F count, G average, H
 * lowest, J freight, K adopted price.
 */
const COLUMNAS: readonly (readonly [titulo: string, ancho: number])[] = [
  ["Código", 11],
  ["Recurso / proveedor", 36],
  ["Und.", 7],
  ["Fecha", 11],
  ["Precio (sin IGV)", 13],
  ["Cot.", 7],
  ["Promedio", 12],
  ["Menor", 12],
  ["Regla", 22],
  ["Flete", 11],
  ["Precio adoptado", 13],
  ["Precio en Recursos", 13],
  ["Incidencia", 11],
  ["Estado / sustento", 40],
];

/** La fórmula del precio adoptado; null cuando no reproduce el que adoptó el programa. */
function formulaAdoptado({ regla, menor, promedio, flete, adoptado }: ResumenCotizacion, fila: number) {
  // Any rule other than the lowest quotation starts from the average. With a lowest price of 10.50
  // and freight of 0.75, an adopted price of 11.25 matches and yields ROUND(H6+N(J6),2). N() turns
  // an empty freight cell into zero, as the check does.
  const [columna, base] = regla === "Menor cotización" ? ["H", menor] : ["G", promedio];
  const cuadra = adoptado !== null && r2((base ?? 0) + (flete ?? 0)) === adoptado;
  return cuadra ? `ROUND(${columna}${fila}+N(J${fila}),2)` : null;
}

export function libroCotizaciones(
  libro: Libro,
  lectura: SesionLectura,
  r: ResultadoMotor,
  ident: string,
): void {
  const titulos = COLUMNAS.map(([titulo]) => titulo);
  const anchos = COLUMNAS.map(([, ancho]) => ancho);
  const h = cabecera(libro, "Cotizaciones", TITULOS_XLSX.cotizaciones, ident, anchos, {
    horizontal: true,
    fijas: 5,
  });
  filaCab(h, 5, titulos, [0, 1, 2, 3, 8, 13]);

  const cotizaciones = agruparPor(lectura.db.listado("cotizaciones"), ({ rec }) => clave(rec));
  let fila = 6;
  for (const resumen of resumenCotizaciones(lectura, r)) {
    const suyas = cotizaciones.get(clave(resumen.cod)) ?? [];
    // A resource without quotations is still listed when its state is not OK, so that the reader
    // sees what is pending.
    if (suyas.length === 0 && resumen.est === "OK") continue;
    const { cod, desc, und, n, promedio, menor, regla, flete, actual, adoptado, inc, est } = resumen;
    const recurso = fila++;
    // The quotations take the rows right below their resource. With the resource in row 6 and
    // three quotations, this is E7:E9. With none the range would run backwards, so the formulas
    // that use it are held back in that case.
    const precios = `E${fila}:E${fila + suyas.length - 1}`;
    const conPrecios = n > 0;
    // Nulls hold the places of the amounts, which are written one by one afterwards; the row must
    // add up to the fourteen columns for the state to land in N.
    escribirFila(h, recurso, [cod, desc, und, ...Array(5).fill(null), regla, ...Array(4).fill(null), est]);
    montoEn(h, `F${recurso}`, suyas.length > 0 ? `COUNT(${precios})` : "0", n, FMT.int);
    const media = suyas.flatMap(cotizacion => precioCotizado(cotizacion) ?? []);
    // Quotations without a price are left out of the sum, as AVERAGE skips empty cells. The
    // formula goes in if the result equals the average already worked out; otherwise the amount
    // stays as a plain value.
    const mediaCuadra = conPrecios && r2(media.reduce((a, b) => a + b, 0) / n) === promedio;
    montoEn(h, `G${recurso}`, mediaCuadra ? `ROUND(AVERAGE(${precios}),2)` : null, promedio);
    montoEn(h, `H${recurso}`, conPrecios ? `MIN(${precios})` : null, menor);
    montoEn(h, `J${recurso}`, null, flete);
    montoEn(h, `K${recurso}`, formulaAdoptado(resumen, recurso), adoptado);
    montoEn(h, `L${recurso}`, null, actual);
    montoEn(h, `M${recurso}`, null, inc, FMT.pct);
    estilarFila(h, recurso, { font: LETRA.total });
    estilar(h.getCell(`N${recurso}`), { alignment: { horizontal: "left", indent: 1, wrapText: true } });
    h.getRow(recurso).height = altoDe(lineasDe(est, COLUMNAS.at(-1)![1]));

    for (const cotizacion of suyas) {
      const { proveedor, fecha, sust } = cotizacion;
      const hasta = Array(9).fill(null);
      escribirFila(h, fila, [null, `   ${texto(proveedor)}`, null, fechaPe(fecha), ...hasta, texto(sust)]);
      // The row counter moves on here, after the last cell of the quotation has been written.
      montoEn(h, `E${fila++}`, null, precioCotizado(cotizacion));
    }
  }
  // Still at the first row means that no resource was listed, so the sheet says so instead of
  // staying empty.
  if (fila === 6) escribirFila(h, fila++, ["Sin cotizaciones registradas."]);
  nota(h, fila + 1, notaCotizaciones(lectura));
}
