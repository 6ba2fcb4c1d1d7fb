// Qué se perdió en un conflicto, y si todavía falta.
import { type CierreVisto, esTramite } from "@marevia/shared/cierres/reapertura";
import { claveUnicaFila, tieneClaveUnica } from "@marevia/shared/claves-unicas";
import type { SelloHlc } from "@marevia/shared/hlc";
import { clave, texto } from "@marevia/shared/leer";
import {
  BORRADA,
  conoce,
  estaAprobado,
  lugarDe,
  type Sellada,
  selloDeColumna,
} from "@marevia/shared/nube/combinar";
import type { Citas } from "@marevia/shared/nube/formato";
import { abrir, juntaDe } from "@marevia/shared/nube/respuestas";
import { cambiadas, type DatosSync, filaAJson, jsonAFila } from "@marevia/shared/sync/filas";
import { UNICA } from "@marevia/shared/sync/tablas";
import type { FilaObra } from "@marevia/shared/tipos";
import { filasSin, reponerFilas } from "../../common/juntar-listas";
import { isTableName, tablaSustentoDe } from "../../common/schema/index";
import { porClaveUnica } from "../db/claves-unicas";
import type { ObraDb } from "../db/obra-db";
import { mesDePlanilla, planillaDe } from "../db/planilla-del-mes";
import type { FilaConflicto } from "../db/remotas";
import { agrupadas, tieneCitas } from "../db/seguir-codigos";
import { leerTabla } from "../puente/informe-residente/almacen";
import { vistaSustento } from "../servicios/ejecucion/sustentos";
import { ambitoDe } from "../servicios/ejecucion/sustentos-ambito";
import { CITAN, DISTINTAS } from "./lo-de-aqui";
import { MOTIVO_REPETIDA, RECHAZADA, sonLaMisma } from "./repetidas";

/** Lo que leyó quien borró esa fila, si otro la conservó y él no escribió más en ella: para él, no está. */
export function borradoSinEfecto(db: ObraDb, tabla: string, id: string): FilaConflicto | undefined {
  const borrado = db.conflictosDe(tabla, id).find(({ perdedor }) => JSON.parse(perdedor).borrada);
  const fila = borrado && db.selladaDe(tabla, id);
  const escribio = (columna: string): boolean => {
    const sello = selloDeColumna(fila!, columna);
    return db.esPropio(sello) && sello > (borrado!.hlc_perdedor ?? "");
  };
  return fila && !Object.keys(filaAJson(fila as FilaObra)).some(escribio) ? borrado : undefined;
}

/** Entre lo perdido de un avance: su cantidad era la suma de su planilla. */
const MEDIDA = "medida";
/**
 * La marca, si quien escribió esa cantidad la sumó de filas que siguen en su planilla. La que no se aceptó todavía está
 * aquí, y también sus filas: si no es lo que suman, la escribió a mano.
 */
export function marcaDeMedida(
  db: ObraDb,
  tabla: string,
  id: string,
  cantidad: Sellada,
  motivo?: string,
): DatosSync {
  const planilla = tablaSustentoDe(tabla);
  if (planilla && motivo?.startsWith(RECHAZADA) && !laDiceSuPlanilla(db, tabla, { id })) return {};
  const sumada = ({ id }: FilaObra) => {
    const fila = db.selladaDe(planilla!, id)!;
    const laQuito = !!borradoSinEfecto(db, planilla!, id);
    return !laQuito && !fila.sellos?.[BORRADA] && conoce(cantidad, "cant", selloDeColumna(fila, "reg"));
  };
  return planilla && db.listarDonde(planilla, "reg", id).some(sumada) ? { [MEDIDA]: 1 } : {};
}
/** Y entre lo de un trámite o un cobro: el cierre que veía quien lo anotó. */
const CIERRE = "cierre";
export const marcaDeCierre = (cierre: CierreVisto): DatosSync => ({ [CIERRE]: JSON.stringify(cierre) });
export const cierreVisto = ({ pierde }: Versiones): CierreVisto | undefined =>
  typeof pierde[CIERRE] === "string" ? JSON.parse(pierde[CIERRE]) : undefined;
