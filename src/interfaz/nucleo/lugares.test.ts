import { expect, it } from "vitest";
import { lugarEn } from "./lugares";

it.each([
  [
    "Antes de aprobar el presupuesto como contrato, registre en Proyecto el régimen del contrato.",
    "proyecto",
    { campo: "regimen" },
  ],
  ["Sin ese dato no se calcula (Proyecto → Plazo).", "proyecto", { seccion: "Plazo" }],
  ["Período 3: falta el índice → Reajuste; y otro → Avances", "reajuste", {}],
  ["Registre la resolución en Documentos de modificación.", "modificaciones", {}],
  ["Cuente primero los gastos en Gastos generales y en Proyecto.", "gastos", {}],
  ["El contrato ya está aprobado: sus tasas no cambian.", undefined, undefined],
])("%s", (texto, pantalla, params) => {
  const lugar = lugarEn(texto);
  expect([lugar?.pantalla, lugar?.params]).toEqual([pantalla, params]);
});
