// Los campos de una pregunta con varios datos y los errores del intento anterior.

import type { ReactNode } from "react";

export interface CampoDialogo {
  /**
   * Ties the whole form together: it indexes valores, matches an error to its field, and forms the
   * element id and the React key. Two fields with the same clave would overwrite each other's
   * value.
   */
  clave: string;
  etiqueta: string;
  valor?: string;
  /** Valor guardado y rótulo. */
  opciones?: readonly (readonly [string, string])[];
  multilinea?: boolean;
  num?: boolean;
  /** Ocupa todo el ancho. */
  ancho?: boolean;
  obligatorio?: boolean;
  placeholder?: string;
  ayuda?: string;
}

export type ValoresDialogo = Record<string, string>;
/** Un texto vacío o falso es que no hay error. */
export type ErroresDialogo = Record<string, string | false | null | undefined>;

interface PropsFormulario {
  campos: readonly CampoDialogo[];
  /** Se llena conforme se escribe. */
  valores: ValoresDialogo;
  /**
   * Pairs of field key and message. Their number goes straight into the heading of the error list,
   * so a pair stands for a real error here, unlike ErroresDialogo, which admits empty entries.
   */
  errores: readonly (readonly [string, string])[];
  explicacion?: ReactNode;
  dosColumnas: boolean;
}

const ListaErrores = ({ campos, errores }: Pick<PropsFormulario, "campos" | "errores">) => (
  <div className="dlg-errores" role="alert">
    <strong>
      {errores.length === 1
        ? "Corrija este dato antes de continuar:"
        : `Corrija estos ${errores.length} datos antes de continuar:`}
    </strong>
    <ul>
      {errores.map(([clave, mensaje]) => {
        // An error whose key matches no field is still listed, with its message alone and no label
        // before it.
        const campo = campos.find(c => c.clave === clave);
        return (
          <li key={clave}>
            {campo && (
              <>
                <b>{campo.etiqueta}</b>:{" "}
              </>
            )}
            {mensaje}
          </li>
        );
      })}
    </ul>
  </div>
);

interface PropsCampo {
  campo: CampoDialogo;
  valores: ValoresDialogo;
  error?: string;
  enfocar: boolean;
}

/**
 * The control is uncontrolled: valores[clave] is only its starting text, and typing writes back
 * into that same object without rendering again. Whoever holds valores reads the current answers
 * from it, but changing the object from outside does not alter what an already mounted control
 * shows.
 */
function Campo({ campo, valores, error, enfocar }: PropsCampo) {
  const { clave, etiqueta, opciones, multilinea, num, ancho, obligatorio, placeholder, ayuda } = campo;
  const id = `dlg-${clave}`;
  const comunes = {
    id,
    defaultValue: valores[clave],
    onChange: (evento: { target: { value: string } }) => {
      valores[clave] = evento.target.value;
    },
    "aria-invalid": error ? true : undefined,
    "aria-describedby": error ? `${id}-error` : undefined,
    "aria-required": obligatorio || undefined,
    // Una lista sin error no toma el foco: las flechas cambiarían su valor sin querer.
    "data-autofoco": enfocar && (error || !opciones) ? "" : undefined,
  };
  return (
    <div className={ancho || multilinea ? "campo ancho" : "campo"}>
      <label htmlFor={id}>
        {etiqueta}
        {obligatorio && <span className="campo-marca"> (obligatorio)</span>}
      </label>
      {opciones ? (
        <select {...comunes}>
          {opciones.map(([valor, rotulo]) => (
            <option key={valor} value={valor}>
              {rotulo}
            </option>
          ))}
        </select>
      ) : multilinea ? (
        <textarea {...comunes} rows={4} placeholder={placeholder} />
      ) : (
        <input
          {...comunes}
          type="text"
          className={num ? "num" : undefined}
          inputMode={num ? "decimal" : undefined}
          placeholder={placeholder}
          onKeyDown={evento => {
            // While an input method is composing, Enter accepts the suggested characters, so it
            // must not accept the dialog. Only the single-line input has this handler: in a
            // textarea Enter still breaks the line.
            if (evento.key !== "Enter" || evento.nativeEvent.isComposing) return;
            evento.preventDefault();
            // Accepting goes through the real button, so Enter follows the same path as a click.
            // If no element has that id, nothing happens.
            document.getElementById("dlg-aceptar")?.click();
          }}
        />
      )}
      {error && (
        <p className="campo-error" id={`${id}-error`}>
          {error}
        </p>
      )}
      {ayuda && <p className="campo-ayuda">{ayuda}</p>}
    </div>
  );
}

export function FormularioDialogo({ campos, valores, errores, explicacion, dosColumnas }: PropsFormulario) {
  const porClave = new Map(errores);
  // The order of campos decides, not that of errores: with fields a, b, c and errors listed for c
  // and then b, b is chosen. With no matching error it is the first field, and with no fields it
  // is undefined. Campo may still decline the focus when its control is a list without an error.
  const aEnfocar = campos.find(({ clave }) => porClave.has(clave)) ?? campos[0];
  return (
    <>
      {explicacion && <div className="dlg-explicacion">{explicacion}</div>}
      {errores.length > 0 && <ListaErrores campos={campos} errores={errores} />}
      <div className={dosColumnas ? "campos dos-columnas" : "campos"}>
        {campos.map(campo => (
          <Campo
            key={campo.clave}
            campo={campo}
            valores={valores}
            error={porClave.get(campo.clave)}
            enfocar={campo === aEnfocar}
          />
        ))}
      </div>
    </>
  );
}
