// La pantalla de Gastos generales: el desagregado de los fijos y los variables, línea por línea.
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { useCallback, useMemo, useState } from "react";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla, GuardarFilas } from "../../grilla/tipos";
import { leerEstado } from "../../nucleo/estado";
import { numeroOGuion, textoCadena } from "../../nucleo/formato";
import { useTextoRegimen } from "../../nucleo/permisos";
import { guardarEnTabla } from "../../nucleo/peticiones";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { BloqueResumenGastos } from "./gastos/BloqueResumenGastos";
import { BloqueSuperiorGastos } from "./gastos/BloqueSuperiorGastos";
import { type DatosGastos, presupuestoElegido } from "./gastos/datos";
import { conSuVinculo } from "./gastos/vinculo";
import { unirPartes } from "./textos";

/**
 * Shows the general expenses line by line, either those of the expediente or those of one chosen
 * budget. The chosen code is the state that ties the screen together: it selects the rows, the
 * defaults of a new row, the empty message, the read-only condition and what the upper and lower
 * blocks show. The view delivers all the data at once and the choice is applied afterwards, so
 * switching budgets changes what is displayed without altering the view's parameters. Saving
 * passes each row through conSuVinculo first.
 */
const SIN_LINEAS =
  "Sin líneas todavía: cargue la plantilla de rubros o escriba en la fila «+» el primer gasto general.";
/**
 * Used when a budget is chosen; unlike the other message, it does not suggest loading the
 * template.
 */
const SIN_LINEAS_PROPIAS =
  "Sin líneas en este presupuesto: escriba en la fila «+» sus gastos generales fijos y variables.";

/**
 * Defined outside the component because it does not depend on the chosen budget: that code travels
 * in the row itself, as pres.
 */
const guardar: GuardarFilas = (filas, etiqueta) =>
  guardarEnTabla("gg_desagregado", filas.map(conSuVinculo), etiqueta);

function contexto({ tipo, rubro, desc, parcial, est }: FilaGrilla): string {
  // An empty status or "OK" adds nothing; any other text is appended after the partial amount.
  const observacion = est && est !== "OK" ? ` · ${est}` : "";
  return `${unirPartes(tipo, rubro, desc)} — Parcial ${numeroOGuion(parcial)}${observacion}`;
}

function NotaGastos() {
  const segunRegimen = useTextoRegimen();
  return (
    <>
      Desagregado del expediente técnico (
      {segunRegimen(
        "RLGCP, Anexo I, nums. 31, 34 y 35",
        "RLCE, Anexo N° 1: Expediente Técnico de Obra y Gastos Generales Fijos y Variables",
      )}
      ): gastos <b>fijos</b> (no dependen del plazo) y <b>variables</b> (dependen del plazo). Línea por
      tiempo: cantidad × tiempo × participación × precio. Con «Vinculado al plazo = Sí», el tiempo es el plazo
      del expediente (meses = días ÷ 30). Línea en %: tasa × base (costo directo, subtotal sin{" "}
      {etiquetaImpuesto()} o total con {etiquetaImpuesto()}; las dos últimas se resuelven sin iterar). Los
      gastos generales no se incluyen en las partidas del costo directo.
    </>
  );
}

export function PantallaGastos() {
  /** Código del presupuesto que se muestra; vacío, el expediente. */
  const [elegido, elegir] = useState(() => textoCadena(leerEstado().params.presupuesto));
  // If no budget matches the code, the view's own rows are shown. Memoized so that the function
  // changes just when the choice does.
  const deElegido = useCallback(
    (filas: readonly FilaGrilla[], datos: DatosGastos) => presupuestoElegido(datos, elegido)?.filas ?? filas,
    [elegido],
  );
  // With "P2" chosen, a new row starts with pres "P2" besides the defaults; with an empty choice
  // the spread adds nothing and the row has no pres key.
  const filaNueva = useMemo(
    () => ({ tipo: "Variable", und: "mes", vinc: "Sí", ...(elegido && { pres: elegido }) }),
    [elegido],
  );
  return (
    <PantallaTabla
      titulo="Gastos generales"
      vista="gastos"
      tabla="gg_desagregado"
      columnas={COLUMNAS_GRILLA.gg_desagregado}
      idGrid="gg-desagregado"
      xlsx="gastos"
      nota={<NotaGastos />}
      vacio={elegido ? SIN_LINEAS_PROPIAS : SIN_LINEAS}
      valoresNuevaFila={filaNueva}
      contextoNueva={elegido}
      onGuardar={guardar}
      transformar={deElegido}
      soloLecturaSi={datos => presupuestoElegido(datos, elegido)?.aprobado ?? false}
      contexto={contexto}
      arriba={datos => <BloqueSuperiorGastos datos={datos} elegido={elegido} alElegir={elegir} />}
      abajo={datos => <BloqueResumenGastos datos={datos} elegido={elegido} />}
    />
  );
}
