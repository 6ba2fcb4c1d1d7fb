// Los plazos y demás datos del trámite de la recepción o de la liquidación, en una lista de rótulo y valor.
import type { ReactNode } from "react";
import "./lista-datos.css";

export interface Dato {
  rotulo: string;
  valor: ReactNode;
  revisar?: boolean;
}

/** Los datos de un trámite; si la ventana es ancha, en dos columnas, y lo que se llena queda cerca. */
export const ListaDatos = ({ datos }: { datos: readonly Dato[] }) => (
  <dl className="lista-datos">
    {datos.map(({ rotulo, valor, revisar }) => (
      <div key={rotulo}>
        <dt>{rotulo}</dt>
        <dd className={revisar ? "est-rev" : undefined}>{valor}</dd>
      </div>
    ))}
  </dl>
);
