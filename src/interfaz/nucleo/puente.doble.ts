// Un proceso principal de mentira para las pruebas: anota lo pedido y responde lo que se le diga.

import type { RespuestaIpc } from "@marevia/shared/programa/ipc";

type Respuesta = RespuestaIpc | Promise<RespuestaIpc>;

export const bien = (data: unknown = null): RespuestaIpc => ({ ok: true, data });
export const mal = (error: string, codigo?: string, detalle?: unknown): RespuestaIpc => ({
  ok: false,
  error,
  codigo,
  detalle,
});

export function ponerPuente(responder: (canal: string, datos: unknown) => Respuesta = () => bien()) {
  const pedidos: [canal: string, datos: unknown][] = [];
  const oyentes = new Map<string, (datos: unknown) => void>();
  const vantrel = {
    invoke: async (canal: string, datos: unknown) => {
      pedidos.push([canal, datos]);
      return responder(canal, datos);
    },
    on: (evento: string, alRecibir: (datos: unknown) => void) => {
      oyentes.set(evento, alRecibir);
      return () => oyentes.delete(evento);
    },
  };
  Object.assign(globalThis, { vantrel });
  return {
    pedidos,
    canales: () => pedidos.map(([canal]) => canal),
    emitir: (evento: string, datos: unknown) => oyentes.get(evento)?.(datos),
  };
}

/** Deja correr las promesas que ya pueden resolverse. */
export const asentar = () => new Promise(resolve => setTimeout(resolve));
