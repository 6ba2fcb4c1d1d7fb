// La leyenda (pie de foto) que lleva una foto de la galería en un solo documento.
import { MAX_LEYENDA } from "@marevia/shared/programa/galeria";
import { useState } from "react";
import { invocar } from "../../nucleo/puente";
import type { Uso } from "./datos";
import { Formulario } from "./Formulario";

/**
 * Edits the caption of a single photo-document link, keeping the draft here and leaving the saving
 * and closing steps to `Formulario`. The draft is compared with the stored caption to decide
 * whether closing would lose something.
 */
interface PropsLeyenda {
  uso: Uso;
  alGuardar: () => unknown;
  alCerrar: () => void;
}

/**
 * The handlers gathered in `ventana` go to `Formulario`, which saves, closes and then runs
 * `alGuardar`.
 */
export function LeyendaUso({ uso, ...ventana }: PropsLeyenda) {
  // Read on mount only; a null caption counts as blank here and in the comparison below.
  const [leyenda, escribir] = useState(uso.leyenda ?? "");
  return (
    <Formulario
      titulo="Leyenda de esta foto en el documento"
      boton="Guardar leyenda"
      listo
      porPerder={leyenda === (uso.leyenda ?? "") ? "" : "La leyenda tiene cambios sin guardar."}
      guardar={() => invocar("galeria:editarUso", { id: uso.id, cambios: { leyenda } })}
      {...ventana}
    >
      {guardando => (
        <div className="campo">
          <label htmlFor="gal-leyenda">Leyenda</label>
          <textarea
            id="gal-leyenda"
            rows={4}
            maxLength={MAX_LEYENDA}
            disabled={guardando}
            value={leyenda}
            onChange={({ target }) => escribir(target.value)}
          />
          <p className="campo-ayuda">
            Solo cambia este documento; la foto de la galería y los demás vínculos conservan sus datos.
          </p>
        </div>
      )}
    </Formulario>
  );
}
