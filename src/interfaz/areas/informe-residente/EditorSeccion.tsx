// El editor de una sección del informe del residente: su texto, lo calculado y «Redactar con IA».
import { SECCION } from "@marevia/shared/programa/informe-residente";
import { Bloque } from "../../kit/Bloque";
import { Boton } from "../../kit/Boton";
import { BotonIa } from "../../kit/BotonIa";
import { Insignia } from "../../kit/Insignia";
import { navegarA } from "../../nucleo/estado";
import { BloqueInforme } from "./BloqueInforme";
import { CamposInforme } from "./DatosDelInforme";
import type { PropsSeccion, SeccionInforme } from "./datos";
import { ListaBitacora } from "./ListaBitacora";
import { PanelFotos } from "./PanelFotos";
import { TablaLibre } from "./TablaLibre";
import { TextoSeccion } from "./TextoSeccion";
import { useRedaccion } from "./useRedaccion";

/**
 * Puts a section together from independent parts: the calculated blocks, photos and signatures
 * depend on tipo, the logbook on clave, and the text and free table on the section's definition.
 * Several can appear at once, always in the order written here.
 */
export function EditorSeccion(props: PropsSeccion) {
  const { datos, seccion, editable } = props;
  // A section without a number shows its bare title; with num 4 the heading starts with "4. ".
  // Being left out of the report only adds the badge: the section can still be edited.
  const { clave, num, titulo, tipo, incluir } = seccion;
  // Fixed per section, not per report. Without rotuloTexto there is no text field, without tabla
  // no free table, and without ia no drafting button; tabla also supplies the column headings.
  const { ayuda, rotuloTexto, tabla, ia } = SECCION[clave];
  // Called for every section, even those that offer no AI, because a hook cannot depend on a
  // condition. The remarks it returns are shown above the content and redactar is what the button
  // runs.
  const { observaciones, redactar } = useRedaccion(datos.per, seccion);
  return (
    <Bloque
      titulo={num === null ? titulo : `${num}. ${titulo}`}
      extra={
        <>
          {!incluir && <Insignia texto="No se incluye" clase="neutra" />}
          {ia && editable && (
            <BotonIa
              chico
              title="Redacta esta sección con los datos del cálculo (usa 1 informe de su cuota de IA)"
              onClick={redactar}
            >
              Redactar con IA
            </BotonIa>
          )}
        </>
      }
    >
      {observaciones.length > 0 && (
        <div className="ir-observaciones" role="alert">
          Revise antes de emitir: la IA escribió cifras que no están en los datos del cálculo (marcadas en el
          texto).
          <ul>
            {observaciones.map((observacion, i) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: una misma cifra puede estar dos veces.
              <li key={i}>{observacion}</li>
            ))}
          </ul>
        </div>
      )}
      <p className="ir-ayuda">{ayuda}</p>
      {tipo === "datos" && <Calculado {...props} />}
      {clave === "ocurrencias" && <ListaBitacora datos={datos} editable={editable} />}
      {tipo === "fotos" && <PanelFotos datos={datos} editable={editable} />}
      {tipo === "firmas" && <Firmas {...props} />}
      {rotuloTexto && <TextoSeccion {...props} rotulo={rotuloTexto} />}
      {tabla && <TablaLibre {...props} columnas={tabla} />}
    </Bloque>
  );
}

/** Sin lo que escribió el residente, que está en su campo. */
const esCalculado = ({ tipo }: SeccionInforme["bloques"][number]) =>
  tipo !== "parrafos" && tipo !== "detalle";

/**
 * The filter runs before the keys are given out, so the indexes count only the blocks that are
 * drawn.
 */
const Calculado = ({ seccion }: PropsSeccion) => (
  <div className="ir-calculado">
    <p className="ir-origen">Calculado por Marevia · no editable</p>
    {seccion.bloques.filter(esCalculado).map((bloque, i) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: los bloques de una sección no cambian de orden.
      <BloqueInforme key={i} bloque={bloque} />
    ))}
  </div>
);

/**
 * The blocks are keyed by their type, so this section can hold only one of each. The four fields
 * below are the same saved options as in the general data: a change made here appears there as
 * well, and nothing is stored under the signatures section itself.
 */
function Firmas({ datos, seccion, editable }: PropsSeccion) {
  return (
    <>
      <div className="ir-calculado">
        <p className="ir-origen">Firmas del informe</p>
        {seccion.bloques.map(bloque => (
          <BloqueInforme key={bloque.tipo} bloque={bloque} />
        ))}
      </div>
      <p className="ir-ayuda">
        Los nombres del residente y del supervisor salen de Proyecto.{" "}
        <Boton chico variante="fantasma" onClick={() => navegarA("proyecto")}>
          Abrir Proyecto
        </Boton>
      </p>
      <CamposInforme
        datos={datos}
        editable={editable}
        campos={["fecha", "lugar", "cipResidente", "cipSupervisor"]}
      />
    </>
  );
}
