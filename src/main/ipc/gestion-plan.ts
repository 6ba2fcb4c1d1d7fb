// Los canales del cronograma: propuestas para el programa valorizado, intercambio con MS Project e impresión.
import { randomUUID } from "node:crypto";
import { extname, join } from "node:path";
import type { ObraInput } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { soloTexto } from "@marevia/shared/base/leer";
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import type { CanalInvoke } from "@marevia/shared/programa/ipc";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import { identidadDeApp } from "@marevia/shared/texto/membrete";
import { sinVedados } from "../db/archivo/archivos";
import type { ObraSesion } from "../db/sesion";
import type { Invocacion } from "../escritorio/contrato";
import type { AppVantrel } from "../programa/app";
import { conObra, exigirMismaObra, type ObraDeVentana, obraDe } from "../programa/guardas";
import { type Datos, type Manejador, manejarGrupo } from "../programa/registro";
import { htmlResumenContractual } from "../reportes/informes/contrato/ampliacion";
import { htmlCronograma, type OpcionesCronograma } from "../reportes/informes/gestion/plan-pdf";
import { imprimirHtml } from "../reportes/pdf";
import { escribirSalida, nombreArchivo, rutaSalida } from "../reportes/salida";
import { libroPropuesta } from "../reportes/xlsx/contrato/propuesta";
import { proyectoDe } from "../servicios/filas";
import { exportarProject } from "../servicios/gestion/project-xml";
import { importarProject, type PlanImportado } from "../servicios/gestion/project-xml-importar";
import { type PropuestaPlan, proponerPlan } from "../servicios/gestion/propuestas-plan";
import { leerGestion } from "../servicios/gestion/servicio";
import { leerLimitado } from "../servicios/leer-limitado";
import { elegirArchivo } from "./archivos";

/**
 * remitente is kept beside the obra because aplicarPropuesta has to ask for the obra again, this
 * time with permission for a specific table.
 */
interface Pedido extends ObraDeVentana {
  app: AppVantrel;
  remitente: Invocacion;
  datos: Datos;
}

const identidad = ({ app, s }: Pedido) => identidadDeApp(app, proyectoDe(s));

/**
 * The file's extension is lowered before comparing, so "PLAN.XML" passes. The expected one must be
 * given in lower case and with its dot.
 */
function exigirExtension(ruta: string, extension: string, mensaje: string): void {
  if (extname(ruta).toLowerCase() !== extension) throw new ErrorUsuario(mensaje);
}

function exigirEditable({ s, v }: Pedido, mensaje: string): void {
  if (s.soloLectura || v.rolPendiente) throw new ErrorUsuario(mensaje);
}

// ——— La propuesta que se revisa ———

interface Retenida {
  token: string;
  /**
   * An instant in milliseconds, compared with Date.now().
   */
  vence: number;
  propuesta: PropuestaPlan;
  /** De dónde salió: mientras sean los mismos objetos, la obra no cambió. */
  g: DocumentoGestion;
  /**
   * Kept as the very objects used in the calculation; propuestaVigente compares by identity, so a
   * copy stored here would never match.
   */
  input: ObraInput;
}
/**
 * Holds one proposal per session: a new one replaces the last and makes its token useless. Being
 * weak, the map does not keep a closed session in memory.
 */
const retenidas = new WeakMap<ObraSesion, Retenida>();
const VIGENCIA_MS = 15 * 60_000;

function proponer({ s, motor, datos }: Pedido): PropuestaPlan & { token: string } {
  const g = leerGestion(s);
  const input = motor.input();
  // Only a missing or null value becomes 7; a 0 sent by the page is respected.
  const anticipacion = Number(datos.anticipacion ?? 7);
  const propuesta = proponerPlan(g, input, hoyGestion(), anticipacion);
  const token = randomUUID();
  retenidas.set(s, { token, vence: Date.now() + VIGENCIA_MS, propuesta, g, input });
  return { ...propuesta, token };
}

