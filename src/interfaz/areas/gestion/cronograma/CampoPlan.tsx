// El campo de las ventanas del cronograma.

import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { useId } from "react";
import { CampoCifra } from "../../../kit/CampoCifra";
import { problemaPartida } from "../actividad-nueva";
import { CampoEnlaces } from "../CampoEnlaces";
import { CampoPartida } from "../CampoPartida";
import { escritoFuera } from "../campos";
import { DeOtro } from "../DeOtro";
import type { MetaPartida } from "../metas";

/**
 * The literal union K ties each clave to a key of the record being edited, so CamposPlan can give
 * alCambiar that same key back. The control is chosen by precedence: opciones wins over any tipo,
 * then textarea, partida, enlaces, number, and last a plain input. A field with both opciones and
 * tipo "number" is therefore drawn as a select.
 */
export interface DatosCampo<K extends string = string> {
  clave: K;
  rotulo: string;
  /** Por defecto, un texto de una línea. */
  tipo?: "text" | "number" | "date" | "textarea" | "partida";
  /** Valor y texto. */
  opciones?: readonly (readonly [string, string])[];
  /** Se escriben dependencias de estas. */
  enlaces?: readonly ActividadGestion[];
  /**
   * Reaches the control as aria-required at most: nothing in this component stops an empty value,
   * so the window that owns the form has to check it before saving.
   */
  obligatorio?: boolean;
  /**
   * Passed to the plain input alone, where it bounds a date; the number, list and multi-line
   * controls do not receive it.
   */
  max?: string;
}

interface PropsCampo {
  campo: DatosCampo;
  valor: unknown;
  /**
   * Undefined when CamposPlan was given no ajeno function.
   */
  ajeno: unknown;
  alCambiar: (valor: string | number, partidas?: readonly MetaPartida[]) => void;
}

/**
 * The browser stops accepting text in the textarea at this length.
 */
const MAX_TEXTO = 500;

function CampoPlan({ campo, valor, ajeno, alCambiar }: PropsCampo) {
  const { rotulo, tipo = "text", opciones, enlaces, obligatorio, max } = campo;
  const id = useId();
  // Null and undefined become an empty string, which keeps the control controlled by React from
  // its first render. A zero survives as "0" because ?? does not treat it as missing.
  const comunes = { id, value: String(valor ?? ""), "aria-required": obligatorio };
  return (
    <div className={tipo === "textarea" ? "campo ancho" : "campo"}>
      <label htmlFor={id}>{rotulo}</label>
      {opciones ? (
        <select {...comunes} onChange={({ target }) => alCambiar(target.value)}>
          {opciones.map(([clave, texto]) => (
            <option key={clave} value={clave}>
              {texto}
            </option>
          ))}
        </select>
      ) : tipo === "textarea" ? (
        <textarea
          {...comunes}
          rows={3}
          maxLength={MAX_TEXTO}
          onChange={({ target }) => alCambiar(target.value)}
        />
      ) : tipo === "partida" ? (
        <>
          <CampoPartida {...{ id, valor, alCambiar }} />
          {escritoFuera(valor) && <p className="campo-error">{problemaPartida(rotulo, valor)}</p>}
        </>
      ) : enlaces ? (
        <CampoEnlaces {...{ id, valor, alCambiar }} actividades={enlaces} />
      ) : tipo === "number" ? (
        <CampoCifra id={id} aria-required={obligatorio} valor={valor} alCambiar={alCambiar} />
      ) : (
        <input {...comunes} type={tipo} max={max} onChange={({ target }) => alCambiar(target.value)} />
      )}
      <DeOtro valor={ajeno} tipo={tipo} rotulo={suyo => opciones?.find(([clave]) => clave === suyo)?.[1]} />
    </div>
  );
}

/** Varios campos de un mismo registro, en dos columnas. */
export function CamposPlan<K extends string>({
  campos,
  valores,
  ajeno,
  alCambiar,
}: {
  /**
   * clave doubles as the React key, so it has to be unique within the list.
   */
  campos: readonly DatosCampo<K>[];
  valores: Readonly<Partial<Record<K, unknown>>>;
  /** Lo que otra persona escribió en él entre tanto. */
  ajeno?: (clave: K) => unknown;
  /** Con las partidas del contrato, si se eligió una. */
  alCambiar: (clave: K, valor: string | number, partidas?: readonly MetaPartida[]) => void;
}) {
  return (
    <div className="campos dos-columnas">
      {campos.map(campo => (
        <CampoPlan
          key={campo.clave}
          campo={campo}
          valor={valores[campo.clave]}
          ajeno={ajeno?.(campo.clave)}
          alCambiar={(valor, partidas) => alCambiar(campo.clave, valor, partidas)}
        />
      ))}
    </div>
  );
}

/**
 * An empty text is returned as it is and React draws nothing for it, so a window can pass its
 * error state without a condition around it.
 */
export const Alerta = ({ texto }: { texto: string }) =>
  texto && (
    <p className="dlg-errores" role="alert">
      {texto}
    </p>
  );

/**
 * The text itself is the key, so the notices of one list have to differ from each other.
 */
export const Pronosticos = ({ avisos }: { avisos: readonly string[] }) =>
  avisos.map(aviso => (
    <p key={aviso} className="crono-aviso">
      {aviso}
    </p>
  ));
