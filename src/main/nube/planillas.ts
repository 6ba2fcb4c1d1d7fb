// Dos equipos pueden medir a la vez el mismo avance: queda la cantidad de uno con las filas de los dos. Se paga una
// cantidad, y su planilla es la que la suma.
import { parseHlc, type SelloHlc } from "@marevia/shared/hlc";
import { BORRADA, conoce, selloDeColumna } from "@marevia/shared/nube/combinar";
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
import { editables, quitarSinVer, selladaEn } from "./repetidas";

const MOTIVO = "Otra persona midió lo mismo: quedó la cantidad de quien la escribió último, con su planilla.";
const MOTIVO_SIN_REGISTRO = "Otra persona borró al mismo tiempo lo que esta planilla medía.";
const MOTIVO_SUMA = "Otra persona midió lo mismo: la cantidad es la que suma la planilla de los dos.";

const autorDe = (sello: SelloHlc): string => parseHlc(sello)?.nodo ?? "";

const AMBITOS = ["avance", "modif"] as const;

/**
 * Los registros que este equipo medía sin haberlo subido, si su planilla cuadra: la que deja de cuadrar al sincronizar
 * la medía también otro.
 */
export function medidosSinSubir(db: ObraDb): Set<string> {
  const enCola = `outbox JOIN local ON clave = 'sync_fila:' || seq AND json_type(valor, '$.base') IS NOT NULL`;
  const medidos = AMBITOS.flatMap(ambito => {
    const [dueno, tabla] = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
    return db.sql
      .listas(
        `SELECT row_id FROM ${enCola} WHERE tbl = ? UNION SELECT reg FROM ${enCola} JOIN ${tabla} ON id = row_id WHERE tbl = ?`,
        dueno,
        tabla,
      )
      .flatMap(([reg]) => (descuadre(db, ambito, String(reg)) ? [] : String(reg)));
  });
  return new Set(medidos);
}

export const ultimoConflicto = (db: ObraDb): number =>
  Number(db.sql.valor("SELECT max(rowid) FROM conflictos") ?? 0);

/** Los registros en que algo de este equipo se perdió desde ese conflicto: su planilla puede tener filas que ya no valen. */
export const perdidosDesde = (db: ObraDb, conflicto: number): string[] =>
  db.sql
    .listas(
      "SELECT row_id FROM conflictos WHERE rowid > ? AND tbl IN (SELECT value FROM json_each(?))",
      conflicto,
      JSON.stringify(AMBITOS.map(ambito => DUENO_SUSTENTO[ambito])),
    )
    .map(([reg]) => String(reg));

/** Devuelve las tablas que cambió. */
export function cuadrarPlanillas(
  db: ObraDb,
  llegaron: ReadonlySet<string>,
  medidos: Iterable<string>,
): string[] {
  const puede = editables(db);
  const ambitos = AMBITOS.filter(ambito => {
    const tablas = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
    return tablas.some(tabla => llegaron.has(tabla)) && tablas.every(puede);
  });
  return db.transaccion(() => [
    ...new Set([...medidos].flatMap(reg => ambitos.flatMap(ambito => cuadrar(db, ambito, reg)))),
  ]);
}

function descuadre(db: ObraDb, ambito: AmbitoSustento, reg: string) {
  const dueno = db.obtener(DUENO_SUSTENTO[ambito], reg);
  if (!dueno || periodoCerradoDe({ db }, ambito, dueno) !== null) return null;
  const filas = filasDe({ db }, ambito, reg);
  const partida = partidaDe(db, dueno.par);
  const total = (suyas: readonly FilaSustento[]) =>
    calcularSustento(suyas, partida, proyectoDe({ db })).total;
  const suma = total(filas);
  return suma === null || mismaCantidad(suma, dueno.cant) ? null : { dueno, filas, total, suma };
}

/** De cuándo está en esa planilla: una fila también pudo volver después de borrarse. */
const desdeCuando = (fila: ReturnType<typeof selladaEn>): SelloHlc =>
  ["reg", BORRADA]
    .map(columna => selloDeColumna(fila, columna))
    .sort()
    .at(-1)!;

function cuadrar(db: ObraDb, ambito: AmbitoSustento, reg: string): string[] {
  const [tablaDueno, tabla] = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
  if (db.obtenerDb(tablaDueno, reg)?.deleted) {
    // Quien borró el registro no las conocía: no son del que se escriba después en su lugar.
    const sueltas = filasDe({ db }, ambito, reg);
    for (const fila of sueltas) quitarSinVer(db, tabla, fila, MOTIVO_SIN_REGISTRO);
    return sueltas.length > 0 ? [tabla] : [];
  }
  const hallado = descuadre(db, ambito, reg);
  if (!hallado) return [];
  const { dueno, filas, total, suma } = hallado;

  const cantidad = selladaEn(db, tablaDueno, reg);
  const autor = autorDe(selloDeColumna(cantidad, "cant"));
  const esSuya = (sello: SelloHlc) => autorDe(sello) === autor;
  const conocida = (sello: SelloHlc) => conoce(cantidad, "cant", sello);
  const dudosas = filas
    .map(fila => ({ fila, sello: desdeCuando(selladaEn(db, tabla, fila.id)) }))
    .filter(({ sello }) => !esSuya(sello) || !conocida(sello))
    .sort((a, b) => Number(esSuya(a.sello)) - Number(esSuya(b.sello)) || (a.sello < b.sello ? 1 : -1));
  const sinVer = dudosas.every(({ sello }) => !conocida(sello));
  // Las que no conocía quien escribió la cantidad son las últimas: sin ellas, su planilla la suma.
  for (let n = 1; n <= dudosas.length; n++) {
    const sobran = new Set(dudosas.slice(0, n).map(({ fila }) => fila));
    const quedan = filas.filter(fila => !sobran.has(fila));
    if (quedan.length > 0 ? !mismaCantidad(total(quedan), dueno.cant) : !sinVer) continue;
    for (const fila of sobran) quitarSinVer(db, tabla, fila, MOTIVO);
    return [tabla];
  }
  // Cada uno corrigió, borró o deshizo una fila distinta de la misma planilla: vale lo que hicieron los dos.
  const corregida = db.sql
    .listas(`SELECT hlc FROM ${tabla} WHERE reg = ?`, reg)
    .some(([hlc]) => !conocida(String(hlc)));
  if (!corregida) return [];
  // Las filas que no conocía quien escribió la cantidad pueden medir lo mismo: sumarlas lo pagaría dos veces.
  const ajenas = new Set(dudosas.filter(({ sello }) => !conocida(sello)).map(({ fila }) => fila));
  const cant = ajenas.size > 0 ? total(filas.filter(fila => !ajenas.has(fila))) : suma;
  if (ajenas.size === filas.length || cant === null || (ambito === "modif" && cant <= 0)) return [];
  for (const fila of ajenas) quitarSinVer(db, tabla, fila, MOTIVO);
  if (autor === db.nodeId)
    db.registrarConflicto(tablaDueno, reg, { ...dueno, cant }, dueno, null, cantidad.hlc, MOTIVO_SUMA);
  db.escribir(tablaDueno, { id: reg, cant });
  return [tabla, tablaDueno];
}
