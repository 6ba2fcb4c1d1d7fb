import { expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { resultadoDePrueba } from "../resultado-de-prueba";
import { impactoCapitulos } from "./impacto-capitulos";

/** Dos capítulos de 600 y 400; el primero se cerró en el mes 1 cuando aún era de otro subpresupuesto. */
function obra(corte = 2, programadoDeLaObra: number[] = []) {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01", plazo: 90, version_calculo: "2" });
  if (programadoDeLaObra.length > 0)
    escribir(sesion, "programa_version", { tipo: "Reinicio tras suspensión", estado: "Aprobada", desde: 2 });
  escribir(sesion, "partidas", { item: "02", desc: "Estructuras", tipo: "Título", subp: "E01" });
  for (const [cod, item] of [
    ["A", "02.01"],
    ["B", "03.01"],
  ] as const) {
    escribir(sesion, "partidas", { cod, item, tipo: "Partida", subp: "E01" });
    escribir(sesion, "contrato", { id: cod, cod, item, subp: "E01", estado: "Aprobado" });
    escribir(sesion, "programa", { id: `p${cod}`, par: cod });
    escribir(sesion, "avances", { id: `v${cod}`, par: cod, estado: "Aprobado" });
  }
  sesion.aplicarOperacion(
    "Cerrar",
    {
      cierres: [{ per: 1, estado: "Cerrado", cdprog: 90 }],
      cierre_detalle: [
        { per: 1, cod: "A", item: "02.01", subp: "E02", mper: 50 },
        { per: 1, cod: "B", item: "03.01", subp: "E01", mper: 70 },
      ],
    },
    {},
  );
  const r = resultadoDePrueba({
    config: { corte, horizonte: 36 },
    calendario: programadoDeLaObra.map((cdpa, i) => ({ per: i + 1, cdpa })),
    contrato: [
      { id: "A", mvig: 600 },
      { id: "B", mvig: 400 },
    ],
    programa: [
      { id: "pA", p: [30, 100, 470] },
      { id: "pB", p: [70, 100, 230] },
    ],
    avances: [
      { id: "vA", per: 2, cd: 20 },
      { id: "vB", per: 3, cd: 999 },
    ],
  });
  return impactoCapitulos(sesion, r);
}

it("primero los capítulos que más atrasan la obra", () => {
  const filas = obra();
  expect(filas.map(f => [f.titulo, f.cdVigente, f.progAlCorte, f.valAlCorte, f.impactoGlobalPts])).toEqual([
    // Del mes 1 se programaron 90: los reparte el programa de hoy, 30 y 70.
    ["E01 · 02 Estructuras", 600, 127, 20, -10.7],
    ["E01 · 03 Capítulo 03", 400, 163, 70, -9.3],
    ["E02 · 02 Capítulo 02", 0, 0, 50, 5],
  ]);
  expect(filas[0]).toMatchObject({
    pesoPct: 60,
    progPct: 21.17,
    valPct: 3.33,
    desvCapPct: -17.84,
    desvMonto: -107,
  });
});

it("sin período de corte no hay nada que medir", () => expect(obra(0)).toEqual([]));

it("en una obra reprogramada los capítulos suman lo programado de la obra, y ninguno pasa de lo suyo", () => {
  // El mes 1 cuenta como se ejecutó, 50 y 70, pero el capítulo de los 50 ya no tiene programa.
  const alCorte = (corte: number) =>
    Object.fromEntries(obra(corte, [100, 320, 1000]).map(f => [f.clave, f.progAlCorte]));
  expect(alCorte(2)).toEqual({ "E01|02": 134.25, "E01|03": 185.75, "E02|02": 0 });
  expect(alCorte(3)).toEqual({ "E01|02": 600, "E01|03": 400, "E02|02": 0 });
});
