// Qué sube de cada escritura, y cuándo se escribió cada columna.
import { randomUUID } from "node:crypto";
import { type CierreVisto, esDelCierre, esTramite } from "@marevia/shared/cierres/reapertura";
import { apenasTras, fmtHlc, NADIE, type SelloHlc } from "@marevia/shared/hlc";
import {
  BORRADA,
  conoce,
  escritasEntre,
  historiaDe,
  LAS_DEMAS,
  LUGAR,
  selloDeColumna,
  sellosTras,
  unir,
} from "@marevia/shared/nube/combinar";
import { type CambioNube, type Sellos, SIN_FILA } from "@marevia/shared/nube/formato";
import { filaAJson } from "@marevia/shared/sync/filas";
import { TABLAS_ENTERAS } from "@marevia/shared/sync/tablas";
import { sustentadaPor, tablaSustentoDe } from "../../common/schema/index";
import { ColaDb, type EnCola, type InstantaneaOutbox } from "./cola";
import type { FilaDb } from "./filas-db";
import { otrosDeSuPlanilla, planillaDe } from "./planilla-del-mes";
import { SinVer } from "./sin-ver";

export class SalidaDb extends ColaDb {
  readonly sinVer = new SinVer();

  // ——— Anotar ———

  /** El de lo que se va a escribir: mayor que los de la fila, que la fecha del servidor pudo dejar en el futuro. */
  protected selloPara(tabla: string, id: string, hlc: SelloHlc | null = ""): SelloHlc {
    const suyos = this.conOutbox ? Object.values(this.sellosDe(tabla, id) ?? {}) : [];
    return this.reloj.tick([hlc ?? "", ...suyos].sort().at(-1)!.split(" ", 1)[0]);
  }

