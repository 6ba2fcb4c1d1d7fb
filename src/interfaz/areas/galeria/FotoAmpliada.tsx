// Una foto de la galería ampliada, con sus fechas y sus datos, y guardar una copia del original.
import { Boton } from "../../kit/Boton";
import { Modal } from "../../kit/Modal";
import { fechaCorta, fechaHora, textoTamano, unirPuntos } from "../../nucleo/formato";
import { invocarConAviso } from "../../nucleo/peticiones";
import { type Foto, tituloDe } from "./datos";
import { Miniatura } from "./Miniatura";

/**
 * Shows one photo at full size in a window, with a list of its dates and file data below. The
 * texts are worked out from `foto` on each render, with no local state. The footer button, present
 * when `original` is 1, asks for a copy by id and announces the path it was saved to.
 */
export function FotoAmpliada({ foto, alCerrar }: { foto: Foto; alCerrar: () => void }) {
  const { id, fecha, fuente, toma, zona, carga, nombre, ancho, alto } = foto;
  // The labels also serve as React keys, so they must stay distinct. Without a date the first row
  // says "Sin fecha" and leaves out `fuente`; missing byte counts are shown as 0.
  const datos = [
    ["Fecha de toma", unirPuntos(fechaCorta(fecha) || "Sin fecha", fecha && fuente)],
    ["Metadato original de captura", [fechaHora(toma) || "No disponible", zona].filter(Boolean).join(" ")],
    ["Fecha de ingreso a la obra", fechaHora(carga)],
    [
      "Archivo",
      unirPuntos(
        nombre,
        `${ancho} × ${alto}`,
        `original ${textoTamano(foto.bytes_original ?? 0)}`,
        `copia ${textoTamano(foto.bytes_jpeg ?? 0)}`,
      ),
    ],
  ] as const;
  return (
    <Modal
      titulo={tituloDe(foto)}
      alCerrar={alCerrar}
      className="gal-ampliada"
      pie={
        foto.original === 1 && (
          <Boton
            onClick={() =>
              invocarConAviso("galeria:original", { id }, ({ ruta }) => `Original guardado: ${ruta}`)
            }
          >
            Guardar copia del original
          </Boton>
        )
      }
    >
      <Miniatura foto={foto} grande />
      {foto.descripcion && <p>{foto.descripcion}</p>}
      <dl>
        {datos.map(([rotulo, dato]) => (
          <div key={rotulo}>
            <dt>{rotulo}</dt>
            <dd>{dato}</dd>
          </div>
        ))}
      </dl>
    </Modal>
  );
}
