// Lo que se lee al entrar: la presentación y los primeros pasos de una obra.

export interface PasoInicial {
  /**
   * Equal to pantalla in a step made by paso, so ids stay unique only while no two steps lead to
   * the same screen.
   */
  id: string;
  titulo: string;
  texto: string;
  boton: string;
  pantalla: string;
}

/**
 * The four arguments are all strings, so the compiler cannot tell when two are swapped: screen
 * first, then title, text and button label. The screen name fills both id and pantalla.
 */
const paso = (pantalla: string, titulo: string, texto: string, boton: string): PasoInicial => ({
  id: pantalla,
  titulo,
  texto,
  boton,
  pantalla,
});

/**
 * The order is the working order, and the texts lean on it: the partidas step puts off the APU
 * until quantities and resources are ready, and the recursos step sends the reader back to finish
 * it. Moving a step means rereading its neighbours.
 */
export const PASOS_INICIALES: readonly PasoInicial[] = [
  paso(
    "proyecto",
    "Complete los datos del proyecto",
    "Plazo, fecha de inicio, gastos generales, utilidad, IGV, adelantos y retención.",
    "Abrir Proyecto",
  ),
  paso(
    "partidas",
    "Defina los títulos y las partidas",
    "Cree código, descripción y unidad. Complete el APU después de preparar cantidades y recursos.",
    "Abrir Partidas y APU",
  ),
  paso(
    "metrados",
    "Registre los metrados",
    "Planilla por elemento; deje Metrado directo vacío si usa planilla.",
    "Abrir Metrados",
  ),
  paso(
    "recursos",
    "Prepare recursos y complete los APU",
    "Registre precios sin IGV; vuelva a Partidas y APU para definir consumos, cuadrillas y rendimiento. Revise el Presupuesto antes de aprobar.",
    "Abrir Recursos",
  ),
  paso(
    "contrato",
    "Apruebe el presupuesto como contrato",
    "Copia metrados y precios como base contractual.",
    "Abrir Contrato",
  ),
  paso(
    "programa",
    "Programe las partidas por mes",
    "Da el calendario valorizado y el avance programado.",
    "Abrir Programa",
  ),
  paso(
    "reajuste",
    "Registre la fórmula polinómica",
    "Puede copiarla desde Polinómica y completar los índices.",
    "Abrir Reajuste",
  ),
];

/**
 * Only the Peruvian text cites the DS 011-79-VC. Both end with the same sentence, so a change to
 * it must be made twice.
 */
export const textoInicio = (internacional: boolean): string =>
  internacional
    ? "Presupuestos tipo S10, análisis de precios unitarios (APU), metrados, insumos, fórmula polinómica, cronograma CPM y Curva S — con opción de seguimiento Lean y valorizaciones de obra. En su equipo, con o sin internet."
    : "Presupuesto con APU y metrados, contrato, avances, valorizaciones con reajuste por fórmula polinómica (DS 011-79-VC), cierres de período y liquidación. En su equipo, con o sin internet.";
