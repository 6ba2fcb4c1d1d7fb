import { describe, expect, it, test } from "vitest";
import {
  avisoSoloPublico,
  cita,
  claveRegimen,
  filasFicha,
  MSG_INFOBRAS_PRIVADA,
  MSG_SEACE_PRIVADA,
  motivoSoloPublico,
  regimenTexto,
  reglaOferta,
  rotuloLista,
} from "./regimen";

it.each([
  [{ regimen: "Ley 30225 " }, "Ley 30225", "Ley 30225"],
  [{ regimen: "ley 30225" }, "", "Ley 32069"],
  [{ regimen: null }, "", "Ley 32069"],
  [null, "", "Ley 32069"],
  [" Otro ", "Otro", "Privado"],
  ["Privado", "Privado", "Privado"],
])("régimen de %j", (r, texto, clave) => expect([regimenTexto(r), claveRegimen(r)]).toEqual([texto, clave]));

test("la cita sigue al régimen y, sin él, a la ley vigente", () => {
  expect(["Ley 32069", "Ley 30225", "Privado", "Otro", ""].map(r => cita(r, "a", "b"))).toEqual([
    "a",
    "b",
    "según contrato",
    "según contrato",
    "a",
  ]);
});

it.each([
  ["Acelerado (R 207)", "Ley 32069", "Acelerado (RLGCP 207)"],
  ["Acelerado (R 207)", "Ley 30225", "Acelerado (RLCE 203)"],
  ["Acelerado (R 207)", "Otro", "Acelerado (según contrato)"],
  [
    "Incentivo por culminación anticipada (R 162 a)",
    "Ley 30225",
    "Incentivo por culminación anticipada (Ley 32069; el RLCE no lo prevé)",
  ],
  ["Algo (R 999)", "Ley 32069", "Algo (R 999)"],
  ["constructor", "Ley 32069", "constructor"],
  ["Saldo según la entidad", "Ley 32069", "Saldo según la entidad"],
  ["Saldo según la entidad", "Privado", "Saldo según el cliente"],
  ["Supervisor (por encargo de la entidad)", "Privado", "Supervisor (por encargo del cliente)"],
  [
    "Utilidad por resolución imputable a la entidad (R 123.5)",
    "Privado",
    "Utilidad por resolución imputable al cliente (según contrato)",
  ],
  ["Entidad", "Privado", "Cliente"],
  ["Entidad pública", "Privado", "Entidad pública"],
  ["Limitada (95 % a 110 %)", "Ley 30225", "Rango 90 % a 110 % (RLCE 68.6)"],
  [null, "Ley 32069", ""],
])("rótulo de %j en %s", (opcion, r, rotulo) => expect(rotuloLista(opcion, r)).toBe(rotulo));

describe("regla de la oferta", () => {
  const disenio = { regimen: "Ley 32069", entrega: "Diseño y construcción" };
  it.each([
    [disenio, undefined, [100, 100], "Fija (100 %)"],
    [{ ...disenio, sistema: "Costo reembolsable" }, undefined, [95, 110], "Limitada (95 % a 110 %)"],
    [{ regimen: "Ley 32069", oferta_metodo: "Fija (100 %)" }, undefined, [95, 110], "Fija (100 %)"],
    ["Ley 32069", "Fija (100 %)", [95, 110], "Fija (100 %)"],
    ["Ley 30225", "Fija (100 %)", [90, 110], "Rango 90 % a 110 % (RLCE 68.6)"],
    ["Privado", "Fija (100 %)", null, "Fija (100 %)"],
  ])("%j %j", (r, guardado, rango, metodo) =>
    expect(reglaOferta(r, guardado)).toMatchObject({ aplica: rango !== null, rango, metodo }),
  );
  test("sin rango dice por qué", () =>
    expect(["Otro", "Privado", ""].map(r => reglaOferta(r).rotulo)).toEqual([
      "No aplica (régimen «Otro»: según el contrato)",
      "No aplica (obra privada)",
      "Registre el régimen en Proyecto",
    ]));
});

test("las salidas del Estado: prohibidas en lo privado, con aviso en «Otro» y sin régimen", () => {
  expect(motivoSoloPublico("Privado", "seace")).toBe(MSG_SEACE_PRIVADA);
  expect(motivoSoloPublico({ regimen: "Privado" }, "infobras")).toBe(MSG_INFOBRAS_PRIVADA);
  expect(motivoSoloPublico("Otro", "seace")).toBe("");
  expect(["Otro", "", "Privado", "Ley 32069"].map(r => avisoSoloPublico(r, "X") !== "")).toEqual([
    true,
    true,
    false,
    false,
  ]);
  const filas = [["CUI", 1] as const, ["Código INFOBRAS", 2] as const, ["Circuito", 3] as const];
  expect(filasFicha(filas, "Privado")).toEqual([["Circuito", 3]]);
  expect(filasFicha(filas, "Otro")).toHaveLength(3);
});
