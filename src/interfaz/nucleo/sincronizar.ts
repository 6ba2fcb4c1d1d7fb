// Poner la obra al día con la nube, desde cualquier pantalla.
import { textoConteo } from "./formato";
import { invocarConAviso, vaciarConAviso } from "./peticiones";
import { cumplida } from "./puente";

export async function sincronizar(): Promise<void> {
  if (!(await vaciarConAviso())) return;
  await invocarConAviso("sync:ahora", {}, ({ conflictos }) => {
    if (conflictos === 0) return "La obra está al día con la nube.";
    // Lo rechazado se lee en Conflictos, con su motivo.
    cumplida("rechazo");
    return `La obra está al día con la nube. En Nube hay ${textoConteo(conflictos, "conflicto", "conflictos")} por revisar.`;
  });
}
