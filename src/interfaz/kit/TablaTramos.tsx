// Una tabla larga de lectura. Un tramo se arma al acercarse a él, y un recálculo solo vuelve a armar
// las filas que cambiaron.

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
import { formatoNumero, formatoPorcentaje } from "../nucleo/formato";
import { medirMayor } from "../nucleo/medir";
import { recuerdoDeObra } from "../nucleo/recuerdo";
import { type ColumnaLectura, claveColumna, contenidoCelda, esCifra } from "./columnas-lectura";

const FILAS_POR_TRAMO = 50;
const ALTO_FILA = 29;
const ADELANTO = "800px";

export interface ColumnaTramos<F> extends ColumnaLectura<F> {
  /** En píxeles; con `crecer`, el mínimo. */
  ancho: number;
  /** Toma el ancho que sobra. */
  crecer?: boolean;
  /** Hasta dónde se estrecha si así cabe toda la tabla. */
  minimo?: number;
  /** Lo que muestra en cada fila, para medirla: con `ancho` como máximo, y si no dice nada no se ve. */
  texto?: (fila: F) => string;
  /** Título que comparte con las columnas de al lado. */
  grupo?: string;
  clase?: string;
  /** Lo que muestra su cabecera en lugar del título. */
  cabecera?: ReactNode;
}

interface PropsTablaTramos<F> {
  /** Lo que es la tabla, para los lectores de pantalla. */
  rotulo: string;
  /** Conviene estable: rehace todas las filas. */
  columnas: readonly ColumnaTramos<F>[];
  filas: readonly F[];
  /** Cuántas columnas siguen a la vista al desplazarse a los lados. */
  fijas?: number;
  /** Siempre a la vista, al pie; puede ser más de una fila. */
  total?: Partial<F> | readonly Partial<F>[];
  /** Esta y las dos siguientes conviene que sean estables, como las columnas. */
  claseFila?: (fila: F) => string | undefined;
  /** Cuántas columnas toma la primera celda de la fila. */
  abarca?: (fila: F) => number;
  /** Las filas que se pueden elegir; sin `alElegir`, ninguna. */
  elegible?: (fila: F) => boolean;
  elegida?: string | null;
  alElegir?: (id: string) => void;
  /** Lo que se lee si no hay filas, o ninguna que elegir. */
  vacio?: ReactNode;
}

interface ConId {
  id: string;
}

/** Dónde quedó cada tabla al dejar su pantalla: el alto de los tramos sin armar no es el suyo. */
const lugares = recuerdoDeObra(() => new Map<string, { tramo: number; dentro: number }>());

// En píxeles.
const LETRA = 13;
const LETRA_TITULO = 12;
const MARGENES = 15;

/** Con él, ninguna palabra del título se corta. */
export const anchoTitulo = (titulo: string): number =>
  Math.ceil(medirMayor(titulo.split(" ")) * LETRA_TITULO) + MARGENES;

/** Con él, tampoco sus datos. */
export const anchoDatos = (titulo: string, datos: readonly string[]): number =>
  Math.max(Math.ceil(medirMayor(datos) * LETRA) + MARGENES, anchoTitulo(titulo));

/** El ancho que piden los datos de una columna, o 0 si no tiene ninguno que mostrar. */
function medirColumna<F>(columna: ColumnaTramos<F>, filas: readonly F[]): number {
  const { campo, titulo, formato, dec = 2, celda, texto, ancho } = columna;
  const anchoDe = (dato: string) => anchoDatos(titulo, [dato]);
  if (texto) {
    const largo = filas.reduce(
      (mayor, fila) => (texto(fila).length > mayor.length ? texto(fila) : mayor),
      "",
    );
    return largo === "" ? 0 : Math.min(ancho, anchoDe(largo) + (formato === "estado" ? MARGENES : 0));
  }
  if (!campo || celda || !esCifra(columna)) return ancho;
  const mayor = filas.reduce((m, fila) => Math.max(m, Math.abs(Number(fila[campo]) || 0)), 0);
  return anchoDe(formato === "pct" ? formatoPorcentaje(mayor, dec) : formatoNumero(mayor, dec));
}

