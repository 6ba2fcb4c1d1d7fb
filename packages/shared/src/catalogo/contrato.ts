// Tablas del contrato.
import {
  CUALQUIER_SIGNO,
  campo,
  code,
  conSigno,
  date,
  dias,
  interno,
  lst,
  num,
  periodo,
  porcentaje,
  t,
  tabla,
} from "./campos";
import { LISTAS } from "./listas";
import { ALIAS_ESTADO_MODIF, ALIAS_TIPO_MODIF, TIPO_MODIF_VISIBLE } from "./rotulos";

/**
 * Other tables cite these rows by document code, among them ampliaciones, contrato and
 * modificaciones, so a changed cod has to be followed there. vinculado points back into this same
 * table, so a deductive can name the additional it belongs to. The value in aprobada has to match
 * the estado option letter for letter: it is masculine here and feminine in ampliaciones, so it
 * can't be copied from one table to the other.
 */
export const modif_docs = tabla(
  "modif_docs",
  "Documentos de modificación",
  {
    grupo: "contrato",
    cierre: "reglas",
    reversible: true,
    seAprueba: ["gg_monto"],
    loMismo: ["cod"],
    identidad: ["tipo", "causal", "f_necesidad", "f_presenta", "gg_monto", "resolucion"],
    papel: "resolucion",
    aprobada: ["Aprobado"],
  },
  [
    t("cod", "Documento (AD-01, DV-01, RD-01, MM-01)", 14),
    lst("tipo", "Tipo", LISTAS.tipoDocModif, 16),
    t("vinculado", "Adicional vinculado (del DV)", 12, "modif_docs"),
    lst("causal", "Causal del adicional", LISTAS.causalAdicional, 22),
    t("resolucion", "Resolución (N°)", 20),
    date("res_fecha", "Fecha de la resolución"),
    t("autoridad", "Autoridad que aprueba", 22),
    t("cgr_doc", "Autorización de la Contraloría (N°)", 18),
    date("cgr_fecha", "Fecha de la autorización"),
    t("as_sol", "Asiento de solicitud (N°)", 10, "bitacora"),
    date("as_sol_fecha", "Fecha del asiento de solicitud"),
    t("as_aut", "Asiento de autorización (N°)", 10, "bitacora"),
    date("as_aut_fecha", "Fecha del asiento de autorización"),
    date("f_necesidad", "Asiento de la necesidad"),
    date("f_informe_sup", "Informe del supervisor"),
    date("f_presenta", "Presentación del expediente"),
    date("f_opinion_sup", "Opinión del supervisor"),
    date("f_opinion_proy", "Opinión del proyectista"),
    num("gg_monto", "GG propio del adicional (monto)"),
    campo("plazo_dias", "Plazo (días)", "int", { min: 0 }),
    t("sust", "Sustento", 20),
    date("f_infobras", "Registro en INFOBRAS"),
    date("f_08a", "Registro en el Formato 08-A"),
    lst("estado", "Estado del documento", LISTAS.estadoDocModif, 10),
    t("motivo_anula", "Motivo de la anulación", 24),
    t("aprob_por", "Aprobado por", 16),
    t("aprob_rol", "Rol de quien aprueba", 12),
    date("cgr_sol", "Solicitud a la Contraloría"),
    date("cgr_resp", "Pronunciamiento de la Contraloría"),
    lst("cgr_res", "Resultado de la Contraloría", LISTAS.resultadoCgr, 14),
    lst("elabora", "Elabora el expediente", LISTAS.elaboraExpediente, 12),
    dias("prorroga_dias", "Prórroga del expediente (días)"),
  ],
);

/**
 * The requested, supervisor's and approved days sit side by side with the same range, 0 to 3650,
 * but seAprueba names dias_apr alone. A claim may read 30, 20 and 15 without one figure replacing
 * another. Both the express and the "ficta" approval are listed in aprobada, so a check against a
 * single text would miss one. A blank f_fin has a meaning of its own: the cause has no end date.
 * prorroga_dias starts at 1, so zero is not a way to say there was no extension.
 */
