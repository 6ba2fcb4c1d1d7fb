// La liquidación del contrato: su ficha, el cuadro F-01, el trámite y el comparativo de las partes.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import {
  type ConRegimen,
  cita,
  conCliente,
  esPublico,
  filasFicha,
  notaDevolucionRetencion,
  regimenDe,
  rotuloNoPublico,
} from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import {
  type EstadoResolucion,
  inventarioValorizado,
  resolucionDe,
} from "../../../servicios/cierre/constatacion";
import {
  comparativoLiquidacion,
  type FilaComparativo,
} from "../../../servicios/cierre/liquidacion-comparativo";
import { tramiteLiquidacion } from "../../../servicios/cierre/liquidacion-contrato";
import { favorDe, saldoPresentable } from "../../../servicios/cierre/liquidacion-f01";
import { textoGarantiaF01 } from "../../../servicios/cierre/liquidacion-f01-controles";
import { f01Subpresupuestos } from "../../../servicios/cierre/liquidacion-subp";
import type {
  ClaveF01,
  F01Subpresupuesto,
  FilaF01,
  LiquidacionF01,
} from "../../../servicios/cierre/liquidacion-tipos";
import { estadoRecepcion } from "../../../servicios/cierre/recepcion";
import { APROBADAS } from "../../../servicios/contrato/ampliaciones-tramite";
import { montoContratado } from "../../../servicios/contrato/oferta";
import { filaSuspension } from "../../../servicios/contrato/suspension-nota";
import { type Lectura, type Proyecto, proyectoDe, texto } from "../../../servicios/filas";
import { firmaControl, firmasRoles } from "../../firmas";
import { columnas, Franja, lista, pares, pie, siHay, TEXTO, total, vacia } from "../../lista";
import { esc, n4 } from "../../pagina";
import { celda, nota, seccion } from "../../piezas";

/**
 * Used for values that may be missing: an empty text becomes a dash, so the label is never left
 * without an answer beside it.
 */
const o = (valor: unknown): string => texto(valor) || "—";
const fecha = (valor: unknown): string => fechaPe(valor) || "—";
const parrafo = (contenido: string): string => `<p>${esc(contenido)}</p>`;
/**
 * The tax name is replaced on the plain text and the result escaped afterwards, so the replacement
 * works on the words as written and not on HTML entities.
 */
const rotulo = (contenido: string): string => esc(conImpuesto(contenido));

/**
 * The sections are joined in printed order. When the F-01 does not apply, its reason takes the
 * place of the summary, the reconciliation and the split by subpresupuesto, while the data sheet,
 * the procedure, the signatures and the closing note are still printed.
 */
export function pdfLiquidacionContrato(sesion: Lectura, r: ResultadoMotor, hoy: string): string {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  // The comparison brings its own F-01, and that same object feeds the summary, the reconciliation
  // and the split. Calculating another one here would risk tables that do not agree with each
  // other.
  const { f01, filas: comparativo } = comparativoLiquidacion(sesion, r, hoy);
  // Read once and shared by the data sheet and by the note on the inventory, so both speak of the
  // same resolution.
  const resolucion = resolucionDe(sesion);
  return [
    seccion("Ficha técnica", enDosColumnas(ficha(sesion, r, hoy, resolucion))),
    ...(f01.aplica
      ? [
          seccion("Resumen de la liquidación (F-01)", resumen(f01, proyecto)),
          seccion("Conciliación con el saldo del cálculo", conciliacion(f01), "bloque"),
          siHay(f01Subpresupuestos(sesion, r, hoy, f01), grupos =>
            seccion("F-01 por subpresupuesto", porSubpresupuesto(f01, grupos), "bloque"),
          ),
        ]
      : [parrafo(f01.motivo)]),
    seccion("Trámite", pares(tramite(sesion, r, hoy)), "bloque"),
    siHay(comparativo, filas => tablaComparativo(filas, proyecto)),
    resolucion.comoMetradoFinal ? notaInventario(sesion, resolucion) : "",
    firmasRoles([
      { nombre: texto(proyecto.contratista), rol: "Contratista (representante legal)" },
      { nombre: texto(proyecto.resp), cip: texto(proyecto.resp_cip), rol: "Residente de obra" },
      { nombre: texto(proyecto.cliente), rol: conCliente("Conformidad de la entidad", proyecto) },
    ]),
    nota(
      `Cuadro según el modelo F-01 de la Directiva 003-2005-MTC/14 (referencia). Calculado: lo que corresponde según la liquidación; Valorizado: lo reconocido en las valorizaciones cerradas; Pagado: lo cobrado por concepto (Cobros). ${f01.plantilla === "privado" ? `${rotuloNoPublico(proyecto)}: conceptos y plazos según el contrato. ` : ""}El resultado interno de la obra (costos y margen) no forma parte de este documento.`,
    ),
  ].join("");
}

