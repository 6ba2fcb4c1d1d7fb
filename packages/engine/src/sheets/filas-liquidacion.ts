// Las filas de la liquidación económica, con los textos que cambian según la versión y el régimen.

import { texto } from "@marevia/shared/base/leer";
import { TOPE_ESCRITO } from "@marevia/shared/norma/penalidades";

/**
 * clave identifies the row and stays the same in every variant; rotulo and seccion are display
 * texts that the options can replace, so code should look rows up by clave.
 */
export interface FilaLiquidacion {
  clave: string;
  rotulo: string;
  seccion: string;
  /** Fila de la hoja fija de la edición anterior; 0 si no tenía. */
  fila: number;
}

/**
 * Works as a marker as well as a title: filasLiquidacion picks out the rows of this section by it
 * and republishes them under RESULTADO_INTERNO. The plain title is seen only when the fixed sheet
 * is returned.
 */
const RESULTADO = "RESULTADO";
const ADELANTOS = "ADELANTOS PENDIENTES (SE DEDUCEN EN LA LIQUIDACIÓN)";
const POR_AVANCE = "ADELANTO POR AVANCE Y OBRAS ATRASADAS";
const REGULARIZACION = "REGULARIZACIÓN DE REAJUSTES";
const PENALIDADES = "PENALIDADES";
const INFORMATIVO = "INFORMATIVO";
const CERRADAS = "VALORIZACIONES CERRADAS";
const SALDOS = "SALDOS";
const RESULTADO_INTERNO = "RESULTADO ECONÓMICO — USO INTERNO (NO FORMA PARTE DE LA LIQUIDACIÓN DEL CONTRATO)";

/**
 * The order here sets both the printed order and the row numbers of LIQ_FILAS, so inserting a row
 * moves all those below it in the fixed sheet. The keys regularizaciones, igv, cobrado and
 * saldoPorCobrar are also the points where filasLiquidacion inserts or rewords rows.
 */
const SECCIONES: readonly [seccion: string, filas: readonly (readonly [clave: string, rotulo: string])[]][] =
  [
    [
      "ALCANCE (costo directo)",
      [
        ["contratoOriginal", "Contrato original"],
        ["adicionales", "Adicionales y mayores metrados aprobados"],
        ["deductivos", "Deductivos aprobados"],
        ["contratoVigente", "Contrato vigente"],
        ["valorizadoCerrado", "Valorizado en períodos cerrados"],
        ["saldoObra", "Saldo de obra por valorizar"],
      ],
    ],
    [
      CERRADAS,
      [
        ["valorizacionAcum", "Valorización acumulada (sin IGV)"],
        ["reajustes", "Reajustes"],
        ["deducciones", "Deducciones de reajuste por adelantos"],
        ["regularizaciones", "Regularizaciones de reajuste"],
        ["amortDirecto", "Amortización de adelanto directo"],
        ["amortMateriales", "Amortización de adelanto para materiales"],
        ["igv", "IGV"],
        ["totalConIgv", "Total valorizado con IGV"],
        ["retenciones", "Retenciones practicadas"],
        ["netoValorizado", "Neto valorizado"],
      ],
    ],
    [
      SALDOS,
      [
        ["adelantoDirPendiente", "Adelanto directo pendiente de amortizar"],
        ["adelantoMatPendiente", "Adelanto para materiales pendiente de amortizar"],
        ["cobrado", "Cobrado por valorizaciones (incluye detracciones)"],
        ["saldoPorCobrar", "Saldo neto por cobrar"],
        ["retencionesDevueltas", "Retenciones devueltas"],
        ["retencionPendiente", "Retención pendiente de devolución"],
      ],
    ],
    [
      RESULTADO,
      [
        ["costoTotal", "Costo real total registrado"],
        ["costoCerrados", "Costo real de los períodos cerrados"],
        ["margen", "Margen a CD de los períodos cerrados"],
      ],
    ],
  ];

/**
 * Row of the first section's title; its first entry is therefore on 10.
 */
const PRIMERA_SECCION = 9;

/** Cada sección deja libre la fila de su título. */
export const LIQ_FILAS: readonly FilaLiquidacion[] = SECCIONES.flatMap(([seccion, filas], i) => {
  // Adds up the previous sections, each with its rows plus one for the title. For SALDOS that is 9
  // + (6 + 1) + (10 + 1) = 27, so its first row is 28.
  const titulo = SECCIONES.slice(0, i).reduce(
    (fila, [, previas]) => fila + previas.length + 1,
    PRIMERA_SECCION,
  );
  return filas.map(([clave, rotulo], k) => ({ clave, rotulo, seccion, fila: titulo + 1 + k }));
});

