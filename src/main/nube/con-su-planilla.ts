// Quien borra un avance, o una modificación, borra también su planilla. Si vuelve, porque otro lo cambiaba sin saberlo,
// vuelve con ella: si no, quedaría una cantidad sin lo que la sustenta.
import { fmtHlc, parseHlc, type SelloHlc } from "@marevia/shared/hlc";
import { autorDe, BORRADA, conoce, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { ObraDb } from "../db/obra-db";
import { tablaSustentoDe } from "../db/vias-edicion";
import type { Memoria } from "./a-medias";
import { editables, esDeAqui, selladaEn } from "./repetidas";

export class ConSuPlanilla {
  /** De qué tabla es cada uno de los que vuelven, y cuándo se borró aquí. */
  readonly #volvieron = new Map<string, readonly [tabla: string, borrado: SelloHlc]>();
  readonly memoria: Memoria = { volvieronSinPlanilla: this.#volvieron };

  constructor(private readonly db: ObraDb) {}

  /** Cada fila que llega, antes de escribirla. */
  mirar(fila: FilaNube): void {
    const { tbl, id, deleted } = fila;
    const aqui = !deleted && tablaSustentoDe(tbl) ? this.db.selladaDe(tbl, id) : null;
    if (!aqui?.deleted) return;
    const borrado = selloDeColumna(aqui, BORRADA);
    if (esDeAqui(this.db, borrado) && !conoce(fila, BORRADA, borrado))
      this.#volvieron.set(id, [tbl, borrado]);
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    return this.db.transaccion(() =>
      [...this.#volvieron].flatMap(([reg, [tabla, borrado]]) => this.#traer(tabla, reg, borrado)),
    );
  }

  /** Lo que se borró con él, si lo contaba quien escribió la cantidad que vuelve. */
  #traer(dueno: string, reg: string, borrado: SelloHlc): string[] {
    const { db } = this;
    const tabla = tablaSustentoDe(dueno)!;
    if (!db.obtener(dueno, reg) || !editables(db)(tabla)) return [];
    const cantidad = selladaEn(db, dueno, reg);
    const contaba = (id: string) => conoce(cantidad, "cant", selloDeColumna(selladaEn(db, tabla, id), "reg"));
    const suyas = db.sql
      .filas<{ id: string; hlc: SelloHlc }>(
        `SELECT id, hlc FROM ${tabla} WHERE reg = ? AND deleted = 1 AND hlc > ?`,
        reg,
        borrado,
      )
      .filter(({ id, hlc }) => esDeAqui(db, hlc) && contaba(id));
    // La trae quien siguió con él: la cantidad es de los dos.
    const autor = autorDe(selloDeColumna(cantidad, "cant"));
    for (const { id, hlc } of suyas)
      db.corregir(tabla, id, {}, true, undefined, fmtHlc(parseHlc(hlc)!.ms + 1, 0, autor));
    return suyas.length > 0 ? [tabla] : [];
  }
}
