// La tabla de monomios de la fórmula polinómica: índice, incidencia y coeficiente, y lo que falta asignar.
import { Boton } from "../../../kit/Boton";
import { CeldaNumero, Insignia, TextoOkPlano } from "../../../kit/Insignia";
import { TextoConLugares } from "../../../kit/TextoConLugares";
import { formatoNumero, formatoPorcentaje } from "../../../nucleo/formato";
import { codigosIndice, type Monomio, monomioDelIpc, type Propuesta, textoIndice } from "./propuesta";

/** Con un índice por revisar no se copia a Reajuste, aunque los coeficientes estén bien. */
const porRevisar = ({ indice }: Monomio): boolean => indice.obs.startsWith("Revisar");
/**
 * Only an "OK" gives way to "Revisar"; other states are shown as they come, so a pending index
 * never covers up a different problem.
 */
const situacion = (estado: unknown, revisar: boolean): string =>
  estado === "OK" && revisar ? "Revisar" : formatoNumero(estado);

/**
 * Data for one row, with the callback passed straight down from the table.
 */
interface PropsFila {
  monomio: Monomio;
  /** Sin él, no se puede cambiar. */
  alElegirIndice?: (num: number) => void;
}

/**
 * The space before each plus sign becomes a non-breaking one, so a long list of codes wraps after
 * the sign and never before it. The observation is shown whenever there is one, but takes the
 * error style only when it starts with "Revisar". The button cell exists only when there is a
 * callback, which must agree with the column spans in the table's heading and total row.
 */
function FilaMonomio({ monomio, alElegirIndice }: PropsFila) {
  const { num, inc, coef, estado, indice } = monomio;
  return (
    <tr>
      <td className="justa">{num}</td>
      <td>{codigosIndice(monomio).replaceAll(" +", "\u00a0+")}</td>
      <td className="poli-indice">
        {textoIndice(monomio)}
        {indice.obs && <small className={porRevisar(monomio) ? "est-err" : undefined}>{indice.obs}</small>}
      </td>
      {alElegirIndice && (
        <td className="justa">
          <Boton
            chico
            title="Elemento representativo o promedio ponderado (D.S. 011-79-VC, art. 2)"
            ariaLabel={`Índice del monomio ${num}`}
            onClick={() => alElegirIndice(num)}
          >
            Índice
          </Boton>
        </td>
      )}
      <td className="num">{formatoPorcentaje(inc)}</td>
      <td className="num">{formatoNumero(coef, 3)}</td>
      <td>
        <TextoOkPlano texto={situacion(estado, porRevisar(monomio))} />
      </td>
    </tr>
  );
}

interface PropsTabla {
  /**
   * Supplies the monomios and also the totals shown beneath them; nothing is recalculated here.
   */
  propuesta: Propuesta;
  /** Lo que separa la suma de los costos, como se leen, del subtotal del presupuesto. */
  redondeo: number;
  /**
   * Text ready to display; if empty, the note about missing IU is left out even when their cost is
   * not zero.
   */
  recursosSinIu: string;
  /**
   * Its absence removes the button column from the whole table.
   */
  alElegirIndice?: (num: number) => void;
}

/**
 * The heading badge and the rows apply the same `situacion` rule: one monomio awaiting review is
 * enough to turn an overall "OK" into "Revisar".
 */
export function TablaMonomios({ propuesta, redondeo, recursosSinIu, alElegirIndice }: PropsTabla) {
  const { monomios, estado, suma, sinMonomio, sinIu, partidas, formula } = propuesta;
  // Undefined means there is no monomio to point out, and the note asking to leave IU 39 alone is
  // omitted.
  const delIpc = monomioDelIpc(propuesta);
  // Monomios without an IU get no row, although the badge still takes them into account. Spans
  // keep the columns aligned: without the callback there are six, and the total row covers 4 + 1 +
  // 1; with it there are seven, covered by 5 + 1 + 1. The rounding line appears only when it
  // differs from zero, and mentions all the formulas when the proposal belongs to a named one.
  // That same name brings up the list of partidas, with a dash if it is empty.
  return (
    <section className="monomios" aria-label="Monomios">
      <header className="bloque-cab">
        <h2>Monomios</h2>
        <Insignia texto={situacion(estado, monomios.some(porRevisar))} />
      </header>
      <div className="desborde">
        <table className="tabla">
          <thead>
            <tr>
              <th>N°</th>
              <th>IU</th>
              <th colSpan={alElegirIndice ? 2 : 1}>Índice del monomio</th>
              <th className="num">Incidencia</th>
              <th className="num">Coef.</th>
              <th>Estado</th>
            </tr>
          </thead>
          <tbody>
            {monomios
              .filter(({ iu }) => iu)
              .map(monomio => (
                <FilaMonomio key={monomio.num} monomio={monomio} alElegirIndice={alElegirIndice} />
              ))}
            <tr className="total">
              <td colSpan={alElegirIndice ? 5 : 4}>Suma</td>
              <td className="num">{formatoNumero(suma, 3)}</td>
              <td />
            </tr>
          </tbody>
        </table>
      </div>
      {delIpc !== undefined && (
        <p className="bloque-nota">
          Deje solo el IU 39 en el monomio {delIpc} y pase los demás a otro: escriba su número en la columna
          «Monomio».
        </p>
      )}
      <dl className="lineas-importe">
        <dt>Incidencia sin monomio asignado</dt>
        <dd className="num">{formatoPorcentaje(sinMonomio, 3)}</dd>
        <dt>Costo de recursos sin IU (debe ser cero)</dt>
        <dd className="num">
          <CeldaNumero v={sinIu.costo} />
        </dd>
        {redondeo !== 0 && (
          <>
            <dt>Redondeo {formula && "de todas las fórmulas "}frente al subtotal del presupuesto</dt>
            <dd className="num">{formatoNumero(redondeo)}</dd>
          </>
        )}
      </dl>
      {sinIu.costo !== 0 && recursosSinIu && (
        <p className="bloque-nota">
          <TextoConLugares texto="Falta el IU en Recursos: " />
          {recursosSinIu}
        </p>
      )}
      {formula && (
        <p className="bloque-nota">
          <b>Partidas comprendidas en {formula}</b> (D.S. 011-79-VC, art. 4): {partidas?.join(", ") || "—"}
        </p>
      )}
    </section>
  );
}
