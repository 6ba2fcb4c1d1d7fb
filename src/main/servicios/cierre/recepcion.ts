// La recepción de la obra: en qué estado está, cuándo vence cada paso y qué permite devolver.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { Fila } from "@marevia/shared/catalogo";
import { diasEntre, fechaPe, Habiles, masMeses, venceCalendario } from "@marevia/shared/norma/plazos-habiles";
import { claveRegimen, esPublico, regimenDe } from "@marevia/shared/norma/regimen";
import { rlceAnterior162 } from "@marevia/shared/norma/rlce";
import { f2 } from "@marevia/shared/texto/formato-num";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import {
  fechaRecepcion,
  fielTrasRecepcion,
  penalidadesPorDeducir,
  recepcionVigente,
} from "../contrato/garantias-fiel";
import { dia } from "../contrato/observar";
import { retieneGarantia } from "../contrato/retencion-garantia";
import { type Lectura, leer, leerProyecto, numero, type Proyecto, proyectoDe } from "../filas";
import { segun } from "../item-control";

export interface PlazosRecepcion {
  /** La que rige: la última total o, si todas son parciales, la última. */
  fila: Readonly<Fila<"recepcion">> | null;
  publico: boolean;
  privado: boolean;
  regimen: string;
  limCertificado: string | null;
  limComite: string | null;
  limVerificacion: string | null;
  limOpinion2: string | null;
  limVerif2: string | null;
  limInfobras: string | null;
  limFormato09: string | null;
  limSubsanacion: string | null;
  /** Días para subsanar: un décimo del plazo, con su tope. */
  plazoSub: number | null;
  plazoSubDecimal: number | null;
  redondeoSub: "Hacia arriba" | "Truncar";
  redondeoSubDefinido: boolean;
  /** Cómo se redondeó el décimo; vacío si no tenía fracción. */
  criterioSub: string;
  diasMoraSub: number;
  /** Sin fecha de subsanación: los días corren hasta que se reciba la obra. */
  moraProvisional: boolean;
  corteMora: string;
  recepcion: string | null;
  estado: string;
  devolucionRetencion: number | null;
  /** Lo mismo, mientras haya penalidades sin deducir. */
  devolucionEnEspera: number | null;
  fianzaMinima: number | null;
  penPorDeducir: number;
  finResponsabilidad: string | null;
  obs: ObservacionesRecepcion;
}

interface ObservacionesRecepcion {
  total: number;
  pendientes: number;
  /** De las que subsanó la entidad con cargo al contratista. */
  costoEntidad: number;
}

export const AVISO_PEN_SIN_DEDUCIR = (monto: unknown): string =>
  `no procede todavía: hay ${f2(monto)} de penalidades aplicadas sin deducir de las valorizaciones, y la devolución del 5 % es la reducción del RLGCP 183.2 a («siempre que las penalidades aplicadas a ese hito hayan sido deducidas de las valorizaciones»; 183.3, modificado por el D.S. 001-2026-EF)`;

/** Hasta cuándo se contó la mora en la subsanación. */
export function hastaMora({ fila, moraProvisional, recepcion, corteMora }: PlazosRecepcion): string {
  if (!moraProvisional) return `subsanado el ${fechaPe(fila?.f_subsanacion) || "—"}`;
  return recepcion
    ? `falta la fecha de subsanación: se cuenta hasta la recepción, el ${fechaPe(corteMora)}`
    : `mora provisional al ${fechaPe(corteMora)}, pendiente de subsanación`;
}

// ——— Plazos ———

type Paso = keyof Fila<"recepcion"> & `f_${string}`;
type Plazo = readonly [desde: Paso, dias: number, clase?: "hábiles"];

const PLAZOS = {
  limCertificado: { "Ley 32069": ["f_solicitud", 5], "Ley 30225": ["f_solicitud", 5] },
  limComite: { "Ley 32069": ["f_certificado", 5, "hábiles"], "Ley 30225": ["f_certificado", 5, "hábiles"] },
  limVerificacion: { "Ley 32069": ["f_certificado", 15], "Ley 30225": ["f_comite", 20] },
  limOpinion2: { "Ley 32069": ["f_subsanacion", 5], "Ley 30225": ["f_subsanacion", 3] },
  limVerif2: { "Ley 32069": ["f_opinion_sup", 5, "hábiles"], "Ley 30225": ["f_opinion_sup", 7] },
  limInfobras: { "Ley 32069": ["f_recepcion", 10, "hábiles"], "Ley 30225": ["f_recepcion", 10, "hábiles"] },
  limFormato09: { "Ley 32069": ["f_recepcion", 60], "Ley 30225": ["f_recepcion", 60] },
} as const satisfies Record<string, Record<"Ley 32069" | "Ley 30225", Plazo>>;
type NombrePlazo = keyof typeof PLAZOS;

