// Dos equipos pueden medir a la vez el mismo avance: queda la cantidad de uno con las filas de los dos. Se paga una
// cantidad, y su planilla es la que la suma.
import { parseHlc, type SelloHlc } from "@marevia/shared/hlc";
import { texto } from "@marevia/shared/leer";
import {
  BORRADA,
  conoce,
  historiaDe,
  selloDeColumna,
  seQuitoSinVer,
  unir,
} from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import type { FilaObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import { filasDe, periodoCerradoDe } from "../servicios/ejecucion/sustentos";
import { type AmbitoSustento, DUENO_SUSTENTO, TABLA_SUSTENTO } from "../servicios/ejecucion/sustentos-ambito";
import {
  calcularSustento,
  type FilaSustento,
  mismaCantidad,
  partidaDe,
} from "../servicios/ejecucion/sustentos-calculo";
import { proyectoDe } from "../servicios/filas";
import type { Memoria } from "./a-medias";
import { editables, quitarSinVer, selladaEn } from "./repetidas";

export const MOTIVO_MEDIDA =
  "Otra persona midió lo mismo: quedó la cantidad de quien la escribió último, con su planilla.";
const MOTIVO_SIN_REGISTRO = "Otra persona borró al mismo tiempo lo que esta planilla medía.";
const MOTIVO_SUMA = "Otra persona midió lo mismo: la cantidad es la que suma la planilla de los dos.";

const autorDe = (sello: SelloHlc): string => parseHlc(sello)?.nodo ?? "";

const AMBITOS = ["avance", "modif"] as const;

/** Un registro y su planilla, como estaban aquí. */
interface Antes {
  readonly cuadraba: boolean;
  readonly dueno: FilaObra | null;
  /** De cuándo era su cantidad. */
  readonly sello: SelloHlc;
  readonly filas: readonly FilaSustento[];
}

/** La cantidad sigue a su planilla en cada edición: solo puede dejar de sumarla lo que se combinó con lo de otro. */
export class Planillas {
  readonly #antes = new Map<string, Antes>();
  readonly memoria: Memoria = { planillasAntes: this.#antes };

  constructor(private readonly db: ObraDb) {}

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, data }: FilaNube): void {
    const { db } = this;
    for (const ambito of AMBITOS) {
      const [tablaDueno, tabla] = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
      const regs = tbl === tablaDueno ? [id] : tbl === tabla ? [data?.reg, db.obtenerDb(tbl, id)?.reg] : [];
      for (const reg of regs) {
        if (typeof reg !== "string" || this.#antes.has(reg)) continue;
        this.#antes.set(reg, {
          cuadraba: hojaDe(db, ambito, reg)?.cuadra ?? true,
          dueno: db.obtener(tablaDueno, reg),
          sello: selloDeColumna(selladaEn(db, tablaDueno, reg), "cant"),
          filas: filasDe({ db }, ambito, reg),
        });
      }
    }
  }

  /** Devuelve las tablas que cambió. */
  cuadrar(): string[] {
    const { db } = this;
    const puede = editables(db);
    const ambitos = AMBITOS.filter(ambito => [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]].every(puede));
    return db.transaccion(() => {
      const tablas = ambitos.flatMap(ambito =>
        [...new Set([...this.#antes.keys(), ...porSubir(db, ambito)])].flatMap(reg => {
          const antes = this.#antes.get(reg);
          return antes?.cuadraba === false ? [] : cuadrar(db, ambito, reg, antes);
        }),
      );
      return [...new Set(tablas)];
    });
  }
}

/** Al terminar de subir, lo que se arregló con lo que llegó: una planilla pudo pasar a otro registro. */
const porSubir = (db: ObraDb, ambito: AmbitoSustento): string[] =>
  db.sql
    .listas(
      `SELECT row_id FROM outbox WHERE tbl = ?
       UNION SELECT reg FROM outbox JOIN ${TABLA_SUSTENTO[ambito]} ON id = row_id WHERE tbl = ?`,
      DUENO_SUSTENTO[ambito],
      TABLA_SUSTENTO[ambito],
    )
    .map(([reg]) => String(reg));

/** Nula si ya no está, o si es de un mes cerrado. */
function hojaDe(db: ObraDb, ambito: AmbitoSustento, reg: string) {
  const dueno = db.obtener(DUENO_SUSTENTO[ambito], reg);
  if (!dueno || periodoCerradoDe({ db }, ambito, dueno) !== null) return null;
  const partida = partidaDe(db, dueno.par);
  const total = (filas: readonly FilaSustento[]) =>
    calcularSustento(filas, partida, proyectoDe({ db })).total;
  const filas = filasDe({ db }, ambito, reg);
  const suma = total(filas);
  // La cantidad de una modificación se escribe en positivo: no sigue a una planilla que resta.
  const sigue = suma !== null && (ambito === "avance" || suma > 0);
  return { dueno, filas, total, cuadra: !sigue || mismaCantidad(suma, dueno.cant) };
}

/** De cuándo está en esa planilla: una fila también pudo volver después de borrarse. */
const desdeCuando = (fila: ReturnType<typeof selladaEn>): SelloHlc =>
  ["reg", BORRADA]
    .map(columna => selloDeColumna(fila, columna))
    .sort()
    .at(-1)!;

