// La obra como archivo: crearla, abrirla, guardarla, cerrarla y recuperarla de un respaldo.
import { readFileSync } from "node:fs";
import { access } from "node:fs/promises";
import { basename } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { EXT } from "../db/archivo/carpetas-respaldo";
import { claveRuta } from "../db/archivo/lock";
import { listarRespaldos } from "../db/archivo/respaldos";
import { mensajeUsuario } from "../db/filas/mensaje-usuario";
import type { Invocacion } from "../escritorio/contrato";
import type { AppVantrel } from "../programa/app";
import { cerrarSinGuardar } from "../programa/app-obras";
import { exigirMismaObra, obraDe } from "../programa/guardas";
import type { ModoApertura } from "../programa/nucleo";
import { type Datos, manejarGrupo } from "../programa/registro";
import type { VentanaObra } from "../programa/ventana";
import { elegirArchivo, recordarCarpeta } from "./archivos";

const MODOS: readonly ModoApertura[] = ["lectura", "forzar"];
/** Reemplazan una copia de trabajo dañada, que el programa ya mostró con su ficha. */
const MODOS_CON_FICHA: readonly ModoApertura[] = [...MODOS, "recuperarRespaldo", "reimportar"];

export function registrarObra(app: AppVantrel): void {
  manejarGrupo(app, {
    "obra:estado": remitente => app.estadoObra(app.ventanaDe(remitente)),
    "obra:recientes": () => Promise.all(app.ent.cfg.recientes.map(reciente)),
    "obra:nueva": (remitente, opciones) => app.nuevaObra(app.ventanaDe(remitente), opciones),
    "obra:abrir": (remitente, datos) => abrir(app, app.ventanaDe(remitente), datos),
    "obra:guardar": remitente => guardar(app, remitente),
    "obra:guardarComo": (remitente, { ruta }) =>
      app.guardarComo(app.ventanaDe(remitente), app.rutaDelRenderer(ruta)),
    "obra:cerrar": remitente => cerrar(app, app.ventanaDe(remitente)),
    "obra:respaldos": () => listarRespaldos(app.ent.carpetaRespaldos),
    "obra:restaurarRespaldo": (remitente, { archivo, ruta }) => {
      const respaldo = listarRespaldos(app.ent.carpetaRespaldos).find(r => r.archivo === archivo);
      if (!respaldo) throw new ErrorUsuario("El respaldo ya no está disponible. Actualice la lista.");
      const ventana = app.ventanaDe(remitente);
      const bytes = readFileSync(respaldo.archivo);
      return app.restaurarCopia(
        ventana,
        bytes,
        respaldo.nombreObra,
        app.rutaDelRenderer(ruta),
        respaldo.tipo,
        respaldo.fecha,
      );
    },
  });
}

/** Sin esperar a una unidad de red apagada, que pararía todas las ventanas. */
async function reciente(ruta: string): Promise<{ ruta: string; nombre: string; existe: boolean }> {
  const nombre = basename(ruta);
  const conExtension = nombre.toLowerCase().endsWith(EXT);
  return {
    ruta,
    nombre: conExtension ? nombre.slice(0, -EXT.length) : nombre,
    existe: await access(ruta).then(
      () => true,
      () => false,
    ),
  };
}

const abriendo = new WeakMap<VentanaObra, { pedido: string; estado: Promise<EstadoObra | null> }>();

/** Un doble clic pide dos veces lo mismo: la segunda se encontraría la obra tomada por la primera. */
function abrir(app: AppVantrel, ventana: VentanaObra, datos: Datos): Promise<EstadoObra | null> {
  const pedido = JSON.stringify(datos);
  const enCurso = abriendo.get(ventana);
  if (enCurso?.pedido === pedido) return enCurso.estado;
  const estado = abrirPedida(app, ventana, datos).finally(() => abriendo.delete(ventana));
  abriendo.set(ventana, { pedido, estado });
  return estado;
}

async function abrirPedida(app: AppVantrel, ventana: VentanaObra, datos: Datos): Promise<EstadoObra | null> {
  const modo = (datos.ficha ? MODOS_CON_FICHA : MODOS).find(m => m === datos.modo) ?? "normal";
  const ruta = rutaPedida(app, datos) ?? (await elegirObra(app, ventana));
  return ruta ? app.abrirObra(ventana, ruta, modo) : null;
}

function rutaPedida(app: AppVantrel, { ficha, ruta }: Datos): string | null {
  if (ficha) {
    const conocida = app.fichas.get(String(ficha));
    if (!conocida) throw new ErrorUsuario("Vuelva a elegir la obra.");
    return conocida;
  }
  const pedida = typeof ruta === "string" && ruta ? claveRuta(ruta) : null;
  return app.ent.cfg.recientes.find(r => claveRuta(r) === pedida) ?? app.rutaDelRenderer(ruta);
}

async function elegirObra(app: AppVantrel, ventana: VentanaObra): Promise<string | null> {
  const filtro = ["Obras de Marevia", EXT.slice(1)] as const;
  const ruta = await elegirArchivo(app, ventana, { titulo: "Abrir obra", filtro });
  if (ruta) recordarCarpeta(app, ruta);
  return ruta;
}

async function guardar(app: AppVantrel, remitente: Invocacion): Promise<EstadoObra | null> {
  const obra = obraDe(app, remitente);
  const { v, s } = obra;
  await app.vaciarRenderer(v);
  exigirMismaObra(obra);
  if (!s.ruta) return app.guardarComo(v);
  try {
    await s.guardar({ forzarRespaldo: true });
  } catch (error) {
    const { codigo = "guardado" } = error as { codigo?: string };
    throw new ErrorUsuario(
      mensajeUsuario(error, "No se pudo escribir el archivo. Sus cambios siguen abiertos en Marevia."),
      codigo,
    );
  } finally {
    app.notificarObra(v);
  }
  return app.estadoObra(v);
}

async function cerrar(app: AppVantrel, ventana: VentanaObra): Promise<EstadoObra> {
  const { sesion } = ventana;
  if (sesion && (await app.guardarAntesDeCerrar(ventana)) && ventana.sesion === sesion) {
    ventana.soltar();
    await cerrarSinGuardar(app, sesion);
  }
  app.notificarObra(ventana);
  return app.estadoObra(ventana);
}
