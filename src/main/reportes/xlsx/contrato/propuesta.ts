// La propuesta de planificación, para revisarla antes de aplicarla.
import type { IdentidadReporte } from "@marevia/shared/texto/membrete";
import { simboloMoneda } from "@marevia/shared/texto/moneda";
import { valorOMotivo } from "@marevia/shared/texto/valor-motivo";
import type { Proyecto } from "../../../servicios/filas";
import type { PropuestaPlan } from "../../../servicios/gestion/propuestas-plan";
import { Libro } from "../documento";
import { bytesDelLibro } from "../escritura";
import { LETRA } from "../estilos";
import { type ColumnaColeccion, celdaGestion, hojaColeccion } from "../gestion/gestion-celdas";
import { fijarIdentidadLibro } from "../identidad";

/**
 * The keys are property names of each period, and their order here is the order of the columns in
 * the CurvaS sheet.
 */
const PROGRAMADO: Readonly<Record<string, string>> = {
  anterior: "Programado anterior",
  propuesto: "Programado propuesto",
  ajuste: "Ajuste del acumulado",
  acumulado: "Propuesto acumulado",
  anteriorAcumulado: "Anterior acumulado",
  real: "Ejecutado acumulado",
};

/**
 * Builds the whole workbook in memory and resolves to its bytes. Sheets appear in the order they
 * are added: Revisión, Programa, CurvaS, Adquisiciones.
 */
export function libroPropuesta(
  propuesta: PropuestaPlan,
  obra: string,
  proyecto: Proyecto | null,
  identidad: IdentidadReporte,
): Promise<Uint8Array> {
  const { programa, periodos, adquisiciones, bloqueos, avisos } = propuesta;
  const simbolo = simboloMoneda(proyecto);
  // The quotes make the symbol literal text; without them the spreadsheet could read its letters
  // as format codes. With the symbol S/, 1234.5 shows as S/ 1,234.50.
  const dinero = `"${simbolo}" #,##0.00`;
  const libro = new Libro();
  const empresa = fijarIdentidadLibro(libro, identidad);

  const revision = libro.addWorksheet("Revisión", [45, 100]);
  // An entry with only a label is a heading with no value. The blocking reasons come before the
  // warnings, and an empty list of either adds no rows.
  const filas: readonly (readonly [rotulo: string, dato?: unknown, formato?: string])[] = [
    [empresa, "PROPUESTA PARA REVISIÓN"],
    [obra],
    ["Fecha", propuesta.fecha],
    ["Revisión operativa", propuesta.revision],
    [propuesta.fuente],
    ["Costo directo contractual", propuesta.totalContrato, dinero],
    ["Costo directo propuesto", propuesta.totalPrograma, dinero],
    ...bloqueos.map(motivo => ["Bloqueo", motivo] as const),
    ...avisos.map(motivo => ["Aviso", motivo] as const),
  ];
  filas.forEach(([rotulo, dato, propio], i) => {
    const fila = revision.getRow(i + 1);
    const { valor, formato } = celdaGestion(dato);
    // A format given in the entry wins over the one celdaGestion derives from the value.
    const numFmt = propio ?? formato;
    // Headings without a value do not wrap, so a long project name can run over the empty cell in
    // column B.
    const alignment = { horizontal: "left", vertical: "top", wrapText: dato !== undefined } as const;
    fila.getCell(1).value = rotulo;
    fila.getCell(1).style = { font: i < 2 ? LETRA.bloque : LETRA.total, alignment };
    // Only undefined means "no value": a zero or a null still reaches the second column.
    if (dato === undefined) return;
    fila.getCell(2).value = valor;
    fila.getCell(2).style = {
      font: i === 0 ? LETRA.bloque : LETRA.dato,
      alignment,
      ...(numFmt && { numFmt }),
    };
  });
  // Row 1 already exists with its title; it is only made taller, to 34 points, so that the logo
  // fits beside the text.
  if (libro.logo) {
    revision.getRow(1).height = 34;
    revision.logoEn = 1.3;
  }

  // Turns the short tuples into column objects and passes the records on unchanged. Booleans skip
  // valorOMotivo and reach the sheet as they are.
  const poner = (
    nombre: string,
    columnas: readonly (readonly [clave: string, titulo: string, formato?: string])[],
    registros: readonly object[],
  ) =>
    hojaColeccion(
      libro,
      nombre,
      columnas.map(([clave, titulo, formato]): ColumnaColeccion => ({ clave, titulo, formato })),
      registros,
      (_, valor) => (typeof valor === "boolean" ? valor : valorOMotivo(valor)),
    );
  // The percent format multiplies by 100 on display, so pct is shown as a fraction: 0.25 reads
  // 25.00%.
  poner(
    "Programa",
    [
      ["par", "Partida"],
      ["ini", "Período inicial", "0"],
      ["dur", "Duración (períodos)", "0"],
      ["pct", "Porcentaje", "0.00%"],
      ["monto_fijo", `Monto fijado (${simbolo})`, dinero],
    ],
    programa,
  );
  // The ajuste column appears only if at least one period has an adjustment other than 0; with no
  // periods it is dropped too. The filter leaves the order of the other columns intact.
  poner(
    "CurvaS",
    [
      ["per", "Período", "0"],
      ["mes", "Mes"],
      ...Object.entries(PROGRAMADO)
        .filter(([clave]) => clave !== "ajuste" || periodos.some(({ ajuste }) => ajuste !== 0))
        .map(([clave, titulo]) => [clave, `${titulo} (${simbolo})`, dinero] as const),
      ["cerrado", "Período cerrado"],
    ],
    periodos,
  );
  poner(
    "Adquisiciones",
    [
      ["actividad", "Actividad"],
      ["partida", "Partida"],
      ["recurso", "Recurso"],
      ["descripcion", "Descripción"],
      ["unidad", "Unidad"],
      ["cantidad", "Cantidad", "#,##0.000000"],
      ["necesario", "Fecha necesaria"],
      ["solicitar", "Fecha de solicitud"],
      ["plazo", "Plazo de suministro (días)", "0"],
    ],
    adquisiciones,
  );
  return bytesDelLibro(libro);
}
