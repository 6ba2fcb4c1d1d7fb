// Editar los datos de una o varias fotos de la galería a la vez: fecha de toma, frente, partida, etiquetas.
import { LARGOS } from "@marevia/shared/programa/galeria";
import { useState } from "react";
import { codigoYDescripcion, textoConteo } from "../../nucleo/formato";
import { invocar } from "../../nucleo/puente";
import type { Foto, Galeria } from "./datos";
import { Formulario } from "./Formulario";

/**
 * Each key serves as the property read from the photo, the name sent in cambios and, for the plain
 * text fields, the entry in LARGOS that limits its length. Renaming one affects all of these; the
 * order is that of the form.
 */
const CAMPOS = {
  titulo: "Título",
  descripcion: "Descripción",
  fecha: "Fecha de toma",
  frente: "Frente",
  par: "Partida",
  etiquetas: "Etiquetas (separadas por comas)",
} as const;
type Campo = keyof typeof CAMPOS;
/**
 * The cast is needed because Object.keys is typed as string[].
 */
const CLAVES = Object.keys(CAMPOS) as Campo[];

interface PropsEditar {
  fotos: readonly Foto[];
  partidas: Galeria["partidas"];
  alGuardar: () => unknown;
  alCerrar: () => void;
}

/**
 * ventana gathers alGuardar and alCerrar, which go on to Formulario untouched.
 */
export function EditarFotos({ fotos, partidas, ...ventana }: PropsEditar) {
  // Defined just when a single photo is being edited. With several, the fields start blank instead
  // of showing the values of one of them as if they were common to all.
  const [unica] = fotos.length === 1 ? fotos : [];
  // The function runs once, on mount, so a later change of fotos does not refill the fields. A
  // null in the photo becomes "", which keeps the inputs controlled.
  const [valores, fijarValores] = useState(
    () => Object.fromEntries(CLAVES.map(campo => [campo, unica?.[campo] ?? ""])) as Record<Campo, string>,
  );
  // Decides what is sent, whatever the fields contain. Unticking a field disables it but keeps its
  // text in valores, ready if it is ticked again.
  const [marcados, marcar] = useState<readonly Campo[]>([]);
  // Sends the same changes for every id. Ticking just Partida and choosing «Sin partida» sends {
  // par: "" }, which clears that value and leaves the remaining fields out of the request.
  const guardar = () =>
    invocar("galeria:editar", {
      ids: fotos.map(({ id }) => id),
      cambios: Object.fromEntries(marcados.map(campo => [campo, valores[campo]])),
    });
  return (
    <Formulario
      titulo={`Editar ${textoConteo(fotos.length, "foto", "fotos")}`}
      boton="Aplicar cambios"
      listo={marcados.length > 0}
      porPerder={marcados.length > 0 ? "Hay cambios sin guardar en este formulario." : ""}
      guardar={guardar}
      {...ventana}
    >
      {guardando => (
        <>
          <p className="dlg-explicacion">
            Marque los campos que desea aplicar. Los demás, incluidas las fechas de cada foto, se conservan.
            Marcar un campo y dejarlo vacío borra ese dato.
          </p>
          <div className="gal-campos">
            {CLAVES.map(campo => {
              const marcado = marcados.includes(campo);
              const id = `gal-${campo}`;
              // Shared by the select, the textarea and the inputs. The aria-label is needed
              // because the visible label wraps the checkbox and so names that, not the field.
              const comunes = {
                id,
                "aria-label": CAMPOS[campo],
                disabled: !marcado || guardando,
                value: valores[campo],
                onChange: ({ target }: { target: { value: string } }) =>
                  fijarValores({ ...valores, [campo]: target.value }),
              };
              return (
                <div key={campo} className="campo">
                  <label className="marca-casilla">
                    <input
                      type="checkbox"
                      checked={marcado}
                      disabled={guardando}
                      onChange={() =>
                        marcar(marcado ? marcados.filter(otro => otro !== campo) : [...marcados, campo])
                      }
                    />
                    Aplicar {CAMPOS[campo].toLocaleLowerCase("es")}
                  </label>
                  {campo === "par" ? (
                    <select {...comunes}>
                      <option value="">Sin partida</option>
                      {partidas.map(partida => (
                        <option key={partida.cod} value={partida.cod}>
                          {codigoYDescripcion(partida)}
                        </option>
                      ))}
                    </select>
                  ) : campo === "descripcion" ? (
                    <textarea {...comunes} rows={3} maxLength={LARGOS.descripcion} />
                  ) : campo === "fecha" ? (
                    <input {...comunes} type="date" />
                  ) : (
                    <input {...comunes} type="text" maxLength={LARGOS[campo]} />
                  )}
                </div>
              );
            })}
          </div>
        </>
      )}
    </Formulario>
  );
}
