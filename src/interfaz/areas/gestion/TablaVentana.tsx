// Una tabla de lectura con decenas de miles de filas de una línea: solo existen las que se ven.
import {
  type CSSProperties,
  type MouseEvent,
  memo,
  type ReactNode,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { claveColumna, contenidoCelda, esCifra } from "../../kit/columnas-lectura";
import type { ColumnaTramos } from "../../kit/TablaTramos";

const ALTO_FILA = 30;
/** Filas ya dibujadas a cada lado, y cuántas se avanza de una vez. */
const MARGEN = 8;
const PASO = 3;

interface PropsFila<F> {
  fila: F;
  columnas: readonly ColumnaTramos<F>[];
  clase?: string;
}

const claseCelda = <F,>(columna: ColumnaTramos<F>, i: number): string =>
  [i === 0 && "fija", esCifra(columna) && "num", columna.clase].filter(Boolean).join(" ");

const Fila = memo(function Fila<F>({ fila, columnas, clase }: PropsFila<F>) {
  return (
    <tr className={clase}>
      {columnas.map((columna, i) => (
        <td key={claveColumna(columna)} className={claseCelda(columna, i)}>
          {contenidoCelda(columna, fila)}
        </td>
      ))}
    </tr>
  );
}) as <F>(props: PropsFila<F>) => ReactNode;

/** El texto entero de una celda cortada, solo cuando alguien se detiene en ella. */
function completar({ target }: MouseEvent): void {
  const celda = (target as Element).closest("td");
  if (celda && !celda.title && celda.scrollWidth > celda.clientWidth) celda.title = celda.textContent ?? "";
}

interface PropsTablaVentana<F> {
  rotulo: string;
  /** Conviene estable: rehace las filas a la vista. */
  columnas: readonly ColumnaTramos<F>[];
  filas: readonly F[];
  claseFila?: (fila: F) => string | undefined;
  vacio?: ReactNode;
}

export function TablaVentana<F extends { readonly id: string }>(props: PropsTablaVentana<F>) {
  const { rotulo, columnas, filas, claseFila, vacio } = props;
  const marco = useRef<HTMLDivElement>(null);
  const [primera, mover] = useState(0);
  const [caben, medir] = useState(0);
  useLayoutEffect(() => {
    const caja = marco.current!;
    const alCambiar = () => medir(Math.ceil(caja.clientHeight / ALTO_FILA));
    alCambiar();
    const medidas = new ResizeObserver(alCambiar);
    medidas.observe(caja);
    return () => medidas.disconnect();
  }, []);

  const desde = Math.max(0, Math.min(primera, filas.length - caben) - MARGEN);
  const hasta = Math.min(filas.length, desde + caben + 2 * MARGEN + PASO);
  const estilo = {
    "--tramos-columnas": columnas
      .map(({ ancho, crecer }) => (crecer ? `minmax(${ancho}px, 1fr)` : `${ancho}px`))
      .join(" "),
    "--ges-ultima": `${columnas.at(-1)!.ancho}px`,
    minWidth: columnas.reduce((suma, { ancho }) => suma + ancho, 0),
  } as CSSProperties;
  return (
    <div
      ref={marco}
      className="tramos-marco"
      onScroll={({ currentTarget }) => mover(Math.floor(currentTarget.scrollTop / ALTO_FILA / PASO) * PASO)}
    >
      {/* biome-ignore lint/a11y/useKeyWithMouseEvents: quien no usa ratón oye el texto entero. */}
      <table
        onMouseOver={completar}
        className="tabla tramos ges-ventana"
        aria-label={rotulo}
        aria-rowcount={filas.length}
        style={estilo}
      >
        <thead>
          <tr>
            {columnas.map((columna, i) => (
              <th key={claveColumna(columna)} className={claseCelda(columna, i)} title={columna.ayuda}>
                {columna.titulo}
              </th>
            ))}
          </tr>
        </thead>
        <tbody style={{ paddingTop: desde * ALTO_FILA, paddingBottom: (filas.length - hasta) * ALTO_FILA }}>
          {filas.slice(desde, hasta).map(fila => (
            <Fila key={fila.id} fila={fila} columnas={columnas} clase={claseFila?.(fila)} />
          ))}
        </tbody>
      </table>
      {filas.length === 0 && vacio}
    </div>
  );
}
