// De qué período cerrado viene cada regularización del reajuste y en cuáles se cobra.
import { MEDIO_CENTIMO } from "@marevia/engine/compute/regularizaciones";
import type { FilaCalendario, ResultadoMotor, Salida } from "@marevia/engine/tipos";
import { importeVisible as r2 } from "@marevia/shared/base/centimos";
import type { Fila } from "@marevia/shared/catalogo";
import { type Lectura, leerProyecto, numero, porResultado, texto } from "../filas";
import { cierresCerrados, tiposDeIndice } from "../periodos-cerrados";
import { partesReajustadas } from "./reajuste-formulas";

export interface RegularizacionOrigen {
  /** Período de origen. */
  per: number;
  mes: string;
  /** "Definitivo", "Provisional" o vacío. */
  tipoCierre: string;
  tipoActual: string;
  kCierre: number | null;
  kVigente: number | null;
  /** Cuando son varias: lo que sugiere cada una, antes de las deducciones por adelantos. */
  formulas?: readonly { nombre: string; kCierre: Salida; kVigente: Salida; sugerida: number }[];
  sugerida: number;
  registrada: number;
  /** Períodos en que se cobra: "5, 7"; o la liquidación. */
  cobro: string;
  /** Null cuando el motor no le imputa regularizaciones. */
  pendiente: number | null;
  dif: number;
}

/** Del período de origen a lo que cada período de cobro tomó de él. */
type Imputacion = ReadonlyMap<number, ReadonlyMap<number, number>>;

/** Un céntimo o más, a favor o en contra. */
export const notable = (x: number): boolean => Math.abs(x) >= MEDIO_CENTIMO;
export const estaCerrado = (f: Pick<FilaCalendario, "estado">): boolean => f.estado === "Cerrado";

const cobrada = (f: FilaCalendario): number => numero(estaCerrado(f) ? f.rreg : f.rregm) ?? 0;

interface Origen {
  per: number;
  resto: number;
  pendiente: number;
  cobros: Map<number, number>;
}

/** Del origen más antiguo al último; lo que sobra queda en el último. */
function imputar(anteriores: readonly Origen[], cobro: number, pago: number): void {
  const tomar = (origen: Origen, monto: number) => {
    origen.resto -= monto;
    origen.cobros.set(cobro, r2((origen.cobros.get(cobro) ?? 0) + monto));
  };
  let resto = pago;
  for (const origen of anteriores) {
    if (!notable(resto)) return;
    if (origen.resto * resto <= 0) continue;
    const parte = Math.sign(resto) * Math.min(Math.abs(resto), Math.abs(origen.resto));
    tomar(origen, parte);
    resto -= parte;
  }
  const ultimo = anteriores.at(-1);
  if (ultimo && notable(resto)) tomar(ultimo, resto);
}

/**
 * De dónde salió lo cobrado en el Calendario mientras la tabla está vacía; null cuando el motor lo imputó de
 * otro modo y no se puede saber.
 */
export function imputacionSinTabla({ calendario }: ResultadoMotor): Imputacion | null {
  const origenes = calendario.flatMap(({ per, rsug, rsugp }): Origen[] => {
    const pendiente = numero(rsugp);
    return pendiente === null ? [] : [{ per, resto: numero(rsug) ?? 0, pendiente, cobros: new Map() }];
  });
  for (const fila of calendario) {
    const pago = cobrada(fila);
    const anteriores = origenes.filter(origen => origen.per < fila.per);
    if (notable(pago)) imputar(anteriores, fila.per, pago);
  }
  if (origenes.some(({ resto, pendiente }) => notable(r2(resto) - pendiente))) return null;
  return new Map(origenes.map(({ per, cobros }) => [per, cobros]));
}

export const sumar = (montos: readonly (number | null)[]): number =>
  montos.reduce<number>((suma, monto) => r2(suma + (monto ?? 0)), 0);

type Registro = Readonly<Fila<"regularizaciones">>;

