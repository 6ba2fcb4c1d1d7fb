// Filas de los resúmenes de valorización y cierre que todos sus informes comparten.
import { modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import type { ResultadoMotor } from "@marevia/engine/tipos";
import { type FilaAjustes, lineasAjustesV2 } from "../../common/ajustes-v2";
import { estadoKa, etiquetasValorizacion } from "../../common/ka";
import { type FilaPenalidad, lineasPenalidad } from "../../common/penalidad-periodo";
import { motivoFila } from "../../common/valor-motivo";
import { cls, esc, n4 } from "./pagina";

/** La valorización del corte descuenta la penalidad antes del impuesto. */
export const penAntesIgv = (r: ResultadoMotor): boolean => modoValorizacion(r).penAntesIgv;

export const etqVal = (r: ResultadoMotor) => etiquetasValorizacion(modoValorizacion(r).inei);

const negativo = (valor: unknown) => (cls(valor) ? " neg" : "");
const fila = (rotulo: string, valor: unknown, motivo?: string): string =>
  `<tr><td>${rotulo}</td><td class="n${negativo(valor)}">${n4(valor, 2, motivo)}</td></tr>`;

/** Lo que va antes de la fila `clave` del resumen o, con `despues`, tras ella. */
export function filasPenalidad(
  clave: string,
  periodo: FilaPenalidad | null | undefined,
  antesDelIgv: boolean,
  subtotal: unknown,
  despues = false,
): string {
  const lineas = lineasPenalidad(clave, periodo, antesDelIgv, subtotal);
  return (despues ? lineas.despues : lineas.antes).map(l => fila(l.rotulo, l.valor)).join("");
}

export const lineasV2 = (periodo: (FilaAjustes & { readonly k?: unknown }) | null | undefined): string =>
  lineasAjustesV2(periodo)
    .map(l => fila(esc(l.rotulo), l.valor, motivoFila(periodo!)))
    .join("");

export function textoKa(valor: unknown, decimales: number, aplica: unknown, seUsa = true): string {
  const estado = estadoKa(valor, aplica, seUsa);
  return typeof estado === "number" ? n4(estado, decimales) : estado;
}
