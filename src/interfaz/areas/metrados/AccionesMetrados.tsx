// Los botones de Metrados: importar, plano, sectores, tabla de acero, firmas, Excel y PDF.
import { Boton } from "../../kit/Boton";
import { SeparadorCabecera } from "../../kit/CabeceraPantalla";
import { navegarConVaciado } from "../../nucleo/navegar";
import { exportarXlsx } from "../../nucleo/peticiones";
import type { DatosMetrados } from "./datos";
import { dialogoFirmas, dialogoPdfMetrados } from "./dialogos/configuracion";
import { dialogoSectores } from "./dialogos/DialogoSectores";
import { dialogoTablaAcero } from "./dialogos/DialogoTablaAcero";

/**
 * Also decides what the screen requests: the data of the continuous sheet is asked for only in
 * "continua".
 */
export type ModoMetrados = "partida" | "continua";
/**
 * The order here is the order of the buttons.
 */
const MODOS: readonly (readonly [ModoMetrados, string])[] = [
  ["partida", "Por partida"],
  ["continua", "Planilla continua"],
];

interface PropsAcciones {
  datos: DatosMetrados;
  modo: ModoMetrados;
  /**
   * The mode lives in the screen that uses this component; a click only reports the chosen one,
   * and the pressed button changes when modo comes back.
   */
  alCambiarModo: (modo: ModoMetrados) => void;
  alImportar: () => void;
  /**
   * Removes the import button when false; the sectors, steel and signatures dialogs still open and
   * receive it as an argument.
   */
  editable: boolean;
}

/**
 * Keeps no state of its own. Importing and changing mode go up through callbacks, while the
 * dialogs are opened directly with the data of the current view. The plan button does not depend
 * on editable, because without that permission the plan screen still offers its preview.
 */
export function AccionesMetrados({ datos, modo, alCambiarModo, alImportar, editable }: PropsAcciones) {
  // The signatures and PDF dialogs receive the whole tree, not the partida chosen on the screen,
  // so they do not depend on the selection.
  const { arbol, sectores, sugerenciasSectores, acero, firmas } = datos;
  return (
    <>
      <fieldset className="segmentos" aria-label="Vista de la planilla">
        {MODOS.map(([opcion, rotulo]) => (
          <Boton key={opcion} presionado={opcion === modo} onClick={() => alCambiarModo(opcion)}>
            {rotulo}
          </Boton>
        ))}
      </fieldset>
      <SeparadorCabecera />
      {editable && (
        <Boton
          icono="importar"
          title="Traer metrados de un Excel, de otra obra o de un rango copiado"
          onClick={alImportar}
        >
          Importar
        </Boton>
      )}
      <Boton
        icono="regla"
        title="Extraer metrados de un plano DXF (AutoCAD) o un modelo IFC (Revit)"
        onClick={() => navegarConVaciado("metrados_plano")}
      >
        Desde plano (DXF/IFC)
      </Boton>
      <SeparadorCabecera />
      <Boton
        variante="fantasma"
        title="Sectores o frentes (pisos, bloques) que se eligen en los grupos"
        onClick={() => dialogoSectores(sectores, sugerenciasSectores, editable)}
      >
        Sectores
      </Boton>
      <Boton
        variante="fantasma"
        title="kg/m, gancho y empalme por diámetro"
        onClick={() => dialogoTablaAcero(acero, editable)}
      >
        Tabla de acero
      </Boton>
      <Boton
        variante="fantasma"
        title="Quién elabora y revisa la planilla de cada especialidad"
        onClick={() => dialogoFirmas(arbol, firmas, editable)}
      >
        Firmas
      </Boton>
      <SeparadorCabecera />
      <Boton
        icono="xlsx"
        title="Planilla de metrados en Excel, con fórmulas"
        onClick={() => exportarXlsx("metrados")}
      >
        Excel
      </Boton>
      <Boton icono="pdf" onClick={() => dialogoPdfMetrados(arbol)}>
        PDF
      </Boton>
    </>
  );
}
