// Cómo se llega a lo que se paga en el período, y lo que queda por valorizar, amortizar y devolver.
import { modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import type { FilaCalendario } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { etiquetasValorizacion } from "@marevia/shared/indices/ka";
import { rotuloDetraccion } from "@marevia/shared/texto/moneda";
import { motivoFila } from "@marevia/shared/texto/valor-motivo";
import { lineasResumenMes } from "@marevia/shared/valorizacion/resumen-mes";
import { numero } from "../../../servicios/filas";
import { lineasReajustePropio } from "../../../servicios/indices/reajuste-formulas";
import { notaValorizacion, textoApp } from "../../textos";
import { type BloqueInforme, num, pct, type TablaInforme } from "../bloques";
import { type Contexto, textoCerrado } from "../contexto";

/**
 * The line list is built from the labels, the values and the period row. That row is handed over
 * three times, for penalties, adjustments and payment, so all three speak of the same period.
 */
function resumen({ r, per, periodo, proyecto, simbolo }: Contexto): TablaInforme {
  const { titulo, fechas, resumen: valores } = r.valorizacion;
  const { inei, penAntesIgv } = modoValorizacion(r);
  const lineas = lineasResumenMes({
    filas: etiquetasValorizacion(inei),
    valores,
    penalidad: periodo,
    penAntesIgv,
    ajustes: periodo,
    reajustePropio: lineasReajustePropio(r, periodo),
    pago: periodo,
    detraccion: rotuloDetraccion(proyecto),
  });
  // The period row is preferred as the source of the reason passed to num; without one, the
  // valuation summary takes its place.
  const motivo = motivoFila(periodo ?? valores);
  // Keys of the lines to highlight. The table wants row positions, so flatMap below turns a match
  // into its index and anything else into nothing. A match in the first row yields 0, which is
  // kept, whereas a truthiness filter would lose it.
  const destacadas = new Set(["v", "tot", "neto", "abono"]);
  return {
    tipo: "tabla",
    titulo: [titulo || `Valorización N° ${per}`, fechas].filter(Boolean).map(textoApp).join(" · "),
    columnas: [{ t: "Concepto" }, { t: `Monto (${simbolo})`, num: true, ancho: 110 }],
    filas: lineas.map(({ rotulo, valor, decimales }) => [rotulo, num(valor, decimales, motivo)]),
    destacar: lineas.flatMap(({ clave }, i) => (destacadas.has(clave) ? i : [])),
  };
}

/**
 * Joins whatever notes apply into a single block, and returns no block when none does, so the
 * report never prints an empty note.
 */
function notas(c: Contexto): BloqueInforme[] {
  const partes = [
    notaValorizacion(c.r),
    c.cerrado && `Período ${textoCerrado(c).toLowerCase()}: cifras conservadas en el cierre.`,
  ].filter(Boolean);
  return partes.length > 0 ? [{ tipo: "nota", texto: partes.join(" ") }] : [];
}

function controlValorizaciones({ r, per, periodo, simbolo }: Contexto): TablaInforme {
  const vigente = numero(r.presupuesto.vigente.cd);
  const acumulado = numero(periodo?.cdea);
  // Periods count from 1 and the calendar array from 0, so the period before per sits at per - 2:
  // for period 3, index 1. Period 1 has nothing before it and gets a real 0, not a null.
  const anterior = per === 1 ? 0 : numero(r.calendario[per - 2]?.cdea);
  // Stays null if either figure is absent, so an unknown is not printed as a balance. With 1000.00
  // in force and 350.50 valued it gives 649.50.
  const saldo = vigente === null || acumulado === null ? null : r2(vigente - acumulado);
  const filas = [
    ["Contrato vigente (costo directo)", vigente],
    ["Valorizado acumulado anterior", anterior],
    ["Valorizado en el período", numero(periodo?.cde)],
    ["Valorizado acumulado", acumulado],
    ["Saldo por valorizar", saldo],
  ] as const;
  // The percentage needs a contract amount that is neither null nor zero; otherwise the cell is
  // blank, which also avoids dividing by zero.
  return {
    tipo: "tabla",
    titulo: "Control de valorizaciones (costo directo)",
    columnas: [
      { t: "Concepto" },
      { t: `Monto (${simbolo})`, num: true, ancho: 110 },
      { t: "% del contrato vigente", num: true, ancho: 110 },
    ],
    filas: filas.map(([rotulo, monto]) => [
      rotulo,
      num(monto),
      vigente && monto !== null ? pct(monto / vigente) : "",
    ]),
  };
}

type Descuento = "adir" | "amat" | "aav" | "ret" | "dr";

function controlAdelantos({ r, per, num: delProyecto }: Contexto): TablaInforme {
  // Periods 1 to per, so the last element is the reported period whenever the calendar reaches it.
  // Later periods stay out of the accumulated sums.
  const hasta = r.calendario.slice(0, per);
  // An absent row or field counts as 0, which keeps the sums numeric even with an empty calendar.
  const de = (fila: FilaCalendario | undefined, campo: Descuento): number => numero(fila?.[campo]) ?? 0;
  const suma = (campo: Descuento) => r2(hasta.reduce((s, fila) => s + de(fila, campo), 0));
  // Leaving out entregado is different from passing 0: without it, the delivered and balance cells
  // show a dash. With 2000 delivered and 300 and 400 deducted over two periods, the row reads
  // 2000, 400, 700 and 1300.
  const fila = (rotulo: string, campo: Descuento, entregado?: number): string[] => [
    rotulo,
    entregado === undefined ? "—" : num(entregado),
    num(de(hasta.at(-1), campo)),
    num(suma(campo)),
    entregado === undefined ? "—" : num(r2(entregado - suma(campo))),
  ];
  const avance = delProyecto("ad_av") ?? 0;
  const filas = [
    fila("Amortización del adelanto directo", "adir", delProyecto("ad_dir") ?? 0),
    fila("Amortización del adelanto para materiales", "amat", delProyecto("ad_mat") ?? 0),
  ];
  // Needs both a delivered amount and the field on the reported period's row, so works without
  // this advance get no extra line.
  if (avance > 0 && hasta.at(-1)?.aav !== undefined)
    filas.push(fila("Amortización del adelanto por avance", "aav", avance));
  filas.push(fila("Retención de garantía", "ret"));
  // Tests each period instead of the sum: 50 withheld and later returned as -50 adds up to 0, yet
  // the row must still appear.
  if (hasta.some(periodo => de(periodo, "dr") !== 0))
    filas.push(fila("Retención de reajuste por atraso (D.S. 011-79-VC 7.B)", "dr"));
  return {
    tipo: "tabla",
    titulo: "Control de adelantos y retención de garantía",
    columnas: [
      { t: "Concepto" },
      ...["Entregado", "En el período", "Acumulado", "Saldo"].map(t => ({ t, num: true, ancho: 74 })),
    ],
    filas,
  };
}

export const valorizacion = (c: Contexto): BloqueInforme[] => [
  resumen(c),
  ...notas(c),
  controlValorizaciones(c),
  controlAdelantos(c),
];
