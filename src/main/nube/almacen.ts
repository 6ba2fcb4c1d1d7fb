// La sincronización sobre la base de datos de una obra.
import { agruparPor } from "@marevia/shared/agrupar-por";
import { tablasQueAutoriza } from "@marevia/shared/cierres/anotaciones";
import { DEL_CIERRE, esTramite, TRAMITES } from "@marevia/shared/cierres/reapertura";
import type { Almacen, EntradaSalida, Envio, FilaApartada } from "@marevia/shared/nube/almacen";
import { autorDe, combinar, perdidasDe, selloDeColumna, sellosTras } from "@marevia/shared/nube/combinar";
import {
  type CambioNube,
  type Citas,
  claveFila,
  type FilaNube,
  type Sellos,
} from "@marevia/shared/nube/formato";
import { abrir } from "@marevia/shared/nube/respuestas";
import { cambiadas, type DatosSync, filaAJson } from "@marevia/shared/sync/filas";
import { GRUPO_TABLA, TABLAS_ENTERAS } from "@marevia/shared/sync/tablas";
import type { InstantaneaOutbox } from "../db/cola";
import type { ObraDb } from "../db/obra-db";
import { marcaDeCierre, marcaDeCitas, marcaDeMedida } from "./lo-perdido";
import { dejarParaOtraVez } from "./otra-vez";
import { loPrimero } from "./por-subir";

const SIN_SELLO = "0000000000000:0000:local";
const ENVIO = "sync_envio_pendiente";
const EPOCA = "cloud_epoca";
const RESPALDO = "cloud_respaldo_leido";
/** Un servidor que volvió a un respaldo quizá ya no los conoce. */
const DE_LA_CUENTA = "sync_equipos_cuenta";
/** De un cierre que no quedó basta su fila. */
const CALLADAS: ReadonlySet<string> = new Set(["cierre_detalle", "registro"]);
const DE_UN_TRAMITE = TRAMITES.map(tabla => `'${tabla}'`);
const DE_UN_CIERRE = ["'cierres'", ...DE_UN_TRAMITE];
/** Al principio, cada tantos lugares, suben juntas las filas que solo valen así. */
const LUGARES = 1e9;

/** Deja en la obra esa fila junto a la de aquí, y lo que `arregla` cambie en ella: lo que aquí se pierda se lee en Conflictos. */
export type Juntar = (fila: FilaNube, arregla: () => void) => void;

export interface Ganchos {
  /** Falla si la obra se cerró durante una espera. */
  exigirAbierta?(): void;
  /** Ve cada fila que llega, antes de escribirla. */
  mirar?(fila: FilaNube): void;
  /** Cuando ya están escritas. */
  alRecibir?(): void;
  /** Lo que nombra una fila que va a subir. */
  citasDe?(tabla: string, id: string): Citas | undefined;
  /** La nube no aceptó la fila que nombra, y todavía no se sabe de quién es allí ese código. */
  sinLaSuya?(tabla: string, id: string): boolean;
  /** Lo que nombraba aquí una fila, antes de recibir nada. */
  nombradasPor?(tabla: string, fila: Readonly<Record<string, unknown>>): Citas | undefined;
  /** Antes de subir toda la obra a un servidor que volvió a un respaldo. */
  mirarRespaldo?(respaldo: readonly FilaNube[], juntar: Juntar): void;
  cambiaUnMes?(filas: readonly FilaNube[]): boolean;
  reabreUnPresentado?(nube: readonly FilaNube[]): boolean;
}

/** En los que escribió quien trabaja aquí, también los que ya no abre. */
export const susEquipos = (db: ObraDb): readonly string[] => [
  ...db.equipos,
  ...JSON.parse(db.getLocal(DE_LA_CUENTA) ?? "[]"),
];

