// Los conceptos del F-01 que llevan IGV, en el orden del cuadro.
import { importeVisible } from "@marevia/shared/base/centimos";
import { f2 } from "@marevia/shared/texto/formato-num";
import { type ResumenMayores, resumenMayores } from "../contrato/mayores-valorizaciones";
import { calculoMgg } from "../contrato/mgg";
import { numero } from "../filas";
import { segun } from "../item-control";
import { cierresCerrados } from "../periodos-cerrados";
import { CONCEPTO_INCENTIVO, conceptosRegistrados, registradoComo } from "./liquidacion-conceptos";
import { type ConceptoF01, type CtxF01, conIgv, notable, sumar, trasIgv } from "./liquidacion-contexto";
import { saldoGG } from "./liquidacion-gastos";

/**
 * Builders that may have nothing to show return a list, so an absent concept leaves no empty row.
 * Penalties enter only when they are deducted before the IGV, and the recorded concepts only when
 * they bear it.
 */
export const conceptosConIgv = (c: CtxF01): ConceptoF01[] => [
  valorizacion(c),
  reajuste(c),
  amortizacion(c),
  ...mayores(c),
  ...saldoDeGastos(c),
  ...incentivo(c),
  ...(penalidadesAntesIgv(c) ? [penalidades(c)] : []),
  ...conceptosRegistrados(c, true),
];

// ——— Valorización, reajuste y adelantos ———

function valorizacion(c: CtxF01): ConceptoF01 {
  const valorizado = c.valor("valorizacionAcum");
  // Under unit prices the final quantities add their adjustment: 1000 valued plus 50 gives 1050,
  // and conIgv taxes only the 50. Under a lump sum both figures match, so there is no difference
  // and no IGV.
  return conIgv(c, {
    clave: "valorizacion",
    concepto: "Valorización de obra (CD + GG + U)",
    base: baseValorizacion(c),
    calculado: importeVisible(valorizado + (c.unitarios ? c.mf.ajusteVal : 0)),
    valorizado,
  });
}

function baseValorizacion({ unitarios, mf, privado, norma }: CtxF01): string {
  // A lump sum ignores the final quantities; under unit prices the inventory takes precedence over
  // an ordinary final measurement.
  const [que, articulos] = unitarios
    ? mf.inventario
      ? [
          "Inventario de la constatación física como metrado final × PU con la utilidad pactada",
          norma("RLGCP 123.4 y 210.7", "RLCE 207.2 y 209.8"),
        ]
      : mf.hay
        ? ["Metrado final × PU con la utilidad pactada", norma("RLGCP 210.7", "RLCE 209.8")]
        : ["Metrado valorizado", "sin metrado final registrado"]
    : ["Suma alzada: hasta el total del contractual", norma("RLGCP 210.6", "RLCE 194.3")];
  return `${que} (${privado ? "según contrato" : articulos})`;
}

