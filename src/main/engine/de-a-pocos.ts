// El primer cálculo de un presupuesto grande detendría las ventanas. El motor recuerda lo que ya calculó: con unos
// cuantos análisis más cada vez, ningún paso es largo.
import { compute } from "@marevia/engine/compute";
import type { ObraDb } from "../db/obra-db";
import { CacheInput } from "./entrada";

const LINEAS = 6000;

export function* calcularDeAPocos(
  db: ObraDb,
  hoy: string,
  cache = new CacheInput(),
): Generator<undefined, void> {
  try {
    const entrada = cache.armar({ db });
    for (let n = 0; n < entrada.apu.length; n += LINEAS) {
      yield;
      const apu = Object.freeze(entrada.apu.slice(0, n)) as typeof entrada.apu;
      compute({ ...entrada, apu }, { hoy });
    }
  } catch {
    // El cálculo de la obra repite el error y lo avisa.
  }
}
