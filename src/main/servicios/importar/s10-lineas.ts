// Cuánto de cada recurso pide una línea de análisis de S10, por unidad de lo que analiza.
import { type CatalogoS10, IMPORTADO, PORCENTAJE_MO, type RecursoS10 } from "./s10-catalogo";
import { R2, R4 } from "./s10-celdas";
import { tipoDesdeSeccionOCodigo } from "./s10-codigos";
import type { BloqueApuS10, LineaApuS10 } from "./s10-tipos";

/** Cuánto rinde la cuadrilla en una jornada; el equipo puede tener su propio rendimiento. */
export interface Rendimiento {
  jor: number;
  principal: number | null;
  equipo: number | null;
}

const positivo = (n: number | null): number | null => (n !== null && n > 0 ? n : null);

export function rendimientoDe({ jor, rendMo, rendEq }: BloqueApuS10): Rendimiento {
  const equipo = positivo(rendEq);
  return { jor: positivo(jor) ?? 8, principal: positivo(rendMo) ?? equipo, equipo };
}

const rendimientoPara = ({ principal, equipo }: Rendimiento, und: string): number | null =>
  und === "hm" ? (equipo ?? principal) : principal;

/** El aporte de una cuadrilla; null si falta ella o el rendimiento. */
export function porCuadrilla(cuad: number | null, rendimiento: Rendimiento, und: string): number | null {
  const rend = rendimientoPara(rendimiento, und);
  return cuad !== null && cuad > 0 && rend !== null ? R4((cuad * rendimiento.jor) / rend) : null;
}

export const cantidadS10 = ({ cant }: LineaApuS10): number | null =>
  cant !== null && cant >= 0 ? R4(cant) : null;

export const cantidadDe = (linea: LineaApuS10, rendimiento: Rendimiento, und = ""): number =>
  cantidadS10(linea) ?? porCuadrilla(linea.cuad, rendimiento, und) ?? 0;

export function registrarLinea(
  catalogo: CatalogoS10,
  { seccion, cod, desc, und }: LineaApuS10,
  precio: number | null,
): RecursoS10 {
  const tipo = tipoDesdeSeccionOCodigo(seccion, cod, und, catalogo.esquema);
  return catalogo.registrar({ cod, desc, tipo, und, precio, sust: IMPORTADO });
}

export interface Medida {
  recurso: RecursoS10;
  cantidad: number;
}

/** Un porcentaje de otra cosa que la mano de obra vale su parcial, si no sale de cantidad por precio. */
function medirPorcentual(catalogo: CatalogoS10, linea: LineaApuS10): Medida {
  const cantidad = R4((linea.cant ?? 0) / 100);
  const precio = R4(linea.precio ?? 0);
  const producto = R2(cantidad * precio);
  const esperado = linea.parcial === null ? producto : Math.max(0, R2(linea.parcial));
  return Math.abs(producto - esperado) <= 0.005
    ? { recurso: registrarLinea(catalogo, linea, precio), cantidad }
    : { recurso: registrarLinea(catalogo, linea, esperado), cantidad: 1 };
}

/** El recurso de una línea que no es subpartida, y cuánto pide de él. */
export function medirLinea(catalogo: CatalogoS10, linea: LineaApuS10, rendimiento: Rendimiento): Medida {
  if (linea.und.startsWith("%") && linea.und !== PORCENTAJE_MO) return medirPorcentual(catalogo, linea);
  const recurso = registrarLinea(catalogo, linea, linea.precio ?? catalogo.precioDe(linea.cod));
  return { recurso, cantidad: cantidadDe(linea, rendimiento, recurso.und) };
}
