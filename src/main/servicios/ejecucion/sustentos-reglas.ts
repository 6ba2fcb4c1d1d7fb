// La cantidad de un avance o de una modificación con planilla es siempre el total de su planilla.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { texto } from "@marevia/shared/base/leer";
import type { CambioFila, FilaObra } from "@marevia/shared/base/tipos";
import { cifra } from "@marevia/shared/texto/formato-num";
import type { ObraDb } from "../../db/filas/obra-db";
import { type AmbitoSustento, ambitoDe, refDe, TABLA_SUSTENTO, valeComoCantidad } from "./sustentos-ambito";
import { calcularSustento, mismaCantidad, partidaDe } from "./sustentos-calculo";

class ErrorSustento extends ErrorUsuario {
  override name = "ErrorSustento";
  constructor(mensaje: string) {
    super(mensaje, "sustento");
  }
}

const planillaDe = (db: ObraDb, ambito: AmbitoSustento, id: string) =>
  db.listarDonde(TABLA_SUSTENTO[ambito], "reg", id);

/**
 * Sums the sheet against the item and project as stored now. Without a total, filas also counts
 * the rows in error, so the caller can tell a sheet that needs correcting (above 0) from one where
 * nothing counts, such as a single Nota (0).
 */
function totalSustento(
  db: ObraDb,
  ambito: AmbitoSustento,
  dueno: FilaObra,
): { filas: number; total: number | null } {
  const filas = planillaDe(db, ambito, dueno.id);
  if (filas.length === 0) return { filas: 0, total: null };
  const calculo = calcularSustento(filas, partidaDe(db, dueno.par), db.obtener("proyecto", "proyecto"));
  const { total, calculan, errores } = calculo;
  return { filas: total === null ? errores + calculan : calculan, total };
}

const NOMBRES = {
  avance: { sujeto: "El avance", de: "del avance", elegido: "elegido" },
  modif: { sujeto: "La modificación", de: "de la modificación", elegido: "elegida" },
} as const;

/**
 * Stops at the first change that breaks the rule, by throwing; it writes nothing itself.
 */
export function verificarSustentos(
  db: ObraDb,
  tabla: string,
  cambios: readonly CambioFila[],
  deshacer: boolean,
): void {
  const ambito = ambitoDe(tabla);
  if (!ambito) return;
  const { sujeto, de, elegido } = NOMBRES[ambito];
  for (const { antes, despues } of cambios) {
    // A creation or a deletion lacks one of the two images, so there is no edit to compare.
    if (!antes || !despues) continue;
    const ref = texto(refDe(ambito, despues));
    // A missing par and an empty one compare as equal. This test comes before the exit for
    // undoing, so a row with a sheet keeps its item in that direction too.
    if (
      String(antes.par ?? "") !== String(despues.par ?? "") &&
      planillaDe(db, ambito, despues.id).length > 0
    )
      throw new ErrorSustento(
        `${`${sujeto} ${ref}`.trim()} tiene planilla de sustento de la partida ${texto(antes.par)}: no se cambia su partida. Registre otro con la partida correcta, o borre antes su planilla.`,
      );
    // Deshacer repone la planilla después que la cantidad.
    if (deshacer || antes.cant === despues.cant || mismaCantidad(antes.cant, despues.cant)) continue;
    // The total comes from the sheet as the database holds it at this moment: with 5 there, an
    // edit from 5 to 6 throws and quotes 5.00.
    const { filas, total } = totalSustento(db, ambito, despues);
    if (filas === 0 || mismaCantidad(total, despues.cant)) continue;
    const cantidad = `La cantidad ${de} ${ref || elegido} sale de su planilla`;
    throw new ErrorSustento(
      total === null
        ? `${cantidad}, que tiene filas por revisar. Corrija la planilla: su total pasa solo a la cantidad.`
        : `${cantidad} (${cifra(total)}). Para cambiarla, edite la planilla o bórrela.`,
    );
  }
}

/** Cuánto suma la planilla de un registro; nulo, si no tiene o no vale como cantidad. */
export function sumaSustento(db: ObraDb, tabla: string, dueno: FilaObra): number | null {
  // A table that owns no sheets has no ambito and gives null, as does a total that
  // valeComoCantidad refuses.
  const ambito = ambitoDe(tabla);
  const total = ambito ? totalSustento(db, ambito, dueno).total : null;
  return ambito && valeComoCantidad(total, ambito) ? total : null;
}
