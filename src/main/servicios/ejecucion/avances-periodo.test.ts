/*
 * Checks the progress sheet of a period from both sides: what periodoAvances reads out, and what
 * operarPeriodo stores for quantities, approvals and batches. Cases build their project with obra,
 * whose helpers share one sesion, and calcular runs again before each operation or reading, so a
 * step sees what the earlier ones wrote. Errors are checked together with the rows left behind, to
 * show that a refused change stores nothing. The last two tables cover the numbering of references
 * and the date picked inside a period.
 */
import { expect, it } from "vitest";
import { calcular, escribir, obraVacia } from "../presupuesto-de-prueba";
import { periodoAvances } from "./avances-periodo";
import { conSuPlanilla, fechaEnPeriodo, operarPeriodo } from "./avances-periodo-operar";
import { referencias } from "./referencias";
import { operarSustento } from "./sustentos-operar";

/**
 * When left out, estado and fecha take the defaults given in obra: a draft dated 10 April.
 */
type Avance = readonly [ref: string, par: string, cant: number | null, estado?: string, fecha?: string];

function obra(...avances: Avance[]) {
  const sesion = obraVacia();
  // With a start on 1 March and the cut-off at 2, April is the current period: rows dated in March
  // land in the previous quantity, those with the default date in the current one.
  escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, corte: 2 });
  // Both items have 100 units at a price of 10, so expected balances and amounts can be worked out
  // by head.
  for (const cod of ["A", "B"]) {
    const partida = { item: `01.${cod}`, cod, desc: cod, und: "m3" };
    escribir(sesion, "partidas", { ...partida, tipo: "Partida" });
    const aprobada = { estado: "Aprobado", doc: "Contrato 1", fecha: "2026-02-10" };
    escribir(sesion, "contrato", { id: cod, ...partida, ...aprobada, cbase: 100, pu: 10, origen: "Base" });
  }
  // The reference doubles as the id, so a case can use "AV-1" for either.
  for (const [ref, par, cant, estado = "Borrador", fecha = "2026-04-10"] of avances)
    escribir(sesion, "avances", { id: ref, ref, par, cant, estado, fecha, doc: "Planilla" });
  const operar = (op: string, datos: object = {}, rol: string | null = null) =>
    operarPeriodo(sesion, calcular(sesion), { op, ...datos }, rol);
  // The result is null only without a usable cut-off period, and the project above sets one.
  const hoja = () => periodoAvances(sesion, calcular(sesion))!;
  // Reads the stored rows, not the sheet, so it shows what an operation really wrote.
  const avancesDe = (par: string) =>
    sesion.db
      .listado("avances")
      .filter(avance => avance.par === par)
      .map(({ ref, cant, estado }) => [ref, cant, estado]);
  return { sesion, operar, hoja, avancesDe };
}

it("cada partida suma lo registrado, aprobado o no, y dice lo que se excede", () => {
  // AV-3 names its item in lower case and still adds to A: 60 in March, then 30 + 10.5 = 40.5 in
  // April, 100.5 in all, which is 0.5 over the 100 in force.
  const { hoja } = obra(
    ["AV-1", "A", 60, "Aprobado", "2026-03-10"],
    ["AV-2", "A", 30, "Aprobado"],
    ["AV-3", "a", 10.5],
    ["AV-4", "X", 1],
    ["AV-5", "B", -3],
  );
  const { per, lineas, sinPartida, borradores } = hoja();
  // The three drafts are AV-3, AV-4 and AV-5: the one whose item X is not in the contract counts
  // here too.
  expect([per, sinPartida, borradores]).toEqual([2, 1, 3]);
  expect(lineas).toMatchObject([
    {
      cod: "A",
      ant: 60,
      act: 40.5,
      acum: 100.5,
      saldo: -0.5,
      pct: 1.005,
      borr: 10.5,
      estado: "Aprobado y borrador",
    },
    { cod: "B", ant: 0, act: -3, saldo: 103, estado: "Borrador" },
  ]);
  expect(lineas.map(({ est }) => est)).toEqual([
    "Revisar: excede la cantidad vigente",
    "Revisar: el acumulado quedaría negativo",
  ]);
});

it("escribir la cantidad de una partida crea, cambia o borra su único avance", () => {
  // The two rows of B only occupy references, so the new one for A must continue with AV-3,
  // without zero padding.
  const { operar, avancesDe, sesion } = obra(["AV-1", "B", 1], ["AV-2", "B", 2]);
  const { id } = operar("cantidad", { cod: "A", cant: 5 });
  expect(avancesDe("A")).toEqual([["AV-3", 5, "Borrador"]]);
  // The second change acts on the row touched by the first, and both count as one changed advance.
  expect(
    operar("lote", {
      cambios: [
        { cod: "A", cant: 6 },
        { cod: "A", estado: "Aprobado" },
      ],
    }),
  ).toMatchObject({
    cambiados: 1,
    id,
  });
  expect(avancesDe("A")).toEqual([["AV-3", 6, "Aprobado"]]);
  expect(operar("cantidad", { cod: "A", cant: null })).toMatchObject({ cambiados: 1, borrado: id });
  // One undo takes back the deletion alone: the 6 and its approval, from the step before, must
  // still be there.
  sesion.deshacer();
  expect(avancesDe("A")).toEqual([["AV-3", 6, "Aprobado"]]);
});