/** Y la fila que nombraba cada código, que después puede cambiar o ser de otra. */
const CITAS = "citas";
export const marcaDeCitas = (citas: readonly (readonly [campo: string, id: string])[]): DatosSync =>
  citas.length > 0 ? { [CITAS]: JSON.stringify(Object.fromEntries(citas)) } : {};
/** De cada código que nombraba, la fila que era, como está hoy. */
function nombradas(db: ObraDb, tabla: string, version: DatosSync) {
  const citas: Citas = JSON.parse(texto(version[CITAS]) || "{}");
  return (CITAN.get(tabla) ?? []).flatMap(({ campo, citada }) => {
    const id = citas[campo] ?? "";
    const fila = loUltimoDe(db, citada, id);
    return fila ? { campo, citada, hoy: filaDeHoy(db, citada, id, fila) } : [];
  });
}
/** Como estaba la última vez: si la nube no la aceptó, está entre lo perdido. */
export function loUltimoDe(db: ObraDb, tabla: string, id: string): DatosSync | null {
  const fila = db.obtenerDb(tabla, id);
  if (fila) return filaAJson(fila as FilaObra);
  const perdida = db.conflictosDe(tabla, id).at(-1);
  return perdida ? leerVersiones(perdida)[1] : null;
}
const conCodigosDeHoy = (db: ObraDb, tabla: string, version: DatosSync): DatosSync => {
  const deHoy = nombradas(db, tabla, version).map(({ campo, hoy }) => [campo, hoy?.cod]);
  return { ...version, ...Object.fromEntries(deHoy.filter(([, cod]) => cod)) };
};
/** Ya no está, y ese código es hoy de otra. */
export const nombraOtra = (db: ObraDb, tabla: string, version: DatosSync): boolean =>
  nombradas(db, tabla, version).some(
    ({ campo, citada, hoy }) => !hoy && conSuClave(db, citada, { cod: version[campo]! }).length > 0,
  );

/** Y entre lo que quedó: las columnas que después escribió a sabiendas quien las había perdido. */
const DECIDIDAS = "decididas";
const decididasDe = (gana: DatosSync): string[] => JSON.parse(texto(gana[DECIDIDAS]) || "[]");
export function conDecididas(conflicto: FilaConflicto, columnas: readonly string[]): FilaConflicto {
  const gana: DatosSync = JSON.parse(conflicto.ganador);
  const todas = [...new Set([...decididasDe(gana), ...columnas])];
  return { ...conflicto, ganador: JSON.stringify({ ...gana, [DECIDIDAS]: JSON.stringify(todas) }) };
}

const MARCAS = [MEDIDA, CIERRE, CITAS, DECIDIDAS];
export const DE_SISTEMA = new Set(["id", "ord", "hlc", "deleted", "borrada", ...MARCAS]);

export interface Versiones {
  gana: DatosSync;
  pierde: DatosSync;
  /** Las columnas en que difieren, y que su autor no volvió a escribir después. */
  difieren: string[];
  /** Todo lo suyo lo escribió otra vez después. */
  superada: boolean;
  /** El código que se perdió es hoy de otra fila: con él se mezclaría lo de las dos. */
  codigoAjeno: boolean;
}

/** Las que hoy tienen el código, o la clave, de esa versión. */
function conSuClave(db: ObraDb, tabla: string, version: DatosSync): readonly FilaObra[] {
  const [suya, filas] = tieneClaveUnica(tabla)
    ? [claveUnicaFila(tabla, version), porClaveUnica(db, tabla)]
    : [clave(version.cod), agrupadas(db, tabla, "cod")];
  return (suya && filas.get(suya)) || [];
}

