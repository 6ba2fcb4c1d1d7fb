// Dos personas agregan partidas a la vez, o una las agrega y otra las ordena: sin esto, los capítulos de una quedarían
// entre los de la otra.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave } from "@marevia/shared/leer";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { compararItem } from "../../common/agrupar";
import type { ObraDb } from "../db/obra-db";
import { editables } from "../db/permisos";
import { ordenesDeLosDos } from "../servicios/presupuesto/orden-partidas";
import type { Memoria } from "./a-medias";

const TABLAS = ["partidas", "contrato"] as const;
type Tabla = (typeof TABLAS)[number];
type FilaOrdenada = FilaObra & { readonly ord: number };

export class Intercaladas {
  readonly #deAqui = new Set<string>();
  readonly #llegaron = new Set<string>();
  /** Las que ya estaban y alguien numeró otra vez: quien mueve una numera toda la lista. */
  readonly #numeradasAqui = new Set<string>();
  readonly #numeradasAlla = new Set<string>();
  readonly memoria: Memoria = {
    partidasDeAqui: this.#deAqui,
    partidasDeAlla: this.#llegaron,
    partidasNumeradasAqui: this.#numeradasAqui,
    partidasNumeradasAlla: this.#numeradasAlla,
  };

  constructor(private readonly db: ObraDb) {}

  /** Antes de subir: las que la nube todavía no tiene, o no tiene en ese orden. */
  antes(): void {
    for (const id of TABLAS.flatMap(tabla => this.db.creadasSinSubir(tabla))) this.#deAqui.add(id);
    for (const { id, antes, despues } of this.db.cambiosPorSubir(["partidas"]))
      if (antes && antes.ord !== despues.ord) this.#numeradasAqui.add(id);
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, deleted, data }: FilaNube): void {
    if (this.#deAqui.size + this.#numeradasAqui.size === 0) return;
    if (deleted || !TABLAS.some(tabla => tabla === tbl)) return;
    if (this.db.hlcDe(tbl, id) === null) this.#llegaron.add(id);
    else if (tbl === "partidas") {
      const aqui = this.db.obtener(tbl, id);
      const movida = this.#numeradasAqui.has(id) && aqui?.item !== data?.item;
      if (movida || aqui?.ord !== data?.ord) this.#numeradasAlla.add(id);
    }
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    if (this.#llegaron.size + this.#numeradasAlla.size === 0) return [];
    const puede = editables(this.db);
    return TABLAS.filter(tabla => puede(tabla) && this.#separarEn(tabla));
  }

  #separarEn(tabla: Tabla): boolean {
    const filas: readonly FilaOrdenada[] = this.db.listado(tabla);
    const ocupados = new Set(filas.flatMap(({ id, ord }) => (this.#llegaron.has(id) ? ord : [])));
    const chocan =
      filas.some(({ id, ord }) => this.#deAqui.has(id) && ocupados.has(ord)) || this.#seMezclaron(filas);
    const nuevas = chocan ? filas.filter(({ id }) => this.#deAqui.has(id) || this.#llegaron.has(id)) : [];
    const sueltas = new Set([...nuevas, ...this.#deLaListaAnterior(filas)]);
    const ordenes = ordenesDeLosDos(filas, fila => sueltas.has(fila));
    if (ordenes.size === 0 || (!chocan && yaEstan(filas, ordenes))) return false;
    this.db.transaccion(() => {
      for (const [{ id }, ord] of ordenes) this.db.escribir(tabla, { id, ord });
    });
    return true;
  }

  /** Cada persona la tenía en el orden de sus ítems, y junta ya no lo está. */
  #seMezclaron = (filas: readonly FilaOrdenada[]): boolean =>
    !enOrden(filas) &&
    [this.#deAqui, this.#llegaron].every(de => enOrden(filas.filter(({ id }) => !de.has(id))));

  /** Si alguien numeró la lista, lo de quien escribió menos trae el orden que tenía antes. */
  #deLaListaAnterior(filas: readonly FilaOrdenada[]): readonly FilaOrdenada[] {
    if (!filas.some(({ id }) => this.#numeradasAqui.has(id) || this.#numeradasAlla.has(id))) return [];
    const deAqui = filas.filter(({ id }) => this.#deAqui.has(id) || this.#numeradasAqui.has(id));
    const deAlla = filas.filter(({ id }) => this.#llegaron.has(id) || this.#numeradasAlla.has(id));
    return deAqui.length < deAlla.length ? deAqui : deAlla;
  }
}

const enOrden = (filas: readonly FilaOrdenada[]): boolean =>
  [...agruparPor(filas, ({ subp }) => clave(subp)).values()].every(suyas => {
    const items = suyas.flatMap(({ item }) => item || []);
    return items.every((item, i) => i === 0 || compararItem(items[i - 1], item) <= 0);
  });

function yaEstan(filas: readonly FilaOrdenada[], ordenes: ReadonlyMap<FilaOrdenada, number>): boolean {
  const ordDe = (fila: FilaOrdenada) => ordenes.get(fila) ?? fila.ord;
  const ordenadas = [...filas].sort((a, b) => ordDe(a) - ordDe(b));
  return filas.every((fila, i) => fila === ordenadas[i] && fila.ord !== filas[i + 1]?.ord);
}
