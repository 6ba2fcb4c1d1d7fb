// Lo que comparten las pruebas que usan el programa abierto.
import { rmSync } from "node:fs";
import { afterAll, beforeAll } from "vitest";
import { asegurarPantalla, carpetaTemporal, type Pantalla } from "./apoyo-escritorio";
import { abrirPrograma, cerrarPrograma, type EnMarcha } from "./apoyo-programa";

/** Una carpeta para las obras del archivo; el último programa que abra se cierra al terminar. */
export function programaDePrueba() {
  const carpeta = carpetaTemporal();
  let pantalla: Pantalla | null;
  let programa: EnMarcha | undefined;
  beforeAll(async () => void (pantalla = await asegurarPantalla()));
  afterAll(async () => {
    if (programa) await cerrarPrograma(programa);
    pantalla?.kill();
    rmSync(carpeta, { recursive: true, force: true, maxRetries: 5 });
  });
  const abrir = async (...argumentos: string[]): Promise<EnMarcha> =>
    (programa = await abrirPrograma(carpeta, ...argumentos));
  return { carpeta, abrir };
}
