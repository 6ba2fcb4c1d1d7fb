// Las partidas del contrato y las modificaciones que cambian su cantidad.
import { CAP } from "../entrada";
import type {
  CalcContrato,
  CalcModificacion,
  CalcModificaciones,
  Celda,
  FilaContrato,
  FilaModificacion,
} from "../tipos";
import { Grp } from "../util/agg";
import { add, blank, cell, countaRow, eq, isErr, isnum, NAE, num2, ROUND, SUM, siNumero } from "../util/xl";
import type { Ctx } from "./ctx";
import { detalleCierres, type FilaDetalle } from "./detalle-cierres";
import { CODIGO_NUMERICO, CODIGO_REPETIDO } from "./observaciones";
import { codigoUnico, posicionesDeContrato } from "./partidas-contrato";
import { chapterOf } from "./presupuesto/comun";

export { programa } from "./programa";

/**
 * These columns decide whether a row is empty. A row with only "motivo" filled in already counts
 * as started and is checked, although no check looks at the reason itself.
 */
export const MOD_IN = ["num", "tipo", "par", "cant", "doc", "fecha", "estado", "motivo"] as const;
export const CON_IN = [
  "item",
  "cod",
  "desc",
  "und",
  "cbase",
  "pu",
  "origen",
  "doc",
  "fecha",
  "estado",
] as const;
export const ESTADOS_FILA_VALIDOS = ["Aprobado", "Borrador"];
/**
 * "Autorizado" exists only for modifications; on a contract row it gives "Revisar: estado".
 */
export const ESTADOS_MODIF_VALIDOS = [...ESTADOS_FILA_VALIDOS, "Autorizado"];

const TIPOS_MODIF = ["Adicional", "Mayor metrado", "Deductivo", "Deductivo vinculante"];
const DEDUCTIVOS = ["Deductivo", "Deductivo vinculante"];
const ORIGENES = ["Base", "Adicional"];
const SERIE_2000 = 36_526;
/**
 * Slack for floating-point noise, so a quantity of −0.0000001 is not reported as negative.
 */
const TOLERANCIA = 1e-6;

export const unoDe = (v: Celda, opciones: readonly string[]): boolean => opciones.some(o => eq(v, o));

/**
 * The first failing check gives the text, and an empty row gives "". The quantity must be positive
 * because the sign comes from the type, not from what was typed.
 */
function revisarModificacion(f: FilaModificacion, unico: (cod: FilaModificacion["par"]) => boolean): string {
  if (countaRow(f, MOD_IN) === 0) return "";
  if (blank(f.num) || !unico(f.par)) return "Revisar: N° o partida del contrato";
  if (!unoDe(f.tipo, TIPOS_MODIF)) return "Revisar: tipo";
  if (!isnum(f.cant) || f.cant <= 0) return "Revisar: cantidad";
  if (blank(f.doc) || !isnum(f.fecha)) return "Revisar: documento o fecha";
  return unoDe(f.estado, ESTADOS_MODIF_VALIDOS) ? "OK" : "Revisar: estado";
}

export function modificaciones(
  ctx: Ctx,
  filas: readonly FilaModificacion[],
  contrato: readonly FilaContrato[],
): CalcModificaciones {
  const unico = codigoUnico(ctx, contrato);
  const posiciones = posicionesDeContrato(ctx, contrato);
  const calculadas = filas.map((f): CalcModificacion => {
    const val = revisarModificacion(f, unico);
    if (val === "") return { val, csig: "", monto: "" };
    if (val !== "OK") return { val, csig: NAE, monto: NAE };
    const csig = num2(f.cant) * (unoDe(f.tipo, DEDUCTIVOS) ? -1 : 1);
    // The match position counts from 1, hence the subtraction. Only rows that passed the check get
    // here, so the code is already known to be unique in the contract.
    const monto = cell(() => ROUND(csig * num2(contrato[posiciones.match(f.par) - 1]?.pu), 2));
    return { val, csig, monto };
  });
  // Both lists share the same index. Rows with observations hold an error instead of a quantity
  // and are left out, so one bad row does not spoil the totals.
  const aprobadas = calculadas.filter((c, i) => isnum(c.csig) && eq(filas[i]!.estado, "Aprobado"));
  const sumar = (signo: 1 | -1) =>
    cell(() => SUM(aprobadas.filter(c => num2(c.csig) * signo > 0).map(c => c.monto)));
  const adic = sumar(1);
  const ded = sumar(-1);
  return { filas: calculadas, adic, ded, neto: cell(() => add(num2(adic), num2(ded))) };
}

/** Cantidad con signo que las modificaciones suman a cada partida: la aprobada y la solo autorizada. */
function cambiosDeCantidad(mods: readonly FilaModificacion[], calculadas: readonly CalcModificacion[]) {
  const pares = mods.map((m, i) => ({ m, c: calculadas[i]! }));
  // Filters on the typed state and not on the result of the check. An approved row with
  // observations therefore keeps its error, which reaches the sum for its item and makes
  // revisarPartida flag that item.
  const agrupar = (cumple: (m: FilaModificacion) => boolean) => {
    const grupo = new Grp(
      pares.filter(p => cumple(p.m)),
      p => p.m.par,
      CAP.MOD,
    );
    return (cod: Celda) => cell<Celda>(() => SUM(grupo.get(cod).map(p => p.c.csig)));
  };
  // Of the authorised changes only "Mayor metrado" counts, so an authorised deduction lowers
  // nothing until it is approved.
  return {
    aprobado: agrupar(m => eq(m.estado, "Aprobado")),
    autorizado: agrupar(m => eq(m.estado, "Autorizado") && eq(m.tipo, "Mayor metrado")),
  };
}

