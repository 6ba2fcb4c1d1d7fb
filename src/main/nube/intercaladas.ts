// Dos personas agregan partidas a la vez: sin esto, los capítulos de una quedarían entre los de la otra.
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { ObraDb } from "../db/obra-db";
import { ordenesDeLosDos } from "../servicios/presupuesto/orden-partidas";
import type { Memoria } from "./a-medias";
import { editables } from "./repetidas";

const TABLAS = ["partidas", "contrato"] as const;

export class Intercaladas {
  readonly #deAqui = new Set<string>();
  readonly #llegaron = new Set<string>();
  readonly memoria: Memoria = { partidasDeAqui: this.#deAqui, partidasDeAlla: this.#llegaron };

  constructor(private readonly db: ObraDb) {}

  /** Antes de subir: las que la nube todavía no tiene. */
  antes(): void {
    for (const id of TABLAS.flatMap(tabla => this.db.creadasSinSubir(tabla))) this.#deAqui.add(id);
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, deleted }: FilaNube): void {
    if (this.#deAqui.size === 0 || deleted || !TABLAS.some(tabla => tabla === tbl)) return;
    if (this.db.hlcDe(tbl, id) === null) this.#llegaron.add(id);
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    if (this.#llegaron.size === 0) return [];
    const puede = editables(this.db);
    return TABLAS.filter(tabla => puede(tabla) && this.#separarEn(tabla));
  }

  #separarEn(tabla: (typeof TABLAS)[number]): boolean {
    const filas = this.db.listado(tabla);
    const ocupados = new Set(filas.flatMap(({ id, ord }) => (this.#llegaron.has(id) ? ord : [])));
    if (!filas.some(({ id, ord }) => this.#deAqui.has(id) && ocupados.has(ord))) return false;
    const ordenes = ordenesDeLosDos(filas, ({ id }) => this.#deAqui.has(id) || this.#llegaron.has(id));
    this.db.transaccion(() => {
      for (const [{ id }, ord] of ordenes) this.db.escribir(tabla, { id, ord });
    });
    return true;
  }
}
