// Lo que el residente escribe en su informe mensual: una fila por período y sección.
import { isIsoDate } from "@marevia/shared/base/dates";
import { juntarFilas, juntarListas } from "@marevia/shared/base/juntar-listas";
import { esRegistro, texto } from "@marevia/shared/base/leer";
import { NP_MAX } from "@marevia/shared/base/periodos";
import type { Fila } from "@marevia/shared/catalogo";
import {
  type ClaveGuardada,
  esClaveSeccion,
  MAX_FILAS_TABLA,
  MAX_TEXTO_SECCION,
  type OpcionesInforme,
  SEC_GENERAL,
  SECCION,
} from "@marevia/shared/programa/informe-residente";
import type { ObraSesion } from "../../db/sesion";
import { ErrorInforme } from "./error";

/**
 * Cells beyond these limits are cut silently, whereas too many rows or too long a table make the
 * save fail.
 */
const MAX_CELDAS = 12;
const MAX_CELDA = 4000;
const MAX_EXCLUIDOS = 2000;

type FilaSeccion = Readonly<Fila<"informe_residente">>;
export type FilasPeriodo = ReadonlyMap<string, FilaSeccion>;
type Opciones = Readonly<Record<string, unknown>>;

/**
 * The state of a section with its gaps filled: a section without a stored row still gets a
 * complete object, so readers need no null checks.
 */
export interface EstadoSeccion {
  incluir: boolean;
  texto: string;
  tabla: string[][];
  opciones: Opciones;
}

// ——— Leer ———

/** Si la nube trajo dos filas de una sección, vale la última que se escribió. */
export const filasPeriodo = ({ db }: ObraSesion, per: number): FilasPeriodo =>
  new Map(
    db
      .listarDonde("informe_residente", "per", per)
      .map(fila => ({ fila, hlc: db.hlcDe("informe_residente", fila.id) ?? "" }))
      .sort((a, b) => (a.hlc < b.hlc ? -1 : 1))
      .map(({ fila }) => [texto(fila.sec), fila]),
  );

/**
 * Unreadable JSON becomes null instead of an error, so one damaged column does not stop the
 * report. Callers must still check the shape of what they get.
 */
function leerJson(guardado: unknown): unknown {
  try {
    return JSON.parse(texto(guardado));
  } catch {
    return null;
  }
}

/**
 * Brings any value to a bounded grid of strings: what is not an array gives an empty table, rows
 * that are not arrays are skipped, and null cells become "". It never throws for a wrong shape, so
 * limits that must be reported have to be checked before calling it.
 */
const limpiarTabla = (tabla: unknown): string[][] =>
  (Array.isArray(tabla) ? tabla : [])
    .filter(fila => Array.isArray(fila))
    .slice(0, MAX_FILAS_TABLA)
    .map(fila => fila.slice(0, MAX_CELDAS).map((celda: unknown) => String(celda ?? "").slice(0, MAX_CELDA)));

export const leerTabla = (guardada: unknown): string[][] => limpiarTabla(leerJson(guardada));

export function estadoSeccion(filas: FilasPeriodo, clave: ClaveGuardada): EstadoSeccion {
  const fila = filas.get(clave);
  const opciones = leerJson(fila?.opciones);
  // The general key is tested first because SECCION is indexed by section keys alone.
  const porDefecto = clave === SEC_GENERAL || SECCION[clave].porDefecto;
  // Just 0 and 1 count as a stored choice. With no row, or with null in the column, the section's
  // own default decides, so saving a text alone does not switch the section on or off.
  return {
    incluir: fila?.incluir === 0 || fila?.incluir === 1 ? fila.incluir === 1 : porDefecto,
    texto: fila?.texto ?? "",
    tabla: leerTabla(fila?.tabla),
    opciones: esRegistro(opciones) ? opciones : {},
  };
}

