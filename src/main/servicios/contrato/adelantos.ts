// Cuánto se entregó de cada adelanto, cuánto falta amortizar y si respeta su tope y su garantía.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import { cita } from "@marevia/shared/norma/regimen";
import { f2 } from "@marevia/shared/texto/formato-num";
import { etiquetaImpuesto } from "@marevia/shared/texto/internacional";
import { type Lectura, numero, type Proyecto, proyectoDe, texto } from "../filas";
import { detalleExceso, excesoTopeMonomioMateriales } from "./adelantos-monomio";
import { type Adelantos, esDisenoYObra, excede, sumaDeAdelantos } from "./adelantos-topes";
import { coberturaAdelantos } from "./garantias-adelantos";
import { conFalta, observar, porEscritura } from "./observar";
import { TIPOS_ADELANTO, type TipoAdelanto } from "./tipos-adelanto";

/**
 * One row per type of advance. Null and zero differ here: null means the figure is not known or
 * does not exist.
 */
export interface SaldoAdelanto extends Pick<TipoAdelanto, "tipo"> {
  /** Registros del adelanto. */
  n: number;
  /** Sin IGV: el del registro o, sin él, el de Proyecto. */
  monto: number;
  /**
   * What Proyecto holds, kept apart from the amount so that a mismatch with the register can be
   * shown.
   */
  proyecto: number | null;
  /** Hasta el corte. */
  amortizado: number;
  /**
   * Amount minus amortised. It is not held at zero, so it turns negative if more was amortised
   * than delivered.
   */
  saldo: number;
  /**
   * Null when the original contract amount is not known; the cap is then not checked.
   */
  tope: number | null;
  exigido: number | null;
  /** Lo que suman sus garantías vigentes; null si no hay ninguna. */
  garantia: number | null;
  garantias: number;
  vence: string | null;
  estMonto: string;
  estGarantia: string;
  est: string;
}

/**
 * Adds one amortisation column over the periods up to and including the given one. Empty cells
 * count as zero, and rounding happens once, on the sum. With 40 in period 1 and 9 in period 2,
 * asking up to 1 gives 40.
 */
export const amortizadoHasta = (
  { calendario }: ResultadoMotor,
  columna: TipoAdelanto["amort"],
  hasta: number,
): number =>
  importeVisible(
    calendario.reduce((suma, fila) => (fila.per <= hasta ? suma + (numero(fila[columna]) ?? 0) : suma), 0),
  );

/**
 * The total is what the register adds up to, zero when empty; the amount falls back to Proyecto in
 * that case. The mismatch check needs the first, the cap check the second.
 */
interface Montos {
  total: number;
  monto: number;
  enProyecto: number | null;
  tope: number | null;
}

/**
 * Pairs each condition with its message and lets observar build the text, which reads "OK" when no
 * condition holds.
 */
function estadoDelMonto(
  { tipo, tope: parte }: TipoAdelanto,
  filas: Adelantos,
  { total, monto, enProyecto, tope }: Montos,
  proyecto: Proyecto,
  exceso: ReturnType<typeof excesoTopeMonomioMateriales>,
): string {
  const conDiseno = esDisenoYObra(proyecto);
  const deMateriales = tipo === "Materiales";
  // El índice del primer pago es el del monomio.
  const primero = proyecto.fecha_ad_mat ?? filas.map(({ fecha }) => texto(fecha)).sort()[0];
  const bloquea = deMateriales && !conDiseno ? "; no se aplica a Proyecto y no deja cerrar el período" : "";
  // The mismatch is checked only when there are payments, so an advance entered just in Proyecto
  // raises no notice. For materials, a missing index is accepted on payments dated as the first
  // one: with payments on 10 February and 10 March, only the March one needs its own.
  return observar([
    [
      filas.length > 0 && enProyecto !== total,
      `Revisar: el registro suma ${f2(total)} y Proyecto tiene ${f2(enProyecto)}; use «Aplicar a Proyecto»`,
    ],
    [
      tope !== null && excede(monto, tope),
      `Revisar: supera el ${parte * 100} % del contrato original sin ${etiquetaImpuesto()} (${f2(tope)})${conDiseno ? "; en diseño y construcción la base es la obra del expediente aprobado" : ""} (${cita(proyecto, "RLGCP 178.3 b", "RLCE 180")})${bloquea}`,
    ],
    [
      deMateriales && filas.length > 1 && filas.some(({ iam, fecha }) => !iam && fecha !== primero),
      "Revisar: registre el índice del elemento a la fecha de pago (Ima) de cada adelanto para materiales (D.S. 011-79-VC 7 D c); «Completar índices» lo llena desde la biblioteca",
    ],
    [
      exceso,
      exceso
        ? `Revisar: supera el tope máximo del monomio ${exceso.mono} (${detalleExceso(exceso, "solicitado")})`
        : "",
    ],
  ]);
}

/** Un monto por revisar calla el aviso de la garantía, pero no lo que también hay que revisar de ella. */
function estadoConjunto(estMonto: string, estGarantia: string): string {
  if (estMonto === "OK") return estGarantia;
  // A guarantee status that needs no attention is dropped, so the notice about the amount stands
  // alone.
  return conFalta(estGarantia) ? `${estMonto} · ${estGarantia}` : estMonto;
}

/** En el orden de los tipos de adelanto. */
export const saldosAdelantos = porEscritura(
  (sesion: Lectura, r: ResultadoMotor, hoy: string): readonly SaldoAdelanto[] => {
    const proyecto: Proyecto = proyectoDe(sesion) ?? {};
    const registro = sesion.db.listado("adelantos");
    // Without a closing period the cut is 0, and no period numbered from 1 counts as amortised.
    const corte = numero(r.cierre.periodo) ?? 0;
    const original = numero(r.presupuesto.original.sub);
    // Read below by position, so it has to come in the same order as TIPOS_ADELANTO.
    const coberturas = coberturaAdelantos(sesion, r, hoy);
    return TIPOS_ADELANTO.map((tipo, i) => {
      const filas = registro.filter(fila => fila.tipo === tipo.tipo);
      const total = sumaDeAdelantos(filas);
      const enProyecto = numero(proyecto[tipo.campo]);
      // The register rules as soon as it has one payment, even if Proyecto says otherwise.
      const monto = filas.length > 0 ? total : (enProyecto ?? 0);
      // For example, 20 % of an original contract of 1,000,000 is 200,000.
      const tope = original === null ? null : importeVisible(original * tipo.tope);
      const amortizado = amortizadoHasta(r, tipo.amort, corte);
      const { exigido, cubierto, garantias, vence, est: estGarantia } = coberturas[i]!;
      const exceso =
        tipo.tipo === "Materiales" ? excesoTopeMonomioMateriales(sesion, r, filas, proyecto) : null;
      const montos = { total, monto, enProyecto, tope };
      const estMonto = estadoDelMonto(tipo, filas, montos, proyecto, exceso);
      // The guaranteed sum is null when there are no guarantees in the list, which keeps "none"
      // apart from guarantees that cover zero.
      return {
        ...{ tipo: tipo.tipo, n: filas.length, monto, proyecto: enProyecto, amortizado, tope },
        saldo: importeVisible(monto - amortizado),
        exigido,
        garantia: garantias.length > 0 ? cubierto : null,
        garantias: garantias.length,
        vence,
        estMonto,
        estGarantia,
        est: estadoConjunto(estMonto, estGarantia),
      };
    });
  },
);
