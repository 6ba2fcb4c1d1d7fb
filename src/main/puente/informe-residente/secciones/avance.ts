// Lo ejecutado frente a lo programado, en el total y por partida.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { memorizar } from "@marevia/shared/base/memorizar";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { notaDelPlan } from "@marevia/shared/gestion/dos-planes";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { ACUMULADO_REPROGRAMADO } from "@marevia/shared/valorizacion/titulos-periodo";
import { reprogramadaDesde } from "../../../servicios/contrato/programa-versiones";
import { avanceMensual } from "../../../servicios/ejecucion/infobras";
import { clave, numero } from "../../../servicios/filas";
import { dosPlanes } from "../../../servicios/gestion/dos-planes";
import { horizonte } from "../../../servicios/horizonte";
import { type BloqueInforme, dinero, num, pct, type TablaInforme } from "../bloques";
import type { Contexto } from "../contexto";
import { curvaS } from "../grafico";

/**
 * Money tolerance for situacion: a gap of up to one cent may be mere rounding.
 */
const UN_CENTIMO = 0.01;
/**
 * Tolerance for the SPI ratio, which has to be met together with the cent.
 */
const IGUAL = 1e-6;

/** Una parte del costo directo vigente; null sin contrato. */
const parteDe = (monto: unknown, total: unknown): number | null => {
  const [m, t] = [numero(monto), numero(total)];
  // A total of null or 0 gives null instead of a division by zero, while an amount of 0 is a valid
  // 0. For example, 2,610.99 of 11,666.00 gives about 0.2238.
  return m === null || !t ? null : m / t;
};
const cifras = (ancho: number, ...titulos: string[]) => titulos.map(t => ({ t, num: true, ancho }));

/**
 * Compares programmed and executed amounts, for the month and accumulated, as parts of the current
 * direct cost. Without a calendar period the table keeps its header but has no rows. The real cost
 * row leaves its percentage cells blank.
 */
function totales({ r, periodo }: Contexto): TablaInforme {
  const { cd } = r.presupuesto.vigente;
  // A missing amount counts as 0 here, so the difference is still a number when only one side
  // exists.
  const resta = (a: unknown, b: unknown) => r2((numero(a) ?? 0) - (numero(b) ?? 0));
  // Rounds each percentage before diferencia subtracts them, so the reader can repeat the
  // subtraction. With 33.336 and 22.224 the result is 33.34 − 22.22 = 11.12, where the unrounded
  // values would give 11.11.
  const porCiento = (monto: unknown) => r2((parteDe(monto, cd) ?? 0) * 100);
  const fila = (rotulo: string, delPeriodo: unknown, acumulado: unknown): string[] => [
    rotulo,
    num(delPeriodo),
    pct(parteDe(delPeriodo, cd)),
    num(acumulado),
    pct(parteDe(acumulado, cd)),
  ];
  // La de los porcentajes impresos, como en el Panel.
  const diferencia = (a: unknown, b: unknown): string[] => [
    num(resta(a, b)),
    numero(cd) ? pct((porCiento(a) - porCiento(b)) / 100) : "",
  ];
  return {
    tipo: "tabla",
    titulo: "Avance físico (valorizado a costo directo) y costo real",
    columnas: [{ t: "Concepto" }, ...cifras(74, "Período", "% período", "Acumulado", "% acumulado")],
    filas: periodo
      ? [
          fila("Programado", periodo.cdp, periodo.cdpa),
          fila("Ejecutado (valorizado)", periodo.cde, periodo.cdea),
          [
            "Diferencia (ejecutado − programado)",
            ...diferencia(periodo.cde, periodo.cdp),
            ...diferencia(periodo.cdea, periodo.cdpa),
          ],
          ["Costo real", num(periodo.cr), "", num(periodo.cra), ""],
        ]
      : [],
  };
}

function expediente({ contractual, r, per }: Contexto): TablaInforme[] {
  const mes = avanceMensual(contractual, r).find(fila => fila.per === per);
  // With no monthly row for this period the whole table is dropped rather than shown full of
  // dashes.
  if (!mes) return [];
  const fila = (rotulo: string, monto: number | null, parte: number | null) => [
    rotulo,
    num(monto) || "—",
    pct(parte) || "—",
  ];
  return [
    {
      tipo: "tabla",
      titulo: "Avance programado del expediente y avance financiero (acumulados)",
      columnas: [{ t: "Concepto" }, ...cifras(110, "Monto acumulado", "%")],
      filas: [
        fila("Programado del expediente técnico (costo directo)", mes.progExp, mes.progExpPct),
        fila("Actualizado (programa vigente, costo directo)", mes.progVig, mes.progVigPct),
        fila(conImpuesto("Financiero (cobros confirmados con IGV)"), mes.financiero, mes.financieroPct),
      ],
    },
  ];
}