/**
 * Builds a row that has no place in the fixed sheet, hence fila 0.
 */
const suelta = (clave: string, seccion: string, rotulo: string): FilaLiquidacion => ({
  clave,
  rotulo,
  seccion,
  fila: 0,
});

/**
 * Rows added with v2, in the order they are shown; rows of one section are not always together
 * here, as with POR_AVANCE. The labels are the default wording, citing both laws where they
 * differ, and remain when the regime is not recognised. ROTULOS finds its rows by clave and, in
 * two of them, searches for a literal piece of the text, so rewording one here may require
 * changing its citation constant.
 */
const LIQ_FILAS_V2: readonly FilaLiquidacion[] = [
  suelta(
    "regularizacionFinal",
    REGULARIZACION,
    "Regularización de reajuste registrada en la liquidación (sin IGV)",
  ),
  suelta("regularizacionPendiente", REGULARIZACION, "Regularización sugerida aún no registrada (sin IGV)"),
  suelta(
    "penalidadDiaria",
    PENALIDADES,
    "Penalidad diaria por mora: 0.10 × monto vigente con IGV / (F × plazo vigente), al céntimo (RLGCP 120.1; RLCE 162.1); en obra privada, la pactada",
  ),
  suelta("penalidadMora", PENALIDADES, "Penalidad por mora (penalidad diaria × días de atraso imputables)"),
  suelta("otrasPenalidades", PENALIDADES, "Otras penalidades del contrato"),
  suelta(
    "penalidadesAplicadas",
    PENALIDADES,
    `Penalidades aplicadas, con su tope (Ley 32069: mora y otras juntas hasta el ${TOPE_ESCRITO} del monto vigente; Ley 30225: cada una hasta el ${TOPE_ESCRITO}; obra privada: el pactado); se descuentan del saldo por cobrar`,
  ),
  suelta(
    "penalidadesEnValorizaciones",
    PENALIDADES,
    "Penalidades ya descontadas en las valorizaciones cerradas; el saldo por cobrar descuenta solo el resto o, si se descontó más de lo aplicado (p. ej., una ampliación aprobada después), devuelve la diferencia",
  ),
  suelta(
    "penalidadesEnCierres",
    PENALIDADES,
    "Penalidades descontadas después del IGV en las valorizaciones cerradas (Neto valorizado = Total valorizado con IGV − Retenciones practicadas − esta fila)",
  ),
  suelta(
    "cobradoOtrosLiquidacion",
    INFORMATIVO,
    "Cobros «Liquidación» que pagaron otros conceptos de la liquidación del contrato (F-01: indemnizaciones, mayores gastos generales, intereses u otros); no están en «Cobrado por valorizaciones»",
  ),
  suelta(
    "detracciones",
    INFORMATIVO,
    "Detracciones de las valorizaciones cerradas (depósitos en el Banco de la Nación)",
  ),
  suelta(
    "ggPorValorizar",
    INFORMATIVO,
    "Gastos generales del presupuesto vigente aún no valorizados, incluida la obra por ejecutar (el saldo se define en la liquidación; RLGCP 210.8). Negativo: se valorizó más GG que el vigente",
  ),
  suelta(
    "interesesLegales",
    INFORMATIVO,
    "Intereses legales por pagos tardíos imputables a la entidad (referencial, con el método de Proyecto: TEA o factores acumulados; Ley 32069 67.5 o RLCE 194.8 y 201.3)",
  ),
  suelta(
    "reajusteAdicionales",
    INFORMATIVO,
    "Reajuste de subpresupuestos y adicionales con fórmula propia (RLGCP 209.2; incluido en Reajustes)",
  ),
  suelta("amortAvance", POR_AVANCE, "Amortización del adelanto por avance (RLGCP 178.5 y 180.3)"),
  suelta("deduccionesAvance", POR_AVANCE, "Deducciones de reajuste por el adelanto por avance"),
  suelta("adelantoAvPendiente", POR_AVANCE, "Adelanto por avance pendiente de amortizar"),
  suelta(
    "amortPendienteConIgv",
    ADELANTOS,
    "Amortización pendiente de los adelantos, con IGV: se deduce en la liquidación (RLGCP 178.4 y 180.4; incluida en el saldo neto por cobrar)",
  ),
  suelta(
    "dedReajPendiente",
    ADELANTOS,
    "Deducción del reajuste de la amortización pendiente, sin IGV (criterio de la última valorización que amortizó cada adelanto; incluida en el saldo)",
  ),
  suelta(
    "reajusteRetenido",
    POR_AVANCE,
    "Reajuste retenido por atraso (D.S. 011-79-VC 7.B): reajuste acumulado sobre el avance real que supera al del avance programado, más los ajustes ingresados en Calendario",
  ),
];

