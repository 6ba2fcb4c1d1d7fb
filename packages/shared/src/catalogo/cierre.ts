// Tablas de la recepción, los cierres y la liquidación.
import { campo, code, conSigno, date, dias, lst, num, t, tabla } from "./campos";
import { LISTAS } from "./listas";

/**
 * Rows entered by two people at once count as the same procedure when `f_presenta` matches; the
 * other fields are not compared. With `sigue` set to "al final", the papers of a closed month go
 * on following this table only if it is the last month of the work. The three balances use
 * `conSigno`, which sets no minimum, so a balance against the contractor can be stored as a
 * negative amount.
 */
export const liquidacion_tramite = tabla(
  "liquidacion_tramite",
  "Trámite de la liquidación",
  { sigue: "al final", grupo: "cierre", cierre: "libre", loMismo: ["f_presenta"] },
  [
    lst("inicio_tipo", "Inicio del cómputo", LISTAS.inicioLiq, 22),
    date("f_inicio", "Fecha de inicio (vacío: la recepción)"),
    t("doc_inicio", "Documento", 14),
    date("f_constatacion", "Constatación física (resolución)"),
    t("doc_constatacion", "Acta de constatación", 14),
    lst("elaboro", "La elaboró", LISTAS.elaboroLiq, 20),
    date("f_presenta", "Presentación"),
    date("f_pronuncia", "Pronunciamiento"),
    lst("resultado", "Resultado", LISTAS.resultadoLiq, 18),
    date("f_respuesta", "Respuesta a las observaciones"),
    date("f_consentida", "Consentimiento o aprobación"),
    date("f_pago", "Pago del saldo"),
    lst("estado", "Estado", LISTAS.estadoLiq, 16),
    conSigno("saldo_contratista", "Saldo según el contratista"),
    conSigno("saldo_supervisor", "Saldo según el supervisor (R 215.7)"),
    conSigno("saldo_entidad", "Saldo según la entidad"),
    t("obs", "Observaciones", 24),
    lst("resol_imputable", "Resolución: causa atribuible a", LISTAS.resolImputable, 12),
  ],
);

/**
 * `num` sets a minimum of 0, so `monto` carries no direction: the side it favours has to be read
 * from `a_favor`, and a deduction is not written as a negative. Two people's entries are the same
 * only if both `concepto` and `monto` match; the same concept with 100 and with 120 stays as two
 * rows.
 */
export const liq_conceptos = tabla(
  "liq_conceptos",
  "Otros conceptos de la liquidación",
  { grupo: "cierre", cierre: "libre", loMismo: ["concepto", "monto"] },
  [
    lst("concepto", "Concepto", LISTAS.conceptoLiq, 30),
    lst("a_favor", "A favor de", LISTAS.aFavorLiq, 10),
    num("monto", "Monto (sin IGV)"),
    lst("igv", "Lleva IGV", LISTAS.siNo, 7),
    t("detalle", "Detalle o fórmula", 24),
    t("doc", "Documento", 16),
  ],
);

/**
 * The three amounts are independent signed columns, one for each party's position. `concepto` is
 * free text here, not the closed list used in `liq_conceptos`, so do not rely on the two tables
 * matching by name.
 */
export const liq_comparativo = tabla(
  "liq_comparativo",
  "Liquidación: comparativo por concepto",
  { grupo: "cierre", cierre: "libre" },
  [
    t("concepto", "Concepto", 30),
    conSigno("contratista", "Según el contratista"),
    conSigno("supervisor", "Según el supervisor"),
    conSigno("entidad", "Según la entidad"),
    t("obs", "Observaciones", 24),
  ],
);

/**
 * No `loMismo` or `clave` is declared, so two rows with the same date and record number are not
 * taken as one.
 */
export const constatacion = tabla(
  "constatacion",
  "Constatación física",
  { grupo: "cierre", cierre: "libre" },
  [
    date("fecha", "Fecha de la constatación"),
    t("acta", "Acta (N°)", 14),
    campo("participantes", "Participantes", "memo"),
    t("obs", "Observaciones", 24),
  ],
);

