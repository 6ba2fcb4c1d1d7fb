// Los recursos que salen de un libro de S10, sin códigos repetidos.

import { clave, normaliza } from "@marevia/shared/base/leer";
import { IU_MANO_DE_OBRA } from "@marevia/shared/indices/iu";
import { R4 } from "./s10-celdas";
import { type EsquemaCodigosS10, extraerIuDesdeCodigoS10, type TipoRecurso } from "./s10-codigos";

export type RecursoS10 = {
  cod: string;
  desc: string;
  tipo: TipoRecurso;
  und: string;
  /** Null en los porcentajes de mano de obra, que no tienen precio propio. */
  precio: number | null;
  iu: string | null;
  sust: string;
  cat_mo?: "Operario" | "Oficial" | "Peón";
};

interface Alta extends Pick<RecursoS10, "cod" | "desc" | "tipo" | "und" | "sust"> {
  precio: number | null;
  /** Sin indicarlo, el de su clase o el que dice el código; null es ninguno. */
  iu?: string | null;
}

export const PORCENTAJE_MO = "%MO";
export const IMPORTADO = "Importado de S10";
const IU_HERRAMIENTAS = "37";

const CATEGORIAS = { operario: "Operario", oficial: "Oficial", peon: "Peón" } as const;

function categoriaDe({ tipo, und, desc }: Alta): RecursoS10["cat_mo"] {
  if (tipo !== "Mano de obra" || und !== "hh") return undefined;
  const [palabra] = /^(operario|oficial|peon)\b/.exec(normaliza(desc)) ?? [];
  return palabra ? CATEGORIAS[palabra as keyof typeof CATEGORIAS] : undefined;
}

export class CatalogoS10 {
  readonly #recursos = new Map<string, RecursoS10>();
  /** De cada código de S10, su recurso a cada precio y el que es un porcentaje. */
  readonly #porPrecio = new Map<string, Map<number | null, RecursoS10>>();

  constructor(
    readonly esquema: EsquemaCodigosS10,
    readonly ius: ReadonlySet<string> | null,
  ) {}

  get recursos(): RecursoS10[] {
    return [...this.#recursos.values()];
  }

  precioDe = (cod: string): number | null => this.#recursos.get(clave(cod))?.precio ?? null;

  /** El primero fija descripción, tipo, unidad e índice; otro precio del mismo código es una variante suya. */
  registrar(alta: Alta): RecursoS10 {
    const { cod, desc, tipo, und, sust, iu } = alta;
    const precio = und === PORCENTAJE_MO ? null : R4(alta.precio ?? 0);
    const guardado = this.#recursos.get(clave(cod));
    if (!guardado) {
      const cat_mo = categoriaDe(alta);
      return this.#agregar(cod, {
        cod,
        desc,
        tipo,
        und,
        precio,
        sust,
        iu: iu === undefined ? this.#indiceDe(alta) : iu,
        ...(cat_mo && { cat_mo }),
      });
    }
    const aEsePrecio = this.#porPrecio.get(clave(cod))?.get(precio);
    if (aEsePrecio) return aEsePrecio;
    const suya = precio === null || guardado.precio === null ? und : guardado.und;
    return this.#agregar(cod, { ...guardado, cod: this.#libre(cod), und: suya, precio });
  }

  #indiceDe({ cod, tipo, und }: Alta): string | null {
    if (tipo === "Mano de obra") return IU_MANO_DE_OBRA;
    return und === PORCENTAJE_MO ? IU_HERRAMIENTAS : extraerIuDesdeCodigoS10(cod, this.ius, this.esquema);
  }

  #agregar(base: string, recurso: RecursoS10): RecursoS10 {
    this.#recursos.set(clave(recurso.cod), recurso);
    const precios = this.#porPrecio.get(clave(base)) ?? new Map<number | null, RecursoS10>();
    this.#porPrecio.set(clave(base), precios.set(recurso.precio, recurso));
    return recurso;
  }

  #libre(cod: string): string {
    let n = (this.#porPrecio.get(clave(cod))?.size ?? 0) + 1;
    while (this.#recursos.has(clave(`${cod}-${n}`))) n++;
    return `${cod}-${n}`;
  }
}
