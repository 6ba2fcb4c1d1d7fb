// Los documentos que lleva el expediente de cada valorización y cuáles ya están.

import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro } from "@marevia/shared/base/leer";
import type { Fila } from "@marevia/shared/catalogo";
import { LISTAS } from "@marevia/shared/catalogo/listas";
import { periodoDeFecha } from "@marevia/shared/cierres/politica";
import type { ObraSesion } from "../../db/sesion";
import { clave, deCodigo, type Lectura, leerProyecto, texto } from "../filas";

export type TipoValorizacion = (typeof LISTAS.tipoValorizacion)[number];

/**
 * The list is widened to unknown because includes on a list of literals would not accept a value
 * of unknown type.
 */
export const esTipoValorizacion = (v: unknown): v is TipoValorizacion =>
  (LISTAS.tipoValorizacion as readonly unknown[]).includes(v);

interface DocumentoExpediente {
  /** Con ella se guarda su marca. */
  clave: string;
  /**
   * The text shown. It can vary by type while the key stays the same, as in the summaries.
   */
  doc: string;
  /** Lo hace el programa, o lo adjunta el usuario. */
  origen: "Generado" | "Adjunto";
  /**
   * Optional documents appear in the list but never hold back the file.
   */
  obligatorio: boolean;
  /** Número en el anexo de la directiva. */
  item: string;
}

/**
 * The state of one file: listo is true exactly when faltan is empty.
 */
export interface ChecklistExpediente {
  docs: (DocumentoExpediente & { marcado: boolean })[];
  listo: boolean;
  /** Los obligatorios que no están. */
  faltan: string[];
}

// ——— Qué lleva cada tipo ———

const RESUMEN = "Resumen de la valorización";
/**
 * This name and the next serve both as the key in the list and as the value registradas returns;
 * sharing the constant is what makes them match.
 */
const INFORME = "Informe del supervisor";
const CALIDAD = "Controles de calidad del período";

const generado = (doc: string, item: string, suClave = doc): DocumentoExpediente => ({
  clave: suClave,
  doc,
  origen: "Generado",
  obligatorio: true,
  item,
});
/**
 * The text is also the key of the stored mark. Rewording a document leaves its earlier marks
 * without effect, and it shows as missing again.
 */
const adjunto = (doc: string, item: string, obligatorio = true): DocumentoExpediente => ({
  clave: doc,
  doc,
  origen: "Adjunto",
  obligatorio,
  item,
});

/**
 * The condition in its name is not evaluated by the program, so it is optional for the types that
 * carry it.
 */
const ASIENTOS = adjunto(
  "Copia de asientos del cuaderno (solo si el OECE autorizó el cuaderno físico)",
  "13",
  false,
);
const DE_LO_EJECUTADO = [
  generado(RESUMEN, "2 y 3"),
  generado("Planilla de metrados ejecutados", "4"),
  generado("Cálculo del reajuste", "7"),
];
const FOTOS = generado("Panel fotográfico", "12");
const DEL_MES = [
  adjunto(INFORME, "1"),
  adjunto("Plano o croquis del avance", "5"),
  adjunto(CALIDAD, "11"),
  ASIENTOS,
];
/**
 * The summary's title names the concept, but its key remains RESUMEN for all of them.
 */
const mayores = (que: string, acreditan: DocumentoExpediente): DocumentoExpediente[] => [
  generado(`${RESUMEN} de ${que}`, "2", RESUMEN),
  adjunto(INFORME, "1"),
  ASIENTOS,
  acreditan,
];

/**
 * There is no default case: with strict null checks, a type added to the list and not handled here
 * fails to compile. The result holds no marks; checklistPeriodo adds them.
 */
function documentosExpediente(
  tipo: TipoValorizacion,
  primerPeriodo: boolean,
  { paralizacionTotal = false } = {},
): DocumentoExpediente[] {
  switch (tipo) {
    case "OP":
      return [
        ...DE_LO_EJECUTADO,
        generado("Cálculo de amortizaciones y deducciones", "8"),
        generado("Calendario valorizado y curva S", "9 y 10"),
        FOTOS,
        generado("Cálculo de penalidades", "6"),
        ...DEL_MES,
        ...(primerPeriodo ? [adjunto("Acta de entrega de terreno", "14b")] : []),
        adjunto("Otros documentos de las bases estándar de obras", "14g", false),
      ];
    case "AD":
      return [...DE_LO_EJECUTADO, FOTOS, ...DEL_MES];
    case "MM":
      return [
        ...DE_LO_EJECUTADO,
        FOTOS,
        ...DEL_MES,
        adjunto("Asiento del cuaderno que autoriza el mayor metrado", "14c"),
      ];
    // The supporting documents are always listed, but they become mandatory only when the record
    // of these expenses originates in a total stoppage.
    case "MGG":
      return mayores(
        "mayores gastos generales",
        adjunto(
          "Documentos que acreditan los mayores gastos generales variables (solo si hubo paralización total)",
          "14d",
          paralizacionTotal,
        ),
      );
    case "MCD":
      return mayores(
        "mayores costos directos",
        adjunto("Documentos que acreditan los mayores costos directos", "14e"),
      );
    case "IL":
      return mayores("intereses legales", adjunto("Copia de las tasas de interés legal", "14f"));
  }
}

