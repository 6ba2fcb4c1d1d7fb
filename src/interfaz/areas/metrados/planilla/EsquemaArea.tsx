// La figura de una fila de área con sus medidas, y de dónde sale su parcial.

import { useId } from "react";
import { numeroONulo } from "../../../nucleo/formato";
import type { FilaPlanilla } from "../datos";
import { cifra2, esDescuento, esGrupo, estaVacio, vecesOUna } from "./filas";

/**
 * Size of the viewBox; the positions below are in its units, not in pixels.
 */
const LIENZO = { ancho: 340, alto: 175 };
const CENTRO = { x: 180, y: 97 };
/**
 * Largest size the rectangle may take, leaving room around it for the measurement lines and their
 * texts.
 */
const ESPACIO = { ancho: 250, alto: 116 };
const COTA = 8;

/** Solo un rectángulo se dibuja: con alto, o con una cantidad directa, no lo es. */
export function tieneEsquema(fila: FilaPlanilla | undefined): fila is FilaPlanilla {
  // A missing or zero partial also rules the drawing out, since there would be no result to
  // explain.
  if (!fila || esGrupo(fila) || fila._error !== null || fila._directa || !fila._parcial) return false;
  const positivo = (medida: unknown) => (numeroONulo(medida) ?? 0) > 0;
  // An alto of 0 is treated like an empty one. Both sides must be positive because Figura divides
  // by them.
  return positivo(fila.largo) && positivo(fila.ancho) && (estaVacio(fila.alto) || fila.alto === 0);
}

function Figura({ largo, ancho }: { largo: number; ancho: number }) {
  // An id of its own, so that the fill points to this pattern even if several figures share the
  // page.
  const trama = useId();
  // The tighter side sets the scale and keeps the proportions. For 10 × 4 m, 250 / 10 = 25 and 116
  // / 4 = 29, so 25 is used: a rectangle of 250 × 100 with its corner at 55, 47.
  const escala = Math.min(ESPACIO.ancho / largo, ESPACIO.alto / ancho);
  const [w, h] = [largo * escala, ancho * escala];
  const [x, y] = [CENTRO.x - w / 2, CENTRO.y - h / 2];
  const lado = x - 15;
  return (
    <svg
      viewBox={`0 0 ${LIENZO.ancho} ${LIENZO.alto}`}
      role="img"
      aria-label="Dimensiones de la fila"
      className="met-figura"
    >
      <defs>
        <pattern id={trama} width="8" height="8" patternUnits="userSpaceOnUse" patternTransform="rotate(45)">
          <line y2="8" />
        </pattern>
      </defs>
      <rect x={x} y={y} width={w} height={h} fill={`url(#${trama})`} />
      <path d={`M${x} ${y - COTA}h${w}M${x - COTA} ${y}v${h}`} />
      <text x={CENTRO.x} y={y - 14}>
        {cifra2(largo)} m
      </text>
      <text transform={`translate(${lado} ${CENTRO.y}) rotate(-90)`}>{cifra2(ancho)} m</text>
    </svg>
  );
}

interface PropsEsquema {
  fila: FilaPlanilla;
  und: string | null;
  abierto: boolean;
  alAbrir: (abierto: boolean) => void;
}

/**
 * Expects a row that has passed tieneEsquema; the casts of largo and ancho below rest on that
 * check.
 */
export function EsquemaArea({ fila, und, abierto, alAbrir }: PropsEsquema) {
  const { elem, veces, largo, ancho, factor, _mult, _parcial } = fila;
  // Multipliers that are empty or equal to 1 are left out, as they don't change the result. With
  // factor 1 and _mult 3, just the 3 is shown.
  const factores = [factor, _mult].filter(f => !estaVacio(f) && f !== 1).map(f => ` × ${vecesOUna(f)}`);
  return (
    <section className="met-esquema">
      <p>
        <button type="button" className="enlace" aria-expanded={abierto} onClick={() => alAbrir(!abierto)}>
          {abierto ? "Ocultar esquema" : "Ver esquema"}
        </button>
        {` · ${estaVacio(elem) ? "Fila seleccionada" : elem}`}
      </p>
      {abierto && (
        <div>
          <Figura largo={largo as number} ancho={ancho as number} />
          <div>
            <h3>Desglose del metrado</h3>
            <p>
              {vecesOUna(veces)} × {cifra2(largo)} m × {cifra2(ancho)} m{factores.join("")}
            </p>
            <p>
              {esDescuento(fila) ? "Descuento" : "Parcial de la fila"}{" "}
              <b>
                {cifra2(_parcial)} {und}
              </b>
            </p>
            <small>Esquema según las medidas ingresadas</small>
          </div>
        </div>
      )}
    </section>
  );
}
