import {
  type AvisoVentana,
  CANALES_INVOKE,
  EVENTOS,
  type NombreEvento,
  type PuentePagina,
  type RespuestaIpc,
} from "../common/ipc";
import { aplicarCambio, type Cambio } from "./cambios";
import type { Cuadro, MensajeAPagina, MensajeDePagina } from "./mensajes";

interface Enlace {
  enviar(mensaje: MensajeDePagina): void;
  mostrarCuadro(cuadro: Cuadro | null): void;
}

type Oyente = (datos: never) => void;

const CANALES: ReadonlySet<unknown> = new Set(CANALES_INVOKE);

/** JSON no lleva bytes: los del primer nivel viajan aparte, en base 64. */
function separarBytes(datos: unknown): Pick<MensajeDePagina & { clase: "pedir" }, "datos" | "bytes"> {
  if (typeof datos !== "object" || datos === null || Array.isArray(datos)) return { datos };
  const bytes: Record<string, string> = {};
  const resto: Record<string, unknown> = {};
  for (const [campo, valor] of Object.entries(datos)) {
    if (valor instanceof ArrayBuffer) bytes[campo] = base64(new Uint8Array(valor));
    else if (valor instanceof Uint8Array) bytes[campo] = base64(valor);
    else resto[campo] = valor;
  }
  return Object.keys(bytes).length > 0 ? { datos: resto, bytes } : { datos };
}

function base64(bytes: Uint8Array): string {
  const TROZO = 0x8000;
  let texto = "";
  for (let i = 0; i < bytes.length; i += TROZO) {
    texto += String.fromCharCode(...bytes.subarray(i, i + TROZO));
  }
  return btoa(texto);
}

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

  const verVista = (clave: string, cambio: Cambio) => {
    const datos = aplicarCambio(vistas.get(clave) ?? comun, cambio);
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
        const { id, clave, cambio } = mensaje;
        return responder(id, { ok: true, data: { clave, datos: verVista(clave, cambio) } });
      }
      case "gestion":
        gestion = aplicarCambio(gestion, mensaje.cambio);
        return responder(mensaje.id, { ok: true, data: gestion });
      case "evento":
        return avisar(mensaje.evento, mensaje.datos);
      case "calculo": {
        // Las que ya nadie tiene abiertas se olvidan, aquí y en el programa.
        vistas = new Map(mensaje.vistas.map(([clave, cambio]) => [clave, verVista(clave, cambio)]));
        return avisar("calc:listo", { vistas: Object.fromEntries(vistas), ms: mensaje.ms });
      }
      case "cuadro":
        return mostrarCuadro(mensaje.cuadro);
    }
  };

  const puente: PuentePagina = Object.freeze({
    invoke(canal: string, datos?: unknown): Promise<RespuestaIpc> {
      if (!CANALES.has(canal)) {
        return Promise.resolve({ ok: false, error: `Canal no permitido: ${String(canal)}` });
      }
      const id = ++ultimoPedido;
      return new Promise(resolver => {
        enviar({ clase: "pedir", id, canal, ...separarBytes(datos) });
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
