// El detalle de los cierres, sumado por período y por partida. Con muchos cierres pasa de cien mil filas: se
// recorre una sola vez, sin copiarlas.
import type { Fila } from "@marevia/shared/catalogo";
import { normText } from "../entrada";
import { Acc, cell, isErr, isnum, NAE, num2, ROUND } from "../util/xl";
import type { Ctx } from "./ctx";

/** Una fila del detalle, como llega de la obra. */
export type FilaDetalle = { readonly [C in keyof Fila<"cierre_detalle">]?: unknown };

/** Pesos con que una cantidad, un precio o una fila de menos cambian el número de control. */
const PESO_CANTIDAD = 7;
const PESO_PRECIO = 13;
const PESO_FILA = 1009;

const valorizar = (cantidad: unknown, precio: unknown) =>
  cell(() => num2(normText(cantidad)) * num2(normText(precio)));

/** El detalle de un período. Cada cierre lo escribe en un solo bloque de filas. */
export class Bloque {
  filas = 0;
  /** Posición de su última fila. */
  fin = 0;
  continuo = true;
  /** Un texto que no es número impide comparar el cierre con sus avances. */
  comparable = true;
  readonly cantidad = new Acc();
  /** La cantidad al precio del contrato. */
  readonly valor = new Acc();
  /** Costo directo. */
  readonly monto = new Acc();
  readonly #acumulado = new Acc();
  readonly #precios = new Acc();

  constructor(readonly inicio = 0) {}

  agregar({ mper, cacum, pu, cper }: FilaDetalle): void {
    this.filas++;
    if (typeof mper === "number") this.monto.add(mper);
    if (typeof cacum === "number") this.#acumulado.add(cacum);
    if (typeof pu === "number") this.#precios.add(pu);
    if (typeof cper === "number") this.cantidad.add(cper);
    const valor = typeof cper === "number" && typeof pu === "number" ? cper * pu : valorizar(cper, pu);
    if (isErr(valor)) this.comparable = false;
    else this.valor.add(valor);
  }

  /** El número que delata un cambio en el detalle. No es una firma. */
  get control(): number {
    const cantidad = PESO_CANTIDAD * this.#acumulado.value;
    const precio = PESO_PRECIO * this.#precios.value;
    return ROUND(this.monto.value + cantidad + precio + PESO_FILA * this.filas, 4);
  }
}

export function numeroDeControl(filas: readonly FilaDetalle[]): number {
  const bloque = new Bloque();
  for (const f of filas) {
    if (isErr(f.mper) || isErr(f.cacum) || isErr(f.pu)) throw NAE;
    bloque.agregar(f);
  }
  return bloque.control;
}

/** Lo que los cierres valorizaron de una partida. */
export class PartidaCerrada {
  readonly filas: FilaDetalle[] = [];
  readonly #cantidad = new Acc();
  readonly #monto = new Acc();
  #ultimo = Number.NEGATIVE_INFINITY;
  /** Algún cierre valorizó más que la cantidad vigente de entonces. */
  excedida = false;

  agregar(f: FilaDetalle): void {
    const { per, cper, mper, cacum, cvig } = f;
    this.filas.push(f);
    if (typeof cper === "number") this.#cantidad.add(cper);
    if (typeof mper === "number") this.#monto.add(mper);
    if (typeof cacum === "number" && typeof cvig === "number" && cacum > cvig + 1e-6) this.excedida = true;
    this.#ultimo = typeof per === "number" ? Math.max(this.#ultimo, per) : Number.POSITIVE_INFINITY;
  }

  get cantidad(): number {
    return this.#cantidad.value;
  }
  get monto(): number {
    return this.#monto.value;
  }

  /** Lo de los períodos anteriores; casi siempre es todo. */
  antesDe(periodo: number): { readonly cantidad: number; readonly monto: number } {
    if (this.#ultimo < periodo) return this;
    const anteriores = new PartidaCerrada();
    for (const f of this.filas) if (typeof f.per === "number" && f.per < periodo) anteriores.agregar(f);
    return anteriores;
  }
}

const SIN_CERRAR = new PartidaCerrada();
const clave = (cod: unknown): unknown => (typeof cod === "string" ? cod.toLowerCase() : cod);

export class DetalleCierres {
  /** Por período. */
  readonly bloques = new Map<number, Bloque>();
  /** Por código, como se escribió en cada cierre y en minúsculas. */
  readonly #partidas = new Map<unknown, PartidaCerrada>();

  constructor(readonly filas: readonly FilaDetalle[]) {
    for (let i = 0; i < filas.length; i++) {
      const f = filas[i]!;
      const { per, cod } = f;
      if (isnum(per)) {
        let bloque = this.bloques.get(per);
        if (!bloque) this.bloques.set(per, (bloque = new Bloque(i)));
        else if (bloque.fin !== i - 1) bloque.continuo = false;
        bloque.fin = i;
        bloque.agregar(f);
      }
      (this.#partidas.get(cod) ?? this.#nueva(cod)).agregar(f);
    }
  }

  #nueva(cod: unknown): PartidaCerrada {
    const partida = this.#partidas.get(clave(cod)) ?? new PartidaCerrada();
    this.#partidas.set(clave(cod), partida).set(cod, partida);
    return partida;
  }

  partida = (cod: unknown): PartidaCerrada =>
    this.#partidas.get(cod) ?? this.#partidas.get(clave(cod)) ?? SIN_CERRAR;

  /** Las filas de un período, en el orden de la tabla. */
  periodo(per: number): readonly FilaDetalle[] {
    const bloque = this.bloques.get(per);
    if (!bloque) return [];
    const filas = this.filas.slice(bloque.inicio, bloque.fin + 1);
    return bloque.continuo ? filas : filas.filter(f => f.per === per);
  }
}

export const detalleCierres = (ctx: Ctx, detalle: readonly FilaDetalle[]): DetalleCierres =>
  ctx.memoria.etapa("cierres.detalle", [detalle], () => new DetalleCierres(detalle));
