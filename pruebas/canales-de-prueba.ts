// El programa con todos sus canales, pedidos como los pide una página.
import type { CanalInvoke, RespuestaIpc } from "@marevia/shared/programa/ipc";
import type { ObraSesion } from "../src/main/db/sesion";
import type { VentanaFalsa } from "../src/main/escritorio/falso";
import { registrarBasicos } from "../src/main/ipc/basicos";
import { registrarGestion } from "../src/main/ipc/gestion";
import { registrarSistema } from "../src/main/ipc/sistema";
import { atenderInvocacion } from "../src/main/programa/registro";
import type { VentanaObra } from "../src/main/programa/ventana";
import { Biblioteca } from "../src/main/servicios/biblioteca/biblioteca";
import { type AppDePrueba, appDePrueba } from "./app-de-prueba";

export interface CanalesDePrueba extends AppDePrueba {
  ventana: VentanaObra;
  nativa: VentanaFalsa;
  /** Una obra nueva, guardada y abierta en la ventana. */
  abrirObra(nombre?: string): Promise<ObraSesion>;
  invocar<T = unknown>(canal: CanalInvoke, datos?: unknown): Promise<RespuestaIpc<T>>;
  /** Los datos de una respuesta correcta. */
  pedir<T = unknown>(canal: CanalInvoke, datos?: unknown): Promise<T>;
}

interface OpcionesCanales {
  test?: boolean;
  /** Sin ella no hay red. */
  conexion?: typeof fetch;
  /** Los secretos del llavero, por servidor. */
  secretos?: Map<string, string>;
}

const sinRed = async () => {
  throw new Error("Sin red");
};

export async function canalesDePrueba({
  conexion = sinRed,
  secretos = new Map(),
  ...opciones
}: OpcionesCanales = {}): Promise<CanalesDePrueba> {
  const base = await appDePrueba(opciones);
  const { app, escritorio } = base;
  const { ent } = app;
  app.servicios.biblioteca = new Biblioteca(app.SQL, ent.rutaBiblioteca, ent.cfg.nodeId, null);
  registrarBasicos(app);
  registrarGestion(app, { fetch: conexion });
  const { dirRenderer } = app.rutas;
  await registrarSistema(app, {
    fetch: conexion,
    recursos: ent.recursos,
    dirRenderer,
    publicas: [],
    llavero: async () => ({
      leer: async origen => secretos.get(origen),
      guardar: async (origen, secreto) => void secretos.set(origen, secreto),
      borrar: async origen => secretos.delete(origen),
    }),
  });
  escritorio.atenderInvocaciones(atenderInvocacion);

  const { ventana, nativa } = base.abrirVentana();
  const invocar = <T>(canal: CanalInvoke, datos?: unknown) => escritorio.invocar<T>(nativa, canal, datos);
  return {
    ...base,
    ventana,
    nativa,
    invocar,
    async pedir<T>(canal: CanalInvoke, datos?: unknown) {
      const respuesta = await invocar<T>(canal, datos);
      if (!respuesta.ok) throw new Error(`${canal}: ${respuesta.error}`);
      return respuesta.data;
    },
    async abrirObra(nombre = "Puente") {
      await app.nuevaObra(ventana, { nombre });
      return ventana.sesion!;
    },
  };
}
