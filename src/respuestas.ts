// Lo que la página recibe del programa, como lo declara quien lo arma: cada vista y la respuesta de cada canal.

import type { RespuestasGaleria } from "./main/ipc/galeria";
import type { RespuestasGestion } from "./main/ipc/gestion";
import type { RespuestasPlan } from "./main/ipc/gestion-plan";
import type { RespuestasIa } from "./main/ipc/ia";
import type { RespuestasImportar } from "./main/ipc/importar";
import type { RespuestasInforme } from "./main/ipc/informe-residente";
import type { RespuestasNormativa } from "./main/ipc/normativa";
import type { RespuestasNube } from "./main/ipc/nube";
import type { RespuestasPlanos } from "./main/ipc/planos";
import type { SERVICIOS } from "./main/ipc/servicios";
import type { RespuestasActualizaciones } from "./main/nube/actualizaciones";
import type { ConfigUsuario } from "./main/programa/ajustes";
import type { RespuestasBiblioteca } from "./main/servicios/biblioteca/biblioteca";

export type { Vistas } from "./main/puente/vistas";
export type { TipoLibro, TipoReporte } from "./main/reportes/claves";

/**
 * SERVICIOS comes in through a type-only import, so this reads its shape without loading the
 * main-process module at run time.
 */
type Servicios = typeof SERVICIOS;

/**
 * The parts are intersected, so a channel declared in two of them must satisfy both types; string
 * in one and number in another would collapse to never.
 */
export type Respuestas = {
  /**
   * Each channel's type is derived from its atender, with promises unwrapped: one returning
   * Promise<number> gives number, as does a synchronous one returning number. Changing a handler's
   * return type therefore changes what the page sees here.
   */
  readonly [C in keyof Servicios]: Awaited<ReturnType<Servicios[C]["atender"]>>;
} & Readonly<Record<"app:settings:get" | "app:settings:set", ConfigUsuario>> &
  Readonly<Record<"app:empresaLogo", ConfigUsuario | null>> &
  RespuestasActualizaciones &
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
