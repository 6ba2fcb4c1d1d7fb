// Los canales con que la página exporta informes y libros. No cambian nada en la obra.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import type { NombreTabla } from "@marevia/shared/catalogo";
import { identidadDeApp } from "@marevia/shared/texto/membrete";
import type { AppVantrel } from "../programa/app";
import { exigirMismaObra, type ObraDeVentana, obraDe } from "../programa/guardas";
import { manejarGrupo } from "../programa/registro";
import { obraDelCorte } from "../puente/al-cerrar";
import {
  DEL_MES_XLSX,
  deQueTrata,
  esTipoLibro,
  PAQUETE_PERFECCIONAMIENTO,
  TITULOS_XLSX,
  XLSX_DEL_PRESUPUESTO,
} from "../reportes/claves";
import type { Opciones } from "../reportes/contexto";
import { armarInforme, generarPdf } from "../reportes/generar-pdf";
import { identObra, identPresupuesto, proyectoQueNombra } from "../reportes/identificacion";
import { modeloMetrados } from "../reportes/informes/metrados/metrados-modelo";
import { carpetaSalida, escribirSalida, nombreArchivo, rutaSalida } from "../reportes/salida";
import { libroXlsx } from "../reportes/xlsx/libro";
import { xmlProgramaAdicional } from "../servicios/contrato/expediente-adicional-cronograma";
import { paqueteSeace } from "../servicios/ejecucion/seace";
import { archivosSeace } from "../servicios/ejecucion/seace-archivos";
import { proyectoDe, texto } from "../servicios/filas";
import { fotosSeace } from "../servicios/galeria/fotos-seace";
import { periodosDelReporte } from "../servicios/horizonte";
import type { OpcionesSistema } from "./opciones";

/**
 * Gathers what libroXlsx needs and returns the bytes with the title, leaving the writing to the
 * caller. It needs only s and motor, so both the single export and the package can use it.
 */
async function generarXlsx(
  app: AppVantrel,
  { s, motor }: Pick<ObraDeVentana, "s" | "motor">,
  vista: unknown,
  opciones: Opciones = {},
): Promise<{ bytes: Uint8Array; titulo: string }> {
  // The value comes from the page as unknown. This check narrows it to a known key, which the
  // title lookup at the end relies on.
  if (!esTipoLibro(vista)) throw new ErrorUsuario(`No hay exportación a Excel para "${vista}".`);
  // Como su informe impreso.
  const delMes = DEL_MES_XLSX.has(vista) ? obraDelCorte(s, motor, motor.hoyIso()) : null;
  // For a book in DEL_MES_XLSX the result comes from obraDelCorte; otherwise it is the engine's
  // current one. The cut-off used to name the project is read from this same r, so the two agree.
  const r = delMes?.r ?? motor.resultado();
  const proyecto = proyectoQueNombra(s, vista, r.config.corte);
  const bytes = await libroXlsx(vista, r, {
    ...identidadDeApp(app, proyecto),
    ident: XLSX_DEL_PRESUPUESTO.has(vista) ? identPresupuesto(s) : identObra(proyecto),
    np: periodosDelReporte(r, 1),
    // Table rows follow the same choice: the contractual side of the monthly cut when there is
    // one, otherwise the open session.
    filasTabla: tabla => (delMes?.contractual ?? s).db.listado(tabla as NombreTabla),
    tipos: new Map(s.db.listado("partidas").map(({ id, tipo }) => [id, tipo ?? ""])),
    ...(!delMes && { sesion: s }),
    // Passed as a function so that the model is built only if the book asks for it.
    metrados: () => modeloMetrados(s, motor),
    opciones,
    hoy: motor.hoyIso(),
  });
  return { bytes, titulo: TITULOS_XLSX[vista] };
}

/**
 * Reads the cut-off from the engine at the time of the call, to complete the base name of a PDF or
 * Excel file.
 */
const sufijo = ({ motor }: Pick<ObraDeVentana, "motor">, clave: unknown, doc: unknown): string =>
  deQueTrata(texto(clave), doc, motor.resultado().config.corte);

/**
 * A finished document still in memory; nombre already carries its extension but no folder.
 */
interface Archivo {
  nombre: string;
  bytes: Uint8Array;
}

/**
 * Writes one file after another and returns the full paths in the same order. A write that rejects
 * ends the loop, so the files after it are not attempted.
 */
async function escribirEn(carpeta: string, archivos: readonly Archivo[]) {
  const rutas: string[] = [];
  for (const { nombre, bytes } of archivos) {
    const ruta = join(carpeta, nombre);
    await escribirSalida(ruta, bytes);
    rutas.push(ruta);
  }
  return { carpeta, archivos: rutas };
}

