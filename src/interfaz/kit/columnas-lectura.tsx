// Las columnas de una tabla de lectura: de qué campo sale cada celda y cómo se escribe.

import type { ReactNode } from "react";
import { fechaDmaOGuion, formatoPorcentaje, textoCadena, textoYClase } from "../nucleo/formato";
import { TextoOk } from "./Insignia";

type Formato = "texto" | "num" | "pct" | "fecha" | "estado";

export interface ColumnaLectura<F> {
  titulo: string;
  campo?: keyof F & string;
  /** Por defecto, texto. */
  formato?: Formato;
  dec?: number;
  /** El contenido de la celda, cuando no es un campo. */
  celda?: (fila: F) => ReactNode;
  /** A la derecha, como las cifras. */
  num?: boolean;
  /** Explicación del título. */
  ayuda?: string;
}

/** Dos columnas pueden titularse igual bajo distintos grupos. */
export const claveColumna = <F,>({ campo, titulo }: ColumnaLectura<F>): string => campo ?? titulo;

export const esCifra = <F,>({ formato, num }: ColumnaLectura<F>): boolean =>
  num ?? (formato === "num" || formato === "pct");

function Cifra({ valor, dec, pct }: { valor: unknown; dec?: number; pct?: boolean }) {
  const { texto, clase } = textoYClase(valor, dec);
  return <span className={clase}>{(pct ? formatoPorcentaje(valor, dec) : texto) || "—"}</span>;
}

export function contenidoCelda<F>({ campo, formato, dec, celda }: ColumnaLectura<F>, fila: F): ReactNode {
  if (celda) return celda(fila);
  const valor = campo && fila[campo];
  // Un título o un total no lleva todos los campos; el que falta en un registro viene nulo.
  if (valor === undefined) return null;
  switch (formato) {
    case "num":
    case "pct":
      return <Cifra valor={valor} dec={dec} pct={formato === "pct"} />;
    case "fecha":
      return fechaDmaOGuion(valor);
    case "estado":
      return <TextoOk texto={textoCadena(valor)} />;
    default:
      return textoCadena(valor);
  }
}
