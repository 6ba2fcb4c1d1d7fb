// A cuánto llegan los gastos generales y qué parte son del costo directo.

import { esModoInternacional, etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { Bloque } from "../../../kit/Bloque";
import { Insignia } from "../../../kit/Insignia";
import { NotaAyuda } from "../../../kit/NotaAyuda";
import { codigoYDescripcion, numeroOGuion, pctOGuion, textoConteo } from "../../../nucleo/formato";
import { type DatosGastos, type GastosPresupuesto, presupuestoElegido } from "./datos";

/**
 * Half a cent. Amounts that differ by less are taken as equal, so rounding noise does not raise
 * the mismatch note.
 */
const IGUALES = 0.005;

interface PropsLinea {
  rotulo: string;
  importe?: number | null;
  /**
   * Undefined leaves the cell empty, for lines where a percentage makes no sense; null is still
   * passed to pctOGuion.
   */
  pct?: number | null;
  /** En lugar del importe. */
  texto?: string;
  total?: boolean;
}

/**
 * One row of either summary. When texto is given it replaces the amount, which lets the term in
 * days share the column with the money.
 */
const Linea = ({ rotulo, importe, pct, texto, total }: PropsLinea) => (
  <tr className={total ? "total" : undefined}>
    <td>{rotulo}</td>
    <td className="num">{texto ?? numeroOGuion(importe)}</td>
    <td className="num">{pct !== undefined && pctOGuion(pct)}</td>
  </tr>
);

/**
 * Only null becomes a dash. A term of 0 is still written as a count of days.
 */
const dias = (plazo: number | null): string => (plazo === null ? "—" : textoConteo(plazo, "día", "días"));

/**
 * Only the exact text "OK" gets the favourable style. Anything else, such as "Revisar: 2 líneas
 * con observaciones", is marked for attention.
 */
const Estado = ({ texto }: { texto: string }) => (
  <Insignia texto={texto} clase={texto === "OK" ? "est-ok" : "est-rev"} />
);

/**
 * Chooses between the two summaries. An empty code and a code that is no longer in the list both
 * find no budget, so both show the summary of the expediente.
 */
export function BloqueResumenGastos({ datos, elegido }: { datos: DatosGastos; elegido: string }) {
  const simbolo = simboloMoneda(datos._cab);
  const presupuesto = presupuestoElegido(datos, elegido);
  return presupuesto ? (
    <ResumenPresupuesto presupuesto={presupuesto} simbolo={simbolo} />
  ) : (
    <ResumenExpediente datos={datos} simbolo={simbolo} />
  );
}

interface PropsPresupuesto {
  presupuesto: GastosPresupuesto;
  simbolo: string;
}

/**
 * Only the total passes a percentage, so that column stays empty in the other rows. The label of
 * the term depends on propio: the budget of an adicional has its own term, while a subpresupuesto
 * shows that of the works.
 */
function ResumenPresupuesto({ presupuesto, simbolo }: PropsPresupuesto) {
  const { cd, fijos, variables, total, pct, plazo, estado } = presupuesto.resumen;
  return (
    <Bloque
      titulo={`Gastos generales de ${codigoYDescripcion(presupuesto)}`}
      simbolo={simbolo}
      extra={<Estado texto={estado} />}
    >
      <table className="tabla tabla-corta">
        <tbody>
          <Linea rotulo="Costo directo de este presupuesto" importe={cd} />
          <Linea rotulo="Gastos generales fijos" importe={fijos} />
          <Linea rotulo="Gastos generales variables" importe={variables} />
          <Linea rotulo="Total de gastos generales" importe={total} pct={pct} total />
          <Linea
            rotulo={
              presupuesto.propio ? "Plazo del adicional (Documentos de modificación)" : "Plazo de la obra"
            }
            texto={dias(plazo)}
          />
        </tbody>
      </table>
    </Bloque>
  );
}

/**
 * Summary of the whole expediente, comparing the itemised total with the amount used in the
 * summary sheet. Missing percentages are turned into null so that their cells are not left empty,
 * as undefined would do.
 */
function ResumenExpediente({ datos, simbolo }: { datos: DatosGastos; simbolo: string }) {
  const { resumen, ggPresupuesto, modo } = datos;
  // A missing total becomes null, so the single null test below covers both cases.
  const { total = null, baseSubtotal } = resumen;
  // Compared only in itemised mode, because with a single percentage the sheet does not take its
  // amount from these lines and a difference is normal. If either amount is missing there is
  // nothing to compare. 95,000.00 against 95,000.01 raises the note; against 95,000.004 it does
  // not.
  const descuadra =
    modo === "Desagregado" &&
    total !== null &&
    ggPresupuesto !== null &&
    Math.abs(total - ggPresupuesto) >= IGUALES;
  // The subtotal row appears only when its value is a finite number, and the legal note is left
  // out in international mode because it cites local laws.
  return (
    <Bloque titulo="Resumen del desagregado" simbolo={simbolo} extra={<Estado texto={resumen.estado} />}>
      <table className="tabla tabla-corta">
        <tbody>
          <Linea rotulo="Costo directo del presupuesto" importe={resumen.cd} />
          <Linea rotulo="Gastos generales fijos" importe={resumen.fijos} pct={resumen.pctFijos ?? null} />
          <Linea
            rotulo="Gastos generales variables"
            importe={resumen.variables}
            pct={resumen.pctVariables ?? null}
          />
          <Linea rotulo="Total de gastos generales" importe={total} pct={resumen.pct ?? null} total />
          <Linea rotulo="Plazo del expediente" texto={dias(resumen.plazo)} />
          <Linea rotulo="GG variable diario (GGV ÷ plazo; referencia)" importe={resumen.ggvDiario} />
          {esNumeroFinito(baseSubtotal) && (
            <Linea
              rotulo={`Subtotal sin ${etiquetaImpuesto()} usado en las líneas en %`}
              importe={baseSubtotal}
            />
          )}
          <Linea rotulo="Gastos generales en la hoja resumen" importe={ggPresupuesto} />
        </tbody>
      </table>
      {descuadra && (
        <NotaAyuda>
          El GG de la hoja resumen no coincide con el desagregado. Revise las líneas con observaciones.
        </NotaAyuda>
      )}
      {!esModoInternacional() && (
        <p className="bloque-nota">
          El GG variable diario es una referencia: con la Ley 30225 sirve para los mayores gastos generales;
          con la Ley 32069 se pagan los conceptos acreditados (RLGCP 201) y sirve para el incentivo por
          culminación anticipada (RLGCP 162 a).
        </p>
      )}
    </Bloque>
  );
}