export const ampliaciones = tabla(
  "ampliaciones",
  "Ampliaciones de plazo",
  {
    grupo: "contrato",
    cierre: "propia",
    seAprueba: ["dias_apr"],
    loMismo: ["cod"],
    identidad: ["f_ini"],
    aprobada: ["Aprobada", "Aprobada (ficta)"],
  },
  [
    t("cod", "N° (AP-01)", 8),
    lst("causal", "Causal", LISTAS.causalAmpliacion, 26),
    t("vinculado", "Documento vinculado (AD o MM)", 10, "modif_docs"),
    date("f_ini", "Inicio de la causal"),
    t("as_ini", "Asiento de inicio", 8, "bitacora"),
    date("f_fin", "Fin de la causal (vacío = sin fecha de fin)"),
    t("as_fin", "Asiento de fin", 8, "bitacora"),
    lst("parcial", "Ampliación parcial (R 200.2)", LISTAS.siNo, 6),
    date("f_notif", "Notificación de la aprobación del adicional"),
    lst("prorroga", "Prórroga de la solicitud", LISTAS.siNo, 6),
    date("f_solicitud", "Fecha de la solicitud"),
    campo("dias_sol", "Días solicitados", "int", { min: 0, max: 3650 }),
    t("criticas", "Actividades críticas afectadas", 30),
    t("riesgos", "Riesgos", 24),
    date("f_opinion", "Opinión del supervisor"),
    campo("dias_sup", "Días según el supervisor", "int", { min: 0, max: 3650 }),
    t("resolucion", "Resolución (N°)", 18),
    date("res_fecha", "Fecha de la resolución"),
    t("autoridad", "Autoridad", 18),
    campo("dias_apr", "Días aprobados", "int", { min: 0, max: 3650 }),
    lst("estado", "Estado", LISTAS.estadoAmpliacion, 14),
    t("sust", "Sustento", 18),
    date("f_infobras", "Registro en INFOBRAS"),
    date("f_08a", "Registro en el Formato 08-A"),
    t("aprob_por", "Aprobado por", 16),
    t("aprob_rol", "Rol de quien aprueba", 12),
    campo("prorroga_dias", "Días hábiles de la prórroga (1 a 10)", "int", {
      min: 1,
      max: 10,
      mensaje: "Días hábiles de la prórroga: entero de 1 a 10 (RLGCP 200.1 a).",
    }),
  ],
);

/**
 * An empty f_reinicio means the suspension is still running, so code that reads it must not treat
 * it as a missing value. There is no estado field, which leaves the dates to tell whether a
 * suspension is open. mgg.amp cites this table as well as ampliaciones, so a code such as SU-01
 * must remain distinguishable from AP-01.
 */
export const suspensiones = tabla(
  "suspensiones",
  "Suspensiones del plazo",
  { grupo: "contrato", cierre: "propia", loMismo: ["cod"], identidad: ["f_ini"] },
  [
    t("cod", "N° (SU-01)", 8),
    lst("causal", "Causal de la suspensión", LISTAS.causalSuspension, 30),
    date("f_ini", "Inicio de la suspensión"),
    t("as_ini", "Asiento de inicio", 8, "bitacora"),
    date("f_reinicio", "Reinicio del plazo (vacío = en curso)"),
    t("as_reinicio", "Asiento de reinicio", 8, "bitacora"),
    t("acta", "Acta o documento de la suspensión", 18),
    t("autorizacion", "Autorización (causa imputable a la entidad)", 18),
    t("acta_reinicio", "Acta de reinicio", 18),
    t("obs", "Observaciones", 24),
  ],
);

/**
 * mono runs from 1 to 8, the same range as num in reajuste_monomio and reajuste_indice; widening
 * one range means widening the others. loMismo joins tipo and fecha to numero, so advance 1 of one
 * type and advance 1 of another are different combinations.
 */
export const adelantos = tabla(
  "adelantos",
  "Adelantos",
  { grupo: "contrato", cierre: "reglas", reversible: true, loMismo: ["tipo", "numero", "fecha"] },
  [
    lst("tipo", "Adelanto", LISTAS.tipoAdelanto, 11),
    t("numero", "N°", 8),
    date("fecha", "Fecha de pago"),
    num("monto", "Monto (sin IGV)"),
    campo("mono", "Monomio del elemento (materiales)", "int", { min: 1, max: 8 }),
    t("garantia", "Garantía (N°)", 14),
    t("sust", "Documento", 18),
    num("iam", "Índice del elemento a la fecha del pago (Ima)", { minExcl: true }),
    t("asiento", "Asiento del cuaderno", 10, "bitacora"),
  ],
);

