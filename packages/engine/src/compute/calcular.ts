// El motor: de las filas de una obra a todo su resultado. Cada etapa recibe lo que calcularon las anteriores.
import { type Filas, leerFilas, TABLA_DE_CLAVE } from "../entrada";
import type { EntradaParcial, FilaCal, ObraInput, OpcionesCalculo, ResultadoMotor } from "../tipos";
import { completa } from "./completa";
import { Ctx } from "./ctx";
import { type Contrato, calcularContrato } from "./etapas/contrato";
import { calcularControl } from "./etapas/control";
import { calcularEjecucion, type Ejecucion } from "./etapas/ejecucion";
import { calcularPresupuesto, type Presupuesto } from "./etapas/presupuesto";
import { historicoDe } from "./historico";
import { memoriaDe } from "./memoria";
import { parametrosDelCierre } from "./modo-cierre";
import { publicar } from "./publicar";

/** Lo que otras hojas necesitan de un cálculo ya hecho. */
export interface Interno {
  ctx: Ctx;
  filas: Filas;
  ppto: Presupuesto;
  con: Contrato;
  ejec: Ejecucion;
}

const internos = new WeakMap<ResultadoMotor, Interno>();

/** El contexto de un resultado; nada si no lo produjo el motor. */
export const internalsOf = (resultado: ResultadoMotor): Interno | undefined => internos.get(resultado);

const TABLAS_DEL_PRESUPUESTO: readonly (keyof ObraInput)[] = [
  "iu",
  "recursos",
  "partidas",
  "apu",
  "metrados",
  "polinomica",
  "polinomicaMono",
  "ggDesagregado",
];
const TABLAS_DE_EJECUCION = (Object.keys(TABLA_DE_CLAVE) as (keyof ObraInput)[]).filter(
  clave => !["proyecto", "cobros", "bitacora", ...TABLAS_DEL_PRESUPUESTO].includes(clave),
);

/**
 * Lo que la ejecución lee de la obra además del proyecto. Un cierre hecho con los gastos generales desagregados se
 * recalcula también con el presupuesto.
 */
function leeLaEjecucion({ input, conSubp, R3 }: Ctx): unknown[] {
  const desagregado = input.cierres.some(c => parametrosDelCierre(c)?.gg_modo === "Desagregado");
  const tablas = desagregado ? [...TABLAS_DE_EJECUCION, ...TABLAS_DEL_PRESUPUESTO] : TABLAS_DE_EJECUCION;
  return [R3, conSubp, ...tablas.map(clave => input[clave])];
}

/** Lo que pone el presupuesto: las tasas y los gastos generales que dependen de su costo. */
const tasasDelPresupuesto = ({ P }: Ctx, { gastosGenerales }: Presupuesto): unknown[] => [
  P.pGG,
  P.pUT,
  gastosGenerales?.total,
  gastosGenerales?.fijos,
];

export function calcular(entrada: EntradaParcial, opciones: OpcionesCalculo, restaurar: true): ResultadoMotor;
export function calcular(
  entrada: EntradaParcial,
  opciones: OpcionesCalculo,
  restaurar: false,
): readonly FilaCal[];
export function calcular(
  entrada: EntradaParcial,
  opciones: OpcionesCalculo,
  restaurar: boolean,
): ResultadoMotor | readonly FilaCal[] {
  const input = completa(entrada);
  const filas = leerFilas(input);
  const ctx = new Ctx(input, opciones, memoriaDe(input));
  const ppto = calcularPresupuesto(ctx, filas);
  const con = calcularContrato(ctx, filas, ppto);
  const lee = leeLaEjecucion(ctx);
  // Los períodos cerrados se recalculan con sus propios parámetros, y ese cálculo ya no recalcula ninguno.
  const historico =
    restaurar && ctx.v2 ? historicoDe(ctx, lee, otra => calcular(otra, opciones, false)) : undefined;
  const ejec = ctx.memoria.etapa(
    restaurar ? "ejecucion" : "ejecucion.historica",
    [JSON.stringify(input.proyecto), ...lee, ...tasasDelPresupuesto(ctx, ppto)],
    () => calcularEjecucion(ctx, filas, ppto, con, historico),
  );
  ctx.ultimoAvanceCompleta = ejec.ultimoAvance;
  if (!restaurar) return ejec.calendario;

  const control = calcularControl(ctx, filas, ppto, con, ejec);
  const resultado = publicar({ ctx, opciones, filas, ppto, con, ejec, control });
  internos.set(resultado, { ctx, filas, ppto, con, ejec });
  return resultado;
}

export const compute = (entrada: EntradaParcial, opciones: OpcionesCalculo): ResultadoMotor =>
  calcular(entrada, opciones, true);
