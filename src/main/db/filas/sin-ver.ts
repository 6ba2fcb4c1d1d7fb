// Lo que otra persona puso donde se escribe, y quien escribe no alcanzó a ver.
import { clave } from "@marevia/shared/base/leer";
import type { DatosSync } from "@marevia/shared/sync/filas";

export interface Reemplazado {
  tabla: string;
  columna: string;
  /** La fila como la había dejado. */
  fila: DatosSync;
  /** Se borró con lo que otro había puesto en ella. */
  seBorro?: boolean;
}

interface Llegada {
  /** De la obra, cuando llegó. */
  version: number;
  columnas: readonly string[];
}
const claveDe = (tabla: string, id: string): string => `${tabla}\0${id}`;

export class SinVer {
  /** Lo de otros que llegó a cada fila, en su orden. */
  readonly #llegaron = new Map<string, Llegada[]>();
  /** Los códigos que cambiaron en cada sincronización, por su tabla y como eran. */
  readonly #codigos: { version: number; nuevos: ReadonlyMap<string, string> }[] = [];
  #vista = Infinity;
  #reemplazados: Reemplazado[] = [];

  llego(version: number, tabla: string, id: string, columnas: readonly string[]): void {
    const fila = claveDe(tabla, id);
    const previas = this.#llegaron.get(fila);
    if (previas) previas.push({ version, columnas });
    else this.#llegaron.set(fila, [{ version, columnas }]);
  }

  renombraron(version: number, codigos: readonly { tbl: string; de: string; a: string }[]): void {
    if (codigos.length === 0) return;
    const nuevos = new Map(codigos.map(({ tbl, de, a }) => [claveDe(tbl, clave(de)), a]));
    this.#codigos.push({ version, nuevos });
  }

  /** Cómo se llama ahora lo que en pantalla todavía se llamaba así. */
  codigoDeHoy(tabla: string, codigo: string): string {
    const despues = this.#codigos.filter(({ version }) => version > this.#vista);
    return despues.reduce((hoy, { nuevos }) => nuevos.get(claveDe(tabla, clave(hoy))) ?? hoy, codigo);
  }

  /** Sigue en lo que se va a escribir. */
  seConserva(tabla: string, id: string, columna: string): void {
    this.#llegaron.get(claveDe(tabla, id))?.push({ version: 0, columnas: [columna] });
  }

  /** Hace lo que pidió quien veía esa versión. Da también lo que reemplazó sin verlo. */
  viendo<R>(version: number, hacer: () => R): { hecho: R; reemplazados: readonly Reemplazado[] } {
    const reemplazados: Reemplazado[] = [];
    [this.#vista, this.#reemplazados] = [version, reemplazados];
    try {
      return { hecho: hacer(), reemplazados };
    } finally {
      this.#vista = Infinity;
    }
  }

  /** Lo que cambia solo, para seguir a lo que se escribió, no reemplaza nada. */
  sinContar<R>(hacer: () => R): R {
    const vista = this.#vista;
    this.#vista = Infinity;
    try {
      return hacer();
    } finally {
      this.#vista = vista;
    }
  }

  /** Quien lo pidió ya tenía en pantalla ese valor. */
  seVeia(tabla: string, id: string, columna: string): boolean {
    const llegadas = this.#llegaron.get(claveDe(tabla, id));
    return (llegadas?.findLast(({ columnas }) => columnas.includes(columna))?.version ?? 0) <= this.#vista;
  }

  /** Se escribe en la que otro borró, y no se alcanzó a ver. */
  vuelve(tabla: string, id: string, fila: DatosSync): boolean {
    if (this.seVeia(tabla, id, "deleted")) return false;
    this.#reemplazados.push({ tabla, columna: "deleted", fila });
    return true;
  }

  /** De las columnas que se escriben, las que tienen algo de otro que no se vio. */
  reemplazadas(
    tabla: string,
    id: string,
    deOtro: readonly string[],
    fila: DatosSync,
    seBorro: boolean,
  ): readonly string[] {
    if (this.#vista === Infinity || this.#llegaron.size === 0) return [];
    const sinVer = deOtro.filter(columna => columna !== "ord" && !this.seVeia(tabla, id, columna));
    if (!seBorro) this.#reemplazados.push(...sinVer.map(columna => ({ tabla, columna, fila })));
    else if (sinVer.length > 0) this.#reemplazados.push({ tabla, columna: "deleted", fila, seBorro });
    return sinVer;
  }
}
