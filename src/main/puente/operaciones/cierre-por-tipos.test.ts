import { rmSync } from "node:fs";
import { afterAll, beforeAll, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import { abrirObraPorTipos } from "../../servicios/ejecucion/obra-por-tipos-de-prueba";
import { valorizacionesIndependientes } from "../../servicios/ejecucion/valorizaciones-independientes";
import type { ValorizacionIndependiente } from "../../servicios/ejecucion/valorizaciones-independientes-tipos";
import { PuenteMotor } from "../puente";

let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

function abrir(proyecto: object = {}) {
  const sesion = abrirObraPorTipos(ctx, proyecto);
  const motor = new PuenteMotor(
    sesion,
    () => {},
    () => "2024-07-05",
  );
  const ver = () => valorizacionesIndependientes(sesion, motor.resultado()) as ValorizacionIndependiente;
  const ir = (corte: number) => sesion.guardarFilas("proyecto", [{ id: "proyecto", corte }], "Corte");
  const cerrar = () => expect(motor.cerrarPeriodo({ usuario: "Ana", fecha: "2024-07-05" }).ok).toBe(true);
  return { sesion, ver, ir, cerrar };
}

it("lo que guardó el cierre vale aunque después cambien las tasas y la forma de valorizar", () => {
  const { sesion, ver, cerrar } = abrir();
  const presentadas = ver();
  cerrar();
  sesion.db.escribir("proyecto", { id: "proyecto", gg: 0.3, igv: 0.1, modif_val: "Conjunta" });
  expect(ver()).toEqual({ ...presentadas, origen: "cierre" });
});

it.each(["2", "1"])("cada una lleva su propio número (versión de cálculo %s)", version_calculo => {
  const { sesion, ver, ir, cerrar } = abrir({ version_calculo });
  const numeros = () => ver().bloques.map(({ clave, numero }) => [clave, numero]);
  for (const corte of [1, 2]) {
    ir(corte);
    cerrar();
  }
  ir(3);
  const esperados = [
    ["OP", 3],
    ["AD:AD-01", 2],
  ];
  expect(numeros()).toEqual(esperados);
  // Los cierres de versiones anteriores no guardaban nada: se deduce de su detalle.
  for (const { id } of sesion.db.listado("cierres")) sesion.db.escribir("cierres", { id, bases_fad: null });
  expect(numeros()).toEqual(esperados);
});

it("un cierre que no conserva sus bloques se recalcula y lo advierte", () => {
  const { sesion, ver, cerrar } = abrir({ version_calculo: "1" });
  const abiertas = ver();
  cerrar();
  const { id } = sesion.db.listado("cierres")[0]!;
  sesion.db.escribir("cierres", { id, bases_fad: '{"~indep":{"b":' });
  const { origen, aviso, bloques } = ver();
  expect(origen).toBe("recalculado");
  expect(aviso).toMatch(/^Revisar: este período se cerró con una versión anterior/);
  expect(bloques.map(({ sub }) => sub)).toEqual(abiertas.bloques.map(({ sub }) => sub));
});
