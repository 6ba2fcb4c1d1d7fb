// Corre en su propio hilo: lee un plano entero y lo entrega de a pocos.
import { once } from "node:events";
import { open } from "node:fs/promises";
import { basename } from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import { leerArchivoDxf } from "./dxf-archivo";
import { metrosPorUnidadDxf } from "./dxf-texto";
import { ErrorPlano } from "./error-plano";
import type { ElementoPlano } from "./grupos";
import { leerIfc } from "./ifc";
import { type PlanoLeido, planoDesdeDxf, planoDesdeIfc } from "./plano-leido";
import { trozosArchivo } from "./step";

const MB = 1024 * 1024;
const CON_PROYECTO = 4 * MB;
const CON_FIN = 4096;
/** Recibir más de una vez detendría las ventanas. */
const ELEMENTOS = 5000;

export interface PedidoPlano {
  readonly ruta: string;
  readonly formato: PlanoLeido["formato"];
  readonly explotar: boolean;
}
export interface PlanoDibujado {
  /** En las unidades del dibujo. */
  readonly plano: PlanoLeido;
  /** Metros por unidad que declara el dibujo. */
  readonly detectada: number | null;
}
/** Primero el plano con sus grupos vacíos; después, cada vez que se piden, los elementos que siguen. */
export type EntregaPlano = PlanoDibujado | { readonly fallo: string } | readonly ElementoPlano[];

const conAvisos = (plano: PlanoLeido, primeros: readonly (string | false)[]): PlanoLeido => ({
  ...plano,
  avisos: [...primeros.filter(aviso => aviso !== false), ...plano.avisos],
});

async function leerDibujo({ ruta, explotar }: PedidoPlano): Promise<PlanoDibujado> {
  const { r, huella } = await leerArchivoDxf(ruta, { explotarBloques: explotar });
  const detectada = metrosPorUnidadDxf(r.insunits);
  const leido = planoDesdeDxf(basename(ruta), r, huella);
  const plano = conAvisos(leido, [
    await avisoCortado(ruta, /\bEOF\b/),
    r.entidades.length === 0 && "No se encontraron entidades medibles en el espacio modelo.",
    detectada === null &&
      "El DXF no indica sus unidades: elija en qué unidades está dibujado (metros, centímetros o milímetros) antes de asignar.",
  ]);
  return { plano, detectada };
}

async function leerModelo({ ruta }: PedidoPlano): Promise<PlanoDibujado> {
  const lectura = await leerIfc(trozosArchivo(ruta));
  const leido = planoDesdeIfc(basename(ruta), lectura, await idProyectoIfc(ruta));
  const plano = conAvisos(leido, [
    await avisoCortado(ruta, /END-ISO-10303-21/i),
    lectura.elementos.length === 0 && "El IFC no tiene elementos de construcción para metrar.",
  ]);
  return { plano, detectada: 1 };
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

function* entregas({ plano, detectada }: PlanoDibujado): Generator<EntregaPlano, void> {
  yield { plano: { ...plano, grupos: plano.grupos.map(grupo => ({ ...grupo, elementos: [] })) }, detectada };
  for (const { elementos } of plano.grupos) {
    for (let i = 0; i < elementos.length; i += ELEMENTOS) yield elementos.slice(i, i + ELEMENTOS);
  }
}

const puerto = parentPort!;
const entregar = (entrega: EntregaPlano): void => puerto.postMessage(entrega);
const pedido: PedidoPlano = workerData;
try {
  const leido = await (pedido.formato === "dxf" ? leerDibujo(pedido) : leerModelo(pedido));
  for (const entrega of entregas(leido)) {
    entregar(entrega);
    await once(puerto, "message");
  }
} catch (error) {
  if (!(error instanceof ErrorPlano)) throw error;
  entregar({ fallo: error.message });
}