const quitadaSinVer = (db: ObraDb, tabla: string, id: string): boolean =>
  seQuitoSinVer({ ...selladaEn(db, tabla, id), deleted: db.obtenerDb(tabla, id)?.deleted ? 1 : 0 });

function cuadrar(db: ObraDb, ambito: AmbitoSustento, reg: string, antes: Antes | undefined): string[] {
  const [tablaDueno, tabla] = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
  const quitar = (filas: Iterable<FilaSustento>, motivo = MOTIVO_MEDIDA) => {
    for (const fila of filas) quitarSinVer(db, tabla, fila, motivo);
  };
  if (db.obtenerDb(tablaDueno, reg)?.deleted) {
    // Quien borró el registro no las conocía: no son del que se escriba después en su lugar.
    const sueltas = filasDe({ db }, ambito, reg);
    quitar(sueltas, MOTIVO_SIN_REGISTRO);
    return sueltas.length > 0 ? [tabla] : [];
  }
  const hoja = hojaDe(db, ambito, reg);
  if (!hoja) return [];
  const { dueno, filas, total, cuadra } = hoja;
  const cantidad = selladaEn(db, tablaDueno, reg);
  const ultimo = selloDeColumna(cantidad, "cant");
  // Si queda la cantidad que había aquí, sus filas son las que había aquí; si no, las que conocía quien la escribió.
  const esLaDeAqui =
    !!antes && autorDe(antes.sello) === autorDe(ultimo) && mismaCantidad(antes.dueno?.cant, dueno.cant);
  const deAqui = esLaDeAqui ? antes.filas : null;
  const quitadas = deAqui?.filter(({ id }) => quitadaSinVer(db, tabla, id)) ?? [];
  if (cuadra && (filas.length > 0 || quitadas.length === 0)) return [];

  // Una cantidad es de su mes, y lo que se corrigió sin saber que pasó a otro, también.
  const seMovio = !!antes?.dueno && texto(antes.dueno.fecha).slice(0, 7) !== texto(dueno.fecha).slice(0, 7);
  const selladas = filas.map(fila => {
    const sellada = selladaEn(db, tabla, fila.id);
    const sello = desdeCuando(sellada);
    const conocida = deAqui
      ? deAqui.some(({ id }) => id === fila.id)
      : [sello, ...(seMovio ? [sellada.hlc] : [])].every(visto => conoce(cantidad, "cant", visto));
    return { fila, sello, conocida, esSuya: !!deAqui || autorDe(sello) === autorDe(ultimo) };
  });
  const lasQue = (conocen: boolean) =>
    selladas.filter(({ conocida }) => conocida === conocen).map(({ fila }) => fila);
  const [conocidas, ajenas] = [lasQue(true), lasQue(false)];

  // Otro equipo las quitó cuando la cantidad era de otro: vuelven con ella.
  if (quitadas.length > 0 && mismaCantidad(total([...conocidas, ...quitadas]), dueno.cant)) {
    quitar(ajenas);
    for (const fila of quitadas) {
      db.escribir(tabla, fila);
      for (const { id, ganador } of db.conflictosDe(tabla, fila.id))
        if (JSON.parse(ganador).borrada) db.olvidarConflicto(id);
    }
    return [tabla];
  }
  if (cuadra) return [];

  // Las que no conocía quien escribió la cantidad son las últimas: sin ellas, su planilla la suma.
  const dudosas = selladas
    .filter(({ esSuya, conocida }) => !esSuya || !conocida)
    .sort((a, b) => Number(a.esSuya) - Number(b.esSuya) || (a.sello < b.sello ? 1 : -1));
  const sinVer = dudosas.every(({ conocida }) => !conocida);
  for (let n = 1; n <= dudosas.length; n++) {
    const sobran = new Set(dudosas.slice(0, n).map(({ fila }) => fila));
    const quedan = filas.filter(fila => !sobran.has(fila));
    if (quedan.length > 0 ? !mismaCantidad(total(quedan), dueno.cant) : !sinVer) continue;
    quitar(sobran);
    return [tabla];
  }
  // Cada uno corrigió, borró o deshizo una fila distinta de la misma planilla: vale lo que hicieron los dos.
  const corregida = db.sql
    .listas(`SELECT hlc FROM ${tabla} WHERE reg = ?`, reg)
    .some(([hlc]) => !conoce(cantidad, "cant", String(hlc)));
  // Las filas que no conocía quien escribió la cantidad pueden medir lo mismo: sumarlas lo pagaría dos veces.
  const cant = corregida ? total(conocidas) : null;
  if (cant === null || (ambito === "modif" && cant <= 0)) return [];
  quitar(ajenas);
  if (autorDe(ultimo) === db.nodeId)
    db.registrarConflicto(tablaDueno, reg, { ...dueno, cant }, dueno, null, cantidad.hlc, MOTIVO_SUMA);
  // La nueva conoce las filas que suma, y no la cantidad que reemplaza: quien la escribió lo lee.
  const [, ...vistas] = historiaDe(cantidad, "cant").split(" ");
  const suman = selladas.filter(({ conocida }) => conocida).map(({ sello }) => sello);
  db.guardarSellos(tablaDueno, reg, { ...cantidad.sellos, cant: unir(...vistas, ...suman) });
  db.escribir(tablaDueno, { id: reg, cant });
  return [tabla, tablaDueno];
}
