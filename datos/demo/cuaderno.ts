// Los asientos del cuaderno de incidencias y los controles de calidad de los dos primeros meses.
import type { Registro } from "./tipos";

/**
 * Keeps the site log and the quality tests as two dated lists that tell one story with the
 * progress sheets, the time extension and the photos. Other data quotes log entries by number, and
 * the number is nothing but the position counted from 1. New entries therefore belong at the end:
 * one inserted before the start of the rains would take number 9, and the extension AP-01, which
 * cites 9 and 10, would point at the wrong events. Within the log, an answer refers back to its
 * query in the same way, through enlazado.
 */
type Asiento = Registro<"bitacora">;

/**
 * Spread at the top of an entry to sign it; fields written after the spread would win over these.
 * Both values are posts, not people's names. The contractor's side signs the queries, the progress
 * entries and the two that open and close the rain delay, 12 of the 15 entries. The literal types
 * kept by "as const" let rol fit a field that admits just certain words.
 */
const RESIDENTE = { resp: "Residente", rol: "Residente" } as const;
/**
 * Signs the opening of the log, the answer to the foundation query and the order on frost
 * protection. The answer is entry 5 and carries enlazado: 4, the entry of 2026-04-06 that asked
 * the question.
 */
const SUPERVISION = { resp: "Inspector", rol: "Inspector" } as const;

/** El número de asiento es su lugar en la lista. */
export const CUADERNO: readonly Asiento[] = [
  {
    ...SUPERVISION,
    fecha: "2026-03-27",
    tipo: "Control",
    tipo_cdi: "a. Apertura",
    titulo: "Apertura del cuaderno y entrega del terreno",
    hechos: "Se entregó el terreno libre de interferencias. Asisten la entidad, el inspector y el residente.",
  },
  {
    ...RESIDENTE,
    fecha: "2026-03-30",
    tipo: "Actividad",
    tipo_cdi: "q. Adelantos",
    titulo: "Recepción del adelanto directo",
    hechos:
      "La entidad pagó el adelanto directo de S/ 60,000.00 sin IGV, garantizado con la carta fianza CF-0002.",
  },
  {
    ...RESIDENTE,
    fecha: "2026-04-01",
    tipo: "Actividad",
    tipo_cdi: "b. Inicio del plazo de ejecución",
    titulo: "Inicio del plazo de 150 días calendario",
    hechos: "Se cumplieron las condiciones para el inicio. Empiezan las obras provisionales.",
  },
  {
    ...RESIDENTE,
    fecha: "2026-04-06",
    tipo: "Consulta",
    tipo_cdi: "o. Consultas",
    titulo: "Nivel de fundación en los ejes 4 y 5",
    hechos: "A 1.50 m se halló material suelto en el eje 5. Se consulta si las zapatas bajan a 1.70 m.",
  },
  {
    ...SUPERVISION,
    fecha: "2026-04-09",
    tipo: "Instrucción",
    tipo_cdi: "p. Respuestas",
    titulo: "Nivel de fundación en los ejes 4 y 5",
    hechos:
      "El nivel de fundación de la lámina E-01 ya es 1.70 m: se ejecuta según los planos, sin mayor metrado.",
    enlazado: 4,
  },
  {
    ...RESIDENTE,
    fecha: "2026-04-10",
    tipo: "Actividad",
    tipo_cdi: "j. Valorizaciones y metrados",
    titulo: "Metrados ejecutados al 10 de abril",
    hechos: "Obras provisionales, limpieza y cerco. Se adjunta la planilla 01.",
  },
  {
    ...RESIDENTE,
    fecha: "2026-04-18",
    tipo: "Actividad",
    tipo_cdi: "j. Valorizaciones y metrados",
    titulo: "Metrados ejecutados al 18 de abril",
    hechos: "Excavaciones y solados terminados. Se adjunta la planilla 02.",
  },
  {
    ...RESIDENTE,
    fecha: "2026-04-30",
    tipo: "Actividad",
    tipo_cdi: "j. Valorizaciones y metrados",
    titulo: "Metrados de la valorización de abril",
    hechos: "Zapatas vaciadas y cimientos corridos terminados. Se adjunta la planilla 03.",
  },
  {
    ...RESIDENTE,
    fecha: "2026-05-04",
    tipo: "Actividad",
    tipo_cdi: "t. Ampliaciones de plazo",
    titulo: "Inicio de la causal: lluvias que impiden vaciar las columnas",
    hechos:
      "Llueve sin pausa desde las 7:00. Se paraliza el vaciado de columnas, que está en la ruta crítica.",
  },
  {
    ...RESIDENTE,
    fecha: "2026-05-06",
    tipo: "Actividad",
    tipo_cdi: "t. Ampliaciones de plazo",
    titulo: "Fin de la causal: cesan las lluvias",
    hechos: "Tres días sin vaciar. El contratista solicitará la ampliación de plazo.",
  },
  {
    ...SUPERVISION,
    fecha: "2026-05-08",
    tipo: "Control",
    tipo_cdi: "i. Órdenes",
    titulo: "Protección del concreto contra las heladas",
    hechos:
      "Con mínimas bajo cero, todo vaciado posterior a las 14:00 se cubre con mantas hasta el día siguiente.",
  },
  {
    ...RESIDENTE,
    fecha: "2026-05-09",
    tipo: "Consulta",
    tipo_cdi: "o. Consultas",
    titulo: "Necesidad de un adicional: afloramiento de agua detrás del pabellón 1",
    hechos:
      "Tras las lluvias aflora agua junto a los cimientos del eje B. El estudio de suelos no la previó: se necesita un subdren.",
  },
  {
    ...RESIDENTE,
    fecha: "2026-05-16",
    tipo: "Actividad",
    tipo_cdi: "j. Valorizaciones y metrados",
    titulo: "Metrados ejecutados al 16 de mayo",
    hechos: "Columnas y sobrecimientos terminados. Se adjunta la planilla 04.",
  },
  {
    ...RESIDENTE,
    fecha: "2026-05-25",
    tipo: "Consulta",
    tipo_cdi: "o. Consultas",
    titulo: "Color de la teja andina",
    hechos: "Las especificaciones no indican el color de la cobertura. Se pide definirlo antes de la compra.",
    accion: "Definir el color de la teja",
    fobj: "2026-06-08",
    estado: "Abierto",
  },
  {
    ...RESIDENTE,
    fecha: "2026-05-30",
    tipo: "Actividad",
    tipo_cdi: "j. Valorizaciones y metrados",
    titulo: "Metrados de la valorización de mayo",
    hechos: "Vigas de los dos pabellones al 60 % y muros en marcha. Se adjunta la planilla 05.",
  },
];

