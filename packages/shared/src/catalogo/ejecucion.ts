// Tablas de la ejecución, el informe y la galería.
import { CUALQUIER_SIGNO, campo, code, date, interno, lst, num, periodo, t, tabla } from "./campos";
import { LISTAS } from "./listas";

/**
 * Describes a photo once, whatever number of documents use it; galeria_uso holds those uses. The
 * original and the optimised JPEG have separate hashes and sizes, so a check on one must not be
 * made with the value of the other. fecha is the working date, toma the raw EXIF moment, and
 * fuente says where the date came from.
 */
export const galeria_foto = tabla(
  "galeria_foto",
  "Galería de fotos",
  { sigue: "siempre", grupo: null, cierre: "libre" },
  [
    t("nombre", "Archivo"),
    date("fecha", "Fecha de toma"),
    t("toma", "Fecha y hora EXIF"),
    t("zona", "Desfase EXIF"),
    t("fuente", "Fuente de fecha"),
    t("carga", "Fecha de carga"),
    t("titulo", "Título"),
    t("descripcion", "Descripción"),
    t("etiquetas", "Etiquetas"),
    t("frente", "Frente"),
    t("par", "Partida"),
    t("hash_original", "Huella del original"),
    t("hash_jpeg", "Huella optimizada"),
    num("ancho", "Ancho"),
    num("alto", "Alto"),
    num("bytes_original", "Bytes originales"),
    num("bytes_jpeg", "Bytes optimizados"),
    num("original", "Original conservado"),
  ],
);

/**
 * Links a photo to a document. leyenda, fecha, frente and par are repeated here so that a use can
 * differ from the photo's own data, and editing one side does not alter the other. per is a plain
 * num, not the periodo helper used elsewhere.
 */
export const galeria_uso = tabla(
  "galeria_uso",
  "Fotos vinculadas",
  { sigue: "siempre", grupo: null, cierre: "periodo", indice: ["foto", "documento", "per"] },
  [
    t("foto", "ID de foto"),
    t("documento", "Documento"),
    num("per", "Período"),
    t("registro", "Registro"),
    t("leyenda", "Leyenda"),
    date("fecha", "Fecha"),
    t("frente", "Frente"),
    t("par", "Partida"),
    num("seace", "Foto para el SEACE"),
  ],
);

/**
 * Money in and out go in two columns instead of one signed amount, and no balance is stored: 500
 * in and 200 out leave 300 only once the rows are added up.
 */
export const cuenta_mancomunada = tabla(
  "cuenta_mancomunada",
  "Cuenta mancomunada",
  { grupo: "ejecucion", cierre: "libre" },
  [
    date("fecha", "Fecha"),
    t("concepto", "Concepto", 30),
    num("ingreso", "Ingreso"),
    num("egreso", "Egreso"),
    t("doc", "Documento", 18),
  ],
);

/**
 * A period can have several problems, so per is not declared as clave and rows are told apart by
 * their content.
 */
export const problematica = tabla(
  "problematica",
  "Problemática del período",
  { sigue: "siempre", grupo: "ejecucion", cierre: "libre" },
  [
    periodo("per", "Período"),
    lst("categoria", "Categoría", LISTAS.catProblematica, 18),
    t("detalle", "Detalle", 40),
    t("accion", "Acción", 30),
  ],
);

/**
 * resultado is free text for the measured value, while conforme takes the verdict from a list.
 * Filters and counts should rest on conforme, since the wording of a result varies.
 */
export const ensayos = tabla(
  "ensayos",
  "Controles de calidad",
  { grupo: "ejecucion", cierre: "libre", numero: "ref" },
  [
    code("ref", "N°", 8),
    date("fecha", "Fecha"),
    code("par", "Partida", 10, "contrato", true),
    t("elemento", "Elemento o ubicación", 20),
    t("tipo", "Ensayo o protocolo", 26),
    t("norma", "Norma", 16),
    t("resultado", "Resultado", 20),
    lst("conforme", "Conformidad", LISTAS.conformidad, 11),
    t("lab", "Laboratorio", 18),
    t("certificado", "Certificado o protocolo (N°)", 16),
  ],
);

/**
 * One row per period and partida. Both parts are needed: if par is blank, claveUnicaFila returns
 * null and the row is not matched with another. Text parts are trimmed, so " 01.02 " and "01.02"
 * give the same key.
 */
export const sup_revision = tabla(
  "sup_revision",
  "Informe del supervisor: partidas",
  { sigue: "siempre", grupo: "ejecucion", cierre: "libre", clave: ["per", "par"] },
  [
    periodo("per", "Período"),
    code("par", "Partida", 10, "contrato"),
    num("cant_verif", "Metrado verificado", CUALQUIER_SIGNO),
    lst("estado", "Revisión", LISTAS.estadoRevisionSup, 11),
    t("obs", "Observación", 30),
  ],
);

/**
 * Holds the general part of the supervisor's report, while the figures by partida are in
 * sup_revision; per is what relates the two. The long sections are memo fields, checklist
 * included.
 */
