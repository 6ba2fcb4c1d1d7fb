// Cuándo los jornales cargados pueden no corresponder a la obra.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { centimos } from "@marevia/shared/base/centimos";
import { uitDeFecha } from "@marevia/shared/norma/datos-anuales";
import { fechaPe } from "@marevia/shared/norma/plazos-habiles";
import { f2 } from "@marevia/shared/texto/formato-num";
import { esModoInternacional } from "@marevia/shared/texto/internacional";
import { enDolares, enSoles, simboloMoneda, tipoCambioDe } from "@marevia/shared/texto/moneda";
import { numero, type Proyecto, type Registro, texto } from "../filas";
import { plural } from "../item-control";
import { FUENTE_2026, VIGENCIA_2026 } from "./mano-obra-tablas";

export const AVISO_MONEDA_HH =
  "La tabla peruana de 2026 está expresada en PEN. No se convierte automáticamente. Compruebe la moneda de los jornales y los costos diarios antes de aplicar los precios a los recursos.";

/** Sustento de un precio de biblioteca, que no es el de la obra. */
export const PRECIO_REFERENCIAL = /ficticia|ficticio|requiere c[áa]lculo/i;

/**
 * Compares only the start of the source, so a category still counts when its text goes on after
 * the name of the table. One such category in a budget in dollars is enough.
 */
export const requiereRevisionMoneda = (proyecto: Proyecto | null, categorias: readonly Registro[]): boolean =>
  enDolares(proyecto) && categorias.some(({ fuente }) => texto(fuente).startsWith(FUENTE_2026));

/** La fecha del presupuesto, cuando los jornales de 2026 no valen para ella. */
export function fechaFueraDe2026(proyecto: Proyecto | null, categorias: readonly Registro[]): string | null {
  // The date is compared as text, which follows the calendar because it is written year first, as
  // in 2026-05-01.
  const fecha = texto(proyecto?.fecha_ppto);
  // One category from the 2026 table is enough to make the date matter; with none, the date gives
  // no notice.
  const con2026 = categorias.some(({ vigencia }) => texto(vigencia) === VIGENCIA_2026.texto);
  const dentro = fecha >= VIGENCIA_2026.desde && fecha <= VIGENCIA_2026.hasta;
  // Both ends of the period are included, and a budget without a date is not reported.
  return con2026 && fecha !== "" && !dentro ? fecha : null;
}

/** Una obra pequeña puede no estar en el régimen de construcción civil. */
function avisoObraPequena(proyecto: Proyecto, r: ResultadoMotor): string | null {
  const cd = numero(r.presupuesto.estimado.cd);
  if (esModoInternacional() || cd === null || cd <= 0) return null;
  const dolares = enDolares(proyecto);
  // The limit is in soles, so a cost in dollars is converted and rounded first; the message still
  // shows the original amount next to its equivalent.
  const soles = dolares ? centimos(cd * tipoCambioDe(proyecto)) : cd;
  // Takes the first date that is filled in, in this order: budget, contract, start of works. It
  // decides which year's UIT sets the limit.
  const fecha = [proyecto.fecha_ppto, proyecto.contrato_fecha, proyecto.inicio].find(Boolean);
  const tope = 50 * uitDeFecha(fecha);
  // A cost equal to the limit still gives the notice. The lower bound is checked again because a
  // small amount may become 0 when converted.
  if (soles <= 0 || soles > tope) return null;
  const equivalente = dolares ? `, equiv. ${enSoles(f2(soles))}` : "";
  return `El costo directo (${simboloMoneda(proyecto)} ${f2(cd)}${equivalente}) no supera 50 UIT (${enSoles(f2(tope))}): verifique si corresponde el régimen de construcción civil.`;
}

/**
 * Gathers the notices in a fixed order; those that do not apply are null and are filtered out at
 * the end, so an empty list means there is nothing to report.
 */
export function avisosManoObra(
  proyecto: Proyecto,
  categorias: readonly Registro[],
  recursos: readonly Registro[],
  r: ResultadoMotor,
): string[] {
  const fecha = fechaFueraDe2026(proyecto, categorias);
  // Counts only labour measured in hours, in capitals or not, since that is the price calculated
  // from the category. Labour in other units is not reported.
  const sinCategoria = recursos.filter(
    ({ tipo, und, cat_mo }) =>
      tipo === "Mano de obra" && texto(und).toLowerCase() === "hh" && texto(cat_mo) === "",
  ).length;
  return [
    requiereRevisionMoneda(proyecto, categorias) ? AVISO_MONEDA_HH : null,
    fecha === null
      ? null
      : `La fecha del presupuesto (${fechaPe(fecha)}) está fuera de la vigencia de la tabla 2026 (${VIGENCIA_2026.texto}). Use la tabla del período del presupuesto.`,
    avisoObraPequena(proyecto, r),
    sinCategoria === 0
      ? null
      : `${sinCategoria} recurso${plural(sinCategoria)} de mano de obra sin categoría: asígnela en Recursos (columna Categoría de mano de obra) para calcular su precio.`,
  ].filter(aviso => aviso !== null);
}
