// Los mensajes del programa a la página: en orden, solo lo que cambió, y comprimidos los grandes.
import { promisify } from "node:util";
import { constants, deflateRaw } from "node:zlib";
import type { CalculoListo, NombreEvento, RespuestaIpc, RespuestaVista } from "@marevia/shared/programa/ipc";
import type { Cuadro } from "../../enlace/mensajes";
import { VistasEnviadas } from "./vistas-enviadas";

const comprimir = promisify(deflateRaw);

/** Por encima de este largo la página recoge el mensaje por una petición: tarda mucho menos. */
const LARGO_GRANDE = 50_000;

/** Responden con toda la gestión de la obra, que de una vez a otra casi no cambia. */
const CON_GESTION: ReadonlySet<string> = new Set(["gestion:leer", "gestion:operar", "gestion:historial"]);

let ultimoNumero = 0;

/** Envía a un documento de una página, en orden. Vive lo que ese documento. */
export class Transporte {
  readonly #vistas = new VistasEnviadas();
  readonly #gestion = new VistasEnviadas();
  readonly #grandes = new Map<number, Promise<Buffer>>();

  constructor(private readonly entregar: (mensaje: string | number) => void) {}

  evento(evento: NombreEvento, datos: unknown): void {
    if (evento === "calc:listo") this.#calculo(datos as CalculoListo);
    else this.#enviar(`{"clase":"evento","evento":"${evento}","datos":${JSON.stringify(datos) ?? "null"}}`);
  }

  respuesta(id: number, canal: string, respuesta: RespuestaIpc): void {
    if (canal === "calc:vista" && respuesta.ok && respuesta.data) {
      const { clave, datos } = respuesta.data as RespuestaVista;
      const de = this.#vistas.origen(clave);
      const cambio = this.#vistas.cambio(clave, datos, de);
      const claves = `"clave":${JSON.stringify(clave)},"de":${JSON.stringify(de)}`;
      this.#enviar(`{"clase":"vista","id":${id},${claves},"cambio":${cambio}}`);
    } else if (CON_GESTION.has(canal) && respuesta.ok) {
      this.#enviar(`{"clase":"gestion","id":${id},"cambio":${this.#gestion.cambio("", respuesta.data)}}`);
    } else this.#enviar(`{"clase":"respuesta","id":${id},"respuesta":${JSON.stringify(respuesta)}}`);
  }

  cuadro(cuadro: Cuadro | null): void {
    this.#enviar(JSON.stringify({ clase: "cuadro", cuadro }));
  }

  /** Cuerpo comprimido de un mensaje grande, mientras la página no confirme que lo recogió. */
  grande(numero: number): Promise<Buffer> | undefined {
    return this.#grandes.get(numero);
  }

  recogido(numero: number): void {
    this.#grandes.delete(numero);
  }

  #calculo({ vistas, ms, version }: CalculoListo): void {
    const cambios = Object.entries(vistas).map(
      ([clave, datos]) => `[${JSON.stringify(clave)},${this.#vistas.cambio(clave, datos)}]`,
    );
    this.#vistas.conservar(Object.keys(vistas));
    this.#enviar(`{"clase":"calculo","ms":${ms},"version":${version},"vistas":[${cambios.join(",")}]}`);
  }

  #enviar(texto: string): void {
    if (texto.length <= LARGO_GRANDE) {
      this.entregar(texto);
      return;
    }
    const numero = ++ultimoNumero;
    this.#grandes.set(numero, comprimir(texto, { level: constants.Z_BEST_SPEED }));
    this.entregar(numero);
  }
}