function reajuste(c: CtxF01): ConceptoF01 {
  const { r, valor, igv, diferido, conReajuste } = c;
  // With deferral, it adds period by period only the adjustments paid in their valorización;
  // otherwise it comes from the engine's totals, net of deductions and retentions.
  const valorizado = diferido
    ? sumar(r.calendario.filter(({ per }) => conReajuste.has(per)).map(reajusteNeto))
    : importeVisible(
        valor("reajustes") -
          valor("deducciones") -
          valor("deduccionesAvance") -
          valor("reajusteRetenido") +
          valor("regularizaciones"),
      );
  const final = valor("regularizacionFinal");
  const pendiente = valor("regularizacionPendiente");
  // Kept as an amount to subtract, so it changes sign in the sums and parts below.
  const porDeducir = importeVisible(valor("dedReajPendiente") + valor("retenidoPorIndices"));
  const delMetrado = c.unitarios ? c.mf.reajMf : 0;
  const entradas = diferido ? (r.liquidacion.reajusteDiferido ?? []) : [];
  const netoDiferido = diferido ? valor("reajusteDiferido") : 0;
  // Deferred entries bring their own IGV and rate, so the project's rate is not applied to them.
  const igvDiferido = sumar(entradas.map(entrada => entrada.igv));

  // Each part travels with its rate and both are filtered together; partes and tasas come out of
  // this list and must keep the same length and order.
  const gravadas = [
    [final, c.tasaIgv],
    [pendiente, c.tasaIgv],
    ...entradas.map(({ neto, tasaIgv }) => [neto, tasaIgv]),
    [-porDeducir, c.tasaIgv],
    [delMetrado, c.tasaIgv],
  ].filter(([parte]) => notable(parte!)) as [number, number][];
  // Uses trasIgv with its own igvCalc because the parts may have different rates. Without
  // deferral, 100 valued, 20 final, 5 pending, 8 to deduct and 3 from quantities give 120; at 18%
  // the IGV on the net 20 is 3.60. The motor figure leaves out the pending and quantity parts:
  // 23.60 − 9.44 = 14.16.
  return trasIgv({
    clave: "reajuste",
    seccion: "igv",
    concepto: "Reajuste neto de deducciones por adelantos",
    base: baseReajuste(c),
    calculado: importeVisible(valorizado + final + pendiente + netoDiferido - porDeducir + delMetrado),
    valorizado,
    igvCalc: importeVisible(igv(final) + igv(pendiente) + igvDiferido - igv(porDeducir) + igv(delMetrado)),
    partes: gravadas.map(([parte]) => importeVisible(parte)),
    tasas: gravadas.map(([, tasa]) => tasa),
    motor: importeVisible(final + igv(final) + netoDiferido + igvDiferido - porDeducir - igv(porDeducir)),
  });
}

/** El de una valorización, sin lo que se le descontó. */
export const reajusteNeto = (
  periodo: Readonly<Partial<Record<"reaj" | "ddir" | "dmat" | "dav" | "dr" | "rreg", unknown>>>,
): number => {
  // An absent or unreadable field counts as zero, so partial rows work: reaj 12 and dr 2 give 10.
  const monto = (dato: unknown) => numero(dato) ?? 0;
  const { reaj, ddir, dmat, dav, dr, rreg } = periodo;
  return monto(reaj) - monto(ddir) - monto(dmat) - monto(dav) - monto(dr) + monto(rreg);
};

function baseReajuste({ privado, diferido, valor, norma }: CtxF01): string {
  const retenido = valor("reajusteRetenido");
  const nota =
    !diferido && notable(retenido)
      ? ` (descontada la retención por atraso D.S. 011-79-VC 7.B de ${f2(retenido)})`
      : "";
  const porIndices = notable(valor("retenidoPorIndices"))
    ? ` − cambio de la retención por atraso con los índices definitivos (${f2(valor("retenidoPorIndices"))})`
    : "";
  // The private case is decided first, so a private project gets this text even when its
  // adjustment is deferred.
  if (privado)
    return `Valorizado${nota} + regularización con los índices definitivos − reajuste de la amortización pendiente (según contrato)${porIndices}`;
  if (diferido) return `Pagado en la liquidación (${norma("RLGCP 209.4", "RLCE 38.3")})${porIndices}`;
  return `Valorizado${nota} + regularización con índices definitivos por período de origen (${norma("RLGCP 209.2", "RLCE 38.3")}) − reajuste de la amortización pendiente${porIndices}`;
}

/**
 * Any answer other than "No" counts as bearing IGV, including one left unanswered.
 */
export const adelantosConIgv = ({ txt }: Pick<CtxF01, "txt">): boolean => txt("ad_con_igv") !== "No";

/**
 * Each advance is floored at zero separately, so one with −50 does not reduce another's pending
 * 200: the result is 200, not 150.
 */
export const porAmortizar = ({ valor }: Pick<CtxF01, "valor">): number =>
  sumar(
    ["adelantoDirPendiente", "adelantoMatPendiente", "adelantoAvPendiente"].map(clave =>
      Math.max(0, valor(clave)),
    ),
  );

