// Versiones nuevas del programa: buscarlas, descargarlas e instalarlas. Sin claves que las firmen no hay red.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, open, rm } from "node:fs/promises";
import { extname, join } from "node:path";
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import type { EstadoUpdate } from "@marevia/shared/programa/actualizaciones";
import type { AppVantrel } from "../programa/app";
import { APP_VERSION } from "../programa/entorno";
import { manejarGrupo } from "../programa/registro";
import { comprobarOferta, esElArchivo, leerOferta, type Oferta, type Version } from "./manifiesto";

const MSG_SIN_CLAVES = "Esta copia se actualiza reemplazando su carpeta.";
const MSG_SIN_BUSCAR = "No se pudo buscar una versión nueva. Revise su internet e intente de nuevo.";
const MSG_SIN_BAJAR =
  "No se pudo descargar la versión nueva. Sus obras y esta versión siguen igual; intente de nuevo.";
const MSG_ALTERADA =
  "La versión descargada no es la que se publicó, y no se instaló. Búsquela y descárguela de nuevo.";
const PRIMERA_MS = 5000;
/**
 * Six hours, 21,600,000 ms, between automatic searches; the first comes 5 seconds after
 * registration.
 */
const CADA_MS = 6 * 3_600_000;
const BUSCAR_MS = 60_000;

interface Opciones {
  fetch: typeof fetch;
  /** Claves que firman las versiones. */
  publicas: readonly string[];
  /** Pone en marcha el instalador y no lo espera. */
  lanzar?: (programa: string, argumentos: string[]) => Promise<void>;
}

/**
 * Waiting for "spawn" turns a program that cannot start into a rejection, because `once` rejects
 * on "error". Detached, without shared streams and with `unref`, the installer can outlive this
 * process.
 */
async function lanzarAparte(programa: string, argumentos: string[]): Promise<void> {
  const proceso = spawn(programa, argumentos, { stdio: "ignore", detached: true });
  await once(proceso, "spawn");
  proceso.unref();
}

/**
 * The state decides what each method may do: `descargar` needs "disponible", and both ways of
 * installing need "descargada". A search can go straight to "descargada" if the file is already on
 * disk.
 */
class ServicioActualizaciones {
  #estado: EstadoUpdate;
  /**
   * Keeps the signed offer next to the version taken from it, so that the signature can be checked
   * again just before installing.
   */
  #hallada: (Version & { oferta: Oferta }) | undefined;
  #reabrir = false;
  /**
   * Stays true after a successful launch, so a second exit request does not start the installer
   * twice. A failed launch resets it.
   */
  #instalando = false;

  constructor(
    private readonly app: AppVantrel,
    private readonly opciones: Opciones,
  ) {
    this.#estado = this.#conClaves ? { estado: "sin_buscar", automatica: true } : { estado: "sin_buscar" };
  }

