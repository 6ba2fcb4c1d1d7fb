// La sincronización sobre la base de datos de una obra.

import { compareHlc, parseHlc, type SelloHlc } from "@marevia/shared/hlc";
import type { Almacen, EntradaSalida, Envio, Perdida } from "@marevia/shared/nube/almacen";
import {
  BORRADA,
  COLUMNAS_DE_LUGAR,
  selloDeColumna,
  sellosTras,
  seMovio,
} from "@marevia/shared/nube/combinar";
import type { FilaNube, Sellos, VersionNube } from "@marevia/shared/nube/formato";
import { cambiadas, type DatosSync, filaAJson, mismoValor, soloCambia } from "@marevia/shared/sync/filas";
import type { ObraDb } from "../db/obra-db";
import type { InstantaneaOutbox } from "../db/salida";

const SIN_SELLO = "0000000000000:0000:local";
const ENVIO = "sync_envio_pendiente";
const EPOCA = "cloud_epoca";
const POR_DECIR = "sync_por_decir";
/** Suben al final: lo de un período cerrado no entra después que su cierre. */
const AL_FINAL = ["cierre_detalle", "cierres", "registro"];

/** `exigirAbierta` falla si la obra se cerró durante una espera; `mirar` ve cada fila que llega, antes de escribirla. */
export function crearAlmacen(
  db: ObraDb,
  exigirAbierta: () => void = () => {},
  mirar: (fila: FilaNube) => void = () => {},
): Almacen {
  const { sql } = db;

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
      operacion: instantanea?.operacion,
      envio: instantanea?.envio,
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

  const esSuyoTras = (perdedor: VersionNube, hlc: SelloHlc | null): boolean =>
    hlc !== null && hlc > perdedor.hlc && parseHlc(hlc)?.nodo === db.nodeId;

  /** Lo borró este equipo, que después lo trajo de vuelta. */
  function volvio({ tbl, id, perdedor }: Perdida): boolean {
    const actual = perdedor.deleted ? db.leerParaSync(tbl, id) : null;
    if (!actual || actual.deleted) return false;
    const sellada = { hlc: actual.hlc, sellos: db.sellosDe(tbl, id) };
    return esSuyoTras(perdedor, selloDeColumna(sellada, BORRADA));
  }

  /** Sin lo que este equipo volvió a escribir, o borró, después: aquel valor lo reemplazó él mismo. */
  function sinRelevar({ tbl, id, perdedor }: Perdida, queda: DatosSync): DatosSync {
    const esPosterior = (hlc: SelloHlc | null) => esSuyoTras(perdedor, hlc);
    const actual = db.leerParaSync(tbl, id);
    const sellada = { hlc: actual?.hlc ?? "", sellos: actual?.deleted ? undefined : db.sellosDe(tbl, id) };
    const perdidasDespues = db
      .conflictosDe(tbl, id)
      .filter(({ hlc_perdedor }) => esPosterior(hlc_perdedor))
      .flatMap(({ ganador, perdedor }) => cambiadas(JSON.parse(ganador), JSON.parse(perdedor)));
    const otraVez = actual?.deleted ? null : filaAJson(actual?.fila ?? {});
    const seRelevo = (columna: string) =>
      perdidasDespues.includes(columna) ||
      (esPosterior(selloDeColumna(sellada, columna)) &&
        !(otraVez && mismoValor(otraVez[columna], perdedor.data?.[columna])));
    const distintas = cambiadas(queda, perdedor.data);
    // Una cantidad se lee, y se recupera, en su mes.
    const conSuMes = seMovio(tbl, queda, perdedor.data) && distintas.includes("cant") && !seRelevo("cant");
    const relevadas = distintas.filter(
      columna => seRelevo(columna) && !(conSuMes && COLUMNAS_DE_LUGAR.includes(columna)),
    );
    return {
      ...perdedor.data,
      ...Object.fromEntries(relevadas.map(columna => [columna, queda[columna] ?? null])),
    };
  }

  /** Lo perdido de una fila que espera subir se sabe después: lo que se escribió encima todavía se puede deshacer. */
  function porDecir(recibidas: readonly Perdida[]): Perdida[] {
    const previas = db.getLocal(POR_DECIR);
    const todas: Perdida[] = [...JSON.parse(previas ?? "[]"), ...recibidas];
    const esperan = todas.filter(({ tbl, id }) => db.pendienteDe(tbl, id));
    if (previas || esperan.length > 0)
      db.setLocal(POR_DECIR, esperan.length > 0 ? JSON.stringify(esperan) : null);
    return todas.filter(perdida => !esperan.includes(perdida));
  }

  function registrar(recibidas: readonly Perdida[]): void {
    // De una fila, primero lo último que se escribió: lo anterior dice solo lo demás.
    const perdidas = porDecir(recibidas).sort((a, b) => compareHlc(b.perdedor.hlc, a.perdedor.hlc));
    for (const perdida of perdidas) {
      if (volvio(perdida)) continue;
      const { tbl, id, ganador, perdedor, motivo } = perdida;
      const queda = ganador ?? db.leerParaSync(tbl, id);
      const gana = (queda && ("fila" in queda ? queda.fila && filaAJson(queda.fila) : queda.data)) ?? {};
      const vivas = queda && !queda.deleted && !perdedor.deleted;
      const pierde = vivas ? sinRelevar(perdida, gana) : (perdedor.data ?? {});
      if (vivas && soloCambia(gana, pierde, ["ord"])) continue;
      db.registrarConflicto(
        tbl,
        id,
        queda && !queda.deleted ? gana : { ...gana, borrada: 1 },
        perdedor.deleted ? { ...pierde, borrada: 1 } : pierde,
        queda?.hlc ?? null,
        perdedor.hlc,
        motivo,
      );
    }
  }

  return {
    equipo: db.nodeId,
    ahora: () => db.now(),
    exigirAbierto: exigirAbierta,
    realinear: () => db.realinear(),

    cursor: () => db.meta().last_pull_seq,
    epoca: () => db.getLocal(EPOCA),
    fijarEpoca(epoca) {
      db.setLocal(EPOCA, epoca);
      db.version++;
    },
    reiniciar: () => db.setMeta({ last_pull_seq: 0 }),
    encolarTodo: () =>
      sql.transaccion(() => {
        db.reencolar(() => encolarObra(db), envioPendiente());
        db.setLocal(ENVIO, null);
      }),

    leerSalida(filas, bytes) {
      const total = Number(sql.valor("SELECT count(*) FROM outbox"));
      for (let n = total && cabenEn(filas, bytes); n > 0; n *= 2) {
        const leidas = entradas(n);
        const entera = leidas.length - (n < total ? colaDeOperacion(leidas) : 0);
        if (entera > 0) return leidas.slice(0, entera);
      }
      return [];
    },
    leerEnviadas(seqs) {
      const suyas = new Set(seqs);
      return entradas(seqs.length).filter(({ seq }) => suyas.has(seq));
    },
    envioPendiente,
    anotarEnvio(envio) {
      db.setLocal(ENVIO, envio && JSON.stringify(envio));
      // Si no se guarda, un envío sin respuesta se repetiría como otro, y se perdería lo que diga.
      if (envio) db.version++;
    },
    cierrePendiente: () => Number(sql.valor("SELECT max(seq) FROM outbox WHERE tbl = 'cierres'") ?? 0),
    asentar: (seqs, filas, perdidas) =>
      sql.transaccion(() => {
        db.olvidarDeshechas(seqs);
        db.borrarDelOutbox(seqs);
        registrar(perdidas);
        db.setLocal(ENVIO, null);
        db.version++;
        return filas.length > 0 ? db.alinearRemotas(filas) : [];
      }),

    selloDe: ({ tbl, id }) => (db.pendienteDe(tbl, id) ? "pendiente" : db.hlcDe(tbl, id)),
    recibir: (filas, perdidas, hasta) =>
      sql.transaccion(() => {
        for (const fila of filas) {
          mirar(fila);
          const { tbl, id, hlc, deleted, data, sellos } = fila;
          db.escribirRemota(tbl, id, hlc, !!deleted, data, sellos);
        }
        registrar(perdidas);
        // Cada marca cuenta como un cambio por guardar: sin novedades, no se toca.
        if (hasta !== db.meta().last_pull_seq) db.setMeta({ last_pull_seq: hasta });
        return [...new Set(filas.map(({ tbl }) => tbl))];
      }),
  };
}

