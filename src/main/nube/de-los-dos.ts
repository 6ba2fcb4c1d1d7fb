// Dos personas midieron a la vez la misma partida, o registraron el mismo pago o adicional: quedan las filas de ambas, y
// alguien tiene que revisarlas.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { texto } from "@marevia/shared/leer";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { TABLES } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import type { Memoria } from "./a-medias";
import { nombreCon } from "./repetidas";

/** Con qué se reconoce que dos filas son de lo mismo. La primera las nombra. */
const DE_LO_MISMO = {
  metrados: [["par"]],
  apu: [["par"]],
  avances: [["par", "cant"]],
  contrato: [["item", "doc"]],
  gg_desagregado: [["desc"]],
  cuenta_mancomunada: [
    ["doc", "ingreso"],
    ["doc", "egreso"],
  ],
  adelantos: [["tipo", "numero"]],
  penalidades: [["supuesto", "doc"]],
  mgg_comprobantes: [["numero", "emisor"]],
  mcd_comprobantes: [["doc", "mcd"]],
  costos: [["ref"], ["doc", "importe"]],
  cobros: [["ref"], ["doc", "importe"], ["per", "concepto", "importe"]],
} as const;
const TABLAS = Object.keys(DE_LO_MISMO) as (keyof typeof DE_LO_MISMO)[];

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
      const nuevas = (this.db.listado(tabla) as readonly FilaObra[]).filter(
        ({ id }) => this.#deAqui.has(id) || this.#llegaron.has(id),
      );
      const modos: readonly (readonly string[])[] = DE_LO_MISMO[tabla];
      const nombreDe = (fila: FilaObra) =>
        modos
          .flat()
          .map(campo => texto(fila[campo]))
          .find(Boolean);
      const iguales = modos.flatMap(campos => [...agruparPor(nuevas, fila => nombreCon(campos, fila))]);
      const comunes = iguales.flatMap(([nombre, filas]) => {
        const deAmbos = [this.#deAqui, this.#llegaron].every(suyas => filas.some(({ id }) => suyas.has(id)));
        return nombre && deAmbos ? filas.map(nombreDe) : [];
      });
      if (comunes.length > 0) this.avisos.push(`${TABLES[tabla].label}: ${[...new Set(comunes)].join(", ")}`);
    }
    return [];
  }
}
