// Quién contiene, agrupa o define a cada elemento de un modelo IFC. Se anotan al pasar: guardar sus registros
// llenaría la memoria con un modelo grande.
import { argumentos, refDe, refsDe, tipadoDe, type ValorStep } from "./step";

type Valores = readonly ValorStep[];

const enlazar = (mapa: Map<number, number>, de: readonly number[], a: number | null): void => {
  if (a !== null) for (const id of de) mapa.set(id, a);
};

export class RelacionesIfc {
  readonly contenedor = new Map<number, number>();
  readonly tipo = new Map<number, number>();
  readonly padre = new Map<number, number>();
  readonly definiciones = new Map<number, number[]>();

  /** Falso si el registro no es una de estas relaciones. */
  anotar(tipo: string, texto: string): boolean {
    const leer = Object.hasOwn(LEER, tipo) ? LEER[tipo] : undefined;
    leer?.(this, argumentos(texto));
    return leer !== undefined;
  }

  definir(valores: Valores): void {
    const dadas = valores[5];
    const una = refDe(dadas);
    const varias = una === null ? refsDe(tipadoDe(dadas)?.valor ?? dadas) : [una];
    for (const id of refsDe(valores[4])) {
      const previas = this.definiciones.get(id);
      if (previas) previas.push(...varias);
      else this.definiciones.set(id, [...varias]);
    }
  }
}

const LEER: Readonly<Record<string, (relaciones: RelacionesIfc, valores: Valores) => void>> = {
  IFCRELDEFINESBYPROPERTIES: (r, valores) => r.definir(valores),
  IFCRELDEFINESBYTYPE: (r, valores) => enlazar(r.tipo, refsDe(valores[4]), refDe(valores[5])),
  IFCRELCONTAINEDINSPATIALSTRUCTURE: (r, valores) =>
    enlazar(r.contenedor, refsDe(valores[4]), refDe(valores[5])),
  IFCRELAGGREGATES: (r, valores) => enlazar(r.padre, refsDe(valores[5]), refDe(valores[4])),
};
