// Los mayores costos directos de una ampliación, acreditados con comprobantes.
import { importeVisible } from "@marevia/shared/base/centimos";
import { cita } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { deCodigo, type Lectura, leerProyecto, numero, texto } from "../filas";
import { ampliacionDe, estadoAmpliaciones } from "./ampliaciones-plazos";
import { APROBADAS } from "./ampliaciones-tramite";
import { conNumeroAjeno, conservarMayores, numeroAjeno, proyectoEnPeriodo } from "./mayores-cierre";
import { dia, observar, porEscritura } from "./observar";

interface ComprobanteMcd {
  id: string;
  /**
   * Holds the code of the MCD document, not its row id, since comprobantesDe joins both tables
   * through that code.
   */
  mcd: string;
  /** Fecha ISO o vacía. */
  fecha: string;
  doc: string;
  /**
   * Null when no amount was entered. Such a receipt gets "Falta: importe", so it is not added to
   * the credited total.
   */
  monto: number | null;
  est: string;
}

export interface McdCalculado {
  id: string;
  cod: string;
  amp: string;
  concepto: string;
  estado: string;
  per: number | null;
  /** El monto que escribió el usuario. */
  registrado: number | null;
  /** Null si el documento no tiene comprobantes. */
  acreditado: number | null;
  /** Lo que se valoriza: siempre lo acreditado. */
  monto: number | null;
  tasaIgv: number;
  igv: number | null;
  est: string;
  comprobantes: readonly ComprobanteMcd[];
}

/**
 * Builds the receipts of one document and marks those dated outside the cause of its extension.
 * When no extension row matches amp, causales is empty and the period check is skipped, so a
 * complete receipt still counts.
 */
function comprobantesDe({ db }: Lectura, cod: string, amp: string): ComprobanteMcd[] {
  const causales = deCodigo(db.listado("ampliaciones"), "cod", amp);
  // ISO dates compare correctly as text, and both end days are included. An empty f_fin falls back
  // to fecha itself, which leaves the period open: with f_ini 2026-03-01 and no end, a receipt of
  // 2026-07-15 is inside. Fitting one of several rows with the same code is enough.
  const esDe = (fecha: string) => (causal: (typeof causales)[number]) =>
    fecha >= dia(causal.f_ini) && fecha <= (dia(causal.f_fin) || fecha);
  return deCodigo(db.listado("mcd_comprobantes"), "mcd", cod).map(fila => {
    const [fecha, doc, monto] = [dia(fila.fecha), texto(fila.doc), numero(fila.monto)];
    const est = observar([
      [monto === null, "Falta: importe"],
      [!fecha, "Falta: fecha"],
      [!doc, "Falta: N° del comprobante"],
      [
        causales.length > 0 && !causales.some(esDe(fecha)),
        "Observado: fuera del período de la causal (no suma)",
      ],
    ]);
    return { id: fila.id, mcd: texto(fila.mcd), fecha, doc, monto, est };
  });
}

function calcularMcd(sesion: Lectura, hoy: string): readonly McdCalculado[] {
  const { proyecto } = leerProyecto(sesion);
  const ampliaciones = estadoAmpliaciones(sesion, hoy);
  const ajenos = conNumeroAjeno(sesion, "mcd");
  const calculados = sesion.db.listado("mcd").map((fila): McdCalculado => {
    const [cod, amp, concepto] = [texto(fila.cod), texto(fila.ampliacion), texto(fila.concepto)];
    const [per, registrado, estado] = [numero(fila.per), numero(fila.monto), fila.estado || "Borrador"];
    const ampliacion = ampliacionDe(ampliaciones, amp);
    const ajeno = ajenos.has(fila.id);
    // A document whose number belongs to another one gets no receipts, because they are found by
    // code and would otherwise be paid twice.
    const comprobantes = ajeno ? [] : comprobantesDe(sesion, cod, amp);
    const validos = comprobantes.reduce((suma, c) => suma + (c.est === "OK" ? c.monto! : 0), 0);
    // No receipts gives null, meaning nothing to value yet, while receipts of which none is valid
    // give 0. Callers need that difference, so don't merge the two.
    const acreditado = comprobantes.length === 0 ? null : importeVisible(validos);
    // The rate comes from the project as it applies to the period of the document, and a missing
    // rate counts as 0.
    const tasaIgv = numero(proyectoEnPeriodo(sesion, per).igv) ?? 0;
    // Half a cent of tolerance absorbs floating-point noise: 100.00 against 100.01 differs, 100.00
    // against 100.004 does not.
    const difiere = registrado !== null && acreditado !== null && Math.abs(registrado - acreditado) > 0.005;
    const est = observar([
      [!cod, "Falta: N° del documento (MCD-01)"],
      [ajeno, numeroAjeno(cod)],
      [!amp, "Revisar: indique la ampliación (AP) que origina los mayores costos directos"],
      [!ampliacion, `Revisar: ${amp} no está registrada en Ampliaciones de plazo`],
      [
        !APROBADAS.includes(ampliacion?.estado ?? ""),
        "Revisar: sin ampliación aprobada no hay mayores costos directos",
      ],
      [!concepto, "Falta: concepto"],
      [
        acreditado === null,
        `Falta: comprobantes de los costos directos acreditados (${cita(proyecto, "RLGCP 201.1", "RLCE 199.2", "según el contrato")})`,
      ],
      [comprobantes.some(c => c.est.startsWith("Falta")), "Revisar: comprobantes incompletos"],
      [
        difiere,
        `Revisar: el monto registrado (${f2(registrado)}) no es el acreditado con los comprobantes (${f2(acreditado)}); se valoriza el acreditado`,
      ],
      [estado === "Aprobado" && per === null, "Falta: período de la valorización"],
      [
        comprobantes.some(c => c.est.startsWith("Observado")),
        "Aviso: hay comprobantes fuera del período de la causal que no suman",
      ],
    ]);
    // The typed amount only feeds the warning above. Tax follows the credited amount and stays
    // null with it; 150 at 0.18 gives 27.
    return {
      id: fila.id,
      cod,
      amp,
      concepto,
      estado,
      per,
      registrado,
      acreditado,
      monto: acreditado,
      tasaIgv,
      igv: acreditado === null ? null : importeVisible(acreditado * tasaIgv),
      est,
      comprobantes,
    };
  });
  return conservarMayores(sesion, "mcd", calculados);
}

/** En el orden de su tabla; lo que registró un período cerrado sale como se registró. */
export const calculoMcd = porEscritura(calcularMcd);
