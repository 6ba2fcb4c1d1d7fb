// Las secciones del expediente de un adicional que salen de su presupuesto.

import { r2, roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { cita } from "@marevia/shared/norma/regimen";
import { cifra, f2, porcentaje } from "@marevia/shared/texto/formato-num";
import {
  type DatosExpedienteAdicional,
  delDocumento,
  type FilaMedida,
  partidasNuevas,
  planillaNueva,
} from "../../../servicios/contrato/expediente-adicional";
import { docDeFila } from "../../../servicios/contrato/incidencia-documentos";
import { clave, deCodigo, numero, porId, type Registro, texto } from "../../../servicios/filas";
import type { PartidaPropia } from "../../../servicios/presupuesto/presupuesto-adicional-tipos";
import type { FilaCifra } from "../../cifras";
import type { CtxReporte } from "../../contexto";
import { firmasObra } from "../../firmas";
import { type ColumnaLista, columnas, Franja, JUNTO, lista, pie, TEXTO, total, vacia } from "../../lista";
import { esc } from "../../pagina";
import { celda, junto, monto, nota, textos } from "../../piezas";

type Datos = DatosExpedienteAdicional;

/**
 * Null from numero prints a dash, so a missing quantity is not mistaken for zero; a numeric 0
 * still goes through cifra.
 */
const cantidad = (valor: unknown): string => {
  const n = numero(valor);
  return n === null ? "—" : cifra(n, 2, 4);
};
const coeficiente = (valor: unknown): string => {
  const n = numero(valor);
  return n === null ? "—" : cifra(n, 3);
};
/**
 * Builds the closing row of a table from an amount that is already computed; nothing is added up
 * here. Inside this arrow the parameter monto hides the cell formatter of the same name imported
 * from piezas.
 */
const suma = (rotulo: string, monto: unknown) => total(rotulo, celda(f2(monto)));

// ——— Totales ———

/** De dónde salen los gastos generales del documento. */
function rotuloGastos({ pp, d }: Datos): string {
  // Without a budget of its own there is no ggFuente to read, so the label depends on ggEstimado.
  // This d is a nested field of the data and can be null, unlike the d that other functions here
  // use for the whole data object.
  if (!pp) return `Gastos generales${d?.ggEstimado ? " (estimado con el % del contrato)" : ""}`;
  const tasa = porcentaje(pp.ggPct, 4);
  // The label is looked up by ggFuente, so a new source needs its own entry here or the text comes
  // out undefined. The rate appears in the first two labels but not in the one that uses the
  // contract percentage.
  return {
    Desagregado: `Gastos generales propios (${tasa} del CD)`,
    Porcentaje: `Gastos generales (${tasa})`,
    Contrato: "Gastos generales (estimado con el % del contrato)",
  }[pp.ggFuente];
}

/**
 * The fixed and variable parts appear together or not at all. They break down the general expenses
 * row that follows, so adding them to it would count the same money twice. The third element "tot"
 * marks the closing row. The summary sheet of the dossier spreads these same rows into its
 * figures.
 */
export const filasTotales = (d: Datos): readonly FilaCifra[] => [
  ["Costo directo", d.cd],
  ...(d.ggFijos !== null && d.ggVariables !== null
    ? ([
        ["Gastos generales fijos", d.ggFijos],
        ["Gastos generales variables", d.ggVariables],
      ] as const)
    : []),
  [rotuloGastos(d), d.gg],
  [`Utilidad${d.pp ? ` (${porcentaje(d.pp.utPct)})` : ""}`, d.ut],
  ["Subtotal", d.sub],
  ["IGV", d.igv],
  [`Total ${delDocumento(d.tipo)}`, d.tot, "tot"],
];

// ——— 2 y 3. Lo que se modifica ———

const conActa = (tipoPrecio: string, acta: unknown): string =>
  texto(acta) ? `${tipoPrecio} (${texto(acta)})` : tipoPrecio;

/**
 * Joins three sources for the rows of one document: the stored modification gives code and
 * quantity, the contract gives item, description, unit and price, and the computed result gives
 * the amount. It serves both a document without its own budget and each linked deductive, so a
 * change here shows in two sections.
 */
function filasModificacion({ sesion, resultado }: CtxReporte, doc: string): string {
  const { db } = sesion;
  const calculadas = porId(resultado().modificaciones.filas);
  // Both codes go through clave so that they are compared in the same form. The first contract row
  // with the code is taken; when there is none, contratada is undefined and the columns read
  // through it stay without a value instead of failing.
  const filas = db
    .listado("modificaciones")
    .filter(fila => clave(docDeFila(fila)) === clave(doc))
    .map(fila => ({
      ...{ fila, contratada: deCodigo(db.listado("contrato"), "cod", fila.par)[0] },
      monto: numero(calculadas.get(fila.id)?.monto),
    }));
  type Modificada = (typeof filas)[number];
  // Amounts count by magnitude, as in the Parcial column, so rows of −1,200.00 and −300.00 give a
  // direct cost of 1,500.00. A missing amount adds zero. Within the reducer, suma is the running
  // number and not the row builder used a few lines below.
  const cd = r2(filas.reduce((suma, { monto }) => suma + Math.abs(monto ?? 0), 0));
  // The price type is resolved in steps: the text written in the contract row wins, then "Pactado"
  // for a row whose origin is "Adicional", and "Contractual" for the rest, including a code with
  // no contract row.
  return lista<Modificada>(
    columnas(
      ["Ítem", ({ contratada }) => contratada?.item],
      ["Código", ({ fila }) => fila.par],
      ["Partida", ({ contratada }) => contratada?.desc],
      ["Und.", ({ contratada }) => contratada?.und],
      ["Metrado", ({ fila }) => fila.cant, f2],
      ["PU", ({ contratada }) => contratada?.pu, f2],
      [
        "Tipo de precio",
        ({ contratada }) =>
          conActa(
            texto(contratada?.tipo_precio) ||
              (contratada?.origen === "Adicional" ? "Pactado" : "Contractual"),
            contratada?.acta,
          ),
      ],
      ["Parcial", ({ monto }) => (monto === null ? null : Math.abs(monto)), f2],
    ),
    [...filas, suma("Costo directo", cd)],
  );
}

/**
 * These columns apply to ordinary items; titles are turned into strips before they reach the list
 * and bypass them. An item without a price type is shown as agreed but pending approval.
 */
const PRESUPUESTO = columnas<NonNullable<Datos["pp"]>["partidas"][number]>(
  ["Ítem", p => p.item, TEXTO],
  ["Código", p => p.cod, JUNTO],
  ["Partida", p => p.desc, TEXTO],
  ["Und.", p => p.und, TEXTO],
  ["Metrado", p => p.met, f2],
  ["PU", p => p.pu, f2],
  ["Tipo de precio", p => conActa(p.tipoPrecio || "Pactado (por aprobar)", p.acta), TEXTO],
  ["Parcial", p => p.parc, f2],
);

export function seccionPresupuesto(c: CtxReporte, d: Datos): string {
  const { pp, regimen, doc, heredado } = d;
  // With no budget of its own the document is described by its modification rows, and the note
  // tells an inherited additional from one at contract prices. Past this return pp is known to
  // exist, which the rest of the function relies on.
  if (!pp)
    return (
      filasModificacion(c, doc) +
      nota(
        heredado
          ? "Adicional heredado (migración): sus partidas tienen el PU escrito en Contrato, sin APU ni desagregado de gastos generales propio; conserva sus valores."
          : "Partidas del contrato, a sus precios unitarios.",
      )
    );
  // Titles carry their item in front and their amount at the end, and keep their place among the
  // items. Their amount may repeat what the items below already show, which does no harm because
  // no total is summed from these rows.
  const filas = pp.partidas.map(partida =>
    partida.tipo === "Título"
      ? new Franja({
          ...{ clase: "tit", antes: [textos(partida.item)], rotulo: esc(partida.desc) },
          despues: [celda(f2(partida.parc))],
        })
      : partida,
  );
  const alPie = (rotulo: string, monto: unknown, clase = "") => pie(rotulo, [celda(f2(monto))], clase);
  // The foot reads its amounts from d instead of recalculating them, so it matches filasTotales,
  // which takes the same fields. The percentages, by contrast, come from pp.
  const totales = [
    suma("Costo directo", d.cd),
    alPie(rotuloGastos(d), d.gg),
    alPie(`Utilidad (${porcentaje(pp.utPct)})`, d.ut),
    alPie("Subtotal", d.sub),
    alPie(`IGV (${porcentaje(pp.igvPct)})`, d.igv),
    alPie("Total del presupuesto adicional", d.tot, "neto"),
  ];
  const aumentadas = partidasDelContrato(c, d);
  return [
    lista(PRESUPUESTO, [...filas, ...totales]),
    nota(
      `Precios del contrato y/o precios pactados, gastos generales fijos y variables propios del adicional, utilidad del presupuesto ofertado e IGV (${cita(regimen, "RLGCP 196.1", "RLCE 205.9")}).`,
    ),
    aumentadas.length > 0
      ? nota(
          `El documento también aumenta partidas del contrato: ${aumentadas.join(", ")} (a precios del contrato).`,
        )
      : "",
  ].join("");
}

/**
 * Lists the codes this document modifies that were not born from an additional. A code with no
 * contract row also passes, since undefined differs from "Adicional". A code modified in two rows
 * is listed twice.
 */
function partidasDelContrato({ sesion: { db } }: CtxReporte, { doc }: Datos): string[] {
  return db
    .listado("modificaciones")
    .filter(
      fila =>
        clave(docDeFila(fila)) === clave(doc) &&
        deCodigo(db.listado("contrato"), "cod", fila.par)[0]?.origen !== "Adicional",
    )
    .map(({ par }) => texto(par));
}

/**
 * Each linked deductive gets its own table, searched by its own code and not by that of the
 * additional. The table closes with the direct cost, while the note gives the total with IGV taken
 * from dv. With no deductives the join yields an empty string and the fallback paragraph is used.
 */
export const seccionDeductivo = (c: CtxReporte, { doc, dvs }: Datos): string =>
  dvs
    .map(
      dv =>
        `<h3>${esc(`Deductivo vinculado ${dv.doc} (de ${doc})`)}</h3>${filasModificacion(c, dv.doc)}${nota(`Total del deductivo vinculado con IGV: ${f2(dv.total)} (a precios del contrato, con su GG y su utilidad). Estado: ${dv.estado}.`)}`,
    )
    .join("") || "<p>Sin deductivo vinculado.</p>";

// ——— 4. Análisis ———

const COLUMNAS_ACTA = columnas<PartidaPropia>(
  ["Código", ({ cod }) => cod],
  ["Partida", ({ desc }) => desc],
  ["Und.", ({ und }) => und],
  ["Precio pactado", ({ pu }) => pu, f2],
  ["Tipo de precio", ({ tipoPrecio }) => tipoPrecio || "Pactado (por aprobar)"],
  ["Acta (N° y fecha)", ({ acta }) => acta || "—"],
);

/**
 * A contribution in %MO is held as a fraction and shown as a percentage: 0.03 becomes 3. Other
 * units pass unchanged, and a row without a computed line gives undefined, which the column
 * formatter receives as a missing quantity.
 */
const enPorcentaje = (linea: { readonly und: unknown; readonly aporte: unknown } | undefined): unknown =>
  linea?.und === "%MO" && typeof linea.aporte === "number" ? linea.aporte * 100 : linea?.aporte;

export function seccionAnalisis({ sesion: { db }, proyecto }: CtxReporte, d: Datos): string {
  const { pp, regimen, heredado } = d;
  if (!pp)
    return nota(
      heredado
        ? "Adicional heredado (migración): las partidas tienen el PU escrito en Contrato, sin APU."
        : "Sin partidas nuevas: las del documento ya tienen su análisis y su precio en el contrato.",
    );
  // When the budget has no computed result the map is empty: the resource and crew stored in each
  // row still print, but description, unit, quantity, price and partial have no value.
  const calculadas = porId(pp.r?.apu ?? []);
  const linea = ({ id }: { id: string }) => calculadas.get(id);
  // Stored rows and computed lines are matched by id: only the resource code and the crew are read
  // from the row itself, and the remaining columns go through linea.
  const columnasApu: ColumnaLista<Readonly<Fila<"apu">>>[] = columnas(
    ["Recurso", ({ rec }) => rec],
    ["Descripción", fila => linea(fila)?.desc],
    ["Und.", fila => linea(fila)?.und],
    ["Cuadrilla", ({ cuad }) => cuad, cantidad],
    // La herramienta se lee como porcentaje, igual que en los análisis del presupuesto.
    ["Cantidad", fila => enPorcentaje(linea(fila)), cantidad],
    ["Precio", fila => linea(fila)?.precio, f2],
    ["Parcial", fila => linea(fila)?.parcial, f2],
  );
  const nuevas = partidasNuevas(d);
  // One table per new item. The closing unit price is the pu of the item and is not summed from
  // the partials printed above it, so both must come from the same calculation to agree.
  const analisis = nuevas.map(({ cod, desc, und, rend, pu }) => {
    const precio = suma(`Precio unitario (rendimiento ${f2(rend)} ${und}/día)`, pu);
    const filas = deCodigo(db.listado("apu"), "par", cod);
    return `<h3>${esc(`${cod} · ${desc} (${und})`)}</h3>${lista(columnasApu, [...filas, precio])}`;
  });
  // The price record repeats the new items in a single table and carries its own signatures, apart
  // from those that close the dossier. It is printed even when there are no new items.
  return `${analisis.join("")}<section class="bloque"><h3>Acta de precios pactados</h3>${lista(COLUMNAS_ACTA, nuevas)}${nota(
    `Los precios de las partidas nuevas se pactan entre el residente y el supervisor con los precios de los insumos, tarifas o jornales del presupuesto o, si no existen, con precios de mercado sustentados; a falta de acuerdo, el supervisor fija un precio provisional (${cita(regimen, "RLGCP 196.2 y 196.3", "RLCE 205.13")}).`,
  )}${firmasObra(proyecto)}</section>`;
}

// ——— 5. Gastos generales ———

export function seccionGastos({ pp, gg, d, regimen, heredado }: Datos): string {
  // The order of these exits matters. First goes the document at contract prices, which shows just
  // the amount; the next check can then treat a missing pp as an inherited additional and say
  // whether its amount was estimated or registered.
  if (!pp && !heredado) return `<p>Gastos generales del documento: ${f2(gg)}.</p>`;
  if (!pp)
    return `<p>GG del adicional: ${f2(gg)}${d?.ggEstimado ? " (estimado con el % del contrato)" : " (monto registrado en Documentos de modificación)"}.</p>`;
  const { gastos, lineasGg } = pp;
  // A breakdown needs both the computed expenses and at least one line. Otherwise the text
  // explains the amount as a percentage of direct cost, naming the subbudget or the contract as
  // the origin of that percentage.
  if (!gastos || lineasGg.length === 0) {
    const origen = pp.ggFuente === "Porcentaje" ? "porcentaje del subpresupuesto" : "porcentaje del contrato";
    return `<p>${esc(`Sin desagregado: GG = ${porcentaje(pp.ggPct, 4)} del costo directo (${origen}) = ${f2(gg)}. La norma pide el análisis de los gastos generales fijos y variables propios del adicional (${cita(regimen, "RLGCP 196.1", "RLCE 205.9")}).`)}</p>`;
  }
  const calculadas = porId(gastos.filas);
  // A line measured in "%" has a rate where the others have a unit price, and both share one
  // column.
  const precio = ({ und, tasa, pu }: Registro) => (texto(und) === "%" ? porcentaje(numero(tasa), 4) : f2(pu));
  // The "Precio o tasa" column passes the whole line as its value because the formatter needs und,
  // tasa and pu together. The computed time has priority over the stored one, and since ?? only
  // skips null or undefined, a computed 0 is kept.
  const COLUMNAS = columnas<(typeof lineasGg)[number]>(
    ["Tipo", ({ tipo }) => tipo],
    ["Rubro", ({ rubro }) => rubro],
    ["Descripción", ({ desc }) => desc],
    ["Und.", ({ und }) => und],
    ["Cantidad", ({ cant }) => cant, f2],
    ["Tiempo", linea => calculadas.get(linea.id)?.tiempo ?? linea.tiempo, f2],
    ["Participación", ({ part }) => numero(part), part => porcentaje(part as number | null)],
    ["Precio o tasa", linea => linea, linea => precio(linea as Registro)],
    ["Parcial", ({ id }) => calculadas.get(id)?.parcial, f2],
  );
  const totales = [
    suma(`Gastos generales fijos (${porcentaje(gastos.pctFijos, 4)})`, gastos.fijos),
    suma(`Gastos generales variables (${porcentaje(gastos.pctVariables, 4)})`, gastos.variables),
    suma(`Total de gastos generales del adicional (${porcentaje(gastos.pct, 4)} del CD)`, gastos.total),
  ];
  // Only null counts as not registered; a term of 0 would read as "0 días".
  const plazo = pp.plazo === null ? "no registrado" : `${pp.plazo} días`;
  return (
    lista(COLUMNAS, [...lineasGg, ...totales]) +
    nota(
      `Estado: ${gastos.estado}. Plazo del adicional para las líneas vinculadas al plazo: ${plazo}. Los ensayos y especialistas no previstos van en los gastos generales del adicional (${cita(regimen, "RLGCP 196.4", "RLCE 205.16")}).`,
    )
  );
}

// ——— 6. Fórmula polinómica ———

export function seccionFormula({ sesion: { db } }: CtxReporte, { pp, doc, regimen, tipo }: Datos): string {
  // The registered formula comes from the budget when there is one, and otherwise from the
  // adjustment rows whose formula is this document. Rows with neither index nor coefficient are
  // dropped, so a formula of blank rows counts as not registered.
  const monomios: readonly Registro[] = (
    pp ? pp.formulaRegistrada : deCodigo(db.listado("reajuste_monomio"), "formula", doc)
  ).filter(({ iu, coef }) => texto(iu) !== "" || numero(coef) !== null);
  if (monomios.length > 0) {
    // Rounding the sum to three decimals removes binary residue: 0.1 + 0.2 is held as
    // 0.30000000000000004 and comes out as 0.3. A missing coefficient adds zero.
    const coeficientes = roundHalfAwayFromZero(
      monomios.reduce((s, { coef }) => s + (numero(coef) ?? 0), 0),
      3,
    );
    // The sum row needs an extra empty cell because the base index column comes after the
    // coefficient; a column added at the end would need another one.
    const tabla = lista<Registro>(
      columnas(
        ["N°", ({ num }) => num],
        ["Monomio / elemento", ({ elem }) => elem],
        ["IU", ({ iu }) => iu],
        ["Coeficiente", ({ coef }) => coef, coeficiente],
        ["Índice base (Io)", ({ io }) => io, f2],
      ),
      [...monomios, total("Suma", celda(coeficiente(coeficientes)), vacia())],
    );
    return (
      tabla +
      nota(
        `Fórmula propia del adicional registrada en Reajuste (fórmula «${doc}»): K = Σ coeficiente × Ir ÷ Io, con los índices del mes de pago (${cita(regimen, "RLGCP 209.2", "RLCE 38.4; D.S. 011-79-VC, art. 4")}).`,
      )
    );
  }
  const propuesta = pp?.r?.polinomica;
  // Reached when nothing is registered, so a proposal never replaces a registered formula.
  // Monomials with a zero or missing coefficient are left out, and if none remains the text refers
  // to the contract formula.
  const propuestos = propuesta?.monomios.filter(({ coef }) => (numero(coef) ?? 0) > 0) ?? [];
  if (!propuesta || propuestos.length === 0)
    return `<p>${esc(`Sin fórmula propia: el ${tipo === "Adicional" ? "adicional" : "documento"} se reajusta con la fórmula del contrato (${cita(regimen, "RLGCP 209.2", "RLCE 38.4")}).`)}</p>`;
  return (
    nota(
      `Propuesta sobre los insumos del adicional (aún no registrada en Reajuste; estado: ${propuesta.estado}):`,
    ) +
    lista<(typeof propuestos)[number]>(
      columnas(
        ["N°", ({ num }) => num],
        ["IU representativo", ({ iu, desc }) => `${iu} ${desc}`],
        ["Incidencia", ({ inc }) => numero(inc), inc => porcentaje(inc as number | null, 3)],
        ["Coeficiente", ({ coef }) => coef, coeficiente],
      ),
      propuestos,
    )
  );
}

// ——— 7. Metrados y duración ———

const COLUMNAS_DURACION = columnas<PartidaPropia>(
  ["Código", ({ cod }) => cod],
  ["Partida", ({ desc }) => desc],
  ["Und.", ({ und }) => und],
  ["Metrado", ({ met }) => met, f2],
  ["Rendimiento (und/día)", ({ rend }) => rend, f2],
  ["Cuadrillas", () => 1, String],
  ["Días", ({ dias }) => dias ?? "—", String],
);

/**
 * Shared by the measurement rows of every new item; the subtotal rows and strips are mixed in with
 * them and do not use these getters.
 */
const MEDIDAS = columnas<FilaMedida>(
  ["Partida", m => m.par, JUNTO],
  ["Elemento / eje", m => m.elem, TEXTO],
  ["Método", m => m.metodo, TEXTO],
  ["Veces", m => m.veces, monto],
  ["Largo", m => m.largo, monto],
  ["Ancho", m => m.ancho, monto],
  ["Alto", m => m.alto, monto],
  ["Cantidad directa", m => m.cdir, monto],
  ["Metrado", m => m.metrado, monto],
);

export function seccionMetrados({ sesion }: CtxReporte, d: Datos): string {
  const { pp, heredado } = d;
  if (!pp)
    return nota(
      `${heredado ? "Adicional heredado (migración): la" : "La"} planilla de sustento sale en Modificaciones → «PDF de sustento».`,
    );
  const nuevas = partidasNuevas(d);
  // An item with three measurement rows adds four to the table, the last being its total; one
  // without a sheet adds a single strip. flatMap accepts both because it flattens arrays and
  // leaves a lone value as it is. The total is the met of the item, not a sum of the rows.
  const filas = nuevas.flatMap(({ cod, und, met }) => {
    const suyas = planillaNueva(sesion, pp, cod);
    return suyas.length > 0
      ? [...suyas, suma(`Total ${cod} (${und})`, met)]
      : new Franja({
          antes: [junto(cod)],
          rotulo: "Metrado directo (sin planilla)",
          despues: [celda(f2(met))],
        });
  });
  // The days arrive computed in each item, and the crew column is fixed at 1 to match the note. By
  // that formula, 45 units at 20 per day give 2.25, shown as 3 days.
  return [
    lista(MEDIDAS, filas, { clase: "compacta" }),
    `<h3>Cuadro de duración por partida</h3>${lista(COLUMNAS_DURACION, nuevas)}`,
    nota("Días = metrado ÷ (rendimiento × cuadrillas), al entero superior, con una cuadrilla por partida."),
  ].join("");
}
