// Dos equipos pueden crear a la vez la misma fila de un período o de un índice: queda una, la misma en todos.
import { claveUnicaFila, tieneClaveUnica } from "@marevia/shared/claves-unicas";
import { DAY } from "@marevia/shared/dates";
import { fmtHlc, parseHlc, type SelloHlc } from "@marevia/shared/hlc";
import { clave, numeroDocumento } from "@marevia/shared/leer";
import type { FilaAjustada } from "@marevia/shared/nube/almacen";
import { autorDe, conoce, LAS_DEMAS, selloDeColumna } from "@marevia/shared/nube/combinar";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { filaAJson, mismoValor, soloCambia } from "@marevia/shared/sync/filas";
import type { FilaObra } from "@marevia/shared/tipos";
import { sustentadaPor, tablaSustentoDe } from "../../common/schema/index";
import { porClaveUnica } from "../db/claves-unicas";
import type { ObraDb } from "../db/obra-db";
import { editables, porQueSeNiega } from "../db/permisos";
import { esLaMisma, tieneCitas } from "../db/seguir-codigos";

/**
 * Con qué se nombra cada una; a un papel, también su fecha: con el mismo número y otra fecha es otro. Dos iguales que
 * escribió una persona quedan, con su observación; dos que se escribieron en dos equipos sin saber son la misma.
 */
const NOMBRADAS: Readonly<Record<string, readonly string[]>> = {
  recursos: ["cod"],
  subpresupuestos: ["cod"],
  iu: ["cod"],
  contrato: ["cod"],
  modif_docs: ["cod"],
  modificaciones: ["num", "doc", "par"],
  ampliaciones: ["cod"],
  suspensiones: ["cod"],
  mgg: ["cod"],
  adelantos: ["tipo", "numero", "fecha"],
  adelanto_cam: ["adelanto", "insumo"],
  garantias: ["tipo", "numero"],
  garantia_renov: ["garantia", "fecha"],
  mgg_comprobantes: ["mgg", "numero", "fecha"],
  mcd: ["cod"],
  mcd_comprobantes: ["mcd", "doc", "fecha"],
  cobros: ["concepto", "fecha", "importe"],
  costos: ["fecha", "doc", "importe"],
  penalidades: ["tipo", "supuesto", "fecha"],
  recepcion: ["f_solicitud"],
  recepcion_obs: ["num", "descripcion"],
  liquidacion_tramite: ["f_presenta"],
  liq_conceptos: ["concepto", "monto"],
};
/** Los que son el número de un papel: cada uno lo escribe a su manera. */
export const NUMEROS: readonly string[] = ["numero", "doc", "garantia", "adelanto", "resolucion"];
const leer = (columna: string, valor: unknown): string =>
  (NUMEROS.includes(columna) ? numeroDocumento : clave)(valor);
/** Lo que nombra un papel por su número. */
const POR_SU_NUMERO: Readonly<Record<string, readonly (readonly [tabla: string, campo: string])[]>> = {
  adelantos: [["adelanto_cam", "adelanto"]],
  garantias: [
    ["garantia_renov", "garantia"],
    ["adelantos", "garantia"],
    ["garantias", "renueva"],
  ],
};
export const TABLAS_NOMBRADAS = Object.keys(NOMBRADAS);
export const esNombrada = (tabla: string): boolean => Object.hasOwn(NOMBRADAS, tabla);

export const nombreUnico = (tabla: string, fila: FilaObra | null | undefined): string | null =>
  nombreCon(NOMBRADAS[tabla] ?? ["cod"], fila);
/** Nulo si le falta alguno de esos datos. */
export function nombreCon(campos: readonly string[], fila: FilaObra | null | undefined): string | null {
  const partes = campos.map(campo => leer(campo, fila?.[campo]));
  return partes.includes("") ? null : partes.join("\0");
}
const claveDe = (tabla: string, fila: FilaObra): string | null =>
  esNombrada(tabla) ? nombreUnico(tabla, fila) : claveUnicaFila(tabla, fila);