  /** Encola la fila recién escrita; `guardada` es la que había antes. Sin ella va entera, como quien no la conocía. */
  outbox(tabla: string, id: string, sello: SelloHlc, guardada: FilaDb | null | undefined): void {
    if (!this.conOutbox || !this.seSincroniza(tabla, id)) return;
    // La que vuelve sin que la nube la tuviera es nueva: lo suyo se escribe ahora.
    const previa = guardada?.hlc === SIN_FILA ? null : guardada;
    if (previa) this.#fijarEnCola(tabla, id, previa);
    const encolar = (instantanea: InstantaneaOutbox) => this.encolar(tabla, id, sello, instantanea);
    const fila = this.obtenerDb(tabla, id)!;
    const instantanea = {
      hlc: fila.hlc,
      deleted: fila.deleted ? 1 : 0,
      data: filaAJson(fila),
      ...(sello > this.reloj.last() && { sigue: true }),
      ...(esTramite(tabla) && { cierre: this.cierreDe(fila) }),
    } as const;
    if (TABLAS_ENTERAS.has(tabla)) {
      const anterior = previa && { previa: { hlc: previa.hlc, deleted: previa.deleted } };
      encolar({ ...instantanea, ...anterior });
      return;
    }
    // Quien escribe un avance ve los demás de su planilla, o que no hay otro.
    const enPlanilla = tabla === "avances" && planillaDe(id) !== null;
    const veia = enPlanilla ? this.#enSuPlanilla(id) : "";
    if (!previa) {
      if (previa === null && enPlanilla)
        this.guardarSellos(tabla, id, sellosTras({ hlc: sello }, ["cant"], sello, veia));
      encolar({ ...instantanea, base: previa, sellos: this.sellosDe(tabla, id) });
      return;
    }
    const antes = filaAJson(previa);
    const anterior = { hlc: previa.hlc, deleted: previa.deleted, sellos: this.sellosDe(tabla, id) };
    const escritas = escritasEntre(tabla, { deleted: previa.deleted, data: antes }, instantanea);
    const esDeOtro = (columna: string) => !this.esPropio(historiaDe(anterior, columna));
    const sinVer = this.sinVer.reemplazadas(tabla, id, escritas, esDeOtro, antes, !!instantanea.deleted);
    // Sin lo que no se vio: quien lo escribió lo lee en sus conflictos.
    const solos = Object.fromEntries(sinVer.map(columna => [columna, sello]));
    // Y, en él, la cantidad que tenía.
    const vista = veia && !previa.deleted ? unir(veia, historiaDe(anterior, "cant")) : veia;
    const sellos = { ...sellosTras(anterior, escritas, sello, vista), ...solos };
    const cantidad = historiaDe({ hlc: "", sellos }, "cant");
    if (escritas.includes("cant") && !sinVer.includes("cant"))
      Object.assign(sellos, { cant: unir(cantidad, ...this.#enSuSustento(tabla, id, sello)) });
    else if (escritas.includes(LUGAR))
      // Sigue siendo de quien la escribió.
      Object.assign(sellos, {
        cant: `${cantidad.split(" ", 1)[0]} ${unir(cantidad, ...this.#enSuSustento(tabla, id, sello, false))}`,
      });
    if (escritas.includes("estado"))
      Object.assign(sellos, {
        estado: unir(sellos.estado!, ...this.#quitadasDeSuSustento(tabla, id, sello)),
      });
    if (instantanea.deleted) Object.assign(sellos, this.vistoEn(tabla, fila, sellos[BORRADA]!));
    const base = previa.deleted ? null : antes;
    encolar({ ...instantanea, base, sellos, previa: anterior });
    this.guardarSellos(tabla, id, sellos);
  }

  /** El que se presenta o se cobra con ese trámite. */
  cierreDe({ per }: Readonly<Record<string, unknown>>): CierreVisto | undefined {
    return this.sql.fila<CierreVisto>(
      "SELECT id, neto FROM cierres WHERE per IS ? AND NOT deleted",
      Number(per),
    );
  }

  /**
   * De una fila de planilla que se borra, lo que se veía de la cantidad y del mes de su registro. Si se fue con él, o si esa
   * cantidad no contaba con ella, también ese borrado: nadie la quitó sola.
   */
  protected vistoEn(tabla: string, { reg }: FilaDb, borrada: string, nacio = ""): Sellos {
    const dueno = sustentadaPor(tabla);
    const fila = dueno && this.obtenerDb(dueno, String(reg));
    if (!fila) return {};
    const sellada = { hlc: fila.hlc, sellos: this.sellosDe(dueno, fila.id) };
    const seFue = !!fila.deleted || (nacio !== "" && !conoce(sellada, "cant", nacio));
    const visto = ["cant", LUGAR].map(columna => historiaDe(sellada, columna));
    return { [LUGAR]: unir(seFue ? borrada : "", ...visto) };
  }

  /** Quien escribe una cantidad, o la pasa a otro mes, ve las filas que la miden, aunque se escribieran después que ella. */
  #enSuSustento(tabla: string, id: string, sello: SelloHlc, conVueltas = true): SelloHlc[] {
    const planilla = tablaSustentoDe(tabla);
    if (!planilla) return [];
    return this.sql
      .filas<Pick<FilaDb, "id" | "hlc">>(`SELECT id, hlc FROM ${planilla} WHERE reg = ? AND deleted = 0`, id)
      .flatMap(fila => {
        const sellos = this.sellosDe(planilla, fila.id);
        // También que volvió, si se había borrado: la cantidad se escribe con ella.
        const vuelta = conVueltas ? sellos?.[BORRADA]?.split(" ", 1)[0] : undefined;
        return [selloDeColumna({ hlc: fila.hlc, sellos }, "reg"), vuelta ?? ""];
      })
      .filter(suyo => suyo < sello);
  }

  /** Y quien la aprueba, las que ya no están. */
  #quitadasDeSuSustento(tabla: string, id: string, sello: SelloHlc): SelloHlc[] {
    const planilla = tablaSustentoDe(tabla);
    if (!planilla) return [];
    return this.sql
      .listas(`SELECT hlc FROM ${planilla} WHERE reg = ? AND deleted = 1`, id)
      .map(([hlc]) => String(hlc))
      .filter(suyo => suyo < sello);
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
    if (esDelCierre(tabla) && !deleted && this.obtenerDb(tabla, id)?.deleted) {
      this.borrarDelOutbox(sin.map(({ seq }) => seq));
      return;
    }
    for (const { seq } of sin) {
      const sellos = this.sellosDe(tabla, id);
      this.guardarInstantanea(seq, { hlc, deleted: deleted ? 1 : 0, data: filaAJson(fila), sellos });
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
    this.#resellar(tabla, id, ({ hlc, sellos, previa }) => {
      if (!sellos || !previa) return null;
      const antes = { hlc: previa.hlc, sellos: previa.sellos ?? undefined };
      const recientes = columnas.filter(columna => selloDeColumna({ hlc: "", sellos }, columna) === hlc);
      const nuevos = recientes.flatMap(columna => {
        // Un avance que nadie movió está en su lugar desde que se escribió.
        const desde = selloDeColumna(antes, columna) || selloDeColumna(antes, columnas[0]!);
        // Ir con la fila que nombra vale más que dejar de nombrarla.
        const suyo = apenasTras(desde, 2, autor);
        return suyo ? [[columna, unir(suyo, sabiendo ? historiaDe(antes, columna) : "")]] : [];
      });
      return { ...sellos, ...Object.fromEntries(nuevos) };
    });
  }

  /**
   * El programa llenó esas columnas de una fila nueva donde faltaba: lo que otro escriba en ellas vale más, aun si fue antes
   * y, si los dos las llenaron, lo de mayor `orden`.
   */
  llenoElPrograma(tabla: string, id: string, columnas: readonly string[], orden: number): void {
    const suyos = columnas.map(columna => [columna, fmtHlc(orden, 0, NADIE)]);
    this.#resellar(tabla, id, ({ hlc, sellos, base }) =>
      base === null ? { [LAS_DEMAS]: hlc, ...sellos, ...Object.fromEntries(suyos) } : null,
    );
  }

  /** Cambia los sellos de lo último que se escribió en la fila, si todavía no sube. */
  #resellar(tabla: string, id: string, nuevos: (ultima: InstantaneaOutbox) => Sellos | null): void {
    const seq = Number(this.sql.valor("SELECT max(seq) FROM outbox WHERE tbl = ? AND row_id = ?", tabla, id));
    const ultima = this.instantaneaDe(seq);
    const sellos = ultima && nuevos(ultima);
    if (!sellos) return;
    this.guardarInstantanea(seq, { ...ultima, sellos });
    this.guardarSellos(tabla, id, sellos);
  }

  /** Cada columna queda con el sello con que subió, si no se escribió después. */
  comoSubieron(enviados: readonly CambioNube[]): void {
    for (const { tbl, id, hlc, base, sellos } of enviados) {
      const suyos = base && sellos && this.sellosDe(tbl, id);
      if (!suyos) continue;
      const selloEn = (sellos: Sellos, columna: string) => selloDeColumna({ hlc: "", sellos }, columna);
      const siguen = Object.entries(suyos).filter(([columna]) => {
        const suyo = selloEn(suyos, columna);
        return suyo > hlc || suyo <= selloEn(sellos, columna);
      });
      if (siguen.length < Object.keys(suyos).length)
        this.guardarSellos(tbl, id, { ...sellos, ...Object.fromEntries(siguen) });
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
}
