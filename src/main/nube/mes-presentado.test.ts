/*
 * These tests check what two or three people end up with when they change or close the same month
 * offline and the server may have gone back to a backup. A typical case seeds a shared project,
 * copies the server, lets people write, restores the copy and syncs until they are up to date. It
 * then compares the rows left on both sides and the conflicts listed for whoever lost something.
 * The order of copying, writing, uploading and restoring is the substance of each case, because it
 * decides what the server has forgotten and what a person did not know when writing. The helpers
 * in the middle, built on a project with one quantity of 5, serve the tests about months that were
 * presented or paid.
 */
import { ACCION_CIERRE, ACCION_MIGRACION_V2, ACCION_REAPERTURA } from "@marevia/shared/cierres/anotaciones";
import { expect, it } from "vitest";
import { Partida } from "../../../pruebas/avances-entre-varios";
import { dosPersonas } from "../../../pruebas/dos-personas";
import type { Fila, NombreTabla } from "../../common/schema/index";
import type { ObraDb } from "../db/obra-db";
import { concederPermiso } from "../db/permisos";
import { cargarSql } from "../db/sqlite";
import { escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";

const SQL = await cargarSql();

// After the title come the document and new value noted in the log, the price that must remain,
// the prices Beto must find as lost, and whether the connection drops. Changing 10 to 11 holds
// only if the log backs that same change: a note with "11" keeps 11, while one with "12" names
// another value, so the price goes back to 10 and 11 is listed as lost.
it.each([
  ["vuelve a ser el que era, y lo sabe quien lo cambió", null, null, 10, [11], false],
  ["vuelve a ser el que era, aunque la conexión se corte al recibirlo", null, null, 10, [11], true],
  ["sigue si un documento lo autorizó", "Adenda 1", "11", 11, [], false],
  ["sigue aunque la conexión se corte antes de recibir su documento", "Adenda 1", "11", 11, [], true],
  ["no sigue por el documento que cambió otra cosa", "Adenda 1", "12", 10, [11], false],
])(
  "el precio cambiado en un mes cuyo cierre olvidó el servidor %s",
  async (_, doc, despues, queda, perdio, seCorta) => {
    const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion => {
      escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
      escribir(sesion, "contrato", {
        id: "p",
        cod: "P",
        cbase: 100,
        pu: 10,
        estado: "Aprobado",
        origen: "Base",
      });
      escribir(sesion, "avances", { par: "P", fecha: "2026-03-10", cant: 5, estado: "Aprobado" });
    });
    // The copy predates the closing, so restoring it leaves a server that knows the project but
    // not that month 1 was closed. Ana's own session still has the closing.
    const respaldo = servidor.copiar();
    const { db } = ana.sesion;
    luego(() => db.transaccion(() => db.escribir("cierres", { per: 1, estado: "Cerrado" })));
    await ana.subir();
    servidor.restaurar(respaldo);
    luego(() =>
      beto.sesion.db.transaccion(() => {
        // Beto has not synced since the seed, so for him the month is still open and the price can
        // be edited freely.
        beto.sesion.db.escribir("contrato", { id: "p", pu: 11 });
        // Without a document there is no log row at all, which is the case of the first two
        // entries in the table.
        if (doc) beto.sesion.db.escribir("registro", { tabla: "contrato", campo: "pu", despues, doc });
      }),
    );
    await beto.subir();
    // The count advances only when the case asks for a cut, because of the short circuit. The
    // fourth request is the one that fails; later ones go past 4 and work again, so the sync below
    // can finish without resetting this hook.
    let pedidos = 0;
    // Después de subir, y antes de bajar.
    servidor.cortar = () => (seCorta && ++pedidos === 4 ? "antes" : undefined);
    if (seCorta) await expect(ana.subir()).rejects.toThrow("Sin conexión");
    await alDia();
    // Both sessions must agree on the price and hold a single closing, which shows that Ana's
    // forgotten one came back without being duplicated.
    for (const { sesion } of [ana, beto]) {
      expect(sesion.db.obtener("contrato", "p")).toMatchObject({ pu: queda });
      expect(sesion.db.listado("cierres")).toHaveLength(1);
    }
    // The losing row is stored as JSON text, so it is parsed to reach its price. The list is empty
    // when the document made the new price stand.
    expect(beto.sesion.db.conflictos().map(({ perdedor }) => JSON.parse(perdedor).pu)).toEqual(perdio);
  },
);

// With the flag on, the server loses Ana's closing before Beto uploads, so he closes without
// knowing of hers. With it off, his first upload also brings her closing down, and his own then
// replaces it knowingly.
it.each([
  ["sin saberlo, en un servidor que olvidó al primero, queda uno y el otro lo sabe", true],
  ["después de reabrirlo el otro, nadie perdió nada", false],
])("dos cierran el mismo mes: %s", async (_, olvido) => {
  const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 }),
  );
  const respaldo = servidor.copiar();
  const cerrar = ({ sesion: { db } }: typeof ana, neto: number) =>
    luego(() =>
      db.transaccion(() => {
        // Closings already present are deleted first, so closing again replaces the earlier one in
        // the same transaction. In the case where Beto does not know of Ana's closing there is
        // nothing to delete, and two independent closings meet later.
        for (const { id } of db.listado("cierres")) db.borrar("cierres", id);
        db.escribir("cierres", { per: 1, estado: "Cerrado", neto });
        db.escribir("registro", { per: 1, accion: ACCION_CIERRE, detalle: `neto ${neto}` });
      }),
    );
  cerrar(ana, 100);
  await ana.subir();
  if (olvido) servidor.restaurar(respaldo);
  // Uploading also downloads, so this call is needed even though Beto has written nothing yet: it
  // settles whether he knows of Ana's closing before making his.
  await beto.subir();
  cerrar(beto, 200);
  await beto.subir();
  await alDia();
  // The closing of 100 wins when Beto's was made blindly; 200 wins when he had seen the first one
  // and replaced it.
  for (const { sesion } of [ana, beto])
    expect(sesion.db.listado("cierres").map(({ neto }) => neto)).toEqual([olvido ? 100 : 200]);
  // El registro dice una vez cada cierre que valió.
  expect([ana, beto].map(anotado)).toEqual(Array(2).fill(olvido ? ["neto 100"] : ["neto 100", "neto 200"]));
  expect(listarConflictos(ana.sesion)).toEqual([]);
  // Both fields of the closing are listed, even the state, which is the same on the two sides.
  // What tells them apart is the net: 100.00 stayed and 200.00 was lost.
  expect(listarConflictos(beto.sesion)).toMatchObject(
    olvido
      ? [
          {
            campos: [
              { quedo: "Cerrado", perdio: "Cerrado" },
              { quedo: "100.00", perdio: "200.00" },
            ],
            motivo: "Dos personas cerraron el período: quedó uno de los cierres.",
          },
        ]
      : [],
  );
});