/**
 * Reads the options again with a fallback for each one that needs it, since stored JSON may lack
 * them or hold null. An empty number or place also falls back: period 7 without a number gives
 * "07".
 */
export function opcionesInforme(
  filas: FilasPeriodo,
  per: number,
  porDefecto: Pick<OpcionesInforme, "fecha" | "lugar">,
): OpcionesInforme {
  const { opciones } = estadoSeccion(filas, SEC_GENERAL);
  const { fecha, fotosPorPagina } = opciones;
  return {
    numero: texto(opciones.numero) || String(per).padStart(2, "0"),
    fecha: isIsoDate(fecha) ? fecha : porDefecto.fecha,
    lugar: texto(opciones.lugar) || porDefecto.lugar,
    fotosPorPagina: fotosPorPagina === 2 || fotosPorPagina === 6 ? fotosPorPagina : 4,
    indice: opciones.indice !== false,
    cipResidente: texto(opciones.cipResidente),
    cipSupervisor: texto(opciones.cipSupervisor),
  };
}

// ——— Guardar ———

const hasta = (largo: number) => (v: unknown) => String(v ?? "").slice(0, largo);

/** Cómo se acepta cada opción de cada sección; las demás se descartan. */
const OPCIONES: { readonly [C in ClaveGuardada]?: Readonly<Record<string, (v: unknown) => unknown>> } = {
  [SEC_GENERAL]: {
    numero: hasta(20),
    lugar: hasta(200),
    cipResidente: hasta(40),
    cipSupervisor: hasta(40),
    // A date that is not ISO is stored as null, which makes opcionesInforme return to the default
    // date.
    fecha: v => (isIsoDate(v) ? v : null),
    fotosPorPagina: v => (v === 2 || v === 6 ? v : 4),
    indice: v => v !== false,
  },
  ocurrencias: {
    // Repeated ids are removed before the limit is applied, so duplicates do not use up places.
    excluir: v => [...new Set(Array.isArray(v) ? v.map(String) : [])].slice(0, MAX_EXCLUIDOS),
  },
};

/**
 * Walks the accepted options, not the given ones, so unknown names never reach storage. An option
 * that was not given is left out instead of being cleaned to a default, which would overwrite the
 * stored value during the merge.
 */
export const limpiarOpciones = (clave: ClaveGuardada, dadas: Opciones): Opciones =>
  Object.fromEntries(
    Object.entries(OPCIONES[clave] ?? {})
      .filter(([opcion]) => Object.hasOwn(dadas, opcion))
      .map(([opcion, limpiar]) => [opcion, limpiar(dadas[opcion])]),
  );

/**
 * Three-way merge for options that are lists: what the writer started from, what they wrote, and
 * what is stored now. Starting from [], writing ["a"] over a stored ["b"] leaves both. Without a
 * starting list, or for a plain value, the written one wins.
 */
const conLasDeOtro = (escritas: Opciones, antes: Opciones, actuales: Opciones): Opciones =>
  Object.fromEntries(
    Object.entries(escritas).map(([opcion, mia]) => {
      // Nothing stored yet counts as an empty list, so a first save can still be merged.
      const [previa, suya = []] = [antes[opcion], actuales[opcion]];
      const listas = Array.isArray(previa) && Array.isArray(mia) && Array.isArray(suya);
      return [opcion, listas ? juntarListas(previa, mia, suya) : mia];
    }),
  );

/**
 * An undefined field means "leave it as it is", which differs from an empty value: texto "" erases
 * the text. The fields are unknown because guardarSeccion checks them at run time.
 */
export interface CambioSeccion {
  incluir?: unknown;
  texto?: unknown;
  tabla?: unknown;
  opciones?: unknown;
  /** Con qué listas se empezó a escribir las que cambian: lo que otra persona hizo en ellas después, queda. */
  antes?: unknown;
}

const miles = new Intl.NumberFormat("en-US");

const conFilas = (tabla: unknown) => limpiarTabla(tabla).filter(fila => fila.length > 0);