/**
 * Added with retenidoPorIndices, right after the fixed version 2 rows. A positive amount is
 * deducted and a negative one given back, as the label tells the reader.
 */
const RETENIDO_POR_INDICES = suelta(
  "retenidoPorIndices",
  POR_AVANCE,
  "Retención por atraso que cambió con los índices definitivos después del último cierre, sin IGV: se descuenta en la liquidación o, si es negativa, se devuelve (incluida en el saldo neto por cobrar)",
);
const REAJUSTE_DIFERIDO = suelta(
  "reajusteDiferido",
  REGULARIZACION,
  "Reajuste que se paga en la liquidación (RLGCP 209.4), sin IGV: Σ reajuste de cada período con los índices vigentes − deducciones por adelantos − retención por atraso",
);
/** Con él, las filas de las valorizaciones cerradas suman su total. */
const PARA_LA_LIQUIDACION = suelta("reajusteSinPagar", CERRADAS, "Reajuste que se paga en la liquidación");
/**
 * Goes immediately before the IGV row, since it is taken off before that tax is worked out.
 */
const PENALIDAD_ANTES = suelta("penalidadesAntesIgv", CERRADAS, "Penalidades descontadas antes del IGV");
/**
 * Shown under Ley 32069 alone. Its label states that the amount stays out of the balance, so
 * whoever adds up the rows must not include it.
 */
const INCENTIVO = suelta(
  "incentivo",
  INFORMATIVO,
  "Incentivo por culminación anticipada (RLGCP 162 a; obligatorio en solo construcción): GG variable diario × días de diferencia entre el plazo vigente y los días reales de ejecución (culminación − inicio + 1). GG variable diario = GG variable vigente ÷ plazo vigente (criterio del programa: la norma no define el GG variable diario). No se incluye en el saldo neto por cobrar",
);

/** La versión 1 no descuenta los adelantos del saldo: los muestra aparte. */
const ADELANTOS_V1: readonly FilaLiquidacion[] = [
  suelta("amortPendienteConIgv", SALDOS, "Amortización pendiente de adelantos (con IGV)"),
  suelta(
    "dedReajPendienteConIgv",
    SALDOS,
    "Reajuste de la amortización pendiente (con IGV; criterio de la última valorización que amortizó cada adelanto)",
  ),
  suelta("saldoDespuesAdelantos", SALDOS, "Saldo neto después de adelantos"),
];

/**
 * Replaces the label of cobrado when the client withheld IGV; the key and row number do not
 * change.
 */
const COBRADO_CON_RETENCION =
  "Cobrado por valorizaciones (incluye detracciones y el IGV que retuvo el cliente)";
/**
 * Must contain CITA_ADELANTOS word for word, because rotuloRegimen runs after this label is chosen
 * and swaps that citation.
 */
const SIN_IGV_V2 =
  "Amortización pendiente de los adelantos, sin IGV (adelantos entregados sin IGV): se deduce en la liquidación (RLGCP 178.4 y 180.4; incluida en el saldo neto por cobrar)";
/**
 * Carries no citation, so the regime leaves it as it is.
 */
const SIN_IGV_V1 = "Amortización pendiente de adelantos (sin IGV: adelantos entregados sin IGV)";

const PEN_FORMULA = "0.10 × monto vigente con IGV / (F × plazo vigente)";
/**
 * Leaves its parenthesis open: each label that uses it adds its own legal basis and closes it.
 */
const INTERESES_REF = "(referencial, con el método de Proyecto: TEA o factores acumulados";
/**
 * Has to match the text in the ggPorValorizar row exactly. If it does not, replace changes nothing
 * and raises no error, and the label keeps citing the wrong rule.
 */
const CITA_GG = "(el saldo se define en la liquidación; RLGCP 210.8)";
/**
 * Stops at the semicolon so that what follows in the label, "incluida en el saldo…", survives the
 * replacement. Both version 2 wordings, with and without IGV, contain it.
 */
const CITA_ADELANTOS = "(RLGCP 178.4 y 180.4;";

/** El rótulo en la Ley 32069, en la Ley 30225 y en una obra privada, a partir del que ya tiene la fila. */
type PorRegimen = (rotulo: string, pactada: boolean) => readonly [string, string, string];

