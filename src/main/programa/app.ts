// El núcleo del programa con todo lo que se hace en sus ventanas.
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import type { ObraSesion } from "../db/sesion";
import * as obras from "./app-obras";
import * as cierre from "./cerrar-ventanas";
import { fondoDe } from "./fondo";
import { type ModoApertura, NucleoApp } from "./nucleo";
import { ORIGEN_APP, VentanaObra } from "./ventana";

/**
 * Most methods hand over to functions in cerrar-ventanas and app-obras, which take the app as an
 * argument and call back into it, as when a recovered session needs nuevaVentana.
 */
export class AppVantrel extends NucleoApp {
  nuevaVentana(): VentanaObra {
    const ventana = new VentanaObra(this.escritorio, {
      icono: this.rutas.icono,
      bounds: this.ent.cfg.ventana,
      fondo: fondoDe(this.ent.cfg),
      anotar: (mensaje, error) => this.log("error", mensaje, error),
    });
    // Keyed by the id of its web contents; alDesaparecer deletes the entry with the same key.
    this.ventanas.set(ventana.wc.id, ventana);
    // The handler must call peticion.evitar() before returning, so alPedirCierre is synchronous
    // and leaves the saving to run afterwards.
    ventana.win.al("cerrar", peticion => cierre.alPedirCierre(this, ventana, peticion));
    ventana.win.al("cerrada", () => {
      // The callback can name despedida because finally runs it later, once the constant is set.
      // prepararSalida waits for this set, so a window that is still saving, or being replaced
      // after a failure, is not missed on quitting.
      const despedida = cierre.alDesaparecer(this, ventana).finally(() => this.despedidas.delete(despedida));
      this.despedidas.add(despedida);
    });
    // Loaded last, with the window registered and both listeners in place.
    ventana.wc.cargar(`${ORIGEN_APP}/index.html`);
    return ventana;
  }

  // ——— Cerrar sin perder trabajo: cerrar-ventanas ———

  vaciarRenderer(ventana: VentanaObra): Promise<void> {
    return cierre.vaciarRenderer(ventana);
  }

  guardarAntesDeCerrar(ventana: VentanaObra): Promise<boolean> {
    return cierre.guardarAntesDeCerrar(this, ventana);
  }

  ofrecerGuardarComo(ventana: VentanaObra): Promise<void> {
    return cierre.ofrecerGuardarComo(this, ventana);
  }

  /**
   * Goes before cerrarTodo, which closes each session without saving: unsaved work is either
   * written or given up here. False means that quitting must stop.
   */
  prepararSalida(): Promise<boolean> {
    return cierre.prepararSalida(this);
  }

  cerrarTodo(): Promise<void> {
    return cierre.cerrarTodo(this);
  }

  // ——— Abrir, crear y copiar obras: app-obras ———

  asociarSesion(ventana: VentanaObra, sesion: ObraSesion): Promise<void> {
    return obras.asociarSesion(this, ventana, sesion);
  }

  abrirObra(ventana: VentanaObra, ruta: string, modo?: ModoApertura): Promise<EstadoObra> {
    return obras.abrirObra(this, ventana, ruta, modo);
  }

  nuevaObra(ventana: VentanaObra, opciones: obras.OpcionesObraNueva): Promise<EstadoObra | null> {
    return obras.nuevaObra(this, ventana, opciones);
  }

  rutaUnica(carpeta: string, nombre: string): string {
    return obras.rutaUnica(carpeta, nombre);
  }

  rutaDeLaApp(ruta: string): boolean {
    return obras.rutaDeLaApp(this, ruta);
  }

  guardarComo(ventana: VentanaObra, ruta?: string | null): Promise<EstadoObra | null> {
    return obras.guardarComo(this, ventana, ruta);
  }

  restaurarCopia(
    ventana: VentanaObra,
    bytes: Uint8Array,
    nombre: string,
    ruta: string | null | undefined,
    tipo: string,
    fecha?: string,
  ): Promise<EstadoObra | null> {
    return obras.restaurarCopia(this, ventana, bytes, nombre, ruta, tipo, fecha);
  }
}
