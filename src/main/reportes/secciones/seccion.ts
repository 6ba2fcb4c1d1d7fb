import { esc } from "../pagina";

/**
 * Un título con lo suyo. En su propia caja: sueltos en la página, el navegador no sabe pasarlos a la otra hoja
 * junto con las firmas, y las deja solas.
 */
export const seccion = (titulo: string, html: string, clase = ""): string =>
  `<section${clase && ` class="${clase}"`}><h2>${esc(titulo)}</h2>${html}</section>`;