export function crearAlmacen(db: ObraDb, ganchos: Ganchos = {}): Almacen {
  const { sql } = db;
  let equipos = susEquipos(db);

  function entradas(cuantas: number): EntradaSalida[] {
    return db.leerOutbox(cuantas).map(({ seq, tbl, id, hlc, deleted, fila, instantanea, sellos }) => ({
      seq,
      tbl,
      id,
      hlc: hlc || SIN_SELLO,
      deleted,
      data: instantanea?.data ?? (fila && filaAJson(fila)),
      base: instantanea?.base,
      sellos: instantanea ? (instantanea.sellos ?? sellosDeAntes(instantanea)) : sellos,
      operacion: instantanea?.operacion ?? (seq < 0 ? `juntas ${Math.ceil(seq / LUGARES)}` : undefined),
      envio: instantanea?.envio,
      previa: instantanea?.previa && {
        ...instantanea.previa,
        sellos: instantanea.previa.sellos ?? undefined,
      },
      citas: ganchos.citasDe?.(tbl, id),
      cierre: instantanea?.cierre ?? (fila && esTramite(tbl) ? db.cierreDe(fila) : undefined),
    }));
  }

  /** Cuántas del principio caben, sin traer los adjuntos a la memoria. */
  function cabenEn(filas: number, bytes: number): number {
    const tamanos = sql.listas(
      `SELECT coalesce(octet_length(valor), iif(tbl = 'adjuntos',
         (SELECT octet_length(bytes) * 4 / 3 FROM adjuntos WHERE id = row_id), 0), 0)
       FROM (SELECT * FROM outbox ORDER BY seq LIMIT ?) LEFT JOIN local ON clave = 'sync_fila:' || seq
       ORDER BY seq`,
      filas,
    );
    let suma = 0;
    const sobra = tamanos.findIndex(([tamano]) => (suma += Number(tamano)) > bytes);
    return sobra < 0 ? tamanos.length : Math.max(1, sobra);
  }

  function envioPendiente(): Envio | null {
    try {
      return JSON.parse(db.getLocal(ENVIO) ?? "null") as Envio | null;
    } catch {
      return null;
    }
  }

  /** Como está aquí, con lo que nombra si hay que compararla con otra que lo dice. */
  function laDeAqui({ tbl, id, citas: otras }: FilaNube): FilaNube | null {
    const actual = db.leerParaSync(tbl, id);
    if (!actual) return null;
    const { hlc, deleted } = actual;
    const data = filaAJson(actual.fila);
    const citas = otras && ganchos.nombradasPor?.(tbl, data);
    const { sellos } = db.conLoPropio(tbl, id, { hlc, deleted, sellos: db.sellosDe(tbl, id) });
    return { tbl, id, hlc, deleted, data, sellos, ...(citas && { citas }) };
  }

  /** Antes de que otra versión ocupe el lugar de la de aquí: quien perdió algo suyo lo lee en sus conflictos. */
  function anotarPerdido(queda: CambioNube, motivo: string, suya = laDeAqui(queda)): void {
    const { tbl, id } = queda;
    if (!suya || CALLADAS.has(tbl)) return;
    const { deleted } = suya;
    const data = suya.data ?? {};
    const gana = { ...data, ...queda.data };
    const columnas = perdidasDe(suya, { ...queda, data: gana }, ...equipos);
    if (columnas.length === 0) return;
    const [abierta, ganan] = [data, gana].map(version => abrir(tbl, version)) as [DatosSync, DatosSync];
    const perdido = Object.fromEntries(columnas.map(columna => [columna, abierta[columna] ?? null]));
    if (columnas.includes("cant")) Object.assign(perdido, marcaDeMedida(db, tbl, id, suya, motivo));
    const version = deleted ? { ...gana, borrada: 1 } : queda.deleted ? data : { ...ganan, ...perdido };
    const citas = Object.entries(ganchos.nombradasPor?.(tbl, { ...data, id }) ?? {}).filter(
      ([campo, citada]) => citada && (queda.deleted || columnas.includes(campo)),
    );
    // Con la fila que otro borró se pierde lo último que aquí se escribió en ella.
    const deAqui = queda.deleted
      ? Object.keys(data).filter(columna => equipos.includes(autorDe(selloDeColumna(suya, columna))))
      : [];
    const cierre = esTramite(tbl) && (queda.cierre ?? db.cierreDe(data));
    db.registrarConflicto(
      tbl,
      id,
      // De la que se borró no se perdió además cada dato: el que otro había cambiado se lee aparte.
      queda.deleted ? { ...data, borrada: 1 } : gana,
      { ...version, ...(cierre && marcaDeCierre(cierre)), ...marcaDeCitas(citas) },
      queda.hlc,
      [...columnas, ...deAqui]
        .map(columna => selloDeColumna(suya, columna))
        .sort()
        .at(-1)!,
      motivo,
    );
    if (db.getLocal(RESPALDO) !== null) dejarParaOtraVez(db, suya, queda);
  }

  const juntar: Juntar = (fila, arregla) => {
    const suya = laDeAqui(fila);
    const junta = (suya && combinar(fila, suya, (...vistos) => vistos.sort().at(-1)!)) ?? fila;
    db.escribirRemota(junta.tbl, junta.id, junta.hlc, !!junta.deleted, junta.data, junta.sellos);
    arregla();
    if (suya) anotarPerdido(laDeAqui(fila)!, "superada", suya);
  };

  function apartar(apartadas: readonly FilaApartada[]): void {
    for (const { fila, motivo } of apartadas) {
      const { tbl, id, hlc, data } = fila;
      const actual = db.leerParaSync(tbl, id);
      const gana = actual ? filaAJson(actual.fila) : {};
      db.registrarConflicto(tbl, id, gana, data ?? {}, actual?.hlc ?? null, hlc, motivo);
    }
  }

  return {
    equipo: db.nodeId,
    get equipos() {
      return equipos;
    },
    ahora: () => db.now(),
    tambienSuyos(otros) {
      const todos = [...new Set([...equipos, ...otros])];
      if (todos.length === new Set(equipos).size) return;
      equipos = todos;
      db.setLocal(DE_LA_CUENTA, JSON.stringify(todos));
      db.version++;
    },
    exigirAbierto: () => ganchos.exigirAbierta?.(),
    realinear: () => db.realinear(),

    cursor: () => db.meta().last_pull_seq,
    epoca: () => db.getLocal(EPOCA),
    fijarEpoca: epoca => db.anotarLocal(EPOCA, epoca),
    reiniciar: () => db.setMeta({ last_pull_seq: 0 }),
    encolarTodo: (respaldo, leido) =>
      sql.transaccion(() => {
        const encolar = () => {
          ganchos.mirarRespaldo?.(respaldo, juntar);
          encolarObra(db);
          if (respaldo.some(cierraUnMes)) primeroElContrato(db, respaldo);
        };
        db.reencolar(encolar, envioPendiente());
        db.setLocal(ENVIO, null);
        db.setLocal(RESPALDO, String(leido));
      }),
    respaldo: {
      leido() {
        const leido = db.getLocal(RESPALDO);
        return leido === null ? null : Number(leido);
      },
      cambiaUnMes: filas => filas.some(cierraUnMes) || !!ganchos.cambiaUnMes?.(filas),
      olvidar: () => db.setLocal(RESPALDO, null),
    },

    leerSalida(filas, bytes) {
      const total = Number(sql.valor("SELECT count(*) FROM outbox"));
      for (let n = total && cabenEn(filas, bytes); n > 0; n *= 2) {
        const todas = entradas(n);
        const leidas = hastaVolverACerrar(todas);
        const cortadas = n < total && leidas === todas ? colaDeOperacion(todas) : 0;
        const entera = leidas.length - cortadas;
        // Lo que se escribió antes de reabrir un mes no sube sin su reapertura.
        const reabren = cortadas > 0 && todas.slice(entera).some(quitaDeUnMes);
        if (entera > 0 && !reabren)
          return [...loPrimero(leidas.slice(0, entera), ({ tbl, id }) => !!ganchos.sinLaSuya?.(tbl, id))];
      }
      return [];
    },
    leerEnviadas(seqs) {
      const suyas = new Set(seqs);
      const hasta = sql.valor("SELECT count(*) FROM outbox WHERE seq <= ?", Math.max(...seqs));
      return entradas(Number(hasta)).filter(({ seq }) => suyas.has(seq));
    },
    posponer: ({ tbl, id }) =>
      sql.transaccion(() => {
        const suyas = sql
          .listas("SELECT seq FROM outbox WHERE tbl = ? AND row_id = ? ORDER BY seq", tbl, id)
          .map(([seq]) => Number(seq));
        // Nueva, o la que se había borrado.
        const noEstaba = `SELECT valor ->> '$.previa' IS NULL OR valor ->> '$.previa.deleted' = 1 FROM local
          WHERE clave = 'sync_fila:' || ?`;
        if (!db.obtener(tbl, id) && sql.valor(noEstaba, suyas[0]!) === 1) {
          db.borrarDelOutbox(suyas);
          return false;
        }
        for (const seq of suyas) {
          const alFinal = Number(sql.valor("SELECT max(seq) FROM outbox")) + 1;
          sql.ejecutar("UPDATE outbox SET seq = ? WHERE seq = ?", alFinal, seq);
          sql.ejecutar(
            "UPDATE local SET clave = 'sync_fila:' || ? WHERE clave = 'sync_fila:' || ?",
            alFinal,
            seq,
          );
        }
        return true;
      }),
    envioPendiente,
    anotarEnvio(envio) {
      db.setLocal(ENVIO, envio && JSON.stringify(envio));
      // Si no se guarda, un envío sin respuesta se repetiría como otro, y se perdería lo que diga.
      if (envio) db.version++;
    },
    cierrePendiente: () =>
      Number(sql.valor(`SELECT max(seq) FROM outbox WHERE tbl IN (${DE_UN_CIERRE})`) ?? 0),
    reabreUnPresentado: ganchos.reabreUnPresentado,
    asentar: (seqs, filas, apartadas, enviados) =>
      sql.transaccion(() => {
        db.comoSubieron(enviados);
        db.borrarDelOutbox(seqs);
        apartar(apartadas);
        db.setLocal(ENVIO, null);
        db.version++;
        for (const fila of filas) {
          const { tbl, id, enviado, motivo } = fila;
          if (db.hlcDe(tbl, id) !== enviado) continue;
          // Si la obra sube entera, lo que otros cambiaron llega así.
          ganchos.mirar?.(fila);
          if (motivo) anotarPerdido(fila, motivo);
        }
        const tablas = filas.length > 0 ? db.alinearRemotas(filas) : [];
        ganchos.alRecibir?.();
        return tablas;
      }),

    selloDe: ({ tbl, id }) => (db.pendienteDe(tbl, id) ? "pendiente" : db.hlcDe(tbl, id)),
    recibir: (filas, apartadas, hasta, perdidas) =>
      sql.transaccion(() => {
        apartar(apartadas);
        // Lo que ya estaba aquí se compara al recibir lo que lo reemplaza.
        const sinVer = perdidas.filter(suya => {
          const aqui = laDeAqui(suya);
          return !aqui || perdidasDe(suya, aqui, ...equipos).length > 0;
        });
        for (const fila of filas) {
          ganchos.mirar?.(fila);
          const { tbl, id, hlc, deleted, data, sellos } = fila;
          // Quien escribe una fila que va entera conocía lo anterior.
          if (!TABLAS_ENTERAS.has(tbl) || hlc < (db.hlcDe(tbl, id) ?? "")) anotarPerdido(fila, "superada");
          db.escribirRemota(tbl, id, hlc, !!deleted, data, sellos);
        }
        for (const suya of sinVer) {
          const queda = laDeAqui(suya);
          if (queda) anotarPerdido(queda, "superada", suya);
        }
        // Cada marca cuenta como un cambio por guardar: sin novedades, no se toca.
        if (hasta !== db.meta().last_pull_seq) db.setMeta({ last_pull_seq: hasta });
        ganchos.alRecibir?.();
        return [...new Set(filas.map(({ tbl }) => tbl))];
      }),
  };
}