/** Otra fila de una tabla que tiene una sola: la obra conserva la suya, y de ella no se perdió nada. */
export const esDeMas = ({ tbl, row_id }: Pick<FilaConflicto, "tbl" | "row_id">): boolean =>
  (UNICA[tbl] ?? row_id) !== row_id;

/** El avance que hoy tiene su lugar en la planilla del mes: otro del mismo mes es de otro trabajo. */
function enSuLugar(db: ObraDb, id: string, version: DatosSync, seBorro = false): FilaObra | undefined {
  if (nombraOtra(db, "avances", version)) return undefined;
  const [lugar, planilla] = [lugarDe("avances", version), mesDePlanilla(id)];
  const delMes = (fila: FilaObra) => lugar !== "" && lugarDe("avances", filaAJson(fila)) === lugar;
  return db.listarDonde("avances", "par", texto(version.par)).find(fila => {
    const suya = mesDePlanilla(fila.id);
    // De los dos que tuvo una misma partida, quien borró uno dejó el otro.
    const quedoOtro = seBorro && planillaDe(fila.id) === planillaDe(id);
    return suya && (planilla ?? suya) === suya && delMes(fila) && !quedoOtro;
  });
}

/** De una fila que dos crearon a la vez pudo quedar la del otro. */
export const filaDeHoy = (db: ObraDb, tabla: string, id: string, version: DatosSync): FilaObra | null =>
  db.obtener(tabla, UNICA[tabla] ?? id) ??
  (tabla === "avances" && mesDePlanilla(id) ? enSuLugar(db, id, version, true) : null) ??
  (tieneClaveUnica(tabla) || tieneCitas(tabla) ? conSuClave(db, tabla, version) : []).find(otra =>
    sonLaMisma(tabla, jsonAFila(version) as FilaObra, otra),
  ) ??
  null;

/** Con cada respuesta como una columna más: se pierden, se leen y vuelven una por una. */
export const leerVersiones = ({ tbl, ganador, perdedor }: FilaConflicto) =>
  [ganador, perdedor].map(version => abrir(tbl, JSON.parse(version))) as [gana: DatosSync, pierde: DatosSync];
export const filaAbierta = (tabla: string, fila: FilaObra): DatosSync => abrir(tabla, filaAJson(fila));

/** Una tabla del informe pierde filas, y cada vez otras. */
export const esDeFilas = (tbl: string, columna: string): boolean =>
  tbl === "informe_residente" && columna === "tabla";

/** Lo que se redacta: de dos textos quedan los dos. */
export const REDACCIONES: Readonly<Record<string, readonly string[]>> = {
  informe_residente: ["texto"],
  sup_informe: ["calidad", "penalidades", "recomendacion", "obs"],
  bitacora: ["hechos"],
};

export const filasPerdidas = (suya: unknown, queda: unknown): string =>
  JSON.stringify(filasSin(leerTabla(suya), leerTabla(queda)));

/** Vuelven entre las de hoy, sin las que desde entonces se quitaron. */
function conFilasDeHoy({ gana, pierde }: Versiones, hoy: DatosSync): DatosSync {
  const [quedaron, actuales, suyas] = [gana, hoy, pierde].map(({ tabla }) => leerTabla(tabla));
  const vuelven = filasSin(suyas!, filasSin(quedaron!, actuales!));
  return { ...pierde, tabla: JSON.stringify(reponerFilas(actuales!, vuelven)) };
}

/**
 * Lo que perdió en ese es posterior a lo de este, aunque lo supiera antes. Dos filas suyas que se juntaron con la misma de
 * otro son dos pérdidas.
 */