export const periodosDeCobro = (filas: readonly Registro[]): number[] =>
  [...new Set(filas.flatMap(({ cobro }) => (cobro === null ? [] : [cobro])))].sort((a, b) => a - b);

export const regularizacionesPorOrigen = porResultado(porOrigen);

/** La obra terminó con regularizaciones sin cobrar, y la liquidación las paga todas. */
const enLaLiquidacion = ({ liquidacion }: ResultadoMotor, { rsugf }: FilaCalendario): boolean => {
  const { regularizacionFinal, regularizacionPendiente } = liquidacion.valores;
  return rsugf === 1 && notable(numero(regularizacionFinal) ?? 0) && numero(regularizacionPendiente) === 0;
};

/** Lo que nadie regularizó de un período; null cuando el motor no le imputa regularizaciones. */
export const porRegularizar = (r: ResultadoMotor, fila: FilaCalendario): number | null =>
  enLaLiquidacion(r, fila) ? 0 : numero(fila.rsugp);

function porFormula(r: ResultadoMotor, fila: FilaCalendario, soloCd: boolean) {
  const partes = partesReajustadas(r, fila, soloCd);
  if (partes.every(({ formula }) => formula === "")) return {};
  const formulas = partes.map(({ nombre, base, k, kVigente, reaj }) => ({
    ...{ nombre, kCierre: k, kVigente },
    sugerida: typeof kVigente === "number" ? r2(r2(base * (kVigente - 1)) - reaj) : 0,
  }));
  return { formulas };
}

function porOrigen(sesion: Lectura, r: ResultadoMotor): readonly RegularizacionOrigen[] {
  const soloCd = leerProyecto(sesion).txt("reaj_base") === "Costo directo";
  const tabla = sesion.db.listado("regularizaciones");
  const cierres = cierresCerrados(sesion);
  const tipos = tiposDeIndice(sesion);
  const imputacion = tabla.length === 0 ? imputacionSinTabla(r) : null;

  return r.calendario.flatMap((fila): RegularizacionOrigen[] => {
    const { per } = fila;
    const propias = tabla.filter(({ origen }) => origen === per);
    const sugerida = numero(fila.rsug) ?? 0;
    const pendiente = porRegularizar(r, fila);
    if (pendiente === null && propias.length === 0 && !notable(sugerida)) return [];
    const cierre = cierres.get(per);
    const registrada =
      pendiente === null ? sumar(propias.map(({ monto }) => monto)) : r2(sugerida - pendiente);
    const cobros = propias.length > 0 ? periodosDeCobro(propias) : [...(imputacion?.get(per)?.keys() ?? [])];
    return [
      {
        per,
        mes: fila.mes,
        tipoCierre: texto(cierre?.tipoidx),
        tipoActual: tipos.get(per) ?? "",
        kCierre: cierre?.k ?? (estaCerrado(fila) ? numero(fila.k) : null),
        kVigente: numero(fila.kvig),
        ...porFormula(r, fila, soloCd),
        sugerida,
        registrada,
        cobro: [...cobros, ...(enLaLiquidacion(r, fila) ? ["liquidación"] : [])].join(", "),
        pendiente,
        dif: pendiente ?? r2(sugerida - registrada),
      },
    ];
  });
}

export const conIndiceDefinitivo = ({
  tipoCierre,
  tipoActual,
}: Pick<RegularizacionOrigen, "tipoCierre" | "tipoActual">): boolean =>
  tipoActual === "Definitivo" || (tipoCierre !== "Provisional" && tipoActual !== "Provisional");

/** El documento de la que propone el programa. */
export const PROPUESTA = "Propuesta: índices definitivos";

/** La que se propuso con un índice que después fue otro, y pasa de lo que sale del que quedó. */
export const esDeMas =
  ({ db }: Lectura) =>
  (origen: RegularizacionOrigen): boolean =>
    conIndiceDefinitivo(origen) &&
    notable(origen.dif) &&
    origen.dif * origen.sugerida <= 0 &&
    db.listado("regularizaciones").some(fila => fila.origen === origen.per && fila.doc === PROPUESTA);
