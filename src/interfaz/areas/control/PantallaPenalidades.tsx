// Las penalidades: la mora por atraso, las otras penalidades y su tope.
import { TOPE_ESCRITO } from "@marevia/shared/norma/penalidades";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { Boton } from "../../kit/Boton";
import { numeroOGuion, textoCadena, unirPuntos } from "../../nucleo/formato";
import { useTextoRegimen } from "../../nucleo/permisos";
import { exportarPdf } from "../../nucleo/peticiones";
import { useVista } from "../../nucleo/vistas";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { InteresesLegales } from "./penalidades/InteresesLegales";
import { type DatosPenalidades, ResumenPenalidades } from "./penalidades/ResumenPenalidades";

/**
 * Lists the penalties in a grid, with their summary and the legal interest below. The contract's
 * deduction mode governs two things: the defaults of a new row and the state shown for complete
 * rows. Regime texts choose which rule the note cites. The changed states exist only in the rows
 * handed to the grid, because the transformation returns copies.
 */
const EN_CADA_UNA = "En cada valorización";
/** Nace donde la obra descuenta sus penalidades. */
const NUEVAS = {
  valorizacion: { tipo: "Otra penalidad", formula: "Monto", momento: "Valorización" },
  liquidacion: { tipo: "Otra penalidad", formula: "Monto", momento: "Liquidación" },
};

const EN_LA_LIQUIDACION =
  "Revisar: se descuenta en la liquidación, no en la valorización (Proyecto → Penalidad por mora)";

/** Una penalidad completa dice «Valorización» aunque la obra las descuente todas al liquidar. */
function conSuDescuento(filas: readonly FilaGrilla[], { modo, periodos }: DatosPenalidades) {
  // When penalties are deducted in each valuation, the state that arrived is already right and the
  // same array is returned.
  if (modo === EN_CADA_UNA) return filas;
  // Closed periods are exempt from the relabelling, so their rows keep OK.
  const descontados = new Set(periodos.filter(({ cerrado }) => cerrado).map(({ per }) => per));
  // With periods 1 and 2 closed, an OK row of period 3 whose momento is "Valorización" gets the
  // notice, while one of period 2 keeps OK. Number is needed because a Set doesn't match "2" with
  // 2. Rows with another state are left alone so their own warning isn't hidden.
  return filas.map(fila =>
    fila.est === "OK" && fila.momento !== "Liquidación" && !descontados.has(Number(fila.per))
      ? { ...fila, est: EN_LA_LIQUIDACION }
      : fila,
  );
}

function contexto({ tipo, supuesto, mcalc, est }: FilaGrilla): string {
  // An OK state adds nothing to the row text; any other is shown as its explanation.
  const control = est === "OK" ? "" : textoCadena(est);
  // Con «UIT × cantidad», el monto escrito no se lee.
  const salida = control.includes("falta la UIT") ? "elija Monto en Cálculo" : "";
  return `${unirPuntos(tipo, supuesto)} — ${unirPuntos(`Monto ${numeroOGuion(mcalc)}`, control, salida)}`;
}

export function PantallaPenalidades() {
  // Read here as well as inside PantallaTabla because the new-row defaults are needed as a prop,
  // outside its render functions. Until the data arrives modo is undefined and the settlement
  // defaults apply.
  const { datos } = useVista("penalidades");
  const segunRegimen = useTextoRegimen();
  // The three texts follow a fixed order: the RLGCP case, the RLCE case and the contract case. The
  // calls below keep it too.
  const mora = segunRegimen(
    "RLGCP 120.1",
    "RLCE 162.1",
    "la pactada en el contrato; sin ella, la fórmula de la Ley 32069 como referencia",
  );
  const tope = segunRegimen(
    `mora y otras juntas hasta el ${TOPE_ESCRITO} del monto vigente (RLGCP 119.2)`,
    `cada una hasta el ${TOPE_ESCRITO} del monto vigente (RLCE 161.2)`,
    "el pactado en el contrato",
  );
  return (
    <PantallaTabla
      titulo="Penalidades"
      vista="penalidades"
      tabla="penalidades"
      columnas={COLUMNAS_GRILLA.penalidades}
      valoresNuevaFila={datos?.modo === EN_CADA_UNA ? NUEVAS.valorizacion : NUEVAS.liquidacion}
      contexto={contexto}
      transformar={conSuDescuento}
      nota={`Penalidad por mora (${mora}): 0.10 × monto vigente ÷ (F × plazo vigente) por cada día de atraso; con «Obra atrasada», los días son los posteriores al término vigente hasta la culminación. Otras penalidades de las bases o del contrato (${segunRegimen("RLGCP 119.1", "RLCE 163")}): monto fijo o UIT × cantidad. Tope: ${tope}. Se aplican en cada valorización o en la liquidación, según el contrato (Proyecto → Penalidad por mora).`}
      xlsx="penalidades"
      xlsxRotulo="Cálculo de penalidades"
      acciones={
        <Boton icono="pdf" onClick={() => exportarPdf("penalidades")}>
          Cálculo de penalidades e intereses
        </Boton>
      }
      abajo={datos => (
        <>
          <ResumenPenalidades datos={datos} />
          <InteresesLegales filas={datos.intereses} />
        </>
      )}
    />
  );
}
