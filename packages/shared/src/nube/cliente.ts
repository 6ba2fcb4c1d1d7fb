// Las peticiones a un servidor de Marevia Cloud: JSON, con la clave de acceso y con límites.
import { ErrorUsuario } from "../base/errores";
import { esRegistro, soloTexto } from "../base/leer";

/** Da la clave de acceso; con `renovar`, vuelve a leerla de donde se guarda. */
export type ProveedorToken = (renovar?: boolean) => Promise<string | null>;

export const MSG_SIN_RED = "Sin conexión con Marevia Cloud. Revise su internet e intente de nuevo.";
const MSG_CLAVE =
  "El servidor no aceptó la clave de acceso. Escríbala de nuevo en Preferencias → Marevia Cloud.";
const MB = 2 ** 20;
/** Bytes por milisegundo de la línea más lenta que se espera. */
const SUBIDA_MINIMA = 16;
/** Una respuesta más lenta que esto, pasado varias veces el límite, no va a terminar. */
const BAJADA_MINIMA = 1;
const PACIENCIA = 10;

/** Una petición que el servidor rechazó, o que no llegó a él (`red`). */
export class ApiError extends ErrorUsuario {
  override name = "ApiError";
  constructor(
    /** 0 si no hubo respuesta. */
    readonly status: number,
    codigo: string,
    mensaje: string,
    detalle?: unknown,
  ) {
    super(mensaje, codigo, detalle);
  }
}

const sinRed = () => new ApiError(0, "red", MSG_SIN_RED);
const noPudo = (status: number): string =>
  `El servidor no pudo atender el pedido (${status}). Su trabajo sigue en este equipo: intente otra vez y, si se repite, avise a quien administra el servidor.`;

export interface RespuestaNube {
  datos: Readonly<Record<string, unknown>>;
  /** La hora del servidor, en milisegundos. */
  hora: number | null;
}

type Metodo = "GET" | "POST" | "PUT" | "DELETE";

export class NubeClient {
  constructor(
    readonly servidor: string,
    private readonly conexion: typeof fetch,
    private readonly token: ProveedorToken,
    private readonly limiteMs = 60_000,
  ) {}

  async get(ruta: string): Promise<RespuestaNube["datos"]> {
    return (await this.pedir("GET", ruta)).datos;
  }
  async post(ruta: string, cuerpo: unknown): Promise<RespuestaNube["datos"]> {
    return (await this.pedir("POST", ruta, cuerpo)).datos;
  }
  async put(ruta: string, cuerpo: unknown = {}): Promise<RespuestaNube["datos"]> {
    return (await this.pedir("PUT", ruta, cuerpo)).datos;
  }
  async delete(ruta: string): Promise<RespuestaNube["datos"]> {
    return (await this.pedir("DELETE", ruta)).datos;
  }

  async pedir(metodo: Metodo, ruta: string, cuerpo?: unknown): Promise<RespuestaNube> {
    const clave = await this.token();
    if (!clave) throw new ApiError(401, "sesion", MSG_CLAVE);
    try {
      return await this.#enviar(metodo, ruta, cuerpo, clave);
    } catch (error) {
      if (!(error instanceof ApiError) || error.status !== 401) throw error;
      const otra = await this.token(true);
      if (!otra || otra === clave) throw error;
      return await this.#enviar(metodo, ruta, cuerpo, otra);
    }
  }

  async #enviar(metodo: Metodo, ruta: string, cuerpo: unknown, clave: string): Promise<RespuestaNube> {
    const body = cuerpo === undefined ? undefined : JSON.stringify(cuerpo);
    const espera = new Espera(this.limiteMs);
    let respuesta: Response;
    let datos: unknown;
    try {
      espera.seguir((body?.length ?? 0) / SUBIDA_MINIMA);
      respuesta = await this.conexion(this.servidor + ruta, {
        method: metodo,
        headers: { authorization: `Bearer ${clave}`, "content-type": "application/json" },
        body,
        signal: espera.signal,
      });
      datos = await leerDatos(respuesta, (ruta.includes("/gestion") ? 128 : 64) * MB, leidos =>
        espera.recibir(leidos),
      );
    } catch (error) {
      // El fallo original puede citar la cabecera, y con ella la clave.
      throw error instanceof ErrorUsuario ? error : sinRed();
    } finally {
      espera.terminar();
    }
    // La página de entrada de un hotel también responde, pero no es el servidor; la de un error puede ser de lo que hay
    // delante de él.
    if (!esRegistro(datos))
      throw respuesta.ok ? sinRed() : new ApiError(respuesta.status, "red", noPudo(respuesta.status));
    if (respuesta.ok) return { datos, hora: Date.parse(respuesta.headers.get("date") ?? "") || null };
    const { codigo, mensaje, detalle } = datos;
    throw respuesta.status === 401
      ? new ApiError(401, "sesion", MSG_CLAVE)
      : new ApiError(
          respuesta.status,
          soloTexto(codigo) || "servidor",
          soloTexto(mensaje) || noPudo(respuesta.status),
          detalle,
        );
  }
}

/** Corta cuando pasa el límite sin avanzar: en obra, un adjunto puede tardar varios minutos. */
class Espera {
  readonly #corte = new AbortController();
  #desde: number | undefined;
  #reloj: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly limiteMs: number) {}

  get signal(): AbortSignal {
    return this.#corte.signal;
  }

  seguir(ademasMs = 0): void {
    this.terminar();
    this.#reloj = setTimeout(() => this.#corte.abort(), this.limiteMs + ademasMs);
  }

  /** Con lo recibido hasta ahora. Quien responde gota a gota no retiene para siempre. */
  recibir(bytes: number): void {
    this.#desde ??= performance.now();
    this.seguir();
    if (performance.now() - this.#desde <= PACIENCIA * this.limiteMs + bytes / BAJADA_MINIMA) return;
    this.#corte.abort();
    throw sinRed();
  }

  terminar(): void {
    clearTimeout(this.#reloj);
  }
}

/** Los de un JSON; un documento viene en `pdf`. */
async function leerDatos(
  respuesta: Response,
  maximo: number,
  alAvanzar: (leidos: number) => void,
): Promise<unknown> {
  const tipo = /\b(json|pdf)\b/i.exec(respuesta.headers.get("content-type") ?? "")?.[1]?.toLowerCase();
  if (!tipo) return null;
  const lector = respuesta.body?.getReader();
  if (!lector) return null;
  const partes: Uint8Array[] = [];
  let leidos = 0;
  for (;;) {
    const { done, value } = await lector.read();
    if (done) break;
    leidos += value.length;
    alAvanzar(leidos);
    if (leidos > maximo) {
      await lector.cancel();
      throw new ApiError(
        respuesta.status,
        "tamano",
        "La respuesta del servidor es demasiado grande y no se usó. Su trabajo sigue en este equipo: avise a quien administra el servidor.",
      );
    }
    partes.push(value);
  }
  const bytes = unir(partes, leidos);
  return tipo === "pdf" ? { pdf: bytes } : JSON.parse(new TextDecoder().decode(bytes));
}

function unir(partes: readonly Uint8Array[], total: number): Uint8Array {
  const bytes = new Uint8Array(total);
  let lugar = 0;
  for (const parte of partes) {
    bytes.set(parte, lugar);
    lugar += parte.length;
  }
  return bytes;
}
