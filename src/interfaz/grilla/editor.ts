// El editor que se abre sobre una celda.

import type { ResultadoValidacion } from "@marevia/shared/texto/valores";
import { mostrarAviso } from "../nucleo/avisos";
import { partesMensaje, textoNoGuardado } from "../nucleo/formato";
import { sesionEdicion } from "../nucleo/pendientes";
import { crear } from "./dom";
import type { Paso } from "./seleccion";
import { abrirSugerencias } from "./sugerencias";

interface PedidoEditor {
  raiz: HTMLElement;
  /** El nodo de la celda; null mientras está fuera de la vista. */
  celda: () => HTMLElement | null;
  titulo: string;
  memo: boolean;
  numerica: boolean;
  /** Lo que había en la celda. */
  texto: string;
  /** La tecla que abrió el editor reemplaza a lo que había. */
  tecla: string | null;
  idLista: string;
  opciones: readonly string[];
  nombres?: readonly string[];
  /** Solo valen las opciones de la lista. */
  listaCerrada: boolean;
  leer: (texto: string) => ResultadoValidacion;
  /** `escribio`: el usuario tocó el texto, aunque haya quedado igual. */
  confirmar: (valor: string | number | null, escribio: boolean) => void;
  /** Sin dirección, la celda se queda donde está. */
  terminar: (direccion: Paso | null, devolverFoco: boolean) => void;
}

export interface EditorCelda {
  /**
   * Cierra el editor como si perdiera el foco: guarda lo válido y descarta con un aviso lo que no
   * lo es. Al vaciar, un valor no válido lo deja abierto y da falso.
   */
  cerrar(vaciando?: boolean): boolean;
  colocar(): void;
}

const BORDE = 2;

