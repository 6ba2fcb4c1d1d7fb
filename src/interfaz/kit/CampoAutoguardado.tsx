// Un valor suelto que se guarda al terminar de escribirlo, sin botón.

import type { ChangeEvent, FocusEvent, KeyboardEvent } from "react";
import { type GuardarBorrador, useBorrador } from "../nucleo/borrador";

interface PropsCampoAutoguardado {
  valor: string;
  guardar: GuardarBorrador<string>;
  /** Qué se edita; al cambiar, el campo empieza de nuevo. */
  contexto: string;
  id?: string;
  className?: string;
  ariaLabel?: string;
  disabled?: boolean;
  opciones?: readonly string[];
  /** "textarea", o el tipo de una entrada de una línea. */
  tipo?: string;
  placeholder?: string;
  maxLength?: number;
}

/** Lo que el navegador muestra y no entrega, como 31/02/2026: guardado en blanco, borraría la fecha anterior. */
const ILEGIBLE = "?";

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;
const escritoEn = ({ validity, value }: Control): string => (validity.badInput ? ILEGIBLE : value);

export function CampoAutoguardado(props: PropsCampoAutoguardado) {
  const { valor, guardar, contexto, ariaLabel, opciones, tipo = "text", ...resto } = props;
  const guardarLegible: GuardarBorrador<string> = (escrito, guardado) =>
    (tipo !== "date" || escrito !== ILEGIBLE) && guardar(escrito, guardado);
  const { local, cambiar, descartar, vaciar, estado, ref } = useBorrador(
    valor,
    guardarLegible,
    null,
    contexto,
  );
  const ilegible = tipo === "date" && local === ILEGIBLE;
  // Mientras se teclea el año, el navegador entrega fechas como 0002-03-15.
  const alInstante = (texto: string) => opciones !== undefined || (tipo === "date" && /^[1-9]/.test(texto));
  const comunes = {
    ...resto,
    ref,
    "aria-label": ariaLabel,
    "aria-invalid": estado === "error" || undefined,
    value: ilegible ? "" : local,
    onChange: ({ target }: ChangeEvent<Control>) => {
      const escrito = escritoEn(target);
      cambiar(escrito);
      if (alInstante(escrito)) vaciar();
    },
    onBlur: ({ target }: FocusEvent<Control>) => {
      // Pasar de vacío a ilegible no es un cambio para el navegador.
      const escrito = escritoEn(target);
      if (escrito !== local) cambiar(escrito);
      vaciar();
    },
  };
  const alPulsar = (evento: KeyboardEvent<HTMLInputElement | HTMLTextAreaElement>) => {
    if (evento.nativeEvent.isComposing) return;
    if (evento.key === "Escape" && estado === "error") {
      if (ilegible) evento.currentTarget.value = "";
      descartar();
    }
    if (evento.key !== "Enter" || tipo === "textarea") return;
    evento.preventDefault();
    vaciar();
  };
  return (
    <>
      {opciones ? (
        <select {...comunes}>
          <option value="">—</option>
          {opciones.map(opcion => (
            <option key={opcion}>{opcion}</option>
          ))}
        </select>
      ) : tipo === "textarea" ? (
        <textarea {...comunes} onKeyDown={alPulsar} />
      ) : (
        <input {...comunes} type={tipo} onKeyDown={alPulsar} />
      )}
      {estado === "error" && (
        <p className="campo-error" role="alert">
          {ilegible
            ? "Esa fecha no existe o está incompleta."
            : "No se guardó. Su texto sigue aquí; vuelva a intentarlo."}
        </p>
      )}
    </>
  );
}
