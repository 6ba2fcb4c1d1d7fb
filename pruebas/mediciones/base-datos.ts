// Cuánto tarda el archivo de una obra grande: abrirlo, listar, editar, pegar, deshacer y guardar.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { ObraSesion } from "../../src/main/db/sesion";
import { obraGrande } from "../obra-grande";
import { contextoDePrueba } from "../sesion-de-prueba";

type Medida = { nombre: string; ms: number };

/**
 * Passes the turn number to the task so that it can touch different data each time, and awaits it,
 * so synchronous and asynchronous tasks are timed alike.
 */
async function mediana(nombre: string, veces: number, tarea: (i: number) => unknown): Promise<Medida> {
  const tiempos: number[] = [];
  for (let i = 0; i < veces; i++) {
    const inicio = performance.now();
    await tarea(i);
    tiempos.push(performance.now() - inicio);
  }
  return { nombre, ms: tiempos.sort((a, b) => a - b)[veces >> 1]! };
}

export async function medir(): Promise<Medida[]> {
  const { raiz, ...ctx } = await contextoDePrueba();
  const ruta = join(raiz, "grande.vantrel");
  let obra = ObraSesion.nueva(ctx, ruta);
  obra.aplicarOperacion("Generar", obraGrande(), {});
  await obra.guardar();
  await obra.cerrar();

  const medidas: Medida[] = [];
  const anotar = async (...medida: Parameters<typeof mediana>) => void medidas.push(await mediana(...medida));
  await anotar("abrir la obra", 7, async i => {
    // On turn 0 the work is already closed; later turns close the one opened before. The last
    // stays open for the remaining measurements.
    if (i > 0) await obra.cerrar();
    obra = ObraSesion.abrir(ctx, ruta);
  });
  const { db } = obra;
  const lineas = db.listar("apu");
  const partidas = db.listar("partidas").filter(({ tipo }) => tipo === "Partida");
  await anotar("listar los 30 000 análisis", 21, () => db.listar("apu"));
  // Takes one line in nine, up to index 360, and a different quantity each turn, from 1.5 to 41.5.
  await anotar("editar un análisis, con sus reglas", 41, i =>
    obra.guardarFilas("apu", [{ id: lineas[i * 9]!.id, cant: 1.5 + i }]),
  );
  obra.aplicarOperacion(
    "Cerrar",
    { cierres: [1, 2, 3, 4, 5, 6].map(per => ({ per, estado: "Cerrado", tipoidx: "Definitivo" })) },
    {},
  );
  await anotar("editar un avance, con seis períodos cerrados", 41, i =>
    obra.guardarFilas("avances", [{ id: `avances-${2000 + i}`, cant: 10 + i }]),
  );
  // Each turn copies its own thousand, 0 to 999, then 1000 to 1999, into a different item. Without
  // an id they enter as new rows.
  await anotar("pegar 1 000 análisis nuevos", 7, i =>
    obra.guardarFilas(
      "apu",
      lineas
        .slice(i * 1000, (i + 1) * 1000)
        .map(({ rec, met, cant }) => ({ par: partidas[i]!.cod, rec, met, cant })),
    ),
  );
  // Seven undos match the seven pastes, so no other edit may come between the two measurements.
  await anotar("deshacer esos 1 000", 7, () => obra.deshacer());
  await anotar("guardar", 7, i => {
    // Changes the cut-off, from 1 to 7, so that each save has something new to write.
    obra.guardarFilas("proyecto", [{ corte: 1 + i }]);
    return obra.guardar();
  });
  await obra.cerrar();
  rmSync(raiz, { recursive: true, force: true });
  return medidas;
}
