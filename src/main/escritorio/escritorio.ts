// El escritorio del programa sobre un navegador: abre sus ventanas y las recupera si el navegador se cae.
import type { RespuestaIpc } from "@marevia/shared/programa/ipc";
import { ORIGEN_WEB } from "../../enlace/mensajes";
import { adelantar, type OpcionesAdelanto } from "./adelanto";
import type {
  Escritorio,
  Invocacion,
  OpcionesVentanaNativa,
  RutasSistema,
  ServidorPaginas,
  SucesosEscritorio,
} from "./contrato";
import { cuadroError } from "./cuadros-sistema";
import { crearDialogos } from "./dialogos";
import { codecImagen } from "./imagen";
import { ImpresoraNavegador } from "./impresora";
import type { Instancia } from "./instancia";
import type { OpcionesNavegador } from "./lanzar";
import { Navegador } from "./navegador";
import { atenderRed } from "./red";
import { ConSalida } from "./salida";
import { rutasSistema, sistema } from "./sistema";
import { VentanaNavegador } from "./ventana-nativa";

interface OpcionesEscritorio extends OpcionesAdelanto {
  /** Guion del puente de la página, ya construido. */
  puente: string;
  /** Cómo termina el proceso. */
  terminar?: (codigo: number) => void;
}

/** Dos caídas del navegador más seguidas que esto no se remedian abriéndolo otra vez. */
const ENTRE_CAIDAS_MS = 30_000;

class EscritorioNavegador extends ConSalida<VentanaNavegador> implements Escritorio {
  readonly version: string;
  readonly dialogos;
  readonly impresora;
  readonly imagen = codecImagen;
  readonly sistema = sistema;
  #navegador: Promise<Navegador> | null;
  #ultimaCaida = Number.NEGATIVE_INFINITY;
  #servir: ServidorPaginas = () => ({ estado: 404, cabeceras: {}, cuerpo: "No encontrado" });
  #atender: (invocacion: Invocacion) => Promise<RespuestaIpc> = async () => ({
    ok: false,
    error: "El programa todavía está iniciando.",
  });

  constructor(
    private readonly opciones: OpcionesEscritorio,
    private readonly instancia: Instancia | null,
    readonly rutas: RutasSistema,
    private readonly perfil: OpcionesNavegador,
    navegador: Navegador,
  ) {
    super();
    this.version = navegador.version.product;
    this.dialogos = crearDialogos(() => this.ventanas, rutas.documentos);
    this.impresora = new ImpresoraNavegador(`${perfil.perfil}-impresion`);
    this.#navegador = this.#adoptar(navegador);
    process.on("SIGINT", this.#alTerminarSesion).on("SIGTERM", this.#alTerminarSesion);
    process.on("SIGHUP", this.#alTerminarSesion);
  }

  override al<N extends keyof SucesosEscritorio>(
    suceso: N,
    accion: (datos: SucesosEscritorio[N]) => void,
  ): () => void {
    const soltar = super.al(suceso, accion);
    // Los arranques que llegaron mientras este empezaba esperan a quien los atienda.
    if (suceso === "segundoInicio")
      this.instancia?.alArrancarOtra(otro => this.emitir("segundoInicio", otro));
    return soltar;
  }

  crearVentana(opciones: OpcionesVentanaNativa): VentanaNavegador {
    const ventana = new VentanaNavegador(opciones, {
      puente: this.opciones.puente,
      atender: invocacion => this.#atender(invocacion),
      navegador: () => this.#pedirNavegador(),
      alFallar: error =>
        void cuadroError("Marevia", `No se pudo abrir la ventana: ${(error as Error).message}`),
    });
    this.agregar(ventana);
    return ventana;
  }

  servirPaginas(servidor: ServidorPaginas): void {
    this.#servir = servidor;
  }

  atenderInvocaciones(atender: (invocacion: Invocacion) => Promise<RespuestaIpc>): void {
    this.#atender = atender;
  }

  protected async terminar(codigo: number): Promise<void> {
    process.off("SIGINT", this.#alTerminarSesion).off("SIGTERM", this.#alTerminarSesion);
    process.off("SIGHUP", this.#alTerminarSesion);
    this.instancia?.soltar();
    const navegador = await this.#navegador?.catch(() => null);
    await Promise.all([navegador?.cerrar(), this.impresora.cerrar()]);
    (this.opciones.terminar ?? process.exit)(codigo);
  }

  readonly #alTerminarSesion = () => {
    this.emitir("finSesion", undefined);
    this.salir();
  };

  /** El que hay, o uno nuevo si el anterior cayó. */
  #pedirNavegador(): Promise<Navegador> {
    if (!this.#navegador) {
      this.#navegador = Navegador.iniciar(this.perfil).then(nuevo => this.#adoptar(nuevo));
      this.#navegador.catch(() => {
        this.#navegador = null;
      });
    }
    return this.#navegador;
  }

  async #adoptar(navegador: Navegador): Promise<Navegador> {
    atenderRed(navegador, {
      servidor: () => this.#servir,
      ventanaDe: marco => this.abiertas.find(ventana => ventana.pagina.objetivo === marco),
    });
    navegador.al("paginaCerrada", objetivo => {
      this.abiertas.find(ventana => ventana.pagina.objetivo === objetivo)?.desaparecer();
    });
    navegador.al("perdido", () => this.#alPerderNavegador());
    await navegador.vigilar(ORIGEN_WEB);
    return navegador;
  }

  /** Las obras siguen en este proceso: se guardan, y sus ventanas se abren de nuevo una vez. */
  #alPerderNavegador(): void {
    const seguida = performance.now() - this.#ultimaCaida < ENTRE_CAIDAS_MS;
    this.#ultimaCaida = performance.now();
    this.#navegador = null;
    this.emitir("finSesion", undefined);
    if (seguida) {
      void cuadroError("Marevia", "Las ventanas se cerraron dos veces seguidas. Abra Marevia de nuevo.");
    }
    for (const ventana of [...this.abiertas]) {
      if (seguida) ventana.desaparecer();
      else ventana.reabrir();
    }
  }
}

/**
 * Pone en marcha el escritorio. Da null si el programa ya estaba abierto: la otra instancia recibió
 * los argumentos y este proceso no tiene nada más que hacer.
 */
export async function iniciarEscritorio(
  opciones: OpcionesEscritorio,
  empezado = adelantar(opciones),
): Promise<Escritorio | null> {
  const adelanto = await empezado;
  if (!adelanto) return null;
  const { instancia, perfil, lanzado } = adelanto;
  const [navegador, rutas] = await Promise.all([
    Navegador.iniciar(perfil, lanzado),
    rutasSistema(opciones.carpetaUsuario),
  ]);
  return new EscritorioNavegador(opciones, instancia, rutas, perfil, navegador);
}
