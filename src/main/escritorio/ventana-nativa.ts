// Una ventana del programa: su tamaño, su lugar en la pantalla, su título y cómo se cierra.
import type { Protocol } from "devtools-protocol";
import type { Marco, OpcionesVentanaNativa, SucesosVentana } from "./contrato";
import type { Navegador, PaginaAbierta } from "./navegador";
import { type EntornoPagina, PaginaNavegador } from "./pagina";
import type { VentanaSaliente } from "./salida";
import { Sucesos } from "./sucesos";

type Limites = Protocol.Browser.Bounds;

interface EntornoVentana extends EntornoPagina {
  navegador(): Promise<Navegador>;
  /** La ventana no pudo abrirse. */
  alFallar(error: unknown): void;
}

const TRAS_CAIDA =
  "El navegador se cerró de golpe y Marevia volvió a abrir la ventana. Lo que había hecho está guardado.";

/** Parte de la ventana que debe quedar a la vista para poder arrastrarla. */
const ASIDERO = 80;
/** La de su título, que algunos sistemas ponen por fuera. */
const BARRA_DEL_SISTEMA = 40;

/** De «#rrggbb». */
function colorDe(texto: string): Protocol.DOM.RGBA {
  const valor = Number.parseInt(texto.slice(1), 16);
  return { r: valor >> 16, g: (valor >> 8) & 255, b: valor & 255 };
}

export class VentanaNavegador extends Sucesos<SucesosVentana> implements VentanaSaliente {
  readonly pagina: PaginaNavegador;
  destruida = false;
  #limites: Limites = {};
  #titulo: string;
  #navegador: Navegador | null = null;
  #idVentana = 0;
  /** Si el navegador cae mientras se abre, la ventana se pide otra vez y este intento ya no cuenta. */
  #intento = 0;
  #consultando: Promise<boolean> | null = null;

  constructor(
    readonly opciones: OpcionesVentanaNativa,
    private readonly entorno: EntornoVentana,
  ) {
    super();
    const { x, y, w, h } = opciones.marco;
    this.#limites = { left: x, top: y, width: w, height: h, windowState: "normal" };
    this.#titulo = opciones.titulo;
    this.pagina = new PaginaNavegador(entorno, direccion => void this.#abrir(direccion));
    this.pagina.al("cargada", () => {
      this.titulo(this.#titulo);
    });
    this.pagina.al("cierrePedido", () => this.cerrar());
    this.pagina.al("tamanoCambiado", () => void this.#respetarMinimo());
  }

  get maximizada(): boolean {
    return this.#limites.windowState === "maximized" || this.#limites.windowState === "fullscreen";
  }

  get minimizada(): boolean {
    return this.#limites.windowState === "minimized";
  }

  get marco(): Marco {
    const { left = 0, top = 0, width = 0, height = 0 } = this.#limites;
    return { x: left, y: top, w: width, h: height };
  }

  titulo(texto: string): void {
    this.#titulo = texto;
    const expression = `document.title = ${JSON.stringify(texto)}`;
    void this.pagina.sesion?.send("Runtime.evaluate", { expression }).catch(() => {});
  }

  mostrar(): void {
    if (this.minimizada) this.restaurar();
  }

  restaurar(): void {
    void this.#cambiarLimites({ windowState: "normal" });
  }

  enfocar(): void {
    void this.pagina.sesion?.send("Page.bringToFront").catch(() => {});
  }

  cerrar(): void {
    void this.pedirCierre();
  }

  pedirCierre(): Promise<boolean> {
    this.#consultando ??= this.#consultarCierre().finally(() => {
      this.#consultando = null;
    });
    return this.#consultando;
  }

  destruir(): void {
    if (this.destruida) return;
    const { objetivo } = this.pagina;
    if (objetivo) void this.#navegador?.cerrarPagina(objetivo);
    this.desaparecer();
  }

  /** La página ya no existe, se haya pedido o no. */
  desaparecer(): void {
    if (this.destruida) return;
    this.destruida = true;
    this.pagina.desconectar();
    this.pagina.quitarCuadro();
    this.emitir("cerrada", undefined);
  }

  /** Vuelve a abrirla donde estaba, en un navegador nuevo. */
  reabrir(): void {
    this.pagina.desconectar();
    this.pagina.recargar();
    const terminar = this.pagina.al("cargada", () => {
      terminar();
      this.pagina.enviar("aviso", { tipo: "info", texto: TRAS_CAIDA });
    });
  }

  async #consultarCierre(): Promise<boolean> {
    if (this.destruida) return true;
    await this.#leerLimites();
    if (!this.consultar("cerrar")) return false;
    this.destruir();
    return true;
  }

