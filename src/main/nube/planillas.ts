// Dos equipos pueden medir a la vez el mismo avance: queda la cantidad de uno con las filas de los dos. Se paga una
// cantidad, y su planilla es la que la suma.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { rechazoDeCierre } from "@marevia/shared/cierres/contrato";
import { fmtHlc, NADIE, parseHlc, type SelloHlc } from "@marevia/shared/hlc";
import {
  autorDe,
  BORRADA,
  conoce,
  estaAprobado,
  historiaDe,
  LAS_DEMAS,
  LUGAR,
  lugarDe,
  type Sellada,
  selloDeColumna,
  seQuitoSinVer,
  unir,
} from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { type DatosSync, filaAJson, jsonAFila } from "@marevia/shared/sync/filas";
import type { FilaObra } from "@marevia/shared/tipos";
import type { ObraDb } from "../db/obra-db";
import { editables, lectorDe } from "../db/permisos";
import type { FilaSellada } from "../db/remotas";
import { filasDe, periodoCerradoDe } from "../servicios/ejecucion/sustentos";
import {
  AMBITOS,
  type AmbitoSustento,
  DUENO_SUSTENTO,
  TABLA_SUSTENTO,
  valeComoCantidad,
} from "../servicios/ejecucion/sustentos-ambito";
import {
  calcularSustento,
  type FilaSustento,
  mismaCantidad,
  partidaDe,
} from "../servicios/ejecucion/sustentos-calculo";
import { proyectoDe } from "../servicios/filas";
import type { Memoria } from "./a-medias";
import { marcaDeMedida } from "./lo-perdido";
import { quitarSinVer } from "./repetidas";

export const MOTIVO_MEDIDA =
  "Otra persona midió lo mismo: quedó la cantidad de quien la escribió último, con su planilla.";
export const MOTIVO_OTRO_MES =
  "Otra persona pasó este avance a otro mes. Si esto se hizo en el suyo, mídalo allí otra vez.";
const MOTIVO_SIN_REGISTRO = "También se perdió lo que esta planilla medía.";
const MOTIVO_SIN_PLANILLA = "Otra persona quitó a la vez parte de la planilla, y no quedó nada en ella.";
const MOTIVO_SUMA = "Otra persona midió lo mismo: la cantidad es la que suma la planilla de los dos.";

/** Un registro como estaba aquí. */
interface Antes {
  readonly cuadraba: boolean;
  readonly lugar: string;
  readonly filas: readonly string[];
  readonly cuando: SelloHlc;
}

/** La cantidad sigue a su planilla en cada edición: solo puede dejar de sumarla lo que se combinó con lo de otro. */
export class Planillas {
  readonly #antes = new Map<string, Antes>();
  readonly memoria: Memoria = { planillasAntes: this.#antes };

  constructor(private readonly db: ObraDb) {}

  /** Las planillas antes de escribir lo primero que llega: con miles de filas, no se agrupan con cada una. */
  readonly #planillas = new Map<AmbitoSustento, ReadonlyMap<unknown, FilaSustento[]>>();

  /** Cada fila que llega, antes de escribirla. */
  mirar({ tbl, id, data }: FilaNube): void {
    const { db } = this;
    for (const ambito of AMBITOS) {
      const [tablaDueno, tabla] = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
      if (tbl !== tablaDueno && tbl !== tabla) continue;
      const planillas = this.#planillas.get(ambito) ?? agruparPor(db.listado(tabla), ({ reg }) => reg);
      this.#planillas.set(ambito, planillas);
      for (const reg of tbl === tablaDueno ? [id] : [data?.reg, db.obtenerDb(tbl, id)?.reg]) {
        if (typeof reg !== "string" || this.#antes.has(reg)) continue;
        const filas = planillas.get(reg) ?? [];
        const cuadraba = filas.length === 0 || (hojaDe(db, ambito, reg, filas)?.cuadra ?? true);
        this.#antes.set(reg, {
          cuadraba,
          lugar: enSuMes(db, tablaDueno, reg),
          filas: filas.map(fila => fila.id),
          cuando: db.reloj.last(),
        });
      }
    }
  }

