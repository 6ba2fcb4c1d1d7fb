// Los intereses legales por las valorizaciones que se pagaron tarde.
import { Bloque } from "../../../kit/Bloque";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { TablaResumen } from "../../../kit/TablaResumen";
import type { DatosPenalidades } from "./ResumenPenalidades";

type Interes = DatosPenalidades["intereses"][number];

/**
 * Period and days are whole numbers, hence dec 0; the amounts leave the decimals to the table's
 * default.
 */
const COLUMNAS: readonly ColumnaLectura<Interes>[] = [
  { titulo: "Cobro", campo: "ref" },
  { titulo: "Valorización", campo: "per", formato: "num", dec: 0 },
  { titulo: "Monto", campo: "importe", formato: "num" },
  { titulo: "Vencimiento", campo: "vence", formato: "fecha" },
  { titulo: "Pago", campo: "pago", formato: "fecha" },
  { titulo: "Días", campo: "dias", formato: "num", dec: 0 },
  { titulo: "Interés", campo: "interes", formato: "num" },
  { titulo: "Método", campo: "metodo" },
];

/**
 * An empty list yields false, which React renders as nothing, so the title goes away too.
 * Comparing with zero matters: a bare length of 0 would be printed on screen.
 */
export const InteresesLegales = ({ filas }: { filas: readonly Interes[] }) =>
  filas.length > 0 && (
    <Bloque titulo="Intereses legales por pago tardío (referencial)">
      <TablaResumen columnas={COLUMNAS} filas={filas} />
    </Bloque>
  );
