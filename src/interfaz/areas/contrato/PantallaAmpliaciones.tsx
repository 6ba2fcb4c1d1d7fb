// Las ampliaciones de plazo: causal, solicitud, opinión del supervisor y resolución, con sus documentos.
import { rotuloLista } from "@marevia/shared/norma/regimen";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { useRef, useState } from "react";
import type { Vistas } from "../../../respuestas";
import { COLUMNAS_GRILLA } from "../../columnas";
import type { ApiGrilla, FilaGrilla } from "../../grilla/tipos";
import { Boton } from "../../kit/Boton";
import { mostrarInformacion } from "../../kit/dialogos";
import { mostrarAviso } from "../../nucleo/avisos";
import { textoCadena, textoConteo, unirPuntos } from "../../nucleo/formato";
import { useRegimen, useTextoRegimen } from "../../nucleo/permisos";
import { exportarPdf, exportarXlsx } from "../../nucleo/peticiones";
import { useVista } from "../../nucleo/vistas";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { unica } from "../../textos/filas";
import { BloqueMcd } from "./ampliaciones/BloqueMcd";
import { BloqueMgg } from "./ampliaciones/BloqueMgg";
import { BloqueSuspensiones } from "./ampliaciones/BloqueSuspensiones";
import { PlazoVigente } from "./ampliaciones/PlazoVigente";
import { ValorizacionesMayores } from "./ampliaciones/ValorizacionesMayores";

const TITULO = "Ampliaciones de plazo";
/**
 * A new row starts with this state already filled in.
 */
const EN_TRAMITE = { estado: "En trámite" };

/** Una obra privada sigue los de su contrato. */
const PLAZOS_DE_LEY =
  "Plazos en días hábiles (sin sábados, domingos ni feriados nacionales; registre en Proyecto los regionales y los días no laborables). Ley 32069: solicitud hasta 10 días hábiles desde el fin de la causal (o desde la notificación del adicional), +10 con prórroga; supervisor 5; entidad 10. Ley 30225: solicitud hasta 15 días calendario desde el fin de la causal (si vence en día inhábil, el primer día hábil siguiente); supervisor 5 días hábiles; entidad 15. Si la entidad no se pronuncia, queda aprobado lo informado por el supervisor o, sin su opinión, lo solicitado. ";

/** El RLCE no cuenta el plazo desde la notificación del adicional. */
const SIN_NOTIFICACION = COLUMNAS_GRILLA.ampliaciones.filter(({ campo }) => campo !== "f_notif");
/**
 * Picks the columns from the regime that came with the view's data, so the columns and the rows
 * shown belong to the same response.
 */
const columnasDe = ({ regimen }: Vistas["ampliaciones"]) =>
  regimen === "Ley 30225" ? SIN_NOTIFICACION : COLUMNAS_GRILLA.ampliaciones;

/**
 * Takes the regime first and returns the function that describes one row, since the regime decides
 * how the cause is labelled. A missing cuenta counts as 0 days, and an est of "OK" becomes empty
 * text so that only findings are mentioned.
 */
const contextoDe =
  (regimen: string) =>
  ({ cod, causal, estado, cuenta, est }: FilaGrilla): string =>
    `${unirPuntos(cod, rotuloLista(causal, regimen))} — ${unirPuntos(
      estado,
      `suma ${textoConteo(Number(cuenta ?? 0), "día", "días")}`,
      est === "OK" ? "" : est,
    )}`;

/** El documento elegido en una grilla, mientras siga en ella. */
function useElegido(filas: readonly { readonly cod: string | null }[] | undefined) {
  const [cod, elegir] = useState("");
  // The choice is checked against the current rows at each render instead of being cleared with an
  // effect. If the document leaves the grid, or the data has not arrived, the result is empty
  // text; the stored code is kept, so the choice returns if the row does.
  return [filas?.some(fila => fila.cod === cod) ? cod : "", elegir] as const;
}

/**
 * The MGG and MCD choices live here because both the blocks under the table and the PDF buttons
 * above it need them: each block receives its choice and its setter, and the buttons read the same
 * values.
 */
