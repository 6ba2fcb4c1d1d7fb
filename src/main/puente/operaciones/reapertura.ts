// Reabrir el último período cerrado, con lo que el usuario debe saber antes.

import { compute } from "@marevia/engine/compute";
import { perDe } from "@marevia/engine/compute/cerrados";
import { reopenLastPeriod } from "@marevia/engine/ops/cierres";
import { negar } from "@marevia/engine/ops/comun";
import type { FilaEntrada, ResultadoOperacion } from "@marevia/engine/tipos";
import { FIXED } from "@marevia/engine/util/xl";
import { texto } from "@marevia/shared/base/leer";
import { rechazoDeReapertura } from "@marevia/shared/cierres/reapertura";
import { cita } from "@marevia/shared/norma/regimen";
import { lectorDe } from "../../db/edicion/permisos";
import { cierresCerrados } from "../../servicios/periodos-cerrados";
import type { MotorObra } from "../motor";
import type { ArgsOperacion } from "./cierre";
import { cambioDelMes, conSuTipoDeCambio } from "./tipo-cambio";

export interface ArgsReapertura extends ArgsOperacion {
  motivo: string;
  /** El que el usuario quiso reabrir: otro equipo pudo reabrirlo, o cerrar el siguiente. */
  per?: number | undefined;
  /** El usuario ya aceptó las advertencias. */
  confirmado?: boolean;
}

/** Lo que cabe en una anotación del registro. */
const MAX_DETALLE = 500;

export function reabrirUltimo(motor: MotorObra, args: ArgsReapertura): ResultadoOperacion {
  const cerrados = cierresCerrados(motor.sesion);
  const per = Math.max(0, ...cerrados.keys());
  if (args.per && args.per !== per) {
    return negar(
      `El período ${args.per} ya no es el último cerrado: lo cambió otro equipo. No se reabrió ninguno; revise Cierre antes de seguir.`,
      "",
    );
  }
  const presentada = rechazoDeReapertura(lectorDe(motor.sesion.db), per);
  if (presentada) return negar(presentada, "");

  const cierre = cerrados.get(per);
  const deVersion1 = texto(cierre?.ver_calc) === "1";
  const previa = cierre ? previaReapertura(motor, per, cierre, deVersion1) : null;
  if (cierre && !args.confirmado) {
    const cambios = previa && `${previa} ¿Reabrir de todos modos?`;
    const advertencias = [cambios, avisoRegularizaciones(motor, per)].filter(aviso => aviso !== null);
    const mensaje = advertencias.join("\n\n");
    if (mensaje) return { ok: false, mensaje, detalle: "", confirmar: mensaje };
  }

  const { usuario, motivo } = args;
  const r = reopenLastPeriod(motor.input(), { usuario, motivo, fecha: motor.fecha(args.fecha) });
  if (r.ok && previa !== null) {
    const nota = deVersion1
      ? ` · Cierre de la versión 1 (obra migrada): confirmado el recálculo con la versión 2. ${previa}`
      : ` · ${previa}`;
    r.upserts.registro = r.upserts.registro!.map(fila => ({
      ...fila,
      detalle: (texto(fila.detalle) + nota).slice(0, MAX_DETALLE),
    }));
  }
  return motor.aplicar("Reabrir último período", conSuTipoDeCambio(motor, per, r));
}

function avisoRegularizaciones({ sesion }: MotorObra, per: number): string | null {
  const suyas = sesion.db.listado("regularizaciones").filter(({ origen }) => origen === per);
  if (suyas.length === 0) return null;
  const cobros = [...new Set(suyas.map(({ cobro }) => `P${cobro ?? ""}`))].join(", ");
  return `Hay regularización de P${per} registrada para cobrar en ${cobros}. Al reabrir y cerrar de nuevo, el reajuste puede quedar incluido en P${per}. Revise o elimine esas filas en Reajuste y use «Aplicar al Calendario» antes del siguiente cierre para evitar cobrarlo dos veces.`;
}

const cifra = (v: unknown, decimales: number): string =>
  typeof v === "number" && Number.isFinite(v) ? FIXED(v, decimales) : "—";

const IMPORTES = [
  ["valorización", "v", 2],
  ["K", "k", 3],
  ["reajuste", "reaj", 2],
  ["amortización del adelanto directo", "adir", 2],
  ["amortización del adelanto para materiales", "amat", 2],
  ["amortización del adelanto por avance", "aav", 2],
  ["retención", "ret", 2],
  ["neto", "neto", 2],
] as const;
const DE_VERSION_1: readonly string[] = ["k", "reaj", "neto"];

type CierrePrevio = Readonly<Record<(typeof IMPORTES)[number][1], unknown>>;

/**
 * Qué cambia al reabrir un período: entra lo que se registró después de cerrarlo y, si se cerró con la versión de
 * cálculo 1, las reglas de la 2. Null si todo queda igual.
 */
function previaReapertura(
  motor: MotorObra,
  per: number,
  cierre: CierrePrevio,
  deVersion1: boolean,
): string | null {
  const input = motor.input();
  const sinPeriodo = (filas: readonly FilaEntrada[]) => filas.filter(fila => perDe(fila) !== per);
  const tipo_cambio = cambioDelMes(motor, per) ?? input.proyecto.tipo_cambio;
  const abierta = {
    ...input,
    proyecto: { ...input.proyecto, tipo_cambio },
    cierres: sinPeriodo(input.cierres),
    cierreDetalle: sinPeriodo(input.cierreDetalle),
  };
  const fila = compute(abierta, { hoy: motor.hoyIso(), corte: per }).calendario[per - 1];
  const cambios = IMPORTES.flatMap(([rotulo, campo, decimales]) => {
    const [antes, despues] = [cierre[campo], fila?.[campo]].map(v =>
      cifra(deVersion1 ? v : (v ?? 0), decimales),
    );
    const seDice = deVersion1 ? DE_VERSION_1.includes(campo) : antes !== despues;
    return seDice ? `${rotulo} ${antes} → ${despues}` : [];
  });
  if (!deVersion1)
    return cambios.length === 0
      ? null
      : `Al reabrir el período ${per} entra en él lo que se registró o cambió después de cerrarlo: ${cambios.join(", ")}.`;
  return `El período ${per} se cerró con la versión de cálculo 1; al reabrirlo se recalcula con la versión 2: ${cambios.join(", ")}. Si esa valorización ya se presentó a la entidad, no cambia: la diferencia se regulariza en una valorización posterior o en la liquidación (${cita(texto(input.proyecto.regimen), "RLGCP 209.2", "RLCE 195")}).`;
}