/**
 * A renewal is a row of its own with its amount and expiry, so the history stays apart from the
 * monto and vence kept in garantias. One guarantee can have several renewals, hence an index on
 * garantia that is not a unique key, and fecha next to it in loMismo.
 */
export const garantia_renov = tabla(
  "garantia_renov",
  "Renovaciones de garantías",
  { grupo: "contrato", cierre: "libre", indice: ["garantia"], loMismo: ["garantia", "fecha"] },
  [
    t("garantia", "Garantía (N°)", 16, "garantias"),
    date("fecha", "Fecha"),
    num("monto", "Monto"),
    date("vence", "Vencimiento"),
    t("doc", "Documento", 20),
  ],
);

/**
 * Breaks an advance down by input: adelanto cites the parent row, and the adelanto and insumo pair
 * is what loMismo compares. cantidad carries four decimals, so 0.0125 keeps its digits. monto is
 * entered on its own, and there is no unit price field to derive it from.
 */
export const adelanto_cam = tabla(
  "adelanto_cam",
  "Adelanto para materiales: insumos",
  { grupo: "contrato", cierre: "libre", loMismo: ["adelanto", "insumo"] },
  [
    t("adelanto", "Adelanto (N°)", 8, "adelantos"),
    // Conserva su código aunque el del presupuesto cambie.
    campo("insumo", "Insumo", "code", { ancho: 10, fuente: "recursos", aviso: true }),
    num("cantidad", "Cantidad", { dec: 4 }),
    num("monto", "Monto (sin IGV)"),
  ],
);

/**
 * Takes its estado options from LISTAS.estadoMgg, the same list mgg uses, so a change to that list
 * reaches both tables and the "Aprobado" text that each has in aprobada. Unlike mgg, which puts
 * the inputs of its calculation under approval, this one has monto alone in seAprueba. identidad
 * pairs ampliacion with concepto, as one extension can give rise to several cost items.
 */
export const mcd = tabla(
  "mcd",
  "Mayores costos directos",
  {
    grupo: "contrato",
    cierre: "propia",
    seAprueba: ["monto"],
    loMismo: ["cod"],
    identidad: ["ampliacion", "concepto"],
    aprobada: ["Aprobado"],
  },
  [
    t("cod", "N° (MCD-01)", 9),
    t("ampliacion", "Ampliación (AP-01)", 8, "ampliaciones"),
    t("concepto", "Concepto", 30),
    num("monto", "Monto (sin IGV)"),
    lst("estado", "Estado", LISTAS.estadoMgg, 10),
    periodo("per", "Período de la valorización"),
    t("doc", "Documento", 16),
    t("aprob_por", "Aprobado por", 16),
    t("aprob_rol", "Rol de quien aprueba", 12),
  ],
);

/**
 * Receipts hang from an mcd row through its code, many to one, and the index on mcd serves that
 * lookup. No clave is declared, so claveUnicaFila returns null for these rows and two receipts are
 * not joined by key. per belongs to the receipt and may differ from the period of the parent.
 */
export const mcd_comprobantes = tabla(
  "mcd_comprobantes",
  "Comprobantes de mayores costos directos",
  { grupo: "contrato", cierre: "propia", indice: ["mcd"], loMismo: ["mcd", "doc", "fecha"] },
  [
    t("mcd", "MCD (N°)", 9, "mcd"),
    date("fecha", "Fecha"),
    t("doc", "Comprobante (N°)", 16),
    num("monto", "Importe (sin IGV)"),
    periodo("per", "Período"),
  ],
);

/**
 * A partida takes as many rows as it has inputs, so par repeats by design and no clave is
 * declared. insumo is plain text that cites no table, unlike the insumo of adelanto_cam, so it
 * holds whatever code the offer used.
 */
export const apu_oferta = tabla("apu_oferta", "APU de la oferta", { grupo: "contrato", cierre: "libre" }, [
  code("par", "Partida", 10, "contrato", true),
  t("insumo", "Insumo", 14),
  t("desc", "Descripción del insumo", 36),
  t("und", "Und.", 6),
  num("cant", "Cantidad", { dec: 4 }),
  num("precio", "Precio (sin IGV)"),
]);

