// Lo que va bajo la grilla: si las partes suman el presupuesto, y los adicionales que no entran en él.

import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { Bloque } from "../../../kit/Bloque";
import { Insignia } from "../../../kit/Insignia";
import { numeroOGuion, pctOGuion, textoConteo } from "../../../nucleo/formato";
import { claseEstado } from "../../../nucleo/palabras";
import { useTextoRegimen } from "../../../nucleo/permisos";
import { unirPartes } from "../textos";
import type { AdicionalHeredado, DatosSubpresupuestos, PresupuestoPropio } from "./datos";

/**
 * Compares the sum of the subbudgets with the direct cost of the budget. The figures and the
 * cuadra flag come ready in datos; nothing is added up here.
 */
function HojaResumenGeneral({ datos }: { datos: DatosSubpresupuestos }) {
  const { sumaCd, cd, sinSubp, pie, cuadra } = datos;
  // Matching totals are not enough: with cuadra true but sinSubp.n at 3, the badge still says
  // "Revisar" and the table gains a row with those 3 items and their cost. Both conditions must
  // hold for the green badge.
  const bien = cuadra && sinSubp.n === 0;
  return (
    <Bloque
      titulo="Hoja resumen general"
      extra={
        bien ? <Insignia texto="Cuadra con el presupuesto" clase="est-ok" /> : <Insignia texto="Revisar" />
      }
    >
      <table className="tabla tabla-corta">
        <tbody>
          <tr>
            <td>Suma de los subpresupuestos (costo directo)</td>
            <td className="num">{numeroOGuion(sumaCd)}</td>
          </tr>
          <tr>
            <td>Costo directo del presupuesto</td>
            <td className="num">{numeroOGuion(cd)}</td>
          </tr>
          {sinSubp.n > 0 && (
            <tr className="est-rev">
              <td>Partidas sin subpresupuesto</td>
              <td className="num">
                {sinSubp.n} ({numeroOGuion(sinSubp.cd)})
              </td>
            </tr>
          )}
          {pie && (
            <tr className="total">
              <td>Presupuesto total (pie general)</td>
              <td className="num">{numeroOGuion(pie.tot)}</td>
            </tr>
          )}
        </tbody>
      </table>
      <p className="bloque-nota">
        Asigne o cambie el subpresupuesto de las partidas en Partidas y APU (columna Subpresupuesto o «Asignar
        a subpresupuesto»). Los títulos suman solo las partidas de su subpresupuesto.
      </p>
    </Bloque>
  );
}

/**
 * One table row for each additional budget. Its cells must stay in the same order as the ten
 * headings in PresupuestosAdicionales, because nothing else ties them together.
 */
const FilaPropio = ({ propio }: { propio: PresupuestoPropio }) => {
  const { doc, tipo, aprobado, cod, formula, ggPct, est } = propio;
  // unirPartes drops empty parts, so an additional that is not approved passes false and shows
  // just its document and type, as in "AD-01 · Adicional", while an approved one ends in "·
  // aprobado". The percentage beside GG is left out only when ggPct is null; a 0 is still written,
  // since the test is against null and not for truthiness.
  return (
    <tr>
      <td>{unirPartes(doc, tipo, aprobado && "aprobado")}</td>
      <td>{unirPartes(cod, formula)}</td>
      <td className="num">{numeroOGuion(propio.cd)}</td>
      <td className="num">{numeroOGuion(propio.ggFijos)}</td>
      <td className="num">{numeroOGuion(propio.ggVariables)}</td>
      <td className="num">
        {numeroOGuion(propio.gg)}
        {ggPct !== null && ` (${pctOGuion(ggPct)})`}
      </td>
      <td className="num">{numeroOGuion(propio.ut)}</td>
      <td className="num">{numeroOGuion(propio.igv)}</td>
      <td className="num">{numeroOGuion(propio.tot)}</td>
      <td className={claseEstado(est)}>{est}</td>
    </tr>
  );
};

/**
 * Expects a list that is not empty, which ResumenDivision checks before mounting it; otherwise the
 * headings would stand over an empty table. Rows are keyed by cod, so each code has to be unique
 * within the list.
 */
function PresupuestosAdicionales({ adicionales }: { adicionales: readonly PresupuestoPropio[] }) {
  // Being a hook, it has to run on every render at the top of the component. The function it
  // returns is then used inside the note, where it receives the two alternative regulation
  // references.
  const segunRegimen = useTextoRegimen();
  return (
    <Bloque titulo="Presupuestos adicionales (fuera del presupuesto del expediente)">
      <div className="desborde">
        <table className="tabla adicionales">
          <thead>
            <tr>
              <th>Documento</th>
              <th>Subpresupuesto</th>
              <th className="num">CD</th>
              <th className="num">GG fijos</th>
              <th className="num">GG variables</th>
              <th className="num">GG</th>
              <th className="num">Utilidad</th>
              <th className="num">{etiquetaImpuesto()}</th>
              <th className="num">Total</th>
              <th>Estado</th>
            </tr>
          </thead>
          <tbody>
            {adicionales.map(propio => (
              <FilaPropio key={propio.cod} propio={propio} />
            ))}
          </tbody>
        </table>
      </div>
      <p className="bloque-nota">
        Las partidas del adicional se registran en Partidas y APU con su subpresupuesto, sus gastos generales
        fijos y variables en la pantalla Gastos generales (elija ahí el adicional en el selector
        «Presupuesto») y el plazo del adicional en Documentos de modificación. Utilidad: la del presupuesto
        ofertado ({segunRegimen("RLGCP 196.1", "RLCE 205.9")}). «Aprobar adicional» las pasa a Contrato y a
        Modificaciones con el PU de su APU y su GG propio.
      </p>
    </Bloque>
  );
}

/**
 * Builds the text for one inherited additional: the document, then its row count and total in
 * parentheses. Both word forms are passed to textoConteo because the count may be one or several.
 * The results are later joined with " · " into a single sentence, so this text carries no closing
 * punctuation.
 */
const textoHeredado = ({ doc, partidas, total }: AdicionalHeredado): string =>
  `${doc} (${textoConteo(partidas, "fila", "filas")}, total ${numeroOGuion(total)})`;

/**
 * The three blocks depend on separate conditions. A work without an active division can still show
 * its additionals, and inherited ones appear whether or not there are others. When none applies,
 * the fragment renders nothing under the grid.
 */
export const ResumenDivision = ({ datos }: { datos: DatosSubpresupuestos }) => (
  <>
    {datos.activo && <HojaResumenGeneral datos={datos} />}
    {datos.adicionales.length > 0 && <PresupuestosAdicionales adicionales={datos.adicionales} />}
    {datos.heredados.length > 0 && (
      <Bloque titulo="Adicionales heredados (migración)">
        <p className="bloque-nota">
          {datos.heredados.map(textoHeredado).join(" · ")}: sus partidas tienen el PU escrito en Contrato, sin
          APU ni desagregado de gastos generales propio, y conservan sus valores.
        </p>
      </Bloque>
    )}
  </>
);
