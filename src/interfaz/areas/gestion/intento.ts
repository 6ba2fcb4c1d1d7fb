// Si la respuesta de una operación se pierde, pudo haberse hecho: repetirla lleva el mismo id, y no se hace dos veces.
import type { Entrada } from "@marevia/shared/gestion/modelo-lectores";

interface Pedida {
  accion: string;
  tabla?: string;
  datos: Entrada;
}
type Operacion = Pedida & { id: string };

/** Los que no respondieron, del primero al último. */
let intentos: { contenido: string; operacion: Operacion }[] = [];
let enFormulario = false;

export const hayIntentos = (): boolean => intentos.length > 0;

/**
 * La misma mientras se repita lo mismo. `registros` son los de la lista donde se guarda: si un intento ya creó el suyo,
 * lo que se corrigió después en el formulario es de ese y no de otro más.
 */
export function intentar(pedida: Pedida, registros: readonly { readonly id: string }[]): Operacion {
  const contenido = JSON.stringify(pedida);
  const ultimo = intentos.at(-1);
  if (ultimo?.contenido === contenido) return ultimo.operacion;
  const creado =
    enFormulario && registros.find(({ id }) => intentos.some(({ operacion }) => operacion.id === id));
  const datos = creado && !pedida.datos.id ? { ...pedida.datos, id: creado.id } : pedida.datos;
  const operacion = { ...pedida, datos, id: crypto.randomUUID() };
  intentos.push({ contenido, operacion });
  return operacion;
}

/** Ya respondió, o se empieza otra: lo mismo pedido de nuevo es otra operación. */
export function terminarIntento(abreFormulario = false): void {
  intentos = [];
  enFormulario = abreFormulario;
}
