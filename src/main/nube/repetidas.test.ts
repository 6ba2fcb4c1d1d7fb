import { fmtHlc } from "@marevia/shared/hlc";
import { expect, it } from "vitest";
import { dosPersonas } from "../../../pruebas/dos-personas";
import { escribir } from "../servicios/presupuesto-de-prueba";
import { listarConflictos } from "./conflictos";
import { MOTIVO_REPETIDA } from "./repetidas";

it.each([
  ["cada uno su dato", { f_infobras: "2026-05-10" }, { f_12b: "2026-05-12" }, []],
  ["los dos el mismo", { f_infobras: "2026-05-10" }, { f_infobras: "2026-05-12" }, ["10/05/2026"]],
])(
  "de una fila que dos empiezan a la vez queda lo último de cada columna: %s",
  async (_, suyo, otro, perdio) => {
    for (const ids of [
      ["a", "b"],
      ["b", "a"],
    ]) {
      const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
        escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90 }),
      );
      luego(() => ana.sesion.guardarFilas("val_estado", [{ id: ids[0]!, per: 2, ...suyo }]));
      luego(() => beto.sesion.guardarFilas("val_estado", [{ id: ids[1]!, per: 2, ...otro }]));
      await alDia();
      for (const { sesion } of [ana, beto])
        expect(sesion.db.listado("val_estado")).toMatchObject([{ id: "a", ...suyo, ...otro }]);
      // Lo lee quien lo escribió, si una tercera persona lo reemplaza sin verlo.
      for (const columna of Object.keys({ ...suyo, ...otro })) {
        const { db } = (columna in otro ? beto : ana).sesion;
        expect(db.esPropio(db.selloDe("val_estado", "a", columna))).toBe(true);
      }
      expect(listarConflictos(ana.sesion).flatMap(({ campos }) => campos.map(c => c.perdio))).toEqual(perdio);
      expect(listarConflictos(beto.sesion)).toEqual([]);
    }
  },
);

const COSTO = { fecha: "2026-05-15", doc: "Planilla 3", importe: 850 };
const FINAL = { par: "A", cant_final: 10 };
it.each([
  ["después de verlo, queda", "metrado_final", FINAL, ["ana", "beto", "ana"], [FINAL], []],
  ["habiendo subido después, queda", "metrado_final", FINAL, ["beto", "ana"], [FINAL], []],
  ["sin haberlo visto, lo sabe", "metrado_final", FINAL, ["ana", "beto"], [], ["10"]],
  ["el costo queda", "costos", COSTO, ["ana", "beto", "ana"], [COSTO], []],
] as const)(
  "lo que dos escribieron igual no se va callado si uno lo deshace: %s",
  async (_, tabla, fila, suben, quedan, perdio) => {
    const { luego, alDia, ...personas } = await dosPersonas(sesion =>
      escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90 }),
    );
    const { ana, beto } = personas;
    luego(() => beto.sesion.guardarFilas(tabla, [{ id: "b", ...fila }]));
    luego(() => ana.sesion.guardarFilas(tabla, [{ id: "a", ...fila }]));
    for (const quien of suben) await luego(() => personas[quien].subir());
    luego(() => ana.sesion.deshacer());
    await alDia();
    expect(beto.sesion.db.listado(tabla)).toMatchObject(quedan);
    const perdidos = listarConflictos(beto.sesion).flatMap(({ campos }) => campos.map(c => c.perdio));
    expect(perdidos.filter(valor => valor === "10")).toEqual(perdio);
  },
);

it("lo que se rehace después de que otra persona juntara las dos filas queda, y ella lo sabe", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90 }),
  );
  luego(() => ana.sesion.guardarFilas("metrado_final", [{ id: "b", par: "A", cant_final: 19 }]));
  luego(() => beto.sesion.guardarFilas("metrado_final", [{ id: "a", par: "A", cant_final: 17 }]));
  await luego(ana.subir);
  luego(() => ana.sesion.deshacer());
  await luego(beto.subir);
  await luego(ana.subir);
  luego(() => ana.sesion.rehacer());
  await alDia();
  for (const { sesion } of [ana, beto])
    expect(sesion.db.listado("metrado_final")).toMatchObject([{ par: "A", cant_final: 19 }]);
  expect(listarConflictos(beto.sesion)).toMatchObject([{ campos: [{ perdio: "17" }] }]);
});

