// Dibuja un icono del programa por su nombre.
import { ICONOS } from "./iconos";

/** Decorativo: lo que dice lo dice también el texto o el nombre de quien lo lleva. */
export const Icono = ({ n, t = 16 }: { n: string; t?: number }) => (
  <svg className="icono" width={t} height={t} viewBox="0 0 16 16" aria-hidden="true" focusable="false">
    {ICONOS[n] && <path d={ICONOS[n]} />}
  </svg>
);
