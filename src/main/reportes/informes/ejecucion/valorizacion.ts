// La valorización del período: lo ejecutado de cada partida del contrato y su resumen.
import { modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import type { LineaValorizacion, ResultadoMotor } from "@marevia/engine/tipos";
import { DIFERENCIA_REDONDEO, importeVisible } from "@marevia/shared/base/centimos";
import { r2 } from "@marevia/shared/base/round";
import { conTitulos, sumar, type Titulo } from "@marevia/shared/metrados/agrupar";
import { cifra } from "@marevia/shared/texto/formato-num";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { monedaDoc } from "@marevia/shared/texto/moneda";
import { lineaMmPendiente, notasMmPendiente } from "@marevia/shared/valorizacion/mm-pendiente";
import { notaValorizacion, textoApp } from "../../../puente/textos";
import { notaRedondeo100 } from "../../../servicios/ejecucion/redondeo-mensual";
import { valorizacionesIndependientes } from "../../../servicios/ejecucion/valorizaciones-independientes";
import { valorizacionPrincipal } from "../../../servicios/ejecucion/valorizaciones-independientes-ambito";
import {
  type BloqueValorizacion,
  nombreBloque,
  type ValorizacionPorTipo,
} from "../../../servicios/ejecucion/valorizaciones-independientes-tipos";
import { numero, type Proyecto } from "../../../servicios/filas";
import { anioDe, detallaIgv, repartoIgv } from "../../../servicios/presupuesto/hoja-resumen";
import { conSubpPorCod, titulos } from "../../../servicios/presupuesto/titulos-periodo";
import type { CtxDelMes, Cuerpo } from "../../contexto";
import { firmas } from "../../firmas";
import {
  CENTRADO,
  CIFRA,
  CON_SIGNO,
  type ColumnaLista,
  celdasDe,
  columnas,
  ESCRITA,
  type Forma,
  Franja,
  lista,
} from "../../lista";
import { esc, n4, pct3 } from "../../pagina";
import { celda, nota, num, seccion, textos } from "../../piezas";
import { type CeldaMedida, planValorizacion } from "../contrato/plan-valorizacion";
import { htmlIndependientes } from "./independientes";
import { type FilaResumen, filasResumen } from "./resumen-periodo";
import { resumenBloque } from "./val-bloque";
import { resumenTresColumnas } from "./valorizacion-acumulados";
import { caratulaValorizacion } from "./valorizacion-caratula";

/**
 * Assembles one of two documents. With the main works alone, it prints the cover, the sheet with
 * that block's lines and the block's own summary. Otherwise it prints the period's whole
 * valuation, followed by the three-column summary and the independent valuations.
 */
export function cuerpoValorizacion({ sesion, resultado, proyecto, opciones }: CtxDelMes): Cuerpo {
  const r = resultado();
  const caratula = (queReune: string) => caratulaValorizacion(sesion, r, proyecto, queReune);
  // Null here means the consolidated layout, whether because another block was asked for or
  // because `valorizacionPrincipal` found none to separate.
  const principal = opciones.bloque === "OP" ? valorizacionPrincipal(sesion, r) : null;
  const lineas = conSubpPorCod(sesion, principal?.lineas ?? r.valorizacion.lineas, r.config.corte);
  const titulo = textoApp(r.valorizacion.titulo);
  // The engine's totals cover its own set of lines, so they cannot stand under the main block's;
  // those are added up again from the lines being printed.
  const totales = principal ? totalesDe(lineas) : r.valorizacion.totales;
  // A copy at both levels, so the engine result `r` stays as it was for the summaries that still
  // read it below.
  const conLineas = { ...r, valorizacion: { ...r.valorizacion, titulo, lineas, totales } };
  const igv = rotuloIgv(proyecto, r);
  const independientes = valorizacionesIndependientes(sesion, r);
  const moneda = monedaDoc(proyecto);
  const hoja = planilla(conLineas, titulos(sesion, r.config.corte), moneda, principal?.redondeo);
  return {
    cuerpo: principal
      ? `${caratula("Obra principal")}<div class="salto">${hoja}${resumenPrincipal(principal.bloque, independientes, proyecto)}</div>`
      : [
          caratula(queReune(independientes)),
          `<div class="salto">${hoja}${cierreValorizacion(conLineas, proyecto, igv)}</div>`,
          resumenTresColumnas(sesion, r, igv),
          htmlIndependientes(independientes),
        ].join(""),
    subtitulo: r.valorizacion.fechas,
  };
}

/** Con las modificaciones por separado, la valorización del período las suma a la obra principal. */
const queReune = ({ activo, bloques }: ValorizacionPorTipo): string =>
  activo && bloques.length > 1
    ? `Consolidado del período (${bloques.map(nombreBloque).join(", ")})`
    : "Obra principal";

/**
 * Rounding comes once, after adding; rounding line by line could move the total by some cents.
 */
const totalesDe = (lineas: readonly LineaValorizacion[]): Record<keyof Montos, number> => ({
  mvig: r2(sumaDe(lineas, "mvig")),
  m_ant: r2(sumaDe(lineas, "m_ant")),
  m_act: r2(sumaDe(lineas, "m_act")),
  m_acum: r2(sumaDe(lineas, "m_acum")),
});
/**
 * An amount that cannot be read as a number counts as zero instead of spoiling the whole sum.
 */
const sumaDe = (lineas: readonly LineaValorizacion[], monto: keyof Montos): number =>
  lineas.reduce((suma, linea) => suma + (numero(linea[monto]) ?? 0), 0);

function resumenPrincipal(
  bloque: BloqueValorizacion,
  { consolidado }: ValorizacionPorTipo,
  proyecto: Proyecto,
): string {
  // The printed sheet covers just the main works, so this note gives the reader the consolidated
  // amount that it does not add up to.
  const aparte = nota(
    `Los mayores metrados y los adicionales van en sus propias valorizaciones: con ellas, el total del período es ${n4(consolidado.tot)}.`,
  );
  return seccion(
    "Resumen de la valorización",
    `<div class="cierre-val"><div>${resumenBloque(bloque)}${aparte}</div>${firmas(proyecto)}</div>`,
    "bloque",
  );
}

type TextosMoneda = Pick<ReturnType<typeof monedaDoc>, "simbolo" | "detraccion">;

/**
 * This list drives both the sums made for each title and the keys of `Montos`. The `as const`
 * keeps the names literal; without it the type would accept any string as a key.
 */
export const MONTOS = ["mvig", "m_ant", "m_act", "m_acum"] as const;
type Montos = { readonly [C in (typeof MONTOS)[number]]: unknown };

/** Cada título con los montos y el avance de lo que reúne. */
export const porTitulos = (lineas: readonly LineaValorizacion[], titulos: readonly Titulo[]) =>
  conTitulos(lineas, titulos, {
    sumas: MONTOS,
    // Progress cannot be added up like the amounts, so it is worked out again from the title's
    // sums: 80 accumulated over 400 in the contract gives 0.2. It is null when either sum is not a
    // number or the contract amount is zero, which avoids dividing by zero.
    extra: debajo => {
      const [vigente, acumulado] = [sumar(debajo, "mvig"), sumar(debajo, "m_acum")];
      const conAvance = typeof vigente === "number" && typeof acumulado === "number" && vigente !== 0;
      return { pav: conAvance ? acumulado / vigente : null };
    },
  });

/**
 * Titles and items share the same table. `_tipo` is what tells a title apart, and the fields are
 * partial because a title fills few of them.
 */
type Fila = Partial<LineaValorizacion> & { _tipo?: string; _nivel?: number };

const IZQUIERDA: Forma = { clase: "izq", celda: dato => textos(dato) };
const DESCRIPCION: Forma = {
  ...IZQUIERDA,
  celda(dato) {
    // This column receives the whole row, not just its text, because the indentation depends on
    // `_nivel`. Level 1 gets none, level 2 gets 3 + 6 = 9 pt and level 3 gets 15 pt.
    const { desc, _nivel = 1 } = dato as Fila;
    return `<td${_nivel > 1 ? ` style="padding-left:${3 + (_nivel - 1) * 6}pt"` : ""}>${esc(desc)}</td>`;
  },
};

/** La cantidad que falta y, debajo, su monto. */
function saldo({ _tipo, saldo, mvig, m_acum }: Fila): string {
  // The amount appears for items alone, and only when both figures are numbers. For a contract
  // amount of 100 with 50 accumulated, 50.00 goes in small type below the quantity.
  const monto = !_tipo && typeof mvig === "number" && typeof m_acum === "number" ? mvig - m_acum : null;
  return n4(saldo) + (monto === null ? "" : `<br><small>${n4(importeVisible(monto))}</small>`);
}

/**
 * The order matters beyond this function: `alPie` assumes six columns before the first contract
 * amount and nine from there on. Adding or moving a column means changing its list and the offset
 * used when measuring the total row.
 */
const columnasDe = (simbolo: string): ColumnaLista<Fila>[] =>
  columnas<Fila>(
    ["Ítem", f => f.item, IZQUIERDA],
    ["Código", f => f.cod, IZQUIERDA],
    ["Descripción", f => f, DESCRIPCION],
    ["Und.", f => f.und, CENTRADO],
    ["Cant.", f => f.cvig, CIFRA, "Contrato vigente"],
    ["PU", f => f.pu, CIFRA, "Contrato vigente"],
    ["Monto", f => f.mvig, CIFRA, "Contrato vigente"],
    ["Cant.", f => f.cant_ant, CIFRA, "Anterior"],
    ["Monto", f => f.m_ant, CIFRA, "Anterior"],
    ["Cant.", f => f.cant_act, CIFRA, "Del período"],
    ["Monto", f => f.m_act, CON_SIGNO, "Del período"],
    ["Cant.", f => f.cant_acum, CIFRA, "Acumulado"],
    ["Monto", f => f.m_acum, CIFRA, "Acumulado"],
    ["% av.", f => f.pav, pct3, "Acumulado"],
    [`Saldo (cant. / ${simbolo})`, saldo, ESCRITA],
  );

/** Una fila de totales: sus cuatro montos, tras un rótulo que ocupa las seis primeras columnas. */
const alPie = (rotulo: string, { mvig, m_ant, m_act, m_acum }: Partial<Montos>, clase = ""): Franja => {
  // One value for each of the nine columns after the label. The nulls hold the places of the
  // quantities, the progress and the balance, so each amount falls under its own heading.
  const despues = [mvig, null, m_ant, null, m_act, null, m_acum, null, null].map(monto => num(monto));
  return new Franja({ rotulo, despues, clase });
};

/**
 * Splits each cell at its line break, because the two lines of a balance are printed one above the
 * other and their widths must not be added. Tags are dropped before measuring, and lines after the
 * first are marked as small. `desde` shifts the column number for rows whose label spans several
 * columns.
 */
const medidas = (celdas: readonly string[], negrita: boolean, desde = 0): CeldaMedida[] =>
  celdas.flatMap((celda, i) =>
    celda.split("<br>").map((linea, j) => ({
      ...{ columna: desde + i, texto: linea.replace(/<[^>]*>/g, "") },
      ...{ negrita, chica: j > 0 },
    })),
  );

export const valorizacion = (
  r: ResultadoMotor,
  titulos: readonly Titulo[],
  rotuloIgv: string | undefined,
  proyecto: Proyecto,
): string => planilla(r, titulos, monedaDoc(proyecto)) + cierreValorizacion(r, proyecto, rotuloIgv);

/** `titulos` y los subpresupuestos de las líneas deciden bajo qué capítulo va cada partida. */
function planilla(r: ResultadoMotor, titulos: readonly Titulo[], moneda: TextosMoneda, redondeo = 0): string {
  const { titulo, fechas, lineas, totales } = r.valorizacion;
  // Titles are interleaved with the items from here on, so whatever walks through `filas` must
  // tell them apart by `_tipo`.
  const filas = porTitulos(lineas, titulos) as readonly Fila[];
  const cuales = columnasDe(moneda.simbolo);
  // Lo ejecutado por completo suma lo que se firmó.
  const acumulado = numero(totales.m_acum);
  // The rounding difference is taken off the accumulated total alone. If the items add up to
  // 1,000.01 and `redondeo` is 0.01, the total reads 1,000.00. An accumulated total that is not a
  // number is left untouched.
  const total = alPie(
    "Totales",
    { ...totales, ...(acumulado !== null && { m_acum: r2(acumulado - redondeo) }) },
    "tot",
  );
  // The total row is measured too, since its amounts tend to be the longest and are in bold. It
  // starts at column 6 because its label covers columns 0 to 5.
  const { anchos, fuente } = planValorizacion([
    ...filas.flatMap(fila => medidas(celdasDe(cuales, fila), !!fila._tipo)),
    ...medidas(total.datos.despues!, true, 6),
  ]);
  // Goes between the items and the total, with the sign reversed, so that the accumulated column
  // still adds up on paper. Without a difference there is no row.
  const diferencia =
    redondeo === 0 ? [] : [alPie(`${DIFERENCIA_REDONDEO} con lo contratado`, { m_acum: -redondeo })];
  // The font size is written out only when the plan had to go below 8 pt to fit the columns.
  const tabla = lista(cuales, [...filas, ...diferencia, total], {
    clase: "val",
    estilo: fuente < 8 ? `font-size:${fuente}pt` : "",
    anchos: anchos.map(ancho => `${ancho}%`),
    deFila: ({ _tipo }) => (_tipo ? "tit" : ""),
  });
  return `<div class="sub">${[titulo, fechas].filter(Boolean).map(esc).join(" · ")}</div>${tabla}`;
}

// ——— Resumen ———

function cierreValorizacion(r: ResultadoMotor, proyecto: Proyecto, rotuloIgv?: string): string {
  const { resumen, lineas } = r.valorizacion;
  // A cut-off that is not a number leaves the summary without its calendar period and without the
  // rounding note, but the summary is still printed.
  const { corte } = r.config;
  // Only the tax row can change its label, and only if one was passed in; the class highlights the
  // net amount and the two totals.
  const fila = (clave: string, rotulo: string): FilaResumen => ({
    rotulo: clave === "igv" && rotuloIgv ? rotuloIgv : rotulo,
    clase: clave === "neto" ? "neto" : clave === "v" || clave === "tot" ? "tot" : undefined,
  });
  const filas = filasResumen(r, {
    periodo: typeof corte === "number" ? r.calendario[corte - 1] : undefined,
    resumen,
    detraccion: monedaDoc(proyecto).detraccion,
    fila,
  });
  const pendiente = lineaMmPendiente(r.valorizacion);
  // This row comes after all the summary rows, net amount included, because the pending quantities
  // are shown apart from what is charged.
  const filaPendiente = pendiente
    ? `<tr><td>${esc(pendiente.rotulo)}<br><small>${esc(pendiente.nota)}</small></td>${celda(n4(pendiente.valor))}</tr>`
    : "";
  // The detail by item makes sense only below the pending row, so it is not even requested when
  // that row is missing.
  const porPartida = pendiente ? notasMmPendiente(lineas, x => n4(x)) : [];
  const redondeo = (typeof corte === "number" && notaRedondeo100(r, corte)) || "";
  // Absent notes come as empty values and are filtered out, so no blank paragraph is left under
  // the table.
  const notas = [
    notaValorizacion(r),
    redondeo,
    ...porPartida.map(({ cod, texto }) => `${cod}: ${texto}`),
  ].filter(Boolean);
  const tabla = `<table class="resumen"><tbody>${filas}${filaPendiente}</tbody></table>${notas.map(n => nota(n)).join("")}`;
  return seccion(
    "Resumen de la valorización",
    `<div class="cierre-val"><div>${tabla}</div>${firmas(proyecto)}</div>`,
    "bloque",
  );
}

/**
 * Rounds to a tenth of a percent: 0.145 × 1000 = 145, over 10 = 14.5; 0.18 stays as 18, without
 * decimals.
 */
const tasaCorta = (tasa: number): string => `${cifra(Math.round(tasa * 1000) / 10, 0, 1)} %`;

/** El reparto entre IGV e IPM es el del año en que empieza el período de corte. */
export function rotuloIgv(proyecto: Proyecto, r: ResultadoMotor): string {
  // The rate in the engine's valuation mode wins over the project's. With `??`, a rate of 0 counts
  // as a rate and does not fall through to the project.
  const tasa = modoValorizacion(r).igv ?? numero(proyecto.igv);
  // With no rate in either place the label goes without a percentage.
  if (tasa === null) return etiquetaImpuesto();
  if (!detallaIgv(proyecto, tasa)) return `${etiquetaImpuesto()} (${tasaCorta(tasa)})`;
  // Without a cut-off the first period is used. Period numbers start at 1, hence the subtraction
  // before reading the calendar.
  const { igv, ipm } = repartoIgv(anioDe(r.calendario[(numero(r.config.corte) ?? 1) - 1]?.ini));
  return `IGV (${tasaCorta(tasa)}: IGV ${tasaCorta(igv)} + IPM ${tasaCorta(ipm)})`;
}
