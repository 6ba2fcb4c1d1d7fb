// La obra abierta como archivo: guardarla, respaldarla, conservar su bloqueo y cerrarla.
import { EventEmitter } from "node:events";
import { existsSync, statSync } from "node:fs";
import { basename } from "node:path";
import { ErrorUsuario, mensajeDe } from "@marevia/shared/errores";
import { type ContextoSesion, copiaPreviaSiHaceFalta, independizar, motivoSinCopia } from "./apertura";
import { escribirAtomico, leerArchivo, sha256 } from "./archivos";
import { ErrorArchivo, ErrorGuardado, ErrorLockPerdido } from "./errores";
import { Historial } from "./historial";
import {
  claveRuta,
  type EstadoLock,
  estadoLock,
  huellaArchivo,
  leerLock,
  olvidarLock,
  renovarLock,
  rutaLock,
  soltarLock,
  tomarLock,
} from "./lock";
import { ObraDb } from "./obra-db";
import {
  EXT,
  RESPALDOS_DIARIOS,
  RESPALDOS_ROTATIVOS,
  respaldoCierre,
  respaldoDiario,
  respaldoOperacion,
  respaldoRotativo,
} from "./respaldos";
import { type CambiosApartados, CopiaSinGuardar } from "./sin-guardar";

export const MSG_SOLO_LECTURA = "La obra está abierta en modo de solo lectura.";
const MINUTO = 60_000;

export interface EventosSesion {
  cambio: [{ tablas: string[]; remoto?: boolean }];
  guardado: [{ ruta: string }];
  errorGuardado: [Error];
  guardadoRecuperado: [];
  errorRespaldo: [Error];
  cerrada: [];
}

export interface EstadoInicial {
  ruta?: string;
  tieneLock?: boolean;
  soloLectura?: boolean;
  huella?: string | null;
  aviso?: string;
  apartados?: CambiosApartados;
}

export class SesionArchivo extends EventEmitter<EventosSesion> {
  readonly historial = new Historial();
  ruta: string | undefined;
  soloLectura: boolean;
  /** Otra sesión tomó la obra: los cambios siguen en memoria y solo «Guardar como» los conserva. */
  cerrojoPerdido = false;
  errorGuardado: string | null = null;
  errorRespaldo: string | null = null;
  avisoApertura: string | undefined;
  avisoAperturaTipo: "info" | "aviso" = "info";
  /** Lo que la sesión anterior de la obra no llegó a guardar. */
  readonly apartados: CambiosApartados | undefined;
  /** La versión de la base de datos que está en el archivo. */
  protected versionGuardada: number;
  #tieneLock: boolean;
  /** SHA-256 del archivo como esta sesión lo leyó o escribió por última vez. */
  #huella: string | null;
  /** La del último guardado fallido: un disco de red puede cambiar el archivo y contestar que no pudo. */
  #huellaFallida: string | null = null;
  /** Mientras no cambie, el archivo no hace falta leerlo para saber que es el mismo. */
  #marca: string | null = null;
  readonly #sinGuardar = new CopiaSinGuardar();
  #ultimoRespaldo = 0;
  #cerrada = false;
  readonly #relojes: NodeJS.Timeout[] = [];

  constructor(
    readonly ctx: ContextoSesion,
    readonly db: ObraDb,
    inicio: EstadoInicial = {},
  ) {
    super();
    this.ruta = inicio.ruta;
    this.soloLectura = inicio.soloLectura ?? false;
    this.#tieneLock = inicio.tieneLock ?? false;
    this.#huella = inicio.huella ?? null;
    this.apartados = inicio.apartados;
    this.versionGuardada = db.version;
    if (inicio.aviso) {
      this.avisoApertura = inicio.aviso;
      this.avisoAperturaTipo = "aviso";
    }
    this.#cada(ctx.autoguardadoMs ?? 0, () => void this.autoguardar());
    this.#cada(ctx.renovarLockMs ?? MINUTO, () => this.renovar());
  }