/** El plazo del comité antes del D.S. 162-2021-EF. */
const COMITE_ANTERIOR: Plazo = ["f_certificado", 2, "hábiles"];

export const TOPE_SUBSANACION = { "Ley 32069": 40, "Ley 30225": 45, Privado: 40 } as const;
const FRACCION = 1e-9;

/** El décimo del plazo en días enteros, de las dos maneras. */
export const redondeosDelDecimo = (decimo: number) => ({
  arriba: Math.ceil(decimo - FRACCION),
  truncado: Math.floor(decimo + FRACCION),
  conFraccion: Math.abs(decimo - Math.round(decimo)) > FRACCION,
  texto: String(importeVisible(decimo)),
});

// ——— El estado ———

export function estadoRecepcion(
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string = r.config.fechaEvaluacion || hoyGestion(),
): PlazosRecepcion {
  const { proyecto, txt, num } = leerProyecto(sesion);
  const regimen = txt("regimen");
  const clave = claveRegimen(regimen);
  const publico = esPublico(regimen);
  const privado = clave === "Privado";
  const fila = recepcionVigente(sesion);
  const fechaDe = (paso: Paso): string => dia(fila?.[paso]);
  const culminacion = dia(proyecto.fecha_culminacion);
  const habiles = new Habiles(proyecto.dias_no_habiles);

  const vence = (nombre: NombrePlazo): string | null => {
    if (!publico || clave === "Privado") return null;
    const anterior = nombre === "limComite" && clave === "Ley 30225" && rlceAnterior162(proyecto);
    const [paso, dias, clase]: Plazo = anterior ? COMITE_ANTERIOR : PLAZOS[nombre][clave];
    const desde = fechaDe(paso) || (paso === "f_solicitud" ? culminacion : "");
    if (!desde) return null;
    return clase ? habiles.sumar(desde, dias) : venceCalendario(desde, dias, habiles);
  };
  const plazos = Object.fromEntries(
    Object.keys(PLAZOS).map(nombre => [nombre, vence(nombre as NombrePlazo)]),
  ) as Record<NombrePlazo, string | null>;

  const subsanar = plazoSubsanacion(num("plazo"), clave, txt("rec_sub_redondeo"), publico);
  const resultado = leer<"recepcion">(fila).txt("resultado");
  const conPliego = resultado === "Pliego de observaciones";
  const observada = conPliego ? fechaDe("f_pliego") || fechaDe("f_verificacion") : "";
  const limSubsanacion =
    publico && observada && subsanar.plazoSub !== null
      ? venceCalendario(observada, subsanar.plazoSub, habiles)
      : null;
  const subsanada = fechaDe("f_subsanacion");
  const recepcion = fechaRecepcion(sesion);
  const recibido = fechaDe("f_recepcion");
  const corteMora = subsanada || (recibido && recibido < hoy ? recibido : hoy);
  const obs = observaciones(sesion);
  const aceptacion = fechaDe("f_aceptacion");
  return {
    ...{ fila, publico, privado, regimen },
    ...plazos,
    ...subsanar,
    limSubsanacion,
    diasMoraSub: limSubsanacion && corteMora > limSubsanacion ? diasEntre(limSubsanacion, corteMora) : 0,
    moraProvisional: limSubsanacion !== null && !subsanada,
    corteMora,
    recepcion,
    estado: textoEstado({
      ...{ fila, culminacion, recepcion, recibido, obs, limSubsanacion, observada, subsanada },
      conActa: resultado === "Acta de recepción",
      certificada: fechaDe("f_certificado") !== "",
    }),
    ...garantiaTrasRecepcion(sesion, r, recepcion !== null),
    finResponsabilidad: privado && aceptacion ? masMeses(aceptacion, 60) : null,
    obs,
  };
}

