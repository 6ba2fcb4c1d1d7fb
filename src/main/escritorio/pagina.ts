// La página que muestra una ventana: cargarla, hablar con ella y decidir a dónde puede navegar.
import type { NombreEvento, RespuestaIpc } from "@marevia/shared/programa/ipc";
import type { Protocol } from "devtools-protocol";
import {
  type Cuadro,
  ENVIAR,
  type MensajeDePagina,
  RECIBIR,
  type RespuestaCuadro,
} from "../../enlace/mensajes";
import type { Sesion } from "./conexion";
import type { Invocacion, Pagina, SucesosPagina } from "./contrato";
import { aApp, aWeb } from "./direcciones";
import type { PaginaAbierta } from "./navegador";
import { Sucesos } from "./sucesos";
import { Transporte } from "./transporte";

export interface EntornoPagina {
  /** Guion del puente, que corre antes que la página. */
  puente: string;
  atender(invocacion: Invocacion): Promise<RespuestaIpc>;
}

interface SucesosInternos extends SucesosPagina {
  /** El usuario quiere cerrar la ventana. */
  cierrePedido: undefined;
  tamanoCambiado: undefined;
}

/** El aviso de salida llega pegado a la navegación que lo causa; sin ella es un cierre. */
const CAUSA_RECIENTE_MS = 1000;

let ultimaPagina = 0;

export class PaginaNavegador extends Sucesos<SucesosInternos> implements Pagina {
  readonly id = ++ultimaPagina;
  cargando = false;
  /** Dirección pedida con `cargar`. */
  #destino = "";
  #direccion = "";
  #abierta: PaginaAbierta | null = null;
  #transporte: Transporte | null = null;
  #documento = 0;
  /** Bytes que ya llegaron de pedidos que aún se están enviando, por pedido y campo. */
  readonly #trozos = new Map<number, Record<string, Buffer[]>>();
  /** Envíos que esperan al puente del documento que está cargando. */
  #retenidos: ((transporte: Transporte) => void)[] = [];
  #cuadro: { cuadro: Cuadro; responder: (respuesta: RespuestaCuadro) => void } | null = null;
  #navegacionPedida = 0;
  /** La navegación es nuestra: la página se va sin preguntar. */
  #navegando = false;
  #permitir: (direccion: string) => boolean = () => true;
  #pedirVentana: (direccion: string) => void = () => {};

  constructor(
    private readonly entorno: EntornoPagina,
    private readonly abrir: (direccion: string) => void,
  ) {
    super();
  }

  get objetivo(): string | null {
    return this.#abierta?.objetivo ?? null;
  }

  get sesion(): Sesion | null {
    return this.#abierta?.sesion ?? null;
  }