function propuestaVigente({ s, motor, datos }: Pedido): PropuestaPlan {
  const retenida = retenidas.get(s);
  // leerGestion must return the same object, but the engine input is compared field by field. A
  // new wrapper around the same fields still counts as equal, while one replaced field, even with
  // identical content, counts as a change.
  const igual = ({ g, input }: Retenida): boolean => {
    const actual = motor.input();
    return (
      g === leerGestion(s) && (Object.keys(actual) as (keyof ObraInput)[]).every(c => actual[c] === input[c])
    );
  };
  // A missing proposal, another token, more than 15 minutes or a changed obra all end in the same
  // message, since the remedy is the same: propose again.
  if (!retenida || retenida.token !== datos.token || Date.now() > retenida.vence || !igual(retenida)) {
    throw new ErrorUsuario("La propuesta venció o la obra cambió. Genere y revise una nueva propuesta.");
  }
  // Reading does not use it up, so a proposal can be exported several times and applied
  // afterwards.
  return retenida.propuesta;
}

function aplicarPropuesta(p: Pedido): { filas: number } {
  exigirEditable(p, "Se requiere una obra editable y rol confirmado.");
  // Asks for the obra again in the name of the programa table, so a role that cannot edit it is
  // refused before the token is looked at.
  const { s } = conObra(p.app, p.remitente, "programa");
  const { programa, bloqueos } = propuestaVigente(p);
  // Blocked proposals can be reviewed and exported but not applied. Only the first reason is
  // shown.
  if (bloqueos[0]) throw new ErrorUsuario(bloqueos[0]);
  const propuestas = new Set(programa.map(({ id }) => id));
  // Collects the stored rows the proposal no longer contains. With a and b stored and b and c
  // proposed, the result is ["a"].
  const sobran = s.db.listado("programa").flatMap(({ id }) => (propuestas.has(id) ? [] : id));
  // Writing and deleting go in a single call under one label. The rows are shallow copies, so the
  // retained proposal's own objects are not handed over.
  s.editarLote(
    "programa",
    programa.map(tramo => ({ ...tramo })),
    sobran,
    "Aplicar propuesta revisada del cronograma",
  );
  // Reached only if the edit succeeded; after an error the proposal stays and can be tried again
  // while it remains valid.
  retenidas.delete(s);
  return { filas: programa.length };
}

async function exportarPropuesta(p: Pedido): Promise<{ ruta: string } | null> {
  const { app, v, s, datos } = p;
  // Validated before the dialog opens and not again afterwards: the workbook carries the proposal
  // that was valid when the export was requested, even if the time runs out meanwhile.
  const propuesta = propuestaVigente(p);
  const ruta = await rutaSalida(app, v, `${s.nombre} - Propuesta de planificación`, "xlsx", datos.ruta);
  if (!ruta) return null;
  exigirExtension(ruta, ".xlsx", "Conserve la extensión .xlsx.");
  exigirMismaObra(p);
  await escribirSalida(ruta, await libroPropuesta(propuesta, s.nombre, proyectoDe(s), identidad(p)));
  return { ruta };
}

// ——— MS Project ———

const FILTRO_XML = ["MS Project XML", "xml"] as const;

/** El último que se analizó, para analizarlo otra vez sobre el cronograma de ese momento. */
const analizados = new WeakMap<ObraSesion, string>();

async function importarXML(p: Pedido): Promise<PlanImportado | null> {
  const { app, v, s, datos } = p;
  exigirEditable(p, "Se requiere una obra editable y un rol confirmado.");
  // Repeating the analysis skips the file dialog, for instance to try another frente. If nothing
  // has been analysed in this session, it continues as a normal import.
  const previo = datos.otraVez === true ? analizados.get(s) : undefined;
  if (previo !== undefined) return analizar(p, previo);
  const ruta =
    app.rutaDelRenderer(datos.ruta) ??
    (await elegirArchivo(app, v, { titulo: "Importar cronograma MS Project XML", filtro: FILTRO_XML }));
  if (!ruta) return null;
  // The dialog can stay open for long, so the window may have moved to another session or closed
  // this one by the time a path arrives.
  if (v.sesion !== s || s.estaCerrada) {
    throw new ErrorUsuario("La obra cambió mientras elegía el archivo.");
  }
  exigirExtension(ruta, ".xml", "Seleccione un archivo XML de hasta 8 MB.");
  const bytes = await leerLimitado(ruta, 8, "seleccione un archivo XML de hasta 8 MB.");
  // Reading the file is another wait, so the obra is checked once more before its text is stored
  // and analysed.
  exigirMismaObra(p);
  const texto = new TextDecoder().decode(bytes);
  // Stored before analysing, so the text stays available for another attempt even if analizar
  // throws.
  analizados.set(s, texto);
  return analizar(p, texto);
}

