// El cuerpo de un informe redactado por el asistente, con sus cifras a la vista.
import { esc } from "../pagina";
import { nota, seccion } from "../piezas";

export interface SeccionInforme {
  titulo: string;
  /** Lo escrito entre ⟦ y ⟧ es una cifra tomada de la obra. */
  parrafos: readonly string[];
}

const resaltar = (parrafo: string): string =>
  esc(parrafo).replace(/⟦([^⟦⟧]*)⟧/g, '<span style="background:#fdf1d6">$1</span>');

export function informeIa(
  secciones: readonly SeccionInforme[],
  observaciones: readonly string[],
  { ocultarMarcaSoftware }: { ocultarMarcaSoftware: boolean },
): string {
  const cuerpo = secciones.map(({ titulo, parrafos }) =>
    seccion(titulo, parrafos.map(p => `<p>${resaltar(p)}</p>`).join("")),
  );
  const porRevisar =
    observaciones.length > 0 ? nota(`Cifras por revisar: ${observaciones.join("; ")}`, true) : "";
  const origen = ocultarMarcaSoftware
    ? "de los resultados verificados del expediente"
    : "de los resultados del motor de Marevia";
  return `${cuerpo.join("")}${porRevisar}<div class="nota">Redactado con asistencia de IA a partir ${origen}. Revise el texto antes de emitirlo.</div>`;
}
