// Las suspensiones del plazo: cuántos días duran, si corren el término y qué se observa de cada una.
import { suspensionesDelPlazo, tramosDeSuspension } from "@marevia/engine/compute/suspensiones";
import type { Fila } from "@marevia/shared/catalogo";
import { diasEntre, fechaPe, sumarDias } from "@marevia/shared/norma/plazos-habiles";
import { type ConRegimen, cita } from "@marevia/shared/norma/regimen";
import { type Lectura, leerProyecto, texto } from "../filas";
import { APROBADAS, claveDePlazos } from "./ampliaciones-tramite";
import { dia, enDias, observar, serieDe } from "./observar";

export interface EstadoSuspension {
  id: string;
  cod: string;
  causal: string;
  /** Fechas ISO; vacías si no las hay. */
  f_ini: string;
  f_reinicio: string;
  /** Último día suspendido. */
  hasta: string;
  dias: number | null;
  enCurso: boolean;
  /** Días corridos hasta hoy de la que está en curso. */
  aHoy: number | null;
  est: string;
}

type Suspension = Readonly<Fila<"suspensiones">>;
interface Lapso {
  desde: string;
  hasta: string;
}
const SIN_FIN = "9999-12-31";

/** El acta puede fijar el reinicio para más adelante. */
export const sinReiniciar = (reinicio: unknown, hoy: string): boolean =>
  !dia(reinicio) || dia(reinicio) > hoy;

export const seSuperponen = (a: Lapso, b: Lapso): boolean => a.desde <= b.hasta && b.desde <= a.hasta;

const CITA_GENERAL = ["RLGCP 107.1 y 107.2", "RLCE 142.7, 178.7 y 178.8"] as const;
const CITAS: readonly (readonly [marca: string, rlgcp: string, rlce: string])[] = [
  ["(R 107.5)", "RLGCP 107.5", "el RLCE no la prevé (142.7: eventos no atribuibles a las partes)"],
  ["(R 202.3)", "RLGCP 202.3", "RLCE 178.5"],
  ["(R 202.5)", "RLGCP 202.5", "RLCE 178.3"],
];

function normaSuspension(proyecto: ConRegimen, causal: string): string {
  const [, ...propias] = CITAS.find(([marca]) => causal.includes(marca)) ?? ["", ...CITA_GENERAL];
  const [rlgcp, rlce] = propias;
  return cita(proyecto, rlgcp, rlce, "según el contrato");
}

/** Los días de las suspensiones con reinicio; los que se superponen cuentan una vez. */
export const diasSuspendidos = (inicio: string, filas: readonly Suspension[]): number =>
  tramosDeSuspension(serieDe(inicio), filas).tramos.reduce((suma, t) => suma + t.reinicio - t.desde, 0);

/** Último día de un plazo, corrido por las suspensiones que empiezan dentro de él; vacío si no se puede saber. */
export function terminoDe(inicio: string, plazo: number | null, filas: readonly Suspension[]): string {
  if (!inicio || plazo === null || plazo < 1) return "";
  const { corre } = suspensionesDelPlazo(serieDe(inicio), plazo, diasSuspendidos(inicio, filas), filas);
  return sumarDias(inicio, Math.trunc(plazo) + corre - 1);
}

interface Leida {
  fila: Suspension;
  cod: string;
  causal: string;
  inicio: string;
  reinicio: string;
  valida: boolean;
  lapso: Lapso | null;
}

function leerSuspension(fila: Suspension): Leida {
  const [inicio, reinicio] = [dia(fila.f_ini), dia(fila.f_reinicio)];
  const valida = inicio !== "" && reinicio > inicio;
  const hasta = valida ? sumarDias(reinicio, -1) : SIN_FIN;
  const conLapso = valida || (inicio !== "" && !reinicio);
  return {
    fila,
    cod: texto(fila.cod),
    causal: texto(fila.causal),
    inicio,
    reinicio,
    valida,
    lapso: conLapso ? { desde: inicio, hasta } : null,
  };
}

/** La primera ampliación aprobada cuya causal cae en el lapso. */
function ampliacionEn({ db }: Lectura, lapso: Lapso): string | undefined {
  const fila = db
    .listado("ampliaciones")
    .find(
      ({ estado, f_ini, f_fin }) =>
        APROBADAS.includes(texto(estado)) &&
        dia(f_ini) &&
        seSuperponen(lapso, { desde: dia(f_ini), hasta: dia(f_fin) || SIN_FIN }),
    );
  return fila && texto(fila.cod);
}