// Two closings with the same content are not a dispute, although they were written separately as
// two rows. The later replacement by 200 must also reach Ana without being mistaken for a conflict
// with the closing she made herself.
it("de dos cierres iguales queda uno y nadie perdió nada, tampoco cuando después otro lo reabre y lo cambia", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 }),
  );
  const cerrar = ({ sesion: { db } }: typeof ana, neto: number) =>
    luego(() =>
      db.transaccion(() => {
        for (const { id } of db.listado("cierres")) db.borrar("cierres", id);
        db.escribir("cierres", { per: 1, estado: "Cerrado", neto });
      }),
    );
  // Both close before anyone uploads, so neither has seen the other's row.
  for (const persona of [beto, ana]) cerrar(persona, 100);
  await beto.subir();
  await alDia();
  // Beto already holds the surviving closing here, so this deletes it and writes the one of 200 as
  // a deliberate change.
  cerrar(beto, 200);
  await alDia();
  expect(ana.sesion.db.listado("cierres")).toMatchObject([{ neto: 200 }]);
  expect(listarConflictos(ana.sesion)).toEqual([]);
});

/**
 * The table name doubles as the row id in these edits, so the type admits just tables whose seeded
 * row, or the closing, uses its own table name as id.
 */
type Editar = (tabla: "proyecto" | "subpresupuestos" | "cierres", datos: object) => void;

// Each entry gives a title, whether the month is closed from the start, the change Ana makes and
// the fields that must survive. The permission in the first one is granted before the edits that
// depend on it, and in the second the edit comes before the closing written by the same function.
// The migration writes its four rows in one transaction, so the version change, the cleared index
// and the log row that explains them travel together.
it.each<[que: string, cerrado: boolean, cambiar: (editar: Editar, db: ObraDb) => void, queda: object]>([
  [
    "cambió una adenda",
    true,
    (editar, db) => {
      concederPermiso(db, "parametros", { doc: "Adenda 1", motivo: "Utilidad y gastos" });
      editar("proyecto", { ut: 0.067 });
      editar("proyecto", { cui: "2345678" });
      editar("subpresupuestos", { gg_pct: 0.12 });
    },
    { ut: 0.067, cui: "2345678", gg_pct: 0.12 },
  ],
  [
    "se cambió antes de cerrar el primer mes",
    false,
    (editar, db) => {
      editar("proyecto", { ut: 0.08 });
      db.transaccion(() => db.escribir("cierres", { per: 1, estado: "Cerrado" }));
    },
    { ut: 0.08 },
  ],
  [
    "cambió el paso a la versión de cálculo 2",
    true,
    (_, db) =>
      db.transaccion(() => {
        db.escribir("proyecto", { id: "proyecto", version_calculo: "2" });
        db.escribir("cierres", { id: "cierres", ver_calc: "1" });
        db.escribir("reajuste_indice", { id: "reajuste_indice", valor: null });
        db.escribir("registro", { accion: ACCION_MIGRACION_V2 });
      }),
    { version_calculo: "2", valor: null },
  ],
])("aunque el servidor lo olvide, sigue lo que %s", async (_, cerrado, cambiar, queda) => {
  const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion => {
    const plazo = { inicio: "2026-03-01", plazo: 90, corte: 1 };
    escribir(sesion, "proyecto", { id: "proyecto", ...plazo, version_calculo: "1", ut: 0.07 });
    escribir(sesion, "subpresupuestos", { id: "subpresupuestos", cod: "01", desc: "Losa", gg_pct: 0.1 });
    escribir(sesion, "reajuste_indice", { id: "reajuste_indice", per: 1, num: 1, valor: 101 });
    // When the closing is seeded it is also in the backup, so the server forgets the change but
    // still remembers that the month is closed. Otherwise the backup has neither.
    if (cerrado)
      sesion.db.transaccion(() =>
        sesion.db.escribir("cierres", { id: "cierres", per: 1, estado: "Cerrado" }),
      );
  });
  const respaldo = servidor.copiar();
  // The result is a function bound to one person, and it adds the id to the data so that the
  // existing row is updated instead of a new one being created.
  const editar =
    ({ sesion }: typeof ana): Editar =>
    (tabla, datos) =>
      luego(() => sesion.guardarFilas(tabla, [{ id: tabla, ...datos }]));
  luego(() => cambiar(editar(ana), ana.sesion.db));
  await alDia();
  servidor.restaurar(respaldo);
  // Beto edits another field of the same row after the restore. Ana's forgotten fields and his new
  // one must end up together, so the row has to be merged field by field and not taken whole from
  // one side.
  editar(beto)("proyecto", { ubic: "Puno" });
  await alDia();
  for (const { sesion } of [ana, beto]) {
    // The three rows are flattened into one object so that a single comparison covers whichever
    // table the case touched. Shared names such as the id are overwritten by the later row, which
    // does no harm because the expected fields live in one table each.
    const filas = (["reajuste_indice", "subpresupuestos", "proyecto"] as const).map(t =>
      sesion.db.obtener(t, t),
    );
    expect(Object.assign({}, ...filas)).toMatchObject({ ...queda, ubic: "Puno" });
    expect(sesion.db.conflictos()).toEqual([]);
  }
});

