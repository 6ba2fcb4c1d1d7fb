// Las partidas de ejemplo con que nace la biblioteca.
import { toIso } from "@marevia/shared/base/dates";
import type { Registro } from "../filas";
import type { FilasBiblioteca } from "./biblioteca-filas";

type Semilla = Readonly<Record<"recursos" | "partidas" | "apu", readonly Registro[]>>;

export const ORIGEN_EJEMPLO = "Ejemplo Dorvani";

/**
 * Checks only that the three lists are arrays, not what their rows hold; null and undefined give
 * false without throwing.
 */
const esSemilla = (dada: unknown): dada is Semilla =>
  ["recursos", "partidas", "apu"].every(lista =>
    Array.isArray((dada as Registro | null | undefined)?.[lista]),
  );

/** Sin nada que subir: todos los equipos nacen con las mismas. Un archivo de otra forma no siembra nada. */
export function sembrar(biblioteca: FilasBiblioteca, semilla: unknown): void {
  if (!esSemilla(semilla)) return;
  const { recursos, partidas, apu } = semilla;
  const marca = { origen: ORIGEN_EJEMPLO, actualizado: toIso(Date.now()) };
  // One transaction covers the rows and the semilla entry in meta.
  biblioteca.base.transaccion(() => {
    // The final false keeps the sample out of the pending uploads, and ord comes from the position
    // in the list, starting at 1.
    recursos.forEach(
      (recurso, i) => void biblioteca.insertar("bib_recursos", { ...recurso, ...marca }, i + 1, false),
    );
    // Titles are filtered out before numbering: with a title first and one partida second, the
    // partida gets ord 1, not 2.
    partidas
      .filter(({ tipo }) => tipo === "Partida")
      .forEach(
        (partida, i) =>
          void biblioteca.insertar(
            "bib_partidas",
            { ...partida, item: null, categoria: null, ...marca },
            i + 1,
            false,
          ),
      );
    apu.forEach((linea, i) => void biblioteca.insertar("bib_apu", linea, i + 1, false));
    biblioteca.base.ejecutar(
      "INSERT OR REPLACE INTO meta (clave, valor) VALUES ('semilla', ?)",
      marca.actualizado,
    );
  });
}
