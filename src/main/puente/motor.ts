// Une la obra abierta de una ventana con el motor: cuándo se recalcula y qué se reutiliza.
import { compute } from "@marevia/engine/compute";
import { cuaderno, type DatosCuaderno } from "@marevia/engine/sheets/cuaderno";
import { type DatosFichaApu, fichaApu } from "@marevia/engine/sheets/ficha-apu";
import type { ObraInput, ResultadoMotor, ResultadoOperacion } from "@marevia/engine/tipos";
import { ahoraLocalIso, hoyIso } from "@marevia/shared/texto/hora-local";
import type { ObraDb } from "../db/filas/obra-db";
import type { ObraSesion } from "../db/sesion";
import { CacheInput } from "../servicios/entrada";
import type { AdaptacionMetrados } from "../servicios/metrados/metrados-motor";
import { calcularDeAPocos } from "./de-a-pocos";
import { textoApp } from "./textos";

/**
 * Lo que se espera tras el último cambio de una ráfaga antes de recalcular. Un recálculo que tarda más, con sus
 * vistas, tampoco se adelanta: trabaría la siguiente edición.
 */
export const RETARDO_MS = 150;

const mismaEntrada = (a: ObraInput, b: ObraInput): boolean =>
  (Object.keys(b) as (keyof ObraInput)[]).every(clave => a[clave] === b[clave]);

export class MotorObra {
  /** Lo que tardó el último cálculo, sin las vistas. */
  ultimoMs = 0;
  #timer: NodeJS.Timeout | undefined;
  #calculado: { inp: ObraInput; res: ResultadoMotor; version: number; hoy: string } | undefined;
  readonly #cache = new CacheInput();
  #ultimoCambio = Number.NEGATIVE_INFINITY;
  #enRafaga = false;
  #msConVistas = 0;
  #propio: { per: number; de?: ObraInput["proyecto"]; proyecto?: ObraInput["proyecto"] } | null = null;

  constructor(
    readonly sesion: ObraSesion,
    /** Tras cada cálculo, ya con el resultado nuevo a la vista. */
    readonly alListo: (resultado: ResultadoMotor) => void,
    private readonly hoy: () => string = hoyIso,
    private readonly ahora: () => Date = () => new Date(),
  ) {}

  // ——— Cuándo se recalcula ———

  programar(): void {
    const cambio = performance.now();
    this.#enRafaga = cambio - this.#ultimoCambio < RETARDO_MS;
    this.#ultimoCambio = cambio;
    this.cancelar();
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      this.recalcular();
    }, RETARDO_MS);
  }

  cancelar(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  /**
   * Recalcula sin esperar cuando la edición vino sola y la obra responde a tiempo. Se llama después de
   * contestar la edición.
   */
  adelantar(): void {
    if (this.#timer && !this.#enRafaga && this.#msConVistas < RETARDO_MS) this.resultado();
  }

  recalcular(): ResultadoMotor {
    const inicio = performance.now();
    const { version } = this.sesion.db;
    const inp = this.#conPeriodoPropio(this.#cache.armar(this.sesion));
    const hoy = this.hoy();
    const previo = this.#calculado;
    // Lo que se anota fuera de las tablas del motor no le da nada que calcular.
    const igual = previo?.hoy === hoy && mismaEntrada(previo.inp, inp);
    const res = igual ? previo.res : compute(inp, { hoy });
    this.#calculado = { inp, res, version, hoy };
    this.ultimoMs = performance.now() - inicio;
    this.alListo(res);
    this.#msConVistas = performance.now() - inicio;
    return res;
  }

  // ——— El período que mira quien no puede elegir el de la obra ———

  get periodoPropio(): number | null {
    return this.#propio?.per ?? null;
  }

  /** Solo para esta ventana: la obra no cambia. Null vuelve al período de la obra. */
  mirarPeriodo(per: number | null): void {
    if (per === this.periodoPropio) return;
    this.#propio = per === null ? null : { per };
    this.cancelar();
    this.recalcular();
  }

  /** La fila copiada se conserva mientras la obra no cambie la suya: una nueva pediría otro cálculo. */
  #conPeriodoPropio(inp: ObraInput): ObraInput {
    const propio = this.#propio;
    if (!propio) return inp;
    if (propio.de !== inp.proyecto) {
      propio.de = inp.proyecto;
      propio.proyecto = Object.freeze({ ...inp.proyecto, corte: propio.per });
    }
    return { ...inp, proyecto: propio.proyecto! };
  }

  /** Deja casi hecho el cálculo de una copia que la obra está por tomar. */
  adelantarCopia = (copia: ObraDb): Generator<unknown, void> =>
    calcularDeAPocos(copia, this.hoy(), this.#cache);

  // ——— Lo calculado ———

  /** Una obra que pasó la noche abierta también: sus plazos y su mora corren cada día. */
  #alDia() {
    const previo = this.#calculado;
    if (previo?.version !== this.sesion.db.version || previo.hoy !== this.hoy()) {
      this.cancelar();
      this.recalcular();
    }
    return this.#calculado!;
  }

  /** Al día con la obra; el mismo objeto mientras nada cambie. */
  resultado(): ResultadoMotor {
    return this.#alDia().res;
  }

  /** La entrada de la que salió el resultado. */
  input(): ObraInput {
    return this.#alDia().inp;
  }

  /** Con otro período de corte: ni se conserva ni llega a las pantallas. */
  resultadoCon(corte: number): ResultadoMotor {
    const { inp, res } = this.#alDia();
    return res.config.corte === corte ? res : compute(inp, { hoy: this.hoy(), corte });
  }

  /** Con otras filas: la obra como fue o como sería. */
  resultadoDe(entrada: ObraInput, corte: number): ResultadoMotor {
    return compute(entrada, { hoy: this.hoy(), corte });
  }

  /** Las planillas de metrado en las filas que leyó el motor. */
  planilla(): AdaptacionMetrados {
    this.#alDia();
    return this.#cache.adaptacion(this.sesion);
  }

  ficha(cod: string): DatosFichaApu {
    const { inp, res } = this.#alDia();
    return fichaApu(inp, res, cod);
  }

  cuaderno(ref: string): DatosCuaderno {
    return cuaderno(this.input(), ref);
  }

  /** La fecha con que se evalúa la obra. */
  hoyIso(): string {
    return this.hoy();
  }

  /** El sello de una operación: el dado o el de este momento. */
  fecha(dada?: string): string {
    return dada ?? ahoraLocalIso(this.ahora());
  }

  // ——— Operaciones ———

  /** Escribe el resultado de una operación del motor y recalcula antes de contestar. */
  aplicar(etiqueta: string, r: ResultadoOperacion): ResultadoOperacion {
    if (!r.ok) return traducir(r);
    this.sesion.aplicarOperacion(etiqueta, r.upserts, r.deletes);
    try {
      this.recalcular();
    } catch {
      // Lo escrito ya vale: quien cerró un período todavía tiene que guardarlo. El cálculo que queda
      // programado repite el error y lo deja en el registro.
      this.programar();
    }
    return r;
  }
}

/** Una negativa del motor, en las palabras de las pantallas. */
function traducir(r: ResultadoOperacion): ResultadoOperacion {
  return r.ok ? r : { ...r, mensaje: textoApp(r.mensaje), detalle: textoApp(r.detalle) };
}
