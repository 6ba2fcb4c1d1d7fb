// Los índices, sus tipos y los factores del INEI que ya entraron en el K de un período cerrado.

import { clave, numero, texto, vacio } from "../base/leer";
import type { CambioFila, FilaObra, LectorObra, PermisosRegla } from "../base/tipos";
import { REAJ_TIPO_INEI } from "../catalogo/rotulos";
import { fueUsado } from "./bases";
import { mesAaaamm, mesDelPeriodo, textoMes } from "./calendario";
import { camposCambiados, conCambios, difierenNum, enteroDe } from "./comparar";
import { siCompleta } from "./completas";
import {
  CIERRES_CONSERVADOS,
  periodoCerrado,
  periodosEnCerrado,
  proyectoDe,
  rechazoContrato,
  ultimoDe,
} from "./politica";

type Filas = readonly FilaObra[];

/**
 * The first row for the period wins. A period without a type gives "", which admiteTipo relies on
 * to recognise a type still to be registered.
 */
const tipoRegistrado = (tipos: Filas, per: number): string =>
  texto(tipos.find(t => enteroDe(t.per) === per)?.tipo);

/**
 * Período cerrado → tipo de índice con que cerró; sin tipo, era provisional. `previo` son los tipos antes del cambio
 * que se examina.
 */
export function tiposIndiceCerrados(
  lector: LectorObra,
  previo: Filas = lector.listar("reajuste_tipo"),
): Map<number, string> {
  const tipos = new Map<number, string>();
  for (const cierre of lector.listar("cierres")) {
    const per = enteroDe(cierre.per);
    if (!per || texto(cierre.estado) !== "Cerrado") continue;
    // Closings with ver_calc "1" take their type from the table, so `previo` can change their
    // result; the others use the tipoidx kept in the closing itself.
    const tipo = texto(cierre.ver_calc) === "1" ? tipoRegistrado(previo, per) : texto(cierre.tipoidx);
    tipos.set(per, tipo || "Provisional");
  }
  return tipos;
}

export function periodosConIndicesFijos(
  lector: LectorObra,
  previo: Filas = lector.listar("reajuste_tipo"),
): Set<number> {
  const cerrados = [...tiposIndiceCerrados(lector, previo)];
  // Two ways to be fixed: the period closed with something other than "Provisional", or it closed
  // provisional and was registered as "Definitivo" later.
  const fijo = (per: number, tipo: string) =>
    tipo !== "Provisional" || tipoRegistrado(previo, per) === "Definitivo";
  return new Set(cerrados.filter(([per, tipo]) => fijo(per, tipo)).map(([per]) => per));
}

/** Un cierre posterior ya cobró la diferencia de sus índices definitivos. */
const seRegularizo = (lector: LectorObra, per: number): boolean =>
  lector.listar("cierres").some(c => (enteroDe(c.per) ?? 0) > per && (numero(c.rreg) ?? 0) !== 0);

const VALORES = new Set(["valor", "valor2", "valor3"]);
const IDENTIDAD = ["per", "num", "formula"];
/**
 * Formula names are compared through clave, so two spellings with the same key count as one
 * formula.
 */
const mismaIdentidad = (a: FilaObra, b: FilaObra): boolean =>
  !difierenNum(a.per, b.per) && !difierenNum(a.num, b.num) && clave(a.formula) === clave(b.formula);

/** Una fórmula tiene siempre ocho filas: las vacías no son monomios. */
export const monomiosDe = (lector: LectorObra, formula: unknown): FilaObra[] =>
  lector
    .listar("reajuste_monomio")
    .filter(m => clave(m.formula) === clave(formula) && !(vacio(m.elem) && vacio(m.iu)));

/**
 * Builds on monomiosDe, so a blank row that merely has the number is not enough.
 */
export const tieneMonomio = (lector: LectorObra, { num, formula }: FilaObra): boolean =>
  monomiosDe(lector, formula).some(m => !difierenNum(m.num, num));

