// Las filas de la planilla de una partida, como las entiende el motor: una fila, un método, una cantidad.
import { numero, texto, vacio } from "@marevia/shared/leer";
import { r2 } from "@marevia/shared/round";
import type { FilaObra } from "@marevia/shared/tipos";
import {
  DIAM_OTRO,
  esDiametro,
  etiquetaDiam,
  idAcero,
  normalizarDiam,
  type TablaAcero,
} from "../../../common/metrados-acero";
import {
  type Dimension,
  dimsLlenas,
  esNoNegativo,
  type FilaMetrado,
  type FilaPartida,
  type FormaPlanilla,
  factorUnidadAcero,
  formaPartida,
  METODO_FORMA,
  medidasSobrantes,
  metradoClasico,
  NOMBRE_FORMA_CORTO,
} from "../../../common/metrados-planilla";

/** Lo que se calculó de una fila, además de su cantidad. */
export interface DerivadoFila {
  readonly forma: FormaPlanilla;
  /** Veces del grupo por el factor de la fila. */
  readonly mult?: number;
  readonly metodo?: string | null;
  /** Fila de la planilla anterior, con su propio método. */
  readonly legado?: true;
  /** Lleva una cantidad directa donde se esperaban medidas. */
  readonly directa?: true;
  readonly nota?: true;
  readonly vinculado?: number;
  /** De una barra, con sus ganchos y empalmes. */
  readonly longPieza?: number;
  /** De todas las barras de la fila; negativa si descuenta. */
  readonly longitud?: number;
  readonly diam?: string | null;
  readonly kgm?: number | null;
}

/** Las barras de un diámetro en una partida: se pesan juntas. */
export interface AcumuladoAcero {
  readonly par: string;
  readonly clave: string;
  readonly diam: string;
  readonly lbl: string;
  readonly longitud: number;
  readonly bruto: number;
  readonly kgm: number;
  readonly filas: readonly string[];
  readonly ok: boolean;
}

export interface PlanillaLeida {
  readonly partida: FilaPartida | null;
  readonly filas: readonly FilaMetrado[];
  readonly acero: TablaAcero;
  /** El metrado de la partida vinculada, o por qué no lo hay. */
  vincular(cod: string): number | string;
}

/** Una fila de la planilla y la que el motor lee en su lugar; null si no lee ninguna. */
export interface FilaAdaptada {
  readonly fila: FilaMetrado;
  readonly salida: FilaObra | null;
  readonly derivado: DerivadoFila;
  readonly error?: string;
}

export interface PlanillaAdaptada {
  readonly forma: FormaPlanilla;
  readonly filas: readonly FilaAdaptada[];
  /** Las barras por diámetro, con el id de la fila que las reúne. */
  readonly acero: readonly { readonly id: string; readonly acumulado: AcumuladoAcero }[];
}

type Medidas = { readonly [C in "veces" | "largo" | "ancho" | "alto" | "cdir" | "peso"]?: number | null };

const clasica = (f: FilaMetrado, metodo: string, medidas: Medidas = {}): FilaObra =>
  Object.freeze({
    id: f.id,
    ord: f.ord,
    ref: f.ref ?? null,
    par: f.par ?? null,
    elem: f.elem ?? null,
    metodo,
    veces: medidas.veces ?? null,
    largo: medidas.largo ?? null,
    ancho: medidas.ancho ?? null,
    alto: medidas.alto ?? null,
    cdir: medidas.cdir ?? null,
    peso: medidas.peso ?? null,
    oper: f.oper ?? null,
    sust: f.sust ?? null,
  });

type Adaptada = Omit<FilaAdaptada, "fila">;

/** Vacío cuenta como el valor dado; lo que no es un número admisible, null. */
const leido = (v: unknown, vacioEs: number): number | null =>
  vacio(v) ? vacioEs : esNoNegativo(v) ? v : null;

