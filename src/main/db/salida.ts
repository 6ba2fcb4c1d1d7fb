// La cola de cambios por subir a la nube. Solo la llenan las obras enlazadas.
import { randomUUID } from "node:crypto";
import { base64Encode } from "@marevia/shared/codec";
import { createHlc, type RelojHlc, type SelloHlc } from "@marevia/shared/hlc";
import { type DatosSync, filaAJson, jsonAFila } from "@marevia/shared/sync/filas";
import { TABLAS_OBRA } from "@marevia/shared/sync/tablas";
import type { ValorFila } from "@marevia/shared/tipos";
import { isTableName, TABLE_NAMES } from "../../common/schema/index";
import { type FilaDb, FilasDb } from "./filas-db";
import type { Desempate } from "./plan-tabla";
import type { BaseSql } from "./sqlite";

/** La fila tal como la dejó una escritura, para subirla aunque después cambie. */
export interface InstantaneaOutbox {
  hlc: SelloHlc;
  deleted: 0 | 1;
  data: DatosSync;
  /** La versión viva anterior; null en una fila nueva, ausente en las tablas que no se combinan. */
  base?: DatosSync | null;
  /** Común a las entradas que la nube aplica juntas o no aplica. */
  operacion?: string;
}

interface EntradaOutbox {
  seq: number;
  tbl: string;
  id: string;
  hlc: SelloHlc;
  deleted: 0 | 1;
  fila: Record<string, ValorFila> | null;
  instantanea: InstantaneaOutbox | null;
}

/** Una fila como sube entera: los bytes, en texto Base64. */
interface FilaSubida {
  tbl: string;
  id: string;
  hlc: SelloHlc;
  deleted: 0 | 1;
  data: Record<string, string | number | null>;
}

type EnCola = { seq: number; tbl: string; row_id: string; hlc: string };

const SINCRONIZADAS: ReadonlySet<string> = new Set(TABLAS_OBRA);
/** Se agregan enteras: la nube no las combina columna por columna. */
const SIN_BASE: ReadonlySet<string> = new Set(["adjuntos", "cierres", "cierre_detalle", "registro"]);
const ADJUNTOS_QUE_VIAJAN = `ref_tbl IS NULL OR ref_tbl IN (${TABLAS_OBRA.map(tabla => `'${tabla}'`)})`;
const SEPARADOR = "\u001f";
const claveInstantanea = (seq: number): string => `sync_fila:${seq}`;
const claveBase = (tabla: string, id: string): string => ["sync_base", tabla, id].join(SEPARADOR);
const POR_SENTENCIA = 500;

export class SalidaDb extends FilasDb {
  reloj: RelojHlc;
  protected conOutbox = false;
  /** Puede haber entradas sin instantánea: las de la primera subida o de un archivo anterior. */
  #faltanInstantaneas = true;

  constructor(
    sql: BaseSql,
    readonly nodeId: string,
    readonly now: () => number,
  ) {
    super(sql);
    this.reloj = this.crearReloj();
  }

  /** Un reloj que sigue al sello más alto de la obra, sin contar los que pasan de `tope`. */
  crearReloj(tope: SelloHlc = "\uffff"): RelojHlc {
    const mayores = TABLE_NAMES.map(tabla =>
      String(this.sql.valor(`SELECT max(hlc) FROM "${tabla}" WHERE hlc <= ?`, tope) ?? ""),
    );
    return createHlc(this.nodeId, this.now, mayores.sort().at(-1));
  }

  /** Sin esto, dos partidas de igual `ord` cambiarían de lugar de un equipo a otro. */
  protected override get desempate(): Desempate {
    return this.conOutbox ? "id" : "rowid";
  }

  get registraOutbox(): boolean {
    return this.conOutbox;
  }

  // ——— Datos de este equipo, que nunca viajan ———

  getLocal(clave: string): string | null {
    return (this.sql.valor("SELECT valor FROM local WHERE clave = ?", clave) as string | undefined) ?? null;
  }

  setLocal(clave: string, valor: string | null): void {
    if (valor === null) this.sql.ejecutar("DELETE FROM local WHERE clave = ?", clave);
    else this.sql.ejecutar("INSERT OR REPLACE INTO local (clave, valor) VALUES (?, ?)", clave, valor);
  }