/**
 * monto includes IGV, whereas adelantos, mcd and regularizaciones store amounts without it. Adding
 * or comparing these figures with those needs a conversion first.
 */
export const inv_componentes = tabla(
  "inv_componentes",
  "Componentes de la inversión",
  { grupo: "contrato", cierre: "libre" },
  [
    lst("comp", "Componente", LISTAS.compInversion, 20),
    num("monto", "Monto (con IGV)"),
    t("doc", "Documento", 20),
  ],
);

/**
 * mes is text in the AAAA-MM form, such as 2025-03, which fills its width of 7; it is a calendar
 * month and not a period number like the periodo fields of other tables. The total factor and the
 * labour factor are separate figures for the same month, both with four decimals and with the
 * lower limit itself excluded.
 */
export const factores_inei = tabla(
  "factores_inei",
  "Factores de reajuste del INEI",
  { grupo: "contrato", cierre: "reglas", reversible: true },
  [
    t("mes", "Mes (AAAA-MM)", 7),
    num("factor", "Factor del mes (total)", { dec: 4, minExcl: true }),
    t("rj", "Resolución jefatural del INEI", 24),
    num("factor_mo", "Factor de mano de obra (M.O.)", { dec: 4, minExcl: true }),
  ],
);

/**
 * origen and cobro are kept apart because a correction may be charged later than the period it
 * corrects: one that belongs to period 3 and is charged in period 5 stores 3 and 5. monto is
 * declared with conSigno, so it can go either way, and code that adds it up must keep the sign.
 */
export const regularizaciones = tabla(
  "regularizaciones",
  "Regularizaciones del reajuste",
  { grupo: "contrato", cierre: "reglas", reversible: true },
  [
    periodo("origen", "Período de origen"),
    periodo("cobro", "Se cobra en el período"),
    conSigno("monto", "Regularización (sin IGV)"),
    date("fecha", "Fecha"),
    t("doc", "Documento", 18),
  ],
);

/**
 * aprobada includes "Reemplazada" because a superseded version was approved in its day; without
 * it, older periods would lose the programme that governed them. doc may cite an extension or a
 * modification document, so a lookup has to try both tables. snapshot holds the frozen content and
 * is marked interno, apart from the fields meant for the user.
 */
export const programa_version = tabla(
  "programa_version",
  "Versiones del programa",
  { grupo: "contrato", cierre: "reglas", aprobada: ["Aprobada", "Reemplazada"], numero: "cod" },
  [
    t("cod", "Versión (V1, AC-1)", 8),
    lst("tipo", "Tipo", LISTAS.tipoVersionPrograma, 20),
    t("motivo", "Motivo", 28),
    t("doc", "Documento que la origina (AD, AP, asiento)", 14, "ampliaciones", "modif_docs"),
    date("f_supuesto", "Fecha del supuesto u orden"),
    date("f_presenta", "Presentación"),
    date("f_opinion", "Opinión del supervisor"),
    date("f_aprobacion", "Fecha de aprobación"),
    lst("aprobacion", "Forma de aprobación", LISTAS.aprobacionTipo, 8),
    lst("estado", "Estado", LISTAS.estadoVersionPrograma, 11),
    periodo("desde", "Rige desde el período"),
    t("sust", "Sustento", 18),
    // El programa de una obra de miles de partidas pasa de un megabyte.
    interno(campo("snapshot", "Contenido congelado", "memo", { max: 10_000_000 })),
    t("aprob_por", "Aprobado por", 16),
    t("aprob_rol", "Rol de quien aprueba", 12),
  ],
);

/**
 * seAprueba covers the inputs of the calculation (dates, days, method and indices), so altering
 * any of them touches what was approved. The months ip_mes and io_mes are outside that list
 * although the values ip and io are in it. amp accepts an extension or a suspension, AP-01 or
 * SU-01, and cites both tables. enlace holds the December 2025 index expressed in base 1992, the
 * bridge needed when Ip and Io come from different bases.
 */
