// Desagregado de los gastos generales: sus líneas, su resumen y el paso entre porcentaje y desagregado.
import { gastosGenerales } from "@marevia/engine/compute/gastos-generales";
import type { DesagregadoGg, ResultadoMotor } from "@marevia/engine/tipos";
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { FilaObra } from "@marevia/shared/base/tipos";
import { cifra, f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { conIdComun } from "../../db/filas/id-comun";
import type { ObraSesion } from "../../db/sesion";
import { conContrato, numero, type Proyecto, proyectoDe, type Registro, texto } from "../filas";
import { hecho, operacionDesconocida, type Pedido, type RespuestaConfirmable } from "../operaciones";
import { type LineaGg, lineaDelPorcentaje, plantillaGg, tasaDelMonto } from "./gastos-generales-plantilla";
import {
  type GastosDePresupuesto,
  gastosPorPresupuesto,
  type LineaGastos,
  lineasCalculadas,
  plazoDelPresupuesto,
} from "./gastos-generales-presupuestos";

/**
 * What the view and the operations share, read once per request and before anything is written. An
 * operation can therefore still compare with the earlier state after its edit.
 */
interface DatosGastos {
  proyecto: Proyecto | null;
  /** Las del expediente, sin las de un subpresupuesto o un adicional. */
  lineas: readonly FilaObra[];
  /**
   * Null while the budget has no direct cost; that differs from a cost of zero, which is
   * calculated normally.
   */
  cd: number | null;
  plazo: number | null;
  /**
   * Null only if the engine brings no breakdown and there is no direct cost to calculate one with.
   */
  gastos: DesagregadoGg | null;
}

/**
 * No project, or a mode that was never set, counts as percentage.
 */
const esDesagregado = (proyecto: Proyecto | null): boolean => proyecto?.gg_modo === "Desagregado";

function desagregar(
  proyecto: Proyecto | null,
  lineas: readonly Registro[],
  cd: number,
  plazo: number | null,
): DesagregadoGg {
  // A project without profit or tax rates counts as 0 in both, so the lines can be calculated
  // before those rates are filled in.
  return gastosGenerales(lineas, cd, proyecto?.ut ?? 0, proyecto?.igv ?? 0, plazo);
}

export function datos(sesion: ObraSesion, r: ResultadoMotor): DatosGastos {
  const proyecto = proyectoDe(sesion);
  // Leaving out the lines that name a sub-budget also matters to the change of mode: those lines
  // do not stop it from creating the first line of the main budget.
  const lineas = sesion.db.listado("gg_desagregado").filter(({ pres }) => texto(pres) === "");
  const cd = numero(r.presupuesto.estimado.cd);
  const plazo = plazoDelPresupuesto(proyecto);
  // The engine's own breakdown comes first. The calculation made here covers the case where it
  // brings none, so that lines already loaded still show their amounts.
  const gastos = r.gastosGenerales ?? (cd === null ? null : desagregar(proyecto, lineas, cd, plazo));
  return { proyecto, lineas, cd, plazo, gastos };
}

// ——— La vista ———

type ResumenGastos = Partial<
  Pick<
    DesagregadoGg,
    | "fijos"
    | "variables"
    | "total"
    | "pct"
    | "pctFijos"
    | "pctVariables"
    | "ggvDiario"
    | "baseSubtotal"
    | "ut"
  >
> & { cd: number | null; plazo: number | null; estado: string };

interface VistaGastos {
  filas: readonly LineaGastos[];
  modo: "Desagregado" | "Porcentaje";
  contrato: boolean;
  porPresupuesto: readonly GastosDePresupuesto[];
  resumen: ResumenGastos;
  /** Los gastos generales de la hoja resumen. */
  ggPresupuesto: number | null;
  pctProyecto: number | null;
}

/**
 * The summary and ggPresupuesto have different sources: the first totals the breakdown's lines,
 * the second is the figure the budget really uses. They need not agree while the budget goes by
 * percentage.
 */
export function vistaGastos(sesion: ObraSesion, r: ResultadoMotor): VistaGastos {
  const { proyecto, lineas, cd, plazo, gastos } = datos(sesion, r);
  return {
    filas: lineasCalculadas(lineas, gastos),
    modo: esDesagregado(proyecto) ? "Desagregado" : "Porcentaje",
    contrato: conContrato(sesion),
    porPresupuesto: gastosPorPresupuesto(sesion, r),
    resumen: resumir(cd, plazo, gastos),
    ggPresupuesto: numero(r.presupuesto.estimado.gg),
    pctProyecto: proyecto?.gg ?? null,
  };
}

function resumir(cd: number | null, plazo: number | null, gastos: DesagregadoGg | null): ResumenGastos {
  if (!gastos) return { cd, plazo, estado: "Sin costo directo" };
  // Takes the rows and the tax out of the summary; the rows already travel, calculated, in the
  // view's own list.
  const { filas: _, igv, ...resumen } = gastos;
  return { ...resumen, cd, plazo };
}

// ——— Operaciones ———

/** Cuánto mueven el presupuesto las líneas nuevas; vacío si no lo mueven. */
function cambioGg(
  proyecto: Proyecto | null,
  antes: readonly Registro[],
  nuevas: readonly LineaGg[],
  cd: number | null,
  plazo: number | null,
): string {
  // While the budget goes by percentage the lines do not count in it, so adding some moves
  // nothing.
  if (!esDesagregado(proyecto) || cd === null) return "";
  // Calculates the breakdown twice with the same cost, rates and term, once without the new lines
  // and once with them. The difference is then due to those lines alone.
  const [previo, nuevo] = [antes, [...antes, ...nuevas]].map(lineas =>
    desagregar(proyecto, lineas, cd, plazo),
  );
  // Less than half a céntimo counts as no change.
  if (Math.abs(nuevo!.total - previo!.total) < 0.005) return "";
  const importe = ({ total }: DesagregadoGg) => `${simboloMoneda(proyecto)} ${f2(total)}`;
  // Names as the cause only the lines that arrive with a rate or a price. Of the 21 rows in the
  // template, for example, the message cites just the one with a rate, since the others still
  // await their figures.
  const conMonto = nuevas.filter(({ tasa, pu }) => numero(tasa) !== null || numero(pu) !== null);
  const trae = conMonto.length > 1 ? "estas líneas ya traen su tasa" : "esta línea ya trae su tasa";
  const causa = conMonto.length > 0 ? ` porque ${trae}: ${conMonto.map(({ desc }) => desc).join("; ")}` : "";
  return ` El gasto general del presupuesto pasa de ${importe(previo!)} (${porcentaje(previo!.pct)} del costo directo) a ${importe(nuevo!)} (${porcentaje(nuevo!.pct)})${causa}.`;
}

type Operacion = (
  sesion: ObraSesion,
  d: DatosGastos,
  r: ResultadoMotor,
  pedido: Pedido,
) => RespuestaConfirmable;

/**
 * Being a Map, it finds only these three keys; an object would also answer to inherited names such
 * as "toString". The functions can be listed here before their text because function declarations
 * are hoisted.
 */
const OPERACIONES: ReadonlyMap<unknown, Operacion> = new Map<unknown, Operacion>([
  ["plantilla", cargarPlantilla],
  ["desdePorcentaje", crearDesdePorcentaje],
  ["modo", cambiarModo],
]);

/**
 * An unknown name goes to operacionDesconocida with the same arguments, so the refusal follows the
 * same path as a real operation.
 */
export const operarGastos = (sesion: ObraSesion, r: ResultadoMotor, pedido: Pedido): RespuestaConfirmable =>
  (OPERACIONES.get(pedido.op) ?? operacionDesconocida)(sesion, datos(sesion, r), r, pedido);

const comunes = (sesion: ObraSesion, lineas: readonly LineaGg[]) =>
  conIdComun(sesion, "gg_desagregado", lineas, ({ rubro, desc }) => [rubro, desc]);

/**
 * Goes by the highest order and not by the number of lines, so deleting one in the middle does not
 * cause a repeat: 1, 2 and 5 give 6. With no lines, the 0 makes the first one 1.
 */
const siguienteOrden = (lineas: readonly FilaObra[]): number =>
  Math.max(0, ...lineas.map(({ ord }) => ord)) + 1;

function cargarPlantilla(
  sesion: ObraSesion,
  { proyecto, lineas, cd, plazo }: DatosGastos,
): RespuestaConfirmable {
  // The project is passed because the texts of the template depend on its contracting regime.
  const nuevas = plantillaGg(proyecto);
  // Taken once, before the edit; the rows then add their index to it and stay consecutive in the
  // template's order.
  const ord = siguienteOrden(lineas);
  sesion.editarVarias("Gastos generales: plantilla de rubros", [
    {
      tabla: "gg_desagregado",
      filas: comunes(sesion, nuevas).map((linea, i) => ({ ...linea, ord: ord + i })),
    },
  ]);
  return hecho(
    `Se agregaron ${nuevas.length} rubros. Complete cantidades y precios; borre los que no correspondan.${cambioGg(proyecto, lineas, nuevas, cd, plazo)}`,
  );
}

/**
 * Adds a line worth the project's percentage without touching the mode or the percentage itself.
 * In percentage mode the budget therefore stays as it was.
 */
function crearDesdePorcentaje(
  sesion: ObraSesion,
  { proyecto, lineas, cd, plazo }: DatosGastos,
): RespuestaConfirmable {
  const gg = proyecto?.gg ?? null;
  // Both figures are needed, since the line's price is the rate applied to the direct cost. A rate
  // or a cost of 0 passes; only a missing one is refused, before anything is written.
  if (gg === null || cd === null)
    throw new ErrorUsuario(
      "Registre el % de gastos generales en Proyecto y el presupuesto con su costo directo.",
    );
  const linea = lineaDelPorcentaje(gg, cd);
  sesion.editarVarias("Gastos generales: crear desde el %", [
    {
      tabla: "gg_desagregado",
      filas: comunes(sesion, [linea]).map(fila => ({ ...fila, ord: siguienteOrden(lineas) })),
    },
  ]);
  const monto = cifra(linea.pu ?? 0, 2, 3);
  // Con el desagregado en uso, la línea se suma a las que ya había.
  const cambio = cambioGg(proyecto, lineas, [linea], cd, plazo);
  // The text from cambioGg already brings its leading space and its final full stop, so only the
  // stop that closes the first sentence is added here.
  return hecho(
    `Se creó una línea de ${monto}${cambio ? `.${cambio}` : ": el gasto general no cambia."} Desagréguelo por rubros.`,
  );
}

/**
 * Changes the mode so that the amount is kept where possible: going to the breakdown turns the
 * percentage into a line, and coming back turns the lines into a percentage.
 */
function cambiarModo(
  sesion: ObraSesion,
  { proyecto, lineas, cd }: DatosGastos,
  r: ResultadoMotor,
  { modo }: Pedido,
): RespuestaConfirmable {
  const gg = proyecto?.gg ?? null;
  if (modo === "Desagregado") {
    // Creates the line only if the main budget has none; next to existing lines it would be added
    // to them. Without a direct cost the line is created over 0 and keeps its rate, so it gains an
    // amount once there are items.
    const delPorcentaje = lineas.length === 0 && gg !== null ? [lineaDelPorcentaje(gg, cd ?? 0)] : [];
    // Line and project go in one edit so that a single undo restores both. The percentage is
    // cleared unless there is a contract, which goes on using it. The fixed order 1 is enough
    // because the list holds at most one line, and only when there were none.
    sesion.editarVarias("Gastos generales: desagregado", [
      { tabla: "gg_desagregado", filas: comunes(sesion, delPorcentaje).map(linea => ({ ...linea, ord: 1 })) },
      {
        tabla: "proyecto",
        filas: [{ id: "proyecto", gg_modo: modo, ...(conContrato(sesion) ? {} : { gg: null }) }],
      },
    ]);
    return { ok: true };
  }
  if (modo !== "Porcentaje") throw new ErrorUsuario("Modo desconocido.");
  // Tries the stored percentage first, then the one the amounts give, then the one written in the
  // lines. A stored 0 is a valid rate and stops the search. If nothing is found, the project's
  // percentage is left untouched.
  const pct = gg ?? tasaDerivada(r) ?? tasaSobreDirecto(lineas);
  sesion.editarVarias("Gastos generales: porcentaje", [
    { tabla: "proyecto", filas: [{ id: "proyecto", gg_modo: modo, ...(pct === null ? {} : { gg: pct }) }] },
  ]);
  return { ok: true };
}

function tasaDerivada({ gastosGenerales: gastos }: ResultadoMotor): number | null {
  // Requires a positive cost because the rate comes from dividing by it. The result is not the raw
  // quotient: 19 610.20 over 163 418.37 returns as 0.12, which again gives the same amount.
  return gastos && gastos.cd > 0 ? tasaDelMonto(gastos.total, gastos.cd, 4) : null;
}

/** Antes de tener costo directo no hay montos: el porcentaje es el de las líneas que se calculan sobre él. */
function tasaSobreDirecto(lineas: readonly Registro[]): number | null {
  const tasas = lineas
    .filter(({ und, base }) => und === "%" && base === "Costo directo")
    .map(({ tasa }) => numero(tasa))
    .filter(tasa => tasa !== null);
  // The check for an empty list is needed because reduce without an initial value throws on one.
  // Rounding removes the binary residue of the sum: 0.1 + 0.2 gives 0.30000000000000004 and is
  // stored as 0.3.
  return tasas.length > 0
    ? roundHalfAwayFromZero(
        tasas.reduce((a, b) => a + b),
        12,
      )
    : null;
}
