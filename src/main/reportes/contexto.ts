// Lo que recibe quien arma el cuerpo de un informe, y lo que devuelve.
import type { ResultadoMotor } from "@marevia/engine/tipos";
import type { SesionLectura } from "../db/filas/lectura";
import type { ObraSesion } from "../db/sesion";
import type { PuenteMotor } from "../puente/puente";
import type { Proyecto } from "../servicios/filas";
import type { FotoPanel } from "../servicios/galeria/reportes";
import type { ClaveCuerpo } from "./claves";

export type Opciones = Readonly<Record<string, unknown>>;

export interface CtxReporte {
  sesion: ObraSesion;
  motor: PuenteMotor;
  resultado(): ResultadoMotor;
  /** Períodos que abarca. */
  np: number;
  /** Símbolo de la moneda. */
  moneda: string;
  /** Fecha ISO. */
  hoy: string;
  proyecto: Proyecto;
  opciones: Opciones;
  /** Cada parte del informe agrega las que muestra. */
  fotos: FotoPanel[];
  /** Otro informe de la misma obra, con sus firmas. */
  construir(clave: ClaveCuerpo, opciones?: Opciones): Promise<Cuerpo>;
}

/** De la obra como era al cerrar un mes solo se leen sus filas. */
export type CtxDelMes = Omit<CtxReporte, "sesion"> & { readonly sesion: SesionLectura };

/** Lo que falta se toma de las tablas de `claves`. */
export interface Cuerpo {
  /** HTML. */
  cuerpo: string;
  titulo?: string;
  subtitulo?: string;
  horizontal?: boolean;
}

/** Lee toda la obra antes de su primera espera. */
export type Constructor = (c: CtxReporte) => string | Cuerpo | Promise<string | Cuerpo>;
