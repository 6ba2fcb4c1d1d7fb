// Importar metrados de Excel: en qué hoja, fila de encabezados y columnas está cada dato.
import type { ColumnaPlanilla, MapeoColumnas } from "@marevia/shared/metrados/metrados-importar";
import { Boton } from "../../../kit/Boton";
import { type FuentePlanilla, letraColumna } from "./destinos";

/**
 * What the user has settled about the sheet. The parent owns it, and this step only proposes
 * changes through its callbacks.
 */
export interface HojaElegida {
  hoja: string;
  /**
   * Counts from 1, as the spreadsheet shows it; it is converted to a base of 0 when the request is
   * built.
   */
  fila: number;
  /**
   * Column indexes from 0 for each field. A field without a column is absent from the object.
   */
  mapeo: MapeoColumnas;
}

/**
 * The order here is the order of the selectors on screen.
 */
const CAMPOS: readonly (readonly [ColumnaPlanilla, string])[] = [
  ["item", "Ítem"],
  ["desc", "Descripción"],
  ["und", "Unidad"],
  ["n", "N° veces"],
  ["l", "Largo"],
  ["a", "Ancho"],
  ["h", "Alto"],
  ["cantidad", "Cantidad"],
  ["factor", "Factor"],
  ["parcial", "Parcial (control)"],
  ["total", "Total (control)"],
];
/**
 * Keeps a useful number of columns on offer when little or nothing is mapped yet.
 */
const MIN_COLUMNAS = 12;

interface PropsColumnas {
  fuente: FuentePlanilla;
  elegida: HojaElegida;
  /** Los títulos de la hoja, cuando ya se revisó. */
  encabezados?: readonly string[];
  alElegirHoja: (hoja: string) => void;
  /**
   * Receives only what changes; the parent merges it with the rest and discards the revision.
   */
  alCambiar: (cambio: Partial<HojaElegida>) => void;
  revisar: () => unknown;
  ocupado: boolean;
}

export function PasoColumnas(props: PropsColumnas) {
  const { fuente, elegida, encabezados, alElegirHoja, alCambiar, revisar, ocupado } = props;
  const { hoja, fila, mapeo } = elegida;
  // Decides only which note is shown. It looks at what the reading found in this sheet, so it does
  // not change when the user edits the row or the columns.
  const detectada = fuente.hojas.find(({ nombre }) => nombre === hoja)?.encabezado;
  // Offers at least 12 columns, or one beyond the highest one mapped: with a field at index 14 the
  // length is 16, covering indexes 0 to 15. The titles are added to the letters once a revision
  // has brought them.
  const columnas = Array.from(
    { length: Math.max(MIN_COLUMNAS, ...Object.values(mapeo).map(i => i + 2)) },
    (_, i) => letraColumna(i) + (encabezados?.[i] ? ` · ${encabezados[i]}` : ""),
  );
  const mapear = (campo: ColumnaPlanilla, columna: string) => {
    // Takes the field out first, so choosing «—» leaves no key behind instead of an undefined one.
    const { [campo]: _, ...resto } = mapeo;
    // The empty value is checked before converting because Number("") is 0, which would map the
    // field to the first column.
    alCambiar({ mapeo: columna === "" ? resto : { ...resto, [campo]: Number(columna) } });
  };
  return (
    <section className="imp-paso">
      <h3>2. Columnas</h3>
      <p className="bloque-nota">
        {detectada
          ? "Detectada automáticamente. Cambie una columna si la planilla usa otro nombre u orden."
          : "Indique la fila y las columnas."}
      </p>
      <div className="imp-columnas">
        {fuente.hojas.length > 1 && (
          <label>
            Hoja
            <select value={hoja} onChange={evento => alElegirHoja(evento.target.value)}>
              {fuente.hojas.map(({ nombre, filas }) => (
                <option key={nombre} value={nombre}>
                  {nombre} ({filas} filas)
                </option>
              ))}
            </select>
          </label>
        )}
        <label>
          Fila de encabezados
          <input
            type="number"
            min={1}
            value={fila}
            onChange={evento =>
              alCambiar({ fila: Math.max(1, Math.trunc(Number(evento.target.value)) || 1) })
            }
          />
        </label>
        {CAMPOS.map(([campo, rotulo]) => (
          <label key={campo}>
            {rotulo}
            <select value={mapeo[campo] ?? ""} onChange={evento => mapear(campo, evento.target.value)}>
              <option value="">—</option>
              {columnas.map((columna, i) => (
                <option key={columna} value={i}>
                  {columna}
                </option>
              ))}
            </select>
          </label>
        ))}
      </div>
      <Boton variante="primario" disabled={ocupado} onClick={revisar}>
        Revisar
      </Boton>
    </section>
  );
}
