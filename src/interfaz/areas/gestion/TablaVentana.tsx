// Una tabla de lectura con decenas de miles de filas de una línea: solo existen las que se ven.
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  memo,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { claveColumna, contenidoCelda, esCifra } from "../../kit/columnas-lectura";
import { anchoTitulo, type ColumnaTramos } from "../../kit/TablaTramos";
import { recordado, recordar, useRecordado } from "../../nucleo/recordado";

/** Donde falta ancho, las acciones no reservan el suyo. */
const ULTIMA = "var(--ges-ultima)";
const ALTO_FILA = 30;
const FILAS_A_LA_VISTA = 8;
/** Filas ya dibujadas a cada lado, y cuántas se avanza de una vez. */
const MARGEN = 8;
const PASO = 3;

export interface ColumnaVentana<F> extends ColumnaTramos<F> {
  /** Lo que mide en una ventana angosta, si cede. */
  angosto?: number;
}
/** El ancho de cada columna: todas ceden a la vez, y solo lo que falte. */
function repartir(columnas: readonly ColumnaVentana<never>[], disponible: number): readonly number[] {
  const medidas = columnas.map(({ titulo, ancho, angosto = ancho }) => {
    const suTitulo = anchoTitulo(titulo);
    return { justo: Math.max(angosto, suTitulo), lleno: Math.max(ancho, suTitulo) };
  });
  const suma = (cual: "justo" | "lleno") => medidas.reduce((total, medida) => total + medida[cual], 0);
  const [justo, lleno] = [suma("justo"), suma("lleno")];
  const holgura = Math.max(0, Math.min(1, (disponible - justo) / (lleno - justo || 1)));
  return medidas.map(medida => Math.floor(medida.justo + holgura * (medida.lleno - medida.justo)));
}

interface PropsFila<F> {
  fila: F;
  columnas: readonly ColumnaVentana<F>[];
  clase?: string;
  elegida: boolean;
}

const claseCelda = <F,>(columna: ColumnaTramos<F>, i: number): string =>
  [i === 0 && "fija", esCifra(columna) && "num", columna.clase].filter(Boolean).join(" ");

const Fila = memo(function Fila<F extends ConId>({ fila, columnas, clase, elegida }: PropsFila<F>) {
  const caja = useRef<HTMLTableRowElement>(null);
  // El tabulador entra en la fila elegida y en sus botones, no en los de la que quedó bajo el puntero.
  useLayoutEffect(() => {
    for (const boton of caja.current!.querySelectorAll("button")) boton.tabIndex = elegida ? 0 : -1;
  });
  return (
    <tr ref={caja} data-fila={fila.id} className={clase} tabIndex={elegida ? 0 : -1} aria-selected={elegida}>
      {columnas.map((columna, i) => (
        <td key={claveColumna(columna)} className={claseCelda(columna, i)}>
          {contenidoCelda(columna, fila)}
        </td>
      ))}
    </tr>
  );
}) as <F extends ConId>(props: PropsFila<F>) => ReactNode;

/** El texto entero de una celda cortada, solo cuando alguien se detiene en ella. */
function completar({ target }: MouseEvent): void {
  const celda = (target as Element).closest("td");
  if (celda && !celda.title && celda.scrollWidth > celda.clientWidth) celda.title = celda.textContent ?? "";
}

interface ConId {
  readonly id: string;
}

interface PropsTablaVentana<F> {
  rotulo: string;
  /** Con qué se recuerda el lugar en que se dejó. */
  recuerdo?: string;
  /** Conviene estable: rehace las filas a la vista. */
  columnas: readonly ColumnaVentana<F>[];
  filas: readonly F[];
  claseFila?: (fila: F) => string | undefined;
  vacio?: ReactNode;
  /** Al aparecer, su fila se elige y queda a la vista; el foco sigue donde se pidió registrar el que sigue. */
  reciente?: string;
  /** Con doble clic. */
  alAbrir?: (fila: F) => void;
}

const claveFila = (recuerdo: string): string => `fila:${recuerdo}`;
/** La que se eligió en la tabla de ese nombre. */
export const filaElegida = (recuerdo: string): string => recordado(claveFila(recuerdo), "");

