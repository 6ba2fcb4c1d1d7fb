// La planilla que sustenta un avance o una modificación. Su total es la cantidad del registro.

import { refAvanceVisible } from "@marevia/shared/texto/ref-avance";
import { useLayoutEffect, useRef } from "react";
import type { Vistas } from "../../../../respuestas";
import { type ApiGrilla, type FilaGrilla, ID_FILA_NUEVA } from "../../../grilla/tipos";
import { fechaCorta, itemYCodigo, numeroOGuion, textoConteo, unirPuntos } from "../../../nucleo/formato";
import { invocarConAviso } from "../../../nucleo/peticiones";
import type { FilaPlanilla, RespuestaPlanilla } from "../datos";
import { EditorPlanilla } from "../planilla/EditorPlanilla";
import { esGrupo, textoContextoFila } from "../planilla/filas";
import type { OperacionPlanilla, Planilla } from "../planilla/operaciones";
import { ResumenAcero } from "../planilla/ResumenAcero";
import { useEnCurso } from "../planilla/useEnCurso";
import "../metrados.css";

/**
 * Shows and edits the sheet that backs one progress record or one modification, and compares its
 * total with the quantity of that record. The kind of record, amb, picks the labels and the table,
 * while the grid itself is the shared EditorPlanilla. The component adapts that editor by handing
 * it a Planilla whose enviar translates each edit into a "sustentos:operar" call for this record.
 * Notices, totals and the mismatch text are derived from the sheet on each render, so nothing has
 * to be kept in step by hand.
 */
type ConSustento = Extract<Vistas["avances"], { readonly sustento: unknown }>;
/**
 * The view may come without a sheet; from here on it is taken as present, so the caller has to
 * deal with the empty case before rendering the editor.
 */
type HojaSustento = NonNullable<ConSustento["sustento"]>;

/**
 * Indexed by hoja.amb, so the keys must match the values that field can take. tabla is handed to
 * the grid editor; the rest is text for the header and the footer.
 */
const AMBITOS = {
  avance: {
    tabla: "planilla_avance",
    nombre: "Planilla de metrado ejecutado",
    registro: "Avance",
    cantidad: "(cantidad del avance)",
  },
  modif: {
    tabla: "planilla_modif",
    nombre: "Planilla de sustento",
    registro: "Modificación",
    cantidad: "(cantidad de la modificación)",
  },
} as const;

const AYUDAS = { Grupo: "Subtítulo (eje, piso, elemento) con N° de veces y subtotal" };

/**
 * Translates the editor's operation names into those of "sustentos:operar"; only "mover" changes,
 * to "moverAGrupo". Record makes the map complete: a new OperacionPlanilla without an entry here
 * does not compile.
 */
const OPERACIONES: Readonly<Record<OperacionPlanilla, string>> = {
  guardar: "guardar",
  agregar: "agregar",
  descuento: "descuento",
  mover: "moverAGrupo",
  eliminar: "eliminar",
};

/**
 * With one ordinary row it asks about "la fila seleccionada"; with three rows, one of them a
 * group, it gives the count and warns that the group takes its rows along.
 */
function textoBorrado(elegidas: readonly FilaGrilla[]): string {
  const cuales =
    elegidas.length === 1 ? "la fila seleccionada" : textoConteo(elegidas.length, "fila", "filas");
  return `¿Eliminar ${cuales}${elegidas.some(esGrupo) ? " (un grupo, con sus filas)" : ""}? Ctrl+Z deshace.`;
}

const TEXTOS: Planilla["textos"] = {
  ejemploGrupo: "Eje A, primer piso, zapatas Z-1…",
  sinDescuento: "Seleccione las filas que son descuento.",
  borrado: textoBorrado,
};

/** Por qué la cantidad del registro no es la de su planilla. */
function diferencia({ amb, reg, total, errores }: HojaSustento): string {
  // One cause at most is given, and the sign comes first: a modification with total -2 and one
  // faulty row gets the message about being greater than 0. A null total skips that test, because
  // there is no number to judge, and may still lead to the hint about faulty rows.
  const motivo =
    amb === "modif" && total !== null && total <= 0
      ? " La cantidad de una modificación debe ser mayor que 0 (el tipo da el signo)."
      : errores > 0
        ? " Corrija las filas por revisar."
        : "";
  return `La cantidad del registro (${numeroOGuion(reg.cant)}) no coincide con su planilla (${numeroOGuion(total)}).${motivo}`;
}

/**
 * editable speaks only of the user's permission; a blocked sheet stays read-only even when it is
 * true.
 */
