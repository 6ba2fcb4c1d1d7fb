// La biblioteca como base de datos: sus filas, su reloj, su archivo y lo que necesita la sincronización.
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { createHlc, fmtHlc, type RelojHlc, type SelloHlc } from "@marevia/shared/sync/hlc";
import { TABLAS_BIBLIOTECA, type TablaBiblioteca } from "@marevia/shared/sync/tablas";
import { escribirNuevo, escribirSuelto } from "../../db/archivo/archivos";
import type { BaseSql, FilaSql, MotorSql } from "../../db/filas/sqlite";
import type { Registro } from "../filas";
import { abrirArchivo, type IncidenciaBiblioteca } from "./biblioteca-archivo";
import { ESCRIBIR, idBiblioteca, ultimoSello, valoresDe } from "./biblioteca-esquema";

type FilaGuardada = FilaSql & { id: string; ord: number; hlc: string; deleted: number };

const MARGEN_RELOJ_MS = 23 * 3_600_000;
/** Mayor que todo sello de ese instante. */
const limiteDelReloj = (): SelloHlc => fmtHlc(Date.now() + MARGEN_RELOJ_MS, 9999, "\uffff");

export class FilasBiblioteca {
  /** La base abierta, también para quien la sincroniza. */
  readonly base: BaseSql;
  /** No había archivo, o el que había estaba dañado. */
  protected readonly nueva: boolean;
  /** Lo que salió mal al abrirla sin impedir el trabajo. */
  readonly incidencias: IncidenciaBiblioteca[] = [];
  /** Corren cuando cambia su contenido. */
  readonly alCambiar: (() => void)[] = [];
  sucio = false;
  #reloj: RelojHlc;

  constructor(
    SQL: MotorSql,
    readonly ruta: string,
    readonly nodeId: string,
  ) {
    const { base, sello, nueva, incidencia } = abrirArchivo(SQL, ruta);
    this.base = base;
    this.nueva = nueva;
    if (incidencia) this.incidencias.push(incidencia);
    this.#reloj = createHlc(nodeId, Date.now, sello);
    this.#normalizarIdentidades();
    if (!this.metaSync("obra")) this.realinear();
  }

  // ——— Filas ———

  /** Escribe una fila viva; la de igual clave natural se reemplaza, aunque estuviera borrada. */
  insertar(
    tabla: TablaBiblioteca,
    fila: Registro,
    ord: number,
    conOutbox = true,
    alterno: string = randomUUID(),
  ): string {
    const id = idBiblioteca(tabla, fila, ord, alterno);
    const sello = this.#reloj.tick();
    this.base.ejecutar(ESCRIBIR[tabla], id, ord, sello, 0, ...valoresDe(tabla, fila));
    if (conOutbox) this.#anotarSalida(tabla, id, sello);
    this.sucio = true;
    return id;
  }

  borrar(tabla: TablaBiblioteca, id: string): void {
    const sello = this.#reloj.tick();
    this.base.ejecutar(`UPDATE ${tabla} SET deleted = 1, hlc = ? WHERE id = ?`, sello, id);
    this.#anotarSalida(tabla, id, sello);
    this.sucio = true;
  }

  /** Cuenta también las borradas: lo que se agregue después queda al final. */
  ordMaximo(tabla: TablaBiblioteca): number {
    return Number(this.base.valor(`SELECT max(ord) FROM ${tabla}`) ?? 0);
  }

