// La nota de ayuda de cada pantalla y la memoria de las que el usuario ocultó.

import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { useEstado } from "../nucleo/estado";
import { borrarLocal, clavesLocales, escribirLocal } from "../nucleo/local";
import { crearSenal } from "../nucleo/senal";
import { Boton } from "./Boton";

/**
 * Stored keys are this prefix plus the screen name, so changing it would bring back every note
 * already hidden.
 */
const PREFIJO = "nota-oculta:";

/**
 * Storage is read once, when the module loads: "nota-oculta:x" yields "x". From then on the signal
 * is what components watch, so hiding or showing a note has to go through ocultarNota.
 */
const ocultas = crearSenal<ReadonlySet<string>>(
  new Set(
    clavesLocales()
      .filter(clave => clave.startsWith(PREFIJO))
      .map(clave => clave.slice(PREFIJO.length)),
  ),
);

function ocultarNota(pantalla: string, ocultar: boolean): void {
  // Works on a copy, so the set that readers already hold is not altered under them.
  const nuevas = new Set(ocultas.leer());
  if (ocultar) {
    nuevas.add(pantalla);
    // Only the presence of the key counts at startup; the "1" is never compared.
    escribirLocal(PREFIJO + pantalla, "1");
  } else {
    nuevas.delete(pantalla);
    borrarLocal(PREFIJO + pantalla);
  }
  ocultas.fijar(nuevas);
}

export const useNotaOculta = (pantalla: string): boolean => ocultas.useValor(o => o.has(pantalla));

/**
 * scrollWidth and clientWidth are rounded to whole pixels, so a difference of 1 may be mere
 * rounding: 301 against 300 does not count as overflow, 302 does.
 */
const MARGEN_PX = 1;

function Nota({ pantalla, children }: { pantalla: string; children: ReactNode }) {
  const texto = useRef<HTMLDivElement>(null);
  const [abierta, fijarAbierta] = useState(false);
  const [desborda, fijarDesborda] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: otro texto se mide de nuevo.
  useLayoutEffect(() => {
    // Measuring in a layout effect settles the "Más" button before the browser paints. The
    // observer repeats it when the box changes size, and opening or closing the note starts it
    // afresh.
    const caja = texto.current;
    if (!caja) return;
    const medir = () => fijarDesborda(caja.scrollWidth - caja.clientWidth > MARGEN_PX);
    medir();
    const observador = new ResizeObserver(medir);
    observador.observe(caja);
    return () => observador.disconnect();
  }, [children, abierta]);

  // Once open, the text may no longer overflow, so abierta alone must keep the button there;
  // otherwise the note could not be folded again.
  return (
    <div className={abierta ? "nota abierta" : "nota"}>
      <div ref={texto} className="nota-texto">
        {children}
      </div>
      {(abierta || desborda) && (
        <button
          type="button"
          className="enlace"
          aria-expanded={abierta}
          onClick={() => fijarAbierta(!abierta)}
        >
          {abierta ? "Menos" : "Más"}
        </button>
      )}
      <button
        type="button"
        className="enlace"
        title="Ocultar esta ayuda (se vuelve a mostrar con el botón ? de la cabecera)"
        onClick={() => ocultarNota(pantalla, true)}
      >
        Ocultar
      </button>
    </div>
  );
}

export function NotaAyuda({ children }: { children: ReactNode }) {
  const pantalla = useEstado(e => e.pantalla);
  // The key discards the open state and the measurement when the screen changes, so each screen
  // starts with its note folded.
  return useNotaOculta(pantalla) ? null : (
    <Nota key={pantalla} pantalla={pantalla}>
      {children}
    </Nota>
  );
}

/** Va al final de las acciones de la pantalla; solo aparece si su nota está oculta. */
export function BotonMostrarAyuda() {
  const pantalla = useEstado(e => e.pantalla);
  return useNotaOculta(pantalla) ? (
    <Boton
      variante="fantasma"
      icono="ayuda"
      title="Mostrar la ayuda de esta pantalla"
      onClick={() => ocultarNota(pantalla, false)}
    />
  ) : null;
}
