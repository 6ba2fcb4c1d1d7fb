// Dos equipos pueden medir a la vez el mismo avance: queda la cantidad de uno con las filas de los dos. Se paga una
// cantidad, y su planilla es la que la suma.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { fmtHlc, parseHlc, type SelloHlc } from "@marevia/shared/hlc";
import {
  autorDe,
  BORRADA,
  conoce,
  historiaDe,
  LAS_DEMAS,
  LUGAR,
  selloDeColumna,
  seMovio,
  seQuitoSinVer,
  unir,
} from "@marevia/shared/nube/combinar";
import type { FilaNube, Sellos } from "@marevia/shared/nube/formato";
import { filaAJson } from "@marevia/shared/sync/filas";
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
import { marcaDeMedida } from "./lo-perdido";
import { editables, esDeAqui, quitarSinVer, selladaEn } from "./repetidas";

export const MOTIVO_MEDIDA =
  "Otra persona midió lo mismo: quedó la cantidad de quien la escribió último, con su planilla.";
export const MOTIVO_OTRO_MES =
  "Otra persona pasó este avance a otro mes. Si esto se hizo en el suyo, mídalo allí otra vez.";
const MOTIVO_SIN_REGISTRO = "También se perdió lo que esta planilla medía.";
const MOTIVO_SUMA = "Otra persona midió lo mismo: la cantidad es la que suma la planilla de los dos.";

const AMBITOS = ["avance", "modif"] as const;

/** Un registro y su planilla, como estaban aquí. */
interface Antes {
  readonly cuadraba: boolean;
  readonly dueno: FilaObra | null;
  /** De cuándo era su cantidad. */
  readonly sello: SelloHlc;
  readonly filas: readonly FilaSustento[];
  /** De cuándo era cada columna de esas filas. */
  readonly sellos: readonly Sellos[];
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
        this.#antes.set(reg, {
          cuadraba: filas.length === 0 || (hojaDe(db, ambito, reg, filas)?.cuadra ?? true),
          dueno: db.obtener(tablaDueno, reg),
          sello: selloDeColumna(selladaEn(db, tablaDueno, reg), "cant"),
          filas,
          sellos: filas.map(fila => {
            const { hlc, sellos } = selladaEn(db, tabla, fila.id);
            return { [LAS_DEMAS]: hlc, ...sellos };
          }),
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
          return [...traerla(db, ambito, reg, antes), ...cuadrar(db, ambito, reg, antes)];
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
  // La cantidad de una modificación se escribe en positivo: no sigue a una planilla que resta.
  const sigue = suma !== null && (ambito === "avance" || suma > 0);
  return { dueno, filas, total, cuadra: !sigue || mismaCantidad(suma, dueno.cant) };
}

type Sellada = ReturnType<typeof selladaEn>;

/** Si la fila estaba en la planilla de quien escribió la cantidad; también sus correcciones, si se pide. */
function esDeLaCantidad(fila: Sellada, cantidad: Sellada, corregida: boolean): boolean {
  const { [BORRADA]: vuelta = "", ...columnas } = fila.sellos ?? {};
  // Quien la trajo de vuelta sin cambiar la cantidad la contaba en ella, como estaba.
  const contada = autorDe(vuelta) === autorDe(selloDeColumna(cantidad, "cant")) ? vuelta : "";
  return [selloDeColumna(fila, "reg"), vuelta, ...(corregida ? Object.values(columnas) : [])]
    .map(historia => historia.split(" ", 1)[0]!)
    .every(sello => sello <= contada || conoce(cantidad, "cant", sello));
}

/** Quiénes la cambiaron después de la cantidad que hay: si la que entonces escribieron no quedó, era de otro mes. */
function corrigieronTras(fila: Sellada, cantidad: Sellada): string[] {
  const ultima = selloDeColumna(cantidad, "cant");
  const [paso, nacio] = [selloDeColumna(cantidad, LUGAR), selloDeColumna(fila, "reg")];
  // La que agregó allí quien la pasó de mes, nadie la vio en otro.
  if (paso === "" || (nacio > paso && autorDe(nacio) === autorDe(paso))) return [];
  return Object.entries(fila.sellos ?? {}).flatMap(([columna, sello]) =>
    columna !== "ord" && sello > ultima ? autorDe(sello) : [],
  );
}

const esta = (fila: FilaSustento, filas: readonly FilaSustento[]): boolean =>
  filas.some(({ id }) => id === fila.id);
const quitadaSinVer = (db: ObraDb, tabla: string, id: string): boolean =>
  seQuitoSinVer({ ...selladaEn(db, tabla, id), deleted: db.obtenerDb(tabla, id)?.deleted ? 1 : 0 });

/** Vuelve como era, y de quien la escribió: lo sabrá si se pierde. */
function reponer(db: ObraDb, tabla: string, fila: FilaSustento, suyos: Sellos): void {
  const borrada =
    !db.obtener(tabla, fila.id) && historiaDe({ ...selladaEn(db, tabla, fila.id), deleted: 1 }, BORRADA);
  db.guardarSellos(tabla, fila.id, { ...suyos, ...(borrada && { [BORRADA]: borrada }) });
  db.escribir(tabla, fila);
}

