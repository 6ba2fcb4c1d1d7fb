// La sincronización sobre la biblioteca de precios.
import type { Almacen, EntradaSalida } from "@marevia/shared/nube/almacen";
import type { FilaNube } from "@marevia/shared/nube/formato";
import { cambiadas, filaAJson, jsonAFila } from "@marevia/shared/sync/filas";
import { TABLAS_BIBLIOTECA, type TablaBiblioteca } from "@marevia/shared/sync/tablas";
import type { FilaSql } from "../db/sqlite";
import type { Biblioteca } from "../servicios/biblioteca/biblioteca";
import { ESCRIBIR, valoresDe } from "../servicios/biblioteca/biblioteca-esquema";
import { ORIGEN_EJEMPLO } from "../servicios/biblioteca/biblioteca-semilla";

const esSuya = (tabla: string): tabla is TablaBiblioteca =>
  (TABLAS_BIBLIOTECA as readonly string[]).includes(tabla);

const DE_EJEMPLO = `origen IS '${ORIGEN_EJEMPLO}'`;
/** Las partidas de ejemplo no suben: su fecha es la de la instalación y taparían las corregidas. */
const SUBEN: Partial<Record<TablaBiblioteca, string>> = {
  bib_recursos: `NOT ${DE_EJEMPLO}`,
  bib_partidas: `NOT ${DE_EJEMPLO}`,
  bib_apu: `par NOT IN (SELECT cod FROM bib_partidas WHERE ${DE_EJEMPLO} AND cod IS NOT NULL)`,
  iu_valores: "true",
};

type Guardada = FilaSql & { id: string; hlc: string; deleted: number };

