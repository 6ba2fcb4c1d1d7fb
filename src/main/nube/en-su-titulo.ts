// Una persona mueve, ordena o borra un título mientras otra trabaja en lo suyo: cada partida sigue en el título en que
// alguien la puso, que es el que dice su ítem.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { clave, texto } from "@marevia/shared/leer";
import { memorizar } from "@marevia/shared/memorizar";
import { IGUALES } from "@marevia/shared/nube/combinar";
import type { Citas, FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { compararItem } from "../../common/agrupar";
import { padreDe, siguienteItem } from "../../common/metrados-planilla";
import type { ObraDb } from "../db/obra-db";
import { editables } from "../db/permisos";
import { lugarDe, titulosPorLugar } from "../db/titulo-de-entonces";
import { ordenesDeLosDos } from "../servicios/presupuesto/orden-partidas";
import type { Memoria } from "./a-medias";
import { llevar, traerEnUso } from "./codigos";
import { MISMO_ITEM, vistaDeHoy } from "./lo-de-aqui";

const TITULO = "Título";
const EN_ESPERA = "sync_titulos_en_espera";
const itemDelTitulo = (fila: Readonly<Record<string, unknown>> | null): string => padreDe(texto(fila?.item));
const nivelDe = ({ item }: FilaObra): number => texto(item).split(".").length;

/** Las que están en cada lugar, según su nivel: de un listado que no cambió se agrupan una vez. */
const lugaresPorNivel = memorizar((filas: readonly FilaObra[]) => {
  const conItem = filas.filter(({ item }) => !!item);
  return agruparPor([...agruparPor(conItem, fila => lugarDe(fila)).values()], ([una]) => nivelDe(una!));
});

/** Las que están debajo de cada lugar. */
const debajoDe = memorizar((filas: readonly FilaObra[]) =>
  agruparPor(
    filas.filter(({ item }) => !!item),
    fila => lugarDe(fila, itemDelTitulo(fila)),
  ),
);

/**
 * De qué título era una partida para quien la escribió, y el ítem y el subpresupuesto que este tenía; si lo espera, en
 * cuál se ve mientras tanto.
 */
type Suyo = readonly [titulo: string, item: string, subp?: unknown, seVeEn?: string];

export class EnSuTitulo {
  readonly #titulos = new Map<string, Suyo>();
  /** Las que llegaron a su lugar, con las que ya estaban en él para quien las puso. */
  readonly #llegaron = new Map<string, string>();
  /** De cada título que otro borró, las que dejó sin él. */
  readonly #dejadas = new Map<string, string>();
  /** De un título que llega movido, las que no fueron con él: quien lo movió las llevará cuando las conozca. */
  readonly #eranDe = new Map<string, Suyo>();
  readonly memoria: Memoria = {
    titulosDePartidas: this.#titulos,
    partidasDeTitulosMovidos: this.#eranDe,
    partidasDeOtroLugar: this.#llegaron,
    partidasSinTitulo: this.#dejadas,
  };
  /** Lo que había aquí sin lo que llega, por su id. */
  #habia = new Map<string, FilaObra>();
  #nuevas: ReadonlySet<string> = new Set();

  constructor(private readonly db: ObraDb) {}

  #fila = (id: string) => this.db.obtener("partidas", id) as FilaObra | null;
  #niveles = () => lugaresPorNivel(this.db.listado("partidas") as readonly FilaObra[]);
  #conItem = () => (this.db.listado("partidas") as readonly FilaObra[]).filter(({ item }) => !!item);
  #ambito = ({ subp }: FilaObra) =>
    this.db.listado("partidas").filter(fila => clave(fila.subp) === clave(subp));

  antes(): void {
    this.#nuevas = new Set(this.db.creadasSinSubir("partidas"));
    this.#habia = new Map(this.#conItem().map(fila => [fila.id, fila]));
    for (const [id, suyo] of JSON.parse(this.db.getLocal(EN_ESPERA) ?? "[]")) this.#eranDe.set(id, suyo);
    this.#anotarBorradas();
  }

  /** Si alguien trabajaba en lo que aquí se borró, vuelve al título en que él la tenía. */
  #anotarBorradas(): void {
    const borradas = this.db.sql.filas<FilaObra>(
      `SELECT id, item, subp FROM partidas WHERE deleted = 1 AND item <> ''
       AND id IN (SELECT row_id FROM outbox WHERE tbl = 'partidas')`,
    );
    if (borradas.length === 0) return;
    const eran = new Map<string, FilaObra>();
    for (const { id, antes, despues } of this.db.cambiosPorSubir(["partidas"]))
      if (!eran.has(id)) eran.set(id, antes ?? despues);
    const filas = this.db.sql.filas<FilaObra>("SELECT * FROM partidas WHERE item <> ''");
    const titulos = titulosPorLugar(filas.map(fila => eran.get(fila.id) ?? fila));
    for (const { id, item, subp } of borradas) {
      const era = this.#titulos.has(id) ? undefined : eran.get(id);
      const titulo = era && titulos.get(lugarDe(era, padreDe(texto(era.item))));
      if (titulo) this.#titulos.set(id, [titulo.id, padreDe(texto(item)), subp]);
    }
  }

  alContestar(): void {
    this.#anotar(this.db.cambiosPorSubir(["partidas"]));
  }

  /** Lo que el servidor olvidó es nuevo para quien no lo había recibido. */
  mirarRespaldo(filas: readonly FilaNube[]): void {
    const estaban = new Map(
      filas.flatMap(({ tbl, id, data }) => (tbl === "partidas" ? [[id, data?.item]] : [])),
    );
    const otras = this.db.listado("partidas").filter(({ id, item }) => estaban.get(id) !== item);
    // Su título pudo moverse con lo que ya llegó.
    for (const { id } of otras) {
      const suyo = this.#titulos.has(id) ? undefined : this.#deAntes(id);
      if (suyo) this.#titulos.set(id, suyo);
    }
    this.#anotar(otras);
    // Y la que aquí se borró puede volver.
    for (const fila of filas)
      if (fila.tbl === "partidas" && !fila.deleted && !this.#fila(fila.id)) this.#anotarComoLlego(fila);
  }

  #anotarComoLlego({ id, data, citas }: FilaNube): void {
    if (citas?.item !== undefined) this.#titulos.set(id, [citas.item, itemDelTitulo(data), data?.subp]);
  }

  #anotar(escritas: readonly { id: string }[]): void {
    if (escritas.length === 0) return;
    const titulos = titulosPorLugar(this.db.listado("partidas") as readonly FilaObra[]);
    for (const { id } of escritas) {
      const fila = this.#fila(id);
      if (!fila) continue;
      this.#habia.set(id, fila);
      const item = itemDelTitulo(fila);
      const [suyo, antes, subp, seVeEn] = this.#titulos.get(id) ?? this.#eranDe.get(id) ?? [];
      const enEl = item ? titulos.get(lugarDe({ ...fila, item }))?.id : "";
      // Quien la numeró sin que terminara de llegar su título no la sacó de él.
      const titulo = (enEl ?? seVeEn) === seVeEn ? suyo : enEl;
      if (titulo !== undefined && (antes !== item || clave(subp) !== clave(fila.subp)))
        this.#titulos.set(id, [titulo, item, fila.subp]);
    }
  }

  #titulosDeAntes: ReadonlyMap<string, FilaObra> | undefined;
  /** El título en que estaba aquí. */
  #deAntes(id: string): Suyo | undefined {
    const era = this.#eranDe.get(id);
    if (era) return era;
    this.#titulosDeAntes ??= titulosPorLugar([...this.#habia.values()]);
    const fila = this.#habia.get(id);
    const item = itemDelTitulo(fila ?? null);
    const titulo = item && this.#titulosDeAntes.get(lugarDe({ ...fila, item }));
    return titulo ? [titulo.id, item, titulo.subp] : undefined;
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar(fila: FilaNube): void {
    const { tbl, id, deleted, data, citas } = fila;
    if (tbl !== "partidas") return;
    const aqui = this.#fila(id);
    if (aqui?.tipo === TITULO && (deleted || lugarDe(aqui) !== lugarDe(data))) this.#recordarLasDe(id);
    if (deleted) {
      if (citas?.[IGUALES]) this.#dejadas.set(id, citas[IGUALES]);
      // Si alguien trabajaba en ella, vuelve con su título.
      const [titulo, item, subp] = (aqui && this.#deAntes(id)) || [];
      if (titulo && !this.#titulos.has(id)) this.#titulos.set(id, [titulo, item!, subp]);
    } else if (!aqui || lugarDe(aqui) !== lugarDe(data)) {
      this.#llegaron.set(id, citas?.[IGUALES] ?? "");
      this.#anotarComoLlego(fila);
    }
  }

  #debajo: ReadonlyMap<string, readonly FilaObra[]> | undefined;
  #recordarLasDe(titulo: string): void {
    this.#debajo ??= debajoDe([...this.#habia.values()]);
    const era = this.#habia.get(titulo);
    for (const { id } of (era && this.#debajo.get(lugarDe(era))) || []) {
      const suyo = this.#deAntes(id);
      if (suyo?.[0] === titulo) this.#eranDe.set(id, suyo);
    }
  }

  /** Lo que nombra una fila que va a subir. */
  citasDe(tabla: string, id: string): Citas {
    if (tabla !== "partidas") return {};
    const suyo = this.#titulos.get(id) ?? this.#deAntes(id);
    const dejadas = this.#sinTitulo(id).map(fila => MISMO_ITEM + fila.id);
    return { ...(suyo && { item: suyo[0] }), ...(dejadas.length > 0 && { [IGUALES]: dejadas.join(" ") }) };
  }

  /** Las que aquí quedaron sin ese título cuando se borró. */
  #sinTitulo(id: string): readonly FilaObra[] {
    const titulo = vistaDeHoy(this.db, "partidas").fila(id) ? null : this.db.obtenerDb("partidas", id);
    if (!titulo?.item || titulo.tipo !== TITULO) return [];
    const debajo = debajoDe(this.db.listado("partidas") as readonly FilaObra[]).get(lugarDe(titulo)) ?? [];
    return debajo.filter(fila => !this.#llegaron.has(fila.id));
  }

  #seDejo(partida: string, titulo: string): boolean {
    const dejadas = this.#dejadas.get(titulo) ?? "";
    return dejadas.split(" ").includes(MISMO_ITEM + partida);
  }

  #titulo(id: string): FilaObra | null {
    const fila = this.#fila(id);
    return fila?.item && fila.tipo === TITULO ? fila : null;
  }

  /**
   * Alguien lo borró, o le quitó su ítem, y quizá puso otro en su lugar: lo que se le agregó sin saberlo no es del nuevo.
   */
  #traer(titulo: string, item: string): void {
    const previo = this.db.obtenerDb("partidas", titulo);
    const cambios = previo?.tipo === TITULO ? { item } : { item, tipo: TITULO };
    if (previo) traerEnUso(this.db, "partidas", titulo, "item", cambios);
  }

  /** Mientras no vayan con él: si el servidor las olvida, ya no se sabría cuál era. */
  #recordarEnEspera(): void {
    if (this.#eranDe.size === 0) return;
    const titulos = titulosPorLugar(this.db.listado("partidas") as readonly FilaObra[]);
    const esperan = [...this.#eranDe].flatMap(([id, [titulo, antes, subp]]) => {
      const fila = this.#fila(id);
      if (!fila || itemDelTitulo(fila) !== antes || this.#seDejo(id, titulo)) return [];
      const lugar = lugarDe(fila, antes);
      return lugarDe(this.#titulo(titulo)) === lugar
        ? []
        : [[id, [titulo, antes, subp, titulos.get(lugar)?.id]]];
    });
    this.db.anotarLocal(EN_ESPERA, esperan.length > 0 ? JSON.stringify(esperan) : null);
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const cambiadas = this.#arreglar();
    this.#recordarEnEspera();
    return cambiadas;
  }

  #arreglar(): string[] {
    const { db } = this;
    if (this.#titulos.size + this.#llegaron.size === 0 || !editables(db)("partidas")) return [];
    const movidas = new Set<string>();
    db.transaccion(() => {
      for (const fila of this.#conItem().filter(this.#seUnio)) {
        const item = siguienteItem(this.#ambito({ ...fila, subp: null }));
        db.cambiarSola("partidas", { id: fila.id, subp: null, item });
        movidas.add(fila.id);
      }
      // Cada subtítulo, con el suyo, antes que sus partidas.
      for (const nivel of [...this.#niveles().keys()].sort((a, b) => a - b)) {
        this.#seguir(nivel, movidas);
        this.#separar(nivel, movidas);
      }
      if (movidas.size === 0) return;
      for (const [{ id }, ord] of ordenesDeLosDos(db.listado("partidas"), fila => movidas.has(fila.id)))
        db.escribir("partidas", { id, ord });
    });
    return movidas.size > 0 ? ["partidas"] : [];
  }

  #suyo = (id: string): Suyo => this.#titulos.get(id) ?? this.#deAntes(id) ?? ["", ""];

  /** Nadie la pasó a otro subpresupuesto: el que tiene pudo tomar otro código. */
  #sigueEn = ({ id, subp }: FilaObra, suyo: unknown): boolean =>
    clave(subp) === clave(suyo) || this.#titulos.has(id);

  /** Su título se movió, o se borró, sin ella: quien lo hizo no la conocía. */
  #quedoSinEl(fila: FilaObra, movidas: ReadonlySet<string>, iguales: readonly FilaObra[] = []): boolean {
    const [id, antes, subp] = this.#suyo(fila.id);
    if (!id || itemDelTitulo(fila) !== antes) return false;
    if (this.#seDejo(fila.id, id)) return false;
    const laTaparon = () => iguales.some(otra => otra !== fila && !this.#seVieron(fila, otra));
    if (!movidas.has(id) && !this.#titulos.has(fila.id) && !laTaparon()) return false;
    const titulo = this.#titulo(id);
    if (titulo?.item !== antes) return true;
    return this.#sigueEn(fila, subp) && clave(titulo.subp) !== clave(fila.subp);
  }

  /** Es un capítulo de un subpresupuesto, y alguien volvió a un solo presupuesto sin conocerlo. */
  #seUnio = ({ id, item, subp }: FilaObra): boolean =>
    !!item &&
    !!subp &&
    !padreDe(texto(item)) &&
    (this.#titulos.has(id) || this.#llegaron.has(id)) &&
    this.db.listado("subpresupuestos").length === 0 &&
    !!this.db.sql.valor("SELECT 1 FROM subpresupuestos WHERE cod = ?", subp);

  /** Su título está en otro subpresupuesto, al que irá con él. */
  cambiaDeSubpresupuesto = (fila: FilaObra): boolean => {
    if (this.#seUnio(fila)) return true;
    const titulo = this.#fila(this.#suyo(fila.id)[0]);
    if (!titulo) return false;
    const seVa = clave(titulo.subp) !== clave(fila.subp) && this.#quedoSinEl(fila, new Set());
    return seVa || (nivelDe(titulo) < nivelDe(fila) && this.cambiaDeSubpresupuesto(titulo));
  };

  #seguir(nivel: number, movidas: Set<string>): void {
    const { db } = this;
    const lugares = this.#niveles().get(nivel) ?? [];
    const sueltas = new Set(
      lugares.flatMap(iguales => iguales.filter(fila => this.#quedoSinEl(fila, movidas, iguales))),
    );
    if (sueltas.size === 0) return;
    const quietas = (db.listado("partidas") as readonly FilaObra[]).filter(fila => !sueltas.has(fila));
    const ocupados = new Set(quietas.map(fila => lugarDe(fila)));
    for (const fila of [...sueltas].sort((a, b) => compararItem(a.item, b.item))) {
      const [titulo, antes, subpDeAntes] = this.#suyo(fila.id);
      const estaba = this.#titulo(titulo) !== null;
      if (!estaba) {
        // El suyo pudo moverse mientras no estaba.
        const padre = texto(this.#titulo(this.#suyo(titulo)[0])?.item) || padreDe(antes);
        const suItem = padre + antes.slice(padreDe(antes).length);
        const hayOtro =
          this.#fila(titulo)?.item !== suItem && ocupados.has(lugarDe({ ...fila, item: suItem }));
        const item = hayOtro ? siguienteItem(this.#ambito(fila), padre) : suItem;
        this.#traer(titulo, item);
        ocupados.add(lugarDe({ ...fila, item }));
        movidas.add(titulo);
      }
      const suyo = texto(this.#fila(titulo)?.item);
      if (!suyo) continue;
      const { subp = null } = this.#sigueEn(fila, subpDeAntes) ? this.#fila(titulo)! : fila;
      const movida = { ...fila, subp, item: suyo + texto(fila.item).slice(antes.length) };
      if ((!estaba && suyo !== antes) || ocupados.has(lugarDe(movida)))
        movida.item = siguienteItem(this.#ambito(movida), suyo);
      ocupados.add(lugarDe(movida));
      if (lugarDe(movida) === lugarDe(fila)) continue;
      const cambiaDeSubp = clave(subp) !== clave(fila.subp);
      const puedeVolver = cambiaDeSubp && !this.#nuevas.has(fila.id);
      llevar(db, "partidas", { id: fila.id, item: movida.item, subp }, puedeVolver);
      movidas.add(fila.id);
    }
  }

  /** Alguien las tuvo así las dos: lo que una persona repite queda como lo escribió. */
  #seVieron(una: FilaObra, otra: FilaObra): boolean {
    const dos = [una, otra];
    // Lo que llegó antes de un corte ya estaba aquí, y nadie lo había visto.
    const estaba = (fila: FilaObra) =>
      !this.#llegaron.has(fila.id) && lugarDe(this.#habia.get(fila.id) ?? null) === lugarDe(fila);
    return (
      dos.every(estaba) ||
      dos.some(({ id }, i) => (this.#llegaron.get(id) ?? "").split(" ").includes(MISMO_ITEM + dos[1 - i]!.id))
    );
  }

  #sello = (id: string) => this.db.escritaEn("partidas", id, "item");

  /** Dos pusieron algo en el mismo lugar sin saberlo: lo último toma el que quedó libre, o el que sigue. */
  #separar(nivel: number, movidas: Set<string>): void {
    const ultimos = new Map<string, string>();
    for (const iguales of this.#niveles().get(nivel) ?? []) {
      if (iguales.length < 2) continue;
      const quedan: FilaObra[] = [];
      for (const fila of iguales.toSorted((a, b) => (this.#sello(a.id) < this.#sello(b.id) ? -1 : 1))) {
        if (quedan.every(otra => this.#seVieron(fila, otra))) quedan.push(fila);
        else {
          this.db.cambiarSola("partidas", { id: fila.id, item: this.#libre(fila, ultimos) });
          movidas.add(fila.id);
        }
      }
    }
  }

  /** `ultimos`, lo último que se dio en cada título: miles se numeran de una pasada. */
  #libre(fila: FilaObra, ultimos: Map<string, string>): string {
    const padre = itemDelTitulo(fila);
    const donde = lugarDe({ ...fila, item: padre });
    if (this.#habia.has(fila.id) && !this.#nuevas.has(fila.id)) {
      const ocupados = new Set<unknown>(this.#ambito(fila).map(({ item }) => item));
      const libre = [...this.#habia.values()].find(
        otra =>
          clave(otra.subp) === clave(fila.subp) && itemDelTitulo(otra) === padre && !ocupados.has(otra.item),
      );
      ultimos.delete(donde);
      if (libre) return texto(libre.item);
    }
    const ultimo = ultimos.get(donde);
    const item = siguienteItem(ultimo ? [{ item: ultimo }] : this.#ambito(fila), padre);
    ultimos.set(donde, item);
    return item;
  }
}
