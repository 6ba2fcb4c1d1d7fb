// El documento del contrato principal va una vez, sobre la grilla: sus columnas solo se muestran si hacen falta.

import { claveRegimen } from "@marevia/shared/norma/regimen";
import type { Vistas } from "../../../../respuestas";
import { COLUMNAS_GRILLA } from "../../../columnas";
import type { ColumnaGrilla } from "../../../grilla/tipos";
import { fechaCorta, textoCadena } from "../../../nucleo/formato";
import { documentoAprobacion } from "../../../textos/contrato";
import { conSangria } from "../../../textos/filas";

export type DatosContrato = Vistas["contrato"];

/**
 * Built once at load: the catalogue columns, with only the description indented.
 */
const BASE = COLUMNAS_GRILLA.contrato.map(columna =>
  columna.campo === "desc" ? conSangria(columna) : columna,
);
const DEL_DOCUMENTO = new Set(["doc", "fecha", "estado"]);

const esAdicional = (fila: object): boolean => "origen" in fila && fila.origen === "Adicional";

/**
 * Keeps a document column for Adicional rows alone: the others show blank and cannot be edited,
 * because their value stands once above the table.
 */
const soloAdicionales = (columna: ColumnaGrilla): ColumnaGrilla => ({
  ...columna,
  ...(columna.campo === "doc" && { titulo: "Documento (adicionales)" }),
  formato: (valor, fila) => {
    if (!esAdicional(fila)) return "";
    return columna.tipo === "fecha" ? fechaCorta(valor) : textoCadena(valor);
  },
  editableEn: esAdicional,
  origen: "es el del contrato principal, sobre la tabla",
});

export function columnasContrato({ filas, regimen }: DatosContrato): readonly ColumnaGrilla[] {
  // No result from documentoAprobacion counts as not uniform, so the columns stay visible.
  const uniforme = documentoAprobacion(filas)?.uniforme === true;
  const conAdicionales = filas.some(esAdicional);
  const conValor = (campo: "gg_ad" | "ut_ad") => filas.some(fila => typeof fila[campo] === "number");
  // A rate also shows when some row already holds a number, even 0, so stored data never
  // disappears with the regime.
  const visible: Readonly<Record<string, boolean>> = {
    gg_ad: conAdicionales || conValor("gg_ad"),
    ut_ad: (conAdicionales && claveRegimen(regimen) === "Privado") || conValor("ut_ad"),
  };
  const columnas = BASE.map(columna => {
    const { campo } = columna;
    if (DEL_DOCUMENTO.has(campo)) {
      if (!uniforme) return columna;
      return conAdicionales ? soloAdicionales(columna) : { ...columna, oculta: true };
    }
    // Compared with false on purpose: fields absent from this map give undefined and must remain
    // visible.
    return visible[campo] === false ? { ...columna, oculta: true } : columna;
  });
  // With differing documents the catalogue order stays. Otherwise the two filters move the
  // document and rate columns last, keeping their relative order.
  if (!uniforme) return columnas;
  // Lo que solo llenan unas pocas partidas no deja los montos fuera de la vista.
  const alFinal = ({ campo }: ColumnaGrilla) => DEL_DOCUMENTO.has(campo) || campo in visible;
  return [...columnas.filter(columna => !alFinal(columna)), ...columnas.filter(alFinal)];
}
