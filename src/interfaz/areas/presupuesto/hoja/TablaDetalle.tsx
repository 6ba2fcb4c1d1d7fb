// El presupuesto detallado. Con miles de partidas, un tramo se arma al acercarse a él, y un recálculo
// solo vuelve a armar las filas que cambiaron.

import { type KeyboardEvent, type MouseEvent, memo, useEffect, useMemo, useRef, useState } from "react";
import { CeldaNumero } from "../../../kit/Insignia";
import { formatoNumero } from "../../../nucleo/formato";
import { claseTituloItem } from "../../../textos/filas";
import { esElegible, esGrupo, type LineaDetalle } from "./agrupar-detalle";

const FILAS_POR_TRAMO = 50;
const ALTO_FILA = 29;
const SANGRIA_PX = 12;
const ADELANTO = "800px";

const FilaDetalle = memo(({ linea, elegida }: { linea: LineaDetalle; elegida: boolean }) => {
  if (esGrupo(linea)) {
    return (
      <tr className="fila-grupo">
        <td className="abarca">
          {linea.cod} · {linea.desc}
        </td>
        <td className="num">{formatoNumero(linea.cd)}</td>
      </tr>
    );
  }
  const { id, item, desc, und, met, pu, parc } = linea;
  const elegible = esElegible(linea);
  const nivel = item.split(".").length - 1;
  return (
    <tr
      data-fila={elegible ? id : undefined}
      className={elegible ? undefined : claseTituloItem(item)}
      tabIndex={elegible ? (elegida ? 0 : -1) : undefined}
      aria-selected={elegible ? elegida : undefined}
    >
      <td>{item}</td>
      <td style={{ paddingLeft: 10 + nivel * SANGRIA_PX }}>{desc}</td>
      <td>{und}</td>
      <td className="num">
        <CeldaNumero v={met} />
      </td>
      <td className="num">
        <CeldaNumero v={pu} />
      </td>
      <td className="num">
        <CeldaNumero v={parc} />
      </td>
    </tr>
  );
});

interface PropsTramo {
  lineas: readonly LineaDetalle[];
  /** Solo si está en este tramo. */
  elegida: string | null;
}

const mismasLineas = (a: PropsTramo, b: PropsTramo) =>
  a.elegida === b.elegida &&
  a.lineas.length === b.lineas.length &&
  a.lineas.every((linea, i) => linea === b.lineas[i]);

const Tramo = memo(({ lineas, elegida }: PropsTramo) => {
  const cuerpo = useRef<HTMLTableSectionElement>(null);
  const [armado, armar] = useState(false);
  useEffect(() => {
    if (armado || !cuerpo.current) return;
    const observador = new IntersectionObserver(
      ([entrada]) => {
        if (entrada?.isIntersecting) armar(true);
      },
      { root: cuerpo.current.closest(".detalle-marco"), rootMargin: ADELANTO },
    );
    observador.observe(cuerpo.current);
    return () => observador.disconnect();
  }, [armado]);
  return (
    <tbody ref={cuerpo} style={armado ? undefined : { height: lineas.length * ALTO_FILA }}>
      {armado &&
        lineas.map(linea => <FilaDetalle key={linea.id} linea={linea} elegida={linea.id === elegida} />)}
    </tbody>
  );
}, mismasLineas);

const PASOS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };
const filaDe = (destino: EventTarget) => (destino as Element).closest<HTMLElement>("[data-fila]");

interface PropsTabla {
  lineas: readonly LineaDetalle[];
  elegida: string | null;
  alElegir: (id: string) => void;
}

export function TablaDetalle({ lineas, elegida, alElegir }: PropsTabla) {
  const tramos = useMemo(
    () =>
      Array.from({ length: Math.ceil(lineas.length / FILAS_POR_TRAMO) }, (_, i) =>
        lineas.slice(i * FILAS_POR_TRAMO, (i + 1) * FILAS_POR_TRAMO),
      ),
    [lineas],
  );

  const elegir = (evento: MouseEvent | KeyboardEvent) => {
    const id = filaDe(evento.target)?.dataset.fila;
    if (id) alElegir(id);
  };

  const alTeclear = (evento: KeyboardEvent<HTMLElement>) => {
    const paso = PASOS[evento.key];
    if (paso) {
      const filas = [...evento.currentTarget.querySelectorAll<HTMLElement>("[data-fila]")];
      const destino = filas[filas.indexOf(filaDe(evento.target)!) + paso];
      if (!destino) return;
      destino.focus();
      alElegir(destino.dataset.fila!);
    } else if (evento.key === "Enter" || evento.key === " ") {
      elegir(evento);
    } else return;
    evento.preventDefault();
  };

  return (
    <table
      className="tabla detalle"
      // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: sus filas se eligen.
      role="grid"
      aria-label="Partidas del presupuesto"
      onClick={elegir}
      onKeyDown={alTeclear}
    >
      <thead>
        <tr>
          <th>Ítem</th>
          <th>Descripción</th>
          <th>Und.</th>
          <th className="num">Metrado</th>
          <th className="num">Precio unitario</th>
          <th className="num">Parcial</th>
        </tr>
      </thead>
      {tramos.map((tramo, i) => (
        <Tramo
          // biome-ignore lint/suspicious/noArrayIndexKey: un tramo es un lugar de la tabla, no una fila.
          key={i}
          lineas={tramo}
          elegida={tramo.some(({ id }) => id === elegida) ? elegida : null}
        />
      ))}
    </table>
  );
}
