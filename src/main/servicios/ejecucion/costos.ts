// Lo que la obra cuesta frente a lo que valoriza, y lo cobrado frente a lo que se debía pagar.
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { r2 } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { diasEntre, fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2 } from "@marevia/shared/texto/formato-num";
import type { ObraSesion } from "../../db/sesion";
import { enDias } from "../contrato/observar";
import { deCodigo, leerProyecto, numero, texto } from "../filas";
import { periodoDeLaObra } from "../horizonte";
import { type ItemControl, informar, revisar } from "../item-control";
import { cierresCerrados } from "../periodos-cerrados";
import { estadoValorizaciones, pagoDelPeriodo } from "./valorizacion-tramite";

/** Lo demás cuenta solo en el costo total. */
const DIRECTOS = new Set(["Material", "Mano de obra", "Equipo", "Subcontrato"]);

export interface IndicadoresCosto {
  /**
   * Null when no cut-off period applies; the figures then cover all periods.
   */
  corte: number | null;
  cdValorizado: number;
  costoDirecto: number;
  costoTotal: number;
  /** Costo directo valorizado sobre el real; null mientras no haya costos directos. */
  cpiDirecto: number | null;
  valorizado: number;
  resultado: number;
  /** Cuántos son ajustes posteriores al cierre de su período. */
  posteriores: number;
}

/**
 * Rounds the finished sum once, so the cents lost on single rows do not pile up.
 */
const sumar = <F>(filas: readonly F[], monto: (fila: F) => number): number =>
  r2(filas.reduce((suma, fila) => suma + monto(fila), 0));
const o0 = (valor: unknown): number => numero(valor) ?? 0;

/**
 * Adds v, reaj and rreg and takes off the four deductions; an empty field counts as zero. With v
 * 130, reaj 5 and ddir 2 it gives 133.
 */
const valorizado = (c: FilaCalendario): number =>
  o0(c.v) + o0(c.reaj) - o0(c.ddir) - o0(c.dmat) - o0(c.dav) - o0(c.dr) + o0(c.rreg);

/**
 * Period and state of a cost come from the engine's result, while amount, type and mark come from
 * the session; the two are joined by id. A cost missing from the result is therefore left out of
 * all the sums.
 */
export function indicadoresCosto(sesion: ObraSesion, r: ResultadoMotor): IndicadoresCosto {
  const corte = periodoDeLaObra(r, r.config.corte);
  const hasta = (per: number) => corte === null || per <= corte;
  // A los demás les falta un dato, y su fila lo dice.
  const completos = new Set(
    r.costos.filter(({ per, est }) => est === "OK" && hasta(Number(per))).map(({ id }) => id),
  );
  const costos = sesion.db.listado("costos").filter(({ id }) => completos.has(id));
  const calendario = r.calendario.filter(({ per }) => hasta(per));
  const importe = (costo: { importe: number | null }) => costo.importe ?? 0;
  const costoDirecto = sumar(
    costos.filter(({ tipo }) => DIRECTOS.has(texto(tipo))),
    importe,
  );
  // Takes costs of any type, so it differs from the direct cost by what DIRECTOS does not name.
  const costoTotal = sumar(costos, importe);
  const cdValorizado = sumar(calendario, ({ cde }) => o0(cde));
  const total = sumar(calendario, valorizado);
  // The ratio needs a direct cost above zero: returns can bring the sum to zero or below, where
  // dividing would fail or mean nothing.
  return {
    corte,
    cdValorizado,
    costoDirecto,
    costoTotal,
    cpiDirecto: costoDirecto > 0 ? Math.round((cdValorizado / costoDirecto) * 1000) / 1000 : null,
    valorizado: total,
    resultado: r2(total - costoTotal),
    posteriores: costos.filter(({ posterior }) => posterior === "Sí").length,
  };
}

// ——— Cobros ———

export interface FilaConciliacion {
  per: number;
  mes: string;
  /** Lo que se debía depositar. */
  esperado: number | null;
  cobrado: number;
  detraccion: number;
  /**
   * Positive while money is still owed, negative when more came in than expected.
   */
  diferencia: number | null;
  /** Fecha del último abono. */
  pagado: string | null;
  vence: string | null;
  /**
   * Days past the due date; null, not zero, when there is no delay.
   */
  atraso: number | null;
  estado: string;
}

type Cobro = Readonly<Fila<"cobros">>;
const MEDIO_CENTIMO = 0.005;
/**
 * Cuts to the day, drops empty dates and sorts upwards, so callers take the first as the earliest
 * and the last as the latest.
 */
const fechas = (cobros: readonly Cobro[], campo: "fecha" | "vence"): string[] =>
  cobros
    .map(cobro => texto(cobro[campo]).slice(0, 10))
    .filter(Boolean)
    .sort();

