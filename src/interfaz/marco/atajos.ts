// Atajos de teclado de toda la ventana.

import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { EVENTO_BUSCAR } from "../grilla/tipos";
import { abrirPanelIa, abrirParaPreguntar, hayAsistente } from "../kit/BotonIa";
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

/** Dos pasos que se llaman igual se dicen dos veces. */
let olvidarMovimiento = () => {};

async function moverHistorial(canal: "datos:deshacer" | "datos:rehacer", dicho: string) {
  // Lo último que se hizo es lo escrito, aunque aún esté por guardarse. Lo que no se pudo guardar ya se avisó.
  await vaciarPendientes().catch(() => {});
  anotarMovimiento();
  const etiqueta = await invocarConAviso<string>(canal);
  if (!etiqueta) return;
  olvidarMovimiento();
  olvidarMovimiento = mostrarAviso("info", `${dicho}: ${etiqueta}`);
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

interface Atajo {
  /** Como la da el teclado. */
  tecla: string;
  mayus?: boolean;
  /** Lo que hace, como se lee en la Ayuda. */
  dice: string;
  hacer: () => unknown;
  /** Dentro de un campo de texto, la tecla es del campo. */
  historial?: true;
  /** Solo rige donde hay asistente. */
  ia?: true;
}

const deshacer = () => moverHistorial("datos:deshacer", "Deshecho");
const rehacer = () => moverHistorial("datos:rehacer", "Rehecho");

/** Con Ctrl, o con la tecla de comando. Al mismo atajo le basta una línea en la Ayuda: la primera. */
export const ATAJOS: readonly Atajo[] = [
  { tecla: "s", dice: "Guardar la obra", hacer: guardar },
  { tecla: "s", mayus: true, dice: "Guardar la obra con otro nombre", hacer: guardarComo },
  { tecla: "z", dice: "Deshacer el último cambio", hacer: deshacer, historial: true },
  { tecla: "y", dice: "Rehacerlo", hacer: rehacer, historial: true },
  { tecla: "z", mayus: true, dice: "Rehacerlo", hacer: rehacer, historial: true },
  { tecla: "f", dice: "Buscar en la pantalla", hacer: buscarAqui },
  { tecla: "g", dice: "Buscar en la pantalla", hacer: buscarAqui },
  { tecla: "p", dice: "Guardar en PDF el informe de la pantalla", hacer: imprimir },
  {
    tecla: "enter",
    dice: "Abrir o cerrar el asistente",
    hacer: () => (leerEstado().iaAbierto ? abrirPanelIa(false) : abrirParaPreguntar()),
    ia: true,
  },
];

function accionDe(evento: KeyboardEvent): (() => unknown) | undefined {
  const pulsada = evento.key.toLowerCase();
  const suyos = ATAJOS.filter(({ tecla }) => tecla === pulsada);
  const atajo = suyos.find(({ mayus = false }) => mayus === evento.shiftKey) ?? suyos[0];
  if (!atajo || (atajo.historial && sinHistorial(evento)) || (atajo.ia && !hayAsistente(leerEstado())))
    return undefined;
  return atajo.hacer;
}

export function atenderAtajo(evento: KeyboardEvent): void {
  // AltGr llega como Ctrl+Alt: es una letra, no un atajo.
  const orden = (evento.ctrlKey || evento.metaKey) && !evento.altKey;
  const accion = evento.key === "F3" ? buscarAqui : orden && accionDe(evento);
  if (!accion) return;
  evento.preventDefault();
  void accion();
}