function plazoSubsanacion(
  plazo: number | null,
  regimen: keyof typeof TOPE_SUBSANACION,
  criterio: string,
  publico: boolean,
): Pick<
  PlazosRecepcion,
  "plazoSub" | "plazoSubDecimal" | "redondeoSub" | "redondeoSubDefinido" | "criterioSub"
> {
  const redondeoSub = criterio.startsWith("Hacia arriba") ? "Hacia arriba" : "Truncar";
  const comun = { redondeoSub, redondeoSubDefinido: criterio !== "" } as const;
  if (!publico || plazo === null) return { ...comun, plazoSub: null, plazoSubDecimal: null, criterioSub: "" };
  const decimo = Math.min(plazo / 10, TOPE_SUBSANACION[regimen]);
  const { arriba, truncado, conFraccion, texto } = redondeosDelDecimo(decimo);
  const haciaArriba = redondeoSub === "Hacia arriba";
  const criterioSub = haciaArriba
    ? `se redondea hacia arriba, a favor del contratista (${texto} → ${arriba})`
    : `se trunca (${texto} → ${truncado}): criterio del programa`;
  return {
    ...comun,
    plazoSub: haciaArriba ? arriba : truncado,
    plazoSubDecimal: decimo,
    criterioSub: conFraccion ? criterioSub : "",
  };
}

const SIN_RESOLVER: readonly unknown[] = ["Pendiente", "En discrepancia", "", null];

function observaciones({ db }: Lectura): ObservacionesRecepcion {
  const filas = db.listado("recepcion_obs");
  const deLaEntidad = filas.filter(({ estado }) => estado === "Subsanada por la entidad con cargo");
  return {
    total: filas.length,
    pendientes: filas.filter(({ estado }) => SIN_RESOLVER.includes(estado)).length,
    costoEntidad: importeVisible(deLaEntidad.reduce((suma, { costo }) => suma + (costo ?? 0), 0)),
  };
}

interface Camino extends Pick<PlazosRecepcion, "fila" | "recepcion" | "obs" | "limSubsanacion"> {
  culminacion: string;
  /** Cuándo se recibió lo que dice la fila: toda la obra o una parte. */
  recibido: string;
  /** Desde cuándo corre el plazo para subsanar; vacía si no hubo observaciones. */
  observada: string;
  subsanada: string;
  conActa: boolean;
  certificada: boolean;
}

function textoEstado(c: Camino): string {
  if (!c.fila)
    return c.culminacion ? "Culminada: falta registrar la solicitud de recepción" : "Sin recepción";
  if (c.recepcion) {
    const n = c.obs.pendientes;
    const siguen = segun(
      n,
      "observación del pliego sigue pendiente o en discrepancia",
      "observaciones del pliego siguen pendientes o en discrepancia",
    );
    return `Recibida el ${fechaPe(c.recepcion)}${n > 0 ? ` · Revisar: ${n} ${siguen}` : ""}`;
  }
  if (c.recibido) return `Recibida en parte el ${fechaPe(c.recibido)}`;
  if (c.observada)
    return c.subsanada
      ? "Observaciones subsanadas: nueva verificación"
      : `Con pliego de observaciones: ${c.limSubsanacion ? `subsanar hasta el ${fechaPe(c.limSubsanacion)}` : "falta registrar la subsanación"}`;
  if (c.conActa) return "Con acta de recepción: falta registrar la fecha de recepción";
  return c.certificada ? "Con certificado de conformidad técnica: verificación del comité" : "Solicitada";
}

// ——— La garantía y la retención ———

function garantiaTrasRecepcion(
  sesion: Lectura,
  r: ResultadoMotor,
  recibida: boolean,
): Pick<PlazosRecepcion, "devolucionRetencion" | "devolucionEnEspera" | "fianzaMinima" | "penPorDeducir"> {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const total = numero(r.presupuesto.vigente.tot);
  const porDeducir = penalidadesPorDeducir(r);
  const de32069 = recibida && regimenDe(proyecto) === "Ley 32069";
  const seDevuelve = de32069 && retieneGarantia(proyecto) && total;
  const cincoPorCiento = seDevuelve ? importeVisible(total * 0.05) : null;
  return {
    devolucionRetencion: porDeducir > 0 ? null : cincoPorCiento,
    devolucionEnEspera: porDeducir > 0 ? cincoPorCiento : null,
    fianzaMinima: recibida ? fielTrasRecepcion(proyecto, total, porDeducir) : null,
    penPorDeducir: de32069 ? porDeducir : 0,
  };
}
