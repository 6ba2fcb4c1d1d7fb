// El costo de una hora-hombre desde el jornal básico, con cada beneficio y aporte redondeado por día.
import { centimos } from "@marevia/shared/base/centimos";
import { numero, type Registro, texto } from "../filas";
import { BASE_JORNAL_BUC, BASE_POR_DIA, DIA_EJEMPLO, VIGENCIA_2026 } from "./mano-obra-tablas";

/**
 * The cost of one category by day and by hour. Without a basic wage, buc, dia and hh are null and
 * est says what is missing.
 */
export interface CostoCategoria {
  cat: string;
  jornal: number | null;
  buc: number | null;
  /** Bonificación por alta especialización; solo si la tiene. */
  bae?: number;
  /**
   * A null amount is a component with no value: it stays in the list and is counted in est, but
   * adds nothing to the day.
   */
  componentes: { comp: string; monto: number | null }[];
  movilidad: number;
  dia: number | null;
  jornada: number;
  hh: number | null;
  est: string;
}

const BAE = /\bbae\b|alta especializaci[óo]n/i;
export const esBae = (comp: unknown): boolean => BAE.test(texto(comp));
/**
 * Holidays count only at the start of the name, whereas the Sunday and public holiday terms count
 * anywhere in it.
 */
const esDescanso = (comp: string): boolean => /^vacaciones\b|dominical|feriado/i.test(comp);
/** Los que forman parte de la remuneración sobre la que se aporta. */
const esRemuneracion = (comp: string): boolean => esDescanso(comp) || esBae(comp);
const sobreRemuneracion = (base: unknown): boolean => /remuneraci[óo]n afecta/i.test(texto(base));

/**
 * Counts a missing amount as 0, so a total can be given before all the components are filled in.
 */
const sumar = (montos: readonly (number | null)[]): number =>
  montos.reduce<number>((suma, monto) => suma + (monto ?? 0), 0);

export const calcularManoObra = (
  categorias: readonly Registro[],
  componentes: readonly Registro[],
): CostoCategoria[] =>
  categorias.filter(({ cat }) => texto(cat) !== "").map(fila => costoDe(fila, componentes));

/**
 * Works in two passes, because some contributions are a percentage of a remuneration that includes
 * other components. With a wage of 80, a BUC of 30 % (24) and a rest component of 10 % of the wage
 * (8), the remuneration is 112; a contribution of 9 % on it is 10.08. The day comes to 122.08 and
 * the hour, over 8, to 15.26.
 */
function costoDe(fila: Registro, todos: readonly Registro[]): CostoCategoria {
  const cat = texto(fila.cat);
  const jornal = numero(fila.jornal);
  const jornada = numero(fila.jornada) ?? 8;
  // Stops here, since everything else is a percentage of the wage or is added to it; a cost
  // without it would look complete.
  if (jornal === null) {
    const est = "Revisar: falta el jornal básico";
    return { cat, jornal, buc: null, componentes: [], movilidad: 0, dia: null, jornada, hh: null, est };
  }
  const buc = centimos(jornal * (numero(fila.buc) ?? 0));
  // Keeps the components meant for this category, those for all of them and those that do not say.
  const suyos = todos.filter(
    ({ comp, aplica }) => texto(comp) !== "" && ["", "Todas", cat].includes(texto(aplica)),
  );
  // Rounds each component on its own, so the day is the sum of the amounts shown. A base that is
  // none of the known ones is taken as the basic wage.
  const montoPorDia = ({ base, valor }: Registro, remuneracion: number): number | null => {
    const v = numero(valor);
    if (v === null) return null;
    if (texto(base) === BASE_POR_DIA) return centimos(v);
    if (texto(base) === BASE_JORNAL_BUC) return centimos((jornal + buc) * v);
    return centimos((sobreRemuneracion(base) ? remuneracion : jornal) * v);
  };
  // Leaves out what is calculated on the remuneration, because the remuneration is not yet known.
  // That is why the 0 passed below has no effect.
  const propios = suyos.filter(({ base }) => !sobreRemuneracion(base));
  const sumaDe = (es: (comp: string) => boolean) =>
    sumar(propios.filter(({ comp }) => es(texto(comp))).map(componente => montoPorDia(componente, 0)));
  const remuneracion = jornal + buc + sumaDe(esRemuneracion);

  const componentes = suyos.map(componente => ({
    comp: texto(componente.comp),
    monto: montoPorDia(componente, remuneracion),
  }));
  const movilidad = numero(fila.movilidad) ?? 0;
  const dia = centimos(jornal + buc + sumar(componentes.map(({ monto }) => monto)) + movilidad);
  // Las vacaciones o los feriados de quien cobra la BAE no son la BAE.
  const bae = centimos(sumaDe(comp => esBae(comp) && !esDescanso(comp)));
  // Lets the cost be used but warns that it is incomplete; only "OK" is accepted in the comparison
  // with the example.
  const sinValor = componentes.filter(({ monto }) => monto === null).length;
  return {
    cat,
    jornal,
    buc,
    ...(bae > 0 ? { bae } : {}),
    componentes,
    movilidad,
    dia,
    jornada,
    hh: centimos(dia / jornada),
    est:
      sinValor === 0
        ? "OK"
        : `Aviso: ${sinValor} componente${sinValor > 1 ? "s" : ""} sin valor (regístrelos con su fuente)`,
  };
}

export interface ComparacionHh {
  cat: string;
  dia: number;
  hh: number;
  /** Costo por día del ejemplo, y su hora. */
  diario: number;
  referencia: number;
  /**
   * Positive when the calculated hour costs more than the reference.
   */
  diferencia: number;
}

/** Solo las categorías que se calculan como las del ejemplo: tabla 2026 completa, ocho horas y sin BAE. */
export function compararHH2026(
  categorias: readonly Registro[],
  costos: readonly CostoCategoria[],
): ComparacionHh[] {
  return costos.flatMap(({ cat, dia, hh, jornada, bae, est }) => {
    const fila = categorias.find(categoria => texto(categoria.cat) === cat);
    // A category that the example does not have gives undefined here and is left out of the
    // comparison below.
    const diario = DIA_EJEMPLO[cat];
    const comparable =
      texto(fila?.vigencia) === VIGENCIA_2026.texto && est === "OK" && jornada === 8 && bae === undefined;
    if (!comparable || dia === null || hh === null || diario === undefined) return [];
    // Rounded like the calculated hour, so that the difference is between two amounts in céntimos
    // and does not show fractions from the division.
    const referencia = centimos(diario / 8);
    return [{ cat, dia, hh, diario, referencia, diferencia: centimos(hh - referencia) }];
  });
}

/** De una categoría repetida vale la última. */
export const horaPorCategoria = (costos: readonly CostoCategoria[]): ReadonlyMap<string, number | null> =>
  new Map(costos.map(({ cat, hh }) => [cat, hh]));
