// La cola de cambios por subir a la nube. Solo la llenan las obras enlazadas.
import { randomUUID } from "node:crypto";
import { type CierreVisto, esTramite } from "@marevia/shared/cierres/reapertura";
import { base64Encode } from "@marevia/shared/codec";
import { apenasTras, createHlc, fmtHlc, NADIE, type RelojHlc, type SelloHlc } from "@marevia/shared/hlc";
import {
  autorDe,
  escritasEntre,
  historiaDe,
  LAS_DEMAS,
  LUGAR,
  selloDeColumna,
  sellosTras,
  unir,
} from "@marevia/shared/nube/combinar";
import { type FilaNube, type Sellos, SIN_FILA } from "@marevia/shared/nube/formato";
import { type DatosSync, filaAJson, jsonAFila } from "@marevia/shared/sync/filas";
import { TABLAS_ENTERAS, TABLAS_OBRA } from "@marevia/shared/sync/tablas";
import type { CambioFila, FilaObra, ValorFila } from "@marevia/shared/tipos";
import { isTableName, sustentadaPor, TABLE_NAMES } from "../../common/schema/index";
import { type FilaDb, FilasDb } from "./filas-db";
import type { Desempate } from "./plan-tabla";
import { otrosDeSuPlanilla, planillaDe } from "./planilla-del-mes";
import { SinVer } from "./sin-ver";
import type { BaseSql } from "./sqlite";

/** La fila tal como la dejó una escritura, para subirla aunque después cambie. */
export interface InstantaneaOutbox {
  hlc: SelloHlc;
  deleted: 0 | 1;
  data: DatosSync;
  /** La versión viva anterior; null en una fila nueva, ausente en las tablas que no se combinan. */
  base?: DatosSync | null;
  /** La que la nube ya tenía, de una fila con cambios por subir: sube otra vez tras un respaldo. */
  confirmada?: true;
  /** Común a las entradas que la nube aplica juntas o no aplica. */
  operacion?: string;
  /** El envío sin respuesta en que ya salió: la nube quizá lo tiene. */
  envio?: string;
  sellos?: Sellos;
  /** Su sello está en el futuro por el de la fila, y no por la fecha de este equipo. */
  sigue?: boolean;
  /** De cuándo era la versión anterior: la que la nube ya tiene, si este cambio es el primero por subir. */
  previa?: { hlc: SelloHlc; deleted?: number; sellos?: Sellos | null };
  cierre?: CierreVisto | undefined;
}

/** `antes` es nula si la fila no estaba; la que se borró tiene en `despues` lo último que decía. */
type CambioPorSubir = Omit<CambioFila, "despues"> & { despues: FilaObra };

interface EntradaOutbox {
  seq: number;
  tbl: string;
  id: string;
  hlc: SelloHlc;
  deleted: 0 | 1;
  fila: Record<string, ValorFila> | null;
  instantanea: InstantaneaOutbox | null;
  sellos?: Sellos;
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
const ADJUNTOS_QUE_VIAJAN = `ref_tbl IS NULL OR ref_tbl IN (${TABLAS_OBRA.map(tabla => `'${tabla}'`)})`;
const DEL_CIERRE: ReadonlySet<string> = new Set(["cierre_detalle", "cierres"]);
const SEPARADOR = "\u001f";
const claveInstantanea = (seq: number): string => `sync_fila:${seq}`;
const claveSellos = (tabla: string, id: string): string => ["sync_sellos", tabla, id].join(SEPARADOR);

export class SalidaDb extends FilasDb {
  reloj: RelojHlc;
  protected conOutbox = false;
  readonly sinVer = new SinVer();
  /** Este, y los otros en que se trabajó este archivo: lo que se escribió en ellos también es de quien lo abre. */
  equipos: readonly string[];

  constructor(
    sql: BaseSql,
    readonly nodeId: string,
    readonly now: () => number,
    reloj?: RelojHlc,
  ) {
    super(sql);
    this.equipos = [nodeId];
    this.reloj = reloj ?? this.crearReloj();
  }

