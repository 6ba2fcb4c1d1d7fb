// Una obra suspendida un mes: se cierra en cero, se aprueba el programa del reinicio y se cumple hasta el final.
import { rmSync } from "node:fs";
import { compute } from "@marevia/engine/compute";
import { closePeriod } from "@marevia/engine/ops/cierres";
import { r2 } from "@marevia/shared/base/round";
import { afterAll, beforeAll, expect, it } from "vitest";
import { contextoDePrueba } from "../../../../pruebas/sesion-de-prueba";
import type { ObraSesion } from "../../db/sesion";
import { abrirObra, type Tablas } from "../../puente/obra-de-prueba";
import { armarInput } from "../entrada";
import { operarAmpliaciones } from "./ampliaciones-operar";
import { indicadores80 } from "./indicadores-80";
import { controlesPrograma } from "./programa-controles";
import { leerSnapshot } from "./programa-versiones";
import { operarVersiones } from "./programa-versiones-operar";

/**
 * Shared by the tests below: beforeAll sets it before the first one runs, and its folder goes once
 * the last has finished. The force option keeps the removal from failing if the folder no longer
 * exists.
 */
let ctx: Awaited<ReturnType<typeof contextoDePrueba>>;
beforeAll(async () => {
  ctx = await contextoDePrueba();
});
afterAll(() => rmSync(ctx.raiz, { recursive: true, force: true }));

const HOY = "2024-07-05";
/**
 * Works from the rows the session holds at that moment, so a result taken before an edit does not
 * reflect it. corte is a period number, and period 1 is March.
 */
const calcular = (sesion: ObraSesion, corte: number) => compute(armarInput(sesion), { hoy: HOY, corte });

/**
 * Dates the closing on the 2nd of the month after the period: per 1 is March and gives 2024-04-02.
 * The zero written into the date holds up to period 6, where per + 3 is 9.
 */
function cerrar(sesion: ObraSesion, per: number): void {
  const cierre = closePeriod(armarInput(sesion), per, {
    fecha: `2024-0${per + 3}-02T10:00:00-05:00`,
    usuario: "Ana",
  });
  // Stops at the refused closing itself; otherwise the test would fail later, on a figure that
  // says nothing about the cause.
  if (!cierre.ok) throw new Error(cierre.detalle ?? cierre.mensaje);
  sesion.aplicarOperacion(`Cerrar ${per}`, cierre.upserts, cierre.deletes);
}

/**
 * mes is the calendar month, not the period: avance(3, 30) is dated 2024-03-20 and falls in period
 * 1.
 */
const avance = (mes: number, cant: number) => ({
  ...{ ref: `AV-${mes}`, fecha: `2024-0${mes}-20`, par: "A", cant, estado: "Aprobado", doc: "Planilla" },
});

/** 90 m3 en tres meses, 30 cada uno. */
const obraDeTresMeses = (proyecto: object, avances: Tablas["avances"]): ObraSesion =>
  abrirObra(ctx, {
    proyecto: [
      {
        ...{ regimen: "Ley 32069", plazo_orig: 92, prog_congelado: "No", base80: "Costo directo" },
        ...{ reaj_base: "Valorización (CD+GG+U)", ...proyecto },
      } as never,
    ],
    contrato: [
      {
        ...{ item: "01.A", cod: "A", desc: "Partida A", und: "m3", cbase: 90, pu: 100, origen: "Base" },
        ...{ doc: "Contrato 015", fecha: "2024-02-10", estado: "Aprobado" },
      },
    ],
    programa: [{ par: "A", ini: 1, dur: 3 }],
    avances,
    reajuste_indice: [1, 2, 3, 4].flatMap(per => [
      { num: 1, per, valor: 205 + 10 * per },
      { num: 2, per, valor: 101 + 5 * per },
    ]),
    reajuste_tipo: [1, 2, 3, 4].map(per => ({ per, tipo: "Definitivo" })),
  });

/** Marzo hecho, abril suspendido y cerrado en cero. */
function obraSuspendida(marzo: number): ObraSesion {
  // The order matters: March closes before the suspension exists, then the suspension is saved and
  // the term applied, and April closes last with no progress entered. April thus closes with the
  // 3000 of the original programme, which the test below still expects to find.
  const sesion = obraDeTresMeses({}, [avance(3, marzo)]);
  cerrar(sesion, 1);
  sesion.guardarFilas("suspensiones", [
    {
      ...{
        cod: "SU-01",
        causal: "Mutuo acuerdo: evento no atribuible a las partes (R 107.1)",
        acta: "Acta 1",
      },
      ...{ f_ini: "2024-04-01", f_reinicio: "2024-05-01", acta_reinicio: "Acta 2" },
    },
  ]);
  // The result is computed after SU-01 is saved, so the term is worked out with the suspension
  // already in the data.
  operarAmpliaciones(sesion, calcular(sesion, 2), { op: "aplicarPlazo", confirmado: true }, HOY, null);
  cerrar(sesion, 2);
  return sesion;
}

