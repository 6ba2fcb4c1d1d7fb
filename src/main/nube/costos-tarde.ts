// Quien registra un costo sin saber que otra persona cerró su mes tendría que escribirlo de nuevo: entra como ajuste
// posterior, que no cambia el cierre.
import { texto } from "@marevia/shared/leer";
import type { FilaAjustada } from "@marevia/shared/nube/almacen";
import { type FilaNube, SIN_FILA } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { cifra } from "../../common/formato-num";
import type { ObraDb } from "../db/obra-db";
import { editables, porQueSeNiega } from "../db/permisos";
import type { Memoria } from "./a-medias";
import { anotarSobrantes, olvidarSuBorrado, RECHAZADA, relevoDe, type Sobrante } from "./repetidas";

const TABLA = "costos";

export class CostosTarde {
  /** Los que la nube no aceptó, como estaban aquí. */
  readonly #rechazados = new Map<string, Sobrante>();
  readonly memoria: Memoria = { costosRechazados: this.#rechazados };
  /** «CO-012: 850.00», o con su documento. */
  readonly avisos: string[] = [];

  constructor(private readonly db: ObraDb) {}

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, hlc, motivo }: FilaNube & Partial<FilaAjustada>): void {
    const fila =
      tbl === TABLA && hlc === SIN_FILA && motivo?.startsWith(RECHAZADA) && this.db.obtener(tbl, id);
    if (fila) this.#rechazados.set(id, [TABLA, fila, this.db.hlcDe(tbl, id) ?? "", fila]);
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    // El que también registró quien cerró el mes ya está.
    anotarSobrantes(db, this.#rechazados.values());
    const rechaza = (costo: FilaObra) => porQueSeNiega(db, TABLA, null, costo) !== null;
    const entran = [...this.#rechazados.values()]
      .map(([, fila]) => ({ fila, ajuste: { ...fila, posterior: "Sí" } }))
      .filter(({ fila, ajuste }) => rechaza(fila) && !rechaza(ajuste) && !relevoDe(db, TABLA, fila));
    if (entran.length === 0 || !editables(db)(TABLA)) return [];
    db.transaccion(() => {
      for (const { ajuste } of entran) {
        db.escribir(TABLA, ajuste);
        olvidarSuBorrado(db, TABLA, ajuste.id);
      }
    });
    this.avisos.push(
      ...entran.map(
        ({ fila }) => `${texto(fila.ref) || texto(fila.doc) || "Costo"}: ${cifra(Number(fila.importe))}`,
      ),
    );
    return [TABLA];
  }
}
