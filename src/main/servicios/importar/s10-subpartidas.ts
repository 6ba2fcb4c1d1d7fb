// Las subpartidas de S10 disueltas en sus insumos: las líneas de análisis de una obra solo apuntan a recursos.
import { type CatalogoS10, PORCENTAJE_MO, type RecursoS10 } from "./s10-catalogo";
import { R2 } from "./s10-celdas";
import type { TipoRecurso } from "./s10-codigos";
import { cantidadDe, type Medida, medirLinea, registrarLinea, rendimientoDe } from "./s10-lineas";
import type { BloqueApuS10, LineaApuS10 } from "./s10-tipos";

/** Todo por unidad de la subpartida. */
export interface SubpartidaResuelta {
  pu: number;
  /** El índice y el tipo que más pesan en su costo. */
  iuDom: string | null;
  tipoDom: TipoRecurso;
  hojas: ReadonlyMap<RecursoS10, number>;
  /** Las herramientas manuales, que S10 paga con un porcentaje de la mano de obra. */
  herramientas: RecursoS10 | null;
  montoHerramientas: number;
  pesosIu: ReadonlyMap<string, number>;
}

export const acumular = <K>(sumas: Map<K, number>, clave: K, n: number): void =>
  void sumas.set(clave, (sumas.get(clave) ?? 0) + n);

/** De dos iguales, el primero. */
function mayor<K>(sumas: ReadonlyMap<K, number>): K | null {
  let mejor: [K | null, number] = [null, 0];
  for (const [clave, n] of sumas) if (n > mejor[1]) mejor = [clave, n];
  return mejor[0];
}

/** Ningún presupuesto las anida tanto; un libro hecho a mano podría agotar la pila. */
const MAX_NIVELES = 100;

export class SubpartidasS10 {
  /** Las que alguna partida usa, por su código. */
  readonly usadas = new Set<string>();
  readonly #resueltas = new Map<string, SubpartidaResuelta | null>();
  readonly #ciclos = new Set<string>();

  constructor(
    readonly bloques: ReadonlyMap<string, BloqueApuS10>,
    readonly catalogo: CatalogoS10,
    readonly avisos: string[],
  ) {}

  es = ({ seccion, cod, und }: LineaApuS10): boolean =>
    und !== PORCENTAJE_MO && (/subpartida/i.test(seccion) || this.bloques.has(cod));

  /** Null si no tiene análisis, o si el suyo depende de sí mismo. */
  resolver(cod: string, ruta: readonly string[] = []): SubpartidaResuelta | null {
    const bloque = this.bloques.get(cod);
    if (!bloque) return null;
    const resuelta = this.#resueltas.get(cod);
    if (resuelta !== undefined) return resuelta;
    if (ruta.includes(cod)) this.#avisarCiclo(ruta.slice(ruta.indexOf(cod)));
    if (ruta.includes(cod) || ruta.length >= MAX_NIVELES) return null;
    const nueva = this.#disolver(bloque, [...ruta, cod]);
    this.#resueltas.set(cod, nueva);
    return nueva;
  }

  #avisarCiclo(ciclo: readonly string[]): void {
    const clave = [...ciclo].sort().join("|");
    if (this.#ciclos.has(clave)) return;
    this.#ciclos.add(clave);
    this.avisos.push(
      `Referencia circular detectada en APU_Subpartidas (${[...ciclo, ciclo[0]].join(" → ")}): una subpartida se contiene a sí misma, y esa repetición no se sumó. Revise su APU.`,
    );
  }

  #disolver(bloque: BloqueApuS10, ruta: readonly string[]): SubpartidaResuelta | null {
    const { catalogo } = this;
    const rendimiento = rendimientoDe(bloque);
    const hojas = new Map<RecursoS10, number>();
    const pesosIu = new Map<string, number>();
    const tipos = new Map<TipoRecurso, number>();
    let herramientas: RecursoS10 | null = null;
    let montoHerramientas = 0;
    let manoDeObra = 0;
    let total = 0;

    const pesar = ({ iu, tipo }: RecursoS10, parcial: number) => {
      total = R2(total + parcial);
      if (parcial <= 0) return;
      if (iu) acumular(pesosIu, iu, parcial);
      acumular(tipos, tipo, parcial);
    };
    const anotar = ({ recurso, cantidad }: Medida, { parcial: impreso }: LineaApuS10) => {
      if (cantidad > 0) acumular(hojas, recurso, cantidad);
      const parcial = impreso ?? R2(cantidad * (recurso.precio ?? 0));
      pesar(recurso, parcial);
      if (recurso.tipo === "Mano de obra") manoDeObra = R2(manoDeObra + parcial);
    };

    for (const linea of bloque.lineas) {
      if (linea.und === PORCENTAJE_MO) continue;
      if (!this.es(linea)) {
        anotar(medirLinea(catalogo, linea, rendimiento), linea);
        continue;
      }
      const cantidad = cantidadDe(linea, rendimiento);
      if (!this.bloques.has(linea.cod)) {
        if (cantidad > 0)
          anotar({ recurso: this.entera(linea, "Subpartida S10 sin bloque APU"), cantidad }, linea);
        continue;
      }
      const anidada = this.resolver(linea.cod, ruta);
      // Lo que depende de un ciclo tampoco se conoce.
      if (!anidada) return null;
      if (cantidad === 0) continue;
      for (const [recurso, n] of anidada.hojas) acumular(hojas, recurso, cantidad * n);
      for (const [iu, peso] of anidada.pesosIu) acumular(pesosIu, iu, cantidad * peso);
      if (anidada.montoHerramientas > 0) {
        montoHerramientas += cantidad * anidada.montoHerramientas;
        herramientas ??= anidada.herramientas;
      }
      const parcial = linea.parcial ?? R2(cantidad * (linea.precio ?? anidada.pu));
      total = R2(total + parcial);
      acumular(tipos, anidada.tipoDom, parcial);
    }
    for (const linea of bloque.lineas) {
      if (linea.und !== PORCENTAJE_MO) continue;
      const recurso = registrarLinea(catalogo, linea, null);
      herramientas ??= recurso;
      const parcial = linea.parcial ?? R2(((linea.cant ?? 0) / 100) * manoDeObra);
      montoHerramientas += parcial;
      pesar(recurso, parcial);
    }
    return {
      pu: bloque.puCabecera === null ? total : R2(bloque.puCabecera),
      iuDom: mayor(pesosIu),
      tipoDom: mayor(tipos) ?? "Material",
      hojas,
      pesosIu,
      herramientas,
      montoHerramientas,
    };
  }

  /** Un solo recurso en lugar de sus insumos, al precio que le puso S10. */
  entera({ cod, desc, und, precio }: LineaApuS10, sust: string, iu?: null): RecursoS10 {
    return this.catalogo.registrar({ cod, desc, tipo: "Subcontrato", und, precio, sust, iu });
  }
}