// The three amounts of each row add up to the 90 m3 of the contract: 30+30+30, 35+30+25 and
// 25+32+33. What changes is how much March leaves for the two months after the restart.
it.each([
  ["lo programado antes de suspenderse", 30, 30, 30],
  ["más", 35, 30, 25],
  ["menos", 25, 32, 33],
])("hecho %s, cumplir el programa del reinicio deja la obra al día", (_, marzo, mayo, junio) => {
  const sesion = obraSuspendida(marzo);
  const operar = (datos: object) =>
    operarVersiones(sesion, calcular(sesion, 2), datos as never, "2024-04-29");
  const quejas = (corte: number) =>
    controlesPrograma(sesion, calcular(sesion, corte), HOY)
      .filter(({ estado }) => estado !== "Informativo")
      .map(({ comprobacion }) => comprobacion);

  // The draft is saved while the table still has its single tramo. Approval captures the table
  // again, so the approved version holds the two tramos edited below. The document is required
  // because periods 1 and 2 are closed.
  operar({ op: "guardar", tipo: "Reinicio tras suspensión", doc: "Acta 2" });
  const [tramo] = sesion.db.listado("programa");
  sesion.guardarFilas("programa", [{ id: tramo!.id, dur: 1 }]);
  sesion.guardarFilas("programa", [{ id: tramo!.id, pct: 0.3333 }]);
  // The shares add up to 1: 0.3333 of 9000 is 2999.70 in period 1, and 0.6667 is 6000.30 over
  // periods 3 and 4. No tramo covers April.
  sesion.guardarFilas("programa", [{ par: "A", ini: 3, dur: 2, pct: 0.6667 }]);
  expect(quejas(2)).not.toContainEqual(expect.stringContaining("El programado acumulado"));
  const { id } = sesion.db.listado("programa_version")[0]!;
  // Se aprueba dos días antes del reinicio.
  operar({ op: "aprobar", id, fecha: "2024-04-29", confirmado: true });
  expect(leerSnapshot(sesion.db.listado("programa_version")[0]!)!.total).toBeCloseTo(9000, 0);

  sesion.guardarFilas("avances", [avance(5, mayo)]);
  sesion.guardarFilas("avances", [avance(6, junio)]);
  // May and then June. The quantities of both months are already entered, and corte sets the
  // period under control.
  for (const corte of [3, 4]) {
    expect(quejas(corte)).toEqual([]);
    const r = calcular(sesion, corte);
    expect(indicadores80(sesion, r)[corte - 1]!.ia).toBeGreaterThan(0.9999);
    expect(r.calendario[corte - 1]!.dr).toBe(0);
    // The closed April keeps its 3000 although no tramo of the new programme falls in it.
    expect(r.calendario[1]).toMatchObject({ cdp: 3000, cdpa: 6000 });
    // May is closed between the two passes, so June is checked on top of a closed month.
    if (corte === 3) cerrar(sesion, 3);
  }
});

it.each([
  ["Tope acumulado desde el primer atraso (D.S. 011-79-VC 7.B)", 0],
  ["Solo mientras la obra está atrasada (Formato 09 MTC)", -1],
])(
  "lo retenido por un atraso verdadero antes de la ampliación sigue su criterio: %s",
  (reaj_atraso, vuelve) => {
    // Against 30 m3 a month, March does 10 and April reaches 55 of 60, so both are behind. May
    // reaches 90 and catches up.
    const sesion = obraDeTresMeses({ reaj_atraso }, [avance(3, 10), avance(4, 45), avance(5, 35)]);
    cerrar(sesion, 1);
    cerrar(sesion, 2);
    const [marzo, abril] = calcular(sesion, 2).calendario;
    const retenido = r2(Number(marzo!.dr) + Number(abril!.dr));
    // With nothing withheld, both criteria would expect zero and the two cases could not be told
    // apart.
    expect(retenido).toBeGreaterThan(0);
    const ampliacion = { cod: "PV-01", tipo: "Actualizado por ampliación", estado: "Aprobada", desde: 3 };
    sesion.aplicarOperacion("Aprobar el programa", { programa_version: [ampliacion] }, {});
    // A factor of 0 means May gives nothing back; -1 means it returns the whole amount withheld in
    // March and April.
    expect(calcular(sesion, 3).calendario[2]!.dr).toBeCloseTo(vuelve * retenido, 2);
  },
);

it("una ampliación con tramos que no completan lo ejecutado solo retiene lo que se hizo tarde", () => {
  // Periods 1 and 2 close with 30 m3 programmed in each. Stretched to four months, the tramo gives
  // 22.5 a month, hence 45 for May and June. May does 20 of its 22.5, which leaves the 2.5 m3 done
  // late.
  const sesion = obraDeTresMeses({ plazo: 122 }, [
    avance(3, 20),
    avance(4, 20),
    avance(5, 20),
    avance(6, 30),
  ]);
  cerrar(sesion, 1);
  cerrar(sesion, 2);
  const [tramo] = sesion.db.listado("programa");
  const ampliacion = { cod: "PV-01", tipo: "Actualizado por ampliación", estado: "Aprobada", desde: 3 };
  // De los 90 m3 quedan 50 por hacer, pero los tramos solo traen 45.
  const filas = { programa_version: [ampliacion], programa: [{ ...tramo, dur: 4 }] };
  sesion.aplicarOperacion("Aprobar el programa", filas, {});
  const { calendario } = calcular(sesion, 4);
  expect(calendario[3]!.cdpa).toBe(9000);
  // Los 2.5 m3 de mayo se hicieron en junio, con K 0.05 mayor.
  expect(calendario.slice(0, 4).reduce((s, f) => s + Number(f.dr), 0)).toBeCloseTo(2.5 * 115 * 0.05, 1);
});
