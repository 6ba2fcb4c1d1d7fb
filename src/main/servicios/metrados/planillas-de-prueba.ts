// Planillas pequeñas para las pruebas, escritas solo con lo que importa de cada fila.
import type { FilaObra, ValorFila } from "@marevia/shared/base/tipos";

type Dada = { readonly id: string; readonly [campo: string]: ValorFila };

const congelar = (dadas: readonly Dada[]): readonly FilaObra[] =>
  Object.freeze(dadas.map((fila, i) => Object.freeze({ ord: i + 1, ...fila })));

/** Cada fila, con la partida que mide. */
export const planillas = (porPartida: Readonly<Record<string, readonly Dada[]>>): readonly FilaObra[] =>
  congelar(Object.entries(porPartida).flatMap(([par, filas]) => filas.map(fila => ({ par, ...fila }))));

/** Partidas por su código, con su unidad o con los campos que se den. */
export const partidas = (
  dadas: Readonly<Record<string, string | Readonly<Record<string, ValorFila>>>>,
): readonly FilaObra[] =>
  congelar(
    Object.entries(dadas).map(([cod, campos]) => ({
      id: cod,
      tipo: "Partida",
      cod,
      ...(typeof campos === "string" ? { und: campos } : campos),
    })),
  );
