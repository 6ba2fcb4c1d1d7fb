// Los planos post construcción se entregan con la última valorización: sin ellos puede no cerrarse.
import type { HojaCierre, ResultadoMotor } from "@marevia/engine/tipos";
import { obraAl100 } from "../contrato/contrato-culminacion";
import { type Lectura, leerProyecto, numero } from "../filas";

export const PLANO_POST = "Plano post construcción";

/** Sin número de períodos valorizables, ninguno es el último. */
const SIN_LIMITE = 99;

function esUltimo(r: ResultadoMotor, per: number): boolean {
  if (obraAl100(r, per)) return true;
  const { atraso, culminacion, nv, np } = r.config;
  if (atraso) return Boolean(culminacion) && per >= (numero(nv) ?? SIN_LIMITE);
  const delPlazo = numero(np);
  return delPlazo !== null && per >= delPlazo;
}

/** De una obra de la Ley 32069, el último período sin los planos. */
export const faltanPlanos = (sesion: Lectura, r: ResultadoMotor, per: number): boolean =>
  leerProyecto(sesion).txt("regimen") === "Ley 32069" &&
  !sesion.db.listado("entregables").some(({ tipo }) => tipo === PLANO_POST) &&
  esUltimo(r, per);

export const bloqueoPlanos = (sesion: Lectura, r: ResultadoMotor, per: number): string | null =>
  leerProyecto(sesion).txt("bloq_planos") === "Sí" && faltanPlanos(sesion, r, per)
    ? "Último período: registre en Recepción los planos post construcción que se entregan con la última valorización; sin ellos la entidad suspende su pago (RLGCP 210.10). Para cerrar sin ellos, ponga «No» en Proyecto («Exigir los planos post construcción en la última valorización»)."
    : null;

/** El período de corte, si todavía no está cerrado. */
export const periodoPorCerrar = ({ periodo, estado }: HojaCierre): number | null =>
  estado.startsWith("PERÍODO") ? null : numero(periodo);

/** El estado del cierre con la condición de los planos. */
export function cierreConPlanos(cierre: HojaCierre, sesion: Lectura, r: ResultadoMotor): HojaCierre {
  const per = periodoPorCerrar(cierre);
  const { txt } = leerProyecto(sesion);
  if (per === null || txt("regimen") !== "Ley 32069" || txt("bloq_planos") === "No" || !esUltimo(r, per))
    return cierre;
  const condicion = "Planos post construcción con la última valorización (RLGCP 210.10)";
  const estado = faltanPlanos(sesion, r, per) ? "Revisar" : "OK";
  const conCondicion = { ...cierre, condiciones: [...cierre.condiciones, { condicion, estado }] };
  const bloqueo = bloqueoPlanos(sesion, r, per);
  if (!bloqueo) return conCondicion;
  return {
    ...conCondicion,
    listo: false,
    estado: cierre.listo ? `NO DISPONIBLE: ${bloqueo}` : cierre.estado,
  };
}
