// Al volver a una pantalla se sigue donde se dejó.

import { useLayoutEffect } from "react";
import { alAcomodarse } from "../nucleo/acomodarse";
import { leerEstado } from "../nucleo/estado";
import { recuerdoDeObra } from "../nucleo/recuerdo";

const lugares = recuerdoDeObra(() => new Map<string, number>());
/** También quien apunta a algo: si la pantalla corriera entonces, pulsaría otra cosa. */
const OTRA_COSA = ["wheel", "pointermove", "pointerdown", "keydown"];

/** Va delante del contenido: React lo retira antes, con la pantalla todavía entera. */
export function LugarPantalla({ pantalla }: { pantalla: string }) {
  useLayoutEffect(() => {
    // La primera vez, la referencia de quien la contiene aún no está puesta.
    const marco = document.querySelector<HTMLElement>(".pantalla")!;
    // Quien llega por un enlace viene a ver otra cosa.
    const porEnlace = Object.keys(leerEstado().params).length > 0;
    let falta = porEnlace ? 0 : (lugares().get(pantalla) ?? 0);
    // Si ya está llena, seguiría corrida como la anterior.
    marco.scrollTop = falta;
    const volver = () => {
      if (falta === 0) return;
      marco.scrollTop = falta;
      if (marco.scrollTop >= falta - 1) falta = 0;
    };
    const soltar = () => {
      falta = 0;
      marco.style.overflowAnchor = "";
    };
    // Lo que aparece después encima ya estaba cuando se dejó: no corre el lugar.
    if (falta > 0) marco.style.overflowAnchor = "none";
    for (const tipo of OTRA_COSA) marco.addEventListener(tipo, soltar, true);
    const terminar = alAcomodarse(marco, volver);
    return () => {
      terminar();
      for (const tipo of OTRA_COSA) marco.removeEventListener(tipo, soltar, true);
      lugares().set(pantalla, falta || marco.scrollTop);
      marco.style.overflowAnchor = "";
    };
  }, [pantalla]);
  return null;
}
