// Una grilla con muchas filas, sola en una página, para medir su velocidad.

import { useState } from "react";
import { createRoot } from "react-dom/client";
import "../estilos/tema.css";
import "../estilos/base.css";
import { flushSync } from "react-dom";
import { COLUMNAS_GRILLA } from "../columnas";
import { Grilla } from "./Grilla";
import type { FilaGrilla } from "./tipos";

const FILAS = 5000;

/**
 * Ids stay the same from one round to the next while pu and parc shift by vuelta, so the grid gets
 * new values for known rows. Rows 0, 17, 34 and so on carry the warning text.
 */
const vista = (vuelta: number): FilaGrilla[] =>
  Array.from({ length: FILAS }, (_, i) => ({
    id: `p${i}`,
    item: `01.${i}`,
    tipo: "Partida",
    cod: `P-${i}`,
    desc: `Concreto f'c=210 kg/cm2 en columnas, eje ${i}`,
    und: "m3",
    rend: 12,
    jor: 8,
    met: i * 1.37,
    pu: 345.67 + vuelta,
    parc: i * 473.5 + vuelta,
    est: i % 17 ? "OK" : "Revisar: sin precio",
  }));

/**
 * Filled in when Pagina renders, so that code outside React can replace the rows; unset before
 * that.
 */
let empujar: (filas: FilaGrilla[]) => void;

function Pagina() {
  const [filas, fijar] = useState(() => vista(0));
  empujar = fijar;
  return (
    <Grilla
      id="medicion"
      tabla="partidas"
      columnas={COLUMNAS_GRILLA.partidas}
      filas={filas}
      editable
      filaNueva
      altura={760}
    />
  );
}

/**
 * Resolves with the frame's timestamp, so subtracting two results gives the time between frames.
 */
const cuadro = () => new Promise<number>(requestAnimationFrame);

/** Milisegundos de cada repetición. */
async function repetir(veces: number, hacer: (vuelta: number) => () => void): Promise<number[]> {
  const tiempos: number[] = [];
  for (let vuelta = 1; vuelta <= veces; vuelta++) {
    // Preparation happens before the frame wait and off the clock; the action and the forced
    // layout are what gets timed.
    const accion = hacer(vuelta);
    await cuadro();
    const inicio = performance.now();
    accion();
    // Leer una medida obliga a terminar el dibujo pendiente.
    void document.body.offsetHeight;
    tiempos.push(performance.now() - inicio);
  }
  return tiempos;
}

async function medir() {
  const marco = document.querySelector<HTMLElement>(".gr-marco")!;
  const visor = marco.querySelector(".slick-viewport")!;
  const tecla = (key: string) => () =>
    marco.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  const desplazar: number[] = [];
  let antes = await cuadro();
  for (let i = 0; i < 120; i++) {
    visor.scrollTop += 390;
    const ahora = await cuadro();
    desplazar.push(ahora - antes);
    antes = ahora;
  }
  marco.focus();
  return {
    "cuadro al desplazar 5 000 filas": desplazar,
    "mover la selección": await repetir(60, () => tecla("ArrowDown")),
    "vista recalculada": await repetir(20, vuelta => {
      const filas = vista(vuelta);
      // Without flushSync React could render after the clock was read, and the round would look
      // too short.
      return () => flushSync(() => empujar(filas));
    }),
  };
}

// Rendering synchronously sets empujar before medir can be reached from window.
flushSync(() => createRoot(document.getElementById("raiz")!).render(<Pagina />));
Object.assign(window, { medir });