/** Un programa anterior guardaba solo los de la versión previa. */
function sellosDeAntes({ hlc, data, base, previa }: InstantaneaOutbox): Sellos | undefined {
  if (!base || !previa) return undefined;
  return sellosTras({ hlc: previa.hlc, sellos: previa.sellos ?? undefined }, cambiadas(base, data), hlc);
}

/** Cuántas entradas del final son de una operación que puede seguir después. */
function colaDeOperacion(entradas: readonly EntradaSalida[]): number {
  const operacion = entradas.at(-1)?.operacion;
  if (!operacion) return 0;
  return entradas.length - 1 - entradas.findLastIndex(entrada => entrada.operacion !== operacion);
}

/** Toda la obra espera subir, con sus cierres al final y los que se reabrieron al principio. */
export function encolarObra(db: ObraDb): void {
  db.transaccion(() => {
    db.encolarTodo();
    db.sql.ejecutar(
      "UPDATE outbox SET seq = -seq WHERE tbl = 'cierres' AND row_id IN (SELECT id FROM cierres WHERE deleted = 1)",
    );
    for (const tabla of AL_FINAL) {
      const ultima = db.sql.valor("SELECT max(seq) FROM outbox");
      db.sql.ejecutar(
        "INSERT INTO outbox (tbl, row_id, hlc) SELECT tbl, row_id, hlc FROM outbox WHERE tbl = ? AND seq > 0 ORDER BY seq",
        tabla,
      );
      db.sql.ejecutar("DELETE FROM outbox WHERE tbl = ? AND seq BETWEEN 1 AND ?", tabla, ultima ?? 0);
    }
  });
}
