// Qué tareas trae un archivo de MS Project y a qué actividad de la obra corresponde cada una.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro } from "@marevia/shared/base/leer";
import { type DocumentoGestion, porId } from "@marevia/shared/gestion/modelo";
import { normalizarCodigo } from "@marevia/shared/gestion/modelo-codigos";
import type { ActividadGestion } from "@marevia/shared/gestion/modelo-tablas";
import { uidsProject } from "./project-xml";
import { MARCA_NEUTRA, MARCA_PROPIA } from "./project-xml-formatos";
import { type Elemento, hijo, hijosDe, marcado, valor } from "./project-xml-leer";

/**
 * Reads the tasks of a Project XML and decides which activity of the current plan each one
 * continues. tareasDe validates UIDs and outline levels in file order and attaches the fields
 * found in the notes. identidadesDe then matches tasks to activities, giving the notes precedence
 * over the UID, and hands out an id and a code to every task left without a match. The matching
 * needs the whole list at once, because a claim made by one task changes what the others may take.
 */
export interface TareaXml {
  readonly e: Elemento;
  readonly uid: string;
  /** Desde 1. */
  readonly nivel: number;
  readonly resumen: boolean;
  readonly inactiva: boolean;
  /** Los campos propios que un archivo exportado lleva en las notas. */
  readonly notas: Readonly<Record<string, unknown>> | null;
  readonly conMarca: boolean;
}

const MAX_NIVEL = 20;

/**
 * conMarca stays true even when the fields after the mark cannot be parsed: the importer still
 * needs to know that the task carries the mark, while notas null keeps broken data out of the
 * matching.
 */
function leerNotas(e: Elemento, uid: string, avisar: (aviso: string) => void) {
  const notas = valor(e, "Notes");
  const marca = [MARCA_PROPIA, MARCA_NEUTRA].find(m => notas.startsWith(m));
  if (!marca) return { notas: null, conMarca: false };
  try {
    const campos: unknown = JSON.parse(notas.slice(marca.length));
    if (esRegistro(campos)) return { notas: campos, conMarca: true };
  } catch {
    // Se avisa igual que si no fueran campos.
  }
  avisar(`Metadatos propios no legibles en UID ${uid}`);
  return { notas: null, conMarca: true };
}

/** Con las inactivas, que Project no programa y aquí tampoco entran. */
export function tareasDe(proyecto: Elemento, avisar: (aviso: string) => void): TareaXml[] {
  const lista = hijo(proyecto, "Tasks");
  if (!lista) throw new ErrorUsuario("El XML no contiene tareas.");
  const vistos = new Set<string>();
  // Level of the previous task in file order. Starting at 0 forces the first task to level 1, and
  // a task may go down only one level at a time: 1, 2, 3, 1 is accepted, while 1, 3 throws because
  // 3 > 1 + 1.
  let anterior = 0;
  return hijosDe(lista, "Task")
    .filter(e => valor(e, "UID") !== "0" && !marcado(e, "IsNull"))
    .map(e => {
      const uid = valor(e, "UID");
      if (!/^\d+$/.test(uid) || vistos.has(uid))
        throw new ErrorUsuario("UID duplicado o inválido en el XML.");
      vistos.add(uid);
      const nivel = Number(valor(e, "OutlineLevel", "1"));
      if (!(Number.isInteger(nivel) && nivel >= 1 && nivel <= MAX_NIVEL && nivel <= anterior + 1)) {
        throw new ErrorUsuario("Jerarquía EDT inconsistente o mayor de 20 niveles.");
      }
      anterior = nivel;
      const inactiva = valor(e, "Active") === "0" || valor(e, "Active") === "false";
      return { e, uid, nivel, inactiva, resumen: marcado(e, "Summary"), ...leerNotas(e, uid, avisar) };
    });
}

export interface Identidad {
  readonly id: string;
  readonly codigo: string;
  /** La actividad de la obra que sigue en esta tarea. */
  readonly previa?: ActividadGestion;
  readonly porNotas: boolean;
}

