// Los botones del asistente de IA, cuándo aparecen, y abrir o cerrar su panel.
import { flushSync } from "react-dom";
import { type EstadoApp, fijarEstado, useEstado } from "../nucleo/estado";
import { invocar } from "../nucleo/puente";
import { Boton, type PropsBoton } from "./Boton";
import { hayDialogo } from "./foco";

/** Lo ofrece el servidor al que se conecta este equipo, y la obra abierta lo permite. Sin él, nada lo nombra. */
export const hayAsistente = ({ sync, obra }: Pick<EstadoApp, "sync" | "obra">): boolean =>
  sync.ia === true && obra.abierta && obra.iaActiva;

export function BotonIa(props: Pick<PropsBoton, "chico" | "onClick" | "disabled" | "title" | "children">) {
  const activa = useEstado(hayAsistente);
  return activa ? <Boton icono="ia" {...props} /> : null;
}

/** Abre o cierra el panel del asistente y lo recuerda para el próximo inicio. */
export function abrirPanelIa(abierto: boolean): void {
  fijarEstado({ iaAbierto: abierto });
  invocar("app:settings:set", { iaPanelAbierto: abierto }).catch(() => {});
}

/** Quien lo abre a mano va a preguntar: lo que teclee enseguida no debe caer en la pantalla. */
export function abrirParaPreguntar(): void {
  // Una celda a medio escribir termina en su hoja: a ella se vuelve al cerrarlo.
  const celda = document.activeElement?.closest(".gr-editor-wrap");
  celda?.closest("[data-grid]")?.querySelector<HTMLElement>(".gr-marco")?.focus({ preventScroll: true });
  flushSync(() => abrirPanelIa(true));
  if (!hayDialogo()) document.getElementById("ia-pregunta")?.focus();
}
