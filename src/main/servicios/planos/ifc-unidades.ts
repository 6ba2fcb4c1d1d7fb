// Las unidades en que un modelo IFC escribe sus medidas, llevadas a metros y kilogramos.
import type { Ficha, ModeloIfc } from "./ifc-registros";
import { enumDe, numeroDe, refDe } from "./step";

const PREFIJOS: Readonly<Record<string, number>> = {
  EXA: 1e18,
  PETA: 1e15,
  TERA: 1e12,
  GIGA: 1e9,
  MEGA: 1e6,
  KILO: 1e3,
  HECTO: 100,
  DECA: 10,
  DECI: 0.1,
  CENTI: 0.01,
  MILLI: 1e-3,
  MICRO: 1e-6,
  NANO: 1e-9,
};
/**
 * The prefix belongs to the metre and is raised along with it: MILLI gives 1e-6 for square metres
 * and 1e-9 for cubic ones. GRAM is divided by 1000 to reach kilograms, so KILO gives 1.
 */
const CON_PREFIJO: Readonly<Record<string, (prefijo: number) => number>> = {
  SQUARE_METRE: p => p ** 2,
  CUBIC_METRE: p => p ** 3,
  GRAM: p => p / 1000,
};
/**
 * Conversions nested deeper than this yield no unit, which also ends a unit that refers back to
 * itself.
 */
const MAX_NIVELES = 4;

export type Magnitud = "LENGTHUNIT" | "AREAUNIT" | "VOLUMEUNIT" | "MASSUNIT";

export class UnidadesIfc {
  /**
   * A magnitude the project does not declare keeps 1: its values are taken as already in metres,
   * square or cubic metres, or kilograms.
   */
  readonly #proyecto: Record<Magnitud, number> = { LENGTHUNIT: 1, AREAUNIT: 1, VOLUMEUNIT: 1, MASSUNIT: 1 };
  readonly #modelo: ModeloIfc;

  constructor(modelo: ModeloIfc) {
    this.#modelo = modelo;
    for (const proyecto of modelo.fichas(tipo => tipo === "IFCPROJECT")) {
      for (const id of modelo.ficha(proyecto.ref(8))?.refs(0) ?? []) {
        const unidad = this.#leer(id);
        // Skips other magnitudes, such as angles, and makes the cast below valid.
        if (unidad && Object.hasOwn(this.#proyecto, unidad.magnitud)) {
          this.#proyecto[unidad.magnitud as Magnitud] = unidad.factor;
        }
      }
    }
  }

  get metro(): number {
    return this.#proyecto.LENGTHUNIT;
  }

  /** El factor de un valor: el de su propia unidad, si la nombra en el argumento dado. */
  factor(valor: Ficha, argumento: number, magnitud: Magnitud): number {
    // An absent or unreadable own unit falls back to the project's.
    return this.#leer(valor.ref(argumento))?.factor ?? this.#proyecto[magnitud];
  }

  #leer(id: number | null, nivel = 0): { magnitud: string; factor: number } | null {
    const unidad = nivel > MAX_NIVELES ? null : this.#modelo.ficha(id);
    const magnitud = enumDe(unidad?.valores[1]);
    if (unidad?.tipo === "IFCSIUNIT") {
      const prefijo = PREFIJOS[enumDe(unidad.valores[2])] ?? 1;
      return { magnitud, factor: CON_PREFIJO[enumDe(unidad.valores[3])]?.(prefijo) ?? prefijo };
    }
    if (unidad?.tipo === "IFCCONVERSIONBASEDUNIT") {
      const medida = this.#modelo.ficha(unidad.ref(3));
      const base = this.#leer(refDe(medida?.valores[1]), nivel + 1);
      // A foot is 0.3048 times a base of factor 1; a missing number or base counts as 1.
      return { magnitud, factor: (numeroDe(medida?.valores[0]) ?? 1) * (base?.factor ?? 1) };
    }
    return null;
  }
}
