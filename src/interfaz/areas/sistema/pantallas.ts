// Qué componente dibuja Preferencias, Nube, Biblioteca, Actualizaciones y Ayuda.
import { PantallaActualizaciones } from "./PantallaActualizaciones";
import { PantallaAyuda } from "./PantallaAyuda";
import { PantallaBiblioteca } from "./PantallaBiblioteca";
import { PantallaNube } from "./PantallaNube";
import { PantallaPreferencias } from "./PantallaPreferencias";

/**
 * Maps each screen's key to the component that draws it; a key must match the name used to
 * navigate, such as `nube` or `preferencias`.
 */
export const COMPONENTES = {
  actualizaciones: PantallaActualizaciones,
  ayuda: PantallaAyuda,
  biblioteca: PantallaBiblioteca,
  nube: PantallaNube,
  preferencias: PantallaPreferencias,
};
