// Los mayores gastos generales: cuánto corresponde a cada documento según la regla de su régimen.
import { gastosGenerales } from "@marevia/engine/compute/gastos-generales";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { importeVisible } from "@marevia/shared/base/centimos";
import type { Fila } from "@marevia/shared/catalogo";
import { periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { diasEntre } from "@marevia/shared/norma/plazos-habiles";
import { clave, deCodigo, type Lectura, leer, leerProyecto, numero, texto } from "../filas";
import {
  ampliacionDe,
  type EstadoAmpliacion,
  estadoAmpliaciones,
  estadoSuspensiones,
  suspensionDe,
} from "./ampliaciones-plazos";
import { claveDePlazos } from "./ampliaciones-tramite";
import { conNumeroAjeno, conservarMayores, proyectoEnPeriodo } from "./mayores-cierre";
import { intervencionDe, pierdeMggPorIntervencion, textoIntervencion } from "./mayores-reglas";
import { estadoDeMgg, FUERA_DEL_PERIODO, razonDeAcreditar } from "./mgg-observaciones";
import { dia, porEscritura } from "./observar";
import type { EstadoSuspension } from "./suspensiones";

type FilaComprobante = Readonly<Fila<"mgg_comprobantes">>;
type Documento = Readonly<Fila<"mgg">>;

/** Lo que se imprime de cada uno va con él: un cierre lo guarda como se presentó. Los primeros no lo guardaban. */
const IMPRESOS = ["tipo", "numero", "emisor", "fecha", "concepto", "importe", "pct"] as const;
const DEL_DOCUMENTO = ["origen", "desde", "hasta", "ip_mes", "io_mes", "enlace"] as const;

interface ComprobanteMgg extends Partial<Pick<FilaComprobante, (typeof IMPRESOS)[number]>> {
  id: string;
  /**
   * The amount after applying pct. It is filled in even for receipts that don't count, so totals
   * must check est as well.
   */
  reconocido: number | null;
  est: string;
}

/**
 * Copies just the named fields, so other columns of the row don't leak into the result that a
 * closing may store.
 */
const solo = <F extends object, C extends keyof F>(fila: F, campos: readonly C[]) =>
  Object.fromEntries(campos.map(campo => [campo, fila[campo]])) as Pick<F, C>;

export interface MggCalculado extends Partial<Pick<Documento, (typeof DEL_DOCUMENTO)[number]>> {
  id: string;
  cod: string;
  amp: string;
  metodo: string;
  dias: number | null;
  /** Gastos generales variables de la oferta. */
  ggv: number | null;
  plazoOrig: number | null;
  /** Ip ÷ Io, sin redondear. */
  factor: number | null;
  /** Gasto general variable diario. */
  ggvd: number | null;
  /**
   * Daily rate times days, worked out whatever the method is; it becomes the amount only when the
   * method is not "Acreditación".
   */
  referencia: number | null;
  /** Null si el documento no tiene comprobantes. */
  acreditado: number | null;
  /** Sin IGV. */
  monto: number | null;
  tasaIgv: number;
  igv: number | null;
  est: string;
  comprobantes: readonly ComprobanteMgg[];
}

export const esAcreditacion = (metodo: string): boolean => metodo.startsWith("Acreditación");
const POR_AMPLIACION = "Ampliación de plazo";
/**
 * A document without an origin is treated as one for an extension of time.
 */
const origenDe = ({ origen }: Pick<Documento, "origen">): string => texto(origen) || POR_AMPLIACION;
export const esDeAmpliacion = (fila: Pick<Documento, "origen">): boolean => origenDe(fila) === POR_AMPLIACION;
const porSuspension = (origen: string): boolean => origen.startsWith("Suspensión");

// ——— Índices ———

const CAMBIO_DE_BASE = "202601";
/**
 * Turns "2026-03" into "202603", which can be compared as text with CAMBIO_DE_BASE.
 */
const mesSeguido = (mes: unknown): string => texto(mes).replace("-", "");

/** Ip ÷ Io, con el empalme de diciembre de 2025 cuando la base del índice cambió entre los dos meses. */
export function factorIpc(fila: Documento): number | null {
  const { ip, io, enlace } = fila;
  // Missing, zero or negative indices give null, which also prevents a division by zero.
  if (!((numero(ip) ?? 0) > 0 && (numero(io) ?? 0) > 0)) return null;
  const [desde, hasta] = [mesSeguido(fila.io_mes), mesSeguido(fila.ip_mes)];
  const seisCifras = /^\d{6}$/.test(desde) && /^\d{6}$/.test(hasta);
  // The plain ratio holds when both months are on the same side of the change of base, and also
  // when either month is not six digits. November 2025 to March 2026 straddles it and goes on to
  // the splice.
  if (!seisCifras || desde >= CAMBIO_DE_BASE || hasta < CAMBIO_DE_BASE) return ip! / io!;
  return (numero(enlace) ?? 0) > 0 ? ip! / ((io! * 100) / enlace!) : null;
}

// ——— Gastos generales variables de un desagregado ———

function variablesDelDesagregado(sesion: Lectura, r: ResultadoMotor | undefined): number | null {
  // The engine result wins when its status is OK; otherwise the breakdown is calculated here, and
  // only if the project uses that mode and has lines.
  if (r?.gastosGenerales?.estado === "OK") return r.gastosGenerales.variables;
  const { txt, num, monto } = leerProyecto(sesion);
  const lineas = sesion.db.listado("gg_desagregado");
  if (txt("gg_modo") !== "Desagregado" || lineas.length === 0) return null;
  const utilidad = num("oferta_ut") ?? monto("ut");
  const plazo = num("plazo_orig") ?? num("plazo");
  const calculado = gastosGenerales(lineas, costoDirectoBase(sesion, r), utilidad, monto("igv"), plazo);
  return calculado.estado === "OK" ? calculado.variables : null;
}

function costoDirectoBase({ db }: Lectura, r: ResultadoMotor | undefined): number {
  // Direct cost comes from contract lines that are neither drafts nor additional work. Each line
  // is rounded before adding, so rounding only the total could give another figure. Without such
  // lines the engine's original budget is used, then the estimated one, then 0.
  const base = db
    .listado("contrato")
    .filter(({ estado, origen }) => estado !== "Borrador" && origen !== "Adicional");
  if (base.length > 0)
    return base.reduce((suma, { cbase, pu }) => suma + importeVisible((cbase ?? 0) * (pu ?? 0)), 0);
  return numero(r?.presupuesto.original.cd) ?? numero(r?.presupuesto.estimado.cd) ?? 0;
}

// ——— Comprobantes ———

function leerComprobantes(filas: readonly FilaComprobante[], desde: string, hasta: string): ComprobanteMgg[] {
  return filas.map(fila => {
    const { num, txt } = leer<"mgg_comprobantes">(fila);
    const [importe, fecha] = [num("importe"), dia(fila.fecha)];
    // An empty bound leaves that side open, and both end dates are inside.
    const fuera = (desde !== "" && fecha < desde) || (hasta !== "" && fecha > hasta);
    // The missing date has to be tested before fuera: an empty text sorts before any start date,
    // so it would otherwise be reported as out of period.
    const est =
      importe === null
        ? "Falta: importe"
        : !fecha
          ? "Falta: fecha"
          : fuera
            ? FUERA_DEL_PERIODO
            : txt("concepto")
              ? "OK"
              : "Falta: concepto";
    // Without pct the whole amount is recognised; with 0.5, a receipt of 100 contributes 50.
    const reconocido = importe === null ? null : importeVisible(importe * (num("pct") ?? 1));
    return { ...solo(fila, IMPRESOS), id: fila.id, reconocido, est };
  });
}

// ——— De qué ampliación o suspensión es cada documento ———

interface Vinculo {
  fila: Documento;
  origen: string;
  deAmpliacion: boolean;
  ampliacion: EstadoAmpliacion | undefined;
  suspension: EstadoSuspension | undefined;
  dias: number | null;
  /** Lo que suman los documentos de la misma ampliación o suspensión. */
  acumulado: { n: number; dias: number } | undefined;
}

/**
 * Works in two passes: the first links each document to its extension or suspension and settles
 * its days, the second adds up the days claimed against the same code.
 */
function vincular(sesion: Lectura, hoy: string): Vinculo[] {
  const ampliaciones = estadoAmpliaciones(sesion, hoy);
  const suspensiones = estadoSuspensiones(sesion, hoy);
  const vinculos = sesion.db.listado("mgg").map((fila): Vinculo => {
    const origen = origenDe(fila);
    const deAmpliacion = esDeAmpliacion(fila);
    const ampliacion = deAmpliacion ? ampliacionDe(ampliaciones, fila.amp) : undefined;
    const suspension = porSuspension(origen) ? suspensionDe(suspensiones, fila.amp) : undefined;
    const [desde, hasta] = [dia(fila.desde), dia(fila.hasta)];
    // The + 1 counts both end days, so 1 to 10 March is 10 days. An empty or earlier end gives
    // null.
    const delPeriodo = desde && hasta >= desde ? diasEntre(desde, hasta) + 1 : null;
    // Days typed by the user come first, even a 0, then those of the extension, the document's own
    // period and finally the suspension.
    const dias = numero(fila.dias) ?? ampliacion?.cuenta ?? delPeriodo ?? suspension?.dias ?? null;
    return { fila, origen, deAmpliacion, ampliacion, suspension, dias, acumulado: undefined };
  });
  // La suma se reparte por código; la de las ampliaciones, aparte de la de las suspensiones.
  const sumas = new Map<string, { n: number; dias: number }>();
  // Documents with the same code share one accumulator object, not a copy. Days added by a later
  // document are therefore visible from the earlier ones, and all of them end up with the full
  // sum.
  for (const v of vinculos) {
    const amp = clave(v.fila.amp);
    if (!amp || !(v.deAmpliacion || porSuspension(v.origen))) continue;
    const de = `${v.deAmpliacion} ${amp}`;
    v.acumulado = sumas.get(de) ?? { n: 0, dias: 0 };
    sumas.set(de, v.acumulado);
    // Such a document still sees the total of its group, but is not counted in it.
    if (v.dias === null || v.dias <= 0) continue;
    v.acumulado.n += 1;
    v.acumulado.dias += v.dias;
  }
  return vinculos;
}

// ——— Cuánto corresponde ———

/** El adicional que originó la ampliación ya paga gastos generales propios. */
function conGgPropios({ db }: Lectura, ampliacion: EstadoAmpliacion | undefined): boolean {
  // Goes back to the table row by id to read vinculado, the code that leads to the additional
  // work.
  const fila = ampliacion && db.listado("ampliaciones").find(({ id }) => id === ampliacion.id);
  const documento = fila && deCodigo(db.listado("modif_docs"), "cod", fila.vinculado)[0];
  return (documento?.gg_monto ?? 0) > 0;
}

/**
 * Calculates the daily-rate amount and the credited amount side by side, then picks one by method.
 * The status is settled before the amount because its text can force a 0.
 */
function calcularDocumento(
  sesion: Lectura,
  v: Vinculo,
  variables: number | null,
  ajeno: boolean,
): MggCalculado {
  const { db } = sesion;
  const { fila, origen, suspension, dias } = v;
  const inicio = leerProyecto(sesion).proyecto.inicio;
  // The approval date selects the period, and with it the parameters: a document approved in a
  // closed period keeps those of that closing. The start date is read from the current project
  // because the period must be known first.
  const proyecto = proyectoEnPeriodo(sesion, periodoDeFecha(inicio, fila.res_fecha));
  const { txt, num, monto: montoDe } = leer<"proyecto">(proyecto);
  const regimen = claveDePlazos(proyecto);
  const [cod, aprobado] = [texto(fila.cod), fila.estado === "Aprobado"];

  // Expenses entered in the offer take precedence over the breakdown.
  const ggv = num("oferta_ggv") ?? (txt("gg_modo") === "Desagregado" ? variables : null);
  const plazoOrig = num("plazo_orig");
  const factor = factorIpc(fila);
  const conBase = ggv !== null && plazoOrig !== null && plazoOrig !== 0;
  // The daily rate is rounded before it is multiplied: 1000 / 240 with factor 1 gives 4.17, and 30
  // days give 125.10, not 125.00.
  const ggvd = conBase && factor !== null ? importeVisible((ggv / plazoOrig) * factor) : null;
  const referencia = ggvd !== null && dias !== null ? importeVisible(ggvd * dias) : null;

  // The document's own dates take priority and each missing one is taken from the suspension. For
  // an extension without dates there is no limit.
  const comprobantes = leerComprobantes(
    ajeno ? [] : deCodigo(db.listado("mgg_comprobantes"), "mgg", cod),
    dia(fila.desde) || (suspension?.f_ini ?? ""),
    dia(fila.hasta) || (suspension?.hasta ?? ""),
  );
  const validos = comprobantes.reduce((suma, c) => suma + (c.est === "OK" ? c.reconocido! : 0), 0);
  const acreditado = comprobantes.length === 0 ? null : importeVisible(validos);

  const razon = regimen === "Ley 30225" ? razonDeAcreditar(origen) : undefined;
  // Legacy treatment ends as soon as a method is chosen or a receipt is registered. A document
  // with another's number is excluded, since its receipts were withheld rather than absent.
  const legado = razon !== undefined && !fila.metodo && aprobado && comprobantes.length === 0 && !ajeno;
  const diario = regimen === "Ley 30225" && (razon === undefined || legado);
  // An explicit method is respected; the default is the daily rate only under Ley 30225 when the
  // origin does not demand credited expenses, or in the legacy case.
  const metodo = fila.metodo || (diario ? "GG variable diario (Ley 30225)" : "Acreditación (Ley 32069)");

  const intervencion = intervencionDe(proyecto);
  // An unapproved document passes null instead of its date, so a date typed in advance does not
  // save it from the loss.
  const loPierde = cod !== "" && pierdeMggPorIntervencion(intervencion, aprobado ? fila.res_fecha : null);
  const datos = { proyecto, regimen, metodo, razon, legado, conBase, factor, comprobantes, ajeno };
  const est = loPierde
    ? `Sin mayores gastos generales: ${textoIntervencion(proyecto, intervencion)}`
    : estadoDeMgg({ ...v, ...datos, conGgPropios: conGgPropios(sesion, v.ampliacion) });
  const calculado = esAcreditacion(metodo) ? acreditado : referencia;
  // Covers both the loss through intervention and the additional work with its own expenses. It
  // gives 0 even where the calculation had no result, unlike null, which means data is missing.
  const monto = est.startsWith("Sin mayores") ? 0 : calculado;
  const tasaIgv = montoDe("igv");
  return {
    ...solo(fila, DEL_DOCUMENTO),
    id: fila.id,
    cod,
    amp: texto(fila.amp),
    metodo,
    dias,
    ggv,
    plazoOrig,
    factor,
    ggvd,
    referencia,
    acreditado,
    monto,
    tasaIgv,
    igv: monto === null ? null : importeVisible(monto * tasaIgv),
    est,
    comprobantes,
  };
}

/** En el orden de su tabla; lo que registró un período cerrado sale como se registró. */
export const calculoMgg = porEscritura(
  (sesion: Lectura, hoy: string, r?: ResultadoMotor): readonly MggCalculado[] => {
    const vinculos = vincular(sesion, hoy);
    // The breakdown is the same for all documents, so it is calculated once here, and not at all
    // when there are none.
    const variables = vinculos.length > 0 ? variablesDelDesagregado(sesion, r) : null;
    const ajenos = conNumeroAjeno(sesion, "mgg");
    const calculados = vinculos.map(v => calcularDocumento(sesion, v, variables, ajenos.has(v.fila.id)));
    return conservarMayores(sesion, "mgg", calculados);
  },
);