// The two closings belong to different periods, so they do not compete. The backup predates both,
// and each must return from the session that still has it.
it("los cierres de los dos siguen tras un respaldo, aunque un documento corrigiera el K de uno", async () => {
  const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion => {
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
    escribir(sesion, "penalidades", { tipo: "Mora", per: 3 });
  });
  const respaldo = servidor.copiar();
  const cerrar = ({ sesion: { db } }: typeof ana, per: number) =>
    luego(() => db.transaccion(() => db.escribir("cierres", { per, estado: "Cerrado" })));
  cerrar(ana, 1);
  // The log row carries a document for the field k of a closing. It must not cause the closing of
  // month 1 to be dropped or reported as lost when everything is sent again.
  luego(() => ana.sesion.db.escribir("registro", { tabla: "cierres", campo: "k", doc: "R.J. 045" }));
  await alDia();
  cerrar(beto, 2);
  await beto.subir();
  servidor.restaurar(respaldo);
  await alDia();
  for (const { sesion } of [ana, beto]) {
    expect(sesion.db.listado("cierres").map(({ per }) => per)).toEqual([1, 2]);
    expect(sesion.db.conflictos()).toEqual([]);
  }
});

/**
 * A list of table and partial row pairs, used both to seed the project and to describe the changes
 * in the order they are made. The id is required because the checks look rows up by it.
 */
type Filas = readonly (readonly [
  tabla: NombreTabla,
  fila: { id: string; [campo: string]: string | number },
])[];
/**
 * The 20 days match the approved 20 of the first case and the span from 2 to 22 March of the
 * second. Each case adds the code of its own source document.
 */
const GASTOS = { id: "g", cod: "MGG-1", estado: "Aprobado", dias: 20 };

// The changes in each entry make sense only in sequence. In the first, the expenses go down to 10
// days before the approved days do; the other way round, 20 days would stand against 10 approved.
// In the second, the end moves from 22 to 27 March before the days rise from 20 to 25. In the
// third, the document is annulled before the quantity it approved drops from 20 to 5.
it.each<[que: string, obra: Filas, cambios: Filas]>([
  [
    "los días de unos mayores gastos y los de su ampliación",
    [
      ["ampliaciones", { id: "a", cod: "AP-1", estado: "Aprobada", dias_apr: 20 }],
      ["mgg", { ...GASTOS, amp: "AP-1" }],
    ],
    [
      ["ampliaciones", { id: "a", sust: "Informe" }],
      ["mgg", { id: "g", dias: 10 }],
      ["ampliaciones", { id: "a", dias_apr: 10 }],
    ],
  ],
  [
    "el fin de una suspensión y los días de sus mayores gastos",
    [
      ["suspensiones", { id: "s", cod: "SU-1", f_ini: "2026-03-02", f_reinicio: "2026-03-22" }],
      ["mgg", { ...GASTOS, amp: "SU-1", origen: "Suspensión de plazo" }],
    ],
    [
      ["suspensiones", { id: "s", f_reinicio: "2026-03-27" }],
      ["mgg", { id: "g", dias: 25 }],
    ],
  ],
  [
    "la anulación de un documento y la cantidad que aprobó",
    [
      ["contrato", { id: "p", cod: "P", cbase: 100, pu: 10, estado: "Aprobado", origen: "Base" }],
      ["modif_docs", { id: "d", cod: "AD-1", estado: "Aprobado" }],
      [
        "modificaciones",
        {
          id: "m",
          par: "P",
          tipo: "Adicional",
          cant: 20,
          fecha: "2026-03-05",
          doc: "AD-1",
          estado: "Aprobado",
        },
      ],
      ["avances", { id: "v", par: "P", fecha: "2026-03-10", cant: 50, estado: "Aprobado" }],
    ],
    [
      ["modif_docs", { id: "d", estado: "Anulado", motivo_anula: "Resolución" }],
      ["modificaciones", { id: "m", cant: 5 }],
    ],
  ],
])(
  "con un mes cerrado llega lo que solo vale en su orden, también tras un respaldo: %s",
  async (_, obra, cambios) => {
    const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion => {
      escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
      for (const [tabla, fila] of obra) escribir(sesion, tabla, fila);
      sesion.db.transaccion(() => {
        // The figures fit the third case: 120 is the base of 100 plus the 20 added by the
        // document, and 50 is the progress recorded in March.
        sesion.db.escribir("cierre_detalle", { per: 1, cod: "P", cvig: 120, cacum: 50 });
        sesion.db.escribir("cierres", { per: 1, estado: "Cerrado" });
      });
    });
    const respaldo = servidor.copiar();
    // One save per change keeps them as separate steps. Merging them into a single save would hide
    // the intermediate order that the test is about.
    for (const [tabla, fila] of cambios) luego(() => ana.sesion.guardarFilas(tabla, [fila]));
    // The first upload goes to a server that has forgotten nothing, so the sequence must be
    // accepted there before it is tried again after the restore.
    expect((await ana.subir()).rechazos).toEqual([]);
    servidor.restaurar(respaldo);
    await alDia();
    for (const { sesion } of [ana, beto]) {
      // The last two changes hold the final values. In the two-change cases that is the whole
      // list, and in the first case the closing change touches the same row as the opening one.
      for (const [tabla, fila] of cambios.slice(-2))
        expect(sesion.db.obtener(tabla, fila.id)).toMatchObject(fila);
      expect(sesion.db.conflictos()).toEqual([]);
    }
  },
);

// The value moves from 101 to 102 while the index is still provisional, and only then is it marked
// definitive. Replacing a provisional value this way is expected after closing, so nobody should
// be told of a loss.
it("el índice definitivo de un mes ya presentado sigue, y nadie perdió el provisional", async () => {
  const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion => {
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
    escribir(sesion, "reajuste_indice", { id: "i", per: 1, num: 1, formula: "Principal", valor: 101 });
    escribir(sesion, "reajuste_tipo", { id: "t", per: 1, tipo: "Provisional" });
    sesion.db.transaccion(() =>
      sesion.db.escribir("cierres", { per: 1, estado: "Cerrado", tipoidx: "Provisional", ver_calc: "2" }),
    );
  });
  luego(() => beto.sesion.guardarFilas("reajuste_indice", [{ id: "i", valor: 102 }]));
  luego(() => beto.sesion.guardarFilas("reajuste_tipo", [{ id: "t", tipo: "Definitivo" }]));
  await beto.subir();
  // Restoring a copy taken at that moment removes no data, yet the sessions still go through the
  // handling of a server that returned to a backup.
  servidor.restaurar(servidor.copiar());
  await alDia();
  for (const { sesion } of [ana, beto]) {
    expect(sesion.db.obtener("reajuste_indice", "i")).toMatchObject({ valor: 102 });
    expect(sesion.db.conflictos()).toEqual([]);
  }
});

