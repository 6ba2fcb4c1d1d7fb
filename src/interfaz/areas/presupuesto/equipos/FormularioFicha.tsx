// El cuadro donde se crea o se edita la ficha de costo horario de un equipo.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { type FormEvent, useId, useMemo, useRef, useState } from "react";
import { Boton } from "../../../kit/Boton";
import { pedirConfirmacion } from "../../../kit/dialogos";
import { Modal } from "../../../kit/Modal";
import { igualJson } from "../../../nucleo/pendientes";
import type { RecursoEquipo } from "./datos";
import {
  type BorradorFichaHm,
  type CampoFicha,
  camposFicha,
  type DefFicha,
  type ErroresFicha,
  erroresFicha,
  opcionesRecurso,
} from "./ficha";
import { operarHm } from "./operar";

/**
 * Fixed ids for some fields; the map is partial, and Campo generates an id for those not listed.
 */
const ID_CAMPO: Partial<Record<CampoFicha, string>> = {
  codigo: "hm-inp-codigo",
  nombre: "hm-inp-nombre",
  valorAdquisicion: "hm-inp-va",
  galHora: "hm-inp-gal",
  precioCombustible: "hm-inp-pcomb",
  recursoCod: "hm-sel-recurso",
};

interface PropsFormulario {
  /**
   * Both the starting content and the reference for knowing whether something was written. Its id
   * decides whether the title speaks of editing or of a new ficha.
   */
  inicial: BorradorFichaHm;
  moneda: string;
  recursos: readonly RecursoEquipo[];
  /**
   * Closes without asking. It is called after a successful save, from Cancelar, and from
   * pedirCierre once that allows it.
   */
  cerrar: () => void;
}

/**
 * Keeps the whole ficha as one draft of texts, and each Campo returns its new value to be merged
 * into it. Saving validates the draft, sends it and closes; the button in the footer lies outside
 * the form, so it submits through the ref and follows the same path as the Enter key.
 */
export function FormularioFicha({ inicial, moneda, recursos, cerrar }: PropsFormulario) {
  // inicial is read only on mount: if the prop changes while the dialog is open, the draft is not
  // replaced. To edit another ficha the component has to be mounted anew.
  const [ficha, fijarFicha] = useState(inicial);
  const [errores, fijarErrores] = useState<ErroresFicha>({});
  const [guardando, fijarGuardando] = useState(false);
  const formulario = useRef<HTMLFormElement>(null);
  const campos = useMemo(() => camposFicha(moneda), [moneda]);

  const guardar = async (evento: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    evento.preventDefault();
    // Disabling the footer buttons is not enough, because Enter in a field still submits through
    // the hidden button. This stops a second save while the first is under way.
    if (guardando) return;
    const hallados = erroresFicha(campos, ficha);
    // Replaces all the errors, also when none were found, so messages of fields already corrected
    // disappear.
    fijarErrores(hallados);
    // Searched in the order of campos, which is the order on screen, so the focus goes to the
    // topmost field with an error.
    const primero = campos.find(({ clave }) => hallados[clave]);
    if (primero) {
      // Works because Campo uses clave as the name of its control; changing one requires changing
      // the other.
      formulario.current?.querySelector<HTMLElement>(`[name="${primero.clave}"]`)?.focus();
      return;
    }
    fijarGuardando(true);
    // On success guardando stays true until the dialog goes, which leaves no gap for another save.
    // On a false result the buttons are enabled again and the draft is kept for a new attempt.
    if (await operarHm({ op: "guardarFicha", ficha })) cerrar();
    else fijarGuardando(false);
  };

  const pedirCierre = async () => {
    // Closing is ignored during a save, so the dialog is still there to keep the draft if the
    // operation does not succeed.
    if (guardando) return;
    // The comparison is with the starting values and not with a mark of having typed, so a draft
    // returned to its initial content closes without a question.
    const intacta = igualJson(ficha, inicial);
    if (
      intacta ||
      (await pedirConfirmacion("Ficha sin guardar", "¿Descartar lo escrito en la ficha?", "Descartar", true))
    ) {
      cerrar();
    }
  };

  return (
    <Modal
      className="hm-ficha"
      titulo={inicial.id ? `Editar ficha ${inicial.codigo}` : "Nueva ficha de costo horario (HM)"}
      alCerrar={pedirCierre}
      pie={
        <>
          <Boton disabled={guardando} onClick={cerrar}>
            Cancelar
          </Boton>
          <Boton
            id="hm-btn-guardar-modal"
            variante="primario"
            disabled={guardando}
            onClick={() => formulario.current?.requestSubmit()}
          >
            Guardar ficha HM
          </Boton>
        </>
      }
    >
      <form ref={formulario} className="campos en-columnas" onSubmit={guardar} noValidate>
        {campos.map(campo => (
          <Campo
            key={campo.clave}
            campo={campo}
            valor={ficha[campo.clave]}
            opciones={
              campo.clave === "recursoCod"
                ? opcionesRecurso(recursos, inicial.recursoCod)
                : campo.opciones?.map(opcion => [opcion, opcion] as const)
            }
            error={errores[campo.clave]}
            alCambiar={valor => fijarFicha({ ...ficha, [campo.clave]: valor })}
          />
        ))}
        {/* Sin un botón propio, Intro no enviaría el formulario. */}
        <button type="submit" hidden />
      </form>
    </Modal>
  );
}

interface PropsCampo {
  campo: DefFicha;
  /**
   * Always text, including numeric fields, because the draft keeps what is typed as it is.
   */
  valor: string;
  /** Valor y texto. */
  opciones?: readonly (readonly [string, string])[];
  error?: string;
  alCambiar: (valor: string) => void;
}

/**
 * Shows a drop-down if opciones is given, even an empty list, and a text input otherwise. Fields
 * with paso ask for the decimal keyboard and take the numeric class but remain text inputs, so a
 * half-typed number is not lost.
 */
function Campo({ campo, valor, opciones, error, alCambiar }: PropsCampo) {
  const { clave, rotulo, paso, obligatorio, ancho } = campo;
  // Called even when ID_CAMPO supplies the id, since a hook cannot depend on a condition.
  const propio = useId();
  const id = ID_CAMPO[clave] ?? propio;
  // Shared by the drop-down and the input so that both behave alike for the label, the focus
  // search and screen readers. The reference to the error text is set only when there is an error,
  // because the paragraph with that id does not exist otherwise.
  const comunes = {
    id,
    name: clave,
    value: valor,
    // Typed by the only part it uses, target.value, so the same handler fits the events of both
    // kinds of control.
    onChange: (evento: { target: { value: string } }) => alCambiar(evento.target.value),
    "aria-invalid": error ? true : undefined,
    "aria-describedby": error ? `${id}-error` : undefined,
    "aria-required": obligatorio,
  };
  return (
    <div className={ancho ? "campo doble" : "campo"}>
      <label htmlFor={id}>{conImpuesto(rotulo)}</label>
      {opciones ? (
        <select {...comunes}>
          {opciones.map(([opcion, texto]) => (
            <option key={opcion} value={opcion}>
              {texto}
            </option>
          ))}
        </select>
      ) : (
        <input {...comunes} className={paso && "num"} inputMode={paso && "decimal"} />
      )}
      {error && (
        <p className="campo-error" id={`${id}-error`}>
          {error}
        </p>
      )}
    </div>
  );
}
