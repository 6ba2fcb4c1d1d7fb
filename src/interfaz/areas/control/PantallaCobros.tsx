// Los cobros: los pagos recibidos y su conciliación con lo que debía abonarse por cada valorización.
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { Vistas } from "../../../respuestas";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { Bloque } from "../../kit/Bloque";
import type { ColumnaLectura } from "../../kit/columnas-lectura";
import { Insignia } from "../../kit/Insignia";
import { TablaResumen } from "../../kit/TablaResumen";
import { numeroOGuion, unirPuntos } from "../../nucleo/formato";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { BotonFlujo, useFlujoVisible } from "./costos/BotonFlujo";
import { FlujoCajaObra } from "./costos/FlujoCajaObra";

/**
 * Shows the received payments as an editable grid, with an optional cash flow panel above it and a
 * reconciliation table below. PantallaTabla loads the view and passes its data to the two render
 * functions, so this code holds no loading logic of its own. The row text, the state classes and
 * the reconciliation columns are fixed at module level and reused on each render.
 */
const NOTA =
  "Pagos recibidos. Concepto Valorización: neto pagado de la valorización del período (sin la detracción). Detracción: depósito en la cuenta de detracciones que forma parte del pago. Devolución de retención: al final de la obra. Liquidación y Regularización de reajuste saldan lo por cobrar de la liquidación; Intereses legales y los adelantos no.";

const contexto = ({ ref, concepto, doc, pagador, importe }: FilaGrilla): string =>
  `${unirPuntos(ref, concepto, doc, pagador)} — Importe ${numeroOGuion(importe)}`;

type Conciliada = Vistas["cobros"]["conciliacion"][number];

/**
 * The first pattern that matches wins, and each is anchored to the start, so text after the
 * opening words doesn't change the class. "Pago parcial" fails /^Pagado/ at its fourth letter and
 * reaches the third entry, est-rev.
 */
const CLASES: readonly (readonly [RegExp, string])[] = [
  [/^Pagado/, "est-ok"],
  [/^Vencido/, "est-err"],
  [/^(Pago parcial|Cobrado de más)/, "est-rev"],
];
/**
 * A state that fits none of the patterns gives undefined, and the badge is then drawn without a
 * class from this list.
 */
const claseCobro = (estado: string) => CLASES.find(([forma]) => forma.test(estado))?.[1];

const COLUMNAS: readonly ColumnaLectura<Conciliada>[] = [
  { titulo: "Val.", campo: "per", formato: "num", dec: 0 },
  { titulo: "Mes", celda: ({ mes }) => <span className="costos-mes">{mes}</span> },
  { titulo: "Abono esperado", campo: "esperado", formato: "num" },
  { titulo: "Cobrado", campo: "cobrado", formato: "num" },
  { titulo: "Detracción", campo: "detraccion", formato: "num" },
  { titulo: "Diferencia", campo: "diferencia", formato: "num" },
  { titulo: "Vence", campo: "vence", formato: "fecha" },
  { titulo: "Pagado", campo: "pagado", formato: "fecha" },
  { titulo: "Días de atraso", campo: "atraso", formato: "num", dec: 0 },
  { titulo: "Estado", celda: ({ estado }) => <Insignia texto={estado} clase={claseCobro(estado)} /> },
];

export function PantallaCobros() {
  // One state object serves both the button, which receives it whole, and the panel, which reads
  // visible; a second call to the hook could leave them out of step.
  const flujo = useFlujoVisible();
  return (
    <PantallaTabla
      titulo="Cobros"
      vista="cobros"
      tabla="cobros"
      columnas={COLUMNAS_GRILLA.cobros}
      contexto={contexto}
      nota={NOTA}
      acciones={<BotonFlujo {...flujo} />}
      arriba={datos =>
        flujo.visible && <FlujoCajaObra flujo={datos.flujoCaja} moneda={simboloMoneda(datos._cab)} />
      }
      abajo={({ conciliacion, _cab }) =>
        conciliacion.length > 0 && (
          <Bloque titulo="Conciliación por valorización" simbolo={simboloMoneda(_cab)}>
            <TablaResumen columnas={COLUMNAS} filas={conciliacion} />
          </Bloque>
        )
      }
    />
  );
}