it("el avance que se escribe donde se borró otro no lleva su foto; al deshacerlo, la foto sigue con el de antes", () => {
  const { operar, sesion } = obra();
  const { id } = operar("cantidad", { cod: "A", cant: 5 });
  // The photo is tied to its advance by table name and id. As the id is reused below, a photo left
  // behind would show up under the new advance.
  escribir(sesion, "adjuntos", { ref_tbl: "avances", ref_id: id!, nombre: "muro.jpg" });
  operar("cantidad", { cod: "A", cant: null });
  expect(operar("cantidad", { cod: "A", cant: 7 })).toMatchObject({ id });
  const fotos = () => sesion.db.listado("adjuntos").map(({ nombre }) => nombre);
  expect(fotos()).toEqual([]);
  // Two steps back: the first removes the 7 just written, the second reverts the deletion and
  // brings the photo with it.
  sesion.deshacer();
  sesion.deshacer();
  expect(fotos()).toEqual(["muro.jpg"]);
});

it("dos equipos que escriben la misma partida del mes tienen la misma fila, y al sincronizar no se suma", () => {
  // Two separate sessions with equal content play two computers that have not exchanged anything
  // yet.
  const equipos = [obra(["AV-1", "B", 1]), obra(["AV-1", "B", 1])];
  // Both must reach the same id on their own, so it cannot depend on chance or on the session.
  // With different ids, merging would leave two rows for one item and add 5 + 5.
  const escriben = (cod: string, cant: number | null = 5) => {
    const [id, suyo] = equipos.map(({ operar }) => operar("cantidad", { cod, cant }).id);
    expect(suyo).toBe(id);
    return id;
  };
  const id = escriben("A");
  // Moving the row to May leaves A without an advance in April while its id stays in use, so the
  // next write needs another one.
  for (const { sesion } of equipos) escribir(sesion, "avances", { id: id!, fecha: "2026-05-04" });
  // La que pasó a otro mes sigue siendo aquella; y la que se borró es la misma que vuelve.
  expect(escriben("A")).not.toBe(id);
  escriben("B", null);
  // AV-1 is an id set by the fixture, so getting it back shows that the deleted row's id is taken
  // up again.
  expect(escriben("B")).toBe("AV-1");
});

it("sin otro documento, un avance se sustenta con la planilla de su mes: el nuevo y el que pasa a otro", () => {
  const { sesion, operar } = obra(["AV-1", "B", 1]);
  const { id } = operar("cantidad", { cod: "A", cant: 5 });
  const fecha = "2026-05-04";
  // 4 May falls in period 3. The row written through the sheet changes to that month's document,
  // AV-1 keeps the "Planilla" it was stored with, an explicit "Acta 2" wins, and a new row without
  // a document receives one.
  expect(
    conSuPlanilla(sesion, [
      { id, fecha },
      { id: "AV-1", fecha },
      { id, fecha, doc: "Acta 2" },
      { id: "nuevo", par: "A", cant: 1, fecha },
    ]),
  ).toEqual([
    { id, fecha, doc: "Planilla de metrados ejecutados, período 3" },
    { id: "AV-1", fecha },
    { id, fecha, doc: "Acta 2" },
    { id: "nuevo", par: "A", cant: 1, fecha, doc: "Planilla de metrados ejecutados, período 3" },
  ]);
});

it("un lote crea varios avances con referencias seguidas, o ninguno", () => {
  const { operar, avancesDe } = obra();
  const cambios = [
    { cod: "A", cant: 1 },
    { cod: "B", cant: 2, estado: "Aprobado" },
  ];
  // The unknown item goes last, after two valid changes, so the empty list below proves that these
  // were not kept either.
  expect(() => operar("lote", { cambios: [...cambios, { cod: "X", cant: 1 }] })).toThrow(
    "no está en el contrato",
  );
  expect(avancesDe("A")).toEqual([]);
  expect(operar("lote", { cambios })).toMatchObject({ cambiados: 2 });
  // The second reference takes the first into account although both are created in the same batch.
  expect([avancesDe("A"), avancesDe("B")]).toEqual([
    [["AV-001", 1, "Borrador"]],
    [["AV-002", 2, "Aprobado"]],
  ]);
});

it("lo escrito en la hoja se valoriza en cuanto se aprueba", () => {
  const { sesion, operar } = obra();
  operar("cantidad", { cod: "A", cant: 5 });
  operar("aprobarTodo");
  const { avances, valorizacion } = calcular(sesion);
  expect(avances.map(({ val }) => val)).toEqual(["OK"]);
  // 5 units at a price of 10.
  expect(valorizacion.totalPeriodo).toBe(50);
});