class Planilla {
  readonly forma: FormaPlanilla;
  readonly #grupos = new Map<unknown, number | null>();
  readonly #acumulados = new Map<string, Acumulador>();

  constructor(readonly leida: PlanillaLeida) {
    this.forma = formaPartida(leida.partida, leida.filas);
    for (const { id, tipo, veces } of leida.filas)
      if (tipo === "Grupo") this.#grupos.set(id, leido(veces, 1));
  }

  adaptar(): PlanillaAdaptada {
    const filas: FilaAdaptada[] = this.leida.filas.map(fila => ({ fila, ...this.#fila(fila) }));
    const factor = factorUnidadAcero(this.leida.partida?.und);
    const acero = [...this.#acumulados.values()].map(acumulador => {
      const acumulado = acumulador.cerrar();
      const salida = acumulador.pesar(acumulado, factor);
      const { lugar } = acumulador;
      // Sin este aviso la partida quedaría por revisar sin que ninguna fila diga por qué.
      const negativo = !acumulador.fallo && acumulado.bruto < 0;
      const error = negativo ? { error: `los descuentos de Ø ${acumulado.lbl} superan a sus barras` } : {};
      filas[lugar] = { ...filas[lugar]!, salida, ...error };
      return { id: salida.id, acumulado };
    });
    return { forma: this.forma, filas, acero };
  }

  #fila(fila: FilaMetrado): Adaptada {
    const { forma } = this;
    if (fila.tipo === "Grupo") {
      const error = this.#grupos.get(fila.id) === null ? { error: "N° de veces del grupo no válido" } : {};
      return { salida: null, derivado: { forma }, ...error };
    }
    const delGrupo = this.#grupos.has(fila.grupo) ? this.#grupos.get(fila.grupo)! : 1;
    const factor = leido(fila.factor, 1);
    const esBarra = fila.tipo === "Barra";
    if (delGrupo === null || factor === null) {
      const motivo = delGrupo === null ? "el grupo tiene un N° de veces no válido" : "factor no válido";
      return esBarra ? this.#barraMal(fila, 1, motivo) : this.#mal(fila, motivo);
    }
    const mult = delGrupo * factor;
    if (vacio(fila.tipo)) return this.#anterior(fila, mult);
    if (!this.leida.partida) return { salida: fila as FilaObra, derivado: { forma, mult } };
    const veces = leido(fila.veces, 1);
    if (esBarra) return this.#barra(fila, veces, mult);
    if (veces === null) return this.#mal(fila, "N° de veces no válido", mult);
    return fila.tipo === "Vínculo"
      ? this.#vinculo(fila, veces * mult, mult)
      : this.#medida(fila, veces * mult, mult);
  }

  /** El motor no la puede calcular: la partida queda por revisar hasta que se corrija. */
  #mal(fila: FilaMetrado, error: string, mult?: number, metodo = "Longitud"): Adaptada {
    const derivado = { forma: this.forma, ...(mult === undefined ? {} : { mult }) };
    return { salida: clasica(fila, metodo), derivado, error };
  }