/** La original de una tarea copiada en Project conserva la actividad; las copias llevan sus mismas notas. */
function titularesDe(
  g: DocumentoGestion,
  tareas: readonly TareaXml[],
): { titulares: Map<string, string>; copias: Set<string> } {
  const previas = porId(g.actividades);
  const exportados = uidsProject(g.actividades);
  const idDe = ({ notas }: TareaXml) => String(notas?.id ?? "");
  const titulares = new Map<string, string>();
  const copias = new Set<string>();
  const conNotas = tareas.filter(tarea => previas.has(idDe(tarea)));
  for (const [id, grupo] of agruparPor(conNotas, idDe)) {
    // Among tasks sharing the same id in their notes, the titular is the one that still has the
    // UID assigned on export. If none has it, the first in the file takes the activity, so a group
    // always has exactly one titular.
    const titular = grupo.find(({ uid }) => uid === String(exportados.get(id))) ?? grupo[0]!;
    titulares.set(titular.uid, id);
    for (const { uid } of grupo) if (uid !== titular.uid) copias.add(uid);
  }
  return { titulares, copias };
}

/** Por el UID de cada tarea. */
export function identidadesDe(
  g: DocumentoGestion,
  tareas: readonly TareaXml[],
): ReadonlyMap<string, Identidad> {
  const previas = porId(g.actividades);
  const porUid = new Map(g.actividades.map(a => [String(a.projectUID), a.id]));
  const { titulares, copias } = titularesDe(g, tareas);
  // Activities already claimed through notes. They are collected before any UID is looked at, so a
  // task without usable notes cannot take one of them by a mere UID match.
  const tomadas = new Set(titulares.values());

  // Candidates come from the stored projectUID, from an id of the form project-UID and from the
  // notes. They sit in a set, so several routes to the same activity count once. If projectUID 7
  // leads to one activity and the id project-7 is another, two remain and the import stops rather
  // than choosing.
  const previaDe = (uid: string): ActividadGestion | undefined => {
    if (copias.has(uid)) return undefined;
    const porNotas = titulares.get(uid);
    const ids = new Set([porUid.get(uid), `project-${uid}`].filter(id => id && previas.has(id)));
    if (porNotas) ids.add(porNotas);
    else for (const id of ids) if (tomadas.has(id!)) ids.delete(id);
    if (ids.size > 1) {
      throw new ErrorUsuario(
        `La identidad del UID ${uid} es ambigua en esta obra; no se reemplazó la planificación.`,
      );
    }
    return previas.get([...ids][0] ?? "");
  };
  const halladas = tareas.map(tarea => ({ ...tarea, previa: previaDe(tarea.uid) }));

  // Every code kept by a matched activity is reserved before any new code is given out; otherwise
  // an early new task could take the code of a later matched one.
  const codigos = new Set(halladas.flatMap(({ previa }) => (previa ? normalizarCodigo(previa.codigo) : [])));
  const libre = (propuesto: string, usado: (codigo: string) => boolean): string => {
    let codigo = propuesto;
    for (let n = 2; usado(codigo); n++) codigo = `${propuesto}-${n}`;
    return codigo;
  };
  const codigoNuevo = ({ uid, notas }: TareaXml): string => {
    const suyo = String(notas?.codigo ?? "");
    const sirve = !copias.has(uid) && /^[\w.-]+$/.test(suyo) && !codigos.has(normalizarCodigo(suyo));
    // If MP12 is taken, the next attempts are MP12-2 and MP12-3. Comparison uses the normalised
    // code, but the code is stored as written.
    const codigo = sirve ? suyo : libre(`MP${uid}`, c => codigos.has(normalizarCodigo(c)));
    codigos.add(normalizarCodigo(codigo));
    return codigo;
  };
  return new Map(
    halladas.map(tarea => {
      const { uid, previa } = tarea;
      const identidad: Identidad = previa
        ? { id: previa.id, codigo: previa.codigo, previa, porNotas: titulares.has(uid) }
        : { id: libre(`project-${uid}`, id => previas.has(id)), codigo: codigoNuevo(tarea), porNotas: false };
      return [uid, identidad];
    }),
  );
}