export const mgg = tabla(
  "mgg",
  "Mayores gastos generales",
  {
    grupo: "contrato",
    cierre: "propia",
    seAprueba: ["desde", "hasta", "dias", "metodo", "ip", "io", "enlace"],
    loMismo: ["cod"],
    identidad: ["amp", "origen", "desde"],
    aprobada: ["Aprobado"],
  },
  [
    t("cod", "N° (MGG-01)", 9),
    t("amp", "Ampliación o suspensión (AP-01, SU-01)", 8, "ampliaciones", "suspensiones"),
    lst("origen", "Origen", LISTAS.origenMgg, 22),
    date("desde", "Desde"),
    date("hasta", "Hasta"),
    campo("dias", "Días", "int", { min: 0, max: 3650 }),
    lst("metodo", "Método", LISTAS.metodoMgg, 22),
    t("ip_mes", "Mes de Ip (AAAA-MM)", 8),
    num("ip", "Ip (IU 39)", { dec: 3 }),
    t("io_mes", "Mes de Io (AAAA-MM)", 8),
    num("io", "Io (IU 39)", { dec: 3 }),
    num("enlace", "IU 39 de dic-2025 en base 1992 (empalme de base)", { dec: 3 }),
    lst("estado", "Estado", LISTAS.estadoMgg, 10),
    t("resolucion", "Aprobación (N°)", 16),
    date("res_fecha", "Fecha de aprobación"),
    t("sust", "Sustento", 18),
    t("aprob_por", "Aprobado por", 16),
    t("aprob_rol", "Rol de quien aprueba", 12),
  ],
);

/**
 * Two issuers can use the same receipt number on the same day, so distingue names emisor to tell
 * apart rows that agree in loMismo. importe is the whole receipt and pct the part tied to the
 * period: 40% of a receipt of 1000 is 400. Reading importe alone would overstate the expense.
 */
export const mgg_comprobantes = tabla(
  "mgg_comprobantes",
  "Comprobantes de mayores gastos generales",
  { grupo: "contrato", cierre: "propia", loMismo: ["mgg", "numero", "fecha"], distingue: "emisor" },
  [
    t("mgg", "MGG (N°)", 9, "mgg"),
    lst("tipo", "Comprobante", LISTAS.tipoComprobante, 16),
    t("numero", "N°", 14),
    t("emisor", "Emisor", 22),
    date("fecha", "Fecha"),
    t("concepto", "Concepto de gasto general", 28),
    num("importe", "Importe (sin IGV)"),
    porcentaje("pct", "% vinculado al período", 1),
    t("sust", "Documento", 16),
  ],
);

/**
 * numero is compared together with tipo, so the same number under two types is not the same
 * guarantee. Renewals can appear in two places: as rows of garantia_renov, which cites this table,
 * or as a new guarantee that writes the earlier number in renueva, a plain text field with no
 * cited table.
 */
export const garantias = tabla(
  "garantias",
  "Garantías",
  { grupo: "contrato", cierre: "libre", loMismo: ["tipo", "numero"] },
  [
    lst("tipo", "Tipo", LISTAS.tipoGarantia, 18),
    lst("forma", "Forma", LISTAS.formaGarantia, 14),
    t("emisor", "Emisor", 24),
    t("numero", "N°", 16),
    num("monto", "Monto"),
    date("emision", "Emisión"),
    date("vence", "Vencimiento"),
    t("renueva", "Renueva a (N°)", 16),
    lst("estado", "Estado", LISTAS.estadoGarantia, 10),
    t("sust", "Documento", 20),
  ],
);

/**
 * Master list of partidas: the par fields of programa, modificaciones, avances, costos and others
 * cite it, so a changed cod has to be followed in all of them. gg_ad and ut_ad are stored as
 * fractions, so 15% is 0.15 and the top is 0.99. Blank and zero differ: blank takes the percentage
 * of the contract, while 0 is a valid rate of its own. Defaulting a blank to 0 would therefore
 * change the price of an additional.
 */
