// El acero de una planilla: las barras de cada diámetro se juntan en una fila y se pesan una sola vez.
import { numero, texto, vacio } from "@marevia/shared/base/leer";
import { r2 } from "@marevia/shared/base/round";
import type { FilaObra } from "@marevia/shared/base/tipos";
import {
  DIAM_OTRO,
  esDiametro,
  etiquetaDiam,
  idAcero,
  normalizarDiam,
} from "@marevia/shared/metrados/metrados-acero";
import {
  esNoNegativo,
  type FilaMetrado,
  factorUnidadAcero,
} from "@marevia/shared/metrados/metrados-planilla";
import {
  type AcumuladoAcero,
  type Adaptada,
  clasica,
  type DerivadoFila,
  type FilaAdaptada,
  leido,
  type PlanillaAdaptada,
  type PlanillaLeida,
} from "./metrados-adaptada";

/**
 * Gathers the steel bars of one sheet by diameter so that each diameter is weighed once, on its
 * total length. Each bar row passes through `medir`, or `mal` when it is invalid, and either way
 * joins the accumulator of its diameter without giving the engine a row of its own. Once all bars
 * have passed, `reunir` writes one combined row per diameter at the position of that diameter's
 * first bar. An instance holds the running totals of a single sheet, so it must not be reused for
 * another.
 */
interface Acumulador {
  readonly primera: FilaMetrado;
  readonly datos: Pick<AcumuladoAcero, "par" | "clave" | "diam" | "lbl" | "kgm">;
  readonly filas: string[];
  bruto: number;
  fallo: boolean;
}

interface Diametro {
  readonly diam: string | null;
  readonly kgm: number | null;
}

type Base = Pick<DerivadoFila, "forma" | "mult">;

export class Barras {
  readonly #acumulados = new Map<string, Acumulador>();

  constructor(readonly leida: PlanillaLeida) {}

