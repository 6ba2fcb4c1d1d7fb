// El resultado de una obra vacía con las partes que una prueba necesita.
import { compute } from "@marevia/engine/compute";
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";

type Partes = { readonly [C in keyof Omit<ResultadoMotor, "calendario">]?: unknown } & {
  /** Cada fila reemplaza campos de la de su período. */
  readonly calendario?: readonly Partial<FilaCalendario>[];
};

const VACIO = compute({}, { hoy: "2025-06-30" });

export function resultadoDePrueba({ calendario = [], ...partes }: Partes = {}): ResultadoMotor {
  const base = VACIO as unknown as Record<string, object>;
  const cambiadas = Object.entries(partes).map(([clave, parte]) => [
    clave,
    Array.isArray(parte) ? parte : { ...base[clave], ...(parte as object) },
  ]);
  return {
    ...VACIO,
    ...Object.fromEntries(cambiadas),
    calendario: VACIO.calendario.map(fila => ({
      ...fila,
      ...calendario.find(({ per }) => per === fila.per),
    })),
  };
}
