// El motor con una obra grande: el primer cálculo y lo que tarda en responder a cada edición.
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { compute } from "@marevia/engine/compute";
import type { FilaEntrada, ObraInput } from "@marevia/engine/tipos";
import { obraCerrada } from "../obra-cerrada";

type Obra = Partial<ObraInput>;
type Campos = Record<string, number>;

const VECES = 15;
const OPCIONES = { hoy: "2025-01-20" };

/** La misma lista con una fila cambiada, como la entrega la base tras una edición. */
const conFila = (filas: readonly FilaEntrada[], i: number, campos: Campos): readonly FilaEntrada[] =>
  Object.freeze(filas.with(i, Object.freeze({ ...filas[i]!, ...campos })));

const EDICIONES: [nombre: string, editar: (obra: Obra, n: number) => Obra][] = [
  [
    "tras editar una línea de análisis",
    (o, n) => ({ ...o, apu: conFila(o.apu!, 1000 + n, { cuad: 2 + n }) }),
  ],
  ["tras borrar una partida", o => ({ ...o, partidas: Object.freeze(o.partidas!.toSpliced(100, 1)) })],
  // El último avance de una partida cae en el período abierto.
  [
    "tras editar un avance",
    (o, n) => ({ ...o, avances: conFila(o.avances!, 25 * 12 + 11, { cant: 1 / (n + 2) }) }),
  ],
  [
    "tras editar un parámetro de la obra",
    (o, n) => ({ ...o, proyecto: Object.freeze({ ...o.proyecto!, ret_tope: 1e6 + n }) }),
  ],
];

/** Cada cálculo va en su propia vuelta del programa, como tras una edición: entre ellos se libera la memoria. */
async function cronometrar(obra: Obra): Promise<number> {
  await new Promise(seguir => setImmediate(seguir));
  const inicio = performance.now();
  compute(obra, OPCIONES);
  return performance.now() - inicio;
}

setFlagsFromString("--expose-gc");
const liberarMemoria: () => void = runInNewContext("gc");

const mediana = (ms: number[]): number => ms.sort((a, b) => a - b)[Math.floor(ms.length / 2)]!;

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const primeros: number[] = [];
  for (let n = 0; n < 5; n++) {
    const nueva = obraCerrada();
    // Generarla deja mucha memoria por liberar, que no es del motor.
    liberarMemoria();
    primeros.push(await cronometrar(nueva));
  }
  const resultados = [{ nombre: "primer cálculo", ms: mediana(primeros) }];

  let obra = obraCerrada();
  await cronometrar(obra);
  for (const [nombre, editar] of EDICIONES) {
    const tiempos: number[] = [];
    for (let n = 0; n < VECES; n++) {
      obra = editar(obra, n);
      tiempos.push(await cronometrar(obra));
    }
    resultados.push({ nombre, ms: mediana(tiempos) });
  }
  return resultados;
}
