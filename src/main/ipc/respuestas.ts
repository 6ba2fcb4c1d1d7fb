// Lo que responde cada canal, como lo declara quien lo atiende, y lo que se le pide por su nombre. La página toma
// de aquí sus tipos.

import type { RespuestasActualizaciones } from "../nube/actualizaciones";
import type { RespuestasBiblioteca } from "../servicios/biblioteca/biblioteca";
import type { RespuestasGaleria } from "./galeria";
import type { RespuestasGestion } from "./gestion";
import type { RespuestasPlan } from "./gestion-plan";
import type { RespuestasIa } from "./ia";
import type { RespuestasImportar } from "./importar";
import type { RespuestasInforme } from "./informe-residente";
import type { RespuestasNormativa } from "./normativa";
import type { RespuestasNube } from "./nube";
import type { RespuestasPlanos } from "./planos";
import type { SERVICIOS } from "./servicios";

export type { TipoLibro, TipoReporte } from "../reportes/claves";

type Servicios = typeof SERVICIOS;

export type Respuestas = {
  readonly [C in keyof Servicios]: Awaited<ReturnType<Servicios[C]["atender"]>>;
} & RespuestasActualizaciones &
  RespuestasBiblioteca &
  RespuestasGaleria &
  RespuestasGestion &
  RespuestasIa &
  RespuestasImportar &
  RespuestasInforme &
  RespuestasNormativa &
  RespuestasNube &
  RespuestasPlan &
  RespuestasPlanos;
