// Cada mayor gasto o costo aprobado es una valorización propia: su número, su reajuste y su IGV.
import { resultadoConParametrosDelCierre } from "@marevia/engine/compute";
import { modoDeHoy } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { memorizar } from "@marevia/shared/base/memorizar";
import type { Fila } from "@marevia/shared/catalogo";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { type ConRegimen, cita, regimenDe, rotuloNoPublico } from "@marevia/shared/norma/regimen";
import { clave, type Lectura, numero, type Proyecto, porId, proyectoDe, texto } from "../filas";
import { cierresCerrados, tiposDeIndice } from "../periodos-cerrados";
import { ampliacionDe, estadoAmpliaciones } from "./ampliaciones-plazos";
import { APROBADAS } from "./ampliaciones-tramite";
import { clavesDe, conservarMayores, guardadosPorIdentidad, proyectoEnPeriodo } from "./mayores-cierre";
import { type KDelMes, kDelMes, mesDe, mesDelPeriodo, mesSiguiente, mesTexto } from "./mayores-meses";
import { type CriterioMayores, criterioReajusteMayores } from "./mayores-reglas";
import { calculoMcd } from "./mcd";
import { calculoMgg, esAcreditacion, esDeAmpliacion } from "./mgg";
import { conAviso, dia, observar, porEscritura } from "./observar";

export interface ComprobanteValorizado {
  ref: string;
  fecha: string;
  /** Importe reconocido. */
  base: number;
  mes: string;
  /**
   * If this is null while perGasto has a value, the row exists but its index is missing. If both
   * are null, the month has no row at all. The message to the user depends on that difference.
   */
  kGasto: number | null;
  perGasto: number | null;
  /** K del mes de pago ÷ K del mes del gasto, sin redondear. */
  factor: number | null;
  reajuste: number | null;
  est: string;
}

/** Valorización de un documento de mayores gastos o costos. */
export interface ValorizacionMayor {
  tipo: "MGG" | "MCD";
  clave: string;
  cod: string;
  amp: string;
  /**
   * Null means that the document is not a payable valuation, and the totals skip it. A
   * regularisation carries the number of the line it corrects.
   */
  numero: number | null;
  titulo: string;
  /** El del documento. */
  estado: string;
  per: number | null;
  /** Meses "aaaa-mm": el del período y el del pago. */
  mes: string | null;
  mesPago: string | null;
  aprobacion: string;
  criterio: CriterioMayores;
  /** El período se reajusta con factores del INEI. */
  inei: boolean;
  regimen: string;
  /** Sin IGV. */
  monto: number | null;
  kPago: number | null;
  perPago: number | null;
  /**
   * Null means that the adjustment could not be calculated and leaves sub, igv and tot null as
   * well. Zero means that there is nothing to adjust and the amount can be paid.
   */
  reajuste: number | null;
  sub: number | null;
  tasaIgv: number;
  igv: number | null;
  tot: number | null;
  comprobantes: readonly ComprobanteValorizado[];
  est: string;
  /** Clave de la valorización cerrada cuyo reajuste regulariza; las demás no la tienen. */
  regulariza?: string;
}

// ——— Los documentos ———

type Documento = Pick<
  ValorizacionMayor,
  "tipo" | "clave" | "cod" | "amp" | "estado" | "per" | "aprobacion" | "monto" | "est"
> & { gastos: readonly { ref: string; fecha: string; base: number }[] };

/** Lo que nace de una ampliación sin aprobar todavía no se paga, aunque su documento diga «Aprobado». */
function conAmpliacionAprobada(sesion: Lectura, hoy: string): (cod: string) => boolean {
  // The extensions are worked out once and the returned function just looks codes up, so it can be
  // called for each row.
  const ampliaciones = estadoAmpliaciones(sesion, hoy);
  return cod => APROBADAS.includes(ampliacionDe(ampliaciones, cod)?.estado ?? "");
}