// The columns after the title say whether the backup includes the closing, which request of Ana's
// upload is cut, if any, and whether Beto uploads before her.
it.each([
  ["con el mes cerrado", true, undefined, false],
  ["si antes sube quien tenía el otro valor", true, undefined, true],
  ["aunque su subida se corte", true, 3, false],
  ["si el servidor olvidó el cierre y otro lo sube antes", false, 2, false],
])(
  "el índice definitivo que volvió a «Provisional» para corregirse sigue corregido tras un respaldo: %s",
  async (_, cerrado, corte, primeroBeto) => {
    const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion => {
      escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
      escribir(sesion, "reajuste_indice", { id: "i", per: 1, num: 1, formula: "Principal", valor: 101 });
      escribir(sesion, "reajuste_tipo", { id: "t", per: 1, tipo: "Provisional" });
    });
    // Taken before month 1 is closed, for the case where the server must forget the closing too.
    const sinCierre = servidor.copiar();
    const marcar = (tipo: string) =>
      luego(() => ana.sesion.guardarFilas("reajuste_tipo", [{ id: "t", tipo }]));
    luego(() =>
      ana.sesion.db.transaccion(() =>
        ana.sesion.db.escribir("cierres", {
          per: 1,
          estado: "Cerrado",
          tipoidx: "Provisional",
          ver_calc: "2",
        }),
      ),
    );
    marcar("Definitivo");
    await alDia();
    // The later copy already has the index marked definitive with its old value of 101. The type
    // therefore looks the same before and after the correction, and 102 against 101 is the visible
    // difference.
    const respaldo = cerrado ? servidor.copiar() : sinCierre;
    // The index must step back to provisional before its value is corrected and return to
    // definitive afterwards. These three writes have to be replayed in that order after the
    // restore, since the final state alone does not show that the correction was made while
    // provisional.
    marcar("Provisional");
    luego(() => ana.sesion.guardarFilas("reajuste_indice", [{ id: "i", valor: 102 }]));
    marcar("Definitivo");
    await ana.subir();
    servidor.restaurar(respaldo);
    // Beto still holds 101, the value before the correction. Sending his side first must not let
    // it win over Ana's 102.
    if (primeroBeto) await beto.subir();
    let pedidos = 0;
    // The counter is compared before it grows, so 3 cuts the fourth request and 2 the third. An
    // undefined limit matches no number, and nothing is cut.
    servidor.cortar = () => (pedidos++ === corte ? "antes" : undefined);
    // The failure is swallowed because some cases cut this upload on purpose. The hook is then
    // cleared so that the remaining syncs can complete.
    await ana.subir().catch(() => {});
    servidor.cortar = () => undefined;
    await beto.subir();
    await alDia();
    for (const { sesion } of [ana, beto]) {
      expect(sesion.db.obtener("reajuste_indice", "i")).toMatchObject({ valor: 102 });
      expect(sesion.db.obtener("reajuste_tipo", "t")).toMatchObject({ tipo: "Definitivo" });
      expect(sesion.db.conflictos()).toEqual([]);
    }
  },
);

// Both rows would alter what month 1 pays: the penalty belongs to period 1, and the regularisation
// has period 0 but is charged in 1. Ana closed that month without either of them.
it.each([
  [
    "penalidades",
    { per: 1, tipo: "Otra penalidad", monto: 10, momento: "Valorización", fecha: "2026-03-15" },
  ],
  ["regularizaciones", { per: 0, cobro: 1, monto: 50 }],
] as const)("no entra en el mes presentado lo que su cierre no pagó: %s", async (tabla, fila) => {
  const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 }),
  );
  const respaldo = servidor.copiar();
  luego(() =>
    ana.sesion.db.transaccion(() => ana.sesion.db.escribir("cierres", { per: 1, estado: "Cerrado" })),
  );
  await ana.subir();
  servidor.restaurar(respaldo);
  luego(() => beto.sesion.guardarFilas(tabla, [fila]));
  // The server does not know of the closing at this moment, so Beto's row must also be withdrawn
  // if it gets in now and the closing comes back later.
  await beto.subir();
  await alDia();
  for (const { sesion } of [ana, beto]) expect(sesion.db.listado(tabla)).toEqual([]);
  // The row disappears from both sessions, but its author keeps one conflict, so what he wrote is
  // not lost silently.
  expect(beto.sesion.db.conflictos()).toHaveLength(1);
});

// The result is decided per field. The closed month used ut, so 0.07 returns and Beto's 0.09 is
// listed as lost. The location takes no part in that, so the later "Puno" replaces "Cusco" and Ana
// reads it. The cui was touched by Ana alone and is simply kept.
it("de los datos de la obra vuelve lo que usó el mes que el servidor olvidó; lo demás queda como lo escribió el último, y el otro lo lee", async () => {
  const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1, ut: 0.07 }),
  );
  const respaldo = servidor.copiar();
  luego(() =>
    ana.sesion.db.transaccion(() => ana.sesion.db.escribir("cierres", { per: 1, estado: "Cerrado" })),
  );
  luego(() => ana.sesion.guardarFilas("proyecto", [{ id: "proyecto", ubic: "Cusco", cui: "2345678" }]));
  await ana.subir();
  servidor.restaurar(respaldo);
  luego(() => beto.sesion.guardarFilas("proyecto", [{ id: "proyecto", ut: 0.09, ubic: "Puno" }]));
  await beto.subir();
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(sesion.db.obtener("proyecto", "proyecto")).toMatchObject({
      ut: 0.07,
      ubic: "Puno",
      cui: "2345678",
    });
  expect(beto.sesion.db.conflictos().map(({ perdedor }) => JSON.parse(perdedor).ut)).toEqual([0.09]);
  expect(listarConflictos(ana.sesion)).toMatchObject([{ campos: [{ perdio: "Cusco", quedo: "Puno" }] }]);
});

