// Lo que uno adjunta a una fila que otro borró sin saberlo no lo mostraría ninguna pantalla: lo sabe quien lo adjuntó.
import type { SelloHlc } from "@marevia/shared/hlc";
import { texto } from "@marevia/shared/leer";
import { autorDe, BORRADA, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { TABLAS_OBRA } from "@marevia/shared/sync/tablas";
import type { ObraDb } from "../db/obra-db";
import type { Memoria } from "./a-medias";
import { editables, esDeAqui, quitarSinVer } from "./repetidas";

const TABLA = "adjuntos";
/** Los que este equipo quitó: si su fila vuelve, vuelven con ella. */
const BARRIDOS = "sync_adjuntos_barridos";
/** Mayor que cualquier sello. */
const NUNCA = "~";
const MOTIVO_SIN_FILA = "Otra persona borró la fila a que se adjuntó.";

export class AdjuntosSueltos {
  /** Los que quien borró su fila quizá no conocía. */
  readonly #nuevos = new Set<string>();
  /** Los de aquí que otro quitó. */
  readonly #quitados = new Set<string>();
  readonly memoria: Memoria = { adjuntosNuevos: this.#nuevos, adjuntosQuitados: this.#quitados };

  constructor(private readonly db: ObraDb) {}

  antes(): void {
    for (const id of this.db.creadasSinSubir(TABLA)) this.#nuevos.add(id);
  }

  mirar({ tbl, id, deleted }: FilaNube): void {
    if (tbl !== TABLA) return;
    const aqui = this.db.obtenerDb(TABLA, id);
    if (!aqui && !deleted) this.#nuevos.add(id);
    if (aqui && !aqui.deleted && deleted && esDeAqui(this.db, aqui.hlc)) this.#quitados.add(id);
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    const barridos: readonly string[] = JSON.parse(db.getLocal(BARRIDOS) ?? "[]");
    if (this.#nuevos.size + this.#quitados.size + barridos.length === 0) return [];
    return db.transaccion(() => {
      for (const id of this.#quitados) {
        const { hlc, deleted, ...adjunto } = db.obtenerDb(TABLA, id)!;
        // Quien quita un sustento a sabiendas lo hace antes de borrar su fila.
        if (deleted && this.#borrado(adjunto) < hlc)
          db.registrarConflicto(TABLA, id, { ...adjunto, borrada: 1 }, adjunto, hlc, null, MOTIVO_SIN_FILA);
      }
      if (!editables(db)(TABLA)) return [];
      const sueltos = [...this.#nuevos].flatMap(id => {
        const adjunto = db.obtener(TABLA, id);
        const borrado = adjunto ? this.#borrado(adjunto) : NUNCA;
        // Si la borró quien lo adjuntó, ya lo sabe.
        return borrado !== NUNCA && autorDe(borrado) !== autorDe(db.hlcDe(TABLA, id)!) ? adjunto! : [];
      });
      for (const adjunto of sueltos) quitarSinVer(db, TABLA, adjunto, MOTIVO_SIN_FILA);
      const vuelven = barridos.filter(id => this.#volvioSuFila(id));
      for (const id of vuelven) {
        const { hlc, deleted, ...adjunto } = db.obtenerDb(TABLA, id)!;
        db.escribir(TABLA, adjunto);
      }
      const siguen = [...barridos, ...sueltos.map(({ id }) => id)].filter(id => !vuelven.includes(id));
      db.setLocal(BARRIDOS, siguen.length > 0 ? JSON.stringify(siguen) : null);
      return sueltos.length + vuelven.length > 0 ? [TABLA] : [];
    });
  }

  #volvioSuFila(id: string): boolean {
    const adjunto = this.db.obtenerDb(TABLA, id);
    // Si otro también lo quitó, no vuelve.
    const sigue = !!adjunto?.deleted && esDeAqui(this.db, adjunto.hlc);
    return sigue && !!this.db.obtener(texto(adjunto.ref_tbl), texto(adjunto.ref_id));
  }

  /** Cuándo se borró la fila que sustenta. */
  #borrado({ ref_tbl, ref_id }: Readonly<Record<string, unknown>>): SelloHlc {
    const deLaObra = TABLAS_OBRA.some(tabla => tabla === ref_tbl);
    const fila = deLaObra ? this.db.selladaDe(texto(ref_tbl), texto(ref_id)) : null;
    return fila?.deleted ? selloDeColumna(fila, BORRADA) : NUNCA;
  }
}
