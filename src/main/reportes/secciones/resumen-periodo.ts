// El resumen de un período, del costo directo al abono: lo llevan la valorización y su cierre.
import { modoValorizacion } from "@marevia/engine/compute/modo-cierre";
import type { FilaCalendario, ResultadoMotor } from "@marevia/engine/tipos";
import { ROTULO_RAD } from "../../../common/ajustes-v2";
import { motivoFila } from "../../../common/valor-motivo";
import { etqVal, filasPenalidad, lineasV2 } from "../filas-resumen";
import { cls, esc, n4 } from "../pagina";

export interface FilaResumen {
  rotulo: string;
  clase?: "tot" | "neto";
}

interface PartesResumen {
  /** Del calendario; sin ella, el resumen va sin ajustes ni abono. */
  periodo: FilaCalendario | undefined;
  /** Los importes, por su clave. */
  resumen: Readonly<Record<string, unknown>>;
  /** Cómo se llama la detracción en la moneda de la obra. */
  detraccion: string;
  /** Cambia el rótulo o la clase de una fila. */
  fila?(clave: string, rotulo: string): FilaResumen;
  /** HTML de las filas que van justo antes del subtotal. */
  antesDelSubtotal?: string;
}

export function filasResumen(r: ResultadoMotor, partes: PartesResumen): string {
  const { periodo, resumen, detraccion, antesDelSubtotal = "" } = partes;
  const { fila = (_, rotulo) => ({ rotulo }) } = partes;
  const { penAntesIgv } = modoValorizacion(r);
  const motivo = motivoFila(periodo ?? resumen);
  const linea = ({ rotulo, clase }: FilaResumen, valor: unknown, decimales?: number) =>
    `<tr${clase ? ` class="${clase}"` : ""}><td>${esc(rotulo)}</td><td class="n${cls(valor) && " neg"}">${n4(valor, decimales, motivo)}</td></tr>`;
  const penalidad = (clave: string, despues?: boolean) =>
    filasPenalidad(clave, periodo, penAntesIgv, resumen.sub, despues);

  const filas = etqVal(r).map(([clave, rotulo, decimales]) =>
    [
      clave === "sub" ? lineasV2(periodo) : "",
      penalidad(clave),
      clave === "sub" ? antesDelSubtotal : "",
      linea(fila(clave, rotulo), resumen[clave], decimales),
      penalidad(clave, true),
      clave === "reaj" && Number(periodo?.rad ?? 0) !== 0 ? linea({ rotulo: ROTULO_RAD }, periodo?.rad) : "",
    ].join(""),
  );
  if (periodo && "detr" in periodo) {
    filas.push(linea({ rotulo: detraccion }, periodo.detr));
    if ("rigv" in periodo) filas.push(linea({ rotulo: "Retención del IGV (3 %)" }, periodo.rigv));
    filas.push(linea({ rotulo: "Neto a abonar en la cuenta del contratista", clase: "neto" }, periodo.abono));
  }
  return filas.join("");
}
