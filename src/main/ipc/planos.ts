// Los canales con que la pantalla lee un plano, cambia su unidad, ve qué importaría y lo importa.
import { basename } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro, numero, soloTexto } from "@marevia/shared/base/leer";
import type { AsignacionGrupo, OpcionesImportarPlano } from "@marevia/shared/metrados/planos";
import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import { mensajeUsuario } from "../db/filas/mensaje-usuario";
import type { ObraSesion } from "../db/sesion";
import { sugerirAsignaciones } from "../ia/planos";
import type { AppVantrel } from "../programa/app";
import { conObra, type ObraDeVentana, obraDe } from "../programa/guardas";
import { type Datos, type Manejador, manejarGrupo } from "../programa/registro";
import type { VentanaObra } from "../programa/ventana";
import { ErrorPlano } from "../servicios/planos/error-plano";
import { importarEnSesion, type VistaPlano, vista, vistaPrevia } from "../servicios/planos/importar-plano";
import { enUnidad, type LecturaPlano, leerArchivo } from "../servicios/planos/leer-plano";
import { elegirArchivo } from "./archivos";

/**
 * What each handler receives, built anew for every call in registrarPlanos by joining the guard's
 * result with app and datos. The datos part arrives unchecked from the page, so each handler
 * narrows the fields it uses.
 */
interface Pedido extends ObraDeVentana {
  app: AppVantrel;
  datos: Datos;
}

// ——— El plano de cada ventana ———

const cargados = new WeakMap<VentanaObra, { sesion: ObraSesion; l: LecturaPlano }>();

/**
 * Keeps one plan per window, so a new reading replaces the previous one. The session stored beside
 * it is what planoCargado later compares. The non-null assertion rests on guardar having just
 * matched v.sesion with the session of the request.
 */
function guardarPlano(ventana: VentanaObra, l: LecturaPlano): void {
  cargados.set(ventana, { sesion: ventana.sesion!, l });
}

/** Solo mientras siga abierta la obra para la que se leyó. */
function planoCargado(ventana: VentanaObra): LecturaPlano | null {
  const cargado = cargados.get(ventana);
  // Sessions are compared by identity, so a window that now holds another session object gets null
  // even though its entry is still in the map.
  return cargado && cargado.sesion === ventana.sesion && !cargado.sesion.estaCerrada ? cargado.l : null;
}

function exigirPlano({ v }: Pedido): LecturaPlano {
  const cargado = planoCargado(v);
  if (!cargado) throw new ErrorUsuario("Cargue primero un plano.", "plano");
  return cargado;
}

// ——— Leer ———

const unidadPedida = ({ unidad }: Datos): number | null => {
  // Null means that no usable unit was given, and zero or negative values count as such: 0.001
  // stays 0.001, while 0 and -1 become null. On opening, the null goes on to the reader; on
  // recalculating, the current unit takes its place.
  const metros = numero(unidad);
  return metros !== null && metros > 0 ? metros : null;
};

async function leer(p: Pedido, ruta: string, unidad: number | null, explotar: boolean): Promise<VistaPlano> {
  // Errors already worded for the user pass through untouched, and an ErrorPlano keeps its message
  // under the code "plano". Anything else is unexpected, so its detail goes to the log before a
  // general message replaces it.
  const l = await leerArchivo(ruta, unidad, explotar).catch(error => {
    if (error instanceof ErrorUsuario) throw error;
    if (error instanceof ErrorPlano) throw new ErrorUsuario(error.message, "plano");
    p.app.log("error", `Leer plano ${ruta}`, error);
    throw new ErrorUsuario(
      `No se pudo leer el plano: ${mensajeUsuario(error, "está dañado o trae datos que Marevia no admite. Pida otra copia a quien lo dibujó.")}`,
      "plano",
    );
  });
  return guardar(p, l);
}

function guardar({ v, s }: Pedido, l: LecturaPlano): VistaPlano {
  // Reading is asynchronous, so the window may have moved to another obra since s was taken.
  // Without this check the plan would be filed under a session it was not read for.
  if (v.sesion !== s || s.estaCerrada) {
    throw new ErrorUsuario("La obra cambió mientras se leía el plano. Cárguelo nuevamente.", "plano");
  }
  guardarPlano(v, l);
  return vista(l, s);
}

