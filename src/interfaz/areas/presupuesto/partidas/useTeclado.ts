// Pasar de una grilla a la otra, y de una partida a la vecina, sin soltar el teclado.

import { type RefObject, useEffect, useRef } from "react";
import { type ApiGrilla, ID_FILA_NUEVA } from "../../../grilla/tipos";
import { esPartida, type FilaPartida } from "./datos";

const CAMPO = "input, select, textarea";

interface Pantalla {
  visibles: readonly FilaPartida[];
  cod: string | null;
  partidas: RefObject<ApiGrilla | null>;
  apu: RefObject<ApiGrilla | null>;
}

/** Vuelve a lo que estaba elegido en la grilla; si no había nada, va a la fila dada. */
function entrar({ current: grilla }: RefObject<ApiGrilla | null>, fila: string | undefined) {
  if (fila && grilla?.filasSeleccionadas().length === 0) grilla.irAFila(fila);
  grilla?.enfocar();
}

/** Da si la tecla era de la pantalla. */
function atender(
  { visibles, cod, partidas, apu }: Pantalla,
  { key, altKey, target }: KeyboardEvent,
): boolean {
  const foco = target instanceof Element ? target : null;
  const enApu = Boolean(foco?.closest(".panel-apu"));
  const conAnalisis = visibles.filter(esPartida);
  const actual = conAnalisis.findIndex(fila => fila.cod === cod);
  if (key === "F6") {
    if (enApu) entrar(partidas, conAnalisis[actual]?.id);
    else entrar(apu, ID_FILA_NUEVA);
    return true;
  }
  if (!altKey || foco?.matches(CAMPO)) return false;
  const vecina = conAnalisis[actual + ({ ArrowDown: 1, ArrowUp: -1 }[key] ?? Number.NaN)];
  if (!vecina) return false;
  partidas.current?.irAFila(vecina.id);
  if (enApu) apu.current?.enfocar();
  return true;
}

export function useTeclado(pantalla: Pantalla): void {
  const vigente = useRef(pantalla);
  vigente.current = pantalla;
  useEffect(() => {
    const alTeclear = (evento: KeyboardEvent) => {
      if (document.querySelector(".velo") || !atender(vigente.current, evento)) return;
      evento.preventDefault();
    };
    window.addEventListener("keydown", alTeclear);
    return () => window.removeEventListener("keydown", alTeclear);
  }, []);
}
