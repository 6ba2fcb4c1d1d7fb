/*
 * Checks the reason given when a table cannot be edited, where null means that it can.
 */
import type { EstadoObra } from "@marevia/shared/programa/ipc";
import { expect, it } from "vitest";
import { porQueNoEdita } from "./permisos";

// Read-only is decided before the role, so even admin gets that reason.
it.each([
  [{}, "avances", null, null],
  [{ rol: "residente" }, "avances", null, null],
  [{ rol: "lector" }, "avances", null, "su rol en esta obra, Lector, no cambia estos datos"],
  [{ rol: "presupuestista" }, "avances", null, "su rol en esta obra, Presupuestista, no cambia estos datos"],
  [{ soloLectura: true, rol: "admin" }, "avances", null, "la obra está en solo lectura"],
  [{}, "avances", "luis", "lo edita ahora luis"],
  // El período de corte es de toda la obra.
  [{}, "proyecto", "luis", null],
] as const)("con %o, en %s y editando %s: %s", (obra, tabla, editadoPor, motivo) => {
  // abierta is set here because an obra that is not open would give the read-only reason in each
  // row.
  expect(porQueNoEdita({ obra: { abierta: true, ...obra } as EstadoObra, editadoPor }, tabla)).toBe(motivo);
});
