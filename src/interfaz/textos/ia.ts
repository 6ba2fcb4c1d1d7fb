// Tablas y textos del asistente.

/** Preguntas sugeridas que corren una tarea propia. */
export const TAREA_DE_SUGERENCIA: Readonly<Record<string, string>> = {
  "Revise rendimientos y precios atípicos": "revisar_atipicos",
  "Revise precios atípicos de los recursos": "revisar_atipicos",
  "Revise los metrados con valores atípicos": "revisar_atipicos",
  "Genere partidas para un cerco perimétrico de 120 m": "generar_partidas",
  "Sugiera el APU de la partida seleccionada": "sugerir_apu",
  "Proponga la agrupación en monomios": "proponer_monomios",
  "Explique y priorice las observaciones antes del cierre": "revision_cierre",
  "Revise anomalías antes del cierre": "revision_cierre",
  "¿Qué falta para cerrar el período?": "revision_cierre",
  "Redacte el asiento del registro elegido": "redactar_cuaderno",
  "¿Cómo pego desde Excel?": "ayuda",
  "¿Cómo reabro un período?": "ayuda",
};

/** Lo que se lee mientras el asistente usa cada herramienta. */
export const TEXTO_HERRAMIENTA: Readonly<Record<string, string>> = {
  consultar_manual: "Consultando el manual de Marevia…",
  resumen_obra: "Leyendo el resumen de la obra…",
  consultar_partidas: "Leyendo las partidas…",
  consultar_apu: "Leyendo el APU…",
  consultar_metrados: "Leyendo los metrados…",
  consultar_valorizacion: "Leyendo la valorización…",
  consultar_avances: "Leyendo los avances…",
  consultar_calendario: "Leyendo el calendario valorizado…",
  consultar_reajuste: "Leyendo el reajuste…",
  consultar_revision: "Leyendo la Revisión…",
  buscar_biblioteca: "Buscando en la biblioteca…",
  consultar_bitacora: "Leyendo la bitácora…",
  consultar_contrato: "Leyendo el contrato…",
  proponer_cambios: "Preparando la propuesta…",
};

/** Lo que se ofrece preguntar en cada módulo mientras no hay conversación. */
export const SUGERENCIAS: Readonly<Record<string, readonly string[]>> = {
  general: ["¿Qué falta para cerrar el período?", "¿Cómo pego desde Excel?"],
  partidas: ["Revise rendimientos y precios atípicos", "Genere partidas para un cerco perimétrico de 120 m"],
  recursos: ["Revise precios atípicos de los recursos"],
  metrados: ["Revise los metrados con valores atípicos"],
  polinomica: ["Proponga la agrupación en monomios"],
  revision: ["Explique y priorice las observaciones antes del cierre"],
  cierre: ["Revise anomalías antes del cierre", "¿Cómo reabro un período?"],
  ayuda: ["¿Cómo pego desde Excel?", "¿Cómo reabro un período?"],
};

/**
 * The locale is fixed so that the comma groups thousands and the point marks decimals whatever the
 * device's language. Only a maximum of decimals is set, so nothing is padded: 0.5 stays "0.5",
 * while 1234.56789 is rounded to "1,234.5679". One formatter is built on load and shared by the
 * calls of valorPropuesta.
 */
const CUATRO_DECIMALES = new Intl.NumberFormat("en-US", { maximumFractionDigits: 4 });

/** Un valor antes o después de un cambio propuesto. */
export function valorPropuesta(valor: unknown): string {
  // This test comes before the conversion because String(null) would print "null". It names the
  // three empty values instead of testing for falsiness, so 0 still reads "0" and false reads
  // "false".
  if (valor === null || valor === undefined || valor === "") return "—";
  // Only true numbers are grouped and rounded; a figure that arrives as text, such as
  // "1234.56789", is shown as it was written. Two numbers that differ beyond the fourth decimal
  // look the same: 1.00001 and 1.00002 both read "1".
  return typeof valor === "number" ? CUATRO_DECIMALES.format(valor) : String(valor);
}