export const MOTIVO_REPETIDA = "repetida";
/** Así empieza el origen de lo que la nube no aceptó; sigue el porqué. */
export const RECHAZADA = "rechazada: ";

export type Sobrante = readonly [
  tabla: string,
  fila: FilaObra,
  hlc: SelloHlc,
  escrito: Partial<FilaObra>,
  /** Las que se llaman igual y ya estaban aquí con ella: son otras. */
  juntas?: readonly string[],
];

/** Quien lo escribió todavía puede arreglarlo; el que no lo hizo en un día quizá ya no pueda escribir, y lo hace cualquiera. */
export const esReciente = (db: ObraDb, sello: SelloHlc): boolean =>
  Math.abs((parseHlc(sello)?.ms ?? 0) - db.now()) < DAY;

/** La última columna que escribió este equipo en ella, con su sello. */
function loDeAqui(db: ObraDb, tabla: string, id: string): [columna: string, sello: SelloHlc] | undefined {
  const fila = db.selladaDe(tabla, id);
  return Object.entries(fila?.sellos ?? { [LAS_DEMAS]: fila?.hlc ?? "" })
    .map(([columna, historia]): [string, SelloHlc] => [columna, historia.split(" ", 1)[0]!])
    .filter(([, sello]) => db.esPropio(sello))
    .sort(([, a], [, b]) => (a < b ? -1 : 1))
    .at(-1);
}

/** Lo que puso este equipo en ella: lo demás lo lee quien lo puso. */
function escritoAqui(db: ObraDb, tabla: string, fila: FilaObra): Partial<FilaObra> {
  const sellada = db.selladaDe(tabla, fila.id)!;
  const suyas = Object.entries(fila).filter(([columna]) => db.esPropio(selloDeColumna(sellada, columna)));
  return Object.fromEntries(suyas);
}

/** Nadie los escribió: de un papel que aprobaron dos queda uno. */
const DEL_PROGRAMA: readonly string[] = ["ord", "aprob_por", "aprob_rol"];

function anotar(db: ObraDb, queda: FilaObra, [tabla, sobra, hlc, escrito]: Sobrante): void {
  // Sin clave única, lo perdido vuelve a la fila que quedó.
  const { id } = tieneClaveUnica(tabla) ? sobra : queda;
  // Lo que dejó vacío no se lo quita a la de otro, y el mismo número escrito de otra manera no se perdió.
  const lleno = Object.entries(escrito).filter(
    ([columna, valor]) =>
      !DEL_PROGRAMA.includes(columna) &&
      valor !== null &&
      !(NUMEROS.includes(columna) && leer(columna, valor) === leer(columna, queda[columna])),
  );
  const suya = { ...queda, ...Object.fromEntries(lleno), id };
  if (soloCambia(filaAJson(queda), filaAJson(suya), ["ord"])) return;
  db.registrarConflicto(tabla, id, queda, suya, db.hlcDe(tabla, queda.id), hlc, MOTIVO_REPETIDA);
}

/** La fila de este equipo que otro quita con lo recibido, si pudo ser por repetida. */
export function sobranteDe(
  db: ObraDb,
  llega: FilaNube & Partial<FilaAjustada>,
  juntasCon: (tabla: string, fila: FilaObra) => readonly string[],
): Sobrante | null {
  const { tbl, id, deleted, motivo } = llega;
  // La que la nube no aceptó se lee con su porqué.
  if (motivo?.startsWith(RECHAZADA)) return null;
  const conClave = tieneClaveUnica(tbl) || esNombrada(tbl);
  const [columna, sello] = (deleted && conClave && loDeAqui(db, tbl, id)) || [];
  // Quien la había visto la borró a sabiendas.
  const fila = sello && !conoce(llega, columna!, sello) ? db.obtener(tbl, id) : null;
  return fila && [tbl, fila, sello!, escritoAqui(db, tbl, fila), juntasCon(tbl, fila)];
}

