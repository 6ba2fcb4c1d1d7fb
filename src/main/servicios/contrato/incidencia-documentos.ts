// Cada documento de modificación con sus filas, su monto y su estado.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { claveRegimen, mayoresConGastos } from "@marevia/shared/norma/regimen";
import { tasasPieMotor, tasasSinSubp } from "../cierre/cierres-subpresupuesto";
import {
  clave,
  deCodigo,
  type Lectura,
  leer,
  leerProyecto,
  numero,
  porId,
  proyectoDe,
  texto,
} from "../filas";
import { tasasContrato } from "../presupuesto/presupuesto-adicional-entrada";
import type { NivelAprobacion, TipoDocumento } from "./incidencia-tramos";

export type FilaModificacion = Readonly<Fila<"modificaciones">>;
export type RegistroDocumento = Readonly<Fila<"modif_docs">>;

/**
 * documentosDe fills the identity and the amounts but leaves parcial, acumulada, acumuladaExacta,
 * tramo, aprobador, nivel and est in a neutral state. They must be set before hallazgosDelNivel
 * reads nivel and aprobador.
 */
export interface DocumentoModificacion extends NivelAprobacion {
  /** Como se escribió en su primera fila. */
  doc: string;
  tipo: TipoDocumento;
  /**
   * Derived from the rows by estadoDe; only Anulado is taken from the register.
   */
  estado: "Aprobado" | "Autorizado" | "Parcial" | "Borrador" | "Anulado";
  /** Fecha ISO; vacía cuando no tiene. */
  fecha: string;
  /**
   * Added from absolute amounts, so a deduction also shows a positive cost here. The sign appears
   * only in aporte.
   */
  cd: number;
  gg: number;
  ut: number;
  igv: number;
  total: number;
  /** Lo que suma a la incidencia; un deductivo vinculado resta. */
  aporte: number;
  parcial: number | null;
  acumulada: number | null;
  /** Sin redondear: con ella se comparan los límites. */
  acumuladaExacta: number | null;
  /** Cada hallazgo empieza por su gravedad. */
  est: string[];
  /** El adicional de un deductivo vinculado. */
  vinculado: string;
  /** Los gastos generales del adicional salen del porcentaje del contrato. */
  ggEstimado: boolean;
}

/**
 * documentosDe groups by this value, so rows with neither doc nor num all fall into one document.
 */
export const docDeFila = ({ doc, num }: Pick<FilaModificacion, "doc" | "num">): string =>
  texto(doc) || texto(num) || "(sin documento)";

/** Ya compromete al contrato: la aprobada y el mayor metrado que autorizó el supervisor. */
export const filaCuenta = ({ estado, tipo }: FilaModificacion): boolean =>
  texto(estado) === "Aprobado" || (texto(estado) === "Autorizado" && texto(tipo) === "Mayor metrado");

/**
 * Same rule as filaCuenta, applied to the whole document: a Parcial one is not in force.
 */
export const estaVigente = ({ estado, tipo }: DocumentoModificacion): boolean =>
  estado === "Aprobado" || (tipo === "Mayor metrado" && estado === "Autorizado");

/**
 * Matching by prefix covers the plain, vinculado and vinculante spellings of a deduction.
 */
export const signo = (tipo: unknown): 1 | -1 => (texto(tipo).startsWith("Deductivo") ? -1 : 1);

/** Un código repetido en el registro: la incidencia lee su última fila; las reglas de edición, la primera. */
export const registroDe = (
  { db }: Lectura,
  doc: string,
  cual: "primera" | "última",
): RegistroDocumento | null =>
  deCodigo(db.listado("modif_docs"), "cod", doc).at(cual === "primera" ? 0 : -1) ?? null;

/**
 * Brings the row spellings to the four document types. A plain Deductivo becomes Reducción, which
 * does not enter the incidence, while either linked spelling subtracts from it.
 */
const TIPO_DE_FILA: Readonly<Record<string, TipoDocumento>> = {
  Adicional: "Adicional",
  "Mayor metrado": "Mayor metrado",
  "Deductivo vinculante": "Deductivo vinculado",
  "Deductivo vinculado": "Deductivo vinculado",
  Deductivo: "Reducción",
  Reducción: "Reducción",
};

/**
 * Keeps each document next to its source rows and its register entry, because the findings need
 * details that the totals lose. registro is null when the document was never registered.
 */
export interface ConFilas {
  documento: DocumentoModificacion;
  filas: readonly FilaModificacion[];
  registro: RegistroDocumento | null;
}