/** Un programa anterior guardaba solo los de la versión previa. */
function sellosDeAntes({ hlc, data, base, previa }: InstantaneaOutbox): Sellos | undefined {
  if (!base || !previa) return undefined;
  return sellosTras({ hlc: previa.hlc, sellos: previa.sellos ?? undefined }, cambiadas(base, data), hlc);
}

const cierraUnMes = ({ tbl, deleted }: FilaNube): boolean => tbl === "cierres" && !deleted;
const quitaDeUnMes = ({ tbl, deleted }: FilaNube): boolean =>
  !!deleted && DEL_CIERRE.some(tabla => tabla === tbl);

/**
 * Lo que se escribió antes de reabrir un mes entra cuando la nube ya lo tiene abierto: el cierre que lo cuenta va en otro
 * envío.
 */
function hastaVolverACerrar(entradas: readonly EntradaSalida[]): readonly EntradaSalida[] {
  const deCierres = ({ tbl, operacion }: EntradaSalida) => tbl === "cierres" && !!operacion;
  const reabre = entradas.findIndex(entrada => deCierres(entrada) && entrada.deleted);
  if (reabre < 1) return entradas;
  const { operacion } = entradas[reabre]!;
  const cierra = entradas
    .slice(reabre)
    .find(entrada => deCierres(entrada) && !entrada.deleted && entrada.operacion !== operacion);
  if (!cierra) return entradas;
  const desde = entradas.findIndex(entrada => entrada.operacion === cierra.operacion);
  return entradas.slice(0, desde);
}

