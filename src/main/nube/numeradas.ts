// El programa numera lo que se registra. Sin conexión, dos personas usan el mismo número: lo de una no se distinguiría de
// lo de la otra en los papeles, y del cuaderno solo saldría un asiento.
import { alimentaElCierre, periodoDeFecha } from "@marevia/shared/cierres/politica";
import { referenciaDe } from "@marevia/shared/gestion/vinculos";
import { clave, texto } from "@marevia/shared/leer";
import { autorDe, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { TABLES } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import type { Memoria } from "./a-medias";
import { editables, esDeAqui, selladaEn } from "./repetidas";

/** Dónde lleva su número cada una. */
const NUMERO = { avances: "ref", bitacora: "ref", ensayos: "ref", modificaciones: "num" } as const;
type Tabla = keyof typeof NUMERO;
const TABLAS = Object.keys(NUMERO) as readonly Tabla[];
/** La de un avance no sale del programa: quien lo registró no tiene nada que corregir. */
const SIN_AVISO: readonly Tabla[] = ["avances"];

/** La de un parte de campo dice de cuál es. */
const DE_UN_PARTE = clave(referenciaDe({ id: "" }));
/** Como numera el programa: de «12-2026» no se sabe qué sigue. Con más de 15 cifras tampoco. */
const NUMERADA = /^(\p{L}[\p{L}-]*)(\d{1,15})$/u;

const EN_ESPERA = "sync_numeros_en_espera";

interface Numerada {
  id: string;
  fecha: FilaObra[string];
  /** Su número, como se compara. */
  suyo: string;
  llego: boolean;
}

export class Numeradas {
  readonly #llegaron = new Set<string>();
  /** Lo que se creó aquí y nadie conocía todavía. */
  readonly #nuevas = new Set<string>();
  readonly memoria: Memoria = { numeradasDeAlla: this.#llegaron, numeradasNuevas: this.#nuevas };

  constructor(private readonly db: ObraDb) {}

  antes(): void {
    for (const id of TABLAS.flatMap(tabla => this.db.creadasSinSubir(tabla))) this.#nuevas.add(id);
    for (const id of JSON.parse(this.db.getLocal(EN_ESPERA) ?? "[]")) this.#llegaron.add(id);
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, deleted, data }: FilaNube): void {
    if (deleted || !Object.hasOwn(NUMERO, tbl)) return;
    const numero = NUMERO[tbl as Tabla];
    if (clave((this.db.obtener(tbl, id) as FilaObra | null)?.[numero]) !== clave(data?.[numero]))
      this.#llegaron.add(id);
  }

  /** Las de otro que deberían tomar otro número: si antes alguien cierra o reabre el mes, quizá le toca a la de aquí. */
  readonly #enEspera: string[] = [];

  /** «Modificaciones: MM-01 ahora es MM-02»: los que alguien pudo escribir ya en un documento. */
  readonly cambios: string[] = [];

  /** De dos con el mismo número, la última toma otro en el equipo que la escribió. Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    if (this.#llegaron.size === 0) return [];
    const puede = editables(db);
    const cambiadas = TABLAS.filter(tabla => puede(tabla) && this.#renumerarEn(tabla));
    const esperan = this.#enEspera.length > 0 ? JSON.stringify(this.#enEspera) : null;
    if (db.getLocal(EN_ESPERA) !== esperan) {
      db.setLocal(EN_ESPERA, esperan);
      db.version++;
    }
    return cambiadas;
  }

  #renumerarEn(tabla: Tabla): boolean {
    const { db } = this;
    const numero = NUMERO[tabla];
    const filas = (db.listado(tabla) as readonly FilaObra[]).map(fila => ({
      ...{ id: fila.id, fecha: fila.fecha ?? null, escrito: texto(fila[numero]), suyo: clave(fila[numero]) },
      porEnviar: tabla === "bitacora" && fila.estado_cdi !== "Enviado" ? fila.asiento : undefined,
      llego: this.#llegaron.has(fila.id),
    }));
    const ceden = this.#queCeden(tabla, filas);
    const usados = new Set(filas.map(({ suyo }) => suyo));
    const ultimos = new Map<string, number>();
    let hechos = 0;
    db.transaccion(() => {
      for (const { id, escrito, porEnviar } of ceden) {
        const [, serie, cifras] = NUMERADA.exec(escrito) ?? [];
        if (serie === undefined || cifras === undefined) continue;
        let n = ultimos.get(serie) ?? Number(cifras);
        let libre: string;
        do libre = serie + String(++n).padStart(cifras.length, "0");
        while (usados.has(clave(libre)));
        usados.add(clave(libre));
        ultimos.set(serie, n);
        // El cuaderno le dará su número al asiento cuando se envíe: hasta entonces lleva el de su registro.
        const asiento = porEnviar === Number(cifras) ? { asiento: n } : {};
        db.escribir(tabla, { id, [numero]: libre, ...asiento });
        hechos++;
        if (!SIN_AVISO.includes(tabla))
          this.cambios.push(`${TABLES[tabla].label}: ${escrito} ahora es ${libre}`);
      }
    });
    return hechos > 0;
  }

  /** Las de aquí cuyo número es de otra. */
  #queCeden<F extends Numerada>(tabla: Tabla, filas: readonly F[]): F[] {
    const { db } = this;
    const cierres = db.listado("cierres").map(({ id, per }) => ({ per, hlc: db.hlcDe("cierres", id) ?? "" }));
    const inicio = db.obtener("proyecto", "proyecto")?.inicio;
    const cierreDe = ({ fecha }: Numerada) =>
      cierres.find(({ per }) => per === periodoDeFecha(inicio, fecha))?.hlc ?? "";
    const sello = ({ id }: Numerada) => selloDeColumna(selladaEn(db, tabla, id), NUMERO[tabla]);
    /** El primero que usó cada número, de lo que llegó: lo presentado va antes. */
    const deOtros = new Map<string, string>();
    /** Se cierra sin lo último que otros escribieron en ella. */
    const sinConocer = !alimentaElCierre(tabla);
    /** Los que presentó quien cerró el mes: de conocer el de aquí, habría usado otro. */
    const deQuienCerro = new Set<string>();
    for (const fila of filas) {
      const { suyo, llego } = fila;
      if (!llego || !suyo || suyo.startsWith(DE_UN_PARTE)) continue;
      const [numerado, cierre] = [sello(fila), cierreDe(fila)];
      const presentado = numerado <= cierre;
      if (presentado && sinConocer && autorDe(numerado) === autorDe(cierre)) deQuienCerro.add(suyo);
      const otro = presentado ? "" : numerado;
      if (otro < (deOtros.get(suyo) ?? "~")) deOtros.set(suyo, otro);
    }
    /** Lo que había al cerrar su mes ya se presentó con su número; lo que no conocía quien lo cerró, no. */
    const sePresento = (fila: Numerada) => {
      const cierre = cierreDe(fila);
      const loConocia = esDeAqui(db, cierre) || !(this.#nuevas.has(fila.id) || deQuienCerro.has(fila.suyo));
      return sello(fila) <= cierre && loConocia;
    };
    const propias = filas.filter(fila => !fila.llego && deOtros.has(fila.suyo) && esDeAqui(db, sello(fila)));
    const ceden = new Set(propias.filter(fila => sello(fila) > deOtros.get(fila.suyo)! && !sePresento(fila)));
    const quedan = new Set(propias.flatMap(fila => (ceden.has(fila) ? [] : fila.suyo)));
    this.#enEspera.push(...filas.flatMap(({ id, suyo, llego }) => (llego && quedan.has(suyo) ? id : [])));
    return [...ceden];
  }
}
