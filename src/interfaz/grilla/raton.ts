// El ratón sobre la hoja: elegir, arrastrar un rango y abrir el editor.

import { columnaEditable, reuneFilas } from "./celda";
import type { ControlGrilla } from "./control";
import { editorCelda, moverCelda } from "./edicion";
import { avisarQueNoSeEscribe } from "./no-se-escribe";
import { type Celda, unaCelda } from "./seleccion";
import { ID_FILA_NUEVA } from "./tipos";

const CADA_MS = 40;

export function atenderRaton(control: ControlGrilla): void {
  const { widget, datos } = control;
  const { marco } = widget;

  /** Sobre el número de fila se eligen filas enteras. */
  function elegir(celda: Celda, extiende: boolean) {
    const filasEnteras = celda.col < 0;
    const rango = filasEnteras
      ? { ancla: { fila: celda.fila, col: 0 }, foco: { fila: celda.fila, col: datos.columnas.length - 1 } }
      : unaCelda(celda);
    const ancla = extiende ? control.rango?.ancla : undefined;
    control.seleccionar(
      ancla ? { ancla: filasEnteras ? { fila: ancla.fila, col: 0 } : ancla, foco: rango.foco } : rango,
      { filasEnteras, mostrar: !filasEnteras },
    );
  }

  function arrastrar(inicio: Celda) {
    let punto: { x: number; y: number } | null = null;
    let ultima = inicio;
    const paso = () => {
      if (!punto) return;
      widget.empujar(punto.x, punto.y);
      const celda = widget.celdaEnPunto(punto.x, punto.y);
      if (!celda || (celda.fila === ultima.fila && celda.col === ultima.col)) return;
      ultima = celda;
      elegir({ fila: celda.fila, col: inicio.col < 0 ? -1 : Math.max(0, celda.col) }, true);
    };
    const mover = ({ clientX, clientY }: MouseEvent) => {
      punto = { x: clientX, y: clientY };
    };
    const reloj = setInterval(paso, CADA_MS);
    const soltar = () => {
      paso();
      clearInterval(reloj);
      window.removeEventListener("mousemove", mover);
      window.removeEventListener("mouseup", soltar);
    };
    window.addEventListener("mousemove", mover);
    window.addEventListener("mouseup", soltar);
  }

  /** Bajo la fila que se escribe está el lugar de la siguiente. */
  function elegirSiguiente() {
    control.editor?.cerrar();
    control.enfocar();
    if (datos.filaEnCurso) moverCelda(control, "abajo");
  }

  marco.addEventListener("mousedown", evento => {
    const celda = widget.celdaDe(evento.target);
    if (evento.button !== 0 || !(celda || widget.esFondo(evento.target))) return;
    evento.preventDefault();
    if (!celda) return elegirSiguiente();
    // Cerrar el editor puede traer datos que esperaban: la celda apuntada es la misma, no su lugar.
    const { id } = datos.filas[celda.fila]!;
    const campo = datos.columnas[celda.col]?.campo;
    control.editor?.cerrar();
    control.enfocar();
    celda.fila = datos.filas.findIndex(fila => fila.id === id);
    if (campo) celda.col = datos.columnas.findIndex(columna => columna.campo === campo);
    if (celda.fila < 0 || (campo && celda.col < 0)) return;
    // El «+» agrega: la fila que se escribía en su línea ya es otra.
    if (!campo && id === ID_FILA_NUEVA && datos.filaEnCurso) return elegirSiguiente();
    elegir(celda, evento.shiftKey);
    arrastrar(celda);
  });

  marco.addEventListener("dblclick", evento => {
    const celda = widget.celdaDe(evento.target);
    if (!celda || celda.col < 0) return;
    if (control.esEditable(celda)) editorCelda(control, celda);
    else if (columnaEditable(datos.columnas[celda.col]!) && !reuneFilas(datos.filas[celda.fila]!))
      avisarQueNoSeEscribe(control, celda);
  });
}
