import { existsSync, rmSync } from "node:fs";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import type { ObraSesion } from "../../db/sesion";
import { valorizacionesMayores } from "../../servicios/contrato/mayores-valorizaciones";
import { abrirObra, type Tablas } from "../obra-de-prueba";
import { PuenteMotor } from "../puente";
import { sugerirIo } from "./indices-base";

const ANA = { usuario: "Ana", fecha: "2024-04-05" };
let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

function abrir(tablas: Tablas = {}): { sesion: ObraSesion; puente: PuenteMotor } {
  const sesion = abrirObra(ctx, tablas);
  const puente = new PuenteMotor(
    sesion,
    () => {},
    () => "2024-04-05",
  );
  return { sesion, puente };
}
const conProyecto = (campos: NonNullable<Tablas["proyecto"]>[0]) => abrir({ proyecto: [campos] });
const importes = ({ db }: ObraSesion) =>
  db.listado("cierres").map(({ per, estado, v, k, reaj, neto }) => [per, estado, v, k, reaj, neto]);

describe("cerrar el mes", () => {
  it("se cierra, se reabre y vuelve a cerrarse con los mismos importes", () => {
    const { sesion, puente } = abrir();
    // 30 × 50.00 + 33.333 × 33.33 = 2610.99; con 10 % y 5 %, 3002.64. K = 0.6 × 210/200 + 0.4 × 102/100.
    const cerrado = [[1, "Cerrado", 3002.64, 1.038, 114.1, 3309.97]];
    expect(puente.cerrarPeriodo(ANA)).toMatchObject({ ok: true, per: 1 });
    expect(puente.resultado().calendario[0]!.estado).toBe("Cerrado");
    expect(importes(sesion)).toEqual(cerrado);
    expect(puente.reabrirUltimo({ ...ANA, motivo: "Metrado" })).toMatchObject({ ok: true });
    expect([importes(sesion), sesion.db.listado("cierre_detalle")]).toEqual([[], []]);
    expect(puente.cerrarPeriodo(ANA).ok).toBe(true);
    expect(importes(sesion)).toEqual(cerrado);
  });

  it.each<[string, Tablas, string, string?]>([
    [
      "sin período de corte",
      { proyecto: [{ corte: null }] },
      "Elija el período de corte (1 a 36) en la barra de períodos.",
    ],
    [
      "con K fuera de rango, aunque también lo impida el régimen",
      {
        proyecto: [{ regimen: "Ley 32069", pen_igv: "Antes del IGV" }],
        reajuste_indice: [
          { num: 1, per: 1, valor: 210 },
          { num: 2, per: 1, valor: 1000 },
        ],
      },
      "K del período 1 = 4.630, fuera del rango esperado (0.500 a 2.000). Revise que el índice base y los índices del período estén en la misma base (1992 o diciembre 2025 = 100) y en el mes que corresponde.",
    ],
    [
      "con la penalidad antes del IGV en una obra pública",
      { proyecto: [{ regimen: "Ley 32069", pen_igv: "Antes del IGV" }] },
      "No se puede cerrar el período: En Proyecto elija Después del IGV para las penalidades de esta obra pública.",
    ],
    [
      "con la obra terminada y sin los planos post construcción",
      {
        proyecto: [{ regimen: "Ley 32069" }],
        avances: [
          { ref: "1", fecha: "2024-03-20", par: "A", cant: 100, estado: "Aprobado", doc: "Planilla" },
          { ref: "2", fecha: "2024-03-20", par: "B", cant: 200, estado: "Aprobado", doc: "Planilla" },
        ],
      },
      expect.stringContaining("Último período: registre en Recepción los planos post construcción"),
    ],
  ])("se niega %s", (_, tablas, mensaje) => {
    const { sesion, puente } = abrir(tablas);
    expect(puente.cerrarPeriodo(ANA)).toMatchObject({ ok: false, mensaje });
    expect(importes(sesion)).toEqual([]);
  });

  it("conserva los mayores costos aprobados del período como se presentaron, hasta que se reabre", () => {
    const mcd = (cod: string, per: number, estado: string) => ({
      cod,
      per,
      estado,
      ampliacion: "AP-01",
      concepto: "Guardianía",
    });
    const gasto = (mcd: string) => ({ mcd, doc: "F-1", fecha: "2024-03-10", monto: 100 });
    const { sesion, puente } = abrir({
      ampliaciones: [{ cod: "AP-01", estado: "Aprobada", dias_apr: 5 }],
      mcd: [mcd("MCD-01", 1, "Aprobado"), mcd("MCD-02", 1, "Presentado"), mcd("MCD-03", 2, "Aprobado")],
      mcd_comprobantes: ["MCD-01", "MCD-02", "MCD-03"].map(gasto),
    } as Tablas);
    const montos = () =>
      valorizacionesMayores(sesion, puente.resultado(), "2024-04-05").map(({ numero, monto }) => [
        numero,
        monto,
      ]);
    expect(puente.cerrarPeriodo(ANA).ok).toBe(true);
    const { valorizaciones, mcd: guardados } = JSON.parse(sesion.db.listado("cierres")[0]!.bases_fad!)[
      "~mayores"
    ];
    expect([valorizaciones, guardados].map(filas => filas.map(({ cod }: { cod: string }) => cod))).toEqual([
      ["MCD-01"],
      ["MCD-01"],
    ]);

    sesion.editarVarias("Editar", [
      {
        tabla: "mcd_comprobantes",
        filas: sesion.db.listado("mcd_comprobantes").map(({ id }) => ({ id, monto: 70 })),
      },
    ]);
    expect(montos()).toEqual([
      [1, 100],
      [null, 70],
      [2, 70],
    ]);
    puente.reabrirUltimo({ ...ANA, motivo: "Metrado" });
    expect(montos()).toEqual([
      [1, 70],
      [null, 70],
      [2, 70],
    ]);
  });
});

