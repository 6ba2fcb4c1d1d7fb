// Qué filas contaba quien escribió una cantidad medida, aunque otros las borraran o las trajeran de vuelta sin verla.
import { parseHlc, type SelloHlc } from "@marevia/shared/hlc";
import {
  BORRADA,
  conoce,
  estaAprobado,
  historiaDe,
  LAS_DEMAS,
  LUGAR,
  type Sellada,
  selloDeColumna,
  seQuitoSinVer,
} from "@marevia/shared/nube/combinar";
import { type DatosSync, jsonAFila } from "@marevia/shared/sync/filas";
import type { ObraDb } from "../db/obra-db";
import type { FilaSellada } from "../db/remotas";
import { type AmbitoSustento, DUENO_SUSTENTO, TABLA_SUSTENTO } from "../servicios/ejecucion/sustentos-ambito";
import type { FilaSustento } from "../servicios/ejecucion/sustentos-calculo";

/** Un registro como estaba aquí. */
export interface Antes {
  readonly cuadraba: boolean;
  /** No se había borrado. */
  readonly estaba: boolean;
  readonly lugar: string;
  readonly filas: readonly string[];
  /** De cuándo era su cantidad. */
  readonly escrita: SelloHlc;
}

export const nacioEn = (fila: Sellada): SelloHlc => selloDeColumna(fila, "reg");

/** Cuándo la borró, o la trajo de vuelta, cada uno; lo último, delante. */
export const borradaYVuelta = (fila: Sellada): SelloHlc[] =>
  historiaDe(fila, BORRADA)
    .split(" ")
    .filter(sello => sello > nacioEn(fila));

/** Cuándo la quitó alguien de su planilla, y no con su registro. */
export const quitadaSola = (fila: Sellada): SelloHlc[] =>
  borradaYVuelta(fila).filter(sello => !conoce(fila, LUGAR, sello));

export const todasDe = (db: ObraDb, tabla: string, reg: string): readonly FilaSellada[] =>
  db.sql
    .listas(`SELECT id FROM ${tabla} WHERE reg = ? ORDER BY ord`, reg)
    .map(([id]) => db.selladaDe(tabla, String(id))!);

/** Las filas que pudo tener una planilla que se perdió, por partes: quien la recupera sabe cuánto sumaba. */
export function planillasBorradas(
  db: ObraDb,
  ambito: AmbitoSustento,
  reg: string,
): readonly FilaSustento[][] {
  const cantidad = db.selladaDe(DUENO_SUSTENTO[ambito], reg);
  const deAqui = todasDe(db, TABLA_SUSTENTO[ambito], reg).filter(
    fila => fila.deleted && !quitadaSola(fila).some(sello => db.esPropio(sello)),
  );
  const grupos = [deAqui, deAqui.filter(fila => quitadaSola(fila).length === 0)];
  const contadas = (fila: Sellada) => !!cantidad && conoce(cantidad, "cant", nacioEn(fila));
  return grupos
    .flatMap(filas => [filas, filas.filter(contadas)])
    .map(filas => filas.map(({ hlc, deleted, sellos, ...fila }) => fila as unknown as FilaSustento));
}

/** La que se quitó sin que nadie lo pidiera vuelve siendo de quien la midió: si se pierde otra vez, lo lee él. */
export const deQuienLaMidio = (fila: FilaSellada): FilaSellada =>
  seQuitoSinVer(fila)
    ? Object.assign({}, fila, { sellos: { ...fila.sellos, [LAS_DEMAS]: nacioEn(fila) } })
    : fila;

/** La borrada, como la tenía aquí quien escribió esa cantidad: otro la borró sin conocer lo que él corrigió en ella. */
export function comoLaContaba(db: ObraDb, tabla: string, fila: FilaSellada, cantidad: Sellada): FilaSellada {
  const suya = db
    .conflictosDe(tabla, fila.id)
    .findLast(({ hlc_perdedor: sello }) => sello && conoce(cantidad, "cant", sello));
  const version: DatosSync = JSON.parse(suya?.perdedor ?? "{}");
  if (version.reg !== fila.reg) return fila;
  const datos = Object.entries(jsonAFila(version)).filter(([columna]) => columna in fila);
  return Object.assign({}, fila, Object.fromEntries(datos));
}

/** Las filas que estaban en la planilla de quien escribió la cantidad, aunque otro las borrara después. */
export function lasQueContaba(
  db: ObraDb,
  tabla: string,
  cantidad: Sellada,
  filas: readonly FilaSellada[],
  antes: Antes | undefined,
): readonly FilaSellada[] {
  // La que ya era su suma no se escribió otra vez al llenar la planilla.
  const laMedian = antes?.escrita === selloDeColumna(cantidad, "cant") ? antes.filas : [];
  const conocia = (sello: SelloHlc | null) => !!sello && conoce(cantidad, "cant", sello);
  // Que él la había quitado, y otro la trajo de vuelta, lo dice solo lo que leyó después.
  const escritaEn = new Date(parseHlc(selloDeColumna(cantidad, "cant"))?.ms ?? 0).toISOString();
  const laQuito = (fila: FilaSellada) =>
    !fila.deleted &&
    db
      .conflictosDe(tabla, fila.id)
      .some(
        leido =>
          leido.fecha >= escritaEn && conocia(leido.hlc_perdedor) && JSON.parse(leido.perdedor).borrada,
      );
  return filas.filter(fila => {
    const [ultimo = "", ...previos] = borradaYVuelta(fila);
    if (!(conocia(nacioEn(fila)) || laMedian.includes(fila.id))) return false;
    // Quien la borró la veía en la planilla de esa cantidad.
    const laVeia = !!fila.deleted && conoce(fila, LUGAR, selloDeColumna(cantidad, "cant"));
    if (laVeia && !seQuitoSinVer(fila)) return true;
    return conocia(ultimo) ? !fila.deleted : !previos.some(conocia) && !laQuito(fila);
  });
}

/** Quien la borró veía esa cantidad, en ese mes; o quien lo escribió veía que no estaba. Quien la aprobó después, también. */
export function seBorroViendo(cantidad: FilaSellada, fila: Sellada): boolean {
  const fin = selloDeColumna(fila, BORRADA);
  const veiaQueNoEstaba = (columna: string) => conoce(cantidad, columna, fin);
  const aprobada = estaAprobado(cantidad.estado) ? selloDeColumna(cantidad, "estado") : "";
  if (aprobada > fin && !veiaQueNoEstaba("estado")) return false;
  return ["cant", LUGAR].every(columna => {
    const sello = selloDeColumna(cantidad, columna);
    return sello === "" || conoce(fila, LUGAR, sello) || veiaQueNoEstaba(columna);
  });
}

/** De las borradas, las que siguen en la planilla de esa cantidad: si no queda ninguna, las que nadie quitó y son lo que suma. */
export function lasQueVuelven(
  cantidad: FilaSellada,
  borradas: readonly FilaSellada[],
  contadas: readonly FilaSellada[],
  laSuman: (con: readonly FilaSellada[]) => boolean,
): readonly FilaSellada[] {
  const quedan = contadas.filter(fila => !fila.deleted || quitadaSola(fila).length === 0);
  const suyas = quedan.length > 0 ? quedan : contadas.filter(fila => !seBorroViendo(cantidad, fila));
  if (suyas.length > 0) return suyas.filter(fila => fila.deleted);
  const sinVer = borradas.filter(fila => seQuitoSinVer(fila) && quitadaSola(fila).length === 0);
  return laSuman(sinVer) ? sinVer : [];
}