/**
 * The field left out, cbase, is the one that differs between the two people; the test adds it with
 * 10 for Ana and 20 for Beto.
 */
const ADICIONAL = {
  ...{ cod: "AD1-01", desc: "Losa", und: "m3", pu: 5, fecha: "2026-04-06" },
  ...{ origen: "Adicional", doc: "AD-01", estado: "Aprobado" },
};
/**
 * The formula matches the document and the monomial seeded below, and the value is again left for
 * the test to add.
 */
const INDICE = { per: 1, num: 1, formula: "AD-01" };

// The last two columns are the field in dispute and whether Beto uploads first after the restore.
// Ana's 10 must stay in either order, because hers had already reached the server before it
// forgot.
it.each([
  ["la partida de un adicional, y Ana sube primero", "contrato", ADICIONAL, "cbase", false],
  ["la partida de un adicional, y Beto sube primero", "contrato", ADICIONAL, "cbase", true],
  ["un índice, y Ana sube primero", "reajuste_indice", INDICE, "valor", false],
] as const)(
  "los dos registran lo mismo y el servidor olvida lo de Ana: %s; queda lo de ella",
  async (_, tabla, fila, campo, primeroBeto) => {
    const { servidor, ana, beto, luego, alDia } = await dosPersonas(sesion => {
      escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
      escribir(sesion, "modif_docs", { cod: "AD-01", tipo: "Adicional", estado: "Aprobado" });
      escribir(sesion, "reajuste_monomio", { num: 1, formula: "AD-01", coef: 1 });
      sesion.db.transaccion(() => sesion.db.escribir("cierres", { per: 1, estado: "Cerrado" }));
    });
    const respaldo = servidor.copiar();
    // Ana's row has the id "b" and Beto's "a", so hers staying cannot be the result of keeping the
    // smaller id.
    luego(() => ana.sesion.guardarFilas(tabla, [{ id: "b", ...fila, [campo]: 10 }]));
    await ana.subir();
    // Beto writes without having synced since Ana's upload, so he creates a second row for the
    // same thing instead of editing hers.
    luego(() => beto.sesion.guardarFilas(tabla, [{ id: "a", ...fila, [campo]: 20 }]));
    servidor.restaurar(respaldo);
    if (primeroBeto) await beto.subir();
    await alDia();
    for (const { sesion } of [ana, beto]) expect(sesion.db.listado(tabla)).toMatchObject([{ [campo]: 10 }]);
    expect(beto.sesion.db.conflictos().map(({ perdedor }) => JSON.parse(perdedor)[campo])).toEqual([20]);
  },
);

// Ana's row has the id "m", so "a" and "z" place Beto's before and after it. The outcome must
// follow the closing, not the order of the ids.
it.each([
  ["menor", "a"],
  ["mayor", "z"],
])("de la penalidad que dos anotaron queda la que entró en el cierre, si su id es %s", async (_, id) => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 }),
  );
  // Everything that identifies the penalty is equal on the two sides; the rows differ in id and
  // amount.
  const comunes = { per: 1, tipo: "Otra penalidad", supuesto: "EPP", fecha: "2026-03-15", doc: "Carta 1" };
  luego(() => escribir(beto.sesion, "penalidades", { ...comunes, id, monto: 6.25 }));
  luego(() => escribir(ana.sesion, "penalidades", { ...comunes, id: "m", monto: 9.25 }));
  await beto.subir();
  const { db } = beto.sesion;
  // The closing records 6.25, which is the amount of Beto's penalty. That is what ties his row,
  // and not Ana's 9.25, to the closed month.
  luego(() => db.transaccion(() => db.escribir("cierres", { per: 1, estado: "Cerrado", peno: 6.25 })));
  await beto.subir();
  await alDia();
  for (const { sesion } of [ana, beto]) {
    expect(sesion.db.listado("penalidades").map(({ monto }) => monto)).toEqual([6.25]);
    // Nothing may stay queued on either side; a discarded penalty that kept waiting to be uploaded
    // would show up here.
    expect(sesion.db.contarPendientes()).toBe(0);
  }
  expect(listarConflictos(ana.sesion)).toMatchObject([{ campos: [{ perdio: "9.25", quedo: "6.25" }] }]);
});

/**
 * The quantity of 5 becomes the net of the closing in the helpers below, so the net reveals which
 * version of the month survived: 5 for the original, 7 or 9 for a corrected one.
 */
const conUnAvance = () =>
  dosPersonas(sesion => {
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 1 });
    escribir(sesion, "avances", { id: "v", par: "P", fecha: "2026-03-10", cant: 5, estado: "Aprobado" });
  });
type Persona = Awaited<ReturnType<typeof conUnAvance>>["ana"];
/**
 * The order matters: reopening deletes the rows of the first two tables and must leave the third,
 * which holds the quantity.
 */
const DEL_MES = ["cierre_detalle", "cierres", "avances"] as const;
/**
 * Whole rows are returned, ids included, so equality means that the very same closing is back and
 * not another one with equal figures.
 */
const delMes = ({ sesion: { db } }: Persona) => DEL_MES.map(tabla => db.listado(tabla));
/**
 * A reopening is logged without a detail, so it would appear here as an extra entry. Expecting
 * just "neto 5" therefore also proves that no trace of an undone reopening remains. The first
 * tests can use this helper although it is declared later, because their bodies run once the
 * module has been evaluated.
 */
const anotado = ({ sesion: { db } }: Persona) => db.listado("registro").map(({ detalle }) => detalle);

/**
 * The detail, the closing and the log row go in one transaction, and the three take their figure
 * from the quantity in force. It does not remove an earlier closing, so a closed month has to be
 * reopened first.
 */
const cerrar = ({ sesion: { db } }: Persona): void =>
  db.transaccion(() => {
    // The cast assumes that at least one quantity exists, as the seed guarantees; with none, the
    // destructuring would fail.
    const [{ cant }] = db.listado("avances") as [Fila<"avances">];
    db.escribir("cierre_detalle", { per: 1, cper: cant });
    db.escribir("cierres", { per: 1, estado: "Cerrado", neto: cant });
    db.escribir("registro", { per: 1, accion: ACCION_CIERRE, detalle: `neto ${cant}` });
  });

