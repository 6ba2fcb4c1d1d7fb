// Lo que recibe quien arma las hojas de un libro.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { FilaObra } from "@marevia/shared/base/tipos";
import type { IdentidadReporte } from "@marevia/shared/texto/membrete";
import type { SesionLectura } from "../../db/filas/lectura";
import type { ObraSesion } from "../../db/sesion";
import type { ModeloMetrados } from "../informes/metrados/metrados-modelo";
import type { Libro } from "./documento";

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
  metrados?: () => ModeloMetrados;
  /** La obra abierta, cuando el libro sale de una. */
  sesion?: ObraSesion;
  opciones?: Readonly<Record<string, unknown>>;
  /** Fecha ISO. */
  hoy?: string;
}

export interface CtxLibro extends Pick<DatosLibro, "ident" | "np" | "tipos" | "sesion" | "metrados"> {
  libro: Libro;
  lectura: SesionLectura;
  resultado(): ResultadoMotor;
  opciones: Readonly<Record<string, unknown>>;
  hoy: string;
}