// ——— La ficha ———

function ficha(sesion: Lectura, r: ResultadoMotor, hoy: string, resolucion: EstadoResolucion) {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const { db } = sesion;
  const firmado = fechaPe(proyecto.contrato_fecha);
  // Missing pieces are dropped before joining, so a number without a date leaves no stray space.
  // With neither, the text is empty and the row shows a dash.
  const contrato = [texto(proyecto.contrato_num), firmado && `del ${firmado}`].filter(Boolean).join(" ");
  // Only the documents with a resolution text are listed. One of type "Adicional", code "01" and
  // resolution "R-15" reads "Adicional 01 (R-15)".
  const modificaciones = db
    .listado("modif_docs")
    .filter(({ resolucion: res }) => texto(res) !== "")
    .map(({ tipo, cod, resolucion: res }) => `${texto(tipo)} ${texto(cod)} (${texto(res)})`);
  // A missing state counts as empty text for the test against APROBADAS. Approved days print as a
  // dash only when null or undefined, so 0 days stays visible as "0 d".
  const ampliaciones = db
    .listado("ampliaciones")
    .filter(({ estado }) => APROBADAS.includes(estado ?? ""))
    .map(({ cod, dias_apr, resolucion: res }) => `${texto(cod)}: ${dias_apr ?? "—"} d (${texto(res)})`);
  const { vigente } = r.presupuesto;
  const recepcion = fecha(estadoRecepcion(sesion, r, hoy).recepcion);
  // Without an act number the expression gives back that empty value, and the parenthesis
  // disappears from the resolution row.
  const acta = resolucion.acta && ` (acta ${resolucion.acta})`;
  // The rows are passed through filasFicha together with the project before they are printed. The
  // resolution row is added only for a resolved contract, so the number of rows varies and
  // enDosColumnas has to split whatever arrives.
  return filasFicha<readonly [string, string]>(
    [
      ["Obra", texto(proyecto.nombre)],
      ["Entidad", o(proyecto.cliente)],
      ["CUI / INFOBRAS", `${o(proyecto.cui)} / ${o(proyecto.infobras)}`],
      ["Contrato", contrato || "—"],
      ["Contratista / supervisor", `${o(proyecto.contratista)} / ${o(proyecto.sup)}`],
      [
        "Régimen · sistema · modalidad",
        [regimenDe(proyecto), proyecto.sistema, proyecto.modalidad].map(o).join(" · "),
      ],
      ["Monto contratado / vigente con IGV", `${f2(montoContratado(sesion, r))} / ${f2(vigente.tot)}`],
      ["Modificaciones con resolución", modificaciones.join("; ") || "—"],
      ["Ampliaciones de plazo", ampliaciones.join("; ") || "—"],
      ["Entrega del terreno / inicio", `${fecha(proyecto.entrega_terreno)} / ${fecha(proyecto.inicio)}`],
      [
        "Término vigente / culminación / recepción",
        `${fecha(r.config.fin)} / ${fecha(proyecto.fecha_culminacion)} / ${recepcion}`,
      ],
      ...filaSuspension(sesion),
      ...(resolucion.resuelta
        ? [
            [
              "Resolución del contrato",
              `constatación física ${fecha(resolucion.fecha)}${acta}; causa atribuible a: ${o(resolucion.imputable)}`,
            ] as const,
          ]
        : []),
    ],
    proyecto,
  );
}

