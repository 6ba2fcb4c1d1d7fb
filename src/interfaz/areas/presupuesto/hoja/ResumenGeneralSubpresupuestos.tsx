// La hoja resumen general por subpresupuesto: costo directo, GG, utilidad, IGV y total, y si suman el de la obra.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { notaPiePropio } from "@marevia/shared/valorizacion/pie-subpresupuesto";
import { Bloque } from "../../../kit/Bloque";
import { CeldaNumero, Insignia } from "../../../kit/Insignia";
import { pctOGuion } from "../../../nucleo/formato";
import { type ClavePie, type PiePresupuesto, type ResumenSubpresupuestos, rotuloPie } from "./datos";

/**
 * Direct cost is missing because it has its own fixed column, next to its percentage. `satisfies`
 * checks each key against the footer keys and still keeps the exact tuple type.
 */
const REPARTIDOS = ["gg", "ut", "igv", "tot"] as const satisfies readonly ClavePie[];

/**
 * Takes a partial footer so that subpresupuesto rows, the row without one and the total can all
 * use it. Headings and cells come from the same list, which keeps them aligned when a key is added
 * or moved.
 */
const Repartidos = ({ pie }: { pie: Partial<PiePresupuesto> }) =>
  REPARTIDOS.map(clave => (
    <td key={clave} className="num">
      <CeldaNumero v={pie[clave]} />
    </td>
  ));

/**
 * Picks the note under the table. The text about sharing out the general footer applies only when
 * `pieMotor` is falsy and the mode is not the one by subpresupuesto; either condition alone leads
 * to the other note. The result still goes through `conImpuesto` before it is shown.
 */
function textoPie({ pieMotor, pieModo, sumaPies }: ResumenSubpresupuestos): string {
  if (!pieMotor && pieModo !== "Pie por subpresupuesto") {
    return "Pie general: el GG, la utilidad y el IGV del presupuesto se reparten por el costo directo de cada subpresupuesto (mayor residuo); la suma es el total del presupuesto al céntimo.";
  }
  // This branch depends on `sumaPies`, which the general note does not use.
  return notaPiePropio(sumaPies);
}

interface PropsResumenGeneral {
  subp: ResumenSubpresupuestos;
  simbolo: string;
}

/**
 * When `pie` is null, the four footer columns disappear together from the headings, the rows and
 * the total; hiding them in just one place would shift the table.
 */
export function ResumenGeneralSubpresupuestos({ subp, simbolo }: PropsResumenGeneral) {
  // `cd` is the base for the percentage of items without subpresupuesto, while `sumaCd` is what
  // the total row shows. That percentage needs a base above zero and a numeric amount: 50 over 200
  // gives 0.25, and a null or zero base gives null instead of a division by zero.
  const { filas, sinSubp, cd, sumaCd, pie, cuadra } = subp;
  // Matching sums are not enough. With `cuadra` true but two items lacking a subpresupuesto, the
  // badge still asks for a check and the extra row shows those two.
  const bien = cuadra && sinSubp.n === 0;
  return (
    <Bloque
      titulo="Hoja resumen general por subpresupuesto"
      simbolo={simbolo}
      extra={
        bien ? (
          <Insignia texto="Σ subpresupuestos = presupuesto" clase="est-ok" />
        ) : (
          <Insignia texto="Revisar" />
        )
      }
    >
      <div className="desborde">
        <table className="tabla">
          <thead>
            <tr>
              <th>Código</th>
              <th>Subpresupuesto</th>
              <th>Especialidad</th>
              <th>Fórmula</th>
              <th className="num">Costo directo</th>
              <th className="num">% CD</th>
              {pie &&
                REPARTIDOS.map(clave => (
                  <th key={clave} className="num">
                    {clave === "gg" ? "GG" : rotuloPie(clave)}
                  </th>
                ))}
            </tr>
          </thead>
          <tbody>
            {filas.map(fila => (
              <tr key={fila.id}>
                <td>{fila.cod}</td>
                <td>{fila.desc}</td>
                <td>{fila.esp}</td>
                <td>{fila.formula}</td>
                <td className="num">
                  <CeldaNumero v={fila.cd} />
                </td>
                <td className="num">{pctOGuion(fila.pct)}</td>
                {pie && <Repartidos pie={fila} />}
              </tr>
            ))}
            {sinSubp.n > 0 && (
              <tr className="est-rev">
                <td colSpan={4}>Partidas sin subpresupuesto ({sinSubp.n})</td>
                <td className="num">
                  <CeldaNumero v={sinSubp.cd} />
                </td>
                <td className="num">
                  {pctOGuion(
                    cd !== null && cd > 0 && typeof sinSubp.cd === "number" ? sinSubp.cd / cd : null,
                  )}
                </td>
                {pie && <Repartidos pie={sinSubp} />}
              </tr>
            )}
            <tr className="total">
              <td colSpan={4}>Total</td>
              <td className="num">
                <CeldaNumero v={sumaCd} />
              </td>
              <td />
              {pie && <Repartidos pie={pie} />}
            </tr>
          </tbody>
        </table>
      </div>
      <p className="bloque-nota">{conImpuesto(textoPie(subp))}</p>
    </Bloque>
  );
}