it("la cantidad con planilla sale de ella", () => {
  const { sesion, operar, avancesDe } = obra();
  const { id } = operar("crear", { cod: "A" });
  // One row with cdir 8 sets the quantity to 8. From then on the figure belongs to those rows, and
  // typing another one directly is refused.
  operarSustento(sesion, { amb: "avance", reg: id, op: "guardar", filas: [{ cdir: 8 }] });
  expect(avancesDe("A")).toEqual([["AV-001", 8, "Borrador"]]);
  expect(() => operar("cantidad", { cod: "A", cant: 9 })).toThrow("edite la planilla");
});

// Each row gives the operation, its data, the role and a fragment of the expected message. In the
// supervisor's batch an allowed approval comes before the forbidden quantity, and B must remain a
// draft all the same.
it.each<[string, object, string | null, string]>([
  ["cantidad", { cod: "B", cant: 3 }, null, "tiene 2 avances en este período"],
  ["cantidad", { cod: "A", cant: "x" }, null, "Escriba una cantidad."],
  ["estado", { cod: "A", estado: "Aprobado" }, null, "no tiene avances en este período"],
  ["cantidad", { cod: "A", cant: 1 }, "supervisor", "El Supervisor solo aprueba"],
  [
    "lote",
    {
      cambios: [
        { cod: "B", estado: "Aprobado" },
        { cod: "A", cant: 1 },
      ],
    },
    "supervisor",
    "solo aprueba",
  ],
  ["estado", { cod: "A", per: 99 }, null, "El período del avance no es válido."],
])("%s %j (%s): %s", (op, datos, rol, mensaje) => {
  const { operar, avancesDe } = obra(["AV-1", "B", 1], ["AV-2", "B", 2]);
  expect(() => operar(op, datos, rol)).toThrow(mensaje);
  expect(avancesDe("B")).toEqual([
    ["AV-1", 1, "Borrador"],
    ["AV-2", 2, "Borrador"],
  ]);
});

it("el supervisor aprueba el período y deja lo observado en borrador", () => {
  // 101 exceeds the 100 in force, so A carries a remark and soloValidos skips it, while B is
  // approved.
  const { operar, avancesDe } = obra(["AV-1", "A", 101], ["AV-2", "B", 2]);
  const respuesta = operar("aprobarTodo", { soloValidos: true }, "supervisor");
  expect(respuesta).toEqual({ ok: true, cambiados: 1, omitidos: 1 });
  expect([avancesDe("A"), avancesDe("B")]).toEqual([[["AV-1", 101, "Borrador"]], [["AV-2", 2, "Aprobado"]]]);
  // Without soloValidos the remark no longer holds A back.
  expect(operar("aprobarTodo")).toMatchObject({ cambiados: 1, omitidos: 0 });
});

it("otro período que el de corte se opera sin moverlo; uno cerrado, no", () => {
  const { operar, sesion } = obra(["AV-1", "A", 1, "Borrador", "2026-03-10"]);
  // Here per picks the period for this one operation; the stored cut-off must stay at 2.
  expect(operar("estado", { cod: "A", estado: "Aprobado", per: 1 })).toMatchObject({ cambiados: 1 });
  expect(sesion.db.obtener("proyecto", "proyecto")?.corte).toBe(2);
  sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 1, estado: "Cerrado" }] }, {});
  expect(() => operar("cantidad", { cod: "B", cant: 1, per: 1 })).toThrow("El período 1 está cerrado");
});

// The next number follows the highest of its series, ignoring case: av-010 leads to AV-011. The
// more frequent prefix wins, so two P against one AV gives P-3, while one of each gives AV-002. A
// very long number does not count as part of the series.
it.each([
  [[], "AV-001"],
  [["AV-001", "AV-002", "av-010"], "AV-011"],
  [["P-1", "P-2", "AV-001"], "P-3"],
  [["P-9", "AV-001"], "AV-002"],
  [["AV-20260330123456789"], "AV-001"],
])("tras %j va %s", (refs, siguiente) =>
  expect(referencias(obra(...refs.map((ref): Avance => [ref, "A", 1])).sesion, "avances")()).toBe(siguiente),
);

// The day is kept within April and never goes past the end or completion date: with 20 April and
// 12 April given, the 12th wins. An end in May changes nothing, as the period closes on the 30th.
it.each([
  ["2026-03-01", null, null, "2026-04-01"],
  ["2026-04-15", null, null, "2026-04-15"],
  ["2026-04-15", null, "2026-04-12", "2026-04-12"],
  ["2026-05-15", "2026-04-20", "2026-04-12", "2026-04-12"],
  ["2026-05-15", "2026-05-20", null, "2026-04-30"],
])("hoy %s, con fin %s y culminación %s: %s", (hoy, fin, culminacion, fecha) =>
  expect(fechaEnPeriodo({ ini: "2026-04-01", fin: "2026-04-30" }, hoy, { fin, culminacion })).toBe(fecha),
);
