// Del costo directo del período al neto a pagar. Cada rótulo lleva a donde nace su dato.

import { etiquetasValorizacion } from "@marevia/shared/indices/ka";
import { rotuloDetraccion, simboloMoneda } from "@marevia/shared/texto/moneda";
import { motivoFila } from "@marevia/shared/texto/valor-motivo";
import { lineaMmPendiente, notasMmPendiente } from "@marevia/shared/valorizacion/mm-pendiente";
import {
  type LineaResumen,
  lineasResumenMes,
  NOTA_REAJ_DIFERIDO,
} from "@marevia/shared/valorizacion/resumen-mes";
import { Bloque } from "../../../kit/Bloque";
import { CeldaNumero } from "../../../kit/Insignia";
import { LineasImporte } from "../../../kit/LineasImporte";
import { navegarA } from "../../../nucleo/estado";
import { formatoNumero } from "../../../nucleo/formato";
import { suavizarMayusculas, textoPantalla } from "../../../nucleo/palabras";
import type { CabeceraValorizacion, DatosValorizacion, HojaValorizacion } from "./datos";

/**
 * Written as screen to concepts because that is short to maintain, then turned round for lookup:
 * "gg ut igv ret" under proyecto becomes gg → proyecto, ut → proyecto and so on. A concept listed
 * under two screens would keep the last one.
 */
const ORIGEN: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries({
    proyecto: "gg ut igv ret",
    reajuste: "k reaj ddir dmat",
    calendario: "adir amat rreg",
    avances: "cde v sub tot neto",
  }).flatMap(([pantalla, claves]) => claves.split(" ").map(clave => [clave, pantalla])),
);

/**
 * Draws the label as a button that navigates to the screen where the figure is entered. A clave
 * without an entry in ORIGEN stays plain text, so a new concept shows correctly but without a link
 * until it is added there.
 */
const RotuloOrigen = ({ clave, rotulo }: LineaResumen) => {
  const pantalla = ORIGEN[clave];
  return pantalla ? (
    <button
      type="button"
      className="enlace val-origen"
      title={`Ver datos de origen de ${rotulo}`}
      onClick={() => navegarA(pantalla)}
    >
      {rotulo}
    </button>
  ) : (
    rotulo
  );
};

/**
 * nota accepts false because the caller writes reajDif && NOTA_REAJ_DIFERIDO; Grupo then leaves
 * the paragraph out.
 */
interface PropsGrupo {
  titulo: string;
  lineas: readonly LineaResumen[];
  moneda: string;
  motivo: string;
  nota?: string | false;
}

const Grupo = ({ titulo, lineas, moneda, motivo, nota }: PropsGrupo) => (
  <section className="val-grupo">
    <h3>{titulo}</h3>
    {nota && <p className="val-nota">{nota}</p>}
    <dl className="lineas-importe">
      <LineasImporte
        atributo="data-concepto"
        lineas={lineas}
        moneda={moneda}
        motivo={motivo}
        rotulo={RotuloOrigen}
      />
    </dl>
  </section>
);

/**
 * Draws nothing at all when lineaMmPendiente finds no pending line. Otherwise the general line
 * comes first and the notes of each item follow, with their figures written by formatoNumero.
 */
function MayoresPendientes({ hoja }: { hoja: HojaValorizacion }) {
  const linea = lineaMmPendiente(hoja);
  if (!linea) return null;
  return (
    <div className="val-pendientes">
      <p>
        <b>{linea.rotulo}:</b> <CeldaNumero v={linea.valor} /> ({linea.nota})
      </p>
      {notasMmPendiente(hoja.lineas, formatoNumero).map(({ cod, texto }) => (
        <p key={cod}>
          {cod}: {texto}
        </p>
      ))}
    </div>
  );
}

/**
 * An empty name is replaced by a non-breaking space, which keeps the height of the line so that
 * both signature boxes stay aligned.
 */
const Firma = ({ nombre, cargo }: { nombre: string; cargo: string }) => (
  <div>
    <span>{nombre || "\u00a0"}</span>
    {cargo}
  </div>
);

interface PropsResumen {
  datos: DatosValorizacion;
  cabecera: CabeceraValorizacion;
}

/**
 * Builds a single ordered list of lines and cuts it into three groups, so a line appears in one
 * group only and the order set by lineasResumenMes is kept.
 */
export function ResumenValorizacion({ datos, cabecera }: PropsResumen) {
  const { valorizacion: hoja, calendario, reajustePropio, reajDif, notaRedondeo100 } = datos;
  const { inei, moneda, penAntesIgv } = cabecera;
  // calendario is handed over three times, as the source of the penalty, of the adjustments and of
  // the payment. The labels depend on inei, and the wording of the detracción comes from the
  // header.
  const lineas = lineasResumenMes({
    filas: etiquetasValorizacion(inei),
    valores: hoja.resumen,
    penalidad: calendario,
    penAntesIgv,
    ajustes: calendario,
    reajustePropio,
    pago: calendario,
    detraccion: rotuloDetraccion(cabecera),
  });
  const desde = (clave: string) => lineas.findIndex(linea => linea.clave === clave);
  // Shared by the three groups. The reason is taken from calendario, and from the summary of the
  // sheet only when calendario is null or undefined.
  const comunes = { moneda, motivo: motivoFila(calendario ?? hoja.resumen) };
  return (
    <Bloque
      titulo={suavizarMayusculas(hoja.titulo) || "Valorización"}
      simbolo={simboloMoneda(cabecera)}
      extra={<span className="val-fechas">{hoja.fechas}</span>}
    >
      <div className="val-grupos">
        <Grupo titulo="Valorización" lineas={lineas.slice(0, desde("reaj"))} {...comunes} />
        <Grupo
          titulo="Reajuste y amortizaciones"
          lineas={lineas.slice(desde("reaj"), desde("sub"))}
          nota={reajDif && NOTA_REAJ_DIFERIDO}
          {...comunes}
        />
        <Grupo titulo="Pago" lineas={lineas.slice(desde("sub"))} {...comunes} />
        <div className="val-aparte">
          <MayoresPendientes hoja={hoja} />
          {notaRedondeo100 && <p className="bloque-nota">{notaRedondeo100}</p>}
        </div>
        <div>
          {hoja.nota && <p className="bloque-nota">{textoPantalla(hoja.nota)}</p>}
          <div className="val-firmas">
            <Firma nombre={hoja.firmas.residente} cargo="Residente de obra" />
            <Firma nombre={hoja.firmas.supervisor} cargo="Supervisor / inspector" />
          </div>
        </div>
      </div>
    </Bloque>
  );
}
