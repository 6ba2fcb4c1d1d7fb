// El cuerpo de un informe redactado por el asistente, con sus cifras a la vista.
import { bloquesDe, celdasTabla } from "@marevia/shared/texto/texto-ia";
import { MARCADA } from "../../marcas";
import { esc } from "../../pagina";
import { nota, seccion } from "../../piezas";

/**
 * Each entry of parrafos is plain text that may hold line breaks, **bold** and pipe tables; it
 * must not arrive as HTML, since it is escaped on the way out.
 */
export interface SeccionInforme {
  titulo: string;
  /** Lo escrito entre ⟦ y ⟧ es una cifra que no se halló en la obra. */
  parrafos: readonly string[];
}

/**
 * Escaping goes first: tags in the text turn into visible characters, and the span and b added
 * afterwards survive. In the other order the added tags would be escaped too. Bold cannot cross a
 * line break or contain an asterisk.
 */
const resaltar = (escrito: string): string =>
  esc(escrito)
    .replace(MARCADA, '<span style="background:#fdf1d6">$1</span>')
    .replace(/\*\*([^*\n]+)\*\*/g, "<b>$1</b>");

const fila = (celda: "td" | "th", linea: string): string =>
  `<tr>${celdasTabla(linea)
    .map(texto => `<${celda}>${resaltar(texto)}</${celda}>`)
    .join("")}</tr>`;

/**
 * In a table block the first line is the header and slice(1) drops the second, the |---|
 * separator. "| Mes | Monto |", "|---|---:|", "| **Mayo** | 30 |" gives one header row and one
 * body row. Outside tables, lines are joined with br.
 */
const parrafo = (escrito: string): string =>
  bloquesDe(escrito)
    .map(({ tabla, lineas: [primera = "", ...resto] }) =>
      tabla
        ? `<table><thead>${fila("th", primera)}</thead><tbody>${resto
            .slice(1)
            .map(linea => fila("td", linea))
            .join("")}</tbody></table>`
        : `<p>${[primera, ...resto].map(resaltar).join("<br>")}</p>`,
    )
    .join("");

export function informeIa(
  secciones: readonly SeccionInforme[],
  observaciones: readonly string[],
  { ocultarMarcaSoftware }: { ocultarMarcaSoftware: boolean },
): string {
  const cuerpo = secciones.map(({ titulo, parrafos }) => seccion(titulo, parrafos.map(parrafo).join("")));
  // With no observations the note is left out altogether instead of showing an empty list.
  const porRevisar =
    observaciones.length > 0 ? nota(`Cifras por revisar: ${observaciones.join("; ")}`, true) : "";
  const origen = ocultarMarcaSoftware
    ? "de los resultados verificados del expediente"
    : "de los resultados del cálculo de Marevia";
  return `${cuerpo.join("")}${porRevisar}<div class="nota">Redactado con asistencia de IA a partir ${origen}. Revise el texto antes de emitirlo.</div>`;
}
