// Las filas que llegan de la página o de un servicio, revisadas campo por campo.
import { type DefTabla, fieldOf, type NombreTabla, TABLES } from "@marevia/shared/catalogo";
import { validarValorTipado } from "@marevia/shared/texto/valores";
import { type ErrorCampo, ErrorValidacion } from "../filas/errores";
import type { FilaParcial } from "../filas/filas-db";
import { codigosDeFuente } from "../filas/fuentes";
import type { ObraDb } from "../filas/obra-db";

/** Algo que el usuario debe saber, sin impedir la edición. */
export interface AvisoCampo {
  id: string;
  campo: string;
  mensaje: string;
}
export type FilaLimpia = { id?: string; ord?: number } & Record<string, unknown>;

interface Revision {
  errores: ErrorCampo[];
  avisos: AvisoCampo[];
}

/** Deja solo campos de la tabla con su valor guardable; reúne los fallos de todas las filas. */
export function revisarFilas(
  db: ObraDb,
  tabla: NombreTabla,
  filas: readonly FilaParcial[],
): { limpias: FilaLimpia[]; avisos: AvisoCampo[] } {
  if (!Array.isArray(filas)) throw new Error("Se esperaba una lista de filas.");
  const revision: Revision = { errores: [], avisos: [] };
  // Failures pile up in revision while the rows are mapped, and the throw waits for the last one,
  // so one error reports them all. A single failure means no row is returned.
  const limpias = filas.map(fila => revisarFila(db, tabla, fila, revision));
  if (revision.errores.length > 0) throw new ErrorValidacion(revision.errores);
  return { limpias, avisos: revision.avisos };
}

function revisarFila(
  db: ObraDb,
  tabla: NombreTabla,
  dada: unknown,
  { errores, avisos }: Revision,
): FilaLimpia {
  const fila: FilaLimpia = {};
  // Returns the row so that the early checks can reject and leave in one statement. An error noted
  // before fila.id is set carries an undefined id.
  const rechazar = (campo: string, mensaje: string, detalle?: string) => {
    errores.push({ id: fila.id, campo, mensaje, detalle });
    return fila;
  };
  if (typeof dada !== "object" || dada === null || Array.isArray(dada))
    return rechazar("?", "Fila inválida.");

  const { id, ord, ...campos } = dada as Record<string, unknown>;
  if (id != null && (typeof id !== "string" || id === "")) return rechazar("id", "Id inválido.");
  const { singleton }: DefTabla = TABLES[tabla];
  // A singleton table imposes its own id over the one given; elsewhere a row without id stays
  // without it.
  if (singleton ?? id) fila.id = singleton ?? id!;
  if (ord != null) {
    fila.ord = ordenDe(ord);
    if (!Number.isFinite(fila.ord)) return rechazar("Orden", "El orden de la fila debe ser un número.");
  }

  for (const [clave, valor] of Object.entries(campos)) {
    const campo = fieldOf(tabla, clave);
    // Unknown fields are dropped without an error. Undefined counts as not sent, while null goes
    // on to be checked as a value.
    if (!campo || valor === undefined) continue;
    if (campo.kind === "blob") {
      // Anything other than null or bytes is left out of the row, also without an error.
      if (valor === null || valor instanceof Uint8Array) fila[clave] = valor;
      continue;
    }
    const codigos = campo.fuente ? codigosDeFuente(db, campo.fuente) : undefined;
    const revisado = validarValorTipado(campo, valor, codigos);
    if (!revisado.ok) {
      rechazar(campo.label, revisado.mensaje, revisado.detalle);
      // Goes on with the next field, so one row can report several failures.
      continue;
    }
    fila[clave] = revisado.valor;
    if (revisado.aviso) avisos.push({ id: fila.id ?? "", campo: campo.label, mensaje: revisado.aviso });
  }
  return fila;
}

/**
 * Number("") would be 0 and Number(true) 1, so blank text and other types give NaN instead, which
 * the caller rejects; "3" gives 3.
 */
const ordenDe = (valor: unknown): number =>
  typeof valor === "number" || (typeof valor === "string" && valor.trim() !== "")
    ? Number(valor)
    : Number.NaN;
