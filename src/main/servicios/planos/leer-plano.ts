// Lee el archivo de un plano entero, con la unidad en que está dibujado.
import { open, stat } from "node:fs/promises";
import { basename, extname } from "node:path";
import { ErrorUsuario } from "@marevia/shared/errores";
import { enTramos } from "../../db/en-tramos";
import type { LecturaDxf } from "./dxf";
import { leerArchivoDxf } from "./dxf-archivo";
import { metrosPorUnidadDxf } from "./dxf-texto";
import { leerIfc } from "./ifc";
import { type PlanoLeido, planoDesdeDxf, planoDesdeIfc } from "./plano-leido";
import { trozosArchivo } from "./step";

const MB = 1024 * 1024;
const MAX_DXF = 300 * MB;
const MAX_IFC = 2048 * MB;
const CON_PROYECTO = 4 * MB;
const CON_FIN = 4096;

export interface LecturaPlano {
  readonly ruta: string;
  readonly plano: PlanoLeido;
  /** Lo que permite cambiar de unidad sin leer otra vez el dibujo. */
  readonly dxf?: {
    readonly r: LecturaDxf;
    readonly huella: string | null;
    /** Metros por unidad que declara el dibujo. */
    readonly detectada: number | null;
  };
  readonly unidad: number;
  readonly explotar: boolean;
}

const rechazo = (mensaje: string): ErrorUsuario => new ErrorUsuario(mensaje, "plano");

const OTROS: Readonly<Record<string, string>> = {
  ".dwg": "Marevia lee planos DXF, no DWG. En AutoCAD: Guardar como → DXF, y cargue ese archivo.",
  ".rvt":
    "Marevia lee modelos IFC. En Revit: Archivo → Exportar → IFC (con «Exportar cantidades base»), y cargue ese archivo.",
};

export async function leerArchivo(
  ruta: string,
  unidad: number | null,
  explotar: boolean,
): Promise<LecturaPlano> {
  const extension = extname(ruta).toLowerCase();
  const { size } = await stat(ruta);
  if (extension === ".dxf") {
    if (size > MAX_DXF) {
      throw rechazo(
        "El DXF supera 300 MB. Exporte solo las capas que necesita metrar (o divida el plano) y vuelva a intentarlo.",
      );
    }
    return leerDibujo(ruta, unidad, explotar);
  }
  if (extension === ".ifc") {
    if (size > MAX_IFC) {
      throw rechazo("El IFC supera 2 GB. Exporte solo las categorías que necesita metrar.");
    }
    return leerModelo(ruta);
  }
  throw rechazo(
    OTROS[extension] ?? "Elija un plano DXF (AutoCAD) o un modelo IFC (Revit u otro programa BIM).",
  );
}

const conAvisos = (plano: PlanoLeido, primeros: readonly (string | false)[]): PlanoLeido => ({
  ...plano,
  avisos: [...primeros.filter(aviso => aviso !== false), ...plano.avisos],
});

async function leerDibujo(ruta: string, pedida: number | null, explotar: boolean): Promise<LecturaPlano> {
  const { r, huella } = await leerArchivoDxf(ruta, { explotarBloques: explotar });
  const detectada = metrosPorUnidadDxf(r.insunits);
  const unidad = pedida ?? detectada ?? 1;
  const leido = await enTramos(planoDesdeDxf(basename(ruta), r, unidad, huella));
  const plano = conAvisos(leido, [
    await avisoCortado(ruta, /\bEOF\b/),
    r.entidades.length === 0 && "No se encontraron entidades medibles en el espacio modelo.",
    detectada === null &&
      "El DXF no indica sus unidades: elija en qué unidades está dibujado (metros, centímetros o milímetros) antes de asignar.",
  ]);
  return { ruta, plano, dxf: { r, huella, detectada }, unidad, explotar };
}

async function leerModelo(ruta: string): Promise<LecturaPlano> {
  const lectura = await leerIfc(trozosArchivo(ruta));
  const leido = await enTramos(planoDesdeIfc(basename(ruta), lectura, await idProyectoIfc(ruta)));
  const plano = conAvisos(leido, [
    await avisoCortado(ruta, /END-ISO-10303-21/i),
    lectura.elementos.length === 0 && "El IFC no tiene elementos de construcción para metrar.",
  ]);
  return { ruta, plano, unidad: 1, explotar: false };
}

/** Un archivo a medio copiar se lee hasta donde llega, y lo primero que se dice es que falta el resto. */
async function avisoCortado(ruta: string, fin: RegExp): Promise<string | false> {
  const archivo = await open(ruta);
  try {
    const { size } = await archivo.stat();
    const final = Buffer.alloc(Math.min(size, CON_FIN));
    await archivo.read(final, 0, final.length, size - final.length);
    return (
      !fin.test(final.toString("latin1")) &&
      "El archivo está incompleto: termina antes de tiempo y falta parte del plano. Cópielo o expórtelo de nuevo antes de usar sus cantidades."
    );
  } finally {
    await archivo.close();
  }
}

/** Solo se busca al principio: de ello dependen las huellas ya guardadas. */
async function idProyectoIfc(ruta: string): Promise<string | null> {
  const archivo = await open(ruta);
  try {
    const { buffer, bytesRead } = await archivo.read(Buffer.alloc(CON_PROYECTO), 0, CON_PROYECTO, 0);
    const inicio = buffer.toString("latin1", 0, bytesRead);
    return /IFCPROJECT\s*\(\s*'([^']{22})'/i.exec(inicio)?.[1] ?? null;
  } finally {
    await archivo.close();
  }
}