/**
 * `{ dec: 4 }` replaces only the two decimals that `num` gives by default; the minimum of 0 stays.
 * `monto` is a column of its own, and nothing in this definition derives it from `cant` and `pu`,
 * so changing one does not by itself change the others.
 */
export const inventario_obra = tabla(
  "inventario_obra",
  "Inventario valorizado de la obra",
  { grupo: "cierre", cierre: "libre" },
  [
    code("cod", "Partida", 10, "contrato", true),
    t("desc", "Descripción", 40),
    t("und", "Und.", 7),
    num("cant", "Metrado constatado", { dec: 4 }),
    num("pu", "PU contractual"),
    num("monto", "Monto"),
    t("obs", "Observaciones", 24),
  ],
);

/**
 * One row holds the whole course of a reception, from the request to the acceptance, so later
 * steps fill in dates on the same row. Only `f_solicitud` decides whether two simultaneous entries
 * are the same one. `asiento_sol` is declared as naming a row of `bitacora`, and `dias_demora`
 * takes whole days from 0 to 3650.
 */
export const recepcion = tabla(
  "recepcion",
  "Recepción de obra",
  { sigue: "al final", grupo: "cierre", cierre: "libre", loMismo: ["f_solicitud"] },
  [
    lst("parcial", "Recepción parcial", LISTAS.siNo, 8),
    t("componente", "Componente (parcial)", 18),
    t("asiento_sol", "Asiento de la solicitud (N°)", 10, "bitacora"),
    date("f_solicitud", "Solicitud de recepción"),
    date("f_certificado", "Certificado de conformidad técnica"),
    t("doc_certificado", "Documento del certificado", 14),
    date("f_comite", "Designación del comité"),
    t("comite", "Comité de recepción", 20),
    date("f_verificacion", "Verificación del comité"),
    lst("resultado", "Resultado", LISTAS.resultadoRecepcion, 18),
    date("f_pliego", "Pliego de observaciones"),
    date("f_subsanacion", "Subsanación"),
    date("f_opinion_sup", "Opinión del supervisor (subsanación)"),
    date("f_verif2", "Nueva verificación"),
    date("f_recepcion", "Fecha de recepción"),
    dias("dias_demora", "Días de demora de la entidad (212.11)"),
    t("doc_demora", "Sustento de la demora", 14),
    date("f_aceptacion", "Aceptación de la obra (privada)"),
    t("obs", "Observaciones", 24),
  ],
);

/**
 * Number and description must both match for two entries to be the same: two people who each write
 * a different observation as number 3 keep both. `num` is text, so a number such as "3-A" also
 * fits.
 */
export const recepcion_obs = tabla(
  "recepcion_obs",
  "Observaciones de la recepción",
  { grupo: "cierre", cierre: "libre", loMismo: ["num", "descripcion"] },
  [
    t("num", "N°", 6),
    code("par", "Partida", 10, "contrato", true),
    t("descripcion", "Descripción", 40),
    date("fecha", "Fecha"),
    lst("estado", "Estado", LISTAS.estadoObsRecepcion, 22),
    num("costo", "Costo (si la subsana la entidad)"),
  ],
);

/**
 * `clave` allows a single final quantity for each `par`. No value is given for an empty `par`, so
 * rows without one are not joined together. `tabla` accepts in `clave` only keys of its own
 * fields, so renaming `par` in just one of the two places does not compile.
 */
export const metrado_final = tabla(
  "metrado_final",
  "Metrado final de obra",
  { grupo: "cierre", cierre: "libre", clave: ["par"] },
  [
    code("par", "Partida", 10, "contrato", true),
    num("cant_final", "Metrado final", { dec: 4 }),
    t("sust", "Sustento", 30),
  ],
);

/**
 * `numero` is plain text because it may hold a drawing code, and neither it nor `tipo` identifies
 * the row: repeated entries are kept apart.
 */
export const entregables = tabla(
  "entregables",
  "Entregables de la recepción y la liquidación",
  { grupo: "cierre", cierre: "libre" },
  [
    lst("tipo", "Tipo", LISTAS.tipoEntregable, 24),
    t("numero", "N° o lámina", 10),
    t("especialidad", "Especialidad", 14),
    date("fecha", "Fecha"),
    t("doc", "Documento", 20),
  ],
);