/** Quién da un papel, o con cuál otro se impuso: cada emisor numera los suyos. */
const LO_DISTINGUE: Readonly<Record<string, string>> = { mgg_comprobantes: "emisor", penalidades: "doc" };

/** Dos con el mismo código pueden ser dos, si es lo que otras filas nombran; o con el mismo número, si las dos lo dicen. */
export function sonLaMisma(tabla: string, una: FilaObra, otra: FilaObra): boolean {
  if (tieneCitas(tabla)) return esLaMisma(tabla, una, otra);
  const campo = LO_DISTINGUE[tabla] ?? "";
  const [suyo, ajeno] = [una, otra].map(fila => leer(campo, fila[campo]));
  return !suyo || !ajeno || suyo === ajeno;
}

/** La que hoy se llama igual, y es la misma. */
export function relevoDe(
  db: ObraDb,
  tabla: string,
  fila: FilaObra,
  juntas: readonly string[] = [],
): FilaObra | undefined {
  const suya = claveDe(tabla, fila);
  const esElla = (otra: FilaObra) =>
    claveDe(tabla, otra) === suya && !juntas.includes(otra.id) && sonLaMisma(tabla, fila, otra);
  return suya === null ? undefined : db.listado(tabla).find(esElla);
}

/** Lo que se perdió con la fila borrada ya no falta. */
export function olvidarSuBorrado(db: ObraDb, tabla: string, fila: string): void {
  for (const { id, ganador } of db.conflictosDe(tabla, fila))
    if (JSON.parse(ganador).borrada) db.olvidarConflicto(id);
}

/** Lo que otro equipo quitó porque ya había una fila con su clave: lo sabe quien lo escribió. */
export function anotarSobrantes(db: ObraDb, sobrantes: Iterable<Sobrante>): void {
  for (const sobrante of sobrantes) {
    const [tabla, sobra, , , juntas] = sobrante;
    const queda = relevoDe(db, tabla, sobra, juntas);
    if (!queda) continue;
    // Está, o se lee, en la que quedó.
    olvidarSuBorrado(db, tabla, sobra.id);
    anotar(db, queda, sobrante);
  }
}

/** Borra lo que otro no conocía: lo lee cada uno que escribió en ella. */
export function quitarSinVer(db: ObraDb, tabla: string, fila: FilaObra, motivo: string): void {
  const [, sello] = loDeAqui(db, tabla, fila.id) ?? [];
  if (sello) db.registrarConflicto(tabla, fila.id, { ...fila, borrada: 1 }, fila, null, sello, motivo);
  if (sustentadaPor(tabla)) db.quitarDePlanilla(tabla, fila.id);
  else db.ponerSinVer(tabla, fila.id, null);
}

const llenas = (fila: FilaObra): string[] =>
  Object.keys(fila).filter(columna => !["id", "ord"].includes(columna) && fila[columna] !== null);

/** Esos datos de la que sobra pasan a la que queda, y siguen siendo de quien los escribió en ella. */
function tomar(
  db: ObraDb,
  tabla: string,
  queda: FilaObra,
  sobra: FilaObra,
  columnas: readonly string[],
): void {
  const [suya, otra] = [queda, sobra].map(({ id }) => db.selladaDe(tabla, id)!);
  for (const columna of columnas) {
    // Lo que estaba vacío nadie lo pierde.
    const estaba = queda[columna] !== null;
    const [suyo, otro] = [selloDeColumna(suya!, columna), selloDeColumna(otra!, columna)];
    if (autorDe(suyo) === autorDe(otro) && mismoValor(queda[columna], sobra[columna])) continue;
    const cuando = suyo > otro ? fmtHlc(parseHlc(suyo)!.ms + 1, 0, autorDe(otro)) : otro;
    db.corregir(tabla, queda.id, { [columna]: sobra[columna] }, !estaba, undefined, cuando);
  }
}

