// La lista que se despliega bajo una celda con opciones.

import { memorizar } from "@marevia/shared/base/memorizar";
import { normaliza } from "@marevia/shared/texto/valores";
import { crear } from "./dom";

// Más de estas no se leen: se sigue escribiendo.
const MAX_VISIBLES = 100;

export interface Sugerencias {
  nodo: HTMLElement;
  /** Deja las que contienen el texto. */
  filtrar(texto: string): void;
  /** Falso si no hay ninguna. */
  mover(pasos: number): boolean;
  /** La resaltada, que es la que se toma al confirmar. */
  elegida(): string | null;
  /** Lo escrito está en varias y ninguna está resaltada. */
  porElegir(): boolean;
  /** Cierto si se ve debajo de la caja. */
  colocar(caja: DOMRect): boolean;
  retirar(): void;
}

interface Opciones {
  valores: readonly string[];
  /** Qué es cada código: se lee a su lado y también sirve para hallarlo. */
  nombres?: readonly string[];
  /** Basta escribir el comienzo de una, o el nombre de un código. */
  cerrada: boolean;
  /** Si ninguna coincide, la lista lo dice, y esto después. */
  siFalta?: string | undefined;
}

// Una obra grande ofrece miles de códigos: se preparan una vez, no en cada tecla.
const comparables = memorizar((textos: readonly string[]): readonly string[] => textos.map(normaliza));
const SIN_NOMBRES: readonly string[] = [];

/** «vale 012» no es el vale 008 del movimiento 012: un número va en el dato de la palabra que lo precede, o empieza el suyo. */
const enSuDato = (opcion: string, palabras: readonly string[]): boolean =>
  palabras.every((palabra, i) => {
    const previa = palabras[i - 1];
    if (!previa || !/^\d/.test(palabra)) return true;
    return opcion
      .split(" · ")
      .some(dato => dato.startsWith(palabra) || (dato.includes(previa) && dato.includes(palabra)));
  });

const separado = (texto: string): string => ` ${texto.replace(/[^\p{L}\p{N}]+/gu, " ")}`;

/**
 * La que se escribió entera o, si no, la única que coincide: entre varias, elige el usuario.
 * Con «e» coincide Equipo, que empieza así, y no Material.
 */
function laDicha(
  buscado: string,
  halladas: readonly number[],
  dato: (i: number) => string,
): number | undefined {
  const palabras = buscado.split(/\s+/);
  const pruebas = [
    (i: number) => dato(i).split(" · ").includes(buscado),
    (i: number) => palabras.every(palabra => separado(dato(i)).includes(separado(palabra))),
    () => true,
  ];
  for (const prueba of pruebas) {
    const suyas = halladas.filter(prueba);
    if (suyas.length > 0)
      return suyas.length === 1 && enSuDato(dato(suyas[0]!), palabras) ? suyas[0] : undefined;
  }
  return undefined;
}

/** Las que llevan todas las palabras. Primero el código escrito, los que empiezan así, el nombre escrito y los que empiezan así. */
export function ordenarOpciones(
  { valores, nombres = SIN_NOMBRES }: Opciones,
  texto: string,
): { visibles: number[]; mejor: number } {
  const buscado = normaliza(texto);
  const palabras = buscado.split(/\s+/);
  const puestos: number[][] = [[], [], [], [], []];
  const dichos = comparables(nombres);
  comparables(valores).forEach((codigo, i) => {
    const nombre = dichos[i] ?? "";
    const todo = `${codigo} ${nombre}`;
    if (!palabras.every(palabra => todo.includes(palabra))) return;
    // Quien escribe 3 quiere el índice 03, no el 30.
    if (codigo === buscado || codigo === `0${buscado}`) puestos[0]!.push(i);
    else if (codigo.startsWith(buscado)) puestos[1]!.push(i);
    else if (!nombre.startsWith(buscado)) puestos[4]!.push(i);
    // Tras el nombre entero viene, si acaso, su unidad.
    else puestos[/^( ·|$)/.test(nombre.slice(buscado.length)) ? 2 : 3]!.push(i);
  });
  const [exactas, empiezan] = puestos as [number[], number[]];
  // Una lista sin nombres es corta y se lee en su orden.
  const halladas = nombres.length > 0 ? puestos.flat() : puestos.flat().sort((a, b) => a - b);
  const visibles = halladas.slice(0, MAX_VISIBLES);
  // Medio código no elige al que se le parece: sería otro recurso con otro precio.
  const medioCodigo = nombres.length > 0 && empiezan.length > 0;
  const dato = (i: number) => `${comparables(valores)[i]} · ${dichos[i] ?? ""}`;
  const mejor = exactas[0] ?? (medioCodigo ? undefined : laDicha(buscado, halladas, dato));
  return { visibles, mejor: buscado && mejor !== undefined ? visibles.indexOf(mejor) : -1 };
}

