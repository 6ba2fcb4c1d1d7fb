/*
 * Checks how a regularización travels from a closed period whose index changed to the later period
 * that collects it: it is proposed, written to `regularizaciones`, then applied to the Calendario.
 * The first test walks the whole path with the real engine. The later groups feed hand-made
 * calendars or tables to one step at a time, mostly to pin down refusals and messages. All of them
 * share one context, and the tests here open their own obra on it, except the shared one, which
 * goes through `dosPersonas`.
 */
import { rmSync } from "node:fs";
import { compute } from "@marevia/engine/compute";
import { closePeriod } from "@marevia/engine/ops/cierres";
import type { FilaCalendario } from "@marevia/engine/tipos";
import { afterAll, beforeAll, describe, expect, it, test } from "vitest";
import { dosPersonas } from "../../../../pruebas/dos-personas";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import { armarInput } from "../entrada";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { imputacionSinTabla, regularizacionesPorOrigen } from "./regularizaciones";
import { bloqueoRegularizaciones } from "./regularizaciones-controles";
import { aplicarRegularizaciones, proponerRegularizaciones } from "./regularizaciones-operar";

/**
 * Assigned in `beforeAll`, so it is still undefined while the `describe` bodies are being
 * collected. The helpers below read it inside functions that run with the tests.
 */
let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
// `ctx` is read when the hook runs, not when it is registered; `force` keeps a missing folder from
// failing the cleanup.
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

/**
 * A fixed day, because it ends up in the `fecha` of the proposed rows and is compared below.
 */
const HOY = "2024-06-30";
/**
 * The consent. Without it, a proposal that has something to write returns `ok: false` with the
 * text to confirm.
 */
const SI = { confirmado: true };

// The order matters: period 1 closes with a provisional index, and the index changes afterwards.
// The difference between the coefficient kept by the closing and the current one is what gets
// proposed.
test("lo que cambian los índices definitivos se propone, se aplica y el motor lo da por cobrado", () => {
  const sesion = abrirObra(ctx, { reajuste_tipo: [{ per: 1, tipo: "Provisional" }] });
  // The input is rebuilt from the session on each call, so a result taken before a write does not
  // show it. That is why the calls below ask for a new one.
  const calcular = () => compute(armarInput(sesion), { hoy: HOY });
  const cierre = closePeriod(armarInput(sesion), 1, { fecha: "2024-04-05T10:00:00-05:00", usuario: "Rosa" });
  if (!cierre.ok) throw new Error(cierre.detalle);
  sesion.aplicarOperacion("Cerrar", cierre.upserts, cierre.deletes);

  const indice = sesion.db.listado("reajuste_indice").find(({ per, num }) => per === 1 && num === 1)!;
  sesion.db.escribir("reajuste_indice", { id: indice.id, valor: 230 });
  sesion.db.escribir("reajuste_tipo", { id: sesion.db.listado("reajuste_tipo")[0]!.id, tipo: "Definitivo" });
  sesion.db.escribir("proyecto", { id: "proyecto", corte: 2 });

  expect(proponerRegularizaciones(sesion, calcular(), HOY)).toEqual({
    ok: false,
    confirmar:
      "Se agrega una regularización en Regularizaciones, que se cobra en la valorización N° 2: P1 = 180.16 (con los índices definitivos, según contrato). Después use «Aplicar al Calendario».",
  });
  // Asking for consent must leave the table empty.
  expect(sesion.db.contar("regularizaciones")).toBe(0);

  // Si la paga la liquidación, no queda nada que proponer.
  const enLaLiquidacion = (reg_final: number | null) =>
    sesion.db.escribir("proyecto", { id: "proyecto", reg_final });
  // With the pending amount paid in full by the liquidación, `porRegularizar` gives 0.
  // `registrada` becomes 180.16 - 0 and `cobro` names the liquidación, although the table has no
  // rows.
  enLaLiquidacion(180.16);
  expect(proponerRegularizaciones(sesion, calcular(), HOY)).toEqual({
    ok: true,
    mensaje: "No hay regularizaciones pendientes.",
  });
  expect(regularizacionesPorOrigen(sesion, calcular())).toMatchObject([
    { registrada: 180.16, cobro: "liquidación", dif: 0 },
  ]);
  // Takes the payment back, so that P1 is pending again for the confirmed proposal.
  enLaLiquidacion(null);

  expect(proponerRegularizaciones(sesion, calcular(), HOY, SI)).toEqual({
    ok: true,
    mensaje:
      "Regularizaciones propuestas para la valorización N° 2: P1 = 180.16. Use «Aplicar al Calendario» para cobrarlas.",
  });
  // The proposal has filled the table but not the Calendario, so 180.16 is compared with 0.00 and
  // period 2 cannot close yet.
  expect(bloqueoRegularizaciones(sesion, calcular())).toBe(
    "La regularización de P2 en Reajuste (180.16) no coincide con el Calendario (0.00). Revise Reajuste y use «Aplicar al Calendario» antes de cerrar.",
  );

  expect(aplicarRegularizaciones(sesion, SI)).toEqual({
    ok: true,
    mensaje: "Regularizaciones aplicadas al Calendario.",
  });
  // Computed after applying: the engine now reads the amount from the Calendario and leaves
  // nothing pending for P1.
  const r = calcular();
  expect(r.calendario[1]).toMatchObject({ rregm: 180.16, rreg: 180.16 });
  expect(regularizacionesPorOrigen(sesion, r)).toEqual([
    {
      per: 1,
      mes: "Mar-24",
      tipoCierre: "Provisional",
      tipoActual: "Definitivo",
      kCierre: 1.038,
      kVigente: 1.098,
      sugerida: 180.16,
      registrada: 180.16,
      cobro: "2",
      pendiente: 0,
      dif: 0,
    },
  ]);
  expect(bloqueoRegularizaciones(sesion, r)).toBeNull();
});

