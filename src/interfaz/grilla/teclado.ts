// El teclado sobre la hoja. Con un editor abierto, las teclas son suyas.

import { avisarSinLugar, escribe, SinLugar } from "../nucleo/sin-lugar";
import type { ControlGrilla } from "./control";
import { editorCelda, moverCelda } from "./edicion";
import { avisarQueNoSeEscribe } from "./no-se-escribe";
import { borrarCeldas } from "./portapapeles";
import { type Celda, type Direccion, dentro, destino, type Rango, unaCelda } from "./seleccion";
import { ID_FILA_NUEVA } from "./tipos";

const MOVIMIENTOS: Readonly<Record<string, Direccion>> = {
  ArrowUp: "arriba",
  ArrowDown: "abajo",
  ArrowLeft: "izquierda",
  ArrowRight: "derecha",
  Home: "inicio",
  End: "fin",
  PageUp: "arriba",
  PageDown: "abajo",
};

/** Sin nada elegido, piden una celda. */
const EDITAN = ["Tab", "Enter", "F2", "Delete", "Backspace"];
const ORIGEN: Celda = { fila: 0, col: 0 };

/** Con Ctrl se llega al borde de los datos. */
function hasta(control: ControlGrilla, desde: Celda, tecla: string, conCtrl: boolean): Celda {
  const { filas, columnas } = control.datos;
  const tamano = { filas: filas.length, columnas: columnas.length };
  const direccion = MOVIMIENTOS[tecla]!;
  if (conCtrl && tecla === "Home") return { fila: 0, col: 0 };
  if (conCtrl && tecla === "End") return { fila: tamano.filas - 1, col: tamano.columnas - 1 };
  const saltos = conCtrl
    ? Math.max(tamano.filas, tamano.columnas)
    : tecla.startsWith("Page")
      ? control.widget.filasPorPagina()
      : 1;
  return destino(desde, direccion, tamano, saltos);
}

/** Si la fila en que se estaba ya no se ve, la que ocupó su lugar. */
const dondeEstaba = ({ datos, ultimoLugar = ORIGEN }: ControlGrilla): Celda =>
  dentro(ultimoLugar, { filas: datos.filas.length, columnas: datos.columnas.length });

const volver = (control: ControlGrilla): void => control.seleccionar(unaCelda(dondeEstaba(control)));

function desplazar(control: ControlGrilla, evento: KeyboardEvent, conCtrl: boolean) {
  const { datos } = control;
  if (datos.filas.length === 0 || datos.columnas.length === 0) return;
  const simple = !conCtrl && !evento.shiftKey && evento.key.startsWith("Arrow");
  if (!control.rango && simple) return volver(control);
  if (simple && (evento.key === "ArrowUp" || evento.key === "ArrowDown")) {
    moverCelda(control, evento.key === "ArrowUp" ? "arriba" : "abajo");
    return control.widget.asomar(control.rango!.ancla);
  }
  const rango = control.rango ?? unaCelda(dondeEstaba(control));
  const foco = hasta(control, evento.shiftKey ? rango.foco : rango.ancla, evento.key, conCtrl);
  control.seleccionar({ ancla: evento.shiftKey ? rango.ancla : foco, foco });
  control.widget.asomar(foco);
  // La primera columna está fija: se ve aunque la hoja siga corrida.
  if (evento.key === "Home") control.scrollX(0);
}

function elegirTodo(control: ControlGrilla) {
  const { filas, columnas } = control.datos;
  if (filas.length === 0 || columnas.length === 0) return;
  const foco = { fila: filas.length - 1, col: columnas.length - 1 };
  control.seleccionar({ ancla: ORIGEN, foco }, { mostrar: false });
}

function elegirFilas(control: ControlGrilla, { ancla, foco }: Rango) {
  const col = control.datos.columnas.length - 1;
  control.seleccionar(
    { ancla: { fila: ancla.fila, col: 0 }, foco: { fila: foco.fila, col } },
    { filasEnteras: true, mostrar: false },
  );
}

/** En una hoja sin registros, lo escrito solo puede ser de la fila nueva. */
function elegirUnica(control: ControlGrilla) {
  const { filas, columnas } = control.datos;
  if (filas.length !== 1 || filas[0]!.id !== ID_FILA_NUEVA) return;
  const col = columnas.findIndex((_, i) => control.esEditable({ fila: 0, col: i }));
  if (col >= 0) control.seleccionar(unaCelda({ fila: 0, col }));
}

/** Da si la tecla era de la grilla. */
function atender(control: ControlGrilla, evento: KeyboardEvent, sinLugar: SinLugar): boolean {
  const { key, shiftKey } = evento;
  // En el teclado español, AltGr llega como Ctrl + Alt y escribe caracteres.
  const altGr = evento.getModifierState("AltGraph");
  const conCtrl = !altGr && (evento.ctrlKey || evento.metaKey);
  if (evento.altKey && !altGr) return false;

  const actua = MOVIMIENTOS[key] || EDITAN.includes(key) || escribe(evento);
  if (actua && !conCtrl && control.datos.filas.length > 0 && control.seFueLaElegida) {
    if (sinLugar.vuelve(evento)) volver(control);
    else avisarSinLugar();
    return true;
  }
  if (MOVIMIENTOS[key]) {
    desplazar(control, evento, conCtrl);
    return true;
  }
  if (conCtrl) {
    if (key.toLowerCase() !== "a") return false;
    elegirTodo(control);
    return true;
  }

  if (!control.rango && key.length === 1) elegirUnica(control);
  const activa = control.rango?.ancla;
  if (!activa) return false;
  if (key === " " && shiftKey) {
    elegirFilas(control, control.rango!);
    return true;
  }
  const editable = control.esEditable(activa);
  switch (key) {
    case "Escape":
      return true;
    case "Tab":
      moverCelda(control, shiftKey ? "izquierda" : "derecha");
      return true;
    case "Delete":
    case "Backspace":
      void borrarCeldas(control);
      return true;
    case "F2":
    case "Enter":
      if (editable) editorCelda(control, activa);
      else if (key === "Enter") moverCelda(control, "abajo");
      else avisarQueNoSeEscribe(control, activa);
      return true;
  }
  if (!editable) {
    if (key.length === 1 && key !== " ") avisarQueNoSeEscribe(control, activa);
    return false;
  }
  if (key.length === 1) {
    editorCelda(control, activa, key);
    return true;
  }
  // Una tilde o un teclado por composición terminan de escribirse ya dentro del editor.
  if (key === "Dead" || key === "Process") editorCelda(control, activa);
  return false;
}

export function atenderTeclado(control: ControlGrilla): void {
  const { marco } = control.widget;
  marco.setAttribute("aria-description", "Escape y después Tab: salir de la tabla.");
  // Tras Escape, Tab sigue por la página: lo elegido queda para los botones de la pantalla.
  let suelta = false;
  let sinLugar = new SinLugar();
  // También lo que se teclea en el editor de una celda.
  control.raiz.addEventListener("keydown", evento => sinLugar.anotar(evento), true);
  marco.addEventListener("pointerdown", () => {
    suelta = false;
    sinLugar = new SinLugar();
  });
  marco.addEventListener("keydown", evento => {
    // Lo que se teclea en un filtro es del filtro.
    if (control.editor || evento.target !== marco || evento.key === "Shift") return;
    const sale = suelta && (evento.key === "Tab" || evento.key === "Escape");
    suelta = evento.key === "Escape";
    if (sale) return;
    if (!atender(control, evento, sinLugar)) return;
    evento.preventDefault();
    evento.stopPropagation();
  });
}
