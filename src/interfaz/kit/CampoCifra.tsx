// Una cifra escrita con coma o con punto, como en las grillas.

import { parseNumero } from "@marevia/shared/texto/valores";
import { type InputHTMLAttributes, useState } from "react";

/** Vacío si no hay nada; lo que no se entiende queda como se escribió, para decirlo al enviar. */
function leer(texto: string): number | string {
  const numero = parseNumero(texto);
  return numero === null ? "" : Number.isNaN(numero) ? texto : numero;
}

interface PropsCampoCifra extends Omit<InputHTMLAttributes<HTMLInputElement>, "value" | "onChange" | "type"> {
  valor: unknown;
  alCambiar: (valor: number | string) => void;
}

export function CampoCifra({ valor, alCambiar, ...resto }: PropsCampoCifra) {
  const [escrito, escribir] = useState("");
  return (
    <input
      className="num"
      autoComplete="off"
      onFocus={({ target }) => target.select()}
      {...resto}
      type="text"
      inputMode="decimal"
      value={leer(escrito) === valor ? escrito : String(valor ?? "")}
      onChange={({ target }) => {
        escribir(target.value);
        alCambiar(leer(target.value));
      }}
    />
  );
}
