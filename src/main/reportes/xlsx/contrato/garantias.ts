// El estado de las garantías, sus renovaciones y aumentos, la retención y la oferta.
import { importeVisible } from "@marevia/shared/base/centimos";
import { f2 } from "@marevia/shared/texto/formato-num";
import { hoyIso } from "@marevia/shared/texto/hora-local";
import { vistaGarantias } from "../../../servicios/contrato/garantias";
import { type CoberturaAdelanto, coberturaAdelantos } from "../../../servicios/contrato/garantias-adelantos";
import { type EstadoOferta, esOfertaFija } from "../../../servicios/contrato/oferta";
import { devolucionesConfirmadas } from "../../../servicios/contrato/retencion-garantia";
import { numero, type Proyecto, proyectoDe, texto } from "../../../servicios/filas";
import { cierresCerrados } from "../../../servicios/periodos-cerrados";
import { TITULOS_XLSX } from "../../claves";
import { citasRetencion, estadoAumento, renovacionesEnOrden } from "../../informes/contrato/garantias";
import type { CtxLibro } from "../contexto";
import { estilar, FMT } from "../estilos";
import { type ColumnaHoja, hoja, PRIMERA } from "../hoja";

/**
 * Tied to the return type of vistaGarantias, so lineasRetencion follows a change in the service
 * without a second declaration.
 */
type Vista = ReturnType<typeof vistaGarantias>;

/**
 * The rows of vista.filas reach hoja unmapped and typed as plain objects, so the compiler does not
 * check these keys: a field renamed in the view must be renamed here too.
 */
const GARANTIAS: readonly ColumnaHoja[] = [
  { clave: "tipo", titulo: "Tipo", ancho: 22 },
  { clave: "forma", titulo: "Forma", ancho: 16 },
  { clave: "emisor", titulo: "Emisor", ancho: 22 },
  { clave: "numero", titulo: "N°", ancho: 14 },
  { clave: "exigido", titulo: "Monto exigido", ancho: 15, tipo: "num" },
  { clave: "monto", titulo: "Monto de la garantía", ancho: 15, tipo: "num" },
  { clave: "diferencia", titulo: "Diferencia", ancho: 13, tipo: "num" },
  { clave: "emision", titulo: "Emisión", ancho: 11, tipo: "fecha" },
  { clave: "vence", titulo: "Vencimiento", ancho: 11, tipo: "fecha" },
  { clave: "dias", titulo: "Días por vencer", ancho: 9, tipo: "int" },
  { clave: "renovaciones", titulo: "Renovaciones", ancho: 10, tipo: "int" },
  { clave: "estado", titulo: "Estado", ancho: 11 },
  { clave: "est", titulo: "Control", ancho: 40 },
];
/**
 * The keys are filled by filasAdelanto. The rows for single payments leave amortizado, diferencia,
 * vence and est unset.
 */
const DE_ADELANTOS: readonly ColumnaHoja[] = [
  { clave: "adelanto", titulo: "Adelanto", ancho: 26 },
  { clave: "fecha", titulo: "Fecha de pago", ancho: 11, tipo: "fecha" },
  { clave: "monto", titulo: "Entregado (sin IGV)", ancho: 15, tipo: "num" },
  { clave: "amortizado", titulo: "Amortizado en los períodos cerrados", ancho: 15, tipo: "num" },
  { clave: "exigido", titulo: "Garantía exigida", ancho: 15, tipo: "num" },
  { clave: "cubierto", titulo: "Garantías vigentes", ancho: 15, tipo: "num" },
  { clave: "diferencia", titulo: "Diferencia", ancho: 13, tipo: "num" },
  { clave: "numeros", titulo: "Garantías (N°)", ancho: 22 },
  { clave: "vence", titulo: "Vence primero", ancho: 11, tipo: "fecha" },
  { clave: "est", titulo: "Control", ancho: 60 },
];
const RENOVACIONES: readonly ColumnaHoja[] = [
  { clave: "garantia", titulo: "Garantía (N°)", ancho: 16 },
  { clave: "fecha", titulo: "Fecha", ancho: 11, tipo: "fecha" },
  { clave: "monto", titulo: "Monto", ancho: 15, tipo: "num" },
  { clave: "vence", titulo: "Vencimiento", ancho: 11, tipo: "fecha" },
  { clave: "doc", titulo: "Documento", ancho: 24 },
];
const AUMENTOS: readonly ColumnaHoja[] = [
  { clave: "doc", titulo: "Documento", ancho: 12 },
  { clave: "tipo", titulo: "Tipo", ancho: 14 },
  { clave: "fecha", titulo: "Aprobado", ancho: 11, tipo: "fecha" },
  { clave: "aumento", titulo: "Aumento del contrato (con IGV)", ancho: 16, tipo: "num" },
  { clave: "garantia", titulo: "Aumento de la garantía (10 %)", ancho: 16, tipo: "num" },
  { clave: "exigido", titulo: "Garantía exigida", ancho: 15, tipo: "num" },
  { clave: "limite", titulo: "Plazo", ancho: 11, tipo: "fecha" },
  { clave: "estado", titulo: "Estado", ancho: 12 },
  { clave: "cita", titulo: "Norma", ancho: 18 },
];
const RETENCION: readonly ColumnaHoja[] = [
  { clave: "per", titulo: "Período", ancho: 9, tipo: "int" },
  { clave: "mes", titulo: "Mes", ancho: 10 },
  { clave: "ret", titulo: "Retención del período", ancho: 15, tipo: "num" },
  { clave: "dev", titulo: "Devuelto", ancho: 13, tipo: "num" },
];
/**
 * valor must stay the second column, because hojasGarantias formats one of its cells by the letter
 * B.
 */
