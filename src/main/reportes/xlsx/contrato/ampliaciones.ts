// El expediente de las ampliaciones de plazo como libro.
import { r2 } from "@marevia/shared/base/round";
import { cita, rotuloLista } from "@marevia/shared/norma/regimen";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import {
  estadoAmpliaciones,
  estadoSuspensiones,
  plazoCalculado,
} from "../../../servicios/contrato/ampliaciones-plazos";
import { claveDePlazos } from "../../../servicios/contrato/ampliaciones-tramite";
import { gestionConCronograma } from "../../../servicios/contrato/cronograma-contrato";
import { rutaCriticaAmpliacion, rutaCriticaPlazo } from "../../../servicios/contrato/fragnet";
import { calculoMgg } from "../../../servicios/contrato/mgg";
import { deCodigo, porId, proyectoDe } from "../../../servicios/filas";
import { listaActividades, rotuloConAmpliacion } from "../../informes/contrato/ampliacion";
import type { CtxLibro } from "../contexto";
import { type ColumnaHoja, doceCifras, hoja, PRIMERA } from "../hoja";
import { hojasMayores, siCuadra, sinFilas } from "./mayores";

/**
 * Assembles the workbook of time extensions: their processing, chronology, current term,
 * suspensions, general expenses and critical path, followed by the sheets of hojasMayores. The
 * sheet functions share this context and the same date, and each reads its own data and adds its
 * sheet directly to the book. Three of them ask for the state of the extensions separately, so
 * passing them one date keeps their deadlines consistent. Some formulas name cells by fixed
 * letters and rows, which ties them to the order of the column lists and of the rows.
 */
type CtxAmpliaciones = Pick<CtxLibro, "libro" | "lectura" | "sesion" | "ident">;

/** Con las hojas de los mayores gastos y costos, si los hay. */
export function libroAmpliaciones(c: CtxLibro, hoy = hoyGestion()): void {
  hojasAmpliaciones(c, hoy);
  // The full result is requested only for this step; the sheets above work without it.
  hojasMayores(c.libro, c.lectura, c.resultado(), c.ident, hoy, true);
}

function hojasAmpliaciones(c: CtxAmpliaciones, hoy: string): void {
  // The order of this list is the order in which the sheets are added. Suspensions and general
  // expenses add none when they have no rows; the other four write theirs regardless.
  for (const hojaDe of [ampliaciones, cronologia, plazoVigente, suspensiones, mayoresGastos, rutaCritica])
    hojaDe(c, hoy);
}

// ——— Las ampliaciones y su trámite ———

const AMPLIACIONES: readonly ColumnaHoja[] = [
  { clave: "cod", titulo: "N°", ancho: 8 },
  { clave: "causal", titulo: "Causal", ancho: 30 },
  { clave: "vinculado", titulo: "Documento vinculado", ancho: 10 },
  { clave: "f_ini", titulo: "Inicio de la causal", ancho: 11, tipo: "fecha" },
  { clave: "f_fin", titulo: "Fin de la causal", ancho: 11, tipo: "fecha" },
  { clave: "f_notif", titulo: "Notificación del adicional", ancho: 11, tipo: "fecha" },
  { clave: "f_solicitud", titulo: "Solicitud", ancho: 11, tipo: "fecha" },
  { clave: "limSol", titulo: "Límite de la solicitud", ancho: 11, tipo: "fecha" },
  { clave: "dias_sol", titulo: "Días solicitados", ancho: 9, tipo: "int" },
  { clave: "f_opinion", titulo: "Opinión del supervisor", ancho: 11, tipo: "fecha" },
  { clave: "limSup", titulo: "Límite del supervisor", ancho: 11, tipo: "fecha" },
  { clave: "dias_sup", titulo: "Días según el supervisor", ancho: 9, tipo: "int" },
  { clave: "resolucion", titulo: "Resolución", ancho: 14 },
  { clave: "res_fecha", titulo: "Fecha de la resolución", ancho: 11, tipo: "fecha" },
  { clave: "limEnt", titulo: "Límite de la entidad", ancho: 11, tipo: "fecha" },
  { clave: "dias_apr", titulo: "Días aprobados", ancho: 9, tipo: "int" },
  { clave: "ficta", titulo: "Aprobación ficta (días)", ancho: 9, tipo: "int" },
  { clave: "cuenta", titulo: "Días que suman al plazo", ancho: 9, tipo: "int" },
  { clave: "estado", titulo: "Estado", ancho: 12 },
  { clave: "est", titulo: "Control", ancho: 40 },
];

