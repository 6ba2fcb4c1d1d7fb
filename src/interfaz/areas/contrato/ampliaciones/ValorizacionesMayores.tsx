// Las valorizaciones con que se pagan los mayores gastos generales y los mayores costos directos.
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { Bloque } from "../../../kit/Bloque";
import type { ColumnaLectura } from "../../../kit/columnas-lectura";
import { TablaResumen } from "../../../kit/TablaResumen";
import type { DatosAmpliaciones } from "./PlazoVigente";

/**
 * Element type of the valMayores list, taken from the view so that the columns stay tied to its
 * fields.
 */
type Valorizacion = DatosAmpliaciones["valMayores"][number];

/**
 * The titles are stored as written and pass through conImpuesto at render time, so the tax name is
 * not fixed when the module loads.
 */
const COLUMNAS: readonly ColumnaLectura<Valorizacion>[] = [
  { titulo: "Valorización", campo: "titulo" },
  { titulo: "Documento", campo: "cod" },
  { titulo: "Período", campo: "per", formato: "num", dec: 0 },
  { titulo: "Mes de pago", campo: "mesPago" },
  { titulo: "Monto", campo: "monto", formato: "num" },
  { titulo: "Reajuste", campo: "reajuste", formato: "num" },
  { titulo: "Subtotal", campo: "sub", formato: "num" },
  { titulo: "IGV", campo: "igv", formato: "num" },
  { titulo: "Total", campo: "tot", formato: "num" },
  { titulo: "Control", campo: "est", formato: "estado" },
];

/** Solo las numeradas: las demás aún no se pagan. */
export function ValorizacionesMayores({ filas }: { filas: readonly Valorizacion[] }) {
  // The test is against null, not truthiness, so a number 0 would stay in the list. Of three rows
  // with numero null, 1 and null, just the second is shown.
  const numeradas = filas.filter(({ numero }) => numero !== null);
  // The explanatory note depends on the filtered list: rows that exist but have no number yet
  // still lead to the note. The columns are copied with the new title, leaving the shared COLUMNAS
  // objects unchanged.
  return (
    <Bloque titulo="Valorizaciones de mayores gastos generales y costos directos">
      {numeradas.length > 0 ? (
        <TablaResumen
          columnas={COLUMNAS.map(c => ({ ...c, titulo: conImpuesto(c.titulo) }))}
          filas={numeradas}
        />
      ) : (
        <p className="bloque-nota">
          Cada mayor gasto general o costo directo aprobado tiene su valorización numerada en el período en
          que se aprueba (mayores gastos generales: la fecha de aprobación; mayores costos directos: el
          período registrado).
        </p>
      )}
    </Bloque>
  );
}
