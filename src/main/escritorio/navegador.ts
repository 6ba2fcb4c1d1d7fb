// El navegador que muestra las ventanas: abrir páginas en él, cerrarlo y saber si se cayó.
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import type { Readable, Writable } from "node:stream";
import type { Protocol } from "devtools-protocol";
import { Conexion, type Sesion } from "./conexion";
import { lanzarNavegador, type NavegadorLanzado, type OpcionesNavegador } from "./lanzar";
import { Sucesos } from "./sucesos";

/** Una página recién abierta, detenida antes de su primer documento. */
export interface PaginaAbierta {
  sesion: Sesion;
  /** Identifica a la página y a su marco principal. */
  objetivo: string;
  /** Ya muestra un documento vacío: falta llevarla al suyo. */
  vacia: boolean;
}

interface SucesosNavegador {
  /** La página ya no existe. */
  paginaCerrada: string;
  /** El proceso terminó sin que se lo pidiéramos. */
  perdido: undefined;
}

const PLAZO_ABRIR_MS = 30_000;

/** Un proceso de navegador gobernado por su tubería; nunca abre un puerto. */
export class Navegador extends Sucesos<SucesosNavegador> {
  readonly #esperas = new Map<string, (abierta: PaginaAbierta | null) => void>();
  #cerrando = false;
  /** La ventana con que arrancó, hasta que alguien la pide. */
  #primera: Promise<PaginaAbierta | null> | null = null;

  private constructor(
    private readonly lanzado: NavegadorLanzado,
    private readonly invisible: boolean,
    readonly conexion: Conexion,
    readonly version: Protocol.Browser.GetVersionResponse,
  ) {
    super();
    const { proceso } = lanzado;
    proceso.once("exit", () => {
      process.off("exit", this.#matar);
      if (!this.#cerrando) this.emitir("perdido", undefined);
    });
    process.once("exit", this.#matar);
  }

  static async iniciar(opciones: OpcionesNavegador, lanzado = lanzarNavegador(opciones)): Promise<Navegador> {
    const { proceso, fallo, ejecutable } = lanzado;
    const [, , , escribir, leer] = proceso.stdio;
    const conexion = new Conexion(escribir as Writable, leer as Readable);
    const version = await Promise.race([conexion.send("Browser.getVersion"), fallo]).catch(cause => {
      proceso.kill("SIGKILL");
      const consejo = "Actualícelo, o indique otro en VANTREL_NAVEGADOR.";
      throw new Error(`el navegador no arrancó: ${ejecutable}. ${consejo}`, { cause });
    });
    return new Navegador(lanzado, opciones.invisible === true, conexion, version);
  }

  /** Desde aquí cada página nueva se detiene antes de empezar, y toda petición espera respuesta. */
  async vigilar(origen: string): Promise<void> {
    const { primera } = this.lanzado;
    if (primera) this.#primera = this.#esperar(primera);
    this.conexion.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const marca = URL.canParse(targetInfo.url) && new URL(targetInfo.url).searchParams.get("v");
      const abrir = marca ? this.#esperas.get(marca) : undefined;
      // Una ventana que abrió la página sigue detenida: se cierra sin haber corrido nada.
      if (!abrir) void this.cerrarPagina(targetInfo.targetId);
      else {
        const sesion = this.conexion.sesion(sessionId);
        abrir({ sesion, objetivo: targetInfo.targetId, vacia: marca === primera });
      }
    });
    this.conexion.on("Target.detachedFromTarget", ({ targetId }) => this.emitir("paginaCerrada", targetId!));
    await Promise.all([
      // Conceder uno niega todos los demás; copiar al portapapeles lo usan los botones de la página.
      this.conexion.send("Browser.grantPermissions", {
        origin: origen,
        permissions: ["clipboardSanitizedWrite"],
      }),
      this.conexion.send("Browser.setDownloadBehavior", { behavior: "deny" }),
      this.conexion.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] }),
      this.conexion.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: "page" }],
      }),
    ]);
    // Quien arranca pudo cerrarla ya: se abrirá otra en lugar de esperarla.
    const { targetInfos } = await this.conexion.send("Target.getTargets");
    if (!targetInfos.some(({ type }) => type === "page")) this.#esperas.get(primera ?? "")?.(null);
  }

  async abrirPagina(direccion: string): Promise<PaginaAbierta> {
    const esperada = this.#primera;
    this.#primera = null;
    const primera = await esperada;
    if (primera) return primera;
    const marca = randomUUID();
    const completa = new URL(direccion);
    completa.searchParams.set("v", marca);
    const abierta = this.#esperar(marca);
    await Promise.race([abierta, this.#pedirPagina(completa.href)]);
    return (await abierta)!;
  }

  /** La página de esa marca, cuando se abra. */
  async #esperar(marca: string): Promise<PaginaAbierta | null> {
    let plazo: NodeJS.Timeout | undefined;
    try {
      return await new Promise<PaginaAbierta | null>((resolver, rechazar) => {
        this.#esperas.set(marca, resolver);
        plazo = setTimeout(() => rechazar(new Error("El navegador no abrió la ventana.")), PLAZO_ABRIR_MS);
      });
    } finally {
      clearTimeout(plazo);
      this.#esperas.delete(marca);
    }
  }

  async #pedirPagina(direccion: string): Promise<void> {
    if (this.invisible) {
      await this.conexion.send("Target.createTarget", { url: direccion });
      return;
    }
    // Una ventana sin pestañas ni barra solo se abre así: el segundo proceso la encarga al primero.
    // Con su propia tubería: si el primero ya no está, este se queda con el perfil, y sin ella seguiría vivo
    // tras morir el programa e impediría abrirlo de nuevo.
    const encargo = spawn(
      this.lanzado.ejecutable,
      [...this.lanzado.comunes, "--remote-debugging-pipe", `--app=${direccion}`],
      { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"], timeout: PLAZO_ABRIR_MS },
    );
    const matar = () => encargo.kill("SIGKILL");
    this.lanzado.proceso.once("exit", matar);
    encargo.once("exit", () => this.lanzado.proceso.off("exit", matar));
    await new Promise((resolver, rechazar) => encargo.once("spawn", resolver).once("error", rechazar));
  }

  /** Sin preguntar a la página. */
  async cerrarPagina(objetivo: string): Promise<void> {
    await this.conexion.send("Target.closeTarget", { targetId: objetivo }).catch(() => {});
  }

  async cerrar(): Promise<void> {
    this.#cerrando = true;
    if (this.lanzado.proceso.exitCode !== null || this.lanzado.proceso.signalCode !== null) return;
    const terminado = new Promise(resolver => this.lanzado.proceso.once("exit", resolver));
    const plazo = setTimeout(this.#matar, 3000);
    this.conexion.send("Browser.close").catch(this.#matar);
    await terminado;
    clearTimeout(plazo);
  }

  readonly #matar = () => {
    this.lanzado.proceso.kill("SIGKILL");
  };
}
