// Las filas que se cambiaron a la vez, como las veía cada uno: este equipo hasta que la nube contestó, y los demás.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave } from "@marevia/shared/leer";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { type ObraDb, viva } from "../db/obra-db";
import type { Memoria } from "./a-medias";
import { esDeAqui } from "./repetidas";

export type Lado = "aqui" | "alla";
export const OTRO = { aqui: "alla", alla: "aqui" } as const;
type Fila = FilaObra | null;

interface Cambiada {
  aqui: Fila;
  /** Como la conocían los demás, si aquí esperaba subir. */
  base?: Fila;
}

export class LoDeCadaUno {
  readonly #cambiadas: ReadonlyMap<string, Map<string, Cambiada>>;
  /** Hasta dónde se leyó la cola. */
  #hasta: number | undefined;
  /** Como quedaron, antes de arreglar nada. */
  readonly #ahora = new Map<string, ReadonlyMap<string, FilaObra>>();
  readonly #grupos = new Map<string, ReadonlyMap<string, readonly string[]>>();

  constructor(
    private readonly db: ObraDb,
    tablas: Iterable<string>,
  ) {
    this.#cambiadas = new Map([...tablas].map(tabla => [tabla, new Map()]));
  }

  get memoria(): Memoria {
    return Object.fromEntries([...this.#cambiadas].map(([tabla, filas]) => [`filas de ${tabla}`, filas]));
  }

  /** Lo que la nube todavía no tiene: antes de subir y, después, lo que se escribe mientras contesta. */
  leerSalida(conocian: (tabla: string, fila: FilaObra) => void): void {
    const { db } = this;
    const desde = this.#hasta;
    this.#hasta = Number(db.sql.valor("SELECT max(seq) FROM outbox") ?? 0);
    if (desde !== undefined && this.#hasta <= desde) return;
    for (const [tabla, cambiadas] of this.#cambiadas) {
      // De lo que se puso sin ver lo de otros no se sabe cómo estaba.
      const enCola = db.sql.listas(
        `SELECT row_id, valor -> '$.base', min(iif(valor -> '$.base' IS NULL, 1e18, seq))
         FROM outbox JOIN local ON clave = 'sync_fila:' || seq WHERE tbl = ? AND seq > ? GROUP BY row_id`,
        tabla,
        desde ?? 0,
      );
      const vivas = enCola.length > 0 ? this.#porId(tabla) : null;
      for (const [fila, valor] of enCola) {
        const id = String(fila);
        if (desde !== undefined && cambiadas.has(id)) continue;
        const enLaNube = JSON.parse(String(valor ?? "{}"));
        const base: Fila = enLaNube && { ...enLaNube, id };
        if (base) conocian(tabla, base);
        // De una vez que se cortó, los demás quizá conocen lo de antes.
        cambiadas.set(id, { base, ...cambiadas.get(id), aqui: vivas!.get(id) ?? null });
      }
    }
  }

  /** Lo que ese servidor perdió, quizá los demás no lo conocían: cuenta como lo que aquí esperaba subir. */
  mirarRespaldo(filas: readonly FilaNube[]): void {
    const porTabla = agruparPor(filas, ({ tbl }) => tbl);
    for (const [tabla, cambiadas] of this.#cambiadas) {
      const enLaNube = new Map((porTabla.get(tabla) ?? []).map(fila => [fila.id, fila]));
      for (const [id, hlc, deleted] of this.db.sql.listas(`SELECT id, hlc, deleted FROM "${tabla}"`)) {
        const suya = enLaNube.get(String(id));
        if (suya ? suya.hlc >= String(hlc) : deleted) continue;
        const base = suya && !suya.deleted ? ({ ...suya.data, id } as FilaObra) : null;
        cambiadas.set(String(id), { base, aqui: this.db.obtener(tabla, String(id)) });
      }
    }
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, deleted }: FilaNube): void {
    const cambiadas = this.#cambiadas.get(tbl);
    if (!cambiadas || cambiadas.has(id)) return;
    const guardada = this.db.obtenerDb(tbl, id);
    const aqui = guardada && viva(guardada);
    // La que aquí se borró y vuelve, otro la cambiaba sin saberlo.
    const vuelve = guardada?.deleted && !deleted && esDeAqui(this.db, guardada.hlc);
    cambiadas.set(id, vuelve ? { aqui, base: viva({ ...guardada, deleted: 0 }) } : { aqui });
  }

  /** Con todo lo que la nube devolvió. */
  comparar(): void {
    for (const tabla of this.#cambiadas.keys()) this.#ahora.set(tabla, this.#porId(tabla));
  }

  #porId(tabla: string): ReadonlyMap<string, FilaObra> {
    return new Map((this.db.listado(tabla) as readonly FilaObra[]).map(fila => [fila.id, fila]));
  }

  cambiadas(tabla: string): readonly string[] {
    return [...this.#cambiadas.get(tabla)!.keys()];
  }

  /** La escribió este equipo y los demás no la conocían. */
  esperaba(tabla: string, id: string): boolean {
    return this.#cambiadas.get(tabla)!.get(id)?.base !== undefined;
  }

  ver(vista: "base" | "ahora" | Lado, tabla: string, id: string): Fila {
    const ahora = this.#ahora.get(tabla)?.get(id) ?? null;
    const cambiada = this.#cambiadas.get(tabla)!.get(id);
    if (!cambiada || vista === "ahora") return ahora;
    const { aqui, base = aqui } = cambiada;
    if (vista !== "alla") return vista === "aqui" ? aqui : base;
    // Lo que allá se escribió y no quedó no se sabe: cuenta como estaba.
    if (!aqui) return ahora ?? base;
    if (!ahora || !base || base === aqui) return base && ahora;
    const suyo = Object.entries(ahora).filter(([campo, valor]) => valor !== aqui[campo]);
    return { ...base, ...Object.fromEntries(suyo) };
  }

  /** Las filas que para él tenían ese código en ese campo. */
  con(vista: "base" | "ahora" | Lado, tabla: string, campo: string, codigo: string): readonly string[] {
    const cuales = `${vista} ${tabla} ${campo}`;
    let grupos = this.#grupos.get(cuales);
    if (!grupos) {
      const ids = new Set([...this.#ahora.get(tabla)!.keys(), ...this.#cambiadas.get(tabla)!.keys()]);
      grupos = agruparPor([...ids], id => clave(this.ver(vista, tabla, id)?.[campo]));
      this.#grupos.set(cuales, grupos);
    }
    return grupos.get(codigo) ?? [];
  }
}
