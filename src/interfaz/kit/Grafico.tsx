// Un gráfico con su título, su unidad y sus controles.
import { Chart } from "chart.js";
import { type ReactNode, useEffect, useRef } from "react";
import { useEstado } from "../nucleo/estado";
import { configurarGrafico, type Dibujo, sinDatos } from "./grafico-config";

interface PropsGrafico extends Dibujo {
  id: string;
  /** Controles a la derecha del título. */
  acciones?: ReactNode;
  altura?: number | string;
}

export function Grafico({ datos, tipo, id, unidad, corte, acciones, altura }: PropsGrafico) {
  const tema = useEstado(e => e.tema);
  const lienzo = useRef<HTMLCanvasElement>(null);
  // Holds just what the chart is drawn from. A change in id, acciones or altura leaves the
  // signature as it was and does not rebuild the chart.
  const dibujo: Dibujo = { datos, tipo, unidad, corte };
  // Compares by content: a parent that passes a new but equal datos object on every render does
  // not trigger a redraw. Anything JSON leaves out, such as a function, would change unnoticed.
  const firma = JSON.stringify(dibujo);

  // biome-ignore lint/correctness/useExhaustiveDependencies: la firma reúne los datos; el tema cambia los colores.
  useEffect(() => {
    // The ref is set by now because the canvas is rendered even without data; the empty message is
    // an extra element beside it.
    const grafico = new Chart(lienzo.current!, configurarGrafico(dibujo));
    // Chart.js rejects a second chart on a canvas still in use, so the old one has to go before
    // the effect runs again.
    return () => grafico.destroy();
  }, [firma, tema]);

  const { titulo, series } = datos;
  // Avoids saying the percentage twice: "Avance (%)" with unit "%" gets no suffix, while "Costo"
  // with unit "S/" becomes "Costo (S/)".
  const conUnidad = unidad && !(unidad === "%" && titulo.includes("%"));
  return (
    <div className="grafico" data-grafico={id}>
      <div className="grafico-cab">
        <h3>
          {titulo}
          {conUnidad && <span className="grafico-unidad"> ({unidad})</span>}
        </h3>
        {acciones && <div className="grafico-acciones">{acciones}</div>}
      </div>
      <div className="lienzo" style={altura === undefined ? undefined : { height: altura, flex: "none" }}>
        <canvas
          ref={lienzo}
          role="img"
          aria-label={`${titulo}${unidad ? ` en ${unidad}` : ""}: ${series.map(s => s.nombre).join(", ")}`}
        />
        {sinDatos(datos) && <div className="lienzo-vacio">Sin datos todavía</div>}
      </div>
    </div>
  );
}
