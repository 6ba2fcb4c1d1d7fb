// Las listas del formulario guiado, con la descripción de cada partida o recurso.

import type { DefCampo } from "@marevia/shared/catalogo";
import { useEffect, useMemo, useState } from "react";
import { invocar } from "../nucleo/puente";
import type { OpcionesCampo } from "./CampoAlta";
import { type Codigos, camposAlta } from "./fila-alta";
import type { TablaAlta } from "./reglas-alta";

/** De dónde salen las descripciones de las partidas o recursos que se eligen. */
const ORIGEN_ROTULOS: Partial<Record<TablaAlta, string>> = {
  apu: "recursos",
  metrados: "partidas",
  modificaciones: "contrato",
  avances: "contrato",
};

/**
 * All three fields may be missing or null because rows of `recursos`, `partidas` and `contrato`
 * are read through this one shape.
 */
type FilaRotulo = { cod?: string | null; desc?: string | null; und?: string | null };

function usarRotulos(tabla: TablaAlta): ReadonlyMap<string, string> {
  const [rotulos, fijarRotulos] = useState<ReadonlyMap<string, string>>(new Map());
  useEffect(() => {
    const origen = ORIGEN_ROTULOS[tabla];
    if (!origen) return;
    // Cleared on cleanup, so a reply arriving after `tabla` changes or the form unmounts cannot
    // overwrite the labels of the table now shown.
    let vigente = true;
    invocar<FilaRotulo[]>("datos:listar", { tabla: origen }).then(
      filas => {
        // Rows with a null or empty code are dropped here, which is what makes `f.cod!` below
        // hold.
        const conCodigo = filas.filter(({ cod }) => cod);
        // Empty parts leave no stray separator: code "A1", description "Cemento" and a null unit
        // give "A1 · Cemento". If a code repeats, the last row wins in the Map.
        const pares = conCodigo.map(
          f => [f.cod!, [f.cod, f.desc, f.und].filter(Boolean).join(" · ")] as const,
        );
        if (vigente) fijarRotulos(new Map(pares));
      },
      () => {},
    );
    return () => {
      vigente = false;
    };
  }, [tabla]);
  return rotulos;
}

/** Las opciones de cada campo que se elige de una lista. */
export function usarOpcionesAlta(tabla: TablaAlta, codigos: Codigos): ReadonlyMap<string, OpcionesCampo> {
  const rotulos = usarRotulos(tabla);
  return useMemo(() => {
    const opcionesDe = ({ key, opciones, fuente, aviso }: DefCampo): OpcionesCampo | undefined => {
      if (opciones) return opciones.map(opcion => [opcion, opcion]);
      // Returning undefined keeps the field out of the resulting map, unlike a source without
      // codes, which yields an empty list and stays in.
      if (!fuente || aviso) return undefined;
      const conRotulo = key === "par" || key === "rec";
      // `codigos` alone decides which choices exist and their order; a code without a loaded label
      // shows as itself, so the list works before the request ends or if it fails.
      return (codigos[fuente] ?? []).map(cod => [cod, (conRotulo && rotulos.get(cod)) || cod]);
    };
    return new Map(
      camposAlta(tabla).flatMap(campo => {
        const opciones = opcionesDe(campo);
        return opciones ? [[campo.key, opciones] as const] : [];
      }),
    );
  }, [tabla, codigos, rotulos]);
}
