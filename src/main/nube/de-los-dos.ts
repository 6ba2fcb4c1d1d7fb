// Dos personas midieron o analizaron a la vez la misma partida: quedan las filas de ambas, y alguien tiene que revisarlas.
import { texto } from "@marevia/shared/leer";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { TABLES } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import type { Memoria } from "./a-medias";

const TABLAS = ["metrados", "apu"] as const;

export class DeLosDos {
  readonly #deAqui = new Set<string>();
  readonly #llegaron = new Set<string>();
  readonly memoria: Memoria = { medidasDeAqui: this.#deAqui, medidasDeAlla: this.#llegaron };

  constructor(private readonly db: ObraDb) {}

  antes(): void {
    for (const id of TABLAS.flatMap(tabla => this.db.creadasSinSubir(tabla))) this.#deAqui.add(id);
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, deleted }: FilaNube): void {
    if (!deleted && TABLAS.some(tabla => tabla === tbl) && !this.db.obtener(tbl, id)) this.#llegaron.add(id);
  }

  /** «Metrados: 01.01, 01.02». */
  readonly avisos: string[] = [];

  /** No cambia nada: solo lo dice. */
  arreglar(): string[] {
    for (const tabla of this.#deAqui.size > 0 && this.#llegaron.size > 0 ? TABLAS : []) {
      const filas = this.db.listado(tabla) as readonly FilaObra[];
      const partidasDe = (ids: ReadonlySet<string>) =>
        new Set(filas.flatMap(({ id, par }) => (ids.has(id) && texto(par)) || []));
      const alla = partidasDe(this.#llegaron);
      const comunes = [...partidasDe(this.#deAqui)].filter(par => alla.has(par));
      if (comunes.length > 0) this.avisos.push(`${TABLES[tabla].label}: ${comunes.join(", ")}`);
    }
    return [];
  }
}
