// Lo que se impide al navegador en la ventana: sus atajos de teclado, su menú y abrir un archivo soltado.
import type { MensajeDePagina } from "./mensajes";

/** Teclas del navegador que una ventana del programa no tiene; con Ctrl o ⌘, y también con Mayús. */
const TECLAS_CON_CTRL = new Set(["n", "t", "w", "r", "u", "o", "p", "j", "h"]);

function esTeclaDelNavegador(tecla: KeyboardEvent): boolean {
  const nombre = tecla.key.toLowerCase();
  if (nombre === "f5" || nombre === "f12") return true;
  if (!tecla.ctrlKey && !tecla.metaKey) return false;
  return TECLAS_CON_CTRL.has(nombre) || (tecla.shiftKey && (nombre === "i" || nombre === "c"));
}

function esEditable(destino: EventTarget | null): boolean {
  return (
    destino instanceof HTMLElement &&
    (destino.isContentEditable || destino.matches("input, textarea")) &&
    !destino.matches("[type=checkbox], [type=radio], [type=button]")
  );
}

/** Quita de la página lo que el navegador haría por su cuenta; los atajos del programa siguen llegando. */
export function ponerGuardias(enviar: (mensaje: MensajeDePagina) => void): void {
  const pedirVentana = (direccion: string) => {
    enviar({ clase: "ventana", direccion: new URL(direccion, location.href).href });
  };

  // Sin este aviso el navegador cierra la ventana sin preguntar al programa.
  addEventListener("beforeunload", suceso => suceso.preventDefault());

  addEventListener(
    "keydown",
    tecla => {
      if (esTeclaDelNavegador(tecla)) tecla.preventDefault();
    },
    true,
  );

  // Un archivo soltado donde nadie lo espera abriría ese archivo en lugar del programa.
  const rechazarArrastre = (arrastre: DragEvent) => {
    if (arrastre.defaultPrevented) return;
    arrastre.preventDefault();
    if (arrastre.dataTransfer) arrastre.dataTransfer.dropEffect = "none";
  };
  addEventListener("dragover", rechazarArrastre);
  addEventListener("drop", rechazarArrastre);

  // El menú del navegador ofrece recargar e inspeccionar; en los campos ofrece copiar y pegar.
  addEventListener("contextmenu", suceso => {
    if (!esEditable(suceso.target) && String(getSelection()) === "") suceso.preventDefault();
  });

  // Sin un máximo, el navegador deja escribir años de seis cifras.
  addEventListener("focusin", ({ target }) => {
    if (target instanceof HTMLInputElement && target.type === "date") target.max ||= "9999-12-31";
  });

  window.open = direccion => {
    if (direccion) pedirVentana(String(direccion));
    return null;
  };
  const alPulsarEnlace = (pulsacion: MouseEvent) => {
    const enlace = pulsacion.target instanceof Element && pulsacion.target.closest("a[href]");
    if (!(enlace instanceof HTMLAnchorElement)) return;
    const { button, ctrlKey, metaKey, shiftKey } = pulsacion;
    if (enlace.target !== "_blank" && button !== 1 && !ctrlKey && !metaKey && !shiftKey) return;
    if (pulsacion.defaultPrevented || button === 2) return;
    pulsacion.preventDefault();
    pedirVentana(enlace.href);
  };
  addEventListener("click", alPulsarEnlace);
  addEventListener("auxclick", alPulsarEnlace);

  let medida: ReturnType<typeof setTimeout> | undefined;
  addEventListener("resize", () => {
    clearTimeout(medida);
    medida = setTimeout(() => enviar({ clase: "tamano" }), 250);
  });
}
