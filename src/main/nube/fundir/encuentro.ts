// Lo que se encuentra al bajar: lo que aquí espera subir, lo que otros cambiaron, y cómo estaba cada fila para cada uno.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { clave, texto } from "@marevia/shared/base/leer";
import { type NombreTabla, sustentadaPor, tablaSustentoDe } from "@marevia/shared/catalogo";
import { claveFila, type FilaNube, selloDe } from "@marevia/shared/nube/formato";
import type { Guardada } from "@marevia/shared/nube/historia";
import { abrir, cerrar } from "@marevia/shared/nube/respuestas";
import { cambiadas, type DatosSync, filaAJson } from "@marevia/shared/sync/filas";
import type { SelloHlc } from "@marevia/shared/sync/hlc";
import { agrupadas } from "../../db/edicion/seguir-codigos";
import type { Pendiente } from "../../db/filas/cola";
import type { ObraDb } from "../../db/filas/obra-db";
import { enPlanilla, suyasDe } from "../../db/filas/remotas";
import { laReafirma, llegaTarde } from "./llega-tarde";
import { conCitas, leerCita, Nombres } from "./nombres";

const conId = ({ id, data }: FilaNube): DatosSync => ({ ...data, id });

/** Una fila de aquí que espera subir. */
export interface Suya extends Pendiente {
  clave: string;
  /** Como está aquí. */
  mia: FilaNube;
  /** Con las filas que nombra en lugar de sus códigos. */
  antes: DatosSync | null;
  ahora: DatosSync;
  /** Otro ya había registrado lo mismo. */
  unida?: true;
}

/** Cómo queda una fila; nula, borrada. */
export interface Queda {
  tbl: string;
  id: string;
  normal: DatosSync | null;
  /** Sus columnas que no entraron. */
  perdidas?: readonly string[];
  /** Las que otro escribió antes, y se reemplazan. */
  ganadas?: readonly string[];
}
export type Quedan = ReadonlyMap<string, Queda>;

/** Dice que una fila de aquí no entra, y por qué. */
export type Caer = (cual: string, motivo: string) => void;

/** Nula si no está. */
const normalDe = (nombres: Nombres, fila: FilaNube | null | undefined): DatosSync | null =>
  fila && !fila.deleted ? nombres.normal(fila.tbl, fila.data ?? {}) : null;
/** Lo que la otra no trae no cambió. */
const iguales = (una: DatosSync, otra: DatosSync | null): boolean =>
  cambiadas(una, { ...una, ...otra }).length === 0;

export const filaDe = (cual: string) => cual.split("\u001f") as [tbl: string, id: string];

export class Encuentro {
  readonly suyas = new Map<string, Suya>();
  /** Todo lo que esperaba subir, aunque otro ya lo dejara igual. */
  readonly pendientes: ReadonlySet<string>;
  readonly llegaron: ReadonlyMap<string, FilaNube>;
  /** Lo que otros cambiaron desde que aquí se conocía. */
  readonly distintas = new Map<string, FilaNube>();
  /** Cómo estaban aquí las que llegan y las que esperaban subir. */
  readonly eran = new Map<string, FilaNube | null>();
  /** Las de un mes que otro cambió sin saber que estaba cerrado. */
  readonly repuestas = new Set<string>();
  /** Otro las quiere como estaban en un servidor que olvidó lo que siguió. */
  readonly reafirmadas = new Set<string>();
  /** Lo de aquí que no entra, y por qué. */
  readonly fuera = new Map<string, string>();
  /** Lo de los meses cerrados que aquí se guardó y no subió. */
  readonly historia: readonly Guardada[];
  /** Qué nombra cada código aquí, y en el servidor. */
  readonly aqui: Nombres;
  readonly alla: Nombres;
  #alFinal: Nombres | undefined;
  readonly #enNube = new Map<string, FilaNube | null>();
  #planillas: ReadonlyMap<string, readonly FilaNube[]>[] | undefined;
  readonly #normales = new Map<string, Readonly<DatosSync> | null>();
  /** Lo que se escribió encima, como quedó. */
  readonly escritas = new Map<string, FilaNube>();

