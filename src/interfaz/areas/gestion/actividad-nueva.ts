// Lo que el programa ya sabe de una actividad que se escribe: nadie lo teclea de memoria.
import type { DocumentoGestion } from "@marevia/shared/gestion/modelo";
import { redondear } from "@marevia/shared/gestion/modelo-lectores";
import { useMemo } from "react";
import { parecidas } from "../../grilla/sugerencias";
import { fueraDeLista, problema, type ValoresRegistro } from "./campos";
import { type MetaPartida, useMetas } from "./metas";
import { cantidadGestion } from "./rotulos";

/** Las partidas del contrato, como se eligen para una actividad. */
export function usePartidasContrato(): readonly MetaPartida[] {
  const { metasPartida } = useMetas();
  return useMemo(() => Object.values(metasPartida).filter(({ enContrato }) => enContrato), [metasPartida]);
}

/** Ninguna actividad empieza antes que la obra. */
export const primerDia = ({ config }: DocumentoGestion, inicioObra: string): string =>
  inicioObra > config.inicio ? inicioObra : config.inicio;

const yaEstaba = ({ id, nombre }: ValoresRegistro): boolean => Boolean(id && nombre);

/** Un hito no mide nada: se cumple una vez. `limpios` es lo que venía puesto. */
export function comoHito<V extends ValoresRegistro>(valores: V, limpios: ValoresRegistro): V {
  const { duracion, cantidad, unidad, resumen } = valores;
  if (duracion === "" || Number(duracion || 0) !== 0 || !("unidad" in valores) || resumen) return valores;
  const escrita = yaEstaba(limpios) || unidad !== limpios.unidad;
  return { ...valores, cantidad: Number(cantidad) || 1, unidad: (escrita && unidad) || "hito" };
}

/** Lo que se escribió y no es ninguna partida del contrato. */
export const problemaPartida = (l: string, valor: unknown): string =>
  problema({ k: "partida", l, opcional: true }, valor);

/** Lo que otras actividades aún no toman de una partida. */
const porRepartir = (
  { actividades }: DocumentoGestion,
  { cod, vigente }: MetaPartida,
  id: unknown,
): number => {
  const tomado = actividades
    .filter(otra => otra.partida === cod && otra.id !== id)
    .reduce((suma, { cantidad }) => suma + cantidad, 0);
  return Math.max(0, redondear(vigente - tomado));
};

/** Cuánto queda de su partida, si la actividad toma más o aún no toma nada. */
export function avisoAlcance(
  g: DocumentoGestion,
  partidas: readonly MetaPartida[],
  { id, partida, cantidad }: ValoresRegistro,
): string {
  const suya = partidas.find(({ cod }) => cod === partida);
  if (!suya) return "";
  const quedan = porRepartir(g, suya, id);
  if (Number(cantidad) > 0 && Number(cantidad) <= quedan) return "";
  const [toda, resto] = [suya.vigente, quedan].map(n => cantidadGestion(n));
  return `La partida tiene ${toda} ${suya.und} y las otras actividades le dejan ${resto} a esta. Si hace más, réstelo de ellas.`;
}

/**
 * Lo que cambia al escribir el código de una partida: con ella viene su unidad y, en una actividad nueva, el nombre y
 * la cantidad que no se escribieron a mano. Con ella también se van.
 */
export function conPartida(
  g: DocumentoGestion,
  partidas: readonly MetaPartida[],
  codigo: string,
  valores: ValoresRegistro,
  limpios: ValoresRegistro,
): ValoresRegistro {
  const [previa, elegida] = [valores.partida, codigo].map(buscado => {
    const partida = partidas.find(({ cod }) => cod === buscado);
    return partida && { ...partida, metrado: porRepartir(g, partida, limpios.id) };
  });
  const traer = (k: string, dato: "desc" | "metrado" | "und") => {
    const valor = valores[k];
    const aMano = valor && valor !== limpios[k] && valor !== previa?.[dato];
    return !aMano && { [k]: elegida ? elegida[dato] : limpios[k] };
  };
  const otras = () =>
    parecidas(
      codigo,
      partidas.map(({ cod }) => cod),
      partidas.map(({ desc }) => desc),
    );
  return {
    partida: elegida || !codigo || partidas.length === 0 ? codigo : fueraDeLista(codigo, otras()),
    ...(elegida ? { unidad: elegida.und } : traer("unidad", "und")),
    ...(!yaEstaba(limpios) && { ...traer("nombre", "desc"), ...traer("cantidad", "metrado") }),
  };
}
