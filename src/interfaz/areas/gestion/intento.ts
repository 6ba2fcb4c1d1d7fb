// Si la respuesta de una operación se pierde, pudo haberse hecho: repetirla lleva el mismo id, y no se hace dos veces.

let ultimo: { contenido: string; id: string } | null = null;

/** El mismo mientras se repita lo mismo. */
export function idDelIntento(operacion: object): string {
  const contenido = JSON.stringify(operacion);
  if (ultimo?.contenido !== contenido) ultimo = { contenido, id: crypto.randomUUID() };
  return ultimo.id;
}

/** Ya respondió, o se empieza otra: lo mismo pedido de nuevo es otra operación. */
export const terminarIntento = (): void => void (ultimo = null);
