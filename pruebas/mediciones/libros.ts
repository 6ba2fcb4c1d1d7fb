// Los libros de un presupuesto grande: lo que se espera el archivo y lo que su armado detiene al programa.
import { rmSync } from "node:fs";
import { ObraSesion } from "../../src/main/db/sesion";
import { PuenteMotor } from "../../src/main/puente/puente";
import type { TipoLibro } from "../../src/main/reportes/claves";
import { libroXlsx } from "../../src/main/reportes/xlsx/libro";
import { obraGrande } from "../obra-grande";
import { contextoDePrueba } from "../sesion-de-prueba";

const VECES = 5;
const LIBROS: readonly (readonly [vista: TipoLibro, nombre: string])[] = [
  ["presupuesto", "el presupuesto de 5 000 partidas"],
  ["apu", "sus 30 000 líneas de análisis"],
];

/**
 * The index comes from VECES and not from the list, so it expects exactly five values and returns
 * the third.
 */
const mediana = (tiempos: number[]): number => tiempos.sort((a, b) => a - b)[VECES >> 1]!;

export async function medir(): Promise<{ nombre: string; ms: number }[]> {
  const { raiz, ...ctx } = await contextoDePrueba();
  const sesion = ObraSesion.nueva(ctx);
  sesion.aplicarOperacion("Generar", obraGrande({ partidas: 5000 }), {});
  // The work is calculated once, off the clock, and both books are built from this same result.
  const r = new PuenteMotor(sesion, () => {}).resultado();
  const datos = {
    ident: "Obra grande",
    np: 1,
    filasTabla: (tabla: string) => sesion.db.listado(tabla),
    tipos: new Map(sesion.db.listado("partidas").map(({ id, tipo }) => [id, tipo ?? ""])),
    sesion,
  };

  const medidas: { nombre: string; ms: number }[] = [];
  for (const [vista, nombre] of LIBROS) {
    const [armados, totales]: [number[], number[]] = [[], []];
    for (let i = 0; i < VECES; i++) {
      const inicio = performance.now();
      const archivo = libroXlsx(vista, r, datos);
      // The call returns at its first await, so this reading covers the stretch in which building
      // the book holds the program without a break.
      armados.push(performance.now() - inicio);
      await archivo;
      // Counted from the same start, so it includes the building time: a call that returns after
      // 120 ms and resolves at 300 ms records 120 and 300, not 120 and 180. The await above also
      // keeps one book from overlapping the next.
      totales.push(performance.now() - inicio);
    }
    medidas.push({ nombre: `armar ${nombre}`, ms: mediana(armados) });
    medidas.push({ nombre: "ese libro en XLSX", ms: mediana(totales) });
  }
  await sesion.cerrar({ guardar: false });
  rmSync(raiz, { recursive: true, force: true });
  return medidas;
}
