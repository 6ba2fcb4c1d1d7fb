// Los mayores gastos generales de una ampliación o suspensión del plazo y sus comprobantes.
import { rotuloNoPublico } from "@marevia/shared/norma/regimen";
import { BotonEdicion } from "../../../kit/BotonEdicion";
import { operarConConfirmacion } from "../../../kit/dialogos";
import { textoCadena } from "../../../nucleo/formato";
import { useRegimen, useTextoRegimen } from "../../../nucleo/permisos";
import { BloqueGrilla } from "../../../tabla/BloqueGrilla";
import type { DatosAmpliaciones } from "./PlazoVigente";

/** Cada comprobante es de un documento: el que está elegido en la grilla de arriba. */
export interface PropsMayores {
  datos: DatosAmpliaciones;
  /**
   * Code of the selected document; an empty string means none is selected, and the blocks test it
   * by truthiness.
   */
  elegido: string;
  /**
   * The blocks keep no selection themselves: they report the cod of the clicked row, and the
   * parent must pass it back as elegido.
   */
  alElegir: (cod: string) => void;
}

/**
 * Shared by the grid heading and the confirmation dialog, so both name the operation alike.
 */
const TITULO = "Mayores gastos generales";

const LEY_32069 =
  "Ley 32069: se pagan los conceptos vinculados al período de la ampliación, acreditados con sus comprobantes y considerando el programa (RLGCP 201.1), en su propia valorización, en el período en que se aprueban (RLGCP 201.2). Falta de pago (RLGCP 202.3) y demora en la recepción (RLGCP 212.11): los acreditados.";
/**
 * The formula is help text and is not computed in this component. As an illustration, a GGV of
 * 120,000 over 120 days gives 1,000 per day; with Ip/Io of 1.05 and 10 days the result is 10,500.
 */
const LEY_30225 =
  "Ley 30225: GG variable diario = GGV de la oferta ÷ plazo original × Ip/Io (IU 39 del mes de la causal y del mes del valor referencial; RLCE 200) × días; con paralización total, los acreditados (RLCE 199.4). Falta de pago (RLCE 178.5) y demora en la recepción (RLCE 208.16): los acreditados.";

/**
 * The upper grid records the documents and the lower one their vouchers, joined by the selected
 * cod. A new voucher starts with pct 1; its mgg is added only when elegido is not empty, since
 * spreading an empty string adds no key.
 */
export function BloqueMgg({ datos, elegido, alElegir }: PropsMayores) {
  const regimen = useRegimen();
  // useTextoRegimen is a hook that returns a function, hence the double call. The third text
  // carries the label of the regime, which is why regimen is read separately above.
  const norma = useTextoRegimen()(
    LEY_32069,
    LEY_30225,
    `${rotuloNoPublico(regimen)}: los mayores gastos generales se pagan según el contrato.`,
  );
  const { mgg, comprobantes, criterioMayores, intervencion } = datos;
  // The button that completes IU 39 stays disabled while there are no documents, and its title
  // then explains what to do first. The default method of a new row depends on an exact comparison
  // with "Ley 30225", so that literal must match the value useRegimen gives.
  return (
    <>
      <BloqueGrilla
        titulo={TITULO}
        extra={
          <BotonEdicion
            chico
            tabla="mgg"
            disabled={mgg.length === 0}
            title={
              mgg.length === 0
                ? "Registre primero un documento en la fila nueva."
                : "Llena desde la biblioteca los índices IU 39 que faltan"
            }
            onClick={() => operarConConfirmacion("ampliaciones:operar", { op: "completarIpc" }, TITULO)}
          >
            Completar IU 39
          </BotonEdicion>
        }
        ayuda={
          <>
            {norma} Reajuste: <b>{criterioMayores.rotulo}</b>. {criterioMayores.texto}
          </>
        }
        nota={intervencion && `Intervención: ${intervencion}.`}
        tabla="mgg"
        filas={mgg}
        filaNueva
        valoresNuevaFila={{
          origen: "Ampliación de plazo",
          estado: "Borrador",
          metodo: regimen === "Ley 30225" ? "GG variable diario (Ley 30225)" : "Acreditación (Ley 32069)",
        }}
        vacio="Sin mayores gastos generales. Anote cada documento con el N° de su ampliación o suspensión."
        onSeleccionar={({ cod }) => alElegir(textoCadena(cod))}
      />
      <BloqueGrilla
        titulo="Comprobantes de los gastos acreditados"
        tabla="mgg_comprobantes"
        permiso="mgg"
        filas={comprobantes}
        filaNueva
        valoresNuevaFila={{ pct: 1, ...(elegido && { mgg: elegido }) }}
        contextoNueva={elegido}
        vacio="Sin comprobantes. Elija arriba el documento que acreditan y anótelos aquí."
      />
    </>
  );
}