const unir = (...partes: readonly string[]): string => partes.filter(Boolean).join(" ");

function documentosMgg(sesion: Lectura, r: ResultadoMotor, hoy: string): Documento[] {
  const calculados = porId(calculoMgg(sesion, hoy, r));
  const comprobantes = porId(sesion.db.listado("mgg_comprobantes"));
  const inicio = proyectoDe(sesion)?.inicio;
  const claveDe = clavesDe(sesion, "MGG");
  const aprobada = conAmpliacionAprobada(sesion, hoy);
  return sesion.db.listado("mgg").map(fila => {
    // Relies on calculoMgg giving a result for every row of the table; a row without one would
    // fail at the first access below.
    const m = calculados.get(fila.id)!;
    // The period comes from the approval date, not from the dates of the expenses. A date before
    // the first period gives null further down, and the document then asks for an approval date.
    const per = periodoDeFecha(inicio, fila.res_fecha);
    const fecha = fechaPe(fila.res_fecha);
    // Vouchers are passed on only for accredited methods. With another method the list is empty,
    // and adjusting from the month of the expense is reported as missing vouchers.
    const reconocidos = esAcreditacion(m.metodo) ? m.comprobantes.filter(c => c.est === "OK") : [];
    return {
      tipo: "MGG",
      clave: claveDe(m),
      cod: m.cod,
      amp: m.amp,
      estado: fila.estado || "Borrador",
      per: per !== null && per >= 1 ? per : null,
      aprobacion: unir(texto(fila.resolucion), fecha && `del ${fecha}`),
      monto: esDeAmpliacion(fila) && !aprobada(m.amp) ? null : m.monto,
      est: m.est,
      gastos: reconocidos.map(({ id, reconocido }) => {
        // The type, number and date are read from the stored row; from the calculation come the id
        // and the recognised amount.
        const c = comprobantes.get(id);
        return {
          ref: unir(texto(c?.tipo), texto(c?.numero)) || "—",
          fecha: dia(c?.fecha),
          base: reconocido ?? 0,
        };
      }),
    };
  });
}

function documentosMcd(sesion: Lectura, hoy: string): Documento[] {
  const calculados = porId(calculoMcd(sesion, hoy));
  const claveDe = clavesDe(sesion, "MCD");
  const aprobada = conAmpliacionAprobada(sesion, hoy);
  // Here the period is the one typed in the row, unlike general expenses, where it is derived from
  // the approval date. The amount becomes null when the extension is not approved, which also
  // keeps the document out of the numbering.
  return sesion.db.listado("mcd").map(fila => {
    const m = calculados.get(fila.id)!;
    const validos = m.comprobantes.filter(c => c.est === "OK");
    return {
      tipo: "MCD",
      clave: claveDe(m),
      cod: m.cod,
      amp: m.amp,
      estado: fila.estado || "Borrador",
      per: numero(fila.per),
      aprobacion: texto(fila.doc),
      monto: aprobada(m.amp) ? m.monto : null,
      est: m.est,
      gastos: validos.map(({ doc, fecha, monto }) => ({ ref: doc || "—", fecha, base: monto ?? 0 })),
    };
  });
}

// ——— Número y título ———

const conValorizacion = ({ estado, per, monto, est }: Documento): boolean =>
  estado === "Aprobado" && per !== null && (monto ?? 0) > 0 && !est.startsWith("Sin mayores");

