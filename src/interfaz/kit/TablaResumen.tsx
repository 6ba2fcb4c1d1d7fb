import type { ReactNode } from "react";
import { type ColumnaLectura, claveColumna, contenidoCelda, esCifra } from "./columnas-lectura";

interface PropsTablaResumen<F> {
  columnas: readonly ColumnaLectura<F>[];
  filas: readonly F[];
  /** La última fila; sus campos ausentes quedan en blanco. */
  total?: Partial<F>;
  claseFila?: (fila: F) => string | undefined;
  /** Lo que se lee si no hay filas. */
  vacio?: ReactNode;
  /** Mide lo que sus datos, no el ancho de la pantalla. */
  corta?: boolean;
}

const claseCelda = <F,>(columna: ColumnaLectura<F>) => (esCifra(columna) ? "num" : undefined);

interface PropsFila<F> {
  columnas: readonly ColumnaLectura<F>[];
  fila: F;
  clase?: string;
}

const Fila = <F,>({ columnas, fila, clase }: PropsFila<F>) => (
  <tr className={clase}>
    {columnas.map(columna => (
      <td key={claveColumna(columna)} className={claseCelda(columna)}>
        {contenidoCelda(columna, fila)}
      </td>
    ))}
  </tr>
);

/** Una tabla corta de lectura. Con miles de filas, `TablaTramos`. */
export function TablaResumen<F>(props: PropsTablaResumen<F>) {
  const { columnas, filas, total, claseFila, vacio, corta } = props;
  return (
    <div className="desborde">
      <table className={corta ? "tabla tabla-corta" : "tabla"}>
        <thead>
          <tr>
            {columnas.map(columna => (
              <th key={claveColumna(columna)} className={claseCelda(columna)} title={columna.ayuda}>
                {columna.titulo}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {filas.map((fila, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: sus filas no guardan nada.
            <Fila key={i} columnas={columnas} fila={fila} clase={claseFila?.(fila)} />
          ))}
          {filas.length === 0 && vacio && (
            <tr>
              <td colSpan={columnas.length}>{vacio}</td>
            </tr>
          )}
          {total && <Fila columnas={columnas} fila={total as F} clase="total" />}
        </tbody>
      </table>
    </div>
  );
}
