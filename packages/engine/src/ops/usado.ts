// Qué datos de la obra usó un período al cerrarse: las reglas protegen esos y dejan completar los demás.

import { numero, texto, vacio } from "@marevia/shared/base/leer";
import { leerJson, type Usado } from "@marevia/shared/cierres/bases";
import { mesAaaamm, mesDelPeriodo, periodoDeFecha } from "@marevia/shared/cierres/calendario";
import { ENLACES_DE_BASE } from "@marevia/shared/cierres/formulas";
import { perDe } from "../compute/cerrados";
import { CAMPOS_DEL_ADELANTO, CAMPOS_KA } from "../compute/huellas";
import type { FilaEntrada } from "../entrada";
import type { FilaCalendario, ObraInput } from "../tipos";

type Filas = readonly FilaEntrada[];

/**
 * Splits on a single space, so two in a row would add an empty field name to the list.
 */
const campos = (lista: string): readonly string[] => lista.split(" ");
const DE_INDICE = campos("valor valor2 valor3");
const DE_FACTOR = campos("factor factor_mo");
const DE_PENALIDAD = campos("tipo fecha per formula valor cant monto momento");
const DE_ADELANTO = campos("tipo fecha monto");
/**
 * Repeats DE_ADELANTO because, for an amortised advance, this list replaces the shorter one
 * instead of adding to it.
 */
const DE_AMORTIZADO = [...DE_ADELANTO, ...CAMPOS_DEL_ADELANTO];
const DE_REGULARIZACION = campos("origen cobro monto");

/**
 * Gives, by row id, the listed fields that hold a value. A row with none keeps its id with an
 * empty list, which is how a row is recorded as used without naming any field. If two rows share
 * an id, the later one stays.
 */
const conValor = (filas: Filas, cuales: readonly string[]): { [id: string]: string[] } =>
  Object.fromEntries(filas.map(f => [f.id, cuales.filter(campo => !vacio(f[campo]))]));

const conMonto = (f: FilaEntrada): boolean => numero(f.monto) !== null;
const aprobada = (f: FilaEntrada): boolean => texto(f.estado) === "Aprobado";

/**
 * A negative amount counts too; one that does not read as a number counts as 0.
 */
const hubo = (...montos: readonly unknown[]): boolean => montos.some(monto => (numero(monto) ?? 0) !== 0);

/** El índice de un adelanto cuenta desde que algo se le amortiza o se le deduce. */
function camposDelMonomio(fila: FilaCalendario): string[] {
  return [
    ...ENLACES_DE_BASE,
    ...(hubo(fila.adir, fila.ddir) ? CAMPOS_KA.directo : []),
    ...(hubo(fila.amat, fila.dmat) ? CAMPOS_KA.materiales : []),
    ...(hubo(fila.aav, fila.dav) ? CAMPOS_KA.avance : []),
  ];
}

function delReajuste(input: ObraInput, fila: FilaCalendario): Usado {
  const mes = mesDelPeriodo(input.proyecto.inicio, fila.per) ?? 0;
  // The period's own month is included. A factor whose month cannot be read gets mes + 1, just
  // past the limit, and stays out.
  const publicados = input.factoresInei.filter(f => (mesAaaamm(f.mes) ?? mes + 1) <= mes);
  return {
    reajuste_monomio: conValor(input.reajusteMonomios, camposDelMonomio(fila)),
    reajuste_indice: conValor(
      input.reajusteIndices.filter(f => perDe(f) === fila.per),
      DE_INDICE,
    ),
    factores_inei: conValor(publicados, DE_FACTOR),
  };
}

/** Los adelantos para materiales ya pagados; su monomio y su índice, solo de los que se amortizan en el período. */
function losAdelantos({ proyecto, adelantos }: ObraInput, fila: FilaCalendario): Usado[string] {
  // An unreadable date becomes per + 1: when closing period 4 it counts as 5, so that advance is
  // not taken as paid.
  const pagado = (a: FilaEntrada) => (periodoDeFecha(proyecto.inicio, a.fecha) ?? fila.per + 1) <= fila.per;
  const reparto = leerJson(fila.amatPor ?? "");
  const suyos = adelantos.filter(a => texto(a.tipo) === "Materiales" && conMonto(a) && pagado(a));
  // With a breakdown, each advance is judged by the amount under its own id; without one, the
  // period total amat decides for all of them alike.
  const amortizados = suyos.filter(a => hubo(reparto ? reparto[a.id] : fila.amat));
  // The second spread must come last: for an id present in both, the fuller list overwrites the
  // basic one.
  return { ...conValor(suyos, DE_ADELANTO), ...conValor(amortizados, DE_AMORTIZADO) };
}

export function usadoAlCerrar(input: ObraInput, fila: FilaCalendario): Usado {
  const { per } = fila;
  const usado: Usado = {
    ...(texto(input.proyecto.reaj) === "Sí" && delReajuste(input, fila)),
    penalidades: conValor(
      input.penalidades.filter(p => p.per === per && conMonto(p) && texto(p.momento) !== "Liquidación"),
      DE_PENALIDAD,
    ),
    adelantos: losAdelantos(input, fila),
    regularizaciones: conValor(
      input.regularizaciones.filter(r => r.cobro === per && conMonto(r)),
      DE_REGULARIZACION,
    ),
    contrato: conValor(
      input.contrato.filter(f => aprobada(f) && texto(f.origen) === "Adicional"),
      [],
    ),
    modificaciones: conValor(input.modificaciones.filter(aprobada), []),
  };
  // Drops the groups without rows. The test looks at ids, not fields, so contrato and
  // modificaciones remain even though their field lists are empty.
  return Object.fromEntries(Object.entries(usado).filter(([, filas]) => Object.keys(filas).length > 0));
}
