// El resumen de cotizaciones por recurso: el promedio, la menor, el flete y el precio adoptado.
import "./presupuesto.css";
import type { Vistas } from "../../../respuestas";
import { Bloque } from "../../kit/Bloque";
import { numeroOGuion, pctOGuion } from "../../nucleo/formato";
import { claseEstado } from "../../nucleo/palabras";

/**
 * The row type is taken from the server response of the cotizaciones view, so a field renamed
 * there fails to compile here.
 */
interface PropsResumen {
  /** Las cotizaciones de cada recurso y el precio que su regla toma de ellas. */
  resumen: Vistas["cotizaciones"]["resumen"];
  /**
   * Goes only to the block heading; the amounts in the table are shown without a symbol.
   */
  simbolo: string;
}

/**
 * Draws the figures as they arrive, with no calculation of its own: averages, minimum and adopted
 * price come already worked out. The message for an empty table spans 11 columns, the number of
 * headings, and has to change along with them if a column is added or removed.
 */
export function ResumenCotizaciones({ resumen, simbolo }: PropsResumen) {
  // A resource is left out only if it has no quotations and its state is "OK". With n 0 and
  // another state it stays, since its price needs attention; with n 3 it stays whatever its state.
  // The emptiness message depends on this list and not on resumen, which may hold only hidden
  // rows.
  const visibles = resumen.filter(({ n, est }) => n > 0 || est !== "OK");
  return (
    <Bloque titulo="Resumen por recurso" simbolo={simbolo}>
      <div className="desborde">
        <table className="tabla resumen-cotizaciones">
          <thead>
            <tr>
              <th>Código</th>
              <th>Recurso</th>
              <th className="num">Cot.</th>
              <th className="num">Promedio</th>
              <th className="num">Menor</th>
              <th>Regla</th>
              <th className="num">Flete</th>
              <th className="num">Adoptado</th>
              <th className="num">Actual</th>
              <th className="num">Incidencia</th>
              <th>Estado</th>
            </tr>
          </thead>
          <tbody>
            {visibles.map(recurso => (
              <tr key={recurso.id}>
                <td className="justa">{recurso.cod}</td>
                <td>{recurso.desc}</td>
                <td className="num">{recurso.n}</td>
                <td className="num">{numeroOGuion(recurso.promedio)}</td>
                <td className="num">{numeroOGuion(recurso.menor)}</td>
                <td>{recurso.regla}</td>
                <td className="num">{numeroOGuion(recurso.flete)}</td>
                <td className="num">{numeroOGuion(recurso.adoptado)}</td>
                <td className="num">{numeroOGuion(recurso.actual)}</td>
                <td className="num">{pctOGuion(recurso.inc)}</td>
                <td className={claseEstado(recurso.est)}>{recurso.est}</td>
              </tr>
            ))}
            {visibles.length === 0 && (
              <tr>
                <td colSpan={11}>
                  Aquí se comparan los recursos que tienen cotizaciones o un precio por revisar.
                </td>
              </tr>
            )}
          </tbody>
        </table>
      </div>
    </Bloque>
  );
}
