// Cambiar la descripción (el nombre) de un título o de una partida en Metrados.
import { useBorrador } from "../../../nucleo/borrador";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import type { NodoMetrados } from "../datos";
import { esPartida } from "./nodos";

/** La descripción de un título o de una partida; se guarda al salir de ella. */
export function CampoDescripcion({ nodo, editable }: { nodo: NodoMetrados; editable: boolean }) {
  const { id, desc } = nodo;
  const que = esPartida(nodo) ? "partida" : "título";
  const guardar = (escrita: string) =>
    escrita.trim() !== "" &&
    guardarEnTabla("partidas", [{ id, desc: escrita.trim() }], `Editar ${que}`, true);
  const { local, cambiar, vaciar, estado, ref } = useBorrador(desc, guardar, null, id);
  return (
    <input
      ref={ref}
      className="met-desc"
      aria-label={esPartida(nodo) ? "Descripción de la partida" : "Descripción del título"}
      title={local}
      aria-invalid={estado === "error" || undefined}
      disabled={!editable}
      value={local}
      onChange={evento => cambiar(evento.target.value)}
      onBlur={vaciar}
      onKeyDown={evento => {
        if (evento.key === "Enter" && !evento.nativeEvent.isComposing) evento.currentTarget.blur();
      }}
    />
  );
}
