// Costo horario de los equipos y los recursos a los que da precio.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { centimos } from "@marevia/shared/base/centimos";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { ObraSesion } from "../../db/sesion";
import { clave, conContrato, proyectoDe } from "../filas";
import { plural } from "../item-control";
import {
  type CalculoEquipoHm,
  calcularEquipoHm,
  type FichaHm,
  llevaBae,
  precioSegunUnidad,
} from "./equipos-hm-ficha";
import { leerDocumento } from "./equipos-hm-guardado";
import {
  esMaquina,
  hhOperarioDeObra,
  type RecursoEquipo,
  recursoDeFicha,
  recursosEquipo,
} from "./equipos-hm-recursos";

interface FilaEquipoHm extends FichaHm, CalculoEquipoHm {
  recursoDesc: string;
  recursoUnd: string;
  precioActual: number | null;
  /** La tarifa en la unidad del recurso. */
  precioPropuesto: number | null;
  /**
   * Proposed minus current price, in cents; null without a linked resource. A resource with no
   * price counts as 0, so the difference is then the whole proposed price.
   */
  diferencia: number | null;
}

export interface DatosEquiposHm {
  moneda: string;
  filas: readonly FilaEquipoHm[];
  recursosEquipo: readonly RecursoEquipo[];
  hhOperario: number | null;
  avisos: readonly string[];
  contrato: boolean;
}

/**
 * Resources and the operator's hour are read once and shared by rows and warnings, so both
 * describe the same state. The notice about unreadable sheets goes last.
 */
export function vistaEquiposHm(sesion: ObraSesion, _: ResultadoMotor): DatosEquiposHm {
  const { fichas, danado } = leerDocumento(sesion);
  const recursos = recursosEquipo(sesion);
  const hhOperario = hhOperarioDeObra(sesion);
  return {
    moneda: simboloMoneda(proyectoDe(sesion)),
    filas: fichas.map(ficha => conTarifa(ficha, recursoDeFicha(ficha, recursos))),
    recursosEquipo: recursos,
    hhOperario,
    avisos: [
      ...avisosDe(fichas, recursos, hhOperario),
      ...(danado
        ? [
            "Hay fichas guardadas que no se pudieron leer: no están en la lista. La obra las conserva aparte; regístrelas otra vez.",
          ]
        : []),
    ],
    contrato: conContrato(sesion),
  };
}

/**
 * Joins a sheet with its resource, converting the rate to the resource's unit before comparing. A
 * rate of 132.73 for a resource priced per day proposes 1061.84; if its current price is 1000, the
 * difference is 61.84. Without a resource the rate is still calculated, but the prices stay null
 * and the texts empty.
 */
function conTarifa(ficha: FichaHm, recurso: RecursoEquipo | undefined): FilaEquipoHm {
  const calculo = calcularEquipoHm(ficha);
  const precioActual = recurso?.precio ?? null;
  const precioPropuesto = recurso ? precioSegunUnidad(calculo.tarifaHm, recurso.und) : null;
  return {
    ...ficha,
    ...calculo,
    recursoDesc: recurso?.desc ?? "",
    recursoUnd: recurso?.und ?? "",
    precioActual,
    precioPropuesto,
    diferencia: precioPropuesto === null ? null : centimos(precioPropuesto - (precioActual ?? 0)),
  };
}

/**
 * Builds every warning with its condition and keeps those that apply, in the order of the table.
 * The operator's hour is compared with a tolerance under 0.01 because both are decimals, and only
 * for sheets accepted by `llevaBae`.
 */
function avisosDe(
  fichas: readonly FichaHm[],
  recursos: readonly RecursoEquipo[],
  hhOperario: number | null,
): string[] {
  const vinculados = new Set(fichas.map(({ recursoCod }) => clave(recursoCod)));
  // Tools priced as a percentage of labour need no sheet, so they are not reported. Codes are
  // compared through `clave`, as in `recursoDeFicha`.
  const sinFicha = recursos.filter(recurso => esMaquina(recurso) && !vinculados.has(clave(recurso.cod)));
  const n = sinFicha.length;
  // Names three at most: with five pending, the message says 5, lists three codes and ends in an
  // ellipsis.
  const codigos = sinFicha.slice(0, 3).map(({ cod }) => cod);
  const avisos: [boolean, string][] = [
    [
      fichas.length > 0 && n > 0,
      `${n} recurso${plural(n)} de tipo Equipo en el catálogo aún sin ficha HM vinculada (${codigos.join(", ")}${n > 3 ? "…" : ""}).`,
    ],
    [
      fichas.some(({ factorOperador }) => factorOperador > 0),
      "Algunas fichas incluyen el costo de Operador dentro de la tarifa HM («Máquina operada»). Verifique no duplicar el Operador de Equipo Pesado en la Mano de Obra del APU.",
    ],
    [
      hhOperario !== null &&
        fichas.some(ficha => llevaBae(ficha) && Math.abs(ficha.operadorHh - hhOperario) < 0.01),
      "La tarifa referencial de operador coincide con la de Operario común: en maquinaria mediana o pesada considere la Bonificación por Alta Especialización (BAE: +8 % equipo mediano, +10 % equipo pesado sobre el jornal básico; R.M. 197-2025-TR).",
    ],
    [
      fichas.some(
        ({ costoNeumaticos, vidaNeumaticosHoras }) => costoNeumaticos > 0 && vidaNeumaticosHoras === 0,
      ),
      "Hay fichas con costo de neumáticos mayor que cero y vida útil en 0 horas: edítelas e indique la vida útil del juego de neumáticos.",
    ],
  ];
  return avisos.filter(([corresponde]) => corresponde).map(([, aviso]) => aviso);
}