const escribioDespues = (db: ObraDb, ese: FilaConflicto, este: FilaConflicto): boolean =>
  ese.hlc_perdedor && este.hlc_perdedor && ese.hlc_perdedor !== este.hlc_perdedor
    ? ese.hlc_perdedor > este.hlc_perdedor &&
      // Lo de otro, que él trajo de vuelta, no está en lugar de lo suyo.
      (db.esPropio(ese.hlc_perdedor) || !db.esPropio(este.hlc_perdedor)) &&
      !(ese.origen === MOTIVO_REPETIDA && este.origen === MOTIVO_REPETIDA)
    : ese.fecha > este.fecha;

export function versionesDe(db: ObraDb, conflicto: FilaConflicto): Versiones {
  const { tbl, row_id, origen } = conflicto;
  const [ganadora, perdida] = leerVersiones(conflicto);
  const pierde = conCodigosDeHoy(db, tbl, perdida);
  // La que se borró o no se aceptó pudo volver después, con otros datos; o alguien creó otra en su lugar.
  const volvio =
    (ganadora.borrada || esDeMas(conflicto)) && isTableName(tbl) ? filaDeHoy(db, tbl, row_id, pierde) : null;
  const esOtra = origen === MOTIVO_REPETIDA || (!!volvio && volvio.id !== row_id);
  const gana = volvio ? filaAbierta(tbl, volvio) : ganadora;
  const otros = db.conflictosDe(tbl, row_id);
  const perdidasEn = (queda: DatosSync, suya: DatosSync) =>
    cambiadas(queda, suya).filter(columna => !MARCAS.includes(columna));
  const despues = new Set([
    ...decididasDe(ganadora),
    ...otros
      .flatMap(otro => (escribioDespues(db, otro, conflicto) ? perdidasEn(...leerVersiones(otro)) : []))
      .filter(columna => !esDeFilas(tbl, columna)),
  ]);
  // Lo que su fila tenía vacío no se lo quita a la de otro, ni la respuesta que otro agregó.
  const perdidas = perdidasEn(gana, pierde).filter(
    columna => (!esOtra || (pierde[columna] ?? null) !== null) && (!juntaDe(columna) || columna in pierde),
  );
  const difieren = perdidas.filter(columna => !DE_SISTEMA.has(columna) && !despues.has(columna));
  const superada = perdidas.length > 0 && perdidas.every(columna => despues.has(columna));
  const codigoAjeno =
    DISTINTAS.includes(tbl) &&
    difieren.includes("cod") &&
    conSuClave(db, tbl, pierde).some(({ id }) => id !== row_id);
  return { gana, pierde, difieren, superada, codigoAjeno };
}

/** Lo que alguien negó, u observó, no espera solo a que lo aprueben. */
const NEGADO = ["Anulado", "Denegada", "Observado"];
export const esAprobacion = ({ difieren, gana, pierde }: Versiones): boolean =>
  difieren.join() === "estado" && estaAprobado(pierde.estado) && !NEGADO.includes(texto(gana.estado));

/**
 * Una cantidad vuelve a su mes: si su avance pasó a otro, al que se escribió después allí. De un período vale el cierre
 * que tenga hoy.
 */
export function filaQueRecibe(
  db: ObraDb,
  { tbl, row_id }: FilaConflicto,
  { gana, pierde, difieren }: Versiones,
): FilaObra | null {
  if (tbl === "cierres") return db.listado(tbl).find(({ per }) => per === pierde.per) ?? null;
  // Que se borrara una no dice nada de la otra.
  const seBorro = gana.borrada || pierde.borrada;
  const actual = seBorro ? db.obtener(tbl, row_id) : filaDeHoy(db, tbl, row_id, pierde);
  const lugar = lugarDe(tbl, pierde);
  const sigueAhi = !actual || !lugar || lugarDe(tbl, filaAJson(actual)) === lugar;
  return sigueAhi || !difieren.includes("cant") ? actual : (enSuLugar(db, row_id, pierde) ?? actual);
}