export const sup_informe = tabla(
  "sup_informe",
  "Informe del supervisor",
  { sigue: "siempre", grupo: "ejecucion", cierre: "libre" },
  [
    periodo("per", "Período"),
    date("f_informe", "Fecha del informe"),
    lst("ruta", "Ruta crítica", LISTAS.rutaCritica, 28),
    campo("calidad", "Calidad", "memo"),
    campo("penalidades", "Penalidades", "memo"),
    campo("recomendacion", "Conclusión y recomendación", "memo"),
    campo("checklist", "Control técnico", "memo"),
    campo("obs", "Observaciones", "memo"),
  ],
);

/**
 * monto is stored next to the formula, valor and cant that explain it, so a change in those has to
 * be carried to it. valor may be money or a number of UIT, hence its four decimals, and must be
 * read together with formula. distingue names doc to separate two events of the same type, case
 * and date.
 */
export const penalidades = tabla(
  "penalidades",
  "Penalidades",
  {
    grupo: "ejecucion",
    cierre: "reglas",
    reversible: true,
    loMismo: ["tipo", "supuesto", "fecha"],
    distingue: "doc",
  },
  [
    lst("tipo", "Tipo", LISTAS.tipoPenalidad, 18),
    t("supuesto", "Supuesto (bases o contrato)", 28),
    date("fecha", "Fecha"),
    periodo("per", "Período de aplicación"),
    lst("formula", "Cálculo", LISTAS.formulaPenalidad, 12),
    num("valor", "Valor (monto o UIT)", { dec: 4 }),
    num("cant", "Cantidad (días o eventos)"),
    num("monto", "Monto de la penalidad"),
    lst("momento", "Se aplica en", LISTAS.momentoPenalidad, 11),
    t("doc", "Documento", 16),
    t("asiento", "Asiento del cuaderno", 10, "bitacora"),
    t("aprob_por", "Aprobado por", 16),
    t("aprob_rol", "Rol de quien aprueba", 12),
  ],
);

/**
 * The key is per alone, so a new version of a valuation does not add a row: version rises within
 * the same one, from 1 to 99, and motivo says why. per cites cierres, so a row refers to a closed
 * period.
 */
export const val_estado = tabla(
  "val_estado",
  "Trámite de las valorizaciones",
  { sigue: "siempre", grupo: "ejecucion", cierre: "libre", clave: ["per"] },
  [
    periodo("per", "Período", "cierres"),
    date("f_presenta", "Presentación"),
    date("f_informe", "Informe del supervisor"),
    num("observado", "Monto observado"),
    date("f_subsana", "Subsanación"),
    lst("estado", "Estado", LISTAS.estadoValorizacion, 12),
    campo("version", "Versión", "int", { min: 1, max: 99 }),
    t("motivo", "Motivo de la nueva versión", 24),
    campo("checklist", "Documentos del expediente", "memo"),
    t("sust", "Sustento", 18),
    date("f_infobras", "Registro en INFOBRAS"),
    date("f_12b", "Registro del Formato 12-B"),
  ],
);

/**
 * Progress is the sum of entries, not a running total: 100 followed by -10 leaves 90. That is how
 * an excess already valued is corrected, so sums must keep the sign. par is indexed because
 * quantities are gathered by partida.
 */
export const avances = tabla(
  "avances",
  "Avances",
  {
    grupo: "ejecucion",
    cierre: "reglas",
    seAprueba: ["cant"],
    indice: ["par"],
    sustentos: true,
    numero: "ref",
  },
  [
    code("ref", "Ref.", 8),
    date("fecha", "Fecha"),
    code("par", "Partida", 10, "contrato"),
    num("cant", "Cantidad", {
      ...CUALQUIER_SIGNO,
      mensaje: "Ingrese una cantidad (negativa solo para corregir un exceso ya valorizado).",
    }),
    lst("estado", "Estado", LISTAS.borrAprob, 10),
    t("resp", "Responsable", 16),
    t("doc", "Documento / planilla", 18),
    t("asiento", "Asiento del cuaderno", 10, "bitacora"),
  ],
);

/**
 * loMismo compares date, document and amount but leaves out ref, so an expense entered twice under
 * two references can still be noticed. par may be missing, and totals by partida then fall short
 * of the overall total.
 */
export const costos = tabla(
  "costos",
  "Costos",
  { grupo: "ejecucion", cierre: "reglas", loMismo: ["fecha", "doc", "importe"], sustentos: true },
  [
    code("ref", "Ref.", 8),
    date("fecha", "Fecha"),
    lst("tipo", "Tipo", LISTAS.tipoCosto, 13),
    // Negativo: lo que volvió al almacén, una nota de crédito o el ajuste de un período cerrado.
    num("importe", "Importe (sin IGV)", CUALQUIER_SIGNO),
    t("doc", "Documento", 18),
    code("par", "Partida (opcional)", 10, "contrato", true),
    lst("posterior", "Ajuste posterior al cierre", LISTAS.siNo, 9),
  ],
);

/**
 * per cites cierres, but there is no clave, so a valuation can be paid in parts over several rows.
 * The sign of importe matters: a negative in a settlement is money returned, and taking its
 * absolute value would count it as income.
 */
