// Los avances registrados, uno por uno.

import { refAvanceVisible } from "@marevia/shared/texto/ref-avance";
import { COLUMNAS_GRILLA } from "../../../columnas";
import { columnaSimple } from "../../../columnas/base";
import type { ColumnaGrilla, FilaGrilla } from "../../../grilla/tipos";
import { fechaCorta, numeroOGuion, textoConteo, unirPuntos } from "../../../nucleo/formato";
import { PantallaTabla } from "../../../tabla/PantallaTabla";
import type { CabeceraTabla } from "../../../tabla/vista-tabla";
import { ModoAvances, type PropsModo } from "./ModoAvances";

/**
 * Lists the avances one by one on the general table screen, adapting its shared columns to this
 * case. A column with the size of each planilla is added, and the quantity is locked wherever a
 * planilla has rows, because it comes from there. Rows of closed periods are blocked too, except
 * drafts, whose date can still be moved.
 */
const NOTA =
  "Registros de cantidades ejecutadas por partida y fecha. Solo los aprobados se valorizan. Un avance con planilla de metrado ejecutado toma su cantidad de la planilla (se edita en «Planilla del período»). Un avance aprobado que lleve el acumulado de la partida por encima de su cantidad vigente bloquea la valorización del período. Para corregir un exceso de un período cerrado, apruebe con documento una cantidad negativa en el período abierto.";

/**
 * A missing count is read as zero, which leaves the quantity editable.
 */
const filasPlanilla = ({ _npl }: FilaGrilla): number => Number(_npl ?? 0);

const COLUMNA_PLANILLA: ColumnaGrilla = columnaSimple("_npl", "Planilla", "texto", 8, {
  ayuda: "Filas de la planilla de metrado ejecutado: su total es la cantidad del avance.",
  // The cell ignores its raw value and reads the row, so zero rows show as a dash instead of a
  // number.
  formato: (_, fila) => {
    const n = filasPlanilla(fila);
    return n > 0 ? textoConteo(n, "fila", "filas") : "—";
  },
});

/**
 * flatMap lets one column yield two, which places the planilla column right after "doc". The
 * quantity column is copied before being changed, since the shared definition must stay as it is
 * for its other users.
 */
const COLUMNAS: readonly ColumnaGrilla[] = COLUMNAS_GRILLA.avances.flatMap(columna => {
  if (columna.campo === "doc") return [columna, COLUMNA_PLANILLA];
  if (columna.campo === "cant")
    return {
      ...columna,
      // With 0 rows the quantity is typed here; with 3 it is locked and the text below tells where
      // it comes from.
      editableEn: (fila: FilaGrilla) => filasPlanilla(fila) === 0,
      origen: "sale de su planilla, en «Planilla del período»",
    };
  return columna;
});

/** Un borrador que quedó en un mes cerrado no se valorizó: su fecha puede llevarlo a uno abierto. */
const enPeriodoCerrado = ({ per, estado }: FilaGrilla, { periodos }: CabeceraTabla): boolean =>
  estado !== "Borrador" && periodos.some(periodo => periodo.per === per && periodo.estado === "Cerrado");

/**
 * The identity of the avance goes before the dash and its state after it. The period is named only
 * when it is a number.
 */
function contexto(fila: FilaGrilla): string {
  const { ref, fecha, par, pdesc, cant, estado, per, _bloq } = fila;
  const estadoFila = unirPuntos(
    numeroOGuion(cant),
    estado,
    typeof per === "number" ? `Período ${per}` : "",
    _bloq ? "período cerrado" : "",
    filasPlanilla(fila) > 0 ? "cantidad de su planilla" : "",
  );
  return `${unirPuntos(refAvanceVisible(ref), fechaCorta(fecha), par, pdesc)} — ${estadoFila}`;
}

export const RegistrosAvances = (modo: PropsModo) => (
  <PantallaTabla
    titulo="Avances"
    vista="avances"
    tabla="avances"
    columnas={COLUMNAS}
    regla
    eleccion={<ModoAvances {...modo} />}
    bloquearFila={enPeriodoCerrado}
    contexto={contexto}
    nota={NOTA}
  />
);
