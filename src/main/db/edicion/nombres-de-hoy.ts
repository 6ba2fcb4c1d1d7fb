// Lo que se escribe al lado de un código es de la fila que lo tenía en pantalla, aunque al sincronizar tomara otro.
import { type DefCampo, TABLES } from "@marevia/shared/catalogo";
import type { FilaParcial } from "../filas/filas-db";
import type { ObraDb } from "../filas/obra-db";

export function conNombresDeHoy(
  { sinVer }: ObraDb,
  tabla: string,
  filas: readonly FilaParcial[],
): readonly FilaParcial[] {
  const campos: readonly DefCampo[] = TABLES[tabla as keyof typeof TABLES]?.fields ?? [];
  const citan = campos.flatMap(({ key, cita }) => (cita ? [[key, cita] as const] : []));
  return filas.map(fila => {
    const otros = citan.flatMap(([campo, tablas]) => {
      // De la página llega cualquier cosa.
      const escrito = Object(fila)[campo];
      if (typeof escrito !== "string") return [];
      const hoy = tablas.reduce((nombre, citada) => sinVer.codigoDeHoy(citada, nombre), escrito);
      return hoy === escrito ? [] : [[campo, hoy]];
    });
    return otros.length > 0 ? { ...fila, ...Object.fromEntries(otros) } : fila;
  });
}
