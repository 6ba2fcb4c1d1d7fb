// La lista que se despliega bajo una celda con opciones.

import { normaliza } from "../../common/valores";
import { crear } from "./dom";

// Más de estas no se leen: se sigue escribiendo.
const MAX_VISIBLES = 100;

export interface Sugerencias {
  /** Deja las que contienen el texto. */
  filtrar(texto: string): void;
  mover(pasos: number): void;
  /** La resaltada, que es la que se toma al confirmar. */
  elegida(): string | null;
  colocar(caja: DOMRect): void;
  retirar(): void;
}

/**
 * `cerrada`: solo valen las opciones de la lista, y basta escribir el comienzo de una.
 */
export function abrirSugerencias(
  entrada: HTMLElement,
  id: string,
  opciones: readonly string[],
  cerrada: boolean,
  alElegir: (opcion: string) => void,
): Sugerencias {
  const lista = crear("div", "gr-sugerencias");
  lista.id = id;
  lista.role = "listbox";
  const buscables = opciones.map(normaliza);
  let visibles: string[] = [];
  let elegida = -1;

  // Con el ratón se elige sin quitar el foco a la celda.
  lista.addEventListener("mousedown", evento => {
    evento.preventDefault();
    const i = [...lista.children].indexOf(evento.target as Element);
    if (visibles[i] !== undefined) alElegir(visibles[i]);
  });
  entrada.role = "combobox";
  entrada.ariaAutoComplete = "list";
  entrada.setAttribute("aria-controls", id);

  function resaltar(i: number) {
    lista.children[elegida]?.setAttribute("aria-selected", "false");
    elegida = i;
    const opcion = lista.children[i];
    opcion?.setAttribute("aria-selected", "true");
    opcion?.scrollIntoView({ block: "nearest" });
    if (opcion) entrada.setAttribute("aria-activedescendant", opcion.id);
    else entrada.removeAttribute("aria-activedescendant");
  }

  return {
    filtrar(texto) {
      const buscado = normaliza(texto);
      visibles = [];
      let empieza = -1;
      for (let i = 0; i < opciones.length && visibles.length < MAX_VISIBLES; i++) {
        if (!buscables[i]!.includes(buscado)) continue;
        const exacta = buscables[i] === buscado;
        if (exacta || (empieza < 0 && buscado && buscables[i]!.startsWith(buscado)))
          empieza = visibles.length;
        visibles.push(opciones[i]!);
      }
      lista.replaceChildren(
        ...visibles.map((opcion, i) => {
          const nodo = crear("div", "gr-sugerencia");
          nodo.role = "option";
          nodo.id = `${id}-${i}`;
          nodo.textContent = opcion;
          return nodo;
        }),
      );
      lista.hidden = visibles.length === 0;
      entrada.ariaExpanded = String(!lista.hidden);
      elegida = -1;
      resaltar(cerrada ? empieza : -1);
    },
    mover(pasos) {
      const ultima = visibles.length - 1;
      if (ultima >= 0) resaltar(Math.max(0, Math.min(elegida + pasos, ultima)));
    },
    elegida: () => visibles[elegida] ?? null,
    colocar({ left, top, bottom, width }) {
      if (!lista.isConnected) document.body.append(lista);
      const cabeAbajo = window.innerHeight - bottom >= Math.min(lista.scrollHeight, lista.offsetHeight) + 4;
      lista.style.minWidth = `${width}px`;
      lista.style.left = `${Math.min(left, window.innerWidth - lista.offsetWidth - 4)}px`;
      lista.style.top = `${cabeAbajo ? bottom + 1 : top - lista.offsetHeight - 1}px`;
    },
    retirar: () => lista.remove(),
  };
}
