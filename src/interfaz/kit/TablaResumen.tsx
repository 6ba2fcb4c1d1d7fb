// Una tabla de solo lectura, de pocas filas, con su fila de total.
import type { ReactNode } from "react";
import { type ColumnaLectura, claveColumna, contenidoCelda, esCifra } from "./columnas-lectura";

interface PropsTablaResumen<F> {
  columnas: readonly ColumnaLectura<F>[];
  filas: readonly F[];
  /** La última fila; sus campos ausentes quedan en blanco. */
  total?: Partial<F>;
  claseFila?: (fila: F) => string | undefined;
  /** Cuántas columnas toma la primera celda de la fila. */
  abarca?: (fila: F) => number;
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
  /** Las que toma la primera celda. */
  primera?: number;
}

const Fila = <F,>({ columnas, fila, clase, primera = 1 }: PropsFila<F>) => (
  <tr className={clase}>
    {columnas.toSpliced(1, primera - 1).map((columna, i) => (
      <td
        key={claveColumna(columna)}
        className={claseCelda(columna)}
        colSpan={i === 0 && primera > 1 ? primera : undefined}
      >
        {contenidoCelda(columna, fila)}
      </td>
    ))}
  </tr>
);

/** Una tabla corta de lectura. Con miles de filas, `TablaTramos`. */
export function TablaResumen<F>(props: PropsTablaResumen<F>) {
  const { columnas, filas, total, claseFila, abarca, vacio, corta } = props;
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
            <Fila
              // biome-ignore lint/suspicious/noArrayIndexKey: sus filas no guardan nada.
              key={i}
              columnas={columnas}
              fila={fila}
              clase={claseFila?.(fila)}
              primera={abarca?.(fila)}
            />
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