/** Por fecha; los que no la tienen, al final. */
export function documentosDe(sesion: Lectura, r: ResultadoMotor): ConFilas[] {
  const { db } = sesion;
  const tasas = tasasContrato(sesion, r);
  const sumaAlzada = leerProyecto(sesion).txt("sistema") === "Suma alzada";
  const sinGastos = !mayoresConGastos(proyectoDe(sesion));
  // Amounts come from the engine result, matched by row id. A row the engine did not calculate
  // counts as 0.
  const calculadas = porId(r.modificaciones.filas);
  const montoDe = ({ id }: FilaModificacion) => Math.abs(numero(calculadas.get(id)?.monto) ?? 0);
  const privada = claveRegimen(proyectoDe(sesion)) === "Privado";
  const partidaDe = ({ par }: FilaModificacion) => deCodigo(db.listado("contrato"), "cod", par)[0];
  const porSubp = tasasPieMotor(sesion);
  const delSubp = (fila: FilaModificacion) => porSubp?.get(clave(partidaDe(fila)?.subp));
  // Con el pie por subpresupuesto, las del contrato son un promedio: cada partida suma o quita con las suyas.
  const general = porSubp ? tasasSinSubp(sesion, r) : tasas;
  const ggDeFila = (fila: FilaModificacion) => {
    // The rate is looked up from the most specific to the most general: the item's own gg_ad, its
    // sub-budget, then the contract. Because ?? skips only null or undefined, an agreed rate of 0
    // is honoured. With an amount of 10 000, no gg_ad and a sub-budget rate of 0.08, the row adds
    // 800.
    const propia = fila.tipo === "Mayor metrado" ? null : partidaDe(fila)?.gg_ad;
    return montoDe(fila) * (propia ?? delSubp(fila)?.gg ?? general.gg);
  };
  const utDeFila = (fila: FilaModificacion) => {
    const partida = partidaDe(fila);
    const pactada = privada ? partida?.ut_ad : null;
    const deAdicional = fila.tipo === "Adicional" || partida?.origen === "Adicional";
    // Rows of an additional, or of an item born from one, use the agreed profit only in private
    // works. In public works pactada is null, so they go straight to general.ut without passing
    // through the sub-budget.
    const propia = deAdicional && fila.tipo !== "Mayor metrado" ? pactada : delSubp(fila)?.ut;
    return montoDe(fila) * (propia ?? general.ut);
  };
  // Rounds once, after adding, so the cents lost in each row do not pile up.
  const sumar = (filas: readonly FilaModificacion[], valor: (fila: FilaModificacion) => number) =>
    r2(filas.reduce((s, fila) => s + valor(fila), 0));

  // Grouping by clave joins the rows whose document codes differ only in how they were written.
  const documentos = [
    ...agruparPor(db.listado("modificaciones"), fila => clave(docDeFila(fila))).values(),
  ].map((filas): ConFilas => {
    const doc = docDeFila(filas[0]!);
    const registro = registroDe(sesion, doc, "última");
    // The register decides the type; failing that, the first row, and an unknown type is taken as
    // Adicional. The rates above still look at the type of each row.
    const tipo =
      leer<"modif_docs">(registro).txt("tipo") || TIPO_DE_FILA[texto(filas[0]!.tipo)] || "Adicional";
    const cd = sumar(filas, montoDe);
    // A registered gg_monto replaces the percentage, but only for additionals. Zero is a valid
    // amount; only its absence leads to the estimate and sets ggEstimado.
    const ggPropio = tipo === "Adicional" ? (registro?.gg_monto ?? null) : null;
    const gg = tipo === "Mayor metrado" && sinGastos ? 0 : (ggPropio ?? sumar(filas, ggDeFila));
    const ut = sumar(filas, utDeFila);
    // cd, gg and ut are already rounded here, and igv is later taken as total minus this subtotal,
    // so the four parts add up to the total. With 1000 + 100 + 50 and a rate of 0.18, the total is
    // 1357 and igv is 207.
    const subtotal = cd + gg + ut;
    const total = r2(subtotal * (1 + tasas.igv));
    // The type fixes how the total enters the incidence. Writing 0 - total yields 0 instead of -0
    // when the deduction has no amount.
    const aportes: Readonly<Record<TipoDocumento, number>> = {
      Adicional: total,
      "Mayor metrado": sumaAlzada ? 0 : total,
      "Deductivo vinculado": 0 - total,
      Reducción: 0,
    };
    // The resolution date wins; without it the earliest row date is used. Sorting as text is
    // enough because ISO dates sort chronologically.
    const fechas = filas.map(({ fecha }) => texto(fecha)).filter(Boolean);
    return {
      filas,
      registro,
      documento: {
        doc,
        tipo,
        estado: estadoDe(tipo, registro, filas),
        fecha: texto(registro?.res_fecha) || (fechas.sort()[0] ?? ""),
        cd,
        gg,
        ut,
        igv: r2(total - subtotal),
        total,
        aporte: aportes[tipo],
        parcial: null,
        acumulada: null,
        acumuladaExacta: null,
        tramo: "",
        aprobador: "",
        nivel: 0,
        est: [],
        vinculado: texto(registro?.vinculado),
        ggEstimado: tipo === "Adicional" && ggPropio === null,
      },
    };
  });
  // An undated document takes 9999, which sorts after the ISO dates in use. Equal dates are
  // settled by document code, so the order stays stable.
  const dia = ({ documento }: ConFilas) => documento.fecha || "9999";
  return documentos.sort(
    (a, b) => dia(a).localeCompare(dia(b)) || a.documento.doc.localeCompare(b.documento.doc),
  );
}

function estadoDe(
  tipo: TipoDocumento,
  registro: RegistroDocumento | null,
  filas: readonly FilaModificacion[],
): DocumentoModificacion["estado"] {
  // Goes first because annulment overrides whatever the rows say.
  if (texto(registro?.estado) === "Anulado") return "Anulado";
  const estados = filas.map(({ estado }) => texto(estado));
  const iniciado = (estado: string) => estado === "Aprobado" || estado === "Autorizado";
  // every is true for an empty list, so this relies on each group holding at least one row.
  if (estados.every(estado => estado === "Aprobado")) return "Aprobado";
  // A mix of approved and authorised rows stays at Autorizado, the weaker of the two states.
  if (tipo === "Mayor metrado" && estados.every(iniciado)) return "Autorizado";
  // One approved row out of two gives Parcial. An additional whose rows are all Autorizado also
  // ends here, since authorisation alone does not complete that type.
  return estados.some(iniciado) ? "Parcial" : "Borrador";
}
