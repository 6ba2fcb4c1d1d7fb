// Los cambios que propone el asistente: se guardan aquí con el valor que había, y se aplican si sigue igual.
import { randomUUID } from "node:crypto";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { esRegistro, soloTexto, texto } from "@marevia/shared/base/leer";
import { type DefTabla, fieldOf, isTableName, TABLES } from "@marevia/shared/catalogo";
import { claveUnicaFila } from "@marevia/shared/catalogo/claves-unicas";
import type { PropuestaIa, RenglonPropuesto } from "@marevia/shared/programa/ia";
import { validarValorTipado } from "@marevia/shared/texto/valores";
import { porClaveUnica } from "../db/edicion/claves-unicas";
import { sinContenidoCongelado, sinViaGeneral } from "../db/edicion/vias-edicion";
import { codigosDeFuente } from "../db/filas/fuentes";
import type { ObraDb } from "../db/filas/obra-db";
import type { ObraSesion } from "../db/sesion";

type Fila = Readonly<Record<string, unknown>>;

/**
 * One row of the project with the fields that would change in it.
 */
interface Renglon {
  tabla: string;
  /** Nulo en una fila nueva. */
  id: string | null;
  /**
   * Just the fields in `despues`, with null for an empty one; `aceptar` compares them later. It is
   * an empty object for a new row.
   */
  antes: Fila;
  despues: Record<string, unknown>;
  motivo: string;
}

/**
 * The session is kept so that a proposal can be accepted only in the one where it was made.
 */
interface Propuesta {
  sesion: ObraSesion;
  renglones: readonly Renglon[];
}

export const MAX_CAMBIOS = 500;
/** Las últimas que el usuario puede aplicar todavía. */
const MAX_PROPUESTAS = 20;
/** Tienen sus propias pantallas, que hacen más que escribir la fila. */
const VEDADAS = ["adjuntos", "galeria_foto", "galeria_uso", "informe_foto", "informe_ia"];

const rechazar = (mensaje: string): never => {
  throw new ErrorUsuario(mensaje);
};

// ——— Lo que pide el modelo ———

function revisarCambio(sesion: ObraSesion, cambio: unknown) {
  if (!esRegistro(cambio)) return rechazar("Cada cambio lleva tbl, campo, valor y motivo.");
  const [tabla, clave, motivo] = [cambio.tbl, cambio.campo, cambio.motivo].map(soloTexto) as [
    string,
    string,
    string,
  ];
  if (!isTableName(tabla) || VEDADAS.includes(tabla)) rechazar(`La tabla «${tabla}» no admite propuestas.`);
  sesion.verificarEditable(tabla);
  sinViaGeneral(tabla);
  const campo = fieldOf(tabla, clave);
  // Binary fields cannot be proposed, and neither can the switch that turns the assistant on or
  // off for the project.
  if (!campo || campo.kind === "blob" || (tabla === "proyecto" && clave === "ia_activa")) {
    return rechazar(`El campo «${clave}» de «${tabla}» no admite propuestas.`);
  }
  if (!motivo) rechazar("Falta el motivo del cambio.");
  const { db } = sesion;
  // A field with a source is also checked against the codes that source has now, so a proposal
  // cannot introduce an unknown one.
  const revisado = validarValorTipado(
    campo,
    cambio.valor,
    campo.fuente ? codigosDeFuente(db, campo.fuente) : undefined,
  );
  if (!revisado.ok) return rechazar(`${campo.label}: ${revisado.mensaje}`);
  const { singleton }: DefTabla = TABLES[tabla as keyof typeof TABLES];
  // A table with a single row uses that row's id whatever the model sent. In the others, no id
  // means a new row.
  const id = singleton ?? (soloTexto(cambio.id) || null);
  if (id && !db.obtener(tabla, id)) rechazar(`La fila «${id}» de «${tabla}» no existe.`);
  return { tabla, id, clave, motivo, valor: revisado.valor ?? null };
}

/** La fila que hoy tiene la clave de una nueva: al escribirla, se unirían. */
function conSuClave(db: ObraDb, { tabla, despues }: Renglon) {
  // Undefined when the row has no unique key or nobody holds it yet.
  const clave = claveUnicaFila(tabla, despues);
  return clave === null ? undefined : porClaveUnica(db, tabla).get(clave)?.[0];
}

/** Lo pedido como fila nueva, si ya existe, se muestra como el cambio que es. */
function unirConSuClave(db: ObraDb, renglon: Renglon): Renglon[] {
  const existente = renglon.id ? undefined : conSuClave(db, renglon);
  if (!existente) return [renglon];
  // Keeps just the fields that differ. If the existing row already has the same `desc` but another
  // `und`, the line becomes a change of `und` alone.
  const cambian = Object.entries(renglon.despues).filter(
    ([campo, valor]) => (existente[campo] ?? null) !== valor,
  );
  // Everything asked for is already there, so there is nothing to show.
  if (cambian.length === 0) return [];
  const antes = Object.fromEntries(cambian.map(([campo]) => [campo, existente[campo] ?? null]));
  return [{ ...renglon, id: existente.id, antes, despues: Object.fromEntries(cambian) }];
}