/**
 * "operacion" means only the program writes these rows. They hold the figures as each closing left
 * them, so a change in a calculation does not belong here. `per` uses `campo` directly and so
 * lacks the limits of 1 to `NP_MAX` that `periodo` would add. The amounts accept either sign, and
 * `k` is declared with three decimals where the others have two.
 */
export const cierres = tabla("cierres", "Cierres", { grupo: "cierre", cierre: "operacion" }, [
  campo("per", "Período", "int"),
  campo("fecha", "Fecha de cierre", "any"),
  campo("version", "ID de cierre", "any"),
  campo("mes", "Mes", "any"),
  conSigno("cd", "CD"),
  conSigno("gg", "GG"),
  conSigno("ut", "UT"),
  conSigno("v", "V"),
  conSigno("k", "K", 3),
  conSigno("reaj", "reaj"),
  conSigno("ddir", "ddir"),
  conSigno("dmat", "dmat"),
  conSigno("adir", "adir"),
  conSigno("amat", "amat"),
  conSigno("rreg", "rreg"),
  conSigno("sub", "sub"),
  conSigno("igv", "igv"),
  conSigno("tot", "tot"),
  conSigno("ret", "ret"),
  conSigno("neto", "neto"),
  campo("ctrl", "Control", "any"),
  t("resp", "Responsable"),
  t("obs", "Observación"),
  t("tipoidx", "Tipo de índice"),
  conSigno("cdprog", "CD programado"),
  t("estado", "Estado"),
  conSigno("aav", "aav"),
  conSigno("dav", "dav"),
  conSigno("dr", "dr"),
  conSigno("rad", "rad"),
  conSigno("draj", "draj"),
  conSigno("pen", "pen"),
  conSigno("penm", "penm"),
  conSigno("peno", "peno"),
  t("reaj_dif", "reaj_dif"),
  t("ver_calc", "ver_calc"),
  t("ing", "ing"),
  t("drdoc", "drdoc"),
  t("huella_formula", "huella_formula"),
  t("huella_indices", "huella_indices"),
  t("prog_version", "prog_version"),
  conSigno("detr", "detr"),
  conSigno("rigv", "rigv"),
  conSigno("abono", "abono"),
  // Las bases del período, como quedaron.
  campo("bases_fad", "bases_fad", "text", { max: 10_000_000 }),
]);

/**
 * These lines depend on `cierres`: `per` is declared as naming one of its rows, and `idc` bears
 * the same label as `version` there. Description, unit and price are kept in the line itself, so
 * it can be read without going back to the contract.
 */
export const cierre_detalle = tabla(
  "cierre_detalle",
  "Detalle de cierres",
  { grupo: "cierre", cierre: "operacion" },
  [
    campo("per", "Período", "int", { cita: ["cierres"] }),
    t("cod", "Código"),
    t("item", "Ítem"),
    t("desc", "Descripción"),
    t("und", "Und."),
    conSigno("cvig", "cvig"),
    conSigno("pu", "pu"),
    conSigno("cper", "cper"),
    conSigno("cacum", "cacum"),
    conSigno("mper", "mper"),
    conSigno("macum", "macum"),
    conSigno("mvig", "mvig"),
    campo("idc", "ID de cierre", "any"),
    t("clave", "Clave"),
    t("subp", "Subpresupuesto"),
  ],
);

/**
 * The group is "registro", not "cierre", and the group decides which role writes a table in a
 * shared work. `antes` and `despues` are text whatever the type of the column that changed, so a
 * number has to be read back from its text.
 */
export const registro = tabla("registro", "Registro", { grupo: "registro", cierre: "operacion" }, [
  campo("fecha", "Fecha y hora", "datetime"),
  t("accion", "Acción"),
  campo("per", "Período", "any"),
  t("usuario", "Usuario"),
  t("detalle", "Detalle"),
  t("tabla", "Tabla"),
  t("campo", "Campo"),
  t("antes", "Valor anterior"),
  t("despues", "Valor nuevo"),
  t("doc", "Documento"),
  t("rol", "Rol"),
]);
