// Lo valorizado de cada partida, bajo los títulos del presupuesto.

import { conTitulos, type Titulo } from "@marevia/shared/metrados/agrupar";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { useMemo } from "react";
import { COLUMNAS_FIJAS, columnasPartida } from "../../../kit/columnas-partida";
import { EstadoVacio } from "../../../kit/Insignia";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { claseFilaTitulo } from "../../../textos/filas";
import type { HojaValorizacion } from "./datos";

/**
 * Item rows and title rows share this type. Title rows lack most figures, so everything except id
 * is optional.
 */
type Linea = { id: string; _nivel?: number; _tipo?: string } & Partial<HojaValorizacion["lineas"][number]>;

/**
 * The amounts that conTitulos adds up for each title. Quantities and unit prices are left out
 * because items under one title may use different units.
 */
const SUMAS = ["mvig", "m_ant", "m_act", "m_acum"] as const;

/**
 * resto is spread last, so it overrides the defaults: amounts get a width of 104 and other figures
 * 88, but the "%" column sets its own format and 74.
 */
const cifra = (
  grupo: string,
  titulo: string,
  campo: keyof Linea & string,
  resto: Partial<ColumnaTramos<Linea>> = {},
): ColumnaTramos<Linea> => ({
  grupo,
  titulo,
  campo,
  formato: "num",
  ancho: titulo === "Monto" ? 104 : 88,
  ...resto,
});
const DEL_PERIODO = { clase: "tramos-periodo" };

const COLUMNAS: readonly ColumnaTramos<Linea>[] = [
  ...columnasPartida<Linea>(),
  cifra("Contrato vigente", "Cantidad", "cvig"),
  cifra("Contrato vigente", "PU", "pu"),
  cifra("Contrato vigente", "Monto", "mvig"),
  cifra("Anterior", "Cantidad", "cant_ant"),
  cifra("Anterior", "Monto", "m_ant"),
  cifra("Del período", "Cantidad", "cant_act", DEL_PERIODO),
  cifra("Del período", "Monto", "m_act", DEL_PERIODO),
  cifra("Acumulado", "Cantidad", "cant_acum"),
  cifra("Acumulado", "Monto", "m_acum"),
  cifra("Acumulado", "%", "pav", { formato: "pct", dec: 1, ancho: 74 }),
  cifra("Saldo", "Cantidad", "saldo"),
  { titulo: "Estado", campo: "est", formato: "estado", texto: ({ est }) => est ?? "", ancho: 150 },
];

/** El avance de un título, por montos. */
const avanceTitulo = (acum: unknown, vigente: unknown) =>
  esNumeroFinito(acum) && esNumeroFinito(vigente) && vigente !== 0 ? { pav: acum / vigente } : {};

/**
 * Puts each item under its title and completes the title rows with their progress. Amounts of 300
 * and 100 with 150 and 50 accumulated give a title of 400 and 200, so pav is 200 / 400 = 0.5. A
 * title whose amount is zero or not a finite number gets no pav. Item rows pass through unchanged.
 */
export function agruparLineas(lineas: HojaValorizacion["lineas"], titulos: readonly Titulo[]): Linea[] {
  const conId = lineas.map(linea => ({ ...linea, id: `l:${linea.cod}` }));
  // The presence of _tipo marks a title row; the items keep the pav they came with.
  return conTitulos(conId, titulos, { sumas: SUMAS }).map(fila =>
    "_tipo" in fila ? { ...fila, ...avanceTitulo(fila.m_acum, fila.mvig) } : fila,
  );
}

interface PropsTabla {
  hoja: HojaValorizacion;
  titulos: readonly Titulo[];
}

export function TablaLineas({ hoja, titulos }: PropsTabla) {
  const { lineas, totales } = hoja;
  // Must stay above the early return for empty lines, since React needs the same hooks to run on
  // every render.
  const filas = useMemo(() => agruparLineas(lineas, titulos), [lineas, titulos]);
  if (lineas.length === 0)
    return (
      <EstadoVacio titulo="Sin partidas aprobadas en el contrato">
        Apruebe el presupuesto como contrato y registre avances aprobados.
      </EstadoVacio>
    );
  // The totals come from the sheet instead of being summed from filas, where title rows would
  // count their items twice.
  const { mvig, m_ant, m_act, m_acum } = totales;
  return (
    <TablaTramos
      rotulo="Partidas valorizadas"
      columnas={COLUMNAS}
      filas={filas}
      fijas={COLUMNAS_FIJAS}
      claseFila={claseFilaTitulo}
      total={{ desc: "Totales", mvig, m_ant, m_act, m_acum }}
    />
  );
}