// ——— Las marcas, en el trámite del período ———

/** La fila del trámite; la clave natural deja una sola por período. */
export const tramiteDelPeriodo = ({ db }: Lectura, per: number): Readonly<Fila<"val_estado">> | null =>
  deCodigo(db.listado("val_estado"), "per", per).at(-1) ?? null;

/**
 * Marks are kept as JSON text in the period's row. Text that does not parse, or is not a record,
 * counts as no marks, so the list can still be shown.
 */
function marcasDe(sesion: Lectura, per: number): Readonly<Record<string, unknown>> {
  try {
    const marcas: unknown = JSON.parse(texto(tramiteDelPeriodo(sesion, per)?.checklist));
    return esRegistro(marcas) ? marcas : {};
  } catch {
    return {};
  }
}

/** Cada documento de mayores gastos o costos lleva sus propias marcas; los del mes las comparten por tipo. */
const claveDeMarca = (tipo: TipoValorizacion, documento: string, doc: string): string =>
  `${tipo}${(tipo === "MGG" || tipo === "MCD") && clave(doc) ? `@${clave(doc)}` : ""}:${documento}`;

/**
 * Joins what the type requires with what is already there. Without a type it answers for "OP", the
 * only one whose list depends on whether this is period 1.
 */
export function checklistPeriodo(
  sesion: Lectura,
  per: number,
  tipo: TipoValorizacion = "OP",
  doc = "",
): ChecklistExpediente {
  const marcas = marcasDe(sesion, per);
  // Only the monthly types take these as present. The other types also ask for the supervisor's
  // report, but there it needs a mark of its own.
  const solas = tipo === "OP" || tipo === "AD" || tipo === "MM" ? registradas(sesion, per) : [];
  const paralizacionTotal = deCodigo(sesion.db.listado("mgg"), "cod", doc).some(
    ({ origen }) => texto(origen) === "Paralización total",
  );
  // Three ways to be present: generated by the program, already registered in the work, or marked
  // by the user. The mark must be exactly true, so one stored as false counts as absent. For "OP"
  // the report is looked up as "OP:Informe del supervisor".
  const docs = documentosExpediente(tipo, per === 1, { paralizacionTotal }).map(documento => ({
    ...documento,
    marcado:
      documento.origen === "Generado" ||
      solas.includes(documento.clave) ||
      marcas[claveDeMarca(tipo, documento.clave, doc)] === true,
  }));
  const faltan = docs.filter(({ obligatorio, marcado }) => obligatorio && !marcado).map(d => d.doc);
  return { docs, listo: faltan.length === 0, faltan };
}

/** Los adjuntos que ya están en la obra: no hace falta marcarlos. */
function registradas(sesion: Lectura, per: number): string[] {
  const { db } = sesion;
  const { proyecto } = leerProyecto(sesion);
  // A report row without a date is not enough; one dated report for the period is.
  const conInforme = deCodigo(db.listado("sup_informe"), "per", per).some(({ f_informe }) =>
    texto(f_informe),
  );
  // Tests carry no period, so it is derived from their date and the start of the work.
  const conEnsayos = db
    .listado("ensayos")
    .some(({ fecha }) => periodoDeFecha(proyecto.inicio, fecha) === per);
  return [...(conInforme ? [INFORME] : []), ...(conEnsayos ? [CALIDAD] : [])];
}

/**
 * Sets or clears one mark. An unknown type is rejected before anything is read or written, since
 * the type becomes part of the stored key.
 */
export function marcarDocumento(
  sesion: ObraSesion,
  per: number,
  tipo: string,
  documento: string,
  marcado: boolean,
  doc = "",
): void {
  if (!esTipoValorizacion(tipo)) throw new ErrorUsuario(`Tipo de valorización desconocido: ${tipo}.`);
  // The whole text is rewritten on saving, so earlier marks are copied first; otherwise marking
  // one document would erase those of the other types in the period.
  const marcas = { ...marcasDe(sesion, per), [claveDeMarca(tipo, documento, doc)]: marcado };
  const checklist = JSON.stringify(marcas);
  const tramite = tramiteDelPeriodo(sesion, per);
  // An existing row sends just its id and the marks, leaving its state and version out of the
  // change. With no row yet, one is created as a draft, version 1.
  const fila = tramite ? { id: tramite.id, checklist } : { per, estado: "Borrador", version: 1, checklist };
  sesion.guardarFilas("val_estado", [fila], "Valorización: documentos del expediente");
}
