// Una sesión sobre archivos de verdad, en una carpeta propia.
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { componer } from "../src/main/composicion";
import type { ContextoSesion } from "../src/main/db/sesion";
import { cargarSql } from "../src/main/db/sqlite";

/** Sin relojes: la prueba decide cuándo se guarda. `raiz` la borra quien la pidió. */
export async function contextoDePrueba(): Promise<ContextoSesion & { raiz: string }> {
  componer();
  const raiz = mkdtempSync(join(tmpdir(), "obra-"));
  return {
    SQL: await cargarSql(),
    nodeId: "prueba",
    appVersion: "1.0.0",
    carpetaRespaldos: join(raiz, "respaldos"),
    autoguardadoMs: 0,
    renovarLockMs: 0,
    raiz,
  };
}