const RESUMEN: readonly ColumnaHoja[] = [
  { clave: "concepto", titulo: "Concepto", ancho: 52 },
  { clave: "valor", titulo: "Importe o valor", ancho: 18, tipo: "num" },
  { clave: "nota", titulo: "Nota", ancho: 50 },
];

/** El adelanto y, si se pagó en partes, cada una. */
function filasAdelanto(c: CoberturaAdelanto): object[] {
  // An advance with no amount still gets its rows while it has a guarantee, current or expired;
  // only one with neither is dropped.
  if (c.monto <= 0 && c.garantias.length + c.vencidas.length === 0) return [];
  // A null requirement gives a null difference instead of presenting the whole cover as surplus.
  // With 80 000 covered and 100 000 required the row shows −20 000. The list of numbers takes
  // c.garantias alone, so those in c.vencidas are not named.
  const adelanto = {
    adelanto: c.garantia,
    monto: c.monto,
    amortizado: c.amortizadoCerrado,
    exigido: c.exigido,
    cubierto: c.cubierto,
    diferencia: c.exigido === null ? null : importeVisible(c.cubierto - c.exigido),
    numeros: c.garantias.map(({ numero }) => texto(numero)).join("; "),
    vence: c.vence,
    est: c.est,
  };
  // A payment without guarantees carries null, not 0, as its cover.
  const entregas = c.entregas.map(e => ({
    adelanto: `· entrega ${e.numero || "(sin N°)"}`,
    fecha: e.fecha,
    monto: e.monto,
    exigido: e.exigido,
    cubierto: e.garantias.length > 0 ? e.cubierto : null,
    numeros: e.garantias.join("; "),
  }));
  // A single payment would only repeat the row of its advance, so parts are listed from two up:
  // three payments give four rows. The sheet is written without totals, since a sum would count
  // the advance and its parts twice.
  return [adelanto, ...(entregas.length > 1 ? entregas : [])];
}

/**
 * Both the label of the line and the key by which hojasGarantias finds it again to format it,
 * hence one constant.
 */
const VALORIZACIONES = "Valorizaciones del plazo vigente";

type Linea = readonly [concepto: string, valor: number | null, nota?: string];

function lineasOferta(oferta: EstadoOferta): Linea[] {
  const { cuantia, monto, calculado, diferencia, falta, estado, rango, cita } = oferta;
  // The && puts cita itself in the text when it is falsy, so an empty string adds nothing, whereas
  // a null would be printed as a word.
  const limite = `${esOfertaFija(oferta) ? "Oferta fija: " : "Rango "}${rango}${cita && ` (${cita})`}`;
  // When there is no difference to show, the third note explains what is lacking, with the first "
  // en Proyecto" cut from the message.
  return [
    ["Cuantía de la contratación", cuantia, limite],
    ["Monto ofertado", monto, estado],
    [
      "Contrato original calculado con la oferta",
      calculado,
      diferencia === null ? falta.replace(" en Proyecto", "") : `Diferencia ${f2(diferencia)}`,
    ],
  ];
}