/** Los renglones que el usuario verá. Falla con la primera cosa mal pedida, para que el modelo la corrija. */
export function revisarCambios(sesion: ObraSesion, cambios: unknown): Renglon[] {
  if (!Array.isArray(cambios) || cambios.length === 0) return rechazar("Dé al menos un cambio.");
  if (cambios.length > MAX_CAMBIOS) rechazar(`Como máximo ${MAX_CAMBIOS} cambios por propuesta.`);
  const renglones: Renglon[] = [];
  for (const cambio of cambios) {
    const { tabla, id, clave, motivo, valor } = revisarCambio(sesion, cambio);
    const ultimo = renglones.at(-1);
    // Changes arrive one field at a time, and new rows have no id to group them by. Consecutive
    // ones for the same table go into one row until a field repeats: `cod`, `desc`, `cod` makes
    // two rows. The first motive stands for the whole row.
    const sigue = !id && ultimo && !ultimo.id && ultimo.tabla === tabla && !(clave in ultimo.despues);
    if (sigue) {
      ultimo.despues[clave] = valor;
      continue;
    }
    const antes = id ? { [clave]: sesion.db.obtener(tabla, id)![clave] ?? null } : {};
    // A change to the value the row already has is dropped without an error. A new row has no
    // previous value, so it is kept.
    if (!id || antes[clave] !== valor)
      renglones.push({ tabla, id, antes, despues: { [clave]: valor }, motivo });
  }
  // Done at the end, because the unique key of a new row may need several fields and these are
  // complete only once the loop is over.
  return renglones.flatMap(renglon => unirConSuClave(sesion.db, renglon));
}

// ——— Lo que ve el usuario ———

const nombreFila = (fila: Fila | null): string =>
  [fila?.cod ?? fila?.num ?? fila?.per, fila?.desc ?? fila?.titulo].map(texto).filter(Boolean).join(" ");

/**
 * Swaps internal names for labels. An existing row is named from the database, a new one from its
 * proposed values.
 */
function visible(db: ObraDb, { tabla, id, antes, despues, motivo }: Renglon): RenglonPropuesto {
  return {
    tabla: TABLES[tabla as keyof typeof TABLES].label,
    fila: nombreFila(id ? db.obtener(tabla, id) : despues),
    nueva: !id,
    campos: Object.entries(despues).map(([clave, valor]) => ({
      campo: fieldOf(tabla, clave)!.label,
      antes: antes[clave] ?? null,
      despues: valor,
    })),
    motivo,
  };
}

// ——— Guardadas hasta que el usuario decida ———

export class Propuestas {
  /**
   * Insertion order matters: `guardar` relies on it to find the oldest proposal.
   */
  readonly #guardadas = new Map<string, Propuesta>();

  /**
   * Null means there is nothing to decide, for instance when each change matched what was already
   * stored.
   */
  guardar(sesion: ObraSesion, renglones: readonly Renglon[]): PropuestaIa | null {
    if (renglones.length === 0) return null;
    const id = randomUUID();
    this.#guardadas.set(id, { sesion, renglones });
    // A Map iterates in insertion order, so saving the twenty-first proposal removes the first of
    // those left.
    if (this.#guardadas.size > MAX_PROPUESTAS) this.descartar(this.#guardadas.keys().next().value);
    return { id, renglones: renglones.map(renglon => visible(sesion.db, renglon)) };
  }

  descartar(id: unknown): void {
    this.#guardadas.delete(id as string);
  }

  /** Los renglones aceptados, si lo que cambian sigue como cuando se propuso. */
  aceptar(sesion: ObraSesion, id: unknown, aceptados: unknown): Renglon[] {
    // Reads without removing: the proposal stays stored until `descartar` is called or newer ones
    // push it out.
    const propuesta = this.#guardadas.get(id as string);
    if (!propuesta || propuesta.sesion !== sesion) {
      return rechazar("Esa propuesta ya no está disponible. Pídala de nuevo.");
    }
    const elegidos = new Set(Array.isArray(aceptados) ? aceptados : []);
    // The user's choice comes as positions in the list that `guardar` returned, so both lists must
    // keep the same order. Anything that is not an array counts as choosing nothing.
    const renglones = propuesta.renglones.filter((_, i) => elegidos.has(i));
    if (renglones.length === 0) rechazar("Elija al menos un cambio.");
    for (const renglon of renglones) {
      const { tabla, id: fila, antes } = renglon;
      const actual = fila ? sesion.db.obtener(tabla, fila) : (conSuClave(sesion.db, renglon) ?? null);
      // An existing row must still hold the earlier value in each field to be changed; edits to
      // its other fields do not matter. A new row must still find its unique key free, or writing
      // it would merge it into someone else's row.
      const igual = fila
        ? actual && Object.entries(antes).every(([clave, valor]) => (actual[clave] ?? null) === valor)
        : !actual;
      if (!igual) rechazar(`${sujeto(tabla, actual)} cambió después de la propuesta. Pídala de nuevo.`);
    }
    return renglones;
  }
}

const sujeto = (tabla: string, fila: Fila | null): string =>
  tabla === "partidas" && fila?.cod
    ? `La partida ${texto(fila.cod)}`
    : `Una fila de ${TABLES[tabla as keyof typeof TABLES].label}`;

/** Una fila por registro: los campos de una misma se escriben juntos. */
export function pasosDe(db: ObraDb, renglones: readonly Renglon[]) {
  const porTabla = new Map<string, Map<unknown, Record<string, unknown>>>();
  for (const renglon of renglones) {
    const { tabla, id, despues } = renglon;
    const filas = porTabla.get(tabla) ?? new Map();
    // Existing rows are grouped by id, so a change of `cod` and another of `desc` end up in one
    // row, the later value winning if a field repeats. A new row uses its own line as key, which
    // keeps two new ones apart, and carries no id.
    filas.set(id ?? renglon, { ...filas.get(id ?? renglon), ...despues, ...(id && { id }) });
    porTabla.set(tabla, filas);
  }
  return [...porTabla].map(([tabla, filas]) => ({
    tabla,
    filas: sinContenidoCongelado(db, tabla, [...filas.values()]),
  }));
}