/** En qué orden se aprobaron los documentos, según el registro de la obra. */
const aprobaciones = memorizar((registro: readonly Readonly<Fila<"registro">>[]) => {
  // Keeps the position of the last approval of each document, since a later entry overwrites the
  // earlier one. A document sent back to draft and approved again therefore moves behind those
  // approved in between.
  const orden = new Map<string, number>();
  registro.forEach(({ tabla, campo, despues, detalle }, i) => {
    if ((tabla !== "mgg" && tabla !== "mcd") || campo !== "estado" || despues !== "Aprobado") return;
    // El detalle empieza por el N° del documento.
    orden.set(`${tabla} ${clave(texto(detalle).split(" · ")[0])}`, i);
  });
  // A document with no approval in the register gets −1 and sorts before the registered ones of
  // its period; among several such documents the code decides.
  return ({ tipo, cod }: Pick<Documento, "tipo" | "cod">): number =>
    orden.get(`${tipo.toLowerCase()} ${clave(cod)}`) ?? -1;
});

/**
 * Una serie por tipo, en el orden de los períodos y de las aprobaciones: la que ya se imprimió no cambia porque
 * después se apruebe otra. Los números ya presentados no se repiten.
 */
function numerar(
  { db }: Lectura,
  documentos: readonly Documento[],
  presentadas: readonly ValorizacionMayor[],
) {
  const aprobada = aprobaciones(db.listado("registro"));
  const numeros = new Map<string, number>();
  // Stored valuations already have their number, so their documents are left out of the new
  // numbering.
  const fijas = new Set(presentadas.map(v => v.clave));
  for (const tipo of ["MGG", "MCD"] as const) {
    // Numbers are collected per type because each series starts at 1 independently.
    const usados = new Set(presentadas.filter(v => v.tipo === tipo).map(v => v.numero));
    // Only approved documents with a period and a positive amount compete for a number. That
    // filter is also what makes the non-null periods in the sort valid.
    const porNumerar = documentos
      .filter(d => d.tipo === tipo && !fijas.has(d.clave) && conValorizacion(d))
      .sort((a, b) => a.per! - b.per! || aprobada(a) - aprobada(b) || a.cod.localeCompare(b.cod, "es"));
    // Counts upwards and jumps over the numbers already presented: with 1 taken, three new
    // documents receive 2, 3 and 4.
    let n = 0;
    for (const documento of porNumerar) {
      do n++;
      while (usados.has(n));
      numeros.set(documento.clave, n);
    }
  }
  return numeros;
}

function tituloDe(tipo: ValorizacionMayor["tipo"], regimen: string, n: number | null): string {
  const variables = regimen === "Ley 30225" ? " variables" : "";
  const que = tipo === "MGG" ? `mayores gastos generales${variables}` : "mayores costos directos";
  return `Valorización de ${que}${n === null ? "" : ` N° ${n}`}`;
}

// ——— Reajuste ———

type Reajuste = Pick<ValorizacionMayor, "reajuste" | "kPago" | "perPago" | "comprobantes"> & {
  /**
   * The note does not form part of the valuation. It is separated later and fed into the state
   * text.
   */
  nota: string;
};

const OTRO_CRITERIO =
  "en Proyecto («Reajuste de los mayores gastos generales y costos directos acreditados»)";
const registrarIndice = (per: number, mes: string | null): string =>
  `: en Reajuste → Índices, registre en el período ${per} el índice publicado de ${mesTexto(mes)} de cada monomio de la fórmula del contrato`;

/**
 * Serves two different cases: a zero when nothing has to be adjusted and a null when data is
 * missing. The vouchers are still listed, without K or factor, so that the detail can be shown.
 */
const sinReajuste = (d: Documento, reajuste: number | null, nota: string): Reajuste => ({
  reajuste,
  kPago: null,
  perPago: null,
  comprobantes: d.gastos.map(gasto => ({
    ...gasto,
    mes: mesDe(gasto.fecha),
    kGasto: null,
    perGasto: null,
    factor: null,
    reajuste: null,
    est: "OK",
  })),
  nota,
});

/**
 * What both ways of adjusting receive, so that they share a signature and can be swapped according
 * to the criterion.
 */
interface DelPeriodo {
  proyecto: Proyecto;
  resultado: ResultadoMotor;
  mesPago: string | null;
  esProvisional(per: number | null): boolean;
}

