// Los controles de calidad: ensayos de laboratorio, protocolos y pruebas de cada partida.
import { COLUMNAS_GRILLA } from "../../columnas";
import type { FilaGrilla } from "../../grilla/tipos";
import { Boton } from "../../kit/Boton";
import { unirPuntos } from "../../nucleo/formato";
import { useTextoRegimen } from "../../nucleo/permisos";
import { exportarPdf } from "../../nucleo/peticiones";
import { PantallaTabla } from "../../tabla/PantallaTabla";
import { ResumenCalidad } from "./calidad/ResumenCalidad";

/**
 * norma goes straight after "valorización" with no space between, so a non-empty value must bring
 * its own leading space. An empty string leaves the sentence complete.
 */
const notaDe = (norma: string) =>
  `Ensayos de laboratorio, protocolos y pruebas, ligados a la partida y al período por su fecha. Arman el documento «Controles de calidad del período» del expediente de la valorización${norma} y la tabla de calidad del Informe del residente. Un control no conforme pide la acción correctiva antes de valorizar lo observado.`;
const DIRECTIVA = " (Directiva 018-2025-OECE-CD, ítem 12)";

/**
 * A resultado of "210" with conforme "Sí" gives "210 (Sí)". est is added only when it differs from
 * "OK", and an empty half is filtered out so that no loose dash remains.
 */
function contexto({ ref, tipo, par, resultado, conforme, est }: FilaGrilla): string {
  const hallado = [resultado, conforme && `(${conforme})`].filter(Boolean).join(" ");
  return [unirPuntos(ref, tipo, par), unirPuntos(hallado, est === "OK" ? "" : est)]
    .filter(Boolean)
    .join(" — ");
}

/**
 * The first two regime texts both cite the directive and the third adds nothing. useTextoRegimen
 * is a hook, so its call must stay unconditional.
 */
export const PantallaCalidad = () => (
  <PantallaTabla
    titulo="Controles de calidad"
    vista="ensayos"
    tabla="ensayos"
    porElFinal
    columnas={COLUMNAS_GRILLA.ensayos}
    contexto={contexto}
    nota={notaDe(useTextoRegimen()(DIRECTIVA, DIRECTIVA, ""))}
    acciones={
      <Boton icono="pdf" onClick={() => exportarPdf("calidad")}>
        Controles del período
      </Boton>
    }
    arriba={datos => <ResumenCalidad datos={datos} />}
  />
);
