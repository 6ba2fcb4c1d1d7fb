// Con qué nombre se anotan las filas de un plano, para que la próxima revisión las encuentre.
import type { OpcionesImportarPlano } from "@marevia/shared/metrados/planos";
import type { FilaExistente } from "./comparar";
import type { PlanoLeido } from "./plano-leido";
import { nombreDistinto, nombreId } from "./sustento";

/**
 * Decides under which name the rows of a drawing are stored and whether they revise an earlier
 * import. identidad first gathers the fingerprints already imported under each name, then settles
 * three cases in order: a drawing declared distinct, a plain import, and a revision. A revision is
 * accepted only if the earlier name really holds the chosen fingerprint.
 */
export interface IdentidadPlano {
  readonly archivo: string;
  readonly revisionDe: string | null;
  readonly revisionHuella: string | null;
  /** Las filas que ya tiene este mismo dibujo también cuentan. */
  readonly propias: boolean;
  readonly renombrado: boolean;
}

export function identidad(
  { archivo, huella }: Pick<PlanoLeido, "archivo" | "huella">,
  existentes: readonly FilaExistente[],
  opciones: OpcionesImportarPlano,
): IdentidadPlano {
  const propio = nombreId(archivo);
  /** Las huellas de los dibujos importados con cada nombre. */
  const huellas = new Map<string, Set<string>>();
  for (const { origen } of existentes) {
    if (!origen) continue;
    // One name can gather several fingerprints; rows without origin were skipped.
    const suyas = huellas.get(origen.archivo) ?? new Set();
    huellas.set(origen.archivo, suyas.add(origen.huella));
  }
  const usado = (nombre: string) => huellas.get(nombre)?.has(huella) === true;
  // Names are compared in their nombreId form, but a match with its own name stores the file name
  // as it came.
  const con = (nombre: string, resto: Partial<IdentidadPlano> = {}): IdentidadPlano => ({
    archivo: nombre === propio ? archivo : nombre,
    revisionDe: null,
    revisionHuella: null,
    propias: true,
    renombrado: nombre !== propio,
    ...resto,
  });

  if (opciones.distinto) {
    return con(usado(propio) ? nombreDistinto(archivo, new Set(huellas.keys())) : propio);
  }
  const pedido = opciones.nombre ? nombreId(opciones.nombre) : propio;
  // A requested name is honoured only if this same drawing already has rows under it.
  const nombre = pedido !== propio && usado(pedido) ? pedido : propio;

  const revisionDe = opciones.revisionDe ? nombreId(opciones.revisionDe) : null;
  const anteriores = (revisionDe !== null && huellas.get(revisionDe)) || new Set<string>();
  const unica = anteriores.size === 1 ? [...anteriores][0]! : null;
  // The explicit choice goes first, then this same fingerprint, then the only one there is. With
  // two candidates and no choice it stays null, and nothing is treated as a revision.
  const revisionHuella = opciones.revisionHuella ?? (anteriores.has(huella) ? huella : unica);
  const esRevision =
    revisionDe !== null &&
    revisionHuella !== null &&
    anteriores.has(revisionHuella) &&
    !(revisionDe === nombre && revisionHuella === huella);
  if (!esRevision) return con(nombre);
  const revision = { revisionDe, revisionHuella };
  if (opciones.incluirMismo) return con(nombre, revision);
  return con(usado(propio) ? revisionDe : propio, { ...revision, propias: false });
}
