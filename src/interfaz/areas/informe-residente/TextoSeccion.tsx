// El texto que el residente escribe en cada sección de su informe, y si ya se guardó.
import { MAX_TEXTO_SECCION, SECCION } from "@marevia/shared/programa/informe-residente";
import { useId } from "react";
import { type EstadoGuardado, useBorrador } from "../../nucleo/borrador";
import type { PropsSeccion } from "./datos";
import { guardarSeccion } from "./datos";

/**
 * The Record type demands a label for each saving state, so a state added to EstadoGuardado stops
 * compilation until it has its text here.
 */
const DICE: Readonly<Record<EstadoGuardado, string>> = {
  guardando: "Guardando…",
  pendiente: "Sin guardar",
  error: "No se guardó",
  listo: "Guardado",
};

/**
 * The status role makes screen readers announce the change of text without moving the focus;
 * data-estado carries the raw state for the styles.
 */
export const EstadoGuardadoInforme = ({ estado }: { estado: EstadoGuardado }) => (
  <span className="ir-guardado" data-estado={estado} role="status">
    {DICE[estado]}
  </span>
);

/**
 * The textarea shows the local draft and not the stored text, so typing does not wait for a save.
 * Edits go to cambiar, and leaving the field calls vaciar. When editable is false the field is
 * read-only and both the saving state and the help line are omitted.
 */
export function TextoSeccion({ datos, seccion, editable, rotulo }: PropsSeccion & { rotulo: string }) {
  const { per } = datos;
  const { clave, texto, tipo } = seccion;
  // Unique for each instance, so several sections on one page keep their labels tied to their own
  // textarea.
  const id = useId();
  // Sends the text alone; the section's other parts, such as its table or options, are not
  // included in the request.
  const guardar = (escrito: string) => guardarSeccion(per, clave, { texto: escrito });
  // The last argument joins period and section, for example "3:ocurrencias", so the same section
  // in another period has a different identity.
  const { local, cambiar, vaciar, estado, ref } = useBorrador(texto, guardar, undefined, `${per}:${clave}`);
  return (
    <div className="campo ir-texto">
      <div className="ir-rotulo">
        <label htmlFor={id}>{rotulo}</label>
        {editable && <EstadoGuardadoInforme estado={estado} />}
      </div>
      <textarea
        ref={ref}
        id={id}
        lang="es-PE"
        spellCheck
        rows={tipo === "datos" || clave === "ocurrencias" ? 4 : 8}
        maxLength={MAX_TEXTO_SECCION}
        placeholder={editable ? SECCION[clave].ayuda : "Sin texto."}
        readOnly={!editable}
        value={local}
        onChange={({ target }) => cambiar(target.value)}
        onBlur={vaciar}
      />
      {editable && (
        <p className="campo-ayuda">
          Deje una línea en blanco entre párrafos. Se guarda solo mientras escribe.
        </p>
      )}
    </div>
  );
}