  /** Lo escribió quien trabaja en este archivo. */
  esPropio = (sello: string): boolean => this.equipos.includes(autorDe(sello));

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

  /** El de lo que se va a escribir: mayor que los de la fila, que la fecha del servidor pudo dejar en el futuro. */
  protected selloPara(tabla: string, id: string, hlc: SelloHlc | null = ""): SelloHlc {
    const suyos = this.conOutbox ? Object.values(this.sellosDe(tabla, id) ?? {}) : [];
    return this.reloj.tick([hlc ?? "", ...suyos].sort().at(-1)!.split(" ", 1)[0]);
  }

  seSincroniza(tabla: string, id: string): boolean {
    if (!SINCRONIZADAS.has(tabla)) return false;
    if (tabla !== "adjuntos") return true;
    const referida = this.sql.valor("SELECT ref_tbl FROM adjuntos WHERE id = ?", id);
    return referida === null || SINCRONIZADAS.has(String(referida));
  }

  /** Encola la fila recién escrita; `guardada` es la que había antes. Sin ella va entera, como quien no la conocía. */
  outbox(tabla: string, id: string, sello: SelloHlc, guardada: FilaDb | null | undefined): void {
    if (!this.conOutbox || !this.seSincroniza(tabla, id)) return;
    // La que vuelve sin que la nube la tuviera es nueva: lo suyo se escribe ahora.
    const previa = guardada?.hlc === SIN_FILA ? null : guardada;
    if (previa) this.#fijarEnCola(tabla, id, previa);
    const { ultimo } = this.sql.ejecutar(
      "INSERT INTO outbox (tbl, row_id, hlc) VALUES (?, ?, ?)",
      tabla,
      id,
      sello,
    );
    const fila = this.obtenerDb(tabla, id)!;
    const instantanea = {
      hlc: fila.hlc,
      deleted: fila.deleted ? 1 : 0,
      data: filaAJson(fila),
      ...(sello > this.reloj.last() && { sigue: true }),
      ...(esTramite(tabla) && { cierre: this.cierreDe(fila.per) }),
    } as const;
    if (TABLAS_ENTERAS.has(tabla)) {
      const anterior = previa && { previa: { hlc: previa.hlc, deleted: previa.deleted } };
      this.#guardarInstantanea(ultimo, { ...instantanea, ...anterior });
      return;
    }
    // Quien escribe un avance ve los demás de su planilla, o que no hay otro.
    const enPlanilla = tabla === "avances" && planillaDe(id) !== null;
    const veia = enPlanilla ? this.#enSuPlanilla(id) : "";
    if (!previa) {
      if (previa === null && enPlanilla)
        this.guardarSellos(tabla, id, sellosTras({ hlc: sello }, ["cant"], sello, veia));
      this.#guardarInstantanea(ultimo, { ...instantanea, base: previa, sellos: this.sellosDe(tabla, id) });
      return;
    }
    const antes = filaAJson(previa);
    const anterior = { hlc: previa.hlc, deleted: previa.deleted, sellos: this.sellosDe(tabla, id) };
    const escritas = escritasEntre(tabla, { deleted: previa.deleted, data: antes }, instantanea);
    if (instantanea.deleted && this.#seFueSuRegistro(tabla, fila.reg)) escritas.push(LUGAR);
    const esDeOtro = (columna: string) => !this.esPropio(historiaDe(anterior, columna));
    const sinVer = this.sinVer.reemplazadas(tabla, id, escritas, esDeOtro, antes, !!instantanea.deleted);
    // Sin lo que no se vio: quien lo escribió lo lee en sus conflictos.
    const solos = Object.fromEntries(sinVer.map(columna => [columna, sello]));
    // Y, en él, la cantidad que tenía.
    const vista = veia && !previa.deleted ? unir(veia, historiaDe(anterior, "cant")) : veia;
    const sellos = { ...sellosTras(anterior, escritas, sello, vista), ...solos };
    const base = previa.deleted ? null : antes;
    this.#guardarInstantanea(ultimo, { ...instantanea, base, sellos, previa: anterior });
    this.guardarSellos(tabla, id, sellos);
  }

  cierreDe(per: ValorFila = null): CierreVisto | undefined {
    return this.sql.fila<CierreVisto>("SELECT id, neto FROM cierres WHERE per IS ? AND NOT deleted", per);
  }

  /** De una planilla: se borra con lo que sustentaba. */
  #seFueSuRegistro(tabla: string, reg: unknown): boolean {
    const dueno = sustentadaPor(tabla);
    return !!dueno && !!this.obtenerDb(dueno, String(reg))?.deleted;
  }