  get #conClaves(): boolean {
    return this.opciones.publicas.length > 0;
  }

  get estado(): EstadoUpdate {
    return this.#estado;
  }

  /**
   * Every change of state after the constructor goes through here, which keeps the windows in step
   * with what `estado` answers.
   */
  #anunciar(estado: Omit<EstadoUpdate, "automatica">): EstadoUpdate {
    this.#estado = { ...estado, automatica: true };
    for (const ventana of this.app.ventanas.values()) ventana.enviar("update:estado", this.#estado);
    return this.#estado;
  }

  get #canal(): string {
    return this.app.ent.cfg.canal === "beta" ? "beta" : "stable";
  }

  #comprobar(oferta: Oferta): Version | null {
    const { publicas } = this.opciones;
    return comprobarOferta(oferta, { publicas, canal: this.#canal, actual: APP_VERSION });
  }

  /**
   * Only the extension of the published name is used, and only if it is a dot followed by word
   * characters: "../fuera.exe" gives ".exe". Otherwise the file has no extension, and the rest of
   * the name does not reach the path.
   */
  #ruta({ version, archivo }: Version): string {
    const extension = /^\.\w+$/.exec(extname(archivo.nombre))?.[0] ?? "";
    return join(this.app.ent.userData, "actualizaciones", `Marevia-${version}${extension}`);
  }

  async #pedir(ruta: string, signal?: AbortSignal): Promise<Response> {
    const respuesta = await this.opciones.fetch(
      `${this.app.ent.cfg.servidor}/api/v1/actualizaciones/${ruta}`,
      { signal },
    );
    // `fetch` does not reject on a status such as 404 or 500, so it is turned into an error here.
    if (!respuesta.ok) throw new Error(`El servidor respondió ${respuesta.status}.`);
    return respuesta;
  }

  async buscar(): Promise<EstadoUpdate> {
    if (!this.#conClaves) throw new ErrorUsuario(MSG_SIN_CLAVES);
    // Searching during a download would replace `#hallada` and the state under it, so the current
    // state is returned instead.
    if (["buscando", "descargando"].includes(this.#estado.estado)) return this.#estado;
    this.#anunciar({ estado: "buscando" });
    try {
      // The same signal covers the reading of the body below, so a response that stalls halfway
      // also ends after 60 seconds.
      const respuesta = await this.#pedir(this.#canal, AbortSignal.timeout(BUSCAR_MS));
      const oferta = leerOferta(await respuesta.json());
      const hallada = this.#comprobar(oferta);
      this.#hallada = hallada ? { ...hallada, oferta } : undefined;
      if (!hallada) return this.#anunciar({ estado: "al_dia" });
      // A complete installer left by an earlier session is recognised here and does not have to be
      // downloaded again.
      const lista = await esElArchivo(this.#ruta(hallada), hallada.archivo);
      return this.#anunciar({ estado: lista ? "descargada" : "disponible", version: hallada.version });
    } catch (error) {
      this.#hallada = undefined;
      this.#anunciar({ estado: "error", mensaje: MSG_SIN_BUSCAR });
      this.app.log("warn", "Buscar actualizaciones", error);
      throw new ErrorUsuario(MSG_SIN_BUSCAR, "actualizacion");
    }
  }

  async descargar(): Promise<EstadoUpdate> {
    const { estado, version } = this.#estado;
    // `#bajar` announces "descargando" before its first `await`, so a second call made meanwhile
    // stops here and does not open the same file twice.
    if (estado !== "disponible" || !this.#hallada) return this.#estado;
    try {
      await this.#bajar(this.#hallada);
      return this.#anunciar({ estado: "descargada", version });
    } catch (error) {
      // Going back to "disponible" keeps the version on offer, and the user can retry without
      // searching again.
      this.#anunciar({ estado: "disponible", version });
      this.app.log("warn", "Descargar actualización", error);
      throw new ErrorUsuario(MSG_SIN_BAJAR, "actualizacion");
    }
  }

  async #bajar(hallada: Version): Promise<void> {
    const { version, archivo } = hallada;
    const avanzar = (progreso: number) => this.#anunciar({ estado: "descargando", version, progreso });
    avanzar(0);
    const ruta = this.#ruta(hallada);
    const carpeta = join(ruta, "..");
    // Los instaladores de versiones anteriores ya no sirven.
    await rm(carpeta, { recursive: true, force: true });
    await mkdir(carpeta, { recursive: true });
    const { body } = await this.#pedir(`archivo/${archivo.sha512}`);
    const destino = await open(ruta, "w", 0o700);
    try {
      // `avisado` holds the last percentage sent, so the windows receive at most 100 progress
      // messages. With 1,000,000 bytes in parts of 1,000, the first nine parts give 0 and send
      // nothing; the tenth gives 1.
      let bajados = 0;
      let avisado = 0;
      for await (const parte of body ?? []) {
        bajados += parte.length;
        // Checked before writing, so a response that does not end cannot fill the disk, and the
        // progress does not go past 100.
        if (bajados > archivo.bytes) throw new Error("El archivo es más grande que el publicado.");
        await destino.writeFile(parte);
        const progreso = Math.floor((bajados / archivo.bytes) * 100);
        if (progreso > avisado) {
          avisado = progreso;
          avanzar(progreso);
        }
      }
    } finally {
      await destino.close();
    }
    // The file is read back from disk after it is closed, so what is compared is what was really
    // written. One that does not match is deleted.
    if (await esElArchivo(ruta, archivo)) return;
    await rm(ruta, { force: true });
    throw new Error("El archivo no es el publicado.");
  }

  /** La ruta del instalador, comprobado otra vez: pudo cambiar en el disco desde que se descargó. */
  async #instalador(): Promise<string> {
    // The offer goes through the whole check again, with the channel configured now, which may
    // differ from the one used in the search.
    const oferta = this.#hallada?.oferta;
    const version = oferta && this.#comprobar(oferta);
    if (!version) throw new Error("No hay una versión posterior para este equipo.");
    const ruta = this.#ruta(version);
    if (!(await esElArchivo(ruta, version.archivo))) throw new Error("El archivo no es el publicado.");
    return ruta;
  }

  async #iniciarInstalador(argumentos: string[]): Promise<void> {
    await (this.opciones.lanzar ?? lanzarAparte)(await this.#instalador(), argumentos);
  }

  /** Cierra las obras y sale; el instalador se inicia al final, en `instalarAlSalir`. */
  async instalar(): Promise<EstadoUpdate> {
    if (this.#estado.estado !== "descargada") throw new ErrorUsuario("Descargue primero la versión nueva.");
    try {
      // Checked before asking about the works, so the user does not close them for an installer
      // that cannot be used.
      await this.#instalador();
    } catch (error) {
      this.#anunciar({ estado: "error", mensaje: MSG_ALTERADA });
      throw new ErrorUsuario(MSG_ALTERADA, "actualizacion", mensajeDe(error));
    }
    if (!(await this.app.prepararSalida())) return this.#estado;
    // Set only once the user has agreed. After a refusal, a later ordinary exit still installs the
    // version but without `--reabrir`.
    this.#reabrir = true;
    await this.app.cerrarTodo();
    // This exit raises "antesDeSalir", whose handler ends up calling `instalarAlSalir`, where the
    // installer is launched.
    this.app.escritorio.salir();
    return this.#estado;
  }

  async instalarAlSalir(): Promise<boolean> {
    if (this.#estado.estado !== "descargada" || this.#instalando) return false;
    this.#instalando = true;
    try {
      await this.#iniciarInstalador(this.#reabrir ? ["--reabrir"] : []);
    } catch (error) {
      this.#instalando = false;
      this.app.log("error", "No se instaló la actualización al cerrar", error);
      return false;
    }
    // The exit is requested here only after the installer has started. The true tells the caller
    // not to request it again.
    this.app.escritorio.salir();
    return true;
  }

  programar(): void {
    const { ent } = this.app;
    // Without keys there is nothing to search for, and tests do not search on their own unless
    // they ask for it with the variable.
    if (!this.#conClaves || (ent.test && ent.envPrueba("VANTREL_UPDATES_AUTO") !== "1")) return;
    const buscar = () => {
      // Una ya descargada espera a que se cierre el programa.
      if (this.#estado.estado === "descargada") return;
      // Quien no la pidió no necesita saber que falló.
      this.buscar().catch(() => {});
    };
    // `unref` keeps these timers from holding the process open when everything else has finished.
    setTimeout(buscar, PRIMERA_MS).unref();
    setInterval(buscar, CADA_MS).unref();
  }
}

export interface RespuestasActualizaciones {
  "update:estado": EstadoUpdate;
  "update:buscar": EstadoUpdate;
  "update:descargar": EstadoUpdate;
  "update:instalar": EstadoUpdate;
}

export function registrarActualizaciones(app: AppVantrel, opciones: Opciones): void {
  const servicio = new ServicioActualizaciones(app, opciones);
  // Left on the application so that the exit handler can reach `instalarAlSalir`, which is not a
  // channel.
  app.actualizaciones = servicio;
  servicio.programar();
  manejarGrupo(app, {
    "update:estado": () => servicio.estado,
    "update:buscar": () => servicio.buscar(),
    "update:descargar": () => servicio.descargar(),
    "update:instalar": () => servicio.instalar(),
  });
}
