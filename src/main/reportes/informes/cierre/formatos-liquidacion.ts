// Los formatos que sustentan el F-01, y cómo se imprimen.

import type { ResultadoMotor } from "@marevia/engine/tipos";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { cifra, f2 } from "@marevia/shared/texto/formato-num";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { cuadroF01 } from "../../../servicios/cierre/liquidacion-f01";
import type { LiquidacionF01 } from "../../../servicios/cierre/liquidacion-tipos";
import type { Lectura } from "../../../servicios/filas";
import { columnas, type Forma, Franja, lista, vacia } from "../../lista";
import { esc } from "../../pagina";
import { nota, seccion } from "../../piezas";
import { listaAncha, rotuloBloques } from "../../tabla-ancha";
import { formatoF12 } from "../contrato/formatos-adicionales";
import type { ColumnaFormato, FilaFormato, FormatoLiquidacion } from "../formatos-tipos";
import { formatoF05, formatoF13 } from "../indices/formatos-reajuste";
import { formatoF04 } from "../metrados/formatos-metrados";
import { formatoF02, formatoF03 } from "../presupuesto/formatos-costo";

/**
 * A caller that already holds the F-01 can pass it and avoid a second calculation. It has to come
 * from the same session, result and day, because formats 02, 05 and 12 receive it while the others
 * work from the session and result.
 */
export function formatosLiquidacion(
  sesion: Lectura,
  r: ResultadoMotor,
  hoy: string,
  f01: LiquidacionF01 = cuadroF01(sesion, r, hoy),
): FormatoLiquidacion[] {
  // An F-01 that does not apply gives an empty list, which htmlFormatos turns into empty text.
  if (!f01.aplica) return [];
  // This order is the printed order, and htmlFormatos gives the first format its page break. The
  // tax name is applied at the end, so the builders need not deal with it here.
  return [
    formatoF02(sesion, r, f01),
    formatoF03(sesion, r),
    formatoF04(sesion, r),
    formatoF05(sesion, r, f01),
    formatoF12(sesion, r, f01),
    formatoF13(sesion),
  ].map(conSuImpuesto);
}

/** Con el nombre del impuesto de su país. */
const conSuImpuesto = (formato: FormatoLiquidacion): FormatoLiquidacion => ({
  ...formato,
  filas: formato.filas.map(fila =>
    typeof fila.concepto === "string" ? { ...fila, concepto: conImpuesto(fila.concepto) } : fila,
  ),
  nota: conImpuesto(formato.nota),
});

// ——— Impresos ———

const siNumero = (valor: unknown, escribir: (x: number) => string): string =>
  typeof valor === "number" && Number.isFinite(valor) ? escribir(valor) : "—";

/**
 * The key is the column's tipo. A column without one never reaches this table, as contenido prints
 * its raw value.
 */
const ESCRIBIR: Record<NonNullable<ColumnaFormato["tipo"]>, (valor: unknown) => string> = {
  num: f2,
  // Three decimals are fixed, so 2.5 prints as 2.500; null, text, NaN and infinity print as a
  // dash.
  num3: valor => siNumero(valor, x => x.toFixed(3)),
  num4: valor => siNumero(valor, x => cifra(x, 2, 4)),
  // The ?? blanks only null and undefined, so a zero still prints as 0.
  int: valor => String(valor ?? ""),
  fecha: valor => fechaPe(valor) || "—",
};

/**
 * Dates have a tipo but are not figures, so they are left out of the numeric alignment together
 * with plain text columns.
 */
const esCifra = ({ tipo }: ColumnaFormato): boolean => tipo !== undefined && tipo !== "fecha";
/**
 * Escaping happens here, once, for typed and untyped values alike. The cells built from this text
 * are finished HTML, which is why the column definitions further on use String as their formatter.
 */
const contenido = ({ clave, tipo }: ColumnaFormato, fila: FilaFormato): string =>
  esc(tipo ? ESCRIBIR[tipo](fila[clave]) : (fila[clave] ?? ""));
const celda = (columna: ColumnaFormato, fila: FilaFormato): string => {
  const texto = contenido(columna, fila);
  // Two leading spaces in a text mark a sub-item: "  Acero" prints as "Acero" with 14pt of
  // padding. Figure columns ignore the mark and take the class n.
  const sangria = texto.startsWith("  ") ? ' style="padding-left:14pt"' : "";
  return `<td${esCifra(columna) ? ' class="n"' : sangria}>${texto.trimStart()}</td>`;
};
const SIN_DATOS = "Sin datos.";

