// Piezas con que se escriben las distribuciones de columnas. Los anchos van en caracteres.

import type { NombreTabla, TABLES } from "@marevia/shared/catalogo";
import { columnaDeCampo } from "../grilla/campos";
import { anchoColumna, type ColumnaGrilla, type TipoColumna } from "../grilla/tipos";

export type Distribuciones = Record<string, ColumnaGrilla[]>;

type Extra = Partial<ColumnaGrilla>;
type ClaveCampo<T extends NombreTabla> = (typeof TABLES)[T]["fields"][number]["key"];

/** Una distribución sobre una tabla: `c` da la columna de entrada de uno de sus campos. */
export const columnasDe = <T extends NombreTabla>(
  tabla: T,
  escribir: (c: (clave: ClaveCampo<T>, ancho?: number, extra?: Extra) => ColumnaGrilla) => ColumnaGrilla[],
): ColumnaGrilla[] => escribir((clave, ancho, extra) => columnaDeCampo(tabla, clave, ancho, extra));

/** Una columna calculada. */
export const columnaSimple = (
  campo: string,
  titulo: string,
  tipo: TipoColumna,
  ancho = 12,
  extra?: Extra,
): ColumnaGrilla => ({
  campo,
  titulo,
  tipo,
  ancho: anchoColumna(ancho),
  ...(tipo === "num" ? { dec: 2 } : {}),
  ...extra,
});

/** Columnas calculadas cuyos títulos están en una tabla. */
export const columnaTitulada =
  <C extends string>(titulos: Readonly<Record<C, string>>) =>
  (campo: C, tipo: TipoColumna, ancho?: number, extra?: Extra): ColumnaGrilla =>
    columnaSimple(campo, titulos[campo], tipo, ancho, extra);

/** Quién aprobó la fila: lo escribe el programa, y solo se ve cuando hay algo aprobado. */
export const columnasAprobacion = (tabla: NombreTabla): ColumnaGrilla[] => [
  columnaDeCampo(tabla, "aprob_por", 16, { entrada: false, siDatos: true }),
  columnaDeCampo(tabla, "aprob_rol", 12, { entrada: false, siDatos: true }),
];

export const columnaDescPartida = (ancho: number, crecer = false): ColumnaGrilla =>
  columnaSimple("pdesc", "Descripción de la partida", "texto", ancho, { siDatos: true, crecer });