/**
 * Builds one row per period that is closed or has a confirmed collection. Drafts are dropped
 * first, so a draft alone does not make an open period appear.
 */
export function conciliacionCobros(sesion: ObraSesion, r: ResultadoMotor, hoy: string): FilaConciliacion[] {
  const limites = new Map(estadoValorizaciones(sesion, r, hoy).map(({ per, limPago }) => [per, limPago]));
  const cerrados = cierresCerrados(sesion);
  const todos = sesion.db.listado("cobros");
  return r.calendario.flatMap(fila => {
    const { per, mes } = fila;
    const cobros = deCodigo(todos, "per", per).filter(({ estado }) => texto(estado) === "Confirmado");
    if (!cerrados.has(per) && cobros.length === 0) return [];
    const { esperado, cobrado, detraccion, diferencia } = pagoDelPeriodo(fila, cobros);
    const abonos = cobros.filter(({ concepto }) => texto(concepto) === "Valorización");
    const pagado = fechas(abonos, "fecha").at(-1) ?? null;
    // The due date may come from a confirmed collection of any concept, the earliest winning;
    // failing that, the payment limit of the valuation is used.
    const vence = fechas(cobros, "vence")[0] ?? (limites.get(per) || null);
    // Delay is measured to the last payment of the valuation, or to today if there is none and
    // something is still owed. Paid on 2026-05-10 and due on 2026-04-30 gives 10 days.
    const referencia = pagado ?? ((diferencia ?? 0) > MEDIO_CENTIMO ? hoy : null);
    const atraso = vence && referencia && referencia > vence ? diasEntre(vence, referencia) : null;
    const conciliada = { per, mes, esperado, cobrado, detraccion, diferencia, pagado, vence, atraso };
    return [{ ...conciliada, estado: estadoDe(conciliada, hoy) }];
  });
}

/**
 * The order of the questions matters, since a month can meet several of them; the first that holds
 * decides.
 */
function estadoDe(
  { esperado, diferencia, cobrado, vence, atraso }: Omit<FilaConciliacion, "estado">,
  hoy: string,
): string {
  if (esperado === null || diferencia === null) return "Sin valorización";
  // Half a cent of tolerance keeps a leftover of decimal arithmetic from reading as a debt.
  if (Math.abs(diferencia) <= MEDIO_CENTIMO)
    return atraso === null ? "Pagado" : `Pagado con ${enDias(atraso)} de atraso`;
  // Un mes que solo corrige a otro no se cobra: su importe se descuenta de los demás.
  if (esperado < 0 && cobrado === 0) return "Por descontar";
  // Has to follow the negative month above: with -717.18 expected and nothing collected the
  // difference is also below zero, and it would pass for an excess.
  if (diferencia < 0) return "Cobrado de más";
  if (cobrado !== 0) return "Pago parcial";
  return vence !== null && hoy > vence ? "Vencido" : "Por cobrar";
}

// ——— Comprobaciones ———

export function controlesCostosCobros(sesion: ObraSesion, r: ResultadoMotor, hoy: string): ItemControl[] {
  // Two states are reported: an excess asks for a check, an overdue month is just informed. The
  // rest give an empty list, which flatMap removes.
  const filas = conciliacionCobros(sesion, r, hoy).flatMap(
    ({ per, mes, estado, cobrado, esperado, diferencia, vence }) => {
      const nombre = `Valorización ${per} (${mes})`;
      if (estado === "Cobrado de más")
        return revisar(
          `${nombre}: lo cobrado (${f2(cobrado)}) supera el abono esperado (${f2(esperado)})`,
          cobrado,
          esperado,
          "Cobros",
        );
      return estado === "Vencido"
        ? informar(`${nombre}: vencida el ${fechaPe(vence)} sin cobro registrado`, diferencia, 0, "Cobros")
        : [];
    },
  );
  if (leerProyecto(sesion).txt("ret_igv") === "Sí" && r.calendario.some(({ detr }) => o0(detr) > 0))
    filas.push(
      informar(
        "El cliente es agente de retención del IGV, pero las valorizaciones con detracción no tienen retención (las operaciones sujetas al SPOT se excluyen)",
        "Con detracción",
        "—",
        "Proyecto",
      ),
    );
  const { corte, cpiDirecto } = indicadoresCosto(sesion, r);
  // Null means there are no direct costs to compare and must not be read as a poor ratio. At 0.95
  // the notice shows 0.950; at exactly 1 there is none.
  if (cpiDirecto !== null && cpiDirecto < 1)
    filas.push(
      informar(
        `CPI directo al período ${corte ?? "—"}: ${cpiDirecto.toFixed(3)} (el costo directo real supera el costo directo valorizado)`,
        cpiDirecto,
        "≥ 1",
        "Costos",
      ),
    );
  return filas;
}