it("un mayor costo sin importe al cerrar se valoriza cuando se completa", () => {
  const { sesion, puente } = abrir({
    ampliaciones: [{ cod: "AP-01", estado: "Aprobada", dias_apr: 5 }],
    mcd: [{ cod: "MCD-01", per: 1, estado: "Aprobado", ampliacion: "AP-01", concepto: "Guardianía" }],
  });
  expect(puente.cerrarPeriodo(ANA).ok).toBe(true);
  sesion.guardarFilas("mcd_comprobantes", [{ mcd: "MCD-01", doc: "F-1", fecha: "2024-03-10", monto: 100 }]);
  expect(valorizacionesMayores(sesion, puente.resultado(), "2024-04-05")).toMatchObject([
    { numero: 1, monto: 100, tot: 118 },
  ]);
});

describe("reabrir", () => {
  it("no, mientras la valorización esté presentada", () => {
    const { puente } = abrir({ val_estado: [{ per: 1, estado: "Presentada" }] });
    puente.cerrarPeriodo(ANA);
    expect(puente.reabrirUltimo({ ...ANA, motivo: "Metrado" })).toMatchObject({
      ok: false,
      mensaje: expect.stringContaining("del período 1 está presentada ante el cliente: no se reabre."),
    });
  });

  it("no otro período, si el que se quiso reabrir ya lo reabrió otro equipo", () => {
    const { sesion, puente } = abrir();
    puente.cerrarPeriodo(ANA);
    const pedida = puente.reabrirUltimo({ ...ANA, motivo: "Metrado", per: 2 });
    expect(pedida).toMatchObject({ ok: false, mensaje: expect.stringContaining("No se reabrió ninguno") });
    expect(importes(sesion)).toHaveLength(1);
  });

  it("un cierre de la versión 1, solo tras ver qué cambia", () => {
    const { sesion, puente } = conProyecto({ version_calculo: "1" });
    puente.cerrarPeriodo(ANA);
    const migrada = puente.migrarVersion2(ANA);
    expect(migrada.ok && existsSync(migrada.respaldo!)).toBe(true);
    const pedida = puente.reabrirUltimo({ ...ANA, motivo: "Metrado" });
    // El índice de abril, que la migración corrió a marzo: 0.6 × 215/200 + 0.4 × 103/100.
    const cambios = "K 1.038 → 1.057, reajuste 114.10 → 171.15, neto 3,309.97 → 3,370.56. ";
    expect(pedida).toMatchObject({ ok: false, confirmar: expect.stringContaining(cambios) });
    expect(importes(sesion)).toHaveLength(1);

    expect(puente.reabrirUltimo({ ...ANA, motivo: "Metrado", confirmado: true }).ok).toBe(true);
    const { detalle } = sesion.db.listado("registro").at(-1)!;
    expect(detalle).toContain("Metrado · Cierre de la versión 1 (obra migrada)");
    expect(detalle!.length).toBeLessThanOrEqual(500);
  });
});