/** Para que el F-01 empiece y termine en la misma hoja. */
function enDosColumnas(filas: readonly (readonly [string, string])[]): string {
  // Rounding up puts the odd row on the left: 15 rows split into 8 and 7. Both slices use the same
  // index, so no row is lost or repeated.
  const mitad = Math.ceil(filas.length / 2);
  return `<div class="dos" style="align-items:start">${pares(filas.slice(0, mitad))}${pares(filas.slice(mitad))}</div>`;
}

// ——— El F-01 ———

const F01 = columnas<FilaF01>(
  ["Concepto", f => conImpuesto(f.concepto), TEXTO],
  ["Base", f => f, { celda: f => celdaBase(f as FilaF01) }],
  ["Calculado", f => f.calculado, f2],
  ["Valorizado", f => f.valorizado, f2],
  ["Diferencia", f => f.saldo, f2],
  ["Pagado", f => f.pagado, f2],
  ["Por pagar", f => f.porPagar, f2],
);

/**
 * Rows with a tipo get the class tot from deFila in resumen; the normal weight set here keeps
 * their base text from standing out like the amounts. F01 calls this from inside an arrow function
 * because this constant is not yet initialised when F01 is built.
 */
const celdaBase = ({ base, tipo }: FilaF01): string =>
  `<td${tipo ? ' style="font-weight:400"' : ""}>${rotulo(base)}</td>`;

const COBRADO =
  "Cobrado (valorizaciones, detracciones, regularizaciones, MGG, MCD, intereses, devoluciones y pagos de la liquidación)";

function resumen(f01: LiquidacionF01, proyecto: Proyecto): string {
  const { aFavor, saldo, garantia } = f01;
  // Any side other than "saldado" is named in capitals: "del contratista" gives "A FAVOR DEL
  // CONTRATISTA". This label carries the direction of the balance, since the amount beside it has
  // lost its sign.
  const favor = aFavor === "saldado" ? "(saldado)" : `A FAVOR ${aFavor.toUpperCase()}`;
  // One amount and four blanks fill the five money columns of F01, so the figure falls under
  // Calculado. Adding or removing a money column means changing the 4.
  const importes = (monto: number) => [celda(f2(monto)), ...Array<string>(4).fill(vacia())];
  // Informative rows have no amounts to show, so they become an italic band with the concept and
  // its base; an empty part is dropped along with its separator. The remaining rows pass
  // unchanged.
  const filas = f01.filas.map(fila =>
    fila.tipo === "info"
      ? new Franja({ rotulo: `<i>${[fila.concepto, fila.base].filter(Boolean).map(rotulo).join(" · ")}</i>` })
      : fila,
  );
  // The break rule keeps this row on the same page as the one above it, so the amount collected is
  // not parted from the concepts.
  const cobrado = new Franja({
    rotulo: rotulo(COBRADO),
    despues: importes(f01.cobrado),
    estilo: "break-before:avoid",
  });
  // The guarantee matters only when the contractor owes. A settled balance, or one in the
  // contractor's favour, adds nothing; otherwise the sentence tells whether garantia.cubre holds
  // and quotes the guarantee.
  const cubierto =
    aFavor === "saldado" || aFavor === "del contratista"
      ? ""
      : garantia.cubre
        ? ` Saldo a favor ${aFavor} cubierto con la garantía de fiel cumplimiento vigente (${f2(garantia.monto)}).`
        : ` Saldo a favor ${aFavor} mayor que la garantía de fiel cumplimiento vigente (${textoGarantiaF01(f01)}).`;
  // The balance is printed without its sign: -1500 appears as 1500, and the label names whom it
  // favours. The notice about abiertos goes before the table and only when there is text for it.
  return [
    f01.avisoAbiertos ? `<div class="nota rev"><b>Aviso:</b> ${esc(f01.avisoAbiertos)}.</div>` : "",
    lista(
      F01,
      [...filas, cobrado, pie(`SALDO DE LA LIQUIDACIÓN ${favor}`, importes(Math.abs(saldo)), "neto")],
      {
        clase: "compacta",
        // Any non-empty tipo is enough for the total style; ordinary concepts have none.
        deFila: ({ tipo }) => (tipo ? "tot" : ""),
      },
    ),
    nota(
      `Incluye la retención de garantía por devolver (${f2(f01.retencionPorDevolver)}): ${notaDevolucionRetencion(proyecto)}${cubierto}`,
    ),
  ].join("");
}

