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

/** La misma mientras siga a la vista, aunque tome otro código; si no, la que ocupó su lugar en la grilla, o la primera que haya. */
export function partidaVigente(
  cod: string | null,
  visibles: readonly FilaPartida[],
  enSuLugar?: string,
  era?: FilaPartida,
): string | null {
  const conAnalisis = visibles.filter(esPartida);
  const misma = era?.cod === cod && conAnalisis.find(({ id }) => id === era.id);
  if (misma) return misma.cod;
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
  const [cod, elegir] = useState(() =>
    partidaVigente(codigoPedido(params, visibles) ?? ultima().cod, visibles),
  );
  ultima().cod = cod;
  const atendidos = useRef<ParametrosPantalla | null>(null);
  const mostrada = useRef<FilaPartida>(undefined);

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
