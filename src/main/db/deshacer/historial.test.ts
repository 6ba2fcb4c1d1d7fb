import { rmSync } from "node:fs";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import { ObraSesion } from "../sesion";
import type { ResultadoDeshacer } from "./historial";
import { mensajesDeshacer } from "./mensajes-deshacer";

let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
let obra: ObraSesion;
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));
beforeEach(() => void (obra = ObraSesion.nueva(ctx)));

const recurso = () => obra.db.obtener("recursos", "r");

describe("deshacer", () => {
  it("respeta el campo que otro cambió después y devuelve los demás", () => {
    obra.db.escribir("recursos", { id: "r", desc: "Cemento", precio: 20 });
    obra.guardarFilas("recursos", [{ id: "r", desc: "Cemento tipo I", precio: 25 }], "Precios");
    obra.db.escribir("recursos", { id: "r", precio: 30 });
    const resultado = obra.deshacerRehacer("deshacer");
    expect(recurso()).toMatchObject({ desc: "Cemento", precio: 30 });
    expect(resultado).toMatchObject({ omitidos: 1, ajenos: 1, total: 1, bloqueados: [] });
  });

  it("no borra una fila nueva que otro ya cambió, ni pisa una borrada que volvió", () => {
    obra.guardarFilas("recursos", [{ id: "r", cod: "M1" }]);
    obra.db.escribir("recursos", { id: "r", precio: 5 });
    expect(obra.deshacerRehacer("deshacer")).toMatchObject({ ajenos: 1 });
    obra.borrarFilas("recursos", ["r"]);
    obra.db.escribir("recursos", { id: "r", cod: "M9" });
    expect(obra.deshacerRehacer("deshacer")).toMatchObject({ ajenos: 1 });
    expect(recurso()!.cod).toBe("M9");
  });

  it("si otro ya lo había dejado como estaba, no dice que lo deshizo", () => {
    obra.db.escribir("recursos", { id: "r", cod: "M1", precio: 20 });
    obra.guardarFilas("recursos", [{ id: "r", precio: 25 }]);
    obra.db.escribir("recursos", { id: "r", precio: 20 });
    expect(obra.deshacerRehacer("deshacer")).toMatchObject({ ajenos: 1, total: 1 });
    // De dos iguales quedó la del otro.
    obra.guardarFilas("calendario_manual", [{ id: "suya", per: 3, rregm: 5 }]);
    obra.db.borrar("calendario_manual", "suya");
    obra.db.escribir("calendario_manual", { id: "otra", per: 3, rregm: 5 });
    expect(obra.deshacerRehacer("deshacer")).toMatchObject({ ajenos: 1, total: 1 });
  });

  it("rehacer no toca lo que no se deshizo, aunque otro lo deje como antes del paso", () => {
    obra.db.escribir("recursos", { id: "r", desc: "Cemento", precio: 20 });
    obra.guardarFilas("recursos", [{ id: "r", desc: "Cemento tipo I", precio: 25 }]);
    obra.db.escribir("recursos", { id: "r", precio: 20 });
    obra.deshacer();
    obra.rehacer();
    expect(recurso()).toMatchObject({ desc: "Cemento tipo I", precio: 20 });
  });

  it("una regla puede impedirlo: el paso desaparece y la obra queda igual", () => {
    obra.db.escribir("proyecto", { id: "proyecto", inicio: "2026-01-10" });
    const { ids } = obra.guardarFilas("costos", [{ ref: "C1", fecha: "2026-01-20", importe: 5 }]);
    obra.db.escribir("cierres", { per: 1, estado: "Cerrado" });
    const resultado = obra.deshacerRehacer("deshacer")!;
    expect(resultado.bloqueados).toEqual([expect.stringContaining("El costo C1 es del período 1")]);
    expect(obra.db.obtener("costos", ids[0]!)).not.toBeNull();
    expect([obra.historial.puedeDeshacer, obra.historial.puedeRehacer]).toEqual([false, false]);
  });

  it("guarda 100 pasos, y una edición nueva olvida lo deshecho", () => {
    for (let i = 0; i < 101; i++) obra.guardarFilas("recursos", [{ id: "r", precio: i }], `Paso ${i}`);
    expect(obra.historial.tamano).toBe(100);
    expect([obra.deshacer(), obra.historial.siguienteRehacer]).toEqual(["Paso 100", "Paso 100"]);
    obra.guardarFilas("recursos", [{ id: "r", precio: 7 }]);
    expect(obra.rehacer()).toBeNull();
    while (obra.deshacer());
    expect(recurso()!.precio).toBe(0);
  });

  it("guardar lo que ya estaba no deja un paso ni olvida lo deshecho", () => {
    obra.guardarFilas("recursos", [{ id: "r", precio: 5 }], "Precio");
    obra.guardarFilas("recursos", [{ id: "r", precio: 6 }], "Otro precio");
    obra.deshacer();
    obra.guardarFilas("recursos", [{ id: "r", precio: 5, desc: null }]);
    expect([obra.historial.siguienteDeshacer, obra.rehacer()]).toEqual(["Precio", "Otro precio"]);
  });
});

it.each<[string, Partial<ResultadoDeshacer>, boolean, ReturnType<typeof mensajesDeshacer>]>([
  ["todo hecho", {}, false, { hecho: "Precios", avisos: [] }],
  [
    "una parte impedida por dos reglas",
    { omitidos: 2, bloqueados: ["Regla A.", "Regla B."] },
    false,
    {
      hecho: "Precios (en parte)",
      avisos: [{ texto: "2 cambios no se deshicieron: Regla A.", detalle: "Regla B." }],
    },
  ],
  [
    "todo cambiado por otro",
    { omitidos: 3, ajenos: 3 },
    true,
    {
      hecho: null,
      avisos: [
        { texto: "3 cambios no se deshicieron: otro usuario modificó esos datos después (sincronización)." },
      ],
    },
  ],
  [
    "uno de cada",
    { omitidos: 2, ajenos: 1 },
    false,
    {
      hecho: "Precios (en parte)",
      avisos: [
        { texto: "1 cambio no se deshizo: lo impide la protección de los períodos cerrados." },
        { texto: "1 cambio no se deshizo: esos datos cambiaron después." },
      ],
    },
  ],
])("lo que se dice: %s", (_, parte, enNube, esperado) => {
  const base = { etiqueta: "Precios", omitidos: 0, ajenos: 0, bloqueados: [], total: 3, tablas: [] };
  expect(mensajesDeshacer("deshacer", { ...base, ...parte }, enNube)).toEqual(esperado);
});