  #getJson<T>(clave: string): T | null {
    try {
      return JSON.parse(this.getLocal(clave) ?? "null");
    } catch {
      return null;
    }
  }

  // ——— Anotar ———

  seSincroniza(tabla: string, id: string): boolean {
    if (!SINCRONIZADAS.has(tabla)) return false;
    if (tabla !== "adjuntos") return true;
    const referida = this.sql.valor("SELECT ref_tbl FROM adjuntos WHERE id = ?", id);
    return referida === null || SINCRONIZADAS.has(String(referida));
  }

  /** Encola la fila recién escrita; `previa` es la guardada antes. */
  outbox(tabla: string, id: string, sello: SelloHlc, previa: FilaDb | null): void {
    if (!this.conOutbox || !this.seSincroniza(tabla, id)) return;
    const base = previa && !previa.deleted ? filaAJson(previa) : null;
    const combinable = !SIN_BASE.has(tabla);
    if (base && combinable && !this.pendienteDe(tabla, id)) {
      this.setLocal(claveBase(tabla, id), JSON.stringify(base));
    }
    const { ultimo } = this.sql.ejecutar(
      "INSERT INTO outbox (tbl, row_id, hlc) VALUES (?, ?, ?)",
      tabla,
      id,
      sello,
    );
    this.#guardarInstantanea(ultimo, this.obtenerDb(tabla, id)!, combinable ? base : undefined);
  }

  #guardarInstantanea(seq: number, fila: FilaDb, base?: DatosSync | null): void {
    const { hlc, deleted } = fila;
    this.setLocal(claveInstantanea(seq), JSON.stringify({ hlc, deleted, data: filaAJson(fila), base }));
  }

  /**
   * En una obra enlazada, lo que una transacción escribe junto con el registro o con un cierre sube
   * como una sola operación.
   */
  override transaccion<R>(fn: () => R): R {
    const { conOutbox } = this;
    const primera = this.profundidad === 0;
    try {
      return super.transaccion(() => {
        const marcar = primera ? this.marcarSalida() : undefined;
        const resultado = fn();
        marcar?.();
        return resultado;
      });
    } catch (error) {
      this.conOutbox = conOutbox;
      this.#faltanInstantaneas = true;
      throw error;
    }
  }

  /** Se llama a lo que devuelve cuando está escrito todo lo de la operación. */
  marcarSalida(): (() => void) | undefined {
    if (!this.conOutbox) return undefined;
    const ultima = Number(this.sql.valor("SELECT max(seq) FROM outbox") ?? 0);
    this.#completarInstantaneas();
    return () => this.#marcarOperacion(ultima);
  }

  /** Lo que ya esperaba subir se fija antes de que esta transacción lo cambie. */
  #completarInstantaneas(): void {
    if (!this.#faltanInstantaneas) return;
    const sin = this.sql.filas<EnCola>(
      "SELECT * FROM outbox WHERE NOT EXISTS (SELECT 1 FROM local WHERE clave = 'sync_fila:' || seq)",
    );
    for (const { seq, tbl, row_id } of sin) {
      const fila = isTableName(tbl) ? this.obtenerDb(tbl, row_id) : null;
      if (fila) this.#guardarInstantanea(seq, fila, this.baseSync(tbl, row_id));
    }
    this.#faltanInstantaneas = false;
  }

  #marcarOperacion(desde: number): void {
    const tablas = this.sql.listas("SELECT DISTINCT tbl FROM outbox WHERE seq > ?", desde).map(([t]) => t);
    if (!tablas.some(t => t === "registro" || t === "cierres") || !tablas.some(t => t !== "registro")) return;
    this.sql.ejecutar(
      `UPDATE local SET valor = json_set(valor, '$.operacion', ?)
       WHERE clave IN (SELECT 'sync_fila:' || seq FROM outbox WHERE seq > ?)`,
      randomUUID(),
      desde,
    );
  }

  // ——— Leer ———

  leerOutbox(limite: number): EntradaOutbox[] {
    return this.sql
      .filas<EnCola>("SELECT * FROM outbox ORDER BY seq LIMIT ?", Math.max(1, limite))
      .map(({ seq, tbl, row_id: id }) => {
        const instantanea = this.#getJson<InstantaneaOutbox>(claveInstantanea(seq));
        if (instantanea) {
          const { hlc, deleted, data } = instantanea;
          return { seq, tbl, id, hlc, deleted, fila: jsonAFila(data), instantanea };
        }
        const actual = this.leerParaSync(tbl, id) ?? { hlc: "", deleted: 1 as const, fila: null };
        return { seq, tbl, id, ...actual, instantanea };
      });
  }

  /** La fila guardada, con su sello; null fuera del catálogo o si no existe. */
  leerParaSync(
    tabla: string,
    id: string,
  ): { hlc: SelloHlc; deleted: 0 | 1; fila: Record<string, ValorFila> } | null {
    const guardada = isTableName(tabla) ? this.obtenerDb(tabla, id) : null;
    if (!guardada) return null;
    const { id: _, hlc, deleted, ...fila } = guardada;
    return { hlc, deleted: deleted ? 1 : 0, fila };
  }

  /** La última entrada de cada fila por subir, con la fila como está ahora. */
  pendientes(limite = 5000): { filas: FilaSubida[]; seq: number } {
    const entradas = this.sql.filas<EnCola>(
      "SELECT max(seq) AS seq, tbl, row_id FROM outbox GROUP BY tbl, row_id ORDER BY 1 LIMIT ?",
      Math.max(1, limite),
    );
    return {
      filas: entradas.flatMap(({ tbl, row_id }) => {
        const fila = isTableName(tbl) ? this.obtenerDb(tbl, row_id) : null;
        return fila ? [this.#filaSubida(tbl, fila)] : [];
      }),
      seq: entradas.at(-1)?.seq ?? 0,
    };
  }

  #filaSubida(tbl: string, { id, hlc, deleted, ...fila }: FilaDb): FilaSubida {
    const data: FilaSubida["data"] = {};
    for (const [campo, valor] of Object.entries(fila)) {
      data[campo] = valor instanceof Uint8Array ? base64Encode(valor) : valor;
    }
    return { tbl, id, hlc: hlc || this.reloj.tick(), deleted: deleted ? 1 : 0, data };
  }

  /** La obra entera, con las filas borradas. */
  todasLasFilas(): FilaSubida[] {
    return TABLE_NAMES.flatMap(tabla => this.guardadas(tabla).map(fila => this.#filaSubida(tabla, fila)));
  }

  contarPendientes(): number {
    return Number(this.sql.valor("SELECT count(*) FROM (SELECT DISTINCT tbl, row_id FROM outbox)"));
  }

  pendienteDe(tabla: string, id: string): boolean {
    return (
      this.sql.valor("SELECT 1 FROM outbox WHERE tbl = ? AND row_id = ? LIMIT 1", tabla, id) !== undefined
    );
  }

  hlcDe(tabla: string, id: string): SelloHlc | null {
    return this.leerParaSync(tabla, id)?.hlc ?? null;
  }

  /** Cómo estaba la fila la última vez que coincidió con la nube. */
  baseSync(tabla: string, id: string): DatosSync | undefined {
    return this.#getJson<DatosSync>(claveBase(tabla, id)) ?? undefined;
  }

  // ——— Vaciar ———

  borrarDelOutbox(seqs: readonly number[]): void {
    for (let i = 0; i < seqs.length; i += POR_SENTENCIA) {
      this.sql.ejecutar(
        "DELETE FROM outbox WHERE seq IN (SELECT value FROM json_each(?))",
        JSON.stringify(seqs.slice(i, i + POR_SENTENCIA)),
      );
    }
    this.limpiarBases();
  }

  /** Quita las entradas hasta `seq`: las de esas filas, o todas. */
  limpiarOutbox(seq: number, filas?: readonly { tbl: string; id: string }[]): void {
    if (!filas) this.sql.ejecutar("DELETE FROM outbox WHERE seq <= ?", seq);
    for (const { tbl, id } of filas ?? []) {
      this.sql.ejecutar("DELETE FROM outbox WHERE seq <= ? AND tbl = ? AND row_id = ?", seq, tbl, id);
    }
    this.limpiarBases();
  }

  /** Olvida los cambios de una fila, salvo los que son parte de una operación. */
  descartarPendiente(tabla: string, id: string): void {
    const sueltas = this.sql
      .filas<EnCola>("SELECT seq FROM outbox WHERE tbl = ? AND row_id = ?", tabla, id)
      .filter(({ seq }) => !this.#getJson<InstantaneaOutbox>(claveInstantanea(seq))?.operacion);
    this.borrarDelOutbox(sueltas.map(({ seq }) => seq));
  }

  /** Quita lo guardado para entradas que ya no están en la cola. */
  limpiarBases(): void {
    this.sql.guion(`
      DELETE FROM local WHERE clave >= 'sync_fila:' AND clave < 'sync_fila;'
        AND clave NOT IN (SELECT 'sync_fila:' || seq FROM outbox);
      DELETE FROM local WHERE clave >= 'sync_base' || char(31) AND clave < 'sync_base' || char(32)
        AND clave NOT IN (SELECT 'sync_base' || char(31) || tbl || char(31) || row_id FROM outbox);
    `);
  }

  /** Primera subida: toda la obra espera en la cola. Devuelve cuántas filas son. */
  encolarTodo(): number {
    return this.transaccion(() => {
      this.conOutbox = true;
      this.#faltanInstantaneas = true;
      this.sql.guion("DELETE FROM outbox");
      this.limpiarBases();
      let encoladas = 0;
      for (const tabla of TABLE_NAMES) {
        if (!SINCRONIZADAS.has(tabla)) continue;
        for (const [id] of this.sql.listas(`SELECT id FROM "${tabla}" WHERE hlc = '' ORDER BY rowid`)) {
          this.sql.ejecutar(`UPDATE "${tabla}" SET hlc = ? WHERE id = ?`, this.reloj.tick(), id);
        }
        encoladas += this.sql.ejecutar(
          `INSERT INTO outbox (tbl, row_id, hlc) SELECT ?, id, hlc FROM "${tabla}"
           WHERE ${tabla === "adjuntos" ? ADJUNTOS_QUE_VIAJAN : "true"} ORDER BY rowid`,
          tabla,
        ).cambios;
      }
      return encoladas;
    });
  }
}
