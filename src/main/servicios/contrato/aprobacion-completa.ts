// Una fila aprobada a medias deja sin cálculo el contrato entero: se completa antes de aprobarla.
import type { CambioFila, FilaObra } from "@marevia/shared/base/tipos";
import { ErrorReglaContrato } from "../../db/filas/errores";
import { texto } from "../filas";

/**
 * Both tables map a row's field to the wording used in the message. Key order matters, since it is
 * the order in which missing fields are listed to the user.
 */
const ADICIONAL = {
  cod: "el código",
  desc: "la descripción",
  und: "la unidad",
  pu: "el PU",
  doc: "el documento",
  fecha: "la fecha",
};
const MODIFICACION = {
  num: "el N°",
  tipo: "el tipo",
  par: "la partida",
  cant: "la cantidad",
  doc: "el documento",
  fecha: "la fecha",
};

/**
 * A field counts as missing when texto turns it into an empty string.
 */
const vacios = (fila: FilaObra | null, datos: Readonly<Record<string, string>>): string[] =>
  Object.keys(datos).filter(campo => texto(fila?.[campo]) === "");

export function verificarAprobacionCompleta(tabla: string, cambios: readonly CambioFila[]): void {
  const deContrato = tabla === "contrato";
  const datos: Readonly<Record<string, string>> = deContrato ? ADICIONAL : MODIFICACION;
  for (const { antes, despues } of cambios) {
    // Deleted rows have no despues and drop out here, as do contract rows whose origen is not
    // "Adicional".
    if (despues?.estado !== "Aprobado" || (deContrato && despues.origen !== "Adicional")) continue;
    // Gaps an approved row already had are forgiven, so it stays editable. If it was approved
    // without doc, changing pu passes, but emptying fecha is refused. A row only now becoming
    // approved gets no such allowance.
    const yaFaltaba = antes?.estado === "Aprobado" ? vacios(antes, datos) : [];
    const faltan = vacios(despues, datos).filter(campo => !yaFaltaba.includes(campo));
    if (faltan.length === 0) continue;
    const cual = [despues.num, despues.par, despues.cod].map(texto).find(Boolean) ?? "(sin código)";
    const lista = new Intl.ListFormat("es").format(faltan.map(campo => datos[campo]!));
    throw new ErrorReglaContrato(
      `${deContrato ? "La partida adicional" : "La modificación"} ${cual} no puede estar aprobada sin ${lista}: el contrato quedaría sin cálculo. Complete ese dato y apruébela después.`,
    );
  }
}
