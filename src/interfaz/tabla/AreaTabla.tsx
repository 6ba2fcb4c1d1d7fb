// El lugar de la tabla en la pantalla o, si no se pudo mostrar, el error y el botón Reintentar.
import type { ReactNode } from "react";
import { Boton } from "../kit/Boton";
import { EstadoVacio } from "../kit/Insignia";
import "./tabla.css";

/** El lugar de la grilla en la pantalla; si la vista no llegó, dice por qué y deja reintentar. */
export const AreaTabla = ({
  error,
  recargar,
  children,
}: {
  error: string | null;
  recargar: () => void;
  children: ReactNode;
}) =>
  error ? (
    <EstadoVacio titulo="No se pudo mostrar la tabla">
      <span role="alert">{error}</span>
      <Boton onClick={recargar}>Reintentar</Boton>
    </EstadoVacio>
  ) : (
    <div className="area-tabla">{children}</div>
  );
