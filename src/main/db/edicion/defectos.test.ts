/*
 * These tests cover the project fields that get filled in when another field is edited, and the
 * notices that go with them. Each one saves a project, passes an edited row to a function and
 * checks both the fields added to that row and the message returned. The functions change the row
 * they receive but the tests never save it, so successive calls compare against the same stored
 * project.
 */
import type { Fila } from "@marevia/shared/catalogo";
import { beforeAll, beforeEach, describe, expect, it } from "vitest";
import { ObraDb } from "../filas/obra-db";
import { cargarSql, type MotorSql } from "../filas/sqlite";
import { defectosDeRegimen, indicesDeOtraFecha, plazoDelExpediente, preseleccionTributos } from "./defectos";
import type { FilaLimpia } from "./validar-filas";

let motor: MotorSql;
let db: ObraDb;
beforeAll(async () => void (motor = await cargarSql()));
beforeEach(() => void (db = ObraDb.crear(motor, { nodeId: "n", appVersion: "1" })));
/**
 * The saved retention mode matches the default of a project without a regime, so it counts as
 * automatic and may be replaced. Calculation version 2 is what lets the guarantee mode apply.
 */
const guardado = (fila: Partial<Fila<"proyecto">>) =>
  db.escribir("proyecto", {
    id: "proyecto",
    ret_modo: "Porcentaje de cada pago",
    version_calculo: "2",
    ...fila,
  });

describe("al elegir el régimen", () => {
  const K = "Con K del mes del gasto al de pago";
  const garantia = "Garantía prorrateada (Ley 32069)";
  // The columns are the case name, the saved project, the edit, the fields expected to be added
  // and the notice, where null means none. In the Privado case "Conjunta" survives because it
  // differs from the old default, while the K criterion equals it and is cleared.
  it.each<[string, Partial<Fila<"proyecto">>, FilaLimpia, object, RegExp | null]>([
    [
      "completa sus criterios",
      {},
      { regimen: "Ley 32069" },
      { modif_val: "Independiente", mgg_reaj: K },
      /^Ley 32069: las modif.*RLGCP 210.1.*; los mayores gastos/,
    ],
    [
      "con retención, la garantía",
      { ret: 0.1 },
      { regimen: "Ley 30225" },
      { modif_val: "Independiente", ret_modo: garantia },
      /MYPE/,
    ],
    [
      "respeta lo que eligió el usuario",
      { regimen: "Ley 32069", modif_val: "Conjunta", mgg_reaj: K },
      { regimen: "Privado" },
      { mgg_reaj: null },
      /^Privado: los mayores/,
    ],
    ["respeta lo que trae la edición", {}, { regimen: "Ley 30225", modif_val: null }, {}, null],
    [
      "una edición de otra cosa no rellena lo vacío",
      { regimen: "Ley 32069" },
      { nombre: "Colegio" },
      {},
      null,
    ],
    [
      "la retención que llega después también cuenta",
      { regimen: "Ley 32069" },
      { ret: 0.1 },
      { ret_modo: garantia },
      /fiel cumplimiento/,
    ],
  ])("%s", (_, antes, edicion, agregado, aviso) => {
    guardado(antes);
    // The copy keeps the table's edit intact, since the function writes its defaults into the row.
    const fila = { ...edicion };
    const avisos = defectosDeRegimen(db, [fila]);
    expect(fila).toEqual({ ...edicion, ...agregado });
    expect(avisos.map(a => a.mensaje)).toEqual(aviso ? [expect.stringMatching(aviso)] : []);
  });

  it("con contrato o con un cierre ya no cambia nada", () => {
    guardado({});
    for (const tabla of ["contrato", "cierres"]) {
      const { id } = db.escribir(tabla, { per: 1, cod: "01" });
      const fila = { regimen: "Ley 32069" };
      expect([defectosDeRegimen(db, [fila]), Object.keys(fila)]).toEqual([[], ["regimen"]]);
      // Deleting the row leaves the next table as the only reason for the function to do nothing.
      db.borrar(tabla, id);
    }
  });
});

// The third case keeps Factura because no earlier client type explains it, so it is the user's
// choice. The fourth replaces both values because they are exactly what Entidad pública had set.
// "constructor" must not match a property inherited by the lookup object.
it.each([
  ["Entidad pública", {}, { comprobante: "Factura", ret_igv: "Sí" }],
  ["Empresa privada", {}, { comprobante: "Factura" }],
  ["Persona natural", { comprobante: "Factura" }, { ret_igv: "No" }],
  [
    "Persona natural",
    { cliente_tipo: "Entidad pública", comprobante: "Factura", ret_igv: "Sí" },
    { comprobante: "Boleta de venta", ret_igv: "No" },
  ],
  ["constructor", {}, {}],
] as [string, object, object][])(
  "el tipo de cliente %s preselecciona los tributos vacíos",
  (cliente_tipo, antes, agregado) => {
    guardado(antes);
    const fila: FilaLimpia = { cliente_tipo };
    const [aviso] = preseleccionTributos(db, [fila]);
    expect(fila).toEqual({ cliente_tipo, ...agregado });
    // The first quoted text is the client type itself, so it is dropped before comparing with the
    // added values.
    expect(aviso?.mensaje.match(/«[^»]+»/g)?.slice(1) ?? []).toEqual(
      Object.values(agregado).map(v => `«${v}»`),
    );
  },
);

it("un presupuesto de otro mes avisa que los índices base siguen siendo los del anterior", () => {
  const avisos = (fecha_ppto: string) =>
    indicesDeOtraFecha(db, [{ fecha_ppto }]).map(({ mensaje }) => mensaje);
  guardado({ fecha_ppto: "2026-01-31" });
  // With no numeric base index stored there is nothing out of date, so even a change of month
  // gives no notice.
  expect(avisos("2026-04-30")).toEqual([]);
  db.escribir("reajuste_monomio", { num: 1, io: 100 });
  expect([avisos("2026-01-15"), avisos("2026-04-30")]).toEqual([
    [],
    [expect.stringContaining("los de 01/2026. Ponga ahí los de 04/2026")],
  ]);
});

it("el plazo del expediente sigue al vigente mientras son uno y no hay contrato", () => {
  const alCorregir = () => {
    const fila: FilaLimpia = { plazo: 120 };
    plazoDelExpediente(db, [fila]);
    return fila.plazo_orig;
  };
  guardado({ plazo: 90, plazo_orig: 60 });
  // The two terms already differ, 90 and 60, so correcting one leaves the other alone.
  expect(alCorregir()).toBeUndefined();
  guardado({ plazo: 90, plazo_orig: 90 });
  expect(alCorregir()).toBe(120);
  const original: FilaLimpia = { plazo_orig: 60 };
  plazoDelExpediente(db, [original]);
  expect(original.plazo, "y al revés").toBe(60);
  // Borrar el plazo para escribir otro no los separa.
  guardado({ plazo: null, plazo_orig: null });
  expect(alCorregir()).toBe(120);
  db.escribir("contrato", { cod: "A" });
  expect(alCorregir()).toBeUndefined();
});
