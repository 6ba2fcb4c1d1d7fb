// El programa numera lo que se registra. Sin conexión, dos personas usan el mismo número: lo de una no se distinguiría de
// lo de la otra en los papeles, y del cuaderno solo saldría un asiento.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { alimentaElCierre, periodoDeFecha } from "@marevia/shared/cierres/politica";
import { referenciaDe } from "@marevia/shared/gestion/vinculos";
import { NADIE, type SelloHlc } from "@marevia/shared/hlc";
import { clave, texto } from "@marevia/shared/leer";
import { autorDe, IGUALES } from "@marevia/shared/nube/combinar";
import type { Citas, FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import { TABLES } from "../../common/schema/index";
import {
  CodigosLibres,
  dejarNumerosEnEspera,
  llevaNumero,
  NUMERO,
  numerosEnEspera,
  REGISTRO,
} from "../db/codigos-libres";
import type { ObraDb } from "../db/obra-db";
import { editables } from "../db/permisos";
import { agrupadas } from "../db/seguir-codigos";
import type { Memoria } from "./a-medias";
import { MISMO_ITEM } from "./lo-de-aqui";
import type { Versiones } from "./lo-perdido";
import { esReciente } from "./repetidas";

type Tabla = keyof typeof NUMERO;
const TABLAS = Object.keys(NUMERO) as readonly Tabla[];
/** La de un avance no sale del programa: quien lo registró no tiene nada que corregir. */
const SIN_AVISO: readonly Tabla[] = ["avances"];

/** La de un parte de campo dice de cuál es. */
const DE_UN_PARTE = clave(referenciaDe({ id: "" }));

const cifrasDe = (numero: unknown): number => Number(REGISTRO.exec(texto(numero))?.[2] ?? Number.NaN);
/** El cuaderno le dará su número al asiento cuando se envíe: hasta entonces lleva el de su registro. */
export const llevaSuNumero = ({ ref, asiento, estado_cdi }: FilaObra): boolean =>
  estado_cdi !== "Enviado" && asiento === cifrasDe(ref);

export const MOTIVO_OTRO_NUMERO =
  "Otro registro tiene ese número: este tomó el que seguía. Si ya lo escribió en un documento, corríjalo.";

/** De la fila se perdió solo su número, que hoy es de otra: si volviera, lo tendrían las dos. */
export function perdioSuNumero(
  db: ObraDb,
  tabla: string,
  id: string,
  { difieren, pierde }: Versiones,
): boolean {
  if (!llevaNumero(tabla)) return false;
  const numero = NUMERO[tabla];
  const esDeOtra = (fila: FilaObra) => fila.id !== id && clave(fila[numero]) === clave(pierde[numero]);
  // El de su documento lo cambió el programa: con él volvería a ser parte del de otra persona.
  const deOtroDocumento = difieren.includes("doc") && autorDe(db.selloDe(tabla, id, "doc")) === NADIE;
  const suyos = [numero, "asiento", ...(deOtroDocumento ? ["doc"] : [])];
  return (
    difieren.every(columna => suyos.includes(columna)) &&
    (deOtroDocumento || db.listado(tabla).some(esDeOtra))
  );
}

interface Numerada {
  id: string;
  fecha: FilaObra[string];
  /** Su número, como se compara. */
  suyo: string;
  llego: boolean;
}

/** Una de las que tienen el mismo número: cuándo se lo dieron, y cuándo se cerró su mes. */
interface Usada<F> {
  fila: F;
  sello: string;
  cierre: string;
  autor: string;
  presentada: boolean;
  deQuienCerro: boolean;
}

/** Primero lo de quien cerró el mes, que se presentó; después, lo demás que se presentó. */
const porPresentadas = (a: Usada<unknown>, b: Usada<unknown>): number =>
  Number(b.deQuienCerro) - Number(a.deQuienCerro) ||
  Number(b.presentada) - Number(a.presentada) ||
  (a.sello < b.sello ? -1 : 1);

export class Numeradas {
  readonly #llegaron = new Set<string>();
  /** Lo que se creó aquí y nadie conocía todavía. */
  readonly #nuevas = new Set<string>();
  /** De las que llegaron, las que ya tenían su número para quien lo escribió. */
  readonly #repiten = new Map<string, string>();
  readonly memoria: Memoria = {
    numeradasDeAlla: this.#llegaron,
    numeradasNuevas: this.#nuevas,
    numeradasRepetidas: this.#repiten,
  };

  constructor(private readonly db: ObraDb) {}

  antes(): void {
    for (const id of TABLAS.flatMap(tabla => this.db.creadasSinSubir(tabla))) this.#nuevas.add(id);
    for (const id of numerosEnEspera(this.db)) this.#llegaron.add(id);
  }

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, deleted, data, citas }: FilaNube): void {
    if (deleted || !llevaNumero(tbl)) return;
    const numero = NUMERO[tbl];
    if (clave((this.db.obtener(tbl, id) as FilaObra | null)?.[numero]) === clave(data?.[numero])) return;
    this.#llegaron.add(id);
    this.#repiten.set(id, citas?.[IGUALES] ?? "");
  }

  /** Las que aquí ya tenían el número de una que va a subir. */
  citasDe(tabla: string, id: string): Citas {
    const fila = llevaNumero(tabla) && (this.db.obtener(tabla, id) as FilaObra | null);
    const suyo = fila && clave(fila[NUMERO[tabla]]);
    if (!suyo || this.#llegaron.has(id)) return {};
    const iguales = agrupadas(this.db, tabla, NUMERO[tabla])
      .get(suyo)!
      .filter(otra => otra.id !== id && !this.#llegaron.has(otra.id));
    return iguales.length > 0 ? { [IGUALES]: iguales.map(otra => MISMO_ITEM + otra.id).join(" ") } : {};
  }

  /** Alguien escribió el número de una viendo la otra: lo repitió a propósito. */
  #seVieron = (una: Numerada, otra: Numerada): boolean =>
    (!una.llego && !otra.llego) || this.#repite(una, otra) || this.#repite(otra, una);
  #repite(una: Numerada, otra: Numerada): boolean {
    const iguales = this.#repiten.get(una.id) ?? "";
    return iguales.split(" ").includes(MISMO_ITEM + otra.id);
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
    dejarNumerosEnEspera(db, this.#enEspera);
    return cambiadas;
  }

  #renumerarEn(tabla: Tabla): boolean {
    const { db } = this;
    const numero = NUMERO[tabla];
    const filas = (db.listado(tabla) as readonly FilaObra[]).map(fila => ({
      ...{ id: fila.id, fecha: fila.fecha ?? null, escrito: texto(fila[numero]), suyo: clave(fila[numero]) },
      conAsiento: tabla === "bitacora" && llevaSuNumero(fila),
      llego: this.#llegaron.has(fila.id),
    }));
    const ceden = this.#queCeden(tabla, filas).filter(({ escrito }) => REGISTRO.test(escrito));
    if (ceden.length === 0) return false;
    const libres = new CodigosLibres(db);
    db.transaccion(() => {
      for (const { id, escrito, conAsiento } of ceden) {
        const libre = libres.seguirA(tabla, escrito);
        const nuevo = { [numero]: libre, ...(conAsiento && { asiento: cifrasDe(libre) }) };
        const callada = SIN_AVISO.includes(tabla);
        const esPropia = this.#esPropia(tabla, id);
        db.cambiarSola(tabla, { id, ...nuevo }, esPropia || callada);
        if (esPropia && !callada) this.cambios.push(`${TABLES[tabla].label}: ${escrito} ahora es ${libre}`);
      }
    });
    return true;
  }

  #selloDe = (tabla: Tabla, id: string) => this.db.escritaEn(tabla, id, NUMERO[tabla]);
  #esPropia = (tabla: Tabla, id: string) => this.db.esPropio(this.#selloDe(tabla, id));

  /** Las de aquí cuyo número es de otra, y las que no se presentaron en un mes que se cerró aquí. */
  #queCeden<F extends Numerada>(tabla: Tabla, filas: readonly F[]): F[] {
    const { db } = this;
    const cierres = db.listado("cierres").map(({ id, per }) => ({ per, hlc: db.hlcDe("cierres", id) ?? "" }));
    const inicio = db.obtener("proyecto", "proyecto")?.inicio;
    const quien = (hlc: SelloHlc) => (db.esPropio(hlc) ? db.nodeId : autorDe(hlc));
    const usar = (fila: F): Usada<F> => {
      const sello = this.#selloDe(tabla, fila.id);
      const cierre = cierres.find(({ per }) => per === periodoDeFecha(inicio, fila.fecha))?.hlc ?? "";
      // Un avance de un mes cerrado no cambia, aunque su sello sea de cuando se repuso.
      const [autor, presentada] = [quien(sello), sello <= cierre || (tabla === "avances" && cierre !== "")];
      return {
        fila,
        sello,
        cierre,
        autor,
        presentada,
        deQuienCerro: presentada && autor === quien(cierre),
      };
    };
    // Se cierra sin lo último que otros escribieron en ella.
    const sinConocer = !alimentaElCierre(tabla);
    return [...agruparPor(filas, ({ suyo }) => suyo)].flatMap(([suyo, iguales]) => {
      if (!suyo || suyo.startsWith(DE_UN_PARTE) || !iguales.some(({ llego }) => llego)) return [];
      const chocan = iguales.filter(una => iguales.some(otra => otra !== una && !this.#seVieron(una, otra)));
      if (chocan.length === 0) return [];
      const usadas = chocan.map(usar);
      const sobran = new Set([
        ...usadas.filter(una => this.#cede(una, usadas, sinConocer)),
        ...(sinConocer ? this.#sinPresentar(usadas) : []),
      ]);
      const quedan = usadas.filter(una => !sobran.has(una));
      const deVarios = new Set(quedan.map(({ autor }) => autor)).size > 1;
      if (deVarios && sinConocer && !quedan.some(({ sello }) => esReciente(db, sello)))
        for (const una of quedan.sort(porPresentadas).slice(1)) sobran.add(una);
      else if (deVarios) this.#enEspera.push(...quedan.flatMap(({ fila }) => (fila.llego ? fila.id : [])));
      return [...sobran].map(({ fila }) => fila);
    });
  }

  /** Lo presentado va antes; después, quien lo usó primero. */
  #cede(una: Usada<Numerada>, usadas: readonly Usada<Numerada>[], sinConocer: boolean): boolean {
    const { nodeId } = this.db;
    if (una.autor !== nodeId) return false;
    const otras = usadas.filter(
      otra =>
        otra !== una && !this.#seVieron(una.fila, otra.fila) && (otra.fila.llego || otra.autor !== nodeId),
    );
    // Lo que había al cerrar su mes ya se presentó con su número. Lo que no conocía quien lo cerró, no: de conocerlo,
    // habría usado otro.
    const loConocia =
      this.db.esPropio(una.cierre) ||
      !(this.#nuevas.has(una.fila.id) || (sinConocer && otras.some(({ deQuienCerro }) => deQuienCerro)));
    return (
      !(una.presentada && loConocia) && otras.some(({ presentada, sello }) => presentada || sello < una.sello)
    );
  }

  /** De dos que se presentaron, quien cerró el último mes sabe cuál estaba. La de quien lo cerró la conocen todos. */
  #sinPresentar<F extends Numerada>(usadas: readonly Usada<F>[]): Usada<F>[] {
    const presentadas = usadas.filter(({ presentada }) => presentada);
    const ultimo = presentadas
      .map(({ cierre }) => cierre)
      .sort()
      .at(-1);
    if (!ultimo || !this.db.esPropio(ultimo)) return [];
    const [queda, ...sobran] = presentadas.toSorted(
      (a, b) => Number(a.fila.llego) - Number(b.fila.llego) || (a.sello < b.sello ? -1 : 1),
    );
    return sobran.filter(
      ({ autor, deQuienCerro }) => autor !== queda!.autor && (deQuienCerro || !queda!.deQuienCerro),
    );
  }
}