export function quitarSobrante(db: ObraDb, tabla: string, queda: FilaObra, sobra: FilaObra): void {
  // Lo que los dos escribieron igual es también del otro: si uno lo deshace, queda o el otro lo sabe.
  const iguales = llenas(sobra).filter(columna => mismoValor(queda[columna], sobra[columna]));
  if (!tieneCitas(tabla)) tomar(db, tabla, queda, sobra, iguales);
  const [, sello] = loDeAqui(db, tabla, sobra.id) ?? [];
  if (sello) anotar(db, queda, [tabla, sobra, sello, escritoAqui(db, tabla, sobra)]);
  for (const { id, ref_tbl } of db.listarDonde("adjuntos", "ref_id", sobra.id, { sinBlob: true }))
    if (ref_tbl === tabla) db.cambiarSola("adjuntos", { id, ref_id: queda.id });
  const planilla = tablaSustentoDe(tabla);
  for (const { id } of planilla ? db.listarDonde(planilla, "reg", sobra.id) : [])
    db.cambiarSola(planilla!, { id, reg: queda.id });
  for (const [cita, campo] of POR_SU_NUMERO[tabla] ?? [])
    for (const fila of db.listado(cita) as readonly FilaObra[])
      if (clave(fila[campo]) === clave(sobra.numero) && clave(sobra.numero) !== clave(queda.numero))
        db.cambiarSola(cita, { id: fila.id, [campo]: queda.numero });
  // Si la que queda se borra después, quien escribió esta sabrá que no está.
  if (!db.esPropio(db.hlcDe(tabla, sobra.id)!)) db.ponerSinVer(tabla, sobra.id, null);
  else db.borrar(tabla, sobra.id);
}

/** Cada dato, el último que se escribió: como si los dos hubieran escrito en la misma fila. */
function juntar(db: ObraDb, tabla: string, queda: FilaObra, sobra: FilaObra): FilaObra {
  const [suya, otra] = [queda, sobra].map(({ id }) => db.selladaDe(tabla, id)!);
  const tomadas = llenas(sobra).filter(columna => {
    const ultima = selloDeColumna(otra!, columna) > selloDeColumna(suya!, columna);
    return queda[columna] === null || (ultima && !mismoValor(queda[columna], sobra[columna]));
  });
  const junta = { ...queda, ...Object.fromEntries(tomadas.map(columna => [columna, sobra[columna]!])) };
  if (tomadas.length === 0 || porQueSeNiega(db, tabla, queda, junta)) return queda;
  const perdido = tomadas
    .filter(columna => db.esPropio(selloDeColumna(suya!, columna)))
    .map(columna => [columna, queda[columna]]);
  tomar(db, tabla, queda, sobra, tomadas);
  anotar(db, junta, [tabla, queda, suya!.hlc, Object.fromEntries(perdido)]);
  return junta;
}

/**
 * Conserva la de menor id, con lo último de todas; lo que este equipo tenía distinto pasa a Conflictos. Devuelve las tablas
 * que cambió.
 */
export function quitarRepetidas(db: ObraDb, tablas: Iterable<string>): string[] {
  const puede = editables(db);
  const repetidas = [...tablas]
    .filter(tabla => tieneClaveUnica(tabla) && puede(tabla))
    .flatMap(tabla =>
      [...porClaveUnica(db, tabla)].flatMap(([clave, filas]) =>
        clave !== null && filas.length > 1 ? { tabla, filas } : [],
      ),
    );
  if (repetidas.length === 0) return [];
  db.transaccion(() => {
    for (const { tabla, filas } of repetidas) {
      const [queda, ...sobran] = [...filas].sort((a, b) => (a.id < b.id ? -1 : 1));
      let junta = queda!;
      for (const sobra of sobran) {
        junta = juntar(db, tabla, junta, sobra);
        quitarSobrante(db, tabla, junta, sobra);
      }
    }
  });
  return [...new Set(repetidas.map(({ tabla }) => tabla))];
}