/**
 * The position in each triple is the regime: 0 for Ley 32069, 1 for Ley 30225 and 2 for private or
 * other work. A key missing from this table keeps its label under any regime. Some entries write
 * the whole text and ignore the label received, so a change to the default wording of those rows
 * has to be repeated here.
 */
const ROTULOS: { readonly [clave: string]: PorRegimen } = {
  // pactada affects only the private text: without an agreed penalty it says that the formula is
  // used as a reference.
  penalidadDiaria: (_, pactada) => [
    `Penalidad diaria por mora: ${PEN_FORMULA}, al céntimo (RLGCP 120.1)`,
    `Penalidad diaria por mora: ${PEN_FORMULA}, al céntimo (RLCE 162.1)`,
    pactada
      ? "Penalidad diaria por mora: la pactada en el contrato"
      : `Penalidad diaria por mora: sin la pactada en Proyecto, la fórmula de la Ley 32069 como referencia (${PEN_FORMULA})`,
  ],
  penalidadesAplicadas: () => [
    `Penalidades aplicadas, con su tope (mora y otras juntas hasta el ${TOPE_ESCRITO} del monto vigente, RLGCP 119.2); se descuentan del saldo por cobrar`,
    `Penalidades aplicadas, con su tope (mora y otras, cada una hasta el ${TOPE_ESCRITO} del monto vigente, RLCE 161.2); se descuentan del saldo por cobrar`,
    `Penalidades aplicadas, con el tope pactado en el contrato (sin él, el ${TOPE_ESCRITO} como criterio del programa); se descuentan del saldo por cobrar`,
  ],
  // Only the citation changes, so the closing sentence about a negative amount is kept in the
  // three versions.
  ggPorValorizar: rotulo => [
    rotulo,
    rotulo.replace(
      CITA_GG,
      "(el saldo se define en la liquidación; el tope del GG valorizado y su saldo en liquidación constan en el RLCE 194.5, incorporado por el D.S. 162-2021-EF)",
    ),
    rotulo.replace(CITA_GG, "(el saldo se define en la liquidación, según contrato)"),
  ],
  interesesLegales: () => [
    `Intereses legales por pagos tardíos imputables a la entidad ${INTERESES_REF}; Ley 32069, art. 67.5)`,
    `Intereses legales por pagos tardíos imputables a la entidad ${INTERESES_REF}; RLCE 194.8 y Código Civil, arts. 1234, 1245 y 1246; mayores costos directos y gastos generales, RLCE 201.3)`,
    `Intereses legales por pagos tardíos ${INTERESES_REF}; según contrato y Código Civil)`,
  ],
  reajusteAdicionales: () => [
    "Reajuste de subpresupuestos y adicionales con fórmula propia (RLGCP 209.2; incluido en Reajustes)",
    "Reajuste de subpresupuestos y adicionales con fórmula propia (RLCE 38.3; incluido en Reajustes)",
    "Reajuste de subpresupuestos y adicionales con fórmula propia (según contrato; incluido en Reajustes)",
  ],
  amortAvance: () => [
    "Amortización del adelanto por avance (RLGCP 178.5 y 180.3)",
    "Amortización del adelanto por avance (el RLCE no lo prevé: sus adelantos son el directo y el de materiales, RLCE 180)",
    "Amortización del adelanto por avance (según contrato)",
  ],
  // Starts from the label received because it may already be the one without IGV; writing a full
  // text here would lose that distinction.
  amortPendienteConIgv: rotulo => [
    rotulo,
    rotulo.replace(CITA_ADELANTOS, "(RLCE 183.3;"),
    rotulo.replace(CITA_ADELANTOS, "(según contrato;"),
  ],
};

/**
 * The order must match the triples of ROTULOS. "Privado" is 2 and "Otro" is 3, and both end up in
 * the third text.
 */
const REGIMENES = ["Ley 32069", "Ley 30225", "Privado", "Otro"];

/** La fila con las citas de su régimen; sin régimen registrado queda como está. */
export function rotuloRegimen(f: FilaLiquidacion, regimen: string, pactada: boolean): FilaLiquidacion {
  // The comparison is exact, so the caller passes the regime already cleaned with texto.
  const i = REGIMENES.indexOf(regimen);
  // Math.min brings "Otro" from 3 down to 2. An unknown regime gives -1 and a row without an entry
  // gives undefined; either way the same row object is returned, not a copy.
  const rotulo = i < 0 ? undefined : ROTULOS[f.clave]?.(f.rotulo, pactada)[Math.min(i, 2)];
  return rotulo === undefined ? f : { ...f, rotulo };
}

