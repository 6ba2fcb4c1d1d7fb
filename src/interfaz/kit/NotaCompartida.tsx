// La nota que dice qué datos de una obra compartida no suben a la nube.
import { useEstado } from "../nucleo/estado";

/** De una obra compartida, lo que se queda en cada equipo. */
export function NotaCompartida({ que }: { que: string }) {
  const compartida = useEstado(e => !!e.obra.nube?.obraId);
  return (
    compartida && (
      <p className="banda">
        En una obra compartida, {que} no suben a la nube: cada equipo tiene las que agregó.
      </p>
    )
  );
}
