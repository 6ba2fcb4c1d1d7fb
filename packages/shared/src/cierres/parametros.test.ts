import { describe, expect, it, test } from "vitest";
import { fieldOf } from "../catalogo";
import { type Caso, comprobar, type Obra } from "./obra-de-prueba";
import {
  CAMPOS_CONTRACTUALES,
  CAMPOS_EXPEDIENTE,
  cambiaParametro,
  camposVedadosPresupuestista,
  LIBRES_PROYECTO,
} from "./parametros";

test("las listas nombran campos del proyecto, y ninguno es libre y contractual a la vez", () => {
  const todos = [...CAMPOS_CONTRACTUALES, ...CAMPOS_EXPEDIENTE, ...LIBRES_PROYECTO];
  expect(todos.filter(campo => !fieldOf("proyecto", campo))).toEqual([]);
  expect([CAMPOS_CONTRACTUALES.length, LIBRES_PROYECTO.size]).toEqual([75, 57]);
  expect(CAMPOS_CONTRACTUALES.filter(campo => LIBRES_PROYECTO.has(campo))).toEqual([]);
});

it.each<[string, unknown, unknown, boolean]>([
  ["gg", 0.1, 0.1 + 1e-13, false],
  ["gg", 0.1, 0.11, true],
  ["moneda", "PEN", null, false],
  ["moneda", null, "USD", true],
  ["dias_susp", 0, null, false],
  ["base_io", "", "2025", false],
  ["base_io", "1992", "2025", true],
  ["int_factores", "2024-01-01=1.10", "2024-01-01 = 1.1\n2024-02-01=1.2", false],
  ["int_factores", "2024-01-01=1.1;2024-02-01=1.2", "2024-01-01=1.1", true],
  ["constructor", "a", "", true],
])("%s: de %o a %o, ¿cambia? %s", (campo, antes, despues, cambia) => {
  expect(cambiaParametro(campo, antes, despues)).toBe(cambia);
});

test("el presupuestista fija el expediente mientras no hay contrato", () => {
  const [sin, con] = [false, true].map(camposVedadosPresupuestista);
  expect([sin!.includes("gg"), con!.includes("gg")]).toEqual([false, true]);
  expect([sin!.includes("obra_atrasada"), sin!.includes("plazo")]).toEqual([true, true]);
});

describe("el proyecto con períodos cerrados", () => {
  const obra: Obra = {
    proyecto: [
      {
        inicio: "2024-01-10",
        plazo: 60,
        gg: 0.1,
        nombre: "Puente",
        obra_atrasada: "Sí",
        contrato_fecha: "2023-12-01",
        version_calculo: "2",
        detraccion: 0.04,
        sistema: "Precios unitarios",
        reaj_tipo: "Factores INEI de edificación",
        fecha_culminacion: "2024-05-03",
      },
    ],
    cierres: [1, 2, 3, 4].map(per => ({ per, estado: "Cerrado" })),
    modificaciones: [{ tipo: "Mayor metrado", estado: "Aprobado" }],
  };
  it.each<Caso>([
    ["un dato libre", "proyecto", "proyecto", { nombre: "Puente 2" }, null],
    ["un parámetro", "proyecto", "proyecto", { gg: 0.2 }, "«gg» es un parámetro del contrato", "proyecto.gg"],
    ["completar la fecha del presupuesto", "proyecto", "proyecto", { fecha_ppto: "2023-12-01" }, null],
    [
      "otra fecha del presupuesto",
      "proyecto",
      "proyecto",
      { fecha_ppto: "2023-11-01" },
      "«fecha_ppto»",
      "formula",
    ],
    [
      "negar un atraso ya valorizado",
      ...(["proyecto", "proyecto"] as const),
      { obra_atrasada: "No" },
      "(después del término vigente, en el período 3)",
      "proyecto.obra_atrasada",
    ],
    [
      "culminar en un período cerrado",
      ...(["proyecto", "proyecto"] as const),
      { fecha_culminacion: "2024-04-30" },
      "La fecha de culminación cae en el período 4 (o antes)",
      "proyecto.fecha_culminacion",
    ],
    ["culminar después", "proyecto", "proyecto", { fecha_culminacion: "2024-05-01" }, null],
    ["la versión de cálculo", "proyecto", "proyecto", { version_calculo: null }, "no se cambia a mano"],
    [
      "la detracción",
      "proyecto",
      "proyecto",
      { detraccion: 0.05 },
      "no se cambia el porcentaje de detracción, porque",
    ],
    ["el inicio", "proyecto", "proyecto", { inicio: "2024-01-11" }, "Hay períodos cerrados (hasta el 4)"],
  ])("%s", (...caso) => comprobar(obra, caso));

  test("con mayores metrados aprobados no pasa a suma alzada, haya cierres o no", () => {
    const cambio: Caso = [
      "",
      "proyecto",
      "proyecto",
      { sistema: "Suma alzada" },
      "La obra tiene mayores metrados",
    ];
    comprobar({ ...obra, cierres: [] }, cambio);
  });
});
