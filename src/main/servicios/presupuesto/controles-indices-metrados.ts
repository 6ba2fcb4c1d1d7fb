// Los índices unificados, la antigüedad de los precios y las partidas frente a la Norma de Metrados.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { monthsBetween } from "@marevia/shared/base/dates";
import { diaDe } from "@marevia/shared/cierres/calendario";
import { fechaPe, masMeses } from "@marevia/shared/norma/plazos-habiles";
import { hoyIso } from "@marevia/shared/texto/hora-local";
import type { ObraSesion } from "../../db/sesion";
import { type Leible, leer, leerProyecto } from "../filas";
import { type ItemControl, informar, segun } from "../item-control";
import { controlesCodigosIu } from "./controles-codigos-iu";
import { controlesPartidas, partidasGlobales } from "./controles-norma-metrados";

export function controlesIndicesMetrados(
  sesion: ObraSesion,
  r: ResultadoMotor,
  hoy: string = hoyIso(),
): ItemControl[] {
  const { proyecto } = leerProyecto(sesion);
  const antiguedad = antiguedadPresupuesto(proyecto, hoy);
  return [
    ...controlesCodigosIu(sesion, r),
    ...controlesPartidas(sesion),
    ...(antiguedad?.excede
      ? [informar(antiguedad.texto, antiguedad.meses, `≤ ${antiguedad.limite}`, "Proyecto")]
      : []),
    ...partidasGlobales(sesion, proyecto),
  ];
}

// ——— La antigüedad de los precios cuando se convoca la obra ———

export interface AntiguedadPresupuesto {
  /** Pasó el límite de la alerta. */
  excede: boolean;
  /** Meses completos. */
  meses: number;
  limite: number;
  costoAl: string;
  /** La convocatoria o, sin ella, hoy. */
  ref: string;
  deConvocatoria: boolean;
  texto: string;
}

const dia = (fecha: string): number => Number(fecha.slice(8, 10));

/** Null sin la fecha del presupuesto o sin la alerta configurada. */
export function antiguedadPresupuesto(
  proyecto: Leible<"proyecto"> | null,
  hoy: string,
): AntiguedadPresupuesto | null {
  const { txt, monto } = leer<"proyecto">(proyecto);
  const costoAl = diaDe(txt("fecha_ppto"));
  const limite = monto("ppto_antig_meses");
  if (!costoAl || limite < 1) return null;
  const convocatoria = diaDe(txt("fecha_conv"));
  const ref = convocatoria ?? hoy;
  const meses = Math.max(0, monthsBetween(costoAl, ref) - (dia(ref) < dia(costoAl) ? 1 : 0));
  const enMeses = (n: number) => `${n} ${segun(n, "mes", "meses")}`;
  return {
    excede: ref > masMeses(costoAl, limite),
    meses,
    limite,
    costoAl,
    ref,
    deConvocatoria: convocatoria !== null,
    texto: `El presupuesto tiene más de ${enMeses(limite)} de antigüedad: «Costo al» ${fechaPe(costoAl)} y ${convocatoria ? "convocatoria" : "hoy"} ${fechaPe(ref)} (${enMeses(meses)} completos). Conviene actualizar los precios antes de convocar; la Ley 32069 no fija un tope (alerta configurable en Proyecto, «Alerta de antigüedad del presupuesto»)`,
  };
}
