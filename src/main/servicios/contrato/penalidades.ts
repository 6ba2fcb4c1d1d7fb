// Penalidades: el estado de cada una, la regla diaria y los topes de su régimen, y el resumen que se presenta.

import { type FilaInteresLegal, interesesLegalesDetalle } from "@marevia/engine/compute/intereses";
import { PEN_PRIV_DIA, PEN_PRIV_MIL } from "@marevia/engine/compute/penalidades";
import type { DetallePenalidades, FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { TOPE_ESCRITO, TOPE_PENALIDADES } from "@marevia/shared/norma/penalidades";
import { esFecha } from "@marevia/shared/norma/plazos-habiles";
import { type ConRegimen, cita, regimenDe, rotuloNoPublico } from "@marevia/shared/norma/regimen";
import { cifra, f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { valorOMotivo } from "@marevia/shared/texto/valor-motivo";
import { cobrosConVencimiento } from "../ejecucion/plazos-valorizacion";
import { type Lectura, numero, type Proyecto, proyectoDe, texto } from "../filas";
import { observar } from "./observar";
import { cambioDeLaUit, esPorUit, montoPenalidad, uitDe } from "./penalidades-montos";

type Detalle = DetallePenalidades | null | undefined;

export const SIN_PACTAR = "Sin pactar";
export const COMO_REFERENCIA = "Fórmula de la Ley 32069 (referencia)";
export const esPactada = (regla: string): boolean => regla === PEN_PRIV_DIA || regla === PEN_PRIV_MIL;

// ——— Cada penalidad ———

export function estPenalidad(obra: Lectura, fila: Readonly<Fila<"penalidades">>): string {
  const porUit = esPorUit(fila);
  const monto = montoPenalidad(obra, fila);
  const anio = texto(fila.fecha).slice(0, 4);
  const conFecha = esFecha(fila.fecha);
  return observar([
    [porUit && conFecha && uitDe(fila) === null, `Revisar: falta la UIT de ${anio} (escriba el monto)`],
    [!fila.tipo, "Falta: tipo"],
    [!texto(fila.supuesto), "Falta: supuesto"],
    [porUit && !cambioDeLaUit(obra, fila), "Revisar: falta el tipo de cambio en Proyecto"],
    [porUit && monto === null, conFecha ? "Falta: valor en UIT" : "Falta: fecha"],
    [monto === null, "Falta: monto"],
    [fila.momento !== "Liquidación" && fila.per === null, "Falta: período de aplicación"],
    [!texto(fila.doc), "Falta: documento"],
  ]);
}

/** Las de un período que su valorización no descuenta, aunque digan que se aplican en ella. */
export function avisoDePenalidades(obra: Lectura, { calendario }: ResultadoMotor, per: number): string[] {
  const fila = calendario[per - 1];
  if (!fila || conPenalidad(fila)) return [];
  const suyas = obra.db.listado("penalidades").filter(p => p.per === per && p.momento !== "Liquidación");
  const monto = r2(suyas.reduce((suma, penalidad) => suma + (montoPenalidad(obra, penalidad) ?? 0), 0));
  return monto > 0
    ? [
        `Las penalidades del período (${simboloMoneda(proyectoDe(obra))} ${f2(monto)}) no se descuentan en esta valorización, sino en la liquidación: así está la penalidad por mora en Proyecto`,
      ]
    : [];
}

// ——— La regla ———

function rotuloDiaria(detalle: Detalle, proyecto: Proyecto | null): string {
  const formula = (segun: string) => `Penalidad diaria = 0.10 × monto ÷ (F × plazo) (${segun})`;
  switch (detalle?.regla) {
    case PEN_PRIV_DIA:
      return `Penalidad diaria pactada (${simboloMoneda(proyecto)} por día, según contrato)`;
    case PEN_PRIV_MIL: {
      const valor = detalle.valor === null ? "—" : cifra(detalle.valor, 0, 4);
      return `Penalidad diaria pactada = ${valor} por mil × monto vigente (según contrato)`;
    }
    case COMO_REFERENCIA:
    case SIN_PACTAR:
      return formula("fórmula de la Ley 32069 como referencia");
    default:
      return formula(cita(proyecto, "RLGCP 120.1", "RLCE 162.1"));
  }
}

interface Tope {
  rotulo: string;
  valor: number | null;
}

/** `monto` es el contrato vigente con IGV. */
export function topesPenalidad(detalle: Detalle, monto: number | null): readonly Tope[] {
  if (!detalle)
    return [
      {
        rotulo: `Tope (${TOPE_ESCRITO} del monto vigente)`,
        valor: monto === null ? null : r2(TOPE_PENALIDADES * monto),
      },
    ];
  const { regla, tope, topeOtras, topePct, topePrograma } = detalle;
  if (regla === "Ley 30225")
    return [
      { rotulo: `Tope de mora (${TOPE_ESCRITO}, RLCE 161.2)`, valor: tope },
      { rotulo: `Tope de otras (${TOPE_ESCRITO}, RLCE 161.2)`, valor: topeOtras },
    ];
  const juntas = "de mora y otras juntas";
  if (regla === "Ley 32069")
    return [{ rotulo: `Tope ${juntas} (${TOPE_ESCRITO} del monto vigente, RLGCP 119.2)`, valor: tope }];
  return [
    topePrograma
      ? { rotulo: `Tope ${juntas} (${TOPE_ESCRITO} del monto vigente, criterio del programa)`, valor: tope }
      : {
          rotulo: `Tope pactado ${juntas} (${porcentaje(topePct, 0, 2)} del monto vigente, según contrato)`,
          valor: tope,
        },
  ];
}

function reglaAplicada(detalle: Detalle, proyecto: Proyecto | null): string {
  const rotulo = rotuloNoPublico(proyecto);
  switch (detalle?.regla) {
    case undefined:
      return "Versión de cálculo 1: no calcula penalidades";
    case "Ley 30225":
      return "Ley 30225 (RLCE 161 a 163)";
    case "Ley 32069":
      return `Ley 32069 (RLGCP 119 y 120)${regimenDe(proyecto) ? "" : " · régimen sin registrar"}`;
    case SIN_PACTAR:
      return `${rotulo} sin la penalidad pactada: fórmula de la Ley 32069 como referencia`;
    default:
      return `${rotulo}: ${detalle!.regla} (según contrato)`;
  }
}

function notaFactor(regla: string): string {
  if (regla === "Ley 30225") return "RLCE 162.1: 0.40 hasta 60 días; 0.15 más de 60";
  const norma = regla === "Ley 32069" ? "RLGCP 120.1" : "RLGCP 120.1, como referencia";
  return `${norma}: 0.40 hasta 60 días; 0.25 de 61 a 120; 0.15 más de 120`;
}

/** Lo que no se descontó en su valorización se descuenta una vez, al liquidar. */
export const citaEnLiquidacion = (obra: ConRegimen): string => cita(obra, "RLGCP 119.3", "RLCE 161.4");

// ——— El resumen ———

type ClaveResumen =
  "regla" | "monto" | "plazo" | "f" | "diaria" | "dias" | "mora" | "tope" | "aplicadas" | "otra";

export interface LineaPenalidades {
  clave: ClaveResumen;
  concepto: string;
  valor: number | string | null;
  nota: string;
}

const linea = (
  clave: ClaveResumen,
  concepto: string,
  valor: LineaPenalidades["valor"] | undefined,
  nota = "",
): LineaPenalidades => ({
  clave,
  concepto: conImpuesto(concepto),
  valor: typeof valor === "string" ? conImpuesto(valor) : numero(valor),
  nota,
});

/** Dónde se descuenta lo que ningún cierre descontó: en la valorización que sigue abierta y, el resto, al liquidar. */
export function porDescontar(r: ResultadoMotor): { abiertas: number; liquidacion: number | null } {
  const total = r.liquidacion.penalidades?.porDescontar ?? null;
  const proyectado = periodosPenalizados(r)
    .filter(({ cerrado }) => !cerrado)
    // Sin los índices del mes todavía no hay neto de que descontarlas.
    .reduce((suma, { pen, mora, otras }) => suma + (pen ?? (mora ?? 0) + (otras ?? 0)), 0);
  const abiertas = r2(Math.min(proyectado, Math.max(0, total ?? 0)));
  return { abiertas, liquidacion: total === null ? null : r2(total - abiertas) };
}

export function resumenPenalidades(proyecto: Proyecto | null, r: ResultadoMotor): LineaPenalidades[] {
  const { penalidades: d, valores } = r.liquidacion;
  const monto = numero(r.presupuesto.vigente.tot);
  const pendiente = porDescontar(r);
  const sinIgv = d?.antesIgv ? " (sin IGV; resta del saldo con su IGV)" : "";
  return [
    linea("regla", "Regla aplicada", reglaAplicada(d, proyecto)),
    linea("monto", "Monto vigente (con IGV)", monto),
    linea("plazo", "Plazo vigente (días)", proyecto?.plazo),
    ...(d && numero(d.f) !== null ? [linea("f", "Factor F", d.f, notaFactor(d.regla))] : []),
    linea("diaria", rotuloDiaria(d, proyecto), d ? d.diaria : numero(valores.penalidadDiaria)),
    linea(
      "dias",
      "Días de atraso imputables",
      d?.dias,
      "Los posteriores al término vigente hasta la culminación (sin ella, hasta el último mes ejecutado), más los ingresados y los de la subsanación tardía de la recepción",
    ),
    linea("mora", "Penalidad por mora (diaria × días)", d?.mora),
    linea("otra", "Otras penalidades", d?.otras),
    ...topesPenalidad(d, monto).map(({ rotulo, valor }) => linea("tope", rotulo, valor)),
    linea("aplicadas", "Penalidades aplicadas", d?.aplicadas),
    linea(
      "otra",
      "Ya descontadas en las valorizaciones",
      d?.enValorizaciones,
      "Únicamente las de las valorizaciones cerradas, sea cual sea el modo actual; un período abierto solo proyecta el descuento",
    ),
    ...(pendiente.abiertas > 0
      ? [linea("otra", "Por descontar en la valorización que sigue abierta", pendiente.abiertas)]
      : []),
    linea(
      "otra",
      `Por descontar en la liquidación${sinIgv}`,
      pendiente.liquidacion,
      `${citaEnLiquidacion(proyecto)}: una sola vez`,
    ),
    linea("otra", "Se aplica", proyecto?.pen_modo || SIN_ELEGIR),
    linea(
      "otra",
      "Respecto del IGV",
      d?.antesIgv ? "Antes del IGV" : "Después del IGV",
      d?.antesIgv ? "Criterio: confírmelo con su contador" : "",
    ),
  ];
}
const SIN_ELEGIR = "Sin elegir";

// ——— La vista ———

/** Solo los llevan los períodos cuando la mora se descuenta en cada valorización. */
export const conPenalidad = (periodo: FilaCalendario): boolean => "pen" in periodo;

const periodosPenalizados = ({ calendario, cierre }: ResultadoMotor) =>
  calendario
    .filter(p => (p.estado === "Cerrado" || p.per <= (numero(cierre.periodo) ?? 0)) && conPenalidad(p))
    .map(p => ({
      per: p.per,
      mes: p.mes,
      cerrado: p.estado === "Cerrado",
      dias: valorOMotivo(p.diasPen),
      mora: numero(p.penm),
      otras: numero(p.peno),
      pen: numero(p.pen),
      pend: r2(numero(p.penPend) ?? 0),
      diasNoDesc: numero(p.diasNoDesc) ?? 0,
      otrasNoDesc: numero(p.otrasNoDesc) ?? 0,
    }));

/** De los cobros que se pagaron después de su vencimiento. */
export const interesesLegales = (sesion: Lectura): readonly FilaInteresLegal[] =>
  interesesLegalesDetalle(proyectoDe(sesion) ?? {}, cobrosConVencimiento(sesion));

export function vistaPenalidades(sesion: Lectura, r: ResultadoMotor) {
  const proyecto = proyectoDe(sesion);
  const { penalidades: detalle, valores } = r.liquidacion;
  const topes = topesPenalidad(detalle, numero(r.presupuesto.vigente.tot));
  const pendiente = porDescontar(r);
  return {
    filas: sesion.db
      .listado("penalidades")
      .map(fila => ({ ...fila, mcalc: montoPenalidad(sesion, fila), est: estPenalidad(sesion, fila) })),
    periodos: periodosPenalizados(r),
    modo: proyecto?.pen_modo || SIN_ELEGIR,
    diaria: numero(detalle ? detalle.diaria : valores.penalidadDiaria),
    mora: numero(valores.penalidadMora),
    otras: numero(valores.otrasPenalidades),
    aplicadas: numero(valores.penalidadesAplicadas),
    topes,
    regla: detalle?.regla ?? null,
    f: detalle?.f ?? null,
    enValorizaciones: detalle?.enValorizaciones ?? null,
    porDescontarAbiertas: pendiente.abiertas,
    porDescontar: pendiente.liquidacion,
    antesIgv: detalle?.antesIgv ?? false,
    rotuloDiaria: rotuloDiaria(detalle, proyecto),
    intereses: interesesLegales(sesion),
  };
}