/**
 * The lines use n4 and the final balance f2, the same format the balance has in the summary, so
 * the two can be matched by eye. diferenciaMotor is shown in the label of the last row and is not
 * added up here.
 */
function conciliacion({ conciliacion: lineas, diferenciaMotor, saldo }: LiquidacionF01): string {
  const filas = lineas.map(
    ({ concepto, importe }) => `<tr><td>${rotulo(concepto)}</td>${celda(n4(importe))}</tr>`,
  );
  return `<table class="resumen"><tbody>${filas.join("")}<tr class="tot"><td>Saldo del F-01 (diferencia ${n4(diferenciaMotor)})</td>${celda(f2(saldo))}</tr></tbody></table>`;
}

/**
 * A concept missing from the rows counts as 0, so a group without, say, a reajuste row still fills
 * its column.
 */
const calculadoDe = ({ filas }: LiquidacionF01, clave: ClaveF01): number =>
  filas.find(fila => fila.clave === clave)?.calculado ?? 0;

/**
 * Each getter after the first is also run on the F-01 of the whole work in porSubpresupuesto. A
 * new column must therefore read a field that LiquidacionF01 has too, because the cast there hides
 * a missing one from the type checker.
 */
const SUBPRESUPUESTO = columnas<F01Subpresupuesto>(
  ["Subpresupuesto", rotuloSubp],
  ["Valorización", g => calculadoDe(g, "valorizacion"), f2],
  ["Reajuste neto", g => calculadoDe(g, "reajuste"), f2],
  ["Neto", g => g.netoCalculado, f2],
  ["Cobrado", g => g.cobrado, f2],
  ["Saldo", g => g.saldo, f2],
);

function rotuloSubp({ subp, desc, doc }: F01Subpresupuesto): string {
  // A group without subp is known by its description alone. Otherwise "01", "Estructuras" and
  // document "AD-1" give "01 · Estructuras (AD-1)", and an empty description or document leaves no
  // separator or parenthesis behind.
  return subp ? `${[subp, desc].filter(Boolean).join(" · ")}${doc && ` (${doc})`}` : desc;
}

function porSubpresupuesto(f01: LiquidacionF01, grupos: readonly F01Subpresupuesto[]): string {
  // The closing row is not a sum of the groups: it takes its figures from the F-01 of the work,
  // using the same getters and formats as the columns. slice(1) skips the label column, whose text
  // is given by hand.
  const obra = SUBPRESUPUESTO.slice(1).map(({ dato, forma }) => forma.celda(dato(f01 as F01Subpresupuesto)));
  return (
    lista(SUBPRESUPUESTO, [...grupos, total("Obra (F-01)", ...obra)]) +
    nota(
      "Valorización por sus partidas (lo valorizado en los cierres, con el GG y la utilidad de cada cierre repartidos con las tasas del cálculo); reajuste con la base de su fórmula; los demás conceptos, que son del contrato principal, prorrateados por su valorización (criterio del programa). La suma de los subpresupuestos es el F-01 de la obra al céntimo.",
    )
  );
}

// ——— El trámite y el comparativo ———

function tramite(sesion: Lectura, r: ResultadoMotor, hoy: string): (readonly [string, string])[] {
  // There may be no fila for the procedure yet. The optional accesses then give dashes for its
  // dates, and trim removes the space left by the missing inicio_tipo.
  const t = tramiteLiquidacion(sesion, r, hoy);
  return [
    ["Inicio del cómputo", `${fecha(t.inicio)} ${texto(t.fila?.inicio_tipo)}`.trim()],
    ["Presentar hasta", fecha(t.limPresenta)],
    ["Presentada", fecha(t.fila?.f_presenta)],
    ["Pronunciamiento hasta", fecha(t.limPronuncia)],
    ["Estado", t.estado],
    ["Entregables que faltan", t.faltan.join("; ") || "Ninguno"],
  ];
}

