/*
 * Shows a heading and a not-available notice for the current screen, taking its title from the
 * screen registry, or an empty one when the id has no entry.
 */
import { CabeceraPantalla } from "../kit/CabeceraPantalla";
import { EstadoVacio } from "../kit/Insignia";
import { useEstado } from "../nucleo/estado";
import { FICHAS_PANTALLA, tituloPantalla } from "./fichas";

export function PantallaPendiente() {
  const pantalla = useEstado(e => e.pantalla);
  const titulo = FICHAS_PANTALLA.find(({ id }) => id === pantalla)?.titulo ?? "";
  return (
    <>
      <CabeceraPantalla titulo={tituloPantalla(pantalla, titulo)} />
      <EstadoVacio titulo="Esta pantalla todavía no está disponible." />
    </>
  );
}