it("de la misma penalidad que registraron dos no se perdió quién la aprobó", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90 }),
  );
  for (const { sesion } of [ana, beto])
    luego(() => sesion.guardarFilas("penalidades", [{ ...PENALIDAD, monto: 300 }]));
  await alDia();
  expect(ana.sesion.db.listado("penalidades")).toHaveLength(1);
  expect([ana, beto].flatMap(({ sesion }) => listarConflictos(sesion))).toEqual([]);
});

const PENALIDAD = { tipo: "Otra penalidad", supuesto: "Sin casco", fecha: "2026-05-15" };
it.each([
  ["costos", COSTO, ["a", "c"], ["b"]],
  ["costos", COSTO, ["b", "c"], ["a"]],
  ["costos", COSTO, ["a", "d"], ["b", "c"]],
  ["penalidades", PENALIDAD, ["b", "c", "e"], ["a", "d"]],
] as const)(
  "las iguales que anotó una persona son otras tantas, aunque otra anotara también: %s %o %j %j",
  async (tabla, fila, deAna, deBeto) => {
    const suyas = { ana: deAna, beto: deBeto };
    for (const [primero, segundo, yaSubio] of [
      ["ana", "beto", false],
      ["beto", "ana", false],
      ["ana", "beto", true],
      ["beto", "ana", true],
    ] as const) {
      const { alDia, luego, ...personas } = await dosPersonas(sesion =>
        escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90 }),
      );
      const anotar = (quien: "ana" | "beto") => {
        for (const id of suyas[quien])
          luego(() => personas[quien].sesion.guardarFilas(tabla, [{ id, ...fila }]));
      };
      anotar(primero);
      if (yaSubio) await luego(personas[primero].subir);
      anotar(segundo);
      await luego(personas[primero].subir);
      await alDia();
      for (const { sesion } of [personas.ana, personas.beto])
        expect(sesion.db.listado(tabla)).toHaveLength(deAna.length);
    }
  },
);

it("la igual que anota quien ya subió otra queda, aunque la primera se juntara con la de otra persona", async () => {
  for (const [deAna, deBeto] of [
    ["a", "b"],
    ["b", "a"],
  ] as const) {
    const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
      escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90 }),
    );
    luego(() => ana.sesion.guardarFilas("costos", [{ id: deAna, ...COSTO }]));
    luego(() => beto.sesion.guardarFilas("costos", [{ id: deBeto, ...COSTO }]));
    await luego(ana.subir);
    luego(() => ana.sesion.guardarFilas("costos", [{ id: "c", ...COSTO }]));
    await luego(beto.subir);
    await alDia();
    for (const { db } of [ana.sesion, beto.sesion]) expect(db.listado("costos")).toHaveLength(2);
  }
});

it("la que otro quitó por una que aquí se quitaba a la vez por ella se lee, aunque haya otra igual", async () => {
  const { ana, beto, luego, alDia } = await dosPersonas(sesion =>
    escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90 }),
  );
  luego(() => ana.sesion.guardarFilas("costos", [{ id: "b", ...COSTO }]));
  luego(() => beto.sesion.guardarFilas("costos", [{ id: "a", ...COSTO }]));
  await luego(ana.subir);
  // Junta las dos, y no alcanza a subirlo.
  await luego(() => beto.subirACortes(3));
  luego(() => ana.sesion.guardarFilas("costos", [{ id: "c", ...COSTO }]));
  await alDia();
  expect(ana.sesion.db.listado("costos")).toHaveLength(1);
  expect(listarConflictos(ana.sesion)).toHaveLength(1);
});

it("de dos filas que se juntaron con la misma de otra persona se leen las dos pérdidas", async () => {
  const { ana } = await dosPersonas(sesion =>
    escribir(sesion, "penalidades", { id: "x", ...PENALIDAD, monto: 4 }),
  );
  const { db } = ana.sesion;
  const queda = db.obtener("penalidades", "x")!;
  for (const [monto, ms] of [
    [2, 1],
    [5, 2],
  ] as const)
    db.registrarConflicto(
      "penalidades",
      "x",
      queda,
      { ...queda, monto },
      null,
      fmtHlc(ms, 0, "ana1"),
      MOTIVO_REPETIDA,
    );
  const leidas = listarConflictos(ana.sesion).flatMap(({ campos }) => campos.map(c => c.perdio));
  expect(leidas.sort()).toEqual(["2", "5"]);
});
