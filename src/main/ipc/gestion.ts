// Los canales de la gestión de obra.
import { randomUUID } from "node:crypto";
import { extname, join } from "node:path";
import { base64Encode } from "@marevia/shared/base/codec";
import { ErrorUsuario, mensajeDe } from "@marevia/shared/base/errores";
import { esRegistro, soloTexto } from "@marevia/shared/base/leer";
import { CON_AVANCES } from "@marevia/shared/gestion/avances";
import type { DocumentoGestion, PlanGestion } from "@marevia/shared/gestion/modelo";
import { esTablaG, type TablaG } from "@marevia/shared/gestion/modelo-tablas";
import type { OperacionGestion } from "@marevia/shared/gestion/operaciones-borrador";
import { idSembrado } from "@marevia/shared/gestion/sembrados";
import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import type { ObraSesion } from "../db/sesion";
import { conPlazo } from "../nube/antes-de-cerrar";
import type { AppVantrel } from "../programa/app";
import { exigirMismaObra, exigirRolGestion, type ObraDeVentana, obraDe } from "../programa/guardas";
import { type Datos, type Manejador, manejarGrupo } from "../programa/registro";
import { obraDelCorte } from "../puente/al-cerrar";
import { informeSemanal } from "../reportes/informes/gestion/informe-semanal-pdf";
import { escribirSalida, rutaSalida } from "../reportes/salida";
import { libroGestion } from "../reportes/xlsx/gestion/gestion";
import { cederTurno } from "../reportes/xlsx/turnos";
import { nombreSeguro } from "../servicios/adjuntos";
import { dimensionesSeguras } from "../servicios/galeria/imagen";
import {
  comandoHistorial,
  confirmarHistorial,
  registrarPasoPlan,
  registrarSiembra,
  type SentidoHistorial,
} from "../servicios/gestion/deshacer-plan";
import { dosPlanes, segunContrato } from "../servicios/gestion/dos-planes";
import { type FilaEmpresa, gestionEmpresa } from "../servicios/gestion/empresa";
import {
  adjuntarEvidencia,
  extensionesDe,
  leerEvidencia,
  listarEvidencias,
  tieneExtension,
} from "../servicios/gestion/evidencias";
import { materialesPorCrear } from "../servicios/gestion/materiales";
import { gestionNube } from "../servicios/gestion/nube";
import { ESPERA_GESTION_MS, MSG_TARDA } from "../servicios/gestion/nube-enlace";
import {
  type Ejecutar,
  ensayar,
  type ModoSiembra,
  nombresNuevos,
  sembrarLeanDesdeObra,
} from "../servicios/gestion/sembrar";
import { ejecutarGestion, leerGestion } from "../servicios/gestion/servicio";
import { conVersionPrograma } from "../servicios/gestion/servicio-programa";
import {
  autorGestion,
  fechaCorteSemanalDe,
  inicioObra,
  responsableObra,
  vistaGestion,
} from "../servicios/gestion/vista";
import { elegirArchivo } from "./archivos";
import { registrarPlan } from "./gestion-plan";
import type { OpcionesSistema } from "./opciones";

/**
 * What each handler receives, built by conObra for every request. compartida and autor are worked
 * out once, before the handler starts, and do not change while it awaits.
 */
interface Pedido extends ObraDeVentana {
  app: AppVantrel;
  datos: Datos;
  compartida: boolean;
  autor: string;
}

/** En un mes cerrado, lo que dicen el panel y sus papeles. */
const vista = (p: Pedido, aviso?: string) => ({
  ...vistaGestion(p.s, p.motor.resultado(), p.app.usuarioEn(p.s), aviso),
  /** Puntos que la obra va por encima del programa valorizado. */
  segunContrato: segunContrato(p.motor.resultado()),
});

/**
 * The common way to write. A shared obra goes through the cloud and any other is written directly
 * here, but both return the document before and after, which is what the undo history compares.
 */
