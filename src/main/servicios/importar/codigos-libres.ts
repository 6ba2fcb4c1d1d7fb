// Los códigos que inventa una importación (P-01.01, S10-P0101, 210101-2) se repiten de un presupuesto a otro y
// no nombran lo mismo: los que ya son de otra cosa toman el siguiente sufijo libre.
import { clave, texto } from "@marevia/shared/base/leer";
import type { Registro } from "../filas";

type ConCodigo = Registro & { readonly cod?: unknown };

interface Reparto<F> {
  /** Las filas que faltan, ya con su código. */
  nuevas: F[];
  /** De cada código dado, el definitivo. */
  codigoDe: (cod: unknown) => string;
}

export function repartirCodigos<F extends ConCodigo>(
  filas: readonly F[],
  existentes: readonly ConCodigo[],
  iguales: (una: Registro, otra: Registro) => boolean,
): Reparto<F> {
  const ocupados = new Map<string, Registro>(existentes.map(fila => [clave(fila.cod), fila]));
  const codigos = new Map<string, string>();
  const nuevas: F[] = [];
  for (const fila of filas) {
    const base = texto(fila.cod);
    let cod = base;
    let previa = ocupados.get(clave(cod));
    for (let n = 2; previa && !iguales(previa, fila); n++) {
      cod = `${base}-${n}`;
      previa = ocupados.get(clave(cod));
    }
    codigos.set(base, previa ? texto(previa.cod) : cod);
    if (previa) continue;
    const nueva = { ...fila, cod };
    ocupados.set(clave(cod), nueva);
    nuevas.push(nueva);
  }
  return { nuevas, codigoDe: cod => codigos.get(texto(cod)) ?? texto(cod) };
}

/** El índice que un libro no dice, si alguien ya se lo puso al mismo insumo. */
export function indicesPuestos(existentes: readonly Registro[]): (insumo: Registro) => unknown {
  const nombre = ({ desc, und }: Registro): string => `${clave(desc)}|${clave(und)}`;
  const puestos = new Map(existentes.filter(({ iu }) => iu).map(fila => [nombre(fila), fila.iu]));
  return insumo => insumo.iu ?? puestos.get(nombre(insumo)) ?? null;
}

/** Dos filas con los mismos valores en esos campos. */
export const mismos =
  (...campos: readonly string[]) =>
  (una: Registro, otra: Registro): boolean =>
    campos.every(campo => clave(una[campo]) === clave(otra[campo]));