interface Cantidades {
  cmod: Celda;
  /** Mayor metrado autorizado y todavía sin aprobar. */
  autorizado: number;
  /**
   * Quantity already valued in closed periods; 0 for a row without a code.
   */
  cerrado: number;
}

/**
 * Goes from identity to values, state and finally quantities. The order matters: the last checks
 * add cbase and cmod, which the earlier ones have shown to be usable numbers.
 */
function revisarPartida(f: FilaContrato, unico: boolean, { cmod, autorizado, cerrado }: Cantidades): string {
  if (countaRow(f, CON_IN) === 0) return "";
  if (blank(f.cod) || blank(f.desc) || blank(f.und)) return "Revisar: código, descripción o unidad";
  if (isnum(f.item) || isnum(f.cod)) {
    return CODIGO_NUMERICO;
  }
  if (!unico) return CODIGO_REPETIDO;
  if (!isnum(f.cbase) || f.cbase < 0 || !isnum(f.pu) || f.pu < 0) return "Revisar: cantidad o precio";
  if (!unoDe(f.origen, ORIGENES)) return "Revisar: origen";
  // The quantity of an additional item comes from its modifications, so a base quantity would
  // count it twice.
  if (eq(f.origen, "Adicional") && f.cbase !== 0) {
    return "Revisar: una partida adicional tiene cantidad base 0";
  }
  if (blank(f.doc)) return "Revisar: documento";
  if (!isnum(f.fecha) || f.fecha < SERIE_2000) return "Revisar: fecha";
  if (!unoDe(f.estado, ESTADOS_FILA_VALIDOS)) return "Revisar: estado";
  // Has to come before the sum below, which needs a usable cmod.
  if (isErr(cmod)) return "Revisar: modificaciones con observaciones";
  const vigente = add(f.cbase, num2(cmod));
  if (vigente < -TOLERANCIA) return "Revisar: cantidad vigente negativa";
  // Authorised increases count towards the limit. With 6 units in force and 7 closed the row
  // fails, but 1 authorised unit makes it pass.
  if (vigente + autorizado < cerrado - TOLERANCIA) {
    return "Revisar: la cantidad vigente es menor que lo valorizado en períodos cerrados";
  }
  return "OK";
}

export function contrato(
  ctx: Ctx,
  filas: readonly FilaContrato[],
  mods: readonly FilaModificacion[],
  modsCalculadas: readonly CalcModificacion[],
  detalle: readonly FilaDetalle[],
): CalcContrato[] {
  const unico = codigoUnico(ctx, filas);
  const cambios = cambiosDeCantidad(mods, modsCalculadas);
  const cerradas = detalleCierres(ctx, detalle);
  // Both counters advance as the rows are mapped, so the numbering follows row order and inserting
  // a row shifts those after it.
  let idx = 0;
  let idxap = 0;
  return filas.map((f): CalcContrato => {
    const conCodigo = !blank(f.cod);
    const cmod = conCodigo ? cambios.aprobado(f.cod) : "";
    const mayor = conCodigo ? cambios.autorizado(f.cod) : 0;
    const autorizado = siNumero(mayor);
    const val = revisarPartida(f, unico(f.cod), {
      cmod,
      autorizado,
      cerrado: conCodigo ? cerradas.partida(f.cod).cantidad : 0,
    });
    const aprobada = eq(f.estado, "Aprobado");
    const bien = val === "OK";
    // A rejected row shows an error if it has a code and a blank if it does not.
    const cantidad: Celda = bien ? add(num2(f.cbase), num2(cmod)) : conCodigo ? NAE : "";
    // La que se está escribiendo todavía no es del contrato: no deja sin cálculo a las demás.
    const escribiendose = blank(f.estado) || eq(f.estado, "Borrador");
    // An accepted row gives the rounded product if approved and 0 if it is a draft. A rejected one
    // gives a blank while it is being written and an error otherwise.
    const monto = (x: Celda): Celda =>
      !bien ? (escribiendose ? "" : NAE) : aprobada ? ROUND(num2(x) * num2(f.pu), 2) : 0;
    // cpres includes authorised increases but mvig does not, so the quantity that can be valued
    // may exceed the one behind the contract amount.
    return {
      cmod,
      val,
      cap: blank(f.item) ? "" : chapterOf(f.item),
      idx: conCodigo ? ++idx : "",
      idxap: typeof f.cod === "string" && conCodigo && aprobada ? ++idxap : "",
      cvig: cantidad,
      cpres: isnum(cantidad) ? add(cantidad, autorizado) : cantidad,
      mbase: monto(f.cbase),
      mvig: monto(cantidad),
    };
  });
}
