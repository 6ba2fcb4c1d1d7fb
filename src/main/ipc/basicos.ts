// Los canales que usa toda pantalla.
import { type NombreVista, VISTAS } from "@marevia/shared/programa/ipc";
import type { AppVantrel } from "../programa/app";
import { obraDe } from "../programa/guardas";
import { type Datos, manejarGrupo } from "../programa/registro";
import { registrarAdjuntos } from "./adjuntos";
import { registrarAplicacion } from "./aplicacion";
import { registrarDatos } from "./datos";
import { registrarObra } from "./obra";
import { registrarOperaciones } from "./operaciones";
import { registrarServicios } from "./servicios";

const esVista = (nombre: unknown): nombre is NombreVista => VISTAS.includes(nombre as NombreVista);

/**
 * The groups must not overlap: canales.test.ts gathers the keys passed to manejarGrupo and expects
 * each declared channel exactly once.
 */
export function registrarBasicos(app: AppVantrel): void {
  registrarAplicacion(app);
  registrarObra(app);
  registrarDatos(app);
  registrarAdjuntos(app);
  manejarGrupo(app, {
    "calc:vista": (remitente, { vista, params }) => {
      // Checked before the window is touched, so an unknown name never reaches its vista method.
      if (!esVista(vista)) throw new Error(`Vista desconocida: ${vista}`);
      return app.ventanaDe(remitente).vista(vista, (params ?? {}) as Datos);
    },
    "calc:cerrarVista": (remitente, { clave }) => {
      app.ventanaDe(remitente).cerrarVista(String(clave));
      return true;
    },
    "calc:periodo": (remitente, { per }) => {
      const { v, motor } = obraDe(app, remitente);
      // Anything that is not a number is passed as null, meaning no period of its own.
      motor.mirarPeriodo(typeof per === "number" ? per : null);
      // Sent after the engine has changed, so the state the window receives already carries the
      // new period.
      app.notificarObra(v);
      return true;
    },
  });
  registrarOperaciones(app);
  registrarServicios(app);
}
