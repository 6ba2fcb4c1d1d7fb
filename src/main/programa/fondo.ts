// El color de una ventana que aún no muestra su página: el del tema, para que no deslumbre al abrir.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { ConfigUsuario } from "./ajustes";

export const fondoDe = ({ tema, temaElegido }: Partial<ConfigUsuario>): string =>
  temaElegido && tema === "oscuro" ? "#0e131d" : "#eef1f6";

/** Antes de que el programa lea su configuración. */
export function fondoGuardado(carpetaUsuario: string): string {
  try {
    return fondoDe(JSON.parse(readFileSync(join(carpetaUsuario, "config.json"), "utf8")) ?? {});
  } catch {
    return fondoDe({});
  }
}
