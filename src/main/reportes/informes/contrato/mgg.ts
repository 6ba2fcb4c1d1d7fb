// El cálculo de los mayores gastos generales: cada documento con sus comprobantes o su gasto diario.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { rotuloLista } from "@marevia/shared/norma/regimen";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { criterioReajusteMayores } from "../../../servicios/contrato/mayores-reglas";
import { calculoMgg, esAcreditacion, type MggCalculado } from "../../../servicios/contrato/mgg";
import { clave, type Lectura, type Proyecto, porId, proyectoDe, texto } from "../../../servicios/filas";
import { cifras, type FilaCifra } from "../../cifras";
import { firmasObra } from "../../firmas";
import { columnas, lista, pares, total, vacia } from "../../lista";
import { celda, nota, seccion } from "../../piezas";

/** `firman`: la obra con las personas que firman. */
export function pdfMgg(
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
  doc?: string,
  firman: Proyecto | null = proyectoDe(sesion),
): string {
  const todos = calculoMgg(sesion, hoy, r);
  const pedido = texto(doc);
  // Both codes go through clave, so the request is matched in its normalised form and not letter
  // by letter. A blank doc selects every document.
  const documentos = pedido ? todos.filter(({ cod }) => clave(cod) === clave(pedido)) : todos;
  // An empty result stops the report with a message for the user: one names the requested code,
  // the other says that there are no documents at all.
  if (documentos.length === 0)
    throw new ErrorUsuario(
      pedido ? `No existe el documento ${pedido}.` : "No hay documentos de mayores gastos generales.",
    );
  const cuerpo = documentos.map(documento => htmlDocumento(sesion, documento)).join("");
  // The signatures appear once, after the last document.
  return cuerpo + firmasObra(firman);
}

/** Los primeros cierres no guardaban el origen ni los meses: si la fila ya se borró, van con "—". */
function htmlDocumento(sesion: Lectura, m: MggCalculado): string {
  const proyecto = proyectoDe(sesion) ?? {};
  // An undefined origen marks one of those early closes, and the current row is then looked up by
  // id. A null origen does not trigger the lookup, since the field was saved. fila can end up
  // undefined, hence the optional reads below.
  const fila = m.origen === undefined ? porId(sesion.db.listado("mgg")).get(m.id) : m;
  // An existing row with an empty origin counts as "Ampliación de plazo"; the dash is kept for
  // when there is no row at all.
  const origen = fila ? rotuloLista(texto(fila.origen) || "Ampliación de plazo", proyecto) : "—";
  const acreditado = esAcreditacion(m.metodo);
  // The daily calculation is shown for every method other than accreditation. With accreditation
  // it appears just when a reference amount exists, and is then labelled as a reference.
  const conDiario = !acreditado || m.referencia !== null;
  const periodo = [fila?.desde, fila?.hasta].map(fechaPe);
  // A null amount leaves the total null instead of turning it into the tax alone; a null igv adds
  // 0.
  const total = m.monto === null ? null : importeVisible(m.monto + (m.igv ?? 0));
  const { rotulo } = criterioReajusteMayores(proyecto);
  const redondeo = conDiario
    ? " El redondeo del GG variable diario a dos decimales es un criterio de cálculo; la norma no lo fija."
    : "";
  // If one end of the period is missing, a dash takes its place, as in "— al 07/10/2025"; with
  // both missing there is a single dash.
  return seccion(
    `${m.cod} · ${origen}${m.amp ? ` (${m.amp})` : ""}`,
    [
      pares([
        ["Período", periodo.some(Boolean) ? periodo.map(fecha => fecha || "—").join(" al ") : "—"],
        ["Días", m.dias ?? "—"],
        ["Método", rotuloLista(m.metodo, proyecto)],
      ]),
      conDiario ? cifras(filasDelDiario(m, fila, acreditado)) : "",
      acreditado ? tablaComprobantes(sesion, m, proyecto) : "",
      cifras([
        ["Mayores gastos generales (sin IGV)", m.monto],
        ["IGV", m.igv],
        ["Total", total, "tot"],
      ]),
      nota(
        `${m.est}. Reajuste: ${rotulo}; se aplica en la «Valorización de mayores gastos generales» del período en que se aprueba.${redondeo}`,
      ),
    ].join(""),
  );
}

type Indices = Pick<MggCalculado, "ip_mes" | "io_mes" | "enlace">;

/**
 * The figures come from the calculated document m, while the index months and the link come from
 * indices, which may be today's row for an early close. Nothing is recalculated here: the labels
 * spell out the formula and the values arrive already worked out.
 */
function filasDelDiario(m: MggCalculado, indices: Indices | undefined, acreditado: boolean): FilaCifra[] {
  const empalme = indices?.enlace ? `, empalme con ${indices.enlace}` : "";
  const meses = `${indices?.ip_mes || "—"} / ${indices?.io_mes || "—"}`;
  return [
    ["GG variables de la oferta ÷ plazo original", `${f2(m.ggv)} ÷ ${m.plazoOrig ?? "—"}`],
    [`Ip / Io (IU 39: ${meses}${empalme})`, m.factor === null ? null : m.factor.toFixed(6)],
    ["GG variable diario = ROUND(GGV ÷ plazo × Ip/Io, 2)", m.ggvd],
    [`GG variable diario × días${acreditado ? " (referencia)" : ""}`, m.referencia],
  ];
}

function tablaComprobantes({ db }: Lectura, m: MggCalculado, proyecto: Proyecto): string {
  const registrados = porId(db.listado("mgg_comprobantes"));
  const filas = m.comprobantes.map(comprobante => {
    const { id, reconocido, est } = comprobante;
    // An undefined importe again marks an early close, so the data comes from the current voucher,
    // if it still exists.
    const c = comprobante.importe === undefined ? registrados.get(id) : comprobante;
    const importe = c?.importe ?? null;
    // Los primeros cierres solo guardaban lo reconocido: si el comprobante cambió después, su importe ya no lo explica.
    const igual = importe !== null && importeVisible(importe * (c?.pct ?? 1)) === reconocido;
    // Amount and percentage are shown together or not at all. With 200 at 0.5 the product is 100,
    // which matches a recognised 100 and both appear; if the voucher now says 300, the product is
    // 150 and both become null, while the recognised 100 stays. A missing percentage counts as 1.
    // Observed vouchers show no recognised amount.
    return {
      c,
      importe: igual ? importe : null,
      pct: igual ? (c?.pct ?? 1) : null,
      reconocido: est.startsWith("Observado") ? null : reconocido,
      est,
    };
  });
  // The total sits under Reconocido; the empty cell after it fills the Estado column.
  return lista<(typeof filas)[number]>(
    columnas(
      ["Comprobante", ({ c }) => rotuloLista(c?.tipo, proyecto)],
      ["N°", ({ c }) => c?.numero],
      ["Emisor", ({ c }) => c?.emisor],
      ["Fecha", ({ c }) => fechaPe(c?.fecha)],
      ["Concepto", ({ c }) => c?.concepto],
      ["Importe", ({ importe }) => importe, f2],
      ["% vinculado", ({ pct }) => pct, pct => porcentaje(pct as number | null)],
      ["Reconocido", ({ reconocido }) => reconocido, f2],
      ["Estado", ({ est }) => est],
    ),
    [...filas, total("Total acreditado", celda(f2(m.acreditado)), vacia())],
  );
}
