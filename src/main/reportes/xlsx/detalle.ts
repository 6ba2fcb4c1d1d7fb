// El detalle de un presupuesto como hoja: metrado por precio en cada partida y subtotales en cada título.
import type { DetallePresupuesto } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { numero } from "../../servicios/filas";
import { fx, productoVisible } from "./basico";
import type { CeldaFormula, Hoja, Libro } from "./documento";
import { type ColumnaHoja, hoja, PRIMERA } from "./hoja";

export const COLS_DET: readonly ColumnaHoja[] = [
  { clave: "item", titulo: "Ítem", ancho: 11 },
  { clave: "desc", titulo: "Descripción", ancho: 54 },
  { clave: "und", titulo: "Und.", ancho: 7 },
  { clave: "met", titulo: "Metrado", ancho: 13, tipo: "num" },
  { clave: "pu", titulo: "Precio unitario", ancho: 13, tipo: "num" },
  { clave: "parc", titulo: "Parcial", ancho: 15, tipo: "num" },
];

export type FilaDetalle = Pick<DetallePresupuesto, "item" | "desc" | "und"> & {
  /** "subp" encabeza las partidas de un subpresupuesto. */
  clase: "subp" | "titulo" | "partida";
  /** Profundidad del ítem: los títulos interiores se ven más claros. */
  _nivel?: number;
  met: unknown;
  pu: unknown;
  parc: unknown;
};

/** Las filas del presupuesto que llevan número de ítem. */
export const filasDetalle = (
  detalle: readonly DetallePresupuesto[],
  /** "Título" o "Partida" por el id de cada partida. */
  tipos: ReadonlyMap<string, string>,
): (FilaDetalle & { id: string })[] =>
  detalle
    .filter(({ item }) => item !== "")
    .map(fila => ({
      ...fila,
      clase: tipos.get(fila.id) === "Título" ? "titulo" : "partida",
      _nivel: fila.item.split(".").length,
    }));

/** Las fórmulas de la columna Parcial, por posición. Los títulos se resuelven de dentro hacia fuera. */
function detalleConFormulas(
  filas: readonly FilaDetalle[],
  primera = PRIMERA,
): ReadonlyMap<number, CeldaFormula> {
  const formulas = new Map<number, CeldaFormula>();
  const conSubtotal = new Set<number>();
  for (let i = filas.length - 1; i >= 0; i--) {
    const { clase, item, met, pu, parc } = filas[i]!;
    if (!esNumeroFinito(parc)) continue;
    const n = primera + i;
    if (clase === "partida") {
      if (esNumeroFinito(met) && esNumeroFinito(pu) && productoVisible(met, pu) === parc)
        formulas.set(i, fx(`ROUND(D${n}*E${n},2)`, parc));
      continue;
    }
    let fin = i + 1;
    let suma = 0;
    for (; fin < filas.length; fin++) {
      const fila = filas[fin]!;
      if (fila.clase === "subp" || (clase === "titulo" && !fila.item.startsWith(`${item}.`))) break;
      if (!conSubtotal.has(fin)) suma += numero(fila.parc) ?? 0;
    }
    if (fin === i + 1 || Math.abs(parc - r2(suma)) >= 0.005) continue;
    formulas.set(i, fx(`SUBTOTAL(9,F${n + 1}:F${primera + fin - 1})`, parc));
    conSubtotal.add(i);
  }
  return formulas;
}

interface HojaDetalle {
  hoja: Hoja;
  ultima: number;
  /** La fórmula del costo directo al pie; null si un título con un importe suelto la haría sumar de más. */
  formulaCd(cd: unknown): string | null;
}

export function hojaDetalle(
  libro: Libro,
  nombre: string,
  titulo: string,
  ident: string,
  filas: readonly FilaDetalle[],
  columnas = COLS_DET,
): HojaDetalle {
  const formulas = detalleConFormulas(filas);
  const ultima = PRIMERA - 1 + filas.length;
  const sumadas = filas.filter(({ clase }, i) => clase === "partida" || !formulas.has(i));
  const suma = sumadas.reduce((total, { parc }) => total + (numero(parc) ?? 0), 0);
  return {
    hoja: hoja(libro, nombre, titulo, ident, columnas, filas, {
      titulos: ({ clase }) => clase !== "partida",
      formulaFila: (_, n) => {
        const parc = formulas.get(n - PRIMERA);
        return parc ? { parc } : {};
      },
    }),
    ultima,
    formulaCd(cd) {
      if (typeof cd !== "number" || Math.abs(cd - r2(suma)) >= 0.005) return null;
      return filas.length > 0 ? `SUBTOTAL(9,F${PRIMERA}:F${ultima})` : "0";
    },
  };
}