/**
 * Built for each project instead of once, because two of its headings change with the way the
 * client is named.
 */
const comparativoDe = (proyecto: ConRegimen) =>
  columnas<FilaComparativo>(
    ["Concepto", f => f.concepto],
    ["Programa (F-01)", f => f.programa, f2],
    ["Contratista", f => f.contratista, f2],
    ["Supervisor", f => f.supervisor, f2],
    [conCliente("Entidad", proyecto), f => f.entidad, f2],
    ["Dif. supervisor", f => f.difSupervisor, f2],
    [conCliente("Dif. entidad", proyecto), f => f.difEntidad, f2],
    ["Observaciones", f => f.obs],
  );
/**
 * Shared by the full liquidation and the separate comparison document, so both print the same
 * columns.
 */
const tablaComparativo = (filas: readonly FilaComparativo[], proyecto: ConRegimen): string =>
  seccion("Comparativo por concepto", lista(comparativoDe(proyecto), filas), "bloque");

function notaInventario(sesion: Lectura, { fecha: cuando, inventario }: EstadoResolucion): string {
  // The amount is only the partidas figure, at direct cost, without the total of other inventoried
  // items. The caller prints this note only when the inventory serves as the final quantities.
  const { partidas } = inventarioValorizado(sesion);
  return nota(
    `Metrado final: inventario de la constatación física del ${fechaPe(cuando)} (${inventario.length} filas; avance constatado ${f2(partidas)} a costo directo).`,
  );
}

export function pdfComparativoLiquidacion(sesion: Lectura, r: ResultadoMotor, hoy: string): string {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const { f01, filas } = comparativoLiquidacion(sesion, r, hoy);
  // This document shows the presentable balance and derives the favoured side from that same
  // value, so the amount and the words in the note cannot contradict each other.
  const saldo = saldoPresentable(f01);
  const aFavor = favorDe(saldo, proyecto);
  const favor = aFavor === "saldado" ? "saldado" : `a favor ${aFavor}`;
  // With no rows, an instruction on how to register them takes the place of the table. The
  // signatures and the sign rule are printed in either case, but the calculated balance only when
  // the F-01 applies.
  return [
    filas.length > 0
      ? tablaComparativo(filas, proyecto)
      : parrafo(
          "Registre los conceptos en «Comparativo por concepto» (Liquidación del contrato) o precárguelos desde el F-01.",
        ),
    f01.aplica ? nota(`Saldo calculado por el programa: ${f2(saldo)} (${favor}).`) : "",
    firmasRoles([
      { nombre: texto(proyecto.contratista), rol: "Contratista (representante legal)" },
      firmaControl(proyecto, "Supervisor o inspector"),
      { nombre: texto(proyecto.cliente), rol: conCliente("Entidad", proyecto) },
    ]),
    nota(`Montos con signo: a favor del contratista, positivos. ${comoSeCompara(proyecto)}`),
  ].join("");
}

function comoSeCompara(proyecto: Proyecto): string {
  // A contract that is not public leaves here with a short sentence, since the longer text speaks
  // of the entity and its supervisor's separate calculations.
  if (!esPublico(proyecto))
    return `Cálculos comparativos entre las partes (${cita(proyecto, "RLGCP 215.3 y 215.7", "RLCE 209.1 y 209.2")}).`;
  // Both cita calls list their alternatives in the same order, so the term and the articles
  // printed belong to the same regime. Changing one list means changing the other.
  const plazo = cita(proyecto, "30 días", "60 días o 1/10 del plazo vigente");
  const articulos = cita(proyecto, "RLGCP 215.3 y 215.7, mod. D.S. 001-2026-EF", "RLCE 209.1 y 209.2");
  return `Cuando el contrato cuenta con supervisión, dentro del mismo plazo de presentación de la liquidación (${plazo}) el supervisor presenta a la entidad sus propios cálculos sobre el contrato, excluyendo controversias, y la entidad se pronuncia con cálculos detallados (${articulos}).`;
}