  /** Lo último de cada persona en los otros avances de su planilla. */
  #enSuPlanilla(id: string): string {
    const otros = otrosDeSuPlanilla(this.sql, id).map(otro => ({
      hlc: this.hlcDe("avances", otro)!,
      sellos: this.sellosDe("avances", otro),
    }));
    return unir(...otros.map(otro => historiaDe(otro, "cant")));
  }

  /** Lo que esperaba subir se fija como estaba, antes de esta escritura. */
  #fijarEnCola(tabla: string, id: string, { hlc, deleted, ...fila }: FilaDb): void {
    const sin = this.sql.filas<EnCola>(
      `SELECT * FROM outbox WHERE tbl = ? AND row_id = ?
       AND NOT EXISTS (SELECT 1 FROM local WHERE clave = 'sync_fila:' || seq)`,
      tabla,
      id,
    );
    // De un cierre que se reabre basta la reapertura: si la conexión se corta entre los dos, quedaría sin ella.
    if (DEL_CIERRE.has(tabla) && !deleted && this.obtenerDb(tabla, id)?.deleted) {
      this.borrarDelOutbox(sin.map(({ seq }) => seq));
      return;
    }
    for (const { seq } of sin) {
      const sellos = this.sellosDe(tabla, id);
      this.#guardarInstantanea(seq, { hlc, deleted: deleted ? 1 : 0, data: filaAJson(fila), sellos });
    }
  }

  /** Esas columnas cambiaron solas en la fila recién escrita: lo que otro escriba en ellas a la vez es más nuevo. */
  nadieEscribio(
    tabla: string,
    id: string,
    columnas: readonly string[],
    autor = this.nodeId,
    sabiendo = true,
  ): void {
    if (!this.conOutbox || columnas.length === 0) return;
    const seq = this.sql.valor("SELECT max(seq) FROM outbox WHERE tbl = ? AND row_id = ?", tabla, id);
    const instantanea = this.#getJson<InstantaneaOutbox>(claveInstantanea(Number(seq)));
    const { sellos, previa } = instantanea ?? {};
    if (!sellos || !previa) return;
    const antes = { hlc: previa.hlc, sellos: previa.sellos ?? undefined };
    const recientes = columnas.filter(
      columna => selloDeColumna({ hlc: "", sellos }, columna) === instantanea!.hlc,
    );
    const nuevos = recientes.flatMap(columna => {
      // Un avance que nadie movió está en su lugar desde que se escribió.
      const desde = selloDeColumna(antes, columna) || selloDeColumna(antes, columnas[0]!);
      // Ir con la fila que nombra vale más que dejar de nombrarla.
      const suyo = apenasTras(desde, 2, autor);
      return suyo ? [[columna, unir(suyo, sabiendo ? historiaDe(antes, columna) : "")]] : [];
    });
    const todos = { ...sellos, ...Object.fromEntries(nuevos) };
    this.#guardarInstantanea(Number(seq), { ...instantanea!, sellos: todos });
    this.guardarSellos(tabla, id, todos);
  }

  /**
   * El programa llenó esas columnas de una fila nueva donde faltaba: lo que otro escriba en ellas vale más, aun si fue antes
   * y, si los dos las llenaron, lo de mayor `orden`.
   */
  llenoElPrograma(tabla: string, id: string, columnas: readonly string[], orden: number): void {
    const seq = this.sql.valor("SELECT max(seq) FROM outbox WHERE tbl = ? AND row_id = ?", tabla, id);
    const instantanea = this.#getJson<InstantaneaOutbox>(claveInstantanea(Number(seq)));
    if (instantanea?.base !== null) return;
    const suyos = columnas.map(columna => [columna, fmtHlc(orden, 0, NADIE)]);
    const sellos = { [LAS_DEMAS]: instantanea.hlc, ...instantanea.sellos, ...Object.fromEntries(suyos) };
    this.#guardarInstantanea(Number(seq), { ...instantanea, sellos });
    this.guardarSellos(tabla, id, sellos);
  }

  /** Sube esa versión entera, aunque aquí haya otra: la nube las combina. */
  encolarVersion({ tbl, id, hlc, deleted, data, sellos }: FilaNube): void {
    const { ultimo } = this.sql.ejecutar(
      "INSERT INTO outbox (tbl, row_id, hlc) VALUES (?, ?, ?)",
      tbl,
      id,
      hlc,
    );
    this.#guardarInstantanea(ultimo, { hlc, deleted, data: data ?? {}, sellos });
  }

  #guardarInstantanea(seq: number, instantanea: InstantaneaOutbox): void {
    this.setLocal(claveInstantanea(seq), JSON.stringify(instantanea));
  }

  // ——— Cuándo se escribió cada columna ———

  sellosDe(tabla: string, id: string): Sellos | undefined {
    return this.#getJson<Sellos>(claveSellos(tabla, id)) ?? undefined;
  }

  guardarSellos(tabla: string, id: string, sellos: Sellos | null | undefined): void {
    this.setLocal(claveSellos(tabla, id), sellos ? JSON.stringify(sellos) : null);
  }

  /** Lo que se escribió y se deshizo antes de subir no se escribió: sus columnas vuelven a su sello de antes. */
  olvidarDeshechas(seqs: readonly number[]): void {
    const repetidas = this.sql.filas<{ tbl: string; id: string; primera: number; ultima: number }>(
      `SELECT tbl, row_id AS id, min(seq) AS primera, max(seq) AS ultima FROM outbox
       WHERE seq IN (SELECT value FROM json_each(?)) GROUP BY tbl, row_id HAVING count(*) > 1`,
      JSON.stringify(seqs),
    );
    if (repetidas.length === 0) return;
    const aparte = this.sql
      .listas(
        `SELECT seq FROM outbox JOIN local ON clave = 'sync_fila:' || seq
         WHERE seq IN (SELECT value FROM json_each(?))
           AND (json_type(valor, '$.base') IS NULL
             OR coalesce(valor ->> '$.operacion', valor ->> '$.envio') IS NOT NULL)`,
        JSON.stringify(seqs),
      )
      .map(([seq]) => Number(seq));
    for (const { tbl, id, primera, ultima } of repetidas) {
      // Lo de antes y lo de después de una operación, de un envío sin respuesta o de la fila entera suben por separado.
      if (aparte.some(seq => seq >= primera && seq <= ultima)) continue;
      const sellos = this.sellosDe(tbl, id);
      const { base, previa } = this.#getJson<InstantaneaOutbox>(claveInstantanea(primera)) ?? {};
      const enviada = this.#getJson<InstantaneaOutbox>(claveInstantanea(ultima));
      if (!sellos || !base || !previa || !enviada) continue;
      const antes = { hlc: previa.hlc, sellos: previa.sellos ?? undefined };
      const escritas = escritasEntre(tbl, { data: base }, enviada);
      const deshechas = Object.keys(sellos).filter(
        columna =>
          columna !== LAS_DEMAS &&
          !(columna === LUGAR && enviada.deleted) &&
          selloDeColumna({ hlc: "", sellos }, columna) <= enviada.hlc &&
          !escritas.includes(columna),
      );
      const repuestos = deshechas.map(columna => [columna, historiaDe(antes, columna)]);
      if (repuestos.length > 0) this.guardarSellos(tbl, id, { ...sellos, ...Object.fromEntries(repuestos) });
    }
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
      throw error;
    }
  }

  /** Se llama a lo que devuelve cuando está escrito todo lo de la operación. */
  marcarSalida(): (() => void) | undefined {
    if (!this.conOutbox) return undefined;
    const ultima = Number(this.sql.valor("SELECT max(seq) FROM outbox") ?? 0);
    return () => this.#marcarOperacion(ultima);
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
        return { seq, tbl, id, ...actual, instantanea, sellos: this.sellosDe(tbl, id) };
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

  /** Lo escrito aquí que espera subir, en su orden. Lo que va entero no cambió nada. */
  cambiosPorSubir(tablas: readonly string[] = TABLAS_OBRA, desde: SelloHlc = ""): CambioPorSubir[] {
    return this.sql
      .listas(
        `SELECT tbl, row_id, valor FROM outbox JOIN local ON clave = 'sync_fila:' || seq
         WHERE hlc > ? AND tbl IN (SELECT value FROM json_each(?)) AND json_type(valor, '$.base') IS NOT NULL
         ORDER BY seq`,
        desde,
        JSON.stringify(tablas),
      )
      .map(([tbl, fila, valor]) => {
        const id = String(fila);
        const { base, data } = JSON.parse(String(valor)) as InstantaneaOutbox;
        const [antes, despues] = [base, data].map(
          version => version && ({ ...jsonAFila(version), id } as FilaObra),
        );
        return { tbl: String(tbl), id, antes: antes!, despues: despues! };
      });
  }

  /** Las que se crearon aquí y la nube todavía no tiene. */
  creadasSinSubir = (tabla: string): string[] =>
    this.cambiosPorSubir([tabla]).flatMap(({ id, antes }) => (antes ? [] : id));

  hlcDe(tabla: string, id: string): SelloHlc | null {
    return this.leerParaSync(tabla, id)?.hlc ?? null;
  }

  // ——— Vaciar ———

  borrarDelOutbox(seqs: readonly number[]): void {
    const suyas = JSON.stringify(seqs);
    this.sql.ejecutar("DELETE FROM outbox WHERE seq IN (SELECT value FROM json_each(?))", suyas);
    this.sql.ejecutar(
      "DELETE FROM local WHERE clave IN (SELECT 'sync_fila:' || value FROM json_each(?))",
      suyas,
    );
  }

  /** Quita las entradas hasta `seq`: las de esas filas, o todas. */
  limpiarOutbox(seq: number, filas?: readonly { tbl: string; id: string }[]): void {
    if (!filas) this.sql.ejecutar("DELETE FROM outbox WHERE seq <= ?", seq);
    for (const { tbl, id } of filas ?? []) {
      this.sql.ejecutar("DELETE FROM outbox WHERE seq <= ? AND tbl = ? AND row_id = ?", seq, tbl, id);
    }
    this.limpiarInstantaneas();
  }

  /** Olvida los cambios de una fila, salvo los que son parte de una operación. */
  descartarPendiente(tabla: string, id: string): void {
    const sueltas = this.sql
      .filas<EnCola>("SELECT seq FROM outbox WHERE tbl = ? AND row_id = ?", tabla, id)
      .filter(({ seq }) => !this.#getJson<InstantaneaOutbox>(claveInstantanea(seq))?.operacion);
    this.borrarDelOutbox(sueltas.map(({ seq }) => seq));
  }

  /** Quita lo guardado para entradas que ya no están en la cola. */
  limpiarInstantaneas(): void {
    this.sql.guion(`
      DELETE FROM local WHERE clave >= 'sync_fila:' AND clave < 'sync_fila;'
        AND clave NOT IN (SELECT 'sync_fila:' || seq FROM outbox)
    `);
  }

  /** Primera subida: toda la obra espera en la cola. Devuelve cuántas filas son. */
  encolarTodo(): number {
    return this.transaccion(() => {
      this.conOutbox = true;
      this.sql.guion("DELETE FROM outbox");
      this.limpiarInstantaneas();
      let encoladas = 0;
      // Un avance, antes que su planilla: pudo pasar de un mes que otro cerró a uno abierto. De cada tabla, primero lo
      // borrado: con meses cerrados, la nube no acepta una partida mientras tenga otra con su código.
      for (const tabla of TABLAS_OBRA) {
        for (const [id] of this.sql.listas(`SELECT id FROM "${tabla}" WHERE hlc = '' ORDER BY rowid`)) {
          this.sql.ejecutar(`UPDATE "${tabla}" SET hlc = ? WHERE id = ?`, this.reloj.tick(), id);
        }
        encoladas += this.sql.ejecutar(
          `INSERT INTO outbox (tbl, row_id, hlc) SELECT ?, id, hlc FROM "${tabla}"
           WHERE ${tabla === "adjuntos" ? ADJUNTOS_QUE_VIAJAN : "true"} ORDER BY deleted DESC, rowid`,
          tabla,
        ).cambios;
      }
      return encoladas;
    });
  }

  /**
   * El servidor volvió a un respaldo: sube otra vez lo que ya había confirmado, y después lo que esperaba subir,
   * como esperaba. `encolar` pone toda la obra en la cola; `enviado` es el envío que quedó sin respuesta.
   */
  reencolar(encolar: () => void, enviado: { envio: string; seqs: readonly number[] } | null): void {
    // No es una edición: sus entradas no forman una operación.
    this.sql.transaccion(() => {
      const esperan = this.sql.filas<EnCola & { valor: string }>(
        `SELECT outbox.*, valor FROM outbox JOIN local ON clave = 'sync_fila:' || seq
         WHERE json_valid(valor) AND valor -> '$.confirmada' IS NULL ORDER BY seq`,
      );
      encolar();
      const vistas = new Set<string>();
      const salieron = new Set(enviado?.seqs);
      for (const { seq, tbl, row_id, hlc, valor } of esperan) {
        const instantanea: InstantaneaOutbox = JSON.parse(valor);
        if (salieron.has(seq)) instantanea.envio ??= enviado!.envio;
        const clave = claveSellos(tbl, row_id);
        if (!vistas.has(clave)) this.#reponerConfirmada(tbl, row_id, instantanea);
        vistas.add(clave);
        const { ultimo } = this.sql.ejecutar(
          "INSERT INTO outbox (tbl, row_id, hlc) VALUES (?, ?, ?)",
          tbl,
          row_id,
          hlc,
        );
        this.#guardarInstantanea(ultimo, instantanea);
      }
    });
  }

  /** De una fila con cambios por subir, la que la nube conocía es la de antes del primero. */
  #reponerConfirmada(tabla: string, id: string, { base, previa }: InstantaneaOutbox): void {
    const seq = Number(
      this.sql.valor("SELECT seq FROM outbox WHERE tbl = ? AND row_id = ? LIMIT 1", tabla, id) ?? 0,
    );
    // De un cierre que se reabrió basta la reapertura: entrando primero, cerraría el mes a lo demás.
    if (!base || !previa || (tabla === "cierres" && seq < 0)) {
      this.sql.ejecutar("DELETE FROM outbox WHERE seq = ?", seq);
      return;
    }
    const { hlc, sellos } = previa;
    this.#guardarInstantanea(seq, {
      hlc,
      deleted: 0,
      data: base,
      confirmada: true,
      ...(sellos && { sellos }),
    });
  }
}
