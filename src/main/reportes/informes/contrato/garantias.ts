// El estado de las garantías y de la oferta.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { EXIGIDA_CON_REDUCCIONES } from "@marevia/shared/catalogo/rotulos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { type EstadoGarantia, vistaGarantias } from "../../../servicios/contrato/garantias";
import { igvDelAdelanto } from "../../../servicios/contrato/garantias-adelantos";
import type { AumentoGarantia } from "../../../servicios/contrato/garantias-aumentos";
import { type EstadoOferta, esOfertaFija } from "../../../servicios/contrato/oferta";
import { type Lectura, type Proyecto, proyectoDe, texto } from "../../../servicios/filas";
import { columnas, lista, oRaya, pares, siHay } from "../../lista";
import { nota, seccion } from "../../piezas";

/**
 * Row types below are taken from this return type, so a change in what vistaGarantias yields shows
 * up here as a type error.
 */
type Vista = ReturnType<typeof vistaGarantias>;

const GARANTIAS = columnas<EstadoGarantia>(
  ["Tipo", g => g.tipo],
  ["Forma", g => g.forma],
  ["Emisor", g => g.emisor],
  ["N°", g => g.numero],
  ["Exigido", g => g.exigido, f2],
  ["Garantía", g => g.monto, f2],
  ["Diferencia", g => g.diferencia, f2],
  ["Vence", g => fechaPe(g.vence)],
  ["Días", g => g.dias, oRaya],
  ["Estado", g => g.est],
);
const RENOVACIONES = columnas<Vista["renovaciones"][number]>(
  ["Garantía (N°)", f => f.garantia],
  ["Fecha", f => fechaPe(f.fecha)],
  ["Monto", f => f.monto, f2],
  ["Vence", f => fechaPe(f.vence)],
  ["Documento", f => f.doc],
);
/**
 * Built on each call rather than kept as a constant like the two tables above, because its Estado
 * column depends on hoy.
 */
const aumentosAl = (hoy: string) =>
  columnas<AumentoGarantia>(
    ["Documento", a => a.doc],
    ["Aprobado", a => fechaPe(a.fecha)],
    ["Aumento del contrato", a => a.aumento, f2],
    ["Aumento de la garantía (10 %)", a => a.garantia, f2],
    ["Garantía exigida", a => a.exigido, f2],
    ["Plazo", a => `${fechaPe(a.limite)} (${a.dias} días hábiles)`],
    ["Estado", a => estadoAumento(a, hoy)],
  );

/**
 * Coverage wins over the date: a covered increase reads "Cubierto" even after its limit. The
 * comparison is strict and textual, so both dates need the year-first form. With limite
 * 2025-10-07, hoy 2025-10-07 still gives "Pendiente" and 2025-10-08 gives "Vencido".
 */
export const estadoAumento = ({ cumplido, limite }: AumentoGarantia, hoy: string): string =>
  cumplido ? "Cubierto" : hoy > limite ? "Vencido" : "Pendiente";

/** Por garantía y, de cada una, por fecha. */
export const renovacionesEnOrden = ({ renovaciones }: Pick<Vista, "renovaciones">) =>
  renovaciones.toSorted((a, b) => {
    // One text key per row, guarantee first and date second, gives both sort levels in a single
    // comparison. It orders as text: guarantee "10" comes before "2".
    const [x, y] = [a, b].map(({ garantia, fecha }) => `${texto(garantia)}|${texto(fecha)}`);
    // Equal keys give 0, and the sort is stable, so such rows keep the order they had in vista.
    // toSorted works on a copy and leaves that array untouched.
    return x! < y! ? -1 : Number(x! > y!);
  });

export const citasRetencion = (proyecto: Proyecto): { mitad: string; base: string } => ({
  mitad: cita(proyecto, "RLGCP 114.2", "RLCE 149.5"),
  base: cita(proyecto, "RLGCP 117.1", "RLCE 149.4 y 205.15"),
});

