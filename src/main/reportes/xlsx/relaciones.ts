// La relación de insumos y la lista de metrados: lo calculado, tal cual.
import { porTipoRecurso, sumar } from "@marevia/shared/metrados/agrupar";
import { porId } from "../../servicios/filas";
import { redondeoInsumos } from "../../servicios/presupuesto/subpresupuestos";
import { TITULOS_XLSX } from "../claves";
import { insumosVisibles } from "../importes";
import { fx } from "./basico";
import type { CtxLibro } from "./contexto";
import { type ColumnaHoja, hoja } from "./hoja";

/**
 * Writes two listings, one of resources with their cost and one of measurements, from the engine's
 * results and the stored tables. Each takes a fixed set of columns whose clave names the field
 * read from the row, then leaves the layout to hoja. The resource sheet also groups by type and
 * replaces group costs with live formulas, while the measurement sheet holds plain values.
 */
const COLUMNAS_INSUMOS: readonly ColumnaHoja[] = [
  { clave: "cod", titulo: "Código", ancho: 11 },
  { clave: "desc", titulo: "Recurso", ancho: 40 },
  { clave: "tipo", titulo: "Tipo", ancho: 13 },
  { clave: "und", titulo: "Und.", ancho: 7 },
  { clave: "iu", titulo: "IU", ancho: 6 },
  { clave: "cant", titulo: "Cantidad total", ancho: 14, tipo: "num" },
  { clave: "precio", titulo: "Precio", ancho: 12, tipo: "num" },
  { clave: "costo", titulo: "Costo total", ancho: 15, tipo: "num" },
  { clave: "inc", titulo: "Incidencia", ancho: 10, tipo: "pct" },
];

export function hojaInsumos({ libro, lectura, resultado, ident }: CtxLibro): void {
  const insumos = insumosVisibles(resultado());
  const porTipo = porTipoRecurso(insumos, {
    sumas: ["costo"],
    // The group's share is the sum of the shares of its resources.
    extra: suyos => ({ inc: sumar(suyos, "inc", false) }),
  });
  // The rounding rows go after the groups, as rows of their own.
  const filas = [...porTipo, ...redondeoInsumos(lectura, resultado())];
  hoja(libro, "Insumos", TITULOS_XLSX.insumos, ident, COLUMNAS_INSUMOS, filas, {
    totales: ["costo"],
    sangria: "desc",
    // Only rows with others beneath them get a formula. For a group on row 6 whose last row is 9,
    // with cost in column H, it is ROUND(SUBTOTAL(9,H7:H9),2). SUBTOTAL ignores other subtotals
    // within its range, so an outer one does not count the group twice.
    formulaFila: ({ costo }, fila, letra, ultima) => {
      if (ultima < 0 || typeof costo !== "number") return {};
      const columna = letra("costo");
      return { costo: fx(`ROUND(SUBTOTAL(9,${columna}${fila + 1}:${columna}${ultima}),2)`, costo) };
    },
  });
}

const COLUMNAS_METRADOS: readonly ColumnaHoja[] = [
  { clave: "ref", titulo: "Ref.", ancho: 8 },
  { clave: "par", titulo: "Partida", ancho: 10 },
  { clave: "elem", titulo: "Elemento / eje / frente", ancho: 30 },
  { clave: "metodo", titulo: "Método", ancho: 11 },
  { clave: "veces", titulo: "Veces", ancho: 8, tipo: "num" },
  { clave: "largo", titulo: "Largo", ancho: 10, tipo: "num" },
  { clave: "ancho", titulo: "Ancho / área inicial", ancho: 10, tipo: "num" },
  { clave: "alto", titulo: "Alto / área final", ancho: 10, tipo: "num" },
  { clave: "cdir", titulo: "Cantidad directa", ancho: 10, tipo: "num" },
  { clave: "peso", titulo: "kg/m", ancho: 9, tipo: "num3" },
  { clave: "oper", titulo: "Operación", ancho: 9 },
  { clave: "sust", titulo: "Plano / sustento", ancho: 18 },
  { clave: "metrado", titulo: "Metrado", ancho: 12, tipo: "num" },
  { clave: "und", titulo: "Und.", ancho: 7 },
  { clave: "est", titulo: "Estado", ancho: 24 },
];

export function hojaMetrados({ libro, lectura, resultado, ident }: CtxLibro): void {
  const calculados = porId(resultado().metrados);
  // The stored row is spread last, so its fields win over calculated ones of the same name. A row
  // without a calculated result still appears, with what was stored.
  const filas = lectura.db.listado("metrados").map(fila => ({ ...calculados.get(fila.id), ...fila }));
  hoja(libro, "Metrados", TITULOS_XLSX.metrados, ident, COLUMNAS_METRADOS, filas);
}