  #cada(ms: number, tarea: () => void): void {
    if (ms > 0) this.#relojes.push(setInterval(tarea, ms).unref());
  }

  #ahora(): number {
    return (this.ctx.now ?? Date.now)();
  }

  get obraId(): string {
    return this.db.meta().obra_id;
  }

  get sucio(): boolean {
    return this.db.version !== this.versionGuardada;
  }

  get estaCerrada(): boolean {
    return this.#cerrada;
  }

  get conCerrojo(): boolean {
    return this.#tieneLock;
  }

  get nombre(): string {
    const nombre = this.db.obtener("proyecto", "proyecto")?.nombre;
    return nombre || (this.ruta ? basename(this.ruta, EXT) : "Obra sin guardar");
  }

  // ——— Guardar ———

  async guardar({ forzarRespaldo = false } = {}): Promise<void> {
    if (this.soloLectura) throw new ErrorUsuario(MSG_SOLO_LECTURA);
    if (forzarRespaldo) this.#ultimoRespaldo = 0;
    this.guardarOAvisar();
  }

  /** Guarda si hay cambios; si no, renueva el bloqueo. Nunca falla: los errores van en los eventos. */
  async autoguardar(): Promise<boolean> {
    if (this.#cerrada || !this.ruta || this.soloLectura) return false;
    const { sucio } = this;
    try {
      if (sucio) this.guardarOAvisar();
      else this.renovar();
      return sucio;
    } catch {
      return false;
    }
  }

  /** Un fallo que se repite igual se avisa una sola vez. */
  guardarOAvisar(): void {
    try {
      this.guardarSync();
    } catch (error) {
      if (mensajeDe(error) !== this.errorGuardado) {
        this.errorGuardado = mensajeDe(error);
        this.emit("errorGuardado", error as Error);
      }
      this.#apartar();
      throw error;
    }
  }

  #apartar(): void {
    if (this.sucio) this.#sinGuardar.escribir(this.ctx.carpetaRespaldos, this.db, this.nombre);
  }

  guardarSync(): void {
    const { ruta } = this;
    if (!ruta) throw new ErrorUsuario("La obra no tiene archivo. Use Guardar como.");
    const estado = this.#estado(ruta);
    if (estado === "ajeno") throw this.perderCerrojo();
    if (estado === "sinArchivo") {
      throw new ErrorGuardado(
        `El archivo de la obra ya no está en su carpeta (se movió, se borró o la unidad está desconectada): ${ruta}. No se guardó y sus cambios siguen abiertos. Use «Guardar como» para guardar la obra en otra ubicación, o vuelva a conectar la unidad y guarde de nuevo.`,
      );
    }
    if (estado === "sinVerificar") {
      throw new ErrorGuardado(
        "No se pudo leer el archivo de la obra para comprobar que nadie más lo cambió (puede estar en la red o revisándolo un antivirus). No se guardó: Marevia lo intentará de nuevo. Sus cambios siguen abiertos.",
      );
    }
    const { version } = this.db;
    const bytes = this.db.exportar();
    try {
      escribirAtomico(ruta, bytes);
    } catch (error) {
      this.#huellaFallida = sha256(bytes);
      throw error;
    }
    this.confirmarGuardado(bytes, version);
  }

  /** El archivo ya está completo en el disco: lo que sigue no puede hacer fallar el guardado. */
  confirmarGuardado(bytes: Uint8Array, version: number): void {
    this.versionGuardada = version;
    this.#huella = sha256(bytes);
    this.#marca = marcaDe(this.ruta!);
    renovarLock(this.ruta!, this.#huella);
    this.#respaldar(bytes);
    this.#sinGuardar.quitar();
    if (this.errorGuardado !== null) {
      this.errorGuardado = null;
      this.emit("guardadoRecuperado");
    }
    this.emit("guardado", { ruta: this.ruta! });
  }

  #respaldar(bytes: Uint8Array): void {
    const { ctx, nombre, obraId } = this;
    const ahora = this.#ahora();
    const fallos: string[] = [];
    const intentar = (cual: string, respaldo: () => void) => {
      try {
        respaldo();
      } catch (error) {
        fallos.push(`${cual}: ${mensajeDe(error)}`);
      }
    };
    const diarios = ctx.respaldosDiarios ?? RESPALDOS_DIARIOS;
    const rotativos = ctx.respaldosRotativos ?? RESPALDOS_ROTATIVOS;
    intentar("Respaldo diario", () =>
      respaldoDiario(ctx.carpetaRespaldos, obraId, bytes, ahora, nombre, diarios),
    );
    // En valor absoluto: con el reloj atrasado no habría copias hasta alcanzar la hora anterior.
    if (Math.abs(ahora - this.#ultimoRespaldo) >= (ctx.respaldoCadaMs ?? 10 * MINUTO)) {
      intentar("Respaldo rotativo", () => {
        respaldoRotativo(ctx.carpetaRespaldos, obraId, bytes, rotativos, ahora, nombre);
        this.#ultimoRespaldo = ahora;
      });
    }
    this.errorRespaldo = fallos.join("\n") || null;
    if (this.errorRespaldo) this.emit("errorRespaldo", new Error(this.errorRespaldo));
  }

  /** Copia fija antes de una operación que cambia las reglas de la obra; si falla, la operación no va. */
  respaldarOperacion(etiqueta: string): string {
    const { ctx, obraId, nombre } = this;
    return respaldoOperacion(
      ctx.carpetaRespaldos,
      obraId,
      etiqueta,
      this.db.exportar(),
      this.#ahora(),
      nombre,
    );
  }

  respaldarCierre(per: number): string {
    const { ctx, obraId, nombre } = this;
    try {
      const bytes = this.db.exportar();
      const copia = respaldoCierre(ctx.carpetaRespaldos, obraId, per, bytes, this.#ahora(), nombre);
      this.errorRespaldo = null;
      return copia;
    } catch (error) {
      this.errorRespaldo = `Respaldo de cierre del período ${per}: ${mensajeDe(error)}`;
      throw error;
    }
  }

  /**
   * Sigue en otro archivo, como obra independiente. En el mismo archivo conserva su identidad: así
   * vuelve a escribirse la que quedó en solo lectura, si nadie la cambió entre tanto.
   */
  async guardarComo(destino: string): Promise<void> {
    const mismo = this.ruta !== undefined && claveRuta(this.ruta) === claveRuta(destino);
    const lockPropio = mismo && this.#tieneLock;
    let copia: ObraDb | undefined;
    let bytes: Uint8Array;
    if (lockPropio) this.#exigirLock(destino);
    else tomarLock(destino);
    try {
      if (mismo && !lockPropio) this.#exigirSinCambios(destino);
      if (!mismo) {
        copia = ObraDb.abrir(this.ctx.SQL, this.db.exportar(), this.ctx);
        independizar(copia);
      }
      bytes = (copia ?? this.db).exportar();
      escribirAtomico(destino, bytes);
    } catch (error) {
      if (!lockPropio) soltar(destino);
      copia?.cerrar();
      throw error;
    }
    if (copia) {
      if (this.#tieneLock) soltar(this.ruta!);
      independizar(this.db, copia.meta().obra_id);
      copia.cerrar();
      this.historial.limpiar();
    }
    this.ruta = destino;
    this.#tieneLock = true;
    this.soloLectura = false;
    this.cerrojoPerdido = false;
    this.#ultimoRespaldo = 0;
    this.confirmarGuardado(bytes, this.db.version);
  }

  #exigirLock(archivo: string): void {
    const estado = this.#estado(archivo);
    if (estado === "ajeno") throw this.perderCerrojo();
    if (estado !== "propio") {
      throw new ErrorGuardado(
        "No se pudo verificar el archivo. Sus cambios siguen abiertos; vuelva a intentar.",
      );
    }
  }

  /** Ya con el bloqueo, nadie más puede guardar entre esta comprobación y la escritura. */
  #exigirSinCambios(archivo: string): void {
    if (!existsSync(archivo)) return;
    if (huellaArchivo(archivo) !== this.#huella) {
      throw new ErrorArchivo(
        "El archivo cambió en otro equipo después de que esta obra quedó en solo lectura. Para no reemplazar ese trabajo, guarde sus cambios con otro nombre.",
      );
    }
    try {
      copiaPreviaSiHaceFalta(this.ctx, leerArchivo(archivo), archivo);
    } catch (error) {
      throw new ErrorArchivo(
        `No se reemplazó el archivo porque no se pudo crear y verificar su copia previa a la actualización (${motivoSinCopia(error)}). Guarde sus cambios con otro nombre, o libere espacio en la carpeta de respaldos y vuelva a intentarlo.`,
        error,
      );
    }
  }

  // ——— Bloqueo y cierre ———

  renovar(): void {
    if (!this.ruta || !this.#tieneLock) return;
    if (this.#estado(this.ruta) === "ajeno" || !renovarLock(this.ruta, this.#huella)) this.perderCerrojo();
  }

  /** Una carpeta sincronizada trae lo que guardó otro equipo sin tocar el bloqueo de este. */
  #estado(ruta: string): EstadoLock {
    const estado = this.#tieneLock ? estadoLock(ruta, this.#huella) : "ajeno";
    const marca = marcaDe(ruta);
    if (estado !== "propio" || !this.#huella || !marca || marca === this.#marca) return estado;
    const actual = huellaArchivo(ruta);
    if (!actual) return "sinVerificar";
    if (actual !== this.#huella && actual !== this.#huellaFallida) {
      soltar(ruta);
      return "ajeno";
    }
    this.#huella = actual;
    this.#marca = marca;
    return estado;
  }

  /** El bloqueo ya es de otra sesión: esta deja de escribir y conserva sus cambios en memoria. */
  perderCerrojo(): ErrorLockPerdido {
    const { ruta } = this;
    const titular = ruta ? leerLock(ruta) : null;
    const error = new ErrorLockPerdido(titular, !!ruta && !titular && !existsSync(rutaLock(ruta)));
    if (ruta && this.#tieneLock) olvidarLock(ruta);
    this.#tieneLock = false;
    this.soloLectura = true;
    this.cerrojoPerdido = true;
    this.errorGuardado = error.message;
    this.emit("errorGuardado", error);
    this.#apartar();
    return error;
  }

  /** Deja la obra para quien quiera editarla; antes guarda lo que falte. */
  pasarASoloLectura(): true {
    if (this.#cerrada) return true;
    if (this.#tieneLock && this.sucio) this.guardarOAvisar();
    this.soloLectura = true;
    this.#soltarLock();
    return true;
  }

  /** Si no se puede guardar, la sesión sigue abierta con sus cambios. */
  async cerrar({ guardar = true } = {}): Promise<void> {
    if (this.#cerrada) return;
    if (guardar && !this.soloLectura && this.ruta && this.sucio) this.guardarOAvisar();
    this.#soltarLock();
    for (const reloj of this.#relojes) clearInterval(reloj);
    this.#cerrada = true;
    this.db.cerrar();
    this.emit("cerrada");
  }

  #soltarLock(): void {
    if (this.#tieneLock) soltar(this.ruta!);
    this.#tieneLock = false;
  }
}

/** Nula si no hay archivo o está vacío: no hay trabajo de nadie que proteger. */
function marcaDe(archivo: string): string | null {
  try {
    const { size, mtimeMs, ino } = statSync(archivo);
    return size > 0 ? `${size} ${mtimeMs} ${ino}` : null;
  } catch {
    return null;
  }
}

/** Un bloqueo que no se deja borrar vence solo: no impide cerrar ni cambiar de archivo. */
export function soltar(archivo: string): void {
  try {
    soltarLock(archivo);
  } catch {
    olvidarLock(archivo);
  }
}