function datosOferta(oferta: EstadoOferta): string {
  // Both min and max can be null, and null === null holds, so the explicit null check keeps an
  // absent range from being printed with an amount. A fixed offer with min = max adds that amount
  // in brackets after rango. A diferencia of 0 is still printed; null drops the phrase.
  const { cuantia, monto, min, max, rango, estado, diferencia } = oferta;
  return pares([
    ["Cuantía", f2(cuantia)],
    ["Monto ofertado", f2(monto)],
    [
      esOfertaFija(oferta) ? "Oferta fija" : "Rango",
      min !== null && min === max ? `${rango} (${f2(min)})` : rango,
    ],
    ["Estado", diferencia === null ? estado : `${estado} · diferencia con el contrato ${f2(diferencia)}`],
  ]);
}

function retencion({ retencion: r }: Vista, proyecto: Proyecto): string {
  // The empty string vanishes in the final join, so a contract without retention gets no heading
  // either.
  if (!r.aplica) return "";
  const { mitad, base } = citasRetencion(proyecto);
  const reparto = r.enTodosLosPagos ? "Todos los pagos (Ley 32077)" : "Primera mitad (entero inferior)";
  // proyecto.ret is a fraction: 0.1 is shown as 10 %, and a missing value counts as 0. The count
  // of valuations and the half can be absent and then show a dash.
  return seccion(
    "Retención como garantía de fiel cumplimiento",
    pares([
      [`Garantía (${f2((proyecto.ret ?? 0) * 100)} % de ${f2(r.base)})`, f2(r.garantia)],
      ["Valorizaciones del plazo vigente", r.np ?? "—"],
      [reparto, r.mitad ?? "—"],
      ["Cuota por pago", f2(r.cuota)],
      ["Retenido en los períodos cerrados", f2(r.retenido)],
      ["Por retener", f2(r.porRetener)],
      ["Devuelto", f2(r.devuelto)],
      ["Saldo retenido", f2(r.saldo)],
    ]) +
      nota(
        `La cuota se recalcula si cambia el número de pagos (${mitad}); la base es el mayor entre el contrato original y el vigente (${base}).`,
      ),
  );
}

function notaFinal(proyecto: Proyecto, hoy: string): string {
  // The words about IGV are added only when the advance carries a rate above zero, so the note
  // matches how the balances are described.
  const conIgv = igvDelAdelanto(proyecto) > 0 ? ", con su IGV" : "";
  return `Al ${fechaPe(hoy)}. Fiel cumplimiento: 10 % del contrato original con IGV, o del vigente después de las modificaciones (${cita(proyecto, "RLGCP 113 y 117", "RLCE 149.1")}); adelantos: por su saldo por amortizar de los períodos cerrados${conIgv}; cuando un adelanto tiene varias garantías vigentes, se compara su suma y la diferencia es la de esa suma (${cita(proyecto, "RLGCP 113.3", "RLCE 153.1 y 153.2", "según el contrato")}).`;
}

export function pdfGarantias(sesion: Lectura, r: ResultadoMotor, hoy: string): string {
  // A session without a project row yields an empty object, so the helpers below can read its
  // fields without a null check.
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const vista = vistaGarantias(sesion, r, hoy);
  // The closing note is printed in every report, while renewals, increases and retention depend on
  // having data. The citation in the increases note comes from the first row, so filas must hold
  // at least one when siHay runs the callback.
  return [
    datosOferta(vista.oferta),
    seccion("Garantías", lista(GARANTIAS, vista.filas)),
    siHay(renovacionesEnOrden(vista), filas => seccion("Renovaciones", lista(RENOVACIONES, filas))),
    siHay(vista.aumentos, filas =>
      seccion(
        "Aumento de la garantía por modificaciones",
        lista(aumentosAl(hoy), filas) +
          nota(`El aumento es requisito para el pago (${filas[0]!.cita}). ${EXIGIDA_CON_REDUCCIONES}`),
      ),
    ),
    retencion(vista, proyecto),
    nota(notaFinal(proyecto, hoy)),
  ].join("");
}