type Fila = Partial<FilaCalendario>;
/**
 * A closed row with its suggested amount (`rsug`) and what is still pending of it (`rsugp`).
 * `rreg` is what a closed period collected; open rows use `rregm` instead, as P3 does below.
 */
const cerrada = (per: number, rsug: number, rsugp: number, mas: Fila = {}): Fila => ({
  per,
  estado: "Cerrado",
  rsug,
  rsugp,
  rreg: 0,
  ...mas,
});

describe("lo ya cobrado se atribuye a su origen", () => {
  // Turns the nested maps into plain pairs that can be compared, and lets null through, which
  // means the origin cannot be known.
  const imputar = (...calendario: Fila[]) => {
    const imputacion = imputacionSinTabla(resultadoDePrueba({ calendario }));
    return imputacion && [...imputacion].map(([per, cobros]) => [per, Object.fromEntries(cobros)]);
  };
  // First case: P3 pays 100, P1 gives its 60 and P2 the other 40, leaving 0 and 30 as `rsugp`
  // says. Second: -10 matches neither sign, so it goes to P2, whose 70 becomes 80. Third: P1 gives
  // 40 and keeps 20, but the engine says 0, so the answer is null.
  test.each<[string, Fila[], unknown]>([
    [
      "del más antiguo al último",
      [cerrada(1, 60, 0), cerrada(2, 70, 30), { per: 3, rregm: 100 }],
      [
        [1, { 3: 60 }],
        [2, { 3: 40 }],
      ],
    ],
    [
      "lo de signo contrario va al último",
      [cerrada(1, 60, 60), cerrada(2, 70, 80), { per: 3, rregm: -10 }],
      [
        [1, {}],
        [2, { 3: -10 }],
      ],
    ],
    [
      "y no se inventa cuando el motor lo repartió de otro modo",
      [cerrada(1, 60, 0), cerrada(2, -20, 0), { per: 3, rregm: 40 }],
      null,
    ],
  ])("%s", (_, calendario, esperado) => expect(imputar(...calendario)).toEqual(esperado));
});

/**
 * Both closings are provisional, and the second collected 25. The tests on what was already
 * collected depend on that amount.
 */
const CERRADOS: Tablas["cierres"] = [1, 2].map(per => ({
  per,
  estado: "Cerrado",
  tipoidx: "Provisional",
  rreg: per === 2 ? 25 : 0,
}));
const definitivos = (...periodos: number[]): Tablas["reajuste_tipo"] =>
  periodos.map(per => ({ per, tipo: "Definitivo" }));