/**
 * Turns the SPI into words, and the order of the checks matters: the rounding case has to come
 * before the comparisons with 1. With spi 1.0000005 and diferencia 0.004 it answers "Según lo
 * programado (diferencia de redondeo)"; without that step it would say "Adelantada". With spi 0.85
 * and umbral 0.9 it answers "Atrasada" plus the alert.
 */
export function situacion(spi: unknown, diferencia: number, umbral: number | null): string {
  if (typeof spi !== "number") return "Sin programado para comparar";
  const segun = "Según lo programado";
  // Both tolerances must hold. On a programme of 1.00, one cent more gives an SPI of 1.01, which
  // is a real advance in proportion and not rounding.
  if (Math.abs(diferencia) <= UN_CENTIMO && Math.abs(spi - 1) <= IGUAL)
    return diferencia === 0 ? segun : `${segun} (diferencia de redondeo)`;
  if (spi === 1) return segun;
  if (spi > 1) return "Adelantada";
  // The comparison is strict, so an SPI equal to the threshold raises no alert, and a null
  // threshold turns the alert off.
  const alerta = umbral !== null && spi < umbral;
  return `Atrasada${alerta ? ` (SPI por debajo del umbral de alerta de ${num(umbral)})` : ""}`;
}

/**
 * The context's own num, which reads a project field, is renamed delProyecto because num here is
 * the imported formatter. Without a period the SPI is undefined, so situacion answers that there
 * is nothing to compare, whatever the difference.
 */
function indicadores({ r, periodo, simbolo, num: delProyecto }: Contexto): BloqueInforme {
  const diferencia = (numero(periodo?.cdea) ?? 0) - (numero(periodo?.cdpa) ?? 0);
  return {
    tipo: "pares",
    filas: [
      ["Contrato vigente (costo directo)", dinero(simbolo, r.presupuesto.vigente.cd)],
      ["Índice de desempeño del plazo (SPI)", num(periodo?.spi) || "—"],
      ["Índice de desempeño del costo (CPI)", num(periodo?.cpi) || "—"],
      ["Situación de la obra", situacion(periodo?.spi, diferencia, delProyecto("spi_umbral"))],
    ],
    fuerte: ["Situación de la obra"],
  };
}

function curva({ sesion, r, per }: Contexto): BloqueInforme[] {
  const { cd } = r.presupuesto.vigente;
  // Every point of the curve is a part of cd, so without it both the chart and its note are left
  // out.
  if (!numero(cd)) return [];
  // The chart runs to the smaller of the horizon and np, but never stops before the reported
  // month. With np 6 and horizon 5 it shows 5 periods for per 2, and 8 for per 8. A missing or
  // zero np counts as per.
  const n = Math.max(per, Math.min(horizonte(r), numero(r.config.np) || per));
  const periodos = r.calendario.slice(0, n);
  // The cut-off is passed as a zero-based index, hence per - 1. Executed values after the reported
  // month become null, so later months do not enter a past month's report, while the programmed
  // series goes on.
  const svg = curvaS({
    categorias: periodos.map(({ per: p, ch_mes }) => ch_mes || `P${p}`),
    corte: per - 1,
    programado: periodos.map(({ cdpa }) => parteDe(cdpa, cd)),
    ejecutado: periodos.map(({ per: p, cdea }) => (p > per ? null : parteDe(cdea, cd))),
  });
  const titulo = "Curva S: avance acumulado (% del costo directo vigente)";
  const grafico = { tipo: "grafico", titulo, svg, ancho: 680, alto: 270 } as const;
  return [grafico, { tipo: "nota", texto: notaDelPlan("contrato", dosPlanes(sesion, r)) }];
}