  #anotarSalida(tabla: TablaBiblioteca, id: string, sello: SelloHlc): void {
    this.base.ejecutar("INSERT INTO outbox (tbl, row_id, hlc) VALUES (?, ?, ?)", tabla, id, sello);
  }

  // ——— Archivo ———

  /** Deja en el archivo lo que cambió y lo dice a quienes siguen la biblioteca. */
  async publicar(): Promise<void> {
    await this.guardar();
    for (const avisar of this.alCambiar) avisar();
  }

  async guardar(): Promise<void> {
    // Lo que cambie mientras se escribe queda por guardar.
    this.sucio = false;
    try {
      await escribirSuelto(this.ruta, this.base.exportar());
    } catch (error) {
      this.sucio = true;
      throw error;
    }
  }

  /** Lo que se corrigió en una que ya estaba se guarda con el primer cambio, o al salir. */
  protected estrenar(): void {
    if (existsSync(this.ruta)) return;
    try {
      escribirNuevo(this.ruta, this.base.exportar());
      this.sucio = false;
    } catch (error) {
      this.incidencias.push({
        texto: "Su biblioteca de partidas todavía no se guardó en el disco. Marevia lo intentará de nuevo.",
        detalle: (error as Error).message,
      });
    }
  }

  async guardarSiHace(): Promise<void> {
    if (this.sucio) await this.guardar();
  }

  // ——— Sincronización ———

  metaSync(nombre: string): string | null {
    const valor = this.base.valor("SELECT valor FROM meta WHERE clave = ?", `sync_${nombre}`);
    return valor == null ? null : String(valor);
  }

  setMetaSync(nombre: string, valor: string | null): void {
    this.base.ejecutar("INSERT OR REPLACE INTO meta (clave, valor) VALUES (?, ?)", `sync_${nombre}`, valor);
    this.sucio = true;
  }

  recibirHlc(sello: SelloHlc): void {
    this.#reloj.receive(sello);
  }

  pendientesSync(): number {
    return Number(this.base.valor("SELECT count(*) FROM outbox"));
  }

  conflictosSync(): unknown[] {
    return this.base
      .listas("SELECT contenido FROM conflictos_sync ORDER BY id DESC")
      .map(([contenido]) => JSON.parse(String(contenido)));
  }

  /** Vuelve a sellar lo que dejó en el futuro un reloj adelantado; devuelve cuántas filas. */
  realinear(): number {
    const { base } = this;
    const limite = limiteDelReloj();
    const todas = !this.metaSync("obra");
    // Lo que ya subió a la nube tiene allí ese sello: no se toca.
    const porTabla = TABLAS_BIBLIOTECA.map(tabla => {
      const filas = base.listas(
        `SELECT id FROM ${tabla} WHERE hlc > ? AND (? OR id IN (SELECT row_id FROM outbox WHERE tbl = ?))`,
        limite,
        todas,
        tabla,
      );
      return { tabla, ids: filas.map(([id]) => id) };
    });
    const cuantas = porTabla.reduce((total, { ids }) => total + ids.length, 0);
    if (cuantas === 0 && this.#reloj.last() <= limite) return 0;
    this.#reloj = createHlc(this.nodeId, Date.now, ultimoSello(base, limite));
    base.transaccion(() => {
      for (const { tabla, ids } of porTabla) {
        for (const id of ids)
          base.ejecutar(`UPDATE ${tabla} SET hlc = ? WHERE id = ?`, this.#reloj.tick(), id);
        base.ejecutar(
          `UPDATE outbox SET hlc = (SELECT hlc FROM ${tabla} WHERE id = row_id)
           WHERE tbl = ? AND row_id IN (SELECT value FROM json_each(?))`,
          tabla,
          JSON.stringify(ids),
        );
      }
    });
    if (cuantas > 0) this.sucio = true;
    return cuantas;
  }

  /** Una sola vez por archivo: las filas de antes tenían un id al azar en cada equipo. */
  #normalizarIdentidades(): void {
    if (this.metaSync("identidades") === "1") return;
    this.base.transaccion(() => {
      for (const tabla of TABLAS_BIBLIOTECA) this.#normalizar(tabla);
      this.setMetaSync("identidades", "1");
    });
  }

  #normalizar(tabla: TablaBiblioteca): void {
    const { base } = this;
    const enCola = new Set(base.listas("SELECT row_id FROM outbox WHERE tbl = ?", tabla).map(([id]) => id));
    const porSubir = new Set<string>();
    const conservadas = new Map<string, FilaGuardada>();
    for (const fila of base.filas<FilaGuardada>(`SELECT * FROM ${tabla} ORDER BY rowid`)) {
      const id = idBiblioteca(tabla, fila, fila.ord, fila.id);
      if (enCola.has(fila.id)) porSubir.add(id);
      const previa = conservadas.get(id);
      if (!previa || fila.hlc >= previa.hlc) conservadas.set(id, fila);
    }
    base.ejecutar(`DELETE FROM ${tabla}`);
    base.ejecutar("DELETE FROM outbox WHERE tbl = ?", tabla);
    for (const [id, fila] of conservadas) {
      const { ord, hlc, deleted } = fila;
      base.ejecutar(ESCRIBIR[tabla], id, ord, hlc, deleted, ...valoresDe(tabla, fila));
      if (porSubir.has(id)) this.#anotarSalida(tabla, id, hlc);
    }
  }
}