/** Y corrige en él una cantidad. */
const reabrir = ({ sesion }: Persona): void => {
  // The closing is removed and logged first, and the quantity goes from 5 to 7 in a later save,
  // when the month is already open.
  const { db } = sesion;
  db.transaccion(() => {
    for (const tabla of DEL_MES.slice(0, 2)) for (const { id } of db.listado(tabla)) db.borrar(tabla, id);
    db.escribir("registro", { per: 1, accion: ACCION_REAPERTURA });
  });
  sesion.guardarFilas("avances", [{ id: "v", cant: 7 }]);
};

const TRES = ["Ana", "Beto", "Carla"];
/**
 * For each name as first, the other two are placed in both ways, which gives 3 × 2 = 6 upload
 * orders.
 */
const ORDENES = TRES.flatMap(uno => {
  const [otro, ultimo] = TRES.filter(nombre => nombre !== uno) as [string, string];
  return [
    [uno, otro, ultimo],
    [uno, ultimo, otro],
  ];
});
/**
 * Steps without the person's name, which is put in front when the script is built. The correction
 * changes the 5 of period 1 to 7, and the other list closes period 1 again before writing,
 * approving and closing period 2.
 */
const CORRIGE = ["reabre", "escribe 1 7", "aprueba 1"];
const SIGUE = ["cierra", "escribe 2 3", "aprueba 2", "cierra"];

// The columns give what Beto does with the month, the wording of the title, whether the server
// forgets, and the steps of Ana and Carla. Carla's list is empty in the last case, so there she
// has nothing to lose or to read.
it.each([
  ["presenta", "lo reabren, y el servidor lo olvida", true, ["reabre"], ["reabre"]],
  ["cobra", "lo reabren y lo corrigen", false, CORRIGE, ["reabre"]],
  ["presenta", "lo cierran otra vez, y el servidor lo olvida", true, [...CORRIGE, "cierra"], ["reabre"]],
  ["cobra", "cierran también el siguiente, y el servidor lo olvida", true, [...CORRIGE, ...SIGUE], []],
])(
  "el mes que uno %s sin conexión mientras otros %s sigue como él lo vio, y ellos lo leen, en cualquier orden",
  async (tramita, _, olvida, ana, carla) => {
    // A fresh game is built for each order, since the uploads of one would alter the starting
    // point of the next.
    for (const orden of ORDENES) {
      const partida = new Partida(SQL, TRES);
      await partida.compartir();
      const suben = orden.map(nombre => `${nombre} sube`);
      // The three share the closing before the backup is taken, and Beto then acts without
      // uploading. If the case requires it, Ana and Carla upload and the server forgets them. The
      // upload round is repeated three times so that the first to upload also receives what the
      // last one sent, and whatever that causes in turn.
      const pasos = [
        ...["Ana escribe 1 5", "Ana aprueba 1", "Ana cierra", "Ana sube", "Beto sube", "Carla sube"],
        ...["Servidor respalda", `Beto ${tramita} 1`],
        ...ana.map(paso => `Ana ${paso}`),
        ...carla.map(paso => `Carla ${paso}`),
        ...(olvida ? ["Ana sube", "Carla sube", "Servidor vuelve"] : []),
        ...[...suben, ...suben, ...suben],
      ];
      for (const paso of pasos) await partida.paso(paso);
      // One flag per person, in the order of the names: Ana has always reopened the month and must
      // read it, Beto must not, and Carla does if she did something.
      const lee = partida.personas.map(({ sesion }) => listarConflictos(sesion).length > 0);
      const queda = { fallos: partida.fallos(), presentado: partida.personas[0]!.losPresentados(), lee };
      // The list of steps is passed as the message, so a failure shows which of the six orders
      // produced it.
      expect(queda, pasos.join(", ")).toEqual({
        fallos: [],
        presentado: ["1 5"],
        lee: [true, false, carla.length > 0],
      });
      for (const { sesion } of partida.personas) await sesion.cerrar({ guardar: false });
    }
  },
);

/**
 * Table and row are paired, without a period, which the tests add. This lets the same test body
 * cover a presentation and a payment.
 */
const PRESENTADA = ["val_estado", { f_presenta: "2026-04-02" }] as const;
const COBRADA = ["cobros", { concepto: "Valorización", importe: 1500, estado: "Confirmado" }] as const;
/**
 * Fragments of the reason shown to whoever reopened, indexed by table. The 1,500.00 is the amount
 * of the payment above.
 */
const PORQUE = { val_estado: "está presentada ante la entidad", cobros: "ya se cobró (1,500.00)" };

// The flags say whether Ana uploads her filing before Beto acts, whether he also closes again,
// whether the server forgets the filing, and, in the last entry, whether the filing lacks the mark
// of the closing it referred to.
it.each([
  ["se presentó", PRESENTADA, true, true, false],
  ["se cobró", COBRADA, true, true, false],
  ["se presentó, si el servidor también lo olvidó", PRESENTADA, true, false, true],
  ["se presentó, aunque lo reabra antes de que se sepa", PRESENTADA, false, false, false],
  ["se presentó, aunque lo cierre otra vez antes de que se sepa", PRESENTADA, false, true, false],
  ["se cobró, aunque lo cierre otra vez antes de que se sepa", COBRADA, false, true, false],
  ["se presentó, aunque se anotara con un programa anterior", PRESENTADA, false, true, false, true],
] as const)(
  "no reabre ni cierra otra vez el mes quien no sabía que %s: vuelve como estaba, y él lo lee",
  async (_, [tabla, fila], seSabe, otraVez, olvido, anterior?: boolean) => {
    const { servidor, ana, beto, luego, alDia } = await conUnAvance();
    luego(() => cerrar(ana));
    await alDia();
    // The month is recorded as both know it, before Beto touches it. The final comparison requires
    // exactly this, with the quantity back at 5.
    const presentado = delMes(ana);
    // The copy has the closing but not the filing, so restoring it forgets just that Ana presented
    // the month.
    const respaldo = servidor.copiar();
    luego(() => escribir(ana.sesion, tabla, { per: 1, ...fila }));
    // No decía qué cierre se veía.
    const sinCierre =
      "UPDATE local SET valor = json_remove(valor, '$.cierre') WHERE clave GLOB 'sync_fila:*'";
    if (anterior) ana.sesion.db.sql.guion(sinCierre);
    // Even when Ana uploads first, Beto does not sync before reopening, so he acts without
    // knowing. When she does not, his change reaches the server first and must be undone later.
    if (seSabe) await ana.subir();
    luego(() => reabrir(beto));
    if (otraVez) luego(() => cerrar(beto));
    if (olvido) servidor.restaurar(respaldo);
    await beto.subir();
    await alDia();
    expect([ana, beto].map(delMes)).toEqual([presentado, presentado]);
    expect([ana, beto].map(anotado)).toEqual([["neto 5"], ["neto 5"]]);
    // Beto may have other conflicts as well, such as the quantity he corrected, so it is enough
    // that one of them gives the reason.
    expect(listarConflictos(beto.sesion)).toContainEqual(
      expect.objectContaining({ motivo: expect.stringContaining(PORQUE[tabla]) }),
    );
    expect(listarConflictos(ana.sesion)).toEqual([]);
  },
);