/** La dejó `ponerSuma`, justo después de lo último que suma. */
function nadieLaEscribio(cantidad: Sellada): boolean {
  const [ultima, previa] = historiaDe(cantidad, "cant").split(" ").map(parseHlc);
  return !!ultima && !!previa && ultima.ms === previa.ms + 1;
}

/** La cantidad pasa a ser la que suman esas filas. Quien escribió la de antes, o la aprobó, lo lee. */
function ponerSuma(
  db: ObraDb,
  tabla: string,
  dueno: FilaObra,
  cant: number,
  suman: readonly SelloHlc[],
): void {
  const { hlc, sellos } = selladaEn(db, tabla, dueno.id);
  // Nadie aprobó esa cantidad.
  const aprobado = tabla === "avances" && dueno.estado === "Aprobado";
  const queda: FilaObra = { ...dueno, cant, ...(aprobado && { estado: "Borrador" }) };
  for (const columna of ["cant", "estado"]) {
    const sello = selloDeColumna({ hlc, sellos }, columna);
    if (queda[columna] === dueno[columna] || !db.esPropio(sello)) continue;
    const medida = columna === "cant" && marcaDeMedida(db, tabla, dueno.id, { hlc, sellos });
    const suyo = { ...queda, [columna]: dueno[columna]!, ...medida };
    db.registrarConflicto(tabla, dueno.id, queda, suyo, null, sello, MOTIVO_SUMA);
  }
  // Conoce las filas que suma, y no lo que reemplaza.
  const [, ...vistas] = historiaDe({ hlc, sellos }, "cant").split(" ");
  const nuevos = { ...sellos, cant: unir(...vistas, ...suman), ...(aprobado && { estado: "" }) };
  db.guardarSellos(tabla, dueno.id, nuevos);
  // Nadie la escribió ahora: quien borró el avance después de lo último que suma, lo borra.
  const ultima = parseHlc(unir(selloDeColumna({ hlc, sellos }, "cant"), ...suman).split(" ", 1)[0]!);
  const cuando = ultima ? fmtHlc(ultima.ms + 1, 0, db.nodeId) : undefined;
  const cambios = { cant, ...(aprobado && { estado: queda.estado }) };
  db.corregir(tabla, dueno.id, cambios, true, undefined, cuando);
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

/** Las filas de su planilla que se borraron con él, y no antes ni después. */
export const quitadasCon = (db: ObraDb, ambito: AmbitoSustento, reg: string): FilaSustento[] =>
  db.sql
    .listas(`SELECT id FROM ${TABLA_SUSTENTO[ambito]} WHERE reg = ? AND deleted = 1`, reg)
    .map(([id]) => db.selladaDe(TABLA_SUSTENTO[ambito], String(id))!)
    .flatMap(({ hlc, deleted, sellos, ...fila }) => {
      const suya = { hlc, deleted: 1, sellos };
      // Delante va lo que se borró aquí: otro pudo quitarla después, sola.
      const [ultima = ""] = unir(historiaDe(suya, BORRADA)).split(" ");
      const conEl =
        selloDeColumna(suya, LUGAR) === selloDeColumna(suya, BORRADA) &&
        historiaDe(suya, LUGAR).split(" ").includes(ultima);
      return conEl ? (fila as unknown as FilaSustento) : [];
    });

/** Quien borra el registro borra también su planilla. Si vuelve, porque otro lo cambiaba sin saberlo, vuelve con ella. */
function traerla(db: ObraDb, ambito: AmbitoSustento, reg: string, antes: Antes | undefined): string[] {
  const [tablaDueno, tabla] = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
  const cantidad = selladaEn(db, tablaDueno, reg);
  const conocia = (sello: SelloHlc) => conoce(cantidad, "cant", sello);
  const faltan = quitadasCon(db, ambito, reg).filter(
    ({ id }) => conocia(db.selloDe(tabla, id, "reg")) && !conocia(db.selloDe(tabla, id, BORRADA)),
  );
  const hoja = faltan.length > 0 ? hojaDe(db, ambito, reg) : null;
  if (!hoja || (hoja.cuadra && hoja.filas.length > 0)) return [];
  const estan = hoja.filas.filter(({ id }) => conocia(db.selloDe(tabla, id, "reg")));
  const suma = hoja.total([...estan, ...faltan]);
  const sigue = mismaCantidad(suma, hoja.dueno.cant);
  // La que otro escribió entre tanto no es la de esa planilla.
  const ultimo = selloDeColumna(cantidad, "cant");
  const esLaDeAntes = ultimo === antes?.sello || nadieLaEscribio(cantidad);
  // La que dejó quien la borró sumaba también las filas que no alcanzó a subir.
  const deQuienLaBorro = faltan.every(
    ({ id }) => autorDe(db.selloDe(tabla, id, BORRADA)) === autorDe(ultimo),
  );
  if (suma === null || !(sigue || esLaDeAntes || deQuienLaBorro)) return [];
  for (const { id } of faltan) db.corregir(tabla, id, {}, true);
  if (!sigue) ponerSuma(db, tablaDueno, hoja.dueno, suma, []);
  return [tabla, tablaDueno];
}

function cuadrar(db: ObraDb, ambito: AmbitoSustento, reg: string, antes: Antes | undefined): string[] {
  const [tablaDueno, tabla] = [DUENO_SUSTENTO[ambito], TABLA_SUSTENTO[ambito]];
  const enJson = (fila: FilaObra | null | undefined) => (fila ? filaAJson(fila) : null);
  const esDeOtroMes = seMovio(tablaDueno, enJson(antes?.dueno), enJson(db.obtener(tablaDueno, reg)));
  const quitar = (filas: readonly FilaSustento[]) =>
    quitarDe(db, tabla, filas, esDeOtroMes ? MOTIVO_OTRO_MES : MOTIVO_MEDIDA);
  const hoja = hojaDe(db, ambito, reg);
  if (!hoja) return quitarSueltas(db, ambito, reg);
  const { dueno, filas, total, cuadra } = hoja;
  const cantidad = selladaEn(db, tablaDueno, reg);
  const ultimo = selloDeColumna(cantidad, "cant");
  // Si queda la cantidad que había aquí, sus filas son las que había aquí; si no, las que conocía quien la escribió.
  const esLaDeAqui =
    !!antes && autorDe(antes.sello) === autorDe(ultimo) && mismaCantidad(antes.dueno?.cant, dueno.cant);
  const deAqui = esLaDeAqui ? antes.filas : null;
  const sumaOtra = (fila: FilaSustento): boolean => {
    const hoy = db.obtener(tabla, fila.id);
    return !hoy || !mismaCantidad(total([hoy]), total([fila]));
  };
  // De lo que había, lo que otro quitó cuando la cantidad era suya, o cambió creyendo que era de otro mes.
  const faltan =
    deAqui?.filter(fila =>
      filas.length > 0 && corrigieronTras(selladaEn(db, tabla, fila.id), cantidad).length > 0
        ? sumaOtra(fila)
        : quitadaSinVer(db, tabla, fila.id),
    ) ?? [];
  if (cuadra && (filas.length > 0 || faltan.length === 0)) return [];

  const selloDe = ({ id }: FilaSustento) => selloDeColumna(selladaEn(db, tabla, id), "reg");
  // Mientras se sincroniza, la cantidad pudo llegar antes que su planilla, y alguien escribió otra.
  const llegoDespues = (fila: FilaSustento) =>
    esDeAqui(db, ultimo) && !esDeAqui(db, selloDe(fila)) && !!antes && !esta(fila, antes.filas);
  // Una cantidad es de su mes, y lo que se corrigió sin saber que pasó a otro, también.
  const conocidas = filas.filter(fila =>
    deAqui
      ? esta(fila, deAqui) && !esta(fila, faltan)
      : esDeLaCantidad(selladaEn(db, tabla, fila.id), cantidad, esDeOtroMes) && !llegoDespues(fila),
  );
  const planilla = [[...conocidas, ...faltan], conocidas].find(unas =>
    mismaCantidad(total(unas), dueno.cant),
  );
  // La de un avance que otro movió la completa quien la tenía: lo que ya repuso, sigue.
  if (planilla || conocidas.length === 0 || esDeOtroMes) {
    const siguen = esDeOtroMes ? filas.filter(fila => conoce(cantidad, "cant", selloDe(fila))) : conocidas;
    quitar(filas.filter(fila => !esta(fila, planilla ?? siguen)));
    for (const fila of faltan.filter(fila => planilla?.includes(fila))) {
      reponer(db, tabla, fila, antes!.sellos[antes!.filas.indexOf(fila)]!);
    }
    return [tabla];
  }
  // Lo que se corrigió creyendo que era de otro mes lo repone quien tiene lo que había.
  const deOtros = conocidas.flatMap(fila => corrigieronTras(selladaEn(db, tabla, fila.id), cantidad));
  if (deOtros.some(autor => autor !== autorDe(ultimo))) return [];
  // Cada uno corrigió, borró o deshizo una fila distinta de la misma planilla: vale lo que hicieron los dos.
  const corregida = db.sql
    .listas(`SELECT hlc FROM ${tabla} WHERE reg = ?`, reg)
    .some(([hlc]) => !conoce(cantidad, "cant", String(hlc)));
  // Las filas que no conocía quien escribió la cantidad pueden medir lo mismo: sumarlas lo pagaría dos veces.
  const cant = corregida ? total(conocidas) : null;
  if (cant === null || (ambito === "modif" && cant <= 0)) return [];
  quitar(filas.filter(fila => !conocidas.includes(fila)));
  ponerSuma(db, tablaDueno, dueno, cant, conocidas.map(selloDe));
  return [tabla, tablaDueno];
}
