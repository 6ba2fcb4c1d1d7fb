// El presupuesto detallado, con sus títulos y sus subpresupuestos.

import type { ReactNode } from "react";
import { CeldaNumero } from "../../../kit/Insignia";
import { type ColumnaTramos, TablaTramos } from "../../../kit/TablaTramos";
import { claseTituloItem } from "../../../textos/filas";
import { esElegible, esGrupo, type LineaDetalle } from "./agrupar-detalle";
import type { FilaDetalle } from "./datos";

/**
 * Indentation for each level below the first, taken from the dots in the item: "01" gets 0 px and
 * "01.02.03" gets 24.
 */
const SANGRIA_PX = 12;

/**
 * Wraps a cell writer so that group lines leave the column empty. The writer can then count on a
 * detail row and needs no check of its own.
 */
const dePartida = (escribir: (fila: FilaDetalle) => ReactNode) => (linea: LineaDetalle) =>
  esGrupo(linea) ? null : escribir(linea);

const importe = (titulo: string, campo: "met" | "pu", ancho: number): ColumnaTramos<LineaDetalle> => ({
  titulo,
  ancho,
  num: true,
  celda: dePartida(fila => <CeldaNumero v={fila[campo]} />),
});

/**
 * Group lines fill only the first and last columns; those in between go through `dePartida`.
 */
const COLUMNAS: readonly ColumnaTramos<LineaDetalle>[] = [
  {
    titulo: "Ítem",
    ancho: 88,
    celda: linea => (esGrupo(linea) ? `${linea.cod} · ${linea.desc}` : linea.item),
  },
  {
    titulo: "Descripción",
    ancho: 150,
    crecer: true,
    celda: dePartida(({ item, desc }) => (
      <div style={{ paddingLeft: (item.split(".").length - 1) * SANGRIA_PX }}>{desc}</div>
    )),
  },
  { titulo: "Und.", ancho: 50, celda: dePartida(({ und }) => und) },
  importe("Metrado", "met", 88),
  importe("Precio unitario", "pu", 104),
  {
    titulo: "Parcial",
    ancho: 124,
    num: true,
    // A group shows its direct cost in the column where items show their partial. For the group
    // without subpresupuesto that cost is null.
    celda: linea => <CeldaNumero v={esGrupo(linea) ? linea.cd : linea.parc} />,
  },
];

/**
 * Groups are ruled out first because they have no `tipo`.
 */
function claseLinea(linea: LineaDetalle): string | undefined {
  if (esGrupo(linea)) return "fila-grupo";
  return linea.tipo === "Título" ? claseTituloItem(linea.item) : undefined;
}
/**
 * A group's first cell covers every column but the last: 5 of 6, which leaves its cost under the
 * partial heading.
 */
const abarca = (linea: LineaDetalle) => (esGrupo(linea) ? COLUMNAS.length - 1 : 1);

interface PropsTabla {
  lineas: readonly LineaDetalle[];
  elegida: string | null;
  alElegir: (id: string) => void;
  vacio: ReactNode;
}

/**
 * The remaining props keep their names on the way down, so renaming one here breaks the link with
 * the inner table.
 */
export const TablaDetalle = ({ lineas, ...resto }: PropsTabla) => (
  <TablaTramos
    rotulo="Partidas del presupuesto"
    columnas={COLUMNAS}
    filas={lineas}
    claseFila={claseLinea}
    abarca={abarca}
    elegible={esElegible}
    {...resto}
  />
);
