// Las hojas de trabajo para registrar la obra en INFOBRAS y en los Formatos 12-B y 08-A.

import { r2 } from "@marevia/shared/base/round";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { notaAcumulado } from "../../../servicios/contrato/programa-versiones";
import { suspensionDelTermino } from "../../../servicios/contrato/suspension-nota";
import {
  avanceMensual,
  avisoRegistro,
  type EventoRegistro,
  eventosRegistro,
  type FilaAvanceMensual,
} from "../../../servicios/ejecucion/infobras";
import { deCodigo, type Lectura, numero, texto } from "../../../servicios/filas";
import type { CtxDelMes } from "../../contexto";
import { columnas, JUNTO, lista, pares, total, vacia } from "../../lista";
import { esc } from "../../pagina";
import { nota, num, seccion } from "../../piezas";
import { curvaS } from "../gestion/curva-s";

/**
 * Texto with nothing in it becomes a dash, so a sheet shows that the datum is absent instead of
 * leaving a blank cell or a bare " / " between two values.
 */
const o = (valor: unknown): string => texto(valor) || "—";
/**
 * conImpuesto runs before esc, so whatever it puts in the text is escaped too. Callers must pass
 * plain text: any tag in contenido would be printed literally.
 */
const parrafo = (contenido: string): string => `<p>${esc(conImpuesto(contenido))}</p>`;
const importe = (valor: unknown): string => f2(valor);
const proporcion = (valor: unknown): string => porcentaje(numero(valor));

// ——— Lo que encabeza las tres hojas ———

function encabezado({ sesion, proyecto: p }: CtxDelMes): string {
  const aviso = avisoRegistro(p);
  // Empty levels are dropped before joining, so a work without a province reads "dpto / dist" with
  // no doubled slash. The dash appears when none of the three is filled in.
  const lugar = [p.dpto, p.prov, p.dist].map(texto).filter(Boolean).join(" / ") || "—";
  // Compared with null further down, not by truthiness, because 0 is a valid coordinate. If either
  // one is missing the pair is shown as a dash, since half a position locates nothing.
  const [latitud, longitud] = [numero(p.latitud), numero(p.longitud)];
  const coordenadas = latitud === null || longitud === null ? "—" : `${latitud}, ${longitud}`;
  const componentes = sesion.db.listado("inv_componentes");
  // A component without a monto counts as 0 in the total but keeps its row in the list. Rounding
  // happens once, on the finished sum, so per-row rounding errors do not build up.
  const suma = r2(componentes.reduce((s, { monto }) => s + (monto ?? 0), 0));
  // Optional pieces evaluate to a falsy value when they do not apply (no aviso, no components).
  // The filter below removes them; without it, join would print the word "false" in the sheet.
  return [
    aviso && nota(aviso, true),
    pares([
      ["Obra", texto(p.nombre)],
      ["CUI / código INFOBRAS", `${o(p.cui)} / ${o(p.infobras)}`],
      ["Entidad", o(p.cliente)],
      ["Contratista", o(p.contratista)],
      ["Contrato", o(p.contrato_num)],
      ["Residente / supervisor", `${o(p.resp)} / ${o(p.sup)}`],
      ["Ubicación (coordenadas)", `${lugar} (${coordenadas})`],
      ["Modalidad", o(p.modalidad)],
      ["Fuente de financiamiento", o(p.fuente_fin)],
    ]),
    componentes.length > 0 &&
      seccion(
        "Componentes de la inversión",
        lista(
          columnas<(typeof componentes)[number]>(
            ["Componente", c => c.comp],
            ["Monto", c => c.monto, importe],
            ["Documento", c => c.doc],
          ),
          [...componentes, total("Total", num(suma), vacia())],
        ),
      ),
  ]
    .filter(Boolean)
    .join("");
}

/**
 * Shared by the INFOBRAS and 12-B sheets. It keeps the rows whose per matches the period and
 * states in words that there are none, so an empty section is not mistaken for a failed one.
 */
