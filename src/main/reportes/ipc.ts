// Los canales con que la página exporta informes y libros. No cambian nada en la obra.
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ErrorUsuario } from "@marevia/shared/errores";
import { identidadDeApp } from "../../common/membrete";
import type { AppVantrel } from "../app";
import { periodosDelReporte } from "../engine/horizonte";
import { exigirMismaObra, type ObraDeVentana, obraDe } from "../ipc/guardas";
import { manejarGrupo } from "../ipc/registro";
import type { OpcionesSistema } from "../ipc/sistema";
import { proyectoDe } from "../servicios/filas";
import { esTipoLibro, PAQUETE_PERFECCIONAMIENTO, TITULOS_XLSX, XLSX_DEL_PRESUPUESTO } from "./claves";
import type { Opciones } from "./contexto";
import { generarPdf } from "./generar-pdf";
import { identPresupuesto } from "./identificacion";
import { carpetaSalida, nombreArchivo, rutaSalida } from "./salida";
import { libroXlsx } from "./xlsx/libro";

/**
 * The view arrives as unknown and is checked before anything is calculated; past that check its
 * type is narrowed, which the title lookup at the end relies on.
 */
export async function generarXlsx(
  app: AppVantrel,
  { s, motor }: Pick<ObraDeVentana, "s" | "motor">,
  vista: unknown,
  opciones: Opciones = {},
): Promise<{ bytes: Uint8Array; titulo: string }> {
  if (!esTipoLibro(vista)) throw new ErrorUsuario(`No hay exportación a Excel para "${vista}".`);
  const r = motor.resultado();
  const bytes = await libroXlsx(vista, r, {
    ...identidadDeApp(app, proyectoDe(s)),
    ident: XLSX_DEL_PRESUPUESTO.has(vista) ? identPresupuesto(s) : r.config.identificacion,
    np: periodosDelReporte(r, 1),
    // Passed as a function, so a table is read only when the workbook asks for it.
    filasTabla: tabla => s.db.listado(tabla),
    tipos: new Map(s.db.listado("partidas").map(({ id, tipo }) => [id, tipo ?? ""])),
    sesion: s,
    opciones,
    hoy: motor.hoyIso(),
  });
  return { bytes, titulo: TITULOS_XLSX[vista] };
}

interface Archivo {
  nombre: string;
  bytes: Uint8Array;
}

/**
 * Creates the folder with its parents if needed and writes one file after another. A file of the
 * same name is replaced, and if a write fails the earlier ones stay on disk.
 */
async function escribirEn(carpeta: string, archivos: readonly Archivo[]) {
  await mkdir(carpeta, { recursive: true });
  const rutas: string[] = [];
  for (const { nombre, bytes } of archivos) {
    const ruta = join(carpeta, nombre);
    await writeFile(ruta, bytes);
    rutas.push(ruta);
  }
  return { carpeta, archivos: rutas };
}

/**
 * Registers the three export channels. Single files end in guardar, which settles the path and
 * writes; the package settles its folder first, builds its files and hands them to escribirEn.
 */
export function registrarReportes(
  app: AppVantrel,
  { dirRenderer }: Pick<OpcionesSistema, "dirRenderer">,
): void {
  async function guardar(
    { v }: ObraDeVentana,
    base: string,
    ext: string,
    bytes: Uint8Array,
    pedida: unknown,
  ) {
    const ruta = await rutaSalida(app, v, base, ext, pedida);
    // Without a path nothing is written, and the page receives null instead of the path and size.
    if (ruta === null) return null;
    await writeFile(ruta, bytes);
    return { ruta, bytes: bytes.length };
  }

  // Builds the whole package in memory, workbooks first and then PDFs. If one fails, the error
  // comes out before a single file has been written.
  async function paquete(obra: ObraDeVentana, nombreObra: string): Promise<Archivo[]> {
    const { libros, informes } = PAQUETE_PERFECCIONAMIENTO;
    const archivos: Archivo[] = [];
    const agregar = (titulo: string, ext: string, bytes: Uint8Array) =>
      archivos.push({ nombre: `${nombreArchivo(`${nombreObra} - ${titulo}`)}.${ext}`, bytes });
    for (const vista of libros) {
      // Repeated on each turn because every await lets other requests run, and the window could
      // have moved to another work in the meantime.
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
      // Taken before the await, so the file carries the name the work had when the export was
      // requested.
      const { nombre } = obra.s;
      const { pdf, titulo } = await generarPdf(app, dirRenderer, obra, datos);
      // Object turns a missing or null value into an empty object, so the path is simply undefined
      // instead of raising an error.
      return guardar(obra, `${nombre} - ${titulo}`, "pdf", pdf, Object(datos.opciones).ruta);
    },
    "obra:exportarXlsx": async (remitente, datos) => {
      const obra = obraDe(app, remitente);
      const { nombre } = obra.s;
      const { bytes, titulo } = await generarXlsx(app, obra, datos.vista, datos);
      // Added to the name only when it is a non-empty text: "12" gives "Obra - Título 12.xlsx".
      const doc = typeof datos.doc === "string" && datos.doc ? ` ${datos.doc}` : "";
      return guardar(obra, `${nombre} - ${titulo}${doc}`, "xlsx", bytes, datos.ruta);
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
      // If no folder came back, that value is returned and nothing is generated. Otherwise the
      // package is awaited before escribirEn starts, so the folder isn't created until all the
      // files are ready.
      return carpeta && escribirEn(carpeta, await paquete(obra, nombre));
    },
  });
}
