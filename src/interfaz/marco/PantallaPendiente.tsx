import { CabeceraPantalla } from "../kit/CabeceraPantalla";
import { EstadoVacio } from "../kit/Insignia";
import { usarEstado } from "../nucleo/estado";
import { FICHAS_PANTALLA, tituloPantalla } from "./fichas";

export function PantallaPendiente() {
  const pantalla = usarEstado(e => e.pantalla);
  const titulo = FICHAS_PANTALLA.find(({ id }) => id === pantalla)?.titulo ?? "";
  return (
    <>
      <CabeceraPantalla titulo={tituloPantalla(pantalla, titulo)} />
      <EstadoVacio titulo="Esta pantalla todavía no está disponible." />
    </>
  );
}
