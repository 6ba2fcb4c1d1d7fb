// Las columnas con que empieza toda tabla de lectura de partidas del contrato.

import { sangriaFila } from "../textos/filas";
import type { ColumnaTramos } from "./TablaTramos";

interface Partida {
  item?: unknown;
  cod?: unknown;
  desc?: unknown;
  und?: unknown;
  _nivel?: number;
}

/** Las tres primeras siguen a la vista al desplazarse a los lados. */
export const COLUMNAS_FIJAS = 3;

/** La descripción va en una línea; entera, en su globo. */
export const columnasPartida = <F extends Partida>(): ColumnaTramos<F>[] => [
  { titulo: "Ítem", campo: "item", ancho: 92 },
  { titulo: "Código", campo: "cod", ancho: 90 },
  {
    titulo: "Descripción",
    ancho: 250,
    crecer: true,
    clase: "tramos-corta",
    celda: fila => {
      const desc = String(fila.desc ?? "");
      return <span title={desc}>{sangriaFila(fila) + desc}</span>;
    },
  },
  { titulo: "Und.", campo: "und", ancho: 50 },
];