  #anterior(fila: FilaMetrado, mult: number): Adaptada {
    const derivado = {
      forma: this.forma,
      mult,
      metodo: texto(fila.metodo) || null,
      legado: true,
    } as const;
    const veces = leido(fila.veces, 1);
    const igual = mult === 1 || !this.leida.partida || veces === null;
    const salida = igual ? fila : Object.freeze({ ...fila, veces: veces * mult });
    return { salida: salida as FilaObra, derivado };
  }

  #vinculo(fila: FilaMetrado, veces: number, mult: number): Adaptada {
    const total = this.leida.vincular(texto(fila.vinc));
    if (typeof total === "string") return this.#mal(fila, total, mult, "Directo");
    const derivado = { forma: this.forma, mult, metodo: "Directo", vinculado: total };
    return { salida: clasica(fila, "Directo", { veces, cdir: total }), derivado };
  }

  #medida(fila: FilaMetrado, veces: number, mult: number): Adaptada {
    const { forma } = this;
    const mal = (error: string, metodo?: string) => this.#mal(fila, error, mult, metodo);
    const sobran = medidasSobrantes(fila, forma);
    if (sobran.length > 0) return mal(noUsa(forma, sobran));
    const medidas = dimsLlenas(fila).map(dimension => fila[dimension]);
    if (!medidas.every(esNoNegativo)) return mal("medida no válida");
    const conCantidad = !vacio(fila.cdir);
    if (conCantidad && !esNoNegativo(fila.cdir)) return mal("cantidad no válida", "Directo");
    if (medidas.length > 0) {
      if (conCantidad) return mal("escriba medidas o una cantidad directa, no ambas");
      const falta = faltanMedidas(forma, medidas.length);
      if (falta) return mal(falta);
      const metodo = METODO_FORMA[forma];
      const [largo, ancho, alto] = medidas;
      return {
        salida: clasica(fila, metodo, { veces, largo, ancho, alto }),
        derivado: { forma, mult, metodo },
      };
    }
    const soloCantidad = forma === "cant" || forma === "acero";
    if (conCantidad) {
      const directa = forma === "cant" ? {} : ({ directa: true } as const);
      const derivado = { forma, mult, metodo: "Directo", ...directa };
      return { salida: clasica(fila, "Directo", { veces, cdir: numero(fila.cdir) }), derivado };
    }
    if (vacio(fila.veces) && vacio(fila.factor))
      return { salida: null, derivado: { forma, mult, nota: true } };
    return mal(soloCantidad ? "falta la cantidad" : "faltan las medidas o la cantidad directa");
  }

  // ——— Barras ———

  #acumulador(fila: FilaMetrado, diam: string | null, kgm: number | null): Acumulador {
    const enTabla = esDiametro(diam);
    const clave = enTabla ? diam : kgm === null ? "sin" : `kgm:${kgm}`;
    let acumulador = this.#acumulados.get(clave);
    if (!acumulador) {
      const lbl = enTabla || kgm !== null ? etiquetaDiam(enTabla ? diam : DIAM_OTRO, kgm) : "sin diámetro";
      const par = texto(this.leida.partida?.cod ?? fila.par);
      const lugar = this.leida.filas.indexOf(fila);
      acumulador = new Acumulador(fila, lugar, { par, clave, diam: enTabla ? diam : DIAM_OTRO, lbl, kgm });
      this.#acumulados.set(clave, acumulador);
    }
    acumulador.filas.push(fila.id);
    return acumulador;
  }

  #pesoDe(fila: FilaMetrado): { diam: string | null; kgm: number | null } {
    const diam = normalizarDiam(fila.diam);
    const propio = numero(fila.peso);
    const deTabla = diam === null ? undefined : this.leida.acero.get(diam)?.kgm;
    return { diam, kgm: deTabla ?? (propio !== null && propio > 0 ? propio : null) };
  }

  #barraMal(fila: FilaMetrado, mult: number, error: string): Adaptada {
    const { diam, kgm } = this.#pesoDe(fila);
    this.#acumulador(fila, diam, kgm).fallo = true;
    return { salida: null, derivado: { forma: this.forma, mult, diam }, error };
  }

  #barra(fila: FilaMetrado, veces: number | null, mult: number): Adaptada {
    const mal = (error: string) => this.#barraMal(fila, mult, error);
    if (veces === null) return mal("N° de elementos no válido");
    const { diam, kgm } = this.#pesoDe(fila);
    if (kgm === null) return mal(diam === DIAM_OTRO ? "escriba el kg/m del diámetro" : "elija el diámetro");
    const [piezas, ganchos, empalmes] = [leido(fila.np, 1), leido(fila.ng, 0), leido(fila.nemp, 0)];
    if (piezas === null) return mal("N° de piezas no válido");
    if (ganchos === null || empalmes === null) return mal("N° de ganchos o de empalmes no válido");
    if (vacio(fila.largo)) return mal("falta la longitud");
    if (!esNoNegativo(fila.largo)) return mal("longitud no válida");

    const deTabla = diam === null ? undefined : this.leida.acero.get(diam);
    const gancho = (vacio(fila.dist) ? null : deTabla?.ganchoEstribo) ?? deTabla?.gancho ?? null;
    const empalme = deTabla?.empalme ?? null;
    const falta = (que: string) =>
      mal(
        `falta la longitud de ${que} de Ø ${etiquetaDiam(deTabla ? diam : DIAM_OTRO, kgm)} en la tabla de acero`,
      );
    if (ganchos > 0 && gancho === null) return falta("gancho");
    if (empalmes > 0 && empalme === null) return falta("empalme");

    const longPieza = fila.largo + ganchos * (gancho ?? 0) + empalmes * (empalme ?? 0);
    const sinSigno = veces * piezas * longPieza * mult;
    const longitud = texto(fila.oper).toLowerCase() === "resta" ? -sinSigno : sinSigno;
    this.#acumulador(fila, diam, kgm).bruto += longitud;
    const clave = esDiametro(diam) ? diam : DIAM_OTRO;
    return {
      salida: null,
      derivado: { forma: this.forma, mult, metodo: "Acero", longPieza, longitud, diam: clave, kgm },
    };
  }
}

