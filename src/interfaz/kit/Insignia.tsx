// Estados, cifras y huecos: las piezas con que toda pantalla dice cómo está un dato.

import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { ReactNode } from "react";
import { prefijoSiNumero, textoYClase } from "../nucleo/formato";
import { claseEstado, suavizarMayusculas } from "../nucleo/palabras";
import { Icono } from "./Icono";

/**
 * Longer texts also carry their full wording as a tooltip. A text of 24 characters gets none, one
 * of 30 gets the tooltip, and one of 40 gets the tooltip and the phrase style.
 */
const LARGO_SIN_GLOBO = 24;
/** Lo que ya es una frase se lee como texto, no dentro de una pastilla. */
const LARGO_FRASE = 36;

/**
 * Lengths and the state class are taken from the original text; the softened one is only for
 * display. An explicit clase wins over the one derived from the state, and "neutra" is the last
 * resort.
 */
export function Insignia({ texto, clase }: { texto: string | null | undefined; clase?: string }) {
  if (!texto) return null;
  const dicho = suavizarMayusculas(texto);
  return (
    <span
      className={`insignia ${clase ?? claseEstado(texto) ?? "neutra"}${texto.length > LARGO_FRASE ? " frase" : ""}`}
      title={texto.length > LARGO_SIN_GLOBO ? dicho : undefined}
    >
      {dicho}
    </span>
  );
}

/**
 * Only the exact text "OK" gets the check mark. Any other spelling goes to Insignia, which draws
 * nothing for null or empty text.
 */
export const TextoOk = ({ texto }: { texto: string | null | undefined }) =>
  texto === "OK" ? (
    <span className="ok-texto">
      <Icono n="check" t={13} /> OK
    </span>
  ) : (
    <Insignia texto={texto} />
  );

export const TextoOkPlano = ({ texto }: { texto: string | null | undefined }) =>
  texto === "OK" ? <span className="ok-texto">OK</span> : <Insignia texto={texto} />;

interface PropsCeldaNumero {
  v: unknown;
  dec?: number;
  moneda?: string;
  motivo?: string;
}

/**
 * The currency prefix is decided from the raw v, not from the formatted text.
 */
export function CeldaNumero({ v, dec = 2, moneda, motivo }: PropsCeldaNumero) {
  const { texto, clase } = textoYClase(v, dec, motivo);
  return (
    <span className={clase ? `num ${clase}` : "num"}>
      {moneda && prefijoSiNumero(simboloMoneda({ moneda }), v)}
      {texto}
    </span>
  );
}

export const EstadoVacio = ({ titulo, children }: { titulo: string; children?: ReactNode }) => (
  <div className="vacio">
    <strong>{titulo}</strong>
    {children}
  </div>
);
