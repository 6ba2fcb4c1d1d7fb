import { rmSync } from "node:fs";
import { afterAll, beforeAll, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ContextoSesion } from "../../db/apertura";
import { cerrarMeses } from "../../puente/obra-cerrada-de-prueba";
import { abrirObra } from "../../puente/obra-de-prueba";
import { partesPropias } from "./reajuste-formulas";

let ctx: ContextoSesion & { raiz: string };
beforeAll(async () => void (ctx = await contextoDePrueba()));
afterAll(() => rmSync(ctx.raiz, { recursive: true }));

it("cerrar el mes no cambia en un céntimo lo que reajusta cada fórmula", () => {
  const sesion = abrirObra(ctx, { proyecto: [{ reaj_momento: "En cada valorización" }] });
  sesion.guardarFilas("subpresupuestos", [
    { cod: "001", desc: "Puente", formula: "F2" },
    { cod: "002", desc: "Accesos", formula: "F1" },
  ]);
  const partida = { und: "m3", origen: "Base", doc: "Contrato 015", fecha: "2024-02-10", estado: "Aprobado" };
  sesion.guardarFilas(
    "contrato",
    ["C", "D", "E"].map((cod, i) => ({
      ...{ ...partida, item: `02.0${i}`, cod, desc: cod, cbase: 90, pu: 7.77 + i, subp: "001" },
    })),
  );
  const contrato = sesion.db.listado("contrato").filter(({ subp }) => subp === null);
  sesion.guardarFilas(
    "contrato",
    contrato.map(({ id }) => ({ id, subp: "002" })),
  );
  const monomios = sesion.db.listado("reajuste_monomio");
  const indices = sesion.db.listado("reajuste_indice");
  for (const formula of ["F2", "F3"]) {
    sesion.guardarFilas(
      "reajuste_monomio",
      monomios.map(({ num, elem, iu, coef, io }) => ({ num, elem, iu, coef, io, formula })),
    );
    sesion.guardarFilas(
      "reajuste_indice",
      indices.map(({ num, per, valor }) => ({ num, per, valor, formula })),
    );
  }
  sesion.guardarFilas(
    "avances",
    ["C", "D", "E"].flatMap((par, i) =>
      ["2024-03-21", "2024-04-21", "2024-05-21"].map((fecha, mes) => ({
        ...{ ref: `${par}${mes}`, fecha, par, cant: 11.13 + i + mes, estado: "Aprobado", doc: "Planilla" },
      })),
    ),
  );
  const obra = cerrarMeses(sesion, 0);
  for (const per of [1, 2, 3]) {
    sesion.guardarFilas("proyecto", [{ id: "proyecto", corte: per }]);
    const abierto = partesPropias(obra.r(), per);
    expect(abierto).toHaveLength(1);
    expect(obra.puente.cerrarPeriodo({ usuario: "Ana", fecha: "2024-09-02" }).ok).toBe(true);
    expect(partesPropias(obra.r(), per)).toEqual(abierto);
  }
});