it.each([
  ["se presentó", PRESENTADA],
  ["se cobró", COBRADA],
] as const)(
  "el mes que %s sigue como lo vio quien lo anotó, aunque el servidor olvidara que otro ya lo había cerrado de nuevo",
  async (_, [tabla, fila]) => {
    const { servidor, ana, beto, luego, alDia } = await conUnAvance();
    luego(() => cerrar(beto));
    await alDia();
    const presentado = delMes(ana);
    // At this point the server has the first closing, of 5. Beto's second one, of 7, is uploaded
    // afterwards and forgotten by the restore.
    const respaldo = servidor.copiar();
    luego(() => escribir(ana.sesion, tabla, { per: 1, ...fila }));
    luego(() => reabrir(beto));
    luego(() => cerrar(beto));
    await beto.subir();
    servidor.restaurar(respaldo);
    // Ana uploads before Beto can send his closing again. Her filing refers to the closing of 5,
    // which is the one that must stay.
    await ana.subir();
    await alDia();
    expect([ana, beto].map(delMes)).toEqual([presentado, presentado]);
    expect(listarConflictos(beto.sesion)).toContainEqual(
      expect.objectContaining({ motivo: "Dos personas cerraron el período: quedó uno de los cierres." }),
    );
    expect(listarConflictos(ana.sesion)).toEqual([]);
  },
);

// The columns say whether the filing already existed as a shared draft and on which date Beto
// presents. Ana presents on 2 April in every entry, so the last one has equal dates.
it.each([
  ["con su trámite ya empezado", true, "2026-04-03"],
  ["sin él", false, "2026-04-03"],
  ["el mismo día", false, "2026-04-02"],
])(
  "de dos que presentan el mismo mes con importes distintos queda entero lo del primero que sube, y el otro lee los dos importes: %s",
  async (_, empezado, cuando) => {
    // Each of the two is tried as the first to upload, because the winner must depend on that and
    // not on who the person is.
    for (const primero of ["ana", "beto"] as const) {
      const { luego, alDia, ...personas } = await conUnAvance();
      const { ana, beto } = personas;
      // With a draft, both write on the row "t". Without one, spreading false adds no id, and each
      // filing starts as its own row.
      const tramitar = ({ sesion }: Persona, datos: object) =>
        luego(() => escribir(sesion, "val_estado", { ...(empezado && { id: "t" }), per: 1, ...datos }));
      luego(() => cerrar(ana));
      if (empezado) tramitar(ana, { estado: "Borrador" });
      await alDia();
      luego(() => reabrir(beto));
      luego(() => cerrar(beto));
      // The dates are ISO text, so comparing them as strings follows the calendar. When Beto's
      // date is later, Ana's row carries an extra sust that his lacks; if his wins, it must not be
      // mixed into the row that stays.
      tramitar(ana, { f_presenta: "2026-04-02", ...(cuando > "2026-04-02" && { sust: "Carta 1" }) });
      tramitar(beto, { f_presenta: cuando });
      // The filing is compared along with the month, since closing and presentation must come from
      // the same person.
      const ver = (quien: Persona) => [delMes(quien), quien.sesion.db.listado("val_estado")];
      const presentado = ver(personas[primero]);
      await personas[primero].subir();
      await alDia();
      expect([ana, beto].map(ver)).toEqual([presentado, presentado]);
      // Ana closed with 5 and Beto with 7 after correcting the quantity, so the message to the
      // loser swaps the two figures according to who uploaded first.
      const [queda, perdio] = primero === "ana" ? ["5.00", "7.00"] : ["7.00", "5.00"];
      const otro = primero === "ana" ? beto : ana;
      expect(listarConflictos(personas[primero].sesion)).toEqual([]);
      expect(listarConflictos(otro.sesion)).toContainEqual(
        expect.objectContaining({
          motivo: expect.stringContaining(
            `usted presentó con un neto de ${perdio}: quedó otro cierre, con un neto de ${queda}`,
          ),
        }),
      );
    }
  },
);

// A draft started by him is shared through a sync and both know the row "t". In the other case
// each has a draft of their own, "t" and "u", for the same month, and the notice must still reach
// Ana.
it.each([
  ["presentó", "lo empezara él", PRESENTADA],
  ["cobró", "lo empezara él", COBRADA],
  ["presentó", "lo empezara cada uno", PRESENTADA],
] as const)(
  "quien %s un mes que otro cerró antes lo lee, aunque el trámite %s",
  async (_, empezo, [tabla, fila]) => {
    const { ana, beto, luego, alDia } = await conUnAvance();
    luego(() => escribir(ana.sesion, tabla, { id: "t", per: 1, estado: "Borrador" }));
    if (empezo === "lo empezara él") await alDia();
    else luego(() => escribir(beto.sesion, tabla, { id: "u", per: 1, estado: "Borrador" }));
    luego(() => beto.sesion.guardarFilas("avances", [{ id: "v", cant: 7 }]));
    luego(() => cerrar(beto));
    await beto.subir();
    // Beto's closing of 7 is already on the server, but Ana has not synced, so she closes with the
    // 5 she still sees.
    luego(() => cerrar(ana));
    // Reusing the id "t" completes the draft that Ana had started instead of adding a second
    // filing.
    luego(() => escribir(ana.sesion, tabla, { id: "t", ...fila }));
    await alDia();
    expect(listarConflictos(ana.sesion)).toContainEqual(
      expect.objectContaining({
        motivo: expect.stringContaining("con un neto de 5.00: quedó otro cierre, con un neto de 7.00"),
      }),
    );
  },
);

