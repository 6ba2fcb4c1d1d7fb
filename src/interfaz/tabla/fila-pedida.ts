// La fila que pide quien llega a una pantalla por un enlace.

import type { FilaGrilla } from "../grilla/tipos";
import type { ParametrosPantalla } from "../nucleo/estado";

const CON_SU_CODIGO = ["cod", "num", "numero", "doc"] as const;

/** Por su id, por uno de los códigos que el enlace nombra o, si no hay ninguno, por su período. */
export function filaPedida(
  { fila, codigos, per }: ParametrosPantalla,
  filas: readonly FilaGrilla[],
): string | null {
  const nombrados = Array.isArray(codigos) ? codigos : [];
  const pedida =
    filas.find(({ id }) => id === fila) ??
    filas.find(suya => CON_SU_CODIGO.some(campo => nombrados.includes(suya[campo]))) ??
    filas.find(suya => typeof per === "number" && suya.per === per);
  return pedida?.id ?? null;
}
