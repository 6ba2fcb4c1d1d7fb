// Lo que uno adjunta a una fila que otro borró sin saberlo no lo mostraría ninguna pantalla: lo sabe quien lo adjuntó.
import type { SelloHlc } from "@marevia/shared/hlc";
import { texto } from "@marevia/shared/leer";
import { autorDe, BORRADA, historiaDe, LAS_DEMAS, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { TABLAS_OBRA } from "@marevia/shared/sync/tablas";
import type { FilaObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import { editables } from "../db/permisos";
import type { Memoria } from "./a-medias";
import { susEquipos } from "./almacen";
import { olvidarSuBorrado, quitarSinVer, relevoDe } from "./repetidas";

const TABLA = "adjuntos";
/** Los que este equipo quitó: si su fila vuelve, vuelven con ella. */
const BARRIDOS = "sync_adjuntos_barridos";
/** Mayor que cualquier sello. */
const NUNCA = "~";
const MOTIVO_SIN_FILA = "Otra persona borró la fila a que se adjuntó.";

export class AdjuntosSueltos {
  /** Los que quien borró su fila quizá no conocía. */
  readonly #nuevos = new Set<string>();
  /** Los suyos que otro quitó, con el sello que tenían. */
  readonly #quitados = new Map<string, SelloHlc>();
  readonly memoria: Memoria = { adjuntosNuevos: this.#nuevos, adjuntosPerdidos: this.#quitados };

  constructor(private readonly db: ObraDb) {}

  antes(): void {
    const porSubir = this.db.sql.listas(
      `SELECT id, ref_tbl, ref_id FROM ${TABLA} WHERE deleted = 0 AND id IN (SELECT row_id FROM outbox WHERE tbl = ?)`,
      TABLA,
    );
    for (const [id, ref_tbl, ref_id] of porSubir)
      if (this.#borrado({ ref_tbl, ref_id }) === NUNCA) this.#nuevos.add(String(id));
  }

  mirar({ tbl, id, deleted }: FilaNube): void {
    if (tbl !== TABLA) return;
    if (!deleted) this.#nuevos.add(id);
    else if (this.db.obtener(TABLA, id)) {
      const sello = this.#sello(id);
      if (susEquipos(this.db).includes(autorDe(sello))) this.#quitados.set(id, sello);
    }
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    const barridos: readonly string[] = JSON.parse(db.getLocal(BARRIDOS) ?? "[]");
    if (this.#nuevos.size + this.#quitados.size + barridos.length === 0) return [];
    const editable = editables(db);
    const puede = ({ ref_tbl }: Readonly<Record<string, unknown>>) => editable(texto(ref_tbl));
    return db.transaccion(() => {
      for (const [id, sello] of this.#quitados) {
        const { hlc, deleted, ...adjunto } = db.obtenerDb(TABLA, id)!;
        // Quien quita un sustento a sabiendas lo hace antes de borrar su fila.
        if (deleted && this.#borrado(adjunto, autorDe(hlc)) < hlc && this.#quedoSuelto(adjunto, sello))
          db.registrarConflicto(TABLA, id, { ...adjunto, borrada: 1 }, adjunto, hlc, null, MOTIVO_SIN_FILA);
      }
      const sueltos = [...this.#nuevos].flatMap(id => {
        const adjunto = db.obtener(TABLA, id);
        // Si está y más tarde lo quita su autor, no se perdió.
        if (adjunto) olvidarSuBorrado(db, TABLA, id);
        return adjunto && puede(adjunto) && this.#quedoSuelto(adjunto, this.#sello(id)) ? adjunto : [];
      });
      const siguen = new Set(barridos);
      for (const adjunto of sueltos) {
        const relevo = this.#relevo(adjunto);
        if (relevo) db.escribir(TABLA, { id: adjunto.id, ref_id: relevo.id });
        else {
          quitarSinVer(db, TABLA, adjunto, MOTIVO_SIN_FILA);
          siguen.add(adjunto.id);
        }
      }
      const vuelven = barridos.filter(id => this.#volvioSuFila(id) && puede(db.obtenerDb(TABLA, id)!));
      for (const id of vuelven) {
        const { hlc, deleted, ...adjunto } = db.obtenerDb(TABLA, id)!;
        db.escribir(TABLA, adjunto);
        siguen.delete(id);
      }
      db.setLocal(BARRIDOS, siguen.size > 0 ? JSON.stringify([...siguen]) : null);
      return sueltos.length + vuelven.length > 0 ? [TABLA] : [];
    });
  }

  /** Lo último que se escribió en él; el que volvió tras un borrado lleva, además, el sello de la nube. */
  #sello = (id: string): SelloHlc => this.db.selloDe(TABLA, id, LAS_DEMAS);

  /** Si borró la fila quien lo había adjuntado, ya lo sabe. */
  #quedoSuelto(adjunto: Readonly<Record<string, unknown>>, sello: SelloHlc): boolean {
    const borrado = this.#borrado(adjunto);
    const [quien, autor] = [borrado, sello].map(autorDe) as [string, string];
    const suyos = susEquipos(this.db);
    const esElMismo = quien === autor || (suyos.includes(quien) && suyos.includes(autor));
    return borrado !== NUNCA && (!esElMismo || borrado < sello);
  }

  /** De dos iguales, o de la que alguien reemplazó, la que quedó. */
  #relevo({ ref_tbl, ref_id }: FilaObra): FilaObra | undefined {
    const tabla = texto(ref_tbl);
    return relevoDe(this.db, tabla, this.db.obtenerDb(tabla, texto(ref_id)) as unknown as FilaObra);
  }

  #volvioSuFila(id: string): boolean {
    const adjunto = this.db.obtenerDb(TABLA, id);
    // Si otro también lo quitó, no vuelve.
    const sigue = !!adjunto?.deleted && this.db.esPropio(adjunto.hlc);
    return sigue && !!this.db.obtener(texto(adjunto.ref_tbl), texto(adjunto.ref_id));
  }

  /** Cuándo se borró la fila que sustenta: si la borraron dos, cuándo lo hizo ese. */
  #borrado({ ref_tbl, ref_id }: Readonly<Record<string, unknown>>, equipo = ""): SelloHlc {
    const deLaObra = TABLAS_OBRA.some(tabla => tabla === ref_tbl);
    const fila = deLaObra ? this.db.selladaDe(texto(ref_tbl), texto(ref_id)) : null;
    if (!fila?.deleted) return NUNCA;
    const nacio = selloDeColumna(fila, LAS_DEMAS);
    const suyo = historiaDe(fila, BORRADA)
      .split(" ")
      .find(sello => sello > nacio && autorDe(sello) === equipo);
    return suyo ?? selloDeColumna(fila, BORRADA);
  }
}
