// Qué presupuesto se desagrega y cómo toma el expediente sus gastos generales.

import { useEffect } from "react";
import { Acciones } from "../../../kit/Acciones";
import { Boton } from "../../../kit/Boton";
import { operarConConfirmacion, pedirConfirmacion } from "../../../kit/dialogos";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { codigoYDescripcion, pctOGuion } from "../../../nucleo/formato";
import { usePermisoEdicion, useTextoRegimen } from "../../../nucleo/permisos";
import { type DatosGastos, type GastosPresupuesto, type ModoGastos, presupuestoElegido } from "./datos";
import { preguntaModo } from "./modo";
import "../presupuesto.css";

const TITULO = "Gastos generales";

/**
 * Only the change of mode carries data; the other two operations are fully described by their
 * name.
 */
type Operacion = { op: "plantilla" | "desdePorcentaje" } | { op: "modo"; modo: ModoGastos };

/**
 * The operations of this block all go through here, so they share the same channel and dialog
 * title.
 */
const operar = (operacion: Operacion) => operarConConfirmacion("gastos:operar", operacion, TITULO);

/**
 * Pressing the mode already in force does nothing, because preguntaModo returns null. Otherwise
 * the change is sent only if the user accepts a question that explains its effect on the amounts.
 */
async function cambiarModoGg(datos: DatosGastos, modo: ModoGastos) {
  const pregunta = preguntaModo(datos, modo);
  if (pregunta && (await pedirConfirmacion(TITULO, pregunta.texto, pregunta.aceptar))) {
    await operar({ op: "modo", modo });
  }
}

interface PropsSuperior {
  datos: DatosGastos;
  /** Código del presupuesto que se muestra; vacío, el expediente. */
  elegido: string;
  /**
   * Receives the code of the chosen budget, or an empty text to go back to the expediente.
   */
  alElegir: (cod: string) => void;
}

/**
 * The selection belongs to the parent: this component reads elegido and asks for changes through
 * alElegir. With a budget chosen it shows a note about its lines; otherwise it shows the controls
 * for the mode of the expediente.
 */
export function BloqueSuperiorGastos({ datos, elegido, alElegir }: PropsSuperior) {
  const { porPresupuesto } = datos;
  // Undefined both for the expediente and for a code that has disappeared; perdido tells the two
  // apart.
  const presupuesto = presupuestoElegido(datos, elegido);
  // Si lo borraron en otra ventana, una línea nueva quedaría en un presupuesto que no existe.
  const perdido = elegido !== "" && !presupuesto;
  // Done in an effect because it changes the parent's state, which must not happen during render.
  // Once elegido is empty, perdido turns false and the call is not repeated. Until then the block
  // already renders as the expediente.
  useEffect(() => {
    if (perdido) alElegir("");
  }, [perdido, alElegir]);

  // The selector is hidden when there are no separate budgets, since the expediente would be its
  // only option. The note about the preview appears only for the expediente in percentage mode,
  // where the itemised lines do not yet affect the budget.
  return (
    <>
      <div className="banda">
        {porPresupuesto.length > 0 && (
          <SelectorCabecera
            id="gg-presupuesto"
            rotulo="Presupuesto"
            ayuda="Elija un subpresupuesto o el presupuesto de un adicional para ver y registrar sus gastos generales propios."
            valor={elegido}
            opciones={[
              ["", "Expediente (presupuesto de la obra)"],
              ...porPresupuesto.map(
                p =>
                  [
                    p.cod,
                    `${codigoYDescripcion(p)}${p.propio ? " (presupuesto del adicional)" : ""}`,
                  ] as const,
              ),
            ]}
            alCambiar={alElegir}
          />
        )}
        {presupuesto ? <NotaPresupuesto presupuesto={presupuesto} /> : <ModoDelExpediente datos={datos} />}
      </div>
      {!presupuesto && datos.modo === "Porcentaje" && (
        <p className="bloque-nota">
          Hoy el presupuesto usa un % único ({pctOGuion(datos.pctProyecto)} en Proyecto). El desagregado se
          calcula como vista previa y no cambia el presupuesto hasta elegir «Desagregado».
        </p>
      )}
    </>
  );
}

/**
 * Explains what the lines of the chosen budget are used for: an adicional registers its own
 * expenses with them, while a subpresupuesto uses them to work out its percentage.
 */
function NotaPresupuesto({ presupuesto }: { presupuesto: GastosPresupuesto }) {
  const segunRegimen = useTextoRegimen();
  const { cod, doc, propio, aprobado } = presupuesto;
  // Used only in the text of an adicional; for a subpresupuesto it is computed but not shown.
  const cierre = aprobado
    ? "El adicional ya está aprobado: sus líneas no se editan."
    : "Con ellas se aprueba el adicional en Subpresupuestos.";
  return (
    <p className="banda-nota">
      {propio
        ? `Gastos generales fijos y variables propios del adicional ${doc} (${segunRegimen("RLGCP 196.1", "RLCE 205.9")}): cada línea que registre aquí queda en el presupuesto ${cod}. ${cierre}`
        : `Líneas propias del subpresupuesto ${cod}: con ellas «Tasas desde el desagregado» (Subpresupuestos) calcula su % de gastos generales.`}
    </p>
  );
}

/**
 * Controls that act on the expediente as a whole. They are drawn only when no budget is chosen,
 * and without edit permission they are all disabled.
 */
function ModoDelExpediente({ datos }: { datos: DatosGastos }) {
  const { modo, pctProyecto } = datos;
  const editable = usePermisoEdicion("gg_desagregado");
  // Gives both mode buttons the same behaviour. The pressed look comes from the loaded data and
  // not from local state, so a cancelled or failed change leaves the buttons as they were.
  const enModo = (este: ModoGastos) => ({
    disabled: !editable,
    presionado: modo === este,
    onClick: () => cambiarModoGg(datos, este),
  });
  // Creating a line from the percentage also needs a pctProyecto, since the amount of the line
  // comes from it. The tooltip explains which of the two situations applies.
  return (
    <>
      <span className="gg-modo">
        Gastos generales del presupuesto:
        <span className="segmentos">
          <Boton id="btn-gg-porcentaje" {...enModo("Porcentaje")}>
            Porcentaje único
          </Boton>
          <Boton id="btn-gg-desagregado" {...enModo("Desagregado")}>
            Desagregado
          </Boton>
        </span>
      </span>
      <Acciones>
        <Boton id="btn-gg-plantilla" disabled={!editable} onClick={() => operar({ op: "plantilla" })}>
          Cargar plantilla de rubros
        </Boton>
        <Boton
          id="btn-gg-desde-pct"
          disabled={!editable || pctProyecto === null}
          title={
            pctProyecto === null
              ? "Disponible en modo «Porcentaje único» (con un % de GG registrado en Proyecto)"
              : "Crea una línea con el monto actual del % de gastos generales para desagregarla"
          }
          onClick={() => operar({ op: "desdePorcentaje" })}
        >
          Crear desde el %
        </Boton>
      </Acciones>
    </>
  );
}