const citaRegularizacion = (proyecto: Proyecto): string => cita(proyecto, "RLGCP 209.2", "RLCE 38.3");

function conKDelPeriodo(d: Documento, { proyecto, resultado, esProvisional }: DelPeriodo): Reajuste {
  // The caller has already ruled out a null period and a null amount.
  const per = d.per!;
  // Periods start at 1 and the array at 0, so period 2 reads position 1.
  const k = numero(resultado.reajuste.k.p[per - 1]);
  const base = sinReajuste(d, null, `Falta: K del período ${per} (registre sus índices en Reajuste)`);
  if (k === null) return { ...base, perPago: per };
  const nota = esProvisional(per)
    ? `Aviso: el K del período ${per} es provisional; el reajuste se regulariza con el índice definitivo (${citaRegularizacion(proyecto)})`
    : "";
  // For 1000.00 and a K of 1.038 the result is 1000 × 0.038 = 38.00. It is applied to the whole
  // amount, so the vouchers keep no factor of their own.
  return { ...base, kPago: k, perPago: per, reajuste: importeVisible(d.monto! * (k - 1)), nota };
}

/** Cada comprobante, desde el mes del gasto hasta el del pago. */
function conKDelGasto(d: Documento, delPeriodo: DelPeriodo): Reajuste {
  const { proyecto, resultado, mesPago, esProvisional } = delPeriodo;
  // A document with an amount but no vouchers has no month to start from. The adjustment is left
  // as missing instead of zero, so that the total is not paid short without notice.
  if (d.gastos.length === 0)
    return sinReajuste(d, null, "Falta: comprobantes con fecha para reajustar desde el mes del gasto");
  const pago = kDelMes(resultado, proyecto, mesPago);
  // A K of zero is treated like a missing one; otherwise the factor would be 0 and the adjustment
  // would cancel the whole amount.
  if (!pago.k) {
    const como =
      pago.per === null
        ? `: ese mes queda fuera de los 60 períodos de la obra; elija otro criterio ${OTRO_CRITERIO}`
        : registrarIndice(pago.per, mesPago);
    const nota = `Falta: K del mes de pago (${mesTexto(mesPago)})${como}`;
    return { ...sinReajuste(d, null, nota), perPago: pago.per };
  }
  const comprobantes = d.gastos.map(gasto =>
    reajustarGasto(gasto, pago.k!, kDelMes(resultado, proyecto, mesDe(gasto.fecha))),
  );
  const comun = { kPago: pago.k, perPago: pago.per, comprobantes };
  // One voucher without K is enough to leave the whole adjustment as null, since a partial sum
  // would look complete. The other vouchers keep their own figures, and the note names the first
  // month that is missing.
  const sinK = comprobantes.find(c => c.reajuste === null);
  if (sinK) {
    const como =
      sinK.perGasto === null
        ? `: ese mes no tiene una fila de índices en la obra (en la versión de cálculo 2, la fila del período n lleva el índice del mes n + 1): ese comprobante no se reajusta con este criterio; elija otro ${OTRO_CRITERIO}`
        : registrarIndice(sinK.perGasto, sinK.mes);
    return { ...comun, reajuste: null, nota: `Falta: K del mes del gasto (${mesTexto(sinK.mes)})${como}` };
  }
  // A provisional index at either end of the calculation, payment or expense, makes the result
  // provisional.
  const provisional = esProvisional(pago.per) || comprobantes.some(c => esProvisional(c.perGasto));
  return {
    ...comun,
    reajuste: importeVisible(comprobantes.reduce((suma, c) => suma + c.reajuste!, 0)),
    nota: provisional
      ? `Aviso: hay índices provisionales; el reajuste se regulariza con los definitivos (${citaRegularizacion(proyecto)})`
      : "",
  };
}