/** Con miles de partidas cuesta escribirla: solo se rehace cuando cambian las cifras. */
const porPartida = memorizar(
  (
    r: ResultadoMotor,
    programa: readonly Readonly<Fila<"programa">>[],
    contrato: readonly Readonly<Fila<"contrato">>[],
  ): TablaInforme => {
    // The month is read from r because the memoized function knows nothing but its arguments. For
    // the programmed columns to be those of the reported month, r must have been calculated with
    // that month as its cut-off.
    const per = numero(r.config.corte) ?? 1;
    // Sus ítems repiten los del contrato: se reconocen por su código, como en los demás cuadros.
    const deAdicional = new Set(
      contrato.filter(({ origen }) => origen === "Adicional").map(({ cod }) => clave(cod)),
    );
    // The calculated programme rows are matched by id alone, so this map leads from each id to the
    // normalized code of its contract item.
    const partidas = new Map(programa.map(({ id, par }) => [id, clave(par)]));
    // Keyed by item code and not by row, since several programme rows can belong to one item and
    // their amounts must add up.
    const programado = new Map<string, { delPeriodo: number; acumulado: number }>();
    for (const { id, p } of r.programa) {
      const par = partidas.get(id);
      // Rows with no known id or no item code cannot be placed in the table and are skipped, so
      // they are not in its totals either.
      if (!par) continue;
      const suyo = programado.get(par) ?? { delPeriodo: 0, acumulado: 0 };
      suyo.delPeriodo += numero(p[per - 1]) ?? 0;
      // Periods start at 1 and p at 0. With p = [100, 200, 300] and per 2, the month is p[1] = 200
      // and the accumulated amount is 100 + 200 = 300.
      suyo.acumulado += p.slice(0, per).reduce<number>((s, monto) => s + (numero(monto) ?? 0), 0);
      programado.set(par, suyo);
    }
    // One sum per amount column, in the same order as montos; the total row depends on that shared
    // order.
    const sumas = [0, 0, 0, 0, 0];
    const filas = r.valorizacion.lineas.flatMap(({ item, cod, desc, und, mvig, m_act, m_acum }) => {
      const { delPeriodo = 0, acumulado = 0 } = programado.get(clave(cod)) ?? {};
      // The programmed amounts are rounded before they are printed and added, so the totals agree
      // with the rows above them.
      const montos = [mvig, r2(delPeriodo), m_act, r2(acumulado), m_acum];
      // A line goes away only if it has no current amount, nothing programmed so far and nothing
      // executed so far. An item reduced to 0 but already paid stays, because its money is still
      // in the totals.
      if (!numero(mvig) && !montos[3] && !numero(m_acum)) return [];
      for (const [i, monto] of montos.entries()) sumas[i]! += numero(monto) ?? 0;
      const avance = pct(parteDe(m_acum, mvig));
      const partida = deAdicional.has(clave(cod)) ? `${desc} (${cod})` : desc;
      return [[item, partida, und, ...montos.map(monto => num(monto)), avance]];
    });
    return {
      tipo: "tabla",
      titulo: "Avance por partida (montos de costo directo)",
      columnas: [
        { t: "Ítem", ancho: 44 },
        { t: "Descripción" },
        { t: "Und.", ancho: 30 },
        ...cifras(56, "Monto vigente", "Prog. período", "Ejec. período", "Prog. acum.", "Ejec. acum."),
        ...cifras(42, "% avance"),
      ],
      filas,
      total: [
        "Total",
        "",
        "",
        ...sumas.map(suma => num(r2(suma))),
        pct(parteDe(sumas[4], r.presupuesto.vigente.cd)),
      ],
      vacio: "Sin partidas en el contrato vigente.",
    };
  },
);

/** Por qué lo que suman las partidas no es lo programado acumulado de la obra. */
function notaDelPrograma({ contractual, per, periodo }: Contexto, acumulado: string): BloqueInforme[] {
  const desde = reprogramadaDesde(contractual);
  // A start of 0 means there is no reprogramming; otherwise it affects the reports from that
  // period onwards.
  const reprogramada = desde > 0 && per >= desde;
  // Con un programa por corregir no hay con qué compararlo.
  const igual = numero(periodo?.cdpa) === null || acumulado === num(periodo?.cdpa);
  // The comparison above is between formatted texts, so a difference too small to be printed does
  // not call for a note.
  if (!reprogramada && igual) return [];
  // When both reasons apply, the reprogramming is the one given.
  const porque = reprogramada
    ? ACUMULADO_REPROGRAMADO
    : "Los meses cerrados conservan lo que se programó en ellos.";
  return [{ tipo: "nota", texto: `El total de «Prog. acum.» suma el programa vigente. ${porque}` }];
}

export function avance(c: Contexto): BloqueInforme[] {
  // The table comes from a memoized function and may be handed out again, so it must not be
  // modified here or by whoever receives the blocks.
  const partidas = porPartida(
    c.r,
    c.contractual.db.listado("programa"),
    c.contractual.db.listado("contrato"),
  );
  // The total row ends with accumulated programmed, accumulated executed and percentage, so the
  // third cell from the end is the programmed one. Adding or moving columns at that end changes
  // what notaDelPrograma compares.
  const acumulado = partidas.total!.at(-3)!;
  return [
    totales(c),
    ...expediente(c),
    indicadores(c),
    ...curva(c),
    partidas,
    ...notaDelPrograma(c, acumulado),
  ];
}
