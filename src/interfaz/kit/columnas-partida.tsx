// Las columnas con que empieza toda tabla de lectura de partidas del contrato.

import { textoCadena } from "../nucleo/formato";
import type { ColumnaTramos } from "./TablaTramos";

interface Partida {
  item?: unknown;
  cod?: unknown;
  desc?: unknown;
  und?: unknown;
  _nivel?: number;
}

const SANGRIA_PX = 10;

/** Las dos primeras siguen a la vista al desplazarse a los lados. */
export const COLUMNAS_FIJAS = 2;

const itemDe = ({ item }: Partida): string => textoCadena(item);
/** Muchas obras usan el ítem como código, y al importar se forma con él: se escribe una sola vez. */
const codigoDe = ({ item, cod }: Partida): string => {
  const codigo = textoCadena(cod);
  return cod === item || codigo.replace(/^P-|-\d+$/g, "") === item ? "" : codigo;
};

export const columnasPartida = <F extends Partida>(): ColumnaTramos<F>[] => [
  {
    titulo: "Ítem",
    ayuda: "Debajo, el código de las partidas que tienen otro.",
    celda: partida => (
      <>
        {itemDe(partida)}
        <div className="tenue">{codigoDe(partida)}</div>
      </>
    ),
    texto: partida => {
      const [item, codigo] = [itemDe(partida), codigoDe(partida)];
      return codigo.length > item.length ? codigo : item;
    },
    ancho: 110,
  },
  {
    titulo: "Descripción",
    ancho: 250,
    minimo: 180,
    crecer: true,
    celda: ({ desc, _nivel = 1 }) => (
      <div
        className="tramos-desc"
        style={{ paddingLeft: (_nivel - 1) * SANGRIA_PX }}
        title={textoCadena(desc)}
      >
        {textoCadena(desc)}
      </div>
    ),
  },
  { titulo: "Und.", campo: "und", ancho: 50 },
];
