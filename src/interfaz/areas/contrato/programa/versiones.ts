// Guardar el programa como una versión: qué se pregunta y qué se pide.

import { fieldOf } from "@marevia/shared/catalogo";
import { pedirDatos } from "../../../kit/dialogos";
import { erroresFormulario } from "../../../textos/formularios";

/**
 * The catalogue's own field definitions serve to validate the dialog, so its rules are not
 * repeated here. The `!` takes for granted that these fields exist.
 */
const DOC = fieldOf("programa_version", "doc")!;
const MOTIVO = fieldOf("programa_version", "motivo")!;
export const TIPOS_VERSION = fieldOf("programa_version", "tipo")!.opciones!;

const EXPLICACION =
  "Hay períodos cerrados: la versión que actualiza el Programa vigente necesita el documento que la origina. Queda en Borrador hasta aprobarla; los cierres conservan lo programado.";

/** Null si se canceló. Sin períodos cerrados no hay nada que preguntar. */
export async function pedirVersionPrograma(
  tipo: string,
  hayCerrados: boolean,
  explicacion = EXPLICACION,
): Promise<object | null> {
  // Without closed periods this is the whole order: no dialog, no `doc` and no `motivo`.
  const pedido = { op: "guardar", tipo };
  if (!hayCerrados) return pedido;
  const valores = await pedirDatos(
    "Guardar el programa como versión",
    [
      {
        clave: "doc",
        etiqueta: "Documento que la origina (adicional, ampliación, asiento u orden)",
        obligatorio: true,
      },
      { clave: "motivo", etiqueta: "Motivo (opcional)", multilinea: true },
    ],
    "Guardar versión",
    explicacion,
    false,
    escritos =>
      erroresFormulario(
        escritos,
        { doc: DOC, motivo: MOTIVO },
        { doc: "Escriba el documento que origina la versión." },
      ),
  );
  // A cancelled dialog ends here, and callers must check for null before sending.
  if (!valores) return null;
  const motivo = valores.motivo!.trim();
  // The reason is trimmed, and one made only of spaces becomes an empty string; spreading that
  // adds no key, so `motivo` is absent and not blank.
  return { ...pedido, doc: valores.doc!.trim(), ...(motivo && { motivo }) };
}
