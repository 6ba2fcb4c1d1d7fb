// Lo que recibe quien arma las hojas de un libro.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/tipos";
import type { IdentidadReporte } from "../../../common/membrete";
import type { SesionLectura } from "../../db/lectura";
import type { ObraSesion } from "../../db/sesion";
import type { CeldaFormula, Hoja, Libro } from "./documento";

export type { CeldaFormula } from "./documento";

export interface ColumnaHoja {
  clave: string;
  titulo: string;
  /** En caracteres. */
  ancho: number;
  tipo?: "num" | "num3" | "num4" | "pct" | "int" | "fecha" | "texto";
}

export type FilaHoja = Readonly<Record<string, unknown>>;

export interface OpcionesHoja {
  /** Columnas con subtotales en los títulos y un total al final. */
  totales?: readonly string[];
  /** La columna que se sangra según el nivel de la fila. */
  sangria?: string;
  /** `ultima` es la última fila bajo un título; -1 si la fila no es un título o no tiene nada debajo. */
  formulaFila?: (
    fila: FilaHoja,
    numero: number,
    letra: (clave: string) => string,
    ultima: number,
  ) => Readonly<Record<string, CeldaFormula>>;
  /** Filas que se ven como títulos sin serlo. */
  titulos?: (fila: FilaHoja) => boolean;
}

/** Agrega una hoja al final del libro; quien la pidió puede seguir escribiendo en ella. */
export type ConstructorHoja = (
  libro: Libro,
  nombre: string,
  titulo: string,
  ident: string,
  columnas: readonly ColumnaHoja[],
  filas: readonly object[],
  opciones?: OpcionesHoja,
) => Hoja;

/** Con qué se pide un libro. */
export interface DatosLibro extends Partial<IdentidadReporte> {
  /** Las líneas que identifican la obra o el presupuesto. */
  ident: string;
  /** Períodos que abarca. */
  np: number;
  /** Sin el contenido de los adjuntos. */
  filasTabla(tabla: string): readonly FilaObra[];
  /** "Título" o "Partida" por el id de cada partida. */
  tipos: ReadonlyMap<string, string>;
  /** El modelo de las planillas, solo para el libro de metrados. */
  metrados?: () => unknown;
  /** La obra abierta, cuando el libro sale de una. */
  sesion?: ObraSesion;
  opciones?: Readonly<Record<string, unknown>>;
  /** Fecha ISO. */
  hoy?: string;
}

export interface CtxLibro
  extends Pick<DatosLibro, "ident" | "np" | "filasTabla" | "tipos" | "metrados" | "sesion"> {
  libro: Libro;
  lectura: SesionLectura;
  resultado(): ResultadoMotor;
  hoja: ConstructorHoja;
  opciones: Readonly<Record<string, unknown>>;
  hoy: string;
}