// `tablas` is spread last, so a case can replace the closings or the definitive types; `np` is 4
// unless `config` changes it.
describe("proponer", () => {
  const proponer = (tablas: Tablas, calendario: Fila[], config = {}, pedido = {}) =>
    proponerRegularizaciones(
      abrirObra(ctx, { cierres: CERRADOS, reajuste_tipo: definitivos(1, 2), ...tablas }),
      resultadoDePrueba({ config: { np: 4, ...config }, calendario }),
      HOY,
      pedido,
    );

  // Consent is given here, yet the answer is just a message. In the last case `np` is 2 and both
  // periods are closed, so 60 + 1200 = 1,260.00 has no period left to collect it.
  it.each<[string, Tablas, Fila[], object, string]>([
    ["sin pendientes", {}, [], {}, "No hay regularizaciones pendientes."],
    [
      "con índices todavía provisionales",
      { reajuste_tipo: [] },
      [cerrada(1, 60, 60), cerrada(2, 5, 5)],
      {},
      "Los períodos 1, 2 siguen con índices provisionales: complete los definitivos en Reajuste y vuelva a proponer.",
    ],
    [
      "sin otra valorización en que cobrar",
      {},
      [cerrada(1, 60, 60), cerrada(2, 1200, 1200)],
      { np: 2 },
      "Todos los períodos están cerrados: la regularización pendiente (1,260.00, P1, P2) se registra en la liquidación («Regularización de reajuste en la liquidación» de Proyecto).",
    ],
  ])("%s no escribe nada", (_, tablas, calendario, config, mensaje) =>
    expect(proponer(tablas, calendario, config, SI)).toEqual({ ok: true, mensaje }),
  );

  // These refusals are thrown, not returned as a message; `toThrow` accepts a part of the text.
  it.each<[Tablas["proyecto"], string]>([
    [[{ reaj: "No" }], "La obra no tiene reajuste por fórmula polinómica (Proyecto)."],
    [
      [{ reaj_momento: "En la liquidación" }],
      "Con el reajuste en la liquidación, las regularizaciones entran solas",
    ],
  ])("se niega con %o", (proyecto, mensaje) => expect(() => proponer({ proyecto }, [])).toThrow(mensaje));

  // The row with origin 9 keeps the table from being empty, so nothing is attributed from the
  // Calendario.
  it("el período de corte cerrado no cobra: lo hace el siguiente al último cierre", () =>
    expect(
      proponer({ proyecto: [{ corte: 2 }], regularizaciones: [{ origen: 9 }] }, [cerrada(1, 60, 60)]),
    ).toEqual({
      ok: false,
      confirmar: expect.stringContaining("que se cobra en la valorización N° 3: P1 = 60.00"),
    }));

  // P2 ya cobró 25 de P1 sin anotarlo en la tabla.
  const COBRADO = [cerrada(1, 60, 35), cerrada(2, 0, 0, { rreg: 25 })];

  // The Calendario says P2 collected 25 and its closing says 20, so a row of 25 would contradict a
  // closed period. No consent is passed, which shows that the check comes first.
  it("si no suma lo que cobró el cierre, se rechaza antes de pedir el consentimiento", () =>
    expect(() => proponer({ cierres: CERRADOS!.map(f => ({ ...f, rreg: 20 })) }, COBRADO)).toThrow(
      "El período 2 está cerrado: la regularización de ese período no se agrega",
    ));

  // Of P1's 60, 25 were collected in period 2 and 35 remain for period 3. The 25 are recorded
  // without a date and survive the undo, because they describe a collection that already happened.
  it("primero anota lo que un cierre ya cobró, y deshacer quita solo lo propuesto", () => {
    const sesion = abrirObra(ctx, { cierres: CERRADOS, reajuste_tipo: definitivos(1, 2) });
    const r = resultadoDePrueba({ config: { np: 4 }, calendario: COBRADO });
    expect(proponerRegularizaciones(sesion, r, HOY)).toEqual({
      ok: false,
      confirmar:
        "Se agrega una regularización en Regularizaciones, que se cobra en la valorización N° 3: P1 = 35.00 (con los índices definitivos, según contrato). Antes se registra con su período de origen la ya cobrada en el Calendario. Después use «Aplicar al Calendario».",
    });
    proponerRegularizaciones(sesion, r, HOY, SI);
    expect(
      sesion.db.listado("regularizaciones").map(f => [f.origen, f.cobro, f.monto, f.fecha, f.doc]),
    ).toEqual([
      [1, 2, 25, null, "Cobrada en la valorización N° 2"],
      [1, 3, 35, HOY, "Propuesta: índices definitivos"],
    ]);
    sesion.deshacer();
    expect(sesion.db.listado("regularizaciones").map(f => f.monto)).toEqual([25]);
  });

  // The row of 25 points at a closed period, and uploading it must bring no rejections.
  it("en una obra compartida, la nube admite lo que un cierre ya cobró", async () => {
    const { ana } = await dosPersonas(({ db }) => {
      db.escribir("proyecto", { id: "proyecto", inicio: "2024-01-01", corte: 3, reaj: "Sí" });
      for (const fila of definitivos(1, 2)!) db.escribir("reajuste_tipo", fila);
      db.transaccion(() => CERRADOS!.map(fila => db.escribir("cierres", fila)));
    });
    const r = resultadoDePrueba({ config: { np: 4 }, calendario: COBRADO });
    proponerRegularizaciones(ana.sesion, r, HOY, SI);
    expect((await ana.subir()).rechazos).toEqual([]);
    expect(ana.sesion.db.listado("regularizaciones").map(f => f.monto)).toEqual([25, 35]);
  });
});