it("quien ya había subido lo que presentó lee los dos importes, si el servidor lo olvida y otro presenta antes el suyo", async () => {
  const { servidor, ana, beto, luego, alDia } = await conUnAvance();
  luego(() => cerrar(ana));
  await alDia();
  // The backup keeps the closing of 5 that both share, and forgets the presentation Beto is about
  // to upload.
  const respaldo = servidor.copiar();
  const presentar = ({ sesion }: Persona) =>
    luego(() => escribir(sesion, "val_estado", { per: 1, f_presenta: "2026-04-02" }));
  presentar(beto);
  await beto.subir();
  // Ana has not received Beto's presentation, so for her the month can still be reopened. She
  // closes it with 7 and presents that version.
  luego(() => reabrir(ana));
  luego(() => cerrar(ana));
  presentar(ana);
  const presentado = delMes(ana);
  servidor.restaurar(respaldo);
  await alDia();
  expect([ana, beto].map(delMes)).toEqual([presentado, presentado]);
  expect(listarConflictos(ana.sesion)).toEqual([]);
  expect(listarConflictos(beto.sesion)).toMatchObject([
    { motivo: expect.stringContaining("con un neto de 5.00: quedó otro cierre, con un neto de 7.00") },
  ]);
});

// The flags say whether the month is closed again after being reopened and whether it is then
// presented. The three outcomes are legitimate because the filing went back to draft first.
it.each([
  ["sigue reabierto", false, false],
  ["sigue como se cerró después", true, false],
  ["sigue como se cerró y se presentó después", true, true],
])(
  "el mes que se reabrió porque no llegó a presentarse %s, también tras un respaldo",
  async (_, otraVez, presenta) => {
    const { servidor, ana, beto, luego, alDia } = await conUnAvance();
    const tramitar = (estado: string) =>
      luego(() => escribir(ana.sesion, "val_estado", { id: "t", per: 1, estado }));
    luego(() => cerrar(ana));
    tramitar("Presentada");
    await alDia();
    // The server will later return to a state where the month is closed with 5 and marked as
    // presented. That old mark must not undo the reopening.
    const respaldo = servidor.copiar();
    // The filing returns to draft before the month is reopened; that order is what sets this apart
    // from reopening a month that is still presented.
    tramitar("Borrador");
    luego(() => reabrir(ana));
    if (otraVez) luego(() => cerrar(ana));
    if (presenta) tramitar("Presentada");
    const queda = delMes(ana);
    await ana.subir();
    servidor.restaurar(respaldo);
    await alDia();
    expect([ana, beto].map(delMes)).toEqual([queda, queda]);
    expect([ana, beto].flatMap(({ sesion }) => listarConflictos(sesion))).toEqual([]);
  },
);

// The number says how many of the two closings the server ends up forgetting, and the name says
// who presents. The presented closing must stay whichever of them uploads first.
it.each([
  ["del que olvidó el servidor, sin conexión", 1, "ana"],
  ["del que se cerró después", 1, "beto"],
  ["del primero, y el servidor olvidó los dos", 2, "ana"],
  ["del segundo, y el servidor olvidó los dos", 2, "beto"],
] as const)(
  "de dos cierres del mismo mes queda el que se presentó, suba quien suba primero: %s",
  async (_, olvidos, presenta) => {
    for (const primero of ["ana", "beto"] as const) {
      const { servidor, luego, alDia, ...personas } = await conUnAvance();
      const { ana, beto } = personas;
      const respaldo = servidor.copiar();
      luego(() => cerrar(ana));
      await ana.subir();
      // A clone is handed over because the same backup may be restored a second time further down,
      // and it has to be as it was.
      servidor.restaurar(structuredClone(respaldo));
      // Beto syncs with the restored server before closing, so he sees an open month and learns of
      // the restore. His closing, of 9, is then independent of Ana's, of 5.
      await beto.subir();
      luego(() => beto.sesion.guardarFilas("avances", [{ id: "v", cant: 9 }]));
      luego(() => cerrar(beto));
      const quien = personas[presenta];
      luego(() => escribir(quien.sesion, "val_estado", { per: 1, f_presenta: "2026-04-02" }));
      const presentado = delMes(quien);
      // Beto's closing must reach the server before the second restore; otherwise there would be
      // just one closing to forget.
      await beto.subir();
      if (olvidos === 2) servidor.restaurar(respaldo);
      await personas[primero].subir();
      await alDia();
      expect([ana, beto].map(delMes)).toEqual([presentado, presentado]);
      const perdio = quien === ana ? beto : ana;
      expect(listarConflictos(quien.sesion)).toEqual([]);
      expect(listarConflictos(perdio.sesion)).toContainEqual(
        expect.objectContaining({ motivo: "Dos personas cerraron el período: quedó uno de los cierres." }),
      );
    }
  },
);

// Nobody else takes part here, so the messages must blame the restore and not another person's
// closing.
it("el mes que se cierra y se presenta cuando el servidor volvió a un respaldo queda abierto, y no por lo que hiciera otro", async () => {
  const { servidor, beto, luego } = await conUnAvance();
  // The data stays the same, but the server now counts as returned to a backup, and Beto closes
  // without having synced since then.
  servidor.restaurar(servidor.copiar());
  luego(() => cerrar(beto));
  luego(() => escribir(beto.sesion, "val_estado", { per: 1, f_presenta: "2026-04-02" }));
  expect((await beto.subir()).rechazos).toEqual([
    expect.stringContaining("El servidor volvió a un respaldo"),
    expect.stringContaining("Quedó abierto el período 1, que usted presentó con un neto de 5.00"),
  ]);
  // The earlier upload left the month open and let Beto learn of the restore, so the same closing
  // is now accepted without rejections.
  luego(() => cerrar(beto));
  expect((await beto.subir()).rechazos).toEqual([]);
});
