import { rmSync } from "node:fs";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../db/apertura";
import { ObraSesion } from "../db/sesion";
import { abrirObra } from "../puente/obra-de-prueba";
import { PuenteMotor } from "../puente/puente";
import { armar } from "./armar-de-prueba";
import type { ClaveCuerpo } from "./claves";
import { filasDe } from "./html-de-prueba";

const HOY = "2024-04-05";
let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

const puenteDe = (sesion: ObraSesion) =>
  new PuenteMotor(
    sesion,
    () => {},
    () => HOY,
  );

const DEL_MES: readonly ClaveCuerpo[] = [
  ...(["calendario", "valorizacion", "reajuste", "cierre", "liquidacion", "resultado_interno"] as const),
  ...(["informe", "revision", "registro"] as const),
  ...(["reajuste_deducciones", "reajuste_regularizaciones", "reajuste_diferido"] as const),
];

it.each([
  ["vacía", () => puenteDe(ObraSesion.nueva(ctx))],
  [
    "con un mes cerrado",
    () => {
      const motor = puenteDe(abrirObra(ctx));
      motor.cerrarPeriodo({ usuario: "Ana", fecha: HOY });
      return motor;
    },
  ],
])("los documentos del mes salen de una obra %s sin errores del motor a la vista", async (_, abrir) => {
  const motor = abrir();
  for (const clave of DEL_MES)
    expect((await armar(motor, clave)).cuerpo, clave).not.toMatch(/#N\/A|undefined|NaN/);
});

it("el cierre no se imprime como listo si el programa no deja cerrarlo", async () => {
  const cierreCon = async (pen_igv: string) => {
    const sesion = abrirObra(ctx, { proyecto: [{ regimen: "Ley 32069", pen_igv }] });
    return (await armar(puenteDe(sesion), "cierre")).cuerpo;
  };
  expect(await cierreCon("Después del IGV")).toContain("Período 1 · LISTO PARA CERRAR");
  expect(await cierreCon("Antes del IGV")).toContain("Período 1 · NO DISPONIBLE: ");
});

describe("el asiento del cuaderno", () => {
  const abrir = () =>
    puenteDe(
      abrirObra(ctx, {
        proyecto: [{ regimen: "Ley 32069" }],
        bitacora: [{ ref: "AS-1", fecha: "2024-03-04", hechos: "Inicio", titulo: "Apertura", asiento: 7 }],
      }),
    );

  it("lleva los datos de su registro y el nombre que le da el régimen", async () => {
    const { titulo, cuerpo } = await armar(abrir(), "cuaderno", { ref: "AS-1" });
    expect(titulo).toBe("Borrador para cuaderno de incidencias");
    expect(filasDe(cuerpo)).toEqual(
      expect.arrayContaining([
        ["Título", "Apertura"],
        ["Asiento N°", "7"],
      ]),
    );
  });

  it("hay que elegirlo", async () => {
    await expect(armar(abrir(), "cuaderno")).rejects.toThrow("Elija un registro de Bitácora.");
  });
});
