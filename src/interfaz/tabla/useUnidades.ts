// La unidad de cada recurso, para proponer su método al agregar una línea al APU.
import { useEffect, useState } from "react";
import { invocar } from "../nucleo/puente";
import type { TablaAlta } from "./reglas-alta";

type Recurso = { cod?: string | null; und?: string | null };

/** La unidad de cada recurso, que propone con qué método entra en un análisis. */
export function useUnidades(tabla: TablaAlta): (cod: string) => unknown {
  const [unidades, fijarUnidades] = useState<ReadonlyMap<string, unknown>>(new Map());
  useEffect(() => {
    if (tabla !== "apu") return;
    let vigente = true;
    invocar<Recurso[]>("datos:listar", { tabla: "recursos" }).then(
      filas => vigente && fijarUnidades(new Map(filas.map(({ cod, und }) => [String(cod), und]))),
      () => {},
    );
    return () => {
      vigente = false;
    };
  }, [tabla]);
  return cod => unidades.get(cod);
}
