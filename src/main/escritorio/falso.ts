// Doble del escritorio para las pruebas de todo lo que está por encima: nada se dibuja, los cuadros
// se responden desde una cola y las rutas cuelgan de una carpeta temporal.

import { mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { NombreEvento, RespuestaIpc } from "@marevia/shared/programa/ipc";
import sharp from "sharp";
import type {
  Dialogos,
  Escritorio,
  Impresora,
  Invocacion,
  Marco,
  OpcionesPdf,
  OpcionesVentanaNativa,
  Pagina,
  Pregunta,
  RespuestaPagina,
  RutasSistema,
  ServidorPaginas,
  Sistema,
  SucesosEscritorio,
  SucesosPagina,
  SucesosVentana,
  Tamano,
} from "./contrato";
import { codecImagen } from "./imagen";
import { exigirJson } from "./json";
import { ConSalida, type VentanaSaliente } from "./salida";
import { Sucesos } from "./sucesos";

let siguientePagina = 1;

class PaginaFalsa extends Sucesos<SucesosPagina> implements Pagina {
  readonly id = siguientePagina++;
  cargando = false;
  direccion = "";
  /** Eventos recibidos, por orden. */
  readonly enviados: { evento: NombreEvento; datos: unknown }[] = [];
  /** Funciones globales que la página tiene puestas. */
  readonly funciones: Record<string, () => unknown> = {};
  #permitir: (direccion: string) => boolean = () => true;
  #pedirVentana: (direccion: string) => void = () => {};

  constructor(readonly cargaManual: boolean) {
    super();
  }

  cargar(direccion: string): void {
    this.direccion = direccion;
    this.cargando = true;
    if (!this.cargaManual) queueMicrotask(() => this.terminarCarga());
  }

  terminarCarga(): void {
    this.cargando = false;
    this.emitir("cargada", undefined);
  }

  enviar(evento: NombreEvento, datos: unknown): void {
    exigirJson(datos, evento);
    this.enviados.push({ evento, datos });
  }

  /** Datos de los envíos de un evento. */
  recibidos<T = unknown>(evento: NombreEvento): T[] {
    return this.enviados.filter(e => e.evento === evento).map(e => e.datos as T);
  }

  async llamar(funcion: string): Promise<unknown> {
    return this.funciones[funcion]?.();
  }

  filtrarNavegacion(permitir: (direccion: string) => boolean): void {
    this.#permitir = permitir;
  }

  alPedirVentana(accion: (direccion: string) => void): void {
    this.#pedirVentana = accion;
  }

  /** La página intenta ir a otra dirección; da si se le permitió. */
  navegar(direccion: string): boolean {
    if (!this.#permitir(direccion)) return false;
    this.cargar(direccion);
    return true;
  }

  /** La página intenta abrir una ventana. */
  pedirVentana(direccion: string): void {
    this.#pedirVentana(direccion);
  }
}

export class VentanaFalsa extends Sucesos<SucesosVentana> implements VentanaSaliente {
  readonly pagina: PaginaFalsa;
  destruida = false;
  maximizada = false;
  minimizada = false;
  visible = false;
  enfocada = false;
  marco: Marco;
  textoTitulo: string;

  constructor(
    readonly opciones: OpcionesVentanaNativa,
    cargaManual: boolean,
  ) {
    super();
    this.marco = { x: 0, y: 0, ...opciones.marco };
    this.textoTitulo = opciones.titulo;
    this.pagina = new PaginaFalsa(cargaManual);
    this.pagina.al("cargada", () => {
      if (opciones.mostrar !== false) this.visible = true;
    });
  }

  titulo(texto: string): void {
    this.textoTitulo = texto;
  }

  mostrar(): void {
    this.visible = true;
  }

  restaurar(): void {
    this.minimizada = false;
  }

  enfocar(): void {
    this.enfocada = true;
  }

  /** También lo que hace el usuario al pulsar la «×». */
  cerrar(): void {
    void this.pedirCierre();
  }

  async pedirCierre(): Promise<boolean> {
    if (this.destruida) return true;
    if (!this.consultar("cerrar")) return false;
    this.destruir();
    return true;
  }

  /** También sirve para una ventana que desaparece sin pedir el cierre. */
  destruir(): void {
    if (this.destruida) return;
    this.destruida = true;
    this.emitir("cerrada", undefined);
  }
}

type Cuadro =
  | { clase: "abrir" | "guardar" | "carpeta"; ventana: unknown; opciones: { titulo: string } }
  | { clase: "pregunta"; ventana: unknown; opciones: Pregunta };

/** Responde con lo encolado; un cuadro que nadie esperaba es un fallo de la prueba. */
class DialogosFalsos implements Dialogos {
  readonly vistos: Cuadro[] = [];
  readonly #cola: unknown[] = [];

  /** Una ruta o null para los archivos; un número o el texto del botón para las preguntas. */
  responder(...respuestas: (string | number | null | Promise<string | number | null>)[]): void {
    this.#cola.push(...respuestas);
  }

  async #atender(cuadro: Cuadro): Promise<unknown> {
    this.vistos.push(cuadro);
    if (this.#cola.length === 0) throw new Error(`Cuadro sin respuesta: ${JSON.stringify(cuadro.opciones)}`);
    return this.#cola.shift();
  }

  abrirArchivo: Dialogos["abrirArchivo"] = (ventana, opciones) =>
    this.#atender({ clase: "abrir", ventana, opciones }) as Promise<string | null>;

  guardarArchivo: Dialogos["guardarArchivo"] = (ventana, opciones) =>
    this.#atender({ clase: "guardar", ventana, opciones }) as Promise<string | null>;

  elegirCarpeta: Dialogos["elegirCarpeta"] = (ventana, opciones) =>
    this.#atender({ clase: "carpeta", ventana, opciones }) as Promise<string | null>;

  preguntar: Dialogos["preguntar"] = async (ventana, opciones) => {
    const respuesta = await this.#atender({ clase: "pregunta", ventana, opciones });
    const boton = typeof respuesta === "string" ? opciones.botones.indexOf(respuesta) : Number(respuesta);
    if (!opciones.botones[boton]) throw new Error(`El cuadro no tiene el botón ${respuesta}`);
    return boton;
  };
}

/** Guarda el HTML recibido, que el llamador borra al terminar. */
class ImpresoraFalsa implements Impresora {
  readonly impresos: { html: string; opciones: OpcionesPdf | Tamano }[] = [];

  async pdf(archivoHtml: string, opciones: OpcionesPdf): Promise<Uint8Array> {
    this.impresos.push({ html: readFileSync(archivoHtml, "utf8"), opciones });
    return new TextEncoder().encode("%PDF-1.7 de prueba");
  }

  async capturar(archivoHtml: string, tamano: Tamano): Promise<Uint8Array> {
    this.impresos.push({ html: readFileSync(archivoHtml, "utf8"), opciones: tamano });
    const { ancho: width, alto: height } = tamano;
    return sharp({ create: { width, height, channels: 3, background: "white" } })
      .png()
      .toBuffer();
  }

  conHojas(): Promise<never> {
    return Promise.reject(new Error("La impresora de prueba no tiene navegador."));
  }
}

class SistemaFalso implements Sistema {
  readonly abiertos: string[] = [];
  readonly mostrados: string[] = [];

  async abrirEnlace(direccion: string): Promise<void> {
    this.abiertos.push(direccion);
  }

  async abrirArchivo(ruta: string): Promise<void> {
    this.abiertos.push(ruta);
  }

  async mostrarEnCarpeta(ruta: string): Promise<void> {
    this.mostrados.push(ruta);
  }
}

function viajar(datos: unknown): unknown {
  if (typeof datos !== "object" || datos === null || Array.isArray(datos)) return datos;
  const bytes = Object.entries(datos).filter(([, valor]) => valor instanceof Uint8Array);
  return { ...JSON.parse(JSON.stringify(datos)), ...Object.fromEntries(bytes) };
}

export class EscritorioFalso extends ConSalida<VentanaFalsa> implements Escritorio {
  readonly version = "0.0";
  readonly raiz = mkdtempSync(join(tmpdir(), "marevia-"));
  readonly rutas: RutasSistema = {
    usuario: join(this.raiz, "usuario"),
    documentos: join(this.raiz, "documentos"),
    temporal: join(this.raiz, "temporal"),
  };
  readonly dialogos = new DialogosFalsos();
  readonly impresora = new ImpresoraFalsa();
  readonly imagen = codecImagen;
  readonly sistema = new SistemaFalso();
  /** Códigos con que el programa terminó. */
  readonly salidas: number[] = [];
  /** Si es verdadero, cada página espera a `terminarCarga()`. */
  cargaManual = false;
  #servir: ServidorPaginas | null = null;
  #atender: ((invocacion: Invocacion) => Promise<RespuestaIpc>) | null = null;

  constructor() {
    super();
    for (const carpeta of Object.values(this.rutas)) mkdirSync(carpeta);
  }

  crearVentana(opciones: OpcionesVentanaNativa): VentanaFalsa {
    const ventana = new VentanaFalsa(opciones, this.cargaManual);
    this.agregar(ventana);
    return ventana;
  }

  servirPaginas(servidor: ServidorPaginas): void {
    this.#servir = servidor;
  }

  atenderInvocaciones(atender: (invocacion: Invocacion) => Promise<RespuestaIpc>): void {
    this.#atender = atender;
  }

  /** Lo que la página recibiría al pedir una dirección. */
  async pedir(direccion: string): Promise<RespuestaPagina> {
    if (!this.#servir) throw new Error("Nadie sirve las páginas");
    return this.#servir(direccion);
  }

  /** Petición de una página; los datos viajan como JSON, y los bytes del primer nivel como tales. */
  async invocar<T = unknown>(
    ventana: VentanaFalsa,
    canal: string,
    datos?: unknown,
    direccion = ventana.pagina.direccion,
  ): Promise<RespuestaIpc<T>> {
    if (!this.#atender) throw new Error("Nadie atiende las peticiones");
    const viajado = datos === undefined ? undefined : viajar(datos);
    const respuesta = await this.#atender({ pagina: ventana.pagina.id, direccion, canal, datos: viajado });
    exigirJson(respuesta, canal);
    return JSON.parse(JSON.stringify(respuesta));
  }

  /** Provoca un suceso del sistema: otro arranque, activación, fin de la sesión… */
  provocar<N extends keyof SucesosEscritorio>(suceso: N, datos: SucesosEscritorio[N]): void {
    this.emitir(suceso, datos);
  }

  protected terminar(codigo: number): void {
    this.salidas.push(codigo);
  }

  /** Borra la carpeta temporal. */
  limpiar(): void {
    rmSync(this.raiz, { recursive: true, force: true });
  }
}
