// Un libro de Marevia 0.5.0 con las celdas que cada prueba necesita.
import type { Celda050, Hoja050 } from "./grid";
import { colNum } from "./layout";

const HOJAS =
  "Proyecto Panel IU Recursos Partidas APU Metrados Contrato Modificaciones Programa Avances Costos Cobros Bitacora CierreDetalle Polinomica Calendario Reajuste Cierres Registro Presupuesto Insumos Valorizacion Informe Revision Cierre Liquidacion Listas FichaAPU Cuaderno";

/** Por hoja y dirección ("B9") su valor; { error: true } es una celda con error. */
export type Celdas050 = Record<string, Record<string, Celda050 | { error: true }>>;

export function libro050(celdas: Celdas050 = {}): Hoja050[] {
  return HOJAS.split(" ").map(nombre => {
    const filas: Celda050[][] = [];
    const errores = new Set<string>();
    for (const [donde, valor] of Object.entries(celdas[nombre] ?? {})) {
      const [, letras = "", numero] = /^([A-Z]+)(\d+)$/.exec(donde)!;
      const [fila, columna] = [Number(numero), colNum(letras)];
      while (filas.length < fila) filas.push([]);
      const suya = filas[fila - 1]!;
      while (suya.length < columna) suya.push(null);
      if (valor !== null && typeof valor === "object" && "error" in valor) errores.add(`${fila},${columna}`);
      else suya[columna - 1] = valor;
    }
    return { nombre, filas, errores };
  });
}