function problematica({ db }: Lectura, per: number): string {
  const filas = deCodigo(db.listado("problematica"), "per", per);
  return seccion(
    "Problemática",
    filas.length === 0
      ? parrafo("Sin problemática registrada.")
      : lista(
          columnas<(typeof filas)[number]>(
            ["Categoría", p => p.categoria],
            ["Detalle", p => p.detalle],
            ["Acción", p => p.accion],
          ),
          filas,
        ),
  );
}

/**
 * Period the monthly sheets are about. A corte that does not read as a number falls back to 1;
 * because of ??, a corte of 0 would stay 0 and not become 1.
 */
const periodoDe = ({ resultado }: CtxDelMes): number => numero(resultado().config.corte) ?? 1;

// ——— Las hojas ———

const DEL_EVENTO = [
  ["Tipo", (e: EventoRegistro) => e.tipo],
  ["Documento", (e: EventoRegistro) => e.cod],
  ["Detalle", (e: EventoRegistro) => e.detalle],
  ["Resolución", (e: EventoRegistro) => e.resolucion],
] as const;

export function pdfInfobras(c: CtxDelMes): string {
  const cabeza = encabezado(c);
  const per = periodoDe(c);
  // The row is looked up by its per, not by position. When no row has that period, mensual is
  // undefined: the heading loses the month name and the progress section is left empty.
  const mensual = avanceMensual(c.sesion, c.resultado(), c.motor.sesion).find(fila => fila.per === per);
  // Events are tied to the monthly row: without mensual the filter rejects each of them, and the
  // section falls to its "Sin modificaciones" sentence.
  const delMes = eventosRegistro(c.sesion).filter(evento => mensual && evento.per === per);
  return [
    cabeza,
    seccion(
      `Avance del período ${per}${mensual ? ` (${mensual.mes})` : ""}`,
      mensual ? avanceDelMes(mensual) + nota(notaAcumulado(c.sesion)) : "",
    ),
    seccion(
      "Eventos del mes",
      delMes.length === 0
        ? parrafo("Sin modificaciones ni ampliaciones aprobadas en el mes.")
        : lista(
            columnas<EventoRegistro>(
              ...DEL_EVENTO,
              ["Aprobación", e => fechaPe(e.fecha)],
              ["Registro hasta", e => fechaPe(e.limite)],
              ["Registrado", e => fechaPe(e.fInfobras) || "—"],
            ),
            delMes,
          ),
    ),
    problematica(c.sesion, per),
    nota(
      "Hoja de trabajo para el registro en INFOBRAS (Directiva 005-2023-CG/GMPL). Lo registra la entidad; el formato de carga no se verificó.",
    ),
  ].join("");
}

function avanceDelMes(m: FilaAvanceMensual): string {
  // Each row is a [label, amount, percentage] tuple, and the columns below read it by position.
  // Changing the order here means changing the three destructurings as well.
  const filas = [
    ["Avance físico programado (vigente)", m.progVig, m.progVigPct],
    ["Avance físico real (valorizado, costo directo)", m.real, m.realPct],
    ["Avance financiero (cobros confirmados)", m.financiero, m.financieroPct],
  ] as const;
  // The clause brings its own leading semicolon, so the sentence still ends properly when the
  // month has no registration date.
  const registrado = m.fInfobras ? `; registrado el ${fechaPe(m.fInfobras)}` : "";
  return `${lista(
    columnas<(typeof filas)[number]>(
      ["Avance", ([rotulo]) => rotulo],
      ["Monto", ([, monto]) => monto, importe],
      ["%", ([, , pct]) => pct, proporcion],
    ),
    filas,
  )}${parrafo(`Registro del avance mensual hasta el ${fechaPe(m.limInfobras)} (último día hábil del mes siguiente)${registrado}.`)}`;
}