class Acumulador {
  bruto = 0;
  fallo = false;
  readonly filas: string[] = [];

  constructor(
    readonly primera: FilaMetrado,
    /** El lugar de su primera barra, que ocupa la fila que las reúne. */
    readonly lugar: number,
    readonly datos: { par: string; clave: string; diam: string; lbl: string; kgm: number | null },
  ) {}

  cerrar(): AcumuladoAcero {
    const { bruto, filas, datos } = this;
    const ok = !this.fallo && bruto >= 0;
    return { ...datos, kgm: datos.kgm ?? 0, longitud: r2(bruto), bruto, filas, ok };
  }

  pesar({ par, clave, lbl, longitud, kgm, ok }: AcumuladoAcero, factor: number): FilaObra {
    const reunida = {
      id: idAcero(par, clave),
      ord: this.primera.ord,
      par: this.primera.par,
      elem: `Acero ${lbl}`,
    };
    const largo = ok ? longitud : null;
    return clasica(reunida, "Acero", { veces: 1, largo, peso: kgm > 0 ? kgm * factor : null });
  }
}

const noUsa = (forma: FormaPlanilla, sobran: readonly Dimension[]): string =>
  `la planilla de esta partida (${NOMBRE_FORMA_CORTO[forma]}) no usa ${sobran.join(" ni ")}: ` +
  "¿cambió la unidad o la planilla? Borre esa medida o elija la planilla que corresponde";

/** Qué le falta a una fila que ya tiene alguna medida. */
function faltanMedidas(forma: FormaPlanilla, medidas: number): string | null {
  if (forma === "area" && medidas === 1) return "falta una medida (m2 usa dos: largo × ancho o largo × alto)";
  if (forma === "area" && medidas === 3) return "m2 usa dos medidas, no tres";
  if (forma === "secc" && medidas < 3) return "faltan la distancia o las áreas";
  if (forma === "vol" && medidas < 3) return "m3 usa largo, ancho y alto";
  return null;
}

export const adaptarPlanilla = (leida: PlanillaLeida): PlanillaAdaptada => new Planilla(leida).adaptar();

/** El metrado que el motor da a la partida, con la misma regla; null si no tiene o está por revisar. */
export function metradoDe(filas: readonly object[], metd: unknown): number | null {
  const cantidades = filas.map(metradoClasico).filter(cantidad => cantidad !== undefined);
  if (cantidades.length === 0) return numero(metd);
  if (!vacio(metd)) return null;
  return cantidades.reduce((suma, c) => (suma === null || c === null ? null : suma + c), 0);
}
