// Lo que comparten los conceptos del F-01: los parámetros de la obra y los valores de la liquidación del motor.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { Periodos } from "@marevia/shared/cierres/politica";
import { cita, claveRegimen } from "@marevia/shared/norma/regimen";
import type { Lectura, ProyectoLeido } from "../filas";
import { leerProyecto, numero } from "../filas";
import { cierresCerrados } from "../periodos-cerrados";
import type { ClaveF01 } from "./liquidacion-tipos";
import { cerradosDe } from "./metrado-final";
import { type DesgloseMetradoFinal, desgloseMetradoFinal } from "./metrado-final-desglose";

export interface CtxF01 extends ProyectoLeido {
  sesion: Lectura;
  r: ResultadoMotor;
  hoy: string;
  cerrados: Periodos;
  mf: DesgloseMetradoFinal;
  privado: boolean;
  /** Las diferencias de metrado se pagan; a suma alzada, no. */
  unitarios: boolean;
  tasaIgv: number;
  igv(importe: number): number;
  /** Un valor de la liquidación del motor; lo que no se pudo calcular cuenta cero. */
  valor(clave: string): number;
  norma(rlgcp: string, rlce: string): string;
  /** Algún reajuste se paga en la liquidación y no en su valorización. */
  diferido: boolean;
  /** Los períodos cuyo reajuste se pagó en su valorización. */
  conReajuste: Periodos;
}

export function contextoF01(sesion: Lectura, r: ResultadoMotor, hoy: string): CtxF01 {
  const obra = leerProyecto(sesion);
  const { valores } = r.liquidacion;
  const tasaIgv = obra.monto("igv");
  const cerrados = cerradosDe(sesion);
  const cierres = cierresCerrados(sesion);
  return {
    ...obra,
    ...{ sesion, r, hoy, cerrados, tasaIgv },
    mf: desgloseMetradoFinal(sesion, r),
    privado: claveRegimen(obra.proyecto) === "Privado",
    unitarios: obra.txt("sistema") !== "Suma alzada",
    igv: importe => importeVisible(importe * tasaIgv),
    valor: clave => numero(valores[clave]) ?? 0,
    norma: (rlgcp, rlce) => cita(obra.proyecto, rlgcp, rlce),
    diferido: "reajusteDiferido" in valores,
    conReajuste: new Set([...cerrados].filter(per => cierres.get(per)?.reaj_dif !== "Sí")),
  };
}

/** Un concepto mientras se arma el cuadro. */
export interface ConceptoF01 {
  clave: ClaveF01;
  concepto: string;
  base: string;
  seccion: "igv" | "post";
  calculado: number;
  valorizado: number;
  /** El de la diferencia entre los dos. */
  igvCalc: number;
  /** El ya reconocido que el motor no cuenta. */
  igvVal: number;
  partes?: readonly number[];
  tasas?: readonly number[];
  /** La parte que ya está en el saldo del cálculo, con IGV. */
  motor: number;
}

type Datos = Pick<ConceptoF01, "clave" | "concepto" | "base" | "calculado"> & Partial<ConceptoF01>;

/** Después del IGV. */
export const trasIgv = (datos: Datos): ConceptoF01 => ({
  ...{ seccion: "post", valorizado: 0, igvCalc: 0, igvVal: 0, motor: 0 },
  ...datos,
});

/** Con IGV: si no se dice otra cosa, el de toda la diferencia. */
export function conIgv({ igv }: Pick<CtxF01, "igv">, datos: Datos): ConceptoF01 {
  const diferencia = importeVisible(datos.calculado - (datos.valorizado ?? 0));
  const partes = diferencia === 0 ? [] : [diferencia];
  return trasIgv({ seccion: "igv", igvCalc: igv(diferencia), partes, ...datos });
}

/** Importes que se notan al céntimo. */
export const notable = (importe: number): boolean => Math.abs(importe) >= 0.005;

export const sumar = (importes: readonly number[]): number =>
  importeVisible(importes.reduce((suma, importe) => importeVisible(suma + importe), 0));
