import { rmSync } from "node:fs";
import * as motor from "@marevia/engine/compute";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../db/apertura";
import type { ObraSesion } from "../db/sesion";
import { RETARDO_MS } from "./motor";
import { abrirObra } from "./obra-de-prueba";
import { PuenteMotor } from "./puente";

vi.mock("@marevia/engine/compute", { spy: true });

let ctx: ContextoSesion & { raiz: string };
let sesion: ObraSesion;
let puente: PuenteMotor;
let hoy: string;
const alListo = vi.fn();
const calculos = () => vi.mocked(motor.compute).mock.calls.length;
const avance = (n = 0) => sesion.db.listado("avances")[n]!;
const editar = (cant: number) => sesion.guardarFilas("avances", [{ id: avance().id, cant }]);

beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));
beforeEach(() => {
  vi.useFakeTimers();
  sesion = abrirObra(ctx);
  hoy = "2024-04-05";
  puente = new PuenteMotor(sesion, alListo, () => hoy);
  sesion.on("cambio", () => puente.programar());
  puente.recalcular();
  vi.clearAllMocks();
});
afterEach(async () => {
  puente.cancelar();
  await sesion.cerrar();
  vi.useRealTimers();
});

describe("cuándo se recalcula", () => {
  it("una ráfaga de cambios, una sola vez tras el último", () => {
    for (let n = 1; n <= 10; n++) {
      editar(n);
      vi.advanceTimersByTime(100);
    }
    expect(calculos()).toBe(0);
    vi.advanceTimersByTime(RETARDO_MS - 100);
    expect([calculos(), alListo.mock.calls.length]).toEqual([1, 1]);
    vi.advanceTimersByTime(1000);
    expect(calculos()).toBe(1);
  });

  it("quien lo necesita antes lo tiene al momento, y no se repite", () => {
    editar(31);
    const r = puente.resultado();
    expect(r.avances[0]!.cval).toBe(31);
    expect(puente.resultado()).toBe(r);
    vi.advanceTimersByTime(1000);
    expect([calculos(), alListo.mock.calls.length]).toEqual([1, 1]);
  });

  it("una obra que pasó la noche abierta se calcula con la fecha del día", () => {
    hoy = "2024-04-06";
    expect(puente.resultado().config.fechaEvaluacion).toBe(hoy);
  });

  it("una edición suelta no espera; una ráfaga, sí", () => {
    vi.advanceTimersByTime(1000);
    editar(31);
    puente.adelantar();
    expect(calculos()).toBe(1);
    editar(32);
    puente.adelantar();
    expect(calculos()).toBe(1);
    vi.advanceTimersByTime(RETARDO_MS);
    puente.adelantar();
    expect(calculos()).toBe(2);
  });

  it("un cálculo que falla deja el resultado anterior y se intenta de nuevo", () => {
    const anterior = puente.resultado();
    editar(31);
    vi.mocked(motor.compute).mockImplementationOnce(() => {
      throw new Error("fila dañada");
    });
    expect(() => puente.resultado()).toThrow("fila dañada");
    expect(alListo).not.toHaveBeenCalled();
    expect(puente.resultado()).not.toBe(anterior);
  });

  it("si falla después de aplicar una operación, lo escrito vale y el error vuelve a salir solo", () => {
    vi.mocked(motor.compute).mockImplementation(() => {
      throw new Error("fila dañada");
    });
    const filas = { costos: [{ id: "c1", ord: 1, importe: 10 }] };
    const r = puente.aplicar("Costos", { ok: true, mensaje: "Hecho", upserts: filas, deletes: {} });
    expect(r).toMatchObject({ ok: true, mensaje: "Hecho" });
    expect(sesion.db.obtener("costos", "c1")?.importe).toBe(10);
    expect(() => vi.advanceTimersByTime(RETARDO_MS)).toThrow("fila dañada");
    vi.mocked(motor.compute).mockReset();
  });
});

describe("qué recibe el motor", () => {
  it("tras una edición, las demás tablas son las mismas listas; deshecha la transacción, también esa", () => {
    const antes = puente.input();
    editar(31);
    const despues = puente.input();
    const cambiadas = Object.keys(antes).filter(
      clave => antes[clave as keyof typeof antes] !== despues[clave as keyof typeof antes],
    );
    expect(cambiadas).toEqual(["avances"]);
    const { version } = sesion.db;
    expect(() =>
      sesion.enTransaccion(() => {
        sesion.db.escribir("avances", { id: avance().id, cant: 99 });
        throw new Error("regla");
      }),
    ).toThrow("regla");
    expect(sesion.db.version).toBeGreaterThan(version);
    expect(puente.input().avances[0]!.cant).toBe(31);
  });

  it("los presupuestos propios de los adicionales quedan fuera, con todo lo suyo", () => {
    const adicional = {
      subpresupuestos: [{ cod: "900", desc: "Adicional 1", tipo: "Adicional", doc: "AD-01" }],
      partidas: [{ item: "09.01", cod: "Z", tipo: "Partida", desc: "Muro", und: "m3", subp: "900", metd: 5 }],
      apu: [{ par: "Z", rec: "MT1", met: "Cantidad", cant: 1 }],
    };
    sesion.aplicarOperacion("Adicional", adicional, {});
    const { partidas, apu, subpresupuestos, contrato } = puente.input();
    expect([partidas.length, apu.length, subpresupuestos.length]).toEqual([3, 2, 0]);
    expect(contrato).toBe(sesion.db.listado("contrato"));
    editar(31);
    expect(puente.input().partidas).toBe(partidas);
  });

  it("con otro corte da otro resultado, sin tocar el de las pantallas", () => {
    const actual = puente.resultado();
    expect(puente.resultadoCon(1)).toBe(actual);
    const otro = puente.resultadoCon(2);
    expect(otro.config.corte).toBe(2);
    expect(puente.resultado()).toBe(actual);
    expect(alListo).not.toHaveBeenCalled();
  });
});

it("una operación se sella con la hora local", () => {
  const momento = new Date("2026-03-02T14:05:03Z");
  vi.spyOn(momento, "getTimezoneOffset").mockReturnValue(300);
  for (const [parte, valor] of [
    ["getHours", 9],
    ["getMinutes", 5],
    ["getSeconds", 3],
  ] as const)
    vi.spyOn(momento, parte).mockReturnValue(valor);
  const reloj = new PuenteMotor(sesion, alListo, undefined, () => momento);
  expect(reloj.fecha()).toBe("2026-03-02T09:05:03-05:00");
  expect(reloj.fecha("2026-03-01")).toBe("2026-03-01");
});
