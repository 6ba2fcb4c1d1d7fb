// Pedir al servidor la lista de participantes o de obras en la nube, y decir por qué no llega.
import { mensajeDe } from "@marevia/shared/base/errores";
import { useEffect, useState } from "react";
import type { Respuestas } from "../../../respuestas";
import { useEstado } from "../../nucleo/estado";
import { invocar } from "../../nucleo/puente";

/**
 * Una lista que da el servidor. Se lee otra vez con otra obra, tras cada sincronización y al volver a elegir la pantalla;
 * si no llega, dice por qué.
 */
export function useListaNube<C extends "sync:miembros" | "sync:obrasRemotas">(canal: C) {
  const obra = useEstado(e => e.obra.nube?.obraId);
  const ultima = useEstado(e => e.sync.ultima);
  const elegida = useEstado(e => e.params);
  const [lista, fijar] = useState<Respuestas[C] | null>(null);
  const [espera, fijarEspera] = useState("Consultando al servidor…");
  // biome-ignore lint/correctness/useExhaustiveDependencies: cada uno puede traer otras filas.
  useEffect(() => {
    let vigente = true;
    invocar(canal).then(
      leida => vigente && fijar(leida),
      error => {
        if (!vigente) return;
        fijar(null);
        fijarEspera(mensajeDe(error));
      },
    );
    return () => {
      vigente = false;
    };
  }, [canal, obra, ultima, elegida]);
  return { lista, fijar, espera };
}