export function calcularSuspensiones(sesion: Lectura, hoy: string): EstadoSuspension[] {
  const filas = sesion.db.listado("suspensiones");
  const { proyecto, num } = leerProyecto(sesion);
  const inicioObra = dia(proyecto.inicio);
  const termino = terminoDe(inicioObra, num("plazo"), filas);
  const leidas = filas.map(leerSuspension);

  return leidas.map(s => {
    const antes = inicioObra !== "" && s.inicio !== "" && s.inicio < inicioObra;
    const enCurso = s.inicio !== "" && !s.reinicio;
    const desde = antes ? inicioObra : s.inicio;
    const aHoy = enCurso && hoy >= s.inicio ? diasEntre(s.inicio, hoy) + 1 : null;
    const otra = leidas.find(o => o !== s && o.lapso && s.lapso && seSuperponen(o.lapso, s.lapso));
    return {
      id: s.fila.id,
      cod: s.cod,
      causal: s.causal,
      f_ini: s.inicio,
      f_reinicio: s.reinicio,
      hasta: s.valida ? s.lapso!.hasta : "",
      dias: s.valida ? Math.max(0, diasEntre(desde, s.reinicio)) : null,
      enCurso,
      aHoy,
      est: estadoDeSuspension(s, {
        proyecto,
        inicioObra: antes ? inicioObra : "",
        aHoy,
        otra: otra && (otra.cod || "(sin N°)"),
        ampliacion: s.lapso ? ampliacionEn(sesion, s.lapso) : undefined,
        termino: termino && s.valida && s.inicio > termino ? termino : "",
      }),
    };
  });
}

interface EntornoSuspension {
  proyecto: ReturnType<typeof leerProyecto>["proyecto"];
  /** Solo si la suspensión empieza antes. */
  inicioObra: string;
  aHoy: number | null;
  otra: string | undefined;
  ampliacion: string | undefined;
  /** Solo si la suspensión empieza después. */
  termino: string;
}

function estadoDeSuspension(
  { fila, cod, causal, inicio, reinicio }: Leida,
  { proyecto, inicioObra, aHoy, otra, ampliacion, termino }: EntornoSuspension,
): string {
  const clave = claveDePlazos(proyecto);
  const norma = normaSuspension(proyecto, causal);
  const citaReinicio = cita(proyecto, "RLGCP 107.2", "RLCE 178.8", "según el contrato");
  const porPago = causal.includes("(R 202.3)");
  const porEntidad = causal.includes("(R 107.5)");
  const sinActa = !texto(fila.acta);
  return observar([
    [!cod, "Falta: N° de la suspensión (SU-01)"],
    [!causal, "Falta: causal de la suspensión"],
    [!inicio, "Falta: inicio de la suspensión"],
    [
      reinicio && reinicio <= inicio,
      "Revisar: la fecha de reinicio debe ser posterior al inicio de la suspensión",
    ],
    [
      sinActa && porPago,
      `Falta: asiento o documento de la suspensión (el residente la anota en el cuaderno y rige desde el día siguiente de la anotación; ${norma})`,
    ],
    [sinActa, `Falta: acta o acuerdo escrito de la suspensión (${norma})`],
    [
      porEntidad && clave === "Ley 30225",
      "Revisar: el RLCE no prevé la suspensión por causa imputable a la entidad; la suspensión de mutuo acuerdo es por eventos no atribuibles a las partes (RLCE 142.7)",
    ],
    [
      porEntidad && clave !== "Privado" && !texto(fila.autorizacion),
      "Falta: autorización previa de la autoridad de la gestión administrativa (RLGCP 107.5)",
    ],
    [
      inicioObra,
      `Revisar: la suspensión empieza antes del inicio del plazo de ejecución (${fechaPe(inicioObra)}): no se suspende un plazo que no ha empezado (${cita(proyecto, "RLGCP 107.1", "RLCE 142.7", "según el contrato")}); los días anteriores al inicio no corren el término${reinicio && reinicio <= inicioObra ? " (esta suspensión no lo corre)" : ""}. Revise las fechas`,
    ],
    [
      otra,
      `Revisar: se superpone con la suspensión ${otra}: los días suspendidos no se cuentan dos veces (el término se corre con los días del tramo que forman juntas)`,
    ],
    [
      ampliacion !== undefined,
      `Revisar: se superpone con la causal de la ampliación aprobada ${ampliacion}: los mismos días no corren el término dos veces (como ampliación y como suspensión)`,
    ],
    [
      !reinicio,
      `En curso desde el ${fechaPe(inicio)}${aHoy === null ? "" : ` (${enDias(aHoy)} a la fecha)`}: registre la fecha de reinicio del acta (${citaReinicio}); el término se corre al aplicarla`,
    ],
    [!texto(fila.acta_reinicio) && !porPago, `Aviso: registre el acta de reinicio (${citaReinicio})`],
    [
      termino,
      `Aviso: empieza después del término vigente (${fechaPe(termino)}): no lo corre; sus días no cuentan como atraso`,
    ],
  ]);
}
