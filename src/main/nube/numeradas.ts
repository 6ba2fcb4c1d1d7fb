// El programa numera lo que se registra. Sin conexión, dos personas usan el mismo número: lo de una no se distinguiría de
// lo de la otra en los papeles, y del cuaderno solo saldría un asiento.
import { referenciaDe } from "@marevia/shared/gestion/vinculos";
import { clave, texto } from "@marevia/shared/leer";
import { selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { TABLES } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import { avanceProtegido, periodosCerrados } from "../db/reglas";
import type { Memoria } from "./a-medias";
import { editables, esDeAqui, selladaEn } from "./repetidas";

/** Dónde lleva su número cada una. */
const NUMERO = { avances: "ref", bitacora: "ref", ensayos: "ref", modificaciones: "num" } as const;
type Tabla = keyof typeof NUMERO;
const TABLAS = Object.keys(NUMERO) as readonly Tabla[];

/** La de un parte de campo dice de cuál es. */
const DE_UN_PARTE = clave(referenciaDe({ id: "" }));
/** Como numera el programa: de «12-2026» no se sabe qué sigue. Con más de 15 cifras tampoco. */
const NUMERADA = /^(\p{L}[\p{L}-]*)(\d{1,15})$/u;

export class Numeradas {
  readonly #llegaron = new Set<string>();
  readonly memoria: Memoria = { numeradasDeAlla: this.#llegaron };

  constructor(private readonly db: ObraDb) {}

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, deleted, data }: FilaNube): void {
    if (deleted || !Object.hasOwn(NUMERO, tbl)) return;
    const numero = NUMERO[tbl as Tabla];
    if (clave(this.db.obtenerDb(tbl, id)?.[numero]) !== clave(data?.[numero])) this.#llegaron.add(id);
  }

  /** «Avances: AV-041 ahora es AV-042». */
  readonly cambios: string[] = [];

  /** De dos con el mismo número, la última toma otro en el equipo que la escribió. Devuelve las tablas que cambió. */
  arreglar(): string[] {
    if (this.#llegaron.size === 0) return [];
    const puede = editables(this.db);
    return TABLAS.filter(tabla => puede(tabla) && this.#renumerarEn(tabla));
  }

  #renumerarEn(tabla: Tabla): boolean {
    const { db } = this;
    const numero = NUMERO[tabla];
    const filas = (db.listado(tabla) as readonly FilaObra[]).map(fila => ({
      ...{ id: fila.id, fecha: fila.fecha ?? null, escrito: texto(fila[numero]), suyo: clave(fila[numero]) },
      llego: this.#llegaron.has(fila.id),
    }));
    const sello = (id: string) => selloDeColumna(selladaEn(db, tabla, id), numero);
    /** El primero que usó cada número, de lo que llegó. */
    const deOtros = new Map<string, string>();
    for (const { id, suyo, llego } of filas) {
      if (!llego || !suyo || suyo.startsWith(DE_UN_PARTE)) continue;
      const otro = sello(id);
      if (otro < (deOtros.get(suyo) ?? "~")) deOtros.set(suyo, otro);
    }
    const cerrados = periodosCerrados(db);
    const ceden = filas.filter(({ id, fecha, suyo, llego }) => {
      const otro = deOtros.get(suyo);
      if (otro === undefined || llego) return false;
      const propio = sello(id);
      // Lo de un mes cerrado ya se presentó con su número.
      return esDeAqui(db, propio) && propio > otro && !avanceProtegido(db, { fecha }, cerrados);
    });
    const usados = new Set(filas.map(({ suyo }) => suyo));
    const ultimos = new Map<string, number>();
    const previos = this.cambios.length;
    db.transaccion(() => {
      for (const { id, escrito } of ceden) {
        const [, serie, cifras] = NUMERADA.exec(escrito) ?? [];
        if (serie === undefined || cifras === undefined) continue;
        let n = ultimos.get(serie) ?? Number(cifras);
        let libre: string;
        do libre = serie + String(++n).padStart(cifras.length, "0");
        while (usados.has(clave(libre)));
        usados.add(clave(libre));
        ultimos.set(serie, n);
        db.escribir(tabla, { id, [numero]: libre });
        this.cambios.push(`${TABLES[tabla].label}: ${escrito} ahora es ${libre}`);
      }
    });
    return this.cambios.length > previos;
  }
}