/** Índices (`reajuste_indice`) y tipos (`reajuste_tipo`) de los períodos cerrados. */
export function reglaIndicesCerrados(
  lector: LectorObra,
  tabla: string,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla,
): void {
  if (permisos.indices()) return;
  const cerrados = periodosEnCerrado(lector);
  const tipos = lector.listar("reajuste_tipo");
  // The types must be those from before the change, even if the reader already holds the new rows.
  // Otherwise, registering the missing "Definitivo" of period 1 would find it already there
  // instead of "", and admiteTipo would refuse it.
  const previo = tabla === "reajuste_tipo" ? conCambios(tipos, cambios, "antes") : tipos;
  const fijos = periodosConIndicesFijos(lector, previo);
  const conTipo = tiposIndiceCerrados(lector, previo);
  // El que se escribió después del cierre, o no es de ningún monomio, se corrige como si fuera nuevo.
  const usada = (fila: FilaObra | null): FilaObra | null => {
    const per = enteroDe(fila?.per) ?? 0;
    if (!fila || tabla !== "reajuste_indice" || !cerrados.has(per)) return fila;
    // Only an explicit false from fueUsado frees the row; an unknown answer keeps it protected.
    // Returning null makes the rest of the loop treat the change as a new row.
    return fueUsado(lector, tabla, fila.id, { per }) === false || !tieneMonomio(lector, fila) ? null : fila;
  };
  for (const { tbl, id, ...filas } of cambios) {
    const despues = siCompleta(tabla, filas.despues);
    const cambio = { tbl, id, antes: usada(siCompleta(tabla, filas.antes)), despues };
    const per = periodoCerrado(cambio, cerrados);
    if (!per) continue;
    // Also covers rows that usada turned into null, since correcting one of them could make it
    // collide with an index the closing did use.
    if (!cambio.antes && despues && seRepite(lector, tabla, cambios, despues))
      throw rechazoContrato(
        `El período ${per} está cerrado y ya tiene ese índice: no se agrega otra fila con el mismo período, monomio y fórmula (el cálculo usa la primera y el cierre cambiaría). Si el INEI corrigió el índice publicado, use «Cambios contractuales…» en Proyecto (Corregir índice publicado).`,
      );
    // Looks at the type the period closed with, not the one registered now, so a period later
    // marked "Definitivo" still counts until a later closing has a non-zero rreg.
    const sinCobrar = conTipo.get(per) === "Provisional" && !seRegularizo(lector, per);
    // A fixed period reopens only with both conditions: its difference is uncharged and the
    // permission names this period. provisionales is optional, and leaving it out means no.
    const abierto = !fijos.has(per) || (sinCobrar && permisos.provisionales?.(per) === true);
    // Types get the wider condition: while the difference is uncharged, "Definitivo" can go back
    // to "Provisional" without any permission. Index values need `abierto` itself.
    const admite =
      tabla === "reajuste_tipo"
        ? admiteTipo(cambio, abierto || sinCobrar, tipoRegistrado(previo, per))
        : admiteIndice(cambio, abierto, campo => fueUsado(lector, tabla, id, { campo, per }) === false);
    const comoSeguir =
      !abierto && sinCobrar
        ? " Si lo marcó «Definitivo» antes de escribirlo, vuelva su tipo a «Provisional»."
        : "";
    if (!admite)
      throw rechazoContrato(
        `El período ${per} está cerrado con índices definitivos (o sin tipo): su índice no se cambia; uno provisional solo admite su valor definitivo (regístrelo antes de marcar el tipo «Definitivo»). Si el INEI corrigió el índice publicado, use «Cambios contractuales…» en Proyecto (Corregir índice publicado) con la resolución jefatural del INEI.${comoSeguir}`,
      );
  }
}

/**
 * Searches the rows with the whole batch applied, so two equal rows added together are caught too.
 * The row's own id is left out, or an already written row would match itself.
 */
const seRepite = (
  lector: LectorObra,
  tabla: string,
  cambios: readonly CambioFila[],
  fila: FilaObra,
): boolean =>
  conCambios(lector.listar(tabla), cambios, "despues").some(f => f.id !== fila.id && mismaIdentidad(f, fila));

/**
 * conservaSuLugar has already checked these fields. For a new row they would show up as changes
 * and fail the VALORES test, so they are left out of the comparison.
 */
const SOLO_IDENTIDAD = new Set([...IDENTIDAD, "ord"]);

/** La fila sigue siendo la de ese período: ni se borra ni se mueve. */
const conservaSuLugar = ({ antes, despues }: CambioFila): boolean =>
  !!despues && (!antes || (mismaIdentidad(antes, despues) && !difierenNum(antes.ord, despues.ord)));

function admiteTipo(cambio: CambioFila, abierto: boolean, tipoPrevio: string): boolean {
  if (!conservaSuLugar(cambio)) return false;
  const tipo = texto(cambio.despues?.tipo);
  if (abierto) return tipo === "Definitivo" || tipo === "Provisional";
  // Once closed for good, the one move left is to write "Definitivo" where no type was registered;
  // it cannot replace an existing type.
  return tipoPrevio === "" && tipo === "Definitivo";
}

