// La Revisión: observaciones de la obra y comprobaciones que bloquean el cierre del período.
import { useEffect } from "react";
import { Boton } from "../../kit/Boton";
import { BotonIa } from "../../kit/BotonIa";
import { CabeceraPantalla } from "../../kit/CabeceraPantalla";
import { Icono } from "../../kit/Icono";
import { BotonMostrarAyuda, NotaAyuda } from "../../kit/NotaAyuda";
import { pedirIa, useEstado } from "../../nucleo/estado";
import { formatoNumero } from "../../nucleo/formato";
import { textoPantalla } from "../../nucleo/palabras";
import { exportarPdf, exportarXlsx } from "../../nucleo/peticiones";
import { useCabeceraVista, useVista } from "../../nucleo/vistas";
import { EsperaVista } from "../../tabla/EsperaVista";
import { type DatosRevision, gruposPendientes, lineaEstado } from "./revision/datos";
import { FilasPorRevisar } from "./revision/FilasPorRevisar";
import { TablaComprobaciones } from "./revision/TablaComprobaciones";
import "./revision/revision.css";

/**
 * Shows what must be looked at before closing the period: the rows to review, a status line and
 * the checks, with the passed ones folded away. The outer component waits for the data; the inner
 * one derives everything from that single view and stores no state. Arriving with a request about
 * blocks also returns the screen to the top.
 */
const PREGUNTA =
  "Revise las comprobaciones antes del cierre: explique cada observación y priorice qué corregir primero.";

/**
 * The inner component assumes loaded data, so the wait for both the view and its header is settled
 * here.
 */
export function PantallaRevision() {
  const { datos, error, recargar } = useVista("revision");
  const cabecera = useCabeceraVista(datos);
  if (!datos || !cabecera) return <EsperaVista titulo="Revisión" error={error} recargar={recargar} regla />;
  return <Revision datos={datos} />;
}

function Revision({ datos }: { datos: DatosRevision }) {
  const { filas, revision } = datos;
  // One result supplies the sentence and its tone: correcto picks the class and the icon together.
  // An empty text removes the whole line.
  const { texto, correcto } = lineaEstado(datos);
  const pedido = useEstado(e => e.params);
  // Only the presence of the key bloqueos counts, not its value. The dependency is the params
  // object itself, so a new navigation that brings a new object scrolls up again even with equal
  // contents. It runs after the render and needs the .pantalla container to be in the document.
  useEffect(() => {
    // Lo que impide cerrar está arriba, aunque se haya dejado la lista por otro lugar.
    if ("bloqueos" in pedido) document.querySelector(".pantalla")!.scrollTop = 0;
  }, [pedido]);
  // Strict comparison with "OK": any other state stays out of the folded list. The pending table
  // receives all the checks, and gruposPendientes does the grouping.
  const correctas = revision.checks.filter(({ estado }) => estado === "OK");
  // The count of blocks is converted to a number, and anything that can't be converted shows as 0
  // instead of NaN. The passed checks are wrapped as a single group without a heading because the
  // table accepts only groups, and the folding section is left out when none has passed.
  return (
    <>
      <CabeceraPantalla
        titulo="Revisión"
        sub={
          <>
            Bloqueos de cierre: <b>{formatoNumero(Number(revision.bloqueos) || 0, 0)}</b>
          </>
        }
        regla
      >
        <Boton
          icono="pdf"
          title="Hoja de verificación antes del cierre, con cada comprobación y su estado"
          onClick={() => exportarPdf("revision")}
        >
          Hoja de verificación
        </Boton>
        <Boton icono="xlsx" title="Hoja de verificación en Excel" onClick={() => exportarXlsx("revision")}>
          Excel
        </Boton>
        <BotonIa onClick={() => pedirIa(PREGUNTA, "revision_cierre")}>Revisar con IA</BotonIa>
        <BotonMostrarAyuda />
      </CabeceraPantalla>
      <NotaAyuda>
        Las comprobaciones marcadas "Bloquea cierre" impiden cerrar el período hasta corregirlas. Un resultado
        OK no acredita conformidad contractual ni calidad.
      </NotaAyuda>
      <FilasPorRevisar filas={filas} />
      {texto && (
        <p className={`rev-estado ${correcto ? "est-ok" : "est-rev"}`} role="status">
          <Icono n={correcto ? "check" : "alerta"} />
          {textoPantalla(texto)}
        </p>
      )}
      <TablaComprobaciones grupos={gruposPendientes(revision.checks)} />
      {correctas.length > 0 && (
        <details className="desplegable">
          <summary>Correctas ({correctas.length})</summary>
          <TablaComprobaciones grupos={[{ checks: correctas }]} />
        </details>
      )}
    </>
  );
}
