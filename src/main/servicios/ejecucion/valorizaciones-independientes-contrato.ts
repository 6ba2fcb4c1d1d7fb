// A qué valorización va cada partida del contrato, y qué parte de lo ejecutado es mayor metrado.

import { memorizar } from "@marevia/shared/base/memorizar";
import { roundHalfAwayFromZero } from "@marevia/shared/base/round";
import type { Fila } from "@marevia/shared/catalogo";
import { clave, type Lectura, numero, texto } from "../filas";

export interface PartidaPorTipo {
  /** "OP", o "AD:" y el documento en mayúsculas. */
  bloque: string;
  adicional: boolean;
  doc: string;
  pu: number;
  /** Tasas propias de un adicional. */
  gg: number | null;
  ut: number | null;
  /** Lo que una cantidad acumulada tiene de mayor metrado. */
  mayores(cantidad: number): number;
  /** Lo que la cantidad vigente debe a mayores metrados y a adicionales que aumentan la partida. */
  deOtras(vigente: number): number;
}

export const cantidad = (x: number): number => roundHalfAwayFromZero(x, 6);

type Filas<T extends "contrato" | "modificaciones"> = readonly Readonly<Fila<T>>[];

const armar = memorizar(
  (
    contrato: Filas<"contrato">,
    modificaciones: Filas<"modificaciones">,
  ): ReadonlyMap<string, PartidaPorTipo> => {
    const sumas = {
      mayor: new Map<string, number>(),
      adicional: new Map<string, number>(),
      deductivo: new Map<string, number>(),
    };
    for (const { tipo, estado, par, cant } of modificaciones) {
      if (estado !== "Aprobado" || !texto(tipo)) continue;
      const suma =
        tipo === "Mayor metrado" ? sumas.mayor : tipo === "Adicional" ? sumas.adicional : sumas.deductivo;
      suma.set(clave(par), (suma.get(clave(par)) ?? 0) + (numero(cant) ?? 0));
    }
    return new Map(
      contrato.flatMap(fila => {
        const cod = clave(fila.cod);
        if (!cod) return [];
        const adicional = fila.origen === "Adicional";
        const mayor = adicional ? 0 : (sumas.mayor.get(cod) ?? 0);
        const otras = mayor + (adicional ? 0 : (sumas.adicional.get(cod) ?? 0));
        const base = (fila.cbase ?? 0) - (sumas.deductivo.get(cod) ?? 0);
        const partida: PartidaPorTipo = {
          bloque: adicional ? `AD:${clave(fila.doc)}` : "OP",
          adicional,
          doc: texto(fila.doc),
          pu: fila.pu ?? 0,
          gg: fila.gg_ad,
          ut: fila.ut_ad,
          mayores: q => (mayor > 0 ? Math.min(Math.max(q - base, 0), mayor) : 0),
          deOtras: vigente => (otras > 0 ? Math.min(Math.max(vigente - base, 0), otras) : 0),
        };
        return [[cod, partida] as const];
      }),
    );
  },
);

export const partidasPorTipo = ({ db }: Lectura): ReadonlyMap<string, PartidaPorTipo> =>
  armar(db.listado("contrato"), db.listado("modificaciones"));