function admiteIndice(cambio: CambioFila, abierto: boolean, posterior: (campo: string) => boolean): boolean {
  if (!conservaSuLugar(cambio)) return false;
  const { antes, despues } = cambio;
  // Every changed field must be one of the values, and either unused by the closing, replaced
  // without being emptied (open), or filled in from blank (fixed). In open period 2, 111 to 115
  // passes and 111 to null does not; in fixed period 1, an empty valor2 can receive 1, but a used
  // valor of 110 cannot change.
  return camposCambiados(cambio, SOLO_IDENTIDAD).every(
    campo =>
      VALORES.has(campo) &&
      (posterior(campo) || (abierto ? !vacio(despues?.[campo]) : vacio(antes?.[campo]))),
  );
}

const SOLO_RESOLUCION = new Set(["rj"]);

export const usaFactoresInei = (lector: LectorObra): boolean =>
  texto(proyectoDe(lector)?.reaj_tipo) === REAJ_TIPO_INEI;

/** El último mes cuyo factor ya entró en un K cerrado; null cuando no hay períodos cerrados. */
export function limiteFactoresInei(lector: LectorObra): { per: number; mes: number } | null {
  const per = ultimoDe(periodosEnCerrado(lector));
  // Sin fecha de inicio no se sabe qué meses entraron: cuentan todos.
  return per ? { per, mes: mesDelPeriodo(proyectoDe(lector)?.inicio, per) ?? 999912 } : null;
}

export function reglaFactoresInei(
  lector: LectorObra,
  cambios: readonly CambioFila[],
  permisos: PermisosRegla,
): void {
  if (permisos.indices() || !usaFactoresInei(lector)) return;
  const limite = limiteFactoresInei(lector);
  if (!limite) return;
  // An unreadable month becomes 999999, above even the 999912 used when the start date is missing,
  // so such a row is not protected.
  const protegido = (fila: FilaObra) => (mesAaaamm(fila.mes) ?? 999999) <= limite.mes;
  for (const cambio of cambios) {
    const { antes, despues } = cambio;
    // When fueUsado cannot tell, a field counts as used if it already had a value; filling a blank
    // one is then let through.
    const entro = (campo: string): boolean =>
      fueUsado(lector, "factores_inei", cambio.id, { campo: campo === "mes" ? "" : campo }) ??
      !vacio(antes?.[campo]);
    const previo = siCompleta("factores_inei", antes);
    if (previo && protegido(previo) && camposCambiados(cambio, SOLO_RESOLUCION).some(entro))
      throw rechazoContrato(
        `El factor del INEI de ${mesDe(previo)} ya entra en el K de los períodos cerrados (hasta el período ${limite.per}; los factores son acumulativos por multiplicación desde la fecha del presupuesto, R.J. del INEI, art. 6): no se cambia ni se borra. Si el INEI corrigió el factor publicado, use «Cambios contractuales…» en Proyecto (Corregir índice publicado) con la resolución jefatural del INEI. ${CIERRES_CONSERVADOS}`,
      );
    // The second check looks at where the row ends up, so it covers both new rows and rows moved
    // into a closed month. A month that was missing is accepted; one already registered is not.
    if (!despues || !protegido(despues)) continue;
    const mes = mesAaaamm(despues.mes);
    // Months are compared as numbers, so "02/2024" collides with "2024-02".
    const yaEsta = conCambios(lector.listar("factores_inei"), cambios, "despues").some(
      f => f.id !== despues.id && mes !== null && mesAaaamm(f.mes) === mes,
    );
    if (yaEsta)
      throw rechazoContrato(
        `El factor del INEI de ${mesDe(despues)} ya entra en el K de los períodos cerrados (hasta el período ${limite.per}) y ya está registrado: no se agrega otra fila del mismo mes (el cálculo usa la primera). Si el INEI corrigió el factor, use «Cambios contractuales…» en Proyecto (Corregir índice publicado).`,
      );
  }
}

/**
 * Keeps the text as written when the month cannot be read, so the message can still point to the
 * row.
 */
function mesDe(fila: FilaObra): string {
  const mes = mesAaaamm(fila.mes);
  return mes === null ? texto(fila.mes) || "(sin mes)" : textoMes(mes);
}