function amortizacion(c: CtxF01): ConceptoF01 {
  const amortizado = sumar(["amortDirecto", "amortMateriales", "amortAvance"].map(c.valor));
  const comun = {
    clave: "amortizacion",
    seccion: "igv",
    concepto: "Amortización de adelantos",
    valorizado: importeVisible(-amortizado),
  } as const;
  // Without IGV the calculated amount equals the valued one, so this row adds no difference and no
  // tax.
  if (!adelantosConIgv(c))
    return trasIgv({
      ...comun,
      base: "Amortizado en las valorizaciones (lo pendiente, sin IGV, va después del IGV)",
      calculado: importeVisible(-amortizado),
    });
  const pendiente = porAmortizar(c);
  const conImpuesto = c.valor("amortPendienteConIgv");
  // With 1000 pending and 1180 including tax, igvCalc is −180 and motor −1180. The IGV comes from
  // subtracting the two engine figures, not from applying the rate.
  return trasIgv({
    ...comun,
    base: `Total de los adelantos entregados (${c.norma("RLGCP 178.4 y 180.4", "RLCE 183.1 y 183.3")})`,
    calculado: importeVisible(-amortizado - pendiente),
    igvCalc: importeVisible(pendiente - conImpuesto),
    partes: pendiente === 0 ? [] : [-pendiente],
    motor: importeVisible(-conImpuesto),
  });
}

// ——— Mayores gastos generales y costos directos ———

export const MAYORES = {
  MGG: {
    clave: "mgg",
    concepto: "Mayores gastos generales aprobados",
    rlgcp: "RLGCP 201 y 212.11",
    rlce: "RLCE 199 y 200",
  },
  MCD: {
    clave: "mcd",
    concepto: "Mayores costos directos aprobados",
    rlgcp: "RLGCP 201.1",
    rlce: "RLCE 199.1 y 199.2",
  },
} as const;

function mayores(c: CtxF01): ConceptoF01[] {
  const { valorizaciones } = resumenMayores(c.sesion, c.r, c.hoy);
  // Repeated labels are shown once and empty ones dropped. The list covers both types, so the MGG
  // and MCD rows carry the same adjustment note.
  const criterios = [...new Set(valorizaciones.map(({ criterio }) => criterio.rotulo).filter(Boolean))];
  const reajuste = criterios.length > 0 ? ` · reajuste: ${criterios.join("; ")}` : "";
  return (["MGG", "MCD"] as const).flatMap(tipo => {
    const { rlgcp, rlce, ...nombre } = MAYORES[tipo];
    const suyos = sumarMayores(c, tipo, valorizaciones);
    if (!notable(suyos.calculado)) return [];
    // The count is taken out so that it only serves the text and is not spread into the concept.
    const { n, ...importes } = suyos;
    // An MGG amount with no counted valorización comes from approved items still without a number,
    // or from sinValorizar, so the text names their origin instead of a count.
    const que =
      n === 0 && tipo === "MGG"
        ? "Acreditados por ampliación, paralización o demora"
        : `${n} ${segun(n, "valorización", "valorizaciones")} de ${tipo}`;
    return [
      trasIgv({
        ...nombre,
        ...importes,
        seccion: "igv",
        base: `${que} (${c.norma(rlgcp, rlce)})${reajuste}`,
      }),
    ];
  });
}

function sumarMayores(c: CtxF01, tipo: keyof typeof MAYORES, todas: ResumenMayores["valorizaciones"]) {
  const deTipo = todas.filter(v => v.tipo === tipo);
  const numeradas = deTipo.filter(v => v.numero !== null);
  // Approved items whose key already has a numbered valorización are excluded from the loose ones;
  // otherwise their amount would be added twice.
  const conNumero = new Set(numeradas.map(({ clave }) => clave));
  // Aprobados que todavía no se pueden valorizar: les falta su período.
  const sueltas = deTipo.filter(
    ({ clave, estado, monto }) => estado === "Aprobado" && !conNumero.has(clave) && (monto ?? 0) > 0,
  );
  const partes = [
    ...numeradas.map(({ per, sub, monto, igv }) => {
      const importe = sub ?? monto ?? 0;
      // An entry's own IGV wins over the computed one. Without a period, or with one still open,
      // it counts as not yet valued.
      return { importe, igv: igv ?? c.igv(importe), cerrada: per !== null && c.cerrados.has(per) };
    }),
    ...sueltas.map(({ monto }) => ({ importe: monto!, igv: c.igv(monto!), cerrada: false })),
  ];
  // Only when there is no MGG entry at all; with a single one, this fallback would add the same
  // approvals again.
  if (partes.length === 0 && tipo === "MGG") {
    const aprobado = sinValorizar(c);
    partes.push({ importe: aprobado, igv: c.igv(aprobado), cerrada: false });
  }
  const cerradas = partes.filter(({ cerrada }) => cerrada);
  // Regularizations are left out of the count but not of the amounts. A closed 1000 with 180 of
  // IGV and an open 500 with 90 give calculado 1500, valorizado 1000, igvVal 180 and igvCalc 90.
  return {
    n: numeradas.filter(v => !v.regulariza).length,
    calculado: sumar(partes.map(({ importe }) => importe)),
    valorizado: sumar(cerradas.map(({ importe }) => importe)),
    igvCalc: sumar(partes.filter(({ cerrada }) => !cerrada).map(({ igv }) => igv)),
    igvVal: sumar(cerradas.map(({ igv }) => igv)),
  };
}

