// Las carpetas, la configuración y el registro del programa: uno para todo el proceso.
import { randomBytes } from "node:crypto";
import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync } from "node:fs";
import { dirname, join } from "node:path";
import { utf8 } from "@marevia/shared/base/codec";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro } from "@marevia/shared/base/leer";
import { fijarContextoInternacional } from "@marevia/shared/texto/internacional";
import { SERVIDOR_DEFECTO } from "../construccion";
import { escribirNuevo, escribirSuelto, quitarRestosViejos } from "../db/archivo/archivos";
import { claveRuta, usuarioDelSistema } from "../db/archivo/lock";
import { admitidos, type ConfigUsuario, REGLAS_PAGINA, REGLAS_PROGRAMA } from "./ajustes";
import { esSegura, llevaClave } from "./conexion";

/** La que queda escrita en cada obra. */
export const APP_VERSION = "1.0.23";

const MAX_RECIENTES = 12;
const MINUTO = 60_000;
const NODO = /^[0-9A-Za-z]{4,16}$/;

/** El nombre que se propone a quien usa el programa. */
export const usuarioDelEquipo = (): string => usuarioDelSistema().slice(0, 60);

export type NivelLog = "info" | "warn" | "error";

interface OpcionesEntorno {
  userData: string;
  documentos: string;
  recursos: string;
  empaquetada: boolean;
  test?: boolean;
}

export class Entorno {
  readonly userData: string;
  /** Donde van las obras nuevas y las copias de trabajo. */
  readonly carpetaObras: string;
  readonly carpetaReportes: string;
  readonly recursos: string;
  readonly empaquetada: boolean;
  readonly test: boolean;
  readonly rutaConfig: string;
  readonly rutaBiblioteca: string;
  readonly carpetaRespaldos: string;
  readonly carpetaLogs: string;
  readonly config: ConfigUsuario;
  /** Existe un `config.json` que no se pudo leer: se aparta antes de escribir otro. */
  #ilegible = false;

  constructor({ userData, documentos, recursos, empaquetada, test }: OpcionesEntorno) {
    this.userData = process.env.VANTREL_USER_DATA || userData;
    this.recursos = recursos;
    this.empaquetada = empaquetada;
    this.test = test ?? this.envPrueba("VANTREL_TEST") === "1";
    this.carpetaObras = this.envPrueba("VANTREL_DOCS") || carpetaObras(documentos);
    this.carpetaReportes = join(dirname(this.carpetaObras), "Reportes");
    this.rutaConfig = join(this.userData, "config.json");
    this.rutaBiblioteca = join(this.userData, "biblioteca.db");
    this.carpetaRespaldos = join(this.userData, "respaldos");
    this.carpetaLogs = join(this.userData, "logs");
    mkdirSync(this.carpetaLogs, { recursive: true });
    mkdirSync(this.carpetaRespaldos, { recursive: true });
    this.config = this.#leerConfig();
  }

  get cfg(): ConfigUsuario {
    return this.config;
  }

  /** Una variable de entorno que solo vale fuera de un programa instalado. */
  envPrueba(nombre: string): string | undefined {
    return this.empaquetada ? undefined : process.env[nombre];
  }

  /** Lo que dejó a medias un programa que terminó de golpe. */
  quitarRestos(): void {
    // En esta solo escribe este programa; las otras pueden ser de varios equipos.
    quitarRestosViejos(this.userData, 0);
    quitarRestosViejos(this.carpetaReportes, MINUTO);
    quitarRestosViejos(this.carpetaObras);
  }

  // ——— Configuración ———