  async #abrir(direccion: string): Promise<void> {
    const intento = ++this.#intento;
    const vigente = () => intento === this.#intento && !this.destruida;
    let abierta: PaginaAbierta | undefined;
    try {
      const navegador = await this.entorno.navegador();
      abierta = await navegador.abrirPagina(direccion);
      if (!vigente()) {
        await navegador.cerrarPagina(abierta.objetivo);
        return;
      }
      this.#navegador = navegador;
      await Promise.all([this.#colocar(abierta), this.pagina.conectar(abierta, navegador.version.userAgent)]);
    } catch (error) {
      if (!vigente()) return;
      // Quien la cerró antes de que mostrara nada ya sabe por qué no se abre.
      if (!abierta?.sesion.cerrada) this.entorno.alFallar(error);
      this.destruir();
    }
  }

  async #colocar({ sesion, objetivo }: PaginaAbierta): Promise<void> {
    const { conexion } = this.#navegador!;
    // Antes que nada: la página que llega se ve de este color desde que reemplaza a la vacía.
    const color = colorDe(this.opciones.fondo);
    await sesion.send("Emulation.setDefaultBackgroundColorOverride", { color });
    const { windowId } = await conexion.send("Browser.getWindowForTarget", { targetId: objetivo });
    this.#idVentana = windowId;
    const { left, top, width = 0, height = 0 } = this.#limites;
    const { screenInfos } = await sesion
      .send("Emulation.getScreenInfos")
      .catch(() => ({ screenInfos: [] as Protocol.Emulation.ScreenInfo[] }));
    // El marco guardado puede ser de un monitor que ya no está.
    const suya = screenInfos.find(
      pantalla =>
        left !== undefined &&
        top !== undefined &&
        left + width - ASIDERO > pantalla.availLeft &&
        left + ASIDERO < pantalla.availLeft + pantalla.availWidth &&
        top >= pantalla.availTop &&
        top + ASIDERO < pantalla.availTop + pantalla.availHeight,
    );
    const pantalla = suya ?? screenInfos.find(({ isPrimary }) => isPrimary) ?? screenInfos[0];
    const { availWidth = width, availHeight = height + BARRA_DEL_SISTEMA } = pantalla ?? {};
    const cabe = availHeight - BARRA_DEL_SISTEMA;
    if (width > availWidth || height > cabe) {
      // Lo que quedara fuera de una pantalla chica no se podría leer ni pulsar.
      await this.#cambiarLimites({
        ...{ left: pantalla!.availLeft, top: pantalla!.availTop + BARRA_DEL_SISTEMA },
        ...{ width: Math.min(width, availWidth), height: Math.min(height, cabe) },
      });
      await this.#cambiarLimites({ windowState: "maximized" });
    } else {
      await this.#cambiarLimites({ width, height });
      if (suya) await this.#cambiarLimites({ left, top });
    }
    if (this.opciones.mostrar === false) await this.#cambiarLimites({ windowState: "minimized" });
  }

  async #respetarMinimo(): Promise<void> {
    await this.#leerLimites();
    const { width = 0, height = 0, windowState } = this.#limites;
    const { w, h } = this.opciones.minimo;
    if (windowState !== "normal" || (width >= w && height >= h)) return;
    await this.#cambiarLimites({ width: Math.max(width, w), height: Math.max(height, h) });
  }

  async #cambiarLimites(bounds: Limites): Promise<void> {
    await this.#navegador?.conexion
      .send("Browser.setWindowBounds", { windowId: this.#idVentana, bounds })
      .catch(() => {});
    await this.#leerLimites();
  }

  async #leerLimites(): Promise<void> {
    const leidos = await this.#navegador?.conexion
      .send("Browser.getWindowBounds", { windowId: this.#idVentana }, { timeout: 2000 })
      .catch(() => null);
    if (leidos) this.#limites = leidos.bounds;
  }
}