type Forma<F> = Pick<PropsTablaTramos<F>, "columnas" | "claseFila" | "abarca" | "elegible"> & {
  /** Lo que cada columna fija se aparta del borde. */
  izquierdas: readonly (number | undefined)[];
};

/** El ancho de las celdas vacías hasta la primera que dice algo. */
function libreTras<F>(columnas: readonly ColumnaTramos<F>[], fila: F): number {
  const dice = columnas.findIndex(columna => contenidoCelda(columna, fila) !== null);
  return columnas.slice(0, Math.max(0, dice)).reduce((suma, { ancho }) => suma + ancho, 0);
}

const clases = (...nombres: (string | false | undefined)[]) => nombres.filter(Boolean).join(" ") || undefined;

function Celdas<F>({ forma, fila }: { forma: Forma<F>; fila: F }) {
  const { columnas, izquierdas, abarca } = forma;
  const primera = abarca?.(fila) ?? 1;
  return columnas.map((columna, i) => {
    if (i > 0 && i < primera) return null;
    const izquierda = izquierdas[i];
    const estilo: CSSProperties = {
      ...(izquierda !== undefined && { left: izquierda }),
      ...(i === 0 && primera > 1 && { gridColumn: `span ${primera}` }),
      ...(columna.crecer && { "--tramos-libre": `${libreTras(columnas.slice(i + 1), fila)}px` }),
    };
    return (
      <td
        key={claveColumna(columna)}
        className={clases(esCifra(columna) && "num", izquierda !== undefined && "fija", columna.clase)}
        style={estilo}
      >
        {contenidoCelda(columna, fila)}
      </td>
    );
  });
}

interface PropsFila<F> {
  fila: F;
  forma: Forma<F>;
  elegida: boolean;
  conEleccion: boolean;
}

const Fila = memo(function Fila<F extends ConId>({ fila, forma, elegida, conEleccion }: PropsFila<F>) {
  const elegible = conEleccion && (forma.elegible?.(fila) ?? true);
  return (
    <tr
      data-fila={elegible ? fila.id : undefined}
      className={forma.claseFila?.(fila)}
      tabIndex={elegible ? (elegida ? 0 : -1) : undefined}
      aria-selected={elegible ? elegida : undefined}
    >
      <Celdas forma={forma} fila={fila} />
    </tr>
  );
}) as <F extends ConId>(props: PropsFila<F>) => ReactNode;

interface PropsTramo<F> {
  filas: readonly F[];
  /** Se arma sin esperar a que se vea. */
  ya: boolean;
  forma: Forma<F>;
  /** Solo si está en este tramo. */
  elegida: string | null;
  conEleccion: boolean;
}

const mismoTramo = (a: PropsTramo<ConId>, b: PropsTramo<ConId>) =>
  a.elegida === b.elegida &&
  a.forma === b.forma &&
  a.conEleccion === b.conEleccion &&
  a.filas.length === b.filas.length &&
  a.filas.every((fila, i) => fila === b.filas[i]);

const Tramo = memo(function Tramo<F extends ConId>(props: PropsTramo<F>) {
  const { filas, forma, elegida, conEleccion } = props;
  const cuerpo = useRef<HTMLTableSectionElement>(null);
  const [armado, armar] = useState(props.ya);
  useEffect(() => {
    if (armado || !cuerpo.current) return;
    const observador = new IntersectionObserver(
      ([entrada]) => {
        if (entrada?.isIntersecting) armar(true);
      },
      { root: cuerpo.current.closest(".tramos-marco"), rootMargin: ADELANTO },
    );
    observador.observe(cuerpo.current);
    return () => observador.disconnect();
  }, [armado]);
  return (
    <tbody ref={cuerpo} style={armado ? undefined : { height: filas.length * ALTO_FILA }}>
      {armado &&
        filas.map(fila => (
          <Fila
            key={fila.id}
            fila={fila}
            forma={forma}
            elegida={fila.id === elegida}
            conEleccion={conEleccion}
          />
        ))}
    </tbody>
  );
}, mismoTramo) as <F extends ConId>(props: PropsTramo<F>) => ReactNode;

