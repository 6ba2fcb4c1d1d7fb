// En la planilla de un mes, una partida se escribe una vez. Si su avance pasó a otro mes, el que se escribe después es otra
// fila: quien no lo sabía escribe en la primera y, si las dos quedan en el mismo mes, lo de los dos se pagaría.

import type { SelloHlc } from "@marevia/shared/hlc";
import { BORRADA, conoce, LUGAR, lugarDe, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { filaAJson } from "@marevia/shared/sync/filas";
import type { FilaObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import { avanceProtegido, periodosCerrados } from "../db/reglas";
import { planillaDe } from "../servicios/ejecucion/avances-periodo-fila";
import type { Memoria } from "./a-medias";
import { crearAlmacen } from "./almacen";
import { MOTIVO_MEDIDA } from "./planillas";
import { editables, esDeAqui, quitarSinVer, selladaEn } from "./repetidas";

const TABLA = "avances";
const PLANILLA = "planilla_avance";
const enSuMes = (avance: FilaObra): string => lugarDe(TABLA, filaAJson(avance));

/** Se borró y se escribió de nuevo en ese mes: ya no es el que otros vieron en el suyo. */
function seEscribioOtraVez(avance: FilaNube): boolean {
  const vuelta = avance.sellos?.[BORRADA] && selloDeColumna(avance, BORRADA);
  return !!vuelta && selloDeColumna(avance, LUGAR) <= vuelta && vuelta <= selloDeColumna(avance, "cant");
}

export class MismoMes {
  /** Los que se crearon aquí y la nube todavía no tenía. */
  readonly #sinSubir = new Set<string>();
  /** Los que llegaron, y si otro lo creó con el id de uno que ya estaba aquí. */
  readonly #llegaron = new Map<string, boolean>();
  readonly memoria: Memoria = { avancesSinSubir: this.#sinSubir, avancesLlegaron: this.#llegaron };

  constructor(private readonly db: ObraDb) {}

  antes(): void {
    for (const id of this.db.creadasSinSubir(TABLA)) this.#sinSubir.add(id);
    // Lo que salió en un envío sin respuesta otro pudo verlo; no lo que se escribió de nuevo después.
    for (const { id, hlc } of crearAlmacen(this.db).envioPendiente()?.filas ?? [])
      if (hlc >= selloDeColumna(selladaEn(this.db, TABLA, id), BORRADA)) this.#sinSubir.delete(id);
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar(fila: FilaNube): void {
    const { tbl, id, deleted } = fila;
    if (tbl !== TABLA || deleted || !planillaDe(id)) return;
    const creado = this.#creado(id);
    if (!conoce(fila, "cant", creado)) this.#llegaron.set(id, creado !== "");
    else if (seEscribioOtraVez(fila) && !this.#llegaron.has(id)) this.#llegaron.set(id, false);
  }

  #creado = (id: string): SelloHlc => selloDeColumna(selladaEn(this.db, TABLA, id), "par");

  /** Queda lo último. Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    if (this.#llegaron.size === 0 || ![TABLA, PLANILLA].every(editables(db))) return [];
    const cerrados = periodosCerrados(db);
    const abiertos = db
      .listado(TABLA)
      .filter(fila => planillaDe(fila.id) && !avanceProtegido(db, fila, cerrados));
    const cuando = ({ id }: FilaObra) => selloDeColumna(selladaEn(db, TABLA, id), "cant");
    const sobran = abiertos
      .filter(({ id }) => this.#llegaron.has(id))
      .flatMap(otro =>
        abiertos
          .filter(({ id }) => id !== otro.id && planillaDe(id) === planillaDe(otro.id))
          .filter(fila => enSuMes(fila) === enSuMes(otro))
          .filter(({ id }) => esDeAqui(db, this.#creado(id)))
          // La que se numeró después contaba con la que estaba, y no con la que otro creó en su lugar.
          .filter(({ id }) => (this.#llegaron.get(otro.id) ? id > otro.id : this.#sinSubir.has(id)))
          .map(propio => (cuando(propio) > cuando(otro) ? otro : propio)),
      );
    db.transaccion(() => {
      for (const sobra of sobran) {
        for (const fila of db.listarDonde(PLANILLA, "reg", sobra.id))
          quitarSinVer(db, PLANILLA, fila, MOTIVO_MEDIDA);
        quitarSinVer(db, TABLA, sobra, MOTIVO_MEDIDA);
      }
    });
    return sobran.length > 0 ? [TABLA, PLANILLA] : [];
  }
}
