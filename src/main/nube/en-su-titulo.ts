// Una persona mueve un título con lo suyo mientras otra le agrega una partida: va con él, porque una partida es del título
// que dice su ítem.
import { clave, texto } from "@marevia/shared/leer";
import { BORRADA, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { Citas, FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { siguienteItem } from "../../common/metrados-planilla";
import type { ObraDb } from "../db/obra-db";
import { padreDe } from "../servicios/metrados/metrados-operar-partidas";
import { ordenesDeLosDos } from "../servicios/presupuesto/orden-partidas";
import type { Memoria } from "./a-medias";
import { MOTIVO_EN_USO } from "./codigos";
import { editables, esDeAqui } from "./repetidas";

const itemDelTitulo = (fila: Readonly<Record<string, unknown>> | null): string => padreDe(texto(fila?.item));

export class EnSuTitulo {
  /** De cada partida nueva, su título para quien la escribió y el ítem que este tenía. */
  readonly #titulos = new Map<string, readonly [id: string, item: string]>();
  readonly memoria: Memoria = { titulosDeNuevas: this.#titulos };

  constructor(private readonly db: ObraDb) {}

  #fila = (id: string) => this.db.obtener("partidas", id) as FilaObra | null;

  antes(): void {
    this.#anotar(this.db.creadasSinSubir("partidas"));
  }

  /** Las que el servidor olvidó son nuevas para quien no las había recibido. */
  mirarRespaldo(filas: readonly FilaNube[]): void {
    const estan = new Set(filas.flatMap(({ tbl, id }) => (tbl === "partidas" ? id : [])));
    this.#anotar(this.db.listado("partidas").flatMap(({ id }) => (estan.has(id) ? [] : id)));
  }

  #anotar(nuevas: readonly string[]): void {
    if (nuevas.length === 0) return;
    const titulos = new Map(
      this.db
        .listado("partidas")
        .flatMap(({ id, tipo, subp, item }) => (tipo === "Título" ? [[`${clave(subp)} ${item}`, id]] : [])),
    );
    for (const id of nuevas) {
      const fila = this.#fila(id);
      const item = itemDelTitulo(fila);
      const titulo = titulos.get(`${clave(fila?.subp)} ${item}`);
      if (titulo && this.#titulos.get(id)?.[1] !== item) this.#titulos.set(id, [titulo, item]);
    }
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, data, citas }: FilaNube): void {
    if (tbl === "partidas" && citas?.item && this.db.hlcDe(tbl, id) === null)
      this.#titulos.set(id, [citas.item, itemDelTitulo(data)]);
  }

  /** Lo que nombra una fila que va a subir. */
  citasDe(tabla: string, id: string): Citas {
    const titulo = tabla === "partidas" && this.#titulos.get(id);
    return titulo ? { item: titulo[0] } : {};
  }

  /** Alguien lo borró y puso otro en su lugar: lo que se le agregó sin saberlo no es del nuevo. */
  #traer(titulo: string, item: string): void {
    const { db } = this;
    const borrado = db.selladaDe("partidas", titulo);
    if (!borrado) return;
    const suya = esDeAqui(db, selloDeColumna(borrado, BORRADA));
    db.corregir("partidas", titulo, { item }, suya);
    const fila = this.#fila(titulo)!;
    if (suya)
      db.registrarConflicto("partidas", titulo, fila, { ...fila, borrada: 1 }, null, null, MOTIVO_EN_USO);
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    if (this.#titulos.size === 0 || !editables(db)("partidas")) return [];
    const movidas = new Set<string>();
    db.transaccion(() => {
      for (const [id, [titulo, antes]] of this.#titulos) {
        const [fila, suTitulo] = [this.#fila(id), this.#fila(titulo)];
        if (!fila || suTitulo?.item === antes || itemDelTitulo(fila) !== antes) continue;
        const ambito = db.listado("partidas").filter(({ subp }) => clave(subp) === clave(fila.subp));
        if (!suTitulo && ambito.some(({ tipo, item }) => tipo === "Título" && item === antes)) {
          this.#traer(titulo, siguienteItem(ambito, padreDe(antes)));
          movidas.add(titulo);
        }
        const suyo = texto(this.#fila(titulo)?.item);
        if (!suyo) continue;
        db.escribir("partidas", { id, item: siguienteItem(ambito, suyo) });
        movidas.add(id);
      }
      if (movidas.size === 0) return;
      for (const [{ id }, ord] of ordenesDeLosDos(db.listado("partidas"), fila => movidas.has(fila.id)))
        db.escribir("partidas", { id, ord });
    });
    return movidas.size > 0 ? ["partidas"] : [];
  }
}