/** Cuántas entradas del final son de una operación que puede seguir después. */
function colaDeOperacion(entradas: readonly EntradaSalida[]): number {
  const operacion = entradas.at(-1)?.operacion;
  if (!operacion) return 0;
  return entradas.length - 1 - entradas.findLastIndex(entrada => entrada.operacion !== operacion);
}

/**
 * Toda la obra espera subir, con sus cierres al final y los que se reabrieron al principio, del último al primero y cada
 * uno con su detalle: si ya no se puede reabrir, lo conserva.
 */
export function encolarObra(db: ObraDb): void {
  db.transaccion(() => {
    db.encolarTodo();
    for (const tabla of DEL_CIERRE) {
      db.sql.ejecutar(
        `UPDATE outbox SET seq = -seq - ? * coalesce(per, 0)
         FROM "${tabla}" WHERE tbl = ? AND row_id = id AND deleted = 1`,
        LUGARES,
        tabla,
      );
    }
    // Antes de reabrir un mes, y ninguno llega a 1000, la nube sabe qué cierre se presenta ahora, o que ninguno.
    db.sql.ejecutar(
      `UPDATE outbox SET seq = -? * (1000 + lugar)
       FROM (SELECT seq AS suya, row_number() OVER (ORDER BY seq) AS lugar FROM outbox WHERE tbl IN (${DE_UN_TRAMITE}))
       WHERE seq = suya`,
      LUGARES,
    );
  });
}

