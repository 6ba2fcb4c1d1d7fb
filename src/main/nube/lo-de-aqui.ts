// Lo que había en este equipo antes de recibir nada: a qué fila nombraba entonces cada código.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { apenasTras, NADIE, type SelloHlc } from "@marevia/shared/hlc";
import { clave } from "@marevia/shared/leer";
import { IGUALES, selloDeColumna } from "@marevia/shared/nube/combinar";
import { type Citas, SIN_FILA } from "@marevia/shared/nube/formato";
import { TABLAS_OBRA } from "@marevia/shared/sync/tablas";
import type { FilaObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import { editables } from "../db/permisos";
import { agrupadas, esLaMisma, llevaLoSuyo, NOMBRAN, tieneCitas } from "../db/seguir-codigos";
import { lugarDe } from "../db/titulo-de-entonces";
import { nombreUnico, TABLAS_NOMBRADAS } from "./repetidas";

export type Citada = keyof typeof NOMBRAN;
export const CITADAS = Object.keys(NOMBRAN) as Citada[];
/** Dos con el mismo código pueden ser dos: una toma otro código, con lo suyo. */
export const DISTINTAS: readonly string[] = [...CITADAS, "programa_version"];
export const CON_NOMBRE: ReadonlySet<string> = new Set([...DISTINTAS, ...TABLAS_NOMBRADAS]);

/** De cada tabla que cita, en qué campo y a cuál. */
export const CITAN = agruparPor(
  CITADAS.flatMap(citada =>
    NOMBRAN[citada].map(([tabla, campo]) => ({ tabla: tabla as string, campo, citada })),
  ),
  ({ tabla }) => tabla,
);
export const importa = (tabla: string): boolean => CON_NOMBRE.has(tabla) || CITAN.has(tabla);

/** Delante de la última fila que tuvo ese código, si ya no es de ninguna. */
export const DEJADO = "-";
/** Entre las iguales, delante de la que tiene el mismo ítem, o el mismo número. */
export const MISMO_ITEM = ".";

/** Las filas de una tabla en un momento. */
export class Vista {
  #porNombre: ReadonlyMap<string | null, readonly FilaObra[]> | undefined;
  #porItem: ReadonlyMap<string, readonly FilaObra[]> | undefined;
  #porId: ReadonlyMap<string, FilaObra> | undefined;

  constructor(
    readonly tabla: string,
    readonly filas: readonly FilaObra[],
  ) {}

  llamadas(nombre: string): readonly FilaObra[] {
    this.#porNombre ??= agruparPor(this.filas, fila => nombreUnico(this.tabla, fila));
    return this.#porNombre.get(nombre) ?? [];
  }

  /** Las que tienen el mismo ítem, donde lo haya. */
  conItem({ subp, item }: FilaObra): readonly FilaObra[] {
    this.#porItem ??= agruparPor(this.filas, fila => lugarDe(fila));
    return (item && this.#porItem.get(lugarDe({ subp, item }))) || [];
  }

  fila(id: string): FilaObra | undefined {
    this.#porId ??= new Map(this.filas.map(fila => [fila.id, fila]));
    return this.#porId.get(id);
  }
}

const VISTAS = new WeakMap<readonly FilaObra[], Vista>();
/** De una tabla que no cambió, la misma: también de una sincronización a otra. */
export function vistaDeHoy(db: ObraDb, tabla: string): Vista {
  const filas = db.listado(tabla) as readonly FilaObra[];
  const vista = VISTAS.get(filas) ?? new Vista(tabla, filas);
  VISTAS.set(filas, vista);
  return vista;
}

export class LoDeAqui {
  readonly #vivas: ReadonlyMap<string, Vista>;
  readonly #borradas: ReadonlyMap<string, Vista>;
  /** Las que esperaban subir, como las conocían los demás; nulo, si no la conocían. */
  readonly #porSubir = new Map<string, Map<string, FilaObra | null>>();
  /** Las que dejaron un código por uno que otra tiene: lo suyo sigue en el anterior hasta que esta lo deje. */
  readonly #esperan = new Map<Citada, Map<string, FilaObra>>();
  readonly #conocidas = new Map<string, Vista>();
  /** De cada código que tuvo una fila desde la última vez que se subió, la última. */
  readonly #tuvieron = new Map<string, string>();
  readonly #hoy = (tabla: string): Vista => vistaDeHoy(this.db, tabla);

  constructor(private readonly db: ObraDb) {
    const tablas = [...new Set([...CON_NOMBRE, ...CITAN.keys()])];
    this.#vivas = new Map(tablas.map(tabla => [tabla, this.#hoy(tabla)]));
    const borradas = (tabla: string) =>
      db.sql.filas<FilaObra>(`SELECT id, cod FROM "${tabla}" WHERE deleted = 1 ORDER BY hlc`);
    this.#borradas = new Map(CITADAS.map(tabla => [tabla, new Vista(tabla, borradas(tabla))]));
    for (const cambio of db.cambiosPorSubir(tablas)) {
      const { tbl: tabla, id, antes } = cambio;
      const suyas = this.#porSubir.get(tabla) ?? new Map<string, FilaObra | null>();
      if (!suyas.has(id)) suyas.set(id, antes);
      this.#porSubir.set(tabla, suyas);
      for (const fila of tieneCitas(tabla) ? [antes, cambio.despues] : [])
        this.#tuvieron.set(`${tabla} ${clave(fila?.cod)}`, id);
    }
    for (const tabla of CITADAS) this.#esperan.set(tabla, new Map());
    this.#hasta = db.reloj.last();
  }

  /** Hasta cuándo se leyó lo escrito aquí, y lo que nombra cada línea que se escribió después. */
  #hasta: SelloHlc;
  readonly #recientes = new Map<string, string>();
  /** Las filas que se escribieron aquí mientras se sincronizaba. */
  readonly entretanto = new Set<unknown>();

  /** Lo que se escribe mientras se sincroniza nombra lo que había antes de la respuesta que llega. */
  alContestar(): void {
    const desde = this.#hasta;
    this.#hasta = this.db.reloj.last();
    for (const { tbl: tabla, id, antes, despues } of this.db.cambiosPorSubir(TABLAS_OBRA, desde)) {
      this.entretanto.add(id);
      for (const { campo, citada } of CITAN.get(tabla) ?? []) {
        const codigo = clave(despues[campo]);
        if (codigo === clave(antes?.[campo])) continue;
        // Lo que se deshace o se rehace puede nombrar la que una respuesta acaba de quitar.
        const hoy = this.#laPrimera(citada, this.#hoy(citada).llamadas(codigo));
        const suya = hoy ?? this.duena(citada, codigo);
        this.#recientes.set(`${tabla} ${campo} ${citada} ${id}`, suya?.id ?? "");
      }
    }
  }

  /** La fila que nombra esa línea, si se escribió mientras se sincronizaba. */
  reciente(tabla: string, campo: string, citada: Citada, id: string): string | undefined {
    return this.#recientes.get(`${tabla} ${campo} ${citada} ${id}`);
  }

  /** Llega como la escribió otro. */
  olvidarReciente(tabla: string, id: string): void {
    for (const { campo, citada } of CITAN.get(tabla) ?? [])
      this.#recientes.delete(`${tabla} ${campo} ${citada} ${id}`);
  }

  /** La fila que nombra esa línea, si se escribió aquí. */
  citada(
    tabla: string,
    campo: string,
    linea: Readonly<Record<string, unknown>>,
    citada: Citada,
  ): string | undefined {
    return (
      this.reciente(tabla, campo, citada, String(linea.id)) ?? this.duena(citada, clave(linea[campo]))?.id
    );
  }

  vista(tabla: string): Vista {
    return this.#vivas.get(tabla)!;
  }

  borradas(tabla: Citada): Vista {
    return this.#borradas.get(tabla)!;
  }

  tenia(tabla: string, nombre: string, id: string): boolean {
    return this.vista(tabla)
      .llamadas(nombre)
      .some(fila => fila.id === id);
  }

  habiaBorrado(tabla: string, nombre: string, id: string): boolean {
    return !!this.#borradas
      .get(tabla)
      ?.llamadas(nombre)
      .some(fila => fila.id === id);
  }

  porSubir(tabla: string): ReadonlyMap<string, FilaObra | null> {
    return this.#porSubir.get(tabla) ?? new Map();
  }

  /** De las que tienen un código, la que lo tuvo antes: quien tomó el de otra no tomó lo suyo. */
  #laPrimera(tabla: Citada, iguales: readonly FilaObra[]): FilaObra | undefined {
    if (iguales.length < 2) return iguales[0];
    const desde = ({ id }: FilaObra) => this.db.selloDe(tabla, id, "cod");
    return iguales.toSorted((a, b) => (desde(a) < desde(b) ? -1 : 1))[0];
  }

  /** La que aquí tenía ese código. */
  duena(tabla: Citada, codigo: string): FilaObra | undefined {
    const duena = this.#laPrimera(
      tabla,
      this.vista(tabla)
        .llamadas(codigo)
        .filter(({ id }) => !this.espera(tabla, id)),
    );
    return duena ?? this.#esperan.get(tabla)!.get(codigo);
  }

  /** La que aquí tuvo ese código, que ya no es de ninguna. Lo de una partida se va con ella. */
  queLoDejo(tabla: Citada, codigo: string): string {
    const id = this.borradas(tabla).llamadas(codigo).at(-1)?.id ?? this.#tuvieron.get(`${tabla} ${codigo}`);
    return id && tabla !== "partidas" ? DEJADO + id : "";
  }

  /** La que tenía ese código para los demás. */
  conocida(tabla: Citada, codigo: string): string | undefined {
    return this.comoSeConocia(tabla).llamadas(codigo)[0]?.id;
  }

  /** Lo que esa fila nombraba para los demás. */
  nombraba(tabla: string, fila: FilaObra): Citas {
    const citas = (CITAN.get(tabla) ?? []).map(({ campo, citada }) => [
      campo,
      this.conocida(citada, clave(fila[campo])),
    ]);
    return Object.fromEntries(citas.filter(([, id]) => id));
  }

  /** Una tabla como la tenían los demás. */
  comoSeConocia(tabla: string): Vista {
    let conocidas = this.#conocidas.get(tabla);
    if (!conocidas) {
      const porSubir = this.porSubir(tabla);
      const deAntes = [...porSubir].flatMap(([id, base]) => (base ? { ...base, id } : []));
      const deSiempre = this.vista(tabla).filas.filter(({ id }) => !porSubir.has(id));
      conocidas = new Vista(tabla, [...deSiempre, ...deAntes]);
      this.#conocidas.set(tabla, conocidas);
    }
    return conocidas;
  }

  espera(tabla: Citada, id: string): boolean {
    return [...this.#esperan.get(tabla)!.values()].some(fila => fila.id === id);
  }

  /** Alguna línea sigue en ese código. */
  quedanLineas(tabla: Citada, codigo: string): boolean {
    return NOMBRAN[tabla].some(([cita, campo]) => agrupadas(this.db, cita, campo).has(codigo));
  }

  /** Lo que espera subir no cambia el código que esa línea nombra. */
  #seConocia(cita: string, campo: string, fila: FilaObra): boolean {
    const porSubir = this.porSubir(cita);
    const conocida = porSubir.has(fila.id) ? porSubir.get(fila.id) : fila;
    return !!conocida && clave(conocida[campo]) === clave(fila[campo]);
  }

  /** Las líneas que siguen en el código que aquí dejó una fila ya no son de ella: los demás tienen que saberlo. */
  soltar(): void {
    const puede = editables(this.db);
    this.db.transaccion(() => {
      for (const tabla of CITADAS) {
        const sueltos = this.#dejados(tabla);
        if (sueltos.size === 0) continue;
        for (const [cita, campo] of NOMBRAN[tabla])
          for (const fila of puede(cita) ? this.vista(cita).filas : [])
            if (sueltos.has(clave(fila[campo])) && this.#seConocia(cita, campo, fila)) {
              const sellada = this.db.selladaDe(cita, fila.id)!;
              // No se escribió en ella: vale menos que lo que otro hiciera con la línea, o con la fila que nombra.
              const cuando = apenasTras(selloDeColumna(sellada, campo), 1, NADIE);
              this.db.corregir(cita, fila.id, { [campo]: fila[campo] }, true, sellada, cuando);
            }
      }
    });
    this.#hasta = this.db.reloj.last();
  }

  #dejados(tabla: Citada): ReadonlySet<string> {
    const sueltos = new Set<string>();
    const vista = this.vista(tabla);
    for (const [id, antes] of this.porSubir(tabla)) {
      const codigo = clave(antes?.cod);
      const despues = vista.fila(id);
      if (!antes || !codigo || clave(despues?.cod) === codigo) continue;
      const espera =
        despues &&
        vista.llamadas(clave(despues.cod)).length > 1 &&
        vista.llamadas(codigo).length === 0 &&
        llevaLoSuyo(tabla) &&
        esLaMisma(tabla, antes, despues) &&
        this.quedanLineas(tabla, codigo);
      if (espera) this.#esperan.get(tabla)!.set(codigo, despues);
      else sueltos.add(codigo);
    }
    return sueltos;
  }

  /** La fila que nombra cada código de esa. */
  nombradasPor(tabla: string, fila: Readonly<Record<string, unknown>>): Record<string, string> {
    const citas: Record<string, string> = {};
    // Un campo puede nombrar filas de dos tablas.
    for (const { campo, citada } of CITAN.get(tabla) ?? [])
      if (clave(fila[campo])) citas[campo] ||= this.citada(tabla, campo, fila, citada) ?? "";
    return citas;
  }

  /** La nube no aceptó la fila que nombra, y todavía no se sabe de quién es allí ese código. */
  sinLaSuya(tabla: string, id: string): boolean {
    const fila = CITAN.has(tabla) && this.#hoy(tabla).fila(id);
    return (
      !!fila &&
      CITAN.get(tabla)!.some(({ campo, citada }) => {
        const codigo = clave(fila[campo]);
        const rechazada = `SELECT 1 FROM "${citada}" WHERE deleted = 1 AND hlc = ? AND cod = ?`;
        return (
          codigo !== "" &&
          this.#hoy(citada).llamadas(codigo).length === 0 &&
          this.db.sql.valor(rechazada, SIN_FILA, fila[campo]!) !== undefined
        );
      })
    );
  }

  /** Lo que nombra una fila que va a subir. */
  citasDe(tabla: string, id: string): Citas | undefined {
    if (!importa(tabla)) return undefined;
    const viva = this.#hoy(tabla).fila(id);
    const fila = viva ?? this.db.obtenerDb(tabla, id);
    if (!fila) return undefined;
    const citas = this.nombradasPor(tabla, fila as FilaObra);
    for (const { campo, citada } of CITAN.get(tabla) ?? []) {
      const codigo = clave((fila as FilaObra)[campo]);
      const tambien = viva ? this.#hoy(citada) : this.borradas(citada);
      if (citas[campo] === "")
        citas[campo] = tambien.llamadas(codigo)[0]?.id ?? this.queLoDejo(citada, codigo);
    }
    const nombre = viva && CON_NOMBRE.has(tabla) ? nombreUnico(tabla, viva) : null;
    const iguales = (vista: Vista | undefined) =>
      nombre && vista ? vista.llamadas(nombre).flatMap(otra => (otra.id === id ? [] : otra.id)) : [];
    // Lo que se escribió mientras se sincroniza se compara con lo que había entonces.
    const estaban = this.entretanto.has(id) ? this.#hoy(tabla) : this.vista(tabla);
    const enSuLugar = tabla === "partidas" && viva ? estaban.conItem(viva) : [];
    const otras = [
      ...iguales(estaban),
      ...enSuLugar.flatMap(otra => (otra.id === id ? [] : MISMO_ITEM + otra.id)),
      ...iguales(this.#borradas.get(tabla)).map(otra => `-${otra}`),
    ];
    if (otras.length > 0) citas[IGUALES] = otras.join(" ");
    return Object.keys(citas).length > 0 ? citas : undefined;
  }
}
