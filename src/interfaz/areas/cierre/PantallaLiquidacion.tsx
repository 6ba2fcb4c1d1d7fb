// La liquidación económica: saldos de la obra y su resultado interno, con el margen.
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { Vistas } from "../../../respuestas";
import { Bloque } from "../../kit/Bloque";
import { Boton } from "../../kit/Boton";
import { BotonIa } from "../../kit/BotonIa";
import { CabeceraPantalla, SeparadorCabecera } from "../../kit/CabeceraPantalla";
import { Icono } from "../../kit/Icono";
import { CeldaNumero } from "../../kit/Insignia";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { navegarA, pedirIa, useEstado } from "../../nucleo/estado";
import { capitalizar, textoPantalla } from "../../nucleo/palabras";
import { exportarPdf, exportarXlsx } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { Conciliacion } from "./liq-contrato/Resumenes";
import { CruceReajuste } from "./liquidacion/CruceReajuste";
import "./liquidacion.css";

/**
 * Taken from the map of views, so the type follows whatever the "liquidacion" view is declared to
 * return.
 */
type Datos = Vistas["liquidacion"];

const PREGUNTA = "Explique la liquidación económica: saldos pendientes y margen.";

/**
 * Label and target screen of each button in the band. as const keeps the screen names as literal
 * types, so navegarA can check them instead of receiving any string.
 */
const ORIGENES = [
  ["Alcance contractual", "contrato"],
  ["Valorizaciones cerradas", "cierres"],
  ["Pagos y retenciones", "cobros"],
  ["Costos registrados", "costos"],
] as const;

/**
 * Common opening of the two help texts; it has no full stop because one continues with a comma and
 * the other ends the sentence.
 */
const CONCILIACION = "Conciliación acumulada de alcance, valorizaciones, adelantos, retenciones y cobros";

export function PantallaLiquidacion() {
  const { datos, error, recargar } = useVista("liquidacion");
  const cabecera = useCabeceraVista(datos);
  // Cambian el símbolo de la moneda y el nombre del impuesto.
  useEstado(e => e.modoInternacional);
  // Also a subscription with an unused result. The concept labels pass through conImpuesto while
  // drawing, so they need a redraw when the tax name changes, even if datos does not.
  useEstado(e => e.impuestoEtiqueta);
  if (!datos || !cabecera)
    return <EsperaVista titulo="Liquidación económica" error={error} recargar={recargar} />;
  return <Liquidacion datos={datos} />;
}

function Liquidacion({ datos }: { datos: Datos }) {
  const { liquidacion, f01, _cab } = datos;
  const { estado, filas } = liquidacion;
  // Looks for the row, not its amount: a penalty row worth 0 still selects the help text that
  // mentions penalties, deductions and interest.
  const conPenalidades = filas.some(({ clave }) => clave === "penalidadesAplicadas");
  // Spread into an array of [section, rows] pairs because it is gone through twice, once with some
  // and once with map. The section name also serves as the React key of its block.
  const secciones = [...agruparPor(filas, ({ seccion }) => seccion)];
  // Upper-casing first makes "Resultado" and "RESULTADO" equally valid. Without such a section the
  // button for the internal result is not drawn. The cross-check of the adjustment is stricter: it
  // needs the exact name "VALORIZACIONES CERRADAS", and it receives all the rows, not just those
  // of its section.
  const conResultado = secciones.some(([seccion]) => seccion.toUpperCase().startsWith("RESULTADO"));
  // Judged by the start of the state text, with its capital letter. Any other non-empty state gets
  // the warning icon and colour, and an empty one removes the line altogether.
  const conciliado = estado.startsWith("Conciliado");
  return (
    <>
      <CabeceraPantalla titulo="Liquidación económica">
        <Boton variante="primario" icono="pdf" onClick={() => exportarPdf("liquidacion")}>
          PDF
        </Boton>
        <BotonIa onClick={() => pedirIa(PREGUNTA)}>Explicar con IA</BotonIa>
        <SeparadorCabecera />
        <Boton icono="xlsx" title="Exportar a Excel" onClick={() => exportarXlsx("liquidacion")}>
          Excel
        </Boton>
        {conResultado && (
          <Boton
            icono="pdf"
            title="Resultado económico de la obra (uso interno: no forma parte de la liquidación del contrato)"
            onClick={() => exportarPdf("resultado_interno")}
          >
            Resultado interno
          </Boton>
        )}
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>
        {conPenalidades
          ? `${CONCILIACION}, con las penalidades, detracciones e intereses que calcula el programa (referenciales). No sustituye la liquidación contractual.`
          : `${CONCILIACION}. No sustituye la liquidación contractual ni incluye intereses, penalidades u otros conceptos.`}
      </NotaAyuda>
      <nav className="banda" aria-label="Datos de origen de liquidación">
        {ORIGENES.map(([rotulo, pantalla]) => (
          <Boton key={pantalla} onClick={() => navegarA(pantalla)}>
            {rotulo}
          </Boton>
        ))}
      </nav>
      {estado && (
        <p className={`liq-estado ${conciliado ? "est-ok" : "est-rev"}`} role="status">
          <Icono n={conciliado ? "check" : "alerta"} />
          {textoPantalla(estado)}
        </p>
      )}
      {secciones.map(([seccion, conceptos]) => (
        <Bloque key={seccion} titulo={capitalizar(seccion)} simbolo={simboloMoneda(_cab)}>
          <table className="tabla liq-conceptos">
            <tbody>
              {conceptos.map(({ clave, rotulo, valor }) => (
                <tr key={clave}>
                  <td>{conImpuesto(rotulo)}</td>
                  <td className="num">
                    <CeldaNumero v={valor} />
                  </td>
                </tr>
              ))}
            </tbody>
          </table>
          {seccion === "VALORIZACIONES CERRADAS" && <CruceReajuste filas={filas} />}
        </Bloque>
      ))}
      {f01.aplica && <Conciliacion datos={datos} />}
    </>
  );
}