  cargar(direccion: string): void {
    this.#destino = aWeb(direccion);
    this.cargando = true;
    if (this.#abierta) void this.#navegar();
    else this.abrir(this.#destino);
  }

  recargar(): void {
    this.cargar(aApp(this.#destino));
  }

  enviar(evento: NombreEvento, datos: unknown): void {
    this.#entregar(transporte => transporte.evento(evento, datos));
  }

  async llamar(funcion: string): Promise<unknown> {
    const expresion = `(async () => {
      try { return { valor: await globalThis[${JSON.stringify(funcion)}]?.() } }
      catch (error) { return { error: String(error?.message ?? error) } }
    })()`;
    const respuesta = await this.sesion
      ?.send("Runtime.evaluate", { expression: expresion, awaitPromise: true, returnByValue: true })
      .catch(() => null);
    const resultado = respuesta?.result.value as { valor?: unknown; error?: string } | undefined;
    if (resultado?.error !== undefined) throw new Error(resultado.error);
    return resultado?.valor;
  }

  filtrarNavegacion(permitir: (direccion: string) => boolean): void {
    this.#permitir = permitir;
  }

  alPedirVentana(accion: (direccion: string) => void): void {
    this.#pedirVentana = accion;
  }

  /** Si la página puede cargar ese documento. */
  admite(direccion: string): boolean {
    return this.#permitir(aApp(direccion));
  }

  mensajeGrande(numero: number): Promise<Buffer> | undefined {
    return this.#transporte?.grande(numero);
  }

  /** Muestra un cuadro modal sobre la página hasta que el usuario responde o se quita. */
  preguntar(cuadro: Cuadro): Promise<RespuestaCuadro> {
    return new Promise(resolver => {
      this.#cuadro = { cuadro, responder: resolver };
      this.#transporte?.cuadro(cuadro);
    });
  }

  quitarCuadro(): void {
    this.#responderCuadro({ boton: this.#cuadro?.cuadro.alCerrar ?? 0 });
    this.#transporte?.cuadro(null);
  }

  /** La página ya no existe. */
  desconectar(): void {
    this.#abierta = null;
    this.#transporte = null;
    this.#retenidos = [];
    this.#documento++;
  }

  /** Prepara una página recién abierta y la deja correr. */
  async conectar(abierta: PaginaAbierta, agente: string): Promise<void> {
    this.#abierta = abierta;
    this.cargando = true;
    const { sesion } = abierta;
    this.#escuchar(sesion);
    await Promise.all([
      sesion.send("Page.enable"),
      sesion.send("Runtime.enable"),
      sesion.send("Runtime.addBinding", { name: ENVIAR }),
      sesion.send("Page.addScriptToEvaluateOnNewDocument", { source: this.entorno.puente }),
      sesion.send("Emulation.setUserAgentOverride", { userAgent: agente, acceptLanguage: "es-PE" }),
      // Vale para todo el proceso de la página: en la segunda ventana ya está puesto y se niega.
      sesion.send("Emulation.setLocaleOverride", { locale: "es-PE" }).catch(() => {}),
      sesion.send("Runtime.runIfWaitingForDebugger"),
    ]);
    if (abierta.vacia) await this.#navegar();
  }

  #escuchar(sesion: Sesion): void {
    const principal = this.#abierta!.objetivo;
    const contextos = new Set<number>();
    sesion.on("Runtime.executionContextCreated", ({ context }) => {
      if (context.auxData.frameId === principal) contextos.add(context.id);
    });
    sesion.on("Runtime.executionContextsCleared", () => contextos.clear());
    sesion.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (name !== ENVIAR || !contextos.has(executionContextId)) return;
      this.#recibir(JSON.parse(payload), executionContextId);
    });
    sesion.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== principal) return;
      this.#direccion = aApp(frame.url);
      this.#navegacionPedida = 0;
    });
    sesion.on("Page.navigatedWithinDocument", () => {
      this.#navegacionPedida = 0;
    });
    const anotarNavegacion = ({ frameId }: { frameId: string }) => {
      if (frameId === principal) this.#navegacionPedida = performance.now();
    };
    sesion.on("Page.frameRequestedNavigation", anotarNavegacion);
    sesion.on("Page.frameStartedNavigating", anotarNavegacion);
    sesion.on("Page.loadEventFired", () => this.#alCargar());
    sesion.on("Page.javascriptDialogOpening", dialogo => this.#alPedirSalida(dialogo));
    sesion.on("Page.windowOpen", ({ url }) => this.#pedirVentana(url));
    sesion.on("Inspector.targetCrashed", () => {
      this.#transporte = null;
      // Las respuestas que esperaba la página caída no son para la que la reemplaza.
      this.#documento++;
      this.cargando = true;
      void this.#navegar();
    });
  }

  async #navegar(): Promise<void> {
    this.#navegando = true;
    await this.sesion?.send("Page.navigate", { url: this.#destino }).catch(() => {});
    this.#navegando = false;
  }

  #alCargar(): void {
    if (!this.#direccion.startsWith("app:")) {
      if (!this.#navegando) void this.#navegar();
      return;
    }
    if (this.#abierta?.vacia) {
      // Sin esto se podría volver atrás, a la página vacía.
      this.#abierta.vacia = false;
      void this.sesion?.send("Page.resetNavigationHistory").catch(() => {});
    }
    // El navegador solo pide confirmar la salida si hubo alguna acción del usuario en la página.
    void this.sesion?.send("Runtime.evaluate", { expression: "0", userGesture: true }).catch(() => {});
    this.cargando = false;
    this.emitir("cargada", undefined);
  }

  #alPedirSalida({ type }: Protocol.Page.JavascriptDialogOpeningEvent): void {
    if (type !== "beforeunload") return;
    // Se responde siempre en el acto: mientras tanto el navegador muestra su propia pregunta.
    void this.sesion?.send("Page.handleJavaScriptDialog", { accept: this.#navegando }).catch(() => {});
    const porNavegacion = performance.now() - this.#navegacionPedida < CAUSA_RECIENTE_MS;
    this.#navegacionPedida = 0;
    if (!this.#navegando && !porNavegacion) this.emitir("cierrePedido", undefined);
  }

  #recibir(mensaje: MensajeDePagina, contexto: number): void {
    switch (mensaje.clase) {
      case "lista":
        void this.#estrenar(contexto);
        break;
      case "pedir":
        void this.#atender(mensaje);
        break;
      case "bytes":
        this.#guardarTrozo(mensaje);
        break;
      case "recogido":
        this.#transporte?.recogido(mensaje.numero);
        break;
      case "ventana":
        this.#pedirVentana(mensaje.direccion);
        break;
      case "tamano":
        this.emitir("tamanoCambiado", undefined);
        break;
      case "cuadro":
        this.#responderCuadro(mensaje);
    }
  }

  /** Toma la entrada del puente de un documento nuevo y le entrega lo retenido. */
  async #estrenar(contexto: number): Promise<void> {
    const documento = ++this.#documento;
    const { sesion } = this.#abierta!;
    this.#transporte = null;
    this.#trozos.clear();
    const entrada = await sesion
      .send("Runtime.evaluate", {
        contextId: contexto,
        expression: `(() => { const recibir = ${RECIBIR}; delete globalThis.${RECIBIR}; return recibir; })()`,
      })
      .catch(() => null);
    const objectId = entrada?.result.objectId;
    if (!objectId || documento !== this.#documento) return;
    const transporte = new Transporte(mensaje => {
      void sesion
        .send("Runtime.callFunctionOn", {
          objectId,
          functionDeclaration: "function (mensaje) { this(mensaje); }",
          arguments: [{ value: mensaje }],
        })
        .catch(() => {});
    });
    this.#transporte = transporte;
    if (this.#cuadro) transporte.cuadro(this.#cuadro.cuadro);
    for (const envio of this.#retenidos.splice(0)) envio(transporte);
  }

  #entregar(envio: (transporte: Transporte) => void): void {
    if (this.#transporte) envio(this.#transporte);
    else if (this.cargando) this.#retenidos.push(envio);
  }

  #guardarTrozo({ id, campo, trozo }: MensajeDePagina & { clase: "bytes" }): void {
    const campos = this.#trozos.get(id) ?? {};
    this.#trozos.set(id, campos);
    (campos[campo] ??= []).push(Buffer.from(trozo, "base64"));
  }

  async #atender({ id, canal, datos }: MensajeDePagina & { clase: "pedir" }): Promise<void> {
    const documento = this.#documento;
    const binarios = Object.entries(this.#trozos.get(id) ?? {}).map(([campo, trozos]) => [
      campo,
      Buffer.concat(trozos),
    ]);
    this.#trozos.delete(id);
    const respuesta = await this.entorno.atender({
      pagina: this.id,
      direccion: this.#direccion,
      canal,
      datos: binarios.length > 0 ? { ...(datos as object), ...Object.fromEntries(binarios) } : datos,
    });
    if (documento !== this.#documento) return;
    this.#entregar(transporte => transporte.respuesta(id, canal, respuesta));
  }

  #responderCuadro(respuesta: RespuestaCuadro): void {
    const abierto = this.#cuadro;
    this.#cuadro = null;
    abierto?.responder(respuesta);
  }
}
