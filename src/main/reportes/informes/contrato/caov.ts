// El calendario de avance de obra valorizado, y el avance programado y valorizado de cada mes.

import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible, sumaVisible } from "@marevia/shared/base/centimos";
import { conTitulos, titulosDe } from "@marevia/shared/metrados/agrupar";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cita, filasFicha, ordenAcelerado } from "@marevia/shared/norma/regimen";
import { porcentaje } from "@marevia/shared/texto/formato-num";
import { conImpuesto, etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { AJUSTE_REPROGRAMADO } from "@marevia/shared/valorizacion/titulos-periodo";
import {
  base80De,
  estaBajo80,
  indicadores80,
  rotuloBase80,
} from "../../../servicios/contrato/indicadores-80";
import {
  acumuladoReprogramado,
  basesDelContrato,
  type FilaCaov,
  filasCaov,
  type PieCaov,
  pieCaov,
} from "../../../servicios/contrato/programa-calculo";
import { nombreDelPrograma } from "../../../servicios/contrato/programa-en-uso";
import { notaAcumulado, versionesVigentes } from "../../../servicios/contrato/programa-versiones";
import { filaSuspension } from "../../../servicios/contrato/suspension-nota";
import { type Lectura, numero, type Proyecto, proyectoDe, texto } from "../../../servicios/filas";
import { todosSubpresupuestos } from "../../../servicios/presupuesto/subpresupuestos-filas";
import { CIFRA, cifraCon, columnas, conAncho, Franja, lista, pares, TEXTO } from "../../lista";
import { esc, n4 } from "../../pagina";
import { celda, nota, num, seccion, textos } from "../../piezas";
import { listaAncha, rotuloBloques } from "../../tabla-ancha";
import { curvaS } from "../gestion/curva-s";

// ——— El contrato ———

export function cabeceraContractual(sesion: Lectura, r: ResultadoMotor): string {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const { contrato_num, contrato_fecha, plazo_orig, plazo } = proyecto;
  // The accelerated programme gets a row of its own, apart from the version in use, and the row
  // disappears when there is none.
  const { acelerado } = versionesVigentes(sesion);
  const fecha = fechaPe(contrato_fecha);
  return pares(
    filasFicha(
      [
        ["Contrato", (contrato_num || "—") + (fecha && ` del ${fecha}`)],
        ["CUI", proyecto.cui || "—"],
        ["Plazo original / vigente", `${plazo_orig ?? "—"} / ${plazo ?? "—"} días`],
        ["Inicio / término vigente", `${fechaPe(proyecto.inicio)} / ${fechaPe(r.config.fin)}`],
        ...filaSuspension(sesion),
        [
          "Versión del programa",
          nombreDelPrograma(sesion, ({ f_aprobacion }) => ` (aprobada el ${fechaPe(f_aprobacion)})`),
        ],
        ...(acelerado
          ? [
              [
                `Programa acelerado (${cita(proyecto, "RLGCP 207", "RLCE 203")})`,
                `${acelerado.cod} (aprobado el ${fechaPe(acelerado.f_aprobacion)}): solo control del avance reprogramado`,
              ] as const,
            ]
          : []),
      ],
      proyecto,
    ),
  );
}

// ——— El avance de cada mes ———

interface Avance {
  p: FilaCalendario;
  /**
   * Null when there is no indicator for that month; it is then not a number to compare with 80 %.
   */
  ia: number | null;
}

const avanceDe = (vigente: number | null) => {
  // Shares are taken over the current direct cost: 50 accumulated over 100 gives 0.5. A cost of
  // null or 0, or an accumulated value that is not a number, yields null and so avoids dividing by
  // zero.
  const parte = (acumulado: unknown) =>
    porcentaje(vigente && typeof acumulado === "number" ? acumulado / vigente : null);
  return columnas<Avance>(
    ["Per.", ({ p }) => p.per, TEXTO],
    ["Mes", ({ p }) => p.mes, TEXTO],
    ["CD programado", ({ p }) => p.cdp, CIFRA],
    ["Prog. acumulado", ({ p }) => p.cdpa, CIFRA],
    ["% prog. acum.", ({ p }) => p.cdpa, parte],
    ["CD valorizado", ({ p }) => p.cde, CIFRA],
    ["Valoriz. acumulado", ({ p }) => p.cdea, CIFRA],
    ["% valoriz. acum.", ({ p }) => p.cdea, parte],
    ["IA (valoriz. ÷ prog.)", ({ ia }) => porcentaje(ia), String],
    ["GG", ({ p }) => p.gg, CIFRA],
    ["Utilidad", ({ p }) => p.ut, CIFRA],
  );
};

/** Con esto termina el calendario valorizado. */
export function anexoCalendario(sesion: Lectura, r: ResultadoMotor, np: number): string {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  const indicadores = indicadores80(sesion, r);
  // Indicators are matched to months by position, so both lists must follow the same order from
  // the first period.
  const filas = r.calendario.slice(0, np).map((p, i) => ({ p, ia: indicadores[i]?.ia ?? null }));
  const tabla = lista(avanceDe(numero(r.presupuesto.vigente.cd)), filas, {
    // The row gets its mark from the same index that it prints, so figure and mark cannot
    // disagree.
    deFila: ({ ia }) => (estaBajo80(ia) ? "rev" : ""),
  });
  // The note has to name the base chosen in the project, since the index is a ratio between
  // accumulated amounts on that base.
  const base = rotuloBase80(base80De(proyecto));
  return (
    seccion(
      "Avance programado y valorizado (acumulados)",
      cabeceraContractual(sesion, r) +
        tabla +
        nota(
          `IA: valorizado acumulado ÷ programado acumulado (${base}) del programa vigente. Si es menor que 80 %, el supervisor ordena ${ordenAcelerado(proyecto)}. ${notaAcumulado(sesion)}`.trim(),
        ),
      "salto",
    ) + curvaS(sesion, r, np)
  );
}

// ——— El calendario por partida ———

export const notaCaov = ({ prog_reparto }: Proyecto, filas: readonly FilaCaov[]): string =>
  conImpuesto(
    `${sinProgramar(filas)}Montos del programa vigente (tabla Programación valorizada). GG y utilidad proporcionales al costo directo del contrato vigente; GG, utilidad e IGV se distribuyen por diferencia de acumulados redondeados al céntimo; el GG del desagregado puede repartirse de otra forma según las bases. Cada tramo se reparte ${prog_reparto === "Por días calendario" ? "según los días calendario de cada mes" : "en cuotas iguales"}.`,
  );

/**
 * Limits how many items are named; the amount in the sentence still covers all the ones that are
 * missing. With 7, five are listed and the text ends with "y 2 partidas más".
 */
const NOMBRADAS = 5;

/** Lo que un mayor metrado agregó al contrato y ningún mes tiene: los meses no suman el parcial. */
function sinProgramar(filas: readonly FilaCaov[]): string {
  const faltan = filas.flatMap(({ item, mvig, montos }) => {
    // An item of 100 whose months add up to 90 leaves 10 to report. The difference may also be
    // negative, when the months exceed the item, hence the absolute value below.
    const falta = importeVisible((mvig ?? 0) - montos.reduce((suma, monto) => suma + monto, 0));
    return Math.abs(falta) > UN_CENTIMO ? [{ item, falta }] : [];
  });
  if (faltan.length === 0) return "";
  const partidas = faltan.slice(0, NOMBRADAS).map(({ item, falta }) => `${item}: ${n4(falta)}`);
  const resto = faltan.length > NOMBRADAS ? ` y ${faltan.length - NOMBRADAS} partidas más` : "";
  // Ends with a space because the fixed text of the note follows directly; with nothing missing
  // the function returns an empty string and the note starts clean.
  return `El programa no reparte ${n4(sumaVisible(faltan.map(({ falta }) => falta)))} del costo directo vigente (${partidas.join("; ")}${resto}): los porcentajes son de lo programado. `;
}
/**
 * Sits between one and two cents: a rounding difference of 0.01 is accepted and 0.02 is reported,
 * without depending on the exact binary value of either.
 */
const UN_CENTIMO = 0.015;

/** Una modificación también cambia lo programado en los meses que ya se cerraron; vacía si no lo hizo. */
export function notaCerrados({ calendario }: ResultadoMotor, filas: readonly FilaCaov[]): string {
  // Adds up the months of the programme as it stands now, to set them against what the closed
  // periods kept.
  const { montos } = sumas(filas, calendario.length);
  // A closed month is listed when its stored cost and the present sum differ once rounded: with
  // 500 stored and 520 now, it appears with its 500. Months without a numeric cost are skipped, as
  // there is nothing to compare.
  const otros = calendario.flatMap(({ estado, mes, cdp }, i) =>
    estado === "Cerrado" && numero(cdp) !== null && importeVisible(numero(cdp)! - montos[i]!) !== 0
      ? `${mes}: ${n4(cdp)}`
      : [],
  );
  return otros.length === 0
    ? ""
    : `En los demás informes, los meses cerrados conservan el costo directo que se programó en ellos antes de las últimas modificaciones (${otros.join("; ")}).`;
}

/** Los rótulos de las tasas del pie. */
export const rotulosPie = ({ ggR, utR }: PieCaov, igv: number | null) => ({
  gg: `Gastos generales (${porcentaje(ggR)} del CD)`,
  ut: `Utilidad (${porcentaje(utR)} del CD)`,
  igv: `${etiquetaImpuesto()} (${porcentaje(igv ?? 0, 0)})`,
});

/**
 * Each column is added on its own, and a missing amount counts as 0. The result has exactly `np`
 * months, so passing 0 gives just the total of the items. Title rows, the closed-month note and
 * the foot share it.
 */
const sumas = (filas: readonly FilaCaov[], np: number) => ({
  mvig: sumaVisible(filas.map(({ mvig }) => mvig ?? 0)),
  montos: Array.from({ length: np }, (_, i) => sumaVisible(filas.map(({ montos }) => montos[i] ?? 0))),
});

/** Una partida, o lo que va en su lugar, con lo de cada mes. */
interface Impresa {
  /**
   * A row carries either `fila` or `franja`. `cols` is present in both cases and must hold the
   * months in the same order as the headings.
   */
  fila?: FilaCaov;
  franja?: Franja;
  cols: readonly string[];
}

/**
 * Band rows have no `fila`, so these cells come out undefined for them and the band supplies its
 * own content.
 */
const PARTIDAS = columnas<Impresa>(
  ["Ítem", ({ fila }) => fila?.item, TEXTO],
  ["Partida", ({ fila }) => fila?.desc, { ...conAncho("min-width:110pt"), pt: 120 }],
  ["Und.", ({ fila }) => fila?.und, TEXTO],
  ["Metrado", ({ fila }) => fila?.cvig, CIFRA],
  ["P.U.", ({ fila }) => fila?.pu, CIFRA],
  ["Parcial", ({ fila }) => fila?.mvig, CIFRA],
);

export function pdfCaov(sesion: Lectura, r: ResultadoMotor, np: number): string {
  const proyecto: Proyecto = proyectoDe(sesion) ?? {};
  // Computed once and passed to the notes, the titles and the foot, so that they all speak of the
  // same distribution.
  const caov = filasCaov(sesion, r, np);
  const titulos = titulosDe(sesion.db.listado("partidas"), todosSubpresupuestos(sesion));
  const termino = texto(r.config.fin);
  // Una obra atrasada valoriza hasta fin de mes; su programa acaba con el plazo.
  const meses = r.calendario
    .slice(0, np)
    .map(mes =>
      termino && texto(mes.ini) <= termino && texto(mes.fin) > termino ? { ...mes, fin: termino } : mes,
    );
  // Titles are inserted among the items, and `extra` gives each one the sums of the rows beneath
  // it, which is why a title can be read with the same fields as an item.
  const filas = conTitulos(caov, titulos, { extra: debajo => sumas(debajo, np) }).map((fila): Impresa => {
    const { item, desc, mvig, montos } = fila as FilaCaov;
    // Zeros are left blank so that the months with work stand out in a wide table.
    const cols = montos.map(monto => (monto === 0 ? "" : n4(monto)));
    // `_tipo` exists on titles and not on items; this check decides whether the row prints through
    // the fixed columns or as a band.
    if (!("_tipo" in fila)) return { fila, cols };
    const franja = { clase: "tit", antes: [textos(item)], rotulo: esc(desc), despues: [num(mvig)] };
    return { franja: new Franja(franja), cols };
  });

  return [
    cabeceraContractual(sesion, r),
    nota(notaCaov(proyecto, caov)),
    nota(notaCerrados(r, caov)),
    listaAncha<Impresa>({
      fijas: PARTIDAS,
      cols: columnas<Impresa>(
        ...meses.map(({ mes, ini, fin }, i) => {
          const bajo = `<br><small>${fechaPe(ini)}–<br>${fechaPe(fin)}</small>`;
          // The cells are already formatted text, so the column passes them through `String`
          // instead of formatting them again.
          return [mes, ({ cols }: Impresa) => cols[i], { ...cifraCon(String), bajo }] as const;
        }),
      ),
      filas: [...filas, ...filasPie(sesion, caov, np, r)],
      franja: ({ franja }) => franja,
      rotulo: rotuloBloques(
        meses.map(({ mes }) => mes),
        "Meses",
        "Mes",
      ),
    }),
    curvaS(sesion, r, np),
    nota(notaAcumulado(sesion)),
  ].join("");
}

function filasPie(sesion: Lectura, caov: readonly FilaCaov[], np: number, r: ResultadoMotor): Impresa[] {
  const igv = numero(proyectoDe(sesion)?.igv);
  // A missing rate is calculated as 0, and the label receives the same value, so amount and
  // percentage agree.
  const pie = pieCaov(caov, np, basesDelContrato(r), igv ?? 0, acumuladoReprogramado(sesion, r));
  const { totM, ajusteM, acumM, totalObra } = pie;
  const rotulos = rotulosPie(pie, igv);
  // Percentages are over the total of the whole work, not over the month. When that total is 0
  // they become null, as happens with no programmed items.
  const parte = (montos: readonly number[]) =>
    montos.map(monto => porcentaje(totalObra === 0 ? null : monto / totalObra));
  const importes = (montos: readonly number[]) => montos.map(monto => n4(monto));
  const linea = (rotulo: string, cols: readonly string[], clase = "", parcial = ""): Impresa => {
    // Del costo directo al total, en una sola hoja.
    const franja = { clase, estilo: "break-before:avoid", rotulo: esc(rotulo), despues: [celda(parcial)] };
    return { franja: new Franja(franja), cols };
  };
  // The direct cost is the one line that fills the partial column, with the sum of the items; the
  // others leave that cell empty. The order follows the calculation: costs, subtotal, tax, total,
  // then accumulated values.
  return [
    linea("Costo directo", importes(pie.cdM), "tot", n4(sumas(caov, 0).mvig)),
    linea(rotulos.gg, importes(pie.ggM)),
    linea(rotulos.ut, importes(pie.utM)),
    linea("Subtotal", importes(pie.subM), "tot"),
    linea(rotulos.igv, importes(pie.igvM)),
    linea("Total del mes", importes(totM), "tot"),
    ...(ajusteM.some(monto => monto !== 0) ? [linea(AJUSTE_REPROGRAMADO, importes(ajusteM))] : []),
    linea("Total acumulado", importes(acumM)),
    linea("% del mes", parte(totM)),
    linea("% acumulado", parte(acumM)),
  ];
}
