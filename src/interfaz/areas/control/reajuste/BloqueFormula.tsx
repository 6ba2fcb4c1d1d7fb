// Los monomios de la fórmula polinómica con que se reajusta el contrato, un adicional o un subpresupuesto.
import { useMemo, useState } from "react";
import { Bloque } from "../../../kit/Bloque";
import { Insignia } from "../../../kit/Insignia";
import { SelectorCabecera } from "../../../kit/SelectorCabecera";
import { montoOTexto } from "../../../nucleo/formato";
import { useTextoRegimen } from "../../../nucleo/permisos";
import { GrillaTabla } from "../../../tabla/BloqueGrilla";
import { columnasMonomio } from "./columnas";
import { type DatosReajuste, type FormulaElegida, filasMonomio } from "./datos";

/** Las fórmulas entre las que se elige; una sola no se ofrece. */
export function formulasDe({ v2, adicionales, formulasSubp }: DatosReajuste) {
  // An empty list makes the caller hide the selector. It is also returned when v2 is off, even if
  // there are additional or sub-budget formulas.
  if (!v2 || adicionales.length + formulasSubp.length === 0) return [];
  // The main contract goes first, then the sub-budget formulas, then the additionals. The F1
  // prefix appears when there are sub-budget formulas to tell it from: with F2 and additional 01
  // the labels are "F1 · contrato principal", "F2 · subpresupuestos" and "Adicional 01". The cast
  // is needed because TypeScript infers arrays of strings, not pairs.
  return [
    ["", formulasSubp.length > 0 ? "F1 · contrato principal" : "Contrato principal"],
    ...formulasSubp.map(clave => [clave, `${clave} · subpresupuestos`]),
    ...adicionales.map(doc => [doc, `Adicional ${doc}`]),
  ] as [string, string][];
}

/**
 * Being listed in formulasSubp decides between the two texts; a key not found there is taken as
 * the document of an additional. The regime hook runs before the early return to keep the order of
 * hooks stable.
 */
function NotaFormula({ formula, formulasSubp }: { formula: string; formulasSubp: readonly string[] }) {
  const porRegimen = useTextoRegimen();
  if (!formula) return null;
  return (
    <p className="bloque-nota">
      {formulasSubp.includes(formula)
        ? `Fórmula ${formula} de los subpresupuestos (D.S. 011-79-VC, art. 4): reajusta las partidas de Contrato de los subpresupuestos con esa fórmula. Io es el índice a la fecha del presupuesto base, como en la fórmula del contrato. La parte que les toca de los adelantos en efectivo se deduce con el K y el Ka de esta fórmula; el de materiales, con la del contrato. Sin monomios aquí, esas partidas se reajustan con la fórmula del contrato.`
        : `Fórmula polinómica del presupuesto del adicional ${formula} (${porRegimen("RLGCP 209.2", "RLCE 38.3", "según contrato")}): reajusta las partidas de origen Adicional con documento «${formula}» en Contrato. Io es el índice a la fecha del presupuesto base del contrato, no del adicional (Opinión OSCE 007-2024/DTN; criterio del programa mientras no se verifique la cita). Las deducciones por adelantos siguen la fórmula del contrato. Sin monomios aquí, el adicional se reajusta con la fórmula del contrato.`}
    </p>
  );
}

interface PropsFormula {
  elegida: FormulaElegida;
  alElegir: (formula: string) => void;
}

/**
 * The chosen formula lives in the parent: this block shows elegida and reports a new choice
 * through alElegir. The key of each edited row joins its monomial number with clave, so an edit is
 * saved under the formula on screen and not under another.
 */
export function BloqueFormula({ elegida, alElegir }: PropsFormula) {
  const { datos, formula, clave, ponderada, calculada, estado } = elegida;
  // Holds just the user's wish to see the weighted columns. It is local and starts again as false
  // when the block is mounted anew.
  const [pedida, pedirPonderada] = useState(false);
  // Data that is already weighted wins over the checkbox, which then appears ticked and disabled;
  // otherwise columns with values in use could be hidden. Once ponderada turns false, the user's
  // own choice counts again.
  const conPonderada = pedida || ponderada;
  // Columns are rebuilt when the advances or the weighted mode change, not on each keystroke or
  // unrelated render.
  const columnas = useMemo(
    () => columnasMonomio(datos.adelantos, conPonderada),
    [datos.adelantos, conPonderada],
  );
  const filas = useMemo(() => filasMonomio(elegida), [elegida]);
  const formulas = formulasDe(datos);
  return (
    <Bloque
      titulo="Fórmula"
      extra={
        <>
          {formulas.length > 0 && (
            <SelectorCabecera
              rotulo="Fórmula"
              sinRotulo
              valor={formula}
              opciones={formulas}
              alCambiar={alElegir}
            />
          )}
          <label
            className="marca-casilla"
            title={ponderada ? "Un monomio ya tiene un segundo IU: quíteselo para desmarcarla." : undefined}
          >
            <input
              type="checkbox"
              checked={conPonderada}
              disabled={ponderada}
              onChange={evento => pedirPonderada(evento.target.checked)}
            />
            Promedio ponderado (hasta 3 IU por monomio)
          </label>
          <span className="reaj-suma">
            {formula && <Insignia texto={estado} />} Suma de coeficientes{" "}
            <b className="num">{montoOTexto(calculada?.sumaCoef ?? "—", 3)}</b>
          </span>
        </>
      }
    >
      <NotaFormula formula={formula} formulasSubp={datos.formulasSubp} />
      <GrillaTabla
        tabla="reajuste_monomio"
        columnas={columnas}
        filas={filas}
        claveDe={({ num }) => ({ num, ...clave })}
        etiqueta="Reajuste: monomios"
      />
    </Bloque>
  );
}