export const contrato = tabla(
  "contrato",
  "Contrato",
  {
    grupo: "contrato",
    cierre: "reglas",
    reversible: true,
    seAprueba: ["cbase", "pu"],
    loMismo: ["cod"],
    identidad: ["desc", "und", "pu"],
    sustentos: true,
  },
  [
    code("item", "Ítem", 11),
    code("cod", "Código", 10),
    t("desc", "Descripción contractual", 40),
    t("und", "Und.", 7),
    num("cbase", "Cantidad base"),
    num("pu", "PU contractual"),
    lst("origen", "Origen", LISTAS.origen, 10),
    t("doc", "Documento", 16, "modif_docs"),
    date("fecha", "Fecha"),
    lst("estado", "Estado", LISTAS.aprobBorr, 10),
    campo("gg_ad", "GG propio (solo adicionales)", "pct", {
      dec: 2,
      min: 0,
      max: 0.99,
      mensaje: "Porcentaje entre 0% y 99%. Vacío = % de GG del contrato.",
    }),
    campo("ut_ad", "Utilidad propia (solo adicionales, régimen Privado u Otro)", "pct", {
      dec: 2,
      min: 0,
      max: 0.99,
      mensaje:
        "Porcentaje entre 0% y 99%. Vacío = % de utilidad del contrato. En la Ley 32069 y la Ley 30225 no se aplica (RLGCP 196.1; RLCE 205.9).",
    }),
    code("subp", "Subpresupuesto", 6, "subpresupuestos", true),
    lst("tipo_precio", "Tipo de precio", LISTAS.tipoPrecio, 14),
    t("acta", "Acta de precio pactado (N° y fecha)", 20),
  ],
);

/**
 * tipo and estado go through campo rather than lst so that an alias map can travel with their
 * options; when an option text changes, its alias map has to be looked at too. One document can
 * affect several partidas, so loMismo needs par beside num and doc. minExcl leaves the lower limit
 * itself out of cant, and the field does not use CUALQUIER_SIGNO as avances does.
 */
export const modificaciones = tabla(
  "modificaciones",
  "Modificaciones",
  {
    grupo: "contrato",
    cierre: "reglas",
    reversible: true,
    seAprueba: ["tipo", "par", "cant"],
    loMismo: ["num", "doc", "par"],
    sustentos: true,
    numero: "num",
  },
  [
    code("num", "N°", 6),
    campo("tipo", "Tipo", "list", {
      ancho: 16,
      alias: ALIAS_TIPO_MODIF,
      opciones: TIPO_MODIF_VISIBLE,
    }),
    code("par", "Partida", 10, "contrato"),
    num("cant", "Cantidad", { minExcl: true }),
    t("doc", "Documento de aprobación", 22, "modif_docs"),
    date("fecha", "Fecha"),
    campo("estado", "Estado", "list", {
      ancho: 10,
      alias: ALIAS_ESTADO_MODIF,
      opciones: LISTAS.estadoModif,
    }),
    t("motivo", "Motivo", 30),
    lst("motivo_tipo", "Causa del mayor metrado", LISTAS.motivoModif, 14),
  ],
);

/**
 * pct is a fraction from 0 to 1, so a partida can be spread over several rows, for instance 0.6 in
 * one stretch and 0.4 in another. Nothing in this declaration adds the shares up. dur uses the
 * same helper as ini but is a length in periods, not a position.
 */
export const programa = tabla("programa", "Programa", { grupo: "contrato", cierre: "reglas" }, [
  code("par", "Partida", 10, "contrato"),
  periodo("ini", "Inicio (período)"),
  periodo("dur", "Duración"),
  campo("pct", "% de la partida", "pct", { dec: 2, min: 0, max: 1 }),
  num("monto_fijo", "Monto programado congelado"),
]);

/**
 * clave makes per the whole natural key, so a period has one row and its manual figures share it.
 * Deductions and adjustments that may go either way spread CUALQUIER_SIGNO and then set mensaje;
 * that order matters, as a later property wins over one with the same name in the spread. adirm,
 * amatm and aavm stay at zero or above, as their message says.
 */
export const calendario_manual = tabla(
  "calendario_manual",
  "Calendario (manual)",
  { grupo: "contrato", cierre: "periodo", clave: ["per"] },
  [
    periodo("per", "Período"),
    num("adirm", "Amort. directo (manual o ajuste)", { mensaje: "Monto mayor o igual que 0." }),
    num("amatm", "Amort. materiales (manual o ajuste)", { mensaje: "Monto mayor o igual que 0." }),
    num("rregm", "Regularización (ingreso)", {
      ...CUALQUIER_SIGNO,
      mensaje: "Ingrese un monto.",
    }),
    num("aavm", "Amort. adel. por avance (ingreso)", { mensaje: "Monto mayor o igual que 0." }),
    num("davm", "Deduc. reaj. adel. por avance (ingreso)", {
      ...CUALQUIER_SIGNO,
      mensaje: "Ingrese un monto.",
    }),
    num("drajm", "Ajuste de retención por atraso (ingreso)", {
      ...CUALQUIER_SIGNO,
      mensaje: "Ingrese un monto.",
    }),
    t("drdoc", "Documento del ajuste de retención", 40),
  ],
);

