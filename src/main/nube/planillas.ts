// Dos equipos pueden medir a la vez el mismo avance: queda la cantidad de uno con las filas de los dos. Se paga una
// cantidad, y su planilla es la que tenía quien la escribió, con lo que los demás corrigieran en ella.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { rechazoDeCierre } from "@marevia/shared/cierres/contrato";
import { fmtHlc, NADIE, parseHlc, type SelloHlc } from "@marevia/shared/hlc";
import {
  autorDe,
  conoce,
  estaAprobado,
  historiaDe,
  lugarDe,
  selloDeColumna,
  unir,
} from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { filaAJson } from "@marevia/shared/sync/filas";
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
import { borradoSinEfecto, marcaDeMedida } from "./lo-perdido";
import {
  type Antes,
  borradaYVuelta,
  comoLaContaba,
  deQuienLaMidio,
  lasQueContaba,
  lasQueVuelven,
  nacioEn,
  quitadaSola,
  seBorroViendo,
  todasDe,
} from "./planilla-contada";
import { esReciente, quitarSinVer } from "./repetidas";

export const MOTIVO_MEDIDA =
  "Otra persona midió lo mismo: quedó la cantidad de quien la escribió último, con su planilla.";
export const MOTIVO_OTRO_MES =
  "Otra persona pasó este avance a otro mes. Si esto se hizo en el suyo, mídalo allí otra vez.";
const MOTIVO_SIN_REGISTRO = "También se perdió lo que esta planilla medía.";
const MOTIVO_SIN_PLANILLA =
  "Otra persona quitó a la vez las demás filas. Esta volvió para que la cantidad no quede sin planilla.";
const MOTIVO_SUMA = "Otra persona midió lo mismo: la cantidad es la que suma la planilla de los dos.";

