// Índices de los boletines oficiales del INEI que el programa trae consigo. Los demás se cargan de un archivo.
import type { Biblioteca } from "../biblioteca/biblioteca";
import type { ValorIndiceIu } from "../biblioteca/biblioteca-iu";
import boletines from "./iu-boletines-inei.json";

export interface BoletinInei {
  base: string;
  areas: number;
  fuente: string;
  /** Por código, el valor de cada área desde la 1; null donde el INEI no publica ese índice. */
  codigos: Readonly<Record<string, readonly (number | null)[]>>;
}

/** Por mes, "aaaamm". */
export const BOLETINES_INEI_OFICIALES: Readonly<Record<string, BoletinInei>> = boletines;

export const listarValoresBoletinesOficiales = (): ValorIndiceIu[] =>
  Object.entries(BOLETINES_INEI_OFICIALES).flatMap(([yyyymm, { base, fuente, codigos }]) =>
    Object.entries(codigos).flatMap(([cod, valores]) =>
      valores.flatMap((valor, i) =>
        valor ? [{ base, area: String(i + 1), cod, yyyymm, valor, tipo: "Definitivo", fuente }] : [],
      ),
    ),
  );

/** Agrega los que faltan; lo que la biblioteca ya tiene, aunque sea provisional, no se toca. */
export async function cargarBoletinesOficialesEnBiblioteca(
  biblioteca: Pick<Biblioteca, "valorIu" | "cargarValoresIu">,
): Promise<{ agregados: number; omitidos: number; meses: string[] }> {
  const valores = listarValoresBoletinesOficiales();
  const faltan = valores.filter(v => !biblioteca.valorIu(v.area, v.cod, v.yyyymm, v.base));
  return {
    agregados: faltan.length > 0 ? await biblioteca.cargarValoresIu(faltan) : 0,
    omitidos: valores.length - faltan.length,
    meses: Object.keys(BOLETINES_INEI_OFICIALES).sort(),
  };
}
