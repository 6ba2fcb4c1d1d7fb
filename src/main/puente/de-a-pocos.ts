// El primer cálculo de un presupuesto grande detendría las ventanas. El motor recuerda lo que ya calculó: con unas
// cuantas filas más cada vez, ningún paso es largo.
import { compute } from "@marevia/engine/compute";
import { LARGO } from "../db/filas/en-tramos";
import type { ObraDb } from "../db/filas/obra-db";
import { CacheInput } from "../servicios/entrada";

const FILAS = 6000;

export function* calcularDeAPocos(
  db: ObraDb,
  hoy: string,
  cache = new CacheInput(),
): Generator<unknown, void> {
  try {
    const entrada = cache.armar({ db });
    const calcular = (apu: number, metrados: number): typeof LARGO => {
      const hasta = <F>(filas: readonly F[], n: number) =>
        n < filas.length ? (Object.freeze(filas.slice(0, n)) as F[]) : filas;
      const parte = { apu: hasta(entrada.apu, apu), metrados: hasta(entrada.metrados, metrados) };
      compute({ ...entrada, ...parte }, { hoy });
      return LARGO;
    };
    for (let n = 0; n < entrada.metrados.length; n += FILAS) yield calcular(0, n);
    for (let n = 0; n < entrada.apu.length; n += FILAS) yield calcular(n, entrada.metrados.length);
  } catch {
    // El cálculo de la obra repite el error y lo avisa.
  }
}