  /** Deja la obra como la tiene el servidor. */
  constructor(
    readonly db: ObraDb,
    llegan: readonly FilaNube[],
    historia: readonly Guardada[],
  ) {
    const pendientes = db.pendientes();
    this.pendientes = new Set(pendientes.map(claveFila));
    this.llegaron = new Map(llegan.map(fila => [claveFila(fila), fila]));
    this.aqui = new Nombres(db);
    const tarde = llegaTarde(db, llegan, pendientes);
    for (const una of [...pendientes, ...llegan]) this.eran.set(claveFila(una), db.filaNube(una.tbl, una.id));
    this.historia = db.historia.apartar();
    db.historia.recibir(historia);
    for (const una of pendientes) {
      const [cual, repuesta] = [claveFila(una), db.reponer(una.tbl, una.id, una.base)];
      if (!this.llegaron.has(cual)) this.#enNube.set(cual, repuesta);
    }
    const antes = new Nombres(db);
    for (const pendiente of pendientes) {
      const { tbl, base } = pendiente;
      const clave = claveFila(pendiente);
      const mia = this.eran.get(clave);
      if (!mia) continue;
      this.suyas.set(clave, {
        ...pendiente,
        clave,
        mia,
        antes: base && !base.deleted ? antes.normal(tbl, base.data ?? {}) : null,
        ahora: this.aqui.normal(tbl, mia.data ?? {}),
      });
    }
    for (const { tbl, id, hlc, deleted, data, sellos } of llegan)
      db.escribirRemota(tbl, id, hlc, !!deleted, data, sellos);
    // Lo que sigue se escribe después de los cierres que llegaron.
    db.historia.olvidar();
    this.alla = new Nombres(db);
    for (const fila of llegan) this.#recibir(fila);
    for (const cual of tarde) this.#comoSePresento(cual);
  }

