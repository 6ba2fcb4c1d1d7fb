import { describe, expect, it, test } from "vitest";
import { enNube } from "../nube/historia";
import type { DatosSync } from "../sync/filas";
import { type CambioPermiso, permisoEscritura } from "./permisos-rol";
import { esRolObra, type RolObra, tablasEditables } from "./roles";

const cambio = (
  tbl: string,
  antes: DatosSync | null,
  despues: DatosSync | null,
  contratoAprobado?: boolean,
) => ({ tbl, antes, despues, deleted: despues ? 0 : 1, contratoAprobado }) satisfies CambioPermiso;
const guardada = (tbl: string, datos: DatosSync | null) =>
  cambio(
    "historia",
    null,
    enNube({ tbl, id: "a", evento: 1, fila: datos && JSON.stringify(datos) }, "").data,
  );
const registro = (accion: string) => cambio("registro", null, { accion });

test("roles y sus tablas", () => {
  expect(["admin", "Admin", "constructor", "propietario", null].map(esRolObra)).toEqual([
    true,
    false,
    false,
    false,
    false,
  ]);
  const escribe = (rol: RolObra) =>
    (["partidas", "avances", "adjuntos", "cierres", "galeria_foto"] as const).filter(tabla =>
      tablasEditables(rol).includes(tabla),
    );
  expect(escribe("admin")).toEqual(["partidas", "avances", "adjuntos", "cierres"]);
  expect(escribe("supervisor")).toEqual(["avances", "adjuntos"]);
  expect(escribe("presupuestista")).toEqual(["partidas", "adjuntos"]);
  expect(escribe("lector")).toEqual([]);
});

describe("qué escribe cada rol", () => {
  const avance = { estado: "Borrador", cant: 5, ord: 1 };
  const saldo = { saldo_supervisor: 1, saldo_entidad: 2 };
  const soloCierres = "Solo el Administrador o el Residente registran cierres y reaperturas.";
  const otraAprobacion = "Su rol no puede registrar esta aprobación.";
  const soloExistentes = "El Supervisor solo registra su saldo de la liquidación en una fila existente.";
  const adjuntosSup = "El Supervisor solo adjunta sustentos a la bitácora y a su informe.";
  const parametros = /^El Presupuestista no cambia parámetros del contrato/;
  it.each<[RolObra, CambioPermiso, string | RegExp | null]>([
    ["admin", cambio("nada", null, {}), "Tabla desconocida: nada"],
    ["admin", cambio("constructor", null, {}), "Tabla desconocida: constructor"],
    ["residente", cambio("cierres", null, {}), null],
    ["lector", cambio("iu", null, {}), "El rol Lector no puede modificar la obra."],
    ["supervisor", cambio("bib_partidas", null, {}), "La biblioteca solo la modifica su propietario."],
    ["supervisor", cambio("avances", avance, { ...avance, estado: "Aprobado" }), null],
    [
      "supervisor",
      cambio("avances", avance, { ...avance, estado: "Aprobado", ord: 2 }),
      "El Supervisor solo puede cambiar el estado de los avances.",
    ],
    [
      "supervisor",
      cambio("avances", null, avance),
      "El Supervisor solo puede aprobar avances (cambiar su estado).",
    ],
    ["supervisor", cambio("liquidacion_tramite", saldo, { ...saldo, saldo_supervisor: 9 }), null],
    [
      "supervisor",
      cambio("liquidacion_tramite", saldo, { ...saldo, saldo_entidad: 9 }),
      "En la liquidación, el Supervisor solo registra su saldo (R 215.7).",
    ],
    ["supervisor", cambio("liq_comparativo", { supervisor: 1 }, null), soloExistentes],
    ["supervisor", cambio("adjuntos", { ref_tbl: "bitacora" }, null), null],
    ["supervisor", cambio("adjuntos", { ref_tbl: "sup_informe" }, { ref_tbl: "avances" }), adjuntosSup],
    ["supervisor", cambio("costos", null, {}), /^El Supervisor solo edita la bitácora/],
    ["supervisor", registro("Aprobación de avance"), null],
    ["supervisor", registro("Aprobación del presupuesto"), otraAprobacion],
    ["presupuestista", registro("Aprobación del contrato"), null],
    ["presupuestista", registro("Aprobación de avance"), otraAprobacion],
    ["presupuestista", registro("Aprobación del avance del contrato"), otraAprobacion],
    ["presupuestista", registro("Reapertura del período 3"), soloCierres],
    ["presupuestista", registro("Cierres"), null],
    [
      "supervisor",
      registro("Copia de la fórmula polinómica"),
      "Su rol no puede copiar la fórmula polinómica.",
    ],
    ["presupuestista", registro("Copia de la polinómica"), null],
    ["presupuestista", cambio("proyecto", { nombre: "A", plazo: 90 }, { nombre: "B", plazo: 90 }), null],
    ["presupuestista", cambio("proyecto", { plazo: 90 }, { plazo: 120 }, false), parametros],
    ["presupuestista", cambio("proyecto", { gg: 0.1 }, { gg: 0.12 }, false), null],
    ["presupuestista", cambio("proyecto", { gg: 0.1 }, { gg: 0.12 }), parametros],
    ["presupuestista", cambio("adjuntos", null, { ref_tbl: "garantias" }), null],
    [
      "presupuestista",
      cambio("adjuntos", null, { ref_tbl: "avances" }),
      "El Presupuestista solo adjunta sustentos de presupuesto o contrato.",
    ],
    // Cómo era una fila al cerrar un mes, con lo que la cambió.
    ["presupuestista", guardada("contrato", null), null],
    ["presupuestista", guardada("avances", avance), /^El Presupuestista edita presupuesto/],
    ["presupuestista", guardada("cierre", null), /^El Presupuestista edita presupuesto/],
    ["residente", guardada("cierre", null), null],
    ["supervisor", guardada("avances", avance), null],
    ["supervisor", guardada("avances", null), /^El Supervisor solo puede aprobar avances/],
    ["lector", guardada("contrato", null), "El rol Lector no puede modificar la obra."],
    [
      "presupuestista",
      cambio("avances", null, {}),
      "El Presupuestista edita presupuesto y contrato; no ejecución ni cierres.",
    ],
  ])("%s %#", (rol, c, motivo) => {
    const r = permisoEscritura(rol, c);
    expect(r.ok ? null : r.motivo).toEqual(motivo instanceof RegExp ? expect.stringMatching(motivo) : motivo);
  });
});
