// Los sectores (pisos, bloques, frentes) que se eligen en los grupos de la planilla de metrados.
import { useState } from "react";
import { abrirDialogo, type BotonDialogo } from "../../../kit/dialogos";
import { operar } from "../datos";
import { insistir } from "./pedir";

/** Sin permiso de edición, la ventana solo se lee. */
export const botonesGuardar = (editable: boolean): BotonDialogo<boolean>[] =>
  editable
    ? [
        { texto: "Cancelar", valor: false },
        { texto: "Guardar", valor: true, variante: "primario", id: "dlg-aceptar" },
      ]
    : [{ texto: "Cerrar", valor: false }];

interface PropsSectores {
  /**
   * Mutable holder: the component writes the current text here and dialogoSectores reads it once
   * the dialog closes.
   */
  escrito: { texto: string };
  sugeridos: readonly string[];
  editable: boolean;
}

function Sectores({ escrito, sugeridos, editable }: PropsSectores) {
  const [texto, escribir] = useState(escrito.texto);
  // Both writes are needed: the holder carries the text out of the dialog, the state redraws the
  // textarea. The suggestion buttons also go through here, so clicking "Bloque A" after "Piso 1"
  // gives two lines, with no leading line break when the text was empty.
  const cambiar = (nuevo: string) => {
    escrito.texto = nuevo;
    escribir(nuevo);
  };
  return (
    <>
      <p className="dlg-explicacion">
        Un sector por línea (piso, bloque, frente). Se eligen en los grupos de la planilla y dan el reporte
        «Metrado por sector».
      </p>
      <textarea
        rows={8}
        aria-label="Sectores"
        readOnly={!editable}
        value={texto}
        onChange={evento => cambiar(evento.target.value)}
        data-autofoco=""
      />
      {editable && sugeridos.length > 0 && (
        <p className="met-sugeridos">
          Frentes de la gestión de obra:{" "}
          {sugeridos.map(nombre => (
            <button
              key={nombre}
              type="button"
              className="btn chico"
              onClick={() => cambiar(texto === "" ? nombre : `${texto}\n${nombre}`)}
            >
              {nombre}
            </button>
          ))}
        </p>
      )}
    </>
  );
}

export async function dialogoSectores(
  sectores: readonly string[],
  sugeridos: readonly string[],
  editable: boolean,
): Promise<void> {
  // The list as it was on opening, in the same one-per-line form as the edited text. It is sent
  // along with the new text when saving.
  const antes = sectores.join("\n");
  await insistir<{ texto: string }, object>(
    async anterior => {
      // When an earlier attempt is passed in, its text is shown again, so what the user typed is
      // not replaced by the original list.
      const escrito = anterior ?? { texto: antes };
      const guardar = await abrirDialogo(
        "Sectores de la planilla",
        <Sectores escrito={escrito} sugeridos={sugeridos} editable={editable} />,
        botonesGuardar(editable),
      );
      // Null means there is nothing to send. Without edit permission the only button gives false,
      // so that path also ends here.
      return guardar ? escrito : null;
    },
    ({ texto }) => operar({ op: "guardarConfig", sectores: texto, antes }, "Sectores guardados."),
  );
}
