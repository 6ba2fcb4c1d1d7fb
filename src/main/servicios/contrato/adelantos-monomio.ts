// El tope de un adelanto para materiales por su elemento en la fórmula (D.S. 011-79-VC, art. 7 D).
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { positivo } from "@marevia/shared/base/leer";
import type { Fila } from "@marevia/shared/catalogo";
import { REAJ_TIPO_INEI } from "@marevia/shared/catalogo/rotulos";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { f2 } from "@marevia/shared/texto/formato-num";
import { type Lectura, numero, type Proyecto, texto } from "../filas";

type Monomio = Readonly<Fila<"reajuste_monomio">>;
type Base = "1992" | "2025";

export interface ExcesoTopeMonomio {
  mono: number;
  /** El pago que no cabe. */
  monto: number;
  tope: number;
  /** Lo que falta amortizar de los anteriores del mismo monomio. */
  previos: number;
}

interface Pago {
  mono: number;
  monto: number;
  fecha: string;
  iam: number | null;
}

/** Con esta fórmula se explica el tope. */
export const detalleExceso = ({ monto, tope, previos }: ExcesoTopeMonomio, nombre: string): string =>
  `Ci × saldo bruto por valorizar × Ima/Imo${previos > 0 ? " − saldo previo" : ""} = ${f2(tope)}${nombre && `; ${nombre} ${f2(monto)}`}; D.S. 011-79-VC, art. 7 D mod. D.S. 022-80-VC`;

function pagosDe(filas: readonly Readonly<Fila<"adelantos">>[], proyecto: Proyecto): Pago[] {
  const porDefecto = proyecto.mono_mat ?? 1;
  if (filas.length === 0)
    return positivo(proyecto.ad_mat)
      ? [{ mono: porDefecto, monto: proyecto.ad_mat, fecha: texto(proyecto.fecha_ad_mat), iam: null }]
      : [];
  const SIN_FECHA = "9999";
  return filas
    .filter(({ monto }) => positivo(monto))
    .map(({ mono, monto, fecha, iam }) => ({
      mono: mono ?? porDefecto,
      monto: monto!,
      fecha: texto(fecha),
      iam,
    }))
    .sort((a, b) => {
      const [x, y] = [a.fecha || SIN_FECHA, b.fecha || SIN_FECHA];
      return x < y ? -1 : Number(x > y);
    });
}

// ——— Índices ———

const baseDe = (fecha: string, formula: Base): Base =>
  /^\d{4}-\d{2}/.test(fecha) ? (fecha.slice(0, 7) >= "2026-01" ? "2025" : "1992") : formula;

/** El índice base expresado en la base del pago; null si falta con qué pasarlo. */
function enBase(io: number | null, dic25: number | null, de: Base, a: Base): number | null {
  if (!positivo(io)) return null;
  if (de === a) return io;
  if (!positivo(dic25)) return null;
  return a === "2025" ? (io * 100) / dic25 : (io * dic25) / 100;
}

/** La media ponderada; null si falta un peso o un valor. */
function media(valores: readonly (number | null)[], pesos: readonly (number | null)[]): number | null {
  if (![...valores, ...pesos].every(positivo)) return null;
  const total = pesos.reduce<number>((suma, peso) => suma + peso!, 0);
  return valores.reduce<number>((suma, valor, i) => suma + valor! * pesos[i]!, 0) / total;
}

/** Ima ÷ Imo: cuánto subió el elemento hasta el pago; 1 si no se puede saber. */
function factorDe(m: Monomio, { fecha, iam }: Pago, formula: Base): number {
  const base = baseDe(fecha, formula);
  const indices = texto(m.iu2) === "" ? 1 : texto(m.iu3) === "" ? 2 : 3;
  const primeros = <T>(...valores: T[]): T[] => valores.slice(0, indices);
  const pesos = indices === 1 ? [1] : primeros(m.w1, m.w2, m.w3);
  const pivotes = [m.iu_dic25, m.iu_dic25_2, m.iu_dic25_3];
  const bases = primeros(m.io, m.io2, m.io3).map((io, i) => enBase(io, pivotes[i]!, formula, base));
  const imo = media(bases, pesos);
  const ima = positivo(iam) ? iam : media(primeros(m.iam, m.iam2, m.iam3), pesos);
  return imo !== null && ima !== null ? ima / imo : 1;
}

// ——— El tope ———

interface Previo extends Pago {
  per: number;
  factor: number;
}

const sumar = (calendario: readonly FilaCalendario[], columna: "v" | "amat"): number =>
  importeVisible(calendario.reduce((suma, fila) => suma + (numero(fila[columna]) ?? 0), 0));

/** El primer pago que no cabe en lo que le queda a su monomio; null si todos caben. */
export function excesoTopeMonomioMateriales(
  { db }: Lectura,
  { presupuesto: { original, vigente }, calendario }: ResultadoMotor,
  filas: readonly Readonly<Fila<"adelantos">>[],
  proyecto: Proyecto,
): ExcesoTopeMonomio | null {
  if (proyecto.reaj !== "Sí" || proyecto.reaj_tipo === REAJ_TIPO_INEI) return null;
  const monomios = db
    .listado("reajuste_monomio")
    .filter(({ formula, coef }) => texto(formula) === "" && positivo(coef));
  const pagos = pagosDe(filas, proyecto);
  const contrato = Math.max(numero(original.sub) ?? 0, numero(vigente.sub) ?? 0);
  if (monomios.length === 0 || pagos.length === 0 || contrato <= 0) return null;

  const formula: Base = proyecto.base_io === "2025" ? "2025" : "1992";
  const unSoloMonomio = new Set(pagos.map(({ mono }) => mono)).size === 1;
  const anteriores = new Map<number, Previo[]>();
  for (const pago of pagos) {
    const { mono, monto } = pago;
    const monomio = monomios.find(({ num }) => num === mono);
    if (!monomio) continue;
    const coef = monomio.coef!;
    const factor = factorDe(monomio, pago, formula);
    const per = periodoDeFecha(proyecto.inicio, pago.fecha) ?? 1;
    const antes = calendario.filter(fila => fila.per < per);
    const porValorizar = Math.max(0, contrato - sumar(antes, "v"));

    const previos = anteriores.get(mono) ?? [];
    const entregado = importeVisible(previos.reduce((suma, previo) => suma + previo.monto, 0));
    const amortizado =
      per > 1 && entregado > 0
        ? Math.min(
            entregado,
            sumar(antes, "amat"),
            unSoloMonomio ? entregado : utilizado(coef, previos, antes, entregado),
          )
        : 0;
    const porAmortizar = importeVisible(Math.max(0, entregado - amortizado));
    const tope = importeVisible(Math.max(0, coef * porValorizar * factor - porAmortizar));
    if (monto > tope + 0.005) return { mono, monto, tope, previos: porAmortizar };
    anteriores.set(mono, [...previos, { ...pago, per, factor }]);
  }
  return null;
}

/** Con varios monomios la amortización no dice de cuál es: cada uno no pasa de lo que consumió la obra. */
function utilizado(
  coef: number,
  previos: readonly Previo[],
  antes: readonly FilaCalendario[],
  entregado: number,
): number {
  const desde = Math.max(1, Math.min(...previos.map(({ per }) => per)));
  const valorizado = sumar(
    antes.filter(({ per }) => per >= desde),
    "v",
  );
  const factor = previos.reduce((suma, previo) => suma + previo.factor * previo.monto, 0) / entregado;
  return coef * valorizado * factor;
}
