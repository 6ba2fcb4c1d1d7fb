// Una fila que se está escribiendo todavía no es una falla: hasta dejarla, la planilla se lee como antes de ella.

import { useMemo, useRef, useState } from "react";
import type { FilaPlanilla } from "../datos";

interface ConFilas {
  readonly filas: readonly FilaPlanilla[];
}

const leFalta = ({ tipo, _error, _parcial }: FilaPlanilla): boolean =>
  _error !== null || (tipo === "Fila" && _parcial === null);

/** La planilla por mostrar, y a quién le dice la grilla qué filas se escriben. */
export function useEnCurso<P extends ConFilas>(planilla: P): [P, (ids: readonly string[]) => void] {
  const [enCurso, fijarEnCurso] = useState<readonly string[]>([]);
  const anterior = useRef(planilla);
  const mostrada = useMemo(() => {
    const antes = new Map(anterior.current.filas.map(fila => [fila.id, fila]));
    const aMedias = new Set(
      planilla.filas
        .filter(fila => enCurso.includes(fila.id) && leFalta(fila) && !antes.get(fila.id)?._error)
        .map(({ id }) => id),
    );
    if (aMedias.size === 0) {
      anterior.current = planilla;
      return planilla;
    }
    const filas = planilla.filas.map(fila => {
      if (aMedias.has(fila.id)) return { ...fila, _error: null };
      return fila.tipo === "Grupo" ? { ...fila, _subtotal: antes.get(fila.id)?._subtotal ?? null } : fila;
    });
    return { ...anterior.current, filas };
  }, [planilla, enCurso]);
  return [mostrada, fijarEnCurso];
}