/**
 * Con meses cerrados, lo que cambió del contrato sube junto, antes que los cierres que falten: una fila puede valer solo con
 * otra, o con el documento que autoriza a cambiar su tabla.
 */
function primeroElContrato({ sql }: ObraDb, respaldo: readonly FilaNube[]): void {
  const enNube = new Map(respaldo.map(fila => [claveFila(fila), fila.hlc]));
  const autorizan = sql
    .filas<{ id: string; hlc: string }>("SELECT * FROM registro")
    .flatMap(nota => tablasQueAutoriza(nota).map(tabla => ({ tabla, id: nota.id, hlc: nota.hlc })));
  const notas = agruparPor(autorizan, ({ tabla }) => tabla);
  const cambiadas = sql
    .filas<{ seq: number; tbl: string; id: string; hlc: string }>(
      "SELECT seq, tbl, row_id AS id, hlc FROM outbox WHERE seq > 0 ORDER BY seq DESC",
    )
    .filter(({ tbl }) => GRUPO_TABLA[tbl] === "contrato" || notas.has(tbl))
    .filter(fila => enNube.get(claveFila(fila)) !== fila.hlc);
  // Después de lo que se reabrió.
  sql.ejecutar("UPDATE outbox SET seq = seq - ? WHERE seq < 0", (cambiadas.length + 1) * LUGARES);
  for (const [i, { seq, tbl }] of cambiadas.entries()) {
    const lugar = -(i + 1) * LUGARES;
    sql.ejecutar("UPDATE outbox SET seq = ? WHERE seq = ?", lugar, seq);
    for (const [j, { id, hlc }] of (notas.get(tbl) ?? []).entries())
      sql.ejecutar("INSERT INTO outbox VALUES (?, 'registro', ?, ?)", lugar - j - 1, id, hlc);
  }
}