function tablaGuardada(tabla: unknown): string | null {
  // The row limit is checked on the raw table, because limpiarTabla would cut the excess without
  // telling the user.
  if (!Array.isArray(tabla) || tabla.length > MAX_FILAS_TABLA)
    throw new ErrorInforme(`La tabla admite hasta ${MAX_FILAS_TABLA} filas.`);
  const limpia = conFilas(tabla);
  // A table left without rows is stored as null, not as "[]".
  const guardada = limpia.length > 0 ? JSON.stringify(limpia) : null;
  // The length measured is that of the JSON, so quotes, commas and brackets count too.
  if (guardada && guardada.length > MAX_TEXTO_SECCION) throw new ErrorInforme("La tabla es demasiado larga.");
  return guardada;
}

function textoGuardado(escrito: unknown): string {
  if (typeof escrito !== "string") throw new ErrorInforme("Texto no válido.");
  if (escrito.length > MAX_TEXTO_SECCION)
    throw new ErrorInforme(`El texto supera ${miles.format(MAX_TEXTO_SECCION)} caracteres.`);
  return escrito;
}

/** Lo que el cambio no nombra queda como estaba. */
export function guardarSeccion(
  sesion: ObraSesion,
  per: unknown,
  clave: unknown,
  cambio: CambioSeccion,
): void {
  if (typeof per !== "number" || !Number.isInteger(per) || per < 1 || per > NP_MAX)
    throw new ErrorInforme("Período no válido.");
  if (clave !== SEC_GENERAL && !esClaveSeccion(clave)) throw new ErrorInforme("Sección desconocida.");
  // The current state is read before anything is built, since both the table merge and the options
  // merge need what is stored now.
  const filas = filasPeriodo(sesion, per);
  const actual = estadoSeccion(filas, clave);
  const { incluir, texto: escrito, tabla, opciones } = cambio;
  const antes = esRegistro(cambio.antes) ? cambio.antes : {};
  if (opciones !== undefined && !esRegistro(opciones)) throw new ErrorInforme("Opciones no válidas.");
  // The id is derived from period and section, such as "ir:7:calidad", so later saves of a section
  // address the same row instead of adding another.
  const id = `ir:${per}:${clave}`;
  // Rows are merged only if the caller says which table it started from; otherwise the new table
  // replaces the stored one. All three sides go without empty or oversized content, so they
  // compare in the same form.
  const juntas =
    Array.isArray(tabla) && antes.tabla
      ? juntarFilas(conFilas(antes.tabla), conFilas(tabla), actual.tabla)
      : null;
  if (juntas && !juntas.reemplazo) sesion.db.sinVer.seConserva("informe_residente", id, "tabla");
  if (antes.excluir) sesion.db.sinVer.seConserva("informe_residente", id, "opciones:excluir");
  // Fields the change does not name are absent from the row, because spreading false or undefined
  // adds nothing. textoGuardado and tablaGuardada throw while the row is being built, before
  // guardarFilas, so a refused change saves no part of it. The limits apply to the merged table:
  // two lists that fit separately can be refused together.
  const fila = {
    id,
    per,
    sec: clave,
    ...(incluir !== undefined && { incluir: incluir ? 1 : 0 }),
    ...(escrito !== undefined && { texto: textoGuardado(escrito) }),
    ...(tabla !== undefined && { tabla: tablaGuardada(juntas?.filas ?? tabla) }),
    ...(opciones && {
      opciones: JSON.stringify({
        ...actual.opciones,
        ...conLasDeOtro(limpiarOpciones(clave, opciones), antes, actual.opciones),
      }),
    }),
  };
  // This label is what undoing the save returns, so a change of wording shows there.
  const que = clave === SEC_GENERAL ? "datos del informe" : SECCION[clave].titulo.toLocaleLowerCase("es");
  sesion.guardarFilas("informe_residente", [fila], `Informe del residente: ${que}`);
}