export function PantallaAmpliaciones() {
  const regimen = useRegimen();
  const segunRegimen = useTextoRegimen();
  const citas = segunRegimen("RLGCP 198 y 200", "RLCE 197 y 198");
  // Both laws share one text, and the third argument leaves it empty for a private work. The text
  // ends in a space because the note joins it directly to the next sentence; without it the two
  // would run together.
  const plazos = segunRegimen(PLAZOS_DE_LEY, PLAZOS_DE_LEY, "");
  const grilla = useRef<ApiGrilla>(null);
  // The same view that PantallaTabla shows, read here for the buttons. Until it loads, datos is
  // undefined, hence the optional accesses below.
  const { datos } = useVista("ampliaciones");
  const [mgg, elegirMgg] = useElegido(datos?.mgg);
  const [mcd, elegirMcd] = useElegido(datos?.mcd);

  const exportarExpediente = () => {
    // The selected row comes first, and what unica gives for the loaded rows is used only when
    // nothing is selected. The fallback acts on the row, not on its code: a selected row without a
    // code ends in the message.
    const doc = textoCadena((grilla.current?.filasSeleccionadas()[0] ?? unica(datos?.filas))?.cod);
    // An export needs one specific document, so without a code the user is told to select one and
    // nothing is requested.
    return doc
      ? exportarPdf("ampliacion", { doc })
      : mostrarInformacion(TITULO, "Seleccione una ampliación con su N°.");
  };
  const exportarMgg = () => {
    // With documents in the grid, the chosen one limits the PDF; with none chosen, empty
    // parameters ask for all of them. An empty list, or data still loading, goes on to the notice.
    if (datos?.mgg.length) return exportarPdf("mgg", mgg ? { doc: mgg } : {});
    mostrarAviso(
      "info",
      "No hay documentos de mayores gastos generales: regístrelos en la grilla «Mayores gastos generales» para calcularlos.",
    );
  };

  // The valuation PDF takes a single document, so when both an MGG and an MCD are chosen the MGG
  // one wins; with neither, it covers them all. The blocks above and below receive the view's data
  // from PantallaTabla rather than the optional datos read here.
  return (
    <PantallaTabla
      titulo={TITULO}
      vista="ampliaciones"
      tabla="ampliaciones"
      columnas={COLUMNAS_GRILLA.ampliaciones}
      columnasDe={columnasDe}
      valoresNuevaFila={EN_TRAMITE}
      contexto={contextoDe(regimen)}
      apiRef={grilla}
      nota={`Ampliaciones de plazo (${citas}): causal, fechas y asientos, solicitud, opinión del supervisor y resolución. ${plazos}Solo una ampliación aprobada cambia el plazo; un atraso sin ampliación se valoriza como «obra atrasada».`}
      acciones={
        <>
          <Boton
            icono="pdf"
            title="Ficha, cronología con los plazos, cuantificación y acumulado de la ampliación elegida"
            onClick={exportarExpediente}
          >
            Expediente de la ampliación
          </Boton>
          <Boton
            icono="pdf"
            title="Cálculo de los mayores gastos generales (el elegido o todos)"
            onClick={exportarMgg}
          >
            Cálculo de mayores GG
          </Boton>
          <Boton
            icono="pdf"
            title={`Valorizaciones numeradas de los mayores gastos generales y costos directos aprobados (la elegida o todas), con su reajuste e ${etiquetaImpuesto()}`}
            onClick={() => exportarPdf("val_mayores", mgg || mcd ? { doc: mgg || mcd } : {})}
          >
            Valorización MGG y MCD
          </Boton>
          <Boton
            icono="xlsx"
            title="Mayores gastos generales y costos directos en Excel: valorizaciones, reajuste por comprobante y mayores costos directos"
            onClick={() => exportarXlsx("mayores")}
          >
            Excel MGG y MCD
          </Boton>
          <Boton
            icono="xlsx"
            title="Expediente de las ampliaciones en Excel: causal, fechas, plazos, días, cuantificación, mayores GG y ruta crítica antes y después"
            onClick={() => exportarXlsx("ampliaciones")}
          >
            Excel
          </Boton>
        </>
      }
      arriba={vista => <PlazoVigente datos={vista} />}
      abajo={vista => (
        <>
          <BloqueSuspensiones filas={vista.suspensiones} />
          <BloqueMgg datos={vista} elegido={mgg} alElegir={elegirMgg} />
          <BloqueMcd datos={vista} elegido={mcd} alElegir={elegirMcd} />
          <ValorizacionesMayores filas={vista.valMayores} />
        </>
      )}
    />
  );
}