  #leerConfig(): ConfigUsuario {
    const guardada = this.#leerArchivo();
    const nodeId = randomBytes(4).toString("hex");
    const config: ConfigUsuario = {
      tema: "claro",
      recientes: [],
      // En las pruebas, una dirección a la que nadie responde.
      servidor: this.test ? "http://127.0.0.1:9" : SERVIDOR_DEFECTO,
      canal: "estable",
      syncAuto: false,
      nodeId,
      usuario: usuarioDelEquipo(),
      densidad: "compacta",
      ...guardada,
    };
    if (config.temaElegido !== true) config.tema = "claro";
    config.servidor = this.envPrueba("VANTREL_SERVIDOR") || config.servidor;
    if (typeof config.nodeId !== "string" || !NODO.test(config.nodeId)) config.nodeId = nodeId;
    // Con otra forma, estos dos impedirían abrir la ventana en cada arranque.
    if (!Array.isArray(config.recientes)) config.recientes = [];
    config.recientes = config.recientes.filter(ruta => typeof ruta === "string");
    if (!esMarco(config.ventana)) delete config.ventana;
    fijarContextoInternacional(config);
    if (guardada.nodeId === undefined) this.#estrenar(config);
    return config;
  }

  #leerArchivo(): Partial<ConfigUsuario> {
    if (!existsSync(this.rutaConfig)) return {};
    try {
      const leida = JSON.parse(readFileSync(this.rutaConfig, "utf8"));
      if (esRegistro(leida)) return leida;
    } catch {}
    this.#ilegible = true;
    return {};
  }

  /** Fija la identidad del equipo desde el primer arranque; si no se puede, se fijará con el primer cambio. */
  #estrenar(config: ConfigUsuario): void {
    try {
      this.#apartarIlegible();
      if (!existsSync(this.rutaConfig)) escribirNuevo(this.rutaConfig, enBytes(config));
    } catch (error) {
      this.log("warn", "No se escribió la configuración inicial", error);
    }
  }

  /** Guarda lo que la página puede cambiar; lo demás se ignora. */
  async configDesdeRenderer(cambios: Readonly<Record<string, unknown>>): Promise<ConfigUsuario> {
    const admitidas = admitidos(cambios, REGLAS_PAGINA);
    if (cambios.servidor !== undefined) admitidas.servidor = this.#servidorValido(String(cambios.servidor));
    return this.setConfig(admitidas);
  }

  #servidorValido(recibido: string): string {
    const servidor = recibido.trim().replace(/\/+$/, "");
    const direccion = URL.canParse(servidor) ? new URL(servidor) : null;
    if (direccion && llevaClave(direccion)) {
      throw new ErrorUsuario(
        "La dirección del servidor va sin usuario ni contraseña. Escriba la clave de acceso en su lugar.",
      );
    }
    if (direccion && esSegura(direccion, !this.empaquetada)) return servidor;
    throw new ErrorUsuario(
      `La dirección de Marevia Cloud debe empezar con https:// (por ejemplo ${SERVIDOR_DEFECTO}).`,
    );
  }

  /** Vale desde ahora; lo que se espera es que quede en el disco. */
  async setConfig(cambios: Partial<ConfigUsuario>): Promise<ConfigUsuario> {
    const admitidas = admitidos(cambios, REGLAS_PROGRAMA);
    Object.assign(this.config, admitidas);
    if (admitidas.tema) this.config.temaElegido = true;
    fijarContextoInternacional(this.config);
    await this.guardarConfig();
    return this.config;
  }

  async agregarReciente(ruta: string): Promise<void> {
    const otras = this.config.recientes.filter(otra => claveRuta(otra) !== claveRuta(ruta));
    await this.setConfig({ recientes: [ruta, ...otras].slice(0, MAX_RECIENTES) });
  }

  #apartarIlegible(): void {
    if (this.#ilegible) renameSync(this.rutaConfig, `${this.rutaConfig}.danada-${Date.now()}`);
    this.#ilegible = false;
  }

  async guardarConfig(): Promise<void> {
    this.#apartarIlegible();
    await escribirSuelto(this.rutaConfig, enBytes(this.config), { reintentosMs: 1000 });
  }

  // ——— Registro ———

  /** Una línea en el archivo del día; nunca falla. */
  log(nivel: NivelLog, mensaje: string, datos?: unknown): void {
    const ahora = new Date().toISOString();
    const extra = datos === undefined ? "" : ` ${enTexto(datos)}`;
    const linea = `${ahora} ${nivel.toUpperCase()} ${mensaje}${extra}`.replace(/[\r\n]+/g, "\\n");
    try {
      appendFileSync(join(this.carpetaLogs, `vantrel-${ahora.slice(0, 10)}.log`), `${linea}\n`);
    } catch {}
    if (this.test || process.env.VANTREL_LOG_STDOUT) console.log(linea);
  }
}

function carpetaObras(documentos: string): string {
  const anterior = join(documentos, "Marevia Selvan");
  return join(existsSync(anterior) ? anterior : join(documentos, "Marevia"), "Obras");
}

const enBytes = (config: ConfigUsuario): Uint8Array => utf8(JSON.stringify(config, null, 2));

const esMarco = (valor: unknown): boolean =>
  typeof valor === "object" &&
  valor !== null &&
  ["x", "y", "w", "h"].every(lado => Number.isFinite((valor as Record<string, unknown>)[lado]));

function enTexto(datos: unknown): string {
  try {
    const plano = datos instanceof Error ? { error: datos.message, stack: datos.stack } : datos;
    return JSON.stringify(plano) ?? String(datos);
  } catch {
    return String(datos);
  }
}
