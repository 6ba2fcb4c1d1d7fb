// El cuadro de diálogo con que el programa pregunta o avisa: sus botones, su lista para elegir y su estilo.
import type { Cuadro, RespuestaCuadro } from "./mensajes";

const ESTILO = `
  :host { all: initial; }
  :host(.velo) { cursor: progress; }
  section { font: 14px/1.45 Inter, "Segoe UI", system-ui, sans-serif; color: #1c2733; background: #fff;
    width: min(560px, 90vw); padding: 20px 24px; border-radius: 10px; box-shadow: 0 12px 40px #0005; }
  :host(.oscuro) section { color: #e8edf3; background: #1f2935; }
  h1 { font-size: 16px; margin: 0 0 8px; }
  p { margin: 0 0 16px; white-space: pre-line; overflow-wrap: anywhere; }
  ul { margin: 0 0 12px; padding: 4px; max-height: 45vh; overflow: auto; list-style: none;
    border: 1px solid #8a97a6; border-radius: 7px; }
  li button { display: flex; justify-content: space-between; gap: 16px; width: 100%; border: 0; text-align: left; }
  li small { flex: none; opacity: .75; font-variant-numeric: tabular-nums; }
  li button:hover { background: #1f5fae22; }
  input { font: inherit; box-sizing: border-box; width: 100%; padding: 7px 10px; margin: 0 0 16px; color: inherit;
    background: transparent; border: 1px solid #8a97a6; border-radius: 7px; }
  footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; }
  button { font: inherit; padding: 7px 14px; border-radius: 7px; border: 1px solid #8a97a6; color: inherit;
    background: transparent; cursor: pointer; }
  button.principal { color: #fff; background: #1f5fae; border-color: #1f5fae; }
  button:focus-visible { outline: 2px solid #6aa5ec; outline-offset: 2px; }
`;

function elemento<E extends keyof HTMLElementTagNameMap>(nombre: E, texto = ""): HTMLElementTagNameMap[E] {
  const nuevo = document.createElement(nombre);
  nuevo.textContent = texto;
  return nuevo;
}

/**
 * Cuadro modal del programa sobre la página. Su contenido queda fuera del alcance de la página, y
 * solo lo responde una acción del usuario.
 */
export function crearCuadros(responder: (respuesta: RespuestaCuadro) => void) {
  let abierto: HTMLDialogElement | null = null;

  const quitar = () => {
    const anterior = abierto;
    abierto = null;
    anterior?.close();
    anterior?.remove();
  };

  const elegir = (respuesta: RespuestaCuadro) => {
    quitar();
    responder(respuesta);
  };

  const boton = (texto: string, alPulsar: () => void) => {
    const nuevo = elemento("button", texto);
    nuevo.addEventListener("click", pulsacion => {
      // El segundo clic de un doble clic es de la lista anterior.
      if (pulsacion.isTrusted && pulsacion.detail < 2) alPulsar();
    });
    return nuevo;
  };

  const dibujar = (
    { mensaje, detalle, botones, porDefecto, alCerrar, lista, notas, nombre }: Cuadro,
    anfitrion: HTMLElement,
  ) => {
    const seccion = elemento("section");
    const pie = elemento("footer");
    const campo = elemento("input");
    seccion.append(elemento("h1", mensaje), elemento("p", detalle));
    if (lista) {
      const elementos = elemento("ul");
      lista.forEach((texto, posicion) => {
        const fila = elemento("li");
        const suyo = boton(texto, () =>
          elegir({ boton: porDefecto, elemento: posicion, nombre: campo.value }),
        );
        suyo.append(elemento("small", notas?.[posicion]));
        suyo.autofocus = posicion === 0 && porDefecto === alCerrar;
        fila.append(suyo);
        elementos.append(fila);
      });
      seccion.append(elementos);
    }
    if (nombre !== undefined) {
      campo.value = nombre;
      campo.autofocus = true;
      campo.addEventListener("keydown", tecla => {
        if (tecla.isTrusted && tecla.key === "Enter") elegir({ boton: porDefecto, nombre: campo.value });
      });
      seccion.append(campo);
    }
    botones.forEach((texto, posicion) => {
      const propio = boton(texto, () => elegir({ boton: posicion, nombre: campo.value }));
      if (posicion === porDefecto) {
        // Cancelar recibe el foco ante lo que destruye, pero no es la acción.
        if (posicion !== alCerrar) propio.className = "principal";
        propio.autofocus = nombre === undefined && !lista;
      }
      // Como en las ventanas de la página: cancelar primero y la acción al final.
      pie.prepend(propio);
    });
    seccion.append(pie);
    anfitrion.attachShadow({ mode: "closed" }).append(elemento("style", ESTILO), seccion);
  };

  return (cuadro: Cuadro | null): void => {
    quitar();
    if (!cuadro) return;
    const propio = elemento("dialog");
    const anfitrion = elemento("div");
    const preguntando = cuadro.botones.length > 0;
    propio.style.cssText = "border:0;padding:0;background:transparent;overflow:visible";
    propio.setAttribute("aria-label", cuadro.titulo);
    anfitrion.className = document.documentElement.dataset.tema ?? "";
    if (preguntando) dibujar(cuadro, anfitrion);
    propio.append(anfitrion);
    // Escape responde como el cierre del cuadro; un velo no se quita con el teclado.
    propio.addEventListener("close", () => {
      if (abierto !== propio) return;
      if (preguntando) elegir({ boton: cuadro.alCerrar });
      else propio.showModal();
    });
    document.documentElement.append(propio);
    abierto = propio;
    propio.showModal();
  };
}