/**
 * The key joins num and formula. A blank num gives no key, but formula declares a fallback, so the
 * rows of the main contract still get one although their formula is empty. num is read as an
 * integer, so 3 and "3" are the same monomial. A monomial can mix up to three indices: the first
 * uses the names without a suffix (io, iad, iam), the others end in 2 and 3, and w1 to w3 weigh
 * them, for example 0.5, 0.3 and 0.2. A new per-index field therefore needs its three variants.
 */
export const reajuste_monomio = tabla(
  "reajuste_monomio",
  "Reajuste: monomios",
  { grupo: "contrato", cierre: "reglas", reversible: true, clave: ["num", ["formula", ""]] },
  [
    campo("num", "N°", "int", { min: 1, max: 8 }),
    t("elem", "Monomio / elemento", 28),
    code("iu", "IU", 7, "iu"),
    num("coef", "Coeficiente", { dec: 3 }),
    num("io", "Índice base (Io)", { minExcl: true }),
    num("iu_dic25", "IU dic-2025 (base 1992)", { minExcl: true }),
    code("iu25", "Código base 2025", 20),
    num("iad", "Índice adel. directo", { minExcl: true }),
    num("iam", "Índice adel. materiales", { minExcl: true }),
    num("iaav", "Índice adel. por avance", { minExcl: true }),
    t("formula", "Fórmula (vacío = contrato; documento del adicional)", 40, "modif_docs"),
    code("iu2", "IU 2", 7, "iu"),
    code("iu3", "IU 3", 7, "iu"),
    num("w1", "Peso IU 1", { dec: 4 }),
    num("w2", "Peso IU 2", { dec: 4 }),
    num("w3", "Peso IU 3", { dec: 4 }),
    num("io2", "Índice base IU 2", { minExcl: true }),
    num("io3", "Índice base IU 3", { minExcl: true }),
    num("iu_dic25_2", "IU 2 dic-2025 (base 1992)", { minExcl: true }),
    num("iu_dic25_3", "IU 3 dic-2025 (base 1992)", { minExcl: true }),
    num("iad2", "Índice adel. directo IU 2", { minExcl: true }),
    num("iad3", "Índice adel. directo IU 3", { minExcl: true }),
    num("iam2", "Índice adel. materiales IU 2", { minExcl: true }),
    num("iam3", "Índice adel. materiales IU 3", { minExcl: true }),
    num("iaav2", "Índice adel. por avance IU 2", { minExcl: true }),
    num("iaav3", "Índice adel. por avance IU 3", { minExcl: true }),
  ],
);

/**
 * Monomial 3 in period 5 for formula AD-01 has the key parts 3, 5 and AD-01, so the same monomial
 * can hold one row per period and formula. num and formula must be declared as in reajuste_monomio
 * for the two tables to match. valor2 and valor3 go with iu2 and iu3 there.
 */
export const reajuste_indice = tabla(
  "reajuste_indice",
  "Reajuste: índices",
  { grupo: "contrato", cierre: "reglas", reversible: true, clave: ["num", "per", ["formula", ""]] },
  [
    campo("num", "N°", "int", { min: 1, max: 8 }),
    periodo("per", "Período"),
    num("valor", "Índice", { minExcl: true }),
    t("formula", "Fórmula (vacío = contrato; documento del adicional)", 40, "modif_docs"),
    num("valor2", "Índice IU 2", { minExcl: true }),
    num("valor3", "Índice IU 3", { minExcl: true }),
  ],
);

/**
 * The key is per alone, so the type of index is set for the whole period and not for one monomial.
 * a_cuenta records the month actually used when the index is provisional.
 */
export const reajuste_tipo = tabla(
  "reajuste_tipo",
  "Reajuste: tipo de índice",
  { grupo: "contrato", cierre: "reglas", reversible: true, clave: ["per"] },
  [
    periodo("per", "Período"),
    lst("tipo", "Tipo de índice", LISTAS.tipoIndice),
    t("a_cuenta", "Índice a cuenta (mes usado)", 8),
  ],
);
