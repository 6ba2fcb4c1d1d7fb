// Un índice es el de un código IU. El que se agregó aquí mientras otra persona cambiaba el de su monomio, o copiaba otra
// fórmula, no vale para el nuevo.
import { monomioDe } from "@marevia/shared/cierres/formulas";
import { clave } from "@marevia/shared/leer";
import type { FilaObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import { editables } from "../db/permisos";
import { quitarSinVer } from "./repetidas";

const TABLA = "reajuste_indice";
const MOTIVO_OTRO_IU =
  "Otra persona cambió el IU de este monomio: el índice que usted escribió era el del anterior.";

/** Los códigos del monomio de ese índice; vacío si no tiene. */
function codigosDe(db: ObraDb, fila: FilaObra): string {
  const suyo = monomioDe(db.listado("reajuste_monomio"), fila);
  return [suyo?.iu, suyo?.iu2, suyo?.iu3].map(clave).join(" ").trim();
}

export class IndicesDeOtroIu {
  /** Los de cada uno que se agregó aquí y la nube no tenía. */
  readonly #codigos = new Map<string, string>();

  constructor(private readonly db: ObraDb) {}

  /** Con cada respuesta: mientras se sincroniza también se escribe. */
  alContestar(): void {
    const { db } = this;
    for (const id of db.creadasSinSubir(TABLA)) {
      const fila = this.#codigos.has(id) ? null : db.obtener(TABLA, id);
      if (fila) this.#codigos.set(id, codigosDe(db, fila));
    }
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    const sobran = [...this.#codigos].flatMap(([id, codigos]) => {
      const fila = db.obtener(TABLA, id);
      return fila && codigos && codigos !== codigosDe(db, fila) ? fila : [];
    });
    if (sobran.length === 0 || !editables(db)(TABLA)) return [];
    db.transaccion(() => {
      for (const fila of sobran) quitarSinVer(db, TABLA, fila, MOTIVO_OTRO_IU);
    });
    return [TABLA];
  }
}
