// Lo que el modelo puede pedir para responder: qué hace cada herramienta, con qué datos y en qué tareas.

/** Una herramienta con `vista` lee la vista calculada de ese nombre. */
export interface Herramienta {
  readonly nombre: string;
  readonly descripcion: string;
  /** JSON Schema. */
  readonly parametros: object;
  /**
   * The tasks in which the tool is offered; a task missing from this list does not get it.
   */
  readonly tareas: readonly string[];
  readonly vista?: string;
}

/**
 * These tasks share the manual, the price library and the proposal of changes, besides the reading
 * tools. A task added here gains all of them at once.
 */
const CONVERSACION = [
  "asistente",
  "revisar_atipicos",
  "generar_partidas",
  "sugerir_apu",
  "proponer_monomios",
  "revision_cierre",
  "redactar_cuaderno",
] as const;
/**
 * "informe" gets the reading tools but none that propose changes.
 */
const LECTURA = [...CONVERSACION, "informe"] as const;
const PLANO = "asignar_plano";

/**
 * Builds a closed object schema: properties not listed are disallowed, and nothing is required
 * unless named in the second argument.
 */
const objeto = (propiedades: Readonly<Record<string, object>>, obligatorias: readonly string[] = []) => ({
  type: "object",
  properties: propiedades,
  required: obligatorias,
  additionalProperties: false,
});
const textoDe = (description: string) => ({ type: "string", description });

/**
 * The model passes back the «siguiente» it received to continue a long answer. Shared by the view
 * queries and consultar_plano, so both page in the same way.
 */
const DESDE = { type: "integer", minimum: 0, description: "El «siguiente» de la respuesta anterior." };
/**
 * No field is required, so an empty object is a valid query.
 */
const CONSULTA = objeto({
  texto: textoDe("Un código, o palabras que la fila contiene."),
  per: { type: "integer", minimum: 1, description: "Período de valorización." },
  desde: DESDE,
});

/**
 * Every view query takes the same parameters and differs only in name, view, wording and tasks.
 * The text given as lee is placed after "Lee", so it must read as its object, article included.
 * The 300-row limit is only told to the model here; whatever answers the call has to keep to it.
 */
const consulta = (nombre: string, vista: string, lee: string, tareas: readonly string[] = LECTURA) => ({
  nombre,
  vista,
  descripcion: `Lee ${lee}, ya calculado por el programa. Da hasta 300 filas; «siguiente» dice desde dónde seguir.`,
  parametros: CONSULTA,
  tareas,
});

/**
 * A proposed value may be text, a number or null; lists, objects and booleans don't fit the
 * schema.
 */
const VALOR = { type: ["string", "number", "null"] };

/**
 * Tools made by consulta carry a vista, while those written out in full have none. The task lists
 * decide what each task can reach: "asignar_plano" gets the work summary, the budget items and the
 * two drawing tools, but not proponer_cambios; "ayuda" gets only the manual. The proposing tools
 * cap their arrays, at 500 changes and 300 assignments per call, and refuse an empty one.
 */
export const HERRAMIENTAS: readonly Herramienta[] = [
  consulta("resumen_obra", "panel", "el resumen de la obra", [...LECTURA, PLANO]),
  consulta("consultar_partidas", "partidas", "las partidas del presupuesto", [...LECTURA, PLANO]),
  consulta(
    "consultar_apu",
    "apu",
    "los análisis de precios unitarios; con el código de una partida, el suyo",
  ),
  consulta("consultar_metrados", "metrados", "las planillas de metrados"),
  consulta("consultar_valorizacion", "valorizacion", "la valorización del período de corte"),
  consulta("consultar_avances", "avances", "los avances registrados"),
  consulta("consultar_calendario", "calendario", "el calendario valorizado, período a período"),
  consulta("consultar_reajuste", "reajuste", "el reajuste: fórmulas, índices y K"),
  consulta("consultar_revision", "revision", "los controles de la obra y lo que impide cerrar"),
  consulta("consultar_bitacora", "bitacora", "la bitácora"),
  consulta("consultar_contrato", "contrato", "el contrato y sus partidas"),
  {
    nombre: "consultar_manual",
    descripcion: "Busca en las guías del programa cómo se hace algo.",
    parametros: objeto({ texto: textoDe("Palabras de la pregunta.") }, ["texto"]),
    tareas: [...CONVERSACION, "ayuda"],
  },
  {
    nombre: "buscar_biblioteca",
    descripcion:
      "Busca partidas y recursos en la biblioteca de precios del usuario, por código o descripción.",
    parametros: objeto({ texto: textoDe("Código o descripción.") }, ["texto"]),
    tareas: CONVERSACION,
  },
  {
    nombre: "proponer_cambios",
    descripcion:
      "Propone cambios que el usuario verá antes de aplicar. Con «id», cambia un campo de esa fila; sin él, los cambios seguidos de una misma tabla forman una fila nueva, y empieza otra cuando un campo se repite: dé los campos siempre en el mismo orden. Use las tablas, los campos y los «id» que dan las consultas.",
    parametros: objeto(
      {
        cambios: {
          type: "array",
          minItems: 1,
          maxItems: 500,
          items: objeto(
            {
              tbl: textoDe("Tabla."),
              id: textoDe("La fila; falta en una nueva."),
              campo: textoDe("Campo de la tabla."),
              valor: VALOR,
              motivo: textoDe("Por qué, en una frase."),
            },
            ["tbl", "campo", "valor", "motivo"],
          ),
        },
      },
      ["cambios"],
    ),
    tareas: CONVERSACION,
  },
  {
    nombre: "consultar_plano",
    descripcion: "Lee los grupos del plano cargado: qué son, cuántos elementos tienen y cuánto miden.",
    parametros: objeto({ desde: DESDE }),
    tareas: [PLANO],
  },
  {
    nombre: "proponer_asignaciones",
    descripcion:
      "Propone a qué partida va cada grupo del plano y con qué medida. Dé un factor solo si un texto del plano o de la partida lo dice, y cítelo en «fuente_factores».",
    parametros: objeto(
      {
        asignaciones: {
          type: "array",
          minItems: 1,
          maxItems: 300,
          items: objeto(
            {
              clave: textoDe("La del grupo."),
              par: textoDe("Código de la partida."),
              medida: textoDe("Una de las medidas del grupo."),
              veces: { type: "number" },
              f1: { type: "number" },
              f2: { type: "number" },
              agrupar: { type: "boolean", description: "Una sola fila por todo el grupo." },
              motivo: textoDe("Por qué corresponde."),
              fuente_factores: objeto({
                veces: textoDe("Texto que lo dice."),
                f1: textoDe("Texto que lo dice."),
                f2: textoDe("Texto que lo dice."),
              }),
            },
            ["clave", "par", "medida", "motivo"],
          ),
        },
      },
      ["asignaciones"],
    ),
    tareas: [PLANO],
  },
];
