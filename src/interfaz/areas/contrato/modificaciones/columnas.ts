// Las columnas de la tabla de modificaciones: cuáles se editan en el documento y cuáles en sus partidas.
import { COLUMNAS_GRILLA } from "../../../columnas";
import { columnaSimple } from "../../../columnas/base";
import type { ColumnaGrilla, FilaGrilla } from "../../../grilla/tipos";
import { fechaCorta, textoCadena, textoConteo } from "../../../nucleo/formato";
import { conSangria } from "../../../textos/filas";
import { esDocumento, grupoDeFila } from "./documentos";

/**
 * Anything that is not a document heading counts as a partida, including a row with no _tipo yet.
 */
const dePartida = (fila: FilaGrilla): boolean => !esDocumento(fila);
const esMayorMetrado = (fila: FilaGrilla): boolean => dePartida(fila) && fila.tipo === "Mayor metrado";
/**
 * A missing count is 0, which leaves the quantity editable by hand.
 */
const filasPlanilla = ({ _npl }: FilaGrilla): number => Number(_npl ?? 0);

/** Lo que dice la fila del documento no se repite en sus partidas; ella resume las que difieren. */
const delDocumento = (campo: "doc" | "fecha" | "estado"): Partial<ColumnaGrilla> => ({
  // In a uniform document the heading speaks and its partidas stay blank. In a mixed one the
  // heading has no date or status of its own, so it takes the group's: the earliest date and
  // "Varios", while each partida shows its own. A row without a group simply shows its value.
  formato: (valor, fila) => {
    const grupo = grupoDeFila(fila);
    if (dePartida(fila) && grupo?.uniforme) return "";
    const dicho = valor ?? (esDocumento(fila) ? grupo?.[campo] : null);
    return campo === "fecha" ? fechaCorta(dicho) : textoCadena(dicho);
  },
});

/**
 * Adjustments by field over the catalogue. The document, date and status get no editing limit here
 * because they can be written on the heading, from where repartirDocumento takes them to the
 * partidas.
 */
const CAMBIOS: Readonly<Record<string, Partial<ColumnaGrilla>>> = {
  num: { editableEn: dePartida },
  tipo: { editableEn: dePartida },
  par: { editableEn: dePartida },
  cant: {
    // With one or more supporting rows the quantity is their total, so typing it is blocked.
    editableEn: fila => dePartida(fila) && filasPlanilla(fila) === 0,
    origen: "sale de su planilla de sustento",
  },
  doc: { ...delDocumento("doc"), ancho: 130 },
  fecha: delDocumento("fecha"),
  estado: {
    ...delDocumento("estado"),
    aLaVista: true,
    // Only the heading is highlighted, so that a draft is flagged once and not on each partida.
    clase: (estado, fila) => (estado === "Borrador" && esDocumento(fila) ? "est-rev" : undefined),
  },
  motivo: { editableEn: dePartida, crecer: false, ancho: 180 },
  motivo_tipo: {
    editableEn: esMayorMetrado,
    tambienEnNueva: true,
    origen: "es solo de los mayores metrados",
    formato: (valor, fila) => (esMayorMetrado(fila) ? String(valor ?? "") : ""),
  },
};

/**
 * The adjustments are spread last so they win over the catalogue; a field without any keeps its
 * column as it was.
 */
const DE_LA_TABLA = new Map(
  COLUMNAS_GRILLA.modificaciones.map(columna => [columna.campo, { ...columna, ...CAMBIOS[columna.campo] }]),
);
/**
 * Expects a field present in the catalogue; a mistyped name would give undefined and not a compile
 * error.
 */
const columna = (campo: string): ColumnaGrilla => DE_LA_TABLA.get(campo)!;

const PLANILLA = columnaSimple("_npl", "Planilla", "texto", 8, {
  ayuda: "Filas de la planilla de sustento: su total es la cantidad.",
  // Ignores the cell value and reads the row: blank on headings, a dash at 0, a count otherwise.
  formato: (_, fila) => {
    if (esDocumento(fila)) return "";
    const n = filasPlanilla(fila);
    return n > 0 ? textoConteo(n, "fila", "filas") : "—";
  },
});

/** `norma`: la que fija cómo se aprueban las modificaciones. */
export const columnasModificaciones = (norma: string): ColumnaGrilla[] => [
  ...["num", "tipo", "par"].map(columna),
  { ...conSangria(columna("pdesc")), crecer: true },
  ...["cant", "monto"].map(columna),
  columnaSimple("_tot", "Total con IGV", "num", 12, {
    aLaVista: true,
    ayuda: "Lo que pesa el documento: su costo directo con gastos generales, utilidad e IGV.",
  }),
  columnaSimple("_pac", "% acumulado", "pct", 9, {
    dec: 2,
    ayuda: `(ΣPA + ΣMM − ΣPDV) ÷ contrato original con IGV: adicionales (con su GG y utilidad) y mayores metrados (con utilidad) menos deductivos vinculados, aprobados más este documento (${norma}).`,
  }),
  columnaSimple("_aprueba", "Aprueba", "texto", 18),
  ...["doc", "fecha", "estado", "motivo"].map(columna),
  PLANILLA,
  ...["motivo_tipo", "csig", "val"].map(columna),
];
