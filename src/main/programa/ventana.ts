// Una ventana de trabajo: su página, la obra que muestra y las vistas que sus pantallas tienen abiertas.
import type { EventEmitter } from "node:events";
import { join, normalize, sep } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { CalculoListo, NombreEvento, NombreVista, RespuestaVista } from "@marevia/shared/programa/ipc";
import { mensajeUsuario } from "../db/filas/mensaje-usuario";
import type { ObraSesion } from "../db/sesion";
import type { EventosSesion } from "../db/sesion-archivo";
import type { Escritorio, Marco, Pagina, VentanaNativa } from "../escritorio/contrato";
import { gastosAntesDe } from "../puente/operaciones/gastos-contrato";
import { PuenteMotor } from "../puente/puente";
import { construirVista } from "../puente/vistas";
import type { Parametros } from "../puente/vistas/comunes";
import { fondoDe } from "./fondo";

export const ORIGEN_APP = "app://vantrel";
export const MSG_OTRA_OBRA = "La obra ya no está abierta en esta ventana.";
export const MAX_VISTAS = 12;
/** Almacenamiento de las páginas, que dura entre arranques. */
export const PARTICION = "persist:vantrel";

/** Acompaña a cada archivo de la página. */
export const CSP = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  "connect-src 'self'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
  "frame-src 'none'",
  "worker-src 'self' blob:",
].join("; ");

export interface OpcionesVentana {
  icono?: string;
  bounds?: Marco;
  fondo?: string;
  /** `false` la deja oculta. */
  mostrar?: boolean;
  /** Lo que falla sin que nadie lo pidiera. */
  anotar?: (mensaje: string, error: unknown) => void;
}

interface VistaAbierta {
  vista: NombreVista;
  params: Parametros;
}

export class VentanaObra {
  readonly win: VentanaNativa;
  sesion: ObraSesion | null = null;
  /** Existe mientras haya sesión. */
  motor: PuenteMotor | null = null;
  /** Por clave, de la que hace más que no se pide a la última. */
  readonly vistas = new Map<string, VistaAbierta>();
  /** Terminan las suscripciones a la sesión. */
  listeners: (() => void)[] = [];
  /** La ruta del módulo que esta ventana tiene reservado en una obra compartida. */
  bloqueo: string | null = null;
  rol: string | null = null;
  /** Obra compartida cuyo rol aún no se conoce: cuenta como de solo lectura. */
  rolPendiente = false;
  /** Otra cuenta, de la que es el archivo de la obra. */
  archivoDe: string | null = null;
  preguntandoCerrojo = false;
  /** Puede cerrarse sin volver a preguntar. */
  cerrando = false;
  #titulo = "Marevia";
  readonly #anotar: NonNullable<OpcionesVentana["anotar"]>;

  constructor(
    escritorio: Escritorio,
    { icono, bounds, fondo = fondoDe({}), mostrar, anotar = () => {} }: OpcionesVentana,
  ) {
    this.#anotar = anotar;
    this.win = escritorio.crearVentana({
      titulo: this.#titulo,
      marco: bounds ?? { w: 1440, h: 900 },
      minimo: { w: 1024, h: 640 },
      fondo,
      icono,
      mostrar,
    });
    endurecer(this.wc, direccion => void escritorio.sistema.abrirEnlace(direccion));
  }

  get wc(): Pagina {
    return this.win.pagina;
  }

  enviar(evento: NombreEvento, datos: unknown): void {
    if (!this.win.destruida) this.wc.enviar(evento, datos);
  }

  traerAlFrente(): void {
    if (this.win.minimizada) this.win.restaurar();
    this.win.enfocar();
  }

  // ——— La obra ———

  /** La sesión anterior se suelta, pero cerrarla es de quien la abrió. */
  asociar(sesion: ObraSesion, alCambio: () => void): void {
    this.soltar();
    this.sesion = sesion;
    const motor = new PuenteMotor(sesion, () => this.enviarVistas());
    this.motor = motor;
    sesion.porFijar = (tabla, filas) => gastosAntesDe(sesion, () => motor.resultado(), tabla, filas);
    this.alOcurrir("cambio", () => {
      motor.programar();
      alCambio();
    });
    this.alOcurrir("guardado", alCambio);
    this.actualizarTitulo();
  }

