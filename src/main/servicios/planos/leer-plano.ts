// Lee el archivo de un plano entero, con la unidad en que está dibujado. Puede estar hecho para no terminar de
// leerse: lo lee otro hilo, con plazo y memoria contados.
import { once } from "node:events";
import { stat } from "node:fs/promises";
import { extname } from "node:path";
import { Worker } from "node:worker_threads";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { codigoDe } from "../../db/archivo/archivos";
import { conHilo } from "../../db/archivo/leer-aparte";
import { enTramos } from "../../db/filas/en-tramos";
import { ErrorPlano } from "./error-plano";
import { type ElementoPlano, type GrupoPlano, gruposEnMetros } from "./grupos";
import type { EntregaPlano, PedidoPlano, PlanoDibujado } from "./hilo-plano";
import type { PlanoLeido } from "./plano-leido";
import { almacenTextos } from "./textos";

/**
 * Picks a reader by file extension, rejects oversized files before any thread starts, and has a
 * worker do the reading under a time and memory limit. The worker first sends the plan with its
 * groups and then their elements in batches, which `recibir` puts back together. A DXF also keeps
 * its groups in drawing units, and `enUnidad` derives the metre version from those whenever the
 * unit changes. An IFC is taken as it comes, in metres.
 */
const MB = 1024 * 1024;
const MAX_DXF = 300 * MB;
const MAX_IFC = 2048 * MB;
const MEMORIA_MB = 3072;
/** Al más lento de los equipos le sobra. */
const plazoDe = (bytes: number): number => 60_000 + (bytes / MB) * 500;

export interface LecturaPlano {
  readonly ruta: string;
  readonly plano: PlanoLeido;
  /** Lo que permite cambiar de unidad sin leer otra vez el dibujo. */
  readonly dxf?: {
    /** En las unidades del dibujo. */
    readonly grupos: readonly GrupoPlano[];
    /** Metros por unidad que declara el dibujo. */
    readonly detectada: number | null;
  };
  readonly unidad: number;
  readonly explotar: boolean;
}

const rechazo = (mensaje: string): ErrorUsuario => new ErrorUsuario(mensaje, "plano");

/**
 * Keys are lower case and include the dot, matching how `leerArchivo` normalises the extension.
 */
const OTROS: Readonly<Record<string, string>> = {
  ".dwg": "Marevia lee planos DXF, no DWG. En AutoCAD: Guardar como → DXF, y cargue ese archivo.",
  ".rvt":
    "Marevia lee modelos IFC. En Revit: Archivo → Exportar → IFC (con «Exportar cantidades base»), y cargue ese archivo.",
};

export async function leerArchivo(
  ruta: string,
  pedida: number | null,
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
    const { plano, detectada } = await leerEnHilo({ ruta, formato: "dxf", explotar }, size);
    // The user's choice wins over the declared unit, and 1 is the last resort. With nothing
    // requested and 0.001 detected, the result is 0.001.
    const unidad = pedida ?? detectada ?? 1;
    return enUnidad({ ruta, plano, dxf: { grupos: plano.grupos, detectada }, unidad, explotar }, unidad);
  }
  if (extension === ".ifc") {
    if (size > MAX_IFC) {
      throw rechazo("El IFC supera 2 GB. Exporte solo las categorías que necesita metrar.");
    }
    const { plano } = await leerEnHilo({ ruta, formato: "ifc", explotar: false }, size);
    // The unit is fixed and `explotar` is false whatever the caller asked. Without `dxf`, a later
    // `enUnidad` returns this reading unchanged.
    return { ruta, plano, unidad: 1, explotar: false };
  }
  throw rechazo(
    OTROS[extension] ?? "Elija un plano DXF (AutoCAD) o un modelo IFC (Revit u otro programa BIM).",
  );
}

/**
 * Always starts from `dxf.grupos`, not from the groups already converted. Otherwise the factors
 * would multiply: going from 0.001 to 0.01 would scale lengths by 0.00001.
 */
export async function enUnidad(l: LecturaPlano, unidad: number): Promise<LecturaPlano> {
  if (!l.dxf) return l;
  const grupos = await enTramos(gruposEnMetros(l.dxf.grupos, unidad));
  return { ...l, plano: { ...l.plano, grupos }, unidad };
}

/** Cómo termina el que pasa su plazo o su memoria. */
const CORTES: readonly string[] = ["ABORT_ERR", "ERR_WORKER_OUT_OF_MEMORY"];

async function leerEnHilo(workerData: PedidoPlano, bytes: number): Promise<PlanoDibujado> {
  const hilo = new Worker(new URL("./hilo-plano.js", import.meta.url), {
    workerData,
    resourceLimits: { maxOldGenerationSizeMb: MEMORIA_MB },
  });
  try {
    // The time limit grows with size: a 100 MB file gets 60,000 + 100 × 500 = 110,000 ms.
    return await conHilo(hilo, plazoDe(bytes), MEMORIA_MB, signal => recibir(hilo, signal));
  } catch (error) {
    // Only running out of time or memory becomes advice to the user. Anything else, such as an
    // `ErrorPlano` from `recibir`, passes through untouched.
    if (!CORTES.includes(codigoDe(error))) throw error;
    throw rechazo(
      "El plano pide demasiado tiempo o memoria para leerse. Exporte solo las capas que necesita metrar (o divida el plano) y vuelva a intentarlo.",
    );
  }
}

async function recibir(hilo: Worker, signal: AbortSignal): Promise<PlanoDibujado> {
  const siguiente = async () => {
    // `once` also rejects if the worker emits an error or the signal aborts, so a dead or cut-off
    // thread cannot leave this waiting forever.
    const [entrega] = await once(hilo, "message", { signal });
    // Prepara la que sigue mientras aquí se guarda esta.
    hilo.postMessage("sigue");
    return entrega as EntregaPlano;
  };
  const leido = await siguiente();
  if ("fallo" in leido) throw new ErrorPlano(leido.fallo);
  const { plano, detectada } = leido as PlanoDibujado;
  const propio = almacenTextos();
  for (const grupo of plano.grupos) {
    const elementos = grupo.elementos as ElementoPlano[];
    // A batch belongs entirely to the current group, and groups arrive in the order of
    // `plano.grupos`. A group with `n` = 2500 sent 1000 at a time takes three messages; one with
    // `n` = 0 takes none, so the worker must send none for it.
    while (elementos.length < grupo.n) {
      for (const elemento of (await siguiente()) as {
        -readonly [C in keyof ElementoPlano]: ElementoPlano[C];
      }[]) {
        elemento.etiqueta = propio(elemento.etiqueta);
        elementos.push(elemento);
      }
    }
  }
  return { plano, detectada };
}