async function abrir(p: Pedido): Promise<VistaPlano | null> {
  const { app, v, datos } = p;
  const ruta =
    app.rutaDelRenderer(datos.ruta) ??
    (await elegirArchivo(app, v, {
      titulo: "Metrados desde plano",
      filtro: ["Planos DXF y modelos IFC", "dxf", "ifc"],
    }));
  // Leaving here without a path skips guardar, so a plan loaded earlier stays available.
  if (!ruta) return null;
  const leido = await leer(p, ruta, unidadPedida(datos), Boolean(datos.explotarBloques));
  app.log("info", `Plano leído para metrados: ${ruta}`, {
    formato: leido.formato,
    grupos: leido.grupos.length,
  });
  return leido;
}

async function recalcular(p: Pedido): Promise<VistaPlano> {
  const l = exigirPlano(p);
  // Without dxf data neither the unit nor the block option is applied; the stored reading is shown
  // as it is.
  if (!l.dxf) return vista(l, p.s);
  const { explotarBloques } = p.datos;
  const unidad = unidadPedida(p.datos) ?? l.unidad;
  // An absent option keeps the current choice, whereas an explicit false switches it off. With
  // l.explotar true, undefined gives true and no second reading, but false differs and sends the
  // file to be read again.
  const explotar = explotarBloques === undefined ? l.explotar : Boolean(explotarBloques);
  // Changing how blocks are treated needs the file itself, from the path kept in the reading. A
  // change of unit alone starts from the reading in memory.
  if (explotar !== l.explotar) return leer(p, l.ruta, unidad, explotar);
  return guardar(p, await enUnidad(l, unidad));
}

// ——— Importar ———

const opcionesDe = (datos: Datos): OpcionesImportarPlano => ({
  nombre: soloTexto(datos.nombre) || null,
  revisionDe: soloTexto(datos.revisionDe) || null,
  revisionHuella: soloTexto(datos.revisionHuella) || null,
  incluirMismo: datos.incluirMismo === true,
  distinto: datos.distinto === true,
  aceroConGanchos: datos.aceroConGanchos === true,
});
/** Cada una se comprueba al preparar la importación. */
const asignacionesDe = ({ asignaciones }: Datos): AsignacionGrupo[] =>
  (Array.isArray(asignaciones) ? asignaciones.filter(esRegistro) : []) as object[] as AsignacionGrupo[];

/**
 * Builds assignments and options with the same two helpers as importar, so both narrow the page's
 * data alike. The decisions about replacing or removing are not passed here.
 */
const previa = (p: Pedido) => vistaPrevia(exigirPlano(p), p.s, asignacionesDe(p.datos), opcionesDe(p.datos));

function importar(p: Pedido) {
  const { app, v, s, datos } = p;
  const l = exigirPlano(p);
  // Only a literal true counts as consent: a missing field, 1 or "true" leaves the decision at
  // false.
  const decisiones = {
    quitarAusentes: datos.quitarAusentes === true,
    reemplazarManuales: datos.reemplazarManuales === true,
    tomarPlano: datos.tomarPlano === true,
  };
  const resultado = importarEnSesion(l, s, asignacionesDe(datos), decisiones, opcionesDe(datos));
  // Reached only when the import returns; if it throws, neither the notice nor the log entry is
  // made.
  app.notificarObra(v);
  app.log("info", `Metrados desde plano ${basename(l.ruta)}`, resultado);
  return resultado;
}

// ——— Los canales ———

const PLANOS = {
  "planos:abrir": abrir,
  "planos:recalcular": recalcular,
  "planos:vistaPrevia": previa,
  "planos:importar": importar,
  "planos:sugerirIa": ({ app, v, s, motor }: Pedido) =>
    sugerirAsignaciones(app, { v, s, motor }, planoCargado),
} satisfies Partial<Record<CanalInvoke, (p: Pedido) => unknown>>;
/**
 * Derived from the handlers themselves, so changing what one returns changes the type the page
 * sees. It works because satisfies checks PLANOS without widening its entries.
 */
export type RespuestasPlanos = {
  readonly [C in keyof typeof PLANOS]: Awaited<ReturnType<(typeof PLANOS)[C]>>;
};

export function registrarPlanos(app: AppVantrel): void {
  const manejador =
    (canal: string, atender: (p: Pedido) => unknown): Manejador =>
    (remitente, datos) => {
      // The guard runs on every call, so the handler gets the obra the window has at that moment.
      // Importing goes through conObra with "metrados"; the other channels use obraDe.
      const obra = canal === "planos:importar" ? conObra(app, remitente, "metrados") : obraDe(app, remitente);
      return atender({ ...obra, app, datos });
    };
  manejarGrupo(
    app,
    Object.fromEntries(Object.entries(PLANOS).map(([canal, atender]) => [canal, manejador(canal, atender)])),
  );
}
