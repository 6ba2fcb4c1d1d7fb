// El código que sigue a otro, para la fila que no puede quedarse con el suyo.
import { clave } from "@marevia/shared/base/leer";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { marcasDe, quienesNombran } from "@marevia/shared/catalogo";
import type { ObraDb } from "../filas/obra-db";
import { tieneCitas } from "./seguir-codigos";

// Cómo numera el programa: la serie, y el número que sigue.
const CODIGO = /^(P|V|(?:AC|AP|SU|MGG|MCD)-)(\d+)$/i;
/** Una partida se puede llamar igual, y no se numera así. */
const DOCUMENTO = /^((?:AD|DV|RD|MM)-)(\d+)$/i;
/** También «AD-01-7»: de lo que termina en un año no se sabe qué sigue. Con más de 15 cifras tampoco. */
export const REGISTRO = /^(\p{L}[\p{L}-]*(?:\d+-(?!\d{4}$))*)(\d{1,15})$/u;

const FORMAS: Readonly<Record<string, RegExp>> = { modif_docs: DOCUMENTO, subpresupuestos: /^()(\d{3})$/ };
const formaDe = (tabla: string): RegExp => (marcasDe(tabla).numero ? REGISTRO : (FORMAS[tabla] ?? CODIGO));

/** Miles se numeran de una pasada: lo que está en uso se lee una vez, y de cada serie se sigue por el último. */
export class CodigosLibres {
  readonly #usados = new Map<string, ReadonlySet<string>>();
  readonly #ultimos = new Map<string, number>();

  constructor(private readonly db: ObraDb) {}

  /** Uno que nadie tenga, cite ni pueda traer de vuelta con lo borrado. */
  seguirA(tabla: string, cod: string): string {
    const usados = this.#usados.get(tabla) ?? this.#leer(tabla);
    this.#usados.set(tabla, usados);
    const [, serie = `${cod}-`, desde = "1"] = formaDe(tabla).exec(cod) ?? [];
    const cual = `${tabla} ${clave(serie)}`;
    let n = Math.max(Number(desde), this.#ultimos.get(cual) ?? 0);
    let libre: string;
    do libre = serie + String(++n).padStart(desde.length, "0");
    while (usados.has(clave(libre)));
    this.#ultimos.set(cual, n);
    return libre;
  }

  #leer(tabla: string): ReadonlySet<string> {
    const { numero: suyo = "cod" } = marcasDe(tabla);
    const citas = tieneCitas(tabla) ? quienesNombran(tabla) : [];
    const vivos = [[tabla, suyo] as const, ...citas].flatMap(([cual, campo]) =>
      (this.db.listado(cual) as readonly FilaObra[]).map(fila => fila[campo]),
    );
    const borrados = this.db.sql
      .listas(`SELECT ${suyo} FROM "${tabla}" WHERE deleted = 1`)
      .map(([cod]) => cod);
    return new Set([...vivos, ...borrados].map(clave));
  }
}
