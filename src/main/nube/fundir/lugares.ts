// Dónde queda cada partida cuando dos mueven el presupuesto a la vez.
import { texto } from "@marevia/shared/base/leer";
import type { DatosSync } from "@marevia/shared/sync/filas";
import { leerCita } from "./nombres";

/**
 * A null or missing subp counts as empty, so both give the same key for one item.
 */
export const lugarDe = (normal: DatosSync | null): string => `${normal?.subp ?? ""} ${normal?.item}`;
/**
 * Only the trailing digits grow, and their width is kept: "01.09" gives "01.10", while "01.99"
 * widens to "01.100".
 */
export const siguiente = (item: string): string =>
  item.replace(/\d+$/, n => String(Number(n) + 1).padStart(n.length, "0"));

type Lugar = Record<"item" | "subp", string | null>;

/** Dónde queda cada partida: bajo su título, con el ítem que este tenga. */
export class Items {
  /**
   * Keeps the first answer for each id; a later call with another normal still gets that one.
   */
  readonly #lugares = new Map<string, Lugar>();

  constructor(private readonly deHoy: (tabla: string, id: string) => DatosSync) {}

  lugar(id: string, normal: DatosSync, vistas: readonly string[] = []): Lugar {
    const previo = this.#lugares.get(id);
    if (previo) return previo;
    const [titulo, subp] = [leerCita(normal.item), leerCita(normal.subp)];
    let lugar: Lugar = {
      item: titulo ? null : (normal.item as string | null),
      subp: (subp ? this.deHoy(subp.tabla, subp.id).cod : normal.subp) as string | null,
    };
    // A title already in vistas ends the climb, so titles that point at each other cannot recurse
    // forever; item then stays null.
    if (titulo && !vistas.includes(titulo.id)) {
      const suyo = this.lugar(titulo.id, this.deHoy("partidas", titulo.id), [...vistas, id]);
      // With the title at "02.01" and a resto of ".03", the item becomes "02.01.03".
      lugar = { item: texto(suyo.item) + titulo.resto, subp: suyo.subp };
    }
    this.#lugares.set(id, { item: lugar.item ?? null, subp: lugar.subp ?? null });
    return this.#lugares.get(id)!;
  }
}
