// Los botones y la grilla de una planilla. La misma sirve a las de metrados y a las de sustento.

import type { NombreTabla } from "@marevia/shared/catalogo";
import { type ReactNode, type RefObject, useEffect, useMemo, useRef, useState } from "react";
import { Grilla } from "../../../grilla/Grilla";
import type { ApiGrilla, FilaGrilla } from "../../../grilla/tipos";
import { Acciones } from "../../../kit/Acciones";
import { Boton } from "../../../kit/Boton";
import { SeparadorCabecera } from "../../../kit/CabeceraPantalla";
import {
  columnasPlanilla,
  diametrosConColumna,
  diametrosUsados,
  filaConColumnas,
  llevaFactor,
  llevaGanchos,
  llevaOtro,
} from "./columnas";
import { claseFila } from "./filas";
import {
  agregarFila,
  agregarGrupo,
  eliminarFilas,
  guardarEnPlanilla,
  marcarDescuento,
  moverAGrupo,
  type Planilla,
  valoresNuevaFila,
} from "./operaciones";

interface PropsEditorPlanilla {
  planilla: Planilla;
  /** Con qué empieza el id de su grilla: cada forma recuerda sus anchos. */
  id: string;
  /**
   * Handed to the grid as the table its rows belong to.
   */
  tabla: NombreTabla;
  /** De quién es la planilla: al cambiar, se abandona la fila a medio escribir. */
  contextoNueva: string;
  /**
   * Fields added to each new row, such as the partida it belongs to; they win over the defaults
   * computed from the planilla.
   */
  valoresNueva?: Record<string, unknown>;
  editable: boolean;
  /** Por qué no admite filas nuevas, si no las admite. */
  sinNuevas?: string;
  sectores?: readonly string[];
  /** Se pueden quitar las columnas de los diámetros que no se usan. */
  eligeDiametros?: boolean;
  /** Lo que dice el globo de cada botón, por su rótulo. */
  ayudas: Readonly<Partial<Record<string, string>>>;
  contexto: (fila: FilaGrilla) => string;
  /**
   * Created by the parent and filled by the grid, so both can ask for the selected rows.
   */
  grilla: RefObject<ApiGrilla | null>;
  alElegir?: (fila: FilaGrilla) => void;
  /**
   * Receives the ids of the rows being written, so that the parent can react before they are
   * saved.
   */
  alEscribir: (ids: readonly string[]) => void;
  /** Los botones propios de cada planilla. */
  children?: ReactNode;
}

/** Lleva la grilla a una fila en cuanto la vista la trae. */
function useIrAlLlegar(filas: readonly FilaGrilla[], grilla: RefObject<ApiGrilla | null>) {
  // A ref and not state: waiting for a row changes nothing on screen, so it should not cause a
  // render.
  const esperada = useRef<string | null>(null);
  const buscar = () => {
    const id = esperada.current;
    if (id === null || !filas.some(fila => fila.id === id)) return;
    // Cleared before moving, so that later changes of the rows don't drag the user back to this
    // one.
    esperada.current = null;
    grilla.current?.irAFila(id);
  };
  // The function returned below is called after an await, from a click that belongs to an older
  // render. Through this ref it reaches the search of the latest render; calling buscar directly
  // could look in the rows from before the new one was added.
  const vigente = useRef(buscar);
  vigente.current = buscar;
  // biome-ignore lint/correctness/useExhaustiveDependencies: se busca cuando llegan otras filas.
  useEffect(() => vigente.current(), [filas]);
  // The id and the row can arrive in either order. If the row is already there, this call finds
  // it; if not, the effect does when filas changes. A null id cancels the wait.
  return (id: string | null) => {
    esperada.current = id;
    vigente.current();
  };
}

