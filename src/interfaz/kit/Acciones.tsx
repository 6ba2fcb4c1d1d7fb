// Las acciones de una pantalla, siempre en una línea: las que no caben esperan, con su nombre, en «Más».

import { type ReactNode, useId, useLayoutEffect, useRef } from "react";
import { Icono } from "./Icono";
import { MENU_ACCIONES } from "./menu-acciones";

/** Deja su lugar antes lo que ahora no se puede pulsar; después, lo que menos se usa; al final, lo que menos ocupa. */
const importancia = (boton: HTMLButtonElement): number =>
  boton.disabled ? 0 : boton.classList.contains("breve") ? 3 : boton.classList.contains("fantasma") ? 1 : 2;

const botonesDe = (barra: HTMLElement) => [
  ...barra.querySelectorAll<HTMLButtonElement>(
    ".btn:not(.solo-icono, .primario:enabled, [aria-pressed=true], .segmentos > *)",
  ),
];

function repartir(barra: HTMLElement, mas: HTMLElement): void {
  for (const nodo of barra.querySelectorAll<HTMLElement>("[hidden]")) nodo.hidden = false;
  mas.hidden = true;
  // Las dos medidas se redondean por separado.
  const desborda = () => barra.scrollWidth > barra.clientWidth + 1;
  // Por uno que no cabe no hace falta un menú: a veces basta juntarlos.
  barra.classList.remove("justa");
  if (desborda()) {
    barra.classList.add("justa");
    if (desborda()) barra.classList.remove("justa");
  }
  for (const boton of botonesDe(barra)
    .reverse()
    .sort((a, b) => importancia(a) - importancia(b))) {
    // Si hace falta el menú, va a él todo lo que ahora no se puede pulsar.
    if (!desborda() && (mas.hidden || !boton.disabled)) break;
    mas.hidden = false;
    boton.hidden = true;
  }
  separar(barra);
}

/** Una raya solo separa dos cosas que se ven. */
function separar(barra: HTMLElement): void {
  let raya: HTMLElement | null = null;
  let hayAntes = false;
  for (const nodo of barra.children as HTMLCollectionOf<HTMLElement>) {
    if (nodo.classList.contains("cab-sep")) {
      nodo.hidden = true;
      if (hayAntes) raya = nodo;
    } else if (!nodo.hidden) {
      if (raya) raya.hidden = false;
      raya = null;
      hayAntes = true;
    }
  }
}

export function Acciones({ children }: { children: ReactNode }) {
  const barra = useRef<HTMLDivElement>(null);
  const mas = useRef<HTMLButtonElement>(null);
  const menu = useRef<HTMLDivElement>(null);
  const id = useId();

  useLayoutEffect(() => {
    const alCambiar = () => repartir(barra.current!, mas.current!);
    alCambiar();
    const medidas = new ResizeObserver(alCambiar);
    const cambios = new MutationObserver(alCambiar);
    medidas.observe(barra.current!);
    medidas.observe(barra.current!.parentElement!);
    cambios.observe(barra.current!, {
      childList: true,
      subtree: true,
      characterData: true,
      attributeFilter: ["disabled"],
    });
    return () => {
      medidas.disconnect();
      cambios.disconnect();
    };
  }, []);

  // Cada botón es de su pantalla: el menú muestra su copia, que lo pulsa.
  const alAbrir = () => {
    const { right, bottom } = mas.current!.getBoundingClientRect();
    const { style } = menu.current!;
    style.top = `${bottom + 4}px`;
    style.right = `${document.documentElement.clientWidth - right}px`;
    menu.current!.replaceChildren(
      ...botonesDe(barra.current!)
        .filter(({ hidden }) => hidden)
        .map(boton => {
          const copia = boton.cloneNode(true) as HTMLButtonElement;
          copia.hidden = false;
          copia.removeAttribute("id");
          copia.onclick = () => {
            menu.current!.hidePopover();
            boton.click();
          };
          return copia;
        }),
    );
  };

  return (
    <div className="acciones-linea">
      <div ref={barra} className="acciones-barra">
        {children}
      </div>
      <button ref={mas} type="button" className="btn mas-acciones" title="Más acciones" popoverTarget={id}>
        Más
        <Icono n="chevron" t={12} />
      </button>
      <div
        {...MENU_ACCIONES}
        ref={menu}
        id={id}
        onBeforeToggle={({ newState }) => newState === "open" && alAbrir()}
      />
    </div>
  );
}
