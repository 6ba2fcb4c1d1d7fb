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

type FilaRotulo = { cod?: string | null; desc?: string | null; und?: string | null };

/** Las partidas o recursos que se eligen, por código. */
function useOrigen(tabla: TablaAlta): ReadonlyMap<string, FilaRotulo> {
  const [porCodigo, fijarPorCodigo] = useState<ReadonlyMap<string, FilaRotulo>>(new Map());
  useEffect(() => {
    const origen = ORIGEN_ROTULOS[tabla];
    if (!origen) return;
    let vigente = true;
    invocar<FilaRotulo[]>("datos:listar", { tabla: origen }).then(
      filas => {
        const conCodigo = filas.filter(({ cod }) => cod);
        if (vigente) fijarPorCodigo(new Map(conCodigo.map(fila => [fila.cod!, fila])));
      },
      () => {},
    );
    return () => {
      vigente = false;
    };
  }, [tabla]);
  return porCodigo;
}

const rotuloDe = ({ cod, desc, und }: FilaRotulo) => [cod, desc, und].filter(Boolean).join(" · ");

interface OpcionesAlta {
  /** Las de cada campo que se elige de una lista. */
  opciones: ReadonlyMap<string, OpcionesCampo>;
  /** La unidad de cada código que se puede elegir. */
  unidadDe: (cod: string) => unknown;
}

export function useOpcionesAlta(tabla: TablaAlta, codigos: Codigos): OpcionesAlta {
  const origen = useOrigen(tabla);
  const opciones = useMemo(() => {
    const opcionesDe = ({ key, opciones, fuente, aviso }: DefCampo): OpcionesCampo | undefined => {
      if (opciones) return opciones.map(opcion => [opcion, opcion]);
      if (!fuente || aviso) return undefined;
      const conRotulo = key === "par" || key === "rec";
      return (codigos[fuente] ?? []).map(cod => [
        cod,
        conRotulo ? rotuloDe(origen.get(cod) ?? { cod }) : cod,
      ]);
    };
    return new Map(
      camposAlta(tabla).flatMap(campo => {
        const opciones = opcionesDe(campo);
        return opciones ? [[campo.key, opciones] as const] : [];
      }),
    );
  }, [tabla, codigos, origen]);
  return { opciones, unidadDe: cod => origen.get(cod)?.und };
}
