// Cotizaciones de los recursos y el precio que cada uno adopta de ellas.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { centimos } from "@marevia/shared/base/centimos";
import type { FilaObra } from "@marevia/shared/base/tipos";
import type { ObraSesion } from "../../db/sesion";
import {
  clave,
  type Lectura,
  notaDelContrato,
  numero,
  type Proyecto,
  porResultado,
  proyectoDe,
  type Registro,
  texto,
} from "../filas";
import { plural, segun } from "../item-control";
import {
  hecho,
  operacionDesconocida,
  type Pedido,
  porConfirmar,
  type RespuestaConfirmable,
} from "../operaciones";
import { MENOR, PROMEDIO } from "./fuentes-precio";

const MIN_COTIZACIONES = 2;
/** Desde qué parte del costo de los insumos un material necesita el mínimo de cotizaciones. */
export const INCIDENCIA_COTIZAR = 0.02;

/**
 * Taken as the rule when a resource has none; it adopts no price, so the one already in Recursos
 * stands.
 */
const MANUAL = "Manual";

export const cotizacionesTxt = (n: number): string => `${n} ${segun(n, "cotización", "cotizaciones")}`;

/**
 * Accepts whole numbers from 1 to 20; with no project, or with values such as 2.5 or 21, the
 * default applies instead of an error.
 */
export function minimoCotizaciones(proyecto: Proyecto | null): number {
  const minimo = proyecto?.cot_min ?? null;
  return minimo !== null && Number.isInteger(minimo) && minimo >= 1 && minimo <= 20
    ? minimo
    : MIN_COTIZACIONES;
}

/**
 * Needs at least one price, or it would divide zero by zero; both callers check that first.
 */
const promediar = (precios: readonly number[]): number =>
  centimos(precios.reduce((suma, precio) => suma + precio, 0) / precios.length);

/** El flete se suma una vez, a lo que dio la regla. */
export function precioSegunRegla(
  regla: string,
  precios: readonly number[],
  flete: number | null,
): number | null {
  // Null means the rule has nothing to propose, which is not the same as a price of zero. Leaving
  // here on an empty list also keeps Math.min from returning Infinity.
  if (precios.length === 0 || ![PROMEDIO, MENOR].includes(regla)) return null;
  const base = regla === MENOR ? Math.min(...precios) : promediar(precios);
  // Quotations of 90 and 95 with a freight of 2.5 give 90 + 2.5 = 92.5 under the lowest-price rule
  // and 92.5 + 2.5 = 95 under the average.
  return centimos(base + (flete ?? 0));
}

export interface ResumenCotizacion {
  id: string;
  cod: string;
  desc: string;
  tipo: string;
  und: string;
  /** Cotizaciones con precio. */
  n: number;
  /**
   * Average and lowest are filled in whatever the rule is, before freight; both are null when n is
   * 0.
   */
  promedio: number | null;
  menor: number | null;
  regla: string;
  flete: number | null;
  /** El precio que resulta de la regla. */
  adoptado: number | null;
  actual: number | null;
  /** Parte del costo de los insumos. */
  inc: number | null;
  fecha: string;
  fuente: string;
  est: string;
}

export const resumenCotizaciones: (sesion: Lectura, r: ResultadoMotor) => readonly ResumenCotizacion[] =
  porResultado((sesion, r) => {
    const minimo = minimoCotizaciones(proyectoDe(sesion));
    // Incidences and quotations are keyed with clave, the same as the resources below, so that
    // small differences in how a code is written do not break the match.
    const incidencias = new Map(r.insumos.map(({ cod, inc }) => [clave(cod), numero(inc)]));
    const precios = preciosPorRecurso(sesion.db.listado("cotizaciones"));
    return sesion.db
      .listado("recursos")
      .filter(({ cod, und }) => texto(cod) !== "" && texto(und) !== "%MO")
      .map(recurso => {
        const cod = clave(recurso.cod);
        // A resource without priced quotations gets an empty list, and one absent from the
        // engine's inputs a null incidence, so both still appear in the summary.
        return resumir(recurso, precios.get(cod) ?? [], incidencias.get(cod) ?? null, minimo);
      });
  });

/** Nulo si el proveedor aún no lo da: un cero dejaría el recurso gratis. */
export const precioCotizado = ({ precio }: { readonly precio?: unknown }): number | null =>
  numero(precio) || null;

/**
 * Quotations without a price are dropped before grouping, so they count neither towards n nor in
 * the average: 90, null and 0 leave [90].
 */
function preciosPorRecurso(cotizaciones: readonly Registro[]): ReadonlyMap<string, number[]> {
  const conPrecio = cotizaciones.filter(cotizacion => precioCotizado(cotizacion) !== null);
  const grupos = agruparPor(conPrecio, ({ rec }) => clave(rec));
  return new Map([...grupos].map(([rec, suyas]) => [rec, suyas.map(({ precio }) => Number(precio))]));
}