function analizar({ s, datos }: Pedido, texto: string): PlanImportado {
  // Read anew on each analysis, which lets the same text be compared with a schedule that has
  // changed since.
  const g = leerGestion(s);
  // Without a choice from the page, the first frente and the first person are used; if there are
  // none, an empty text goes to importarProject.
  const asignar = {
    frente: soloTexto(datos.frente) || (g.frentes[0]?.id ?? ""),
    responsable: soloTexto(datos.responsable) || (g.personas[0]?.id ?? ""),
  };
  return importarProject(texto, g, asignar, hoyGestion());
}

async function exportarXML(p: Pedido): Promise<{ ruta: string } | null> {
  const { app, v, s, datos } = p;
  const { membrete, ocultarMarcaSoftware } = identidad(p);
  // Generated before the dialog, so the file reflects the schedule at the time of the request and
  // not what may change while a name is chosen.
  const xml = exportarProject(leerGestion(s), s.nombre, membrete, ocultarMarcaSoftware);
  const [nombre, ...extensiones] = FILTRO_XML;
  const ruta =
    app.rutaDelRenderer(datos.ruta) ??
    (await app.escritorio.dialogos.guardarArchivo(v.win, {
      titulo: "Exportar cronograma MS Project XML",
      propuesta: join(
        app.ent.carpetaObras,
        `${nombreArchivo(`${sinVedados(s.nombre, "_")} - Cronograma`)}.xml`,
      ),
      filtros: [{ nombre, extensiones }],
    }));
  if (!ruta) return null;
  exigirExtension(ruta, ".xml", "Conserve la extensión .xml.");
  await escribirSalida(ruta, new TextEncoder().encode(xml));
  return { ruta };
}

// ——— Impresión ———

function cronogramaImpreso(p: Pedido): { html: string; horizontal: boolean } {
  // Both the preview and the PDF are built here, which is what keeps their html the same for the
  // same options.
  const { s, motor, datos } = p;
  // Copies just these six options as text and ignores whatever else the page sends. The cast below
  // checks nothing, so the values reach htmlCronograma as they came.
  const pedidas = Object.fromEntries(
    ["papel", "orientacion", "escala", "desde", "hasta", "base"].map(c => [c, soloTexto(datos[c])]),
  );
  const opciones = pedidas as unknown as OpcionesCronograma;
  const resumen = htmlResumenContractual(s, motor.resultado());
  // identidad is spread last, so its fields win over any option of the same name.
  const html = htmlCronograma(leerGestion(s), s.nombre, { ...opciones, ...identidad(p) }, resumen);
  return { html, horizontal: opciones.orientacion === "horizontal" };
}

async function pdf(p: Pedido): Promise<{ ruta: string } | null> {
  const { app, v, s, datos } = p;
  const { html, horizontal } = cronogramaImpreso(p);
  const ruta = await rutaSalida(app, v, `${s.nombre} - Cronograma avanzado`, "pdf", datos.ruta);
  if (!ruta) return null;
  exigirExtension(ruta, ".pdf", "Conserve la extensión .pdf.");
  // The orientation travels apart from the html because the printer needs it too; any value other
  // than "horizontal" prints with horizontal set to false.
  await escribirSalida(ruta, await imprimirHtml(app.escritorio, html, { horizontal }));
  return { ruta };
}

const CANALES = {
  "plan:proponer": proponer,
  "plan:aplicarPropuesta": aplicarPropuesta,
  "plan:exportarPropuesta": exportarPropuesta,
  "plan:importarXML": importarXML,
  "plan:exportarXML": exportarXML,
  "plan:vistaPdf": (p: Pedido) => ({ html: cronogramaImpreso(p).html }),
  "plan:pdf": pdf,
} satisfies Partial<Record<CanalInvoke, (pedido: Pedido) => unknown>>;

/**
 * Lets callers type a reply by its channel name, as the tests do, without repeating each handler's
 * return type.
 */
export type RespuestasPlan = {
  readonly [C in keyof typeof CANALES]: Awaited<ReturnType<(typeof CANALES)[C]>>;
};

export function registrarPlan(app: AppVantrel): void {
  // Each handler is wrapped so that obraDe runs when a request arrives. The explicit tuple type
  // keeps the pairs in the form Object.fromEntries needs.
  const conSesion = Object.entries(CANALES).map(([canal, atender]): [string, Manejador] => [
    canal,
    (remitente, datos) => atender({ ...obraDe(app, remitente), app, remitente, datos }),
  ]);
  manejarGrupo(app, Object.fromEntries(conSesion));
}
