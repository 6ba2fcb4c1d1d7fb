// La guía de una pantalla en papel, con los mismos títulos que en el programa.
import { ErrorUsuario } from "@marevia/shared/base/errores";
import { type GuiaFlujo, guiaDe } from "@marevia/shared/programa/ayuda/index";
import type { AppVantrel } from "../programa/app";
import type { VentanaObra } from "../programa/ventana";
import { esc } from "./pagina";
import { htmlAPdf } from "./pdf";
import { escribirSalida, rutaSalida } from "./salida";

/**
 * The texts are escaped here, so callers pass them plain; escaping them beforehand would print the
 * entities.
 */
const lista = (etiqueta: "ol" | "ul", textos: readonly string[]): string =>
  `<${etiqueta}>${textos.map(texto => `<li>${esc(texto)}</li>`).join("")}</${etiqueta}>`;

/**
 * The steps go in a numbered list because their order matters, and the remaining lists are
 * bulleted. Each field is a row with its name as the header cell.
 */
const cuerpoGuia = ({ fin, antes, pasos, ejemplo, campos, errores, revisar }: GuiaFlujo): string =>
  `<p>${esc(fin)}</p>
<h2>Antes de empezar</h2>${lista("ul", antes)}
<h2>Pasos para trabajar</h2>${lista("ol", pasos)}
<h2>Ejemplo paso a paso</h2><p>${esc(ejemplo)}</p>
<h2>Qué significa cada dato</h2><table class="pares"><tbody>${campos
    .map(([dato, significado]) => `<tr><th scope="row">${esc(dato)}</th><td>${esc(significado)}</td></tr>`)
    .join("")}</tbody></table>
<h2>Errores frecuentes</h2>${lista("ul", errores)}
<h2>Compruebe antes de continuar</h2>${lista("ul", revisar)}`;

/** Null si el usuario cancela. */
export async function imprimirGuia(
  app: AppVantrel,
  ventana: VentanaObra,
  pantalla: unknown,
  dirRenderer: string,
): Promise<{ ruta: string } | null> {
  // The screen arrives as an unknown value; one without a guide ends in a user error before any
  // path is asked for.
  const guia = guiaDe(String(pantalla));
  if (!guia) throw new ErrorUsuario("Esta página no tiene guía.");
  // The path is settled before the PDF is made, so cancelling costs no printing.
  const ruta = await rutaSalida(app, ventana, `Guía - ${guia.titulo}`, "pdf");
  if (ruta === null) return null;
  const doc = {
    titulo: `Guía de ${guia.titulo}`,
    identificacion: "Marevia · Guía local",
    obra: "Ayuda de uso",
    cuerpo: cuerpoGuia(guia),
    horizontal: false,
    // Es del programa, no de la empresa: no lleva su membrete.
    membrete: "",
    empresaSub: "",
    logoDataUri: null,
    ocultarMarcaSoftware: false,
  };
  // The PDF is complete before `escribirSalida` is called: if printing fails, the write never
  // starts.
  await escribirSalida(ruta, await htmlAPdf(app.escritorio, doc, dirRenderer));
  return { ruta };
}