async function ejecutar(
  { s, compartida, autor }: Pedido,
  operacion: OperacionGestion,
  opciones?: Parameters<typeof gestionNube.operar>[2],
) {
  const completa = conVersionPrograma(s, operacion);
  if (compartida) return gestionNube.operar(s, completa, opciones);
  // The order of the two properties matters: previo is read first, because ejecutarGestion then
  // changes the document stored in the same session.
  return { previo: leerGestion(s), documento: ejecutarGestion(s, completa, autor) };
}

/** Una de muchas seguidas: entre una y otra, las ventanas siguen respondiendo. */
async function ejecutarEnSerie(p: Pedido, operacion: OperacionGestion): Promise<DocumentoGestion> {
  // Giving up the turn lets the user switch obras, so the check comes after the wait and before
  // writing. Without it, the rest of a series could continue for an obra that is no longer in the
  // window.
  await cederTurno();
  exigirMismaObra(p);
  return (await ejecutar(p, operacion, { enSerie: true })).documento;
}

const exigirTabla = (tabla: unknown): TablaG => {
  if (!esTablaG(tabla)) throw new ErrorUsuario("Registro no válido.");
  return tabla;
};

// ——— Leer y operar ———

/** Después se muestra lo que ya hay en este equipo. */
const ESPERA_MS = 4000;
const MSG_TARDA_AVANCE = `${MSG_TARDA} No se registró nada: intente otra vez en un momento.`;
/** Lo que la nube respondió tarde ya está aquí: la página solo tiene que leerlo. */
const llegaron = new WeakSet<ObraSesion>();
/**
 * Marks the sessions with an update under way, so that repeated readings do not start several at
 * once. Being weak, it does not keep a closed session in memory.
 */
const poniendoseAlDia = new WeakSet<ObraSesion>();

/** Las evidencias pasan sin que nadie las espere; el estado de la obra dice si algo falla. */
function ponerAlDiaAparte({ app, s, v }: Pedido): void {
  if (poniendoseAlDia.has(s)) return;
  poniendoseAlDia.add(s);
  // Used for both success and failure. If a failure left the mark, that session would never be
  // brought up to date again.
  const terminar = () => void poniendoseAlDia.delete(s);
  app.nube?.ponerGestionAlDia(s, v).then(terminar, terminar);
}

async function leer(p: Pedido) {
  const { app, s, v } = p;
  let aviso = "";
  // delete returns true only if a late reply had been noted, and it consumes the note. That
  // reading skips the cloud and the next one asks again. Without this, each late reply would
  // notify the page, whose reading would start another request.
  if (p.compartida && !s.soloLectura && app.nube && !llegaron.delete(s)) {
    const registros = gestionNube.traer(s);
    const seguir = () => ponerAlDiaAparte(p);
    // The evidence follows once the records settle, whether they arrived or failed, and without
    // delaying this reply.
    registros.then(seguir, seguir);
    try {
      // The deadline ends the wait but not the request: registros stays alive and is listened to
      // again in the catch.
      await conPlazo(registros, ESPERA_MS, MSG_TARDA);
    } catch (error) {
      aviso = `Mostrando la última copia local. ${mensajeDe(error)}`;
      const alLlegar = () => {
        // A late reply is of no use if the window has moved to another obra. Otherwise the session
        // is noted first and the page notified afterwards, so that its next reading finds the
        // note.
        if (v.sesion !== s) return;
        llegaron.add(s);
        app.notificarObra(v);
      };
      registros.then(alLlegar, () => {});
    }
    exigirMismaObra(p);
  }
  // Quien solo pregunta si hay conexión ya tiene lo demás.
  return p.datos.revision === leerGestion(p.s).revision ? { aviso } : vista(p, aviso);
}

/** Solo para planificar: lo demás ya va sin lo que no se escribió. */
const planVisto = (accion: unknown, plan: unknown): PlanGestion | undefined =>
  accion === "planificar" && esRegistro(plan) && Array.isArray(plan.actividades) && esRegistro(plan.config)
    ? (plan as unknown as PlanGestion)
    : undefined;