/** De los meses que vienen solo se conoce lo programado. */
const mesAMes = (corte: number) => {
  // Builds the reader and writer of a column that stops at the cut-off. The format is applied
  // inside the reader, and String then passes the text through untouched, because a dash is not an
  // amount to format. With corte 3, P3 shows its figure and P4 shows "—", even if P4 has a value.
  const ejecutado = (dato: (m: FilaAvanceMensual) => number | null, escribir: (valor: unknown) => string) =>
    [(m: FilaAvanceMensual) => (m.per <= corte ? escribir(dato(m)) : "—"), String] as const;
  // The executed columns spread the pair from ejecutado, while the programmed ones are read
  // directly and so run on to the last month. The two date columns use limF12b and f12b, which are
  // separate from the limInfobras and fInfobras dates used in the INFOBRAS sheet.
  return columnas<FilaAvanceMensual>(
    ["Mes", m => `P${m.per} ${m.mes}`, JUNTO],
    ["Programado (expediente)", m => m.progExp, importe],
    ["%", m => m.progExpPct, proporcion],
    ["Actualizado (vigente)", m => m.progVig, importe],
    ["%", m => m.progVigPct, proporcion],
    ["Real (valorizado)", ...ejecutado(m => m.real, importe)],
    ["%", ...ejecutado(m => m.realPct, proporcion)],
    ["Financiero", ...ejecutado(m => m.financiero, importe)],
    ["%", ...ejecutado(m => m.financieroPct, proporcion)],
    ["Registro hasta", m => fechaPe(m.limF12b), String],
    ["Registrado", m => fechaPe(m.f12b) || "—", String],
  );
};

export function pdf12b(c: CtxDelMes): string {
  const cabeza = encabezado(c);
  // The result is taken once and handed to both the monthly table and the curve, so the two are
  // drawn from the same figures.
  const r = c.resultado();
  const per = periodoDe(c);
  const filas = avanceMensual(c.sesion, r, c.motor.sesion);
  const tabla = lista(mesAMes(per), filas, {
    clase: "compacta",
    // Only the cut-off month gets the "tot" class, which marks where executed figures end and the
    // programme-only months begin.
    deFila: m => (m.per === per ? "tot" : ""),
  });
  // One month with a null progExp is enough to add the note about the expediente version, as the
  // reader would otherwise see gaps in that column with no reason given.
  return [
    cabeza,
    seccion(
      "Avance físico mensual (costo directo acumulado)",
      tabla +
        (filas.some(({ progExp }) => progExp === null)
          ? nota(
              "Sin una versión «Expediente técnico» del programa (Programa → Versiones), el programado del expediente no se muestra.",
            )
          : "") +
        nota(notaAcumulado(c.sesion)),
    ),
    curvaS(c.sesion, r, c.np),
    problematica(c.sesion, per),
    nota(
      "Formato 12-B (Directiva 001-2019-EF/63.01): se registra en los 10 primeros días hábiles del mes siguiente, con el resumen de la valorización en PDF (hasta 5 MB) y fotos. Hoja de trabajo para la unidad ejecutora.",
    ),
  ].join("");
}

export function pdf08a(c: CtxDelMes): string {
  const { config, presupuesto } = c.resultado();
  // An empty note adds nothing to the sentence below; otherwise it follows the end date in
  // parentheses.
  const suspension = suspensionDelTermino(c.sesion).nota;
  // Unlike the INFOBRAS sheet, the event list here is not filtered by period: it covers the whole
  // work, and an event without f08a reads "Pendiente". The observation is filled only when
  // avanceAntes holds a date, that is, when progress was approved before the registration.
  return [
    encabezado(c),
    parrafo(
      `Costo de obra vigente con IGV: ${f2(presupuesto.vigente.tot)} · plazo vigente ${c.proyecto.plazo ?? "—"} días · término ${fechaPe(config.fin) || "—"}${suspension && ` (${suspension})`}.`,
    ),
    lista(
      columnas<EventoRegistro>(
        ...DEL_EVENTO,
        ["Aprobación", e => fechaPe(e.fecha) || "—"],
        ["Registro en el 08-A", e => fechaPe(e.f08a) || "Pendiente"],
        [
          "Observación",
          e => (e.avanceAntes ? `Avance aprobado el ${fechaPe(e.avanceAntes)}, antes del registro` : ""),
        ],
      ),
      eventosRegistro(c.sesion),
    ),
    nota(
      "Formato 08-A, sección C (Directiva 001-2019-EF/63.01, 33.2): la modificación se registra antes de ejecutarse. Hoja de trabajo para la unidad ejecutora.",
    ),
  ].join("");
}