/** Entre cuántas hay que elegir. */
export const parecidas = (texto: string, valores: readonly string[], nombres?: readonly string[]): number =>
  ordenarOpciones({ valores, nombres, cerrada: true }, texto).visibles.length;

export function abrirSugerencias(
  entrada: HTMLElement,
  id: string,
  opciones: Opciones,
  alElegir: (opcion: string) => void,
): Sugerencias {
  const { valores, nombres, cerrada, siFalta } = opciones;
  const lista = crear("div", "gr-sugerencias");
  lista.id = id;
  lista.role = "listbox";
  let visibles: string[] = [];
  let elegida = -1;

  // Con el ratón se elige sin quitar el foco a la celda.
  lista.addEventListener("mousedown", evento => {
    evento.preventDefault();
    const opcion = (evento.target as Element).closest(".gr-sugerencia");
    const valor = opcion && visibles[[...lista.children].indexOf(opcion)];
    if (valor) alElegir(valor);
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

  function nodoDe(opcion: number, i: number) {
    const nodo = crear("div", "gr-sugerencia");
    nodo.role = "option";
    nodo.id = `${id}-${i}`;
    const partes = [valores[opcion]!, ...(nombres?.slice(opcion, opcion + 1) ?? [])];
    for (const parte of partes) nodo.append(Object.assign(crear("span", ""), { textContent: parte }));
    return nodo;
  }

  return {
    nodo: lista,
    filtrar(texto) {
      const { visibles: halladas, mejor } = ordenarOpciones(opciones, texto);
      visibles = halladas.map(i => valores[i]!);
      lista.replaceChildren(...halladas.map(nodoDe));
      if (visibles.length === 0 && siFalta !== undefined)
        lista.append(`Nada coincide con «${texto.trim()}». ${siFalta}`);
      lista.hidden = !lista.hasChildNodes();
      entrada.ariaExpanded = String(!lista.hidden);
      elegida = -1;
      resaltar(cerrada ? mejor : -1);
    },
    mover(pasos) {
      const ultima = visibles.length - 1;
      if (ultima >= 0) resaltar(Math.max(0, Math.min(elegida + pasos, ultima)));
      return ultima >= 0;
    },
    elegida: () => visibles[elegida] ?? null,
    porElegir: () => elegida < 0 && visibles.length > 1,
    colocar({ left, top, bottom, width }) {
      if (!lista.isConnected) document.body.append(lista);
      const cabeAbajo = window.innerHeight - bottom >= Math.min(lista.scrollHeight, lista.offsetHeight) + 4;
      lista.style.minWidth = `${width}px`;
      lista.style.left = `${Math.min(left, window.innerWidth - lista.offsetWidth - 4)}px`;
      lista.style.top = `${cabeAbajo ? bottom + 1 : top - lista.offsetHeight - 1}px`;
      return cabeAbajo && !lista.hidden;
    },
    retirar: () => lista.remove(),
  };
}
