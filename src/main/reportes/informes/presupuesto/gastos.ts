// El desagregado de gastos generales.

import type { DesagregadoGg, ResultadoMotor } from "@marevia/engine/tipos";
import { f2, porcentaje } from "@marevia/shared/texto/formato-num";
import { conImpuesto, etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import type { ObraSesion } from "../../../db/sesion";
import { numero, type Registro, texto } from "../../../servicios/filas";
import { datos } from "../../../servicios/presupuesto/gastos-generales";
import {
  type GastosDeSubpresupuesto,
  gastosDeSubpresupuestos,
  porqueEsPrevio,
} from "../../../servicios/presupuesto/gastos-generales-presupuestos";
import { resumenSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-resumen";
import { htmlFirmasPresupuesto } from "../../firmas";
import { CENTRADO, columnas, lista, TEXTO, total, vacia } from "../../lista";
import { esc } from "../../pagina";
import { celda, monto, nota } from "../../piezas";

type LineaCalculada = DesagregadoGg["filas"][number];

/**
 * One printed row: the stored record beside the engine's result for the same id. `calculada` is
 * undefined when the engine returned no row for that id, so the columns read it with `?.`.
 */
interface Gasto {
  linea: Registro;
  calculada: LineaCalculada | undefined;
}

/** Lo que es un porcentaje solo dice su tasa y de qué. */
const salvoTasa =
  (escribir: (gasto: Gasto) => string) =>
  (gasto: Gasto): string =>
    texto(gasto.linea.und) === "%" ? "" : escribir(gasto);

/**
 * A line in "%" shows its rate and the base it applies to; the others show their unit price. With
 * no rate, the base still prints alone. The column writes this text through `String`, so the base
 * is escaped here.
 */
function precio({ linea }: Gasto): string {
  const tasa = numero(linea.tasa);
  return texto(linea.und) === "%"
    ? `${tasa === null ? "" : porcentaje(tasa, 0, 4)} ${esc(conImpuesto(texto(linea.base)))}`
    : monto(linea.pu);
}

/**
 * Builds the whole `<td>` so that the engine's state can hang under the description. An empty
 * state or "OK" adds nothing; any other text is appended as a note.
 */
function descripcion({ linea, calculada }: Gasto): string {
  const est = calculada?.est ?? "";
  return `<td>${esc(linea.desc)}${est === "" || est === "OK" ? "" : nota(est, true)}</td>`;
}

/**
 * Column order matters: the eight widths in `ANCHOS` are matched by position and add up to 100 %.
 * An empty quantity or participation is printed as 1, so a blank `cant` reads 1.00.
 */
const GASTOS = columnas<Gasto>(
  ["Rubro", ({ linea }) => linea.rubro, TEXTO],
  ["Descripción", gasto => gasto, { celda: gasto => descripcion(gasto as Gasto) }],
  ["Und.", ({ linea }) => linea.und, CENTRADO],
  ["Cantidad", salvoTasa(({ linea }) => f2(numero(linea.cant) ?? 1)), String],
  ["Tiempo", salvoTasa(({ calculada }) => monto(calculada?.tiempo)), String],
  ["Particip.", salvoTasa(({ linea }) => porcentaje(numero(linea.part) ?? 1, 0, 3)), String],
  ["Precio / tasa", precio, String],
  ["Parcial", ({ calculada }) => calculada?.parcial, monto],
);
/** Los dos bloques se leen como uno: las mismas columnas con el mismo ancho. */
const ANCHOS = [15, 27, 6, 8, 8, 8, 17, 11].map(ancho => `${ancho}%`);

/**
 * Heading, value compared with `linea.tipo`, and key of the total in `DesagregadoGg`. `as const`
 * keeps the third one a literal, which is what lets `gastos?.[cuales]` compile. A line with
 * another type enters neither block.
 */
const TIPOS = [
  ["I. Gastos generales fijos", "Fijo", "fijos"],
  ["II. Gastos generales variables", "Variable", "variables"],
] as const;

/**
 * Writes the fixed block and then the variable one. With `gastos` null the stored lines are still
 * listed, just without calculated figures.
 */
function porTipo(lineas: readonly Registro[], gastos: DesagregadoGg | null, deQuien = ""): string {
  const calculadas = new Map<unknown, LineaCalculada>(gastos?.filas.map(fila => [fila.id, fila]));
  return TIPOS.map(([titulo, tipo, cuales]) => {
    const filas = lineas
      .filter(linea => linea.tipo === tipo)
      .map(linea => ({ linea, calculada: calculadas.get(linea.id) }));
    // The block total is the engine's figure, not a sum of the partials printed above it.
    const suma = total(`Total de gastos generales ${cuales}`, celda(monto(gastos?.[cuales])));
    return `<h2>${titulo}${esc(deQuien)}</h2>${lista(GASTOS, [...filas, suma], { anchos: ANCHOS })}`;
  }).join("");
}

/**
 * Joins the report in reading order: preview warning, general breakdown, one breakdown with its
 * summary per subpresupuesto, comparison with the budget, and signatures. `join` drops null and
 * undefined, but would print false as text, hence the ternaries ending in "".
 */
export function pdfGastosGenerales(sesion: ObraSesion, r: ResultadoMotor): string {
  const { lineas, plazo, gastos } = datos(sesion, r);
  const propios = gastosDeSubpresupuestos(sesion, r);
  const porque = porqueEsPrevio(sesion, r);
  // The general breakdown gives way only when it has no lines and some subpresupuesto has its own.
  // With 0 lines and 2 of those, just the two are printed; with 0 and 0, the empty general one
  // still appears.
  const conGenerales = lineas.length > 0 || propios.length === 0;
  return [
    porque &&
      `<p class="nota">${porque}. Este desagregado es una vista previa: no es el GG del presupuesto.</p>`,
    conGenerales ? porTipo(lineas, gastos) : "",
    conGenerales && gastos ? resumenGastos(gastos, plazo) : "",
    ...propios.map(
      propio =>
        porTipo(propio.lineas, propio.gastos, ` · ${propio.cod} ${propio.desc}`) +
        resumenGastos(propio.gastos, propio.gastos.plazo, ` · ${propio.cod} ${propio.desc}`),
    ),
    propios.length > 0 ? delPresupuesto(sesion, r, propios) : "",
    htmlFirmasPresupuesto(sesion),
  ].join("");
}

/** Lo que suman los subpresupuestos y lo que lleva el presupuesto, con sus tasas. */
function delPresupuesto(
  sesion: ObraSesion,
  r: ResultadoMotor,
  propios: readonly GastosDeSubpresupuesto[],
): string {
  // Indexed by code, so a subpresupuesto without its own breakdown finds undefined for that
  // column.
  const desagregados = new Map(propios.map(({ cod, gastos }) => [cod, gastos.total]));
  const { filas, sinSubp } = resumenSubpresupuestos(sesion, r);
  // Partidas outside any subpresupuesto get a closing row only if there are some. Its empty code
  // leaves a leading space in the label, which `trim` removes.
  const sueltas = sinSubp.n > 0 ? [{ ...sinSubp, cod: "", desc: "Partidas sin subpresupuesto" }] : [];
  const todos = [...filas, ...sueltas];
  const titulos = columnas<(typeof todos)[number]>(
    ["Subpresupuesto", ({ cod, desc }) => `${cod} ${desc}`.trim(), TEXTO],
    ["Costo directo", ({ cd }) => cd, monto],
    ["Su desagregado", ({ cod }) => desagregados.get(cod), monto],
    ["Gastos generales del presupuesto", ({ gg }) => gg, monto],
  );
  // The total row takes the budget's own estimate instead of adding the rows. The breakdown column
  // stays blank there.
  const { cd, gg } = r.presupuesto.estimado;
  const suma = total("Total", celda(monto(cd)), vacia(), celda(monto(gg)));
  return `<div class="bloque"><h2>Gastos generales del presupuesto</h2>${lista(titulos, [...todos, suma], { clase: "resumen" })}</div>`;
}

/**
 * A null percentage leaves the cell blank, as in the direct cost row, which is itself the base.
 */
type ResumenGg = readonly [rotulo: string, importe: unknown, pct: number | null];
const TOTAL_GG = "Total de gastos generales";

const RESUMEN_GG = columnas<ResumenGg>(
  ["Concepto", ([rotulo]) => rotulo, TEXTO],
  ["Monto", ([, importe]) => importe, monto],
  ["% del costo directo", ([, , pct]) => (pct === null ? "" : porcentaje(pct)), String],
);

function resumenGastos(g: DesagregadoGg, plazo: number | null, deQuien = ""): string {
  const filas: ResumenGg[] = [
    ["Costo directo", g.cd, null],
    ["Gastos generales fijos", g.fijos, g.pctFijos],
    ["Gastos generales variables", g.variables, g.pctVariables],
    [TOTAL_GG, g.total, g.pct],
  ];
  const tabla = lista(RESUMEN_GG, filas, {
    clase: "resumen",
    // The total row is recognised by its label, so the row and this test must share `TOTAL_GG`.
    deFila: ([rotulo]) => (rotulo === TOTAL_GG ? "tot" : ""),
  });
  // The sentence disappears when the engine gives no subtotal; a subtotal of 0 is still printed.
  const subtotal =
    g.baseSubtotal === null
      ? ""
      : ` Subtotal sin ${etiquetaImpuesto()} usado en las líneas en %: ${f2(g.baseSubtotal)}.`;
  return `<div class="bloque"><h2>Resumen${esc(deQuien)}</h2>${tabla}
<p class="nota">Plazo del expediente: ${plazo ?? "—"} días calendario (meses = días ÷ 30). GG variable diario (GGV ÷ plazo): ${f2(g.ggvDiario)}.${subtotal} Estado: ${esc(g.estado)}.</p></div>`;
}
