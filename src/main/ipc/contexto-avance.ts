// Lo que el formulario de un avance muestra de su partida, a la fecha que se está escribiendo.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { clave } from "@marevia/shared/base/leer";
import { NP_MAX } from "@marevia/shared/base/periodos";
import { periodoDeFecha } from "@marevia/shared/cierres/politica";
import type { ObraDeVentana } from "../programa/guardas";
import type { Datos } from "../programa/registro";
import type { PuenteMotor } from "../puente/puente";
import { horizonte } from "../servicios/horizonte";

/**
 * One entry per engine, replaced whenever the database version or the period differs.
 */
interface Recordado {
  version: number;
  per: number;
  resultado: ResultadoMotor;
}
/**
 * Held weakly, so a remembered result does not keep a discarded engine in memory.
 */
const recordados = new WeakMap<PuenteMotor, Recordado>();

/** Otro corte cuesta un cálculo completo, y se pide a cada tecla. */
function resultadoAl(motor: PuenteMotor, version: number, per: number): ResultadoMotor {
  const previo = recordados.get(motor);
  // Typing a quantity, or moving from the 20th to the 21st within one period, reuses the result; a
  // different db.version forces a new calculation.
  if (previo?.version === version && previo.per === per) return previo.resultado;
  const resultado = motor.resultadoCon(per);
  recordados.set(motor, { version, per, resultado });
  return resultado;
}

export function contextoAvance({ s, motor }: ObraDeVentana, { fecha, par }: Datos) {
  const per = periodoDeFecha(s.db.obtener("proyecto", "proyecto")?.inicio, fecha);
  // Rejected before calculating, so a half-typed date costs nothing.
  if (per === null || per < 1 || per > NP_MAX) return null;
  const resultado = resultadoAl(motor, s.db.version, per);
  // Both codes go through clave, so they are compared in the same normalised form.
  const buscada = clave(par);
  const linea = resultado.valorizacion.lineas.find(({ cod }) => clave(cod) === buscada);
  // An unknown partida and a period beyond the horizon of this result both give null.
  if (!linea || per > horizonte(resultado)) return null;
  const { desc: descripcion, und: unidad, cvig: vigente, cant_acum: aprobado, saldo } = linea;
  return { per, descripcion, unidad, vigente, aprobado, saldo };
}
