import { type EstadoApp, fijarEstado, useEstado } from "../nucleo/estado";
import { invocar } from "../nucleo/puente";
import { Boton, type PropsBoton } from "./Boton";

/** Lo ofrece el servidor al que se conecta este equipo; sin él, nada lo nombra. */
export const hayAsistente = ({ sync }: Pick<EstadoApp, "sync">): boolean => sync.ia === true;

/** No se muestra en una obra que tiene el asistente apagado. */
export function BotonIa(props: Pick<PropsBoton, "chico" | "onClick" | "disabled" | "title" | "children">) {
  const activa = useEstado(e => hayAsistente(e) && e.obra.iaActiva !== false);
  return activa ? <Boton icono="ia" {...props} /> : null;
}

/** Abre o cierra el panel del asistente y lo recuerda para el próximo inicio. */
export function abrirPanelIa(abierto: boolean): void {
  fijarEstado({ iaAbierto: abierto });
  invocar("app:settings:set", { iaPanelAbierto: abierto }).catch(() => {});
}