export function TablaVentana<F extends ConId>(props: PropsTablaVentana<F>) {
  const { rotulo, columnas, filas, claseFila, vacio, recuerdo = rotulo, reciente = "", alAbrir } = props;
  const marco = useRef<HTMLDivElement>(null);
  const [primera, mover] = useState(0);
  const [pedida, elegir] = useRecordado(claveFila(recuerdo), "");
  const lugar = Math.max(
    0,
    filas.findIndex(({ id }) => id === pedida),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: solo al llegar se vuelve adonde se estaba.
  useLayoutEffect(() => void marco.current!.scrollTo(0, recordado(`alto:${recuerdo}`, 0)), []);

  const alDesplazar = ({ scrollTop }: Element) => mover(Math.floor(scrollTop / ALTO_FILA / PASO) * PASO);
  const irA = (destino: number, conFoco = true) => {
    const fila = filas[destino];
    if (!fila) return;
    elegir(fila.id);
    const caja = marco.current!;
    const arriba = destino * ALTO_FILA;
    // Un título largo ocupa dos líneas.
    const cabe = caja.clientHeight - caja.querySelector("thead")!.offsetHeight - ALTO_FILA;
    if (arriba < caja.scrollTop) caja.scrollTop = arriba;
    else if (arriba > caja.scrollTop + cabe) caja.scrollTop = arriba - cabe;
    requestAnimationFrame(() => {
      // Una fila lejana todavía no existe.
      flushSync(() => alDesplazar(caja));
      if (conFoco) caja.querySelector<HTMLElement>(`[data-fila="${CSS.escape(fila.id)}"]`)?.focus();
    });
  };
  const mostrada = useRef(reciente);
  // biome-ignore lint/correctness/useExhaustiveDependencies: una vez por registro, cuando ya está en la tabla.
  useEffect(() => {
    const suya = mostrada.current === reciente ? -1 : filas.findIndex(({ id }) => id === reciente);
    if (suya < 0) return;
    mostrada.current = reciente;
    irA(suya, document.activeElement?.matches("body, .pantalla"));
  }, [reciente, filas]);
  const alTeclear = (evento: KeyboardEvent) => {
    const pasos = { ArrowDown: 1, ArrowUp: -1, PageDown: caben - 2, PageUp: 2 - caben }[evento.key];
    if (!pasos || !(evento.target as Element).matches("[data-fila]")) return;
    evento.preventDefault();
    irA(Math.max(0, Math.min(filas.length - 1, lugar + pasos)));
  };
  const [{ caben, ancho }, medir] = useState({ caben: 0, ancho: 0 });
  useLayoutEffect(() => {
    const caja = marco.current!;
    const alCambiar = () =>
      medir({ caben: Math.ceil(caja.clientHeight / ALTO_FILA), ancho: caja.clientWidth });
    alCambiar();
    const medidas = new ResizeObserver(alCambiar);
    medidas.observe(caja);
    return () => medidas.disconnect();
  }, []);

  const desde = Math.max(0, Math.min(primera, filas.length - caben) - MARGEN);
  const hasta = Math.min(filas.length, desde + caben + 2 * MARGEN + PASO);
  const estilo = useMemo(() => {
    const anchos = repartir(columnas, ancho);
    const pistas = columnas.map(({ crecer }, i) =>
      crecer ? `minmax(${anchos[i]}px, 1fr)` : `${anchos[i]}px`,
    );
    const ultima = columnas.at(-1)!.crecer ? `${anchos.at(-1)}px` : ULTIMA;
    return {
      "--tramos-columnas": [...pistas.slice(0, -1), ULTIMA].join(" "),
      "--ges-ancho": pistas.at(-1),
      minWidth: `calc(${anchos.slice(0, -1).reduce((suma, suyo) => suma + suyo, 0)}px + ${ultima})`,
    } as CSSProperties;
  }, [columnas, ancho]);
  return (
    <div
      ref={marco}
      className="tramos-marco ges-marco"
      style={
        {
          "--ges-alto-minimo": `${Math.min(FILAS_A_LA_VISTA, filas.length + 1) * ALTO_FILA}px`,
        } as CSSProperties
      }
      onScroll={({ currentTarget }) => {
        recordar(`alto:${recuerdo}`, currentTarget.scrollTop);
        alDesplazar(currentTarget);
      }}
    >
      {/* biome-ignore lint/a11y/useKeyWithMouseEvents: quien no usa ratón oye el texto entero. */}
      <table
        onMouseOver={completar}
        onClick={({ target }) => {
          const fila = (target as Element).closest<HTMLElement>("[data-fila]");
          if (fila) elegir(fila.dataset.fila!);
        }}
        onDoubleClick={({ target }) => {
          const { fila } = (target as Element).closest<HTMLElement>("[data-fila]")?.dataset ?? {};
          const pulsada = !(target as Element).closest("button") && filas.find(({ id }) => id === fila);
          if (pulsada) alAbrir?.(pulsada);
        }}
        onKeyDown={alTeclear}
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
          {filas.slice(desde, hasta).map((fila, i) => (
            <Fila
              key={fila.id}
              fila={fila}
              columnas={columnas}
              clase={claseFila?.(fila)}
              elegida={desde + i === lugar}
            />
          ))}
        </tbody>
      </table>
      {filas.length === 0 && vacio}
    </div>
  );
}