/**
 * Separates what is only for the history and the cloud, etiqueta and antes, from the command
 * itself. Then it checks the role, runs the command, records the step and answers with the new
 * view.
 */
async function operar(p: Pedido) {
  const { etiqueta, antes, ...datos } = p.datos;
  const operacion = datos as unknown as OperacionGestion;
  exigirRolGestion(p.v, operacion);
  // Taken before the first wait, so it is the document the user had in front of them when asking,
  // even if syncing changes it afterwards.
  const alPedirla = leerGestion(p.s);
  // For the actions in CON_AVANCES, a shared obra is brought up to date first. If that fails or
  // takes too long, the error leaves from here and the command is not run.
  if (p.compartida && p.app.nube && CON_AVANCES.includes(operacion.accion))
    await conPlazo(p.app.nube.ponerAlDia(p.s, p.v), ESPERA_GESTION_MS, MSG_TARDA_AVANCE);
  const opciones = { antes: planVisto(operacion.accion, antes), alPedirla };
  const { previo, documento } = await ejecutar(p, operacion, opciones);
  exigirMismaObra(p);
  registrarPasoPlan(p.s, operacion, previo, documento, soloTexto(etiqueta));
  return vista(p);
}

async function historial(p: Pedido) {
  // Anything other than "rehacer" counts as undoing, including a missing value.
  const que: SentidoHistorial = p.datos.que === "rehacer" ? "rehacer" : "deshacer";
  const operacion = comandoHistorial(p.s, leerGestion(p.s), que);
  exigirRolGestion(p.v, operacion);
  try {
    await ejecutar(p, operacion);
  } catch (error) {
    // While the command was running the window may have changed obra. That is checked before
    // rebuilding the step, whose own error, if it gives one, replaces the original.
    exigirMismaObra(p);
    // Si lo que llegó de otra persona ya no lo deja, se dice eso y no que vuelva a intentar.
    comandoHistorial(p.s, leerGestion(p.s), que);
    throw error;
  }
  // The step is moved in the history only after the command has succeeded, so a rejection leaves
  // it ready to be tried again.
  confirmarHistorial(p.s, que);
  exigirMismaObra(p);
  return vista(p);
}

/** Lo que otro ya creó no se crea de nuevo. */
async function leerAlDia(p: Pedido): Promise<DocumentoGestion> {
  const g = await (p.compartida ? gestionNube.traer(p.s) : leerGestion(p.s));
  exigirMismaObra(p);
  return g;
}

/**
 * Adds the missing materials and renames those whose resource changed code, one command at a time.
 * An entry with id is a rename of an existing material, and one without it is a creation.
 */
async function catalogoInsumos(p: Pedido) {
  let g = await leerAlDia(p);
  const faltan = materialesPorCrear(p.s, g);
  for (const { id, codigo, nombre, unidad } of faltan) {
    // A rename sends only the code, so a name, unit or minimum edited by hand in the catalogue is
    // not touched. A creation falls back to the code when there is no name, and to und when there
    // is no unit.
    const datos = id
      ? { id, codigo }
      : { codigo, nombre: nombre || codigo, unidad: unidad || "und", minimo: 0 };
    // A creation takes its id from the audit, the table, the code and the name instead of a random
    // one, while a rename gets a fresh one. g is replaced after each command, so the next uses the
    // new revision and audit.
    const operacion = {
      id: id ? randomUUID() : idSembrado(g.auditoria, "materiales", codigo, nombre),
      revision: g.revision,
      accion: "guardar",
      tabla: "materiales",
      datos,
    } as const;
    exigirRolGestion(p.v, operacion);
    g = await ejecutarEnSerie(p, operacion);
  }
  exigirMismaObra(p);
  return { ...vista(p), creados: faltan.filter(({ id }) => !id).length };
}