export const htmlFormatos = (formatos: readonly FormatoLiquidacion[]): string =>
  formatos
    .map((formato, i) => {
      // One column flagged porPeriodo is enough to send the whole format to the wide table.
      const porPeriodo = formato.cols.some(columna => columna.porPeriodo);
      return seccion(
        formato.titulo,
        (porPeriodo ? tablaPorValorizacion(formato) : tablaSimple(formato)) + nota(formato.nota),
        // Empiezan en su hoja: la anterior termina con las firmas.
        i === 0 ? "salto" : porPeriodo ? "" : "bloque",
      );
    })
    .join("");

function tablaSimple({ cols, filas, total }: FormatoLiquidacion): string {
  // The spread makes a new object, and the cells below recognise the total row by identity with
  // it. _tot carries the same fact to deFila for the style. Without a total, pie stays undefined
  // and no closing row is added.
  const pie = total && { ...total, _tot: true };
  const titulos = columnas<FilaFormato>(
    ...cols.map(columna => {
      // El total solo lleva las columnas que suma.
      const suya = (fila: FilaFormato) =>
        fila === pie && !(columna.clave in fila) ? vacia() : celda(columna, fila);
      return [columna.titulo, suya, { clase: esCifra(columna) ? "n" : "", celda: String }] as const;
    }),
  );
  // The notice stands in for the rows only; a total, if there is one, still follows it.
  const impresas = filas.length > 0 ? filas : [new Franja({ rotulo: SIN_DATOS })];
  return lista(titulos, pie ? [...impresas, pie] : impresas, {
    clase: "compacta",
    deFila: ({ _tot }) => (_tot ? "tot" : ""),
  });
}

/** Lo que la descripción necesita para leerse en pocas líneas, en puntos. */
const ANCHO_DESC = { minimo: 110, previsto: 120 };

function formaAncha(columna: ColumnaFormato): Forma {
  // Only the description gets its own widths: a minimum for the browser and a larger expected
  // width in points passed along as pt.
  if (columna.clave === "desc")
    return { estilo: `min-width:${ANCHO_DESC.minimo}pt`, pt: ANCHO_DESC.previsto, celda: String };
  return { clase: esCifra(columna) ? "n env" : "", celda: String };
}

function tablaPorValorizacion({ cols, filas, total }: FormatoLiquidacion): string {
  // With no rows the table ends here, total included, unlike tablaSimple.
  if (filas.length === 0) return `<table><tbody><tr><td>${SIN_DATOS}</td></tr></tbody></table>`;
  // Needs at least one porPeriodo column, which htmlFormatos has checked; findIndex would
  // otherwise give -1 and spoil the slices. With five columns flagged at indexes 2 and 3, the
  // split is 0–1, 2–3 and 4. An unflagged column lying between two flagged ones travels with the
  // middle group.
  const primera = cols.findIndex(columna => columna.porPeriodo);
  const ultima = cols.findLastIndex(columna => columna.porPeriodo);
  const [fijas, porPeriodo, finales] = [
    cols.slice(0, primera),
    cols.slice(primera, ultima + 1),
    cols.slice(ultima + 1),
  ];
  const enLista = (cuales: readonly ColumnaFormato[]) =>
    columnas<FilaFormato>(
      ...cuales.map(columna => {
        const suya = (fila: FilaFormato) => celda(columna, fila);
        return [columna.titulo, suya, formaAncha(columna)] as const;
      }),
    );
  // The total goes in as one more row, marked by _tot. For the block labels each title is
  // shortened, so "Val. 3" becomes "N° 3".
  return listaAncha<FilaFormato>({
    fijas: enLista(fijas),
    cols: enLista(porPeriodo),
    finales: enLista(finales),
    filas: total ? [...filas, { ...total, _tot: true }] : filas,
    deFila: ({ _tot }) => (_tot ? "tot" : ""),
    rotulo: rotuloBloques(
      porPeriodo.map(({ titulo }) => titulo.replace("Val. ", "N° ")),
      "Valorizaciones",
      "Valorización",
    ),
  });
}
