import { rmSync } from "node:fs";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import { calcular } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { abrirObraPorTipos } from "./obra-por-tipos-de-prueba";
import { citasIndependientes, valorizacionesIndependientes } from "./valorizaciones-independientes";
import { descontar } from "./valorizaciones-independientes-descuentos";
import { desdeCierre, independientesParaCierre } from "./valorizaciones-independientes-guardado";
import type { BloqueValorizacion, ValorizacionIndependiente } from "./valorizaciones-independientes-tipos";

let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

const ver = (proyecto: object = {}): ValorizacionIndependiente => {
  const sesion = abrirObraPorTipos(ctx, proyecto);
  return valorizacionesIndependientes(sesion, calcular(sesion)) as ValorizacionIndependiente;
};

it("separa el mes en tres valorizaciones que suman lo que paga el calendario", () => {
  const sesion = abrirObraPorTipos(ctx);
  const r = calcular(sesion);
  const v = valorizacionesIndependientes(sesion, r) as ValorizacionIndependiente;
  const { bloques, consolidado, redondeo, cuadra } = v;
  const cifras = bloques.map(({ clave, cd, gg, ut, reaj, amortizaciones, tot }) => [
    clave,
    cd,
    gg,
    ut,
    reaj,
    amortizaciones,
    tot,
  ]);
  expect(cifras).toEqual([
    ["OP", 6110.99, 611.1, 305.55, 267.05, 523.83, 7989.61],
    // 10.5 unidades de 50.00, sin gastos generales
    ["MM", 525, 0, 26.25, 20.95, 0, 675.2],
    ["AD:AD-01", 482.52, 38.6, 24.13, 20.72, 0, 667.84],
  ]);
  const { sub, igv, tot } = r.calendario[0]!;
  expect(consolidado).toEqual({ sub, igv, tot });
  expect([redondeo, cuadra]).toEqual([0.01, true]);
});

describe("con reglas propias del contrato", () => {
  it("el reajuste que se paga en la liquidación solo se informa", () => {
    const { bloques, reajDif } = ver({ reaj_momento: "En la liquidación" });
    expect(reajDif).toBe(true);
    expect(bloques.map(({ reaj, info }) => [reaj, info?.reaj])).toEqual([
      [0, 267.05],
      [0, 20.95],
      [0, 20.72],
    ]);
    expect(bloques[1]!.sub).toBe(551.25);
  });

  it("la penalidad que se descuenta antes del IGV baja la base de la obra principal", () => {
    const sesion = abrirObraPorTipos(ctx);
    const parte = {
      tipo: "OP",
      clave: "OP",
      titulo: "Obra principal",
      cd: 2000,
      gg: 0,
      ut: 0,
      v: 2000,
      reaj: 0,
      lineas: [],
    };
    const r = resultadoDePrueba({
      cierre: { periodo: 1 },
      valorizacion: { partes: [parte], modo: { independiente: true, penAntesIgv: true, igv: 0.18 } },
      calendario: [{ per: 1, sub: 2000, pen: 500, igv: 270, tot: 1770 }],
    });
    const v = valorizacionesIndependientes(sesion, r) as ValorizacionIndependiente;
    expect(v.bloques[0]).toMatchObject({ otros: -500, pen: 500, sub: 1500, igv: 270, tot: 1770 });
    expect(v.consolidado).toEqual({ sub: 1500, igv: 270, tot: 1770 });
  });

  it.each([
    [0.02, true],
    [0.03, false],
  ])("con tres bloques, %d de redondeo: cuadra %s", (diferencia, cuadra) => {
    const bloque = (tipo: string) => ({
      tipo,
      clave: tipo,
      titulo: tipo,
      cd: 100,
      gg: 0,
      ut: 0,
      v: 100,
      reaj: 0,
      lineas: [],
    });
    const r = resultadoDePrueba({
      cierre: { periodo: 1 },
      valorizacion: { partes: ["OP", "AD", "MM"].map(bloque), modo: { independiente: true, igv: 0.18 } },
      calendario: [{ per: 1, sub: 300, igv: 54 + diferencia, tot: 354 + diferencia }],
    });
    const v = valorizacionesIndependientes(abrirObraPorTipos(ctx), r) as ValorizacionIndependiente;
    expect([v.redondeo, v.cuadra]).toEqual([diferencia, cuadra]);
    expect(v.rotuloRedondeo.startsWith("Revisar")).toBe(!cuadra);
  });
});

it("lo que la obra principal no cubre pasa a las demás, según lo que queda por colocar", () => {
  const bloque = (tipo: string, v: number) =>
    ({ tipo, v, reaj: 0, deducciones: 0, amortizaciones: 0, otros: 0 }) as BloqueValorizacion;
  const bloques = [bloque("OP", 2000), bloque("AD", 1000), bloque("AD", 1000), bloque("MM", 2000)];
  const fila = resultadoDePrueba({ calendario: [{ per: 1, ddir: 3000 }] }).calendario[0]!;
  descontar(bloques, fila, { reajDif: false, penalidad: 0 });
  expect(bloques.map(({ deducciones }) => deducciones)).toEqual([2000, 250, 187.5, 562.5]);
});

describe("la copia del cierre", () => {
  const CITAS = { cita: "RLGCP 210.1", notaMm: "" };

  it("se guarda con las claves y el orden que leen los demás cierres", () => {
    const copia = independientesParaCierre(ver())!;
    expect(Object.keys(copia).join()).toBe("rd,pa,c,r,q,u,b");
    expect(copia.b[1]).toEqual({
      ...{ t: "MM", c: "MM", n: 1, ti: "Mayores metrados" },
      f: [525, 0, 26.25, 551.25, 20.95, 0, 0, 0, 572.2, 103, 675.2],
      l: [["A", 10.5, 525]],
    });
    expect(Object.keys(copia.b[1]!).join()).toBe("t,c,n,ti,f,l");
  });

  it("se lee aunque le falten datos", () => {
    const copia = { b: [{ t: "X", f: [10, "x"], l: [["a ", 1, 2], null], i: [5] }, null] };
    const leida = desdeCierre(copia, 4, new Map([["A", "Muro"]]), CITAS);
    expect(leida).toMatchObject({ cuadra: true, reajDif: false, penAntesIgv: false, marcas: [], per: 4 });
    expect(leida.bloques).toEqual([
      expect.objectContaining({
        ...{ tipo: "OP", cd: 10, gg: 0, info: { reaj: 5, deducciones: 0, otros: 0 } },
        lineas: [
          { cod: "a", desc: "Muro", cant: 1, monto: 2 },
          { cod: "", desc: "", cant: 0, monto: 0 },
        ],
      }),
    ]);
  });
});

it.each([
  ["Ley 32069", null, "RLGCP 210.1", /\(RLGCP 197\.2\)/],
  ["Ley 30225", null, "RLCE 205.14", /\(RLCE 194\.2, modificado por el D\.S\. 162-2021-EF\)/],
  ["Otro", "Reglas de la Ley 32069", "según contrato", /\(reglas de la Ley 32069 elegidas en Proyecto\)/],
  ["Privado", "Según contrato (CD × % GG)", "según contrato", /van según contrato/],
  // Como los calcula el motor mientras no se elija.
  ["Privado", null, "según contrato", /no llevan gastos generales/],
])("cita la norma de %s (%s)", (regimen, gg_mm_priv, cita, nota) => {
  const citas = citasIndependientes({ regimen, gg_mm_priv });
  expect(citas.cita).toBe(cita);
  expect(citas.notaMm).toMatch(nota);
});