  /** El peso de la tabla de la obra o, fuera de ella, el de la fila. */
  #diametroDe(fila: FilaMetrado): Diametro {
    const diam = normalizarDiam(fila.diam);
    const propio = numero(fila.peso);
    const deTabla = diam === null ? undefined : this.leida.acero.get(diam)?.kgm;
    // The table wins over the row's own weight, which counts only if greater than zero. Null means
    // no weight is known.
    return { diam, kgm: deTabla ?? (propio !== null && propio > 0 ? propio : null) };
  }

  #acumulador(fila: FilaMetrado, { diam: dado, kgm }: Diametro): Acumulador {
    const diam = esDiametro(dado) ? dado : DIAM_OTRO;
    // Recognised diameters group by name and the others by weight: two unlisted bars at 1.5 kg/m
    // share "kgm:1.5", while one at 2 kg/m gets its own group. Those with no weight fall under
    // "sin".
    const clave = diam !== DIAM_OTRO ? diam : kgm === null ? "sin" : `kgm:${kgm}`;
    let acumulador = this.#acumulados.get(clave);
    if (!acumulador) {
      const lbl = clave === "sin" ? "sin diámetro" : etiquetaDiam(diam, kgm);
      const par = texto(this.leida.partida?.cod ?? fila.par);
      const datos = { par, clave, diam, lbl, kgm: kgm ?? 0 };
      // The first bar fixes the group's label, weight and place in the sheet.
      this.#acumulados.set(clave, (acumulador = { primera: fila, datos, filas: [], bruto: 0, fallo: false }));
    }
    acumulador.filas.push(fila.id);
    return acumulador;
  }

  /**
   * The invalid bar still joins its group and marks it as failed, so the combined row goes out
   * without a length instead of with a total that silently omits this bar.
   */
  mal(fila: FilaMetrado, base: Base, error: string): Adaptada {
    const diametro = this.#diametroDe(fila);
    this.#acumulador(fila, diametro).fallo = true;
    return { salida: null, derivado: { ...base, diam: diametro.diam }, error };
  }

  medir(fila: FilaMetrado, base: Base, mult: number): Adaptada {
    const mal = (error: string) => this.mal(fila, base, error);
    // Empty pieces and multipliers count as 1, empty hooks and laps as 0. Only a filled but
    // invalid value gives null and stops the row.
    const veces = leido(fila.veces, 1);
    if (veces === null) return mal("N° de elementos no válido");
    const { diam, kgm } = this.#diametroDe(fila);
    if (kgm === null) return mal(diam === DIAM_OTRO ? "escriba el kg/m del diámetro" : "elija el diámetro");
    const [piezas, ganchos, empalmes] = [leido(fila.np, 1), leido(fila.ng, 0), leido(fila.nemp, 0)];
    if (piezas === null) return mal("N° de piezas no válido");
    if (ganchos === null || empalmes === null) return mal("N° de ganchos o de empalmes no válido");
    if (vacio(fila.largo)) return mal("falta la longitud");
    if (!esNoNegativo(fila.largo)) return mal("longitud no válida");

    const deTabla = diam === null ? undefined : this.leida.acero.get(diam);
    // A filled `dist` selects the stirrup hook, falling back to the ordinary one if the table has
    // none.
    const gancho = (vacio(fila.dist) ? null : deTabla?.ganchoEstribo) ?? deTabla?.gancho ?? null;
    const empalme = deTabla?.empalme ?? null;
    const lbl = etiquetaDiam(deTabla ? diam : DIAM_OTRO, kgm);
    const falta = (que: string) => mal(`falta la longitud de ${que} de Ø ${lbl} en la tabla de acero`);
    // A missing table length is an error only when the row asks for hooks or laps; otherwise the
    // zero count cancels it below.
    if (ganchos > 0 && gancho === null) return falta("gancho");
    if (empalmes > 0 && empalme === null) return falta("empalme");

    // With a length of 3, two hooks of 0.25 and one lap of 0.5, a piece measures 4. Two elements
    // of four pieces with `mult` 1.5 give 2 × 4 × 4 × 1.5 = 48, or -48 when the row subtracts.
    const longPieza = fila.largo + ganchos * (gancho ?? 0) + empalmes * (empalme ?? 0);
    const sinSigno = veces * piezas * longPieza * mult;
    const longitud = texto(fila.oper).toLowerCase() === "resta" ? -sinSigno : sinSigno;
    // Joined only after the last check, because `mal` also adds the row to its group and a later
    // failure would list it twice.
    const acumulador = this.#acumulador(fila, { diam, kgm });
    acumulador.bruto += longitud;
    const derivado = { ...base, metodo: "Acero", longPieza, longitud, diam: acumulador.datos.diam, kgm };
    return { salida: null, derivado };
  }

  /** Pone la fila de cada diámetro en el lugar de su primera barra. */
  reunir(filas: FilaAdaptada[]): PlanillaAdaptada["acero"] {
    const factor = factorUnidadAcero(this.leida.partida?.und);
    return [...this.#acumulados.values()].map(({ primera, datos, filas: ids, bruto, fallo }) => {
      // One failed bar invalidates the whole diameter, and so do deductions larger than the bars.
      // A total of exactly zero is accepted.
      const ok = !fallo && bruto >= 0;
      const acumulado = { ...datos, longitud: r2(bruto), bruto, filas: ids, ok };
      const salida = pesar(primera, acumulado, factor);
      // Found by object identity, so `filas` must carry the same row objects that were given to
      // `medir` or `mal`. The array is changed in place.
      const lugar = filas.findIndex(({ fila }) => fila === primera);
      filas[lugar] = { ...filas[lugar]!, salida };
      // Sin este aviso la partida quedaría por revisar sin que ninguna fila diga por qué.
      if (!fallo && bruto < 0)
        filas[lugar] = { ...filas[lugar], error: `los descuentos de Ø ${datos.lbl} superan a sus barras` };
      return { id: salida.id, acumulado };
    });
  }
}

function pesar(
  { ord, par }: FilaMetrado,
  { par: cod, clave, lbl, longitud, kgm, ok }: AcumuladoAcero,
  factor: number,
): FilaObra {
  const reunida = { id: idAcero(cod, clave), ord, par, elem: `Acero ${lbl}` };
  // A weight of 0 stands for an unknown one in the accumulator and is passed on as null.
  const peso = kgm > 0 ? kgm * factor : null;
  return clasica(reunida, "Acero", { veces: 1, largo: ok ? longitud : null, peso });
}