function lineasRetencion({ retencion: r }: Vista, proyecto: Proyecto): Linea[] {
  const { mitad, base } = citasRetencion(proyecto);
  const reparto = r.enTodosLosPagos
    ? "Cada pago (Ley 32077, art. 3.4)"
    : `Primera mitad: ${r.mitad ?? "—"} (entero inferior; ${mitad})`;
  // Built before r.aplica is consulted, so f2 receives r.base even when this block is then left
  // out.
  const comoGarantia: Linea[] = [
    [
      "Retención como garantía: monto",
      r.garantia,
      `Base ${f2(r.base)} (mayor entre el contrato original y el vigente; ${base})`,
    ],
    [VALORIZACIONES, r.np, reparto],
    ["Cuota por pago", r.cuota, "Se recalcula si cambia el número de pagos"],
  ];
  // Seven lines when the retention serves as guarantee and three when it does not: what was
  // retained, returned and remains is shown in both cases.
  return [
    ...(r.aplica ? comoGarantia : []),
    ["Retenido en los períodos cerrados", r.retenido],
    ...(r.aplica ? ([["Por retener", r.porRetener]] as const) : []),
    ["Devuelto (Cobros «Devolución de retención»)", r.devuelto],
    ["Saldo retenido", r.saldo],
  ];
}

/**
 * Computes the result and the view once and feeds them to all the sheets, so that they speak of
 * the same day and the same figures.
 */
export function hojasGarantias({ libro, lectura, resultado, ident, hoy: pedido }: CtxLibro): void {
  // The || also replaces an empty string, not just a missing date.
  const hoy = pedido || hoyIso();
  const r = resultado();
  const vista = vistaGarantias(lectura, r, hoy);
  // Returns the sheet made by hoja, which the summary needs afterwards to restyle a cell.
  const poner = (
    nombre: string,
    titulo: string,
    columnas: readonly ColumnaHoja[],
    filas: readonly object[],
    totales?: readonly string[],
  ) => hoja(libro, nombre, titulo, ident, columnas, filas, { totales });

  poner("Garantías", TITULOS_XLSX.garantias, GARANTIAS, vista.filas);
  poner(
    "Garantía de adelantos",
    "Garantía de los adelantos: exigido y cubierto",
    DE_ADELANTOS,
    coberturaAdelantos(lectura, r, hoy).flatMap(filasAdelanto),
  );
  poner("Renovaciones", "Historial de renovaciones", RENOVACIONES, renovacionesEnOrden(vista));
  // estado goes after the spread so that the status worked out for this day replaces one the
  // increase might already carry.
  poner(
    "Aumentos",
    "Aumento de la garantía por modificaciones",
    AUMENTOS,
    vista.aumentos.map(aumento => ({ ...aumento, estado: estadoAumento(aumento, hoy) })),
    ["aumento", "garantia"],
  );

  const cerrados = cierresCerrados(lectura);
  // Adds up the confirmed returns of one period: 500 and 250.50 give 750.50, and a period without
  // returns gives 0. A missing importe counts as 0.
  const devuelto = (per: number) =>
    importeVisible(
      devolucionesConfirmadas(lectura)
        .filter(cobro => cobro.per === per)
        .reduce((suma, { importe }) => suma + (importe ?? 0), 0),
    );
  // Rows come from the calendar and only for closed periods, so a return assigned to a period
  // still open has no row here. A retention that is not a number is written as 0.
  poner(
    "Retención",
    "Retención de garantía por período",
    RETENCION,
    r.calendario
      .filter(({ per }) => cerrados.has(per))
      .map(({ per, mes, ret }) => ({ per, mes, ret: numero(ret) ?? 0, dev: devuelto(per) })),
    ["ret", "dev"],
  );
  // The position in this array is also the row offset in the sheet, which the search below relies
  // on. A missing project becomes an empty object.
  const lineas = [...lineasOferta(vista.oferta), ...lineasRetencion(vista, proyectoDe(lectura) ?? {})];
  const resumen = poner(
    "Resumen",
    "Retención y oferta",
    RESUMEN,
    lineas.map(([concepto, valor, nota = ""]) => ({ concepto, valor, nota })),
  );
  const pagos = lineas.findIndex(([concepto]) => concepto === VALORIZACIONES);
  // The column is formatted for amounts, but this line holds a number of payments. With three
  // offer lines and the retention amount before it, its index is 4 and the cell is B at PRIMERA +
  // 4. When the retention does not apply the search gives -1 and nothing is styled.
  if (pagos >= 0) estilar(resumen.getCell(`B${PRIMERA + pagos}`), { numFmt: FMT.int });
}