  #ambitos(): readonly AmbitoSustento[] {
    const puede = editables(this.db);
    return AMBITOS.filter(ambito => [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]].every(puede));
  }

  /** También si la conexión se corta: no son del registro que se escriba entre tanto en lugar del que no está. */
  quitarSueltas(): void {
    const { db } = this;
    db.transaccion(() => {
      for (const ambito of this.#ambitos())
        for (const reg of this.#antes.keys()) quitarSueltas(db, ambito, reg);
    });
  }

  /** Devuelve las tablas que cambió. */
  arreglar(): string[] {
    const { db } = this;
    return db.transaccion(() => {
      const tablas = this.#ambitos().flatMap(ambito =>
        [...new Set([...this.#antes.keys(), ...porSubir(db, ambito)])].flatMap(reg => {
          const antes = this.#antes.get(reg);
          if (antes?.cuadraba === false) return [];
          return cuadrar(db, ambito, reg, antes);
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

const enSuMes = (db: ObraDb, tabla: string, id: string): string => {
  const fila = db.obtener(tabla, id);
  return fila ? lugarDe(tabla, filaAJson(fila)) : "";
};

/** Nula si ya no está, o si es de un mes cerrado. */
function hojaDe(
  db: ObraDb,
  ambito: AmbitoSustento,
  reg: string,
  filas: readonly FilaSustento[] = filasDe({ db }, ambito, reg),
) {
  const dueno = db.obtener(DUENO_SUSTENTO[ambito], reg);
  if (!dueno || periodoCerradoDe({ db }, ambito, dueno) !== null) return null;
  const partida = partidaDe(db, dueno.par);
  const total = (filas: readonly FilaSustento[]) =>
    calcularSustento(filas, partida, proyectoDe({ db })).total;
  const suma = total(filas);
  return { dueno, filas, total, cuadra: !valeComoCantidad(suma, ambito) || mismaCantidad(suma, dueno.cant) };
}

/** Si la fila estaba en la planilla de quien escribió la cantidad. */
function esDeLaCantidad(fila: Sellada, cantidad: Sellada): boolean {
  const { [BORRADA]: vuelta = "" } = fila.sellos ?? {};
  // Quien la trajo de vuelta sin cambiar la cantidad la contaba en ella, como estaba.
  const contada = autorDe(vuelta) === autorDe(selloDeColumna(cantidad, "cant")) ? vuelta : "";
  return [selloDeColumna(fila, "reg"), vuelta.split(" ", 1)[0]!].every(
    sello => sello <= contada || conoce(cantidad, "cant", sello),
  );
}

/** La dejó `ponerSuma`. */
const nadieLaEscribio = (cantidad: Sellada): boolean => autorDe(selloDeColumna(cantidad, "cant")) === NADIE;

/** Lo que aprobó un documento que entró en un cierre conserva la cantidad con que se valorizó. */
const yaSeValorizo = (
  db: ObraDb,
  tbl: string,
  dueno: FilaObra,
  cambio: Readonly<Record<string, string | number>>,
): boolean =>
  rechazoDeCierre(lectorDe(db), { tbl, id: dueno.id, antes: dueno, despues: { ...dueno, ...cambio } }) !==
  null;

/** Nadie lo escribió ahora: vale menos que lo que alguien hizo después de esos sellos. */
function apenasDespues(...sellos: readonly SelloHlc[]): SelloHlc {
  const ultimo = parseHlc(unir(...sellos).split(" ", 1)[0]!);
  return ultimo ? fmtHlc(ultimo.ms + 1, 0, NADIE) : "";
}

/** La cantidad pasa a ser la que suman esas filas. Quien escribió la de antes, o la aprobó, lo lee. */
function ponerSuma(
  db: ObraDb,
  tabla: string,
  dueno: FilaObra,
  cant: number,
  suman: readonly SelloHlc[],
): void {
  const { hlc, sellos } = db.selladaDe(tabla, dueno.id)!;
  // Nadie aprobó esa cantidad.
  const aprobado = estaAprobado(dueno.estado);
  const queda: FilaObra = { ...dueno, cant, ...(aprobado && { estado: "Borrador" }) };
  for (const columna of ["cant", "estado"]) {
    const sello = selloDeColumna({ hlc, sellos }, columna);
    if (queda[columna] === dueno[columna] || !db.esPropio(sello)) continue;
    const medida = columna === "cant" && marcaDeMedida(db, tabla, dueno.id, { hlc, sellos });
    const suyo = { ...queda, [columna]: dueno[columna]!, ...medida };
    db.registrarConflicto(tabla, dueno.id, queda, suyo, null, sello, MOTIVO_SUMA);
  }
  // Quien borró el avance después de lo último que suma, lo borra.
  const cuando = apenasDespues(selloDeColumna({ hlc, sellos }, "cant"), ...suman);
  // Conoce las filas que suma, y no lo que reemplaza.
  const [, ...vistas] = historiaDe({ hlc, sellos }, "cant").split(" ");
  const nuevos = { ...sellos, cant: unir(cuando, ...vistas, ...suman), ...(aprobado && { estado: cuando }) };
  db.guardarSellos(tabla, dueno.id, nuevos);
  const cambios = { cant, ...(aprobado && { estado: queda.estado }) };
  db.corregir(tabla, dueno.id, cambios, true, undefined, cuando || undefined);
}

function quitarDe(db: ObraDb, tabla: string, filas: readonly FilaSustento[], motivo: string): void {
  // Los conflictos se leen del último al primero.
  for (const fila of filas.toReversed()) quitarSinVer(db, tabla, fila, motivo);
}

/** Quien borró el registro no conocía esas filas de su planilla. */
function quitarSueltas(db: ObraDb, ambito: AmbitoSustento, reg: string): string[] {
  const tabla = TABLA_SUSTENTO[ambito];
  if (!db.obtenerDb(DUENO_SUSTENTO[ambito], reg)?.deleted) return [];
  const sueltas = filasDe({ db }, ambito, reg);
  quitarDe(db, tabla, sueltas, MOTIVO_SIN_REGISTRO);
  return sueltas.length > 0 ? [tabla] : [];
}

/** Cuándo se borró; `sola`, sin su registro. */
function borrados(fila: Sellada, sola = false): SelloHlc[] {
  const nacio = selloDeColumna(fila, "reg");
  return historiaDe(fila, BORRADA)
    .split(" ")
    .filter(sello => sello > nacio && !(sola && conoce(fila, LUGAR, sello)));
}

const borradasDe = (db: ObraDb, tabla: string, reg: string): readonly FilaSellada[] =>
  db.sql
    .listas(`SELECT id FROM ${tabla} WHERE reg = ? AND deleted = 1`, reg)
    .map(([id]) => db.selladaDe(tabla, String(id))!);

/** Las filas de su planilla que se borraron con él, y no antes ni después; y, de ellas, las que contaba su cantidad. */
export function quitadasCon(
  db: ObraDb,
  ambito: AmbitoSustento,
  reg: string,
): Record<"quitadas" | "contadas", readonly FilaSustento[]> {
  const cantidad = db.selladaDe(DUENO_SUSTENTO[ambito], reg);
  const conocia = (fila: Sellada, columna: string) =>
    !!cantidad && conoce(cantidad, "cant", selloDeColumna(fila, columna));
  // Él pudo borrarse dos veces: la última cantidad se escribió sin las de la primera.
  const quitadas = borradasDe(db, TABLA_SUSTENTO[ambito], reg).filter(
    fila => borrados(fila, true).length === 0 && !conocia(fila, BORRADA),
  );
  const filasDe = (selladas: readonly FilaSellada[]) =>
    selladas.map(({ hlc, deleted, sellos, ...fila }) => fila as unknown as FilaSustento);
  return { quitadas: filasDe(quitadas), contadas: filasDe(quitadas.filter(fila => conocia(fila, "reg"))) };
}

/** La que se quitó sin que nadie lo pidiera vuelve siendo de quien la midió: si se pierde otra vez, lo lee él. */
const deQuienLaMidio = (fila: FilaSellada): FilaSellada =>
  seQuitoSinVer(fila)
    ? Object.assign({}, fila, { sellos: { ...fila.sellos, [LAS_DEMAS]: selloDeColumna(fila, "reg") } })
    : fila;

/** La borrada, como la tenía aquí quien escribió esa cantidad: otro la borró sin conocer lo que él corrigió en ella. */
function comoLaContaba(db: ObraDb, tabla: string, fila: FilaSellada, cantidad: Sellada): FilaSellada {
  const suya = db
    .conflictosDe(tabla, fila.id)
    .findLast(({ hlc_perdedor: sello }) => sello && conoce(cantidad, "cant", sello));
  const version: DatosSync = JSON.parse(suya?.perdedor ?? "{}");
  if (version.reg !== fila.reg) return fila;
  const datos = Object.entries(jsonAFila(version)).filter(([columna]) => columna in fila);
  return Object.assign({}, fila, Object.fromEntries(datos));
}

/** Las borradas que sumaba la cantidad que hay. `suma`, la de las que quedan con esas. */
function lasQueVuelven(
  borradas: readonly FilaSellada[],
  cantidad: Sellada,
  { cant }: FilaObra,
  suma: (con: readonly FilaSellada[]) => number | null,
): { filas: readonly FilaSellada[]; alguienLasQuito: boolean; noVuelven?: readonly FilaSellada[] } {
  const conocia = (sello: SelloHlc) => conoce(cantidad, "cant", sello);
  const noSabia = borradas.filter(fila => !conocia(selloDeColumna(fila, BORRADA)));
  const sinSaber = noSabia.filter(fila => conocia(selloDeColumna(fila, "reg")));
  const [ultima, mudanza] = ["cant", LUGAR].map(columna => selloDeColumna(cantidad, columna));
  // Con su registro. Quien escribió otra cantidad entre tanto pudo hacerlo sin ellas.
  const conEl = (filas: readonly FilaSellada[]) => filas.filter(fila => borrados(fila, true).length === 0);
  const [contadas, todas] = [conEl(sinSaber), conEl(noSabia)];
  const lasSuma =
    nadieLaEscribio(cantidad) ||
    contadas.every(fila => conoce(fila, LUGAR, ultima!)) ||
    mismaCantidad(suma(contadas), cant);
  // La que ya era su suma no se escribió otra vez al llenar la planilla.
  if (todas.length > 0 && mismaCantidad(suma(todas), cant)) return { filas: todas, alguienLasQuito: false };
  if (contadas.length > 0 && lasSuma) return { filas: contadas, alguienLasQuito: false };
  // Quien quita toda la planilla deja la cantidad que ve: si es otra, o de otro mes, sigue la de quien contaba con ellas.
  const sinVerla = sinSaber.filter(fila => {
    const quienes = borrados(fila, true).map(autorDe);
    const laVio = (sello: SelloHlc) =>
      sello === "" || conoce(fila, LUGAR, sello) || quienes.includes(autorDe(sello));
    const seEscribioDespues = ultima! > selloDeColumna(fila, BORRADA);
    const dejoEsta = laVio(mudanza!) && (seEscribioDespues || laVio(ultima!));
    return quienes.length > 0 && fila.sellos?.[LUGAR] && !dejoEsta && !borrados(fila).some(conocia);
  });
  // Quien las quitó no había visto esa cantidad, que se quedaría sin nada que la sume.
  const noVuelven = sinSaber.filter(
    fila => !conoce(fila, LUGAR, ultima!) && !borrados(fila).map(autorDe).includes(autorDe(ultima!)),
  );
  return { filas: suma([]) === null ? sinVerla : [], alguienLasQuito: true, noVuelven };
}

/** Nadie aprobó esa cantidad sin la planilla que la sumaba. */
function dejarPorAprobar(db: ObraDb, tabla: string, { id, ...dueno }: FilaObra): string[] {
  const sellada = db.selladaDe(tabla, id)!;
  const [cant, estado] = ["cant", "estado"].map(columna => selloDeColumna(sellada, columna));
  const queda = { ...dueno, estado: "Borrador" };
  if (db.esPropio(estado!))
    db.registrarConflicto(tabla, id, queda, dueno, null, estado!, MOTIVO_SIN_PLANILLA);
  const cuando = apenasDespues(cant!, estado!);
  db.corregir(tabla, id, { estado: queda.estado }, true, undefined, cuando || undefined);
  return [tabla];
}

/** De lo que otro borró, y vuelve sin su planilla, lee qué medía quien la tenía aquí. */
function perderLasQueTenia(db: ObraDb, tabla: string, filas: readonly FilaSellada[]): void {
  for (const { hlc, deleted, sellos, ...fila } of filas) {
    if (db.conflictosDe(tabla, fila.id).length > 0) continue;
    const sello = selloDeColumna({ hlc, sellos }, "reg");
    db.registrarConflicto(tabla, fila.id, { ...fila, borrada: 1 }, fila, null, sello, MOTIVO_SIN_PLANILLA);
  }
}

/**
 * Quedan las filas que veía quien escribió la cantidad, con lo que otros corrigieran o quitaran en ellas, y la cantidad es lo
 * que suman.
 */
function cuadrar(db: ObraDb, ambito: AmbitoSustento, reg: string, antes: Antes | undefined): string[] {
  const [tablaDueno, tabla] = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
  const hoja = hojaDe(db, ambito, reg);
  if (!hoja) return quitarSueltas(db, ambito, reg);
  const { dueno, filas, total } = hoja;
  const fija = (cambio: Readonly<Record<string, string | number>>) =>
    yaSeValorizo(db, tablaDueno, dueno, cambio);
  if (filas.length > 0 && (hoja.cuadra || fija({ cant: total(filas)! }))) return [];
  const cantidad = db.selladaDe(tablaDueno, reg)!;
  const selloDe = ({ id }: FilaSustento) => db.selloDe(tabla, id, "reg");
  // Quien escribió aquí la cantidad no tenía las filas que llegan después, ni las que había quitado.
  const escritaAqui = db.esPropio(selloDeColumna(cantidad, "cant"));
  const seAgregoAqui = (sello: SelloHlc) => db.esPropio(sello) && sello > antes!.cuando;
  const llegoDespues = (fila: FilaSustento) =>
    escritaAqui && !!antes && !antes.filas.includes(fila.id) && !seAgregoAqui(selloDe(fila));
  const suyas = filas.filter(
    fila => esDeLaCantidad(db.selladaDe(tabla, fila.id)!, cantidad) && !llegoDespues(fila),
  );
  const sobran = filas.filter(fila => !suyas.includes(fila));
  // Si lo conocía todo, nunca cuadró.
  const escritas = db.sql.listas(`SELECT hlc FROM ${tabla} WHERE reg = ?`, reg);
  if (sobran.length === 0 && escritas.every(([hlc]) => conoce(cantidad, "cant", String(hlc)))) return [];

  const suma = (con: readonly FilaSellada[]) => total([...suyas, ...(con as unknown as FilaSustento[])]);
  const borradas = borradasDe(db, tabla, reg).map(fila => comoLaContaba(db, tabla, fila, cantidad));
  const { filas: faltan, alguienLasQuito, noVuelven = [] } = lasQueVuelven(borradas, cantidad, dueno, suma);
  // Quien las quitó puede no saber que otro también: las repone cualquiera de los demás.
  const lasRepone = !alguienLasQuito || !faltan.some(fila => db.esPropio(selloDeColumna(fila, BORRADA)));
  const vuelven = lasRepone ? faltan : [];
  const esDeOtroMes = !!antes?.lugar && antes.lugar !== enSuMes(db, tablaDueno, reg);
  const quitarLasDemas = () => quitarDe(db, tabla, sobran, esDeOtroMes ? MOTIVO_OTRO_MES : MOTIVO_MEDIDA);
  const lasTenia = noVuelven.filter(({ id }) => antes?.filas.includes(id));
  if (suyas.length + vuelven.length === 0 && lasTenia.length > 0) {
    perderLasQueTenia(db, tabla, lasTenia);
    if (estaAprobado(dueno.estado) && !fija({ estado: "Borrador" })) {
      quitarLasDemas();
      return [tabla, ...dejarPorAprobar(db, tablaDueno, dueno)];
    }
  }
  const cant = suma(vuelven);
  const cambia = valeComoCantidad(cant, ambito) && !mismaCantidad(cant, dueno.cant) && !fija({ cant });
  if (sobran.length + vuelven.length === 0 && !cambia) return [];
  quitarLasDemas();
  // Si alguien las quitó a propósito, lee que volvieron.
  for (const fila of vuelven)
    db.corregir(tabla, fila.id, { forma: fila.forma }, !alguienLasQuito, deQuienLaMidio(fila));
  if (cambia) ponerSuma(db, tablaDueno, dueno, cant, suyas.map(selloDe));
  return [tabla, tablaDueno];
}