/** Los títulos compartidos, cada uno con las columnas seguidas que abarca. */
function gruposDe<F>(columnas: readonly ColumnaTramos<F>[], fijas: number) {
  const grupos: { titulo: string; desde: number; n: number }[] = [];
  for (const [desde, { grupo = "" }] of columnas.entries()) {
    const ultimo = grupos.at(-1);
    // Las fijas no arrastran consigo el título de las que se desplazan.
    if (ultimo?.titulo === grupo && desde !== fijas) ultimo.n++;
    else grupos.push({ titulo: grupo, desde, n: 1 });
  }
  return grupos;
}

const PASOS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };
const filaDe = (destino: EventTarget) => (destino as Element).closest<HTMLElement>("[data-fila]");

export function TablaTramos<F extends ConId>(props: PropsTablaTramos<F>) {
  const { rotulo, filas, total, claseFila, abarca, elegible } = props;
  const { elegida = null, alElegir, vacio } = props;

  // Como texto: mientras no cambie ninguno, un recálculo no rehace las filas.
  const anchos = useMemo(() => {
    const todas = [...filas, ...[total ?? []].flat()] as F[];
    return props.columnas.map(columna => (abarca ? columna.ancho : medirColumna(columna, todas))).join();
  }, [props.columnas, filas, total, abarca]);
  const [columnas, fijas] = useMemo(() => {
    const medidas = anchos.split(",").map(Number);
    const visibles = props.columnas.flatMap((columna, i) =>
      medidas[i] ? { ...columna, ancho: medidas[i] } : [],
    );
    return [visibles, medidas.slice(0, props.fijas ?? 0).filter(Boolean).length];
  }, [props.columnas, props.fijas, anchos]);

  const forma = useMemo((): Forma<F> => {
    let izquierda = 0;
    const izquierdas = columnas.slice(0, fijas).map(({ ancho }) => {
      izquierda += ancho;
      return izquierda - ancho;
    });
    return { columnas, claseFila, abarca, elegible, izquierdas };
  }, [columnas, fijas, claseFila, abarca, elegible]);
  const tramos = useMemo(
    () =>
      Array.from({ length: Math.ceil(filas.length / FILAS_POR_TRAMO) }, (_, i) =>
        filas.slice(i * FILAS_POR_TRAMO, (i + 1) * FILAS_POR_TRAMO),
      ),
    [filas],
  );

  // Si lo del período y su acumulado no caben enteros, se abre por ellos: es lo que se vino a ver.
  const marco = useRef<HTMLDivElement>(null);
  const [lugar] = useState(() => lugares().get(rotulo));
  useLayoutEffect(() => {
    const caja = marco.current!;
    const titulos = [...caja.querySelectorAll<HTMLElement>("thead tr:last-child > th")];
    const periodo = titulos.findIndex(({ classList }) => classList.contains("tramos-periodo"));
    const acumulado = titulos[periodo + 3];
    const fija = titulos.findLast(({ classList }) => classList.contains("fija"));
    if (periodo < 0 || !acumulado || !fija) return;
    const fin = (titulo: HTMLElement) => titulo.offsetLeft + titulo.offsetWidth;
    const cortada = titulos.some(t => t.offsetLeft < caja.clientWidth && fin(t) > caja.clientWidth);
    if (!cortada && fin(acumulado) <= caja.clientWidth) return;
    // Empieza y termina en una columna entera: media cifra parecería otra. La última toma lo que falte para ello.
    const tope = caja.scrollWidth - caja.clientWidth;
    const bordes = titulos.slice(0, periodo + 1).map(t => t.offsetLeft - fija.offsetLeft - fija.offsetWidth);
    const borde = bordes.find(x => x >= tope) ?? bordes.at(-1)!;
    caja.style.setProperty("--tramos-sobra", `${Math.max(0, borde - tope)}px`);
    caja.scrollLeft = borde;
  }, []);
  useLayoutEffect(() => {
    const caja = marco.current!;
    const cuerpos = () => [...caja.querySelectorAll("tbody")];
    const antes = lugar && cuerpos()[lugar.tramo];
    if (antes) caja.scrollTop = antes.offsetTop + lugar.dentro;
    return () => {
      const { scrollTop } = caja;
      const tramo = cuerpos().findLastIndex(({ offsetTop }) => offsetTop <= scrollTop);
      if (tramo >= 0) lugares().set(rotulo, { tramo, dentro: scrollTop - cuerpos()[tramo]!.offsetTop });
    };
  }, [lugar, rotulo]);

  const elegir = (evento: MouseEvent | KeyboardEvent) => {
    const id = filaDe(evento.target)?.dataset.fila;
    if (id) alElegir?.(id);
  };
  const alTeclear = (evento: KeyboardEvent<HTMLElement>) => {
    const paso = PASOS[evento.key];
    if (paso) {
      const elegibles = [...evento.currentTarget.querySelectorAll<HTMLElement>("[data-fila]")];
      const destino = elegibles[elegibles.indexOf(filaDe(evento.target)!) + paso];
      if (!destino) return;
      destino.focus();
      alElegir?.(destino.dataset.fila!);
    } else if (evento.key === "Enter" || evento.key === " ") {
      elegir(evento);
    } else return;
    evento.preventDefault();
  };

  const ultima = columnas.length - 1;
  const anchoFijas = columnas.slice(0, fijas).reduce((suma, { ancho }) => suma + ancho, 0);
  const entera = columnas.reduce((suma, { ancho }) => suma + ancho, 0);
  const justa = columnas.reduce((suma, { ancho, minimo = ancho }) => suma + minimo, 0);
  const estilo = {
    "--tramos-columnas": columnas
      .map(({ ancho, crecer, minimo = ancho }, i) => {
        if (crecer) return `minmax(${minimo}px, 1fr)`;
        return i === ultima ? `calc(${ancho}px + var(--tramos-sobra, 0px))` : `${ancho}px`;
      })
      .join(" "),
    // Si ni estrechándose cabe, toma su ancho entero y se desplaza.
    minWidth: `calc(min(${entera}px, ${justa}px + max(0px, ${justa}px - 100%) * ${entera}) + var(--tramos-sobra, 0px))`,
  } as CSSProperties;
  const interactiva = alElegir && { role: "grid", onClick: elegir, onKeyDown: alTeclear };

  return (
    <div
      ref={marco}
      className="tramos-marco"
      onScroll={({ currentTarget }) =>
        currentTarget.toggleAttribute("data-corrida", currentTarget.scrollLeft > 0)
      }
    >
      <table className="tabla tramos" aria-label={rotulo} style={estilo} {...interactiva}>
        <thead>
          {columnas.some(({ grupo }) => grupo) && (
            <tr>
              {gruposDe(columnas, fijas).map(({ titulo, desde, n }) => (
                <th
                  key={desde}
                  className={clases(titulo && "tramos-grupo", desde < fijas && "fija")}
                  style={{ left: forma.izquierdas[desde], gridColumn: `span ${n}` }}
                >
                  <span style={{ left: anchoFijas + MARGENES / 2 }}>{titulo}</span>
                </th>
              ))}
            </tr>
          )}
          <tr>
            {columnas.map((columna, i) => (
              <th
                key={claveColumna(columna)}
                className={clases(esCifra(columna) && "num", i < fijas && "fija", columna.clase)}
                style={{ left: forma.izquierdas[i] }}
                title={columna.ayuda}
              >
                {columna.cabecera ?? columna.titulo}
              </th>
            ))}
          </tr>
        </thead>
        {tramos.map((tramo, i) => (
          <Tramo
            // biome-ignore lint/suspicious/noArrayIndexKey: un tramo es un lugar de la tabla, no una fila.
            key={i}
            filas={tramo}
            ya={i === lugar?.tramo}
            forma={forma}
            elegida={tramo.some(({ id }) => id === elegida) ? elegida : null}
            conEleccion={alElegir !== undefined}
          />
        ))}
        {total && (
          <tfoot>
            {[total].flat().map((fila, i) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: sus filas no guardan nada.
              <tr key={i} className="total">
                <Celdas forma={{ ...forma, abarca: undefined }} fila={fila as F} />
              </tr>
            ))}
          </tfoot>
        )}
      </table>
      {!filas.some(elegible ?? (() => true)) && vacio}
    </div>
  );
}
