/*
 * Checks the comparison of confirmed field parts with progress rows, both as raw differences and
 * as the control items built from them. A small in-memory work with one contracted item is written
 * table by table, then a management document is cast into shape with just the fields the code
 * reads. Works start on 2026-03-01, so dates in May fall in period 3 and dates in April in period
 * 2. The last case builds its own data, because it needs progress rows linked to a part by
 * reference.
 */
import { type DocumentoGestion, gestionVacia } from "@marevia/shared/gestion/modelo";
import { expect, it } from "vitest";
import { escribir, obraVacia } from "../presupuesto-de-prueba";
import { controlesLean, partesVsAvances } from "./lean-contraste";

/**
 * Each part is spread last, so a case can override the default state or date. The P-2 row has no
 * part behind it and must not show up in any result.
 */
function contrastar(avance: number, partes: readonly object[], unidad = "M3", estado = "Aprobado") {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01" });
  escribir(sesion, "contrato", { cod: "P-1", und: "m3" });
  const delMes = { fecha: "2026-05-05", estado };
  escribir(sesion, "avances", { ...delMes, par: "P-1", cant: avance }, { ...delMes, par: "P-2", cant: 9 });
  const gestion = {
    ...gestionVacia(),
    actividades: [{ id: "a", partida: "P-1", unidad }],
    partes: partes.map(parte => ({ actividad: "a", estado: "Confirmado", fecha: "2026-05-04", ...parte })),
  } as unknown as DocumentoGestion;
  return { filas: partesVsAvances(sesion, gestion), controles: controlesLean(sesion, gestion) };
}

// The percentage is taken over the larger side: 105 against 100 gives 5/105 = 4.8 % and stays
// silent, while 106 gives 6/106 = 5.7 % and is reported. The corrected 60 counts in place of 90,
// hence 40 + 60 = 100.
it.each([
  ["dentro de la tolerancia", 105, [{ cantidad: 100 }], []],
  ["de más", 106, [{ cantidad: 40 }, { cantidad: 90, cantidadCorregida: 60 }], [[3, 106, 100, 6]]],
  [
    "sin avance en el mes del parte",
    50,
    [{ cantidad: 50 }, { cantidad: 5, fecha: "2026-04-30" }],
    [[2, 0, 5, -5]],
  ],
  ["sin confirmar", 50, [{ cantidad: 10, estado: "Borrador" }], []],
])("avances %s", (_, avance, partes, esperado) =>
  expect(contrastar(avance, partes).filas.map(f => [f.per, f.avances, f.partes, f.dif])).toEqual(esperado),
);

it("otra unidad no se compara", () => expect(contrastar(50, [{ cantidad: 1 }], "m2").filas).toEqual([]));

it("dice por dónde empezar a revisar", () => {
  const sinAprobar = (estado: string) => contrastar(50, [{ cantidad: 50 }], "M3", estado).controles;
  expect(sinAprobar("Borrador")).toMatchObject([
    { comprobacion: expect.stringContaining("espera en Borrador") },
  ]);
  expect(sinAprobar("Rechazado")).toMatchObject([{ comprobacion: expect.stringContaining("sin avance") }]);
  expect(contrastar(1060.5, [{ cantidad: 1000 }]).controles).toMatchObject([
    {
      comprobacion:
        "Partida P-1, período 3: avances aprobados 1,060.5 frente a partes confirmados 1,000 (diferencia de 5.7 %, más del 5 %); revise si un avance escrito a mano duplica lo enviado desde un parte",
      estado: "Informativo",
    },
  ]);
});

it("lo escrito a mano y lo enviado desde el campo en el mismo mes se revisa antes de aprobarlo", () => {
  const sesion = obraVacia();
  escribir(sesion, "proyecto", { id: "proyecto", inicio: "2026-03-01" });
  const avance = { par: "P-1", fecha: "2026-05-05", estado: "Borrador" };
  // Period 3 has 1,400 without a reference and 400 tied to part p1. The April row is alone in
  // period 2, so it raises nothing.
  escribir(
    sesion,
    "avances",
    { ...avance, cant: 1400 },
    { ...avance, cant: 400, ref: "GEST-p1" },
    { ...avance, cant: 50, fecha: "2026-04-05" },
  );
  const gestion = {
    ...gestionVacia(),
    actividades: [{ id: "a", partida: "P-1" }],
    partes: [{ id: "p1", actividad: "a", estado: "Confirmado", avanceExportado: true, fecha: "2026-05-04" }],
  } as unknown as DocumentoGestion;
  const doble = () => controlesLean(sesion, gestion).filter(({ estado }) => estado === "Revisar");
  expect(doble()).toMatchObject([
    { comprobacion: expect.stringContaining("período 3: 1,400 escritos a mano en Avances y 400 enviados") },
  ]);
  // Closing period 3 silences the notice, since closed periods are skipped.
  sesion.aplicarOperacion("Cerrar", { cierres: [{ per: 3, estado: "Cerrado" }] }, {});
  expect(doble()).toEqual([]);
});