export function abrirEditor(pedido: PedidoEditor): EditorCelda {
  const { raiz, memo, titulo } = pedido;
  const marco = crear("div", "gr-editor-wrap");
  const entrada = crear(memo ? "textarea" : "input", memo ? "gr-editor gr-editor-memo" : "gr-editor");
  const mensaje = crear("div", "gr-editor-msg");
  mensaje.role = "alert";
  mensaje.hidden = true;
  entrada.ariaLabel = titulo;
  entrada.spellcheck = false;
  entrada.autocomplete = "off";
  entrada.classList.toggle("gr-num", pedido.numerica);
  entrada.value = pedido.tecla ?? pedido.texto;
  marco.append(entrada);
  raiz.append(marco, mensaje);

  let escribio = pedido.tecla !== null;
  let direccion: Paso | null = null;
  let conFoco = false;
  let ultimaCaja = new DOMRect();

  const lista =
    pedido.opciones.length > 0
      ? abrirSugerencias(
          entrada,
          pedido.idLista,
          { valores: pedido.opciones, nombres: pedido.nombres, cerrada: pedido.listaCerrada },
          opcion => {
            entrada.value = opcion;
            escribio = true;
            salir(null);
          },
        )
      : null;
  const leer = (): ResultadoValidacion => {
    const leido = pedido.leer(lista?.elegida() ?? entrada.value);
    // De un nombre que llevan varios códigos no se sabe cuál es.
    if ((leido.ok && !leido.aviso) || !escribio || !pedido.nombres || !lista?.porElegir()) return leido;
    return {
      ok: false,
      mensaje: `Hay varias opciones con "${entrada.value.trim()}". Elija una de la lista.`,
    };
  };

  function explicar(resultado: ResultadoValidacion) {
    mensaje.hidden = resultado.ok;
    marco.classList.toggle("gr-invalido", !resultado.ok);
    entrada.ariaInvalid = String(!resultado.ok);
    if (resultado.ok) return;
    const { principal, extra } = partesMensaje(resultado);
    mensaje.textContent = principal;
    if (extra) {
      const linea = crear("div", "gr-msg-extra");
      linea.textContent = extra;
      mensaje.append(linea);
    }
    colocar();
  }

  const sesion = sesionEdicion<string | number | null>({
    validar() {
      const resultado = leer();
      explicar(resultado);
      if (!resultado.ok) return { ok: false };
      if (resultado.aviso) mostrarAviso("aviso", resultado.aviso);
      return { ok: true, valor: resultado.valor };
    },
    retirar() {
      window.removeEventListener("resize", colocar);
      window.removeEventListener("scroll", colocar, true);
      lista?.retirar();
      mensaje.remove();
      marco.remove();
    },
    confirmar: valor => pedido.confirmar(valor, escribio),
    terminar: () => pedido.terminar(direccion, conFoco),
  });

  function salir(hacia: Paso | null): boolean {
    direccion = hacia;
    conFoco = true;
    const salio = sesion.confirmar();
    if (!salio) {
      direccion = null;
      conFoco = false;
      entrada.focus();
    }
    return salio;
  }

  function cerrar(vaciando = false): boolean {
    if (!sesion.abierta()) return true;
    const resultado = leer();
    if (resultado.ok) {
      // Imprimir o guardar desde fuera no saca de la grilla a quien estaba escribiendo en ella.
      conFoco = document.activeElement === entrada;
      return sesion.confirmar();
    }
    if (vaciando) {
      explicar(resultado);
      return false;
    }
    mostrarAviso("aviso", textoNoGuardado(titulo, partesMensaje(resultado).principal));
    return sesion.cancelar();
  }

  function colocar() {
    const celda = pedido.celda();
    for (const parte of [marco, mensaje, lista?.nodo]) parte?.classList.toggle("gr-fuera", celda === null);
    if (celda) ultimaCaja = celda.getBoundingClientRect();
    const hoja = raiz.getBoundingClientRect();
    let x = ultimaCaja.left - hoja.left;
    let y = ultimaCaja.top - hoja.top;
    if (memo) {
      // Crece con lo que dice: se corre para verse entero y, si no cabe en la hoja, se desplaza por dentro.
      entrada.style.maxHeight = `${hoja.height - 2 * BORDE}px`;
      y = Math.max(BORDE, Math.min(y, hoja.height - entrada.offsetHeight - BORDE));
      x = Math.max(BORDE, Math.min(x, hoja.width - entrada.offsetWidth - BORDE));
    } else {
      entrada.style.minWidth = `${ultimaCaja.width}px`;
      entrada.style.maxWidth = `${Math.max(ultimaCaja.width, hoja.width - x - 4)}px`;
      entrada.style.height = `${ultimaCaja.height}px`;
    }
    marco.style.translate = `${x}px ${y}px`;
    const caja = entrada.getBoundingClientRect();
    mensaje.style.left = `${caja.left}px`;
    const listaDebajo = lista?.colocar(caja);
    mensaje.style.top = `${listaDebajo ? caja.top - mensaje.offsetHeight - 2 : caja.bottom + 2}px`;
  }

  function alTeclear(evento: KeyboardEvent) {
    const { key } = evento;
    const orden = evento.ctrlKey || evento.metaKey;
    const atender = () => {
      evento.preventDefault();
      evento.stopPropagation();
    };
    if (orden && key.toLowerCase() === "s") {
      atender();
      // Con la celda guardada, el atajo de la ventana guarda la obra.
      if (salir(null)) window.dispatchEvent(new KeyboardEvent("keydown", evento));
    } else if (orden || evento.isComposing) {
      return;
    } else if (key === "Enter" && !(memo && evento.altKey)) {
      atender();
      salir("abajo");
    } else if (key === "Enter") {
      atender();
      entrada.setRangeText("\n", entrada.selectionStart ?? 0, entrada.selectionEnd ?? 0, "end");
      escribio = true;
    } else if (key === "Tab") {
      atender();
      salir(evento.shiftKey ? "izquierda" : "derecha");
    } else if (key === "Escape") {
      atender();
      conFoco = true;
      sesion.cancelar();
    } else if (key === "ArrowDown" || key === "ArrowUp") {
      const pasos = key === "ArrowDown" ? 1 : -1;
      if (lista) {
        atender();
        lista.mover(pasos);
        escribio = true;
      } else if (pedido.tecla !== null && !memo) {
        // Escribir y seguir con la flecha, como en una hoja de cálculo.
        atender();
        salir(pasos > 0 ? "abajo" : "arriba");
      }
    }
  }

  entrada.addEventListener("keydown", evento => alTeclear(evento as KeyboardEvent));
  entrada.addEventListener("input", () => {
    escribio = true;
    mensaje.hidden = true;
    marco.classList.remove("gr-invalido");
    lista?.filtrar(entrada.value);
    colocar();
  });
  entrada.addEventListener("blur", () => {
    // Ir a otra ventana a copiar un dato no termina la edición.
    if (document.activeElement !== entrada) cerrar();
  });
  window.addEventListener("resize", colocar);
  // También si corre la página que contiene la hoja.
  window.addEventListener("scroll", colocar, true);

  lista?.filtrar(pedido.tecla ?? "");
  colocar();
  entrada.focus({ preventScroll: true });
  if (pedido.tecla === null) entrada.select();
  return { cerrar, colocar };
}
