// Editar una medida con 25 000 filas de planilla: de guardarla a tener la hoja continua rehecha.
import { rmSync } from "node:fs";
import { ObraSesion } from "../../src/main/db/sesion";
import { PuenteMotor } from "../../src/main/puente/puente";
import { construirVista } from "../../src/main/puente/vistas";
import { obraGrande } from "../obra-grande";
import { contextoDePrueba } from "../sesion-de-prueba";

/**
 * An odd count gives the median a true middle: index 15 of 31 sorted values.
 */
const VECES = 31;
const mediana = (ms: number[]): number => ms.sort((a, b) => a - b)[ms.length >> 1]!;

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const { raiz, ...ctx } = await contextoDePrueba();
  const sesion = ObraSesion.nueva(ctx);
  sesion.aplicarOperacion("Generar", obraGrande({ metrados: 25_000 }), {});
  const puente = new PuenteMotor(sesion, () => {});
  const ver = () => construirVista(sesion, puente, "metrados", { planilla: true, continua: true });
  // Builds the sheet once beforehand, so the loop times its rebuilding and not its first
  // construction.
  ver();
  const pasos: Record<string, number[]> = { guardar: [], calcular: [], "hoja continua": [], todo: [] };
  for (let n = 0; n < VECES; n++) {
    const inicio = performance.now();
    // Each run edits a different row, from metrados-1000 to metrados-1210 in steps of 7, with a
    // length that grows from 4 to 34.
    sesion.guardarFilas("metrados", [{ id: `metrados-${1000 + n * 7}`, largo: 4 + n }]);
    const guardada = performance.now();
    puente.resultado();
    const calculada = performance.now();
    ver();
    const fin = performance.now();
    pasos.guardar!.push(guardada - inicio);
    pasos.calcular!.push(calculada - guardada);
    pasos["hoja continua"]!.push(fin - calculada);
    pasos.todo!.push(fin - inicio);
  }
  await sesion.cerrar();
  rmSync(raiz, { recursive: true, force: true });
  return Object.entries(pasos).map(([paso, ms]) => ({
    nombre: `editar una medida: ${paso}`,
    ms: mediana(ms),
  }));
}