export function almacenBiblioteca(biblioteca: Biblioteca, equipo: string): Almacen {
  const { base } = biblioteca;
  const marca = (nombre: string, valor: string | null) => {
    if (biblioteca.metaSync(nombre) !== valor) biblioteca.setMetaSync(nombre, valor);
  };
  const leer = (tabla: TablaBiblioteca, id: string) =>
    base.fila<Guardada>(`SELECT * FROM ${tabla} WHERE id = ?`, id);

  function entradas(donde: string, ...valores: unknown[]): EntradaSalida[] {
    return base
      .filas<{ seq: number; tbl: string; row_id: string; hlc: string }>(
        `SELECT * FROM outbox ${donde}`,
        ...valores,
      )
      .map(({ seq, tbl, row_id: id, hlc }) => {
        const fila = esSuya(tbl) ? leer(tbl, id) : undefined;
        if (!fila) return { seq, tbl, id, hlc, deleted: 1 as const, data: null };
        return { seq, tbl, id, hlc: fila.hlc, deleted: fila.deleted ? 1 : 0, data: filaAJson(fila) };
      });
  }

  function escribir({ tbl, id, hlc, deleted, data }: FilaNube): void {
    if (!esSuya(tbl)) return;
    biblioteca.recibirHlc(hlc);
    const fila = { ...leer(tbl, id), ...jsonAFila(data ?? {}) };
    base.ejecutar(ESCRIBIR[tbl], id, Number(fila.ord) || 0, hlc, deleted ? 1 : 0, ...valoresDe(tbl, fila));
    biblioteca.sucio = true;
  }

  /** Una partida se guarda entera, con sus líneas detrás: las de otro equipo que son de antes eran de otra versión. */
  function quitarAnalisisAnterior(filas: readonly FilaNube[]): void {
    const codigos = filas.flatMap(({ tbl, data }) =>
      tbl === "bib_partidas" ? [data?.cod] : tbl === "bib_apu" ? [data?.par] : [],
    );
    if (codigos.length === 0) return;
    // Con el sello de su partida: las que todavía no llegan son posteriores, y quedan.
    base.ejecutar(
      `UPDATE bib_apu SET deleted = 1, hlc = partida.hlc FROM bib_partidas partida
       WHERE partida.deleted = 0 AND partida.cod IN (SELECT value FROM json_each(?))
         AND bib_apu.par = partida.cod AND bib_apu.deleted = 0
         AND bib_apu.hlc < partida.hlc AND substr(bib_apu.hlc, 20) <> substr(partida.hlc, 20)`,
      JSON.stringify([...new Set(codigos)]),
    );
  }

  /** Una versión que no quedó, o que no vale. */
  function registrar({ tbl, id, hlc, deleted, data }: FilaNube, motivo: string): void {
    const contenido = JSON.stringify({ tbl, id, perdedor: { hlc, deleted, data }, motivo });
    if (base.valor("SELECT 1 FROM conflictos_sync WHERE contenido = ?", contenido)) return;
    base.ejecutar("INSERT INTO conflictos_sync (contenido) VALUES (?)", contenido);
    biblioteca.sucio = true;
  }

  return {
    equipo,
    ahora: Date.now,
    exigirAbierto: () => {},
    realinear: () => biblioteca.realinear(),
    cursor: () => Number(biblioteca.metaSync("cursor") ?? 0),
    epoca: () => biblioteca.metaSync("epoca"),
    fijarEpoca: epoca => marca("epoca", epoca),
    reiniciar() {
      marca("envio", null);
      marca("cursor", "0");
    },

    encolarTodo: () =>
      base.transaccion(() => {
        base.guion("DELETE FROM outbox");
        for (const [tabla, cuales] of Object.entries(SUBEN))
          base.guion(
            `INSERT INTO outbox (tbl, row_id, hlc) SELECT '${tabla}', id, hlc FROM ${tabla} WHERE ${cuales}`,
          );
        biblioteca.sucio = true;
      }),

    leerSalida: filas => entradas("ORDER BY seq LIMIT ?", filas),
    /** Lo que se guardó después va en otro envío: la respuesta de este no habla de esa versión. */
    leerEnviadas: seqs =>
      entradas("WHERE seq IN (SELECT value FROM json_each(?)) ORDER BY seq", JSON.stringify(seqs)).filter(
        ({ seq, hlc }) => base.valor("SELECT hlc FROM outbox WHERE seq = ?", seq) === hlc,
      ),
    envioPendiente: () => JSON.parse(biblioteca.metaSync("envio") ?? "null"),
    anotarEnvio: envio => marca("envio", envio && JSON.stringify(envio)),
    cierrePendiente: () => 0,
    asentar: (seqs, filas, apartadas) =>
      base.transaccion(() => {
        base.ejecutar(
          "DELETE FROM outbox WHERE seq IN (SELECT value FROM json_each(?))",
          JSON.stringify(seqs),
        );
        biblioteca.sucio = true;
        for (const { fila, motivo } of apartadas) registrar(fila, motivo);
        marca("envio", null);
        const vigentes = filas.filter(
          ({ tbl, id, enviado }) => esSuya(tbl) && leer(tbl, id)?.hlc === enviado,
        );
        for (const fila of vigentes) {
          const { tbl, motivo } = fila;
          const { id, hlc, deleted, ...suya } = leer(tbl as TablaBiblioteca, fila.id)!;
          const data = filaAJson(suya);
          if (motivo && cambiadas(fila.data, data).some(columna => columna !== "ord"))
            registrar({ tbl, id, hlc, deleted: deleted ? 1 : 0, data }, motivo);
          escribir(fila);
        }
        quitarAnalisisAnterior(vigentes);
        return [...new Set(vigentes.map(({ tbl }) => tbl))];
      }),

    selloDe({ tbl, id }) {
      if (!esSuya(tbl)) return "pendiente";
      if (base.valor("SELECT 1 FROM outbox WHERE tbl = ? AND row_id = ? LIMIT 1", tbl, id))
        return "pendiente";
      return leer(tbl, id)?.hlc ?? null;
    },
    recibir: (filas, apartadas, hasta) =>
      base.transaccion(() => {
        filas.forEach(escribir);
        quitarAnalisisAnterior(filas);
        for (const { fila, motivo } of apartadas) registrar(fila, motivo);
        marca("cursor", String(hasta));
        return [...new Set(filas.map(({ tbl }) => tbl))];
      }),
  };
}
