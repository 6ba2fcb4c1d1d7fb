// Atajos de teclado de toda la ventana.

import type { EstadoObra } from "../../common/ipc";
import { EVENTO_BUSCAR } from "../grilla/tipos";
import { abrirPanelIa } from "../kit/BotonIa";
import { hayDialogo } from "../kit/foco";
import { mostrarAviso } from "../nucleo/avisos";
import { leerEstado } from "../nucleo/estado";
import { anotarMovimiento } from "../nucleo/historial";
import { guardarObraComo } from "../nucleo/navegar";
import { vaciarPendientes } from "../nucleo/pendientes";
import { exportarPdf, invocarConAviso, vaciarConAviso } from "../nucleo/peticiones";
import { FICHAS_PANTALLA } from "./fichas";

const CAMPOS_DE_TEXTO =
  'input:not([type="checkbox"], [type="radio"], [type="range"]), textarea, [contenteditable="true"]';

/** Dentro de un campo, deshacer y rehacer son del propio campo; detrás de un diálogo, no se vería qué cambió. */
const sinHistorial = ({ target }: KeyboardEvent) =>
  (target instanceof Element && target.matches(CAMPOS_DE_TEXTO)) || hayDialogo();

async function guardar() {
  if (!(await vaciarConAviso()) || !leerEstado().obra.abierta) return;
  await invocarConAviso<EstadoObra>("obra:guardar", undefined, "Obra guardada.");
}

async function guardarComo() {
  if (leerEstado().obra.abierta) await guardarObraComo();
  else await vaciarConAviso();
}

async function moverHistorial(canal: "datos:deshacer" | "datos:rehacer", dicho: string) {
  // Lo último que se hizo es lo escrito, aunque aún esté por guardarse. Lo que no se pudo guardar ya se avisó.
  await vaciarPendientes().catch(() => {});
  anotarMovimiento();
  const etiqueta = await invocarConAviso<string>(canal);
  if (etiqueta) mostrarAviso("info", `${dicho}: ${etiqueta}`);
}

async function imprimir() {
  const { pantalla } = leerEstado();
  const reporte = FICHAS_PANTALLA.find(({ id }) => id === pantalla)?.pdf;
  if (reporte) await exportarPdf(reporte);
}

/** El buscador del navegador solo vería las filas dibujadas, y diría que las demás no existen. */
function buscarAqui() {
  const aqui = [...document.querySelectorAll(".velo")].at(-1) ?? document.querySelector(".pantalla");
  const entrada = aqui?.querySelector<HTMLInputElement>('input[type="search"]');
  if (entrada) {
    entrada.focus();
    entrada.select();
    return;
  }
  const grilla = document.activeElement?.closest(".grilla") ?? aqui?.querySelector(".grilla");
  grilla?.dispatchEvent(new Event(EVENTO_BUSCAR, { bubbles: true }));
}

function accionDe(evento: KeyboardEvent): (() => unknown) | undefined {
  const tecla = evento.key.toLowerCase();
  const { shiftKey } = evento;
  switch (tecla) {
    case "s":
      return shiftKey ? guardarComo : guardar;
    case "z":
      if (sinHistorial(evento)) return undefined;
      return () =>
        shiftKey ? moverHistorial("datos:rehacer", "Rehecho") : moverHistorial("datos:deshacer", "Deshecho");
    case "y":
      return sinHistorial(evento) ? undefined : () => moverHistorial("datos:rehacer", "Rehecho");
    case "enter":
      return () => abrirPanelIa(!leerEstado().iaAbierto);
    case "f":
    case "g":
      return buscarAqui;
    case "p":
      return imprimir;
    default:
      return undefined;
  }
}

export function atenderAtajo(evento: KeyboardEvent): void {
  // AltGr llega como Ctrl+Alt: es una letra, no un atajo.
  const orden = (evento.ctrlKey || evento.metaKey) && !evento.altKey;
  const accion = evento.key === "F3" ? buscarAqui : orden && accionDe(evento);
  if (!accion) return;
  evento.preventDefault();
  void accion();
}
