// Recibe fotos de un teléfono por la red local, sin nube: una puerta al equipo que dura unos minutos.
import { randomBytes, randomUUID, timingSafeEqual } from "node:crypto";
import { readdirSync, rmdirSync } from "node:fs";
import { mkdtemp, writeFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { networkInterfaces, tmpdir } from "node:os";
import { join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { MAX_FOTO_ORIGINAL } from "@marevia/shared/programa/galeria";
import { borrarArchivo, intentar, sha256, sinEspacio } from "../../db/archivo/archivos";
import { procesoVive } from "../../db/archivo/lock";
import { dimensionesSeguras, ErrorFoto, esFoto } from "./imagen";
import guion from "./telefono/guion.js?raw";
import pagina from "./telefono/pagina.html?raw";

/**
 * Fifteen minutes in milliseconds: 900,000.
 */
const VIDA_QR = 15 * 60_000;
/**
 * Limit on the bytes of photos still waiting, not on the whole session: accepting or discarding
 * one through `quitar` frees its share.
 */
const MAX_COLA = 300 * 1024 * 1024;
const MAX_RECIBIDAS = 100;
/**
 * Counts uploads that bring the right code, including those refused later and duplicates, so it is
 * larger than the number of photos.
 */
const MAX_INTENTOS = 400;
const MAX_CODIGOS_MALOS = 20;
const MAX_SIN_CODIGO = 8;
/**
 * The folder name is this prefix, the process number, a hyphen and random characters.
 * `quitarFotosAbandonadas` reads the number back, so both must change together.
 */
const PREFIJO = "mv-fotos-qr-";
const BUCLE = "127.0.0.1";

/**
 * Sent with pages and JSON alike. The policy starts from nothing and opens only what the phone
 * page uses: its script and requests from this same origin, inline styles and `data:` images. A
 * new resource on the page needs its own permission here.
 */
const CABECERAS = {
  "Referrer-Policy": "no-referrer",
  "Cache-Control": "no-store",
  "X-Content-Type-Options": "nosniff",
  "Content-Security-Policy":
    "default-src 'none'; script-src 'self'; style-src 'unsafe-inline'; connect-src 'self'; img-src data:; frame-ancestors 'none'; base-uri 'none'; form-action 'none'",
};

/**
 * Keys are compared with the whole URL, so `/?x` finds nothing and ends in 404.
 */
const ARCHIVOS: Readonly<Record<string, readonly [tipo: string, contenido: string]>> = {
  "/": ["text/html; charset=utf-8", pagina],
  "/telefono.js": ["text/javascript; charset=utf-8", guion],
};

// ——— La red ———

export interface RedLocal {
  nombre: string;
  ip: string;
}

export function ipPrivada(ip: string): boolean {
  const partes = ip.split(".");
  if (partes.length !== 4 || !partes.every(parte => /^\d{1,3}$/.test(parte) && Number(parte) <= 255))
    return false;
  const [a, b] = partes.map(Number);
  return a === 10 || (a === 172 && b! >= 16 && b! <= 31) || (a === 192 && b === 168);
}

/**
 * One interface can give several entries with the same name, one for each private IPv4 address it
 * holds.
 */
export const redesLocales = (): RedLocal[] =>
  Object.entries(networkInterfaces()).flatMap(([nombre, direcciones = []]) =>
    direcciones
      .filter(({ family, internal, address }) => family === "IPv4" && !internal && ipPrivada(address))
      .map(({ address: ip }) => ({ nombre, ip })),
  );

// ——— La carpeta ———

/** Solo de archivos sueltos, que es lo que hay en ella. */
function borrarCarpeta(carpeta: string): void {
  // `rmdirSync` removes only an empty folder, so the files have to go first.
  intentar(() => {
    for (const nombre of readdirSync(carpeta)) borrarArchivo(join(carpeta, nombre));
    rmdirSync(carpeta);
  });
}

/** Las fotos sin aceptar de un programa que terminó sin cerrar llevan el lugar donde se tomaron. */
export function quitarFotosAbandonadas(temporal: string): void {
  intentar(() => {
    for (const carpeta of readdirSync(temporal, { withFileTypes: true })) {
      // `mv-fotos-qr-4321-aB3xYz` gives 4321; a name that does not match gives no number and is
      // left alone.
      const [, pid] = new RegExp(`^${PREFIJO}(\\d+)-`).exec(carpeta.name) ?? [];
      // A live process may be another open copy of the program with photos still to be accepted,
      // so its folder stays.
      if (pid && carpeta.isDirectory() && !procesoVive(Number(pid)))
        borrarCarpeta(join(temporal, carpeta.name));
    }
  });
}

// ——— El receptor ———

export interface FotoPendiente {
  /**
   * Random, and also the name of the file on disk.
   */
  id: string;
  nombre: string;
  bytes: number;
  ruta: string;
  /**
   * Of the file's bytes; a photo sent twice is recognised by it, whatever its name.
   */
  hash: string;
}

/**
 * What may be shown of the session. The pending photos go without their path or hash.
 */
export interface EstadoReceptorQr {
  activa: boolean;
  expira?: number;
  recibidas: number;
  pendientes: { id: string; nombre: string; bytes: number }[];
  mensaje?: string;
}

interface OpcionesReceptor {
  ahora?: () => number;
  vida?: number;
  temporal?: string;
}

/** Lo que se responde a un pedido que no se atiende. */
class Rechazo extends Error {
  /**
   * `estado` is the HTTP status; the message travels to the phone as the `error` field of the JSON
   * reply, so it is written for the user.
   */
  constructor(
    readonly estado: number,
    mensaje: string,
  ) {
    super(mensaje);
  }
}

/**
 * Turns any failure that is not already a Rechazo into one: 507 when the disk is full, 400 for the
 * rest, including a session that ends halfway through an upload.
 */
const interrumpido = (error: unknown): Rechazo =>
  sinEspacio(error)
    ? new Rechazo(507, "El disco de la computadora está lleno. Libere espacio en ella y reintente.")
    : new Rechazo(400, "El envío se interrumpió. Verifique el Wi-Fi y reintente con un QR vigente.");

const LIMITE = "Se alcanzó el límite de tamaño. Envíe menos fotos por sesión.";

/**
 * One sharing session from start to end. `iniciar` opens it once, uploads fill `pendientes`, and
 * expiry stops the listening but keeps the photos. `cerrar` is final: it deletes the folder and
 * whatever was not taken from it.
 */
export class ReceptorQr {
  readonly expira: number;
  readonly pendientes = new Map<string, FotoPendiente>();
  readonly #vigente: () => boolean;
  readonly #ahora: () => number;
  readonly #temporal: string;
  /**
   * 32 random bytes give 64 hexadecimal digits, the exact form that both `#esCodigo` and the phone
   * page require.
   */
  #token = randomBytes(32).toString("hex");
  #servidor: Server | null = null;
  #reloj: NodeJS.Timeout | undefined;
  #carpeta: string | null = null;
  #origen = "";
  #activa = false;
  #cerrada = false;
  /**
   * Only one photo is read at a time, which also bounds the memory held by uploads.
   */
  #ocupada = false;
  /**
   * Counts photos saved during the session; `quitar` does not lower it.
   */
  #recibidas = 0;
  #intentos = 0;
  /** De cada aparato que se conecta. */
  readonly #codigosMalos = new Map<string, number>();
  /**
   * Open connections that have not shown the code. A Set keeps insertion order, so the first is
   * the oldest.
   */
  readonly #sinCodigo = new Set<Socket>();

  /** `vigente`: su ventana sigue en la misma obra y puede cambiarla. */
  constructor(
    vigente: () => boolean,
    { ahora = Date.now, vida = VIDA_QR, temporal = tmpdir() }: OpcionesReceptor = {},
  ) {
    this.#vigente = vigente;
    this.#ahora = ahora;
    this.#temporal = temporal;
    // The time runs from construction, not from `iniciar`.
    this.expira = ahora() + vida;
  }

  /** Da el enlace que abre el teléfono. El código va tras «#»: un navegador no lo envía. */
  async iniciar(ip: string, admiteBucle = false): Promise<string> {
    // `#servidor` is not emptied on closing or failing, so a receiver starts only once; another
    // session needs a new object.
    if (this.#servidor) throw new ErrorUsuario("La sesión ya está iniciada.");
    if (!redesLocales().some(red => red.ip === ip) && !(admiteBucle && ip === BUCLE))
      throw new ErrorUsuario("Elija una dirección de la red local de este equipo.");
    // Sin esta revisión frecuente, unas conexiones mudas dejarían fuera al teléfono medio minuto.
    const limites = { connectionsCheckingInterval: 1000, headersTimeout: 15_000, requestTimeout: 125_000 };
    // The promise can be dropped because `atender` turns failures into replies itself.
    const servidor = createServer(limites, (pedido, respuesta) => void this.atender(pedido, respuesta));
    servidor.maxHeadersCount = 30;
    servidor.maxConnections = 64;
    servidor.on("connection", conexion => this.#hacerSitio(conexion));
    // Set before the first wait, so a second `iniciar` is refused and a `cerrar` that arrives
    // meanwhile finds the server to close.
    this.#servidor = servidor;
    try {
      this.#carpeta = await mkdtemp(join(this.#temporal, `${PREFIJO}${process.pid}-`));
      await new Promise<void>((listo, fallo) => {
        // Port 0 lets the system pick a free one, which is read below from `address()`. The error
        // listener stays, so a later server error does not bring the process down.
        servidor.on("error", fallo).listen(0, ip, listo);
      });
      // If `cerrar` ran while the folder was being created, it had no path to delete yet. Throwing
      // here leads to a second `#soltar`, which now has it.
      if (this.#cerrada) throw new Error("Se cerró mientras se abría.");
    } catch {
      // Not `cerrar`, which does nothing once `#cerrada` is set.
      this.#soltar();
      throw new ErrorUsuario("No se pudo abrir el receptor.");
    }
    const { port } = servidor.address() as AddressInfo;
    this.#origen = `http://${ip}:${port}`;
    this.#activa = true;
    // `unref` keeps this timer from holding the process open by itself.
    this.#reloj = setInterval(() => this.#revisar(), 1000).unref();
    return `${this.#origen}/#${this.#token}`;
  }

  estado(): EstadoReceptorQr {
    // Worked out from the clock, so the state is right even between two passes of the timer.
    const vencida = !this.#activa || this.#ahora() >= this.expira;
    const mensaje = this.#cerrada
      ? "Sesión cerrada."
      : this.#servidor && vencida
        ? "El QR venció. Acepta las recibidas o inicia otra sesión."
        : undefined;
    return {
      activa: !vencida,
      expira: this.expira,
      recibidas: this.#recibidas,
      pendientes: [...this.pendientes.values()].map(({ id, nombre, bytes }) => ({ id, nombre, bytes })),
      ...(mensaje && { mensaje }),
    };
  }

  quitar(id: string): void {
    // An unknown id is ignored, so removing twice does no harm. Dropping the record also frees its
    // bytes in the queue and lets the same photo in again.
    const foto = this.pendientes.get(id);
    if (!foto) return;
    this.pendientes.delete(id);
    intentar(() => borrarArchivo(foto.ruta));
  }

  cerrar(): void {
    if (!this.#cerrada) this.#soltar();
  }

  #soltar(): void {
    // An upload waiting for its write to finish looks at this mark afterwards and deletes its own
    // file.
    this.#cerrada = true;
    clearInterval(this.#reloj);
    this.#dejarDeEscuchar();
    if (this.#carpeta) borrarCarpeta(this.#carpeta);
    this.#carpeta = null;
    this.pendientes.clear();
    this.#token = "";
  }

  /** Lo recibido queda: todavía se puede aceptar. */
  #dejarDeEscuchar(): void {
    this.#activa = false;
    // `close` refuses new connections but waits for the open ones; the next call cuts those,
    // uploads in progress included.
    this.#servidor?.close();
    this.#servidor?.closeAllConnections();
  }

  #revisar(): void {
    // Losing validity deletes everything, while expiry only stops the listening. The timer goes on
    // after expiry, so photos still waiting are deleted if the session stops being valid later.
    if (!this.#vigente()) this.cerrar();
    else if (!this.#activa || this.#ahora() >= this.expira) this.#dejarDeEscuchar();
  }

  #usable(): boolean {
    // Checked on each request and each piece received, because the timer may be up to a second
    // late.
    return this.#activa && !this.#cerrada && this.#ahora() < this.expira && this.#vigente();
  }

  // ——— Cada pedido ———

  /** Las que callan o no traen el código ceden su lugar a la que llega: puede ser el teléfono. */
  #hacerSitio(conexion: Socket): void {
    this.#sinCodigo.add(conexion);
    conexion.once("close", () => this.#sinCodigo.delete(conexion));
    // The ninth connection without a code pushes out the first. The new one is last in the set, so
    // it does not evict itself.
    if (this.#sinCodigo.size <= MAX_SIN_CODIGO) return;
    const [primera] = [...this.#sinCodigo] as [Socket];
    this.#sinCodigo.delete(primera);
    primera.destroy();
  }

  async atender(pedido: IncomingMessage, respuesta: ServerResponse): Promise<void> {
    // Sin el código no se retiene una conexión: ocho envíos lentos dejarían fuera al teléfono dos minutos.
    if (this.#esCodigo(pedido.headers.authorization ?? "")) this.#sinCodigo.delete(pedido.socket);
    else respuesta.setHeader("Connection", "close");
    try {
      const archivo = this.#archivoPedido(pedido);
      if (archivo) {
        const [tipo, contenido] = archivo;
        respuesta.writeHead(200, { ...CABECERAS, "Content-Type": tipo }).end(contenido);
        return;
      }
      const nombre = this.#admitir(pedido);
      // There is no wait between the check in `#admitir` and this line, so two uploads cannot both
      // get through.
      this.#ocupada = true;
      try {
        this.#responder(respuesta, 200, await this.#recibir(pedido, nombre));
      } finally {
        this.#ocupada = false;
      }
    } catch (error) {
      const rechazo = error instanceof Rechazo ? error : interrumpido(error);
      this.#responder(respuesta, rechazo.estado, { error: rechazo.message });
      // El teléfono lee la respuesta cuando termina de enviar: lo que falta se descarta.
      pedido.resume();
    }
  }

  #responder(respuesta: ServerResponse, estado: number, datos: object): void {
    // The connection may have been cut while the photo was processed, and then there is nobody to
    // answer.
    if (respuesta.writableEnded || respuesta.destroyed) return;
    respuesta
      .writeHead(estado, { ...CABECERAS, "Content-Type": "application/json; charset=utf-8" })
      .end(JSON.stringify(datos));
  }

  #archivoPedido({ method, url = "", headers, socket }: IncomingMessage) {
    const malos = this.#codigosMalos.get(socket.remoteAddress ?? "") ?? 0;
    // Comes first, so an expired session or a blocked address does not get even the page.
    if (!this.#usable() || malos >= MAX_CODIGOS_MALOS)
      throw new Rechazo(410, "La sesión terminó. Escanee un nuevo QR.");
    // Una página ajena puede llegar hasta aquí con un nombre propio, pero no con este.
    if (`http://${headers.host}` !== this.#origen || (headers.origin ?? this.#origen) !== this.#origen)
      throw new Rechazo(403, "Origen no autorizado.");
    // The page is served without the code because the browser keeps what follows «#» to itself;
    // only its script can send it.
    if (method === "GET" && Object.hasOwn(ARCHIVOS, url)) return ARCHIVOS[url];
    if (method !== "POST" || url !== "/foto") throw new Rechazo(404, "Recurso no disponible.");
    return null;
  }

  /** El nombre de la foto, si el pedido se puede leer. */
  #admitir({ headers, socket: { remoteAddress = "" } }: IncomingMessage): string {
    // The code is checked before anything else, so a request without it uses up no attempts and
    // learns nothing about the queue.
    if (!this.#esCodigo(headers.authorization ?? "")) {
      // Quien prueba códigos solo se deja fuera a sí mismo.
      this.#codigosMalos.set(remoteAddress, (this.#codigosMalos.get(remoteAddress) ?? 0) + 1);
      throw new Rechazo(403, "Código no válido. Escanee el QR.");
    }
    // Increments before comparing: attempt 400 passes and 401 is refused.
    if (++this.#intentos > MAX_INTENTOS) throw new Rechazo(429, "Límite de intentos. Inicie otra sesión.");
    if (this.#ocupada) throw new Rechazo(409, "Hay otra foto en proceso. Reintente en unos segundos.");
    if (this.#recibidas >= MAX_RECIBIDAS)
      throw new Rechazo(413, "Esta sesión ya recibió 100 fotos. Inicie otra sesión.");
    // Only what the request declares, to refuse early. Without the header it counts as 0, and
    // `#leer` measures the real bytes.
    const largo = Number(headers["content-length"] ?? 0);
    if (largo > MAX_FOTO_ORIGINAL) throw new Rechazo(413, "La foto supera 30 MB.");
    if (headers["content-type"] !== "application/octet-stream")
      throw new Rechazo(415, "Formato de envío no válido.");
    const nombre = nombreRecibido(String(headers["x-foto-nombre"] ?? "foto"));
    if (/\.hei[cf]$/i.test(nombre)) throw new Rechazo(415, "HEIC/HEIF: exporta como JPEG antes de enviar.");
    // With 290 MB waiting, a declared 15 MB would make 305 and is refused before it is read.
    if (this.#enCola() + largo > MAX_COLA) throw new Rechazo(413, LIMITE);
    return nombre;
  }

  /**
   * `timingSafeEqual` throws if the lengths differ, so the form and the length are checked first.
   * Its time does not reveal how many digits match.
   */
  #esCodigo(dado: string): boolean {
    const esperado = `Bearer ${this.#token}`;
    return (
      /^Bearer [0-9a-f]{64}$/.test(dado) &&
      dado.length === esperado.length &&
      timingSafeEqual(Buffer.from(dado), Buffer.from(esperado))
    );
  }

  #enCola(): number {
    let total = 0;
    for (const { bytes } of this.pendientes.values()) total += bytes;
    return total;
  }

  async #recibir(pedido: IncomingMessage, nombre: string): Promise<{ id: string; duplicada: boolean }> {
    const bytes = await this.#leer(pedido);
    if (!esFoto(bytes)) throw new Rechazo(415, "Solo se reciben imágenes JPG y PNG.");
    try {
      // Throws ErrorFoto for an image it does not admit; that message is passed on to the phone.
      dimensionesSeguras(bytes);
    } catch (error) {
      if (error instanceof ErrorFoto) throw new Rechazo(400, error.message);
      throw error;
    }
    const hash = sha256(bytes);
    // Only pending photos are compared. A repeat gets the id of the first, keeps the first name
    // and adds nothing to the count.
    const igual = [...this.pendientes.values()].find(foto => foto.hash === hash);
    if (igual) return { id: igual.id, duplicada: true };

    const id = randomUUID();
    // Kept in a local variable because `#soltar` may empty the field during the write.
    const carpeta = this.#carpeta!;
    const ruta = join(carpeta, id);
    try {
      // `wx` fails rather than overwrite an existing file, and 0600 leaves it to the current user
      // alone.
      await writeFile(ruta, bytes, { flag: "wx", mode: 0o600 });
      // The session may have closed or lost validity during the write, and then the photo must not
      // be listed.
      if (this.#cerrada || !this.#vigente())
        throw new Error("La recepción terminó mientras se guardaba la foto.");
    } catch (error) {
      // También lo escrito a medias, y la carpeta que no se pudo borrar con el archivo dentro.
      intentar(() => borrarArchivo(ruta));
      if (this.#cerrada) borrarCarpeta(carpeta);
      throw error;
    }
    // Counted and listed only after the file is complete, so a pending photo has its whole image
    // on disk.
    this.#recibidas++;
    this.pendientes.set(id, { id, nombre, bytes: bytes.length, ruta, hash });
    return { id, duplicada: false };
  }

  async #leer(pedido: IncomingMessage): Promise<Uint8Array> {
    const trozos: Uint8Array[] = [];
    let largo = 0;
    // La conexión sigue abierta tras un rechazo: falta responder por ella.
    for await (const trozo of pedido.iterator({ destroyOnReturn: false })) {
      if (!this.#usable()) throw new Error("La recepción terminó.");
      largo += trozo.length;
      // Checked before the piece is kept, so what is held in memory stays within the limit
      // whatever the header said.
      if (largo > MAX_FOTO_ORIGINAL || this.#enCola() + largo > MAX_COLA) throw new Rechazo(413, LIMITE);
      trozos.push(trozo);
    }
    // Covers an empty body and a session that ended after the last piece.
    if (!this.#usable()) throw new Error("La recepción terminó.");
    return Buffer.concat(trozos);
  }
}

/**
 * `C%3A%5CDCIM%5CMuro.jpg` decodes to `C:\DCIM\Muro.jpg` and ends as `Muro.jpg`. Control
 * characters go and 160 characters remain at most. A broken escape such as `%E0%A4%A` makes the
 * decoding throw, which becomes a 400.
 */
function nombreRecibido(cabecera: string): string {
  try {
    return (
      decodeURIComponent(cabecera)
        .replace(/^.*[\\/]/s, "")
        // biome-ignore lint/suspicious/noControlCharactersInRegex: el nombre llega de fuera y se muestra.
        .replace(/[\u0000-\u001f]/g, "")
        .slice(0, 160)
    );
  } catch {
    throw new Rechazo(400, "Nombre no válido.");
  }
}
