// El resumen de un período, del costo directo al abono: lo llevan la valorización y su cierre.
import { modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { estadoKa, etiquetasValorizacion } from "@marevia/shared/indices/ka";
import { conImpuesto } from "@marevia/shared/texto/internacional";
import { muestraAbono, ROTULO_ABONO, ROTULO_RETENCION_IGV } from "@marevia/shared/texto/moneda";
import { motivoFila } from "@marevia/shared/texto/valor-motivo";
import { type FilaAjustes, lineasAjustesV2 } from "@marevia/shared/valorizacion/ajustes-v2";
import { type FilaPenalidad, lineasPenalidad } from "@marevia/shared/valorizacion/penalidad-periodo";
import { lineasReajustePropio } from "../../../servicios/indices/reajuste-formulas";
import { esc, n4 } from "../../pagina";
import { conSigno } from "../../piezas";

/** La valorización del corte descuenta la penalidad antes del impuesto. */
export const penAntesIgv = (r: ResultadoMotor): boolean => modoValorizacion(r).penAntesIgv;

const etqVal = (r: ResultadoMotor) => etiquetasValorizacion(modoValorizacion(r).inei);

export interface FilaResumen {
  rotulo: string;
  clase?: "tot" | "neto";
}

const linea = ({ rotulo, clase }: FilaResumen, valor: unknown, motivo?: string, decimales?: number): string =>
  `<tr${clase ? ` class="${clase}"` : ""}><td>${esc(conImpuesto(rotulo))}</td>${conSigno(valor, decimales, motivo)}</tr>`;

/** Lo que va antes de la fila `clave` del resumen o, con `despues`, tras ella. */
export function filasPenalidad(
  clave: string,
  periodo: FilaPenalidad | null | undefined,
  antesDelIgv: boolean,
  subtotal: unknown,
  despues = false,
): string {
  const lineas = lineasPenalidad(clave, periodo, antesDelIgv, subtotal);
  return (despues ? lineas.despues : lineas.antes).map(l => linea(l, l.valor)).join("");
}

export const lineasV2 = (
  periodo: (FilaAjustes & { readonly k?: unknown }) | null | undefined,
  fila: PartesResumen["fila"] = (_, rotulo) => ({ rotulo }),
): string =>
  lineasAjustesV2(periodo)
    .map(({ clave, rotulo, valor }) => linea(fila(clave, rotulo), valor, motivoFila(periodo!)))
    .join("");

export function textoKa(valor: unknown, decimales: number, aplica: unknown, seUsa = true): string {
  const estado = estadoKa(valor, aplica, seUsa);
  return typeof estado === "number" ? n4(estado, decimales) : estado;
}

interface PartesResumen {
  /** Del calendario; sin ella, el resumen va sin ajustes ni abono. */
  periodo: FilaCalendario | undefined;
  /** Los importes, por su clave. */
  resumen: Readonly<Record<string, unknown>>;
  /** Cómo se llama la detracción en la moneda de la obra. */
  detraccion: string;
  /** Cambia el rótulo o la clase de una fila. */
  fila(clave: string, rotulo: string): FilaResumen;
}

/** Lo que no entra en el subtotal cuando el reajuste se paga en la liquidación. */
const EN_LIQUIDACION = new Set(["reaj", "ddir", "dmat", "dav", "dr", "rreg"]);
const NOTA_DIFERIDO = `<tr><td colspan="2"><small>El reajuste, sus deducciones, la retención por atraso y las regularizaciones se muestran como información: se pagan en la liquidación (RLGCP 209.4) y no entran en el subtotal.</small></td></tr>`;

export function filasResumen(r: ResultadoMotor, partes: PartesResumen): string {
  const { periodo, resumen, detraccion } = partes;
  const { penAntesIgv, reajDif } = modoValorizacion(r);
  const fila = (clave: string, rotulo: string) =>
    partes.fila(clave, reajDif && EN_LIQUIDACION.has(clave) ? `${rotulo} (en la liquidación)` : rotulo);
  const motivo = motivoFila(periodo ?? resumen);
  const penalidad = (clave: string, despues?: boolean) =>
    filasPenalidad(clave, periodo, penAntesIgv, resumen.sub, despues);

  const filas = etqVal(r).map(([clave, rotulo, decimales]) =>
    [
      clave === "sub" ? lineasV2(periodo, fila) : "",
      penalidad(clave),
      clave === "sub" && reajDif ? NOTA_DIFERIDO : "",
      linea(fila(clave, rotulo), resumen[clave], motivo, decimales),
      penalidad(clave, true),
      ...(clave === "reaj" ? lineasReajustePropio(r, periodo).map(l => linea(l, l.valor, motivo)) : []),
    ].join(""),
  );
  if (periodo && muestraAbono(periodo)) {
    filas.push(linea({ rotulo: detraccion }, periodo.detr, motivo));
    if ("rigv" in periodo) filas.push(linea({ rotulo: ROTULO_RETENCION_IGV }, periodo.rigv, motivo));
    const abono = { rotulo: ROTULO_ABONO, clase: "neto" } as const;
    filas.push(linea(abono, periodo.abono, motivo));
  }
  return filas.join("");
}
