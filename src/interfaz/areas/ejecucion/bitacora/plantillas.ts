// Las ocurrencias que más se anotan, con un texto que el residente completa: lo que solo él sabe va
// entre corchetes.

import type { Opcion } from "@marevia/shared/catalogo";

/**
 * One kind of occurrence: how it is classified, and the four guide texts that fill the form. Those
 * four are copied into the user's texts, so editing the form does not touch the template.
 */
export interface PlantillaCdi {
  /**
   * Must be unique: it is the value and React key of each option, and plantillaDe returns the
   * first match. That lookup assumes a match exists, so a key held in a form's texts has to be
   * present in the list.
   */
  clave: string;
  /**
   * Shown in the selector. A regulation article must close the name in the form « (R 197.1)»,
   * because sinArticulo removes it just there, and just when made of digits and dots.
   */
  nombre: string;
  /**
   * Goes whole, letter included, into the TIPO line of the copied text and into tipo_cdi of the
   * row.
   */
  tipoCdi: Opcion<"bitacora", "tipo_cdi">;
  /**
   * Becomes the row's tipo, the Bitácora's own classification, separate from tipo_cdi.
   */
  claseInterna: Opcion<"bitacora", "tipo">;
  /**
   * Also the fallback when the user leaves the title blank, so it should read as a finished title,
   * without brackets.
   */
  titulo: string;
  /**
   * Brackets mark what is left to fill in. porCompletar lists each distinct one once: «[cantidad y
   * unidad]» appears three times in the mayor_metrado template but is named once in the notice.
   * Brackets must not be nested, as the pattern stops at the first closing one.
   */
  hecho: string;
  /**
   * If the user empties it, part 3 disappears from the entry and the other parts keep their
   * numbers.
   */
  efecto: string;
  /**
   * Without brackets, its first 120 characters also become the row's accion; the one in
   * culminacion has 115 and fits whole. With a bracket left, accion stays empty and the text goes
   * just into hechos.
   */
  solicitud: string;
}

/**
 * The order is the order of the selector, and the first template is the one a new form starts
 * with, so the list cannot be empty. elegirPlantilla compares the form with these texts character
 * by character to tell what the user has touched, and asiento.test.ts quotes some of the wording.
 */
export const PLANTILLAS_CDI: readonly PlantillaCdi[] = [
  {
    clave: "inicio",
    nombre: "Inicio del plazo de ejecución",
    tipoCdi: "b. Inicio del plazo de ejecución",
    claseInterna: "Actividad",
    titulo: "Constancia de inicio del plazo de ejecución de obra",
    hecho:
      "Se cumplieron las condiciones para iniciar el plazo de ejecución: [condiciones y fecha en que se cumplió la última].",
    efecto: "El plazo de ejecución de [días] días calendario se cuenta desde el [fecha].",
    solicitud: "Solicito al supervisor que deje constancia del inicio del plazo de ejecución.",
  },
  {
    clave: "consulta",
    nombre: "Consulta técnica al Supervisor (expediente / planos)",
    tipoCdi: "o. Consultas",
    claseInterna: "Consulta",
    titulo: "Consulta técnica sobre incompatibilidad u omisión en expediente técnico",
    hecho:
      "Encontré una incompatibilidad entre los planos y las especificaciones técnicas: [qué dice cada documento].",
    efecto: "Si la consulta no se absuelve a tiempo, puede detenerse el frente [frente] desde el [fecha].",
    solicitud:
      "Consulto al supervisor y, por su intermedio, al proyectista: [pregunta concreta que debe responderse].",
  },
  {
    clave: "mayor_metrado",
    nombre: "Solicitud previa de ejecución de mayores metrados (R 197.1)",
    tipoCdi: "l. Ejecución de mayores metrados",
    claseInterna: "Control",
    titulo: "Sustento y solicitud de autorización previa de mayores metrados",
    hecho:
      "El metrado necesario de la partida [partida] es [cantidad y unidad] y supera el referencial de [cantidad y unidad], sin modificar el diseño.",
    efecto:
      "Aumenta el metrado de una partida contratada a precios unitarios en [cantidad y unidad], al precio del contrato.",
    solicitud:
      "Solicito al supervisor la autorización expresa de estos mayores metrados antes de ejecutarlos.",
  },
  {
    clave: "adicional",
    nombre: "Anotación de necesidad de prestación adicional (R 188.1)",
    tipoCdi: "r. Adicionales",
    claseInterna: "Incidencia",
    titulo: "Anotación de necesidad de ejecutar prestación adicional de obra",
    hecho:
      "Para alcanzar la finalidad del contrato hacen falta trabajos que no están en el expediente técnico: [trabajos y su causa].",
    efecto: "Las partidas vinculadas [partidas] no pueden completarse mientras no se apruebe el adicional.",
    solicitud:
      "Solicito al supervisor que ratifique la necesidad de la prestación adicional e inicie su trámite.",
  },
  {
    clave: "ampliacion",
    nombre: "Inicio / cese de causal de ampliación de plazo",
    tipoCdi: "t. Ampliaciones de plazo",
    claseInterna: "Incidencia",
    titulo: "Anotación de circunstancia que afecta la ruta crítica (causal de ampliación)",
    hecho:
      "Desde el [fecha], un hecho ajeno al contratista impide ejecutar actividades críticas: [hecho y actividades].",
    efecto: "La ruta crítica del programa vigente se afecta en [actividades y días afectados hasta hoy].",
    solicitud:
      "Dejo constancia del [inicio o fin] de la causal para cuantificar la ampliación de plazo que corresponda.",
  },
  {
    clave: "menor_80",
    nombre: "Avance valorizado menor al 80 % / Calendario acelerado",
    tipoCdi: "n. Calendario acelerado",
    claseInterna: "Control",
    titulo: "Presentación de calendario de avance de obra valorizado acelerado",
    hecho:
      "Presento el calendario de avance de obra valorizado acelerado, porque el avance acumulado es [%] del programado al [fecha].",
    efecto:
      "El nuevo ritmo mensual es de [monto o porcentaje por mes], para terminar dentro del plazo vigente.",
    solicitud: "Pongo el calendario acelerado a consideración del supervisor para su aprobación.",
  },
  {
    clave: "valorizacion",
    nombre: "Presentación de metrados y valorización del período",
    tipoCdi: "j. Valorizaciones y metrados",
    claseInterna: "Control",
    titulo: "Conciliación de metrados ejecutados y entrega de valorización mensual",
    hecho:
      "Presento los metrados ejecutados en [mes], con sus fotos y sus controles de calidad: [planillas o folios].",
    efecto: "Con ellos se cierra el período y se formula la valorización N° [número].",
    solicitud: "Solicito al supervisor la verificación conjunta de los metrados para el trámite de pago.",
  },
  {
    clave: "culminacion",
    nombre: "Culminación de la obra y solicitud de recepción",
    tipoCdi: "w. Culminación de la obra",
    claseInterna: "Actividad",
    titulo: "Constancia de culminación total de obra y solicitud de recepción",
    hecho:
      "El [fecha] culminó la ejecución de la obra al 100 %, según los planos y las especificaciones técnicas.",
    efecto: "En esa fecha termina la ejecución para el cómputo del plazo contractual.",
    solicitud:
      "Solicito al supervisor que verifique la culminación e informe a la entidad para que designe el comité de recepción.",
  },
];
