// El libro de trabajo para registrar la obra en INFOBRAS y en los Formatos 12-B y 08-A.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { type IdentidadReporte, membreteDocumento } from "@marevia/shared/texto/membrete";
import { conMoneda } from "@marevia/shared/texto/moneda";
import type { SesionLectura } from "../../../db/filas/lectura";
import { notaAcumulado } from "../../../servicios/contrato/programa-versiones";
import { avanceMensual, avisoRegistro, eventosRegistro } from "../../../servicios/ejecucion/infobras";
import { type Proyecto, texto } from "../../../servicios/filas";
import { proyectoDelPeriodo } from "../../../servicios/periodos-cerrados";
import { nota } from "../basico";
import { Libro } from "../documento";
import { bytesDelLibro } from "../escritura";
import { type ColumnaHoja, hoja, PRIMERA } from "../hoja";
import { fijarIdentidadLibro } from "../identidad";

/**
 * Builds a complete workbook of three sheets (monthly progress, events and problems) and returns
 * its bytes. Column definitions are written as short tuples and expanded into the objects that the
 * sheet builder takes; their keys name the fields of the rows. Data is read through the session
 * and the engine result, and the three sheets share one heading text. The identity is set on the
 * book before the first sheet, and the bytes are produced after the last.
 */
type Columna = readonly [clave: string, titulo: string, ancho: number, tipo?: ColumnaHoja["tipo"]];
const columnas = (...definidas: readonly Columna[]): ColumnaHoja[] =>
  definidas.map(([clave, titulo, ancho, tipo]) => ({ clave, titulo, ancho, tipo }));

/**
 * A function and not a constant, because the amount titles depend on the project's currency. Each
 * call to montos gives a pair: "real" yields the keys real and realPct, so the four calls add
 * eight columns.
 */
const avance = (proyecto: Proyecto): ColumnaHoja[] => {
  const montos = (clave: string, titulo: string): Columna[] => [
    [clave, conMoneda(titulo, proyecto), 16, "num"],
    [`${clave}Pct`, "%", 8, "pct"],
  ];
  return columnas(
    ["per", "Período", 8, "int"],
    ["mes", "Mes", 8],
    ["fin", "Fin del período", 12, "fecha"],
    ...montos("progExp", "Programado expediente"),
    ...montos("progVig", "Actualizado vigente"),
    ...montos("real", "Real valorizado"),
    ...montos("financiero", "Financiero"),
    ["limInfobras", "INFOBRAS hasta", 12, "fecha"],
    ["fInfobras", "Registrado INFOBRAS", 12, "fecha"],
    ["limF12b", "12-B hasta", 12, "fecha"],
    ["f12b", "Registrado 12-B", 12, "fecha"],
  );
};

const EVENTOS = columnas(
  ["tipo", "Tipo", 22],
  ["cod", "Documento", 12],
  ["detalle", "Detalle", 36],
  ["resolucion", "Resolución", 18],
  ["fecha", "Aprobación", 12, "fecha"],
  ["limite", "INFOBRAS hasta", 12, "fecha"],
  ["fInfobras", "Registrado INFOBRAS", 12, "fecha"],
  ["f08a", "Registro 08-A", 12, "fecha"],
  ["avanceAntes", "Avance antes del 08-A", 14, "fecha"],
);
const PROBLEMATICA = columnas(
  ["per", "Período", 8, "int"],
  ["categoria", "Categoría", 22],
  ["detalle", "Detalle", 50],
  ["accion", "Acción", 36],
);

/**
 * deHoy reaches only avanceMensual; every other read goes through sesion. When it is omitted, both
 * are the same session.
 */
export async function xlsxInfobras(
  sesion: SesionLectura,
  r: ResultadoMotor,
  identidad: IdentidadReporte,
  deHoy = sesion,
): Promise<Uint8Array> {
  const proyecto = proyectoDelPeriodo(sesion, r.config.corte);
  const aviso = avisoRegistro(proyecto);
  const libro = new Libro();
  // With || an empty membrete also falls back to the one built from the project. The chosen value
  // is spread last below, so it replaces the one in identidad.
  const membrete = identidad.membrete || membreteDocumento(proyecto, identidad);
  fijarIdentidadLibro(libro, { ...identidad, membrete });
  // A blank identification gives way to the project name, and missing codes show a dash. An empty
  // aviso is filtered out so that the heading does not end in a blank line.
  const ident = [
    r.config.identificacion.trim() || texto(proyecto.nombre),
    `CUI: ${texto(proyecto.cui) || "—"}     ·     Código INFOBRAS: ${texto(proyecto.infobras) || "—"}`,
    aviso,
  ]
    .filter(Boolean)
    .join("\n");
  const agregar = (nombre: string, titulo: string, cuales: ColumnaHoja[], filas: readonly object[]) =>
    hoja(libro, nombre, titulo, ident, cuales, filas);
  const meses = avanceMensual(sesion, r, deHoy);
  const mensual = agregar(
    "Avance mensual (12-B)",
    "INFOBRAS y Formato 12-B: avance mensual",
    avance(proyecto),
    meses,
  );
  const porque = notaAcumulado(sesion);
  // Leaves one empty row after the table: 12 months end at PRIMERA + 11, and the note goes to
  // PRIMERA + 13.
  if (porque) nota(mensual, PRIMERA + meses.length + 1, porque);
  agregar("Eventos (INFOBRAS y 08-A)", "INFOBRAS y Formato 08-A: eventos", EVENTOS, eventosRegistro(sesion));
  agregar(
    "Problemática",
    "INFOBRAS: problemática del período",
    PROBLEMATICA,
    sesion.db.listado("problematica"),
  );
  // Writing walks the sheets the book holds at that moment, so each one must be added before this
  // call.
  return bytesDelLibro(libro);
}