function reajustarGasto(
  gasto: Documento["gastos"][number],
  kPago: number,
  { k, per }: KDelMes,
): ComprobanteValorizado {
  const mes = mesDe(gasto.fecha);
  const comun = { ...gasto, mes, kGasto: k, perGasto: per };
  // K is the divisor, so null, zero and negative values are stopped before dividing.
  if (!k || k < 0) return { ...comun, factor: null, reajuste: null, est: `Falta: K de ${mesTexto(mes)}` };
  const factor = kPago / k;
  // For 100.00 with K 1.057 at payment and 1.038 at the expense, the factor is 1.0183… and the
  // adjustment 1.83. Each voucher is rounded here and the sum is made from rounded values, so the
  // printed detail adds up to the total.
  return { ...comun, factor, reajuste: importeVisible(gasto.base * (factor - 1)), est: "OK" };
}

// ——— Valorizar ———

const SIN_CONTRATO = "Aviso: el contrato no tiene reajuste (Proyecto → Reajuste = No): no se reajusta";

function valorizar(
  sesion: Lectura,
  r: ResultadoMotor,
  { gastos, ...d }: Documento,
  n: number | null,
): ValorizacionMayor {
  // The vouchers travel apart from the other fields so that the raw list is not copied into the
  // returned valuation; the adjusted list takes its place.
  const documento = { gastos, ...d };
  // The project is taken as it applies to the document's period, and the criterion, the IGV and
  // the regime all come from it. Using today's project could change a valuation of an earlier
  // period.
  const proyecto = proyectoEnPeriodo(sesion, d.per);
  const criterio = criterioReajusteMayores(proyecto);
  const tasaIgv = numero(proyecto.igv) ?? 0;
  const mes = d.per === null ? null : mesDelPeriodo(proyecto, d.per);
  // A valuation is paid in the month after its period: that of April uses the K of May as the K of
  // payment.
  const mesPago = mesSiguiente(mes);
  const reajustar = (): Reajuste => {
    const seReajusta = criterio.clave === "kmes" || criterio.clave === "kgasto";
    // These cases give zero without a note, because the state already explains a missing period or
    // amount and a criterion without adjustment needs no warning.
    if (d.monto === null || d.per === null || !seReajusta) return sinReajuste(documento, 0, "");
    // Here a criterion was chosen but the contract has no adjustment, so the zero carries a
    // warning.
    if (proyecto.reaj !== "Sí") return sinReajuste(documento, 0, SIN_CONTRATO);
    const tipos = tiposDeIndice(sesion);
    return (criterio.clave === "kmes" ? conKDelPeriodo : conKDelGasto)(documento, {
      proyecto,
      resultado: resultadoConParametrosDelCierre(r, d.per),
      mesPago,
      esProvisional: per => per !== null && tipos.get(per) === "Provisional",
    });
  };
  const { nota, ...reajustado } = reajustar();
  const { reajuste } = reajustado;
  // With 100.00 and 1.83 the subtotal is 101.83, the IGV 18.33 and the total 120.16. Each step
  // rounds before the next one uses it, so the printed figures agree with each other.
  const sub = d.monto === null || reajuste === null ? null : importeVisible(d.monto + reajuste);
  const igv = sub === null ? null : importeVisible(sub * tasaIgv);
  const regimen = regimenDe(proyecto);
  // The document's own state is passed on just when it says that something is missing, must be
  // checked or is not due. Its mere warnings stay with the document and do not mark the valuation.
  return {
    ...d,
    ...reajustado,
    numero: n,
    titulo: tituloDe(d.tipo, regimen, n),
    mes,
    mesPago,
    criterio,
    inei: modoDeHoy(proyecto).inei,
    regimen,
    sub,
    tasaIgv,
    igv,
    tot: sub === null ? null : importeVisible(sub + igv!),
    est: observar([
      [d.estado !== "Aprobado", `Pendiente: se valoriza al aprobarse (${d.estado})`],
      [d.est.startsWith("Sin mayores"), d.est],
      [
        d.per === null,
        d.tipo === "MGG"
          ? "Falta: fecha de aprobación (la valorización va en el período en que se aprueba)"
          : "Falta: período de la valorización",
      ],
      [/^(Falta|Revisar)/.test(d.est), d.est],
      [nota, nota],
    ]),
  };
}