/** Con `previa` nada se escribe: la respuesta nombra lo que se crearía. */
async function sembrar(p: Pedido) {
  // The permission to save people stands for the whole seeding. It is required for the preview
  // too.
  exigirRolGestion(p.v, { accion: "guardar", tabla: "personas" });
  // An unknown or missing modo falls back to lean rather than being rejected.
  const modo = (["campo", "todo"] as const).find(m => m === p.datos.modo) ?? ("lean" satisfies ModoSiembra);
  const g = await leerAlDia(p);
  // The same seeding serves for both the preview and the real run. Only the function that carries
  // out each command changes, which is why the preview's counts match what is then created.
  const sembrarCon = (ejecutar: Ejecutar) =>
    sembrarLeanDesdeObra(p.s, g, inicioObra(p.s, g), ejecutar, modo, p.motor.resultado());
  if (p.datos.previa === true) {
    const { g: despues, creados } = await sembrarCon(ensayar(p.s, g, p.autor));
    return { ...vista(p), creados, nuevos: nombresNuevos(g, despues) };
  }
  // If a command is refused halfway, the earlier ones are already written. The finally compares
  // the starting document with the present one, so that those can still be withdrawn together.
  try {
    const { creados } = await sembrarCon(operacion => ejecutarEnSerie(p, operacion));
    exigirMismaObra(p);
    return { ...vista(p), creados, nuevos: {} };
  } finally {
    // También lo que alcanzó a crearse antes de un rechazo.
    if (!p.s.estaCerrada) registrarSiembra(p.s, g, leerGestion(p.s));
  }
}

// ——— Documentos ———

async function exportar(p: Pedido) {
  const g = leerGestion(p.s);
  const nombre = `${p.s.nombre} - Registros de gestión`;
  const ruta = await rutaSalida(p.app, p.v, nombre, "xlsx", p.datos.ruta);
  // Cancelling the dialog is not an error: the reply is null and nothing is written.
  if (!ruta) return null;
  if (extname(ruta).toLowerCase() !== ".xlsx") throw new ErrorUsuario("Elija un archivo .xlsx.");
  exigirMismaObra(p);
  const delMes = obraDelCorte(p.s, p.motor, p.motor.hoyIso());
  await escribirSalida(ruta, await libroGestion(p.app, p.s, g, delMes));
  return { ruta };
}

async function informeSemanalPdf(p: Pedido) {
  const g = leerGestion(p.s);
  const r = p.motor.resultado();
  // One cut-off date serves for the file name and for the contents, so the two cannot disagree.
  const corte = fechaCorteSemanalDe(p.s, r);
  const nombre = `${p.s.nombre} - Informe reunion semanal ${corte}`;
  const ruta = await rutaSalida(p.app, p.v, nombre, "pdf", p.datos.ruta);
  if (!ruta) return null;
  exigirMismaObra(p);
  await escribirSalida(
    ruta,
    await informeSemanal(p.app, p.s, g, corte, responsableObra(p.s, p.app.usuarioEn(p.s)), dosPlanes(p.s, r)),
  );
  return { ruta };
}

// ——— Evidencias ———

async function adjuntar(p: Pedido) {
  // Checked before opening the dialog, so nobody chooses a file that could not be attached anyway.
  if (p.s.soloLectura || p.v.rolPendiente) {
    throw new ErrorUsuario("Se requiere una obra editable y un rol confirmado.");
  }
  const tabla = exigirTabla(p.datos.tabla);
  const registro = soloTexto(p.datos.registro);
  const revision = Number(p.datos.revision);
  const ruta = await elegirArchivo(p.app, p.v, {
    titulo: "Adjuntar evidencia de campo",
    filtro: ["Fotografías y PDF", "pdf", "png", "jpg", "jpeg"],
  });
  if (!ruta) return null;
  // The dialog can stay open for a long time. Meanwhile the obra may have been closed, replaced in
  // the window or become read-only, so all three are looked at again.
  if (p.v.sesion !== p.s || p.s.estaCerrada || p.s.soloLectura) {
    throw new ErrorUsuario("La obra cambió mientras se elegía el archivo.");
  }
  return p.compartida
    ? gestionNube.adjuntar(p.s, tabla, registro, ruta, revision)
    : adjuntarEvidencia(p.s, tabla, registro, ruta, revision, p.autor);
}

