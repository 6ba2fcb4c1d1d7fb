// Un valor suelto que se guarda al terminar de escribirlo, sin botón.

import type { ChangeEvent, KeyboardEvent } from "react";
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

export function CampoAutoguardado(props: PropsCampoAutoguardado) {
  const { valor, guardar, contexto, ariaLabel, opciones, tipo = "text", ...resto } = props;
  const { local, cambiar, descartar, vaciar, estado, ref } = useBorrador(valor, guardar, null, contexto);
  // Mientras se teclea el año, el navegador entrega fechas como 0002-03-15.
  const alInstante = (texto: string) => opciones !== undefined || (tipo === "date" && !texto.startsWith("0"));
  const comunes = {
    ...resto,
    ref,
    "aria-label": ariaLabel,
    "aria-invalid": estado === "error" || undefined,
    value: local,
    onChange: (evento: ChangeEvent<HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement>) => {
      cambiar(evento.target.value);
      if (alInstante(evento.target.value)) vaciar();
    },
    onBlur: vaciar,
  };
  const alPulsar = (evento: KeyboardEvent) => {
    if (evento.nativeEvent.isComposing) return;
    if (evento.key === "Escape" && estado === "error") descartar();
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
          No se guardó. Su texto sigue aquí; vuelva a intentarlo.
        </p>
      )}
    </>
  );
}