// ——— Regularizar ———

/** Un cierre dañado puede traer una valorización incompleta. */
const conK = ({ criterio, comprobantes, reajuste }: Partial<ValorizacionMayor>): boolean =>
  typeof reajuste === "number" &&
  Array.isArray(comprobantes) &&
  (criterio?.clave === "kmes" || criterio?.clave === "kgasto");

/** Una presentada, con los índices de hoy. */
const conIndicesDeHoy = (sesion: Lectura, r: ResultadoMotor, v: ValorizacionMayor): ValorizacionMayor =>
  valorizar(sesion, r, { ...v, est: "OK", gastos: v.comprobantes }, v.numero);

/**
 * Lo que los índices definitivos cambian del reajuste de las ya presentadas: una línea propia en el primer mes
 * abierto. La que guardó un cierre cuenta como pagada.
 */
function regularizaciones(
  sesion: Lectura,
  r: ResultadoMotor,
  guardadas: readonly ValorizacionMayor[],
): ValorizacionMayor[] {
  // The first open period is the one after the highest closed period, or period 1 when none is
  // closed.
  const per = Math.max(0, ...cierresCerrados(sesion).keys()) + 1;
  const proyecto = proyectoEnPeriodo(sesion, per);
  const tasaIgv = numero(proyecto.igv) ?? 0;
  const mes = mesDelPeriodo(proyecto, per);
  // Regularisation lines are not regularised again, and a line without number was not presented
  // for payment. Incomplete stored data is also left out, because recalculating it could fail.
  return guardadas
    .filter(v => !v.regulariza && v.numero !== null && conK(v))
    .flatMap(v => {
      const hoy = conIndicesDeHoy(sesion, r, v);
      // While an index is still provisional or missing the difference is not final, so no line is
      // created yet.
      if (hoy.est !== "OK") return [];
      // What was paid is the original adjustment plus the stored regularisations that point to the
      // same key. Without that second part, each new close would charge the same difference again.
      const pagado = guardadas.reduce(
        (suma, otra) => suma + (otra.regulariza === v.clave ? otra.reajuste! : 0),
        v.reajuste!,
      );
      // With 38 presented and 68 under the definitive K the line is 30. Once that line is stored,
      // 68 − 68 gives 0 and nothing more is added. The result can also be negative, which returns
      // part of what was paid.
      const reajuste = importeVisible(hoy.reajuste! - pagado);
      if (reajuste === 0) return [];
      const igv = importeVisible(reajuste * tasaIgv);
      // The recalculated line supplies the type, code and number. The period in the key keeps it
      // distinct from the original and from regularisations of other periods, and the zero amount
      // avoids counting the base twice.
      return {
        ...hoy,
        clave: `${v.clave}·${per}`,
        regulariza: v.clave,
        titulo: `Regularización del reajuste de la ${v.titulo.replace(/^V/, "v")}`,
        ...{ per, mes, mesPago: mesSiguiente(mes), comprobantes: [] },
        ...{ monto: 0, reajuste, sub: reajuste, tasaIgv, igv, tot: importeVisible(reajuste + igv) },
      };
    });
}

/** El aviso de que un K es provisional vale mientras lo sea. */
export const estadoDeHoy = (sesion: Lectura, r: ResultadoMotor, v: ValorizacionMayor): string =>
  conAviso(v.est) && conK(v) ? conIndicesDeHoy(sesion, r, v).est : v.est;

