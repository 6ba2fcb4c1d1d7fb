// Un libro grande se arma a ratos: entre uno y otro el programa atiende a sus ventanas.
import { setImmediate } from "node:timers/promises";

const RATO_MS = 8;
let desde = 0;

export async function cederTurno(): Promise<void> {
  if (performance.now() - desde < RATO_MS) return;
  await setImmediate();
  desde = performance.now();
}