  #comoSePresento(clave: string): void {
    const [llego, era] = [this.llegaron.get(clave)!, this.eran.get(clave)];
    const { tbl, id } = llego;
    const [hlc, deHoy] = [this.db.reloj.tick(llego.hlc), llego.deleted ? {} : (llego.data ?? {})];
    const mia: FilaNube =
      era && !era.deleted ? { ...era, hlc, sellos: undefined } : { tbl, id, hlc, deleted: 1, data: deHoy };
    this.distintas.delete(clave);
    this.reafirmadas.delete(clave);
    this.repuestas.add(clave);
    this.suyas.set(clave, {
      ...{ tbl, id, clave, mia, clase: "cambio", base: llego, operaciones: [] },
      antes: llego.deleted ? null : this.alla.normal(tbl, deHoy),
      ahora: this.aqui.normal(tbl, mia.data ?? {}),
    });
  }

  #recibir(fila: FilaNube): void {
    const { db, aqui } = this;
    const cual = claveFila(fila);
    const suya = this.suyas.get(cual);
    const es = normalDe(this.alla, fila);
    if (suya) {
      const { mia, ahora, base } = suya;
      if (suya.clase === "nueva" && [fila.hlc, selloDe(fila, "*")].some(db.esPropio)) suya.clase = "cambio";
      if (laReafirma(suya, mia, fila)) this.reafirmadas.add(cual);
      // Otro ya la dejó igual.
      if (!mia.deleted === !fila.deleted && (mia.deleted || iguales(ahora, es))) {
        this.suyas.delete(cual);
        return;
      }
      // Subió sin que llegara la respuesta: lo que se hizo después parte de ella.
      const subio = (sello: SelloHlc) => db.esPropio(sello) && sello < mia.hlc;
      if (subio(fila.hlc)) {
        this.suyas.set(cual, { ...suya, base: fila, antes: es });
        return;
      }
      // Si otro la cambió después, de las columnas que siguen como subieron.
      const subidas = Object.entries(abrir(fila.tbl, es)).filter(([columna]) => {
        const sello = selloDe(fila, columna);
        return subio(sello) && (!base || sello > selloDe(base, columna));
      });
      if (subidas.length > 0) {
        const antes = { ...abrir(fila.tbl, suya.antes), ...Object.fromEntries(subidas) };
        suya.antes = cerrar(fila.tbl, antes, suya.antes, es);
      }
    }
    const era = suya ? suya.antes : normalDe(aqui, this.eran.get(cual));
    if (!era !== !es || (era && !iguales(era, es))) this.distintas.set(cual, fila);
  }

  /** Como está en el servidor; nula, si no la tiene. */
  enNube(tbl: string, id: string): FilaNube | null {
    const cual = claveFila({ tbl, id });
    let fila = this.#enNube.get(cual);
    if (fila === undefined) this.#enNube.set(cual, (fila = this.db.filaNube(tbl, id)));
    return fila;
  }
  viva(tbl: string, id: string): DatosSync | null {
    const fila = this.enNube(tbl, id);
    return fila && !fila.deleted ? (fila.data ?? {}) : null;
  }
  normal(tbl: string, id: string): Readonly<DatosSync> | null {
    const cual = claveFila({ tbl, id });
    let normal = this.#normales.get(cual);
    if (normal === undefined) this.#normales.set(cual, (normal = normalDe(this.alla, this.enNube(tbl, id))));
    return normal;
  }
  /** Como estaba aquí antes de juntar. */
  era(cual: string): FilaNube | null {
    return this.eran.has(cual) ? this.eran.get(cual)! : this.enNube(...filaDe(cual));
  }

  /** Como está ahora. */
  es(cual: string): FilaNube | null {
    return this.escritas.get(cual) ?? this.enNube(...filaDe(cual));
  }

  /** Las filas que son de esa: como se veían aquí, como llegaron o, con todo escrito, como quedan. */
  planilla(fila: FilaNube, cuales: "eran" | "llegaron" | "quedan" = "eran"): DatosSync {
    const suyas = suyasDe(fila);
    if (suyas.length === 0) return {};
    this.#planillas ??= [this.eran, this.llegaron].map(filas =>
      agruparPor(
        [...filas.values()].flatMap(una => (una && !una.deleted ? una : [])),
        ({ tbl, data }) => `${tbl} ${clave(data?.reg ?? data?.par)}`,
      ),
    );
    const [eran, llegaron] = this.#planillas;
    const quedan = cuales === "quedan";
    if (quedan) this.#alFinal ??= new Nombres(this.db);
    const cambiaron = { eran, llegaron, quedan: undefined }[cuales];
    const nombres = { eran: this.aqui, llegaron: this.alla, quedan: this.#alFinal! }[cuales];
    const titulos = fila.tbl === "partidas" ? this.#titulosDe(fila) : [];
    const capitulo = this.#borradasCon(fila, titulos);
    const lineas = [fila, ...capitulo].flatMap(una =>
      suyasDe(una).map(([tabla, columna, nombre]): [NombreTabla, DatosSync[]] => {
        const siguen = (agrupadas(this.db, tabla, columna).get(clave(nombre)) ?? []).filter(
          ({ id }) => quedan || !this.eran.has(claveFila({ tbl: tabla, id })),
        );
        const filas = [
          ...(cambiaron?.get(`${tabla} ${clave(nombre)}`) ?? []).map(conId),
          ...siguen.map(otra => ({ ...filaAJson(otra), id: otra.id })),
        ];
        return [tabla, filas.map(otra => conCitas(otra, nombres.normal(tabla, otra)))];
      }),
    );
    return enPlanilla([["partidas", [...titulos, ...capitulo].map(conId)], ...lineas]);
  }

  /** Los títulos en que estaba aquí una partida, desde el de más arriba. */
  #titulosDe({ tbl, data }: FilaNube): FilaNube[] {
    const cita = leerCita(this.aqui.normal(tbl, data ?? {}).item);
    const titulo = cita && this.era(claveFila({ tbl, id: cita.id }));
    return titulo ? [...this.#titulosDe(titulo), titulo] : [];
  }

  /** Lo demás que otro borró con los títulos de una partida, como se veía aquí. */
  #borradasCon({ id }: FilaNube, titulos: readonly FilaNube[]): FilaNube[] {
    const seBorro = (una: FilaNube) => !!this.enNube("partidas", una.id)?.deleted;
    const borrados = titulos.filter(seBorro);
    const estaEnElla = ({ data }: FilaNube) =>
      borrados.some(
        titulo =>
          clave(titulo.data?.subp) === clave(data?.subp) &&
          texto(data?.item).startsWith(`${texto(titulo.data?.item)}.`),
      );
    return borrados.length === 0
      ? []
      : [...this.eran.values()].flatMap(una =>
          una?.tbl === "partidas" &&
          !una.deleted &&
          una.id !== id &&
          !titulos.includes(una) &&
          seBorro(una) &&
          estaEnElla(una)
            ? una
            : [],
        );
  }

  /** El avance o la modificación de que es una fila. */
  registro(tbl: string, data: Readonly<DatosSync> | null, id: string): string | null {
    const dueno = sustentadaPor(tbl);
    if (!dueno) return tablaSustentoDe(tbl) ? claveFila({ tbl, id }) : null;
    // De la que se borró, la que era.
    const cual = claveFila({ tbl, id });
    const reg = data?.reg ?? (this.suyas.get(cual)?.base ?? this.eran.get(cual))?.data?.reg;
    return claveFila({ tbl: dueno, id: leerCita(reg)?.id ?? texto(reg) });
  }
}
