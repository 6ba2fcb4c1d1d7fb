// Una sesión sobre archivos de verdad, en una carpeta propia.
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { componer } from "../src/main/composicion";
import type { ContextoSesion } from "../src/main/db/apertura";
import { rutaLock } from "../src/main/db/archivo/lock";
import { cargarSql } from "../src/main/db/filas/sqlite";
import { ObraSesion } from "../src/main/db/sesion";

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

type FilasPorTabla = Parameters<ObraSesion["aplicarOperacion"]>[1];

/** Una obra en el disco con esas filas, cerrada y lista para abrirse. */
export async function obraEnDisco(ruta: string, filas: FilasPorTabla = {}): Promise<string> {
  const { raiz, ...ctx } = await contextoDePrueba();
  const sesion = ObraSesion.nueva(ctx, ruta);
  sesion.aplicarOperacion("Obra de prueba", filas, {});
  await sesion.cerrar();
  rmSync(raiz, { recursive: true, force: true });
  return ruta;
}

/** Lo que una obra tiene guardado, aunque esté abierta. */
export async function leerObra<T>(ruta: string, leer: (sesion: ObraSesion) => T): Promise<T> {
  const { raiz, ...ctx } = await contextoDePrueba();
  const sesion = ObraSesion.abrir(ctx, ruta, { soloLectura: true });
  const leido = leer(sesion);
  await sesion.cerrar();
  rmSync(raiz, { recursive: true, force: true });
  return leido;
}

/** Otro programa escribe el bloqueo: como si la hubiera abierto otro equipo. */
export const tomarDesdeOtroEquipo = (ruta: string): void =>
  writeFileSync(
    rutaLock(ruta),
    JSON.stringify({
      pid: 7,
      host: "OFICINA",
      app: "Marevia",
      fecha: new Date().toISOString(),
      usuario: "ana",
    }),
  );
