// Dos equipos pueden medir a la vez el mismo avance: queda la cantidad de uno con las filas de los dos. Se paga una
// cantidad, y su planilla es la que la suma.
import { parseHlc, type SelloHlc } from "@marevia/shared/hlc";
import { conoce, selloDeColumna } from "@marevia/shared/nube/combinar";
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

const autorDe = (sello: SelloHlc): string => parseHlc(sello)?.nodo ?? "";

/** Devuelve las tablas que cambió. */
export function cuadrarPlanillas(db: ObraDb, llegaron: ReadonlySet<string>): string[] {
  const puede = editables(db);
  const ambitos = (["avance", "modif"] as const).filter(ambito => {
    const tablas = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
    return tablas.some(tabla => llegaron.has(tabla)) && tablas.every(puede);
  });
  return db.transaccion(() => [
    ...new Set(ambitos.flatMap(ambito => deVarios(db, ambito).flatMap(reg => cuadrar(db, ambito, reg)))),
  ]);
}

/** Los registros con filas de otros, o posteriores a su cantidad. */
function deVarios(db: ObraDb, ambito: AmbitoSustento): string[] {
  const dueno = DUENO_SUSTENTO[ambito];
  const autores = db.sql.filas<{ reg: string; hlc: SelloHlc }>(
    `SELECT reg, max(hlc) AS hlc FROM ${TABLA_SUSTENTO[ambito]} WHERE reg IS NOT NULL GROUP BY reg, substr(hlc, 20)`,
  );
  const porVer = autores.filter(({ reg, hlc }) => {
    const cantidad = selloDeColumna(selladaEn(db, dueno, reg), "cant");
    return autorDe(hlc) !== autorDe(cantidad) || hlc > cantidad;
  });
  return [...new Set(porVer.map(({ reg }) => reg))];
}

function cuadrar(db: ObraDb, ambito: AmbitoSustento, reg: string): string[] {
  const [tablaDueno, tabla] = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
  const dueno = db.obtener(tablaDueno, reg);
  if (!dueno || periodoCerradoDe({ db }, ambito, dueno) !== null) return [];
  const filas = filasDe({ db }, ambito, reg);
  const partida = partidaDe(db, dueno.par);
  const total = (suyas: readonly FilaSustento[]) =>
    calcularSustento(suyas, partida, proyectoDe({ db })).total;
  const suma = total(filas);
  if (suma === null || mismaCantidad(suma, dueno.cant)) return [];

  const cantidad = selladaEn(db, tablaDueno, reg);
  const autor = autorDe(selloDeColumna(cantidad, "cant"));
  const esSuya = (sello: SelloHlc) => autorDe(sello) === autor;
  const conocida = (sello: SelloHlc) => conoce(cantidad, "cant", sello);
  const dudosas = filas
    .map(fila => ({ fila, sello: selloDeColumna(selladaEn(db, tabla, fila.id), "reg") }))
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
  if (!corregida || (ambito === "modif" && suma <= 0)) return [];
  db.escribir(tablaDueno, { id: reg, cant: suma });
  return [tablaDueno];
}