function sinValorizar({ sesion, r, hoy }: CtxF01): number {
  const aprobados = new Set(
    sesion.db.listado("mgg").flatMap(({ id, estado }) => (estado === "Aprobado" ? id : [])),
  );
  // The amounts come from the calculation and the approval from the stored records, joined by id;
  // a calculated item that is not approved is left out.
  return sumar(
    calculoMgg(sesion, hoy, r)
      .filter(({ id }) => aprobados.has(id))
      .map(({ monto }) => monto ?? 0),
  );
}

// ——— Gastos generales, incentivo y penalidades ———

function saldoDeGastos(c: CtxF01): ConceptoF01[] {
  const { monto, base } = saldoGG(c);
  const datos = { clave: "saldoGG", concepto: "Saldo de gastos generales", base, calculado: monto } as const;
  // A zero balance gives no row, while a negative one is kept.
  return monto === 0 ? [] : [conIgv(c, datos)];
}

function incentivo(c: CtxF01): ConceptoF01[] {
  const calculado = c.valor("incentivo");
  // An amount recorded by the user replaces this one; conceptosRegistrados already lists it, and
  // keeping both would count the incentive twice.
  if (calculado <= 0 || registradoComo(c.sesion, CONCEPTO_INCENTIVO) !== null) return [];
  return [
    conIgv(c, {
      clave: "incentivo",
      concepto: "Incentivo por culminación anticipada",
      base: "GG variable vigente ÷ plazo vigente × días de adelanto respecto del plazo vigente (RLGCP 162 a; criterio del programa para el GG variable)",
      calculado,
    }),
  ];
}

/**
 * When the engine gives no penalty data, the result is false and they go after the IGV.
 */
export const penalidadesAntesIgv = ({ r }: CtxF01): boolean => r.liquidacion.penalidades?.antesIgv === true;

/** Lo que cada cierre descontó. */
export const penDeCierres = (sesion: CtxF01["sesion"]): ReadonlyMap<number, number> =>
  new Map(
    [...cierresCerrados(sesion)].flatMap(([per, { pen }]) => (pen === null ? [] : [[per, pen] as const])),
  );

/** Se descuentan antes del IGV o después: van en la sección que les toca. */
export function penalidades(c: CtxF01): ConceptoF01 {
  const aplicadas = c.valor("penalidadesAplicadas");
  const descontadas = sumar([...penDeCierres(c.sesion).values()]);
  // The engine's pending figure is preferred, even when it is 0. Without it, 300 applied and 120
  // deducted leave 180, floored at zero if the closings deducted more than was applied.
  const porDescontar =
    c.r.liquidacion.penalidades?.porDescontarSaldo ?? Math.max(0, importeVisible(aplicadas - descontadas));
  const antes = penalidadesAntesIgv(c);
  const pactada = c.privado ? "pactada en el contrato" : c.norma("RLGCP 119–122", "RLCE 161–163");
  const datos = {
    clave: "penalidades",
    concepto: "Penalidades",
    base: `Mora y otras, con su tope (${pactada}); lo descontado en las valorizaciones es el valorizado; se descuentan ${antes ? "antes" : "después"} del IGV`,
    calculado: importeVisible(-aplicadas),
    valorizado: importeVisible(-descontadas),
    motor: importeVisible(-porDescontar),
  } as const;
  // Before the IGV, conIgv taxes the difference: −300 against −120 valued lowers the base by 180.
  // After it, the same amounts carry no tax.
  return antes ? conIgv(c, datos) : trasIgv(datos);
}
