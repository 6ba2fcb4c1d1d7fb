// Las pestañas que llevan de una pantalla a las otras de su mismo asunto.
import { pestanasVigentes } from "../marco/fichas";
import { navegarA, useEstado } from "../nucleo/estado";
import { Pestanas } from "./Pestanas";

/** Pestañas que unen a las pantallas de un mismo asunto. */
export function PestanasHermanas() {
  const pantalla = useEstado(e => e.pantalla);
  const internacional = useEstado(e => e.modoInternacional);
  const grupo = pestanasVigentes(internacional).find(({ items }) => items.some(i => i.pantalla === pantalla));
  if (!grupo || grupo.items.length < 2) return null;
  return (
    <Pestanas
      rotulo="Vistas relacionadas"
      pestanas={grupo.items.map(item => ({ id: item.pantalla, titulo: item.etiqueta }))}
      actual={pantalla}
      alElegir={navegarA}
    />
  );
}
