// El peso del acero de una partida por diámetro, y pasar sus filas anteriores a la planilla de acero.
import { factorUnidadAcero } from "@marevia/shared/metrados/metrados-planilla";
import { Boton } from "../../../kit/Boton";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { TablaResumen } from "../../../kit/TablaResumen";
import { formatoNumero } from "../../../nucleo/formato";
import type { ResumenDiametro } from "../datos";

/**
 * A null peso reads in two ways, told apart by longitud: with a length it is a weight that could
 * not be given, without one it is a total left blank.
 */
interface Linea {
  diametro: string;
  longitud?: number;
  kgm?: number;
  peso: number | null;
  nota?: string;
}

/**
 * The unit goes into the heading alone; the weights are printed as they arrive.
 */
const columnas = (unidad: string): readonly ColumnaLectura<Linea>[] => [
  { titulo: "Diámetro", campo: "diametro" },
  { titulo: "Longitud total (m)", campo: "longitud", formato: "num" },
  { titulo: "kg/m", campo: "kgm", formato: "num", dec: 3 },
  {
    titulo: `Peso (${unidad})`,
    num: true,
    // The test is against null and not for truthiness, so a weight of 0 is printed as a number.
    // The total row passes no longitud, which is why it gets the dash and not "Revisar".
    celda: ({ peso, longitud }) =>
      peso !== null ? (
        formatoNumero(peso)
      ) : longitud === undefined ? (
        "—"
      ) : (
        <span className="est-rev">Revisar</span>
      ),
  },
  { titulo: "", campo: "nota" },
];

interface PropsResumen {
  diametros: readonly ResumenDiametro[];
  und: string | null;
  /** Pasa las filas anteriores a barras; sin ella no se ofrece. */
  convertir?: () => unknown;
}

/** El peso de una planilla de acero, que se calcula por diámetro. */
export function ResumenAcero({ diametros, und, convertir }: PropsResumen) {
  // With no diameters nothing is drawn, and that includes the offer to convert.
  if (diametros.length === 0) return null;
  const pesos = diametros.map(({ peso }) => peso);
  // One unknown weight leaves the whole total unknown: 12 and 8 give 20, while 12 and null give
  // null. The includes test must come first, because adding null would count it as 0 and show a
  // partial sum as if it were complete.
  const total = pesos.includes(null) ? null : pesos.reduce<number>((suma, peso) => suma + peso!, 0);
  return (
    <div className="met-acero">
      <TablaResumen
        corta
        columnas={columnas(factorUnidadAcero(und) === 1 ? "kg" : "t")}
        filas={diametros.map(({ lbl, longitud, kgm, peso, legado }) => ({
          diametro: `Ø ${lbl}`,
          longitud,
          kgm,
          peso,
          nota: legado ? "Incluye filas anteriores (peso por fila)" : "",
        }))}
        total={{ diametro: "Total", peso: total }}
      />
      {convertir && (
        <p className="bloque-nota">
          Esta partida tiene filas de acero de una versión anterior: su peso se redondea fila por fila.{" "}
          <Boton chico onClick={convertir}>
            Pasar a la planilla de acero
          </Boton>
        </p>
      )}
    </div>
  );
}