  /** Atiende un suceso de la sesión mientras sea la de esta ventana. */
  alOcurrir<E extends keyof EventosSesion>(suceso: E, accion: (...datos: EventosSesion[E]) => void): void {
    const sesion: EventEmitter | null = this.sesion;
    sesion?.on(suceso, accion);
    this.listeners.push(() => sesion?.off(suceso, accion));
  }

  soltar(): void {
    for (const terminar of this.listeners.splice(0)) terminar();
    this.motor?.cancelar();
    this.motor = null;
    this.sesion = null;
    this.archivoDe = null;
    this.vistas.clear();
    this.actualizarTitulo();
  }

  actualizarTitulo(): void {
    const { sesion } = this;
    const titulo = sesion ? `${sesion.sucio ? "● " : ""}${sesion.titulo} — Marevia` : "Marevia";
    if (this.win.destruida || titulo === this.#titulo) return;
    this.#titulo = titulo;
    this.win.titulo(titulo);
  }

  // ——— Las vistas ———

  /** La página arma la misma clave: el orden de los parámetros cuenta. */
  clave(vista: string, params: Parametros = {}): string {
    return `${vista}:${JSON.stringify(params)}`;
  }

  vista(vista: NombreVista, params: Parametros = {}): RespuestaVista {
    const { sesion, motor } = this;
    if (!sesion || !motor) throw new ErrorUsuario("No hay una obra abierta.", "sin_obra");
    const clave = this.clave(vista, params);
    this.vistas.delete(clave);
    try {
      // Un recálculo pendiente envía las vistas abiertas: antes de anotar esta, para no armarla dos veces.
      motor.resultado();
    } finally {
      this.vistas.set(clave, { vista, params });
      while (this.vistas.size > MAX_VISTAS) this.vistas.delete(this.vistas.keys().next().value!);
    }
    return { clave, datos: construirVista(sesion, motor, vista, params) };
  }

  cerrarVista(clave: string): void {
    this.vistas.delete(clave);
  }

  /** Rehace y envía todas las vistas abiertas; el puente del motor la llama tras cada recálculo. */
  enviarVistas(): void {
    const { sesion, motor } = this;
    if (!sesion || !motor) return;
    const vistas: CalculoListo["vistas"] = {};
    for (const [clave, { vista, params }] of this.vistas) {
      try {
        vistas[clave] = construirVista(sesion, motor, vista, params);
      } catch (error) {
        this.#anotar(`Vista ${clave}`, error);
        vistas[clave] = { _error: mensajeUsuario(error) };
      }
    }
    const [ms, version] = [Math.round(motor.ultimoMs), sesion.db.version];
    this.enviar("calc:listo", { vistas, ms, version } satisfies CalculoListo);
    this.actualizarTitulo();
  }
}

/** La página no sale del programa; un enlace https se abre en el navegador del usuario. */
function endurecer(pagina: Pagina, abrirFuera: (direccion: string) => void): void {
  pagina.filtrarNavegacion(direccion => direccion.startsWith(`${ORIGEN_APP}/`));
  pagina.alPedirVentana(direccion => {
    if (direccion.startsWith("https://")) abrirFuera(direccion);
  });
}

/** Ruta absoluta de una dirección relativa bajo la carpeta; null si saldría de ella. */
export function rutaSegura(base: string, rel: unknown): string | null {
  if (typeof rel !== "string") return null;
  let pedida: string;
  try {
    pedida = decodeURIComponent(rel);
  } catch {
    return null;
  }
  if (pedida.includes("\0")) return null;
  const raiz = normalize(base);
  const ruta = normalize(join(raiz, pedida));
  return ruta === raiz || ruta.startsWith(raiz.endsWith(sep) ? raiz : raiz + sep) ? ruta : null;
}
