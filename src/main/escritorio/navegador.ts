import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/errores";
import type { Protocol } from "puppeteer-core";
import { Connection } from "puppeteer-core/internal/cdp/Connection.js";
import { PipeTransport } from "puppeteer-core/internal/node/PipeTransport.js";
import { buscarNavegador } from "../../../scripts/buscar-navegador.mjs";
import { Sucesos } from "./sucesos";

/** Lo que el navegador ofrecería por su cuenta dentro de las ventanas del programa. */
const PREFERENCIAS = {
  browser: { enable_spellchecking: false },
  spellcheck: { dictionaries: [] },
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

const ARGUMENTOS = [
  "--remote-debugging-pipe",
  "--no-startup-window",
  "--no-first-run",
  "--no-default-browser-check",
  "--hide-crash-restore-bubble",
  "--password-store=basic",
  "--use-mock-keychain",
  "--disable-component-update",
  // Las tres últimas abrirían dos procesos más por ventana, para una barra de direcciones que nadie ve.
  "--disable-features=Translate,WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup",
  "--lang=es-PE",
  // Una ventana minimizada también debe poder guardar lo pendiente a tiempo.
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  // Lo que no pasa por nuestra intercepción (WebSocket, el propio navegador) muere aquí.
  "--proxy-server=http://127.0.0.1:9",
  "--proxy-bypass-list=<-loopback>",
  // Las llamadas entre navegadores van por UDP, que el proxy no ve.
  "--webrtc-ip-handling-policy=disable_non_proxied_udp",
];

export interface OpcionesNavegador {
  /** Carpeta del perfil; se crea si falta. */
  perfil: string;
  /** Sin ventanas a la vista: para imprimir y para pruebas. */
  invisible?: boolean;
}

export type Sesion = NonNullable<ReturnType<Connection["session"]>>;

/** Una página recién abierta, detenida antes de su primer documento. */
export interface PaginaAbierta {
  sesion: Sesion;
  /** Identifica a la página y a su marco principal. */
  objetivo: string;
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
  readonly #esperas = new Map<string, (abierta: PaginaAbierta) => void>();
  #cerrando = false;

  private constructor(
    private readonly ejecutable: string,
    private readonly comunes: string[],
    private readonly invisible: boolean,
    private readonly proceso: ChildProcess,
    readonly conexion: Connection,
    readonly version: Protocol.Browser.GetVersionResponse,
  ) {
    super();
    proceso.once("exit", () => {
      process.off("exit", this.#matar);
      if (!this.#cerrando) this.emitir("perdido", undefined);
    });
    process.once("exit", this.#matar);
  }

  static async iniciar({ perfil, invisible = false }: OpcionesNavegador): Promise<Navegador> {
    const ejecutable = buscarNavegador();
    if (!ejecutable) {
      throw new ErrorUsuario(
        "falta un navegador. Instale Chromium, Google Chrome o Microsoft Edge, o indique el suyo en VANTREL_NAVEGADOR.",
      );
    }
    if (!invisible && process.platform === "linux" && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
      throw new ErrorUsuario("no hay pantalla donde abrir la ventana. Inicie Marevia desde el escritorio.");
    }
    const preferencias = join(perfil, "Default", "Preferences");
    if (!existsSync(preferencias)) {
      mkdirSync(dirname(preferencias), { recursive: true, mode: 0o700 });
      writeFileSync(preferencias, JSON.stringify(PREFERENCIAS));
    }
    // Como administrador, o heredando ajustes de compatibilidad, Chrome y Edge se relanzan solos en Windows
    // y la tubería se queda con el proceso que termina.
    const comunes = [`--user-data-dir=${perfil}`, "--do-not-de-elevate", "--edge-skip-compat-layer-relaunch"];
    // Como root el navegador no arranca con su aislamiento; solo pasa en las máquinas de pruebas.
    if (process.getuid?.() === 0) comunes.push("--no-sandbox");
    const propios = [...comunes, ...ARGUMENTOS, ...(invisible ? ["--headless=new"] : [])];
    const proceso = spawn(ejecutable, propios, {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      // Grupo propio: Ctrl+C en la consola llega al programa, que cierra el navegador en orden.
      detached: process.platform !== "win32",
      env: { ...process.env, LANGUAGE: "es_PE:es" },
    });
    const fallo = new Promise<never>((_, rechazar) => proceso.once("error", rechazar));
    const [, , , escribir, leer] = proceso.stdio;
    const conexion = new Connection(
      "",
      new PipeTransport(escribir as NodeJS.WritableStream, leer as NodeJS.ReadableStream),
    );
    const version = await Promise.race([conexion.send("Browser.getVersion"), fallo]).catch(cause => {
      proceso.kill("SIGKILL");
      throw new Error(`El navegador no arrancó: ${ejecutable}`, { cause });
    });
    return new Navegador(ejecutable, comunes, invisible, proceso, conexion, version);
  }

  /** Desde aquí cada página nueva se detiene antes de empezar, y toda petición espera respuesta. */
  async vigilar(origen: string): Promise<void> {
    this.conexion.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const marca = URL.canParse(targetInfo.url) && new URL(targetInfo.url).searchParams.get("v");
      const abrir = marca ? this.#esperas.get(marca) : undefined;
      // Una ventana que abrió la página sigue detenida: se cierra sin haber corrido nada.
      if (!abrir) void this.cerrarPagina(targetInfo.targetId);
      else abrir({ sesion: this.conexion.session(sessionId)!, objetivo: targetInfo.targetId });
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
  }

  async abrirPagina(direccion: string): Promise<PaginaAbierta> {
    const marca = randomUUID();
    const completa = new URL(direccion);
    completa.searchParams.set("v", marca);
    let plazo: NodeJS.Timeout | undefined;
    try {
      return await new Promise<PaginaAbierta>((resolver, rechazar) => {
        this.#esperas.set(marca, resolver);
        plazo = setTimeout(() => rechazar(new Error("El navegador no abrió la ventana.")), PLAZO_ABRIR_MS);
        this.#pedirPagina(completa.href).catch(rechazar);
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
      this.ejecutable,
      [...this.comunes, "--remote-debugging-pipe", `--app=${direccion}`],
      { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"], timeout: PLAZO_ABRIR_MS },
    );
    const matar = () => encargo.kill("SIGKILL");
    this.proceso.once("exit", matar);
    encargo.once("exit", () => this.proceso.off("exit", matar));
    await new Promise((resolver, rechazar) => encargo.once("spawn", resolver).once("error", rechazar));
  }

  /** Sin preguntar a la página. */
  async cerrarPagina(objetivo: string): Promise<void> {
    await this.conexion.send("Target.closeTarget", { targetId: objetivo }).catch(() => {});
  }

  async cerrar(): Promise<void> {
    this.#cerrando = true;
    if (this.proceso.exitCode !== null || this.proceso.signalCode !== null) return;
    const terminado = new Promise(resolver => this.proceso.once("exit", resolver));
    const plazo = setTimeout(this.#matar, 3000);
    this.conexion.send("Browser.close").catch(this.#matar);
    await terminado;
    clearTimeout(plazo);
  }

  readonly #matar = () => {
    this.proceso.kill("SIGKILL");
  };
}
