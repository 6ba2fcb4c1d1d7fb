// Los costos reales de la obra (gastos con su documento), el CPI y el resultado económico.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import type { Vistas } from "../../../respuestas";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { BotonEdicion } from "../../kit/BotonEdicion";
import { operarConConfirmacion } from "../../kit/dialogos";
import { formatoMoneda, numeroOGuion, unirPuntos } from "../../nucleo/formato";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { BotonFlujo, useFlujoVisible } from "./costos/BotonFlujo";
import { FlujoCajaObra } from "./costos/FlujoCajaObra";
import "./costos/costos.css";

/**
 * Shows the actual costs in a grid, with four summary figures above it and, on request, the cash
 * flow. PantallaTabla supplies the loaded view to the upper area, where both the flow panel and
 * the figures read from the same data. The rows can also be filled by an operation that asks for
 * confirmation first. Tax wording in the note, the row text and the figure labels passes through
 * conImpuesto.
 */
const NOTA =
  "Costos devengados sin IGV con su documento. La partida es opcional (los gastos generales pueden quedar sin partida). Alimentan el CPI del período en que caen y el margen de la liquidación. Un costo de un período cerrado no se modifica: regístrelo como «Ajuste posterior al cierre». El CPI directo compara el CD valorizado con los costos de mano de obra, materiales, equipos y subcontratos.";

function contexto({ ref, tipo, doc, importe, par, pdesc, posterior }: FilaGrilla): string {
  // The item code decides whether its description appears: when par is empty, pdesc is left out
  // too. The closing remark depends on the exact text "Sí", accent included.
  const detalle = unirPuntos(
    conImpuesto(`Importe sin IGV ${numeroOGuion(importe)}`),
    par && unirPuntos(par, pdesc),
    posterior === "Sí" ? "ajuste posterior al cierre" : "",
  );
  return `${unirPuntos(ref, tipo, doc)} — ${detalle}`;
}

function Indicadores({ datos: { indicadores, _cab } }: { datos: Vistas["costos"] }) {
  const { corte, cdValorizado, costoDirecto, cpiDirecto, resultado } = indicadores;
  // Binds the project currency once, so the three money figures can't differ in it; the CPI is a
  // ratio and goes through numeroOGuion with 3 decimals instead.
  const monto = (valor: number) => formatoMoneda(valor, _cab.moneda);
  // Only null or undefined turns the period into a dash; a corte of 0 would still be printed as 0.
  const cifras: readonly (readonly [rotulo: string, valor: string])[] = [
    [`CD valorizado al período ${corte ?? "—"}`, monto(cdValorizado)],
    ["Costo directo real (mano de obra, materiales, equipos y subcontratos)", monto(costoDirecto)],
    ["CPI directo", numeroOGuion(cpiDirecto, 3)],
    ["Resultado económico (valorización sin IGV con reajuste neto − costo total)", monto(resultado)],
  ];
  // The label doubles as the React key, so the four labels must stay distinct. The neg class comes
  // from finding a hyphen in the formatted text, not from the number, so it depends on how the
  // formatters write a negative; the long dash "—" doesn't trigger it.
  return (
    <dl className="costos-cifras">
      {cifras.map(([rotulo, valor]) => (
        <div key={rotulo}>
          <dt>{conImpuesto(rotulo)}</dt>
          <dd className={valor.includes("-") ? "neg" : undefined}>{valor}</dd>
        </div>
      ))}
    </dl>
  );
}

export function PantallaCostos() {
  const flujo = useFlujoVisible();
  return (
    <PantallaTabla
      titulo="Costos"
      vista="costos"
      tabla="costos"
      columnas={COLUMNAS_GRILLA.costos}
      contexto={contexto}
      nota={conImpuesto(NOTA)}
      acciones={
        <>
          <BotonFlujo {...flujo} />
          <BotonEdicion
            tabla="costos"
            title="Agrega las salidas de almacén valorizadas y los pagos a subcontratistas que todavía no están aquí"
            onClick={() => operarConConfirmacion("costos:traer", {}, "Costos", "Agregar")}
          >
            Traer de Operación y campo
          </BotonEdicion>
        </>
      }
      arriba={datos => (
        <>
          {flujo.visible && <FlujoCajaObra flujo={datos.flujoCaja} moneda={simboloMoneda(datos._cab)} />}
          <Indicadores datos={datos} />
        </>
      )}
    />
  );
}