function ampliaciones({ libro, lectura, ident }: CtxAmpliaciones, hoy: string): void {
  const regimen = claveDePlazos(proyectoDe(lectura));
  // Indexed by the regime key, so a new regime needs its own entry here.
  const norma = { "Ley 32069": "RLGCP 200.1", "Ley 30225": "RLCE 198", Privado: "según el contrato" }[
    regimen
  ];
  // Under this regime the notification of the additional works has no column. These columns can be
  // dropped freely because no formula in this sheet refers to a letter.
  const columnas = AMPLIACIONES.filter(({ clave }) => regimen !== "Ley 30225" || clave !== "f_notif");
  const guardadas = porId(lectura.db.listado("ampliaciones"));
  // The calculated state is spread last, so it wins over a saved field of the same name, while the
  // saved row contributes whatever the state does not carry.
  const filas = estadoAmpliaciones(lectura, hoy).map(estado => ({ ...guardadas.get(estado.id), ...estado }));
  const titulo = `Expediente de ampliación de plazo (${norma})`;
  // Only the days that count towards the term are added; requested, recommended and approved days
  // are shown without a total.
  const h = hoja(libro, "Ampliaciones", titulo, ident, columnas, filas, { totales: ["cuenta"] });
  sinFilas(h, filas, "No hay ampliaciones de plazo registradas.");
}

const CRONOLOGIA: readonly ColumnaHoja[] = [
  { clave: "cod", titulo: "N°", ancho: 8 },
  { clave: "etapa", titulo: "Etapa", ancho: 46 },
  { clave: "fecha", titulo: "Fecha", ancho: 11, tipo: "fecha" },
  { clave: "limite", titulo: "Fecha límite", ancho: 11, tipo: "fecha" },
  { clave: "cumple", titulo: "Cumplimiento", ancho: 26 },
];

function cronologia({ libro, lectura, ident }: CtxAmpliaciones, hoy: string): void {
  // One row per stage, with the number of its extension repeated: two extensions with five stages
  // each give ten rows. An extension without stages does not appear.
  const filas = estadoAmpliaciones(lectura, hoy).flatMap(({ cod, etapas }) =>
    etapas.map(etapa => ({ cod, ...etapa })),
  );
  hoja(libro, "Cronología", "Cronología y plazos de cada ampliación", ident, CRONOLOGIA, filas);
}

// ——— El plazo y las suspensiones ———

const PLAZO: readonly ColumnaHoja[] = [
  { clave: "concepto", titulo: "Concepto", ancho: 60 },
  { clave: "dias", titulo: "Días", ancho: 10, tipo: "int" },
  { clave: "fecha", titulo: "Fecha", ancho: 12, tipo: "fecha" },
];

function plazoVigente({ libro, lectura, ident }: CtxAmpliaciones, hoy: string): void {
  const p = plazoCalculado(lectura, hoy);
  // The first four rows must keep this order, because the formula below subtracts the third from
  // the sum of the first two. Rows that give no date get null through the default in the
  // destructuring.
  const filas = [
    ["Plazo original (Proyecto)", p.original],
    ["+ Ampliaciones aprobadas (expresas o fictas)", p.ampliaciones],
    ["− Reducciones de plazo aprobadas (documentos RD)", p.reducciones],
    ["Plazo vigente calculado", p.calculado, p.termino],
    ["Plazo vigente en Proyecto (el que usa el cálculo)", p.proyecto],
    ["Días de suspensión del plazo registrados (con reinicio)", p.suspension],
    ["Días de suspensión aplicados en Proyecto (corren el término)", p.suspAplicada, p.termino],
  ].map(([concepto, dias, fecha = null]) => ({ concepto, dias, fecha }));
  const h = hoja(libro, "Plazo vigente", "Plazo vigente calculado", ident, PLAZO, filas);
  // Replaces the plain value of the fourth row with a formula: 120 original days + 30 extended −
  // 10 reduced = 140. The addresses are literal and assume that the data start on row 6, so they
  // must change along with PRIMERA or the row order. A null term keeps its cell without a formula.
  if (p.calculado !== null) h.getCell(`B${PRIMERA + 3}`).value = { formula: "B6+B7-B8", result: p.calculado };
}

