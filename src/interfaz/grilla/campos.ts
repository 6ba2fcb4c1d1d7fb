// El paso entre un campo del catálogo y una columna de la grilla.

import { type DefCampo, fieldOf, type NombreTabla, type TipoCampo } from "@marevia/shared/catalogo";
import { anchoColumna, type ColumnaGrilla, type TipoColumna } from "./tipos";

const TIPO_DE_CAMPO: Partial<Record<TipoCampo, TipoColumna>> = {
  code: "codigo",
  memo: "memo",
  num: "num",
  int: "int",
  pct: "pct",
  date: "fecha",
  list: "lista",
};

const CAMPO_DE_TIPO: Partial<Record<TipoColumna, TipoCampo>> = Object.fromEntries(
  Object.entries(TIPO_DE_CAMPO).map(([campo, columna]) => [columna, campo]),
);

const ANCHO_CARACTERES = 11;

/** La columna de entrada de un campo del catálogo; el ancho va en caracteres. */
export function columnaDeCampo(
  tabla: NombreTabla,
  clave: string,
  ancho?: number,
  extra?: Partial<ColumnaGrilla>,
): ColumnaGrilla {
  const campo = fieldOf(tabla, clave);
  if (!campo) throw new Error(`La tabla ${tabla} no tiene el campo ${clave}.`);
  return {
    campo: clave,
    titulo: campo.label,
    tipo: TIPO_DE_CAMPO[campo.kind] ?? "texto",
    ancho: anchoColumna(ancho ?? campo.ancho ?? ANCHO_CARACTERES),
    entrada: true,
    ...(campo.dec === undefined ? {} : { dec: campo.dec }),
    ...(campo.opciones ? { opciones: campo.opciones } : {}),
    ...(campo.fuente ? { fuente: campo.fuente } : {}),
    ...extra,
  };
}

/** El campo con que se valida lo que se escribe en una columna. */
export function campoDeColumna(tabla: NombreTabla | undefined, columna: ColumnaGrilla): DefCampo {
  const delCatalogo = tabla && fieldOf(tabla, columna.campoGuardar ?? columna.campo);
  if (delCatalogo) return columna.def ? { ...delCatalogo, ...columna.def } : delCatalogo;
  return {
    key: columna.campo,
    label: columna.titulo,
    kind: CAMPO_DE_TIPO[columna.tipo] ?? "text",
    ...(columna.opciones ? { opciones: columna.opciones } : {}),
    ...(columna.fuente ? { fuente: columna.fuente } : {}),
    ...columna.def,
  };
}
