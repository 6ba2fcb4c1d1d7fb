// Las piezas con que se arma cada sección de Preferencias.

import type { ReactNode } from "react";

export const NOTA_SIN_CONEXION =
  "Sin conexión se siguen editando las hojas, y los cambios suben después. La planificación, los partes y el almacén sí la necesitan.";

interface PropsSeccion {
  /** Para llegar a ella desde otra pantalla. */
  id?: string;
  titulo: string;
  nota: string;
  /** El contenido va debajo del título, a todo lo ancho. */
  ancha?: boolean;
  children: ReactNode;
}

export const Seccion = ({ id, titulo, nota, ancha, children }: PropsSeccion) => (
  <section id={id} className={ancha ? "pref-seccion ancha" : "pref-seccion"}>
    <div className="pref-rotulo">
      <h2>{titulo}</h2>
      <p>{nota}</p>
    </div>
    <div className="pref-cuerpo">{children}</div>
  </section>
);

interface PropsMarca {
  marcada: boolean;
  alCambiar: (marcada: boolean) => void;
  children: ReactNode;
}

export const Marca = ({ marcada, alCambiar, children }: PropsMarca) => (
  <label className="marca-casilla">
    <input type="checkbox" checked={marcada} onChange={evento => alCambiar(evento.target.checked)} />
    {children}
  </label>
);