interface PropsSustento {
  hoja: HojaSustento;
  /** Si el usuario puede editar la tabla de la planilla. */
  editable: boolean;
  /** Se abre para llenarla: lo que se teclee enseguida es suyo. */
  porLlenar?: boolean;
}

export function EditorSustento({ hoja: recibida, editable, porLlenar = false }: PropsSustento) {
  // From here on the sheet in use is the one useEnCurso returns, not the prop. Its second result
  // goes to the grid as alEscribir, so the hook and the editor have to be wired together.
  const [hoja, alEscribir] = useEnCurso(recibida);
  const { amb, reg, partida, forma, total, errores, diametros, bloqueado, cambioForma, coincide } = hoja;
  const { tabla, nombre, registro, cantidad } = AMBITOS[amb];
  const { und } = partida;
  const filas: readonly FilaPlanilla[] = hoja.filas;
  // Handed to EditorPlanilla, which gives access to the grid. The layout effect below uses it to
  // go to the new row, after the children are in place and before the browser paints. It does so
  // only for a sheet opened to be filled, and not if the focus is already inside a grid.
  const grilla = useRef<ApiGrilla>(null);
  // Antes de que se vea: quien ya la ve puede teclear.
  useLayoutEffect(() => {
    // Quien vuelve a pasar por ella con las flechas sigue en la otra hoja.
    if (porLlenar && !document.activeElement?.closest(".grilla")) grilla.current?.irAFila(ID_FILA_NUEVA);
  }, [porLlenar]);
  // Built once because the header and the footer show the same total.
  const totalDicho = `${numeroOGuion(total)} ${und}`;
  // enviar takes etiqueta out of the request and puts it back only for "Pegar en la planilla";
  // passing it through in other cases would replace the record's own label. Record and operation
  // are added here because the shared editor does not know which record it is editing.
  const planilla: Planilla = {
    forma,
    filas,
    seccionesAnteriores: false,
    // Solo las ediciones con nombre propio lo dicen; las demás llevan el del registro.
    enviar: (que, { etiqueta, ...pedido }, textoOk) =>
      invocarConAviso(
        "sustentos:operar",
        {
          amb,
          reg: reg.id,
          op: OPERACIONES[que],
          ...pedido,
          ...(etiqueta === "Pegar en la planilla" && { etiqueta }),
        },
        textoOk,
      ) as Promise<RespuestaPlanilla | null>,
    textos: TEXTOS,
  };
  // Both notices are shown the same way, but only bloqueado also closes the grid to editing,
  // through the editable prop further down. The text serves as the React key.
  const avisos = [bloqueado, cambioForma].filter(aviso => aviso !== null);
  // The text is computed only when the sheet is flagged as not matching; null hides the paragraph.
  const noCoincide = coincide ? null : diferencia(hoja);

  return (
    <section className="met-editor met-sustento" aria-label={nombre}>
      <header className="met-cab">
        <div className="met-titulo">
          <h2>{nombre}</h2>
          <span className="met-codigo">
            · {unirPuntos(registro, refAvanceVisible(reg.ref), fechaCorta(reg.fecha), reg.estado)}
          </span>
          <span className="met-total num">{totalDicho}</span>
        </div>
        <div className="met-segunda">
          <p className="met-regla">
            {itemYCodigo(partida.item, partida.cod)} · {partida.desc} ({und || "sin unidad"})
          </p>
          {noCoincide !== null && (
            <p className="est-rev" title={noCoincide}>
              {noCoincide}
            </p>
          )}
        </div>
      </header>
      {avisos.map(aviso => (
        <p key={aviso} className="est-rev">
          {aviso}
        </p>
      ))}
      <EditorPlanilla
        planilla={planilla}
        id={`sust-${amb}`}
        tabla={tabla}
        contextoNueva={`${amb}:${reg.id}`}
        editable={editable && bloqueado === null}
        ayudas={AYUDAS}
        contexto={fila => textoContextoFila(fila, forma, und)}
        grilla={grilla}
        alEscribir={alEscribir}
      />
      {forma === "acero" && <ResumenAcero diametros={diametros} und={und} />}
      <footer className="met-pie">
        <span>
          Total: <b>{totalDicho}</b> {cantidad}
        </span>
        {errores > 0 && <span className="est-rev">{textoConteo(errores, "fila", "filas")} por revisar</span>}
        <span className="met-pista">
          Pegue desde Excel: una fila solo con texto crea un grupo; un valor negativo, un descuento.
        </span>
      </footer>
    </section>
  );
}
