// Cuánto suman las penalidades, con su tope, y dónde se descontó cada una.

import { esPublico, rotuloNoPublico } from "@marevia/shared/norma/regimen";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import type { Vistas } from "../../../../respuestas";
import { Bloque } from "../../../kit/Bloque";
import { Boton } from "../../../kit/Boton";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { TablaResumen } from "../../../kit/TablaResumen";
import { navegarA } from "../../../nucleo/estado";
import { useRegimen } from "../../../nucleo/permisos";

export type DatosPenalidades = Vistas["penalidades"];

interface Linea {
  concepto: string;
  monto: number | null;
  /**
   * Affects the look of the row alone: the table turns it into the "total" class. Nothing is
   * summed because of it.
   */
  total?: boolean;
}

const COLUMNAS: readonly ColumnaLectura<Linea>[] = [
  { titulo: "Concepto", campo: "concepto" },
  { titulo: "Monto", campo: "monto", formato: "num" },
];

/**
 * Builds the rows in reading order: each kind of penalty, the caps, the applied total, and then
 * where that total was or will be deducted. The amounts are taken as given. For example, with
 * enValorizaciones 300, porDescontarAbiertas 0 and porDescontar null, a single row follows the
 * total.
 */
function lineasResumen(datos: DatosPenalidades): Linea[] {
  const { topes, enValorizaciones, porDescontarAbiertas, porDescontar, antesIgv } = datos;
  const lineas: Linea[] = [
    { concepto: datos.rotuloDiaria || "Penalidad diaria", monto: datos.diaria },
    { concepto: "Mora", monto: datos.mora },
    { concepto: "Otras penalidades", monto: datos.otras },
    ...topes.map(({ rotulo, valor }) => ({ concepto: rotulo, monto: valor })),
    { concepto: "Penalidades aplicadas", monto: datos.aplicadas, total: true },
  ];
  // Null leaves the row out, but 0 is shown: having deducted nothing so far is still information.
  if (enValorizaciones !== null)
    lineas.push({ concepto: "Ya descontadas en las valorizaciones", monto: enValorizaciones });
  // Unlike its neighbours, this row is tested against zero, so an open valuation with nothing left
  // to deduct adds no line.
  if (porDescontarAbiertas > 0)
    lineas.push({
      concepto: "Por descontar en la valorización que sigue abierta",
      monto: porDescontarAbiertas,
    });
  // Null drops the row and 0 keeps it. The label mentions the tax just when antesIgv is set, and
  // it goes through conImpuesto because the name of the tax can vary.
  if (porDescontar !== null)
    lineas.push({
      concepto: conImpuesto(`Por descontar en la liquidación${antesIgv ? " (antes del IGV)" : ""}`),
      monto: porDescontar,
    });
  return lineas;
}

type Periodo = DatosPenalidades["periodos"][number];
/**
 * One row per period, showing what was deducted in its valuation (pen) beside what is left for the
 * settlement (pend).
 */
const PERIODOS: readonly ColumnaLectura<Periodo>[] = [
  { titulo: "Período", campo: "per", formato: "num", dec: 0 },
  { titulo: "Mes", campo: "mes" },
  { titulo: "Días de atraso", campo: "dias", formato: "num", dec: 0 },
  { titulo: "Mora", campo: "mora", formato: "num" },
  { titulo: "Otras", campo: "otras", formato: "num" },
  { titulo: "Descontado", campo: "pen", formato: "num" },
  {
    titulo: "A la liquidación",
    campo: "pend",
    formato: "num",
    ayuda: "Lo que la valorización del período no descontó: se descuenta en la liquidación",
  },
];

/**
 * Must match the text that arrives in modo exactly. If the two drift apart, the notice with the
 * link to Proyecto disappears and the title reads "Resumen (Sin elegir)".
 */
const SIN_ELEGIR = "Sin elegir";

/**
 * The notes on top depend on separate conditions, so both can appear together. While the regime is
 * not yet known, its note is left out. The table by period is added when there is at least one.
 */
export function ResumenPenalidades({ datos }: { datos: DatosPenalidades }) {
  const regimen = useRegimen();
  const { modo, periodos } = datos;
  const sinElegir = modo === SIN_ELEGIR;
  return (
    <Bloque titulo={sinElegir ? "Resumen" : `Resumen (${modo})`}>
      {sinElegir && (
        <p className="bloque-nota">
          Elija el modo de la penalidad por mora en Proyecto → Contrato: oferta y datos (en cada valorización
          o solo en la liquidación).{" "}
          <Boton chico onClick={() => navegarA("proyecto", { campo: "pen_modo", cambios: true })}>
            Ir a Proyecto
          </Boton>
        </p>
      )}
      {regimen && !esPublico(regimen) && (
        <p className="bloque-nota">
          {rotuloNoPublico(regimen)}: la penalidad diaria y el tope son los pactados en el contrato (Proyecto
          → Penalidades, atraso, detracción e intereses); sin ellos se usa la fórmula de la Ley 32069 como
          referencia.
        </p>
      )}
      <TablaResumen
        columnas={COLUMNAS}
        filas={lineasResumen(datos)}
        claseFila={({ total }) => (total ? "total" : undefined)}
        corta
      />
      {periodos.length > 0 && <TablaResumen columnas={PERIODOS} filas={periodos} corta />}
    </Bloque>
  );
}
