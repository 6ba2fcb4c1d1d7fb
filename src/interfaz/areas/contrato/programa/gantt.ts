// El programa por meses: una fila por partida, con la suma de sus tramos, bajo los títulos del presupuesto.

import { agruparPor } from "@marevia/shared/base/agrupar-por";
import { memorizar } from "@marevia/shared/base/memorizar";
import { conTitulos, esSintetica, type Titulo } from "@marevia/shared/metrados/agrupar";
import { esNumeroFinito } from "@marevia/shared/texto/valor-motivo";
import type { Vistas } from "../../../../respuestas";

export type DatosPrograma = Vistas["programa"];
type Tramo = DatosPrograma["filas"][number];

export interface FilaGantt {
  id: string;
  cod: string;
  desc: string;
  /** Del primer período en adelante. */
  montos: readonly number[];
  /** En qué períodos se trabaja; un título no lo dice. */
  activo: readonly boolean[];
  _tipo?: string;
  _nivel: number;
}

const SUBPRESUPUESTO = /^s:[^.]*\./;

const sumarMontos = (filas: readonly (readonly unknown[])[]): number[] => {
  const suma: number[] = [];
  for (const montos of filas) {
    for (let i = 0; i < montos.length; i++) {
      const monto = montos[i];
      suma[i] = (suma[i] ?? 0) + (esNumeroFinito(monto) ? monto : 0);
    }
  }
  return suma;
};

/** Mientras sus tramos no cambien, la fila es el mismo objeto y no se vuelve a dibujar. */
const filaDe = memorizar((...tramos: Tramo[]): Omit<FilaGantt, "_nivel"> & { item: string } => {
  const [{ par, pdesc, _item }] = tramos as [Tramo];
  const montos = sumarMontos(tramos.map(({ p }) => p ?? []));
  const activo = montos.map((_, i) =>
    tramos.some(({ ini, dur }) => {
      const inicio = (ini ?? 0) - 1;
      return inicio >= 0 && i >= inicio && i < inicio + (dur ?? 0);
    }),
  );
  const item = _item ?? "";
  return {
    id: `p:${par}`,
    item,
    cod: item.replace(SUBPRESUPUESTO, "") || String(par),
    desc: String(pdesc ?? ""),
    montos,
    activo,
  };
});

const niveles = new WeakMap<object, FilaGantt>();
/** `conTitulos` copia cada fila: se recupera la de antes. */
function conNivel(fila: ReturnType<typeof filaDe>, _nivel: number): FilaGantt {
  const previa = niveles.get(fila);
  if (previa?._nivel === _nivel) return previa;
  const nueva = { ...fila, _nivel };
  niveles.set(fila, nueva);
  return nueva;
}

export function filasGanttMensual(tramos: readonly Tramo[], titulos: readonly Titulo[]): FilaGantt[] {
  const porPartida = agruparPor(
    tramos.filter(({ par }) => par),
    ({ par }) => par,
  );
  const filas = [...porPartida.values()].map(suyos => ({ fila: filaDe(...suyos) }));
  return conTitulos(filas, titulos, {
    item: ({ fila }) => fila.item,
    campoItem: "cod",
    extra: debajo => ({ montos: sumarMontos(debajo.map(({ fila }) => fila.montos)), activo: [] }),
  }).map(agrupada =>
    esSintetica(agrupada)
      ? (agrupada as unknown as FilaGantt)
      : conNivel((agrupada as (typeof filas)[number]).fila, agrupada._nivel),
  );
}

/** De 1 a 4: qué tan grande es el monto frente al mayor del programa. */
export const nivelIntensidad = (parte: number): number =>
  parte > 0.75 ? 4 : parte > 0.5 ? 3 : parte > 0.25 ? 2 : 1;
