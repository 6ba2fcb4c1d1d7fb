// El informe o resumen del período: avance, SPI, CPI y valorización del mes.
import { conImpuesto, etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import { lineasResumenMes, rotuloReajusteNeto } from "@marevia/shared/valorizacion/resumen-mes";
import type { Vistas } from "../../../respuestas";
import { Bloque } from "../../kit/Bloque";
import { Boton } from "../../kit/Boton";
import { abrirPanelIa, BotonIa } from "../../kit/BotonIa";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { CeldaNumero } from "../../kit/Insignia";
import { LineasImporte } from "../../kit/LineasImporte";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { navegarA, pedirIa, useEstado } from "../../nucleo/estado";
import { formatoPorcentaje } from "../../nucleo/formato";
import { textoPantalla } from "../../nucleo/palabras";
import { exportarPdf } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import "./informe.css";

/**
 * Presents the report of the cut-off period: progress indices on the left, the month's valuation
 * on the right and a written reading below. The outer component waits for the view and its header,
 * and subscribes to the settings that change the wording; the inner one then draws with data
 * guaranteed present. The figures are picked by key from two lists of labels, and the valuation
 * list is rebuilt on each render because its tax label can change.
 */
type DatosInforme = Vistas["informe"];

/**
 * Order here is the order on screen. As const keeps every key as a literal type, so reading
 * izquierda with one of them is checked by the compiler.
 */
const AVANCE = [
  ["cdvig", "Costo directo vigente"],
  ["cdpa", "Programado acumulado (CD)"],
  ["cdea", "Valorizado acumulado (CD)"],
  ["avance", "Avance acumulado"],
  ["spi", "Índice de plazo (SPI)"],
  ["cra", "Costo real acumulado"],
  ["cpi", "Índice de costo (CPI)"],
] as const;

/**
 * A function rather than a constant: etiquetaImpuesto must be read at render time, and the
 * adjustment label depends on reajDif. The list holds no penalty line, since the penalty goes to
 * lineasResumenMes separately, along with the flag penAntesIgv.
 */
const filasValorizacion = (reajDif: boolean) =>
  [
    ["v", `Valorización sin ${etiquetaImpuesto()}`],
    ["reajNeto", rotuloReajusteNeto(reajDif)],
    ["amort", "Amortizaciones"],
    ["sub", "Subtotal"],
    ["igv", etiquetaImpuesto()],
    ["tot", "Total"],
    ["ret", "Retención"],
    ["neto", "Neto a pagar"],
  ] as const;

export function PantallaInforme() {
  const { datos, error, recargar } = useVista("informe");
  const cabecera = useCabeceraVista(datos);
  // The values of these two subscriptions are discarded on purpose. The label helpers are plain
  // functions that React can't track, so without the subscriptions a change of mode or tax label
  // would leave the old words on screen. They also stay above the early return to keep the hook
  // order fixed.
  useEstado(e => e.modoInternacional);
  useEstado(e => e.impuestoEtiqueta);
  if (!datos || !cabecera) return <EsperaVista titulo="Informe" error={error} recargar={recargar} regla />;
  return <Informe datos={datos} />;
}

function Informe({ datos }: { datos: DatosInforme }) {
  const { _cab, informe, notaAcumulado, pen, reajDif } = datos;
  const { izquierda, derecha } = informe;
  // Without a cut-off period the photo gallery opens for period 1; a cut-off of 4 gives per 4.
  const destino = { documento: "informe", per: _cab.corte ?? 1 };
  // Opens the assistant panel before sending the request, which is tagged "informe".
  const conIa = () => {
    abrirPanelIa(true);
    pedirIa("", "informe");
  };
  // Only the key avance is marked as a percentage; the SPI, the CPI and the amounts go through the
  // ordinary number cell.
  return (
    <>
      <CabeceraPantalla titulo="Informe" sub={textoPantalla(informe.titulo)} regla>
        <Boton onClick={() => navegarA("galeria", { destino })}>Fotos del período</Boton>
        <Boton variante="primario" icono="pdf" onClick={() => exportarPdf("informe")}>
          PDF
        </Boton>
        <BotonIa onClick={conIa}>Informe con IA</BotonIa>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>
        Resumen del período de corte con datos del calendario, la valorización y la bitácora. Revise el texto
        y adjunte el sustento antes de emitirlo.
      </NotaAyuda>
      <div className="inf-partes">
        <Bloque titulo="Avance y control">
          <dl className="lineas-importe">
            {AVANCE.map(([clave, rotulo]) => (
              <Indicador key={clave} rotulo={rotulo} valor={izquierda[clave]} pct={clave === "avance"} />
            ))}
          </dl>
          {notaAcumulado && <p className="bloque-nota">{notaAcumulado}</p>}
        </Bloque>
        <Bloque titulo="Valorización del período" simbolo={simboloMoneda(_cab)}>
          <dl className="lineas-importe">
            <LineasImporte
              atributo="data-concepto"
              lineas={lineasResumenMes({
                filas: filasValorizacion(reajDif),
                valores: derecha,
                penalidad: pen,
                penAntesIgv: _cab.penAntesIgv,
              })}
            />
          </dl>
        </Bloque>
      </div>
      <Bloque titulo="Lectura del período">
        <p className="inf-lectura">{conImpuesto(textoPantalla(informe.lectura))}</p>
      </Bloque>
    </>
  );
}

/**
 * The value is typed unknown because it may not be a number. Even the percentage row is formatted
 * only when the value is finite; anything else falls to CeldaNumero instead of reaching the
 * percentage formatter.
 */
const Indicador = ({ rotulo, valor, pct }: { rotulo: string; valor: unknown; pct: boolean }) => (
  <>
    <dt>{rotulo}</dt>
    <dd>{pct && esNumeroFinito(valor) ? formatoPorcentaje(valor, 1) : <CeldaNumero v={valor} />}</dd>
  </>
);
