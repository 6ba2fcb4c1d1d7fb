// Las partidas que entran en el cierre del período: cantidades y montos del mes y acumulados.
import { useMemo } from "react";
import { Bloque } from "../../../kit/Bloque";
import { COLUMNAS_FIJAS, columnasPartida } from "../../../kit/columnas-partida";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import type { DatosCierre } from "./datos";

type Detalle = DatosCierre["cierre"]["detalle"];
/**
 * The table works with rows that have a text id, which DetalleCierre adds to each detail line.
 */
type Fila = Detalle[number] & { id: string };

/**
 * Width depends on the title: those beginning with "Monto" get 134 and the others 124. Renaming a
 * column can therefore change its width.
 */
const cifra = (titulo: string, campo: keyof Fila & string, clase?: string): ColumnaTramos<Fila> => ({
  titulo,
  campo,
  formato: "num",
  ancho: titulo.startsWith("Monto") ? 134 : 124,
  clase,
});

const COLUMNAS: readonly ColumnaTramos<Fila>[] = [
  ...columnasPartida<Fila>(),
  cifra("Cant. vigente", "cvig"),
  cifra("PU", "pu"),
  cifra("Cant. período", "cper", "tramos-periodo"),
  cifra("Monto período", "mper", "tramos-periodo"),
  cifra("Cant. acumulada", "cacum"),
  cifra("Monto acumulado", "macum"),
];

export function DetalleCierre({ detalle, simbolo }: { detalle: Detalle; simbolo: string }) {
  // The id is the position in the list and replaces any id the line brings, since it is written
  // after the spread. The memo keeps the same rows until detalle changes.
  const filas = useMemo(() => detalle.map((fila, i): Fila => ({ ...fila, id: `${i}` })), [detalle]);
  // It comes after useMemo on purpose: returning earlier would change the number of hooks between
  // renders.
  if (filas.length === 0) return null;
  return (
    <Bloque titulo={`Detalle por partida (${filas.length})`} simbolo={simbolo}>
      <TablaTramos rotulo="Detalle por partida" columnas={COLUMNAS} filas={filas} fijas={COLUMNAS_FIJAS} />
    </Bloque>
  );
}
