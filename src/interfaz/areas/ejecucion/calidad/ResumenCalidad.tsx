// Cuántos ensayos y protocolos de calidad salieron conformes, y las plantillas rápidas para agregar otro.
import type { Vistas } from "../../../../respuestas";
import { Boton } from "../../../kit/Boton";
import { navegarA } from "../../../nucleo/estado";
import { usePermisoEdicion } from "../../../nucleo/permisos";
import { guardarEnTabla } from "../../../nucleo/peticiones";
import { ensayoDePlantilla, PLANTILLAS_ENSAYO } from "./plantillas";
import "./calidad.css";

/** Cómo van los controles, y los botones para anotar los más comunes. */
export function ResumenCalidad({ datos: { filas, _cab } }: { datos: Vistas["ensayos"] }) {
  // Without edit permission the quick templates are not drawn; the counts still are.
  const editable = usePermisoEdicion("ensayos");
  // Counts exact matches, so a row with no verdict is in neither count.
  const con = (conformidad: string) => filas.filter(({ conforme }) => conforme === conformidad).length;
  const conformes = con("Conforme");
  const noConformes = con("No conforme");
  // Obtained by subtraction, so it takes in rows with an empty conforme or any other value, and
  // the three figures always add up to the total. With 10 rows, 6 conforming and 1 not, 3 are
  // waiting.
  const enEspera = filas.length - conformes - noConformes;
  // Measured against all the rows, waiting ones included: 2 of 3 gives « (67 %)». With no rows the
  // expression is false, which React does not draw, and 0 / 0 is never shown as NaN.
  const parte = filas.length > 0 && ` (${Math.round((100 * conformes) / filas.length)} %)`;
  return (
    <div className="banda">
      <span>
        Protocolos registrados: <b>{filas.length}</b>
      </span>
      <span>
        Conformes: <b>{conformes}</b>
        {parte}
      </span>
      <span className={noConformes > 0 ? "calidad-falla" : undefined}>
        No conformes: <b>{noConformes}</b>
      </span>
      {enEspera > 0 && (
        <span>
          En espera: <b>{enEspera}</b>
        </span>
      )}
      {editable && (
        <span className="calidad-plantillas">
          Plantillas rápidas:
          {PLANTILLAS_ENSAYO.map(plantilla => (
            <Boton
              key={plantilla.tipo}
              chico
              title={`Agrega el ensayo con su norma; complete la partida y el resultado. Ejemplo: ${plantilla.ejemplo}`}
              onClick={() =>
                guardarEnTabla(
                  "ensayos",
                  [ensayoDePlantilla(plantilla, filas, _cab)],
                  `Plantilla de ensayo: ${plantilla.tipo}`,
                )
              }
            >
              {plantilla.boton}
            </Boton>
          ))}
        </span>
      )}
      <button
        type="button"
        className="enlace"
        onClick={() => navegarA("gestion_operacion", { pestana: "incidencias" })}
      >
        Defectos por reparar
      </button>
    </div>
  );
}