/**
 * Shared by the three compression tests, which add their own date, element, result and
 * certificate. The conformity is part of this block, so a failed test would have to set conforme
 * after the spread to override it. The density test has another standard and spells out its fields
 * in full.
 */
const COMPRESION = {
  tipo: "Resistencia a la compresión del concreto",
  norma: "NTP 339.034",
  conforme: "Conforme",
  lab: "Laboratorio de la Demo",
} as const;

/**
 * Tests go by date, with certificate numbers rising along with them. Each par is an item code that
 * also appears in CRONOGRAMA and in a sheet of AVANCES, which is what ties a test to the work it
 * covers. The first and third belong to the same footings: the results at 7 and 28 days are dated
 * 2026-04-23 and 2026-05-14, 21 days apart, as 28 − 7 requires. The result is free text with its
 * unit inside, so it can't be compared as a number.
 */
export const ENSAYOS: readonly Registro<"ensayos">[] = [
  {
    ...COMPRESION,
    fecha: "2026-04-23",
    par: "02.03.01",
    elemento: "Zapatas Z-1 del pabellón 1",
    resultado: "f'c a 7 días: 168 kg/cm2",
    certificado: "LD-0114",
  },
  {
    fecha: "2026-04-28",
    par: "02.01.02",
    elemento: "Relleno entre los ejes 1 y 3",
    tipo: "Densidad de campo",
    norma: "NTP 339.143",
    resultado: "96 % del Proctor modificado",
    conforme: "Conforme",
    lab: "Laboratorio de la Demo",
    certificado: "LD-0121",
  },
  {
    ...COMPRESION,
    fecha: "2026-05-14",
    par: "02.03.01",
    elemento: "Zapatas Z-1 del pabellón 1",
    resultado: "f'c a 28 días: 232 kg/cm2",
    certificado: "LD-0139",
  },
  {
    ...COMPRESION,
    fecha: "2026-05-28",
    par: "02.03.06",
    elemento: "Columnas C-1 del pabellón 2",
    resultado: "f'c a 7 días: 171 kg/cm2",
    certificado: "LD-0152",
  },
];
