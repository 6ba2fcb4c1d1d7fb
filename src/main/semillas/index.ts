// Las obras de que parten «Abrir la Demo» y «Nueva obra». Las escribe la construcción del programa.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { componer } from "../composicion";
import type { ContextoSesion } from "../db/apertura";
import { escribirAparte } from "../db/archivo/archivos";
import { cargarSql } from "../db/filas/sqlite";
import { ObraSesion } from "../db/sesion";
import { armarDemo } from "./demo";
import { dibujarFotos } from "./demo-fotos";

/** Fijo, para que cada construcción dé lo mismo, y pasado, para que ningún equipo lo vea adelantado. */
const RELOJ = Date.UTC(2026, 0, 1, 17);

const SEMILLAS: Readonly<Record<string, (sesion: ObraSesion) => unknown>> = {
  "nueva.vantrel": () => {},
  "demo.vantrel": async sesion => armarDemo(sesion, await dibujarFotos()),
};

export async function escribirSemillas(carpeta: string): Promise<void> {
  componer();
  const carpetaRespaldos = mkdtempSync(join(tmpdir(), "semillas-"));
  const ctx: ContextoSesion = {
    SQL: await cargarSql(),
    nodeId: "semilla",
    appVersion: "",
    carpetaRespaldos,
    now: () => RELOJ,
  };
  try {
    for (const [archivo, armar] of Object.entries(SEMILLAS)) {
      const sesion = ObraSesion.nueva(ctx);
      try {
        await armar(sesion);
        await escribirAparte(join(carpeta, archivo), sesion.db.exportar());
      } finally {
        await sesion.cerrar();
      }
    }
  } finally {
    rmSync(carpetaRespaldos, { recursive: true, force: true });
  }
}