const SUSPENSIONES: readonly ColumnaHoja[] = [
  { clave: "cod", titulo: "N°", ancho: 8 },
  { clave: "causal", titulo: "Causal", ancho: 36 },
  { clave: "f_ini", titulo: "Inicio", ancho: 11, tipo: "fecha" },
  { clave: "f_reinicio", titulo: "Reinicio", ancho: 11, tipo: "fecha" },
  { clave: "dias", titulo: "Días suspendidos", ancho: 12, tipo: "int" },
  { clave: "est", titulo: "Control", ancho: 50 },
];

function suspensiones({ libro, lectura, ident }: CtxAmpliaciones, hoy: string): void {
  const proyecto = proyectoDe(lectura);
  const filas = estadoSuspensiones(lectura, hoy).map(s => ({
    ...s,
    causal: rotuloLista(s.causal, proyecto),
  }));
  // With nothing to show the sheet is not created, unlike the one for extensions, which appears
  // with a message.
  if (filas.length === 0) return;
  const norma = cita(proyecto, "RLGCP 107 y 202", "RLCE 178", "según el contrato");
  const titulo = `Suspensiones del plazo (${norma})`;
  hoja(libro, "Suspensiones", titulo, ident, SUSPENSIONES, filas, { totales: ["dias"] });
}

// ——— Mayores gastos generales ———

const MAYORES: readonly ColumnaHoja[] = [
  { clave: "cod", titulo: "N°", ancho: 9 },
  { clave: "amp", titulo: "Ampliación", ancho: 9 },
  { clave: "metodo", titulo: "Método", ancho: 24 },
  { clave: "dias", titulo: "Días", ancho: 7, tipo: "int" },
  { clave: "ggv", titulo: "GG variables de la oferta", ancho: 13, tipo: "num" },
  { clave: "plazoOrig", titulo: "Plazo original", ancho: 9, tipo: "int" },
  { clave: "factor", titulo: "Ip/Io", ancho: 10, tipo: "num4" },
  { clave: "ggvd", titulo: "GG variable diario", ancho: 12, tipo: "num" },
  { clave: "referencia", titulo: "GG variable diario × días", ancho: 13, tipo: "num" },
  { clave: "acreditado", titulo: "Acreditado (comprobantes)", ancho: 13, tipo: "num" },
  { clave: "monto", titulo: "Mayores GG (sin IGV)", ancho: 13, tipo: "num" },
  { clave: "tasaIgv", titulo: "Tasa del IGV", ancho: 8, tipo: "pct" },
  { clave: "igv", titulo: "IGV", ancho: 12, tipo: "num" },
  { clave: "total", titulo: "Total", ancho: 13, tipo: "num" },
  { clave: "n", titulo: "Comprobantes", ancho: 13, tipo: "int" },
  { clave: "est", titulo: "Control", ancho: 40 },
];

function mayoresGastos({ libro, lectura, ident }: CtxAmpliaciones, hoy: string): void {
  const proyecto = proyectoDe(lectura);
  const comprobantes = lectura.db.listado("mgg_comprobantes");
  // The total is null when there is no amount, but a missing IGV counts as 0, so the amount alone
  // becomes the total. The receipts are read once, outside the loop, and counted by the code of
  // each entry.
  const filas = calculoMgg(lectura, hoy).map(m => ({
    ...m,
    metodo: rotuloLista(m.metodo, proyecto),
    total: m.monto === null ? null : r2(m.monto + (m.igv ?? 0)),
    n: deCodigo(comprobantes, "mgg", m.cod).length,
  }));
  if (filas.length === 0) return;
  hoja(libro, "Mayores GG", "Mayores gastos generales", ident, MAYORES, filas, {
    totales: ["monto", "igv", "total"],
    // The letters follow the order of MAYORES: D days, E variable expenses, F original term, G
    // factor, H daily amount, K amount, L rate and M IGV. Inserting or moving a column there means
    // rewriting these formulas. The amount in K has none and stays as calculoMgg gives it.
    formulaFila: (fila, n) => {
      const m = fila as unknown as (typeof filas)[number];
      // Repeats the sheet's division to compare it with the stored value: 36,000 / 120 × 1.05 =
      // 315 a day. The term is tested for truth rather than for null, so that a term of zero does
      // not become a divisor.
      const diario =
        m.ggv !== null && m.plazoOrig && m.factor !== null
          ? (m.ggv / m.plazoOrig) * doceCifras(m.factor)
          : null;
      // Starts from the stored daily amount, as the sheet does with column H, not from the
      // unrounded one above: 315 × 10 days = 3,150.
      const porDias = m.ggvd !== null && m.dias !== null ? m.ggvd * m.dias : null;
      // Without both figures there is nothing to check the IGV and the total against, so siCuadra
      // receives null for them.
      const conMonto = m.monto !== null && m.igv !== null;
      return {
        ggvd: siCuadra(`ROUND(E${n}/F${n}*G${n},2)`, m.ggvd, diario),
        referencia: siCuadra(`ROUND(H${n}*D${n},2)`, m.referencia, porDias),
        igv: siCuadra(`ROUND(K${n}*L${n},2)`, m.igv, conMonto ? m.monto! * m.tasaIgv : null),
        total: siCuadra(`ROUND(K${n}+M${n},2)`, m.total, conMonto ? m.monto! + m.igv! : null),
      };
    },
  });
}

