// Lo que dice una grilla sin filas: qué falta y por dónde empezar.

interface VacioGrilla {
  /**
   * Names the state of the grid in a few words, without a final period. It need not say that
   * something is missing: `subpresupuestos` uses "Presupuesto único", since a budget with no
   * divisions is a valid state and not a gap to fill, and `mano_obra` opens directly with the task
   * to do.
   */
  titulo: string;
  /**
   * Full sentences giving the next step. Several quote button labels or point to a place in the
   * grid, such as "la primera fila" or "la fila nueva", as plain text with no link to the
   * controls. The compiler cannot notice a mismatch, so renaming a button or moving the entry row
   * means editing these strings too. For example, "Agregar recurso" and "Agregar partida o título"
   * repeat the values of `TITULO_ALTA` in reglas-alta.ts.
   */
  texto: string;
}

/**
 * One object serves both `cierres` and `cierredetalle`, so a change of wording here reaches the
 * two views at once; to make them differ, give one of the keys its own entry. It has to stay above
 * `VACIOS_GRILLA`: that literal reads the constant while the module loads, and declaring it later
 * would throw a ReferenceError at import.
 */
const SIN_CIERRES: VacioGrilla = {
  titulo: "Aún no hay períodos cerrados",
  texto: "Cierre el período de corte desde la pantalla Cierre.",
};

/** Por vista. */
export const VACIOS_GRILLA: Readonly<Record<string, VacioGrilla>> = {
  recursos: {
    titulo: "Todavía no hay recursos",
    texto:
      "Use Elegir de biblioteca para incorporar recursos existentes o Agregar recurso para registrar uno nuevo. También puede pegar filas desde Excel.",
  },
  partidas: {
    titulo: "Todavía no hay partidas",
    texto:
      "Use Agregar partida o título para registrar un capítulo y sus partidas; Insertar de biblioteca trae partidas con su APU.",
  },
  insumos: {
    titulo: "Sin insumos todavía",
    texto: "Aparecen cuando las partidas tienen APU y metrado.",
  },
  mano_obra: {
    titulo: "Prepare sus categorías",
    texto:
      "Cargue la tabla de referencia o ingrese los jornales en la grilla. Revise la vigencia antes de actualizar los recursos.",
  },
  cotizaciones: {
    titulo: "Sin cotizaciones registradas",
    texto:
      "Seleccione un recurso en la primera fila y complete proveedor, fecha y precio. El resumen inferior permite comparar ofertas.",
  },
  subpresupuestos: {
    titulo: "Presupuesto único",
    texto:
      "Para separar la obra por especialidades, elija Dividir por especialidades. También puede registrar un subpresupuesto en la fila nueva.",
  },
  contrato: {
    titulo: "Aún no hay partidas contractuales",
    texto:
      "Apruebe el presupuesto como contrato para traerlas con su cantidad y su precio, o regístrelas en la fila nueva.",
  },
  modificaciones: {
    titulo: "Sin modificaciones registradas",
    texto:
      "Registre cada mayor metrado o deductivo con la partida, la cantidad y su documento. Un adicional con partidas nuevas empieza en Subpresupuestos, con «Nuevo presupuesto adicional», y llega aquí al pulsar «Aprobar adicional».",
  },
  programa: {
    titulo: "Sin programación valorizada",
    texto:
      "Programa las partidas de Contrato, donde se aprueba el presupuesto. Tráigala del plan, con «Propuestas» en Cronograma operativo, o pegue desde Excel el código de cada partida, el período en que empieza y cuántos dura.",
  },
  garantias: {
    titulo: "Sin garantías registradas",
    texto: "Indique el tipo, la entidad emisora, el monto y las fechas en la primera fila.",
  },
  ampliaciones: {
    titulo: "Sin ampliaciones registradas",
    texto: "Para evaluar un cambio de plazo, registre el período, la causal y el documento de sustento.",
  },
  penalidades: {
    titulo: "Sin penalidades registradas",
    texto:
      "Use la primera fila para documentar una penalidad. Verifique el período y el momento del descuento.",
  },
  ensayos: {
    titulo: "Sin controles de calidad registrados",
    texto:
      "Use los botones rápidos de arriba (Probeta f'c, Slump, Densidad de campo, Prueba hidráulica) o escriba en la fila inferior para sustentar su valorización.",
  },
  avances: {
    titulo: "Sin avances registrados",
    texto: "Registre lo ejecutado en cada partida, con su fecha y su planilla. Se valoriza lo aprobado.",
  },
  avances_periodo: {
    titulo: "Aún no hay partidas que valorizar",
    texto: "La planilla muestra las partidas del contrato. Apruebe antes el presupuesto en Contrato.",
  },
  costos: {
    titulo: "Sin costos registrados",
    texto:
      "Anote cada gasto de la obra con su fecha, tipo e importe sin IGV para compararlo con lo valorizado.",
  },
  cobros: {
    titulo: "Sin cobros registrados",
    texto: "Anote cada abono de la entidad o del cliente con el número de la valorización que paga.",
  },
  bitacora: {
    titulo: "Sin registros en la bitácora",
    texto: "Escriba en la fila nueva lo ocurrido hoy: fecha, frente y hechos observados.",
  },
  cierres: SIN_CIERRES,
  cierredetalle: SIN_CIERRES,
  registro: {
    titulo: "Sin operaciones registradas",
    texto: "Aquí quedan los cierres, reaperturas, aprobaciones y propuestas de la IA aplicadas.",
  },
};
