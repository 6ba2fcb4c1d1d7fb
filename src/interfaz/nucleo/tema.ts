// El tema que se ve, según lo que eligió el usuario y, si lo prefiere, según su sistema.

import { fijarEstado } from "./estado";
import { escribirLocal } from "./local";

export type AjusteTema = "claro" | "oscuro" | "sistema";

const sistemaOscuro = () => window.matchMedia("(prefers-color-scheme: dark)");

const temaOscuro = (ajuste: AjusteTema): boolean =>
  ajuste === "oscuro" || (ajuste === "sistema" && sistemaOscuro().matches);

let elegido: AjusteTema = "claro";

const temaDe = (ajuste: AjusteTema) => (temaOscuro(ajuste) ? "oscuro" : "claro");

export function elegirTema(ajuste: AjusteTema): void {
  elegido = ajuste;
  const tema = temaDe(ajuste);
  fijarEstado({ tema });
  escribirLocal("tema", tema);
}

/** Sigue al sistema mientras el ajuste sea "sistema". */
export function vigilarTema(): () => void {
  const consulta = sistemaOscuro();
  const alCambiar = () => {
    if (elegido === "sistema") fijarEstado({ tema: temaDe(elegido) });
  };
  consulta.addEventListener("change", alCambiar);
  return () => consulta.removeEventListener("change", alCambiar);
}