// ——— La ruta crítica ———

const RUTA: readonly ColumnaHoja[] = [
  { clave: "cod", titulo: "N°", ancho: 8 },
  { clave: "corte", titulo: "Situación", ancho: 30 },
  { clave: "plazo", titulo: "Plazo vigente", ancho: 9, tipo: "int" },
  { clave: "termino", titulo: "Término vigente", ancho: 11, tipo: "fecha" },
  { clave: "fin", titulo: "Fin del cronograma operativo", ancho: 11, tipo: "fecha" },
  { clave: "atrasadas", titulo: "Holgura negativa contra el término (días laborables)", ancho: 40 },
  { clave: "criticas", titulo: "Ruta crítica del cronograma", ancho: 40 },
];

function rutaCritica({ libro, lectura, sesion, ident }: CtxAmpliaciones, hoy: string): void {
  // Obtained once for all the extensions. Without an open session there is no schedule, and each
  // extension is left with a single explanatory row.
  const documento = sesion ? gestionConCronograma(sesion) : null;
  const guardadas = porId(lectura.db.listado("ampliaciones"));
  // An extension that can be compared gives three rows: without it, with it, and with the fragnet
  // of its cause.
  const filas = estadoAmpliaciones(lectura, hoy).flatMap(estado => {
    const { id, cod } = estado;
    if (!documento)
      return [
        { cod, corte: "Sin cronograma", atrasadas: "Registre el cronograma operativo para el análisis" },
      ];
    // The missing number is reported in the slack column, where the other messages of this sheet
    // also go.
    if (!cod) return [{ cod, corte: "Sin comparar", atrasadas: "Registre el N° de la ampliación" }];
    const comparacion = rutaCriticaPlazo(lectura, hoy, estado, documento);
    // The comparison has a single list of critical activities, so the first two rows show the same
    // one; only the term, the dates and the late activities differ.
    const criticas = listaActividades(comparacion.criticas);
    const cortes = [
      ["Sin la ampliación", comparacion.antes],
      [rotuloConAmpliacion(comparacion), comparacion.despues],
    ] as const;
    // The fragnet works on the saved row, not on the calculated state, so the id of the state must
    // exist among the saved extensions.
    return [
      ...cortes.map(([corte, { plazo, termino, finCpm, atrasadas }]) => ({
        ...{ cod, corte, plazo, termino, fin: finCpm, criticas },
        atrasadas: listaActividades(atrasadas),
      })),
      filaFragnet(cod, rutaCriticaAmpliacion(documento, guardadas.get(id)!)),
    ];
  });
  hoja(libro, "Ruta crítica", "Ruta crítica antes y después de cada ampliación", ident, RUTA, filas);
}

/**
 * Turns the three possible outcomes into a row of the same table: an error shows its text, a
 * missing schedule leaves only the label, and a valid result brings its end date and critical
 * path. Term columns stay empty because the fragnet result supplies no values for them here.
 */
function filaFragnet(cod: string, ruta: ReturnType<typeof rutaCriticaAmpliacion>) {
  const corte = "Con el fragnet de la causal";
  if ("error" in ruta) return { cod, corte, atrasadas: ruta.error };
  if ("sinCronograma" in ruta) return { cod, corte };
  const { despues, texto } = ruta;
  return { cod, corte, fin: despues.fin, atrasadas: texto, criticas: listaActividades(despues.criticas) };
}
