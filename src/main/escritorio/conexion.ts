// Lo que se habla con el navegador por la tubería con que se lanzó.
import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping";

type Ordenes = ProtocolMapping.Commands;

interface Mensaje {
  id?: number;
  sessionId?: string;
  method?: keyof ProtocolMapping.Events;
  // biome-ignore lint/suspicious/noExplicitAny: cada orden y cada aviso traen lo suyo.
  params?: any;
  // biome-ignore lint/suspicious/noExplicitAny: ver arriba.
  result?: any;
  error?: { message: string };
}

const PLAZO_MS = 180_000;
let ultimaOrden = 0;

/** Las órdenes a una página y sus avisos. */
export class Sesion extends EventEmitter<ProtocolMapping.Events & { cerrada: [] }> {
  readonly #esperas = new Map<number, (respuesta: Mensaje) => void>();
  cerrada = false;

  constructor(
    protected readonly escribir: (mensaje: Mensaje) => void,
    private readonly sessionId?: string,
  ) {
    super();
  }

  send<O extends keyof Ordenes>(
    method: O,
    params?: Ordenes[O]["paramsType"][0],
    { timeout = PLAZO_MS } = {},
  ): Promise<Ordenes[O]["returnType"]> {
    return new Promise((resolver, rechazar) => {
      const id = ++ultimaOrden;
      const responder = ({ result, error }: Mensaje) => {
        clearTimeout(plazo);
        this.#esperas.delete(id);
        if (error) rechazar(new Error(`Protocol error (${method}): ${error.message}`));
        else resolver(result);
      };
      const plazo = setTimeout(responder, timeout, { error: { message: "Timed out" } });
      this.#esperas.set(id, responder);
      if (this.cerrada) responder(CERRADA);
      else this.escribir({ id, method: method as never, params, sessionId: this.sessionId });
    });
  }

  recibir(mensaje: Mensaje): void {
    if (mensaje.id) this.#esperas.get(mensaje.id)?.(mensaje);
    else this.emit(mensaje.method!, mensaje.params);
  }

  /** Lo que esperaba respuesta ya no la tendrá. */
  cerrar(): void {
    if (this.cerrada) return;
    this.cerrada = true;
    for (const responder of this.#esperas.values()) responder(CERRADA);
    this.emit("cerrada");
  }
}

const CERRADA: Mensaje = { error: { message: "Target closed" } };

/** Las órdenes al navegador mismo, y una sesión por cada página a la que se une. */
export class Conexion extends Sesion {
  readonly #sesiones = new Map<string, Sesion>();

  constructor(salida: Writable, entrada: Readable) {
    super(mensaje => salida.write(`${JSON.stringify(mensaje)}\0`));
    // De la muerte del navegador avisa su proceso.
    salida.on("error", () => {});
    entrada.on("error", () => {}).once("close", () => this.cerrar());
    let partes: string[] = [];
    entrada.setEncoding("utf8").on("data", (trozo: string) => {
      const [final, ...siguientes] = trozo.split("\0");
      partes.push(final!);
      for (const siguiente of siguientes) {
        const mensaje = partes.join("");
        partes = [siguiente];
        // Cada uno en su turno: quien recibe una respuesta alcanza a escuchar los avisos que la siguen.
        setImmediate(() => this.#repartir(JSON.parse(mensaje)));
      }
    });
  }

  sesion(id: string): Sesion {
    return this.#sesiones.get(id)!;
  }

  override cerrar(): void {
    for (const sesion of this.#sesiones.values()) sesion.cerrar();
    super.cerrar();
  }

  #repartir(mensaje: Mensaje): void {
    const { method, params, sessionId } = mensaje;
    if (method === "Target.attachedToTarget") {
      this.#sesiones.set(params.sessionId, new Sesion(this.escribir, params.sessionId));
    } else if (method === "Target.detachedFromTarget") {
      this.#sesiones.get(params.sessionId)?.cerrar();
      this.#sesiones.delete(params.sessionId);
    }
    (sessionId ? this.#sesiones.get(sessionId) : this)?.recibir(mensaje);
  }
}