export function registrarReportes(
  app: AppVantrel,
  { dirRenderer }: Pick<OpcionesSistema, "dirRenderer">,
): void {
  /** Pregunta el lugar antes de generar: después, la ventana caería sobre lo que el usuario escribe. */
  async function guardar(
    { v }: ObraDeVentana,
    base: string,
    ext: string,
    generar: () => Promise<Uint8Array>,
    pedida: unknown,
  ) {
    const ruta = await rutaSalida(app, v, base, ext, pedida);
    // A null path ends the export before generar is called, and the callers pass that null on to
    // the page.
    if (ruta === null) return null;
    const bytes = await generar();
    await escribirSalida(ruta, bytes);
    return { ruta, bytes: bytes.length };
  }

  // Builds the whole package in memory, books first and then reports. An error in any document
  // therefore surfaces before escribirEn has written the first file.
  async function paquete(obra: ObraDeVentana, nombreObra: string): Promise<Archivo[]> {
    const { libros, informes } = PAQUETE_PERFECCIONAMIENTO;
    const archivos: Archivo[] = [];
    // Only the base goes through nombreArchivo; the extension is added afterwards.
    const agregar = (titulo: string, ext: string, bytes: Uint8Array) =>
      archivos.push({ nombre: `${nombreArchivo(`${nombreObra} - ${titulo}`)}.${ext}`, bytes });
    for (const vista of libros) {
      // Repeated before each document, because every await in these loops gives the window time to
      // change obra and the package must not mix two.
      exigirMismaObra(obra);
      const { bytes, titulo } = await generarXlsx(app, obra, vista);
      agregar(titulo, "xlsx", bytes);
    }
    for (const reporte of informes) {
      exigirMismaObra(obra);
      const { pdf, titulo } = await generarPdf(app, dirRenderer, obra, { reporte });
      agregar(titulo, "pdf", pdf);
    }
    return archivos;
  }

  manejarGrupo(app, {
    "obra:exportarPdf": async (remitente, datos) => {
      const obra = obraDe(app, remitente);
      const { nombre } = obra.s;
      // Object() turns a null or missing opciones into an empty object, so the destructuring
      // cannot throw and doc and ruta are simply undefined.
      const { doc, ruta } = Object(datos.opciones);
      // The title is needed for the file name before anything is printed, so armarInforme hands
      // back imprimir as a function, which guardar runs once a path is chosen.
      const { titulo, aviso, imprimir } = await armarInforme(app, dirRenderer, obra, datos);
      const base = `${nombre} - ${titulo}${sufijo(obra, datos.reporte, doc)}`;
      const guardado = await guardar(obra, base, "pdf", imprimir, ruta);
      return guardado && { ...guardado, aviso };
    },
    "obra:exportarXlsx": async (remitente, datos) => {
      const obra = obraDe(app, remitente);
      const { nombre } = obra.s;
      const { bytes, titulo } = await generarXlsx(app, obra, datos.vista, datos);
      const base = `${nombre} - ${titulo}${sufijo(obra, datos.vista, datos.doc)}`;
      // The bytes came with the title, so the generator only hands them over.
      return guardar(obra, base, "xlsx", async () => bytes, datos.ruta);
    },
    "obra:exportarPaquete": async (remitente, { carpeta: pedida }) => {
      const obra = obraDe(app, remitente);
      const { nombre } = obra.s;
      const carpeta = await carpetaSalida(
        app,
        obra.v,
        `${nombre} - Paquete de perfeccionamiento`,
        "Carpeta del paquete de perfeccionamiento",
        pedida,
      );
      // The argument is awaited before escribirEn starts, and an empty carpeta skips both steps.
      return carpeta && escribirEn(carpeta, await paquete(obra, nombre));
    },
    "obra:exportarProgramaAdicional": async (remitente, { doc: pedido, ruta }) => {
      const obra = obraDe(app, remitente);
      const { s, motor } = obra;
      const doc = texto(pedido);
      if (!doc) throw new ErrorUsuario("Elija el documento del adicional en Modificaciones.");
      // Built before the path is asked for, so an error in the document shows up ahead of any
      // dialog.
      const xml = xmlProgramaAdicional(s, motor.resultado(), doc, identidadDeApp(app, proyectoDe(s)));
      const base = `${s.nombre} - Programa con el adicional ${doc}`;
      return guardar(obra, base, "xml", async () => Buffer.from(xml), ruta);
    },
    "valorizacion:exportarSeace": async (remitente, { tipo, doc, carpeta: pedida }) => {
      const obra = obraDe(app, remitente);
      const { s, motor } = obra;
      // Run twice, once to name the folder and again after the choice, because the engine's result
      // may change while the dialog is open. An empty type becomes "OP".
      const armar = () => {
        const hoy = motor.hoyIso();
        const alCerrar = obraDelCorte(s, motor, hoy).r;
        return paqueteSeace(s, motor.resultado(), hoy, texto(tipo) || "OP", texto(doc), alCerrar);
      };
      const previo = armar();
      // Empty parts are dropped so that no stray space remains: "OP" with an empty doc gives "OP",
      // and with doc "3" it gives "OP 3".
      const expediente = [previo.tipo, previo.doc].filter(Boolean).join(" ");
      const carpeta = await carpetaSalida(
        app,
        obra.v,
        `${s.nombre} - Expediente SEACE ${expediente} - valorización ${previo.per}`,
        "Carpeta del expediente para el SEACE",
        pedida,
      );
      if (!carpeta) return null;
      exigirMismaObra(obra);
      const paquete = armar();
      // The folder name already carries the first period. If it was 5 and the rebuilt package says
      // 6, the export stops here, before any file is written.
      if (paquete.per !== previo.per)
        throw new ErrorUsuario(
          `El período de corte cambió mientras elegía la carpeta: el expediente del período ${previo.per} no se escribió. Vuelva a exportarlo.`,
        );
      // Taken from the package rather than the request, so the defaults applied while building it
      // also reach the PDFs.
      const { tipo: suTipo, doc: suDoc } = paquete;
      const deEntonces = proyectoQueNombra(s, "seace", previo.per, { tipo: suTipo, doc: suDoc });
      const { archivos, avisos } = await archivosSeace(paquete, texto(deEntonces.nombre) || s.nombre, {
        pdf: async ({ n }) => {
          const opciones = { tipo: suTipo, doc: suDoc, pdf: n };
          return (await generarPdf(app, dirRenderer, obra, { reporte: "seace", opciones })).pdf;
        },
        // The check above guarantees that previo.per equals the period of the package being
        // written.
        fotos: () => fotosSeace(s, previo.per),
        existe: nombre => existsSync(join(carpeta, nombre)),
      });
      // The archivos returned here are the written paths, not the documents with their bytes.
      return { ...(await escribirEn(carpeta, archivos)), avisos };
    },
  });
}