describe("la fórmula del presupuesto pasa al reajuste", () => {
  const presupuesto: Tablas = {
    proyecto: [{ fecha_ppto: "2025-12-15", base_io: "2025", ppto_antig_meses: 1 }],
    recursos: [
      { cod: "MT1", desc: "Cemento", tipo: "Material", und: "m3", precio: 40, iu: "21" },
      { cod: "MO1", desc: "Peón", tipo: "Mano de obra", und: "hh", precio: 10, iu: "47" },
    ],
    polinomica: [
      { iu: "21", mono: 1 },
      { iu: "47", mono: 2 },
      { iu: "39", mono: 3 },
    ],
    apu: [
      { par: "A", rec: "MT1", met: "Cantidad", cant: 1 },
      { par: "A", rec: "MO1", met: "Cantidad", cant: 1 },
      { par: "B", rec: "MT1", met: "Cantidad", cant: 1 },
    ],
    reajuste_monomio: [],
    reajuste_indice: [],
  };

  it("con los índices base de su fecha", () => {
    const { sesion, puente } = abrir(presupuesto);
    const r = puente.copiarPolinomica({ ...ANA, indice: () => null });
    expect(r).toMatchObject({ ok: true, mensaje: expect.stringContaining("con el índice de 12/2025") });
    const monomios = sesion.db.listado("reajuste_monomio").filter(({ iu }) => iu);
    expect(monomios.length).toBeGreaterThan(1);
    expect(new Set(monomios.map(({ io }) => io))).toEqual(new Set([100]));
  });

  it("y si el presupuesto cambió después, al aprobarlo se dice que ya no es la suya", () => {
    const alAprobar = (precio: number) => {
      const { sesion, puente } = abrir({ ...presupuesto, contrato: [], programa: [], avances: [] });
      puente.copiarPolinomica(ANA);
      const peon = sesion.db.listado("recursos").find(({ cod }) => cod === "MO1")!;
      sesion.guardarFilas("recursos", [{ id: peon.id, precio }]);
      return puente.aprobarContrato({ ...ANA, doc: "Contrato 015" }).mensaje.includes("versión anterior");
    };
    expect([alAprobar(10), alAprobar(30)]).toEqual([false, true]);
  });

  it("pero no sin fecha del presupuesto ni con períodos cerrados", () => {
    expect(conProyecto({ fecha_ppto: null }).puente.copiarPolinomica(ANA)).toMatchObject({
      ok: false,
      detalle: "Sin fecha del presupuesto",
    });
    const { puente } = abrir();
    puente.cerrarPeriodo(ANA);
    expect(puente.copiarPolinomica({ ...ANA, reemplazar: true })).toMatchObject({
      ok: false,
      mensaje: expect.stringMatching(/^Hay períodos cerrados: la fórmula polinómica/),
    });
  });

  it.each([
    ["2025-12-15", "2025", { io: null }, 100],
    ["2025-12-15", "1992", { io: null }, 512.5],
    ["2026-02-01", "2025", { io: null }, 512.5],
    ["2026-02-01", "1992", { io: null }, null],
    ["2025-12-15", "2025", { io: 0 }, 0],
    [null, "2025", { io: null }, null],
  ])("con presupuesto del %s y base %s, %o queda en %s", (fecha_ppto, base_io, monomio, io) => {
    const fila = { id: "m", ord: 1, iu: "21", ...monomio };
    sugerirIo([fila], { fecha_ppto, base_io, area_iu: 1, area_iu25: "2" }, () => 512.5);
    expect(fila.io).toBe(io);
  });
});

