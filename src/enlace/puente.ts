// Los pedidos de la página al programa y lo que este le devuelve: respuestas, vistas y avisos.
import {
  type AvisoVentana,
  CANALES_INVOKE,
  EVENTOS,
  type NombreEvento,
  type PuentePagina,
  type RespuestaIpc,
} from "@marevia/shared/programa/ipc";
import { aplicarCambio, type Cambio } from "./cambios";
import type { Cuadro, MensajeAPagina, MensajeDePagina } from "./mensajes";

interface Enlace {
  enviar(mensaje: MensajeDePagina): void;
  mostrarCuadro(cuadro: Cuadro | null): void;
}

type Oyente = (datos: never) => void;

const CANALES: ReadonlySet<unknown> = new Set(CANALES_INVOKE);

/** JSON no lleva bytes: los del primer nivel viajan aparte. */
function separarBytes(datos: unknown): { resto: unknown; bytes: [campo: string, valor: Uint8Array][] } {
  if (typeof datos !== "object" || datos === null || Array.isArray(datos)) return { resto: datos, bytes: [] };
  const campos = Object.entries(datos).map(([campo, valor]): [string, unknown] => [
    campo,
    valor instanceof ArrayBuffer ? new Uint8Array(valor) : valor,
  ]);
  const sonBytes = (par: [string, unknown]): par is [string, Uint8Array] => par[1] instanceof Uint8Array;
  const bytes = campos.filter(sonBytes);
  return {
    resto: bytes.length > 0 ? Object.fromEntries(campos.filter(par => !sonBytes(par))) : datos,
    bytes,
  };
}

/** Un reloj serviría, pero en una ventana minimizada solo corre una vez por segundo. */
const cederTurno = () =>
  new Promise<void>(seguir => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      seguir();
    };
    port2.postMessage(null);
  });

/** Múltiplo de 3: los trozos en base 64 se juntan sin relleno entre ellos. */
const TROZO = 3 * 0x8000;

/** El objeto que la página alcanza y la función con que el programa le entrega mensajes, en orden. */
export function crearPuente({ enviar, mostrarCuadro }: Enlace) {
  let ultimoPedido = 0;
  const esperas = new Map<number, (respuesta: RespuestaIpc) => void>();
  const oyentes = new Map<unknown, Set<Oyente>>(EVENTOS.map(evento => [evento, new Set()]));
  let vistas = new Map<string, unknown>();
  // Todas las vistas llevan casi la misma cabecera, con listas largas: una nueva parte de la última.
  let comun: { _cab?: unknown } = {};
  let gestion: unknown;
  // La página se suscribe cuando monta su raíz, después de cargar: los avisos de la obra que se
  // abrió con el programa llegan antes.
  let avisosSinOyente: AvisoVentana[] = [];

  const avisar = (evento: NombreEvento, datos: unknown) => {
    const suyos = oyentes.get(evento)!;
    if (evento === "aviso" && suyos.size === 0) avisosSinOyente.push(datos as AvisoVentana);
    for (const oyente of [...suyos]) {
      try {
        oyente(datos as never);
      } catch (error) {
        reportError(error);
      }
    }
  };

  const responder = (id: number, respuesta: RespuestaIpc) => {
    esperas.get(id)?.(respuesta);
    esperas.delete(id);
  };

  const verVista = (clave: string, cambio: Cambio, de = clave) => {
    const datos = aplicarCambio(vistas.get(de) ?? comun, cambio);
    vistas.set(clave, datos);
    const cabecera = (datos as typeof comun | null)?._cab;
    if (cabecera) comun = { _cab: cabecera };
    return datos;
  };

  const recibir = (mensaje: MensajeAPagina) => {
    switch (mensaje.clase) {
      case "respuesta":
        return responder(mensaje.id, mensaje.respuesta);
      case "vista": {
        const { id, clave, de, cambio } = mensaje;
        return responder(id, { ok: true, data: { clave, datos: verVista(clave, cambio, de) } });
      }
      case "gestion":
        gestion = aplicarCambio(gestion, mensaje.cambio);
        return responder(mensaje.id, { ok: true, data: gestion });
      case "evento":
        return avisar(mensaje.evento, mensaje.datos);
      case "calculo": {
        // Las que ya nadie tiene abiertas se olvidan, aquí y en el programa.
        const { ms, version } = mensaje;
        vistas = new Map(mensaje.vistas.map(([clave, cambio]) => [clave, verVista(clave, cambio)]));
        return avisar("calc:listo", { vistas: Object.fromEntries(vistas), ms, version });
      }
      case "cuadro":
        return mostrarCuadro(mensaje.cuadro);
    }
  };

  /** Una foto entera detendría la página medio segundo: entre trozo y trozo, atiende a quien escribe. */
  const enviarBytes = async (id: number, bytes: readonly [string, Uint8Array][]) => {
    for (const [campo, valor] of bytes) {
      for (let i = 0; i === 0 || i < valor.length; i += TROZO) {
        const trozo = btoa(String.fromCharCode(...valor.subarray(i, i + TROZO)));
        enviar({ clase: "bytes", id, campo, trozo });
        if (i + TROZO < valor.length) await cederTurno();
      }
    }
  };

  const puente: PuentePagina = Object.freeze({
    invoke(canal: string, datos?: unknown): Promise<RespuestaIpc> {
      if (!CANALES.has(canal)) {
        return Promise.resolve({ ok: false, error: `Canal no permitido: ${String(canal)}` });
      }
      const id = ++ultimoPedido;
      const { resto, bytes } = separarBytes(datos);
      const pedir = () => enviar({ clase: "pedir", id, canal, datos: resto });
      return new Promise((resolver, rechazar) => {
        if (bytes.length > 0) enviarBytes(id, bytes).then(pedir).catch(rechazar);
        else pedir();
        esperas.set(id, resolver);
      });
    },
    on(evento: string, alRecibir: Oyente): () => void {
      const suyos = oyentes.get(evento);
      if (!suyos) throw new Error(`Evento no permitido: ${String(evento)}`);
      // Cada suscripción es propia aunque repita la misma función.
      const propio: Oyente = datos => alRecibir(datos);
      suyos.add(propio);
      if (evento === "aviso" && avisosSinOyente.length > 0) {
        const guardados = avisosSinOyente;
        avisosSinOyente = [];
        queueMicrotask(() => {
          for (const aviso of guardados) avisar("aviso", aviso);
        });
      }
      return () => suyos.delete(propio);
    },
  });

  return { puente, recibir };
}
