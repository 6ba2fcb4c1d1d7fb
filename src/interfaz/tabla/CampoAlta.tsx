import type { DefCampo } from "@marevia/shared/catalogo";
import { memo } from "react";
import { MAX_TEXTO_LINEA } from "../../common/valores";

export type OpcionesCampo = readonly (readonly [valor: string, rotulo: string])[];

interface PropsCampoAlta {
  campo: DefCampo;
  valor: string;
  /** Con ellas, el campo es una lista. */
  opciones?: OpcionesCampo;
  obligatorio: boolean;
  ayuda?: string;
  error?: string;
  bloqueado: boolean;
  /** Recibe el foco al abrir el formulario. */
  conFoco: boolean;
  alCambiar: (clave: string, valor: string) => void;
}

// Una obra grande tiene miles de partidas: la lista solo se rehace si cambia.
const Opciones = memo(({ opciones }: { opciones: OpcionesCampo }) =>
  opciones.map(([valor, rotulo]) => (
    <option key={valor} value={valor}>
      {rotulo}
    </option>
  )),
);

const NUMERICOS: ReadonlySet<string> = new Set(["num", "int", "pct"]);

export function CampoAlta({
  campo,
  valor,
  opciones,
  obligatorio,
  ayuda,
  error,
  bloqueado,
  conFoco,
  alCambiar,
}: PropsCampoAlta) {
  const { key, label, kind } = campo;
  const id = `alta-${key}`;
  const comunes = {
    id,
    value: valor,
    disabled: bloqueado,
    onChange: (evento: { target: { value: string } }) => alCambiar(key, evento.target.value),
    "data-autofoco": conFoco ? "" : undefined,
    "aria-required": obligatorio,
    "aria-invalid": error ? true : undefined,
    "aria-describedby": `${id}-ayuda ${id}-error`,
  };
  return (
    <div className="campo">
      <label htmlFor={id}>
        {label} <small className="campo-marca">{obligatorio ? "Obligatorio" : "Opcional"}</small>
      </label>
      {opciones ? (
        <select {...comunes}>
          <option value="">Seleccionar…</option>
          <Opciones opciones={opciones} />
        </select>
      ) : (
        <input
          {...comunes}
          type={kind === "date" ? "date" : "text"}
          inputMode={NUMERICOS.has(kind) ? "decimal" : undefined}
          maxLength={MAX_TEXTO_LINEA}
          autoComplete="off"
        />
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
