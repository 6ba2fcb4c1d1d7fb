// Un campo del formulario con que se agrega una fila: obligatorio u opcional, con su ayuda y su error.
import type { DefCampo } from "@marevia/shared/catalogo";
import { MAX_TEXTO_LINEA } from "@marevia/shared/texto/valores";
import { CampoCodigo } from "./CampoCodigo";

interface PropsCampoAlta {
  campo: DefCampo;
  valor: string;
  /** Los que ofrece un campo enlazado a otra tabla. */
  codigos?: readonly string[];
  /**
   * Runs parallel to codigos: CampoCodigo finds the name of a code by its position, so both lists
   * must keep the same order and length.
   */
  nombres?: readonly string[];
  obligatorio: boolean;
  ayuda?: string;
  error?: string;
  bloqueado: boolean;
  /** Recibe el foco al abrir el formulario. */
  conFoco: boolean;
  /**
   * Hands back the field's key with the raw text; nothing here converts numbers or dates, so
   * whoever holds the form has to parse them.
   */
  alCambiar: (clave: string, valor: string) => void;
}

/**
 * These kinds get a decimal keypad hint only. The input stays of type text, so the browser neither
 * validates nor reformats what is typed.
 */
const NUMERICOS: ReadonlySet<string> = new Set(["num", "int", "pct"]);

/**
 * The first match picks the control: fixed opciones give a select, then codigos give a
 * CampoCodigo, and the rest a plain input. An empty codigos array still counts as present, so a
 * linked field with nothing to offer keeps its code search.
 */
export function CampoAlta({
  campo,
  valor,
  codigos,
  nombres = [],
  obligatorio,
  ayuda,
  error,
  bloqueado,
  conFoco,
  alCambiar,
}: PropsCampoAlta) {
  const { key, label, kind, opciones } = campo;
  // A key of "und" gives "alta-und", the base for the help and error ids that aria-describedby
  // points to.
  const id = `alta-${key}`;
  const comunes = {
    id,
    disabled: bloqueado,
    "data-autofoco": conFoco ? "" : undefined,
    "aria-required": obligatorio,
    "aria-invalid": error ? true : undefined,
    "aria-describedby": `${id}-ayuda ${id}-error`,
  };
  // Kept apart from comunes because CampoCodigo reports a bare string, not a change event.
  const escrito = {
    value: valor,
    onChange: (evento: { target: { value: string } }) => alCambiar(key, evento.target.value),
  };
  return (
    <div className="campo">
      <label htmlFor={id}>
        {label} <small className="campo-marca">{obligatorio ? "Obligatorio" : "Opcional"}</small>
      </label>
      {opciones ? (
        <select {...comunes} {...escrito}>
          <option value="">Seleccionar…</option>
          {opciones.map(opcion => (
            <option key={opcion}>{opcion}</option>
          ))}
        </select>
      ) : codigos ? (
        <CampoCodigo
          {...comunes}
          valor={valor}
          codigos={codigos}
          nombres={nombres}
          alCambiar={codigo => alCambiar(key, codigo)}
        />
      ) : (
        <span className="con-unidad" data-unidad={kind === "pct" ? "%" : undefined}>
          <input
            {...comunes}
            {...escrito}
            type={kind === "date" ? "date" : "text"}
            inputMode={NUMERICOS.has(kind) ? "decimal" : undefined}
            maxLength={MAX_TEXTO_LINEA}
            autoComplete="off"
          />
        </span>
      )}
      {ayuda && (
        <p id={`${id}-ayuda`} className="campo-ayuda">
          {ayuda}
        </p>
      )}
      {error && (
        <p id={`${id}-error`} className="campo-error">
          {error}
        </p>
      )}
    </div>
  );
}