export const cobros = tabla(
  "cobros",
  "Cobros",
  {
    sigue: "al final",
    grupo: "ejecucion",
    cierre: "libre",
    seAprueba: ["per", "concepto", "importe"],
    loMismo: ["concepto", "fecha", "importe"],
    sustentos: true,
  },
  [
    code("ref", "Ref.", 8),
    date("fecha", "Fecha"),
    periodo("per", "Valorización N°", "cierres"),
    lst("concepto", "Concepto", LISTAS.conceptoCobro, 20),
    num("importe", "Importe", {
      ...CUALQUIER_SIGNO,
      mensaje: "Ingrese un importe (negativo solo en «Liquidación»: lo que el contratista devolvió).",
    }),
    t("doc", "Documento", 16),
    t("pagador", "Pagador", 18),
    lst("estado", "Estado", LISTAS.estadoCobro, 11),
    date("vence", "Vence (fecha límite de pago)"),
  ],
);

/**
 * Two numberings live together: ref is the internal record and asiento the number in the official
 * logbook, with their own type, date and state. enlazado points to another entry of this same
 * table; being an integer, it passes its cita through the options of campo instead of the trailing
 * arguments of t.
 */
export const bitacora = tabla(
  "bitacora",
  "Bitácora",
  { grupo: "ejecucion", cierre: "libre", sustentos: true, numero: "ref" },
  [
    code("ref", "Registro", 8),
    date("fecha", "Fecha"),
    t("frente", "Frente", 14),
    lst("tipo", "Clase interna", LISTAS.tipoBitacora, 11),
    campo("hechos", "Hechos observados", "memo", { ancho: 40 }),
    t("sust", "Sustento", 16),
    t("resp", "Responsable", 14),
    t("rol", "Rol", 12),
    t("accion", "Acción pendiente", 24),
    date("fobj", "Fecha objetivo"),
    lst("estado", "Estado", LISTAS.estadoBitacora, 10),
    t("titulo", "Título del asiento", 30),
    lst("tipo_cdi", "Tipo de asiento (Directiva 017-2025)", LISTAS.tipoCdi, 30),
    campo("asiento", "N° de asiento", "int", { min: 1, max: 999999 }),
    date("fecha_asiento", "Fecha del asiento"),
    campo("enlazado", "Asiento enlazado (N°)", "int", { min: 1, max: 999999, cita: ["bitacora"] }),
    lst("estado_cdi", "Estado en el cuaderno", LISTAS.estadoCdi, 10),
  ],
);

/**
 * ref_tbl and ref_id together point to the owner row. As the table name is data, it can't be
 * declared as a cited table, and renaming a table would leave stored attachments pointing to the
 * old name.
 */
export const adjuntos = tabla(
  "adjuntos",
  "Adjuntos",
  { sigue: "siempre", grupo: "ejecucion", cierre: "libre" },
  [
    interno(t("ref_tbl", "Tabla")),
    interno(t("ref_id", "Fila")),
    t("nombre", "Nombre"),
    interno(t("mime", "Tipo")),
    interno(t("sha256", "SHA-256")),
    interno(campo("bytes", "Contenido", "blob")),
  ],
);

/**
 * A row is a section of the report for a period, found through the per and sec index. incluir is
 * an integer flag, 0 or 1, so a section can be left out without losing its texto.
 */
export const informe_residente = tabla(
  "informe_residente",
  "Informe del residente",
  { sigue: "siempre", grupo: "ejecucion", cierre: "periodo", indice: ["per", "sec"] },
  [
    periodo("per", "Período"),
    interno(t("sec", "Sección")),
    campo("incluir", "Incluir", "int", { min: 0, max: 1 }),
    campo("texto", "Texto", "memo"),
    campo("tabla", "Tabla", "memo"),
    campo("opciones", "Opciones", "memo"),
  ],
);

/**
 * fecha is a datetime where most dates here are plain days, so two reports generated on the same
 * day can be told apart.
 */
export const informe_ia = tabla(
  "informe_ia",
  "Informes IA",
  { sigue: "siempre", grupo: "ejecucion", cierre: "libre" },
  [
    periodo("per", "Período"),
    campo("fecha", "Fecha", "datetime"),
    t("tipo", "Tipo"),
    t("modelo", "Modelo"),
    t("titulo", "Título"),
    campo("contenido", "Contenido", "memo"),
    t("usuario", "Usuario"),
  ],
);

/**
 * Photo data specific to the report, separate from galeria_foto. Width and height must be at least
 * 1 pixel, which keeps an aspect ratio such as 4000 by 3000 computable without dividing by zero.
 */
export const informe_foto = tabla(
  "informe_foto",
  "Fotos del informe",
  { sigue: "siempre", grupo: "ejecucion", cierre: "periodo", indice: ["per", "ord"] },
  [
    periodo("per", "Período"),
    t("leyenda", "Leyenda", 40),
    date("fecha", "Fecha"),
    t("frente", "Frente", 16),
    code("par", "Partida", 10, "contrato", true),
    campo("ancho", "Ancho (px)", "int", { min: 1, max: 20000 }),
    campo("alto", "Alto (px)", "int", { min: 1, max: 20000 }),
  ],
);