describe("aplicar al Calendario", () => {
  const aplicar = (regularizaciones: Tablas["regularizaciones"], rregm?: number) => {
    // `adirm` is a witness: its 7 must still be there after `rregm` is rewritten.
    const calendario_manual = rregm === undefined ? [] : [{ per: 3, rregm, adirm: 7 }];
    const sesion = abrirObra(ctx, { cierres: CERRADOS, regularizaciones, calendario_manual });
    const respuesta = aplicarRegularizaciones(sesion, SI);
    return [respuesta, sesion.db.listado("calendario_manual").map(f => [f.per, f.rregm, f.adirm])];
  };
  const hecho = (mensaje: string) => ({ ok: true, mensaje });

  // 10.1 + 20.2 replaces the 50 with 30.3. With an empty table the 50 becomes 0 but the row stays,
  // and when the Calendario already holds 30.3 the answer says so.
  it("suma lo de cada período, conserva los demás montos y borra lo que nada respalda", () => {
    const partes = [
      { origen: 1, cobro: 3, monto: 10.1 },
      { origen: 2, cobro: 3, monto: 20.2 },
    ];
    const aplicadas = hecho("Regularizaciones aplicadas al Calendario.");
    expect(aplicar(partes, 50)).toEqual([aplicadas, [[3, 30.3, 7]]]);
    expect(aplicar([], 50)).toEqual([aplicadas, [[3, 0, 7]]]);
    expect(aplicar(partes, 30.3)[0]).toEqual(
      hecho("El Calendario ya tiene las regularizaciones registradas."),
    );
  });

  // An empty table is refused here because there is no amount in the Calendario to clear either.
  // In the last case 30 + 1 = 31 does not match the 25 that period 2 collected; the row without
  // origin appears as "—".
  it.each<[Tablas["regularizaciones"], string]>([
    [[], "Registre primero las regularizaciones"],
    [[{ origen: 1, monto: 5 }], "Indique en qué período se cobra cada regularización."],
    [
      [
        { origen: 1, cobro: 2, monto: 30 },
        { cobro: 2, monto: 1 },
      ],
      "La regularización del período 1, — se cobra en el período 2, que está cerrado (su valorización cobró 25.00 de regularización, no 31.00). Elija un período abierto.",
    ],
  ])("se niega con %o", (filas, mensaje) => expect(() => aplicar(filas)).toThrow(mensaje));

  // The 25 equals what closing 2 collected, so it is accepted and no manual row is created.
  it("lo que ya cobró un cierre no cambia nada", () =>
    expect(aplicar([{ origen: 1, cobro: 2, monto: 25 }])).toEqual([
      hecho("Las regularizaciones registradas ya se cobraron en períodos cerrados."),
      [],
    ]));
});
