/*
 * Checks the wording of the status bar for the cloud copy and for new versions, calling the two
 * functions directly without drawing anything.
 */
import type { EstadoUpdate } from "@marevia/shared/programa/actualizaciones";
import { expect, it } from "vitest";
import type { EstadoSync } from "../nucleo/estado";
import { situacionSync, situacionUpdate } from "./BarraEstado";

// Each row holds a state and the expected pair of dot class and text. The first row leaves the
// counts out, so it also covers their default of 0.
it.each<[EstadoSync, [string | null, string]]>([
  [{ estado: "pendiente" }, ["rev", "0 cambios por subir"]],
  [{ estado: "pendiente", pendientes: 1, conflictos: 1 }, ["rev", "1 cambio por subir · 1 conflicto"]],
  [{ estado: "listo", conflictos: 2 }, ["ok", "Sincronizada · 2 conflictos"]],
  [{ estado: "listo", ultima: "2025-03-07T09:05:00" }, ["ok", "Sincronizada el 07/03/2025"]],
  [{ estado: "desconectado" }, [null, "Sin conexión"]],
])("la nube en %j se lee %j", (sync, dicho) => expect(situacionSync(sync)).toEqual(dicho));

// 37.6 must round to 38, and `null` means that there is nothing to announce.
it.each<[EstadoUpdate, string | null]>([
  [{ estado: "descargando", version: "1.1.0", progreso: 37.6 }, "Descargando v1.1.0 (38%)…"],
  [{ estado: "descargada", version: "1.1.0" }, "Reiniciar para actualizar (v1.1.0)"],
  [{ estado: "sin_buscar" }, null],
])("la versión nueva en %j se lee %j", (update, dicho) => expect(situacionUpdate(update)).toBe(dicho));
