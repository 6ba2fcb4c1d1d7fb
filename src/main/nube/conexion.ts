// El servidor de Marevia Cloud al que está conectado este equipo, y la clave con que entra.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { ApiError, NubeClient } from "@marevia/shared/nube/cliente";
import type { AppVantrel } from "../programa/app";
import { type ClavesNube, type Cuenta, leerCuenta } from "./clave";

export const MSG_SIN_CONECTAR =
  "Este equipo no está conectado a Marevia Cloud. Conéctelo en Preferencias → Marevia Cloud.";
/** Lo que cabe en una cabecera. */
const CLAVE = /^[\x21-\x7e]{1,1000}$/;

export abstract class ConexionNube {
  /** La clave que el servidor no aceptó: por sí sola no vuelve a salir de este equipo. */
  #rechazada: string | null = null;

  constructor(
    readonly app: AppVantrel,
    private readonly conexion: typeof fetch,
    private readonly claves: ClavesNube,
  ) {}

  /** Otra clave, otro servidor o ninguno. */
  protected abstract alCambiarConexion(): void;

  #cambio(): void {
    this.reintentarClave();
    this.alCambiarConexion();
  }

  get claveRechazada(): boolean {
    return this.cuenta !== null && this.claves.clave(this.#origen) === this.#rechazada;
  }

  get servidor(): string {
    return this.app.ent.cfg.servidor;
  }

  get #origen(): string {
    return URL.canParse(this.servidor) ? new URL(this.servidor).origin : "";
  }

  get cuenta(): Cuenta | null {
    return this.claves.cuenta(this.#origen);
  }

  get conectado(): boolean {
    return this.cuenta !== null;
  }

  /** Lo pide el usuario: una clave que el servidor rechazó se prueba otra vez. */
  reintentarClave(): void {
    this.#rechazada = null;
  }

  cliente(limiteMs?: number): NubeClient {
    const origen = this.#origen;
    if (!this.claves.clave(origen)) throw new ErrorUsuario(MSG_SIN_CONECTAR, "sin_clave");
    const token = async (renovar?: boolean) => {
      if (renovar) await this.claves.cargar(origen);
      const clave = this.claves.clave(origen);
      return clave === this.#rechazada ? null : clave;
    };
    const conexion: typeof fetch = async (...pedido) => {
      const clave = this.claves.clave(origen);
      const respuesta = await this.conexion(...pedido);
      if (respuesta.status === 401) this.#rechazada = clave;
      return respuesta;
    };
    return new NubeClient(this.servidor, conexion, token, limiteMs);
  }

  /** Al arrancar, sin esperar a nadie. */
  async recordar(): Promise<void> {
    const origen = this.#origen;
    await this.claves.cargar(origen);
    const clave = this.claves.clave(origen);
    if (!clave || origen !== this.#origen) return;
    this.#cambio();
    try {
      const cuenta = leerCuenta(await this.cliente().get("/api/v1/cuenta"));
      // Mientras respondía, el usuario pudo desconectarse o poner otra clave.
      if (!cuenta.usuario || this.claves.clave(origen) !== clave) return;
      await this.claves.guardar(origen, { clave, cuenta });
      this.#cambio();
    } catch {
      // Sin red vale lo último que dijo; si la clave ya no sirve, lo dirá la próxima sincronización.
    }
  }

  /** Solo guarda lo que el servidor aceptó. */
  async conectar(servidor: string, clave: string): Promise<void> {
    if (!CLAVE.test(clave)) throw new ErrorUsuario("Pegue la clave de acceso entera, sin espacios.");
    const { ent } = this.app;
    const anterior = ent.cfg.servidor;
    // La red del programa solo llega al servidor configurado.
    await ent.configDesdeRenderer({ servidor });
    try {
      const cuenta = leerCuenta(
        await new NubeClient(this.servidor, this.conexion, async () => clave).get("/api/v1/cuenta"),
      );
      if (!cuenta.usuario) throw new ErrorUsuario("Esa dirección no es de un servidor de Marevia Cloud.");
      await ent.setConfig({ cuenta: cuenta.usuario });
      if (!(await this.claves.guardar(this.#origen, { clave, cuenta }))) {
        this.app.aviso(
          null,
          "aviso",
          "Este equipo no tiene un llavero donde guardar la clave: conéctelo otra vez cada vez que abra Marevia.",
        );
      }
    } catch (error) {
      await ent.setConfig({ servidor: anterior });
      if (!(error instanceof ApiError) || error.codigo !== "red") throw error;
      throw new ErrorUsuario(
        "En esa dirección no respondió un servidor de Marevia Cloud. Revísela, y también su internet.",
        "red",
      );
    }
    this.#cambio();
  }

  async desconectar(): Promise<void> {
    if (!(await this.claves.olvidar(this.#origen))) {
      this.app.aviso(
        null,
        "aviso",
        "El llavero de este equipo no dejó borrar la clave: al volver a abrir Marevia, pulse otra vez «Desconectar».",
      );
    }
    this.#cambio();
  }
}
