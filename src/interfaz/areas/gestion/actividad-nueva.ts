// Lo que el programa ya sabe de una actividad que se escribe: nadie lo teclea de memoria.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { useMemo } from "react";
import { fueraDeLista, problema, type ValoresRegistro } from "./campos";
import { type MetaPartida, useMetas } from "./metas";

/** Las partidas del contrato, como se eligen para una actividad. */
export function usePartidasContrato(): readonly MetaPartida[] {
  const { metasPartida } = useMetas();
  return useMemo(() => Object.values(metasPartida).filter(({ enContrato }) => enContrato), [metasPartida]);
}

/** Ninguna actividad empieza antes que la obra. */
export const primerDia = ({ config }: DocumentoGestion, inicioObra: string): string =>
  inicioObra > config.inicio ? inicioObra : config.inicio;

/** Un hito no mide nada: se cumple una vez. */
export const comoHito = <V extends ValoresRegistro>(valores: V): V =>
  Number(valores.duracion || 0) === 0 && valores.duracion !== "" && "unidad" in valores && !valores.resumen
    ? { ...valores, cantidad: Number(valores.cantidad) || 1, unidad: valores.unidad || "und" }
    : valores;

/** Lo que se escribió y no es ninguna partida del contrato. */
export const problemaPartida = (l: string, valor: unknown): string =>
  problema({ k: "partida", l, opcional: true }, valor);

/**
 * Lo que cambia al escribir el código de una partida: con ella viene su unidad y, en una actividad nueva, el nombre y
 * la cantidad que no se escribieron a mano.
 */
export function conPartida(
  partidas: readonly MetaPartida[],
  codigo: string,
  valores: ValoresRegistro,
  limpios: ValoresRegistro,
): ValoresRegistro {
  const deCodigo = (buscado: unknown) => partidas.find(({ cod }) => cod === buscado);
  const elegida = deCodigo(codigo);
  if (!elegida) return { partida: codigo && partidas.length > 0 ? fueraDeLista(codigo) : codigo };
  const suyo = { partida: codigo, unidad: elegida.und };
  if (limpios.id && limpios.nombre) return suyo;
  const previa = deCodigo(valores.partida);
  const aMano = (k: string, antes: unknown) =>
    valores[k] && valores[k] !== limpios[k] && valores[k] !== antes;
  return {
    ...suyo,
    ...(!aMano("nombre", previa?.desc) && { nombre: elegida.desc }),
    ...(!aMano("cantidad", previa?.metrado) && { cantidad: elegida.metrado }),
  };
}