/**
 * The optional flags count as false when absent. libro050 takes precedence over all the rest, and
 * retenidoPorIndices has an effect only together with v2.
 */
export interface OpcionesLiquidacion {
  v2: boolean;
  /** Algún período se paga, o se cerró, con el reajuste en la liquidación. */
  reajDif: boolean;
  /** Los índices definitivos cambiaron la retención por atraso después del último cierre. */
  retenidoPorIndices?: boolean;
  /** Alguna valorización cerrada descontó su penalidad antes del impuesto. */
  penAntesIgv?: boolean;
  /** El cliente retuvo parte del IGV al pagar. */
  igvRetenido?: boolean;
  /** La obra viene de un libro de la edición anterior y conserva su hoja. */
  libro050: boolean;
  /** Los adelantos se entregaron sin IGV. */
  adSinIgv: boolean;
  regimen: string;
  /** La penalidad por mora de la obra privada está pactada. */
  penPactada: boolean;
}

/**
 * Returns a copy, because the original belongs to LIQ_FILAS and must keep its section and label
 * for the fixed sheet. Of the result rows, only margen changes its wording.
 */
const interna = (f: FilaLiquidacion): FilaLiquidacion => ({
  ...f,
  seccion: RESULTADO_INTERNO,
  rotulo: f.clave === "margen" ? "Resultado económico interno (CD valorizado − costo)" : f.rotulo,
});

/**
 * Builds the list in three stretches: the fixed rows with their insertions, the version 2 rows if
 * requested, and the internal result at the end. With everything off it gives 22 fixed rows, 3 of
 * ADELANTOS_V1 and 3 of the result, 28 in all.
 */
export function filasLiquidacion(o: OpcionesLiquidacion): readonly FilaLiquidacion[] {
  if (o.libro050) return LIQ_FILAS;
  const adaptar = (f: FilaLiquidacion): FilaLiquidacion => {
    // The label without IGV is chosen first and the regime applied afterwards. In the opposite
    // order, this text would overwrite the citation already adapted.
    const sinIgv = o.adSinIgv && f.clave === "amortPendienteConIgv";
    const fila = sinIgv ? { ...f, rotulo: o.v2 ? SIN_IGV_V2 : SIN_IGV_V1 } : f;
    return rotuloRegimen(fila, texto(o.regimen), o.penPactada);
  };
  // The result rows are set aside here so they can close the list after those of version 2.
  // flatMap lets one row become several while the others keep their order.
  const base = LIQ_FILAS.filter(f => f.seccion !== RESULTADO).flatMap(f => {
    // Follows the regularisations and precedes the amortisations, so the adjustment still to be
    // paid is read beside the other adjustment rows.
    if (f.clave === "regularizaciones" && o.reajDif) return [f, PARA_LA_LIQUIDACION];
    if (f.clave === "igv" && o.penAntesIgv) return [PENALIDAD_ANTES, f];
    if (f.clave === "cobrado" && o.igvRetenido) return [{ ...f, rotulo: COBRADO_CON_RETENCION }];
    // In version 1 the balance is shown before advances, so its label says so and the three rows
    // that lead to the balance after them follow at once. amortPendienteConIgv is also in
    // LIQ_FILAS_V2; requiring !o.v2 here is what keeps the key from appearing twice.
    return f.clave === "saldoPorCobrar" && !o.v2
      ? [{ ...f, rotulo: "Saldo antes de adelantos" }, ...ADELANTOS_V1.map(adaptar)]
      : [f];
  });
  // Conditional rows go after the fixed ones, in this order. The list is built in any case but
  // used only with v2: in version 1, reajDif adds reajusteSinPagar above and not reajusteDiferido.
  const deV2 = [
    ...LIQ_FILAS_V2,
    ...(o.retenidoPorIndices ? [RETENIDO_POR_INDICES] : []),
    ...(o.reajDif ? [REAJUSTE_DIFERIDO] : []),
    ...(texto(o.regimen) === "Ley 32069" ? [INCENTIVO] : []),
  ];
  // The regime reaches the version 2 rows and those of ADELANTOS_V1 through adaptar; the fixed
  // rows skip it because none of their keys is in ROTULOS.
  return [
    ...base,
    ...(o.v2 ? deV2.map(adaptar) : []),
    ...LIQ_FILAS.filter(f => f.seccion === RESULTADO).map(interna),
  ];
}
