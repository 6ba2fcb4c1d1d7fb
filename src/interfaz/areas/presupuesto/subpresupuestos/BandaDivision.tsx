// Las operaciones sobre la división del presupuesto y sobre los presupuestos de los adicionales.

import type { FilaGrilla } from "../../../grilla/tipos";
import { Acciones } from "../../../kit/Acciones";
import { Boton } from "../../../kit/Boton";
import { SeparadorCabecera } from "../../../kit/CabeceraPantalla";
import { mostrarInformacion, operarConConfirmacion } from "../../../kit/dialogos";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { exportarPdf, exportarXlsx } from "../../../nucleo/peticiones";
import { unica } from "../../../textos/filas";
import type { DatosSubpresupuestos, PresupuestoPropio } from "./datos";
import "./subpresupuestos.css";

const TITULO = "Subpresupuestos";

/**
 * These values travel as they are in the op field of the "subp:operar" request, so renaming one
 * here also changes what is sent.
 */
type Operacion =
  | "unico"
  | "dividir"
  | "quitar"
  | "nuevoAdicional"
  | "formulaAdicional"
  | "aprobarAdicional"
  | "tasasDesagregado";

/**
 * For operations on the whole division: the request carries only op. The optional boton goes
 * through to operarConConfirmacion, and of the calls here only "quitar" gives it.
 */
const operar = (op: Operacion, boton?: string) => operarConConfirmacion("subp:operar", { op }, TITULO, boton);
/**
 * For operations on one additional: cod tells the request which budget is meant, so the caller
 * must have settled on a budget first, which conAdicional does.
 */
const operarAdicional = (op: Operacion, { cod }: PresupuestoPropio) =>
  operarConConfirmacion("subp:operar", { op, cod }, TITULO);

interface PropsBanda {
  /**
   * The selection comes in as a function, not a value, so it can be asked for at the moment of a
   * click.
   */
  datos: DatosSubpresupuestos;
  /** La fila elegida en la grilla. */
  elegida: () => FilaGrilla | undefined;
}

/**
 * Shows up to three bands: operations on the division, operations on additionals, and the rates of
 * each subbudget. It keeps no state of its own; which buttons are enabled follows from datos and
 * the edit permission, and clicks end in a confirmed operation, an export or an information
 * dialog.
 */
export function BandaDivision({ datos, elegida }: PropsBanda) {
  const { activo, filas, contrato, adicionales, pieModo, pieFalta } = datos;
  const editable = usePermisoEdicion("subpresupuestos");
  // With no additional in the list, the four buttons that act on an existing one are disabled.
  // "Nuevo presupuesto adicional" does not look at this; it needs a contract instead.
  const conPropios = adicionales.length > 0;

  /** Las operaciones de un adicional son sobre la fila elegida en la grilla. */
  const conAdicional = (accion: (propio: PresupuestoPropio) => unknown) => () => {
    // Read inside the returned handler, so it reflects the row chosen when the button is pressed
    // and not the one chosen when the band was drawn. With no row chosen, cod is undefined.
    const cod = elegida()?.cod;
    // The grid also lists rows that are not additionals, so the code is looked up in adicionales
    // and the row itself is not used. If the row does not match, the result of unica(adicionales)
    // takes its place.
    const propio = adicionales.find(adicional => adicional.cod === cod) ?? unica(adicionales);
    // When neither way yields a budget, the action does not run and the user is told what to
    // select, so accion can count on receiving a real budget.
    return propio
      ? accion(propio)
      : mostrarInformacion(
          TITULO,
          "Elija en la grilla el presupuesto propio de un adicional (tipo Adicional, con su documento).",
        );
  };

  // The first two buttons need activo to be false and "Volver a un solo presupuesto" needs it to
  // be true, so creating and removing the division are never enabled together. The two export
  // buttons ignore the edit permission, since they take only the document of the additional. The
  // last band needs an active division and a pieModo that matches its text exactly; a different
  // spelling would hide it.
  return (
    <>
      <div className="banda">
        <strong>
          {activo ? `Subpresupuestos activos (${filas?.length ?? 0}).` : "La obra es un solo presupuesto."}
        </strong>
        <Acciones>
          <Boton
            disabled={!editable || activo}
            title={
              activo
                ? "La obra ya tiene subpresupuestos activos; use «Volver a un solo presupuesto» a la derecha para quitar la división"
                : "Crea el subpresupuesto 001 con todas las partidas del expediente"
            }
            onClick={() => operar("unico")}
          >
            Un solo subpresupuesto (001)
          </Boton>
          <Boton
            disabled={!editable || activo}
            title={
              activo
                ? "La obra ya está dividida en subpresupuestos; use «Volver a un solo presupuesto» si desea rehacer la división"
                : "Crea un subpresupuesto por cada especialidad de los títulos de nivel 1"
            }
            onClick={() => operar("dividir")}
          >
            Dividir por especialidades
          </Boton>
          <SeparadorCabecera />
          <Boton
            variante="fantasma"
            disabled={!editable || !activo}
            title={
              activo
                ? "Quita los subpresupuestos y consolida las partidas en un solo presupuesto"
                : "La obra ya es un solo presupuesto"
            }
            onClick={() => operar("quitar", "Quitar")}
          >
            Volver a un solo presupuesto
          </Boton>
        </Acciones>
      </div>
      <div className="banda">
        <Acciones>
          <Boton
            disabled={!editable || !contrato}
            title="Crea el subpresupuesto del adicional (tipo Adicional) con su documento: sus partidas con APU y metrados, su GG fijo y variable y su fórmula"
            onClick={() => operar("nuevoAdicional")}
          >
            Nuevo presupuesto adicional
          </Boton>
          <Boton
            disabled={!editable || !conPropios}
            title="Propuesta polinómica con los insumos del adicional, copiada a Reajuste como su fórmula propia"
            onClick={conAdicional(propio => operarAdicional("formulaAdicional", propio))}
          >
            Proponer fórmula del adicional
          </Boton>
          <Boton
            disabled={!editable || !conPropios}
            title="Pasa sus partidas a Contrato y sus metrados a Modificaciones con el PU de su APU y su GG propio"
            onClick={conAdicional(propio => operarAdicional("aprobarAdicional", propio))}
          >
            Aprobar adicional
          </Boton>
          <Boton
            icono="pdf"
            disabled={!conPropios}
            onClick={conAdicional(({ doc }) => exportarPdf("expediente_adicional", { doc }))}
          >
            Expediente del adicional
          </Boton>
          <Boton
            icono="xlsx"
            disabled={!conPropios}
            onClick={conAdicional(({ doc }) => exportarXlsx("expediente_adicional", { doc }))}
          >
            Expediente (Excel)
          </Boton>
        </Acciones>
      </div>
      {activo && pieModo === "Pie por subpresupuesto" && (
        <div className="banda">
          <p className="banda-nota">
            Pie por subpresupuesto: cada subpresupuesto tiene su GG y su utilidad (% del costo directo; la
            utilidad vacía es la del proyecto), que se usan en el presupuesto, el contrato y las
            valorizaciones (versión de cálculo 2).
            {pieFalta && (
              <>
                {" "}
                <span className="est-rev">Falta: {pieFalta}.</span>
              </>
            )}
          </p>
          <Boton disabled={!editable} onClick={() => operar("tasasDesagregado")}>
            Tasas desde el desagregado
          </Boton>
        </div>
      )}
    </>
  );
}