async function evidencia({ s, v, app, datos }: Pedido) {
  const { nombre, mime, bytes } = leerEvidencia(s, soloTexto(datos.id));
  // Without guardar the evidence is returned as an image to show on the page. A PDF has no such
  // view and must be saved as a copy.
  if (!datos.guardar) {
    if (mime === "application/pdf") {
      throw new ErrorUsuario("Guarde una copia para consultar este documento.");
    }
    dimensionesSeguras(bytes);
    return { imagen: `data:${mime};base64,${base64Encode(bytes)}` };
  }
  // The proposed name is cleaned because it comes from the obra's file: ../../foto.png is offered
  // as .._.._foto.png. If nothing is left of it, Evidencia is used.
  const ruta = await app.escritorio.dialogos.guardarArchivo(v.win, {
    titulo: "Guardar copia de evidencia",
    propuesta: join(app.ent.carpetaObras, nombreSeguro(nombre) || "Evidencia"),
    filtros: [{ nombre: "Evidencia", extensiones: [extensionesDe(mime)[0]!] }],
  });
  if (!ruta) return null;
  if (!tieneExtension(ruta, mime)) throw new ErrorUsuario("Conserve la extensión del archivo de evidencia.");
  await escribirSalida(ruta, bytes);
  return { ruta };
}

/**
 * satisfies checks that the keys are real channels without widening the handlers, so each one
 * keeps its own return type.
 */
const CANALES = {
  "gestion:leer": leer,
  "gestion:operar": operar,
  "gestion:historial": historial,
  "gestion:exportar": exportar,
  "gestion:informeSemanalPdf": informeSemanalPdf,
  "gestion:catalogoInsumos": catalogoInsumos,
  "gestion:sembrarDesdeObra": sembrar,
  "gestion:evidencias": ({ s, datos }: Pedido) =>
    listarEvidencias(s, exigirTabla(datos.tabla), soloTexto(datos.registro)),
  "gestion:adjuntar": adjuntar,
  "gestion:evidencia": evidencia,
} satisfies Partial<Record<CanalInvoke, (pedido: Pedido) => unknown>>;

/**
 * The replies are derived from the handlers themselves, so changing what one returns changes the
 * type its callers see. The empresa channel is added by hand because it is registered outside
 * CANALES.
 */
export type RespuestasGestion = {
  readonly [C in keyof typeof CANALES]: Awaited<ReturnType<(typeof CANALES)[C]>>;
} & { readonly "gestion:empresa": readonly FilaEmpresa[] };

export function registrarGestion(app: AppVantrel, _opciones: Pick<OpcionesSistema, "fetch">): void {
  registrarPlan(app);
  app.gestion = gestionNube;
  const conObra =
    (atender: (pedido: Pedido) => unknown): Manejador =>
    (remitente, datos) => {
      const obra = obraDe(app, remitente);
      // Read from the metadata on every request, so an obra that becomes shared while open takes
      // the cloud path from the next call.
      const compartida = !!obra.s.db.meta().cloud_obra_id;
      return atender({ ...obra, app, datos, compartida, autor: autorGestion(obra.s, app.usuarioEn(obra.s)) });
    };
  const conSesion = Object.entries(CANALES).map(([canal, atender]) => [canal, conObra(atender)]);
  // The empresa channel does not go through conObra, so it also answers when the window has no
  // obra open.
  manejarGrupo(app, {
    ...Object.fromEntries(conSesion),
    "gestion:empresa": () => gestionEmpresa(app.SQL, app.ent.cfg.recientes),
  });
}