function resumir(
  recurso: Registro & { readonly id: string },
  precios: readonly number[],
  inc: number | null,
  minimo: number,
): ResumenCotizacion {
  const n = precios.length;
  const regla = texto(recurso.regla) || MANUAL;
  const flete = numero(recurso.flete);
  const resumen = {
    id: recurso.id,
    cod: texto(recurso.cod),
    desc: texto(recurso.desc),
    tipo: texto(recurso.tipo),
    und: texto(recurso.und),
    n,
    promedio: n > 0 ? promediar(precios) : null,
    menor: n > 0 ? Math.min(...precios) : null,
    regla,
    flete,
    adoptado: precioSegunRegla(regla, precios, flete),
    actual: numero(recurso.precio),
    inc,
    fecha: texto(recurso.fecha_precio),
    fuente: texto(recurso.fuente),
  };
  return { ...resumen, est: estadoDe(resumen, minimo) };
}

/**
 * A null adopted price is no change, so «Manual» resources are left alone. The same test decides
 * the notice in estadoDe and the rows operarCotizaciones writes; if they differed, the notice
 * would not match what applying does.
 */
const cambiaPrecio = ({ adoptado, actual }: Pick<ResumenCotizacion, "adoptado" | "actual">): boolean =>
  adoptado !== null && adoptado !== actual;

/**
 * The first case that applies wins: missing quotations are reported ahead of a price that differs,
 * and that ahead of too few quotations, so a resource shows one message at a time.
 */
function estadoDe(resumen: Omit<ResumenCotizacion, "est">, minimo: number): string {
  const { regla, n, tipo, inc } = resumen;
  if (regla !== MANUAL && n === 0) return "Revisar: la regla pide cotizaciones y no hay";
  if (cambiaPrecio(resumen)) return "Aviso: el precio no es el de la regla (use «Aplicar a Recursos»)";
  // inc is a fraction: 0.6 prints as 60.00 %, and the threshold of 0.02 means 2 %, itself
  // included. A material with no known incidence gets no notice.
  if (tipo === "Material" && inc !== null && inc >= INCIDENCIA_COTIZAR && n < minimo)
    return `Aviso: insumo de ${(inc * 100).toFixed(2)} % de incidencia con ${cotizacionesTxt(n)} (se recomiendan ${minimo})`;
  return "OK";
}

// ——— Vista y operación ———

interface VistaCotizaciones {
  filas: readonly (FilaObra & { rdesc: string })[];
  resumen: readonly ResumenCotizacion[];
}

export function vistaCotizaciones(sesion: Lectura, r: ResultadoMotor): VistaCotizaciones {
  // A quotation whose code matches no resource keeps its row, with an empty description.
  const nombres = new Map(sesion.db.listado("recursos").map(({ cod, desc }) => [clave(cod), texto(desc)]));
  return {
    filas: sesion.db
      .listado("cotizaciones")
      .map(fila => ({ ...fila, rdesc: nombres.get(clave(fila.rec)) ?? "" })),
    resumen: resumenCotizaciones(sesion, r),
  };
}

export function operarCotizaciones(
  sesion: ObraSesion,
  r: ResultadoMotor,
  pedido: Pedido,
): RespuestaConfirmable {
  if (pedido.op !== "aplicar") return operacionDesconocida();
  const resumen = resumenCotizaciones(sesion, r);
  const cambios = resumen.filter(cambiaPrecio);
  const n = cambios.length;
  if (n === 0) return hecho(sinCambios(resumen, sesion.db.contar("cotizaciones")));
  // Without an explicit true nothing is written; the reply carries the pairs of id and new price.
  if (pedido.confirmado !== true) {
    const contrato = notaDelContrato(sesion);
    return porConfirmar(
      `Se actualiza el precio de ${n} recurso${plural(n)} según su regla (promedio o menor cotización, más el flete). Cambia el presupuesto estimado.${contrato}`,
      cambios.map(({ id, adoptado }) => [id, adoptado]),
    );
  }
  // Price and source go in one edit, so a single undo reverts both for the whole batch.
  sesion.editarVarias("Cotizaciones: precios en Recursos", [
    {
      tabla: "recursos",
      filas: cambios.map(({ id, adoptado, regla, n: cotizados, flete }) => ({
        id,
        precio: adoptado,
        fuente: `${regla} (${cotizacionesTxt(cotizados)})${flete ? " + flete" : ""}`,
      })),
    },
  ]);
  return hecho(n === 1 ? "Se actualizó 1 precio." : `Se actualizaron ${n} precios.`);
}

/**
 * Runs when no price would change. Of the quoted resources, k follow «Manual»; whether that is
 * none, some or all of them chooses the message.
 */
function sinCambios(resumen: readonly ResumenCotizacion[], registradas: number): string {
  if (registradas === 0) return "No hay cotizaciones registradas.";
  const cotizados = resumen.filter(({ n }) => n > 0);
  const manuales = cotizados.filter(({ regla }) => regla === MANUAL);
  const k = manuales.length;
  if (k === 0) return "Los precios de Recursos ya coinciden con sus cotizaciones.";
  if (k < cotizados.length)
    return `Los recursos con regla de cotización ya coinciden; ${k} recurso${plural(k)} cotizado${plural(k)} sigue${k > 1 ? "n" : ""} en regla «Manual» (cámbiela en Recursos si desea aplicarlos).`;
  // Here k equals the number of quoted resources and is above zero, so manuales[0] exists.
  const quien =
    k === 1 ? `el recurso cotizado (${manuales[0]!.cod}) usa` : `los ${k} recursos cotizados usan`;
  return `Ningún precio cambió: ${quien} la regla «Manual». En Recursos, cambie «Precio según» a «Promedio de cotizaciones» o «Menor cotización» para aplicarlas.`;
}