/** Las que un cierre guardó no se vuelven a calcular: valen como se presentaron. */
export const valorizacionesMayores = porEscritura(
  (sesion: Lectura, r: ResultadoMotor, hoy: string): readonly ValorizacionMayor[] => {
    // The stored lines are indexed by the same key that the documents carry, which is how a live
    // document finds its presented version.
    const guardadas = guardadosPorIdentidad<ValorizacionMayor>(sesion, "valorizaciones");
    const documentos = [...documentosMgg(sesion, r, hoy), ...documentosMcd(sesion, hoy)];
    const numeros = numerar(sesion, documentos, [...guardadas.values()]);
    // A stored line wins over a new calculation, so later edits to vouchers or indices do not
    // alter what was presented.
    const valorizadas = documentos.map(
      d => guardadas.get(d.clave) ?? valorizar(sesion, r, d, numeros.get(d.clave) ?? null),
    );
    // Stored lines whose document was deleted have to survive this step, and the regularisations
    // go last because they are calculated from the stored lines and not from the documents.
    return [
      ...conservarMayores(sesion, "valorizaciones", valorizadas),
      ...regularizaciones(sesion, r, [...guardadas.values()]),
    ];
  },
);

// ——— Resumen ———

const SUMAS = ["monto", "reajuste", "sub", "igv", "tot"] as const;
/**
 * Derived from the list above, so adding a field there extends both the type and the sums.
 */
export type TotalesMayores = { readonly [C in (typeof SUMAS)[number]]: number };

export interface ResumenMayores {
  valorizaciones: readonly ValorizacionMayor[];
  mgg: TotalesMayores;
  mcd: TotalesMayores;
  criterio: CriterioMayores;
}

/** Solo suman las numeradas. */
export function resumenMayores(sesion: Lectura, r: ResultadoMotor, hoy: string): ResumenMayores {
  const valorizaciones = valorizacionesMayores(sesion, r, hoy);
  const totales = (tipo: ValorizacionMayor["tipo"]) => {
    // Regularisations share the type and number of their original, so their difference enters the
    // same totals.
    const suyas = valorizaciones.filter(v => v.tipo === tipo && v.numero !== null);
    // A null counts as zero. A numbered valuation that still lacks its K therefore adds its base
    // amount but nothing to the adjustment, subtotal, IGV or total.
    return Object.fromEntries(
      SUMAS.map(campo => [campo, importeVisible(suyas.reduce((suma, v) => suma + (v[campo] ?? 0), 0))]),
    ) as TotalesMayores;
  };
  // The general criterion is that of the current project, while each valuation carries the one of
  // its own period; the two may differ.
  return {
    valorizaciones,
    mgg: totales("MGG"),
    mcd: totales("MCD"),
    criterio: criterioReajusteMayores(proyectoDe(sesion)),
  };
}

// ——— Textos ———

export const notaRegimen = (proyecto: ConRegimen): string =>
  cita(
    proyecto,
    "Se pagan los conceptos vinculados al período que originó la ampliación de plazo, acreditados por el contratista considerando el programa de ejecución (RLGCP 201.1); se presentan en las valorizaciones y contemplan el reconocimiento de reajustes (RLGCP 201.2).",
    "Aprobada la ampliación de plazo se formula una valorización de los mayores costos directos y mayores gastos generales variables; el supervisor o inspector la eleva a la entidad en 15 días y, aprobada, se paga en 30 días desde que la recibió el supervisor (RLCE 201.1). Las discrepancias se someten a la Junta de Resolución de Disputas o se resuelven en la liquidación, sin perjuicio del pago de la parte no controvertida (RLCE 201.2); desde el vencimiento del pago corren intereses legales (RLCE 201.3).",
    `${rotuloNoPublico(proyecto)}: los mayores gastos generales, los mayores costos directos y su reajuste se pagan según el contrato.`,
  );

/** Por qué un documento aprobado no se paga, sin repetir qué es. */
export const motivoSinMayores = (estado: string): string =>
  estado.replace(/^Sin mayores (gastos generales|costos directos):?\s*/, "") || "no corresponde reconocerlos";