describe("aprobar el presupuesto como contrato", () => {
  const aprobar = (campos: NonNullable<Tablas["proyecto"]>[0]) => {
    const { sesion, puente } = abrir({ contrato: [], programa: [], avances: [], proyecto: [campos] });
    return { sesion, r: puente.aprobarContrato({ ...ANA, doc: "Contrato 015" }) };
  };

  it("copia las partidas con su precio", () => {
    const { sesion, r } = aprobar({});
    expect(r.ok).toBe(true);
    expect(sesion.db.listado("contrato").map(({ cod, cbase, pu }) => [cod, cbase, pu])).toEqual([
      ["A", 100, 50],
      ["B", 200, 33.33],
    ]);
  });

  it.each([
    ["Contrato N° 016", "016 2024-03-02"],
    ["Resolución 123", "015 2024-02-01"],
  ])("corregido el presupuesto y aprobado otra vez con %s, Proyecto dice %s", (doc, esperado) => {
    const { sesion, puente } = abrir({ contrato: [], programa: [], avances: [] });
    puente.aprobarContrato({ ...ANA, doc: "Contrato N° 015", fechaDoc: "2024-02-01" });
    const filas = sesion.db.listado("contrato").map(({ id }) => id);
    sesion.borrarFilas("contrato", filas);
    puente.aprobarContrato({ ...ANA, doc, fechaDoc: "2024-03-02" });
    const { contrato_num, contrato_fecha } = sesion.db.obtener("proyecto", "proyecto")!;
    expect(`${contrato_num} ${contrato_fecha}`).toBe(esperado);
  });

  it("lleva al contrato los gastos generales del presupuesto, también cuando se corrige y se aprueba otra vez", () => {
    const { sesion, puente } = abrir({
      ...{ contrato: [], programa: [], avances: [] },
      // El porcentaje que tenía antes de desagregarlos.
      proyecto: [{ gg_modo: "Desagregado", gg: 0.1 }],
      gg_desagregado: [{ tipo: "Fijo", desc: "Oficina", und: "glb", cant: 1, pu: 1234.56 }],
    });
    const [partida] = sesion.db.listado("partidas").filter(({ cod }) => cod === "A");
    const aprobados = [100, 250].map(metd => {
      sesion.guardarFilas("partidas", [{ id: partida!.id, metd }]);
      const filas = sesion.db.listado("contrato").map(({ id }) => id);
      sesion.borrarFilas("contrato", filas);
      expect(puente.aprobarContrato({ ...ANA, doc: "Contrato 015" }).ok).toBe(true);
      return puente.resultado().presupuesto.original.gg;
    });
    expect(aprobados).toEqual([1234.56, 1234.56]);
  });

  it("exige antes lo que el contrato necesita", () => {
    expect(aprobar({ regimen: null, fecha_ppto: null }).r).toMatchObject({
      ok: false,
      mensaje:
        "Antes de aprobar el presupuesto como contrato, registre en Proyecto el régimen del contrato y la fecha del presupuesto («Costo al»).",
    });
    expect(aprobar({ gg_modo: "Desagregado" }).r).toMatchObject({
      ok: false,
      mensaje: expect.stringContaining("complete el desagregado de gastos generales ("),
    });
  });

  it("no exige el desagregado general si cada subpresupuesto lleva su tasa", () => {
    const { sesion, puente } = abrir({
      ...{ contrato: [], programa: [], avances: [] },
      proyecto: [{ gg_modo: "Desagregado", pie_modo: "Pie por subpresupuesto" }],
      subpresupuestos: [{ cod: "001", desc: "Puente", formula: "F1", gg_pct: 0.1, ut_pct: 0.05 }],
    });
    const partidas = sesion.db.listado("partidas").map(({ id }) => ({ id, subp: "001" }));
    sesion.guardarFilas("partidas", partidas);
    expect(puente.aprobarContrato({ ...ANA, doc: "Contrato 015" })).toMatchObject({ ok: true });
  });
});