export function EditorPlanilla(props: PropsEditorPlanilla) {
  const { id, tabla, contextoNueva, editable, sinNuevas, ayudas, grilla } = props;
  // seEscribe is a function so that operations ask the grid at the moment they act. A value taken
  // here would be that of the render.
  const planilla: Planilla = { ...props.planilla, seEscribe: () => grilla.current?.escribe ?? false };
  const { forma, filas } = planilla;
  const { sectores, eligeDiametros = false } = props;
  const acero = forma === "acero";
  // These switches add columns but are not saved; they live as long as the component does.
  const [verFactor, mostrarFactor] = useState(false);
  const [verGanchos, mostrarGanchos] = useState(false);
  const [soloUsados, mostrarSoloUsados] = useState(false);
  const irAlLlegar = useIrAlLlegar(filas, grilla);

  // Columns whose data is in use are shown whatever the switch says, and the same flag disables
  // the button, so values that count in the result can't be hidden.
  const conFactor = llevaFactor(filas);
  const conGanchos = llevaGanchos(filas);
  const factor = verFactor || conFactor;
  const ganchos = verGanchos || conGanchos;
  // Joined into text so that useMemo compares the content. An array created on each render would
  // be a new dependency every time and would rebuild the columns.
  const diametros = acero ? diametrosConColumna(filas, soloUsados).join() : "";
  const otro = llevaOtro(filas);
  // An empty text is handled apart when splitting it again, because splitting it by commas gives
  // one empty element, not an empty list.
  const columnas = useMemo(
    () =>
      columnasPlanilla(forma, {
        factor,
        ganchos,
        sectores,
        otro,
        diametros: diametros === "" ? [] : diametros.split(","),
      }),
    [forma, factor, ganchos, sectores, otro, diametros],
  );
  // Memoised by filas, so the grid receives the same array while the rows don't change.
  const conColumnas = useMemo(() => filas.map(filaConColumnas), [filas]);
  // The order of the spread matters: the caller's values replace those computed from the planilla.
  const nueva = { ...valoresNuevaFila(planilla), ...props.valoresNueva };

  const elegidas = () => grilla.current?.filasSeleccionadas() ?? [];
  // "puesto" is what is seen and "fijo" says the data demands it. The label is also the key of the
  // tooltip, so both must change together.
  const interruptor = (rotulo: string, puesto: boolean, fijo: boolean, cambiar: (ver: boolean) => void) => (
    <Boton chico presionado={puesto} disabled={fijo} title={ayudas[rotulo]} onClick={() => cambiar(!puesto)}>
      {rotulo}
    </Boton>
  );

  // Without the edit permission the toolbar disappears but the grid stays. sinNuevas disables the
  // buttons for rows and groups, removes the blank row and is the text of the empty grid. Deleting
  // from the button or from the grid ends in the same eliminarFilas.
  return (
    <>
      {editable && (
        <div className="met-barra" role="toolbar" aria-label="Planilla">
          <Acciones>
            <Boton
              chico
              variante="primario"
              icono="nuevo"
              disabled={Boolean(sinNuevas)}
              title={sinNuevas ?? ayudas.Fila}
              onClick={async () => irAlLlegar(await agregarFila(planilla, elegidas()[0]))}
            >
              {acero ? "Barra" : "Fila"}
            </Boton>
            <Boton
              chico
              disabled={Boolean(sinNuevas)}
              title={sinNuevas ?? ayudas.Grupo}
              onClick={async () => irAlLlegar(await agregarGrupo(planilla))}
            >
              Grupo
            </Boton>
            {!acero && (
              <Boton chico title={ayudas.Descuento} onClick={() => marcarDescuento(planilla, elegidas())}>
                Descuento
              </Boton>
            )}
            <Boton chico title={ayudas["Mover a grupo"]} onClick={() => moverAGrupo(planilla, elegidas())}>
              Mover a grupo
            </Boton>
            {props.children}
            <SeparadorCabecera />
            {acero
              ? interruptor("Ganchos y empalmes", ganchos, conGanchos, mostrarGanchos)
              : interruptor("Factor", factor, conFactor, mostrarFactor)}
            {acero &&
              eligeDiametros &&
              diametrosUsados(filas).length > 0 &&
              interruptor("Solo Ø usados", soloUsados, false, mostrarSoloUsados)}
            <SeparadorCabecera />
            <Boton
              chico
              variante="fantasma"
              icono="borrar"
              title={ayudas["Eliminar filas"]}
              onClick={() => eliminarFilas(planilla, elegidas())}
            >
              Eliminar filas
            </Boton>
          </Acciones>
        </div>
      )}
      <div className="met-hoja">
        <Grilla
          id={`${id}-${forma}`}
          tabla={tabla}
          columnas={columnas}
          filas={conColumnas}
          vacio={sinNuevas}
          editable={editable}
          filaNueva={!sinNuevas}
          valoresNuevaFila={nueva}
          contextoNueva={contextoNueva}
          apiRef={grilla}
          claseFila={claseFila}
          contexto={props.contexto}
          onSeleccionar={props.alElegir}
          onEnCurso={props.alEscribir}
          onGuardar={(cambios, etiqueta) => guardarEnPlanilla(planilla, cambios, etiqueta)}
          onEliminarFilas={elegidas => void eliminarFilas(planilla, elegidas)}
        />
      </div>
    </>
  );
}
