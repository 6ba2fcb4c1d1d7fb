// La partida cuyo análisis se muestra.

import { type RefObject, useEffect, useRef, useState } from "react";
import type { ApiGrilla } from "../../../grilla/tipos";
import { type ParametrosPantalla, useEstado } from "../../../nucleo/estado";
import { recuerdoDeObra } from "../../../nucleo/recuerdo";
import { esPartida, type FilaPartida } from "./datos";

/** El código de la partida que pide un enlace a esta pantalla. */
export function codigoPedido(
  { par, tabla, fila }: ParametrosPantalla,
  visibles: readonly FilaPartida[],
): string | null {
  if (typeof par === "string" && par) return par;
  return (tabla === "partidas" && visibles.find(({ id }) => id === fila)?.cod) || null;
}

/** El de la partida que se mostraba con ese código; nulo si ya no está. */
const conCodigoDeHoy = (cod: string | null, visibles: readonly FilaPartida[], era?: FilaPartida) =>
  (era?.cod === cod && visibles.find(fila => esPartida(fila) && fila.id === era.id)?.cod) || null;

/** La misma mientras siga a la vista, aunque tome otro código; si no, la que ocupó su lugar en la grilla, o la primera que haya. */
export function partidaVigente(
  cod: string | null,
  visibles: readonly FilaPartida[],
  enSuLugar?: string,
  era?: FilaPartida,
): string | null {
  const deHoy = conCodigoDeHoy(cod, visibles, era);
  if (deHoy) return deHoy;
  const conAnalisis = visibles.filter(esPartida);
  if (conAnalisis.some(fila => fila.cod === cod)) return cod;
  const lugar = visibles.findIndex(({ id }) => id === enSuLugar);
  const vecina = lugar < 0 ? undefined : visibles.slice(lugar).find(esPartida);
  return (vecina ?? conAnalisis[0])?.cod ?? null;
}

/** Al volver a la pantalla se sigue con la misma. */
const ultima = recuerdoDeObra((): { cod: string | null } => ({ cod: null }));

export function usePartidaElegida(visibles: readonly FilaPartida[], grilla: RefObject<ApiGrilla | null>) {
  const params = useEstado(e => e.params);
  // Desde el primer dibujo: su análisis se pide una sola vez.
  const [elegido, elegir] = useState(() =>
    partidaVigente(codigoPedido(params, visibles) ?? ultima().cod, visibles),
  );
  const mostrada = useRef<FilaPartida>(undefined);
  // Desde el mismo dibujo en que toma otro código: si no, por un momento se escribiría en la de otro.
  const cod = conCodigoDeHoy(elegido, visibles, mostrada.current) ?? elegido;
  ultima().cod = cod;
  const atendidos = useRef<ParametrosPantalla | null>(null);

  // Solo al llegar datos: la recién creada se muestra aunque la lista todavía no la traiga.
  useEffect(() => {
    const pedido = atendidos.current === params ? null : codigoPedido(params, visibles);
    atendidos.current = params;
    const enSuLugar = grilla.current?.filasSeleccionadas()[0]?.id;
    const { current: era } = mostrada;
    elegir(actual => partidaVigente(pedido ?? actual, visibles, enSuLugar, era));
  }, [params, visibles, grilla]);
  useEffect(() => {
    mostrada.current = visibles.find(fila => esPartida(fila) && fila.cod === cod);
  }, [cod, visibles]);

  return [cod, elegir] as const;
}
