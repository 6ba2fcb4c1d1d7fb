// Las direcciones de las páginas del programa, como las conoce el navegador y como las usa lo demás.
import { ORIGEN_WEB } from "../../enlace/mensajes";

// El navegador no admite un esquema propio desde fuera: fuera de esta capa las páginas viven en
// `app://vantrel` y dentro en un origen seguro que solo nosotros respondemos.
const ORIGEN_APP = "app://vantrel";

const cambiarOrigen = (direccion: string, de: string, a: string) =>
  direccion === de || direccion.startsWith(`${de}/`) ? a + direccion.slice(de.length) : direccion;

export const aWeb = (direccion: string): string => cambiarOrigen(direccion, ORIGEN_APP, ORIGEN_WEB);
export const aApp = (direccion: string): string => cambiarOrigen(direccion, ORIGEN_WEB, ORIGEN_APP);