/** Sin lo que se perdió y hoy está en la fila que lo recibe. */
export function loQueFalta(
  { tbl, row_id }: FilaConflicto,
  versiones: Versiones,
  fila: FilaObra | null,
): Versiones {
  if (!fila || versiones.pierde.borrada) return versiones;
  const hoy = filaAbierta(tbl, fila);
  const deFilas = versiones.pierde.tabla && esDeFilas(tbl, "tabla");
  const pierde = deFilas ? conFilasDeHoy(versiones, hoy) : versiones.pierde;
  // El avance que quedó en su lugar conserva su número.
  const numero = tbl === "avances" && fila.id !== row_id ? "ref" : "";
  const faltan = cambiadas(hoy, pierde).filter(columna => columna !== numero);
  const difieren = versiones.difieren.filter(columna => faltan.includes(columna));
  return { ...versiones, pierde, difieren, codigoAjeno: versiones.codigoAjeno && difieren.includes("cod") };
}

/** Lo que falte se lee en las filas de su planilla, si es lo que ellas suman. */
function laDiceSuPlanilla(db: ObraDb, tabla: string, { id }: Pick<FilaObra, "id">): boolean {
  const hoja = vistaSustento({ db }, ambitoDe(tabla)!, id);
  return !!hoja?.coincide && hoja.filas.length > 0;
}

/** No falta nada: alguien lo volvió a escribir, o su autor perdió después otra cosa en el mismo dato. */
export function yaEsta(
  db: ObraDb,
  conflicto: FilaConflicto,
  { gana, pierde, difieren, superada, codigoAjeno }: Versiones,
  hoy: FilaObra | null,
): boolean {
  if (superada) return true;
  const loEscribioDespues = (sello: SelloHlc | null): boolean =>
    !!sello && db.esPropio(sello) && sello > (conflicto.hlc_perdedor ?? "");
  if (conflicto.tbl === "cierres") {
    const per = pierde.per ?? gana.per;
    const cierre = db.listado("cierres").find(c => c.per === per && c.estado === "Cerrado");
    if (!cierre || pierde.borrada) return !cierre && !!pierde.borrada;
    // El que lo cerró de nuevo ya lo revisó; el de otra persona, o el suyo de antes, puede ser distinto.
    return cierre.neto === pierde.neto || loEscribioDespues(db.hlcDe("cierres", cierre.id));
  }
  if (pierde.borrada) return !hoy;
  // De una que ya no está, el código que hoy es de otra no falta.
  if (!hoy) return codigoAjeno && difieren.length === 1;
  // Lo que otro presentó igual puede ser de un cierre con otro importe.
  if (esTramite(conflicto.tbl) && conflicto.origen?.startsWith(RECHAZADA)) {
    const faltan = difieren.length > 0 ? difieren : Object.keys(pierde);
    return faltan.some(columna => loEscribioDespues(db.selloDe(conflicto.tbl, hoy.id, columna)));
  }
  // Volvió a aplicarlo, con las ampliaciones de todos.
  const delPlazo = conflicto.tbl === "proyecto" && difieren.join() === "plazo";
  if (delPlazo && loEscribioDespues(db.selloDe("proyecto", hoy.id, "plazo"))) return true;
  const soloSuma = pierde[MEDIDA] && difieren.join() === "cant";
  return difieren.length === 0 || (!!soloSuma && laDiceSuPlanilla(db, conflicto.tbl, hoy));
}

/** El mes que ya quedó como quería quien lo había perdido: si otro lo reabre o lo cierra después, ya lo sabía. */
export function darPorResueltosLosCierres(db: ObraDb): void {
  for (const conflicto of db.conflictos()) {
    if (conflicto.tbl !== "cierres") continue;
    const versiones = versionesDe(db, conflicto);
    const { gana, pierde, superada } = versiones;
    if (!superada && yaEsta(db, conflicto, versiones, null))
      db.reponerConflicto(conDecididas(conflicto, Object.keys({ ...gana, ...pierde })));
  }
}