/** Los registros cuya planilla arreglará quien escribió la cantidad: si en un día no lo hace, o si cierra un mes, cualquiera. */
const EN_ESPERA = "sync_planillas_en_espera";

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
          estaba: db.obtener(tablaDueno, reg) !== null,
          lugar: enSuMes(db, tablaDueno, reg),
          filas: filas.map(fila => fila.id),
          escrita: db.selloDe(tablaDueno, reg, "cant"),
        });
      }
    }
  }

  #ambitos(): readonly AmbitoSustento[] {
    const puede = editables(this.db);
    return AMBITOS.filter(ambito => [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]].every(puede));
  }

  /** Al recibir un avance que otro pasó a otro mes: quien siga midiendo en él no verá lo que medía en el suyo. */
  alRecibir(): void {
    const { db } = this;
    if (!this.#ambitos().includes("avance")) return;
    // Sin planilla no tenía nada de su mes.
    for (const [reg, antes] of this.#antes)
      if (
        antes.filas.length > 0 &&
        antes.lugar !== "" &&
        antes.lugar !== enSuMes(db, DUENO_SUSTENTO.avance, reg)
      )
        quitarLasDeOtroMes(db, reg, antes);
  }

  /** También si la conexión se corta: no son del registro que se escriba entre tanto en lugar del que no está. */
  quitarSueltas(): void {
    const { db } = this;
    db.transaccion(() => {
      for (const ambito of this.#ambitos())
        for (const reg of this.#antes.keys()) quitarSueltas(db, ambito, reg);
    });
  }

  /** Devuelve las tablas que cambió. Sin esperar, lo que le tocaba a otro queda como se sabe aquí. */
  arreglar(espera = true): string[] {
    const { db } = this;
    return db.transaccion(() => {
      const esperaban: readonly string[] = JSON.parse(db.getLocal(EN_ESPERA) ?? "[]");
      const esperan = new Set<string>();
      const llegaron = (ambito: AmbitoSustento) =>
        espera ? [...this.#antes.keys(), ...porSubir(db, ambito)] : [];
      const tablas = this.#ambitos().flatMap(ambito =>
        [...new Set([...llegaron(ambito), ...esperaban])].flatMap(reg => {
          const antes = this.#antes.get(reg);
          if (antes?.cuadraba === false && !esperaban.includes(reg)) return [];
          const cambiadas = cuadrar(db, ambito, reg, antes, espera);
          if (!cambiadas) esperan.add(reg);
          return cambiadas ?? [];
        }),
      );
      db.anotarLocal(EN_ESPERA, esperan.size > 0 ? JSON.stringify([...esperan]) : null);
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
  quitadas: readonly SelloHlc[],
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
  // Conoce las filas que suma y las que alguien había quitado, y no lo que reemplaza.
  const [, ...vistas] = historiaDe({ hlc, sellos }, "cant").split(" ");
  const nuevos = {
    ...sellos,
    cant: unir(cuando, ...vistas, ...suman, ...quitadas),
    ...(aprobado && { estado: cuando }),
  };
  db.guardarSellos(tabla, dueno.id, nuevos);
  const cambios = { cant, ...(aprobado && { estado: queda.estado }) };
  db.corregir(tabla, dueno.id, cambios, true, undefined, cuando || undefined);
}

function quitarDe(db: ObraDb, tabla: string, filas: readonly FilaSustento[], motivo: string): void {
  // Los conflictos se leen del último al primero.
  for (const fila of filas.toReversed()) {
    const borrado = borradoSinEfecto(db, tabla, fila.id);
    // Quien la había quitado no la pierde.
    if (borrado) {
      db.olvidarConflicto(borrado.id);
      db.quitarDePlanilla(tabla, fila.id);
    } else quitarSinVer(db, tabla, fila, motivo);
  }
}

/** Quien borró el registro no conocía esas filas de su planilla. */
function quitarSueltas(db: ObraDb, ambito: AmbitoSustento, reg: string): string[] {
  const tabla = TABLA_SUSTENTO[ambito];
  if (!db.obtenerDb(DUENO_SUSTENTO[ambito], reg)?.deleted) return [];
  const sueltas = filasDe({ db }, ambito, reg);
  quitarDe(db, tabla, sueltas, MOTIVO_SIN_REGISTRO);
  return sueltas.length > 0 ? [tabla] : [];
}

/** Si alguien la quitó a propósito, lee que volvió. */
function reponer(db: ObraDb, tabla: string, fila: FilaSellada): void {
  const solas = quitadaSola(fila);
  const suyo = solas.find(sello => db.esPropio(sello));
  const { hlc: _, deleted: __, sellos: ___, ...datos } = fila;
  const hoy: Readonly<Record<string, unknown>> = db.obtenerDb(tabla, fila.id)!;
  const suyos = Object.entries(datos).filter(([columna, valor]) => valor !== hoy[columna]);
  if (suyo)
    db.registrarConflicto(tabla, fila.id, datos, { ...datos, borrada: 1 }, null, suyo, MOTIVO_SIN_PLANILLA);
  db.corregir(
    tabla,
    fila.id,
    { forma: fila.forma, ...Object.fromEntries(suyos) },
    solas.length === 0,
    deQuienLaMidio(fila),
  );
}

function quitarLasDeOtroMes(db: ObraDb, reg: string, antes: Antes): void {
  const hoja = hojaDe(db, "avance", reg);
  if (!hoja || hoja.cuadra) return;
  const [tablaDueno, tabla] = [DUENO_SUSTENTO.avance, TABLA_SUSTENTO.avance];
  const contadas = lasQueContaba(db, tabla, db.selladaDe(tablaDueno, reg)!, todasDe(db, tabla, reg), antes);
  const sobran = hoja.filas.filter(({ id }) => !contadas.some(contada => contada.id === id));
  quitarDe(db, tabla, sobran, MOTIVO_OTRO_MES);
}

/**
 * Quedan las filas que veía quien escribió la cantidad, con lo que otros corrigieran o quitaran en ellas, y la cantidad es lo
 * que suman. Si entre todos las quitaron, siguen las de quien la escribió. Nulo si le toca a él.
 */
function cuadrar(
  db: ObraDb,
  ambito: AmbitoSustento,
  reg: string,
  antes: Antes | undefined,
  espera: boolean,
): string[] | null {
  const [tablaDueno, tabla] = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
  const hoja = hojaDe(db, ambito, reg);
  if (!hoja) return quitarSueltas(db, ambito, reg);
  const { dueno, filas, total } = hoja;
  const fija = (cant: number) => yaSeValorizo(db, tablaDueno, dueno, { cant });
  if (filas.length > 0 && (hoja.cuadra || fija(total(filas)!))) return [];
  const cantidad = db.selladaDe(tablaDueno, reg)!;
  const suma = (filas: readonly FilaSellada[]) => total(filas as unknown as FilaSustento[]);
  const laSuman = (filas: readonly FilaSellada[]) => mismaCantidad(suma(filas), dueno.cant);
  const todas = todasDe(db, tabla, reg);
  if (todas.length === 0) return [];
  const vivas = todas.filter(fila => !fila.deleted);
  const comoEstaban = todas.flatMap(fila => (fila.deleted ? comoLaContaba(db, tabla, fila, cantidad) : []));
  // Quien escribió aquí la cantidad no tenía las de otros que llegan después.
  const llegoDespues = (fila: FilaSellada) =>
    antes!.estaba && !antes!.filas.includes(fila.id) && !db.esPropio(nacioEn(fila));
  const escrita = selloDeColumna(cantidad, "cant");
  const estaban = db.esPropio(escrita) && antes ? vivas.filter(fila => !llegoDespues(fila)) : vivas;
  const contadas = lasQueContaba(db, tabla, cantidad, [...estaban, ...comoEstaban], antes);
  const conocia = (sello: SelloHlc) => conoce(cantidad, "cant", sello);
  const siguen = contadas.filter(fila => !fila.deleted);
  const seguras = siguen.filter(fila => borradaYVuelta(fila).every(conocia));
  // Si otro borró alguna, o la trajo de vuelta, cómo estaba lo sabe quien escribió la cantidad.
  const loSabeEl = espera && !db.esPropio(escrita) && autorDe(escrita) !== NADIE && esReciente(db, escrita);
  const suyas = loSabeEl && laSuman(seguras) ? seguras : siguen;
  const vuelven = lasQueVuelven(cantidad, comoEstaban, contadas, laSuman);
  const hayDudas = suyas.length > seguras.length || vuelven.some(fila => !seBorroViendo(cantidad, fila));
  if (hayDudas && loSabeEl && !laSuman([...suyas, ...vuelven])) return null;
  const sobran = filas.filter(({ id }) => !suyas.some(suya => suya.id === id));
  // Si lo conocía todo, nunca cuadró; aquí, si no llegó nada.
  const loSabia = !(antes && db.esPropio(escrita)) && todas.every(({ hlc }) => conocia(hlc));
  const cant = suma([...suyas, ...vuelven]);
  const cambia = valeComoCantidad(cant, ambito) && !mismaCantidad(cant, dueno.cant) && !fija(cant);
  if (sobran.length + vuelven.length === 0 && (loSabia || !cambia)) return [];
  const esDeOtroMes = !!antes?.lugar && antes.lugar !== enSuMes(db, tablaDueno, reg);
  quitarDe(db, tabla, sobran, esDeOtroMes ? MOTIVO_OTRO_MES : MOTIVO_MEDIDA);
  for (const fila of vuelven) reponer(db, tabla, fila);
  // De quien había quitado una, y midió otra que no se suma, no se puede decir que se conoce lo último.
  const deLasQueSobran = vivas.flatMap(fila => (suyas.includes(fila) ? [] : autorDe(nacioEn(fila))));
  const quitadas = comoEstaban
    .filter(fila => !vuelven.includes(fila))
    .flatMap(quitadaSola)
    .filter(sello => !deLasQueSobran.includes(autorDe(sello)));
  if (cambia) ponerSuma(db, tablaDueno, dueno, cant, suyas.map(nacioEn), quitadas);
  return [tabla, tablaDueno];
}
