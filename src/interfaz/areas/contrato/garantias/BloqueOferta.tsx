// La oferta del contratista frente a la cuantía y al contrato que se calcula con ella.

import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import type { Vistas } from "../../../../respuestas";
import { Acciones } from "../../../kit/Acciones";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import { BotonEdicion } from "../../../kit/BotonEdicion";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { Insignia } from "../../../kit/Insignia";
import { TablaResumen } from "../../../kit/TablaResumen";
import {
  formatoMoneda,
  formatoPorcentaje,
  numeroOGuion,
  textoConteo,
  textoRangoOferta,
} from "../../../nucleo/formato";
import { exportarXlsx, invocarConAviso } from "../../../nucleo/peticiones";
import { importarPreciosOferta } from "../contrato/oferta";

/**
 * The neighbouring blocks of advances, unit prices and renewals take their row types from here, so
 * a change in the "garantias" view reaches them all at compile time.
 */
export type DatosGarantias = Vistas["garantias"];
type Oferta = DatosGarantias["oferta"];

/**
 * The notice is built from the result of the call, since the folder and the number of files are
 * known only once the export ends.
 */
const exportarPaquete = () =>
  invocarConAviso<{ carpeta: string; archivos: readonly string[] }>(
    "obra:exportarPaquete",
    {},
    ({ carpeta, archivos }) =>
      `Paquete de perfeccionamiento guardado (${textoConteo(archivos.length, "archivo", "archivos")}): ${carpeta}`,
  );

/**
 * A line already formatted as text. That is why the amount column below sets num without a number
 * format: the value may read "mínimo …" or be blank.
 */
interface Linea {
  concepto: string;
  monto: string;
  detalle: string;
}

const COLUMNAS: readonly ColumnaLectura<Linea>[] = [
  { titulo: "Concepto", campo: "concepto" },
  { titulo: "Monto", campo: "monto", num: true },
  { titulo: "Detalle", campo: "detalle" },
];

/** Lo que la oferta puede valer según el régimen. */
function lineaRango({ aplica, metodo, min, max, rango }: Oferta, moneda: string): Linea {
  // Null becomes a dash, while 0 is still written as an amount.
  const importe = (valor: number | null) => (valor === null ? "—" : formatoMoneda(valor, moneda));
  // Without an applicable range the amount stays blank and the range text moves to the detail,
  // where it explains why.
  if (!aplica) return { concepto: "Rango de la oferta", monto: "", detalle: rango };
  // Both conditions are needed: equal limits under another method still read as minimum and
  // maximum, and a "Fija" method with different limits does too.
  if (min === max && metodo.startsWith("Fija"))
    return { concepto: `Oferta exigida: ${rango}`, monto: importe(min), detalle: "importe único al 100 %" };
  return {
    concepto: `Rango de la oferta: ${rango}`,
    monto: `mínimo ${importe(min)}`,
    detalle: `máximo ${importe(max)}`,
  };
}

/**
 * The lines follow the reading order: reference amount, permitted range, offered amount and
 * contract worked out from the offer. A null or zero ratio leaves the detail empty; otherwise
 * "95%" would be written "95 %". In the last line a null difference gives way to the text in
 * falta, while a difference of 0 is still shown.
 */
const lineasOferta = (oferta: Oferta, moneda: string): Linea[] => [
  { concepto: "Cuantía de la contratación", monto: numeroOGuion(oferta.cuantia), detalle: "" },
  lineaRango(oferta, moneda),
  {
    concepto: `Monto ofertado (${textoRangoOferta(oferta.metodo, oferta.rango)})`,
    monto: numeroOGuion(oferta.monto),
    detalle: oferta.ratio ? `${formatoPorcentaje(oferta.ratio).replace("%", " %")} de la cuantía` : "",
  },
  {
    concepto: "Contrato original calculado con la oferta",
    monto: numeroOGuion(oferta.calculado),
    detalle: oferta.diferencia === null ? oferta.falta : `Diferencia ${numeroOGuion(oferta.diferencia)}`,
  },
];

/**
 * Shows figures that come calculated in the view; the only judgement made here is the colour of
 * the badge.
 */
export function BloqueOferta({ datos: { oferta, exigidos, _cab } }: { datos: DatosGarantias }) {
  const sinOferta = oferta.monto === null;
  // Tolerates one cent either way: a difference of 0.01 passes and -0.02 is marked. Null counts as
  // 0. This test comes before the missing offer when the class is chosen, so an offer "Fuera" is
  // always highlighted.
  const porRevisar = oferta.estado === "Fuera" || Math.abs(oferta.diferencia ?? 0) > 0.01;
  // Keys are checked against the view, so a guarantee type renamed there stops this from
  // compiling.
  const exigido = (tipo: keyof typeof exigidos) => numeroOGuion(exigidos[tipo]);
  return (
    <Bloque
      titulo="Oferta del contrato"
      extra={
        <>
          <Insignia texto={oferta.estado} clase={porRevisar ? "est-rev" : sinOferta ? "neutra" : "est-ok"} />
          <Acciones>
            <BotonEdicion chico tabla="contrato" onClick={importarPreciosOferta}>
              Importar precios de la oferta
            </BotonEdicion>
            <Boton
              chico
              icono="xlsx"
              title={`Anexo de la oferta económica en Excel: partidas, precios, GG, utilidad, ${etiquetaImpuesto()}, total y rango`}
              onClick={() => exportarXlsx("oferta")}
            >
              Oferta (Excel)
            </Boton>
            <Boton
              chico
              title="Exporta a una carpeta la oferta, el presupuesto, los APU, el GG, la polinómica, el CAOV y el calendario de adquisición de materiales en Excel, y las garantías en PDF"
              onClick={exportarPaquete}
            >
              Paquete de perfeccionamiento
            </Boton>
            <Boton
              chico
              icono="xlsx"
              title="Estado de garantías en Excel: garantías, renovaciones, aumentos por modificaciones y retención"
              onClick={() => exportarXlsx("garantias")}
            >
              Garantías (Excel)
            </Boton>
          </Acciones>
        </>
      }
    >
      <TablaResumen columnas={COLUMNAS} filas={lineasOferta(oferta, _cab.moneda)} corta />
      <p className="bloque-nota">
        Montos exigidos: fiel cumplimiento {exigido("Fiel cumplimiento")} · adelanto directo{" "}
        {exigido("Adelanto directo")} · adelanto para materiales {exigido("Adelanto para materiales")}.
      </p>
    </Bloque>
  );
}
