// Cuánto va la obra por encima de cada uno de sus planes.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { calcularCurvaSemanal } from "@marevia/shared/gestion/curva-semanal";
import type { DosPlanes, SegunPlan } from "@marevia/shared/gestion/dos-planes";
import { hoyGestion } from "@marevia/shared/texto/hora-local";
import type { ObraSesion } from "../../db/sesion";
import { numero } from "../filas";
import { memoriaDe } from "./memoria";
import { leerGestion } from "./servicio";
import { avancesContrato, contextoDemo, montosPartida } from "./vista";

function segunCronograma(sesion: ObraSesion): SegunPlan | null {
  let g: ReturnType<typeof leerGestion>;
  try {
    g = leerGestion(sesion);
  } catch {
    // Una gestión que no se puede leer se avisa en su pantalla.
    return null;
  }
  if (g.actividades.length === 0) return null;
  // El período en curso termina después: hasta entonces nadie sabe cómo irá.
  const corte = contextoDemo(sesion.db.sql)?.fecha ?? hoyGestion();
  const [montos, avances] = [montosPartida(sesion), avancesContrato(sesion, g)];
  return memoriaDe(sesion.db).etapa(
    "segunCronograma",
    [g, corte, montos, avances],
    () => {
      const { desvAlDiaPct: puntos } = calcularCurvaSemanal(g, corte, montos, avances);
      return puntos === null ? null : { puntos, al: corte };
    },
    1,
  );
}

const filaCorte = ({ calendario, config }: ResultadoMotor) => calendario[(numero(config.corte) ?? 1) - 1];
/** El cronograma se conoce al día de hoy: no se compara con un mes que ya cerró. */
const seComparan = (r: ResultadoMotor): boolean => filaCorte(r)?.estado !== "Cerrado";

export function segunContrato(r: ResultadoMotor): SegunPlan | null {
  if (!seComparan(r)) return null;
  const cd = numero(r.presupuesto.vigente.cd);
  const fila = filaCorte(r);
  const [ejecutado, programado] = [numero(fila?.cdea), numero(fila?.cdpa)];
  const hayPrograma = r.calendario.some(({ cdpa }) => (numero(cdpa) ?? 0) > 0);
  if (!fila?.fin || !cd || !hayPrograma || ejecutado === null || programado === null) return null;
  // Cada porcentaje se redondea como se muestra.
  return { puntos: r2(r2((100 * ejecutado) / cd) - r2((100 * programado) / cd)), al: fila.fin };
}

export const dosPlanes = (sesion: ObraSesion, r: ResultadoMotor): DosPlanes => ({
  contrato: segunContrato(r),
  cronograma: seComparan(r) ? segunCronograma(sesion) : null,
});
