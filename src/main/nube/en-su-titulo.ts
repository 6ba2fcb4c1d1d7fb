// Una persona mueve, ordena o borra un título mientras otra trabaja en lo suyo: cada partida sigue en el título en que
// alguien la puso, que es el que dice su ítem.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave, texto } from "@marevia/shared/leer";
import { BORRADA, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { Citas, FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { compararItem } from "../../common/agrupar";
import { siguienteItem } from "../../common/metrados-planilla";
import type { ObraDb } from "../db/obra-db";
import { padreDe } from "../servicios/metrados/metrados-operar-partidas";
import { ordenesDeLosDos } from "../servicios/presupuesto/orden-partidas";
import type { Memoria } from "./a-medias";
import { MOTIVO_EN_USO } from "./codigos";
import { editables, esDeAqui } from "./repetidas";

const itemDelTitulo = (fila: Readonly<Record<string, unknown>> | null): string => padreDe(texto(fila?.item));
const lugarDe = ({ subp, item }: Readonly<Record<string, unknown>>): string => `${clave(subp)} ${item}`;

/** De qué título era una partida para quien la escribió, y el ítem que este tenía. */
type Suyo = readonly [titulo: string, item: string, movida: "aquí" | "por otro" | "no"];

export class EnSuTitulo {
  readonly #titulos = new Map<string, Suyo>();
  readonly memoria: Memoria = { titulosDeNuevas: this.#titulos };
  /** Los títulos que había, por su lugar. */
  #habia: ReadonlyMap<string, FilaObra> | undefined;

  constructor(private readonly db: ObraDb) {}

  #fila = (id: string) => this.db.obtener("partidas", id) as FilaObra | null;
  #deTitulos = () =>
    (this.db.listado("partidas") as readonly FilaObra[]).filter(
      ({ tipo, item }) => tipo === "Título" && !!item,
    );
  #ambito = ({ subp }: FilaObra) =>
    this.db.listado("partidas").filter(fila => clave(fila.subp) === clave(subp));

  alContestar(): void {
    const escritas = this.db.sql.listas(
      `SELECT row_id, max(valor ->> '$.base.item' IS NOT valor ->> '$.data.item')
       FROM outbox JOIN local ON clave = 'sync_fila:' || seq
       WHERE tbl = 'partidas' AND json_type(valor, '$.base') IS NOT NULL GROUP BY row_id`,
    );
    this.#anotar(escritas.map(([id, movida]) => [String(id), movida ? "aquí" : "no"]));
  }

  /** Lo que el servidor olvidó es nuevo para quien no lo había recibido. */
  mirarRespaldo(filas: readonly FilaNube[]): void {
    const estaban = new Map(
      filas.flatMap(({ tbl, id, data }) => (tbl === "partidas" ? [[id, data?.item]] : [])),
    );
    const otras = this.db.listado("partidas").filter(({ id, item }) => estaban.get(id) !== item);
    this.#anotar(otras.map(({ id }) => [id, "aquí"]));
  }

  #anotar(escritas: readonly (readonly [id: string, movida: Suyo[2]])[]): void {
    if (escritas.length === 0) return;
    const titulos = new Map(this.#deTitulos().map(fila => [lugarDe(fila), fila]));
    this.#habia ??= titulos;
    for (const [id, movida] of escritas) {
      const fila = this.#fila(id);
      const item = itemDelTitulo(fila);
      const titulo = item ? titulos.get(lugarDe({ ...fila, item }))?.id : "";
      if (fila && titulo !== undefined && this.#titulos.get(id)?.[1] !== item)
        this.#titulos.set(id, [titulo, item, movida]);
    }
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, data, citas }: FilaNube): void {
    if (tbl === "partidas" && citas?.item !== undefined && this.#fila(id)?.item !== data?.item)
      this.#titulos.set(id, [citas.item, itemDelTitulo(data), "por otro"]);
  }

  /** Lo que nombra una fila que va a subir. */
  citasDe(tabla: string, id: string): Citas {
    const titulo = tabla === "partidas" && this.#titulos.get(id);
    return titulo ? { item: titulo[0] } : {};
  }

  /** Alguien lo borró, y quizá puso otro en su lugar: lo que se le agregó sin saberlo no es del nuevo. */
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

  #seMovio = (id: string) => (this.#titulos.get(id)?.[2] ?? "no") !== "no";

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    if (this.#titulos.size === 0 || !editables(db)("partidas")) return [];
    const movidas = new Set<string>();
    db.transaccion(() => {
      const suyas = (db.listado("partidas") as readonly FilaObra[]).filter(({ id }) => this.#titulos.has(id));
      // Cada subtítulo, con el suyo, antes que sus partidas.
      const niveles = agruparPor(suyas, ({ item }) => texto(item).split(".").length);
      for (const [nivel, juntas] of [...niveles].sort(([a], [b]) => a - b)) {
        this.#seguir(juntas, movidas);
        this.#separar(nivel, movidas);
      }
      if (movidas.size === 0) return;
      for (const { id } of suyas) if (this.#seMovio(id)) movidas.add(id);
      for (const [{ id }, ord] of ordenesDeLosDos(db.listado("partidas"), fila => movidas.has(fila.id)))
        db.escribir("partidas", { id, ord });
    });
    return movidas.size > 0 ? ["partidas"] : [];
  }

  /** Su título se movió, o se borró, sin ella. */
  #quedoSinEl(fila: FilaObra): boolean {
    const [titulo, antes] = this.#titulos.get(fila.id)!;
    const suTitulo = this.#fila(titulo);
    if (!titulo || suTitulo?.item === antes || itemDelTitulo(fila) !== antes) return false;
    return !suTitulo || this.#seMovio(fila.id);
  }

  #seguir(juntas: readonly FilaObra[], movidas: Set<string>): void {
    const { db } = this;
    const sueltas = new Set(juntas.filter(fila => this.#quedoSinEl(fila)));
    if (sueltas.size === 0) return;
    const quietas = (db.listado("partidas") as readonly FilaObra[]).filter(fila => !sueltas.has(fila));
    const ocupados = new Set(quietas.map(lugarDe));
    for (const fila of [...sueltas].sort((a, b) => compararItem(a.item, b.item))) {
      const [titulo, antes] = this.#titulos.get(fila.id)!;
      const estaba = this.#fila(titulo) !== null;
      if (!estaba) {
        const hayOtro = ocupados.has(lugarDe({ ...fila, item: antes }));
        const item = hayOtro ? siguienteItem(this.#ambito(fila), padreDe(antes)) : antes;
        this.#traer(titulo, item);
        ocupados.add(lugarDe({ ...fila, item }));
        movidas.add(titulo);
      }
      const suyo = texto(this.#fila(titulo)?.item);
      if (!suyo) continue;
      let item = suyo + texto(fila.item).slice(antes.length);
      if ((!estaba && suyo !== antes) || ocupados.has(lugarDe({ ...fila, item })))
        item = siguienteItem(this.#ambito(fila), suyo);
      ocupados.add(lugarDe({ ...fila, item }));
      if (item === fila.item) continue;
      db.escribir("partidas", { id: fila.id, item });
      movidas.add(fila.id);
    }
  }

  /** Dos llevaron cada una un título al mismo lugar: uno toma el que quedó libre, o el que sigue. */
  #separar(nivel: number, movidas: Set<string>): void {
    const titulos = this.#deTitulos().filter(({ item }) => texto(item).split(".").length === nivel);
    for (const iguales of agruparPor(titulos, lugarDe).values()) {
      const suyos = iguales.filter(({ id }) => this.#seMovio(id));
      if (new Set(suyos.map(({ id }) => this.#titulos.get(id)![2])).size < 2) continue;
      const cede = suyos.toSorted((a, b) => (a.id < b.id ? -1 : 1)).at(-1)!;
      const [ambito, padre] = [this.#ambito(cede), itemDelTitulo(cede)];
      const libre = [...(this.#habia?.values() ?? [])].find(
        titulo =>
          clave(titulo.subp) === clave(cede.subp) &&
          itemDelTitulo(titulo) === padre &&
          !ambito.some(({ item }) => item === titulo.item),
      );
      this.db.escribir("partidas", { id: cede.id, item: libre?.item ?? siguienteItem(ambito, padre) });
      movidas.add(cede.id);
    }
  }
}
